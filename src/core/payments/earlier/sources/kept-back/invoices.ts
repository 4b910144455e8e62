/** What is missing of the invoices that we have sent to a payee, or for which they have sent money. */
import { documentRow } from '#core/documents/rows';
import { companyOf } from '#core/invoicing/kept';
import { receivedFor } from '#core/invoicing/money-received';
import { lastRead } from '#core/invoicing/read';
import { scopeSql } from '#core/store/companies';
import { sql } from '#core/store/db';
import { ownSaleFinder } from '#core/vat/company-identity';
import { sumBy } from '#shared/collections';
import type { SalesInvoice } from '#shared/invoicing/records';
import { isPresent } from '#shared/values';
import type { Owed } from '../../owed';
import { isLikelyPayee } from '../../same-invoice';
import { toldSince } from '../../sent';

/** Of an invoice. Half of it may be an instalment, or go back to whoever has called the charter off. */
const MOST_KEPT = 0.5;

/** What is missing of an invoice that was paid in part. Somebody may have recorded it by hand, though it reached no bank. */
function missingOf({ total_minor, due_minor, payments = [] }: SalesInvoice, received: number): number[] {
  if (received >= total_minor) return [];
  const byHand = payments.filter(({ tolvik }) => !tolvik).map(({ amount_minor }) => amount_minor);
  const missing = [due_minor, ...(received > 0 ? [total_minor - received] : byHand)];
  return missing.filter((minor) => minor > 0 && minor < total_minor * MOST_KEPT);
}

export interface Kept {
  /** Of the invoice, or of what a charter's payer has sent. */
  id: string | number;
  /** Such as "invoice 12/1/1". */
  paidFor: string;
  amount: number;
  day: string;
  payer: string;
}

/** Only what is the very sum of the bill counts, of an invoice that went to the payee or for which they have sent money. */
export function keptOfIssued(owed: Owed, sums: readonly number[]): Kept[] {
  const company = companyOf(owed.mcId);
  if (!company) return [];
  const { amount, currency } = owed;
  const issued = lastRead(company).filter(
    (invoice) => invoice.sent && invoice.state !== 'canceled' && invoice.currency === currency,
  );
  return issued.flatMap((invoice) => {
    const { id, number, client, payments = [] } = invoice;
    const came = receivedFor(company, invoice);
    const received = sumBy(came, ({ minor }) => minor);
    const kept = missingOf(invoice, received).find((minor) => sums.includes(minor));
    const day = [...payments.map(({ paid_on }) => paid_on), ...came.map(({ date }) => date)].sort().at(-1);
    if (!kept || !day || day < toldSince()) return [];
    const names = [client?.name, ...came.map(({ payer }) => payer)].filter(isPresent);
    const payer = names.find((beneficiaryName) => isLikelyPayee(owed, { amount, currency, beneficiaryName }));
    return payer ? [{ id, paidFor: `invoice ${number}`, amount: kept / 100, day, payer }] : [];
  });
}

/**
 * Many states want invoices from a program of their own, so these are only filed here. Nothing ties one to the payee's money
 * but that this is short of it by the very sum of the bill. What another invoice came to is no such money.
 */
export function keptOfFiled(owed: Owed, sums: readonly number[]): Kept[] {
  const { mcId, currency } = owed;
  const [scope, ledger] = [scopeSql(mcId, 'document.managed_client_id'), scopeSql(mcId, 'txn.managed_client_id')];
  const short = sql<Omit<Kept, 'id'> & { id: number; payment: number }>(
    `SELECT document.id, concat('invoice ', invoice_number) AS paidFor, kept.value / 100.0 AS amount, txn.date AS day,
       coalesce(txn.data ->> 'partnerName', '') AS payer, txn.rowid AS payment
     FROM json_each(?) AS kept CROSS JOIN parsed_invoices AS document CROSS JOIN bank_transactions AS txn
     WHERE ${scope.sql} AND document_type = 'invoice' AND source IS NOT 'network_invoice' AND document.currency = ?
       AND issue_date >= ? AND kept.value < document.total * 100 * ${MOST_KEPT}
       AND ${ledger.sql} AND round(txn.amount, 2) = round(document.total - kept.value / 100.0, 2)
       AND txn.currency = document.currency AND txn.direction = 'in' AND +txn.date >= date(issue_date, '-1 month')
       AND json_valid(txn.data) AND NOT EXISTS (
         SELECT 1 FROM parsed_invoices AS whole WHERE whole.total = txn.amount
           AND (linked_transfer_mc, linked_transfer_id) = (txn.managed_client_id, txn.transfer_id)
       )
     ORDER BY abs(julianday(txn.date) - julianday(issue_date))`,
  ).all(JSON.stringify(sums), ...scope.args, currency, toldSince(), ...ledger.args);
  const isOwnSale = ownSaleFinder();
  const isOurs = ({ id }: { id: number }) => {
    const document = documentRow(id);
    return document !== null && isOwnSale({ ...document, direction: null });
  };
  // Many weeks cost the same, so each payment goes with the nearest of their invoices.
  return [...Map.groupBy(short, ({ payment }) => payment).values()].flatMap((alike) => {
    const beneficiaryName = alike[0]?.payer;
    return isLikelyPayee(owed, { amount: owed.amount, currency, beneficiaryName }) ? (alike.find(isOurs) ?? []) : [];
  });
}
