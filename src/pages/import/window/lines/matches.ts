/** What was found for a line: documents already held, bills in To Pay, and the payments it may belong to. */
import { amount } from '#pages/kit/amount';
import { bridge } from '#pages/kit/bridge';
import { type ButtonOptions, button, pressedOnce } from '#pages/kit/button';
import { card } from '#pages/kit/card';
import { chip } from '#pages/kit/chip';
import { openDrawer } from '#pages/kit/drawer';
import { type Child, el, fill, flag, uniqueId } from '#pages/kit/el';
import { onEnterKey, searchInput } from '#pages/kit/field';
import { dayWord } from '#pages/kit/format';
import { row } from '#pages/kit/layout';
import { list, listRow } from '#pages/kit/list';
import { emptyState } from '#pages/kit/states';
import { muted } from '#pages/kit/text';
import { toastError } from '#pages/kit/toast';
import type { Tone } from '#pages/kit/tone';
import { SERVICE_NAME } from '#shared/addresses';
import {
  type BillCandidate,
  type Duplicate,
  type ImportAction,
  isFree,
  type LineView,
  type MatchStrength,
  type PaymentCandidate,
} from '#shared/import/sessions';
import { joinPresent } from '#shared/text';
import type { ImportPage } from '../context';
import { previewOf } from '../preview';
import { moneyWords } from '../words';
import { endSearch, shownPayments } from './model';
import { decideLine } from './open';

/**
 * Draws the right side of a line: held documents, bills in To Pay and the payments, of which one
 * is chosen. Rows for documents and bills decide the line at once and name their own target. A
 * payment is first chosen, which writes its place into the shared state and paints, and is matched
 * by a later step. A search puts its results into the state in place of the candidates until it is
 * ended.
 */
const STRENGTH_TONES: Record<MatchStrength, Tone> = {
  strong: 'ok',
  good: 'busy',
  possible: 'neutral',
  weak: 'neutral',
};

/** A decision's button, with the key that does the same. The suggested one is the primary. */
export function decisionButton(label: string, key: string | false, options: ButtonOptions): HTMLButtonElement {
  // The key is hidden from screen readers, so the button is read by its label alone. With false as
  // the key, no hint is drawn.
  return pressedOnce(button([label, key && el('kbd', { 'aria-hidden': 'true' }, key)], options));
}

/**
 * Follows the line's own suggestion, not what Enter would take now, which the foot's buttons show.
 */
function kindIf(view: LineView, action: ImportAction): ButtonOptions['kind'] {
  return view.suggested === action ? 'primary' : undefined;
}

async function showHeld({ sessionId }: LineView, { invoiceId }: Duplicate): Promise<void> {
  // The drawer opens only once the preview is there, since its subtitle comes from it. The
  // drawer's signal is handed to the preview.
  const preview = await bridge.importHeldPreview(sessionId, invoiceId);
  const drawer = openDrawer({ title: 'The document held', subtitle: preview?.label, width: 640 });
  drawer.card.classList.add('iw-held');
  fill(drawer.body, preview ? previewOf(preview, drawer.signal) : emptyState({ text: 'Its file is not on this Mac.' }));
}

function heldCard(page: ImportPage, view: LineView): HTMLElement {
  const rows = view.duplicates.map((held) => {
    const { invoiceId, strength, label, words, adds } = held;
    const gains = adds.length > 0 ? `This line adds: ${adds.join(', ')}` : 'This line adds nothing to it';
    // What the line would add decides the offer: with a picture to add it is to enrich, with
    // nothing to add it is to mark the line as a duplicate.
    const action = adds.length > 0 ? 'enrich' : 'duplicate';
    const decide = {
      kind: kindIf(view, action),
      size: 'small',
      // Names the document of this row. The keys E and D name none, so with several held documents
      // they may mean another row.
      onClick: () => decideLine(page, action, { invoiceId }),
    } as const;
    return listRow({
      wrap: true,
      title: [strength === 'same' ? 'In Records: ' : 'Maybe: ', label],
      subtitle: [el('div', {}, words), el('div', {}, gains)],
      end: [
        button('Show it', { size: 'small', onClick: () => showHeld(view, held) }),
        adds.length > 0 ? decisionButton('Enrich', 'E', decide) : decisionButton('Already held', 'D', decide),
      ],
    });
  });
  return card({ title: 'Already held', flush: true }, list(rows));
}

function billRow(page: ImportPage, view: LineView, bill: BillCandidate): HTMLElement {
  const { payee, amount: sum, currency, due, words, state } = bill;
  return listRow({
    wrap: true,
    title: joinPresent([payee ?? 'A bill', moneyWords(sum, currency), due && `due ${dayWord(due)}`]),
    subtitle: `${words} — ${state.replace('_', ' ')}`,
    end: decisionButton('It is this bill', 'B', {
      kind: kindIf(view, 'bill'),
      size: 'small',
      // The bill is named here because several may be listed, while the key B sends only the
      // action.
      onClick: () => decideLine(page, 'bill', { billUid: bill.bill }),
    }),
  });
}

/**
 * The place is the index in the list on show, the same one that state.chosen and the arrow keys
 * use. A taken payment can still be chosen, but it is marked.
 */
function paymentOption(page: ImportPage, payment: PaymentCandidate, place: number): HTMLElement {
  const { date, label, bankName, strength, words } = payment;
  const { chosen, found } = page.state;
  const option = el(
    'div',
    {
      role: 'option',
      class: 'iw-payment',
      id: uniqueId('payment'),
      'aria-selected': String(place === chosen),
      'data-taken': flag(!isFree(payment)),
    },
    el('span', { class: 'iw-radio' }),
    el(
      'div',
      { class: 'iw-payment-words' },
      row(
        {},
        el('span', { class: 'k-truncate', title: label }, joinPresent([dayWord(date), label, bankName])),
        !found && chip(strength, STRENGTH_TONES[strength]),
      ),
      words.length > 0 && muted(words.join(' · ')),
    ),
    amount(payment.amount, payment.currency),
  );
  option.addEventListener('click', () => choosePayment(page, place));
  // The clicks of a double click arrive first and choose this payment, so the match needs no place
  // of its own.
  option.addEventListener('dblclick', () => decideLine(page, 'match'));
  return option;
}

/**
 * Used by clicks and arrow keys alike. The mark for a choice by hand lets Enter match a payment
 * that was not suggested.
 */
export function choosePayment(page: ImportPage, place: number): void {
  Object.assign(page.state, { chosen: place, chosenByHand: true });
  page.paint();
}

/**
 * The reasons that rule out finding payments at all come first: a role that may not see them, then
 * a bank not yet read. Only after these do the words depend on whether a search was made.
 */
function nonePaid({ found, session }: ImportPage['state']): string {
  if (session && !session.seesPayments) return 'Your role doesn’t show you this company’s payments.';
  if (session && !session.isBankRead)
    return 'No bank of this company has been read yet. Connect it first, then continue this import.';
  return found
    ? 'No payment found for that.'
    : `No payment of this amount near this date — “No payment yet” keeps it for later; ${SERVICE_NAME} matches a receipt when its payment arrives.`;
}

function paymentsTitle({ line }: LineView, isSearch: boolean): string {
  // Any direction other than "in" is worded as a payment out.
  if (isSearch) return 'Payments found';
  return line.direction === 'in' ? 'The payment in (money received)' : 'The payment out';
}

/** The answer counts only while its line is still on screen. */
async function search(page: ImportPage, { sessionId, index }: LineView, query: string): Promise<void> {
  const { state } = page;
  const found = await bridge.importSearch(sessionId, index, query).catch(toastError);
  // Moving on to another line during the search drops its answer. Session and index are compared,
  // not the view object, so the same line read again still gets it.
  if (!found || state.step !== 'lines' || state.view?.sessionId !== sessionId || state.view.index !== index) return;
  // The old place pointed into another list, so the choice starts over. It no longer counts as
  // made by hand, and Enter does not match the first result merely because it stands there.
  Object.assign(state, { found, chosen: 0, chosenByHand: false });
  page.paint();
}

function searchRow(page: ImportPage, view: LineView): HTMLElement {
  const box = searchInput({
    placeholder: 'Choose another: a name or an amount…',
    label: 'Search the payments',
    value: page.state.query,
    attributes: { 'data-field': 'search' },
    // Kept in the state because each paint builds a new box from it. Typing itself does not paint.
    onInput(query) {
      page.state.query = query;
    },
  });
  onEnterKey(box, () => search(page, view, page.state.query));
  box.addEventListener('keydown', (event) => {
    // Keeps typed keys from the listeners on the document, while those on the box itself still
    // run.
    event.stopPropagation();
    if (event.key === 'Escape' && event.target instanceof HTMLElement) event.target.blur();
  });
  function backToBest(): void {
    endSearch(page.state);
    page.paint();
  }
  // An empty result is still an array and so counts as found; the way back is offered even when
  // the search gave nothing.
  const action = page.state.found
    ? button('Back to the best', { onClick: backToBest })
    : button('Find', { onClick: () => search(page, view, page.state.query) });
  return row({ class: 'iw-search' }, box, action);
}

function paymentsCard(page: ImportPage, view: LineView): HTMLElement {
  const payments = shownPayments(page.state);
  const options = payments.map((payment, place) => paymentOption(page, payment, place));
  // The list holds the focus and points to the chosen option by its id, which is new with each
  // paint. Without options there is no id to point to.
  const attributes = {
    class: 'iw-payments',
    role: 'listbox',
    tabindex: 0,
    'aria-label': 'Candidate payments',
    'aria-activedescendant': options[page.state.chosen]?.id,
  };
  // The search stays below an empty list too, so that a payment can be looked for when no
  // candidate was found.
  return card(
    { title: paymentsTitle(view, page.state.found !== null), flush: true },
    options.length > 0 ? el('div', attributes, options) : emptyState({ compact: true, text: nonePaid(page.state) }),
    searchRow(page, view),
  );
}

/**
 * The payments come last and are drawn even when there are none, while the other two cards appear
 * only with something to show.
 */
export function matches(page: ImportPage, view: LineView): Child[] {
  return [
    view.duplicates.length > 0 && heldCard(page, view),
    view.bills.length > 0 &&
      card({ title: 'In To Pay', flush: true }, list(view.bills.map((bill) => billRow(page, view, bill)))),
    paymentsCard(page, view),
  ];
}
