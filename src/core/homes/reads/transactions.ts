/** A company's bank transactions, as the homes read them. */

import { eachInSteps, type Steps } from '#core/base/steps';
import { historyFrom } from '#core/company/overview/chart-facts';
import { mayRead } from '#core/identity/access';
import { STORED_SPLIT, splitOf } from '#core/ledger/allocations/stored';
import type { TransactionRow } from '#core/ledger/transactions';
import { flowSizes } from '#core/payments/returned';
import { sql } from '#core/store/db';
import { guarded, guardedSteps } from '#core/store/guarded';
import { hasLeftSql } from '#core/store/has-left';
import { ownTransferSteps } from '#core/store/own-transfers';
import { addDays } from '#shared/days';
import { type CategoryAmount, categoryParts, isOwnMove, MARKED_OWN } from '#shared/spending';
import { compareText } from '#shared/text';
import { txnKey } from '#shared/txn-key';
import { isPresent } from '#shared/values';
import type { DaySpan, HomeCompany, HomeTxn } from '../records';

export const ROWS_PER_STEP = 500;

/** A transaction that moved money. */
export interface MoveRow extends Pick<TransactionRow, 'managed_client_id' | 'transfer_id' | 'category'> {
  date: string;
  /** Without its sign. */
  amount: number;
  currency: string;
  direction: 'in' | 'out';
  /** The bank marks it as an exchange, or as a move between the customer's own accounts. */
  isOwn: number | null;
}

const MOVE_COLUMNS = `managed_client_id, transfer_id, coalesce(date, '') AS date, category, direction, abs(coalesce(amount, 0)) AS amount,
  coalesce(nullif(currency, ''), 'EUR') AS currency,
  ${MARKED_OWN} AS isOwn`;

/**
 * Those that the person may see. Their own query for each bank keeps them on its index, so that none waits for the rest
 * to be sorted.
 */
export function* eachMove<Extra extends object = object>(
  ids: readonly number[],
  condition: string,
  args: readonly string[],
  work: (move: MoveRow & Extra) => void,
  extraColumns = '',
): Steps {
  for (const id of ids.filter((bank) => mayRead(bank, 'txn.read'))) {
    const rows = sql<MoveRow & Extra>(`
      SELECT ${MOVE_COLUMNS}${extraColumns} FROM bank_transactions AS txn
      WHERE managed_client_id = ? AND direction IN ('in', 'out') AND ${condition}${hasLeftSql([id])}
    `);
    yield* eachInSteps(rows.iterate(id, ...args), ROWS_PER_STEP, work);
  }
}

/** Of those days, both included. */
export const WITHIN_DAYS = 'date >= ? AND date < ?';

function daysBounds({ from, to }: DaySpan): [string, string] {
  return [from, addDays(to, 1)];
}

/** The moves between the company's own banks. */
function* ownTransfersOf({ mcId, ids }: HomeCompany, { from, to }: DaySpan): Steps<Set<string>> {
  if (ids.length < 2) return new Set();
  return (yield* guardedSteps('the own transfers', () => ownTransferSteps(mcId, from, to))) ?? new Set();
}

/** How much of each move came into the company or left it: nothing of what only moved within, or came back. */
export function* flowsOf(company: HomeCompany, span: DaySpan): Steps<(move: MoveRow) => number> {
  const ownTransfers = yield* ownTransfersOf(company, span);
  const sizeOf = yield* flowSizes(company.mcId);
  return (move) => {
    const crossBank = ownTransfers.has(txnKey(move.managed_client_id, move.transfer_id));
    return isOwnMove({ category: move.category, sameProfile: Boolean(move.isOwn), crossBank }) ? 0 : sizeOf(move);
  };
}

/** The first day of the company's history of money in and out. */
export function historyStart(ids: readonly number[]): string | null {
  const starts = ids.map((id) => guarded('the start of the history', () => historyFrom(id)));
  return starts.filter(isPresent).sort()[0] ?? null;
}

export function ledgerFromOf(ids: readonly number[]): string | null {
  return guarded('the first transaction', () => {
    const first = sql<string>(`
      SELECT date FROM bank_transactions WHERE managed_client_id = ? AND date <> '' ORDER BY date LIMIT 1
    `).pluck();
    return ids.flatMap((id) => first.get(id) ?? []).sort()[0] ?? null;
  });
}

/** Spans that meet or overlap become one, so that no day is read twice. */
function joined(spans: readonly DaySpan[]): DaySpan[] {
  const all: DaySpan[] = [];
  for (const span of spans.filter(({ from, to }) => from <= to).sort((a, b) => compareText(a.from, b.from))) {
    const last = all.at(-1);
    if (last && span.from <= addDays(last.to, 1)) last.to = [last.to, span.to].sort()[1] ?? last.to;
    else all.push({ ...span });
  }
  return all;
}

type ShownColumns = Pick<TransactionRow, 'category_source' | 'compliance_status' | 'wallet_kind'> & {
  partner: string | null;
  split: string;
};

/** What a payment bought, by the rule of the charts and the statements. Null where its category says it. */
function partsOf(move: MoveRow & ShownColumns, amount: number): CategoryAmount[] | null {
  const { category_source: categorySource, currency, direction, split } = move;
  if (direction === 'in') return null;
  const category = move.category || 'Other';
  const parts = categoryParts({ category, categorySource, amount, currency }, splitOf(split));
  return parts.some((part) => part.category !== category) ? parts : null;
}

/** Those of the given days, by date and then by transfer id. */
export function* txnsIn(company: HomeCompany, ranges: readonly DaySpan[]): Steps<HomeTxn[]> {
  const spans = joined(ranges);
  const [first, last] = [spans[0], spans.at(-1)];
  if (!first || !last) return [];
  const ownTransfers = yield* ownTransfersOf(company, { from: first.from, to: last.to });
  const sizeOf = yield* flowSizes(company.mcId);
  const found: { key: string; txn: HomeTxn }[] = [];
  const take = (move: MoveRow & ShownColumns) => {
    const { managed_client_id, transfer_id, compliance_status } = move;
    const size = sizeOf(move);
    const parts = partsOf(move, size);
    const isOwn = Boolean(move.isOwn) || size === 0 || ownTransfers.has(txnKey(managed_client_id, transfer_id));
    const txn: HomeTxn = {
      d: move.date.slice(0, 10),
      a: size || move.amount,
      c: move.currency,
      dir: move.direction,
      cat: move.category,
      ...(parts && { parts }),
      p: move.partner,
      ...(isOwn && { own: true }),
      ...(compliance_status && { doc: compliance_status }),
      ...(move.wallet_kind === 'card' && { card: true }),
    };
    found.push({ key: `${move.date} ${transfer_id}`, txn });
  };
  const extra = `, category_source, compliance_status, wallet_kind,
    iif(json_valid(data), data ->> 'partnerName', NULL) AS partner, ${STORED_SPLIT} AS split`;
  yield* guardedSteps('the transactions', function* () {
    for (const span of spans) yield* eachMove(company.ids, WITHIN_DAYS, daysBounds(span), take, extra);
  });
  return found.sort((a, b) => compareText(a.key, b.key)).map(({ txn }) => txn);
}
