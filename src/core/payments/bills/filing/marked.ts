/**
 * The payments of bills that were paid outside the app, and marked as paid. Without its payment such a bill counts in the budget
 * beside it, since the service ties only one of the bill's very sum.
 */
import { perRun } from '#core/base/lifecycle';
import { signals } from '#core/base/signals';
import { isWagesPaper } from '#core/documents/rights';
import { hasRole } from '#core/identity/access';
import { autoReconcile } from '#core/reconcile/auto';
import { LEAST_PAID_SHARE } from '#core/reconcile/combined';
import { isStillOpen } from '#core/reconcile/documents';
import { scopeSql } from '#core/store/companies';
import { sql } from '#core/store/db';
import { addDays, utcDay } from '#shared/days';
import { isLikelyPayee, type Paying } from '../../earlier/same-invoice';
import { LISTED_WITHIN } from '../../earlier/sources/marked';
import { bringPaidBillsFor } from '.';
import { askedByOpenBills, billsOfDocuments, billsPaidOutside } from './papers';

/** Days. Later, whoever wants it matched asks for that. */
const LOOKED_FOR = 90;

/** By company, what there was when its bills were last looked at. */
const lookedAt = perRun(() => new Map<number, string>());

function isLike(one: Paying, other: Paying): boolean {
  const [less = 0, more = 0] = [one.amount, other.amount].sort((a, b) => a - b);
  return one.currency === other.currency && less >= more * LEAST_PAID_SHARE && isLikelyPayee(one, other);
}

/** By document, the last day on which the bank can have listed its payment. */
function markedPapers(primary: number): Map<number, string> {
  const since = addDays(utcDay(), -LOOKED_FOR);
  // A payslip that was scanned as a bill is matched with the pay.
  const marked = billsPaidOutside(primary).filter(
    ({ markedOn, isTied, invoiceNumber }) =>
      markedOn >= since && !isTied && !isWagesPaper({ invoice_number: invoiceNumber }),
  );
  // A bill that nobody has marked yet has no document that could keep its payment from them.
  const open = marked.length > 0 ? askedByOpenBills(primary) : [];
  const lastDays = new Map(
    marked
      .filter((bill) => !open.some((other) => isLike(bill, other)))
      .map(({ bill, markedOn }) => [bill, addDays(markedOn, LISTED_WITHIN)]),
  );
  return new Map(
    [...billsOfDocuments(primary)].flatMap(([id, bill]) => {
      const lastDay = lastDays.get(bill);
      return lastDay && isStillOpen(id) ? [[id, lastDay]] : [];
    }),
  );
}

/** Grows with each payment that the banks show. */
function shownPayments(primary: number): unknown {
  const scope = scopeSql(primary);
  return sql(`SELECT count(*), max(first_seen_at) FROM bank_transactions WHERE ${scope.sql}`).get(...scope.args);
}

/** Somebody has said that these were paid, so what else is open in Records is left to whoever has all of it matched. */
export async function matchMarkedBills(primary: number): Promise<void> {
  if (!hasRole(primary, 'docs.add')) return;
  const papers = markedPapers(primary);
  if (papers.size === 0) return;
  // Most readings bring nothing new, and looking through a large ledger takes seconds.
  const found = JSON.stringify([...papers, shownPayments(primary)]);
  if (lookedAt().get(primary) === found) return;
  lookedAt().set(primary, found);
  await autoReconcile(primary, { only: papers });
}

/** The payment is mostly there before somebody marks its bill. */
export async function matchMarkedNow(primary: number): Promise<void> {
  await signals().syncWanted(primary);
  await bringPaidBillsFor(primary);
  await matchMarkedBills(primary);
}
