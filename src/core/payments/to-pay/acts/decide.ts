/** Approving, rejecting and paying a bill from the To Pay board. */
import type { ConfirmationWay } from '#core/identity/payment-key';
import { act } from '#core/identity/payment-key/act';
import { isOnline } from '#core/network/installation';
import { primaryOf } from '#core/store/companies';
import { companyUidOf } from '#core/store/managed-clients';
import type { BillState } from '#shared/bills/vocabulary';
import { billCodeSentence, CHANGED_AFTER_APPROVAL, payeeWaitOf, qrLimitInSettings } from '#shared/bills/words';
import { approvalRefusal } from '../../bills/before-approval';
import { actOnBill, getBill } from '../../bills/client';
import { failed } from '../../bills/client/transport';
import { asOrdered, type PayInput, payFromMac, paymentUnderWay, refusalToPay } from '../../bills/pay';
import type { OutgoingPayment } from '../../records';
import { rememberAct, rememberPayeeWait, rememberTold } from '../kept';
import { keyed, type ToPayRefusal } from './confirmation';
import { offline } from './offline';

export interface Decision {
  decision: 'approve' | 'deny';
  /** Why the bill is rejected. */
  reason: string | null;
  /** What the person is asked to confirm. */
  what: string;
  /** The fingerprint of the bill that the person saw: the service refuses to approve any other. */
  seen: string;
  /** The earlier payments of which the person knows, and approves it all the same. */
  told?: readonly string[];
}

export interface ToPayPayment extends PayInput {
  what: string;
  seen: string | null;
}

export type Decided = { ok: true; state: BillState; via: ConfirmationWay | null } | ToPayRefusal;
export type Paid =
  | { ok: true; via: ConfirmationWay | null; payment: OutgoingPayment | null }
  | (ToPayRefusal & { settings?: 'qr_limit' });

export async function decide(
  mcId: number,
  bill: string,
  { decision, reason, what, seen, told }: Decision,
): Promise<Decided> {
  const primary = primaryOf(mcId);
  if (!isOnline()) return offline('decisions and payments go');
  const isApproval = decision === 'approve';
  const refusal = isApproval ? await approvalRefusal(primary, bill, told) : null;
  if (refusal) return refusal;
  if (!isApproval && !reason?.trim()) return failed('Say why the bill is rejected');
  const decided = act('bill.decide', companyUidOf(primary), bill, seen, '', isApproval ? 'approved' : 'declined');
  const body = isApproval ? { decision, fingerprint: seen } : { decision, reason };
  const answer = await keyed(primary, decided, what, (confirm) =>
    actOnBill(primary, bill, 'decide', { ...body, ...(confirm && { confirm }) }),
  );
  if (!answer.ok) return answer;
  const { via, moved } = answer;
  if (isApproval) {
    rememberAct(primary, bill, 'approved', via);
    rememberTold(primary, bill, told ?? []);
  }
  return { ok: true, state: moved.state, via };
}

/** A payment that this Mac has begun is opened again without a confirmation, whatever account is named. */
export async function pay(mcId: number, id: string, { what, seen, ...input }: ToPayPayment): Promise<Paid> {
  const primary = primaryOf(mcId);
  if (!isOnline()) return offline('decisions and payments go');
  const read = await getBill(primary, id);
  if (!read.ok) return read;
  const { bill } = read;
  const underWay = paymentUnderWay(bill);
  if (underWay) return { ok: true, via: null, payment: underWay };
  if (seen !== null && seen !== bill.fingerprint)
    return failed(billCodeSentence(CHANGED_AFTER_APPROVAL, 409), CHANGED_AFTER_APPROVAL);

  // Said before the person confirms what would be refused.
  const refusal = await refusalToPay(primary, bill, asOrdered(primary, bill, input));
  if (refusal) return refusal;
  const paid = act('bill.pay', companyUidOf(primary), bill.bill, bill.fingerprint, '', 'paid');
  const answer = await keyed(primary, paid, what, (confirm) => payFromMac(primary, id, input, { confirm }));
  if (answer.ok) {
    rememberAct(primary, id, 'paid', answer.via);
    return { ok: true, via: answer.via, payment: answer.payment };
  }
  const wait = payeeWaitOf(answer);
  if (wait) rememberPayeeWait(primary, bill, wait.payableAt);
  return { ...answer, ...(qrLimitInSettings(answer) && { settings: 'qr_limit' as const }) };
}
