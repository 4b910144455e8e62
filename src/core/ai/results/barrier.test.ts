/*
 * Checks that holding the bank lease is not enough for automatic work. The lease is taken while
 * online and the log is started offline, so the first call must wait without running the job; once
 * the log is pulled, the same key runs.
 */
import { expect, test, vi } from 'vitest';
import { guardBankConnection } from '#core/bank/lease';
import { startSyncLog } from '#core/sync/engine';
import { startSignedIn } from '#testing/sign-in';
import { type OnceKey, once } from './once';

test('the bank’s holder does automatic work only once the company’s log has been pulled', async () => {
  const { mcId, sandbox, clock, bridge } = await startSignedIn({ as: 'manager', companies: ['aurelia'] });
  await guardBankConnection(mcId);
  const key: OnceKey = { mcId, task: 'cat.merchant', subject: 'merchant:CHANDLER', origin: 'auto' };
  const run = vi.fn(async () => ({ out: 'Fuel' }));
  sandbox.setOffline(true);
  startSyncLog();
  expect(await clock.run(once(key, run))).toEqual({ status: 'waiting', why: 'barrier' });
  expect(run).not.toHaveBeenCalled();

  sandbox.setOffline(false);
  await bridge.syncLogNow(null);
  expect(await clock.run(once(key, run))).toMatchObject({ status: 'ran', out: 'Fuel' });
});
