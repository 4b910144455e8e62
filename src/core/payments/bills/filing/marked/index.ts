/**
 * Matches the bills that were paid outside the app, and marked as paid, to their payments. Without its payment such a bill counts in the
 * budget beside it, since the service ties only one of the bill's very sum.
 */
import { perRun } from '#core/base/lifecycle';
import { signals } from '#core/base/signals';
import { promptly } from '#core/base/steps';
import { unlinkDocument } from '#core/documents/links';
import { documentRow } from '#core/documents/rows';
import { hasRole } from '#core/identity/access';
import { autoReconcile } from '#core/reconcile/auto';
import { guessedLinks } from '#core/reconcile/near-links';
import { loadHalves } from '#core/reconcile/strict/payments';
import { scopeSql } from '#core/store/companies';
import { sql } from '#core/store/db';
import { bringPaidBillsFor } from '..';
import { billsOfDocuments } from '../papers';
import { openMarkedBills } from './bills';
import { linksByCard, matchBoughtByCard } from './by-card';
import { matchInOrder } from './in-order';
import { matchPaidAnew } from './paid-anew';
import { paymentsOfMarked } from './payments';

/** By company, what there was when its bills were last looked at. */
const lookedAt = perRun(() => new Map<number, string>());

/** Grows with each payment that the banks show, or that gets its slip. */
function shownPayments(primary: number): unknown {
  const scope = scopeSql(primary);
  const shown = sql(`SELECT count(*), max(first_seen_at) FROM bank_transactions WHERE ${scope.sql}`);
  return [shown.get(...scope.args), loadHalves(primary).size];
}

/** Somebody has said that these were paid, so what else is open in Records is left to whoever has all of it matched. */
export async function matchMarkedBills(primary: number): Promise<void> {
  if (!hasRole(primary, 'docs.add')) return;
  matchPaidAnew(primary);
  const marked = openMarkedBills(primary);
  if (marked.size === 0) return;
  // Most readings bring nothing new, and looking through a large ledger takes seconds.
  // What came from a colleague may be read only after the bank.
  const readAt = [...marked.keys()].map((id) => documentRow(id)?.vision_parsed_at);
  const found = JSON.stringify([...marked, readAt, shownPayments(primary)]);
  if (lookedAt().get(primary) === found) return;
  lookedAt().set(primary, found);
  await autoReconcile(primary, { only: paymentsOfMarked(primary, marked) });
  await promptly(matchBoughtByCard(primary, marked));
  await promptly(matchInOrder(primary, marked));
}

/** The payment is mostly there before somebody marks its bill. */
export async function matchMarkedNow(primary: number): Promise<void> {
  await signals().syncWanted(primary);
  await bringPaidBillsFor(primary);
  lookedAt().delete(primary);
  await matchMarkedBills(primary);
}

/** For a bill that somebody has opened again: it was not paid after all, and what a pass has found may be for something else. */
export function dropGuesses(primary: number, bill: string): void {
  const ids = [...billsOfDocuments(primary)].flatMap(([id, own]) => (own === bill ? id : []));
  const guessed = ids.flatMap((id) => [...guessedLinks(id), ...linksByCard(id)]);
  for (const link of guessed) unlinkDocument(link.id, 'auto');
}
