/**
 * The Mac that holds a bank's lease shares that bank's transactions, accounts and cards through the log.
 * All of this runs inside the ledger's write, and a refresh that changed nothing queues nothing.
 */

import { holdsBank } from '#core/bank/lease/state';
import { perRun } from '#core/base/lifecycle';
import { log } from '#core/base/log';
import { allocationOf } from '#core/ledger/allocations';
import { bankQzidOf } from '#core/ledger/bank-ids';
import { anyCategorised, categoryOf, recordFields, storedRecordOf } from '#core/ledger/transactions';
import { bankOwnWalletId, isNetworkWalletId, walletRefs } from '#core/ledger/wallet-identity';
import { onBankWrite, type WriteNotice } from '#core/ledger/write-notices';
import { entryAt } from '#core/network/entry';
import { lastQueuedState, queueEachIfChanged, queueIfChanged, sharingCompany } from '#core/sharing/outbox/hooks';
import { BANK_FACT_TYPES } from '#core/sharing/outbox/lanes';
import { CHANGED_ELSEWHERE } from '#core/sharing/outbox/receipts';
import { accountQzid, cardQzid, txnQzid } from '#core/sharing/program-ids';
import { networkTransferIds } from '#core/store/companies/connections';
import { sql } from '#core/store/db';
import * as managed from '#core/store/managed-clients';
import type { BankMoney, WalletAccount, WalletCard } from '#shared/bank-records';
import { chunk, uniqueBy } from '#shared/collections';
import { errorText } from '#shared/errors';
import { type JsonRecord, text } from '#shared/values';
import { receiptsLedgerGrew } from './consumers/receipts';

/** How many transactions share one round of look-ups. */
const TXNS_PER_BATCH = 200;

/**
 * These are the same three keys that categoryFields gives for an uncategorised transaction, so its
 * state is the same whichever way it was built and does not pass for a change.
 */
const NO_CATEGORY = { category: null, category_source: null, category_split: null };

const HELD_ELSEWHERE = 2176;
/**
 * This goes into the text of the query as a quoted list, which works because the types are
 * constants of the program. Values from outside must be bound instead.
 */
const BANK_FACTS = BANK_FACT_TYPES.map((type) => `'${type}'`).join(', ');

/** How every entry names its bank. */
interface Bank {
  /**
   * Entries carry this under the name bank, and shareWhatWasNotTaken finds a bank's rows in the
   * outbox by that field.
   */
  qzid: string;
  connection_uid: string | null;
  bank_kind: string;
  bank_label: string;
}

type Notice<Kind extends WriteNotice['kind']> = Extract<WriteNotice, { kind: Kind }>;

/**
 * Holds the banks already mentioned, so that a refresh of many rows leaves one line per bank and
 * run.
 */
const toldOfUnknownBank = perRun(() => new Set<number>());

/**
 * Answers null until both the client and the bank's id are known. The caller then queues nothing,
 * as no entry could name its bank.
 */
function bankOf(mcId: number): Bank | null {
  const client = managed.get(mcId);
  const qzid = bankQzidOf(mcId);
  if (client && qzid) {
    const { connection_uid, bank_kind, label } = client;
    return { qzid, connection_uid, bank_kind: bank_kind || 'tolvik', bank_label: label };
  }
  if (!toldOfUnknownBank().has(mcId)) {
    toldOfUnknownBank().add(mcId);
    log.info(`[sync] mc=${mcId}: the bank's id is not known yet — its rows join the log after the first account read`);
  }
  return null;
}

function bankFields({ qzid, ...names }: Bank): JsonRecord {
  return { bank: qzid, ...names };
}

function without(fields: object, keys: readonly string[]): JsonRecord {
  // Leaves out keys of the top level only and gives a new object, so the ledger's own record is
  // not changed.
  return Object.fromEntries(Object.entries(fields).filter(([key]) => !keys.includes(key)));
}

function categoryFields(mcId: number, key: string): JsonRecord {
  const chosen = categoryOf(mcId, key);
  const split = allocationOf(mcId, key);
  return {
    category: chosen?.category ?? null,
    category_source: chosen?.category ? chosen.source : null,
    category_split: split.length > 0 ? split : null,
  };
}

function onTxns(mcId: number, bank: Bank, rows: Notice<'txn'>['rows']): void {
  const networkIdOf = networkTransferIds(mcId);
  const ofBank = bankFields(bank);
  for (const batch of chunk(rows, TXNS_PER_BATCH)) {
    const keys = batch.map(({ key }) => key);
    // One question per batch spares the two look-ups per row when nothing in it is categorised. Of
    // 450 rows, the batches are 200, 200 and 50, and a single categorised row costs only its own
    // batch the look-ups.
    const categorised = anyCategorised(mcId, keys);
    const entries = batch.map(({ key, row }) => {
      const category = categorised ? categoryFields(mcId, key) : NO_CATEGORY;
      const state = { transfer_id: networkIdOf(mcId, key), data: recordFields(row), ...ofBank, ...category };
      return { object: txnQzid(bank.qzid, key), type: 'txn', state };
    });
    queueEachIfChanged(mcId, entries);
  }
}

function onCategories(mcId: number, bank: Bank, keys: readonly string[]): void {
  // A category has no entry of its own, so the whole stored transaction is told again through
  // onTxns. A key without a stored row is passed over.
  const rows = keys.flatMap((key) => {
    const row = storedRecordOf(mcId, key);
    return row ? { key, row } : [];
  });
  onTxns(mcId, bank, rows);
}

/** The bank's own accounts, each with the reference that names it in the log. */
function accountKeys(accounts: readonly WalletAccount[]): { reference: string; account: WalletAccount }[] {
  // The filter has to come before walletRefs, since references and accounts are matched by their
  // place in the list. The prefix is then cut off, so 'acct:12' becomes '12'.
  const own = accounts.filter(({ id, number }) => !isNetworkWalletId(id) && text(number).trim() !== '');
  const references = walletRefs(own).map((reference) => reference.slice('acct:'.length));
  return own.map((account, index) => ({ reference: references[index] ?? '', account }));
}

function accountState(bank: Bank, account: WalletAccount) {
  return {
    ...bankFields(bank),
    number: text(account.number).trim(),
    currency: account.currency ?? null,
    account: without(account, ['raw', 'readAt']),
    as_of: account.readAt ?? entryAt(),
  };
}

function onAccounts(mcId: number, bank: Bank, { accounts, previous }: Notice<'accounts'>): void {
  const current = uniqueBy(accountKeys(accounts), ({ reference }) => reference);
  for (const { reference, account } of current) {
    const object = accountQzid(bank.qzid, reference);
    const state = accountState(bank, account);
    // By its day colleagues see how far the bank was read, also while no money moves.
    queueIfChanged({ mcId, object, type: 'account', state }, { ...state, as_of: state.as_of.slice(0, 10) });
  }
  // What was listed before and is missing now gets a null state, which is a deletion. That holds
  // only for ids that are the bank's own, as other wallets were not shared from here.
  const listed = new Set(current.map(({ reference }) => reference));
  for (const { reference, account } of accountKeys(previous)) {
    if (listed.has(reference) || !bankOwnWalletId(bank.bank_kind, 'account', account.id)) continue;
    queueIfChanged({ mcId, object: accountQzid(bank.qzid, reference), type: 'account', state: null });
  }
  const { connection_uid, bank_kind, bank_label: label } = bank;
  // Queued with every write of accounts, but an unchanged name or connection adds nothing to the
  // outbox.
  queueIfChanged({ mcId, object: bank.qzid, type: 'bank', state: { connection_uid, bank_kind, label } });
}

function cardIdOf(card: WalletCard): string {
  return text(card.id).trim();
}

function cardState(bank: Bank, card: WalletCard, balance: BankMoney | null): JsonRecord {
  return { ...bankFields(bank), card_id: cardIdOf(card), card: without(card, ['raw']), balance, as_of: entryAt() };
}

function queueCard(mcId: number, bank: Bank, card: WalletCard, balance: BankMoney | null): void {
  const id = cardIdOf(card);
  if (!id || isNetworkWalletId(id)) return;
  const state = cardState(bank, card, balance);
  // The time is made anew on each call, so it is left out of the comparison. Otherwise every
  // refresh would queue every card.
  queueIfChanged({ mcId, object: cardQzid(bank.qzid, id), type: 'card', state }, without(state, ['as_of']));
}

function onCards(mcId: number, bank: Bank, { cards, previous, balanceOf }: Notice<'cards'>): void {
  for (const card of uniqueBy(cards, cardIdOf)) queueCard(mcId, bank, card, balanceOf(cardIdOf(card)));
  const listed = new Set(cards.map(cardIdOf));
  for (const id of previous.map(cardIdOf)) {
    if (listed.has(id) || !bankOwnWalletId(bank.bank_kind, 'card', id)) continue;
    queueIfChanged({ mcId, object: cardQzid(bank.qzid, id), type: 'card', state: null });
  }
}

function onCardBalance(mcId: number, bank: Bank, { cardId, balance, cards }: Notice<'cardBalance'>): void {
  // The write names the card by its id alone, while the entry needs the whole card. If the list
  // lacks it, nothing is queued.
  const card = cards.find((each) => cardIdOf(each) === cardId.trim());
  if (card) queueCard(mcId, bank, card, balance);
}

/**
 * A lease that can't be read counts as not held. The error stops here because this runs inside the
 * ledger's write, which would otherwise fail over a matter of sharing.
 */
function holdsLease(mcId: number): boolean {
  try {
    return holdsBank(mcId);
  } catch (error) {
    log.warn(`[sync] mc=${mcId}: bank lease not read — ${errorText(error, 120)}`);
    return false;
  }
}

/**
 * The service refuses a bank's rows from a Mac that has lost the bank meanwhile. To the next holder they are news, but not
 * if that is this Mac again. Nor are those that were read before this Mac had heard what an earlier holder had shared.
 */
function shareWhatWasNotTaken(companyUid: string, mcId: number, bank: Bank): void {
  // The last condition matches the bank's own entry by its object, and its transactions, accounts
  // and cards by the bank named in their body.
  const notTaken = sql<{ id: number; object: string }>(
    `SELECT id, object FROM entries_outbox
     WHERE status IN ('refused', 'stale') AND company_uid = ? AND code IN (?, ?) AND type IN (${BANK_FACTS})
       AND ? IN (object, body ->> 'bank')`,
  ).all(companyUid, HELD_ELSEWHERE, CHANGED_ELSEWHERE, bank.qzid);
  if (notTaken.length === 0) return;
  for (const { id, object } of notTaken) {
    sql('DELETE FROM entries_outbox WHERE id = ?').run(id);
    // With the last state forgotten, the same content counts as news. If only the row were
    // deleted, the next identical read would be taken for unchanged and colleagues would not get
    // it.
    lastQueuedState(companyUid, object).clear();
  }
  // Transactions are queued again right here from the ledger. Accounts, cards and the bank itself
  // match no row in this table and go out with the next write that brings them. The ids travel as
  // one JSON value, so their number does not alter the query.
  const keys = sql<string>(
    `SELECT transfer_id FROM bank_transactions
     WHERE managed_client_id = ? AND qzid IN (SELECT value FROM json_each(?))`,
  ).pluck();
  onCategories(mcId, bank, keys.all(mcId, JSON.stringify(notTaken.map(({ object }) => object))));
}

function bankWritten(mcId: number, write: WriteNotice): void {
  // This stands before the check of the lease, so receipts hear of new transactions also on a Mac
  // that does not share the bank.
  if (write.kind === 'txn' && write.rows.length > 0) receiptsLedgerGrew(mcId);
  const companyUid = sharingCompany(mcId);
  const bank = companyUid && holdsLease(mcId) ? bankOf(mcId) : null;
  if (!companyUid || !bank) return;
  // This must precede the handlers below, as they compare with the last queued state that it
  // clears for whatever was not taken.
  shareWhatWasNotTaken(companyUid, mcId, bank);
  if (write.kind === 'txn') onTxns(mcId, bank, write.rows);
  else if (write.kind === 'category') onCategories(mcId, bank, write.keys);
  else if (write.kind === 'accounts') onAccounts(mcId, bank, write);
  else if (write.kind === 'cards') onCards(mcId, bank, write);
  else onCardBalance(mcId, bank, write);
}

/**
 * The ledger's writes reach the log through this registration, so it has to come before the first
 * write that is to be shared.
 */
export function installBankHooks(): void {
  onBankWrite(bankWritten);
}
