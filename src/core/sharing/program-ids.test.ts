/*
 * Checks how program ids are hashed from normalized parts, minted from a time, and kept up to date
 * in stored rows. The first two tests call the functions alone; the last two start an offline
 * core, because their ids depend on the stored bank, its accounts and its aliases.
 */
import { expect, test } from 'vitest';
import { sha256Hex } from '#core/base/hash';
import { bankQzidOf } from '#core/ledger/bank-ids';
import { refreshAllQzids, startQzids } from '#core/ledger/program-id-pass';
import { upsertTransactions } from '#core/ledger/transactions';
import { saveWalletAccounts } from '#core/ledger/wallets';
import { recordAlias } from '#core/store/companies/aliases';
import { sql } from '#core/store/db';
import * as managed from '#core/store/managed-clients';
import { startOfflineCore } from '#testing/core';
import { bankTransaction, walletAccount } from '#testing/fixtures/bank-records';
import { addBank, COMPANY_UID } from '#testing/fixtures/store';
import { accountQzid, budgetLineQzid, docQzidOf, mintQzid, txnQzid } from './program-ids';

/**
 * Built on the number 40012345, not on the 999 of the account that is not the master.
 */
const BANK_ID = `qz:bank:${sha256Hex(`bank|qz:entity:${COMPANY_UID}|tolvik|40012345`)}`;
const storedIds = () => sql('SELECT qzid FROM bank_transactions ORDER BY transfer_id').pluck().all();

test('every way of writing an id or an IBAN gives one program id, and nothing else is folded', () => {
  expect(txnQzid(BANK_ID.toUpperCase(), ` ${COMPANY_UID.toUpperCase()} `)).toBe(
    `qz:txn:${sha256Hex(`txn|${BANK_ID}|${COMPANY_UID}`)}`,
  );
  // An IBAN loses its spaces and its case, but any other account id keeps its case, so these two
  // stay apart.
  expect(accountQzid(BANK_ID, 'hr12 1001 0051 8630 0016 0')).toBe(accountQzid(BANK_ID, 'HR1210010051863000160'));
  expect(accountQzid(BANK_ID, 'wise-1')).not.toBe(accountQzid(BANK_ID, 'WISE-1'));
  // The year is cut to a whole number, 2026.9 to 2026, before it is hashed.
  expect(budgetLineQzid(COMPANY_UID.toUpperCase(), 2026.9, 'FX')).toBe(
    `qz:rec:${sha256Hex(`budget_line|qz:entity:${COMPANY_UID}|2026|FX`)}`,
  );
  // "short" is no SHA-256 in hex, so the file hash of 64 digits is used instead, in lower case.
  expect(docQzidOf({ content_sha256: 'short', file_hash: 'AB'.repeat(32) })).toBe(`qz:doc:${'ab'.repeat(32)}`);
});

test('a minted id is a version-7 UUID that begins with its time', () => {
  // The twelve hex digits of the time fill the first two groups, and its fraction is dropped.
  expect(mintQzid('rec', 0x0192_3456_789a + 0.9)).toMatch(
    /^qz:rec:01923456-789a-7[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/,
  );
  // A time before zero counts as zero.
  expect(mintQzid('rec', -5)).toMatch(/^qz:rec:00000000-0000-7/);
});

test('the pass fills ids once the bank is known, then rests, and clears them when the company is lost', async () => {
  const core = await startOfflineCore();
  const bank = addBank();
  upsertTransactions(bank, [bankTransaction({ id: 'a' })]);
  saveWalletAccounts(bank, [walletAccount({ id: 2, number: '999', master: false }), walletAccount()]);
  upsertTransactions(bank, [bankTransaction({ id: 'b' })]);
  // Row "a" was stored before the accounts were known and has no id yet; "b" came after them and
  // got its own at once.
  expect(storedIds()).toEqual([null, txnQzid(BANK_ID, 'b')]);

  startQzids();
  await core.clock.advance(40_000);
  // Only one of the three belongs to a transaction, "a", since "b" had its id already.
  expect(core.logText()).toContain('[qzids] 3 Tolvik IDs written');
  expect(storedIds()).toEqual([txnQzid(BANK_ID, 'a'), txnQzid(BANK_ID, 'b')]);
  expect(await refreshAllQzids()).toBe(0);

  managed.setTolvikUid(bank, 'not-a-uuid');
  // Cleared ids count as changes too: the three just written and that of "b".
  expect([await refreshAllQzids(), storedIds()]).toEqual([4, [null, null]]);
});

test('an API bank has one id under a retired connection uid and the kept one', async () => {
  await startOfflineCore();
  const [retired, kept] = [`bc_${'a'.repeat(24)}`, `bc_${'b'.repeat(24)}`];
  const bank = addBank('Sea Holly Ltd', { bank_kind: 'wise' });
  managed.setConnectionUid(bank, retired);
  recordAlias(COMPANY_UID, retired, kept, 'same bank');
  // The bank still holds the retired uid, yet the hash takes the kept one through the alias.
  expect(bankQzidOf(bank)).toBe(`qz:bank:${sha256Hex(`bank|qz:entity:${COMPANY_UID}|wise|${kept}`)}`);
});
