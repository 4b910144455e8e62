/** What suppliers have credited, by which less is to be paid. */
import { primaryOf, scopeSql } from '#core/store/companies';
import { sql } from '#core/store/db';
import { untilWritten } from '#core/store/until-written';
import { isRefunded, restOf } from './ledger';
import { isLikelyPayee, isSameSum, type Paying } from './same-invoice';
import { toldSince } from './unexplained';

export interface Credit extends Paying {
  id: number;
  day: string | null;
}

/** By document, the credit notes that are matched to its payment, which was lower by them. */
export function creditsWith(documentIds: readonly number[]): (Credit & { documentId: number })[] {
  return sql<Credit & { documentId: number }>(
    `SELECT DISTINCT document.id AS documentId, credit.id, abs(credit.total) AS amount, credit.currency, credit.issue_date AS day
     FROM json_each(?) AS wanted CROSS JOIN parsed_invoices AS document ON document.id = wanted.value
     CROSS JOIN document_links AS link ON link.invoice_id = document.id AND link.status = 'active'
     CROSS JOIN document_links AS beside ON beside.managed_client_id = link.managed_client_id
       AND beside.transfer_id = link.transfer_id AND beside.status = 'active' AND beside.invoice_id <> document.id
     CROSS JOIN parsed_invoices AS credit ON credit.id = beside.invoice_id
     LEFT JOIN bank_transactions AS txn
       ON txn.managed_client_id = link.managed_client_id AND txn.transfer_id = link.transfer_id
     WHERE credit.document_type = 'credit_note' AND credit.total AND credit.currency = document.currency
       AND coalesce(txn.amount, -1) < 0`,
  ).all(JSON.stringify(documentIds));
}

const unmatched = untilWritten((primary: number): Credit[] => {
  const scope = scopeSql(primary);
  const credits = sql<Credit>(
    `SELECT id, abs(total) AS amount, currency, issue_date AS day, vendor_name AS beneficiaryName
     FROM parsed_invoices WHERE ${scope.sql} AND issue_date >= ? AND document_type = 'credit_note' AND total
       AND NOT EXISTS (SELECT 1 FROM document_links AS link WHERE link.invoice_id = parsed_invoices.id AND link.status = 'active')`,
  ).all(...scope.args, toldSince());
  return credits.filter((credit) => !isRefunded(primary, credit));
});

/** The payee's credit notes that are matched to nothing: neither taken off a payment, as far as is known, nor refunded. */
export function openCredits(mcId: number, payee: Paying): Credit[] {
  return unmatched(primaryOf(mcId)).filter(
    (credit) => credit.currency === payee.currency && isLikelyPayee(payee, credit),
  );
}

/** The one that somebody has taken off what was paid of a document, since it is all that was left. */
export function creditTakenOff(mcId: number, document: Paying, paid: readonly Paying[]): Credit | undefined {
  if (paid.length === 0) return undefined;
  const rest = restOf(document.amount, document.currency, paid);
  return rest > 0
    ? openCredits(mcId, document).find((credit) => isSameSum(credit, { ...document, amount: rest }))
    : undefined;
}
