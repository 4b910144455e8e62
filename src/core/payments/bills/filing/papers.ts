/** Which documents belong to which bills. */
import { documentsOfFiles } from '#core/documents/consolidate/identity';
import { askForTheSame } from '#core/documents/likely-copies';
import { SEPARATE_DOCUMENTS } from '#core/documents/links/decisions';
import { hasFiledBills } from '#core/documents/record-facts';
import type { DocumentRow } from '#core/documents/rows';
import { scopeSql } from '#core/store/companies';
import { sql } from '#core/store/db';
import { untilWritten } from '#core/store/until-written';
import { type BillVat, moneyOf, payeeOf, vatOf } from '#shared/bills/blocks';
import { majorOf, paperTypeOf } from '#shared/bills/conversions';
import type { BillDetail, BillDoc } from '#shared/bills/detail';
import { DROPPED_BILLS } from '#shared/bills/vocabulary';
import { areOneInvoice, type InvoiceFacts } from '#shared/papers/kinship';
import { bareBill } from '#shared/provisioning/ids';
import { isOneOf, type JsonRecord, numberOr, record, records, text, textOrNull } from '#shared/values';
import type { PaymentRow } from '../../records';
import { isPaid, keptBills } from '../told';
import { mainFileOf } from './documents';

interface Paper {
  id: number;
  bill: string;
}

/**
 * A paper may have come twice. It belongs to the bill that was paid, or else to the one that still may be. Of two that were paid, it is
 * that of the one which somebody has marked so, as nothing else tells its payment.
 */
function claimOf({ state: { state, payment } }: { state: JsonRecord }): number {
  if (isPaid(state)) return record(payment).pay ? 2 : 3;
  return isOneOf(state, DROPPED_BILLS) ? 0 : 1;
}

type BillFacts = Pick<BillDetail, 'bill' | 'payee' | 'money'> & {
  docs: readonly Partial<Pick<BillDoc, 'role' | 'sha256'>>[];
  vat: Pick<BillVat, 'supplierVatId'> | null;
};

/** What the bill says of its invoice. */
export function invoiceOf({ payee, money, vat }: BillFacts): InvoiceFacts {
  return {
    vendor_name: payee.name,
    supplier_vat_id: vat?.supplierVatId ?? null,
    invoice_number: money.invoiceNumber,
    issue_date: money.issueDate,
    total: majorOf(money.amount),
    currency: money.currency,
    document_type: 'invoice',
  };
}

/** The documents with a bill's own file, and those of other scans of its invoice. */
function papersOf(primary: number, bills: readonly BillFacts[]): Paper[] {
  const fileOf = (bill: BillFacts) => text(mainFileOf(bill)?.sha256).toLowerCase();
  const files = bills.flatMap((bill) => fileOf(bill) || []);
  const byFile = Map.groupBy(documentsOfFiles(primary, files), ({ sha256 }) => sha256);
  const scope = scopeSql(primary);
  const numbered = sql<InvoiceFacts & Pick<Paper, 'id'>>(
    `SELECT id, invoice_number, issue_date, total, currency, document_type, vendor_name, supplier_vat_id FROM parsed_invoices
     WHERE ${scope.sql} AND invoice_number IN (SELECT value FROM json_each(?)) AND id NOT IN (${SEPARATE_DOCUMENTS})`,
  ).all(...scope.args, JSON.stringify(bills.flatMap(({ money }) => money.invoiceNumber ?? [])));
  const byNumber = Map.groupBy(numbered, ({ invoice_number }) => invoice_number);
  return bills.flatMap((bill) => {
    const own = byFile.get(fileOf(bill)) ?? [];
    const others = (byNumber.get(bill.money.invoiceNumber) ?? []).filter(
      (document) => !own.some(({ id }) => id === document.id) && areOneInvoice(document, invoiceOf(bill)),
    );
    return [...own, ...others].map(({ id }) => ({ id, bill: bill.bill }));
  });
}

export function factsOf({ object, state }: ReturnType<typeof keptBills>[number]): BillFacts {
  return {
    bill: bareBill(object),
    docs: records(state.docs),
    payee: payeeOf(record(state.payee)),
    money: moneyOf(record(state.money)),
    vat: vatOf(record(state.vat)),
  };
}

/**
 * By document, the bill that it belongs to. Only the device that filed the bill has noted that. Where the document came
 * from a colleague, or by another road before its bill, the bill's own entry names the file or tells the same invoice.
 */
export const billsOfDocuments = untilWritten((primary: number): ReadonlyMap<number, string> => {
  // The last bill of a paper counts.
  const bills = keptBills(primary).sort((one, other) => claimOf(one) - claimOf(other));
  const named = papersOf(primary, bills.map(factsOf));
  const scope = scopeSql(primary, 'document.managed_client_id');
  const brought = sql<Paper>(
    `SELECT id, external_ref AS bill FROM parsed_invoices AS document
     WHERE ${scope.sql} AND source = 'bill' AND external_ref NOTNULL`,
  ).all(...scope.args);
  const filed = () =>
    sql<Paper>(
      `SELECT id, bill_uid AS bill FROM bill_documents CROSS JOIN parsed_invoices AS document ON id = invoice_id
       WHERE ${scope.sql}`,
    ).all(...scope.args);
  return new Map([...brought, ...(hasFiledBills() ? filed() : []), ...named].map(({ id, bill }) => [id, bill]));
});

export type BillDocument = Pick<DocumentRow, 'id' | 'total' | 'currency' | 'vendor_name'> & { bill: string };

/** By bill, its documents. Copies of one paper may not be folded into one yet. */
export const documentsOfBills = untilWritten((primary: number): ReadonlyMap<string, readonly BillDocument[]> => {
  const bills = billsOfDocuments(primary);
  const documents = sql<Omit<BillDocument, 'bill'>>(
    'SELECT id, total, currency, vendor_name FROM parsed_invoices WHERE id IN (SELECT value FROM json_each(?))',
  ).all(JSON.stringify([...bills.keys()]));
  return Map.groupBy(
    documents.map((document) => ({ ...document, bill: bills.get(document.id) ?? '' })),
    ({ bill }) => bill,
  );
});

/** How many bills of these days are still to be paid, and have no document before that. */
export function countBillsToFile(primary: number, from: string, to: string): number {
  const filed = new Set(billsOfDocuments(primary).values());
  return keptBills(primary).filter(({ object, state: { state, kind, money } }) => {
    const { amount, issueDate } = moneyOf(record(money));
    const isToPay = numberOr(amount, 0) > 0 && !isPaid(state) && !isOneOf(state, DROPPED_BILLS) && kind !== 'proforma';
    return isToPay && from <= text(issueDate) && text(issueDate) <= to && !filed.has(bareBill(object));
  }).length;
}

/** Tells for which bill a payment was made: the one that it names, or its document's. */
export function paidBillReader(primary: number) {
  const billOf = billsOfDocuments(primary);
  return ({ bill_id: bill, source_invoice_id: paper }: Pick<PaymentRow, 'bill_id' | 'source_invoice_id'>) =>
    bill ?? billOf.get(paper ?? 0);
}

/** The document of a bill, of which the log may not have told yet. */
export function documentOfBill(primary: number, bill: BillFacts): number | null {
  const [paper] = papersOf(primary, [bill]);
  return paper?.id ?? [...billsOfDocuments(primary)].find(([, id]) => id === bill.bill)?.[0] ?? null;
}

export function askedBy(kept: ReturnType<typeof keptBills>[number]): InvoiceFacts {
  return { ...invoiceOf(factsOf(kept)), document_type: paperTypeOf({ kind: textOrNull(kept.state.kind) }) };
}

/** What still waits in To Pay, as far as the log has told. */
export function openBills(primary: number): ReturnType<typeof keptBills> {
  return keptBills(primary).filter(({ state: { state } }) => !isPaid(state) && !isOneOf(state, DROPPED_BILLS));
}

/** The other bills that ask for the same and are still to be paid. */
export function openForTheSame(primary: number, bill: BillDetail): string[] {
  const asked = { ...invoiceOf(bill), document_type: paperTypeOf(bill) };
  const others = openBills(primary).filter(({ object }) => bareBill(object) !== bill.bill);
  return others.filter((other) => askForTheSame(askedBy(other), asked)).map(({ object }) => bareBill(object));
}
