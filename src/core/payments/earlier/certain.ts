/** What was surely paid, or is being paid, for documents and bills: a paper, a bill or a person ties it to them. */
import type { DocumentRow } from '#core/documents/rows';
import { matchedPayments } from '#core/payroll/sent';
import { primaryOf } from '#core/store/companies';
import { sql } from '#core/store/db';
import { unique, uniqueBy } from '#shared/collections';
import { isPresent, text } from '#shared/values';
import { billsOfDocuments } from '../bills/filing/papers';
import { isUnfounded } from '../payers';
import type { PaymentRow } from '../records';
import { type LedgerPayment, withoutOwn } from './ledger';
import { type EarlierPayment, ofLedger, ofRow } from './payment';
import { type Credit, creditsWith, creditTakenOff, ofCredit } from './sources/credits';
import { unmadeTransfers } from './sources/logged';
import { isLive, isUndone } from './sources/own-payments';
import { paidInCash } from './sources/without-transfer';

/** What a paper, a bill or a person ties to one document, by where it is known. */
interface Tied {
  own: readonly PaymentRow[];
  lines: readonly LedgerPayment[];
  credits: readonly Credit[];
  cash: readonly EarlierPayment[];
}

export function certainOf({ own, lines, credits, cash }: Tied): EarlierPayment[] {
  return uniqueBy([...own.map(ofRow), ...lines.map(ofLedger), ...credits.map(ofCredit), ...cash], ({ id }) => id);
}

/** By document, the app's own payments for it or for its bill. Some bills are paid before their document comes. */
function ownForDocuments(documents: readonly Pick<DocumentRow, 'id' | 'managed_client_id'>[]) {
  const companies = Map.groupBy(documents, ({ managed_client_id: mcId }) => primaryOf(mcId));
  const bills = new Map(
    [...companies].flatMap(([primary, papers]) => {
      const billOf = billsOfDocuments(primary);
      return papers.map(({ id }) => [id, billOf.get(id)]);
    }),
  );
  const rows = sql<PaymentRow>(
    `SELECT * FROM outgoing_payments WHERE source_invoice_id IN (SELECT value FROM json_each(?))
       OR bill_id IN (SELECT value FROM json_each(?)) ORDER BY id`,
  ).all(JSON.stringify([...bills.keys()]), JSON.stringify([...bills.values()].filter(isPresent)));
  const founded = rows.filter((row) => !isUnfounded(row));
  const ofPaper = Map.groupBy(founded, (row) => row.source_invoice_id);
  const ofBill = Map.groupBy(founded, (row) => row.bill_id);
  return (id: number) => unique([...(ofPaper.get(id) ?? []), ...(ofBill.get(bills.get(id) ?? '') ?? [])]);
}

/**
 * By document, the payments that are matched to it and were made. A colleague's device matches a document as soon as its payment is
 * prepared, and tells of that long before the payment itself comes here. So the log has to say that the bank has made it.
 */
function matchedByDocument(documentIds: readonly number[]) {
  const matched = matchedPayments(documentIds);
  const banks = unique(matched.flatMap(({ isHere, mcId }) => (isHere ? [] : mcId)));
  const unmade = new Map(banks.map((bank) => [bank, unmadeTransfers(bank)]));
  const made = matched.filter(({ isHere, mcId, key }) => isHere || !unmade.get(mcId)?.has(key));
  return Map.groupBy(made, ({ documentId }) => documentId);
}

/** All that was surely paid for each of these documents, read at once for many. */
export function paidForDocuments(documentIds: readonly number[]): Map<number, readonly EarlierPayment[]> {
  const documents = sql<Pick<DocumentRow, 'id' | 'managed_client_id' | 'total' | 'currency' | 'vendor_name'>>(
    'SELECT id, managed_client_id, total, currency, vendor_name FROM parsed_invoices WHERE id IN (SELECT value FROM json_each(?))',
  ).all(JSON.stringify(documentIds));
  const ownOf = ownForDocuments(documents);
  const matchedOf = matchedByDocument(documentIds);
  const creditsOf = Map.groupBy(creditsWith(documentIds), ({ documentId }) => documentId);
  const cashOf = paidInCash(documents);
  return new Map(
    documents.map(({ id, managed_client_id: mcId, total, currency, vendor_name: beneficiaryName }) => {
      const own = ownOf(id);
      const live = own.filter(isLive);
      const certain = certainOf({
        own: live,
        lines: withoutOwn(matchedOf.get(id) ?? [], live, own.filter(isUndone)),
        credits: creditsOf.get(id) ?? [],
        cash: cashOf.get(id) ?? [],
      });
      const paid = certain.filter(({ standing }) => standing !== 'unheard');
      const document = { ids: [id], amount: total ?? 0, currency: text(currency), beneficiaryName };
      return [id, [...paid, ...creditTakenOff(mcId, document, paid)]];
    }),
  );
}

/** The same for bills, each with its documents. A payment request is a bill without any. */
export function paidForBills(
  documentsOf: ReadonlyMap<string, readonly number[]>,
): Map<string, readonly EarlierPayment[]> {
  const paid = paidForDocuments([...documentsOf.values()].flat());
  const rows = sql<PaymentRow>(
    'SELECT * FROM outgoing_payments WHERE bill_id IN (SELECT value FROM json_each(?)) ORDER BY id',
  ).all(JSON.stringify([...documentsOf.keys()]));
  const own = Map.groupBy(
    rows.filter((row) => isLive(row) && !isUnfounded(row)),
    (row) => row.bill_id,
  );
  return new Map(
    [...documentsOf].map(([bill, documents]) => {
      const payments = [...documents.flatMap((id) => paid.get(id) ?? []), ...(own.get(bill) ?? []).map(ofRow)];
      return [bill, uniqueBy(payments, ({ id }) => id)];
    }),
  );
}
