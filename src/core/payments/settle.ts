/**
 * The ledger has the last word on a payment. One whose answer was lost, or that was cancelled here after the bank had
 * it, counts as executed once the bank's own completed transaction for it is stored. One that the bank gave back has
 * failed, and what it paid is owed again. Only an id leads to a payment's transaction, never likeness.
 */

import { daysAgo } from '#core/bank/api-connector/rows';
import { isPortalBank } from '#core/bank/capabilities';
import { DEAD_TRANSFER_STATUSES, PENDING_TRANSFER_STATUSES } from '#core/bank/wise/ledger/transfers';
import { background } from '#core/base/background';
import { linkDocument } from '#core/documents/links';
import { canAct } from '#core/identity/access';
import { RETURNED_WITHIN_DAYS, returnOf, returnsAmong } from '#core/ledger/returned';
import { isUnconfirmed, parseStoredOrNull, storedRecordOf } from '#core/ledger/transactions';
import { followPayments } from '#core/payroll/matched';
import { markDirtyLazy } from '#core/sharing/changed';
import { withoutHooks } from '#core/sharing/outbox/hooks';
import { scopeIds } from '#core/store/companies';
import { sql } from '#core/store/db';
import { type BankTransaction, hasComeBack, isSettledState, isVoidState } from '#shared/bank-records';
import { uniqueBy } from '#shared/collections';
import { addDays, OPEN_END } from '#shared/days';
import { record, text } from '#shared/values';
import { canBePaidBy, ledgerIdsOf } from './booked';
import {
  isTransferOfAnother,
  markExecuted,
  markFailed,
  markGivenBack,
  noteBankRef,
  noteBankState,
  payingBankName,
} from './intents';
import { type PaymentRow, toOutgoing } from './records';

type Traceable = PaymentRow & { bankId: string };

/** The clock of the computer on which a payment was begun can be days ahead of the bank's. */
const CLOCK_MARGIN_DAYS = 7;

/**
 * An API bank's rows have ids of our making, and carry the bank's own as their reference. Months can pass before a payment
 * is approved or released. Few are open, so all rows since then are read for them.
 */
function apiTransactionsOf({ managed_client_id: mcId, bankId, ...row }: Traceable): BankTransaction[] {
  const { status, created_at, executed_at } = row;
  const stored = sql<string>(
    `SELECT data FROM bank_transactions
     WHERE managed_client_id = @mcId AND NOT unconfirmed
       AND date >= date(@created_at, '-${CLOCK_MARGIN_DAYS} days')
       AND date <= iif(@status = 'pending', '${OPEN_END}', date(coalesce(date(@executed_at), @created_at), '+60 days'))
       AND CASE WHEN json_valid(data) THEN data ->> 'bankReference' END IN (SELECT value FROM json_each(@ids))`,
  ).pluck();
  const found = stored.all({ mcId, status, created_at, executed_at, ids: JSON.stringify(ledgerIdsOf(bankId)) });
  return found.flatMap((data) => parseStoredOrNull(data) ?? []);
}

function portalTransactionsOf({ managed_client_id: mcId, created_at, bankId }: Traceable): BankTransaction[] {
  const paid = isUnconfirmed(mcId, bankId) ? null : storedRecordOf(mcId, bankId);
  return paid && text(paid.date) >= addDays(created_at.slice(0, 10), -CLOCK_MARGIN_DAYS) ? [paid] : [];
}

function storedTransactionsOf(row: Traceable): BankTransaction[] {
  return isPortalBank(row.managed_client_id) ? portalTransactionsOf(row) : apiTransactionsOf(row);
}

/** What came back may bear no id of the payment, but the reference of the transaction that made it, or only the payee. */
function isGivenBack(row: Traceable, made?: BankTransaction): boolean {
  const { managed_client_id: mcId, bankId: key, amount, currency, created_at, payment_type } = row;
  const txn = made ?? { partnerName: row.beneficiary_name, partnerAccount: row.beneficiary_iban };
  return (
    payment_type !== 'internal' && returnOf({ mcId, key, amount, currency, day: created_at.slice(0, 10), txn }) !== null
  );
}

/** What the ledger holds of the payment: the transaction that made it, and what its bank says of that. */
function storedStandingOf(row: Traceable): { made: BankTransaction; standing: string | null } | null {
  if (isTransferOfAnother(row.bankId, row.idempotency_key)) return null;
  const found = storedTransactionsOf(row);
  const made = found.find(isOutgoing);
  if (!made || !canBePaidBy(toOutgoing(row), made)) return null;
  return { made, standing: isGivenBack(row, made) ? 'returned' : standingOf(row, found) };
}

/**
 * Wise books the debit at once, and it stays in the ledger when the money comes back. So Wise's own word of the transfer counts
 * too, but not one in capitals that it is under way: an earlier reading of the ledger said that, perhaps on another device.
 */
function isPaidAtBank({ bank_state }: PaymentRow, standing: string | null): boolean {
  const told = text(bank_state);
  const isHeldUp = PENDING_TRANSFER_STATUSES.includes(told) || DEAD_TRANSFER_STATUSES.includes(told.toLowerCase());
  return !isHeldUp && isSettledState(standing);
}

/** A payment whose transfer was known before has its document already, unless it was cancelled. */
function linkSourceDocument(row: Traceable, paid: BankTransaction): void {
  const { source_invoice_id: documentId, managed_client_id: txnMc } = row;
  if (!documentId || (row.bank_transfer_id && row.status !== 'cancelled')) return;
  background('[payments] linking the document', () =>
    linkDocument(documentId, text(paid.id), { by: 'auto', txnMc, isSentFor: true }),
  );
}

/** The log would refuse the entry of a person who may not pay. */
function asMayBeShared(payerId: number, move: () => void): void {
  if (canAct(payerId, 'payments.execute')) {
    move();
    markDirtyLazy(payerId, 'payments');
  } else withoutHooks(move);
}

/** The executed payments whose ledger may show that the money came back. Nearly every payment stays paid. */
function perhapsReturned(mcId: number): Traceable[] {
  const first = firstReturnableDay(mcId, daysAgo(RETURNED_WITHIN_DAYS));
  if (!first) return [];
  const executed = sql<Traceable>(
    `SELECT *, coalesce(bank_transfer_id, bank_ref) AS bankId FROM outgoing_payments
     WHERE managed_client_id = ? AND status = 'executed' AND created_at >= ? AND bankId NOTNULL`,
  ).all(mcId, first);
  if (isPortalBank(mcId)) return executed;
  // Looking for each in the ledger of an API bank would read all of its rows every time.
  const returned = sql<string | null>(
    `SELECT CASE WHEN json_valid(data) THEN data ->> 'bankReference' END FROM bank_transactions
     WHERE managed_client_id = ? AND direction IN ('in', 'neutral') AND date >= ?`,
  ).pluck();
  const references = new Set(returned.all(mcId, first));
  return executed.filter((row) => ledgerIdsOf(row.bankId).some((id) => references.has(id)) || isGivenBack(row));
}

/** A bank may have made one all the same that it had refused, or have taken back what it had returned. */
function unpaid(mcId: number): Traceable[] {
  return sql<Traceable>(
    `SELECT *, coalesce(bank_transfer_id, bank_ref) AS bankId FROM outgoing_payments
     WHERE managed_client_id = ? AND bankId NOTNULL
       AND (status IN ('pending', 'cancelled') OR (status = 'failed' AND created_at >= ?))`,
  ).all(mcId, daysAgo(RETURNED_WITHIN_DAYS));
}

function isNewsOfNoPayment({ status }: PaymentRow, standing: string): boolean {
  if (status === 'failed') return false;
  return status === 'cancelled' ? hasComeBack(standing) : isVoidState(standing);
}

/**
 * Each device works this out by itself. The log takes no step after a cancellation, and a payment can be heard of after its
 * bank was read, so no other way tells all of them the same.
 */
function settle(row: Traceable): void {
  const { id, managed_client_id: payer, bankId, status } = row;
  const stored = storedStandingOf(row);
  if (!stored?.standing) return;
  const { made, standing } = stored;
  if (isNewsOfNoPayment(row, standing)) {
    noteBankState(id, standing);
    asMayBeShared(payer, () => endUnpaid(row, standing));
  } else if (status !== 'executed' && isPaidAtBank(row, standing)) {
    asMayBeShared(payer, () => markExecuted(id, bankId));
    if (canAct(payer, 'payments.execute')) linkSourceDocument(row, made);
  }
}

export function settleFromLedger(mcId: number): void {
  for (const payer of scopeIds(mcId)) {
    for (const row of [...unpaid(payer), ...perhapsReturned(payer)]) settle(row);
  }
  followPayments(mcId);
}

/** Revolut pays on one request, so after a lost answer only its transaction, as it is read, can name the payment. */
function traceByRequestId(mcId: number, read: readonly BankTransaction[]): void {
  const untraced = sql<string>(
    `SELECT idempotency_key FROM outgoing_payments
     WHERE managed_client_id = ? AND status IN ('pending', 'cancelled') AND bank_transfer_id ISNULL AND bank_ref ISNULL`,
  );
  const keys = new Set(untraced.pluck().all(mcId));
  for (const { raw, bankReference } of read) {
    const key = text(record(raw).request_id);
    if (bankReference && keys.has(key)) noteBankRef(key, bankReference);
  }
}

const isOutgoing = ({ direction }: BankTransaction) => direction !== 'in';

/** The bank's word for the payment, from the transactions under its id. */
function standingOf({ payment_type }: PaymentRow, found: readonly BankTransaction[]): string | null {
  const returns = returnsAmong(found);
  const [made, ...anew] = found.filter(isOutgoing);
  const isBack = made && [made, ...anew].every((txn) => returns.has(txn));
  if (isBack && payment_type !== 'internal') return 'returned';
  return made ? text(made.raw.transferStatus) || made.state : null;
}

function endUnpaid({ id, managed_client_id: mcId, status, executed_at }: PaymentRow, standing: string): void {
  const bank = payingBankName(mcId) ?? 'The bank';
  if (status === 'executed' || executed_at || hasComeBack(standing)) markGivenBack(id, `${bank} gave the money back.`);
  else markFailed(id, `${bank} did not make the payment.`);
}

/** The first day since then on which a payment was begun that its bank may still give back. */
export function firstReturnableDay(mcId: number, since: string): string | null {
  const first = sql<string | null>(
    `SELECT date(min(created_at), '-1 day') FROM outgoing_payments
     WHERE managed_client_id = ? AND status = 'executed' AND created_at >= ?`,
  );
  return first.pluck().get(mcId, since) ?? null;
}

/** Takes what the bank says of its payments from the transactions that were just read. */
export function followRead(mcId: number, read: readonly BankTransaction[]): void {
  traceByRequestId(mcId, read);
  const payments = sql<Traceable>(
    `SELECT *, coalesce(bank_transfer_id, bank_ref) AS bankId FROM outgoing_payments
     WHERE managed_client_id = ? AND bankId NOTNULL
       AND status IN ('pending', 'cancelled', 'executed', 'failed')`,
  ).all(mcId);
  if (payments.length === 0) return;
  const isPortal = isPortalBank(mcId);
  // What a portal calls its reference may be the payer's own.
  const byId = Map.groupBy(read, ({ id, bankReference }) => text(isPortal ? id : (bankReference ?? id)));
  for (const payment of payments) {
    const news = ledgerIdsOf(payment.bankId).flatMap((reference) => byId.get(reference) ?? []);
    followPayment(payment, news, isPortal);
  }
}

function followPayment(payment: Traceable, news: readonly BankTransaction[], isPortal: boolean): void {
  const { id, bankId, managed_client_id: mcId, status } = payment;
  // What was read may lack the payment itself, or what became of it since.
  const found = news.every(isOutgoing)
    ? news
    : uniqueBy([...news, ...storedTransactionsOf(payment)], (txn) => text(txn.id));
  const standing = standingOf(payment, found);
  if (!standing || isTransferOfAnother(bankId, payment.idempotency_key)) return;
  const isVoid = isVoidState(standing);
  // A portal's payment is paid at one stroke, so no word of it but the last matters.
  if (standing !== payment.bank_state && (isVoid || !isPortal)) noteBankState(id, standing);
  if (status === 'failed') {
    // The bank may have made it after all, and its word holds over any answer that it gave before.
    const stored = storedStandingOf(payment);
    const isPaid = stored && isPaidAtBank({ ...payment, bank_state: standing }, stored.standing);
    if (isPaid) asMayBeShared(mcId, () => markExecuted(id, bankId));
  } else if (isVoid && status !== 'cancelled') {
    const isOfPayment = found.some((txn) => isOutgoing(txn) && canBePaidBy(toOutgoing(payment), txn));
    if (isOfPayment) asMayBeShared(mcId, () => endUnpaid(payment, standing));
  }
}
