/** The words of a document's reading and of the payments that may be its own. */
import type { StoredDocument } from '#core/documents/ingest/stored';
import type { MatchCandidate } from '#core/reconcile/candidates';
import type { QueueItem } from '#core/reconcile/queue';
import { dayWord, fmtMoney } from '#pages/kit/format';
import type { Tone } from '#pages/kit/tone';
import { partyName, type StoredTransaction } from '#shared/bank-records';
import { joinPresent, plural } from '#shared/text';
import { vatSchemeLabel } from '#shared/vat-scheme';

export type Candidate = MatchCandidate<StoredTransaction>;

export const WIDE_DOT = '  ·  ';

export const SIGNALS = [
  { letter: 'A', label: 'Amount', reason: 'amount' },
  { letter: 'C', label: 'Currency', reason: 'currency' },
  { letter: 'D', label: 'Date', reason: 'date' },
  { letter: 'N', label: 'Counterparty', reason: 'counterparty' },
] as const;

const NARRATIVE_LENGTH = 32;
const SURE_PERCENT = 75;

/**
 * Turns a share of 1 into whole percents for display: 0.846 gives 85. The two tiers below compare
 * the unrounded share instead.
 */
export function percent(share: number): number {
  return Math.round(share * 100);
}

/**
 * Both limits belong to the higher tier: 0.85 is `strong` and 0.6 is `good`. Everything lower is
 * `maybe`, 0 included.
 */
export function scoreTier(score: number): 'strong' | 'good' | 'maybe' {
  if (score >= 0.85) return 'strong';
  return score >= 0.6 ? 'good' : 'maybe';
}

/**
 * `none` is kept for a share of 0, or less. The faintest agreement, such as 0.01, is already
 * `weak`.
 */
export function signalTier(value: number): 'good' | 'mid' | 'weak' | 'none' {
  if (value >= 0.85) return 'good';
  if (value >= 0.5) return 'mid';
  return value > 0 ? 'weak' : 'none';
}

export function confidenceMark(confidence: number): { text: string; tone: Tone } {
  // The tone follows the rounded number, so it agrees with the text beside it: 0.746 reads 75% and
  // is `ok`, 0.744 reads 74% and is `warn`.
  const rounded = percent(confidence);
  return { text: `${rounded}% confidence`, tone: rounded >= SURE_PERCENT ? 'ok' : 'warn' };
}

export function documentLine({ invoiceNumber, issueDate, total, currency }: StoredDocument): string {
  // An amount needs its currency to be written. The total is compared with null, so that 0 still
  // counts as a total.
  const money = total !== null && currency && fmtMoney(total, currency);
  return joinPresent([invoiceNumber && `#${invoiceNumber}`, issueDate && dayWord(issueDate), money], WIDE_DOT);
}

export function bestMatchLine({ txn, score }: Candidate): string {
  // A known party is written in full. The bank's narrative, which can be long, is cut to 32
  // characters, and a dash stands in when there is neither.
  const who = partyName(txn) || txn.narrative?.slice(0, NARRATIVE_LENGTH) || '—';
  // The sign is dropped, so a payment of -120 reads as 120.
  return `Best match: ${dayWord(txn.date)} ${who} · ${fmtMoney(Math.abs(txn.amount), txn.currency)} · ${percent(score)}%`;
}

/** `unmatched` documents have no payment, and none is likely. Most are still to be paid. */
export function nothingToReview(unmatched: number): string {
  // Meant for an empty queue. The count then decides between being done and having documents for
  // which no payment was found.
  if (unmatched === 0) return 'Nothing to review — every invoice is linked or dismissed.';
  const none = `No likely payment was found for ${plural(unmatched, 'document')}.`;
  if (unmatched === 1) {
    return `${none} If it is still to be paid, leave it. Otherwise open it in the library to choose its payment or to dismiss it.`;
  }
  return `${none} Leave those that are still to be paid. Open the others in the library to choose their payments or to dismiss them.`;
}

/** What is left to decide once one document has got the payment. */
export function withoutPayment(items: readonly QueueItem[], taken?: StoredTransaction): QueueItem[] {
  return items.flatMap((item) => {
    // A payment is the taken one only if both its id and its bank agree, so the same id at another
    // bank stays. Without `taken`, each candidate that has an id stays.
    const candidates = item.candidates.filter(({ txn }) => txn.id !== taken?.id || txn.bankMc !== taken?.bankMc);
    // A document whose last candidate was taken leaves the list. The others are copied, so the
    // items passed in stay as they were.
    return candidates.length > 0 ? { ...item, candidates } : [];
  });
}

export function summaryFields(doc: StoredDocument): [label: string, value: string | null][] {
  const { vendor, buyer, currency, vatRate, vatScheme } = doc;
  // Null marks a value that cannot be shown, for want of a number or of a currency. An amount of 0
  // is shown.
  const money = (value: number | null) => (value !== null && currency ? fmtMoney(value, currency) : null);
  // The rate appears only beside an amount, as in "amount (20%)". A rate without an amount gives
  // no value, while a rate of 0 is written as (0%).
  const vat = money(doc.vatAmount);
  return [
    ['Vendor', vendor.name],
    ['Vendor VAT', vendor.vatId],
    ['Vendor country', vendor.countryCode],
    ['Buyer', buyer.name],
    ['Buyer VAT', buyer.vatId],
    ['Invoice #', doc.invoiceNumber],
    ['Issued', dayWord(doc.issueDate)],
    ['Due', dayWord(doc.dueDate)],
    ['Subtotal', money(doc.subtotal)],
    ['VAT', vat && vatRate !== null ? `${vat} (${vatRate}%)` : vat],
    ['Total', money(doc.total)],
    ['Scheme', vatScheme === 'unknown' ? null : vatSchemeLabel(vatScheme)],
    ['Type', doc.documentType],
  ];
}
