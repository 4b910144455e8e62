/*
 * Tests how the local companies, their banks and the person's access follow the service's answers.
 * Most tests sign in against the sandbox network, change its directory or its "me" answer, and
 * call companiesRefresh before looking at access rows, banks or events. The directory has to
 * change before the refresh, since nothing local moves until an answer is read. Later tests
 * advance the clock instead, to let the scheduled refreshes do the same work.
 */
import { expect, test } from 'vitest';
import { setLanternwickPassphrase } from '#core/archive/encrypted-store/passphrases';
import { bankLeaseState } from '#core/bank/lease/state';
import { backgroundIdle } from '#core/base/background';
import { accessByUid, accessOf, canAct, denyReason, personModeFor } from '#core/identity/access';
import { loadWalletAccounts } from '#core/ledger/wallets';
import { personCall } from '#core/network/client';
import { companyUrl } from '#core/network/endpoint';
import { companyBanks } from '#core/store/companies';
import { sql } from '#core/store/db';
import { add, get, list } from '#core/store/managed-clients';
import { loadConnectorSecrets, saveConnectorSecrets } from '#core/store/secret-files';
import { DEMO_COMPANIES, DEMO_PEOPLE } from '#sandbox/demo/people';
import type { BankConnection } from '#sandbox/network/directory';
import type { WalletAccount } from '#shared/bank-records';
import { HOUR_MS, MINUTE_MS, SECOND_MS } from '#shared/days';
import { connectBank } from '#testing/fixtures/bank';
import { walletAccount } from '#testing/fixtures/bank-records';
import { logOf } from '#testing/fixtures/log';
import { startSignedIn } from '#testing/sign-in';

const { aurelia, boreas } = DEMO_COMPANIES;
const { captain, manager, owner } = DEMO_PEOPLE;

/**
 * The digit is repeated 24 times to form the uid, so connections made with different digits can be
 * told apart in the expectations.
 */
function connection(digit: string, bankKind: string, status: BankConnection['status'] = 'active'): BankConnection {
  return { connection_uid: `bc_${digit.repeat(24)}`, bank_kind: bankKind, status, is_legacy_alias: false };
}

test('a company dropped from the answer becomes a read-only copy at every bank, until it is back', async () => {
  const { bridge, sandbox, mcId } = await startSignedIn({
    prepare: ({ network }) => network.directory.company(aurelia).bankConnections.push(connection('a', 'wise')),
  });
  // Read before the removal: the company's own bank and the Wise one from the preparation, hence
  // the two refusals and two nulls expected below.
  const banks = companyBanks(mcId).map(({ id }) => id);
  // Secrets are stored at both banks so that finding null later proves the freeze removed them.
  for (const id of banks) saveConnectorSecrets(id, { kind: 'wise' });

  sandbox.network.directory.removeMember(manager, aurelia);
  expect(await bridge.companiesRefresh()).toMatchObject({ frozen: 1, updated: 3 });
  expect(banks.map((id) => denyReason(id, 'member'))).toEqual(
    Array(2).fill('Your access to Aurelia Yachting Ltd was removed on Tolvik Online — this is a read-only copy.'),
  );
  expect(banks.map(loadConnectorSecrets)).toEqual([null, null]);
  // A row that is already frozen isn't counted again by a second refresh.
  expect((await bridge.companiesRefresh()).frozen).toBe(0);

  sandbox.network.directory.addMember(manager, aurelia, 'captain');
  // The company that comes back counts twice, once as unfrozen and once among the updated: the
  // three that stayed plus this one make four.
  expect(await bridge.companiesRefresh()).toMatchObject({ unfrozen: 1, updated: 4 });
  expect(accessOf(mcId)).toMatchObject({ state: 'active', role: 'captain', frozenAt: null });
});

test('who is removed from their only company keeps a read-only copy', async () => {
  const { bridge, sandbox, mcId } = await startSignedIn({ companies: ['aurelia'], as: 'captain' });
  sandbox.network.directory.removeMember(captain, aurelia);
  // The answer now lists no company at all, so the freeze depends on the service also refusing
  // this one when asked about it by itself. The refresh still counts as ok.
  expect(await bridge.companiesRefresh()).toMatchObject({ ok: true, frozen: 1 });
  expect(denyReason(mcId, 'member')).toMatch('this is a read-only copy');
});

test.each([
  [{ memberships: [] }, true, 'Your Tolvik Online account has no companies yet — ask a manager to invite you.'],
  [
    { memberships: [], person: { uid: owner.uid } },
    false,
    'Tolvik Online answered for a different person — sign in again.',
  ],
])('the answer %j changes no company', async (overrides, ok, error) => {
  const { bridge, sandbox, mcId } = await startSignedIn();
  // Only the "me" answer is changed. The directory still has the manager as a member, so asking
  // company by company ends nothing in the first case; in the second the person is rejected before
  // any company is read.
  sandbox.network.session.meOverrides = overrides;
  expect(await bridge.companiesRefresh()).toMatchObject({ ok, error, frozen: 0 });
  expect((await bridge.sessionStatus()).lastError).toBe(error);
  expect(canAct(mcId, 'payments.execute')).toBe(true);
});

test('a company that is here already is adopted, and a name that is taken gets a number', async () => {
  const { bridge, sandbox } = await startSignedIn({ companies: ['aurelia'] });
  const { directory } = sandbox.network;
  const known = directory.addCompany({ name: 'Known' });
  // The uid is stored in capitals to show that a company is recognised whatever the case of its
  // uid.
  const { id } = add({ label: 'My label', crm_email: 'a@b.example', tolvik_uid: known.uid.toUpperCase() });
  for (const company of [known, directory.addCompany({ name: 'AURELIA Yachting Ltd' })])
    directory.addMember(manager, company, 'manager');

  // Known is adopted and keeps its own label, the first Aurelia is updated, and the second is
  // added. Its name differs from the first only in capitals, which is enough to count as taken.
  expect(await bridge.companiesRefresh()).toMatchObject({ added: 1, adopted: 1, updated: 1, memberships: 3 });
  expect(accessByUid(known.uid)?.managedClientId).toBe(id);
  expect(list().map(({ label }) => label)).toEqual(['Aurelia Yachting Ltd', 'AURELIA Yachting Ltd (2)', 'My label']);
});

test('live bank connections are placed, one of each kind', async () => {
  const { bridge, sandbox, mcId } = await startSignedIn();
  sandbox.network.directory
    .company(aurelia)
    .bankConnections.push(
      connection('a', 'wise'),
      connection('b', 'wise'),
      connection('c', 'revolut', 'merged'),
      connection('d', 'corvane', 'disconnected'),
    );
  await bridge.companiesRefresh();
  // The second refresh shows that banks placed by the first aren't placed again.
  await bridge.companiesRefresh();
  expect(companyBanks(mcId).map((bank) => bank.connection_uid)).toEqual([
    aurelia.connectionUid,
    `bc_${'a'.repeat(24)}`,
  ]);
});

test("a colleague's second bank of one kind is placed once its accounts show that it is another bank", async () => {
  const { bridge, sandbox, mcId } = await startSignedIn();
  const [first, second] = [connection('a', 'wise'), connection('b', 'wise')];
  sandbox.network.directory.company(aurelia).bankConnections.push(first, second);
  const { receive } = logOf(aurelia.uid);
  // Puts an account into the company's log as though a colleague had shared it. The key holds the
  // connection's uid, so a later call for the same bank uses the same key.
  const shared = (bank: BankConnection, fields: Partial<WalletAccount>) =>
    receive('account', `qz:account:${bank.connection_uid}`, {
      connection_uid: bank.connection_uid,
      account: walletAccount(fields),
    });
  const banksAfter = async () => {
    await bridge.companiesRefresh();
    // The refresh leaves work running in the background, so the banks are counted only once that
    // has finished. The slice leaves out the company's own bank.
    await backgroundIdle();
    return companyBanks(mcId).slice(1);
  };

  shared(second, { id: 5002, number: 'BE68539007547034', amount: 40 });
  // Nothing is known yet of the first bank's accounts, so there is nothing to tell the two apart
  // by.
  expect(await banksAfter()).toHaveLength(1);
  // The same balance, read without its details.
  shared(first, { id: 5002, number: 'WISE-5002' });
  expect(await banksAfter()).toHaveLength(1);
  // The first bank now shows balance 5001 under another account number, against 5002 at the
  // second, so the second is placed.
  shared(first, { id: 5001, number: 'BE71096123456769' });
  const [, added] = await banksAfter();
  expect(added?.connection_uid).toBe(second.connection_uid);
  // The account had been received before its bank was placed here, and its amount of 40 is there
  // all the same.
  expect(loadWalletAccounts(added?.id ?? 0)).toMatchObject([{ amount: 40 }]);
  expect(await banksAfter()).toHaveLength(2);
});

test('an administrator’s company without the right to read stays away until it is opened', async () => {
  const { bridge } = await startSignedIn({
    as: 'admin',
    // With no support abilities the company lacks txn.read, so the refresh at sign-in records its
    // access without creating a local company.
    prepare({ network }) {
      network.directory.company(boreas).supportAbilities = [];
    },
  });
  expect(accessByUid(boreas.uid)).toMatchObject({ via: 'godmode', state: 'lazy', managedClientId: null });
  const opened = await bridge.companiesOpen(boreas.uid.toUpperCase());
  // Refreshing after the opening must keep the same local id, which the comparison below checks.
  await bridge.companiesRefresh();
  const access = accessByUid(boreas.uid);
  expect(opened).toEqual({ ok: true, managedClientId: access?.managedClientId });
  expect(get(access?.managedClientId ?? 0)?.label).toBe(boreas.name);
  // A person's uid stands for one that belongs to no company in the access rows.
  expect(await bridge.companiesOpen(manager.uid)).toEqual({
    ok: false,
    error: 'This company is not in your Tolvik Online access.',
  });
});

test('where older keys are allowed, an administrator works a company by the passphrase that it has here', async () => {
  // Without this setting each refresh would retire the access rows that rest on a key.
  const { bridge, mcId } = await startSignedIn({ as: 'admin', env: { QUENDRILL_LEGACY_KEYS: '1' } });
  expect([accessOf(mcId)?.via, personModeFor(mcId)]).toEqual(['godmode', true]);
  // Storing the passphrase changes nothing by itself; the next refresh finds it and turns the
  // access from "godmode" to "key".
  setLanternwickPassphrase(mcId, 'harbour light');
  await bridge.companiesRefresh();
  expect([accessOf(mcId)?.via, personModeFor(mcId)]).toEqual(['key', false]);
});

test('however many calls are refused as a non-member, one refresh follows and finds out', async () => {
  const { sandbox, clock, mcId } = await startSignedIn();
  sandbox.network.directory.removeMember(manager, aurelia);
  // The calls go out together, so all three refusals arrive while the one confirming refresh is
  // still waiting its five seconds.
  await Promise.all([1, 2, 3].map(() => personCall('GET', companyUrl(aurelia.uid, 'probe'), aurelia.uid)));
  await clock.advance(20 * SECOND_MS);
  // One request comes from the sign-in and one from the confirmation.
  expect(sandbox.requests('GET /thistlecomb/me')).toHaveLength(2);
  expect(accessOf(mcId)?.state).toBe('frozen');
});

test('a manager who is lowered to crew gives up the bank', async () => {
  const core = await startSignedIn({ companies: ['aurelia'] });
  const { bridge, sandbox, clock, mcId } = core;
  await connectBank(core);
  await bridge.companiesRefresh();
  expect(bankLeaseState(mcId).status).toBe('held');

  sandbox.network.directory.removeMember(manager, aurelia);
  // No refresh runs between removing and adding, so the company is never seen as missing: the row
  // goes straight from manager to crew and isn't frozen.
  sandbox.network.directory.addMember(manager, aurelia, 'crew');
  await bridge.companiesRefresh();
  expect(bankLeaseState(mcId).status).toBe('released');
  expect(await clock.run(bridge.bankIsLoggedIn(mcId))).toBe(false);
});

test('after days at sea or asleep a person may act again as soon as the service answers', async () => {
  const { clock, host, mcId } = await startSignedIn({ companies: ['aurelia'], as: 'captain', jobs: true });
  host.machine.online = false;
  // Ages the last confirmation directly, so the clock needn't run for days. Being offline keeps
  // the refreshes in the next hour from renewing it.
  sql('UPDATE account_access SET granted_at = ?').run('2020-01-01T00:00:00Z');
  await clock.advance(HOUR_MS);
  expect(denyReason(mcId, 'member')).toMatch('for over 3 days');
  host.machine.online = true;
  // A minute is enough because a failed refresh is tried again after 15 seconds, not after half an
  // hour.
  await clock.advance(MINUTE_MS);
  expect(denyReason(mcId, 'member')).toBeNull();

  // Timers stand still while a Mac sleeps.
  sql('UPDATE account_access SET granted_at = ?').run('2020-01-01T00:00:00Z');
  // The last refresh succeeded, so the next could be up to half an hour away. Waking replaces that
  // wait with one of five seconds, well inside the ten allowed here.
  host.fire('resume');
  await clock.advance(10 * SECOND_MS);
  expect(denyReason(mcId, 'member')).toBeNull();
});

test('whoever presses "Update now" works on once the service takes this version again', async () => {
  const { bridge, sandbox, events } = await startSignedIn({ companies: ['aurelia'] });
  const { meOverrides } = sandbox.network.session;
  meOverrides.min_version = { thistlecomb: '99.0.0' };
  await bridge.companiesRefresh();
  // The minimum version is applied in the background, after the refresh may have returned, so the
  // event is polled for.
  await expect.poll(() => events('updateRequired')).toHaveLength(1);
  meOverrides.min_version = null;
  await bridge.aboutCheckUpdates();
  // An event carrying null is what lifts the demand for an update.
  await expect.poll(() => events('updateRequired').at(-1)).toEqual([null]);
});
