/*
 * Checks what entries received from the sync log do to the bank rows, accounts, cards and
 * categories stored on this Mac. Each test starts a company of its own, feeds it entries through
 * `receive`, with null as the state of a removed one, and then reads the ledger, the outbox or the
 * answers given to the pages. Much depends on who reads the bank: the tests switch that through
 * the lease state or a hook, and the same entry is then stored or held back. Where work goes on in
 * the background, a test waits for it before it looks.
 */
import { expect, test } from 'vitest';
import { bankAnswered } from '#core/bank/entity/answered';
import { recordLeaseState } from '#core/bank/lease/state';
import { backgroundIdle } from '#core/base/background';
import { listLinksForTransfer } from '#core/documents/links/lists';
import { balanceAtEndOf } from '#core/ledger/past-balances';
import { countStored, getStoredOne } from '#core/ledger/transaction-lists';
import { categoryOf, keyOf, upsertTransactions } from '#core/ledger/transactions';
import {
  cardsWithBalances,
  loadWalletAccounts,
  onReadsBankHere,
  readsBankHere,
  saveWalletAccounts,
} from '#core/ledger/wallets';
import { listNotes } from '#core/reconcile/notes';
import { listLost } from '#core/sharing/lost-changes';
import { categoryQzid } from '#core/sharing/program-ids';
import { recordAlias } from '#core/store/companies/aliases';
import { addBankConnection } from '#core/store/companies/connections';
import { accountForConnection } from '#core/store/companies/placing';
import { db, sql } from '#core/store/db';
import { remove } from '#core/store/remove-client';
import { jsonSetting } from '#core/store/settings';
import { installBankHooks } from '#core/sync/bank-entries';
import { bankTransaction, walletAccount, walletCard } from '#testing/fixtures/bank-records';
import { CONNECTION_UID, startWithLog } from '#testing/fixtures/log';
import { COMPANY_UID, column, insertRow } from '#testing/fixtures/store';
import { answerBatch, outboxRows, signBatch } from '#testing/outbox';

const BANK = { connection_uid: CONNECTION_UID };
/**
 * A choice and its clearing must name the same object to meet, so the tests take the id from here.
 */
const CHOICE = categoryQzid(COMPANY_UID, 't-1');
/**
 * Fields replace whole values at the top level: a test that passes `data` gives the complete bank
 * row, not a change to the default one.
 */
const txn = (fields = {}) => ({ ...BANK, transfer_id: 't-1', data: bankTransaction(), ...fields });

// The person's choice arrives before the row exists, so it has to be remembered and then win over
// the category inside the row.
test("a person's category outlasts the one that travels with the row, whichever comes first", async () => {
  const { mcId, receive } = await startWithLog();
  receive('rec.category', CHOICE, { transfer_id: 't-1', category: 'Crew' });
  receive('txn', 'qz:txn:1', txn({ category: 'Fuel', category_source: 'ai' }));
  expect(categoryOf(mcId, 't-1')).toEqual({ category: 'Crew', source: 'manual' });
  receive('rec.category', CHOICE, null);
  // Clearing the choice leaves the row without a category; the "Fuel" that came with the row
  // earlier does not return.
  expect(categoryOf(mcId, 't-1')).toEqual({ category: null, source: null });
  receive('txn', 'qz:txn:1', txn({ category: 'Fuel', category_source: 'manual' }));
  // A category that travels with the row counts as the network's even where the row calls it
  // manual. Only a choice entry makes it manual here.
  expect(categoryOf(mcId, 't-1')).toEqual({ category: 'Fuel', source: 'network' });
});

/** A company with the row `t-1`, whose category a colleague and a person here both choose. */
async function startChoosing() {
  const { core, mcId, receive } = await startWithLog();
  receive('txn', 'qz:txn:1', txn());
  return {
    receive,
    theirs: (category: string) => receive('rec.category', CHOICE, { transfer_id: 't-1', category }),
    ours: (category: string | null) => core.bridge.bankSetCategory(mcId, 't-1', category),
    // Reads only manual categories, so one that merely came with the row shows as null.
    shown: () => column("SELECT category FROM bank_transactions WHERE category_source = 'manual'")[0] ?? null,
  };
}

// The null case clears the category instead of choosing another, and has to give way in the same
// manner.
test.each(['Insurance', null])('a choice of %s gives way to one that was made first, and stays so', async (choice) => {
  const { receive, theirs, ours, shown } = await startChoosing();
  await ours('Other');
  // Signed while "Other" is the only choice, so this batch stands for a request still under way
  // when the person chooses again.
  const late = signBatch();
  await ours(choice);
  theirs('FX');
  expect(shown()).toBe('FX');
  // "Insurance" is listed as a wish that was lost. A clearing that lost leaves nothing to list.
  expect(listLost().map(({ wished }) => wished?.category)).toEqual(choice ? [choice] : []);

  // Neither the late answer to the first batch, nor the answer to what followed, nor the row
  // coming again may bring back a choice that has lost.
  answerBatch({ status: 'stale' }, late);
  answerBatch();
  receive('txn', 'qz:txn:1', txn());
  expect(shown()).toBe('FX');
});

// The same word is chosen twice on purpose. The first "Insurance" was made without knowledge of
// "FX" and goes stale; the second was made with "FX" in view, so it is queued anew at rev 2 and
// not dropped as a repeat.
test("a choice made in sight of a colleague's outranks it, even in place of one that still waits", async () => {
  const { theirs, ours } = await startChoosing();
  await ours('Insurance');
  theirs('FX');
  await ours('Insurance');
  expect(outboxRows('rec.category')).toMatchObject([
    { status: 'stale' },
    { status: 'queued', rev: 2, state: { category: 'Insurance' } },
  ]);
});

// The colleague's clearing arrives at rev 2 while the choice here still waits. With no other value
// to give way to, the choice stays and is raised to rev 3, so that it follows the clearing.
test('a choice stands where a colleague had chosen and cleared it again meanwhile', async () => {
  const { receive, ours, shown } = await startChoosing();
  await ours('Insurance');
  receive('rec.category', CHOICE, null, { rev: 2 });
  expect(shown()).toBe('Insurance');
  expect(outboxRows('rec.category')).toMatchObject([{ status: 'queued', rev: 3 }]);
});

// While the lease is held here, the log's rows and accounts are held back, which the count of 0
// shows. They must not be lost, as nobody sends them again after the takeover.
test('what the new holder wrote before this Mac heard of the takeover is taken then', async () => {
  const { mcId, receive } = await startWithLog();
  recordLeaseState(mcId, { status: 'held', safeguard: 'network' });
  receive('txn', 'qz:txn:1', txn());
  receive('txn', 'qz:txn:1', txn({ data: bankTransaction({ amount: -7 }) }));
  receive('account', 'qz:account:1', { ...BANK, account: walletAccount() });
  expect(countStored(mcId)).toBe(0);

  recordLeaseState(mcId, { status: 'held-elsewhere', safeguard: 'network' });
  // Both versions of the row waited, and the later one, with -7, is what ends up stored.
  expect(getStoredOne(mcId, 't-1')).toMatchObject({ amount: -7 });
  expect(loadWalletAccounts(mcId)).toHaveLength(1);
  // Rows taken from the log must not be queued for sending as if this Mac had read them.
  expect(outboxRows()).toEqual([]);
});

// The copy begins with a lease that counts as held, so the row is held back at first. The restart
// must notice that the lease is another computer's and then take the row.
test('a copied folder takes from the log what the first computer has read since', async () => {
  const { core, mcId, receive } = await startWithLog();
  recordLeaseState(mcId, { status: 'held', safeguard: 'network' });
  receive('txn', 'qz:txn:1', txn());
  // Puts another device's name in the stored lease, as a folder copied from that computer would
  // have it.
  jsonSetting(`bank-lease:${mcId}`).set({ lease_id: 'the first one’s', device_id: 'the first computer' });
  await core.restart();
  expect([countStored(mcId), readsBankHere(mcId)]).toEqual([1, false]);
});

test('an account that a colleague’s login lacked, and that was found again here, outlasts giving up the bank', async () => {
  const { mcId, receive } = await startWithLog();
  installBankHooks();
  recordLeaseState(mcId, { status: 'held', safeguard: 'network' });
  saveWalletAccounts(mcId, [walletAccount()]);
  // The object's id is made on this Mac, so it is read from the outbox. The default makes the test
  // fail at once if nothing was queued.
  const [{ object } = expect.unreachable()] = outboxRows('account');
  answerBatch();
  receive('account', object, null);
  // The second save is the bank naming the account again after the colleague's delete. Without it,
  // the delete would be the latest word when the lease is released.
  saveWalletAccounts(mcId, [walletAccount()]);
  recordLeaseState(mcId, { status: 'released', safeguard: 'network' });
  await backgroundIdle();
  expect(loadWalletAccounts(mcId)).toHaveLength(1);
});

// The time shown has to be the entry's `as_of`, not the moment when the entry arrived on this Mac.
test('a balance that another Mac read is shown as the network’s copy, of the time when the bank gave it', async () => {
  const { mcId, receive } = await startWithLog();
  const at = '2026-06-15T10:00:00.000Z';
  receive('account', 'qz:account:1', { ...BANK, account: walletAccount(), as_of: at });
  expect(bankAnswered(mcId)).toEqual({ at, here: false, network: true });
});

test('a past day keeps its balance, whichever of a balance and its movement comes first', async () => {
  const { mcId, receive } = await startWithLog();
  const account = (amount: number) => {
    // The settled figure is the fixed point: 500 at the end of March, less 100 in May, makes 400
    // at the end of May.
    const settled = { day: '2026-03-31', amount: 500 };
    receive('account', 'qz:account:1', { ...BANK, account: walletAccount({ amount, settled }) });
  };
  const row = (id: string, date: string, amount: number) => {
    receive('txn', `qz:txn:${id}`, { ...BANK, transfer_id: id, data: bankTransaction({ id, date, amount }) });
  };
  const endOfMay = () => {
    const [known = expect.unreachable()] = loadWalletAccounts(mcId) ?? [];
    return balanceAtEndOf(mcId, known, '2026-05-31');
  };
  row('may', '2026-05-20', -100);
  account(400);
  expect(endOfMay()).toBe(400);
  // The new balance comes before the sale that explains it. Counting back from today's figure
  // would now give 50,400 for the end of May.
  account(50_400);
  expect(endOfMay()).toBe(400);
  row('sale', '2026-06-14', 50_000);
  // With both June rows known, counting back would give 50,400 - 50,000 + 900 = 1,300, as the
  // balance does not yet contain the fuel. The settled figure still leads to 400.
  row('fuel', '2026-06-15', -900);
  expect(endOfMay()).toBe(400);
});

test('a row of the new holder that cannot be stored holds up no other', async () => {
  const { mcId, receive } = await startWithLog();
  recordLeaseState(mcId, { status: 'held', safeguard: 'network' });
  receive('txn', 'qz:txn:1', txn());
  receive('account', 'qz:account:1', { ...BANK, account: walletAccount() });
  // Makes every insert of a bank row fail, while accounts can still be stored.
  db().exec("CREATE TRIGGER refuse BEFORE INSERT ON bank_transactions BEGIN SELECT RAISE(ABORT, 'refused'); END");

  recordLeaseState(mcId, { status: 'held-elsewhere', safeguard: 'network' });
  expect([countStored(mcId), loadWalletAccounts(mcId)?.length]).toEqual([0, 1]);

  db().exec('DROP TRIGGER refuse');
  // The refused row was kept, so the next change of the lease tries it again, and this time it is
  // stored.
  recordLeaseState(mcId, { status: 'released', safeguard: 'network' });
  expect(countStored(mcId)).toBe(1);
});

test('a Mac that reads the bank takes only categories', async () => {
  const { mcId, receive } = await startWithLog();
  upsertTransactions(mcId, [bankTransaction()]);
  receive('account', 'qz:account:1', { ...BANK, account: walletAccount() });
  // Set only after the first account entry, so that one account is listed before this Mac counts
  // as the bank's reader.
  onReadsBankHere(() => true);
  const { result } = receive('txn', 'qz:txn:1', txn({ data: bankTransaction({ amount: -1 }), category: 'Fuel' }));
  expect(result.note).toBe('the bank is read on this Mac — its rows are the truth here');
  // The entry is taken in part: the amount stays at the bank's -100 and not the entry's -1, while
  // the category comes through.
  expect(getStoredOne(mcId, 't-1')).toMatchObject({ amount: -100, category: 'Fuel' });
  // A delete from the log is answered with a note and leaves the account listed.
  expect(receive('account', 'qz:account:1', null).result.note).toMatch(/its own list is the truth here/);
  expect(loadWalletAccounts(mcId)).toHaveLength(1);
});

// The entry names the bank by the retired uid, in its connection and again as the prefix of its
// transfer id. The alias leads to the second bank, and the row is stored under its key without the
// prefix.
test("a second bank's row is found by a retired uid and keeps the key that it has at its source", async () => {
  const { mcId, receive } = await startWithLog();
  const [kept, retired] = [`bc_${'b'.repeat(24)}`, `bc_${'c'.repeat(24)}`];
  const second = addBankConnection(mcId, 'wise', kept).id;
  // Without an id from the bank, the row's key is worked out from its contents by `keyOf`.
  const data = bankTransaction({ id: null });
  const state = { connection_uid: retired, transfer_id: `${retired}:${keyOf(data)}`, data };
  recordAlias(COMPANY_UID, retired, kept, 'same bank');
  receive('txn', 'qz:txn:1', state);
  receive('txn', 'qz:txn:1', state, { op: 'delete' });
  // The delete leaves the row in place and marks it with the time when it went.
  expect(getStoredOne(second, keyOf(data))?.bankGone).toBe('2026-06-15T10:00:00Z');
  // An uid that no alias explains gets a note, and its row must not fall to the primary, whose
  // count stays 0.
  expect(receive('txn', 'qz:txn:2', txn({ connection_uid: 'bc_unknown' })).result.note).toMatch(/no bank here/);
  expect(countStored(mcId)).toBe(0);
});

// Row, document and note all arrive before their bank exists here and name the row with the uid as
// prefix. Once the bank has its place, all three must be found under plain `t-1`.
test("a colleague's new bank has its first rows, with their documents and notes, once it has a place here", async () => {
  const { mcId, receive } = await startWithLog();
  const added = `bc_${'b'.repeat(24)}`;
  receive('txn', 'qz:txn:1', txn({ connection_uid: added, transfer_id: `${added}:t-1` }));
  receive('doc', `qz:doc:${'ab'.repeat(32)}`, { links: [{ transfer_id: `${added}:t-1` }] });
  receive('rec.note', 'qz:rec:note', { transfer_id: `${added}:t-1`, body: 'Fuel in Antibes' });
  const id = accountForConnection(mcId, { connection_uid: added, bank_kind: 'wise' });
  await backgroundIdle();
  expect(getStoredOne(id, 't-1')).toMatchObject({ amount: -100 });
  expect(listLinksForTransfer(id, 't-1')).toHaveLength(1);
  expect(listNotes(id, 't-1')).toMatchObject([{ body: 'Fuel in Antibes' }]);
  expect(column('SELECT object FROM entries_outbox')).toEqual([]);

  // An earlier version left the link that had waited for the bank beside the one to its row.
  const [invoice_id] = column('SELECT id FROM parsed_invoices');
  insertRow('document_links', { managed_client_id: mcId, invoice_id: Number(invoice_id), transfer_id: `${added}:t-1` });
  const linked = () =>
    column('SELECT transfer_id FROM document_links UNION ALL SELECT linked_transfer_id FROM parsed_invoices');
  remove(id);
  // Removing the bank turns the links back to the prefixed id, so they can wait for it again, and
  // the two links become one.
  expect(linked()).toEqual([`${added}:t-1`, `${added}:t-1`]);
  // The link waits with the primary, which can go as well.
  const next = addBankConnection(mcId, 'revolut').id;
  sql('UPDATE parsed_invoices SET managed_client_id = ?').run(next);
  remove(mcId);
  expect(linked()).toEqual([`${added}:t-1`, `${added}:t-1`]);
});

// The amount's sign does not decide here: -12.5 of type `Cr` becomes 12.5 incoming. The card's
// last four digits come out of the wallet id.
test("a row in the older form is rebuilt, but never replaces the bank's own", async () => {
  const { mcId, receive } = await startWithLog();
  const older = {
    ...BANK,
    external_ref: 't-1',
    amount: -12.5,
    type: 'Cr',
    currency: 'EUR',
    app_wallet_id: 'card:4417',
  };
  receive('txn', 'qz:txn:1', older);
  expect(getStoredOne(mcId, 't-1')).toMatchObject({ amount: 12.5, typeLabel: 'Incoming', cardLast4: '4417' });
  receive('txn', 'qz:txn:1', txn());
  // Once the bank's own row is stored, the older form can still bring a category, but its amount
  // is passed over.
  expect(receive('txn', 'qz:txn:1', { ...older, category: 'Fuel' }).result.note).toMatch(/own row is kept/);
  expect(getStoredOne(mcId, 't-1')).toMatchObject({ amount: -100, category: 'Fuel' });
});

test('accounts follow their entries: a pocket, a new id, a delete', async () => {
  const { mcId, receive } = await startWithLog();
  const ids = () => loadWalletAccounts(mcId)?.map(({ id }) => id);
  const list = (object: string, fields = {}) => receive('account', object, { ...BANK, account: walletAccount(fields) });
  list('qz:account:1');
  list('qz:account:pocket', { id: 2 });
  expect(ids()).toEqual([1, 2]);
  // The same entry now names account 3, so account 1 goes: an entry stands for one account at a
  // time.
  list('qz:account:1', { id: 3, number: '5000' });
  // Two entries now list account 3. Deleting one must leave it, and only the delete of the second
  // takes it away.
  list('qz:account:renamed', { id: 3, number: '5000' });
  expect(ids()).toEqual([2, 3]);
  expect(receive('account', 'qz:account:1', null).result.note).toMatch(/still listed/);
  receive('account', 'qz:account:renamed', null);
  expect(ids()).toEqual([2]);
});

test("an older account entry counts only with the bank's own, newer figure", async () => {
  const { mcId, receive } = await startWithLog();
  const older = (fields: object) =>
    receive('account', 'qz:account:1', { ...BANK, app_wallet_id: 'acct:40012345', currency: 'eur', ...fields }).result;
  // A balance that was summed up and one that belongs to a card are both refused, and the list
  // stays null, not empty.
  expect(older({ bank_balance: 1, balance_source: 'computed' }).note).toMatch(/summed from transactions/);
  expect(older({ bank_balance: 1, is_card: true }).note).toMatch(/a card the old app listed/);
  expect(loadWalletAccounts(mcId)).toBeNull();
  older({ bank_balance: 2, balance_as_of: '2026-06-02' });
  older({ bank_balance: 4, balance_as_of: '2026-06-04' });
  // Arrives last but is a day older than the figure of 4 June, so 4 remains the balance.
  older({ bank_balance: 3, balance_as_of: '2026-06-03' });
  expect(loadWalletAccounts(mcId)).toMatchObject([{ id: 'acct:40012345', name: '40012345 - EUR', amount: 4 }]);
});

test('a card comes with its balance and goes with its delete', async () => {
  const { mcId, receive } = await startWithLog();
  const state = { ...BANK, card_id: '71', balance: { amount: 40, currency: 'EUR' } };
  // A balance alone does not make a card: without the card's own data the entry is refused.
  expect(receive('card', 'qz:card:71', state).result.note).toMatch(/no card in the entry/);
  receive('card', 'qz:card:71', { ...state, card: walletCard() });
  expect(cardsWithBalances(mcId)).toMatchObject([{ shortNumber: '4417', balance: 40 }]);
  receive('card', 'qz:card:71', null);
  expect(cardsWithBalances(mcId)).toEqual([]);
});

test('whatever an entry holds, only well-typed values reach the ledger and the pages', async () => {
  const { core, mcId, receive } = await startWithLog();
  // Parsed from text because `__proto__` in an object literal would set the prototype, while
  // `JSON.parse` makes it an ordinary property, as a received entry would have it.
  const junk = JSON.parse(
    '{"__proto__": {}, "fee": {"__proto__": {}}, "documents": [null], "name": {}, "amount": "x"}',
  );
  const numbers = { narrative: 1, partnerName: 2, currency: 3, partnerCountryCode: 4 };
  // The junk is spread after the valid fixture, so it replaces the good values and leaves the rest
  // of the record valid.
  receive('txn', 'qz:txn:1', txn({ data: { ...bankTransaction(), ...junk, ...numbers } }));
  receive('account', 'qz:account:1', { ...BANK, account: { ...walletAccount(), ...junk } });
  receive('card', 'qz:card:1', { ...BANK, card: { ...walletCard(), ...junk } });
  receive('doc', `qz:doc:${'ab'.repeat(32)}`, { ...junk, vendor: { name: 5 }, total: 'x' });

  const { bridge } = core;
  // Each field has its own empty value: null for most texts, an empty string for the currency and
  // 0 for the amount. An invoice's total becomes null instead.
  const emptied = { narrative: null, partnerName: null, currency: '', partnerCountryCode: null, amount: 0 };
  expect((await bridge.bankStoredTransactions(mcId, {})).transfers).toMatchObject([emptied]);
  expect(await bridge.bankStoredAccounts(mcId)).toMatchObject([{ name: '', amount: 0 }]);
  expect(await bridge.bankStoredCards(mcId)).toMatchObject([{ name: '' }]);
  expect(await bridge.invoiceList(mcId)).toMatchObject([{ vendor: { name: null }, total: null }]);
});
