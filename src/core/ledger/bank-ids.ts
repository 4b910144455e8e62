/** The program ids of a bank and of what it holds. A portal's depend on its wallets. */

import {
  accountQzid,
  canonicalConnection,
  cardQzid,
  entityQzid,
  type IdPart,
  mcRow,
  qzid,
  txnQzid,
} from '#core/sharing/program-ids';
import { entityMcIds } from '#core/store/companies';
import { retiredInto } from '#core/store/companies/aliases';
import { isPortalKind } from '#shared/bank-kinds';
import { text } from '#shared/values';
import { walletAccounts, walletCards } from './wallets';

export interface WalletQzids {
  /** By account number. */
  accounts: Record<string, string>;
  /** By card id. */
  cards: Record<string, string>;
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

/** Those that an API bank had under connection uids since retired. */
function formerBankIds(mcId: number): string[] {
  const { tolvik_uid: companyUid, bank_kind: kind, connection_uid } = mcRow(mcId) ?? {};
  const entityId = entityQzid(companyUid);
  if (!companyUid || !entityId || !kind || isPortalKind(kind)) return [];
  const current = canonicalConnection(companyUid, connection_uid);
  return current ? retiredInto(companyUid, current).map((uid) => qzid('bank', [entityId, kind, uid])) : [];
}

/** Null while the bank has no id. */
export function txnQzidOf(mcId: number, transferId: IdPart): string | null {
  const bankId = bankQzidOf(mcId);
  return bankId && txnQzid(bankId, transferId);
}

/**
 * The ids that payments had before their bank's connection uid was retired, for each of the company's banks to which that
 * happened. What was said of a payment until then, on a budget line or in a cash box, names it by one of them.
 */
export function formerTxnIds(companyMcId: number): Map<number, (transferId: string) => string[]> {
  const banks = entityMcIds(companyMcId).map((mcId) => ({ mcId, bankIds: formerBankIds(mcId) }));
  return new Map(
    banks
      .filter(({ bankIds }) => bankIds.length > 0)
      .map(({ mcId, bankIds }) => [mcId, (transferId) => bankIds.map((bankId) => txnQzid(bankId, transferId))]),
  );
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
