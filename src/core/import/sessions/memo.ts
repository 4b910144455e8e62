/** What is kept in memory of each session, so that going from line to line reads little. It is never saved. */
import { attempt, background } from '#core/base/background';
import { perRun } from '#core/base/lifecycle';
import { promptly } from '#core/base/steps';
import { mayStillRead } from '#core/identity/access';
import { fromSnapshot } from '#core/store/db';
import { SingleFlights, withTimeout } from '#shared/async';
import type { BillRow } from '#shared/bills/row';
import { after, now } from '#shared/clock';
import { MINUTE_MS, SECOND_MS } from '#shared/days';
import type { ImportLine } from '#shared/import/lines';
import { type DuplicateFinder, duplicateFinder } from '../candidates/duplicates';
import { type PaymentFinder, paymentFinder } from '../candidates/payments';
import { countPayments, type LedgerPayment, readBills, readHeld, readPayments } from './company-records';

const TTL_MS = 5 * MINUTE_MS;
const HELD_TTL_MS = 30 * SECOND_MS;
/** A line that is a bill passes for an unpaid invoice until the bills are known. */
const RETRY_MS = 10 * SECOND_MS;
const BILLS_WAIT_MS = 2 * SECOND_MS;

/** The company's payments, newest first, and the search for a line's among them. */
export interface Ledger {
  payments: LedgerPayment[];
  find: PaymentFinder<LedgerPayment>;
}

interface Kept<Value> {
  value: Value;
  until: number;
}

export interface SessionMemo {
  lines: ImportLine[] | null;
  bills: Kept<BillRow[]> | null;
  /** The search among the company's documents. Set it to null after writing any. */
  held: Kept<DuplicateFinder> | null;
  /** The lines whose linked files are being fetched. */
  fetching: Set<number>;
  /** By line, the sentence of its last failed fetch. */
  fetchErrors: Map<number, string>;
  committing: boolean;
}

/** The session that a load belongs to. */
interface Owner {
  id: string;
  managed_client_id: number;
}

const state = perRun(() => ({
  memos: new Map<string, SessionMemo>(),
  /** A ledger is large, so only the company's that was asked for last is kept. */
  ledger: null as (Kept<Ledger> & { mcId: number; count: number }) | null,
  ledgerLoads: new SingleFlights<number, Ledger>(),
  billLoads: new SingleFlights<string, void>(),
}));

export function memoOf(sessionId: string): SessionMemo {
  const { memos } = state();
  let memo = memos.get(sessionId);
  if (!memo) {
    const unread = { lines: null, bills: null, held: null };
    memo = { ...unread, fetching: new Set(), fetchErrors: new Map(), committing: false };
    memos.set(sessionId, memo);
  }
  return memo;
}

export function forgetMemo(sessionId: string): void {
  state().memos.delete(sessionId);
}

function keep<Value>(value: Value, ms: number): Kept<Value> {
  return { value, until: now() + ms };
}

function fresh<Value>(kept: Kept<Value> | null): Value | null {
  return kept && now() < kept.until ? kept.value : null;
}

async function readLedger(mcId: number): Promise<Ledger> {
  const count = countPayments(mcId);
  const payments = await promptly(fromSnapshot(readPayments(mcId)));
  const ledger = { payments, find: paymentFinder(payments) };
  const kept = { mcId, count, ...keep(ledger, TTL_MS) };
  state().ledger = kept;
  after(TTL_MS, () => {
    if (state().ledger === kept) state().ledger = null;
  });
  return ledger;
}

/**
 * The company's payments, as they were at most five minutes ago. A bank that was read since is seen at once. Whoever may not see
 * them has none.
 */
export async function ledgerFor({ managed_client_id: mcId }: Owner): Promise<Ledger> {
  if (!mayStillRead(mcId, 'txn.read')) return { payments: [], find: () => [] };
  const { ledger, ledgerLoads } = state();
  const known = ledger?.mcId === mcId && ledger.count === countPayments(mcId) ? fresh(ledger) : null;
  return known ?? ledgerLoads.run(mcId, () => readLedger(mcId));
}

/** Waits until the company's bills are known, as far as the service answers now. */
export async function loadBills({ id, managed_client_id: mcId }: Owner): Promise<void> {
  const memo = memoOf(id);
  if (fresh(memo.bills)) return;
  await state().billLoads.run(id, async () => {
    const { bills, isAnswered } = await readBills(mcId);
    memo.bills = keep(bills, isAnswered ? TTL_MS : RETRY_MS);
  });
}

/** Waits a moment for bills that were never known, or a line that is one of them would pass for something else. */
export async function awaitFirstBills(owner: Owner): Promise<void> {
  if (memoOf(owner.id).bills) return;
  const load = attempt('[import] bills', () => loadBills(owner));
  await withTimeout(load, BILLS_WAIT_MS, () => {});
}

/** The bills known so far. Newer ones are asked for, but not waited for. */
export function billsSoFar(owner: Owner): BillRow[] {
  background('[import] bills', () => loadBills(owner));
  return memoOf(owner.id).bills?.value ?? [];
}

export function heldFor({ id, managed_client_id: mcId }: Owner): DuplicateFinder {
  const memo = memoOf(id);
  const known = fresh(memo.held);
  if (known) return known;
  const find = duplicateFinder(readHeld(mcId));
  memo.held = keep(find, HELD_TTL_MS);
  return find;
}
