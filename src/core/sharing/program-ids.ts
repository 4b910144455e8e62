/**
 * The ids by which devices and the network service name what they share: "qz:<type>:<value>". Most are derived from
 * the thing's own facts, so that every device arrives at the same id without asking. The recipes can never change.
 */
import { randomBytes } from 'node:crypto';
import { isSha, sha256Hex } from '#core/base/hash';
import { canonicalUid } from '#core/store/companies/aliases';
import { sql } from '#core/store/db';
import { now } from '#shared/clock';
import { docQzid } from '#shared/doc-qzid';
import { compactIban, hasIbanShape } from '#shared/iban';
import { isUuid, text } from '#shared/values';

export type IdPart = string | number;
type Maybe<Value> = Value | null | undefined;

export interface BankIdentityRow {
  id: number;
  tolvik_uid: string | null;
  bank_kind: string | null;
  connection_uid: string | null;
  bank_qzid: string | null;
}

const ED25519_KEY_BYTES = 32;

const lowerCased = (value: Maybe<IdPart>) => text(value).trim().toLowerCase();
const naturalId = (type: string, value: Maybe<IdPart>) => `qz:${type}:${lowerCased(value)}`;
const hashedId = (type: string, canonical: readonly IdPart[]) => `qz:${type}:${sha256Hex(canonical.join('|'))}`;

/** Every way of writing one id or one IBAN comes out the same; any other text keeps its case. */
function normPart(part: IdPart): string {
  const trimmed = String(part).trim();
  const lower = trimmed.toLowerCase();
  if (lower.startsWith('qz:') || isUuid(lower)) return lower;
  const compact = compactIban(trimmed);
  return hasIbanShape(compact) ? compact : trimmed;
}

export function qzid(type: string, parts: readonly IdPart[]): string {
  return hashedId(type, [type, ...parts.map(normPart)]);
}

/** A new version-7 UUID: ids minted in different milliseconds sort by time. */
export function mintQzid(type: string, timeMs = now()): string {
  const bytes = randomBytes(16);
  bytes.writeUIntBE(Math.max(0, Math.floor(timeMs)), 0, 6);
  bytes.writeUInt8(0x70 | (bytes.readUInt8(6) & 0x0f), 6);
  bytes.writeUInt8(0x80 | (bytes.readUInt8(8) & 0x3f), 8);
  return naturalId(type, bytes.toString('hex').replace(/^(.{8})(.{4})(.{4})(.{4})/, '$1-$2-$3-$4-'));
}

export function entityQzid(companyUid: Maybe<string>): string | null {
  return isUuid(companyUid?.trim()) ? naturalId('entity', companyUid) : null;
}

export function personQzid(personUid: Maybe<string>): string | null {
  return isUuid(personUid?.trim()) ? naturalId('person', personUid) : null;
}

export function deviceQzid(rawPublicKey: Uint8Array): string | null {
  return rawPublicKey.length === ED25519_KEY_BYTES ? naturalId('device', sha256Hex(rawPublicKey)) : null;
}

export function txnQzid(bankId: string, transferId: IdPart): string {
  return qzid('txn', [bankId, transferId]);
}

/** `number` is the account's number or IBAN, or what follows "acct:" in its wallet reference. */
export function accountQzid(bankId: string, number: string): string {
  return qzid('account', [bankId, number]);
}

export function cardQzid(bankId: string, cardId: IdPart): string {
  return qzid('card', [bankId, cardId]);
}

export function docQzidOf(
  document: Partial<Record<'content_sha256' | 'file_hash' | 'content_hash', string | null>>,
): string | null {
  const hashes = [document.content_sha256, document.file_hash, document.content_hash].map(lowerCased);
  const hash = hashes.find(isSha);
  return hash ? docQzid(hash) : null;
}

export function stmtQzidOf(payload: Maybe<string>): string | null {
  return payload ? hashedId('stmt', [payload]) : null;
}

export function recQzid(recordId: string): string {
  return naturalId('rec', recordId);
}

export function payQzid(paymentRecordId: string): string {
  return naturalId('pay', paymentRecordId);
}

export function budgetQzid(companyUid: string, fiscalYear: number): string {
  return hashedId('rec', ['budget', naturalId('entity', companyUid), Math.trunc(fiscalYear)]);
}

export function budgetLineQzid(companyUid: string, fiscalYear: number, category: string): string {
  return hashedId('rec', ['budget_line', naturalId('entity', companyUid), Math.trunc(fiscalYear), category]);
}

/** One allocation for each target. */
export function allocQzid(targetId: string): string {
  return hashedId('rec', ['alloc', lowerCased(targetId)]);
}

/** A charter period's advance. */
export function apaQzid(periodId: string): string {
  return hashedId('apa', ['apa', lowerCased(periodId)]);
}

/** One reserve for each company. */
export function reserveQzid(companyUid: string): string {
  return hashedId('rec', ['reserve', naturalId('entity', companyUid)]);
}

export function categoryQzid(companyUid: string, networkTransferId: string): string {
  return hashedId('rec', ['category', naturalId('entity', companyUid), networkTransferId]);
}

export function mcRow(mcId: number): BankIdentityRow | null {
  const query = 'SELECT id, tolvik_uid, bank_kind, connection_uid, bank_qzid FROM managed_clients WHERE id = ?';
  return sql<BankIdentityRow>(query).get(mcId) ?? null;
}

/** The connection uid that a retired one was folded into. */
export function canonicalConnection(companyUid: string, connectionUid: Maybe<string>): string | null {
  const trimmed = connectionUid?.trim();
  return trimmed ? canonicalUid(companyUid, trimmed) : null;
}
