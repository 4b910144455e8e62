/** What arrived since the person last looked. */
import { PackedList } from '#core/base/packed-list';
import { eachInSteps, type Steps } from '#core/base/steps';
import { countRows } from '#core/company/overview/needs';
import { FEE_KEY_END } from '#core/ledger/past-balances';
import { storedDecisions } from '#core/payments/approval/decisions';
import type { PaymentRow } from '#core/payments/records';
import { databaseTime, placeholders, sql } from '#core/store/db';
import { guarded, guardedSteps } from '#core/store/guarded';
import { localDay } from '#shared/days';
import { parseStamp } from '#shared/stamps';
import { eachMove, flowsOf, type MoveRow, ROWS_PER_STEP } from '../reads/transactions';
import type { HomeCompany, SinceSummary } from '../records';
import { addAmount } from './series';

/** When each decision on the company's payments was made. Questions and answers decide nothing. */
export function decisionTimes(ids: readonly number[]): number[] {
  const query = `SELECT * FROM outgoing_payments WHERE managed_client_id IN (${placeholders(ids)}) AND approval_json <> ''`;
  const decided = guarded('the decisions', () => sql<PaymentRow>(query).all(...ids)) ?? [];
  return decided
    .flatMap(storedDecisions)
    .filter(({ decision }) => decision === 'approved' || decision === 'declined')
    .map(({ at }) => parseStamp(at));
}

/** The time at which a document was read. Its index repeats these words. */
export const READ_AT = 'coalesce(vision_parsed_at, parsed_at)';

/** Zero when the rows cannot be read. The table and the condition come from our own code. */
export function countOf(mcId: number, table: string, condition?: string, ...values: string[]): number {
  return guarded(`the rows of ${table}`, () => countRows(mcId, table, condition, ...values)) ?? 0;
}

/** Of a payment that was known before. Revolut's fees of a year got their rows with one update. */
const IS_FEE_OF_KNOWN = `transfer_id LIKE '%${FEE_KEY_END}' AND EXISTS (
  SELECT 1 FROM bank_transactions AS paid WHERE paid.managed_client_id = txn.managed_client_id
    AND paid.transfer_id = replace(txn.transfer_id, '${FEE_KEY_END}', '') AND paid.first_seen_at <= ?)`;

/** The years before are the history of a bank that was added since, and no news. */
function* eachNewMove(ids: readonly number[], time: number, take: (move: MoveRow) => void): Steps {
  const after = databaseTime(time);
  const known = sql('SELECT 1 FROM bank_transactions WHERE managed_client_id = ? AND first_seen_at <= ? LIMIT 1');
  for (const id of ids) {
    const from = known.get(id, after) ? '' : localDay(time);
    const isNews = `first_seen_at > ? AND coalesce(date, '') >= ? AND NOT (${IS_FEE_OF_KNOWN})`;
    yield* eachMove([id], isNews, [after, from, after], take);
  }
}

export function* sinceOf(company: HomeCompany, time: number): Steps<SinceSummary> {
  const { mcId, ids } = company;
  const after = databaseTime(time);
  const moves = new PackedList<MoveRow>();
  let [from, to] = ['', ''];
  const take = (move: MoveRow) => {
    moves.push(move);
    if (move.date && (!from || move.date < from)) from = move.date;
    if (move.date > to) to = move.date;
  };
  yield* guardedSteps('the new transactions', () => eachNewMove(ids, time, take));

  const summary: SinceSummary = {
    since: new Date(time).toISOString(),
    in: {},
    out: {},
    inCount: 0,
    outCount: 0,
    docsRead: countOf(mcId, 'parsed_invoices', `datetime(${READ_AT}) > ?`, after),
    receipts: countOf(mcId, 'external_receipts', 'datetime(created_at) > ?', after),
    decisions: decisionTimes(ids).filter((at) => at > time).length,
  };
  if (!from) return summary;
  const sizeOf = yield* flowsOf(company, { from, to });
  yield* eachInSteps(moves, ROWS_PER_STEP, (move) => {
    const size = sizeOf(move);
    if (size === 0) return;
    addAmount(summary[move.direction], move.currency, size);
    summary[move.direction === 'in' ? 'inCount' : 'outCount'] += 1;
  });
  return summary;
}
