/** Invoices of deposits and stages, whose VAT a final invoice may charge once more. */
import { type DocumentRow, type FIGURE_COLUMNS, readingOfRow } from '#core/documents/rows';
import { scopeSql } from '#core/store/companies';
import { sql } from '#core/store/db';
import { sumBy, unique } from '#shared/collections';
import { mayBeOneSupplier } from '#shared/supplier-names';
import { joinWords } from '#shared/text';
import { cents } from '../amounts';
import type { ownSaleFinder } from '../company-identity';
import { PREPAYMENT } from '../law/markers';
import { vatFactsOf } from '../stored-reading';

type DepositRow = Pick<
  DocumentRow,
  'id' | 'managed_client_id' | 'subtotal' | 'vat_amount' | (typeof FIGURE_COLUMNS)[number]
> & { bank_direction: string | null };
type EarlierInvoice = Pick<DocumentRow, 'invoice_number' | 'document_type'> & {
  asked: number;
  customer: string | null;
};

/** Of those that one line may take off together. */
const MOST_TOGETHER = 12;

/** The invoices that come to the sum, in cents, if any do. */
function comingTo(sum: number, [first, ...others]: readonly EarlierInvoice[]): EarlierInvoice[] | null {
  if (sum === 0) return [];
  if (sum < 0 || !first) return null;
  const rest = comingTo(sum - first.asked, others);
  return rest ? [first, ...rest] : comingTo(sum, others);
}

/** Some take a deposit back by a credit note when they charge the whole. */
function standing(papers: readonly EarlierInvoice[]): EarlierInvoice[] {
  const invoices = papers.filter(({ document_type }) => document_type === 'invoice');
  for (const { asked, document_type } of papers) {
    if (document_type !== 'credit_note') continue;
    const credited = invoices.findIndex((invoice) => invoice.asked === asked);
    if (credited >= 0) invoices.splice(credited, 1);
  }
  return invoices;
}

/** Most papers come to what they ask for, and need not be parsed. */
function asksForAll({ subtotal, vat_amount, total, parsed_json }: DepositRow): boolean {
  const isSum = subtotal === null || cents(subtotal + (vat_amount ?? 0)) === cents(total);
  return isSum && !parsed_json?.includes('"total":-');
}

/**
 * In cents, what an invoice takes off as paid: in its lines, or below its sums, where only the total lacks it. A line that is called
 * a deposit is one. Any other is not if it lowers what VAT is charged on, as a discount does, if it is also put on, or if it is the
 * whole: phone bills and subscriptions list what was paid, too.
 */
function paidAhead(row: DepositRow): number[] {
  if (row.document_type === 'credit_note' || asksForAll(row)) return [];
  const { lineItems, subtotal, vatAmount, total } = vatFactsOf(readingOfRow(row));
  const items = (lineItems ?? []).map((item) => ({ ...item, total: cents(item.total) ?? 0 }));
  const listed = sumBy(items, (item) => item.total);
  const due = cents(total) ?? 0;
  const net = cents(subtotal);
  const whole = net === null ? due : net + (cents(vatAmount) ?? 0);
  const isPart = (sum: number) => sum > 0 && sum < whole;

  const isDiscounted = [net, whole].includes(listed);
  const isPayment = (sum: number) => !isDiscounted && isPart(sum) && !items.some((item) => item.total === sum);
  const inLines = items.filter(
    (item) => item.total < 0 && (PREPAYMENT.test(item.description) || isPayment(-item.total)),
  );

  // A subtotal may leave out what has no VAT, as the advance for a charter's costs.
  const besideSubtotal = Math.max(0, listed - (net ?? listed));
  const lacking = [whole - due, whole + besideSubtotal - due];
  return unique([...inLines.map((item) => -item.total), ...(lacking.includes(0) ? [] : lacking.filter(isPart))]);
}

/**
 * The numbers of the invoices that had asked for what this one lists as paid, one by one or in a single sum. The halves of two
 * charters often come to the same, but other customers paid them, and an invoice that asks for less than its whole was a last one.
 */
export function depositInvoiceOf(row: DepositRow, isOwnSale: ReturnType<typeof ownSaleFinder>): string | null {
  const paid = paidAhead(row);
  if (paid.length === 0) return null;
  const scope = scopeSql(row.managed_client_id);
  const papers = sql<EarlierInvoice>(`
    SELECT invoice_number, document_type, CAST(round(abs(total) * 100) AS INTEGER) AS asked,
      iif(json_valid(parsed_json), parsed_json ->> '$.buyer.name', NULL) AS customer
    FROM parsed_invoices INDEXED BY idx_parsed_invoices_facts
    WHERE ${scope.sql} AND issue_date >= date(?, '-3 years') AND id <> ?
      AND (document_type = 'credit_note' OR (document_type = 'invoice' AND issue_date <= ?))
      AND currency IS ? AND abs(total) BETWEEN 0.01 AND ? AND (supplier_key(vendor_name) = supplier_key(?)
        OR supplier_vat_id = (SELECT supplier_vat_id FROM parsed_invoices WHERE id = ?))
      AND coalesce(abs(subtotal + vat_amount) - abs(total), 0) < 0.01
      AND iif(json_valid(parsed_json), parsed_json ->> 'vatAmount' <> 0, 0)
    ORDER BY issue_date, invoice_number
  `).all(
    ...[...scope.args, row.issue_date, row.id, row.issue_date],
    ...[row.currency, Math.max(...paid) / 100, row.vendor_name, row.id],
  );
  const isSale = papers.length > 0 && isOwnSale({ ...row, direction: row.bank_direction });
  const buyer = vatFactsOf(readingOfRow(row)).buyer?.name;
  const isOfBuyer = ({ customer }: EarlierInvoice) => !buyer || !customer || mayBeOneSupplier(buyer, customer);
  const invoices = standing(papers.filter((paper) => !isSale || isOfBuyer(paper)));
  const found = paid.flatMap((sum) => {
    // What is done each year often costs the same.
    const one = invoices.findLast(({ asked }) => asked === sum);
    return one ? [one] : (comingTo(sum, invoices.slice(-MOST_TOGETHER)) ?? []);
  });
  const numbers = unique(found.flatMap(({ invoice_number }) => invoice_number ?? []));
  return joinWords(numbers) || null;
}
