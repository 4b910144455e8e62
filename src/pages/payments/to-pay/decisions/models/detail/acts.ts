/** The steps that a person may take on a bill, and why a step is out of reach. */
import { lackIn } from '#shared/bills/cautions';
import { ONLY_IBANS } from '#shared/bills/words';
import { pointer, say0250 } from '#shared/budget/words/screen-formats';
import { decideWord } from '#shared/budget/words/states';
import { dayTime } from '#shared/written-days';
import type { Bill, Seat } from '../records';
import { amountOf, isApa, isApproved, isSaidPaid, isToReview, isUnknownMail, PAY_AT_BANK, payerOf } from '../words';

export type ActId =
  | 'accept'
  | 'fill-in'
  | 'discard'
  | 'confirm-link'
  | 'another-order'
  | 'no-order'
  | 'ask'
  | 'reject'
  | 'approve'
  | 'already-paid'
  | 'pay'
  | 'apa';

export interface Act {
  id: ActId;
  label: string;
  primary: boolean;
  /** Why it cannot be pressed. */
  disabled: string | null;
}

const ORDER_TO_CONFIRM = 'Confirm the link first, or say that it is not from an order.';
const ORDER_TO_SAY = 'Say first whether it is from an order.';
const STOPPED = 'The supplier says this is paid — ask them before paying, or mark it paid.';

const WHO_UNLOCKS = 'The owner or the manager can unlock it in Budget, under “Export…”.';

/** The sentence of the period lock, for a bill that is dated in it. */
export function billLocked({ locked, issueDate, createdAt }: Bill, seat: Seat): string | null {
  const through = locked?.through ?? seat.lockedThrough;
  const day = issueDate ?? createdAt?.slice(0, 10);
  if (!through || !day || day > through) return null;
  const words = say0250('phase3.locked', { through });
  return seat.lanternwick ? words : `${words} ${WHO_UNLOCKS}`;
}

function act(id: ActId, label: string, disabled: string | null = null, primary = false): Act {
  return { id, label, primary, disabled };
}

function canLink(bill: Bill): boolean {
  return bill.can.edit && !isApa(bill) && !bill.landed;
}

/** An order is proposed only for a bill near its estimate. Where a person can't say so, the budget counts both. */
function linkActs(bill: Bill, notTheirs: string | null): Act[] {
  const { order, mayBeFromOrder, saidWithoutOrder } = bill;
  if (!canLink(bill) || order?.link === 'exact') return [];
  const choose = act('another-order', order ? 'Another order…' : 'From an order…', notTheirs);
  const none = act('no-order', 'Not from an order', notTheirs);
  if (order?.link === 'proposed') return [act('confirm-link', 'Confirm the link', notTheirs), choose, none];
  if (mayBeFromOrder) return [choose, none];
  return order || saidWithoutOrder ? [choose] : [];
}

/** A credit note that came as a bill. */
function isOwedToUs({ amountMinor }: Bill): boolean {
  return (amountMinor ?? 0) < 0;
}

/** What the service has worked out itself is not corrected. */
function correctActs(bill: Bill): Act[] {
  if (bill.canFillIn && !isOwedToUs(bill)) return [act('fill-in', 'Fill it in…', null, true)];
  return bill.canCorrect && !isApa(bill) ? [act('fill-in', 'Correct it…')] : [];
}

/** Once the bill is paid nobody can link it, and the budget would count the order beside it. */
function orderLack(bill: Bill): string | null {
  const { order, mayBeFromOrder } = bill;
  if (!canLink(bill)) return null;
  if (order) return order.link === 'proposed' ? ORDER_TO_CONFIRM : null;
  return mayBeFromOrder ? ORDER_TO_SAY : null;
}

/** Also for whoever pays nothing from here: a captain pays with the yacht's card. */
function alreadyPaidActs(bill: Bill, { lanternwick }: Seat): Act[] {
  return bill.can.already_paid && !lanternwick ? [act('already-paid', 'Already paid…', orderLack(bill))] : [];
}

/** Whoever cannot approve sees the steps all the same, and whose they are. */
function reviewActs(bill: Bill, seat: Seat, lock: string | null, notTheirs: string | null): Act[] {
  const { can, canFillIn, amountMinor } = bill;
  const offer = (may: boolean, id: ActId, label: string, lack: string | null, primary = false) =>
    may || notTheirs ? [act(id, label, may ? lack : (lock ?? notTheirs), primary)] : [];
  return [
    ...offer(can.ask, 'ask', 'Ask…', null),
    ...offer(can.deny, 'reject', decideWord('reject'), lock),
    ...correctActs(bill),
    // The invoice for a direct debit names no account, and so can't be approved.
    ...(canFillIn && amountMinor > 0 ? alreadyPaidActs(bill, seat) : []),
    ...offer(can.approve, 'approve', 'Approve', lock ?? lackIn(bill) ?? orderLack(bill), !canFillIn),
  ];
}

function mailActs({ can }: Bill): Act[] {
  return [
    ...(can.accept ? [act('accept', 'Accept', null, true)] : []),
    ...(can.discard ? [act('discard', 'Discard')] : []),
  ];
}

function payAct(bill: Bill, seat: Seat, stop: string | null): Act {
  const { state, payableAt } = bill;
  const label = seat.canPay && state === 'paying' ? 'Open the payment' : `Pay ${amountOf(bill)}…`;
  if (seat.lanternwick) return act('pay', label, pointer('pay_elsewhere'), true);
  if (!seat.canPay)
    return act('pay', label, seat.hasNoPayer ? PAY_AT_BANK : `${payerOf(seat, 'The payer')}’s step`, true);
  const waits = state === 'approved' && payableAt && Date.parse(payableAt) > Date.parse(seat.now);
  const lack = orderLack(bill) ?? (bill.withoutIban && state === 'approved' ? ONLY_IBANS : null);
  const disabled = stop ?? lack ?? (waits ? `Payable from ${dayTime(payableAt, seat.tz)}` : null);
  return act('pay', label, disabled, true);
}

function approvedActs(bill: Bill, seat: Seat, lock: string | null, stop: string | null): Act[] {
  const { can } = bill;
  return [
    ...(can.ask ? [act('ask', 'Ask…')] : []),
    ...(can.deny ? [act('reject', decideWord('reject'), lock)] : []),
    ...(seat.lanternwick ? [] : correctActs(bill)),
    ...alreadyPaidActs(bill, seat),
    payAct(bill, seat, stop),
  ];
}

export function actsOf(bill: Bill, seat: Seat): { acts: Act[]; stop: string | null } {
  if (isUnknownMail(bill)) return { acts: isToReview(bill) ? mailActs(bill) : [], stop: null };
  const lock = billLocked(bill, seat);
  const notTheirs = seat.canApprove ? null : `${seat.approverName || 'The approver'}’s step`;
  const stop = isApproved(bill) && isSaidPaid(bill) ? STOPPED : null;
  const closing = isApa(bill) && bill.apa;
  const acts = [
    ...(closing ? [act('apa', `Close APA · ${closing.place ?? 'the charter'}`)] : []),
    // It may have been approved elsewhere, and whoever pays it is then the last who can say so.
    ...linkActs(bill, isApproved(bill) && seat.canPay ? null : notTheirs),
    ...(isToReview(bill) ? reviewActs(bill, seat, lock, notTheirs) : []),
    ...(isApproved(bill) ? approvedActs(bill, seat, lock, stop) : []),
  ];
  return { acts, stop };
}
