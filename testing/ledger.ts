/** Bank records for tests: believable by default, with only what a test is about spelled out. */
import { normalizeTransaction } from '#core/bank/portal/normalize';
import * as managed from '#core/store/managed-clients';
import type { BankTransaction, WalletAccount, WalletCard } from '#shared/bank-records';

export const COMPANY_UID = '7b0c1a52-3e4d-4f60-8a71-92b3c4d5e6f7';

/** Adds a managed client to the running core and answers its id. It has no company unless a `tolvik_uid` is given. */
export function addBank(fields: managed.ManagedClientPatch = {}): number {
  return managed.add({ ...fields, label: fields.label ?? 'Sea Holly Ltd', crm_email: 'office@example.com' }).id;
}

/** A payment of 100 euros from the account of `walletAccount()`. The direction follows the amount unless it is given. */
export function bankTransaction(fields: Partial<BankTransaction> = {}): BankTransaction {
  const amount = fields.amount ?? -100;
  return {
    ...normalizeTransaction({}),
    id: 't-1',
    date: '2026-06-10',
    time: '10:00',
    direction: amount < 0 ? 'out' : 'in',
    amount,
    currency: 'EUR',
    walletKind: 'account',
    walletLabel: '40012345 - EUR',
    ...fields,
  };
}

export function walletAccount(fields: Partial<WalletAccount> = {}): WalletAccount {
  return { id: 1, number: '40012345', name: 'Main', currency: 'EUR', amount: 25_000, master: true, raw: {}, ...fields };
}

export function walletCard(fields: Partial<WalletCard> = {}): WalletCard {
  return {
    id: 71,
    uuid: null,
    name: 'Captain',
    shortNumber: '4417',
    currency: 'EUR',
    activated: true,
    activationInProgress: false,
    temporaryBlocked: false,
    provider: null,
    cardTypeId: 1,
    settlementType: 'debit',
    paymentCardType: 'debit',
    balance: null,
    raw: {},
    ...fields,
  };
}
