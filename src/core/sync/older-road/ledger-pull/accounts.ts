/** What the network's accounts change in a bank connection's stored wallet. */
import { bankLeaseState } from '#core/bank/lease/state';
import { parseWalletRef, walletRefs } from '#core/ledger/wallet-identity';
import { loadWalletAccounts } from '#core/ledger/wallets';
import type { WalletAccount } from '#shared/bank-records';
import { parseStamp } from '#shared/stamps';
import { type JsonRecord, text } from '#shared/values';
import { toNum } from './rows';

/** The list is worth saving when either count is above zero. */
interface WalletPlan {
  accounts: WalletAccount[];
  seeded: number;
  refreshed: number;
}

function seededAccount(row: JsonRecord, pulledAt: string): WalletAccount[] {
  const reference = text(row.external_ref);
  const currency = text(row.currency_code);
  const number = currency && parseWalletRef(reference, currency)?.number;
  if (!number) return [];
  return [
    {
      // Not the number, which two pockets may share.
      id: reference.replace(/^acct:/, ''),
      number,
      name: text(row.account_name) || `${number} - ${currency}`,
      currency,
      amount: toNum(row.bank_balance) ?? 0,
      master: false,
      raw: { source: 'network', pulledAt },
    },
  ];
}

/** Answers the same object when the network has nothing new to say of it. */
function refreshedAccount(account: WalletAccount, row: JsonRecord | undefined): WalletAccount {
  if (!row) return account;
  const amount = toNum(row.bank_balance) ?? account.amount;
  const asOf = parseStamp(text(row.balance_as_of));
  const isLater = asOf > (parseStamp(account.readAt) || 0);
  if (amount === account.amount && !isLater) return account;
  return { ...account, amount, ...(isLater && { readAt: new Date(asOf).toISOString() }) };
}

/** `network` holds the network's accounts by their reference. */
export function planWallet(mcId: number, network: Map<string, JsonRecord>, pulledAt: string): WalletPlan {
  const stored = loadWalletAccounts(mcId) ?? [];
  if (stored.length === 0) {
    const accounts = [...network.values()].flatMap((row) => seededAccount(row, pulledAt));
    return { accounts, seeded: accounts.length, refreshed: 0 };
  }
  // The device that reads the bank knows better than the network.
  if (bankLeaseState(mcId).status === 'held') return { accounts: stored, seeded: 0, refreshed: 0 };
  const references = walletRefs(stored);
  const accounts = stored.map((account, index) =>
    refreshedAccount(account, network.get(references[index] ?? '') ?? network.get(`acct:${account.id}`)),
  );
  return { accounts, seeded: 0, refreshed: accounts.filter((account, index) => account !== stored[index]).length };
}
