/** The decisions on payments, read from the network service and kept on their rows, and what they add up to. */
import { signedCall } from '#core/network/company-calls';
import { placeholders, sql } from '#core/store/db';
import { isSent } from '#shared/payment-states';
import { compareText } from '#shared/text';
import { isOneOf, type JsonRecord, oneOf, parseJson, record, records, text, textOrNull } from '#shared/values';
import { mayBeAtBank, type PaymentRow } from '../records';
import { fingerprintCovers } from './fingerprint';

const VIAS = ['lanternwick', 'thistlecomb', 'quendrill', 'recorded'] as const;

/** A question is the approver's and an answer the preparer's. */
export type DecisionWord = 'approved' | 'declined' | 'question' | 'answer';

export type ApprovalState =
  'sent' | 'cancelled' | 'failed' | 'waiting' | 'approved' | 'changed' | 'declined' | 'question';

export const NOT_APPROVED: Partial<Record<ApprovalState, string>> = {
  changed: 'The owner approved an earlier version of this payment — ask again.',
  declined: 'The owner declined this payment.',
  question: 'The owner asked a question about this payment — answer it first.',
};

export interface ApprovalDecision {
  record_id: string;
  /** The payment's record id. */
  parent_id: string;
  /** A `DecisionWord`, unless a later release knows more. */
  decision: string;
  fingerprint: string | null;
  by: string | null;
  at: string | null;
  note: string | null;
  /** The app in which it was decided, or "recorded" for one given elsewhere and entered with a proof. */
  via: (typeof VIAS)[number];
  proof: boolean;
}

function toDecision(fields: JsonRecord): ApprovalDecision {
  return {
    record_id: text(fields.record_id),
    parent_id: text(fields.parent_id),
    decision: text(fields.decision),
    fingerprint: textOrNull(fields.fingerprint),
    by: textOrNull(fields.by),
    at: textOrNull(fields.at),
    note: textOrNull(fields.note),
    via: oneOf(fields.via, VIAS) ?? 'thistlecomb',
    proof: fields.proof === true,
  };
}

function decisionOfRecord(held: JsonRecord): ApprovalDecision {
  const body = record(held.body);
  return toDecision({
    ...body,
    record_id: held.record_id,
    parent_id: held.parent_id,
    by: held.author_label,
    at: madeAt(held),
    proof: typeof body.proof_sha256 === 'string',
  });
}

const madeAt = ({ client_created_at, received_at }: JsonRecord) => client_created_at ?? received_at;
const wordOf = ({ body }: JsonRecord) => text(record(body).decision);
const speaksAgainst = (held: JsonRecord) => !isOneOf(wordOf(held), ['approved', 'answer']);

/**
 * Oldest first. The clock of whoever decided may be wrong, and an app may send later what was decided offline. So an approval
 * comes after what speaks against the payment only where both its own time and the service's say so.
 */
function inOrder(decisions: readonly JsonRecord[]): JsonRecord[] {
  const dated = decisions.toSorted((one, other) => compareText(text(madeAt(one)), text(madeAt(other))));
  const against = dated.filter(speaksAgainst);
  const last = dated.findLastIndex(speaksAgainst);
  const overtaken = dated
    .slice(last + 1)
    .filter((held) => wordOf(held) === 'approved')
    .filter((held) => against.some(({ received_at }) => text(received_at) >= text(held.received_at)));
  return dated.filter((held) => !overtaken.includes(held)).toSpliced(last, 0, ...overtaken);
}

/** By payment record id, oldest first. Null when the service could not be read to the end: the newest may come last. */
export async function fetchDecisions(mcId: number): Promise<Map<string, ApprovalDecision[]> | null> {
  const held: JsonRecord[] = [];
  for (let page = 1; ; page++) {
    const answer = await signedCall(mcId, 'GET', 'records', `records?kind=approval&page=${page}`).catch(() => null);
    if (answer?.status === 404) break;
    if (answer?.status !== 200) return null;
    const data = record(answer.data);
    const sent = records(data.records);
    held.push(...sent);
    if (record(data.meta).has_more !== true) break;
    if (sent.length === 0) return null;
  }
  const decisions = held.filter(({ parent_id, deleted_at }) => parent_id && !deleted_at);
  const ofPayment = Map.groupBy(decisions, ({ parent_id }) => text(parent_id));
  return new Map([...ofPayment].map(([id, each]) => [id, inOrder(each).map(decisionOfRecord)]));
}

export function storedDecisions(row: PaymentRow): ApprovalDecision[] {
  return records(parseJson(row.approval_json)).map(toDecision);
}

export function storeDecisions(paymentId: number, decisions: ApprovalDecision[]): void {
  sql('UPDATE outgoing_payments SET approval_json = ? WHERE id = ?').run(JSON.stringify(decisions), paymentId);
}

/** Whether the decision is about the payment as it now stands. */
export function isCurrent({ fingerprint }: ApprovalDecision, row: PaymentRow): boolean {
  return !fingerprint || fingerprintCovers(fingerprint, row);
}

function stateBy(decisions: readonly ApprovalDecision[], row: PaymentRow): ApprovalState {
  const last = decisions.findLast(({ decision }) => decision !== 'answer');
  if (last?.decision === 'approved') return fingerprintCovers(last.fingerprint, row) ? 'approved' : 'changed';
  if (last?.decision === 'declined') return isCurrent(last, row) ? 'declined' : 'waiting';
  if (last?.decision !== 'question') return 'waiting';
  const isAnswered = decisions.some(({ decision, at }) => decision === 'answer' && (at ?? '') > (last.at ?? ''));
  return isAnswered ? 'waiting' : 'question';
}

/**
 * Whoever prepares payments may enter an approval that was given elsewhere. It overrules nothing that the owner has said in the
 * app, also where the device that sent it did not ask.
 */
function thatCount(decisions: readonly ApprovalDecision[], row: PaymentRow): ApprovalDecision[] {
  const counting: ApprovalDecision[] = [];
  for (const each of decisions) {
    const isOverruled = each.via === 'recorded' && isOneOf(stateBy(counting, row), ['declined', 'question']);
    if (!isOverruled) counting.push(each);
  }
  return counting;
}

/** `decisions` are oldest first. */
export function stateOf(row: PaymentRow, decisions: readonly ApprovalDecision[]): ApprovalState {
  if (isSent(row.status)) return 'sent';
  if (row.status === 'cancelled' || row.status === 'failed') return row.status;
  return stateBy(thatCount(decisions, row), row);
}

/**
 * When the owner said no to a payment of which no bank has heard; null for any other. It goes out no more, unless they think again,
 * so it keeps nobody from asking anew. Cancelling it doesn't unsay that.
 */
export function declinedAt(row: PaymentRow): string | null {
  if (row.approval_json === null || mayBeAtBank(row) || isSent(row.status) || row.status === 'failed') return null;
  const decisions = storedDecisions(row);
  if (stateBy(thatCount(decisions, row), row) !== 'declined') return null;
  return text(decisions.findLast(({ decision }) => decision === 'declined')?.at);
}

/** Empty for a payment that nobody has approved. */
export function lastApprovedAt(row: PaymentRow): string {
  return text(storedDecisions(row).findLast(({ decision }) => decision === 'approved')?.at);
}

/** The payments about which an owner was asked and that nobody has sent yet, in a state that this Mac knows of. */
export function askedAndUnsent(mcIds: readonly number[], state: ApprovalState): PaymentRow[] {
  return sql<PaymentRow>(
    `SELECT * FROM outgoing_payments
     WHERE managed_client_id IN (${placeholders(mcIds)})
       AND status = 'awaiting_owner' AND approval_request_json IS NOT NULL`,
  )
    .all(...mcIds)
    .filter((row) => stateOf(row, storedDecisions(row)) === state);
}

export function approvedWaitingToSend(mcIds: readonly number[]): Pick<PaymentRow, 'id' | 'amount' | 'currency'>[] {
  return askedAndUnsent(mcIds, 'approved').map(({ id, amount, currency }) => ({ id, amount, currency }));
}
