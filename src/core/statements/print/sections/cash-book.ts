/*
 * Renders the cash book section of a statement: a table that opens with the balance brought
 * forward, lists each move with the balance after it and ends with a total row. `renderCashBook`
 * drives it, taking the opening, closing and per-move balances ready-made from the
 * `CashBookSection` and working out only the money in and out. A move's `state` decides how it is
 * treated: posted moves are summed, while void and waiting ones are printed with a mark and left
 * out of the sums. The styles in `CASH_CSS` match the class names set by the row builders, so the
 * two must change together.
 */
import { sumBy } from '#shared/collections';
import { joinPresent, plural } from '#shared/text';
import { shortDayText } from '#shared/written-days';
import type { CashBookMove, CashBookSection, StatementMeta, StatementRequest } from '../../records';
import { fmtNum, signed } from '../../vocabulary';
import { block, type Html, html } from '../html';
import { balanceCell, inOutCells, numCell, table } from '../tables';
import { cashClosing, section } from '../vocabulary';

export const CASH_CSS = `
.cash th, .cash td:first-child { white-space: nowrap; }
.cash .opening td, .cash tr.total td { font-weight: 600; }
.cash .opening td { border-bottom: 1px solid #a9a5a7; }
.cash .uncounted td, .cash .uncounted .tag { color: var(--dim); }
.cash .uncounted .amount { text-decoration: line-through; }
`;

/**
 * One blank date cell plus a span of four fills the table's five columns: date, what, in, out and
 * balance.
 */
const NO_ENTRIES = html`<tr class="empty">
  <td></td><td colspan="4">No entries in this period — the balance did not move.</td>
</tr>`;

function openingRow(cashBook: CashBookSection, from: string): Html {
  const { opening, boxOpening, boxOpenedAt, movesBefore, currency } = cashBook;
  // Explains where the opening figure comes from. The date and the count of earlier entries are
  // optional parts: with `movesBefore` at 0 and no `boxOpenedAt`, only the box's own opening
  // balance is mentioned.
  const origin = [
    `The box’s opening balance ${signed(boxOpening, currency)}`,
    boxOpenedAt && `(opened ${shortDayText(boxOpenedAt)})`,
    movesBefore > 0 && `and ${plural(movesBefore, 'entry', 'entries')} dated before ${shortDayText(from)}`,
  ];
  return html`<tr class="opening">
    <td>${shortDayText(from)}</td><td>Opening balance${block('sub', joinPresent(origin, ' '))}</td>
    <td></td><td></td>${balanceCell(opening, currency)}
  </tr>`;
}

/**
 * Posted moves get null and so carry no mark. A void move shows its reason after the word when one
 * is recorded.
 */
function stateMark({ state, voidReason }: CashBookMove): string | null {
  if (state === 'void') return joinPresent(['Void', voidReason], ' — ');
  return state === 'pending' ? 'Waiting for approval' : null;
}

function moveRow(move: CashBookMove, currency: string): Html {
  const { amount } = move;
  return html`<tr class="${move.state !== 'posted' && 'uncounted'}">
    <td>${shortDayText(move.date)}</td>
    <td>
      ${move.what}${block('sub', joinPresent([move.detail, move.doc && 'receipt kept']))}
      ${block('tag', stateMark(move))}
    </td>
    ${numCell(amount >= 0 && `+${fmtNum(amount, currency)}`, 'amount')}${numCell(amount < 0 && signed(amount, currency), 'amount')}
    ${balanceCell(move.balanceAfter, currency)}
  </tr>`;
}

export function renderCashBook(cashBook: CashBookSection, request: StatementRequest, meta: StatementMeta): Html {
  const { boxName, currency, moves } = cashBook;
  const closing = cashClosing(request, meta);
  const posted = moves.filter((move) => move.state === 'posted');
  // Both sums are positive magnitudes, taken from posted moves only. Posted moves of +50 and −20
  // with a void −30 give 50 in and 20 out, which keeps the total row in step with the equation in
  // the note.
  const counted = {
    in: sumBy(posted, (move) => Math.max(move.amount, 0)),
    out: sumBy(posted, (move) => Math.max(-move.amount, 0)),
  };
  // The order matters to the reader: opening, moves, then closing. The moves keep the order in
  // which `cashBook.moves` holds them, which the note describes as oldest first, as nothing here
  // sorts them.
  const rows = [
    openingRow(cashBook, request.from),
    moves.length > 0 ? moves.map((move) => moveRow(move, currency)) : NO_ENTRIES,
    html`<tr class="total">
      <td>${shortDayText(closing.day)}</td><td>${closing.label}</td>${inOutCells(counted, currency)}${balanceCell(cashBook.closing, currency)}
    </tr>`,
  ];
  const note = `Every entry of the box in the period, oldest first, in ${currency}. The opening balance is the box’s balance at the start of the period (every entry before it); the balance after each entry counts posted entries only — void entries and entries waiting for approval are shown and not counted. ${closing.label} = opening balance + money in − money out.`;
  const figures = ['Money in', 'Money out', 'Balance'];
  return section(`Cash book · ${boxName}`, note, table({ className: 'cash', heads: ['Date', 'What'], figures, rows }));
}
