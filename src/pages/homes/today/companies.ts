/** Every company of the operator's day as a card or a row, what needs a look first. */

import { can } from '#pages/companies/access';
import { el, fill } from '#pages/kit/el';
import { row } from '#pages/kit/layout';
import { segmented } from '#pages/kit/tabs';
import { muted } from '#pages/kit/text';
import { openBanking } from '#pages/navigation/ledger-link';
import { navigate } from '#pages/navigation/routes';
import { joinPresent } from '#shared/text';
import type { HomeTone } from '../blocks/pieces';
import { addCompanyCard, type FleetCardInput, fleetCard, fleetRow } from '../company-cards/card';
import { type FleetView, fleetView, foldButton, setFleetView, shownOf } from '../company-cards/view';
import { openReceiptsToMatch, openToCheck } from '../frame/documents';
import { CARD_ACTION_WORDS, type CardActionKind, cardAction, orderFleet } from '../models/cards';
import { mainCurrency } from '../rules/cash';
import { ashoreWords, type CardGroup, cardGroups, groupChip } from './groups';
import type { PayRow, TodayCompany } from './rows';

/** With fewer cards there is room for one that adds a company. */
const ROOM_TO_ADD = 3;

interface CompaniesOptions {
  companies: readonly TodayCompany[];
  rows: readonly PayRow[];
  now: number;
  /**
   * Takes undefined because the row is looked up at the click, and there may be none of the wanted
   * kind.
   */
  runRow(row: PayRow | undefined): unknown;
  /** Offers to add a company. */
  onAdd?: () => unknown;
}

/**
 * Groups and title are worked out once, and `paint` redraws the same section from them. Switching
 * between cards and list or unfolding therefore needs no new data, while changed companies or rows
 * need a new section.
 */
export function companiesSection(options: CompaniesOptions): HTMLElement {
  const { companies, rows, now, onAdd } = options;
  const groups = orderFleet(cardGroups(companies, rows, now));
  const isSeveral = groups.length > 1;
  const title = titleOf(companies, isSeveral);
  const section = el('section', { class: 'th-companies', 'aria-label': title });

  function paint(): void {
    // A lone card ignores the stored choice, as the switch that could change it back is not shown
    // then.
    const view = isSeveral ? fleetView() : 'cards';
    // Folding belongs to the cards; the list shows every group, so `isFolded` is false there.
    const shown = view === 'cards' ? shownOf('fleet', groups) : groups;
    const inputs = shown.map((group) => cardInput(group, options));
    // Room is judged by all groups and not by the shown ones, so folding a large fleet does not
    // bring up the card that adds a company. With 2 groups it is offered, with 3 it is not.
    const cards = [...inputs.map(fleetCard), ...(onAdd && groups.length < ROOM_TO_ADD ? [addCompanyCard(onAdd)] : [])];
    const isFolded = shown.length < groups.length;
    const words = joinPresent([
      isSeveral && groups.some(({ attention }) => attention) && 'what needs a look first',
      isFolded && `${shown.length} of ${groups.length}`,
    ]);
    fill(
      section,
      el(
        'div',
        { class: 'th-companies-head' },
        el('h2', { class: 'hb-title' }, title),
        muted(words),
        row(
          {},
          companies.some(({ extra }) => extra?.entityType === 'vessel') && muted('AIS every 5 minutes'),
          isSeveral && viewSwitch(view, paint),
        ),
      ),
      view === 'list'
        ? el('div', { class: 'k-card th-companies-list' }, inputs.map(fleetRow))
        : el('div', { class: 'th-companies-cards' }, cards),
      view === 'cards' && foldButton('fleet', { total: groups.length, noun: 'companies', repaint: paint }),
    );
  }
  paint();
  return section;
}

/**
 * "Several" counts cards, not managed clients: two clients of one company share a card and keep
 * the singular title. That title goes by the kind of the first company in the list.
 */
function titleOf([first]: readonly TodayCompany[], isSeveral: boolean): string {
  if (isSeveral) return 'Where the fleet is';
  return first?.extra?.entityType === 'vessel' ? 'Where she is' : 'The company';
}

function viewSwitch(view: FleetView, repaint: () => void): HTMLElement {
  const views = [
    { value: 'cards', label: 'Cards' },
    { value: 'list', label: 'List' },
  ] as const;
  const onChange = (chosen: FleetView) => {
    // Stored before repainting, because `paint` reads the view from the store again and would
    // otherwise draw the old one.
    setFleetView(chosen);
    repaint();
  };
  return segmented<FleetView>(views, { label: 'Show as', value: view, onChange });
}

function cardInput(group: CardGroup, options: CompaniesOptions): FleetCardInput {
  const { mcId, company, extra, cash, accounts } = group;
  // The kind picks both the label and the function to run, so the button does what its words say.
  const kind = cardAction(group);
  // A captain opens the same sheet, and asks the owner.
  const label = CARD_ACTION_WORDS[kind === 'pay' && !can(mcId, 'payments.execute') ? 'ask' : kind];
  const status: { text: string; tone: HomeTone } = groupChip(group);
  return {
    name: company.label,
    kind: company.extra?.entityType ?? null,
    extra,
    cash,
    main: cash && mainCurrency(cash.byCurrency),
    accounts,
    status,
    action: { kind, label, run: actionsOf(group, options)[kind] },
    ashore: ashoreWords(company, can(company.mcId, 'payroll.read')),
    onMmsi: () => navigate({ mcId, module: 'company' }),
    onOpen: () => navigate({ mcId, module: 'dashboard' }),
    now: options.now,
  };
}

/**
 * Builds a function for each kind, and cardInput takes the one it needs. Rows are searched at the
 * click and not while drawing.
 */
function actionsOf(
  { mcId, members, rows, staleMc }: CardGroup,
  { now, runRow }: CompaniesOptions,
): Record<CardActionKind, () => unknown> {
  return {
    // Splits the rows as groupOf does for its counts: whatever is not "ask" counts as to pay. A
    // group with `toPay` above 0 therefore has a row to find here.
    pay: () => runRow(rows.find(({ action }) => action !== 'ask')),
    ask: () => runRow(rows.find(({ action }) => action === 'ask')),
    check: () => openToCheck(mcId, now),
    // Receipts to match are summed over the members, so all of them are handed on, not just the
    // company that names the card.
    match: () => openReceiptsToMatch(members),
    mmsi: () => navigate({ mcId, module: 'company' }),
    // The stale bank may belong to another member than the one naming the card, so that member is
    // opened first. With none stale it is the card's own.
    bank: () => openBanking(staleMc ?? mcId),
    open: () => navigate({ mcId, module: 'dashboard' }),
  };
}
