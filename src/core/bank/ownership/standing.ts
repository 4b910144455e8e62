/** Whether each bank connection belongs to its company, as far as is known, and the stops on sharing its data. */

import { uidOf } from '#core/network/company-calls';
import { recall, remember } from '#core/network/remembered';
import { type Lane, requeueStoppedLane } from '#core/sharing/outbox/lanes';
import { isPrimary } from '#core/store/companies';
import { adoptConnectionUid, ensureConnectionUid } from '#core/store/companies/connections';
import { networkOriginalBank } from '#core/store/companies/network-banks';
import { get } from '#core/store/managed-clients';
import { settingKeys, textSetting } from '#core/store/settings';
import { SERVICE_NAME } from '#shared/addresses';
import { type BankRefusal, refusalTitle } from '#shared/bank-refusal-words';
import { nowIso } from '#shared/clock';
import { isConnectionUid } from '#shared/connection-uid';
import { companyUidOf, normalizeCompanyUid } from '#shared/managed-client';
import { integerOrNull, isOneOf, type JsonRecord, parseJson, record, text, textOrNull } from '#shared/values';
import { networkOwnership, type OwnershipWord, supportEmail } from './banking';
import { normalizeEvidence, type OwnershipEvidence } from './evidence';

export type PushStopKind = 'mismatch' | 'other_company' | 'review' | 'unchecked';
export type Standing = OwnershipWord | 'unchecked';

/** By the answer code with which the network service refuses a bank's entries. */
const PUSH_STOP_KINDS = new Map<unknown, PushStopKind>([
  [2280, 'mismatch'],
  [2281, 'other_company'],
  [2290, 'review'],
  [2291, 'unchecked'],
]);

const REFUSAL_PREFIX = 'bank_ownership:';
const refusalKey = (mcId: number) => `${REFUSAL_PREFIX}${mcId}`;
const evidenceKey = (mcId: number) => `bank_evidence:${mcId}`;

export interface StoredRefusal {
  /** The kind of the stop, or of the check's refusal. */
  refused: string;
  at: string;
  /** Only for a push stop. */
  code?: number;
  uid: string | null;
  conn: string | null;
}

export function isPushStopCode(code: unknown): boolean {
  return PUSH_STOP_KINDS.has(code);
}

export function pushStopKind(code: unknown): PushStopKind | null {
  return PUSH_STOP_KINDS.get(code) ?? null;
}

export function pushStopStanding(kind: string): Standing {
  return kind === 'review' || kind === 'unchecked' ? kind : 'mismatch';
}

/** Stops the sharing of the bank's data. Null, with nothing stored, when the code is not one that stops it. */
export function stopBankPush(
  mcId: number,
  code: number,
  { uid, conn = null, at }: { uid?: string | null; conn?: string | null; at?: string } = {},
): StoredRefusal | null {
  const refused = pushStopKind(code);
  if (!refused) return null;
  const stop = { refused, at: at || nowIso(), code, uid: normalizeCompanyUid(uid), conn };
  storeRefusal(mcId, stop);
  return stop;
}

export function storeRefusal(mcId: number, refusal: StoredRefusal): void {
  remember(refusalKey(mcId), refusal);
}

export function clearRefusal(mcId: number): void {
  textSetting(refusalKey(mcId)).clear();
}

/** A wait for review ends here, on being read, once the network service's word for the connection has become good. */
export function ownershipRefusal(mcId: number): StoredRefusal | null {
  const stored = textSetting(refusalKey(mcId)).get();
  if (stored === null) return null;
  const fields = record(parseJson(stored));
  const refused = textOrNull(fields.refused) ?? 'mismatch';
  const uid = textOrNull(fields.uid);
  const conn = textOrNull(fields.conn);
  if (refused === 'review' && uid && isOneOf(networkOwnership(uid, conn), ['match', 'unverified', 'forced'])) {
    clearRefusal(mcId);
    requeueStoppedLane(uid, conn);
    return null;
  }
  return { refused, at: text(fields.at), code: integerOrNull(fields.code) ?? undefined, uid, conn };
}

export function ownershipRefused(mcId: number): boolean {
  return ownershipRefusal(mcId) !== null;
}

/** The bank connections whose entries stay unsent. */
export function stoppedBankLanes(): (Lane & { mcId: number })[] {
  return settingKeys(REFUSAL_PREFIX).flatMap((key) => {
    const mcId = integerOrNull(key.slice(REFUSAL_PREFIX.length));
    const client = mcId !== null && ownershipRefused(mcId) ? get(mcId) : null;
    const uid = companyUidOf(client);
    return client && uid ? [{ mcId: client.id, uid, conn: client.connection_uid }] : [];
  });
}

/** The evidence of the last check that allowed the bank. */
export function storedEvidence(mcId: number): OwnershipEvidence | null {
  const stored = normalizeEvidence(recall(evidenceKey(mcId)));
  return stored.ok ? stored.evidence : null;
}

export function storeEvidence(mcId: number, evidence: OwnershipEvidence): void {
  remember(evidenceKey(mcId), evidence);
}

export function clearEvidence(mcId: number): void {
  textSetting(evidenceKey(mcId)).clear();
}

/** For the connection block of a ledger push. The service takes a holder name as evidence only with the flag. */
export function pushEvidence(mcId: number): JsonRecord {
  const evidence = storedEvidence(mcId);
  if (!evidence) return {};
  const { holder_name, registration_number, vat_number, ibans } = evidence;
  const present = Object.entries({ holder_name, registration_number, vat_number, ibans }).filter(
    ([, value]) => value?.length,
  );
  return present.length > 0 ? { ...Object.fromEntries(present), evidence: true } : {};
}

/** The bank's connection uid, without making one. */
export function peekConnectionUid(mcId: number): string | null {
  const client = get(mcId);
  if (isConnectionUid(client?.connection_uid)) return client.connection_uid;
  const uid = companyUidOf(client);
  return uid && isPrimary(mcId) ? networkOriginalBank(uid) : null;
}

/** Null only for an unknown managed client. */
export function connectionUidOf(mcId: number): string | null {
  adoptConnectionUid(mcId, peekConnectionUid(mcId));
  return ensureConnectionUid(mcId);
}

/** The network service's word for the managed client's bank. */
export function networkWordOf(mcId: number): OwnershipWord | null {
  return networkOwnership(uidOf(mcId), peekConnectionUid(mcId));
}

export function localStanding(mcId: number): Standing | null {
  const refusal = ownershipRefusal(mcId);
  return refusal ? pushStopStanding(refusal.refused) : networkWordOf(mcId);
}

export function ownershipState(mcId: number): { standing: Standing | null; refused: boolean; supportEmail: string } {
  return { standing: localStanding(mcId), refused: ownershipRefused(mcId), supportEmail: supportEmail() };
}

function stopSentence(kind: string | null, companyName: string, support: string): string | null {
  const company = companyName.trim() || 'this company';
  switch (kind) {
    case 'mismatch':
      return `${SERVICE_NAME} did not take this bank’s data: the account does not belong to ${company}. Sign in with the bank login that belongs to it, or write to ${support}.`;
    case 'other_company':
      return `${SERVICE_NAME} did not take this bank’s data: the account is already connected to another company. Only Tolvik can move it — write to ${support}.`;
    case 'review':
      return `Waiting for Tolvik to confirm this bank belongs to ${company} — nothing from it goes to ${SERVICE_NAME} until then. Tolvik has been told; write to ${support} if it is urgent.`;
    case 'unchecked':
      return `${SERVICE_NAME} has not checked whose bank account this is yet, so its data was not sent. Sign in to the bank again so it can be checked.`;
    default:
      return null;
  }
}

export function pushStopSentence(code: number, company: string, support: string): string {
  return (
    stopSentence(pushStopKind(code), company, support) ?? `${SERVICE_NAME} did not take this bank’s data (${code}).`
  );
}

export function refusedPushSentence(
  kind: string,
  code: number | null | undefined,
  company: string,
  support: string,
): string {
  return (
    stopSentence(pushStopKind(code) ?? kind, company, support) ??
    'This bank was not added — Tolvik could not check it. Sign in to the bank again.'
  );
}

/** The refusal's title as one sentence. */
export function refusalLine(refusal: BankRefusal): string {
  return `${refusalTitle(refusal).replace(/[\s.]+$/, '')}.`;
}
