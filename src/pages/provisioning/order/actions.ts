/** What a person is offered on an order. The core has the last word on every step. */
import type { OrderAnswer } from '#core/provisioning/orders/views';
import type { ProvState } from '#core/provisioning/state';
import { bareUid } from '#shared/provisioning/ids';
import { allowsStep, awaitsApproval, type OrderStep, UNDELIVERED } from '#shared/provisioning/order/states';
import { type StatusFacts, statusWords } from '#shared/provisioning/words/sentences';
import { isOneOf } from '#shared/values';
import type { TimeZone } from '#shared/zones';

/** Whether each step is offered. */
export type OrderActions = Record<OrderStep, boolean>;

export interface Actor extends Pick<ProvState, 'me' | 'role' | 'dept' | 'can' | 'godmode'> {
  /** The department that the person heads. */
  lead: string | null;
  /** The person stands in for the captain today. */
  covers: boolean;
}

export function actorOf({ me, role, dept, lead, can, godmode, covers }: ProvState): Actor {
  const standsIn = !godmode && covers.includes('captain');
  return { me, role, dept, can, godmode, lead: lead ? dept : null, covers: standsIn };
}

type Decided = Pick<OrderAnswer, 'order' | 'taken_over'> & {
  approver: Pick<NonNullable<OrderAnswer['approver']>, 'can_decide' | 'can_refuse'> | null;
};

/** Whether the person may take each step, once the order is in a state that allows it. */
function rightsOf({ order, approver, taken_over }: Decided, actor: Actor): OrderActions {
  const { can, covers, role } = actor;
  const me = bareUid(actor.me);
  const maker = bareUid(order.made?.by || order.by || order.submitted?.by);
  const isMine = taken_over || (me !== '' && [maker, bareUid(order.submitted?.by)].includes(me));
  const isOfTheirs = isMine || (can.request && actor.dept === order.dept);
  const headsIt = role === 'crew' && actor.lead === order.dept && can.request;
  const approves = can.approve || covers || headsIt;
  const isWaiting = awaitsApproval(order);
  // Its author submits an order that was sent back again, also one within their own limit.
  const isTheirTurn = isWaiting || !isMine;
  const mayDecide = (can.approve || covers || role === 'crew') && isTheirTurn;
  const refuses = mayDecide && Boolean(approver?.can_refuse);
  return {
    edit: !isWaiting && (isMine || (!maker && (isOfTheirs || can.manage))),
    submit: !isWaiting && (isMine || (!maker && isOfTheirs && !order.submitted)),
    approve: mayDecide && Boolean(approver?.can_decide),
    send_back: refuses,
    reject: refuses,
    send: isOfTheirs || approves,
    supplier_reply: isOfTheirs || approves,
    confirm: isOfTheirs,
    receive: can.receive,
    cancel: isOneOf(order.state, UNDELIVERED) ? approves : isMine,
  };
}

/** One of the maker's administrators, passing through, takes no step at all. */
export function actionsOf(answer: Decided, actor: Actor): OrderActions {
  const rights = rightsOf(answer, actor);
  const offers = (step: OrderStep) => !actor.godmode && rights[step] && allowsStep(answer.order, step);
  return {
    edit: offers('edit'),
    submit: offers('submit'),
    approve: offers('approve'),
    send_back: offers('send_back'),
    reject: offers('reject'),
    send: offers('send'),
    supplier_reply: offers('supplier_reply'),
    confirm: offers('confirm'),
    receive: offers('receive'),
    cancel: offers('cancel'),
  };
}

/** Whether the person is offered to make orders. Managers and owners leave that to the people on board, if there are any. */
export function ordersOwn(st: Pick<ProvState, 'godmode' | 'role' | 'can' | 'people'>): boolean {
  const makesThemAboard = ({ role, dept, standing }: ProvState['people'][string]) =>
    !standing && (role === 'captain' || dept !== null);
  const isLeftToOthers = isOneOf(st.role, ['manager', 'owner']) && Object.values(st.people).some(makesThemAboard);
  return !st.godmode && !isLeftToOthers && (st.can.request || st.can.manage);
}

type ChipTone = 'warn' | 'rose' | 'ok' | 'bad' | 'line' | null;

function chipTone({ state, returned, level, reapproval, difference }: StatusFacts): ChipTone {
  switch (state) {
    case 'submitted':
      return returned || level === 'over' ? 'warn' : 'rose';
    case 'billed':
    case 'closed':
      return 'ok';
    case 'rejected':
      return 'bad';
    case 'cancelled':
    case 'draft':
    case 'quoting':
      return 'line';
    case 'part_received':
      return 'warn';
    default:
      return reapproval || difference ? 'warn' : null;
  }
}

/** Where an order stands, in words and a tone. */
export function chipOf(row: { status_facts: StatusFacts }, zone?: TimeZone): { text: string; tone: ChipTone } {
  return { text: statusWords(row.status_facts, zone || 'UTC'), tone: chipTone(row.status_facts) };
}
