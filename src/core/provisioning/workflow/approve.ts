/** Approving an order: at the service, or on this Mac while the service is out of reach. */
import { refusal } from '#core/base/refusal';
import { isOnline } from '#core/network/installation';
import { SERVICE_NAME } from '#shared/addresses';
import { routeMove } from '#shared/budget/rules/approvals';
import {
  approveNeeds,
  approversOf,
  lacksSecond,
  quotesReceived,
  withApproval,
} from '#shared/provisioning/order/approval';
import { check, isOverPlan, linesFor } from '#shared/provisioning/order/check';
import { type LineEdit, lineEditsOf, withEdits } from '#shared/provisioning/order/line-edits';
import { needs, type RoutingData } from '#shared/provisioning/order/routing';
import { validateOrder } from '#shared/provisioning/order/rules';
import { assertStep, awaitsApproval } from '#shared/provisioning/order/states';
import type { Approval, MoveToMake, OrderBody } from '#shared/provisioning/records';
import { nowSeconds } from '#shared/provisioning/zoned-time';
import { integerOrNull, isOneOf, isRecord, text, trimmedOrNull } from '#shared/values';
import { provCodeSentence } from '../client/refusals';
import { orderStep } from '../client/routes';
import { orderDataOf } from '../data-set';
import { decides, orderFingerprint } from '../orders/approval';
import { order as orderDetail } from '../orders/reads';
import { whoOf } from '../state';
import { applyAnswer } from '../store/appliers';
import { quotesOf } from '../store/records';
import { writeOrder } from '../store/writer';
import { CODES, demand, demandComingDelivery, sendWaiting, storedOrder, syncedOrLate, whileOn } from './guards';

export interface ApproveChoice {
  /** The fingerprint of the order that the approver saw. */
  seen: string;
  lines?: LineEdit[];
  /** Why it is approved over plan. */
  reason?: string | null;
  move?: Approval['move'];
  quote_reason?: string | null;
}

/** What the approver gave, as it is both sent and recorded. */
type Grounds = Pick<Approval, 'reason' | 'move' | 'quote_reason'>;

/** The service may know of more money on the line than this Mac. */
const MOVE_FALLS_SHORT = `By ${SERVICE_NAME}’s figures the line is over by more than this move — approve it with a reason`;

/** Only its author can change the day, or say that the goods have come and nothing is to be sent. */
const TO_ITS_AUTHOR = 'send the order back, as approving it would send it to the supplier';

/** A second person must still approve it. */
const NEEDS_ANOTHER = { waits: true } as const;

const THIS_DEVICE = { app: 'quendrill', class: 'mac' };

function moveToSend(move: ApproveChoice['move']): string | MoveToMake | null {
  if (!isRecord(move)) return trimmedOrNull(move);
  const [to, amount, reason] = [trimmedOrNull(move.to), integerOrNull(move.amount_minor), trimmedOrNull(move.reason)];
  return {
    from: text(move.from),
    ...(to && { to }),
    ...(amount !== null && { amount_minor: amount }),
    ...(reason && { reason }),
  };
}

function groundsOf(choice: Partial<ApproveChoice>): Grounds {
  const [reason, quote_reason] = [choice.reason, choice.quote_reason].map(trimmedOrNull);
  const move = moveToSend(choice.move);
  return { ...(reason && { reason }), ...(move && { move }), ...(quote_reason && { quote_reason }) };
}

async function askedMove(mcId: number, order: string, move: string) {
  return (await orderDetail(mcId, order))?.moves_asked.find(({ qzid }) => qzid === move);
}

/** A move that names no amount is for what the order is over by. */
async function amountMoved(mcId: number, qzid: string, { check: checked }: OrderBody, move: Grounds['move']) {
  if (!move) return 0;
  const named = typeof move === 'string' ? await askedMove(mcId, qzid, move) : move;
  return named?.amount_minor ?? (checked?.kind === 'line' ? checked.over_by_minor : 0);
}

function stateOfNewMove(data: RoutingData, body: OrderBody, move: MoveToMake, amount: number, role: string | null) {
  const source = linesFor(data, body)?.find(({ qzid }) => qzid === move.from);
  if (!source) return null;
  const limits = { from_budget_minor: source.budget_minor, from_left_minor: Number.MAX_SAFE_INTEGER };
  const { result } = routeMove({ ...limits, amount_minor: amount, by_role: role ?? 'crew', rules: data.rules });
  return result === 'applied' ? 'applied' : 'asked';
}

/** The edited order is what is approved, so it is the one that is routed and fingerprinted. */
function approveHere(mcId: number, data: RoutingData, qzid: string, edited: OrderBody, given: Approval): void {
  const { body: stored } = storedOrder(mcId, qzid);
  assertStep(stored, 'approve');
  demand(given.fingerprint === orderFingerprint(stored), provCodeSentence(CODES.changedSince), CODES.changedSince);
  const viewer = whoOf(mcId);
  const routing = needs(data, edited, edited.check, qzid);
  demand(decides(data, viewer, routing, stored), provCodeSentence(CODES.notYours), CODES.notYours);
  const approval: Approval = {
    ...given,
    by: viewer.uid ?? '',
    role: viewer.role ?? 'crew',
    rule: routing.rule,
    limit_minor: routing.limit_minor,
    over_plan: isOverPlan(edited.check),
    fingerprint: orderFingerprint(edited),
    device: THIS_DEVICE,
  };
  writeOrder(mcId, qzid, withApproval(edited, routing.approver, approval));
}

/** A device by itself only makes an approved order of a submitted one. What else an approval does, the service does. */
function isApprovedHere(mcId: number, data: RoutingData, qzid: string, edited: OrderBody): boolean {
  const { approver } = needs(data, edited, edited.check, qzid);
  const approvers = [...approversOf(edited, orderFingerprint(edited)), whoOf(mcId).uid ?? ''];
  return edited.state === 'submitted' && !lacksSecond(approver, approvers);
}

/** The order as the approver has edited it, once it may be approved at all. */
function orderToApprove(mcId: number, qzid: string, edits: readonly LineEdit[]): OrderBody {
  const { body } = storedOrder(mcId, qzid);
  demand(!whoOf(mcId).elevated, 'Tolvik never approves an order', CODES.notYours);
  assertStep(body, 'approve');
  if (body.state === 'submitted' && body.submitted?.send_when_approved) demandComingDelivery(mcId, body, TO_ITS_AUTHOR);
  const changed = withEdits(body, edits, quotesOf(mcId, qzid));
  demand(changed.lines.length > 0, 'An order keeps at least one line — reject it instead');
  validateOrder(changed);
  return changed;
}

/** What the approver gives, without a move of money that somebody else has just moved to the order's line. */
function groundsFor({ check: checked }: OrderBody, choice: Partial<ApproveChoice>): Grounds {
  const isMoved = isRecord(choice.move) && checked?.kind === 'line' && !isOverPlan(checked);
  return groundsOf(isMoved ? { ...choice, move: null } : choice);
}

type Refused = Extract<Awaited<ReturnType<typeof orderStep>>, { ok: false }>;

interface Approving {
  mcId: number;
  qzid: string;
  data: RoutingData;
  /** The order as its approver has edited it, with its check. */
  edited: OrderBody;
  grounds: Grounds;
  /** What the move brings to the order's line. */
  amount_minor: number;
}

function whyNot({ mcId, qzid, data, edited, grounds, amount_minor }: Approving) {
  const received = quotesReceived(quotesOf(mcId, qzid).map((quote) => quote.body));
  const carried = { reason: grounds.reason, move: grounds.move ? { amount_minor } : null };
  const verdict = approveNeeds(edited, carried, received, data.rules);
  if (verdict.ok || (verdict.code === CODES.tooFewQuotes && grounds.quote_reason)) return null;
  return refusal(verdict.error, verdict.code);
}

async function refusedThere({ mcId, grounds }: Approving, answer: Refused) {
  // The page then shows what somebody else has done meanwhile.
  if (isOneOf(answer.code, [CODES.changedSince, CODES.wrongState])) await syncedOrLate(mcId);
  return grounds.move && answer.code === CODES.reasonMissing ? refusal(MOVE_FALLS_SHORT, answer.code) : answer;
}

/** Null without a move. */
async function stateOfMove({ mcId, qzid, data, edited, grounds: { move }, amount_minor }: Approving) {
  if (typeof move === 'string') return (await askedMove(mcId, qzid, move))?.state ?? null;
  if (!move || edited.check?.kind !== 'line') return null;
  return stateOfNewMove(data, edited, move, amount_minor, whoOf(mcId).role);
}

export function approve(mcId: number, qzid: string, choice: Partial<ApproveChoice>) {
  const at = nowSeconds();
  return whileOn(mcId, async () => {
    await sendWaiting(mcId, qzid);
    // Whoever else approves the order may just have moved the money that it needs.
    if (isRecord(choice.move)) await syncedOrLate(mcId);
    const lines = lineEditsOf(choice.lines);
    const changed = orderToApprove(mcId, qzid, lines);
    const data = await orderDataOf(mcId);
    const edited = { ...changed, check: check(data, changed, qzid) ?? changed.check ?? null };
    const grounds = groundsFor(edited, choice);
    const amount_minor = await amountMoved(mcId, qzid, edited, grounds.move);
    const approving = { mcId, qzid, data, edited, grounds, amount_minor };
    const refused = whyNot(approving);
    if (refused) return refused;

    const move = isRecord(grounds.move) && { move: { ...grounds.move, amount_minor } };
    const given = { ...grounds, ...move, fingerprint: text(choice.seen), at };
    const sent = { ...given, ...(lines.length > 0 && { lines }) };
    const isQueueable = isApprovedHere(mcId, data, qzid, edited);
    const answer = isOnline() || !isQueueable ? await orderStep(mcId, qzid, 'approve', sent) : null;
    if (!answer || (!answer.ok && answer.offline && isQueueable)) {
      approveHere(mcId, data, qzid, edited, given);
      return { ok: true, move_state: null, queued: true } as const;
    }
    if (!answer.ok) return refusedThere(approving, answer);
    applyAnswer(mcId, answer.order);
    const needsAnother = awaitsApproval(storedOrder(mcId, qzid).body) && NEEDS_ANOTHER;
    return { ok: true, ...needsAnother, move_state: await stateOfMove(approving) } as const;
  });
}
