/** A bill that seems to be paid, wholly or in part. Whoever pays it decides what is meant. */

import { confirmSheet } from '#pages/kit/sheets/ask';
import { openPaymentModal } from '#pages/payments/sheet/form';
import type { PaymentDraft } from '#shared/payment-draft';

interface Refused {
  error: string;
  told?: string[];
  rest?: PaymentDraft;
}

/** "left" when the bill is not to be paid so, and "rest" when its rest is being paid instead. */
type Decision = { told: string[] } | 'left' | 'rest';

/** Null for a refusal that is about something else. */
export async function decideOnPaid(mcId: number, { error, told, rest }: Refused): Promise<Decision | null> {
  if (rest) {
    const yes = await confirmSheet({ title: 'Paid in part', message: error, confirmLabel: 'Pay the rest' });
    if (yes) openPaymentModal(mcId, { draft: rest, heading: 'Pay the rest of the bill' });
    return yes ? 'rest' : 'left';
  }
  if (!told) return null;
  const question = { title: 'Pay this bill again?', message: error, confirmLabel: 'Pay it all the same', danger: true };
  return (await confirmSheet(question)) ? { told } : 'left';
}
