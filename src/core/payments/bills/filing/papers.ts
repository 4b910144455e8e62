import { documentsOfFiles } from '#core/documents/consolidate/identity';
import { areOneInvoice, type InvoiceFacts } from '#core/documents/consolidate/keys';
import { askForTheSame } from '#core/documents/likely-copies';
import { SEPARATE_DOCUMENTS } from '#core/documents/links/decisions';
import { hasFiledBills } from '#core/documents/record-facts';
import type { DocumentRow } from '#core/documents/rows';
import { keptStates, priorState } from '#core/sharing/objects';
import { primaryOf, scopeSql } from '#core/store/companies';
import { sql } from '#core/store/db';
import { companyUidOf } from '#core/store/managed-clients';
import { untilWritten } from '#core/store/until-written';
import { type BillMoney, type BillVat, moneyOf, payeeOf, vatOf } from '#shared/bills/blocks';
import { majorOf, paperTypeOf, printedTotal } from '#shared/bills/conversions';
import type { BillDetail, BillDoc } from '#shared/bills/detail';
import { DROPPED_BILLS } from '#shared/bills/vocabulary';
import { utcDay } from '#shared/days';
import { compactIban } from '#shared/iban';
import { bareBill, billQzid } from '#shared/provisioning/ids';
import { isoUtc } from '#shared/stamps';
import { isKeyOf, isOneOf, type JsonRecord, numberOr, record, records, text, textOrNull } from '#shared/values';
import type { BillSum } from '../../earlier/rest';
import type { PaymentRow } from '../../records';
import { latestRevision } from '../client/revisions';
import { mainFileOf } from './documents';

interface Paper {
  id: number;
  bill: string;
}

const isPaid = (state: unknown) => isOneOf(state, ['paid', 'filed']);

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

export const keptBills = (primary: number) => keptStates(companyUidOf(primary), 'bill');

function factsOf({ object, state }: ReturnType<typeof keptBills>[number]): BillFacts {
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

/** To whom a bill asks for how much; nothing before that is read. */
function askedOf({ payee, money }: JsonRecord) {
  const { name, iban } = payeeOf(record(payee));
  const { amount, currency, invoiceNumber, issueDate } = moneyOf(record(money));
  if (!amount || !currency) return [];
  const asked = { amount: majorOf(amount) ?? 0, currency, invoiceNumber, issueDate };
  return [{ beneficiaryName: name, beneficiaryIban: iban, ...asked }];
}

/** The bills that were paid outside the app, as somebody has told To Pay: they have no payment here, and often no document yet. */
export const billsPaidOutside = untilWritten((primary: number) =>
  keptBills(primary).flatMap(({ object, state }) => {
    const { method, paid_at: paidAt, txn } = record(state.payment);
    if (!isPaid(state.state) || !isOneOf(method, ['card', 'outside'])) return [];
    const markedOn = text(paidAt).slice(0, 10) || utcDay();
    // The service ties a payment of the bill's very sum to it.
    const own = { bill: bareBill(object), isProforma: state.kind === 'proforma', markedOn, tiedTo: textOrNull(txn) };
    return askedOf(state).map((asked) => ({ ...own, ...asked }));
  }),
);

/** What is asked by all bills but those that were dropped. */
export function askedByBills(primary: number) {
  return keptBills(primary).flatMap(({ object, state }) => {
    const own = { bill: bareBill(object), isOpen: !isPaid(state.state) };
    return isOneOf(state.state, DROPPED_BILLS) ? [] : askedOf(state).map((asked) => ({ ...own, ...asked }));
  });
}

export function askedBy(kept: ReturnType<typeof keptBills>[number]): InvoiceFacts {
  return { ...invoiceOf(factsOf(kept)), document_type: paperTypeOf({ kind: textOrNull(kept.state.kind) }) };
}

/** The other bills that ask for the same and, as far as the log has told, are still to be paid. */
export function openForTheSame(primary: number, bill: BillDetail): string[] {
  const asked = { ...invoiceOf(bill), document_type: paperTypeOf(bill) };
  const open = keptBills(primary).filter(
    ({ object, state: { state } }) =>
      bareBill(object) !== bill.bill && !isPaid(state) && !isOneOf(state, DROPPED_BILLS),
  );
  return open.filter((other) => askForTheSame(askedBy(other), asked)).map(({ object }) => bareBill(object));
}

function toldOf(primary: number, bill: string): JsonRecord {
  const uid = companyUidOf(primary);
  return record(uid && priorState(uid, billQzid(bill)));
}

/** As the log told it last; null until it has. */
export function billState(primary: number, bill: string): string | null {
  return textOrNull(toldOf(primary, bill).state);
}

/**
 * Those of these documents with which people began to pay a bill that they then rejected, and which nothing has paid since. To a
 * colleague's device such a paper comes as any other, so only the log tells whose it is.
 */
export function papersOfRejected(invoiceIds: readonly number[]): ReadonlySet<number> {
  const unpaid = sql<{ id: number; mcId: number }>(`
    SELECT id, managed_client_id AS mcId FROM parsed_invoices
    WHERE id IN (SELECT value FROM json_each(?)) AND id IN (SELECT source_invoice_id FROM outgoing_payments)
      AND id NOT IN (SELECT invoice_id FROM document_links WHERE status = 'active')
  `).all(JSON.stringify(invoiceIds));
  const rejected = unpaid.filter(({ id, mcId }) => {
    const primary = primaryOf(mcId);
    const bill = billsOfDocuments(primary).get(id);
    return bill !== undefined && isOneOf(billState(primary, bill), DROPPED_BILLS);
  });
  return new Set(rejected.map(({ id }) => id));
}

/** Whether the service calls the bill paid, by whatever means. */
export function isBillPaid(primary: number, bill: string): boolean {
  return isPaid(toldOf(primary, bill).state);
}

/** What a bill says of its sum, be it in the service's answer or in the log. */
interface BillTerms {
  money: Pick<BillMoney, 'amount' | 'currency' | 'issueDate'>;
  vat: BillVat | null;
  approvals: readonly { at?: unknown; covers?: unknown }[];
}

/** As the log tells them. */
export function termsOf(told: JsonRecord) {
  return { money: moneyOf(record(told.money)), vat: vatOf(record(told.vat)), approvals: records(told.approvals) };
}

/**
 * A document that was made of the bill once that was corrected has the corrected sum, so there the VAT tells what was printed. That may
 * come to more on an uncorrected bill, too: one that asks for what a deposit has left.
 */
export function sumOfBill(
  { money, vat, approvals }: BillTerms,
  document: Pick<DocumentRow, 'total' | 'currency'> | null | undefined,
): BillSum {
  const [amount, currency] = [majorOf(money.amount) ?? 0, money.currency ?? 'EUR'];
  const taxed = !document || document.total === amount ? printedTotal(vat) : null;
  const read = document?.currency === currency ? document.total : null;
  const approval = approvals.find(({ covers }) => covers);
  return {
    amount,
    currency,
    printed: taxed ?? read,
    approvedAt: isoUtc(textOrNull(approval?.at)),
    askedSince: taxed === null ? null : money.issueDate,
  };
}

/** As the log told it last. */
export function billSum(primary: number, bill: string, document: Parameters<typeof sumOfBill>[1]): BillSum | null {
  const terms = termsOf(toldOf(primary, bill));
  return terms.money.amount && terms.money.currency ? sumOfBill(terms, document) : null;
}

/** Whose invoice of which day it is. Null until the log has told of the bill. */
export function billInvoice(primary: number, bill: string): Pick<InvoiceFacts, 'vendor_name' | 'issue_date'> | null {
  const { money, payee } = toldOf(primary, bill);
  return money ? { vendor_name: payeeOf(record(payee)).name, issue_date: moneyOf(record(money)).issueDate } : null;
}

/** When the service heard that, in ISO form; null for a bill that it doesn't call paid. */
export function billPaidAt(primary: number, bill: string): string | null {
  const { state, payment } = toldOf(primary, bill);
  return isPaid(state) ? isoUtc(textOrNull(record(payment).paid_at)) : null;
}

const NOT_TO_PAY = {
  denied: 'was rejected',
  withdrawn: 'was withdrawn',
  duplicate: 'was marked as a copy',
  to_review: 'was changed',
  needs_info: 'was questioned',
};

/** What people have done to a bill, so that it is not simply paid to that account. Null also until the log has told the latest of it. */
export function whyNotToPay(primary: number, bill: string, iban: string | null | undefined): string | null {
  const { state, payment, rev, payee } = toldOf(primary, bill);
  if (numberOr(rev, Infinity) < latestRevision(bill)) return null;
  if (isPaid(state)) return record(payment).pay ? null : 'was marked as paid';
  if (isKeyOf(state, NOT_TO_PAY)) return NOT_TO_PAY[state];
  const accounts = [payeeOf(record(payee)).iban, iban].map(compactIban).filter(Boolean);
  return new Set(accounts).size > 1 ? 'names another account' : null;
}
