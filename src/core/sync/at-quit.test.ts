import { expect, test } from 'vitest';
import { freezeVatRun } from '#core/vat/frozen-runs';
import { prepareVatRun } from '#core/vat/runs';
import { MINUTE_MS, SECOND_MS } from '#shared/days';
import { startDevice } from '#testing/device';
import { addReadInvoice, MALTESE_CHARTER } from '#testing/fixtures/vat';
import { signIn, startSignedIn } from '#testing/sign-in';

/** The accountant's VAT profile and a signed run, which only the vault carries, and the manager's computer. */
async function startWithRun() {
  const core = await startSignedIn({ companies: ['aurelia'], as: 'accountant', jobs: true });
  const { bridge, clock, mcId, sandbox } = core;
  const device = await startDevice(core, { jobs: true });
  const { mcId: theirId } = await clock.run(signIn(device, sandbox, 'manager'));
  await clock.advance(6 * MINUTE_MS);
  expect(await bridge.syncLogStatus()).toMatchObject({ state: 'uptodate' });

  await clock.run(bridge.vatProfileSave(mcId, MALTESE_CHARTER));
  addReadInvoice(mcId);
  await clock.advance(45 * SECOND_MS);
  await clock.run(freezeVatRun(mcId, await clock.run(prepareVatRun(mcId, '2026-04-01', '2026-06-30')), 'Ana'));
  await clock.advance(20 * SECOND_MS);
  async function runsOfManager() {
    await clock.run(device.bridge.syncLogNow(null));
    await clock.advance(5 * SECOND_MS);
    return (await device.bridge.vatRuns(theirId)).length;
  }
  return { core, runsOfManager };
}

test('what an accountant keeps just before quitting counts as unshared, and is sent before the app ends', async () => {
  const { core, runsOfManager } = await startWithRun();
  const { bridge, clock, host } = core;
  expect(await bridge.syncLogStatus()).toMatchObject({ state: 'sending', pending: 0, waiting: 1 });
  host.app.quit();
  expect(host.exitStatus).toBeNull();
  await clock.settle();
  expect(host.exitStatus).toBe(0);
  expect(await bridge.syncLogStatus()).toMatchObject({ state: 'uptodate' });
  expect(await runsOfManager()).toBe(1);
});

test('a service that does not answer holds no quit up for long, and has the work after the next launch', async () => {
  const { core, runsOfManager } = await startWithRun();
  const { clock, host, sandbox } = core;
  const { release } = sandbox.hold('/vault/latest');
  host.app.quit();
  await clock.advance(4 * SECOND_MS);
  expect(host.exitStatus).toBe(0);
  await core.restart();
  release();
  expect(await core.bridge.syncLogStatus()).toMatchObject({ waiting: 1 });
  await clock.advance(MINUTE_MS);
  expect(await runsOfManager()).toBe(1);
});
