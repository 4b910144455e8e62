/*
 * Checks, against a started offline core, how the one import window is opened, reused and closed,
 * and which import steps are announced. Requests go in through the bridge; the outcome is read
 * from the host's list of windows and from the events that each window received.
 */
import { expect, test } from 'vitest';
import { startOfflineCore } from '#testing/core';
import { startImport } from '#testing/fixtures/imports';
import { addBank } from '#testing/fixtures/store';

test('there is one import window, which is told of another company and hands one back', async () => {
  const { bridge, host, events } = await startOfflineCore();
  const primary = addBank();
  const second = addBank();
  const importWindows = () => host.windows.pages().filter(({ page }) => page === 'import');

  await bridge.importOpenWindow(second);
  const [window] = importWindows();
  // The second bank was asked for, yet the query names the first: both belong to one company,
  // which goes by its primary.
  expect(window?.options.query).toEqual({ mc: String(primary) });
  await bridge.importOpenWindow(second);
  await bridge.importOpenWindow(null);
  expect(importWindows()).toHaveLength(1);
  expect(window?.timesFocused).toBe(2);
  expect(window?.end.events('importFocus')).toEqual([[primary], [null]]);
  expect(events('importFocus')).toEqual([]);

  // The window closes before it could hear the answer.
  void window?.end.bridge.importShowRecords(second);
  // Polled, since the call above is not awaited.
  await expect.poll(() => events('recordsWanted')).toEqual([[primary]]);
  expect(importWindows()).toEqual([]);
  await bridge.importOpenWindow(null);
  expect(importWindows()[0]?.options.query).toEqual({});
});

test('every window hears of an import that was written or taken back, and none of one whose decisions were', async () => {
  const { bridge, clock, events } = await startOfflineCore();
  const mcId = addBank();
  const { id } = await startImport(mcId, ['Date,Supplier,Number,Total', '10/06/2026,Kalkara,1,45']);
  await bridge.importDecide(id, 0, { action: 'no-payment' });
  expect(await bridge.importUndo(id)).toMatchObject({ takenBack: 0, summary: { status: 'open' } });
  // The undo took back a decision but no written record, so there is nothing to announce.
  expect(events('importDone')).toEqual([]);

  await bridge.importDecide(id, 0, { action: 'no-payment' });
  await clock.run(bridge.importCommit(id));
  expect(events('importDone')).toEqual([[mcId]]);
  expect(await bridge.importUndo(id)).toMatchObject({ takenBack: 1, summary: { status: 'undone' } });
  // One event is the commit's, the other that of the undo that took a record back.
  expect(events('importDone')).toHaveLength(2);
});
