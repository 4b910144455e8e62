/** The states of an order and the steps between them. */
import { isKeyOf, isOneOf } from '#shared/values';
import type { OrderBody } from '../records';

export const ORDER_STATES = [
  'draft',
  'quoting',
  'submitted',
  'approved',
  'sent',
  'confirmed',
  'part_received',
  'received',
  'billed',
  'closed',
] as const;
export const ORDER_ENDS = ['rejected', 'cancelled'] as const;
export type OrderState = (typeof ORDER_STATES)[number] | (typeof ORDER_ENDS)[number];

export const STATE_WORDS = {
  draft: 'Draft',
  quoting: 'Asking for quotes',
  submitted: 'To approve',
  approved: 'Approved',
  sent: 'Sent',
  confirmed: 'Confirmed',
  part_received: 'Part received',
  received: 'Received',
  billed: 'Billed',
  closed: 'Closed',
  rejected: 'Rejected',
  cancelled: 'Cancelled',
} satisfies Record<OrderState, string>;

/** Still its author's. */
export const UNSUBMITTED = ['draft', 'quoting'] as const;
/** Approved, and nothing has come yet. */
export const UNDELIVERED = ['approved', 'sent', 'confirmed'] as const;
export const DELIVERED = ['part_received', 'received', 'billed'] as const;
/** Nothing more is to come. */
export const RECEIVED = ['received', 'billed', 'closed'] as const;
/** Approved, and no bill is matched yet. */
export const UNBILLED = [...UNDELIVERED, 'part_received', 'received'] as const;
/** Money that the budget counts already. */
export const COUNTING = [...UNDELIVERED, ...DELIVERED] as const;
export const APPROVED_STATES = [...COUNTING, 'closed'] as const;
/** Goods are still expected. */
export const ON_ORDER = ['submitted', ...UNDELIVERED, 'part_received'] as const;

/** No step leads into `quoting`, `billed` or `closed`: the network service sets those. */
export const STEP_FROM = {
  /** A submitted order only once it was sent back: its author is to change it. */
  edit: [...UNSUBMITTED, 'submitted'],
  submit: [...UNSUBMITTED, 'submitted'],
  approve: ['submitted'],
  send_back: ['submitted'],
  reject: ['submitted'],
  send: ['approved'],
  supplier_reply: ['sent', 'confirmed'],
  confirm: ['sent'],
  receive: ['sent', 'confirmed', 'part_received'],
  cancel: [...UNSUBMITTED, 'submitted', ...UNDELIVERED],
} satisfies Record<string, readonly OrderState[]>;
export type OrderStep = keyof typeof STEP_FROM;

/** What can be done about an order while its supplier asks for more than was approved. */
const ABOVE_APPROVAL = ['approve', 'send_back', 'supplier_reply', 'cancel'] as const;

const STEP_WORDS: Record<OrderStep, string> = {
  edit: 'changed',
  submit: 'submitted',
  approve: 'approved',
  send_back: 'sent back',
  reject: 'rejected',
  send: 'sent',
  supplier_reply: 'changed for the supplier',
  confirm: 'confirmed',
  receive: 'received',
  cancel: 'cancelled',
};

/** A broken rule, with the answer code that the network service has for it. */
export class OrderError extends Error {
  override name = 'OrderError';
  readonly code: number;

  constructor(code: number, message: string) {
    super(message);
    this.code = code;
  }
}

const WRONG_STATE = 2891;
const CHANGED_SINCE = 2892;
/** With these codes a step is refused because somebody else has taken one meanwhile. */
export const MOVED_ON = [WRONG_STATE, CHANGED_SINCE] as const;

export function stateWords(state: string): string {
  return isKeyOf(state, STATE_WORDS) ? STATE_WORDS[state] : state;
}

/** Where an order stands with those who approve it. */
type Standing = Pick<OrderBody, 'state' | 'review' | 'reapproval'>;

/** Its supplier has changed it, and it is more than was approved. */
export function isAboveApproval({ state, reapproval }: Omit<Standing, 'review'>): boolean {
  return reapproval?.state === 'asked' && isOneOf(state, UNDELIVERED);
}

/** An order that was sent back waits for its author, not for an approver. */
export function awaitsApproval(order: Standing): boolean {
  return (order.state === 'submitted' || isAboveApproval(order)) && order.review?.state !== 'returned';
}

/** Whether an order that stands so allows the step. */
export function allowsStep(order: Omit<Standing, 'review'>, step: OrderStep): boolean {
  return isAboveApproval(order) ? isOneOf<string>(step, ABOVE_APPROVAL) : isOneOf<string>(order.state, STEP_FROM[step]);
}

export function assertStep(order: Standing, step: string): void {
  const { state } = order;
  if (!isKeyOf(step, STEP_FROM)) throw new OrderError(WRONG_STATE, 'That is not a step of an order');
  if (isAboveApproval(order) && !allowsStep(order, step)) {
    const words = `This order is now more than was approved — it needs approving again before it is ${STEP_WORDS[step]}`;
    throw new OrderError(WRONG_STATE, words);
  }
  const isWaiting = step === 'edit' && awaitsApproval(order);
  if (isWaiting || !allowsStep(order, step)) {
    throw new OrderError(WRONG_STATE, `An order ${stateWords(state).toLowerCase()} cannot be ${STEP_WORDS[step]}`);
  }
  if (step === 'submit' && awaitsApproval(order)) {
    throw new OrderError(WRONG_STATE, 'This order is already waiting for approval');
  }
}
