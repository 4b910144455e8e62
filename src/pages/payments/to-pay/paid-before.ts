/** The payments of bills. Where one seems to be paid, wholly or in part, whoever pays it decides what is meant. */

import type { OutgoingPayment } from '#core/payments/records';
import { orRefusal } from '#pages/kit/answers';
import { bridge } from '#pages/kit/bridge';
import { confirmSheet } from '#pages/kit/sheets/ask';
import { toast } from '#pages/kit/toast';
import { openPaymentModal } from '#pages/payments/sheet/form';
import type { PaymentDraft } from '#shared/payment-draft';

interface Refused {
  error: string;
  told?: string[];
  rest?: PaymentDraft;
  cameBack?: true;
}

/** "left" when the bill is not to be paid so, and "rest" when its rest is being paid instead. */
type Decision = { told: string[] } | 'left' | 'rest';

/** Opens the payment that the service has ordered for a bill. */
export function openOrdered(mcId: number, payment: OutgoingPayment, cautions: string[], told?: string[]): void {
  const { managedClientId: bankMc, idempotencyKey: resumeKey } = payment;
  openPaymentModal(mcId, { draft: payment, bankMc, resumeKey, heading: 'Pay the bill', locked: true, cautions, told });
}

/** For a bill whose money came back. The service ordered it once, so the payment sheet opens on a payment of its own. */
export async function payAgain(mcId: number, bill: string): Promise<void> {
  const answer = await orRefusal(bridge.billPay(mcId, bill, { method: 'bank' }));
  if (!answer.ok && !(await decideOnPaid(mcId, answer))) toast(answer.error, { tone: 'error' });
}

/** Null for a refusal that is about something else. */
export async function decideOnPaid(mcId: number, { error, told, rest, cameBack }: Refused): Promise<Decision | null> {
  if (rest) {
    const [title, confirmLabel, heading] = cameBack
      ? ['Money came back', 'Pay it again', 'Pay the bill again']
      : ['Paid in part', 'Pay the rest', 'Pay the rest of the bill'];
    const yes = await confirmSheet({ title, message: error, confirmLabel });
    if (yes) openPaymentModal(mcId, { draft: rest, heading, told });
    return yes ? 'rest' : 'left';
  }
  if (!told) return null;
  const question = { title: 'Look before you pay', message: error, confirmLabel: 'Pay it all the same', danger: true };
  return (await confirmSheet(question)) ? { told } : 'left';
}
