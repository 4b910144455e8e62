/** Whether a bill can be paid from To Pay, and what is said on the way. */
import type { Failure } from '#core/payments/bills/client/transport';
import type { BillDetail } from '#shared/bills/detail';
import { ABOVE_QR_LIMIT, payableFromWords, payeeWaitOf, qrLimitInSettings } from '#shared/bills/words';
import { isClearedToPay, payreqAssurance } from '../lanes';

export interface PayOffer {
  show: boolean;
  /** The bill needs no approval first, so the button carries its amount. */
  onePress: boolean;
  /** Why there is no button. */
  why: string | null;
}

const SEND_IT = 'You check it once more and send it with the bank’s own step';

function withheld(why: string | null = null): PayOffer {
  return { show: false, onePress: false, why };
}

/** What keeps a payment request in review from being paid by one press. */
function obstacleOf(bill: BillDetail, personal: boolean): string | null {
  if (!bill.payable) return 'Fill in the amount first';
  if (bill.ai?.verdict === 'stop') {
    return personal
      ? 'The AI review stopped this request — look at it, then approve it yourself'
      : 'The AI review stopped this request — a manager or an owner looks at it first';
  }
  if (payreqAssurance(bill) === 'strong') return null;
  return personal
    ? 'The payee is not Tolvik-verified — approve it yourself first; a new payee can be paid 24 hours after it was added'
    : 'The payee is not Tolvik-verified — a manager or an owner approves it first';
}

export function billPayOffer(bill: BillDetail, personal = false): PayOffer {
  if (!bill.can.pay) return withheld();
  if (isClearedToPay(bill.state)) return { show: true, onePress: false, why: null };
  if (!bill.payreq || (bill.state !== 'to_review' && bill.state !== 'needs_info')) return withheld();
  const obstacle = obstacleOf(bill, personal);
  return obstacle ? withheld(obstacle) : { show: true, onePress: true, why: null };
}

function personalFundingOnePress(bill: BillDetail, personal: boolean): boolean {
  const isFunding = personal && bill.payreq?.purpose === 'funding';
  return isFunding && bill.ai?.verdict !== 'stop' && payreqAssurance(bill) === 'strong';
}

export function payNoteWords(bill: BillDetail, personal: boolean): string {
  if (!bill.payreq || bill.state === 'approved') return `The approval goes with the payment. ${SEND_IT}.`;
  if (personalFundingOnePress(bill, personal)) {
    return `One press: a funding request to a Tolvik-verified account needs no QR limit and no other approver in your personal account. ${SEND_IT}.`;
  }
  const limit = personal ? 'your QR limit' : 'your company’s QR limit';
  return `One press: a Tolvik-verified request within ${limit} needs no other approver. ${SEND_IT}; the requester gets a signed confirmation.`;
}

/** Who can lift a payment over the QR limit: the person in Settings, or the company's approvers. */
export function qrLimitRemedy(refusal: Failure, personal: boolean): 'settings' | 'approvers' | null {
  if (refusal.code !== ABOVE_QR_LIMIT) return null;
  return personal || qrLimitInSettings(refusal) ? 'settings' : 'approvers';
}

export function payRefusedWords(refusal: Failure, personal: boolean): string {
  const wait = payeeWaitOf(refusal);
  if (wait) return payableFromWords(wait.payableAt);
  const waitsInApprove = qrLimitRemedy(refusal, personal) === 'approvers';
  return waitsInApprove ? `${refusal.error}. It now waits in Approve — your approvers are told.` : refusal.error;
}
