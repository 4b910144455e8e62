/*
 * Opens the sandbox's demo and compares what it shows with itself, through the app's bridge rather
 * than its windows. The first test counts statuses in one app, then waits until an app opened as
 * the owner has as many ledger entries and enough documented ones, and stops the first app before
 * searching it for secrets. The second goes from the sandbox's bills to strict matching, run
 * company by company.
 */
import { expect } from '@playwright/test';
import { DEMO_COMPANIES } from '#sandbox/demo/people';
import { secretsInTheClear } from '#testing/secrets';
import { test } from '#testing/window';

test('the demo opens with a connected bank, a ledger and its documents, which reach a second device', async ({
  openDemo,
}) => {
  const { app, mcId } = await openDemo({ tab: 'bank' });
  const { bridge } = app;
  const accounts = await bridge.bankAccounts(mcId, { strict: true });
  expect(accounts).toHaveLength(4);
  expect(await bridge.bankIsLoggedIn(mcId)).toBe(true);

  const statuses = Object.values(await bridge.complianceSummaries(mcId));
  expect(statuses).toEqual(
    expect.arrayContaining(['complete', 'missing', 'partial', 'exempt_fee', 'exempt_own_funds']),
  );
  expect(statuses.filter((status) => status === 'complete').length).toBeGreaterThan(statuses.length / 2);

  const queue = await bridge.reconcileQueue(mcId);
  expect(queue.length).toBeGreaterThanOrEqual(3);
  for (const { invoice } of queue) expect(invoice.filePath).toContain(app.userData);

  const owner = await openDemo({ as: 'owner' });
  const ledger = () => owner.app.bridge.bankStoredTransactions(owner.mcId);
  // The compliance summaries hold one status for each transfer, so their number is the total that
  // the owner's ledger has to reach. It is polled because the entries arrive while the test runs.
  await expect.poll(async () => (await ledger()).total).toBe(statuses.length);
  // Each reading is in the log before its document, and must still reach it.
  const documented = async () =>
    Object.values(await owner.app.bridge.complianceSummaries(owner.mcId)).filter((status) => status === 'complete');
  await expect.poll(async () => (await documented()).length).toBeGreaterThan(statuses.length / 2);

  expect(await owner.app.bridge.vatProfileGet(owner.mcId)).toMatchObject({ confirmed: true });

  await app.stop();
  expect(secretsInTheClear(app)).toEqual([]);
});

test('the demo’s bills agree with its bank, and matching again loses no link', async ({ openDemo }) => {
  const { app, mcIdOf } = await openDemo({ tab: 'bank' });
  const { bridge, sandbox } = app;
  const bills = sandbox.network.bills.of(DEMO_COMPANIES.aurelia.uid);
  const paid = bills.filter(({ state, body }) => state === 'paid' && body.payment?.method !== 'outside');
  expect(paid.length).toBeGreaterThan(0);
  for (const { body } of paid) expect(body.payment?.txn).toMatch(/^qz:txn:/);

  for (const company of ['aurelia', 'boreas', 'management'] as const) {
    const mcId = mcIdOf(company);
    // Signed in, the run would first ask the bank about every transfer, at the bank's pace.
    await bridge.bankLogout(mcId);
    const before = Object.entries(await bridge.complianceSummaries(mcId));
    // The whole block is tried again, so matching is started anew until a run leaves nothing
    // pending.
    await expect(async () => {
      await bridge.reconcileStrictRun(mcId);
      expect(await bridge.reconcileStrictStatus(mcId)).toMatchObject({ pending: 0 });
    }).toPass();
    // Only a transfer that was missing its document may change its status. The others are compared
    // by key and must read the same as before the run.
    const documented = Object.fromEntries(before.filter(([, status]) => status !== 'missing'));
    expect(await bridge.complianceSummaries(mcId)).toMatchObject(documented);
  }
});
