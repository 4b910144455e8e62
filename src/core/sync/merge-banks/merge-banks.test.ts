/*
 * Runs the search for duplicate banks and their merge against an offline core, and checks the
 * result in the stored rows. Each test builds its clients with `bank`, adds the rows that should
 * collide, and calls the repair directly or through a launch. Merging is synchronous, but the
 * follow-up and the signals after a renamed uid are deferred, so tests that depend on those settle
 * the clock first. Which client stays follows from sign-in, primary, number of transactions and
 * then the lower id, so the order in which banks are made matters.
 */
import { existsSync } from 'node:fs';
import { beforeEach, expect, test } from 'vitest';
import { userDataPath, writeFileAtomic } from '#core/base/files';
import { linkDocument } from '#core/documents/links';
import { documentRow } from '#core/documents/rows';
import { allocationOf, recomputeAllAllocations } from '#core/ledger/allocations';
import { setSyncState } from '#core/ledger/history-state';
import { countStored, getStoredOne } from '#core/ledger/transaction-lists';
import { setCategory, upsertTransactions } from '#core/ledger/transactions';
import { loadWalletAccounts, onReadsBankHere, saveWalletAccounts } from '#core/ledger/wallets';
import { lite } from '#core/store/companies';
import { canonicalUid, recordAlias } from '#core/store/companies/aliases';
import { isDisconnected, markDisconnected } from '#core/store/companies/disconnected';
import { db } from '#core/store/db';
import * as managed from '#core/store/managed-clients';
import { loadConnectorSecrets, saveConnectorSecrets } from '#core/store/secret-files';
import { textSetting } from '#core/store/settings';
import { range } from '#shared/collections';
import { MINUTE_MS } from '#shared/days';
import { parseJson, records, text } from '#shared/values';
import { type OfflineCore, startOfflineCore } from '#testing/core';
import { bankTransaction, walletAccount } from '#testing/fixtures/bank-records';
import { addDocument } from '#testing/fixtures/documents';
import { addBank, COMPANY_UID, column, insertRow } from '#testing/fixtures/store';
import { startNetworkSync } from '../pass';
import { findDuplicateBanks } from './find';
import { adoptRetiredConnectionIds, repairDuplicateBanks } from './index';

let core: OfflineCore;

// Several tests count all clients or read whole tables, so rows left by an earlier test would
// break them.
beforeEach(async () => {
  core = await startOfflineCore();
});

/**
 * The uids sort by their digit, so `uid('a')` becomes canonical over `uid('b')` when no alias,
 * network record or blank bank decides.
 */
const uid = (digit: string) => `bc_${digit.repeat(24)}`;

/**
 * What is left out is not stored: `{}` gives a client without accounts or transactions, which can
 * pass for a placeholder.
 */
interface Bank {
  number?: string;
  ids?: (string | number)[];
  kind?: string;
  conn?: string;
}

function bank({ number, ids = [], kind, conn }: Bank): number {
  const id = addBank('Aurora', { bank_kind: kind });
  if (number) saveWalletAccounts(id, [walletAccount({ number })]);
  if (conn) managed.setConnectionUid(id, conn);
  const txns = ids.map((each) => bankTransaction({ id: each }));
  upsertTransactions(id, txns);
  return id;
}

// Numbers are compared in normalized form and need six characters, so 12345 proves nothing, and
// 123456 fails only because the kinds differ. Three shared ids out of four are enough, but three
// out of seven are not, nor are two out of two. A placeholder needs exactly one real bank of its
// kind; with two it could stand for either.
test.each<[Bank[], string | undefined]>([
  [[{ number: 'MT84 MALT 0110' }, { number: 'mt84malt0110' }], 'the same bank account numbers'],
  [[{ number: '12345' }, { number: '12345' }], undefined],
  [[{ number: '123456' }, { number: '123456', kind: 'wise' }], undefined],
  [[{ ids: [0, 1, 2, 'a'] }, { ids: range(40) }], 'the same bank transactions'],
  [[{ ids: [0, 1, 2, 'a', 'b', 'c', 'd'] }, { ids: range(40) }], undefined],
  [[{ ids: [0, 1] }, { ids: [0, 1] }], undefined],
  [[{}, { ids: [0] }], 'an empty placeholder of the same bank'],
  [[{}, { ids: [0] }, { ids: [1] }], undefined],
])('case %# is one bank because of: %j', (banks, reason) => {
  for (const each of banks) bank(each);
  expect(findDuplicateBanks()[0]?.reason).toBe(reason);
});

test('transfers from one own account to the other do not make their banks one', () => {
  const reserve = bank({ number: 'MT84MALT0220' });
  const main = bank({ number: 'MT84MALT0110', ids: range(9) });
  // Ids 0 to 3 exist on both sides, more than the three shared ids that make one bank in the table
  // above. What has to keep the two apart is the content of the transfers, here the amount.
  upsertTransactions(
    reserve,
    range(4).map((id) => bankTransaction({ id, amount: 100 })),
  );
  expect(repairDuplicateBanks()).toEqual([]);
  expect([countStored(main), countStored(reserve)]).toEqual([9, 4]);
});

// The first client stays although it has three transactions against four, since sign-in and
// primary count before the number. Its uid does not stay: `uid('a')` sorts first, so the dropped
// client is the canonical side and its copies win wherever that rule applies.
test('a merge keeps every row or logs it, and the canonical side’s copies stand', () => {
  const keep = bank({ ids: [1, 2, 3], conn: uid('b') });
  const drop = bank({ ids: [1, 2, 3, 4], conn: uid('a') });
  managed.update(drop, { legal_name: 'Aurora Ltd' });
  // The narrative is no derived column, so this difference puts one transaction in the log. The
  // category set on transaction 2 is derived and adds no second entry.
  upsertTransactions(drop, [bankTransaction({ id: 1, narrative: 'Fuel' })]);
  setCategory(drop, '2', 'Insurance', 'manual');
  // Equal bytes make the two one document. The dropped client's copy is the keeper because its
  // side is canonical.
  const [loser, keeper] = [addDocument(keep, { bytes: 'same' }), addDocument(drop, { bytes: 'same' })];
  // Both documents are linked to transaction 3, so the loser's link cannot be repointed and is set
  // aside. The role that remains shows whose link stood.
  linkDocument(loser, '3', { role: 'receipt' });
  linkDocument(keeper, '3');
  insertRow('outgoing_payments', { managed_client_id: keep, source_invoice_id: loser, amount: 1, currency: 'EUR' });
  for (const mcId of [keep, drop]) {
    textSetting(`wallet_layout:${mcId}`).set(`of ${mcId}`);
    // The two rows match in transfer, link type and attachment and differ in nothing that counts,
    // so one goes without an entry in the log.
    insertRow('transaction_links', {
      managed_client_id: mcId,
      transfer_id: '1',
      link_type: 'bank',
      bank_attachment_id: '9',
    });
  }
  // The client's id also stands inside JSON text, where an update of the managed_client_id column
  // alone would not reach it.
  const body = JSON.stringify({ toMc: drop });
  insertRow('records', { record_id: 'r', managed_client_id: drop, kind: 'note', body, client_created_at: '2026' });

  // The uid is given in capitals to show that it is normalized before the companies are filtered.
  const [merged] = repairDuplicateBanks(COMPANY_UID.toUpperCase());
  expect(merged?.pair).toMatchObject({ keep, drop, canonical: uid('a'), retired: uid('b') });
  expect(existsSync(merged?.backup ?? '')).toBe(true);
  expect(managed.list()).toMatchObject([{ id: keep, connection_uid: uid('a'), legal_name: 'Aurora Ltd' }]);
  expect(canonicalUid(COMPANY_UID, uid('b'))).toBe(uid('a'));
  expect([countStored(keep), countStored(keep, { category: 'Insurance' })]).toEqual([4, 1]);
  expect(column('SELECT source_invoice_id FROM outgoing_payments')).toEqual([keeper]);
  expect(column('SELECT role FROM document_links WHERE invoice_id = ?', keeper)).toEqual(['invoice']);
  expect(column('SELECT managed_client_id FROM transaction_links')).toEqual([keep]);
  expect(column('SELECT body FROM records')).toEqual([JSON.stringify({ toMc: keep })]);
  expect(textSetting(`wallet_layout:${keep}`).get()).toBe(`of ${drop}`);
  // Only rows that differed are logged, so transaction_links is absent although it had twins.
  const setAside = records(parseJson(text(column('SELECT set_aside FROM bank_merge_log')[0])));
  expect(setAside.map(({ table }) => table)).toEqual([
    'bank_transactions',
    'parsed_invoices',
    'document_links',
    'settings',
  ]);
});

// Pairs are searched again after each merge, so the third copy is found in the second round. The
// backup is written once and its path is handed to both merges.
test('three copies become one in a run, under one safety copy', () => {
  for (const _ of range(3)) bank({ ids: range(3) });
  const [first, second] = repairDuplicateBanks();
  expect([lite().length, second?.backup]).toEqual([1, first?.backup]);
});

// A file where the backups folder belongs makes the safety copy fail before any merge starts.
// Without the log table the merge itself throws, and the counts of 3 and 4 show that nothing of it
// was left behind.
test.each([
  ['backup failed, nothing merged', () => writeFileAtomic(userDataPath('backups'), 'a file in the way')],
  ['repair stopped', () => db().exec('DROP TABLE bank_merge_log')],
])('nothing changes when the log says "%s"', (words, sabotage) => {
  const banks = [bank({ ids: range(3) }), bank({ ids: range(4) })];
  sabotage();
  expect(repairDuplicateBanks()).toEqual([]);
  expect(banks.map((id) => countStored(id))).toEqual([3, 4]);
  expect(core.logText()).toContain(words);
});

// Both uids are aliases of `uid('a')`. The first client takes it, and the second is passed over
// because it is then held. The two now share a canonical uid, which makes them a pair for the
// merge.
test('a retired uid is replaced, unless another bank of the company holds the canonical one', () => {
  for (const digit of 'bc') {
    bank({ conn: uid(digit) });
    recordAlias(COMPANY_UID, uid(digit), uid('a'), 'test');
  }
  expect(adoptRetiredConnectionIds()).toBe(1);
  expect(findDuplicateBanks()).toMatchObject([{ canonical: uid('a'), retired: uid('c') }]);
});

// The note is stored under the wrong client, with the canonical uid in front of its transaction
// id. Once the second client takes that uid, the deferred bankPlaced signal brings the note over
// and leaves the bare id, so the clock has to settle before the check.
test('a note that came under the canonical uid finds the bank once that has it', async () => {
  const [first, second] = [bank({ conn: uid('c') }), bank({ ids: ['t1'], conn: uid('b') })];
  insertRow('transaction_notes', {
    note_id: 'n',
    managed_client_id: first,
    transfer_id: `${uid('a')}:t1`,
    body: 'Yard',
  });
  recordAlias(COMPANY_UID, uid('b'), uid('a'), 'test');
  adoptRetiredConnectionIds();
  await core.clock.settle();
  expect(column('SELECT managed_client_id || transfer_id FROM transaction_notes')).toEqual([`${second}t1`]);
});

test('a bank that was connected twice is one after a launch', async () => {
  for (const _ of range(2)) bank({ ids: range(3) });
  startNetworkSync();
  await core.clock.settle();
  expect(lite()).toHaveLength(1);
  // The -1 is the value of EVERY_COMPANY, which the follow-up sends after a merge.
  expect(core.events('recordsChanged')).toContainEqual([-1, 'account_profile']);
});

// With equal transactions the first client stays, but the rule for transactions looks at the rows
// and not at who stays. The clock moves a minute between the writes so that the dropped client's
// copy is clearly the later.
test('when the dropped client’s copy of a row is the newer, the kept client’s is the one set aside', async () => {
  const [keep, drop] = [bank({ ids: range(3) }), bank({ ids: range(3) })];
  upsertTransactions(keep, [bankTransaction({ id: 0, narrative: 'Older' })]);
  await core.clock.jump(MINUTE_MS);
  upsertTransactions(drop, [bankTransaction({ id: 0, narrative: 'Newer' })]);
  repairDuplicateBanks();
  expect(getStoredOne(keep, 0)?.narrative).toBe('Newer');
  expect(column('SELECT set_aside FROM bank_merge_log')).toEqual([expect.stringContaining('Older')]);
});

// The row that stands combines both copies: the record comes from the kept client, the manually
// set category from the newer one.
test('the bank’s own record stands against a newer one that was rebuilt from columns', async () => {
  const [keep, drop] = [bank({ ids: range(3) }), bank({ ids: range(3) })];
  await core.clock.jump(MINUTE_MS);
  upsertTransactions(drop, [bankTransaction({ id: 0, cardLast4: null, restoredFromColumns: true })]);
  setCategory(drop, '0', 'Insurance', 'manual');
  repairDuplicateBanks();
  expect(getStoredOne(keep, 0)?.restoredFromColumns).toBeUndefined();
  expect(getStoredOne(keep, 0)?.category).toBe('Insurance');
});

test('the bank’s own accounts stand against newer copies from the network', async () => {
  const [keep, drop] = [bank({ number: 'MT84MALT0110' }), bank({})];
  // Where the bank is read here, the network's copies are hidden from the list. Had the newer
  // network copy won, the kept client would show no account at all.
  onReadsBankHere(() => true);
  await core.clock.jump(MINUTE_MS);
  saveWalletAccounts(drop, [walletAccount({ id: 'acct:MT84MALT0110', number: 'MT84MALT0110' })]);
  expect(repairDuplicateBanks()).toHaveLength(1);
  expect(loadWalletAccounts(keep)).toHaveLength(1);
});

// Both have a sync state and so count as signed in, which means the new secrets give the second no
// lead. The old client stays, and has to take over the other's token and lose its disconnected
// mark.
test('a bank that was disconnected and added again stays connected', () => {
  const [old, again] = [bank({ ids: range(4), kind: 'wise' }), bank({ ids: range(3), kind: 'wise' })];
  for (const each of [old, again]) setSyncState(each, 3);
  markDisconnected(old);
  saveConnectorSecrets(again, { token: 'new' });
  expect(repairDuplicateBanks()[0]?.pair).toMatchObject({ keep: old, drop: again });
  expect(loadConnectorSecrets(old)).toMatchObject({ token: 'new' });
  expect(isDisconnected(old)).toBe(false);
});

test('a bank that is added again goes on with the login that it answered last, before its history is read', () => {
  const [old, again] = [bank({ ids: range(4), kind: 'revolut' }), bank({ kind: 'revolut' })];
  // The second client's accounts were read a day later, so its login is the one that answered
  // last, although only the first has a sync state. Each token is its client's id, which shows
  // whose login was taken.
  const answered = { [old]: '2026-06-14T10:00:00.000Z', [again]: '2026-06-15T10:00:00.000Z' };
  for (const id of [old, again]) {
    saveWalletAccounts(id, [walletAccount({ readAt: answered[id] })]);
    saveConnectorSecrets(id, { token: id });
  }
  setSyncState(old, 4);
  expect(repairDuplicateBanks()[0]?.pair).toMatchObject({ keep: old, drop: again });
  expect(loadConnectorSecrets(old)).toMatchObject({ token: again });
});

test('a document keeps the file that only one copy had, and a payslip its month', () => {
  const [keep, drop] = [bank({ ids: range(3) }), bank({ ids: range(3) })];
  // Without a file hash the two can match only by external_ref. The kept copy lacks the file and
  // the vendor, and has to get both from the one that goes.
  const missing = { file_path: '', file_hash: null, vendor_name: null, vision_parsed_at: null } as const;
  const kept = addDocument(keep, { external_ref: 'same', ...missing });
  const { file_path } = documentRow(addDocument(drop, { external_ref: 'same' })) ?? {};
  const may = { period: '2026-05' };
  const run = insertRow('payroll_runs', { managed_client_id: keep, ...may });
  const run_id = insertRow('payroll_runs', { managed_client_id: drop, ...may });
  // The payslip names the dropped client's run of May. That run is deleted as a twin, so the
  // payslip has to follow to the kept client's run.
  insertRow('payroll_payslips', { managed_client_id: drop, run_id, contract_id: 1, status: 'paid', ...may });
  repairDuplicateBanks();
  expect(documentRow(kept)).toMatchObject({ file_path, vendor_name: 'Harbour Supplies Ltd' });
  expect(column('SELECT run_id FROM payroll_payslips')).toEqual([run]);
});

// Each client computed the split of payment 1 from its own document alone. After the merge both
// documents of 50 are on one payment, so the deferred follow-up has to compute it again: 50 of 100
// each, a share of 0.5.
test('a payment that each copy had split by another document is not counted twice', async () => {
  for (const category of ['Insurance', 'Fuel & bunkering']) {
    const id = bank({ ids: range(3) });
    const parsed_json = JSON.stringify({ lineItems: [{ total: 50, category }] });
    linkDocument(addDocument(id, { parsed_json }), '1');
  }
  await recomputeAllAllocations();
  repairDuplicateBanks();
  await core.clock.settle();
  expect(allocationOf(lite()[0]?.id ?? 0, '1').map(({ share }) => share)).toEqual([0.5, 0.5]);
});
