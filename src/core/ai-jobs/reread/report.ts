/** What reading documents again has changed, against what each said before its first re-read. */

import { READER_VERSION } from '#core/ai/reading/version';
import type { TransactionRow } from '#core/ledger/transactions';
import { scopeSql } from '#core/store/companies';
import { sql } from '#core/store/db';
import { groupsOf, uniqueBy } from '#shared/collections';
import { csvEscape } from '#shared/csv';
import { round6, roundTo } from '#shared/money';
import { parseJson, records, text, textOrNull, texts } from '#shared/values';
import { verdictWords } from '#shared/verdict-words';

/**
 * Half a cent, in units of the currency. A total going from 100 to 100.004 is no change, one going
 * to 100.01 is.
 */
const SMALLEST_CHANGE = 0.005;

/**
 * The twelve columns follow the order in which `documentLine` puts its cells, so the two must
 * change together.
 */
const DOCUMENT_HEADS =
  'Section,Date,Supplier,Invoice number,Currency,Total before,Total after,VAT before,VAT after,VAT invoice before,VAT invoice after,Why (rules)';
/**
 * Eight columns, in the order of the cells in `paymentLine`.
 */
const PAYMENT_HEADS =
  'Section,Date,Transaction,Currency,Amount,Category before,Category after,Split by the invoice lines';

/**
 * The "before" amounts come from the baseline. Everything else here is what the document says now,
 * supplier and date included.
 */
interface DocumentFacts {
  invoiceId: number;
  vendor: string | null;
  number: string | null;
  issueDate: string | null;
  currency: string | null;
  totalBefore: number | null;
  totalAfter: number | null;
  vatBefore: number | null;
  vatAfter: number | null;
}

export interface DocumentChange extends DocumentFacts {
  verdictBefore: string;
  verdictAfter: string;
  /** Why it is not a valid VAT invoice now. */
  reason: string | null;
}

export interface CategoryChange extends Pick<TransactionRow, 'date' | 'amount' | 'currency'> {
  /**
   * Identifies a payment only together with its company, which is why the look-ups below take
   * both.
   */
  transferId: string;
  before: string | null;
  after: string | null;
  /** "Fuel 60% · Provisions 40%". */
  split: string | null;
}

export interface RereadReport {
  /**
   * Counts the unchanged documents too, unlike `documentChanges`.
   */
  documents: number;
  /** The largest count first. */
  verdicts: { from: string; to: string; count: number }[];
  documentChanges: DocumentChange[];
  categoryChanges: CategoryChange[];
}

/**
 * `verdict`, `flags` and `categories` are the baseline's, the two `fiscal_` columns the document's
 * present ones. Flags, categories and checks are JSON text.
 */
type ComparedRow = DocumentFacts &
  Record<'verdict' | 'flags' | 'categories' | 'fiscal_verdict' | 'fiscal_checks', string | null>;

/**
 * Only documents that now bear the current reader's mark are compared. One that has failed, or
 * whose figures were typed, has another mark and drops out, even though its baseline remains.
 */
function comparedRows(mcId: number): ComparedRow[] {
  // Both joined tables have a `managed_client_id`, so the scope names the baseline's.
  const scope = scopeSql(mcId, 'b.managed_client_id');
  return sql<ComparedRow>(`
    SELECT p.id AS invoiceId, p.vendor_name AS vendor, p.invoice_number AS number, p.issue_date AS issueDate, p.currency,
      b.total AS totalBefore, p.total AS totalAfter, b.vat_amount AS vatBefore, p.vat_amount AS vatAfter,
      b.verdict, b.flags, b.categories, p.fiscal_verdict, p.fiscal_checks
    FROM reread_baseline b JOIN parsed_invoices p ON p.id = b.invoice_id
    WHERE ${scope.sql} AND p.reader_version = ? ORDER BY p.issue_date DESC NULLS LAST, p.id DESC
  `).all(...scope.args, READER_VERSION);
}

/**
 * Joins the failed checks that matter, each by its detail or else its label. A check with neither
 * adds nothing, and if nothing is left the result is null, not an empty string.
 */
function failedChecks(checksJson: string | null): string | null {
  const failed = records(parseJson(checksJson)).filter((check) => !check.ok && check.severity !== 'info');
  return failed.flatMap((check) => text(check.detail) || text(check.label) || []).join('; ') || null;
}

/**
 * The `not-read` flag outranks the stored verdict, so such a document counts as `unread` before,
 * whatever verdict it had.
 */
function compare({ verdict, flags, categories, fiscal_verdict, fiscal_checks, ...facts }: ComparedRow): DocumentChange {
  return {
    ...facts,
    verdictBefore: texts(parseJson(flags)).includes('not-read') ? 'unread' : (verdict ?? 'unchecked'),
    verdictAfter: fiscal_verdict ?? 'unchecked',
    reason: fiscal_verdict === 'valid' ? null : failedChecks(fiscal_checks),
  };
}

/**
 * Null against a number is a change, even against 0, and null against null is none. Rounding the
 * difference keeps floating-point noise from deciding at the threshold.
 */
function amountsDiffer(before: number | null, after: number | null): boolean {
  return before === null || after === null ? before !== after : round6(Math.abs(before - after)) >= SMALLEST_CHANGE;
}

function hasChanged(change: DocumentChange): boolean {
  return (
    change.verdictBefore !== change.verdictAfter ||
    amountsDiffer(change.totalBefore, change.totalAfter) ||
    amountsDiffer(change.vatBefore, change.vatAfter)
  );
}

/**
 * Puts the largest part first. A share is a fraction, so 0.6667 becomes "66.7%". A payment without
 * allocations gives null.
 */
function splitWords(mcId: number, transferId: string): string | null {
  const parts = sql<{ category: string; share: number }>(`
    SELECT category, share FROM category_allocations
    WHERE managed_client_id = ? AND transfer_id = ? ORDER BY amount_cents DESC
  `).all(mcId, transferId);
  return parts.map(({ category, share }) => `${category} ${roundTo(share * 100, 1)}%`).join(' · ') || null;
}

/**
 * Starts from the payments that were linked when each baseline was taken, and compares their
 * category then with the one now. Entries without a numeric company or a transfer id are dropped.
 */
function categoryChanges(rows: ComparedRow[]): CategoryChange[] {
  const payments = rows
    .flatMap((row) => records(parseJson(row.categories)))
    .flatMap(({ mc, t, category }) =>
      typeof mc === 'number' && t ? [{ mcId: mc, transferId: text(t), before: textOrNull(category) }] : [],
    );
  // Prepared once and run again for each payment.
  const lookUp = sql<Pick<CategoryChange, 'date' | 'amount' | 'currency' | 'after'>>(`
    SELECT date, amount, currency, category AS after FROM bank_transactions
    WHERE managed_client_id = ? AND transfer_id = ?
  `);
  // Two documents linked to one payment both list it in their baselines, and it must be reported
  // once.
  return uniqueBy(payments, ({ mcId, transferId }) => `${mcId} ${transferId}`).flatMap(
    ({ mcId, transferId, before }) => {
      const current = lookUp.get(mcId, transferId);
      // A payment that is no longer stored is left out, as is one whose category is the same.
      if (!current || current.after === before) return [];
      return [{ transferId, ...current, before, split: splitWords(mcId, transferId) }];
    },
  );
}

export function rereadReport(mcId: number): RereadReport {
  const rows = comparedRows(mcId);
  const compared = rows.map(compare);
  // Unchanged pairs form groups as well, so the counts add up to `documents`.
  const verdicts = groupsOf(compared, (each) => [each.verdictBefore, each.verdictAfter])
    .map((group) => ({ from: group[0].verdictBefore, to: group[0].verdictAfter, count: group.length }))
    .sort((one, other) => other.count - one.count);
  return {
    documents: rows.length,
    verdicts,
    documentChanges: compared.filter(hasChanged),
    categoryChanges: categoryChanges(rows),
  };
}

function documentLine(change: DocumentChange): string {
  const { issueDate, vendor, number, currency, totalBefore, totalAfter, vatBefore, vatAfter, reason } = change;
  const verdicts = [change.verdictBefore, change.verdictAfter].map(verdictWords);
  const amounts = [totalBefore, totalAfter, vatBefore, vatAfter];
  // The cells have to be escaped one by one before they are joined, since a supplier's name may
  // hold commas or quotes.
  return ['Document', issueDate, vendor, number, currency, ...amounts, ...verdicts, reason].map(csvEscape).join(',');
}

function paymentLine({ date, transferId, currency, amount, before, after, split }: CategoryChange): string {
  return ['Payment', date, transferId, currency, amount, before, after, split].map(csvEscape).join(',');
}

/**
 * Writes two tables into one text, each under its own heads, with an empty line between them. Both
 * heads appear even if nothing has changed.
 */
export function rereadReportCsv(mcId: number): string {
  const report = rereadReport(mcId);
  const documents = [DOCUMENT_HEADS, ...report.documentChanges.map(documentLine)];
  const payments = [PAYMENT_HEADS, ...report.categoryChanges.map(paymentLine)];
  return [...documents, '', ...payments].map((line) => `${line}\n`).join('');
}
