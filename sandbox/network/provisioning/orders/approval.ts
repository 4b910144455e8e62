/** From submitting an order to its approval, and sending it when that was asked for. */

import type { LineBody } from '#shared/budget/plan/records';
import { isAuthor } from '#shared/provisioning/order/access';
import { approveNeeds, quotesReceived, withApproval } from '#shared/provisioning/order/approval';
import { check } from '#shared/provisioning/order/check';
import { lineEditsOf, withEdits } from '#shared/provisioning/order/line-edits';
import { fits, needs, type Routing, type RoutingData } from '#shared/provisioning/order/routing';
import { validateOrder } from '#shared/provisioning/order/rules';
import { assertStep, OrderError, UNSUBMITTED } from '#shared/provisioning/order/states';
import type { Approval, OrderBody, OrderRow } from '#shared/provisioning/records';
import { integerOrNull, isOneOf, isRecord, type JsonRecord, record, text, trimmedOrNull } from '#shared/values';
import type { Books } from '../books';
import { decides, fingerprintOf, routingDataOf } from './judging';

/** Refuses somebody whom the rules do not let decide, and names who must. */
export class NotYoursToDecide extends OrderError {
  /**
   * The approver that the routing asks for, kept so that whoever catches this can name them.
   */
  readonly needs: string;

  constructor(needs: string) {
    super(2875, 'This is not yours to decide.');
    this.needs = needs;
  }
}

/** "AUR-GAL-0001". Each department counts for itself. */
export function numbered(books: Books, order: OrderBody): OrderBody {
  // A number once given stays, also when the order is submitted again.
  if (order.number) return order;
  const initials = (name: string) => name.replace(/[^a-z]/gi, '').slice(0, 3);
  const prefix = `${initials(books.company.name)}-${initials(order.dept)}-`.toUpperCase();
  const given = books.all('prov.order').flatMap(({ body: { number } }) => (number?.startsWith(prefix) ? number : []));
  // Counts on from the highest number and not from how many there are, so a gap is not filled:
  // after 0001 and 0007 comes 0008. The 0 covers a prefix without any orders.
  const last = Math.max(0, ...given.map((number) => Number(number.slice(prefix.length))));
  return { ...order, number: `${prefix}${String(last + 1).padStart(4, '0')}` };
}

export function assertAuthor(books: Books, order: OrderBody): void {
  // Applies only in the states before submission. In any other state this check lets everybody
  // pass.
  if (isOneOf(order.state, UNSUBMITTED) && !isAuthor(order, books.viewer)) {
    throw new OrderError(2900, 'A draft is its author’s own.');
  }
}

/**
 * Works out the routing from the order as it is passed in, and returns it so that callers use the
 * same routing by which the person was let through.
 */
export function assertDecider(books: Books, data: RoutingData, qzid: string, order: OrderBody): Routing {
  const routing = needs(data, order, null, qzid);
  if (!decides(books, data, routing, order)) throw new NotYoursToDecide(routing.approver);
  return routing;
}

/**
 * Only a check against a budget line has an excess, and any other outcome counts as 0.
 */
function overBy({ check: checked }: OrderBody): number {
  return checked?.kind === 'line' ? checked.over_by_minor : 0;
}

/**
 * A move comes in two forms: an object still to be made, or the id of one in the budget. An object
 * without an amount covers exactly the excess. An id counts only while its move is asked or
 * applied, and is worth 0 otherwise or when it is not found.
 */
function amountMoved(books: Books, order: OrderBody, move: NonNullable<Approval['move']>): number {
  if (typeof move !== 'string') return move.amount_minor ?? overBy(order);
  const asked = books.office.budget.row<JsonRecord>(books.company.uid, 'rec.budget_move', move)?.body;
  return isOneOf(asked?.state, ['asked', 'applied']) ? (integerOrNull(asked.amount_minor) ?? 0) : 0;
}

/** Whoever has approved it already may still take that back. */
export function assertRefuser(books: Books, qzid: string, order: OrderBody): void {
  const data = routingDataOf(books);
  const routing = needs(data, order, null, qzid);
  // Asks fits, where assertDecider asks decides. That is the whole difference between who may
  // refuse and who may approve.
  if (!fits(data, books.viewer, routing, order)) throw new NotYoursToDecide(routing.approver);
}

/** What the approval lacks, if anything. The order carries the check by which it is judged. */
function shortcomingOf(books: Books, data: RoutingData, { qzid, body }: Omit<OrderRow, 'rev'>, given: Approval) {
  const received = quotesReceived(books.quotesOf(qzid).map((quote) => quote.body));
  const move = given.move ? { amount_minor: amountMoved(books, body, given.move) } : null;
  // A reason given now goes before the one on the order. This copy serves only the verdict and is
  // not what gets stored.
  const explained = { ...body, quote_reason: given.quote_reason ?? body.quote_reason };
  const verdict = approveNeeds(explained, { reason: given.reason, move }, received, data.rules);
  // Returned and not thrown, because afterSubmission takes a shortcoming as a sign to wait, while
  // judgeApproval throws it.
  return verdict.ok ? null : new OrderError(verdict.code, verdict.error);
}

/** Throws unless this person may approve this submitted order on these grounds. */
export function judgeApproval(books: Books, qzid: string, order: OrderBody, given: Approval): Routing {
  const data = routingDataOf(books);
  const routing = assertDecider(books, data, qzid, order);
  // Puts the fresh check on the order first, since the size of a move without an amount is read
  // from it.
  const shortcoming = shortcomingOf(books, data, { qzid, body: { ...order, check: routing.check } }, given);
  if (shortcoming) throw shortcoming;
  return routing;
}

/** Asks the budget for the move that the last approval carries, which from then on names it by its id. */
function withMoveMade(books: Books, order: OrderBody): OrderBody {
  const approval = order.approvals?.at(-1);
  // A move that is already an id is left alone, so passing the same order through again does not
  // ask the budget twice.
  if (!approval || !isRecord(approval.move)) return order;
  const { from, to, reason } = approval.move;
  // What the approval leaves open is filled in: the target is the line that the order was checked
  // against, and the reason falls back to that of the approval, then to the order's number.
  const ask = {
    from,
    to: to ?? (order.check?.kind === 'line' ? order.check.line : null),
    amount_minor: amountMoved(books, order, approval.move),
    reason: reason ?? approval.reason ?? `For order ${order.number}`,
  };
  // The move belongs to the year of the line that gives the money, which need not be the current
  // one.
  const source = books.office.budget.row<LineBody>(books.company.uid, 'rec.budget_line', text(from))?.body;
  const year = source?.fiscal_year ?? books.year();
  const made = books.office.budget.move(books.company.uid, year, text(approval.by), ask);
  // Replaces the last approval in a copy of the list, so the order passed in stays as it was.
  return { ...order, approvals: order.approvals?.with(-1, { ...approval, move: made.move }) };
}

/** The service sends by e-mail, so an order to a supplier without an address waits to be shared. */
function sentIfAsked(books: Books, order: OrderBody): OrderBody {
  const isAsked = order.submitted?.send_when_approved || order.send_on_approve;
  if (!isAsked || !books.find('prov.supplier', order.supplier)?.body.email) return order;
  // The sending carries the time of the approval that set it off, not the time of this call.
  const at = order.approvals?.at(-1)?.at ?? books.now();
  return { ...order, state: 'sent', send: { by: 'tolvik', at, via: ['email', 'pdf'] } };
}

export function afterApproval(books: Books, order: OrderBody): OrderBody {
  // The move comes first, so if the budget throws, the order is not marked as sent.
  return sentIfAsked(books, withMoveMade(books, order));
}

function approved(books: Books, order: OrderBody, routing: Routing, given: Approval): OrderBody {
  // The order of the spreads matters. A time given with the approval replaces the stamped one,
  // while received_at keeps the time on this side. What follows comes from the routing and the
  // viewer, and cannot be replaced by what was given.
  const approval: Approval = {
    ...books.stamp(),
    ...given,
    received_at: books.now(),
    role: books.viewer.role,
    rule: routing.rule,
    limit_minor: routing.limit_minor,
    over_plan: routing.check?.kind === 'line' && routing.check.level === 'over',
    fingerprint: fingerprintOf(order),
  };
  const next = withApproval({ ...order, check: routing.check }, routing.approver, approval);
  // One approval need not be enough. Until the state is approved, only the move is made, and
  // nothing is sent.
  return next.state === 'approved' ? afterApproval(books, next) : withMoveMade(books, next);
}

/** An order that its submitter may approve, and that needs no reason, is approved at once. */
export function afterSubmission(books: Books, qzid: string, submitted: OrderBody): OrderBody {
  const data = routingDataOf(books);
  // Number and check are set before the routing, so an order that has to wait for somebody else
  // carries both already.
  const body = { ...numbered(books, submitted), check: check(data, submitted, qzid) };
  const routing = needs(data, body, body.check, qzid);
  const isOwnDecision = routing.approver === 'self' && fits(data, books.viewer, routing, body);
  // The empty grounds mean no reason and no move. If the rules ask for either, the order stays
  // submitted until somebody approves it with grounds.
  return isOwnDecision && !shortcomingOf(books, data, { qzid, body }, {}) ? approved(books, body, routing, {}) : body;
}

/**
 * Checks the author, the step and the content before anything is built, and returns the new body
 * without storing the order itself. A review from an earlier round is cleared.
 */
export function submit(books: Books, { qzid, body }: OrderRow, { send_when_approved }: JsonRecord): OrderBody {
  assertAuthor(books, body);
  assertStep(body, 'submit');
  validateOrder(body);
  const { by, at } = books.stamp();
  const submitted = { by, at, name: books.nameOf(by), send_when_approved: send_when_approved === true };
  return afterSubmission(books, qzid, { ...body, state: 'submitted', review: null, submitted });
}

/**
 * Turns what was sent into an approval with known fields only, so the role, rule or limit cannot
 * come from the request. The key "at" is left out when it is not text, because an undefined value
 * would overwrite the stamped time in approved.
 */
function groundsOf({ at, reason, move, quote_reason }: JsonRecord): Approval {
  const { from, to, amount_minor, reason: why } = record(move);
  const toMake = { from: text(from), to: trimmedOrNull(to), amount_minor: integerOrNull(amount_minor) };
  return {
    ...(typeof at === 'string' && { at }),
    reason: trimmedOrNull(reason),
    move: isRecord(move) ? { ...toMake, reason: trimmedOrNull(why) } : trimmedOrNull(move),
    quote_reason: trimmedOrNull(quote_reason),
  };
}

export function approve(books: Books, { qzid, body }: OrderRow, sent: JsonRecord): OrderBody {
  assertStep(body, 'approve');
  // Compared before the edits are applied, so this person's own changes to the lines do not count
  // as a change of the order.
  if (sent.fingerprint !== fingerprintOf(body)) throw new OrderError(2892, 'The order has changed.');
  // From here on the edited order is the one that is validated, routed and fingerprinted, so an
  // edit that raises the amount is judged at the new amount.
  const edited = withEdits(body, lineEditsOf(sent.lines), books.quotesOf(qzid));
  if (edited.lines.length === 0) throw new OrderError(2901, 'An order keeps at least one line.');
  validateOrder(edited);
  const given = groundsOf(sent);
  // judgeApproval runs first, as an argument, and throws if the approval may not be given, so no
  // budget move is made in that case.
  return approved(books, edited, judgeApproval(books, qzid, edited, given), given);
}
