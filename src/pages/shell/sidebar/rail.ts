/** Everything the rail holds, top to bottom. */

import { ChartColumn, Check, LayoutGrid, Upload } from 'lucide';
import { openMyPersonalAccount, sidebarOffer } from '#pages/account/identity/personal-entry';
import { effectiveAbilities, lazyCompanies } from '#pages/companies/access';
import { personalState } from '#pages/companies/personal-state';
import { companyRows, ownershipRelations } from '#pages/companies/roster';
import { button, linkButton } from '#pages/kit/button';
import { chip, countBadge } from '#pages/kit/chip';
import { type Child, el } from '#pages/kit/el';
import { type Icon, icon } from '#pages/kit/icon';
import { segmented } from '#pages/kit/tabs';
import { pageEdition } from '#pages/navigation/edition';
import { getModule } from '#pages/navigation/modules';
import { getRoute, navigate } from '#pages/navigation/routes';
import { approvalsBadge, topSeats } from '../seats';
import { companyBlock, lazyRow } from './company-rows';
import { line, lineName } from './line';
import { changeOrder, getOrder, isEditing, setEditing } from './state';
import { companyTree } from './tree';

/**
 * Kept as literal types, so that the value chosen in the edit bar fits the order's view without a
 * cast.
 */
const VIEWS = [
  { value: 'mine', label: 'My order' },
  { value: 'az', label: 'A–Z' },
  { value: 'recent', label: 'Recent' },
] as const;

/** `repaint` is called when an offer in the rail has changed. */
export function railContent(repaint: () => void): Child[] {
  const editing = isEditing();
  const seats = topSeats();
  // A seat's line needs three things: the rail is not being edited, the seat is open, and its
  // module is registered.
  const offers = (seat: keyof typeof seats) => !editing && seats[seat] && getModule(seat) !== undefined;
  // Built before the list below, because the note about having no companies appears only when both
  // the local and the listed lines are empty.
  const companies = [...companyLines(), ...listedLines()];
  return [
    editing && editBar(),
    topLine('home', 'All companies', LayoutGrid, getRoute().mcId === null && !isOtherSeatLit()),
    offers('approvals') && seatLine('approvals', 'Approvals', Check, waitingBadge()),
    offers('fleetbudget') && seatLine('fleetbudget', 'Fleet budget', ChartColumn),
    gap(),
    !editing && viewBar(),
    ...(companies.length > 0 ? companies : [noCompanies(repaint)]),
    ...(offers('import') ? [el('hr', { class: 'tcn-rule' }), seatLine('import', 'Import…', Upload)] : []),
  ];
}

/**
 * Looks at the names of the seats, not at whether they are open. On the approvals screen no
 * company is selected either, and without this test "All companies" would be lit along with
 * "Approvals".
 */
function isOtherSeatLit(): boolean {
  return getRoute().module in topSeats();
}

/**
 * Top-level screens belong to no company, so opening one clears the company from the route.
 */
function topLine(module: string, name: string, drawing: Icon, current: boolean, badge?: Child): HTMLElement {
  const onOpen = () => navigate({ mcId: null, module });
  return line({ key: module, current, onOpen }, icon(drawing), lineName(name), badge);
}

function seatLine(module: string, name: string, drawing: Icon, badge?: Child): HTMLElement {
  return topLine(module, name, drawing, getRoute().module === module, badge);
}

/**
 * A total of zero gives false, and then no badge is drawn. The label is added because the bare
 * number would not tell a screen reader what is being counted.
 */
function waitingBadge(): Child {
  const total = approvalsBadge();
  return (
    total > 0 && Object.assign(countBadge(total, 'accent'), { role: 'img', ariaLabel: `${total} waiting for you` })
  );
}

function gap(): HTMLElement {
  return el('div', { class: 'tcn-gap' });
}

function companyLines(): HTMLElement[] {
  // Editing works on the person's own order, so the lines are shown in it even when another view
  // is chosen. Only this copy is changed; the chosen view stays as it is and applies again after
  // "Done".
  const order = isEditing() ? { ...getOrder(), view: 'mine' as const } : getOrder();
  const { personal, others } = companyTree(companyRows(), ownershipRelations(), order, personalState().mine?.uid);
  // The gap separates two groups, so it is left out when either of them is empty.
  const between = personal.length > 0 && others.length > 0 ? [gap()] : [];
  return [...personal.map(companyBlock), ...between, ...others.map(companyBlock)];
}

function listedLines(): HTMLElement[] {
  const listed = pageEdition() === 'quendrill' ? [] : lazyCompanies();
  if (listed.length === 0) return [];
  // One grant with 'bank.hold' is enough for the caption to speak of all companies; "view only"
  // appears when none of the listed grants has it.
  const isFull = listed.some((grant) => effectiveAbilities(grant).includes('bank.hold'));
  const caption = isFull ? 'Tolvik admin · all companies' : 'Tolvik admin · view only';
  return [el('div', { class: 'tcn-caption' }, caption), ...listed.map(lazyRow)];
}

/**
 * The sentence depends on how companies arrive in the edition. The link is added only while there
 * is an offer, and the callback is passed on so that the rail is painted again when the offer
 * changes.
 */
function noCompanies(repaint: () => void): HTMLElement {
  const sentence =
    pageEdition() === 'quendrill'
      ? 'No companies yet — add one at the foot of the sidebar.'
      : 'No companies yet — they appear here by themselves once you have access on the network service.';
  const offer = sidebarOffer(repaint);
  const link = offer && linkButton(`${offer.label}…`, openMyPersonalAccount);
  return el('div', { class: 'tcn-note' }, el('p', {}, sentence), link);
}

function viewBar(): Child {
  const { view } = getOrder();
  // The person's own order is the resting state and needs no way back, so the bar appears only for
  // the other two views.
  if (view === 'mine') return null;
  const words = view === 'az' ? 'A–Z · My order' : 'Recent · My order';
  const back = chip(words, 'neutral', {
    title: 'Back to your own order',
    onClick: () => changeOrder({ view: 'mine' }),
  });
  return el('div', { class: 'tcn-view-bar' }, back);
}

/**
 * The switch shows the saved view, not the order on screen, which is the person's own while
 * editing. Choosing "A–Z" here is therefore saved at once but reorders the lines only after
 * "Done".
 */
function editBar(): HTMLElement {
  const done = button('Done', { kind: 'primary', size: 'small', onClick: () => setEditing(false) });
  return el(
    'div',
    { class: 'tcn-edit-bar' },
    el('div', { class: 'tcn-edit-head' }, el('strong', {}, 'Editing the order'), done),
    segmented(VIEWS, { label: 'Order', value: getOrder().view, onChange: (view) => changeOrder({ view }) }),
    el('small', {}, 'Drag a line, or use its arrows. Your order is kept for you on this Mac.'),
  );
}
