/** Payments that wait, for the owner or at the bank. */

import { mayRead } from '#core/identity/access';
import { type ApprovalState, stateOf, storedDecisions } from '#core/payments/approval/decisions';
import type { PaymentRow } from '#core/payments/records';
import { databaseTime, placeholders, sql } from '#core/store/db';
import { guarded } from '#core/store/guarded';
import type { Ability } from '#shared/abilities';
import { now } from '#shared/clock';
import { HOUR_MS } from '#shared/days';
import type { OwnerSaid } from '../records';

/** One of them is enough. */
const SEES_PAYMENTS = ['txn.read', 'payments.draft', 'payments.execute', 'payments.approve'] as const;

/** Those that the person may see, the oldest first. */
function paymentsWhere(banks: readonly number[], condition: string): PaymentRow[] {
  const ids = banks.filter((id) => SEES_PAYMENTS.some((ability) => mayRead(id, ability)));
  const query = `
    SELECT * FROM outgoing_payments WHERE managed_client_id IN (${placeholders(ids)}) AND ${condition}
    ORDER BY created_at, id`;
  return guarded('the waiting payments', () => sql<PaymentRow>(query).all(...ids)) ?? [];
}

/** Those that the owner was asked about, decided or not. */
export function askedOfOwner(ids: readonly number[]): PaymentRow[] {
  return paymentsWhere(ids, `status = 'awaiting_owner' AND approval_request_json IS NOT NULL`);
}

export function stateOfAsked(payment: PaymentRow): ApprovalState | null {
  return guarded('the decision', () => stateOf(payment, storedDecisions(payment)));
}

/** Of a company, the newest. What nobody clears away for long is not to push out the day's work. */
const MOST_LISTED = 3;
/** Younger ones may be on somebody's screen, or on their way. */
const BEING_MADE_MS = HOUR_MS;

function toSaid(payment: PaymentRow, said: OwnerSaid['said']): OwnerSaid {
  const { amount, currency, beneficiary_name: beneficiaryName, reference } = payment;
  const words = storedDecisions(payment).findLast(({ decision }) => decision === said)?.note ?? null;
  return { said, words, amount, currency, beneficiaryName, reference };
}

/** What the owner said last, of the payments of those banks where the person may do what follows. */
function saidOf(ids: readonly number[], said: OwnerSaid['said'], follows: Ability): OwnerSaid[] {
  const payments = askedOfOwner(ids.filter((id) => mayRead(id, follows)));
  return payments.filter((payment) => stateOfAsked(payment) === said).map((payment) => toSaid(payment, said));
}

/** Whoever lacked the bank's code left them, and their invoices are tied to them already. */
function unfinished(ids: readonly number[]): OwnerSaid[] {
  const before = databaseTime(now() - BEING_MADE_MS);
  const payers = ids.filter((id) => mayRead(id, 'payments.execute'));
  const begun = paymentsWhere(payers, `status = 'pending' AND bank_state IS NULL`);
  const left = begun.filter(({ created_at }) => created_at < before);
  return left.slice(-MOST_LISTED).map((payment) => toSaid(payment, 'unfinished'));
}

/** For whoever may answer the questions, cancel what was declined, and finish what was begun. */
export function ownerSaidOf(ids: readonly number[]): OwnerSaid[] {
  const declined = saidOf(ids, 'declined', 'payments.draft');
  return [...unfinished(ids), ...saidOf(ids, 'question', 'payments.draft'), ...declined.slice(-MOST_LISTED)];
}

/** What nobody has sent yet, for whoever may. One that was paid in the bank's own app stays until somebody cancels it. */
export function approvedToSend(ids: readonly number[]): OwnerSaid[] {
  return saidOf(ids, 'approved', 'payments.execute').slice(-MOST_LISTED);
}

/** Those that lie prepared at a bank. */
export function waitingAtBank(ids: readonly number[]): PaymentRow[] {
  return paymentsWhere(ids, `status = 'awaiting_bank'`);
}
