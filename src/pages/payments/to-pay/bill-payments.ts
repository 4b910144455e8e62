/** Paying a bill from either board. The service orders the payment, and the payment sheet sends it. */
import type { Refusal } from '#core/base/refusal';
import type { OutgoingPayment } from '#core/payments/records';
import { orRefusal } from '#pages/kit/answers';
import { bridge } from '#pages/kit/bridge';
import { chooseSheet, confirmSheet } from '#pages/kit/sheets/ask';
import { toast } from '#pages/kit/toast';
import { openPaymentsPanel } from '#pages/payments/panel';
import { openPaymentModal } from '#pages/payments/sheet/form';
import { SERVICE_NAME } from '#shared/addresses';
import { NOTHING_TO_PAY_FROM } from '#shared/bills/words';
import type { PaymentDraft } from '#shared/payment-draft';

interface Refused {
  ok: false;
  error: string;
  code?: number | null;
  told?: string[];
  isAnswered?: boolean;
  rest?: PaymentDraft;
  part?: PaymentDraft;
  cameBack?: true;
  isDeclined?: true;
}

/** Each with its question's title and button, and the heading of the payment sheet that follows. */
const OWED = {
  part: ['Paid in part', 'Pay the rest', 'Pay the rest of the bill'],
  cameBack: ['Money came back', 'Pay it again', 'Pay the bill again'],
  declined: ['The owner said no', 'Ask again…', 'Pay the bill'],
} as const;

/** `payment` is null when there is nothing for this Mac to send. */
type Ordered = { ok: true; payment: OutgoingPayment | null } | Refused;

/** "left" when the bill is not to be paid so, and "rest" when its rest is being paid instead. */
type Instead = 'left' | 'rest';

/** Whoever pays must not take a failed read for a bill with nothing against it. */
export function cautionsOn(mcId: number, bill: string): Promise<string[]> {
  return bridge.billCautions(mcId, bill).catch(() => ['What speaks against this bill could not be read']);
}

/** Opens the payment that the service has ordered for a bill. `told` are the earlier payments of which the person knows. */
export function openOrdered(mcId: number, payment: OutgoingPayment | null, cautions: string[], told?: string[]): void {
  if (!payment) {
    toast(`The order is on ${SERVICE_NAME} — send it from the bank’s payments.`);
    return;
  }
  const { managedClientId: bankMc, idempotencyKey: resumeKey } = payment;
  openPaymentModal(mcId, { draft: payment, bankMc, resumeKey, heading: 'Pay the bill', locked: true, cautions, told });
}

/** Opens the payment with which somebody has begun to pay a bill. */
export async function reopenOrdered(
  { mcId, signal }: { mcId: number; signal: AbortSignal },
  order: Promise<Ordered>,
  cautions: string[],
): Promise<void> {
  const answer = await orRefusal(order);
  if (signal.aborted) return;
  // One that is prepared is sent at its bank, and the list tells where it stands and calls it off.
  if (answer.ok && answer.payment?.status === 'awaiting_bank') return openPaymentsPanel(mcId);
  if (answer.ok && answer.payment) return openOrdered(mcId, answer.payment, cautions);
  // Without an account only a payment that is here already can be opened.
  const isElsewhere = answer.ok || answer.code === NOTHING_TO_PAY_FROM;
  if (isElsewhere) toast('This bill’s payment was begun elsewhere — the bank’s payments say whether it was sent.');
  else toast(answer.error, { tone: 'error' });
}

/**
 * Where the bill seems to be paid, wholly or in part, or the owner declined it, whoever pays it decides what is meant before it is
 * ordered. The payment of a like bill that they approved beside it only joins the `cautions`, which the review repeats.
 */
export async function orderUnlessPaid<Answer extends Ordered>(
  mcId: number,
  cautions: string[],
  order: (told?: string[]) => Promise<Answer>,
  told?: string[],
): Promise<{ answer: Answer | Refusal; cautions: string[]; told?: string[] } | Instead> {
  const answer = await orRefusal(order(told));
  if (!answer.ok && 'isAnswered' in answer && answer.isAnswered)
    return orderUnlessPaid(mcId, [...cautions, answer.error], order, answer.told);
  const decision = answer.ok ? null : await decideOnPaid(mcId, cautions, answer);
  if (!decision) return { answer, cautions, told };
  return typeof decision === 'string' ? decision : orderUnlessPaid(mcId, cautions, order, decision.told);
}

/** Whoever approves a bill that seems to be paid, wholly or in part, decides on that first, as whoever pays it does. */
export async function approveUnlessPaid<Answer extends { ok: true } | Refused>(
  approve: (told?: string[]) => Promise<Answer>,
  known?: string[],
): Promise<Answer | Refusal> {
  const answer = await orRefusal(approve(known));
  const told = !answer.ok && 'told' in answer ? answer.told : undefined;
  if (answer.ok || !told) return answer;
  const question = { title: 'Look before you approve', message: answer.error };
  const isSure = await confirmSheet({ ...question, confirmLabel: 'Approve it all the same', danger: true });
  return isSure ? approveUnlessPaid(approve, told) : { ok: false, error: '', code: null };
}

/** For a bill whose money came back. The service ordered it once, so the payment sheet opens on a payment of its own. */
export async function payAgain(mcId: number, bill: string): Promise<void> {
  const [answer, cautions] = await Promise.all([
    orRefusal(bridge.billPay(mcId, bill, { method: 'bank' })),
    cautionsOn(mcId, bill),
  ]);
  if (!answer.ok && !(await decideOnPaid(mcId, cautions, answer))) toast(answer.error, { tone: 'error' });
}

/** Null for a refusal that is about something else. */
async function decideOnPaid(
  mcId: number,
  cautions: string[],
  { error, told, rest, part, cameBack, isDeclined }: Refused,
): Promise<{ told: string[] } | Instead | null> {
  if (rest) {
    const [title, confirmLabel, heading] = OWED[(isDeclined && 'declined') || (cameBack && 'cameBack') || 'part'];
    const yes = await confirmSheet({ title, message: error, confirmLabel });
    const against = isDeclined ? [error, ...cautions] : cautions;
    if (yes) openPaymentModal(mcId, { draft: rest, heading, cautions: against, told });
    return yes ? 'rest' : 'left';
  }
  if (!told) return null;
  const question = { title: 'Look before you pay', message: error };
  const whole = 'Pay it all the same';
  if (!part) return (await confirmSheet({ ...question, confirmLabel: whole, danger: true })) ? { told } : 'left';
  const answers = [
    { value: 'whole', label: whole },
    { value: 'part', label: 'Pay only the rest…' },
  ] as const;
  // The rest is a guess as long as nothing ties the payment to this bill.
  const answer = await chooseSheet({ ...question, answers, danger: true });
  if (answer === 'whole') return { told };
  if (answer === 'part') openPaymentModal(mcId, { draft: part, heading: OWED.part[2], cautions, told });
  return answer === 'part' ? 'rest' : 'left';
}
