/*
 * Puts the figures of a prepared run into short wording for its preview. The two lines of counts
 * walk a table of labels through choicesOf, so the labels decide which counts can appear, and
 * joinPresent leaves out absent parts. Nothing here keeps state: callers pass in the summary, or
 * an index of documents by id.
 */
import type { RefundKind, VatStatus } from '#core/vat/determinations';
import type { Movements, ShownDocument, VatRunSummary } from '#core/vat/runs/record';
import { joinPresent, plural } from '#shared/text';
import { VAT_SCOPE_LABELS } from '#shared/vat-words';
import { billsToPayText, choicesOf, DASH } from '../words';

/**
 * Keyed by VatStatus, so a status added to that type does not compile until it has a label here.
 */
const STATUS_LABEL: Record<VatStatus, string> = {
  claimable: 'Deductible in a return',
  refund: 'Reclaimable by refund',
  'not-recoverable': 'Not recoverable',
  review: 'To check',
  'not-read': 'Not read yet',
  output: 'Output VAT',
  none: 'No VAT',
};

export const ROUTE_LABEL: Record<RefundKind, string> = {
  'refund-8th': 'EU refund (2008/9/EC)',
  'refund-13th': '13th Directive (86/560/EEC)',
  'national-refund': 'National refund scheme',
};

/**
 * Statuses that count zero are left out: 5 documents, 3 claimable and 2 to review, give "5
 * documents", "Deductible in a return 3" and "To check 2".
 */
export function statusLine({ documents, byStatus, billsToPay }: VatRunSummary): string {
  const counts = choicesOf(STATUS_LABEL).map(
    ({ value, label }) => byStatus[value] > 0 && `${label} ${byStatus[value]}`,
  );
  return joinPresent([plural(documents, 'document'), ...counts, billsToPay ? billsToPayText(billsToPay) : null]);
}

/**
 * Unlike the status line, this one keeps scopes that count zero.
 */
export function movementsHead({ count, byScope }: Movements): string {
  const counts = choicesOf(VAT_SCOPE_LABELS).map(({ value, label }) => `${label} ${byScope[value]}`);
  return `Bank movements (${count}) — ${joinPresent(counts)}`;
}

/**
 * A missing date becomes the dash and a missing vendor the word "document", while a missing number
 * is dropped.
 */
export function docLabel(documents: ReadonlyMap<number, ShownDocument>, invoiceId: number): string {
  const found = documents.get(invoiceId);
  if (!found) return `Document ${invoiceId}`;
  return joinPresent([`${found.date ?? DASH} · ${found.vendor ?? 'document'}`, found.number], ' ');
}
