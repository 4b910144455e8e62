/** A document that a person puts on a payment is compared with it first: the wrong file would count as its proof. */
import type { StoredDocument } from '#core/documents/ingest/stored';
import { bridge } from '#pages/kit/bridge';
import { fmtMoney } from '#pages/kit/format';
import { confirmSheet } from '#pages/kit/sheets/ask';
import { toast } from '#pages/kit/toast';
import type { StoredTransaction } from '#shared/bank-records';

type Said = Pick<StoredDocument, 'total' | 'currency' | 'vendor'>;
type Paid = Pick<StoredTransaction, 'amount' | 'currency' | 'partnerName' | 'merchant'>;

/** Below that, the two names have hardly a word in common. */
const LEAST_ALIKE = 0.3;
/** As much as a rounding or a small fee. */
const TOLERATED_SHARE = 0.005;

/**
 * What differs, as a sentence for each; none when they agree, or where one of the two does not say. `likeness` is that of the
 * names, from 0 to 1.
 */
export function differences({ total, currency, vendor }: Said, paid: Paid, likeness: number): string[] {
  const sum = Math.abs(paid.amount);
  const isSameCurrency = !currency || !paid.currency || currency === paid.currency;
  const isSameAmount =
    total === null || Math.abs(Math.abs(total) - sum) <= Math.max(0.01, sum * TOLERATED_SHARE) + 1e-9;
  const payee = paid.partnerName || paid.merchant;
  const sentences: string[] = [];
  if (total !== null && !(isSameCurrency && isSameAmount)) {
    sentences.push(
      `The document is for ${fmtMoney(total, currency)}, and the payment ${fmtMoney(sum, paid.currency)}.`,
    );
  }
  if (vendor.name && payee && likeness < LEAST_ALIKE) {
    sentences.push(`The document is from “${vendor.name}”, and the payment says “${payee}”.`);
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
