/*
 * Runs pulls from start to end against a sandbox network service, with rows placed in its copy as
 * if another device had pushed them. Most tests sign a person in and apply the pull, then check
 * the counts it answers and what the store holds. The last one works with the older keys instead,
 * and pushes a ledger before pulling it back with a passphrase.
 */
import { expect, test } from 'vitest';
import { countStored, getStored } from '#core/ledger/transaction-lists';
import { setCategory } from '#core/ledger/transactions';
import { loadWalletAccounts } from '#core/ledger/wallets';
import { uidOf } from '#core/network/company-calls';
import { deriveKey, deriveSigningKeyFromKey } from '#core/network/keys';
import { scopeIds } from '#core/store/companies';
import { mintConnectionUid } from '#core/store/companies/connections';
import { storeChunk } from '#sandbox/network/ledger/copy';
import { nowIso } from '#shared/clock';
import { range } from '#shared/collections';
import { HOUR_MS } from '#shared/days';
import type { JsonRecord } from '#shared/values';
import { startCore } from '#testing/core';
import { bankTransaction } from '#testing/fixtures/bank-records';
import { addPayment } from '#testing/fixtures/documents';
import { addBank, column } from '#testing/fixtures/store';
import { startSignedIn } from '#testing/sign-in';
import { runReconcileSync } from '../ledger-push';
import { pullFromNetwork } from './index';

const ACCOUNT = { app_wallet_id: 'acct:40012345', currency_code: 'EUR', account_name: 'Main', bank_balance: '900.50' };

/**
 * By default the payload is a whole bank record under the row's own id. Null leaves only the
 * columns, and an object overrides single fields of the record, such as the id to make the two
 * disagree.
 */
function row(id: string, payload: JsonRecord | null = {}): JsonRecord {
  const columns = {
    external_ref: id,
    app_wallet_id: ACCOUNT.app_wallet_id,
    amount: '12.00',
    type: 'Dr',
    title: 'Chandler',
  };
  return { ...columns, payload: payload && { ...bankTransaction({ id }), ...payload } };
}

async function startWithCopy() {
  const core = await startSignedIn({ companies: ['aurelia'] });
  const copy = core.sandbox.network.ledger.of(uidOf(core.mcId) ?? '');
  function pushedElsewhere(transactions: JsonRecord[], account = {}, connectionUid: string | null = null): void {
    // Written straight into the sandbox's copy, so this device knows nothing of the rows until it
    // pulls.
    storeChunk(copy, { transactions, bank_accounts: [{ ...ACCOUNT, ...account }] }, connectionUid, nowIso());
  }
  return { ...core, pushedElsewhere, pull: () => pullFromNetwork(core.mcId, { apply: true }) };
}

test('a preview and a failure on a later page write nothing; only an applied pull moves the ledger’s time', async () => {
  const { mcId, bridge, sandbox, pushedElsewhere, pull } = await startWithCopy();
  // One row more than a page holds, so the pull needs a second page.
  pushedElsewhere(range(1001).map((id) => row(`T${id}`)));
  expect(await bridge.syncReconcilePull(mcId)).toMatchObject({ applied: false, pages: 2, local: { added: 1001 } });
  // The preview leaves a successful state row, but with nothing added, although its answer counted
  // 1001.
  expect(column('SELECT added_transactions FROM network_pull_state WHERE ok')).toEqual([0]);
  // Page 1 still succeeds, which shows that rows already read are not stored when a later page
  // fails.
  sandbox.failNext(({ query }) => query.page === '2', { status: 500, body: { message: 'Down' } });
  expect((await pull()).error).toBe('Ledger read failed: HTTP 500 Down');
  expect([countStored(mcId), (await bridge.networkLedgerState(mcId)).pulledAt]).toEqual([0, null]);

  await pull();
  expect([countStored(mcId), (await bridge.networkLedgerState(mcId)).pulledAt]).toEqual([1001, '2026-06-15T10:00:00Z']);
});

test('the bank’s row replaces a rebuilt one and nothing else, and a category set by hand stays', async () => {
  const { mcId, pushedElsewhere, pull } = await startWithCopy();
  addPayment(mcId, 'own', 55);
  // The four cases: 'bare' has only columns, and 'odd' has a payload under another id, so both are
  // built from columns and added. 'x:1' can't be built and is skipped. 'own' is already stored
  // here and only takes the category.
  pushedElsewhere([row('bare', null), row('odd', { id: 'other' }), row('x:1', null), row('own', { category: 'Fuel' })]);
  expect((await pull()).local).toMatchObject({ added: 2, skipped: 1, alreadyLocal: 1, categoriesApplied: 1 });

  setCategory(mcId, 'bare', 'Crew', 'manual');
  // The bank's record now arrives for the row that was built from columns. Its amount takes over,
  // while the category set by hand stands against the pulled one.
  pushedElsewhere([row('bare', { amount: '-12.5', category: 'Fuel' })]);
  await pull();
  // The amount of 'odd' is -12 because its column says 12.00 with type Dr. 'own' keeps its local
  // -55.
  const stored = Object.fromEntries(getStored(mcId).transfers.map((txn) => [txn.id, txn]));
  expect(stored).toMatchObject({
    bare: { amount: -12.5, category: 'Crew' },
    odd: { amount: -12, partnerName: 'Chandler', restoredFromColumns: true },
    own: { amount: -55, category: 'Fuel', categorySource: 'network' },
  });
});

test('an empty wallet is seeded and then refreshed, and a second connection becomes a bank of its own', async () => {
  const { mcId, clock, pushedElsewhere, pull } = await startWithCopy();
  pushedElsewhere([row('T1')]);
  // The fresh connection uid makes these rows belong to another bank than T1, which was pushed
  // without one.
  pushedElsewhere([row('W1'), row('W2')], {}, mintConnectionUid());
  expect((await pull()).local.walletsSeeded).toBe(2);
  expect(scopeIds(mcId).map((id) => countStored(id))).toEqual([1, 2]);

  // Moves the time on, so that the balance pushed next is dated after the one that seeded the
  // wallet.
  await clock.jump(HOUR_MS);
  pushedElsewhere([], { bank_balance: 7, balance_as_of: nowIso() });
  await pull();
  expect(loadWalletAccounts(mcId)).toMatchObject([{ number: '40012345', amount: 7, readAt: nowIso() }]);
  // The second pull finds the bank added by the first and does not add another.
  expect(scopeIds(mcId)).toHaveLength(2);
});

test('with the older keys, what was pushed comes back only to the passphrase that holds the directory entry', async () => {
  const { bridge, sandbox } = await startCore({ env: { QUENDRILL_LEGACY_KEYS: '1' } });
  const { directory, ledger } = sandbox.network;
  const { uid } = directory.addCompany({ name: 'Sea Holly Ltd' });
  const mcId = addBank('Sea Holly Ltd', { tolvik_uid: uid });
  expect((await pullFromNetwork(mcId)).error).toBe('Set the Tolvik ingest key first.');
  await bridge.syncReconcileConfigSet({ token: ledger.ingestKey });
  addPayment(mcId, 'T1');
  expect((await runReconcileSync(mcId, { background: true, fullMirror: true })).ok).toBe(true);
  expect(sandbox.requests('POST /quendrill/sync')).toMatchObject([{ json: { full_mirror: true } }]);

  // The spaces around it matter: the key registered below is derived from the trimmed text, so the
  // pull succeeds only if the passphrase is trimmed first.
  const options = { passphrase: ' harbour light ' };
  expect((await pullFromNetwork(mcId, options)).error).toMatch(/no directory entry/);
  // Until this entry exists the challenge answers 404, which is the refusal expected above.
  ledger.ownerKeys.set(uid, deriveSigningKeyFromKey(deriveKey(uid, 'harbour light')).pubKeyB64url);
  expect(await pullFromNetwork(mcId, options)).toMatchObject({
    network: { withPayload: 1 },
    local: { alreadyLocal: 1 },
  });
});
