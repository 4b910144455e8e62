/** The engine's defaults suit a server that has its machine to itself. This app lies open all day beside others. */
import { performance } from 'node:perf_hooks';
import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';
import { backgroundEvery } from '#core/base/background';
import { SECOND_MS } from '#shared/days';

/** Left alone, the heap grows to four times what is in use before it is collected. */
const GROWTH_PERCENT = 30;

const LOOK_EVERY_MS = 10 * SECOND_MS;
/**
 * At rest, the event loop is busy for less than this share of the time. Someone who looks through the tabs keeps it busier, and
 * must not be held up.
 */
const RESTING_SHARE = 0.05;
/** What has grown by less since it was last collected at rest is left as it is. */
const WORTH_COLLECTING_BYTES = 32 * 1024 * 1024;

/**
 * The engine gives the emptied pages back to the system some seconds later. Its last resort does so at once, but collects several
 * times over, which holds up the core for a third of a second.
 */
function collectEverything(): Promise<void> {
  setFlagsFromString('--expose-gc');
  return runInNewContext('gc')({ type: 'major', execution: 'async', flavor: 'regular' });
}

/** The bytes of files that were read lie outside the heap, which need not grow for them to fill the memory. */
function collectableBytes(): number {
  const { heapTotal, external } = process.memoryUsage();
  return heapTotal + external;
}

/** A pass over a large ledger leaves hundreds of megabytes behind, which a resting engine would keep for minutes. */
export function keepHeapSmall(): void {
  setFlagsFromString(`--heap-growing-percent=${GROWTH_PERCENT}`);
  let lastLook = performance.eventLoopUtilization();
  let settledBytes = collectableBytes();
  backgroundEvery(LOOK_EVERY_MS, '[app] giving memory back', async () => {
    const { utilization } = performance.eventLoopUtilization(lastLook);
    lastLook = performance.eventLoopUtilization();
    const bytes = collectableBytes();
    settledBytes = Math.min(settledBytes, bytes);
    if (utilization > RESTING_SHARE || bytes < settledBytes + WORTH_COLLECTING_BYTES) return;
    await collectEverything();
    settledBytes = collectableBytes();
  });
}
