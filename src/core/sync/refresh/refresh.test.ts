/*
 * Checks what a company refresh and "sync all" report when the banks, the log or the vault fail,
 * mostly through the bridge against a sandbox service. Two tests replace the steps with their own
 * functions instead, to control which bank fails or hangs. Time is a test clock, so work that
 * waits is wrapped in clock.run, which lets timeouts and retries pass.
 */
import { expect, test } from 'vitest';
import { forgetHistoryEmpty } from '#core/sharing/arrival';
import { DEMO_COMPANIES, DEMO_PEOPLE } from '#sandbox/demo/people';
import { startOfflineCore } from '#testing/core';
import { connectBank } from '#testing/fixtures/bank';
import { addBank } from '#testing/fixtures/store';
import { signIn, startSignedIn } from '#testing/sign-in';
import { AURELIA, queueLayout } from '#testing/sync-log';
import { pullVault } from '../vault/pull';
import { refreshCompany, setRefreshDeps } from './company';
import { setSyncAllDeps, syncAllNow } from './sync-all';

test('neither a refresh nor "sync all" shows ok after the log failed to sync', async () => {
  const { bridge, clock, sandbox, mcId } = await startSignedIn({ companies: ['aurelia'] });
  const good = await clock.run(bridge.companyRefresh(mcId));
  expect(good).toMatchObject({ at: expect.any(String), ok: true, bank: 'skipped', running: false });
  expect((await clock.run(bridge.syncAllNow({ banks: true }))).results).toMatchObject([{ ok: true, note: null }]);

  sandbox.failNext('/changes', { status: 500, times: 9 });
  const { results } = await clock.run(bridge.syncAllNow({}));
  expect(results).toMatchObject([{ ok: false, note: expect.stringMatching(/^Tolvik Online: .*HTTP 500/) }]);
  // The refresh of all companies keeps a result of its own. None has gone through yet, so its time
  // is null although the company itself was refreshed before.
  expect(await clock.run(bridge.companyRefresh(null))).toMatchObject({ managedClientId: null, at: null, ok: false });
  // Refreshing all companies also replaced this company's result. A failure keeps the time of the
  // last good refresh, so ok turns false while the time stays.
  expect(await bridge.companyRefreshStatus(mcId)).toMatchObject({ at: good.at, ok: false, needsSignIn: false });

  for (const device of sandbox.network.devices.of(DEMO_PEOPLE.manager)) device.state = 'ended';
  expect(await clock.run(bridge.companyRefresh(mcId))).toMatchObject({ ok: false, needsSignIn: true });
});

test('whatever syncs all companies brings one that was opened elsewhere', async () => {
  const { bridge, clock, sandbox } = await startSignedIn({ companies: ['aurelia'] });
  const { directory } = sandbox.network;
  // Each way gets a company of its own, since one that an earlier way had already brought would
  // prove nothing about the next.
  const waysToSync = {
    boreas: () => bridge.companyRefresh(null),
    holding: () => bridge.syncAllNow({ banks: true }),
    management: () => bridge.syncLogNow(null),
  };
  for (const [name, sync] of Object.entries(waysToSync)) {
    const company = directory.addCompany(DEMO_COMPANIES[name as keyof typeof waysToSync]);
    directory.addMember(DEMO_PEOPLE.manager, company, 'manager');
    await clock.run<unknown>(sync());
    expect(await bridge.listManagedClients()).toContainEqual(expect.objectContaining({ label: company.name }));
  }
});

test('companies that only a colleague’s sign-in opens on a shared computer fail no refresh', async () => {
  const core = await startSignedIn({ companies: ['aurelia', 'supplier'] });
  const { bridge, clock, sandbox } = core;
  // From here on Aurelia opens only through the first person's sign-in, so ownClients passes over
  // it and the results list the supplier alone.
  await signIn(core, sandbox, 'supplier');
  expect(await clock.run(bridge.companyRefresh(null))).toMatchObject({ ok: true, error: null });
  const { results } = await clock.run(bridge.syncAllNow({ banks: true }));
  expect(results).toMatchObject([{ label: DEMO_COMPANIES.supplier.name, ok: true }]);

  await clock.run(bridge.sessionSignOut());
  // An empty list of companies would count as good, because every holds for no results. So this
  // also shows that a company is still tried after the sign-out, and fails.
  expect(await clock.run(bridge.companyRefresh(null))).toMatchObject({ ok: false });
});

test('until a company is read for the first time, the homes and its Overview say that it still arrives', async () => {
  const { bridge, clock, sandbox, mcId } = await startSignedIn({ companies: ['aurelia'] });
  forgetHistoryEmpty(AURELIA);
  const told = async () => {
    const { companies } = await bridge.roleHomeFacts('close');
    return [companies[0]?.isArriving, (await bridge.dashboardSummary(mcId)).isArriving];
  };
  expect(await told()).toEqual([true, true]);
  // The vault alone must not end the arrival: the log has to be read as well.
  await clock.run(pullVault(mcId));
  // The two failures are used up by the next sync, so the one after it gets through.
  sandbox.failNext('GET /changes', { status: 500, times: 2 });
  await clock.run(bridge.syncLogNow(null));
  expect(await told(), 'with its history, but not its log').toEqual([true, true]);
  await clock.run(bridge.syncLogNow(null));
  expect(await told()).toEqual([undefined, undefined]);
});

test.each(['owner', 'deckhand'] as const)('a refresh also asks for what only the vault carries (%s)', async (as) => {
  const { bridge, clock, sandbox, mcId } = await startSignedIn({ as, companies: ['aurelia'] });
  const asked = () => sandbox.requests('/vault/latest').length;
  // The sign-in may have asked the vault already, so the test compares counts and doesn't expect a
  // fixed number.
  const before = asked();
  expect(await clock.run(bridge.companyRefresh(mcId))).toMatchObject({ ok: true });
  expect(asked()).toBeGreaterThan(before);
});

test('nor while the company is denied, or its refused changes are still held back', async () => {
  const { bridge, clock, sandbox, mcId } = await startSignedIn({ companies: ['aurelia'] });
  const refresh = () => clock.run(bridge.companyRefresh(mcId));
  const { denied } = sandbox.network.syncLog;
  denied.add(AURELIA);
  expect(await refresh()).toMatchObject({ ok: false, error: 'you may not read this company’s changes' });

  // The change is queued while the company is denied, so the next refresh has it refused. Once the
  // denial is lifted, that change is still held back, and the refresh must go on saying so.
  queueLayout(mcId);
  await refresh();
  denied.clear();
  expect(await refresh()).toMatchObject({ ok: false, error: 'this company’s changes were refused — kept here' });
});

test("two of a company's banks share one refresh, which has failed when either bank has", async () => {
  await startOfflineCore();
  const [first, second] = [addBank('First'), addBank('Second')];
  const asked: number[] = [];
  setRefreshDeps({
    bankReady: async () => true,
    async refreshBank(mcId) {
      asked.push(mcId);
      if (mcId === first) throw new Error('down');
    },
  });
  // Both ids lead to the same primary, the first bank. The second call therefore finds the refresh
  // under way and gets the very same promise, which is why the results are one object.
  const [one, other] = await Promise.all([refreshCompany(second), refreshCompany(first)]);
  expect(one).toBe(other);
  expect(one).toMatchObject({ managedClientId: first, bank: 'failed' });
  // Each bank was asked once, and the failure of the first did not keep the second from its turn.
  expect(asked).toEqual([first, second]);
});

test('a bank whose copy was read in place of its answer has failed', async () => {
  const core = await startSignedIn({ companies: ['aurelia'] });
  const { bridge, clock, sandbox } = core;
  const { id } = await connectBank(core);
  expect(await clock.run(bridge.companyRefresh(id))).toMatchObject({ bank: 'refreshed' });
  // The bank now gives its last copy without throwing. The refresh notices because the bank's last
  // error is no older than the start of the refresh.
  sandbox.failNext('/api/client/', { status: 503, times: 50 });
  expect(await clock.run(bridge.companyRefresh(id))).toMatchObject({ bank: 'failed' });
  const { results } = await clock.run(bridge.syncAllNow({ banks: true }));
  expect(results).toMatchObject([{ ok: false, note: expect.stringMatching(/^The bank: /) }]);
});

test('a step that takes too long is left to itself, and the next company has its turn', async () => {
  const { clock } = await startOfflineCore();
  const slow = addBank('A slow bank');
  addBank('Its second bank');
  addBank('B quick bank', { tolvik_uid: AURELIA });
  // The promise for the slow company never settles, so only the step's timeout of 90 seconds can
  // move the run on.
  setSyncAllDeps({ syncNetwork: (mcId) => (mcId === slow ? new Promise(() => {}) : Promise.resolve(null)) });
  // Three banks make two companies, as the first two share one, so done ends at 2.
  expect(await clock.run(syncAllNow({ banks: false }))).toMatchObject({
    running: false,
    done: 2,
    results: [{ ok: false, note: 'Tolvik Online is taking longer — it carries on by itself' }, { ok: true }],
  });
});
