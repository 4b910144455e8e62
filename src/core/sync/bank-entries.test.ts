/*
 * Writes to the ledger of an offline core with the bank hooks installed, and reads from the outbox
 * which entries those writes have queued. No service takes part: answerBatch plays its answer to
 * what is queued, and logOf(...).receive plays an entry that arrives through the log. Most cases
 * write the same or nearly the same rows twice with something in between, since the point is as
 * much what is not queued again as what is. The first account read usually comes before the
 * transactions, because a bank has no id in the log until then.
 */
import { expect, test } from 'vitest';
import { recordLeaseState } from '#core/bank/lease/state';
import { inTurns } from '#core/base/steps';
import { bankQzidOf } from '#core/ledger/bank-ids';
import { tellUnshared } from '#core/ledger/stored-notices';
import { categoriesWritten, setCategory, upsertTransactions } from '#core/ledger/transactions';
import { saveCardBalance, saveWalletAccounts, saveWalletCards } from '#core/ledger/wallets';
import { sql } from '#core/store/db';
import { setConnectionUid } from '#core/store/managed-clients';
import { jsonSetting } from '#core/store/settings';
import { nowIso } from '#shared/clock';
import { DAY_MS, HOUR_MS } from '#shared/days';
import { startOfflineCore } from '#testing/core';
import { bankTransaction, walletAccount, walletCard } from '#testing/fixtures/bank-records';
import { CONNECTION_UID, logOf } from '#testing/fixtures/log';
import { addBank, COMPANY_UID } from '#testing/fixtures/store';
import { answerBatch, outboxRows } from '#testing/outbox';
import { installBankHooks } from './bank-entries';

async function startBank({ lease = true } = {}) {
  const core = await startOfflineCore();
  installBankHooks();
  const mcId = addBank();
  // Holding the bank comes down to this stored setting, so a test can lose the lease by clearing
  // it and regain it by putting the same value back.
  if (lease) jsonSetting(`bank-lease:${mcId}`).set({ lease_id: 'lease-1', acquired_at: nowIso() });
  return { core, mcId };
}

/** The entries queued since the last call. */
function newEntries(): string[] {
  const queued = outboxRows().filter(({ status }) => status === 'queued');
  // Answering takes the rows out of the queued status. Without it the next call would list them a
  // second time.
  answerBatch();
  return queued.map(({ type, op }) => `${type} ${op}`);
}

test('a Mac without the lease shares nothing', async () => {
  const { mcId } = await startBank({ lease: false });
  saveWalletAccounts(mcId, [walletAccount()]);
  upsertTransactions(mcId, [bankTransaction()]);
  expect(newEntries()).toEqual([]);
});

test('a failed check of the lease keeps no payment from the colleagues', async () => {
  const { mcId } = await startBank();
  saveWalletAccounts(mcId, [walletAccount()]);
  newEntries();
  // Only the last check of the lease has failed, while the lease itself is still stored, so the
  // payment below is shared.
  recordLeaseState(mcId, { status: 'unknown', safeguard: 'network' });
  upsertTransactions(mcId, [bankTransaction()]);
  expect(newEntries()).toEqual(['txn upsert']);
});

test('rows wait until the bank is known, which is said once', async () => {
  const { core, mcId } = await startBank();
  // No account has been read, so the bank has no id and both writes queue nothing. Two writes but
  // one line in the log show that the notice is not repeated.
  for (const id of ['1', '2']) upsertTransactions(mcId, [bankTransaction({ id })]);
  expect(newEntries()).toEqual([]);
  expect(core.logText().match(/the bank's id is not known yet/g)).toHaveLength(1);
});

test('a refresh that changed only the time of the read shares nothing but the day', async () => {
  const { core, mcId } = await startBank();
  const refresh = () => {
    saveWalletAccounts(mcId, [walletAccount({ readAt: nowIso() })]);
    saveWalletCards(mcId, [walletCard()]);
    upsertTransactions(mcId, [bankTransaction()]);
    return newEntries();
  };
  // The order follows the writes: accounts queue the account and then the bank, after which come
  // the card and the transaction.
  expect(refresh()).toEqual(['account upsert', 'bank upsert', 'card upsert', 'txn upsert']);
  await core.clock.advance(HOUR_MS);
  expect(refresh()).toEqual([]);
  await core.clock.advance(DAY_MS);
  // An hour later no entry was due, as the account is compared by the day of its reading. Now the
  // day has changed, and with it the account alone: a card is compared without its time, and a
  // transaction carries none.
  expect(refresh()).toEqual(['account upsert']);

  setCategory(mcId, 't-1', 'Insurance', 'ai');
  // The second transaction row is the one queued by the new category, which travels inside the
  // transaction's own entry.
  const state = outboxRows('txn')[1]?.state;
  expect(state).toMatchObject({
    transfer_id: 't-1',
    category: 'Insurance',
    category_source: 'ai',
    data: { amount: -100 },
  });
  expect(state?.data).not.toHaveProperty('raw');
});

test('what another holder shared meanwhile is put right, though this Mac shared the same before', async () => {
  const { mcId } = await startBank();
  saveWalletAccounts(mcId, [walletAccount()]);
  const [shared] = outboxRows('account');
  answerBatch();
  const theirs = { ...shared?.state, account: { ...walletAccount(), amount: 7 } };
  // The log now holds an amount of 7, so this Mac's unchanged account differs from what colleagues
  // see. A comparison with its own last entry alone would queue nothing.
  logOf(COMPANY_UID).receive('account', shared?.object ?? '', theirs);
  saveWalletAccounts(mcId, [walletAccount()]);
  expect(newEntries()).toEqual(['account upsert']);
});

test('a movement goes out again if the log had an earlier holder’s word of it in its place', async () => {
  const { mcId } = await startBank();
  const read = (narrative: string) => {
    saveWalletAccounts(mcId, [walletAccount()]);
    upsertTransactions(mcId, [bankTransaction({ narrative })]);
  };
  read('Reserved');
  const [shared] = outboxRows('txn');
  answerBatch();
  // Read at launch, before the log told what another Mac had shared since.
  read('Marina Ibiza');
  logOf(COMPANY_UID).receive('txn', shared?.object ?? '', { ...shared?.state, data: { narrative: 'Being booked' } });
  // The second read is turned down as stale because the other Mac's word got there first. The
  // third read writes the same text again, and it has to count as news although this Mac has
  // queued it before.
  answerBatch({ status: 'stale', code: 2173 });
  read('Marina Ibiza');
  expect(outboxRows('txn').at(-1)).toMatchObject({
    status: 'queued',
    rev: 3,
    state: { data: { narrative: 'Marina Ibiza' } },
  });
});

test('what a movement has become while nobody shared the bank is told by whoever holds it next', async () => {
  const { core, mcId } = await startBank();
  const lease = jsonSetting(`bank-lease:${mcId}`);
  const held = lease.get();
  saveWalletAccounts(mcId, [walletAccount()]);
  upsertTransactions(mcId, [bankTransaction(), bankTransaction({ id: 't-2' })]);
  newEntries();
  // While the lease is gone the amount changes in the ledger only. Once the same lease is back,
  // tellUnshared finds the difference: t-1 goes out with -103, and the unchanged t-2 stays silent.
  lease.clear();
  await core.clock.advance(HOUR_MS);
  upsertTransactions(mcId, [bankTransaction({ amount: -103 })]);
  expect(newEntries()).toEqual([]);
  lease.set(held);
  await inTurns(tellUnshared(mcId));
  expect(newEntries()).toEqual(['txn upsert']);
  expect(outboxRows('txn').at(-1)).toMatchObject({ state: { data: { amount: -103 } } });
});

test('a ledger that another holder has shared is not shared once more by the next', async () => {
  const { mcId } = await startBank();
  saveWalletAccounts(mcId, [walletAccount()]);
  upsertTransactions(mcId, [bankTransaction()]);
  const [shared] = outboxRows('txn');
  answerBatch();
  // The log now holds exactly the state this Mac would send, so telling of the category once more
  // finds no change.
  logOf(COMPANY_UID).receive('txn', shared?.object ?? '', shared?.state);
  categoriesWritten(mcId, ['t-1']);
  expect(newEntries()).toEqual([]);
});

test('the log hears of all that the bank shows, also of what was refused or came by the vault', async () => {
  const { mcId } = await startBank();
  const refresh = () => {
    saveWalletAccounts(mcId, [walletAccount()]);
    upsertTransactions(mcId, [bankTransaction()]);
  };
  refresh();
  answerBatch({ status: 'refused', code: 2176 });
  refresh();
  // The account write comes first and clears all three refused entries. It queues the stored
  // transaction again at once, then the account and the bank, so the transaction write that
  // follows finds nothing left to tell.
  expect(newEntries()).toEqual(['txn upsert', 'account upsert', 'bank upsert']);

  // The ledger keeps its row, but every trace of having shared it is wiped. Writing the identical
  // transaction must still queue it.
  sql('UPDATE bank_transactions SET unconfirmed = 1').run();
  sql('DELETE FROM entries_outbox').run();
  sql('DELETE FROM sync_state').run();
  sql('DELETE FROM sync_objects').run();
  upsertTransactions(mcId, [bankTransaction()]);
  expect(newEntries()).toEqual(['txn upsert']);
});

test("only the bank's own wallets are shared, each once, and deleted when they go", async () => {
  const { mcId } = await startBank();
  const dollars = walletAccount({ id: 2, currency: 'USD', master: false });
  // The copy has an id of the form 'acct:999', which is not one of the bank's own. It is not
  // shared when it appears, and no deletion is queued when it goes.
  const copy = walletAccount({ id: 'acct:999', number: '999', master: false });
  saveWalletAccounts(mcId, [walletAccount(), dollars, copy]);
  expect(newEntries()).toEqual(['account upsert', 'account upsert', 'bank upsert']);
  saveWalletAccounts(mcId, [walletAccount()]);
  expect(newEntries()).toEqual(['account delete']);

  // The same card listed twice makes one entry, and the one with the id 'card:9001' makes none.
  saveWalletCards(mcId, [walletCard(), walletCard(), walletCard({ id: 'card:9001', shortNumber: '9001' })]);
  expect(newEntries()).toEqual(['card upsert']);
  saveCardBalance(mcId, 71, { amount: 40, currency: 'EUR' });
  expect(outboxRows('card')[1]?.state).toMatchObject({ card_id: '71', balance: { amount: 40 } });
  answerBatch();
  saveWalletCards(mcId, []);
  expect(newEntries()).toEqual(['card delete']);
});

test('colleagues hear that a bank’s main account was closed, and of what the bank brings after that', async () => {
  const { mcId } = await startBank();
  setConnectionUid(mcId, CONNECTION_UID);
  const dollars = walletAccount({ id: 2, number: '40012346', currency: 'USD', master: false });
  saveWalletAccounts(mcId, [walletAccount(), dollars]);
  newEntries();
  const [shared] = outboxRows('bank');
  logOf(COMPANY_UID).receive('bank', shared?.object ?? '', shared?.state);
  saveWalletAccounts(mcId, [dollars]);
  // Only the account is deleted. The bank keeps its id and its entry, so the transaction below can
  // still name it, and a new main account does not bring a second bank entry.
  expect(newEntries()).toEqual(['account delete']);
  upsertTransactions(mcId, [bankTransaction()]);
  expect(newEntries()).toEqual(['txn upsert']);
  saveWalletAccounts(mcId, [dollars, walletAccount({ id: 3, number: '40012347' })]);
  expect(newEntries()).toEqual(['account upsert']);
});

test('of two ids of a bank the log’s newest counts on every Mac, whichever it heard of first', async () => {
  const { mcId } = await startBank();
  setConnectionUid(mcId, CONNECTION_UID);
  const state = { connection_uid: CONNECTION_UID, bank_kind: 'tolvik', label: 'Aurelia' };
  // This Mac’s own word was taken before it had read what stood there already.
  logOf(COMPANY_UID).receive('bank', 'qz:bank:newer', state, { seq: 9 });
  logOf(COMPANY_UID).receive('bank', 'qz:bank:older', state, { seq: 2 });
  expect(bankQzidOf(mcId)).toBe('qz:bank:newer');
});
