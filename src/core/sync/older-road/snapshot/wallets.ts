/** Shares a connection's transactions out among its accounts, its cards and the wallets that the bank no longer lists. */

import type { BankBalances } from '#core/bank/balances';
import { labelIsAccount, last4Of, unlistedWalletId, walletRefs } from '#core/ledger/wallet-identity';
import { accountQzid } from '#core/sharing/program-ids';
import type { StoredTransaction } from '#shared/bank-records';
import { maxBy } from '#shared/collections';
import type { BankAccountEntry } from './records';

export interface SnapshotWallet {
  /**
   * Starts with `acct:` or `card:` for the wallets that the bank lists. The others get theirs from
   * `unlistedWalletId`.
   */
  id: string;
  type: BankAccountEntry['type'];
  name: string;
  currency: string;
  /** The bank's figure. */
  balance: number | null;
  asOf: string | null;
  bankName: string | null;
  /**
   * Null for cards and unlisted wallets, and for an account when its bank has no qzid or its
   * number is blank.
   */
  qzid: string | null;
  /** Newest first. */
  transactions: StoredTransaction[];
}

/**
 * Given to the listed wallets alone, since an unlisted one may belong to another bank.
 */
interface OwnBank {
  name: string;
  qzid: string | null;
}

function isCardRow(txn: StoredTransaction): boolean {
  return txn.walletKind === 'card';
}

/**
 * Counts rows, not amounts: two payments in GBP and a large one in USD give GBP. A row with an
 * empty currency counts as EUR, and so does an empty list.
 */
function dominantCurrency(transactions: StoredTransaction[]): string {
  const byCurrency = Map.groupBy(transactions, (txn) => txn.currency || 'EUR');
  return maxBy(byCurrency, ([, rows]) => rows.length)?.[0] ?? 'EUR';
}

/**
 * A row goes to the first account that its label fits. Rows that fit none are grouped under
 * `undefined`, which no account asks for, and so are left for `unlistedWallets`. `references` runs
 * parallel to `accounts`, hence the lookup by index.
 */
function listedAccounts({ accounts }: BankBalances, bank: OwnBank, rows: StoredTransaction[]): SnapshotWallet[] {
  const references = walletRefs(accounts);
  const owners = Map.groupBy(rows, (txn) => accounts.find((account) => labelIsAccount(txn.walletLabel, account)));
  return accounts.map((account, index) => {
    const number = account.number.trim();
    return {
      id: references[index] ?? `acct:${account.number}`,
      type: 'bank',
      name: `${account.number} - ${account.currency}`,
      currency: account.currency,
      balance: account.amount,
      asOf: account.asOf,
      bankName: bank.name,
      qzid: bank.qzid && number ? accountQzid(bank.qzid, number) : null,
      transactions: owners.get(account) ?? [],
    };
  });
}

function listedCards({ cards }: BankBalances, bank: OwnBank, rows: StoredTransaction[]): SnapshotWallet[] {
  return cards.map(({ last4, name, currency, amount, asOf }) => ({
    id: `card:${last4}`,
    type: 'credit_card',
    name: `${name} · *${last4}`,
    currency,
    balance: amount,
    asOf,
    bankName: bank.name,
    qzid: null,
    transactions: rows.filter((txn) => txn.cardLast4 === last4 || last4Of(txn.walletLabel) === last4),
  }));
}

/**
 * Finds the leftovers by object identity, so `all` must hold the very objects that the listed
 * wallets were given; copies would turn up twice. Leftovers are grouped by label, or by kind when
 * the label is empty. The first row of a group decides whether it is a card.
 */
function unlistedWallets(listed: SnapshotWallet[], all: StoredTransaction[]): SnapshotWallet[] {
  const taken = new Set(listed.flatMap((wallet) => wallet.transactions));
  const usedIds = new Set(listed.map((wallet) => wallet.id));
  const left = all.filter((txn) => !taken.has(txn));
  return [...Map.groupBy(left, (txn) => txn.walletLabel || txn.walletKind || 'account')].map(([name, transactions]) => {
    const [first] = transactions;
    const isCard = first?.walletKind === 'card';
    const id = unlistedWalletId(name, isCard, first?.cardLast4, usedIds);
    // Recorded at once, so that the next group is named with this id already known as used.
    usedIds.add(id);
    const type = isCard ? 'credit_card' : 'bank';
    const currency = dominantCurrency(transactions);
    return { id, type, name, currency, balance: null, asOf: null, bankName: null, qzid: null, transactions };
  });
}

/**
 * Card rows are kept away from the accounts, whatever their label says. The unlisted wallets come
 * last because they are made of what the listed ones did not take.
 */
export function walletsOf(balances: BankBalances, bank: OwnBank, transactions: StoredTransaction[]): SnapshotWallet[] {
  const accountRows = transactions.filter((txn) => !isCardRow(txn));
  const listed = [
    ...listedAccounts(balances, bank, accountRows),
    ...listedCards(balances, bank, transactions.filter(isCardRow)),
  ];
  return [...listed, ...unlistedWallets(listed, transactions)];
}
