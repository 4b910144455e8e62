/** The assistant's view of a company's bank lines: the whole history, at all its banks. Nothing here writes. */
import { atOnce, mapInSteps, promptly, type Steps } from '#core/base/steps';
import { inSlices } from '#core/ledger/slices';
import { keptOfReturned } from '#core/payments/returned';
import { primaryOf, scopeIds, scopeSql } from '#core/store/companies';
import { reportedKind } from '#core/store/companies/connections';
import { fromSnapshot, sql } from '#core/store/db';
import { get } from '#core/store/managed-clients';
import { ownTransferSteps } from '#core/store/own-transfers';
import { bankName } from '#shared/bank-kinds';
import { uniqueBy } from '#shared/collections';
import { isOwnMove, MARKED_OWN } from '#shared/spending';
import { parseTxnKey, txnKey } from '#shared/txn-key';
import { isPresent } from '#shared/values';
import { type AskFilter, whereOf } from './filter';
import { type AskRow, partsIn, ROW_SELECT, type SourceRow, toRow } from './row';

/** What one question reads with. Pairing own transfers takes the whole ledger, so it is done once for all its reads. */
export interface AskContext {
  mcId: number;
  ownMoves: ReadonlySet<string>;
  /** What counts of the payments that came back. */
  kept: ReadonlyMap<string, number>;
  banks: ReadonlyMap<number, string>;
}

const KEYS_PER_STEP = 500;

export function readPromptly<Result>(steps: Steps<Result>): Promise<Result> {
  return promptly(fromSnapshot(steps));
}

export function bankNames(mcId: number): Map<number, string> {
  const clients = scopeIds(mcId).map(get).filter(isPresent);
  return new Map(clients.map((client) => [client.id, bankName(reportedKind(client))]));
}

/** Those within one bank, as it says itself. An exchange usually has its own category. */
function movesWithinBanks(mcId: number): string[] {
  const scope = scopeSql(mcId);
  return sql<string>(`
    SELECT managed_client_id || ':' || transfer_id FROM bank_transactions
    WHERE ${scope.sql} AND direction IN ('in', 'out') AND ${MARKED_OWN} AND category IS NOT 'FX'
  `)
    .pluck()
    .all(...scope.args);
}

export async function contextOf(mcId: number): Promise<AskContext> {
  const betweenBanks = await readPromptly(ownTransferSteps(mcId));
  const ownMoves = new Set([...betweenBanks, ...movesWithinBanks(mcId)]);
  return { mcId, ownMoves, kept: await readPromptly(keptOfReturned(mcId)), banks: bankNames(mcId) };
}

/** Money exchanged between the company's own currencies is no more spending than money moved between its accounts. */
function passes(row: AskRow, { ownFunds, category, document }: AskFilter): boolean {
  const mode = ownFunds ?? (isOwnMove({ category: category ?? null }) ? 'include' : 'exclude');
  if (mode === (isOwnMove(row) ? 'exclude' : 'only')) return false;
  return partsIn(row, category).length > 0 && (!document || row.docState === document);
}

/** Hands over every matching row, in no order. */
export function rowsFor(context: AskContext, filter: AskFilter, take: (row: AskRow) => void): Promise<void> {
  const scan = inSlices<SourceRow>(
    (lines) => `${ROW_SELECT} FROM ${lines}`,
    whereOf(context.mcId, filter),
    (stored) => {
      const row = toRow(stored, context);
      if (passes(row, filter)) take(row);
    },
  );
  return readPromptly(scan);
}

/** A key without a bank is a transfer of the primary one. */
function* storedByKeys(mcId: number, keys: readonly string[]): Steps<SourceRow[]> {
  const scope = scopeIds(mcId);
  const primary = primaryOf(mcId);
  const named = keys
    .map((key) => parseTxnKey(key.trim()) ?? { mcId: primary, transferId: key.trim() })
    .filter((line) => scope.includes(line.mcId));
  const read = sql<SourceRow>(
    `${ROW_SELECT} FROM bank_transactions bt WHERE bt.managed_client_id = ? AND bt.transfer_id = ?`,
  );
  const lines = uniqueBy(named, (line) => txnKey(line.mcId, line.transferId));
  return (yield* mapInSteps(lines, KEYS_PER_STEP, (line) => read.get(line.mcId, line.transferId))).filter(isPresent);
}

/** In the order asked. A key that names no line of the company gives no row. */
export function rowsByKeys(context: AskContext, keys: readonly string[]): AskRow[] {
  return atOnce(storedByKeys(context.mcId, keys)).map((stored) => toRow(stored, context));
}

function* lookUp(mcId: number, keys: readonly string[]): Steps<AskRow[]> {
  const lines = yield* storedByKeys(mcId, keys);
  const days = lines.flatMap(({ date }) => date || []).sort();
  const ownMoves = days.length > 0 ? yield* ownTransferSteps(mcId, days[0], days.at(-1)) : new Set<string>();
  const context = { ownMoves, kept: yield* keptOfReturned(mcId), banks: bankNames(mcId) };
  return yield* mapInSteps(lines, KEYS_PER_STEP, (stored) => toRow(stored, context));
}

/** `rowsByKeys` outside a question: own transfers are paired only around the days of these lines. */
export function lookUpRows(mcId: number, keys: readonly string[]): Promise<AskRow[]> {
  return readPromptly(lookUp(mcId, keys));
}
