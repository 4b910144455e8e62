import { isUuid } from '#shared/values';

/** Of one call that adds them. */
export const MOST_FILES = 20;

/** "denied" is the service's word for a rejected bill. */
export const BILL_STATES = [
  'received',
  'reading',
  'to_review',
  'needs_info',
  'approved',
  'paying',
  'paid',
  'filed',
  'denied',
  'withdrawn',
  'duplicate',
] as const;
export type BillState = (typeof BILL_STATES)[number];

/** A bill in one of these states still has to be approved or rejected. */
export const UNDECIDED_BILLS = ['received', 'reading', 'to_review', 'needs_info'] as const;

/** A bill in one of these states will never be paid. */
export const DROPPED_BILLS = ['denied', 'withdrawn', 'duplicate'] as const;

/** What the AI review makes of a bill. */
export const VERDICTS = ['fine', 'check', 'stop'] as const;
export type BillVerdict = (typeof VERDICTS)[number];

/** Of the sender of a bill that was mailed in. */
export const MAIL_TRUSTS = ['unknown', 'accepted'] as const;

/** Of the payee's account. */
export const PAYEE_TRUSTS = ['known', 'saved', 'new', 'iban_changed'] as const;

/** What the company that issued a mirrored invoice says of it. */
export const ISSUER = ['sent', 'partial', 'paid', 'canceled'] as const;

/** What the signed-in person may do with a bill. */
export const CAN_KEYS = [
  'edit',
  'ask',
  'info',
  'approve',
  'deny',
  'pay',
  'already_paid',
  'withdraw',
  'reopen',
  'duplicate',
  'accept',
  'discard',
  'advice',
] as const;
export type BillCan = Record<(typeof CAN_KEYS)[number], boolean>;

export const BILL_ACTIONS = [
  'edit',
  'ask',
  'info',
  'decide',
  'withdraw',
  'reopen',
  'duplicate-of',
  'accept',
  'discard',
  'advice',
] as const;
export type BillAction = (typeof BILL_ACTIONS)[number];

export const NO_COUNTS = {
  open: 0,
  to_review: 0,
  needs_info: 0,
  ready_to_pay: 0,
  paying: 0,
  paid_this_month: 0,
  asked_of_me: 0,
  unknown_sender: 0,
};
export type BillCounts = typeof NO_COUNTS;

/** What it costs to bring goods from abroad on board. Each has a bill of its own. */
export const LANDED_KINDS = ['freight', 'duty', 'import_vat'] as const;

export const VAT_CLAIMABLE = ['yes', 'no', 'review'] as const;

/** Who can be asked about a bill. */
export const ASKED_KINDS = ['supplier', 'submitter', 'approver'] as const;

/** The service's payment records have ids of the same form. */
export function isBillId(value: unknown): value is string {
  return isUuid(value);
}
