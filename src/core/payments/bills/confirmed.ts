/** The steps on a bill that the service may want confirmed. They are sent without a confirmation until it asks for one. */
import { type Confirmation, KEY_STEP_CODE } from '#core/identity/payment-key';
import { act } from '#core/identity/payment-key/act';
import { primaryOf } from '#core/store/companies';
import { companyUidOf } from '#core/store/managed-clients';
import type { BillMoved } from '#shared/bills/answers';
import { type JsonRecord, textOrNull, texts } from '#shared/values';
import { keyed } from '../to-pay/acts/confirmation';
import { rememberTold } from '../to-pay/kept';
import { approvalRefusal } from './before-approval';
import { actOnBill, getBill } from './client';
import type { Result } from './client/transport';
import { dropGuesses } from './filing/marked';
import { type BillPaid, type PayInput, payFromMac } from './pay';
import { isBillPaid } from './told';

/**
 * Carries a decision or a payment to the service, and goes to the person for a confirmation only
 * when the first answer has KEY_STEP_CODE. takeStep routes what is done to a bill and
 * payBillFromMac pays one; both give confirmedIfAsked a Step and a callback. That callback must be
 * able to send the same request more than once: first with null, then with the confirmation that
 * keyed obtains.
 */
interface Step {
  kind: 'bill.decide' | 'bill.pay';
  decision: 'approved' | 'declined' | 'paid';
  /** What the person is asked to confirm. */
  what: string;
  /** The fingerprint of the bill that the person was shown, where the page tells it. */
  seen?: string | null;
}

async function confirmedIfAsked<Data extends object>(
  primary: number,
  bill: string,
  { kind, decision, what, seen }: Step,
  send: (confirm: Confirmation | null) => Promise<Result<Data>>,
): Promise<Result<Data>> {
  const answer = await send(null);
  if (answer.ok || answer.code !== KEY_STEP_CODE) return answer;
  const read = await getBill(primary, bill);
  if (!read.ok) return read;
  // What the person was shown wins over the bill as just read, so a confirmation stays tied to the
  // version they decided on even if the bill has changed since. A payment gives no `seen` and
  // takes the fresh fingerprint.
  const fingerprint = seen ?? read.bill.fingerprint;
  return keyed(primary, act(kind, companyUidOf(primary), bill, fingerprint, '', decision), what, send);
}

async function reopen(primary: number, bill: string, body: JsonRecord): Promise<Result<{ moved: BillMoved }>> {
  // Asked before the call, because reopening may change the answer. The guesses go only when a
  // bill that counted as paid was really reopened.
  const wasPaid = isBillPaid(primary, bill);
  const answer = await actOnBill(primary, bill, 'reopen', body);
  if (answer.ok && wasPaid) dropGuesses(primary, bill);
  return answer;
}

export async function takeStep(
  primary: number,
  bill: string,
  action: string,
  { told, ...body }: JsonRecord,
): Promise<Result<{ moved: BillMoved }>> {
  if (action === 'reopen') return reopen(primary, bill, body);
  if (action !== 'decide') return actOnBill(primary, bill, action, body);
  const isApproval = body.decision === 'approve';
  // `told` was split from the body and stays on this Mac: it serves the check before an approval
  // and is remembered after one. A rejection skips both.
  const refusal = isApproval ? await approvalRefusal(primary, bill, texts(told)) : null;
  if (refusal) return refusal;
  const step: Step = {
    kind: 'bill.decide',
    decision: isApproval ? 'approved' : 'declined',
    what: isApproval ? 'approve this bill' : 'reject this bill',
    seen: textOrNull(body.fingerprint),
  };
  const answer = await confirmedIfAsked(primary, bill, step, (confirm) =>
    actOnBill(primary, bill, action, { ...body, ...(confirm && { confirm }) }),
  );
  // Kept only once the approval went through, so a refused one does not count as having told the
  // person anything.
  if (answer.ok && isApproval) rememberTold(primary, bill, texts(told));
  return answer;
}

export async function payBillFromMac(mcId: number, bill: string, input: PayInput): Promise<BillPaid> {
  const step: Step = { kind: 'bill.pay', decision: 'paid', what: 'pay this bill' };
  return confirmedIfAsked(primaryOf(mcId), bill, step, (confirm) => payFromMac(mcId, bill, input, { confirm }));
}
