/** A document that a person puts on a payment is compared with it first: the wrong file would count as its proof. */
import type { StoredDocument } from '#core/documents/ingest/stored';
import { bridge } from '#pages/kit/bridge';
import { dayWord, fmtMoney } from '#pages/kit/format';
import { confirmSheet } from '#pages/kit/sheets/ask';
import { toast } from '#pages/kit/toast';
import { partyName, type StoredTransaction } from '#shared/bank-records';
import { daysBetween } from '#shared/days';
import { aboutEuros } from '#shared/money';

type Said = Pick<StoredDocument, 'total' | 'currency' | 'vendor' | 'issueDate'>;
type Paid = Pick<StoredTransaction, 'amount' | 'currency' | 'partnerName' | 'merchant' | 'date'>;

/** Below that, the two names have hardly a word in common. */
const LEAST_ALIKE = 0.3;
/** As much as a rounding or a small fee. Of a large payment, the share alone would hide a thousand. */
const TOLERATED_SHARE = 0.005;
/** Euros. */
const MOST_TOLERATED = 10;
/** Some is billed after it was paid, and some paid late. */
const BILLED_WITHIN = 45;
const PAID_WITHIN = 150;

/**
 * What differs, as a sentence for each; none when they agree, or where one of the two does not say. `likeness` is that of the
 * names, from 0 to 1.
 */
export function differences({ total, currency, vendor, issueDate }: Said, paid: Paid, likeness: number): string[] {
  const sum = Math.abs(paid.amount);
  const isSameCurrency = !currency || !paid.currency || currency === paid.currency;
  const tolerated = Math.max(0.01, Math.min(sum * TOLERATED_SHARE, aboutEuros(MOST_TOLERATED, paid.currency)));
  const isSameAmount = total === null || Math.abs(Math.abs(total) - sum) <= tolerated + 1e-9;
  const payee = partyName(paid);
  const sentences: string[] = [];
  if (total !== null && !(isSameCurrency && isSameAmount)) {
    sentences.push(
      `The document is for ${fmtMoney(total, currency)}, and the payment ${fmtMoney(sum, paid.currency)}.`,
    );
  }
  if (vendor.name && payee && likeness < LEAST_ALIKE) {
    sentences.push(`The document is from “${vendor.name}”, and the payment says “${payee}”.`);
  }
  const delay = issueDate && paid.date ? daysBetween(issueDate, paid.date) : 0;
  if (delay < -BILLED_WITHIN || delay > PAID_WITHIN) {
    sentences.push(`The document is dated ${dayWord(issueDate)}, and the payment ${dayWord(paid.date)}.`);
  }
  return sentences;
}

/** Asks about what differs. Whoever declines keeps the document among the others, without a payment. */
export async function belongsTo(doc: StoredDocument, txn: StoredTransaction | undefined): Promise<boolean> {
  if (!txn) return true;
  // Another currency makes it no candidate, and then its name is not compared.
  const [found] = await bridge.invoiceFindCandidates(doc.id, [{ ...txn, currency: doc.currency ?? txn.currency }]);
  const different = differences(doc, txn, found?.reasons.counterparty ?? 0);
  if (different.length === 0) return true;
  const agreed = await confirmSheet({
    title: 'Does it belong to this payment?',
    message: different.join(' '),
    confirmLabel: 'Link it all the same',
    cancelLabel: 'Don’t link it',
  });
  if (!agreed) toast('Kept among the documents, without a payment');
  return agreed;
}
