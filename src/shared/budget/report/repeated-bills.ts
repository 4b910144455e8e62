/**
 * The paid bills that only name once more what another one has named: a second scan, the invoice after a pro forma, a receipt, a
 * statement of account. Whoever marks them as paid means one payment. Without an order, only the payee, the sum and the day tell.
 */
import { minBy } from '#shared/collections';
import { addDays, daysBetween } from '#shared/days';
import { isAboutEstimate } from '#shared/document-kinds';
import { type InvoiceFacts, kinshipOf } from '#shared/papers/kinship';
import { supplierKey } from '#shared/supplier-names';
import { compareText } from '#shared/text';
import { numberOr, text } from '#shared/values';
import type { MoneyItem } from './records';

/** Days. After a year, the next one's invoice may be of the same sum. */
const INVOICED_WITHIN = 300;
/** Days. After a month, the next one's fee may be. */
const WITHIN_MONTH = 27;
/** Days. */
const LISTED_WITHIN = 100;

/** Whether a payment is known for a bill. */
type IsTied = (bill: MoneyItem) => boolean;

const sumOf = ({ original, amount_minor }: MoneyItem) => original?.minor ?? amount_minor;

/** One supplier's in one currency. */
function accountOf({ counterparty, original }: MoneyItem): string {
  return `${supplierKey(counterparty)} ${original?.currency ?? ''}`;
}

/** What its paper says. All of a group are of one supplier and currency. */
function paperOf(bill: MoneyItem): InvoiceFacts {
  return {
    document_type: bill.is_proforma ? 'proforma' : 'invoice',
    invoice_number: bill.invoice_number ?? null,
    issue_date: bill.date,
    total: sumOf(bill),
    currency: 'any',
    vendor_name: 'any payee',
    supplier_vat_id: null,
  };
}

/** Whether an invoice asks only for what the pro forma, which was for a deposit, has left of it. */
function isRestAfter(ahead: MoneyItem, invoice: MoneyItem): boolean {
  return isAboutEstimate(numberOr(invoice.printed_minor, 0) - sumOf(invoice), sumOf(ahead));
}

/** Whether a bill is for the invoice of another one. Two with numbers of their own may be for two people, and both count. */
function isOfOne(bill: MoneyItem, other: MoneyItem, isOtherTied: boolean): boolean {
  const kinship = kinshipOf(paperOf(bill), paperOf(other));
  const isSoon = Math.abs(daysBetween(bill.date, other.date)) <= WITHIN_MONTH;
  if (kinship === 'numbered') return isOtherTied && isSoon && sumOf(bill) === sumOf(other);
  // The instalments of one premium may differ only in their due days.
  return kinship === 'corrected' || (kinship === 'one' && text(bill.due) === text(other.due));
}

/** Further scans of an invoice, its reminders and its correction, but for those to which a payment is tied. */
function copies(bills: readonly MoneyItem[], isTied: IsTied): MoneyItem[] {
  const standing: MoneyItem[] = [];
  const tiedFirst = bills
    .filter(({ repeats }) => !repeats)
    .toSorted((one, other) => Number(isTied(other)) - Number(isTied(one)));
  return tiedFirst.filter((bill) => {
    const isCopy = !isTied(bill) && standing.some((other) => isOfOne(bill, other, isTied(other)));
    if (!isCopy) standing.push(bill);
    return isCopy;
  });
}

/**
 * A rest as large as its deposit looks the same. The pro forma's own may have gone to the accountant, or been rejected as a copy. So
 * where more invoices than pro formas are alike, each may be the next month's fee, unless it came soon. One of about the sum may be
 * another purchase's, unless it came soon or before all others.
 */
function invoicesOfProformas(bills: readonly MoneyItem[], isTied: IsTied): MoneyItem[] {
  const invoices = new Set(bills.filter((bill) => !bill.is_proforma && !bill.repeats));
  const proformas = bills.filter((bill) => bill.is_proforma && !bill.is_invoiced);
  return proformas.flatMap((ahead, index) => {
    const until = addDays(ahead.date, INVOICED_WITHIN);
    const isSoon = (bill: MoneyItem) => bill.date <= addDays(ahead.date, WITHIN_MONTH);
    const isOfSum = (bill: MoneyItem) => sumOf(bill) === sumOf(ahead);
    const isAboutSum = (bill: MoneyItem) => isAboutEstimate(sumOf(bill), sumOf(ahead));
    const since = [...invoices].filter(({ date }) => ahead.date <= date && date <= until);
    const alike = since.filter(isOfSum);
    const isClear = alike.length <= proformas.slice(index).filter(isOfSum).length;
    const invoice =
      alike.length > 0
        ? alike.find((bill) => isClear || isSoon(bill))
        : since.find((bill, place) => isAboutSum(bill) && (place === 0 || isSoon(bill)));
    if (!invoice) return [];
    invoices.delete(invoice);
    if (isRestAfter(ahead, invoice)) return [];
    if (isTied(ahead) || !isTied(invoice)) return invoice;
    // Suppliers often send the invoice once they have the money, so the payment may be tied to that.
    return isSoon(invoice) ? ahead : [];
  });
}

/** Of an invoice and its receipt, the one to which no payment is tied. */
function besideReceipts(bills: readonly MoneyItem[], isTied: IsTied): MoneyItem[] {
  const invoices = new Set(bills.filter((bill) => !bill.repeats));
  return bills.flatMap((receipt) => {
    if (receipt.repeats !== 'receipt') return [];
    const daysFrom = (bill: MoneyItem) => Math.abs(daysBetween(bill.date, receipt.date));
    const isItsInvoice = (bill: MoneyItem) =>
      sumOf(bill) === sumOf(receipt) && daysFrom(bill) <= WITHIN_MONTH && !(isTied(bill) && isTied(receipt));
    const invoice = minBy([...invoices].filter(isItsInvoice), daysFrom);
    if (!invoice) return [];
    invoices.delete(invoice);
    return isTied(receipt) ? invoice : receipt;
  });
}

/** The latest invoices, if they come to the very sum of the statement. */
function listedOn(statement: MoneyItem, invoices: readonly MoneyItem[]): MoneyItem[] {
  const since = addDays(statement.date, -LISTED_WITHIN);
  const listed: MoneyItem[] = [];
  let left = sumOf(statement);
  for (const bill of invoices.toReversed()) {
    if (bill.date > statement.date) continue;
    if (left <= 0 || bill.date < since) break;
    left -= sumOf(bill);
    listed.push(bill);
  }
  return left === 0 ? listed : [];
}

/** A statement or, where the payment is tied to that, the invoices that it lists. */
function besideStatements(bills: readonly MoneyItem[], isTied: IsTied): MoneyItem[] {
  let invoices = bills.filter((bill) => !bill.repeats);
  return bills.flatMap((statement) => {
    if (statement.repeats !== 'statement') return [];
    const mayBeListed = invoices.filter((bill) => !(isTied(bill) && isTied(statement)));
    const listed = listedOn(statement, mayBeListed);
    if (listed.length === 0) return [];
    // The next month's may be of the same sum.
    invoices = invoices.filter((bill) => !listed.includes(bill));
    return isTied(statement) ? listed : statement;
  });
}

export function repeatedBills(paid: readonly MoneyItem[], isTied: IsTied): Set<MoneyItem> {
  const byDay = paid
    .filter(({ order, counterparty }) => !order && supplierKey(counterparty))
    .toSorted((one, other) => compareText(one.date, other.date));
  const repeated = new Set<MoneyItem>();
  for (const bills of Map.groupBy(byDay, accountOf).values()) {
    for (const find of [copies, invoicesOfProformas, besideReceipts, besideStatements]) {
      const others = bills.filter((bill) => !repeated.has(bill));
      for (const bill of find(others, isTied)) repeated.add(bill);
    }
  }
  return repeated;
}
