/** Asking the owner about a payment, and deciding on one. Decisions are records at the network service. */
import { randomUUID } from 'node:crypto';
import { basename } from 'node:path';
import { attempt, background } from '#core/base/background';
import { readUpTo } from '#core/base/files';
import { sha256Hex } from '#core/base/hash';
import { canAct, denyReason, hasRole, personModeFor, roleRefusal, signedInAccount } from '#core/identity/access';
import { currentPersonUid, loadSession, serverNow } from '#core/identity/session-store';
import { signedCall } from '#core/network/company-calls';
import { isCredentialGap } from '#core/network/errors';
import { syncLogEnabled } from '#core/network/registry';
import { networkTransport } from '#core/network/vault/transport';
import { paymentRecordIdOf } from '#core/sharing/outbox/hooks/payments';
import { syncRecords } from '#core/sharing/records/sync';
import { transaction } from '#core/store/db';
import { SERVICE_NAME } from '#shared/addresses';
import { nowIso } from '#shared/clock';
import { SECOND_MS } from '#shared/days';
import { isThistlecomb } from '#shared/edition';
import { errorText, SERVICE_UNREACHABLE } from '#shared/errors';
import type { PaymentDraft, PaymentType } from '#shared/payment-draft';
import { OPEN_APPROVALS } from '#shared/payment-states';
import { parseStamp } from '#shared/stamps';
import { clippedOrNull, isOneOf, type JsonRecord, parseJson, record, records, text, textOrNull } from '#shared/values';
import { problemIn } from '../drafts';
import { paidBefore } from '../earlier';
import { asBilled } from '../earlier/billed';
import { companyPaymentRows, newIdempotencyKey, payingBankName, paymentRow, recordIntent } from '../intents';
import { askerOf } from '../payers';
import { type PaidBefore, type PaymentRow, type Refused, refused } from '../records';
import {
  type ApprovalDecision,
  type ApprovalState,
  askedAndUnsent,
  fetchDecisions,
  isCurrent,
  NOT_APPROVED,
  stateOf,
  storeDecisions,
  storedDecisions,
} from './decisions';
import { rowFingerprint } from './fingerprint';

const MAX_LISTED = 200;
const MAX_PROOF_BYTES = 20 * 1024 * 1024;
const LONGEST = { askNote: 500, decisionNote: 1000, proofName: 120 };
const SIGN_IN_TO_DECIDE = 'Sign in to Tolvik to decide.';
const CHANGED_SINCE_SHOWN =
  'This payment was changed or decided since it was shown here — look at it again before you approve it.';

interface ApprovalRequest {
  by_person_uid: string;
  by_name: string | null;
  at: string;
  note: string | null;
}

/** What sets an approval that was given elsewhere apart. */
interface RecordedProof {
  via: 'recorded';
  proof_sha256: string;
  proof_name: string;
}

export interface ApprovalItem {
  paymentRecordId: string;
  /** Of the payment as it is told here. An approval names it, so that nobody approves what they have not seen. */
  version: string;
  managedClientId: number;
  paymentId: number;
  idempotencyKey: string;
  state: ApprovalState;
  payment: {
    amount: number;
    currency: string;
    beneficiaryName: string | null;
    beneficiaryIban: string | null;
    toAccount: string | null;
    fromAccount: string;
    reference: string | null;
    bankName: string | null;
    paymentType: PaymentType;
    createdAt: string;
  };
  askedBy: string | null;
  askedAt: string | null;
  askNote: string | null;
  decisions: (Pick<ApprovalDecision, 'decision' | 'by' | 'at' | 'note' | 'via'> & {
    current: boolean;
    hasProof: boolean;
  })[];
  canDecide: boolean;
  cannotDecideWhy: string | null;
  canAnswer: boolean;
}

type Decided = { ok: true } | (Refused & { code?: 'changed' });

export function askOwner(
  mcId: number,
  draft: PaymentDraft,
  note: string | null,
  told: readonly string[] = [],
): { ok: true; paymentId: number } | (Refused & { paidBefore?: PaidBefore }) {
  const person = loadSession()?.person;
  if (!person || !personModeFor(mcId)) {
    return refused(`Sign in to Tolvik to ask the owner — the owner decides on ${SERVICE_NAME}.`);
  }
  const refusal = denyReason(mcId, 'payments.draft') || problemIn(mcId, draft);
  if (refusal) return refused(refusal);
  const verdict = paidBefore(asBilled({ ...draft, mcId }), told);
  if (verdict)
    return 'refusal' in verdict ? refused(verdict.refusal) : { ...refused(verdict.earlier), paidBefore: verdict };

  const request: ApprovalRequest = {
    by_person_uid: person.uid,
    by_name: person.name || person.emails[0]?.email || null,
    at: nowIso(),
    note: clippedOrNull(note, LONGEST.askNote),
  };
  // It waits from its first moment: as `pending` it could be sent, and other devices would take it for approved.
  const { id } = recordIntent(mcId, draft, newIdempotencyKey(), JSON.stringify(request));
  if (!syncLogEnabled()) background('[payments] sharing the request', () => syncRecords(mcId));
  return { ok: true, paymentId: id };
}

function askedRows(mcId: number): PaymentRow[] {
  return companyPaymentRows(mcId).filter((row) => row.approval_request_json !== null);
}

function requestOf(row: PaymentRow): JsonRecord {
  return record(parseJson(row.approval_request_json));
}

/** After days away, or once the sign-in has expired, what waits for the person is shown all the same. */
function cannotDecideWhy(row: PaymentRow): string | null {
  if (!signedInAccount(row.managed_client_id)) return SIGN_IN_TO_DECIDE;
  if (!hasRole(row.managed_client_id, 'payments.approve')) return 'Your role does not approve payments.';
  const isAsker = text(requestOf(row).by_person_uid).toLowerCase() === currentPersonUid();
  return isAsker ? 'You prepared this payment — someone else approves it.' : null;
}

/** What waits for the signed-in person's decision, as far as this Mac knows, with who asked. */
export function paymentsToDecide(mcIds: readonly number[]): (PaymentRow & { askedBy: string | null })[] {
  return askedAndUnsent(mcIds, 'waiting')
    .filter((row) => cannotDecideWhy(row) === null)
    .map((row) => ({ ...row, askedBy: askerOf(row, textOrNull(requestOf(row).by_name)) }));
}

function toItem(row: PaymentRow, paymentRecordId: string, decisions: ApprovalDecision[]): ApprovalItem {
  const mcId = row.managed_client_id;
  const request = requestOf(row);
  const why = cannotDecideWhy(row);
  return {
    paymentRecordId,
    version: rowFingerprint(row),
    managedClientId: mcId,
    paymentId: row.id,
    idempotencyKey: row.idempotency_key,
    state: stateOf(row, decisions),
    payment: {
      amount: row.amount,
      currency: row.currency,
      beneficiaryName: row.beneficiary_name,
      beneficiaryIban: row.beneficiary_iban,
      toAccount: row.to_account,
      fromAccount: row.from_account,
      reference: row.reference,
      bankName: payingBankName(mcId),
      paymentType: row.payment_type,
      createdAt: row.created_at,
    },
    askedBy: askerOf(row, textOrNull(request.by_name)),
    askedAt: textOrNull(request.at),
    askNote: textOrNull(request.note),
    decisions: decisions.map((each) => {
      const { decision, by, at, note, via, proof } = each;
      return { decision, by, at, note, via, current: isCurrent(each, row), hasProof: proof };
    }),
    canDecide: why === null,
    cannotDecideWhy: why,
    canAnswer: personModeFor(mcId) && canAct(mcId, 'payments.draft'),
  };
}

/** With the decisions that the service holds or, when it cannot be read, those last read from it. */
export async function listApprovals(mcId: number): Promise<ApprovalItem[]> {
  const fetched = personModeFor(mcId) && askedRows(mcId).length > 0 ? await fetchDecisions(mcId) : null;
  // The rows are read after the wait, so that a payment that changed meanwhile is judged as it is now. What waits is always listed.
  const isListed = ({ status }: PaymentRow, place: number) => place < MAX_LISTED || status === 'awaiting_owner';
  const rows = askedRows(mcId).filter(isListed);
  return transaction(() =>
    rows.flatMap((row) => {
      const recordId = paymentRecordIdOf(row);
      if (!recordId) return [];
      const decisions = fetched ? (fetched.get(recordId) ?? []) : storedDecisions(row);
      if (fetched) storeDecisions(row.id, decisions);
      return [toItem(row, recordId, decisions)];
    }),
  );
}

function decisionBody(row: PaymentRow, decision: string, note: string | null): JsonRecord {
  return {
    decision,
    fingerprint: rowFingerprint(row),
    amount: row.amount,
    currency: row.currency,
    beneficiary_name: row.beneficiary_name,
    beneficiary_iban: row.beneficiary_iban,
    from_account: row.from_account,
    reference: row.reference,
    payment_type: row.payment_type,
    to_account: row.to_account,
    to_card_id: row.to_card_id,
    note: clippedOrNull(note, LONGEST.decisionNote),
    via: isThistlecomb() ? 'thistlecomb' : 'quendrill',
  };
}

/**
 * Every device orders the decisions by their written times, so none is dated before those that were known when it was made. A
 * phone gives whole seconds.
 */
function timeAfter(known: readonly ApprovalDecision[]): string {
  const times = known.map(({ at }) => parseStamp(at)).filter(Number.isFinite);
  return new Date(Math.max(serverNow(), ...times.map((time) => time + SECOND_MS))).toISOString();
}

async function postDecision(
  mcId: number,
  parent_id: string,
  client_created_at: string,
  body: JsonRecord,
): Promise<Decided> {
  const sent = { record_id: randomUUID(), kind: 'approval', parent_id, rev: 1, client_created_at, body };
  const notTaken = `${SERVICE_NAME} did not take the decision`;
  try {
    const { status, data, message } = await signedCall(mcId, 'POST', 'records', 'records', { records: [sent] });
    if (status !== 200) return refused(`${notTaken} (${status}) ${message}`.trimEnd());
    const [result] = records(record(data).results);
    return result?.status === 'applied' ? { ok: true } : refused(text(result?.reason) || notTaken);
  } catch (error) {
    return refused(isCredentialGap(error) ? error.message : SERVICE_UNREACHABLE);
  }
}

/** Whether it is still the version that the person saw, and nobody has decided on it meanwhile. */
async function isAsShown(mcId: number, paymentRecordId: string, version: string): Promise<boolean> {
  const item = (await listApprovals(mcId)).find((each) => each.paymentRecordId === paymentRecordId);
  return item !== undefined && item.version === version && isOneOf(item.state, OPEN_APPROVALS);
}

export async function decide(
  mcId: number,
  paymentRecordId: string,
  decision: string,
  note: string | null,
  { version, proof }: { version?: string | null; proof?: RecordedProof } = {},
): Promise<Decided> {
  if (!personModeFor(mcId)) return refused(roleRefusal(mcId, 'member') ?? SIGN_IN_TO_DECIDE);
  if (decision === 'approved' && version && !(await isAsShown(mcId, paymentRecordId, version))) {
    return { ...refused(CHANGED_SINCE_SHOWN), code: 'changed' };
  }
  // Nothing waits from here until the decision is signed, so that it is about the payment that was judged.
  const row = askedRows(mcId).find((each) => paymentRecordIdOf(each) === paymentRecordId);
  if (!row) return refused('That payment is not on this Mac yet — sync, then try again.');
  const isPreparers = decision === 'answer' || proof !== undefined;
  const ability = isPreparers ? 'payments.draft' : 'payments.approve';
  const refusal = (!isPreparers && cannotDecideWhy(row)) || denyReason(row.managed_client_id, ability);
  if (refusal) return refused(refusal);

  const body = { ...decisionBody(row, decision, note), ...proof };
  const decided = await postDecision(mcId, paymentRecordId, timeAfter(storedDecisions(row)), body);
  if (decided.ok) await attempt('[payments] reading the decisions', () => listApprovals(mcId));
  return decided;
}

async function readProof(path: string): Promise<{ ok: true; bytes: Buffer } | Refused> {
  try {
    const bytes = await readUpTo(MAX_PROOF_BYTES, path);
    return bytes?.length ? { ok: true, bytes } : refused('The proof must be a file under 20 MB.');
  } catch {
    return refused('The proof file could not be read.');
  }
}

/** What the owner has decided in the app, no file from outside overrules. An earlier version's approval may be renewed. */
async function ownersObjection(row: PaymentRow): Promise<string | null> {
  const item = (await listApprovals(row.managed_client_id)).find(({ paymentId }) => paymentId === row.id);
  if (item && item.version !== rowFingerprint(row)) return CHANGED_SINCE_SHOWN;
  return (item && item.state !== 'changed' && NOT_APPROVED[item.state]) || null;
}

/** Records an approval that the owner gave outside the app, with the file that shows it. */
export async function recordWithProof(paymentId: number, proofPath: string, note: string | null): Promise<Decided> {
  const row = paymentRow(paymentId);
  if (!row) return refused('Unknown payment');
  const mcId = row.managed_client_id;
  const denied = denyReason(mcId, 'payments.draft');
  if (denied) return refused(denied);
  const recordId = paymentRecordIdOf(row);
  if (!recordId) return refused('This company has no Tolvik UID yet.');
  const proof = await readProof(proofPath);
  if (!proof.ok) return proof;
  const objection = await ownersObjection(row);
  if (objection) return refused(objection);

  const proof_sha256 = sha256Hex(proof.bytes);
  try {
    await networkTransport(mcId).put(proof_sha256, 'file', 'payments', proof.bytes);
  } catch (error) {
    return refused(`The proof could not be stored on ${SERVICE_NAME} (${errorText(error, 120)})`);
  }
  // The file may have taken minutes, and this approval would count as the owner's last word.
  const objectionMeanwhile = await ownersObjection(row);
  if (objectionMeanwhile) return refused(objectionMeanwhile);
  const proof_name = basename(proofPath).slice(0, LONGEST.proofName);
  return decide(mcId, recordId, 'approved', note, { proof: { via: 'recorded', proof_sha256, proof_name } });
}
