/** What is missing of our own invoices, where the payee got them or has sent the money for them. */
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

/**
 * The part of an invoice below which what is missing may have been kept. Half of it is an instalment, or was paid back for a charter that
 * was called off.
 */
const MOST_KEPT = 0.5;

/**
 * The sums that may be missing of an invoice. Somebody may have recorded the commission by hand as a payment, though no bank has received
 * it.
 */
function missingOf({ total_minor, due_minor, payments = [] }: SalesInvoice, received: number): number[] {
  if (received >= total_minor) return [];
  const byHand = payments.filter(({ tolvik }) => !tolvik).map(({ amount_minor }) => amount_minor);
  const missing = [due_minor, ...(received > 0 ? [total_minor - received] : byHand)];
  return missing.filter((minor) => minor > 0 && minor < total_minor * MOST_KEPT);
}

export interface Kept {
  /** The id of the invoice, or of the payment for a charter. */
  id: string | number;
  /** Such as "invoice 12/1/1". */
  paidFor: string;
  amount: number;
  day: string;
  payer: string;
}

/** Our invoices in Invoicing of which just one of the `sums` is missing. The payee got them, or has sent the money for them. */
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
 * The same for our invoices that were written elsewhere and only filed here, as many states want a program of their own for them. Nothing
 * ties such an invoice to the payee's money but that this is lower by just one of the `sums`. Money that is the whole of another invoice
 * doesn't count.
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
  // Many weeks of charter cost the same, so each payment is taken for the invoice that is nearest to its day.
  return [...Map.groupBy(short, ({ payment }) => payment).values()].flatMap((alike) => {
    const beneficiaryName = alike[0]?.payer;
    return isLikelyPayee(owed, { amount: owed.amount, currency, beneficiaryName }) ? (alike.find(isOurs) ?? []) : [];
  });
}
