/*
 * Exercises the core as a whole through an offline start: restarts, settings sent by a page, the
 * order of background work, window events and launch with jobs. Time moves only when a test
 * advances the clock. Failures in background work are logged rather than thrown, so several tests
 * read the log text to find them or to rule them out.
 */
import { expect, test, vi } from 'vitest';
import { background, backgroundAfter, backgroundIdle, defer } from '#core/base/background';
import { onStop, perRun } from '#core/base/lifecycle';
import { db } from '#core/store/db';
import { MINUTE_MS } from '#shared/days';
import { startOfflineCore } from '#testing/core';
import { addBank } from '#testing/fixtures/store';

test('a restart ends timers and forgets state, and keeps what was stored', async () => {
  const core = await startOfflineCore();
  const state = perRun(() => ({ count: 0 }));
  const timer = vi.fn();
  state().count = 5;
  backgroundAfter(1000, '[test] timer', timer);
  // A stop handler that throws must be logged and must not keep the restart from finishing.
  onStop(() => {
    throw new Error('will not close');
  });
  await core.bridge.setSettings({ digest_hour: 7, payments_enabled: false });

  await core.restart();
  // Moves the clock by the timer's full delay, so a timer that had outlived the restart would fire
  // here.
  await core.clock.advance(1000);
  expect(state().count).toBe(0);
  expect(timer).not.toHaveBeenCalled();
  expect(core.logText()).toContain('will not close');
  expect(await core.bridge.getSettings()).toMatchObject({ digest_hour: 7, payments_enabled: true });
});

test('a page changes its own settings, and none that a feature keeps or that cost the companies money', async () => {
  const { bridge } = await startOfflineCore();
  // @ts-expect-error A page can send anything.
  await expect(bridge.setSettings({ digest_hour: 8, revolut_relay: {} })).rejects.toThrow('"revolut_relay"');
  // This key does have a default, unlike revolut_relay above, and is refused for its `reader_`
  // prefix.
  await expect(bridge.setSettings({ reader_monthly_cap_usd: 0 })).rejects.toThrow(
    'is not a setting that can be changed here',
  );
  // digest_hour is still 9 although 8 was a valid value sent ahead of the refused key: the whole
  // change is checked before any of it is stored.
  expect(await bridge.getSettings()).toMatchObject({ digest_hour: 9, reader_monthly_cap_usd: 100 });
});

test('deferred steps follow the immediate ones in order, and a failure stops only its own', async () => {
  const core = await startOfflineCore();
  const order: string[] = [];
  defer('[test] first', () => {
    order.push('first');
    throw new Error('broken');
  });
  defer('[test] second', () => order.push('second'));
  // Queued last and yet expected first, which shows that deferred steps wait for immediate ones.
  background('[test] immediate', () => order.push('immediate'));
  await backgroundIdle();
  expect(order).toEqual(['immediate', 'first', 'second']);
  expect(core.logText()).toContain('[test] first failed — broken');
});

test('activating opens the main window only when no window is open', async () => {
  const { host } = await startOfflineCore();
  host.fire('activate');
  expect(host.windows.all()).toHaveLength(1);
  // With its only window closed, the second activation has to open a new one, and the list must
  // then hold just that one.
  host.windows.all()[0]?.close();
  host.fire('activate');
  expect(host.windows.pages().map((window) => window.page)).toEqual(['shell']);
});

test('closing the last window quits, except on macOS', async () => {
  const { host } = await startOfflineCore();
  // The platform is read when the event fires, so one core can serve for both cases.
  Object.assign(host.app, { platform: 'darwin' });
  host.fire('window-all-closed');
  expect(host.exitStatus).toBeNull();
  Object.assign(host.app, { platform: 'linux' });
  host.fire('window-all-closed');
  expect(host.exitStatus).toBe(0);
});

test('after a failed migration the core still opens its window and answers', async () => {
  const core = await startOfflineCore({ jobs: true });
  addBank('Aurora');
  // A missing table, and a view standing where a table is expected, make the migration fail at the
  // next start. The bank was added before that and must still be listed.
  db().exec('DROP TABLE prov_items; DROP TABLE document_merge_log; CREATE VIEW document_merge_log AS SELECT 1');

  await core.restart();
  expect(core.logText()).toContain('[db] migration failed');
  expect(await core.bridge.listManagedClients()).toMatchObject([{ label: 'Aurora' }]);
});

test('every launch step and timer runs without a failure, also with no network', async () => {
  const core = await startOfflineCore({ jobs: true });
  addBank();
  await core.restart();
  // A minute is enough to reach the launch timers set for 8 and 15 seconds.
  await core.clock.advance(MINUTE_MS);
  expect(core.logText()).not.toMatch(/ failed — | error /);
});
