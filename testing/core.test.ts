/*
 * Checks the test harness itself: that one core leaves nothing to the next, what survives a
 * restart, that an offline core has no network, and that a second device is separate but keeps the
 * same time. The tests go through the bridge as a page would, and look at the host or the log file
 * where the bridge cannot show the result. Time moves only through the core's clock, which the
 * second device follows too.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { perRun } from '#core/base/lifecycle';
import { NETWORK_URL } from '#shared/addresses';
import { SECOND_MS } from '#shared/days';
import { startCore, startOfflineCore } from './core';
import { startDevice } from './device';

const COMPANY = { label: 'Halcyon Marine', crm_email: 'office@halcyon.example' };
const LOGIN = { managed_client_id: null, label: 'Marina', username: 'anna', url: '', password: 'tide-table' };
/**
 * Held per run of the core, so the counter starts again from 0 with each one; the first two tests
 * rely on that.
 */
const state = perRun(() => ({ visits: 0 }));

// The same body runs twice in one process. Were anything left over, the second run would count 2
// visits and find the company already listed.
test.each([1, 2])('each test has a clean core (%i)', async () => {
  const { bridge } = await startCore();
  expect(++state().visits).toBe(1);
  expect(await bridge.listManagedClients()).toEqual([]);
  await bridge.addManagedClient(COMPANY);
});

test('a restart keeps the disk and the keychain, and forgets memory and timers', async () => {
  const core = await startOfflineCore();
  const login = await core.bridge.addAccount(LOGIN);
  await core.bridge.copyPassword(login.id);
  // `core.host` answers with the current host, so the old one must be kept here to look at its
  // clipboard after the restart.
  const hostBefore = core.host;
  state().visits += 1;

  await core.restart();
  // A timer left from before the restart would have a minute to fire. The old clipboard still
  // holds the password, so none touched it.
  await core.clock.advance(60 * SECOND_MS);
  expect(hostBefore.machine.clipboard).toBe(LOGIN.password);
  expect(state().visits).toBe(0);
  // The old id still yields the password, which takes both the stored record and the key that
  // protects it.
  await core.bridge.copyPassword(login.id);
  expect(core.host.machine.clipboard).toBe(LOGIN.password);
});

test('an offline core reaches nothing', async () => {
  await startOfflineCore();
  await expect(fetch(NETWORK_URL)).rejects.toMatchObject({ cause: { code: 'ECONNREFUSED' } });
});

test('a second device has its own data and the same time, and comes back after it was killed', async () => {
  const core = await startCore();
  const device = await startDevice(core);
  // 90 seconds after the default start of 10:00:00 is 10:01:30, the time expected in the device's
  // log line.
  await core.clock.advance(90 * SECOND_MS);
  await device.bridge.addManagedClient(COMPANY);
  expect(await core.bridge.listManagedClients()).toEqual([]);
  device.bridge.rendererLog('warn', 'bank', 'a line from the second device');
  // The log call is not awaited, so the line must be given time to reach the file before it is
  // read.
  await core.clock.settle();
  const log = readFileSync(join(device.userData, 'logs', 'main.log'), 'utf8');
  expect(log).toMatch(/^2026-06-15T10:01:30.000Z .*a line from the second device/m);

  await device.kill();
  await expect(device.bridge.listManagedClients()).rejects.toThrow('The device has stopped.');
  await device.restart();
  expect(await device.bridge.listManagedClients()).toMatchObject([COMPANY]);
});
