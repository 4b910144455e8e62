/**
 * The ids by which devices and the network service name what they share: "qz:<type>:<value>". Most are derived from
 * the thing's own facts, so that every device arrives at the same id without asking. The recipes can never change.
 */
import { randomBytes } from 'node:crypto';
import { sha256Hex } from '#core/base/hash';
import { walletAccounts, walletCards } from '#core/ledger/wallets';
import { canonicalUid } from '#core/store/companies/aliases';
import { sql } from '#core/store/db';
import { isPortalKind } from '#shared/bank-kinds';
import { now } from '#shared/clock';
import { compactIban, hasIbanShape } from '#shared/iban';
import { isUuid, text } from '#shared/values';

type IdPart = string | number;
type Maybe<Value> = Value | null | undefined;

export interface BankIdentityRow {
  id: number;
  tolvik_uid: string | null;
  bank_kind: string | null;
  connection_uid: string | null;
  bank_qzid: string | null;
}

export interface WalletQzids {
  /** By account number. */
  accounts: Record<string, string>;
  /** By card id. */
  cards: Record<string, string>;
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

/** A new version-7 UUID: ids minted in different milliseconds sort by time. @public For the budget. */
export function mintQzid(type: string, timeMs = now()): string {
  const bytes = randomBytes(16);
  bytes.writeUIntBE(Math.max(0, Math.floor(timeMs)), 0, 6);
  bytes.writeUInt8(0x70 | (bytes.readUInt8(6) & 0x0f), 6);
  bytes.writeUInt8(0x80 | (bytes.readUInt8(8) & 0x3f), 8);
  return naturalId(type, bytes.toString('hex').replace(/^(.{8})(.{4})(.{4})(.{4})/, '$1-$2-$3-$4-'));
}

/** From a SHA-256 that the caller already holds. */
export function contentQzid(type: string, hash: Maybe<string>): string | null {
  return /^[0-9a-f]{64}$/.test(lowerCased(hash)) ? naturalId(type, hash) : null;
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
  return (
    contentQzid('doc', document.content_sha256) ??
    contentQzid('doc', document.file_hash) ??
    contentQzid('doc', document.content_hash)
  );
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

/** @public For the budget. */
export function budgetLineQzid(companyUid: string, fiscalYear: number, category: string): string {
  return hashedId('rec', ['budget_line', naturalId('entity', companyUid), Math.trunc(fiscalYear), category]);
}

/** One allocation for each target. @public For the budget. */
export function allocQzid(targetId: string): string {
  return hashedId('rec', ['alloc', lowerCased(targetId)]);
}

/** A charter period's advance. @public For the budget. */
export function apaQzid(periodId: string): string {
  return hashedId('apa', ['apa', lowerCased(periodId)]);
}

/** One reserve for each company. @public For the budget. */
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

/** Who the customer is at the bank: a portal's main account number, or an API bank's connection. */
export function bankCustomerId(mcId: number): string | null {
  const client = mcRow(mcId);
  if (!client) return null;
  if (!isPortalKind(client.bank_kind)) {
    return client.tolvik_uid ? canonicalConnection(client.tolvik_uid, client.connection_uid) : null;
  }
  const mainNumbers = walletAccounts(mcId).map(({ master, number }) => (master === true ? text(number).trim() : ''));
  return mainNumbers.find(Boolean) ?? null;
}

/** Null for a bank without a company, and for a portal bank until its accounts have been read. */
export function bankQzidOf(mcId: number): string | null {
  const client = mcRow(mcId);
  const entityId = entityQzid(client?.tolvik_uid);
  const customerId = entityId && bankCustomerId(mcId);
  return entityId && customerId ? qzid('bank', [entityId, client?.bank_kind ?? 'tolvik', customerId]) : null;
}

/** Null while the bank has no id. @public For the import. */
export function txnQzidOf(mcId: number, transferId: IdPart): string | null {
  const bankId = bankQzidOf(mcId);
  return bankId && txnQzid(bankId, transferId);
}

export function walletQzids(mcId: number, bankId = bankQzidOf(mcId)): WalletQzids | null {
  if (!bankId) return null;
  const idsOf = (names: IdPart[], build: (bank: string, name: string) => string) => {
    const keys = names.map((name) => text(name).trim()).filter(Boolean);
    return Object.fromEntries(keys.map((key) => [key, build(bankId, key)]));
  };
  const numbers = walletAccounts(mcId).map((account) => account.number);
  const cardIds = walletCards(mcId).map((card) => card.id);
  return { accounts: idsOf(numbers, accountQzid), cards: idsOf(cardIds, cardQzid) };
}
