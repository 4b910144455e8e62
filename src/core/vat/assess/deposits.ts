/** Invoices of deposits and stages, whose VAT a final invoice may charge once more. */
import { type DocumentRow, type FIGURE_COLUMNS, readingOfRow } from '#core/documents/rows';
import { scopeSql } from '#core/store/companies';
import { sql } from '#core/store/db';
import { sumBy, unique } from '#shared/collections';
import { joinWords } from '#shared/text';
import { cents } from '../amounts';
import { DEPOSIT } from '../law/markers';
import { vatFactsOf } from '../stored-reading';

type DepositRow = Pick<DocumentRow, 'id' | 'managed_client_id' | (typeof FIGURE_COLUMNS)[number]>;
type EarlierInvoice = Pick<DocumentRow, 'invoice_number' | 'document_type'> & { asked: number };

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

/**
 * In cents. What is called a deposit is one. Any other sum is not if it lowers what VAT is charged on, as a discount does, if it is
 * also put on, or if it is the whole: phone bills and subscriptions list what was paid, too.
 */
function paidAhead(row: DepositRow): number[] {
  // Few take anything off, and the others need not be parsed for it.
  if (row.document_type === 'credit_note' || !row.parsed_json?.includes('"total":-')) return [];
  const { lineItems, subtotal, vatAmount, total } = vatFactsOf(readingOfRow(row));
  const items = (lineItems ?? []).map((item) => ({ ...item, total: cents(item.total) ?? 0 }));
  const whole = cents(subtotal === null ? total : subtotal + (vatAmount ?? 0)) ?? 0;
  const isDiscounted = [cents(subtotal), whole].includes(sumBy(items, (item) => item.total));
  const isPayment = (sum: number) => !isDiscounted && sum < whole && !items.some((item) => item.total === sum);
  return items.flatMap((item) => {
    const sum = -item.total;
    return sum > 0 && (DEPOSIT.test(item.description) || isPayment(sum)) ? [sum] : [];
  });
}

/** The numbers of the invoices that had asked for what this one lists as paid, one by one or in a single sum. */
export function depositInvoiceOf(row: DepositRow): string | null {
  const paid = paidAhead(row);
  if (paid.length === 0) return null;
  const scope = scopeSql(row.managed_client_id);
  const papers = sql<EarlierInvoice>(`
    SELECT invoice_number, document_type, CAST(round(abs(total) * 100) AS INTEGER) AS asked
    FROM parsed_invoices INDEXED BY idx_parsed_invoices_papers
    WHERE ${scope.sql} AND issue_date >= date(?, '-3 years') AND id <> ?
      AND (document_type = 'credit_note' OR (document_type = 'invoice' AND issue_date <= ?))
      AND currency IS ? AND abs(total) BETWEEN 0.01 AND ? AND (lower(vendor_name) = lower(?)
        OR supplier_vat_id = (SELECT supplier_vat_id FROM parsed_invoices WHERE id = ?))
      AND iif(json_valid(parsed_json), parsed_json ->> 'vatAmount' <> 0, 0)
    ORDER BY issue_date, invoice_number
  `).all(
    ...[...scope.args, row.issue_date, row.id, row.issue_date],
    ...[row.currency, Math.max(...paid) / 100, row.vendor_name, row.id],
  );
  const invoices = standing(papers);
  const found = paid.flatMap((sum) => {
    const one = invoices.find(({ asked }) => asked === sum);
    return one ? [one] : (comingTo(sum, invoices.slice(-MOST_TOGETHER)) ?? []);
  });
  const numbers = unique(found.flatMap(({ invoice_number }) => invoice_number ?? []));
  return joinWords(numbers) || null;
}
