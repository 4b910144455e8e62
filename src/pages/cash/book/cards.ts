/** The parts of the cash book's screen. */
import type { CashBox, CashMove } from '#core/cash/book/records';
import { amountText, headlineAmount } from '#pages/kit/amount';
import { button } from '#pages/kit/button';
import { card } from '#pages/kit/card';
import { chip } from '#pages/kit/chip';
import { type Child, el, flag } from '#pages/kit/el';
import { cashMoney } from '#pages/kit/format';
import { indexAfterKey } from '#pages/kit/keys';
import { row, stack } from '#pages/kit/layout';
import { list, listRow } from '#pages/kit/list';
import { type Column, table } from '#pages/kit/table';
import { muted, truncated } from '#pages/kit/text';
import { joinPresent } from '#shared/text';
import { approveDifference, declineDifference, voidMove } from './actions';
import type { BoxDesk } from './sheets/form';
import {
  boxEyebrow,
  countLine,
  dayLabel,
  doubleWords,
  mayWrite,
  moveSubLine,
  type Names,
  noMovesWords,
  tabName,
  whyNoDecision,
} from './words';

const NEVER_ADDED = 'Each currency on its own — never added together, and never added to the money in the banks.';

/**
 * Gives the formatted amount both to the figure and to its `title`, so hovering shows the whole
 * text even where the figure is cut short. Without `large` the figure is drawn inline, to fit
 * beside other things in a row.
 */
function cashFigure(minor: number, currency: string, { large = false } = {}): HTMLElement {
  const title = cashMoney(minor, currency);
  return Object.assign(headlineAmount(title, { large, inline: !large }), { title });
}

/**
 * Only the chosen tab has `tabindex` 0, so the Tab key stops once at the whole group; the other
 * tabs have -1 and are reached by the key handler that `boxTabs` adds.
 */
function boxTab(box: CashBox, isChosen: boolean): HTMLElement {
  return el(
    'button',
    {
      type: 'button',
      role: 'tab',
      class: 'k-card k-tile cb-box',
      title: `${box.name} · ${cashMoney(box.balanceMinor, box.currency)}`,
      tabindex: isChosen ? 0 : -1,
      'aria-selected': String(isChosen),
      'data-closed': flag(box.status === 'closed'),
      'data-key': box.id,
    },
    el('span', { class: 'k-muted k-truncate' }, tabName(box)),
    el(
      'span',
      { class: 'k-row' },
      cashFigure(box.balanceMinor, box.currency),
      box.warning && chip('Count the box', 'warn'),
    ),
  );
}

/**
 * With one box or none there is nothing to choose between, so nothing is drawn. The chosen tab is
 * found by object identity: `box` has to be an element of `book.boxes`, since a copy with the same
 * id would leave all tabs unselected and out of the Tab order.
 */
export function boxTabs({ book: { boxes }, box: chosen, choose, reload }: BoxDesk): Child {
  if (boxes.length < 2) return null;
  const tabs = boxes.map((box) => boxTab(box, box === chosen));
  boxes.forEach(({ id }, index) => {
    // `choose` answers whether this is another box than before, so a click on the tab already
    // chosen causes no new read.
    tabs[index]?.addEventListener('click', () => choose(id) && reload());
    tabs[index]?.addEventListener('keydown', (event) => {
      // A key that leads to no tab gives undefined here, and the handler returns before
      // `preventDefault`, so that key keeps its usual effect in the browser.
      const next = tabs[indexAfterKey(event.key, index, tabs.length, 'horizontal')];
      if (!next) return;
      event.preventDefault();
      next.focus();
      // Goes through the click listener above, so moving by key selects a box in the same way as
      // the pointer does.
      next.click();
    });
  });
  const tabList = el('div', { class: 'cb-boxes', role: 'tablist', 'aria-label': 'Cash boxes' }, tabs);
  return stack({ gap: 2 }, tabList, el('p', { class: 'cb-note' }, NEVER_ADDED));
}

export function summaryCard(box: CashBox, names: Names): HTMLElement {
  const figure = cashFigure(box.balanceMinor, box.currency, { large: true });
  const summary = card(
    {},
    row(
      { justify: 'space-between', align: 'end', wrap: true },
      stack({ gap: 1 }, muted(boxEyebrow(box, names)), figure),
      row({ gap: 3, wrap: true }, box.warning && chip(box.warning, 'warn'), muted(countLine(box))),
    ),
  );
  return Object.assign(summary, { ariaLabel: `${box.name} balance` });
}

/**
 * A pending difference shows either the reason why this person cannot decide it or the two
 * buttons, never both.
 */
function pendingRow(desk: BoxDesk, move: CashMove, me: string | null): HTMLElement {
  const why = whyNoDecision(move, desk.book, me);
  // The label is part of the key because both buttons of a row belong to the same move; the id
  // alone would not tell them apart.
  const act = (label: string, onClick: () => Promise<void>, kind?: 'primary') =>
    button(label, { kind, attributes: { 'data-key': `${label}:${move.id}` }, onClick });
  const decisions = why
    ? chip(why)
    : [
        act('Approve', () => approveDifference(desk, move), 'primary'),
        act('Decline', () => declineDifference(desk, move)),
      ];
  return listRow({
    title: `${move.what} · ${dayLabel(move.date)}`,
    end: row({ gap: 2, class: 'cb-pending' }, cashFigure(move.amountMinor, desk.box.currency), decisions),
  });
}

/**
 * Looks through all moves that were read, not just those the ledger draws, so a difference far
 * down the ledger still shows here. With none waiting the card is left out.
 */
export function pendingCard(desk: BoxDesk, me: string | null): Child {
  const rows = desk.moves.filter(({ state }) => state === 'pending').map((move) => pendingRow(desk, move, me));
  return rows.length > 0 && card({ title: `Waiting for approval · ${rows.length}`, flush: true }, list(rows));
}

/**
 * The search for a double entry gets all moves of the desk, so the other entry of a pair need not
 * be among the rows drawn.
 */
function whatCell(move: CashMove, { moves, book, box }: BoxDesk, names: Names): HTMLElement {
  const subLine = moveSubLine(move, names);
  const double = doubleWords(move, moves, box, book.approveOver);
  // The chip may be cut short in a narrow row, so the same words are also its `title`. A reason of
  // "typed wrong" reads "Void — typed wrong".
  const voided = joinPresent(['Void', move.void?.reason], ' — ');
  return row(
    { gap: 3 },
    el('div', { class: 'cb-what' }, truncated(move.what), subLine && el('small', {}, truncated(subLine))),
    move.state === 'void' && chip(voided, 'neutral', { title: voided }),
    move.state === 'pending' && chip('Waiting for approval', 'warn'),
    double && chip('Entered twice?', 'warn', { title: double }),
  );
}

/**
 * In and Out are one signed amount split over two columns: 2500 stands under In, -2500 under Out,
 * and 0 counts as In. The currency comes from the box, as a move is drawn in that of its box.
 */
function ledgerColumns(desk: BoxDesk, names: Names): Column<CashMove>[] {
  const { currency } = desk.box;
  const figure = (minor: number, isIn = false) => amountText(cashMoney(minor, currency), { isIn });
  const numeric = { numeric: true, width: 124 };
  return [
    { title: 'Date', width: 112, cell: ({ date }) => dayLabel(date) },
    { title: 'What', grow: true, cell: (move) => whatCell(move, desk, names) },
    {
      ...numeric,
      title: 'In',
      // A pending or void amount still shows its figure, but only a posted one is marked as money
      // that came in.
      cell: ({ amountMinor, state }) => amountMinor >= 0 && figure(amountMinor, state === 'posted'),
    },
    { ...numeric, title: 'Out', cell: ({ amountMinor }) => amountMinor < 0 && figure(amountMinor) },
    {
      ...numeric,
      title: 'Balance',
      // Compared with null and not just tested for truth, because a balance of 0 is a real balance
      // and has to be drawn.
      cell: ({ state, balanceAfterMinor }) =>
        state === 'posted' && balanceAfterMinor !== null && figure(balanceAfterMinor),
    },
  ];
}

/** `moves` are those to draw, newest first. */
export function ledgerCard(desk: BoxDesk, moves: readonly CashMove[], names: Names, footer: Child): HTMLElement {
  const { box } = desk;
  // Opening a row and the row's attributes ask the same question, so the rows that offer voiding
  // are exactly those that do it.
  const mayVoid = ({ state }: CashMove) => state === 'posted' && mayWrite(box);
  const ledger = table({
    label: `Entries of ${box.name}`,
    columns: ledgerColumns(desk, names),
    rows: moves,
    empty: noMovesWords(box),
    onOpen: (move) => mayVoid(move) && void voidMove(desk, move),
    rowAttributes: (move) => ({
      'data-key': move.id,
      'data-state': move.state,
      ...(mayVoid(move) ? { title: 'Void this entry…' } : { tabindex: undefined }),
    }),
  });
  return card({ flush: true, class: 'cb-ledger', footer }, ledger);
}
