/** The program ids of a bank and of what it holds. A portal's depend on its wallets. */

import { keptStates, loggedObject } from '#core/sharing/objects';
import {
  accountQzid,
  type BankIdentityRow,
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
import { unique } from '#shared/collections';
import { companyUidOf } from '#shared/managed-client';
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

/**
 * The ids that the company's Macs have given a portal's bank in the log, the newest first. Earlier versions gave it one for
 * each main account that it has had. The service's own entries, which say who holds the bank, have no label.
 */
function loggedBankIds(client: BankIdentityRow): string[] {
  const companyUid = companyUidOf(client);
  const connection = companyUid && canonicalConnection(companyUid, client.connection_uid);
  if (!connection) return [];
  const ids = keptStates(companyUid, 'bank').flatMap(({ object, state }) => {
    const named = text(state.connection_uid);
    const isThisBank = named === connection || canonicalConnection(companyUid, named) === connection;
    return text(state.label) && isThisBank ? object : [];
  });
  // All Macs read the same numbers, though they may have heard of the ids in another order.
  const seqOf = (id: string) => loggedObject(companyUid, id)?.seq ?? 0;
  return ids.sort((one, other) => seqOf(other) - seqOf(one));
}

/**
 * The present id first. A portal's bank keeps the one that the log knows when its main account is closed: payments, accounts
 * and all that people said of them are named by it. Macs with an earlier version go by the main account that it has now. An API
 * bank also had those of its connection uids since retired.
 */
function bankIdsOf(mcId: number): string[] {
  const client = mcRow(mcId);
  const entityId = entityQzid(client?.tolvik_uid);
  if (!client || !entityId) return [];
  const customerId = bankCustomerId(mcId);
  const idOf = (customer: string) => qzid('bank', [entityId, client.bank_kind ?? 'tolvik', customer]);
  const derived = customerId ? [idOf(customerId)] : [];
  if (isPortalKind(client.bank_kind)) return unique([...loggedBankIds(client), ...derived]);
  const retired = customerId && client.tolvik_uid ? retiredInto(client.tolvik_uid, customerId) : [];
  return [...derived, ...retired.map(idOf)];
}

/** Null for a bank without a company, and for a portal bank until its accounts have been read or the log names it. */
export function bankQzidOf(mcId: number): string | null {
  return bankIdsOf(mcId)[0] ?? null;
}

/** Null while the bank has no id. */
export function txnQzidOf(mcId: number, transferId: IdPart): string | null {
  const bankId = bankQzidOf(mcId);
  return bankId && txnQzid(bankId, transferId);
}

/**
 * All ids that a payment has had, for each of the company's banks whose own id has changed. A budget line or a cash box may name
 * the payment by any of them.
 */
export function formerTxnIds(companyMcId: number): Map<number, (transferId: string) => string[]> {
  const banks = entityMcIds(companyMcId).map((mcId) => ({ mcId, bankIds: bankIdsOf(mcId) }));
  return new Map(
    banks
      .filter(({ bankIds }) => bankIds.length > 1)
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
