/*
 * Feeds made-up crashes to the handler in an offline core, then reads back the log text and the
 * stored notices.
 */
import { expect, test } from 'vitest';
import { noticesFor } from '#core/store/notices';
import { range } from '#shared/collections';
import { startOfflineCore } from '#testing/core';
import { onCrash } from './crash-log';

/**
 * The node: frames and <anonymous> are passed over, "(copy)" and the backslashes must still yield
 * a file name, and outer.js falls away as the fourth frame.
 */
const STACK = `TypeError: the account of A. Customer
    at post (file:///app/ledger/post.js:12:3)
    at process.tick (node:internal/process/task_queues:95:5)
    at async node:internal/modules/run_main:1:1
    at async /app (copy)/run.js:7:1
    at Array.map (<anonymous>)
    at start (C:\\app\\main.js:3:9)
    at outer (/app/outer.js:1:1)`;

test('a line names the error and three frames of ours, never the message', async () => {
  const core = await startOfflineCore();
  // Characters that could break up the line are stripped: "Type Error" becomes TypeError and "E
  // X/1" becomes EX1.
  const error = onCrash('uncaught', { name: 'Type Error', code: 'E X/1', stack: STACK });
  // A thrown string is named by its type and has no stack, hence "string at unknown".
  const thrownText = onCrash('rejection', 'oops');
  expect(core.logText()).toContain(
    `error [crash] ${error?.id} uncaught exception TypeError code=EX1 at post.js:12 < run.js:7 < main.js:3\n`,
  );
  expect(core.logText()).toContain(`[crash] ${thrownText?.id} unhandled rejection string at unknown\n`);
  expect(core.logText()).not.toContain('Customer');
});

test('21 crashes in a minute write 20 lines, and the next minute writes again', async () => {
  const core = await startOfflineCore();
  const crashes = range(21).map(() => onCrash('uncaught', new Error('again')));
  expect(crashes.indexOf(null)).toBe(20);
  expect(core.logText().match(/\[crash\]/g)).toHaveLength(20);
  // The count starts afresh only after more than 60,000 ms.
  await core.clock.advance(60_001);
  expect(onCrash('uncaught', new Error('later'))).not.toBeNull();
});

test('three notices are handed on in a launch, repeats included and broken pipes not', async () => {
  await startOfflineCore();
  // EPIPE uses up none of the three. Both A's count but share one key, so C comes too late and two
  // notices remain.
  for (const thrown of [{ name: 'Pipe', code: 'EPIPE' }, { name: 'A' }, { name: 'A' }, { name: 'B' }, { name: 'C' }]) {
    onCrash('uncaught', thrown);
  }
  expect(noticesFor(1).map((notice) => notice.once_key)).toEqual([
    'crash:uncaught:B:-:2026-06-15',
    'crash:uncaught:A:-:2026-06-15',
  ]);
});
