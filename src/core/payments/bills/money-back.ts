/**
 * The service opens a bill again only while it is being paid. So it still calls one paid whose money came back later,
 * and here alone is known that it is owed again.
 */
import { priorState } from '#core/sharing/objects';
import { companyUidOf } from '#core/sharing/outbox';
import { scopeSql } from '#core/store/companies';
import { sql } from '#core/store/db';
import type { BillDetail } from '#shared/bills/detail';
import type { BillCounts } from '#shared/bills/vocabulary';
import { isSent } from '#shared/payment-states';
import { joinWords } from '#shared/text';
import { isOneOf, text } from '#shared/values';
import { inAnyCurrency } from '#shared/written-money';
import { paidForDocuments, restOf } from '../earlier/find';
import { payingBankName } from '../intents';
import { type PaymentRow, wasReturned } from '../records';

/** By a transfer that was matched to its document, since the app's own payments are looked for first. */
function isPaidByHand({ source_invoice_id: document, amount, currency }: PaymentRow): boolean {
  return document !== null && restOf(amount, currency, paidForDocuments([document]).get(document) ?? []) === 0;
}

/**
 * By bill, the transfers with which this app has paid it. The service does not know how each bank's ledger writes them, and
 * goes on naming a payment that came back, for which there may be none.
 */
export function transfersForBills(primary: number): Map<string, string[]> {
  const scope = scopeSql(primary);
  const rows = sql<PaymentRow>(
    `SELECT * FROM outgoing_payments
     WHERE (status IN ('executed', 'posted') OR status = 'failed' AND bill_id NOTNULL) AND ${scope.sql}`,
  ).all(...scope.args);
  const [returned, paid] = [rows.filter(wasReturned), rows.filter(({ status }) => isSent(status))];
  const transfers = new Map(returned.map((row) => [text(row.bill_id), transfersSince(row, paid)]));
  for (const row of paid) {
    if (row.bill_id && row.bank_transfer_id && !transfers.has(row.bill_id))
      transfers.set(row.bill_id, [row.bank_transfer_id]);
  }
  return transfers;
}

function transfersSince({ bill_id, source_invoice_id: document }: PaymentRow, paid: readonly PaymentRow[]): string[] {
  const since = paid.filter((row) => row.bill_id === bill_id || (document && row.source_invoice_id === document));
  return since.flatMap(({ bank_transfer_id }) => bank_transfer_id ?? []);
}

/** By bill, the payment that its bank gave back, until the bill is being paid anew. */
function givenBack(primary: number, bill: string | null = null): Map<string, PaymentRow> {
  const scope = scopeSql(primary, 'payment.managed_client_id');
  const rows = sql<PaymentRow>(
    `SELECT payment.* FROM outgoing_payments AS payment
     WHERE payment.status = 'failed' AND payment.bill_id = coalesce(?, payment.bill_id) AND ${scope.sql} AND NOT EXISTS (
       SELECT 1 FROM outgoing_payments AS other
       WHERE other.status NOT IN ('failed', 'cancelled')
         AND (other.bill_id = payment.bill_id OR other.source_invoice_id = payment.source_invoice_id)
     )
     ORDER BY payment.created_at, payment.id`,
  ).all(bill, ...scope.args);
  const owed = rows.filter((row) => wasReturned(row) && !isPaidByHand(row));
  return new Map(owed.map((row) => [text(row.bill_id), row]));
}

/** The bills that may be owed again. One that the service has opened again itself is among them. */
export function billsGivenBack(primary: number): string[] {
  return [...givenBack(primary).keys()];
}

/** Their documents in Records. */
export function documentsGivenBack(primary: number): number[] {
  return [...givenBack(primary).values()].flatMap((row) => row.source_invoice_id ?? []);
}

/** The payments of bills that the service still calls paid although they are owed again. */
function unknownToService(primary: number): PaymentRow[] {
  const uid = companyUidOf(primary);
  return [...givenBack(primary)].flatMap(([bill, row]) =>
    uid && isOneOf(priorState(uid, `qz:bill:${bill}`)?.state, ['paid', 'filed']) ? row : [],
  );
}

export function countedAnew(primary: number, counts: BillCounts): BillCounts {
  const owed = unknownToService(primary).length;
  return { ...counts, open: counts.open + owed, ready_to_pay: counts.ready_to_pay + owed };
}

/** The service makes the cash forecast. */
export function leftOutOfCash(primary: number): string | null {
  const owed = unknownToService(primary).map(
    ({ amount, currency, beneficiary_name }) =>
      `${inAnyCurrency(amount, currency)} to ${beneficiary_name || 'a supplier'}`,
  );
  if (owed.length === 0) return null;
  const [are, them] = owed.length === 1 ? ['is', 'it'] : ['are', 'them'];
  return `${joinWords(owed)} came back and ${are} owed again. This forecast still counts ${them} as paid.`;
}

/** Null for a bill that is not owed again, or that the service has opened again itself. */
export function moneyBackWords(primary: number, { bill, state }: Pick<BillDetail, 'bill' | 'state'>): string | null {
  if (!isOneOf(state, ['paid', 'filed'])) return null;
  const returned = givenBack(primary, bill).get(bill);
  if (!returned) return null;
  return `${payingBankName(returned.managed_client_id) ?? 'The bank'} gave the money back — it is owed again`;
}
