/** A month of a cash box, as the statement builder takes it. */
import { blankTxn } from '#core/bank/api-connector/rows';
import { exportHistory } from '#core/statements/export';
import type { AccountHolder, CashBookMove, StatementRequest, StatementTransaction } from '#core/statements/records';
import { listEntities } from '#core/store/companies';
import { kindWords } from '#shared/cash/move-kinds';
import { endOfMonth, isDay } from '#shared/days';
import { fromMinor } from '#shared/money';
import { compareText, joinPresent } from '#shared/text';
import { longMonthText } from '#shared/written-days';
import { monthOf, withBalances } from './balances';
import { bookUidOf } from './client/kept';
import { book, moves } from './client/reads';
import { type CashResult, failure } from './client/request';
import type { CashBox, CashMove } from './records';

const BOX_GONE = 2658;

interface Month {
  mcId: number;
  companyLabel: string;
  bookName: string;
  box: CashBox;
  /** Every move of the box, of any month. */
  moves: readonly CashMove[];
  month: string;
  holder: AccountHolder | null;
}

const isPosted = ({ state }: CashMove) => state === 'posted';
const walletLabelOf = ({ name, currency }: CashBox) => `${name} · ${currency}`;
/**
 * A missing, zero or non-numeric rate gives null, since Number makes 0 or NaN of it and both are
 * falsy. The text '1.5' gives 1.5.
 */
const rateOf = ({ rate }: CashMove) => Number(rate) || null;

/**
 * The kind is left out when `what` says the same, because parseMove fills a missing `what` with
 * the kind's own words. A sale called 'Cap' in category 'Other' at 1.5 gives 'Cash sale · Other ·
 * rate 1.5'. With nothing to add, the result is null and not an empty text.
 */
function moveDetail({ kind, what, category, rate }: CashMove): string | null {
  return joinPresent([kindWords(kind) !== what && kindWords(kind), category, rate && `rate ${rate}`]) || null;
}

/**
 * A row of the cash book, where pending and void moves are listed too. The balance is shown for a
 * posted move only, and the reason for a void one only.
 */
function moveAsRow(move: CashMove, { currency }: CashBox): CashBookMove {
  const { id, date, kind, what, category, state, doc, balanceAfterMinor } = move;
  return {
    id,
    date,
    kind,
    what,
    category,
    state,
    amount: fromMinor(move.amountMinor, currency),
    balanceAfter: isPosted(move) && balanceAfterMinor !== null ? fromMinor(balanceAfterMinor, currency) : null,
    voidReason: state === 'void' ? (move.void?.reason ?? null) : null,
    doc,
    rate: rateOf(move),
    detail: moveDetail(move),
  };
}

/**
 * The blank row is spread first, so that the fields after it win over its defaults. The amount
 * keeps its sign beside the direction, and zero counts as 'in'.
 */
function moveAsLine(move: CashMove, box: CashBox): StatementTransaction {
  const { id, kind, what, category, state, amountMinor, balanceAfterMinor } = move;
  const { currency } = box;
  return {
    ...blankTxn(),
    id,
    date: move.date || null,
    type: kind,
    typeLabel: what,
    partnerName: what,
    direction: amountMinor >= 0 ? 'in' : 'out',
    state,
    amount: fromMinor(amountMinor, currency),
    currency,
    narrative: joinPresent([what, category]),
    balanceAfter: balanceAfterMinor === null ? null : { amount: fromMinor(balanceAfterMinor, currency), currency },
    isExchange: kind === 'exchange_in' || kind === 'exchange_out',
    rate: rateOf(move),
    accountName: box.name,
    accountType: 'CASH',
    walletKind: 'account',
    walletLabel: walletLabelOf(box),
    category,
  };
}

/**
 * Makes two lists from the same sorted moves: the transactions, with the posted ones only, and the
 * cash book's own rows, with the others as well. It needs the moves of earlier months too, because
 * the month's opening is carried on from them and they are counted in movesBefore.
 */
export function cashBookRequest({ mcId, companyLabel, bookName, box, moves, month, holder }: Month): StatementRequest {
  const { currency } = box;
  const period = monthOf(box.openingMinor, moves, month);
  // The service's balances follow its own order, which need not be that of the days.
  const byDay = period.moves
    .map((move) => ({ ...move, balanceAfterMinor: null }))
    .sort((one, other) => compareText(one.date, other.date));
  // The balances start from the month's own opening, so an opening of 150 followed by 3 in and 10
  // out reads 153 and 143. The ones sent were set to null above and cannot show through.
  const listed = withBalances(period.opening, byDay);
  const closing = fromMinor(period.closing, currency);
  const from = `${month}-01`;
  return {
    managedClientId: mcId,
    format: 'pdf',
    docType: 'bank',
    title: `Cash book · ${bookName}`,
    bankName: bookName,
    transactions: listed.filter(isPosted).map((move) => moveAsLine(move, box)),
    from,
    to: endOfMonth(month),
    rangeLabel: longMonthText(from),
    clientLabel: companyLabel,
    walletLabel: walletLabelOf(box),
    ...(holder && { accountHolder: holder }),
    accounts: [{ number: box.id, name: box.name, currency, balance: closing, bank: bookName }],
    cashBook: {
      box: box.id,
      boxName: box.name,
      book: bookName,
      currency,
      opening: fromMinor(period.opening, currency),
      boxOpening: fromMinor(box.openingMinor, currency),
      boxOpenedAt: box.openedAt?.slice(0, 10) ?? null,
      movesBefore: period.before.filter(isPosted).length,
      closing,
      moves: listed.map((move) => moveAsRow(move, box)),
    },
  };
}

export async function cashBookPdf(
  mcId: number,
  boxId: string,
  month: string,
  holder: AccountHolder | null,
): Promise<CashResult<{ savedTo: string; lines: number; notCertified: string | null }>> {
  // The month is tested by its first day, so that an impossible one is refused before anything is
  // read.
  if (!isDay(`${month}-01`)) return failure('Pick a month');
  // The book comes before the moves, as it tells whether the box still exists and gives its name,
  // currency and opening. A failed read is handed back as it is.
  const read = await book(mcId);
  if (!read.ok) return read;
  const box = read.book.boxes.find(({ id }) => id === boxId);
  if (!box) return failure('This cash box is no longer there', BOX_GONE);
  const all = await moves(mcId, box.id);
  if (!all.ok) return all;

  // A company that is not listed goes by its book's uid, and failing that by an empty label.
  const companyLabel = listEntities().find(({ id }) => id === mcId)?.label ?? bookUidOf(mcId) ?? '';
  const request = cashBookRequest({
    mcId,
    companyLabel,
    bookName: read.book.name,
    box,
    moves: all.items,
    month,
    holder,
  });
  const saved = await exportHistory(request);
  // An empty error text gets the general words too, which `??` would let through.
  if (!saved.ok) return failure(saved.error || 'The PDF was not written');
  return { ok: true, savedTo: saved.savedTo, lines: saved.rowsExported, notCertified: saved.notCertified ?? null };
}
