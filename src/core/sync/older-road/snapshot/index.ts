/** One bank connection's whole ledger, as it is sent to the network service. */

import type { BankBalances } from '#core/bank/balances';
import { bankLeaseState } from '#core/bank/lease/state';
import { personModeFor } from '#core/identity/access';
import { isRebuilt } from '#core/identity/pulled-rows';
import { bankQzidOf } from '#core/ledger/bank-ids';
import { countStored, getStored } from '#core/ledger/transaction-lists';
import { keyOf, type TransactionRow } from '#core/ledger/transactions';
import { txnQzid } from '#core/sharing/program-ids';
import { reportedKind } from '#core/store/companies/connections';
import { sql } from '#core/store/db';
import * as managed from '#core/store/managed-clients';
import { bankName } from '#shared/bank-kinds';
import { partyName, type StoredTransaction } from '#shared/bank-records';
import { roundMoney } from '#shared/money';
import { compareText } from '#shared/text';
import { type JsonRecord, parseJson, record, texts } from '#shared/values';
import { expenseEntries, linkedDocuments } from './documents';
import { orWithout } from './or-without';
import {
  type BankAccountEntry,
  type ComplianceFacts,
  NO_DESCRIPTION,
  type ReconcileSnapshot,
  type TransactionEntry,
} from './records';
import { type SnapshotWallet, walletsOf } from './wallets';

/**
 * Cuts the narrative only; a party's name is used whole.
 */
const MAX_TITLE_LENGTH = 120;
const NOT_JUDGED: ComplianceFacts = { compliance_status: null, compliance_missing: null, own_funds: 0 };

/** What is known of a connection's transactions besides their records, each by transfer id. */
interface LedgerFacts {
  /**
   * Null when the bank's id could not be had, and then the transactions go out with a null `qzid`
   * as well.
   */
  bankQzid: string | null;
  compliance: Map<string, ComplianceFacts>;
  /**
   * Having an entry here is what makes a transaction count as reconciled.
   */
  expenseRefs: Map<string, string>;
  /**
   * The network's own balances, while another device reads the bank. This device may lack rows then, so it sends
   * only those that the network has, and does not correct their balances.
   */
  mirror: Map<string, number | null> | null;
}

/**
 * The count serves as the page size, so the first page holds the whole ledger. The running
 * balances need every row.
 */
function loadTxns(mcId: number): StoredTransaction[] {
  const limit = countStored(mcId);
  return limit > 0 ? getStored(mcId, { page: 1, limit }).transfers : [];
}

/**
 * Null balances stay in the map on purpose: whether a key is present says if the network has the
 * transaction, and its value may still be unknown.
 */
function networkBalances(mcId: number): Map<string, number | null> {
  const rows = sql<{ transfer_id: string; bank_balance: number | null }>(
    'SELECT transfer_id, bank_balance FROM network_txn_balance WHERE managed_client_id = ?',
  ).all(mcId);
  return new Map(rows.map((row) => [row.transfer_id, row.bank_balance]));
}

/**
 * Missing roles `invoice` and `contract` become `invoice,contract`, and an empty list becomes
 * null. Transactions without a status get no entry and fall back to `NOT_JUDGED`.
 */
function complianceByTransfer(mcId: number): Map<string, ComplianceFacts> {
  const rows = sql<Pick<TransactionRow, 'transfer_id' | 'compliance_status' | 'compliance_detail'>>(`
    SELECT transfer_id, compliance_status, compliance_detail FROM bank_transactions
    WHERE managed_client_id = ? AND compliance_status IS NOT NULL
  `).all(mcId);
  return new Map(
    rows.map(({ transfer_id, compliance_status, compliance_detail }) => [
      transfer_id,
      {
        compliance_status,
        compliance_missing: texts(record(parseJson(compliance_detail)).missingRoles).join(',') || null,
        own_funds: compliance_status === 'exempt_own_funds' ? 1 : 0,
      },
    ]),
  );
}

/**
 * The direction alone decides the sign, whatever sign the stored amount has. Anything other than
 * `in` counts as money going out.
 */
function signedAmount({ direction, amount }: StoredTransaction): number {
  return direction === 'in' ? Math.abs(amount) : -Math.abs(amount);
}

/**
 * The key settles ties of date and time, so rows of the same moment keep one order and their
 * running balances do not change between two snapshots.
 */
function chronologically(one: StoredTransaction, other: StoredTransaction): number {
  return (
    compareText(one.date ?? '', other.date ?? '') ||
    compareText(one.time ?? '', other.time ?? '') ||
    compareText(keyOf(one), keyOf(other))
  );
}

/**
 * The named fields are taken out only to keep them from the payload; the category split travels in
 * its own field. A field newly added to the stored record goes out with the payload unless it is
 * named here.
 */
function faithfulRow(txn: StoredTransaction): JsonRecord {
  const { raw, firstSeenAt, updatedAt, bankMc, bankKind, ownBankName, categorySplit, ...kept } = txn;
  return kept;
}

/**
 * A payment of 20 USD with reference `INV 7` on a EUR account gives `INV 7 · FX 20 USD`. Empty
 * parts drop out, and with none left the memo is null.
 */
function memoOf(txn: StoredTransaction, accountCurrency: string): string | null {
  const fxNote = txn.currency && txn.currency !== accountCurrency && `FX ${Math.abs(txn.amount)} ${txn.currency}`;
  return [txn.reference || txn.narrative, fxNote].filter(Boolean).join(' · ') || null;
}

/**
 * A mirror repeats the network's figure, even an unknown one. Otherwise a rebuilt row prefers the
 * balance in its own record over the sum, but only in a wallet that has a running balance at all.
 */
function balanceAfter(txn: StoredTransaction, running: number | null, { mirror }: LedgerFacts): number | null {
  if (mirror) return mirror.get(keyOf(txn)) ?? null;
  if (running === null) return null;
  return isRebuilt(txn) ? (txn.balanceAfter?.amount ?? running) : running;
}

function transactionEntry(
  txn: StoredTransaction,
  wallet: SnapshotWallet,
  running: number | null,
  facts: LedgerFacts,
): TransactionEntry {
  const reference = keyOf(txn);
  const expenseRef = facts.expenseRefs.get(reference) ?? null;
  return {
    external_ref: reference,
    qzid: facts.bankQzid && txnQzid(facts.bankQzid, reference),
    app_wallet_id: wallet.id,
    amount: Math.abs(txn.amount),
    currency: wallet.currency,
    type: txn.direction === 'in' ? 'Cr' : 'Dr',
    direction: txn.direction,
    transaction_date: txn.date,
    title: partyName(txn) || txn.narrative?.slice(0, MAX_TITLE_LENGTH) || NO_DESCRIPTION,
    memo: memoOf(txn, wallet.currency),
    partner_name: txn.partnerName ?? null,
    reference: txn.reference ?? null,
    category: txn.category,
    category_split: txn.categorySplit?.length ? txn.categorySplit : null,
    bank_balance: balanceAfter(txn, running, facts),
    reconciled: expenseRef !== null,
    expense_external_ref: expenseRef,
    relation: expenseRef ? 'expense' : 'bank',
    related_to: expenseRef,
    ...(facts.compliance.get(reference) ?? NOT_JUDGED),
    payload: isRebuilt(txn) ? null : faithfulRow(txn),
  };
}

/** Worked back from the bank's figure. Null for a card without one, which spends from accounts and has no balance. */
function openingBalance({ balance, type, transactions }: SnapshotWallet): number | null {
  // Other wallets without a figure start from 0, so their balance is the plain sum of their
  // transactions.
  if (balance === null) return type === 'credit_card' ? null : 0;
  // With 100 at the bank, 30 in and 50 out, the total is -20 and the opening 120; going forward,
  // 120 + 30 - 50 ends at 100 again. Rounding at each step matches the way `emitAccount` adds up.
  return roundMoney(balance - transactions.reduce((total, txn) => roundMoney(total + signedAmount(txn)), 0));
}

function emitAccount(wallet: SnapshotWallet, facts: LedgerFacts) {
  const opening = openingBalance(wallet);
  const transactions: TransactionEntry[] = [];
  let running = opening;
  // Sorts a copy, so `wallet.transactions[0]` below is still the first in the wallet's own order.
  for (const txn of wallet.transactions.toSorted(chronologically)) {
    // Moves on for every transaction, also for one that a mirror holds back next. Skipping those
    // would make the closing balance miss the bank's figure.
    if (running !== null) running = roundMoney(running + signedAmount(txn));
    if (!facts.mirror || facts.mirror.has(keyOf(txn))) transactions.push(transactionEntry(txn, wallet, running, facts));
  }
  // A card without a figure reports 0 for both balances here, though its transactions carry null.
  const account: BankAccountEntry = {
    app_wallet_id: wallet.id,
    type: wallet.type,
    bank_name: wallet.bankName,
    account_name: wallet.transactions[0]?.walletLabel || wallet.name,
    currency_code: wallet.currency,
    opening_balance: opening ?? 0,
    bank_balance: running ?? 0,
    balance_as_of: wallet.balance === null ? null : wallet.asOf,
    balance_source: wallet.balance === null ? 'computed' : 'bank',
    qzid: wallet.qzid,
  };
  return { account, transactions };
}

/**
 * Counts the bank accounts whose balance is only a sum from 0. Cards and accounts without
 * transactions do not count.
 */
function isSummed({ type, balance, transactions }: SnapshotWallet): boolean {
  return type === 'bank' && balance === null && transactions.length > 0;
}

export function assembleSnapshot(mcId: number, balances: BankBalances): ReconcileSnapshot {
  const bankQzid = orWithout('the bank’s id', null, () => bankQzidOf(mcId));
  const bank = { name: bankName(reportedKind(managed.getOrThrow(mcId))), qzid: bankQzid };
  // Before the expenses, which carry the capability links that this gives out.
  const documents = linkedDocuments(mcId);
  const expenses = expenseEntries(mcId);
  // Both conditions are needed: outside person mode the snapshot is never a mirror, whatever the
  // lease says.
  const isMirror = personModeFor(mcId) && bankLeaseState(mcId).status !== 'held';
  // For `mirror`, null and an empty map are opposites: null sends every transaction, an empty map
  // sends none. The accounts still go out in both cases.
  const facts: LedgerFacts = {
    bankQzid,
    compliance: orWithout('the documentation status', new Map(), () => complianceByTransfer(mcId)),
    expenseRefs: new Map(expenses.map((expense) => [expense.linked_transfer_id, expense.external_ref])),
    mirror: isMirror ? orWithout('the network’s balances', new Map(), () => networkBalances(mcId)) : null,
  };
  // The facts are complete before this point, since each wallet's entries look up their expense,
  // compliance and mirror balance while they are built.
  const wallets = walletsOf(balances, bank, loadTxns(mcId));
  const emitted = wallets.map((wallet) => emitAccount(wallet, facts));
  return {
    bankAccounts: emitted.map(({ account }) => account),
    transactions: emitted.flatMap(({ transactions }) => transactions),
    expenses,
    ...documents,
    fallbackAccounts: wallets.filter(isSummed).length,
  };
}
