/** What most tabs of a company wait for, read while the person looks at another. */
import { attempt, backgroundAfter } from '#core/base/background';
import { perRun } from '#core/base/lifecycle';
import { readYearAhead } from '#core/budget/service/report';
import { readChartsAhead } from '#core/company/overview/chart-facts';
import { readBillsAhead } from '#core/payments/to-pay/view';
import { dataVersion } from '#core/store/db';
import { type Cancel, steadyNow } from '#shared/clock';
import { MINUTE_MS, SECOND_MS } from '#shared/days';

/** By then the tab that the person opened has read what it needs. */
const READ_AHEAD_MS = 1.5 * SECOND_MS;
/** Whoever has opened no tab for so long is hardly about to. */
const FOLLOWED_MS = 10 * MINUTE_MS;
/** A large company's year takes a second to read. */
const LEAST_GAP_MS = 10 * SECOND_MS;

interface Ahead {
  /** The company on screen. */
  mcId: number | null;
  /** When the person opened a tab, or came back to the app. */
  seenAt: number;
  readAt: number;
  /** Ends the wait for a quiet moment. */
  cancel?: Cancel;
}

const ahead = perRun<Ahead>(() => ({ mcId: null, seenAt: 0, readAt: 0 }));

/**
 * What is read while rows are written is not kept, and would only hold up what the person opens. So it waits until
 * nothing was written for a while.
 */
function onceQuiet(read: () => Promise<void>): void {
  const version = dataVersion();
  ahead().cancel = backgroundAfter(READ_AHEAD_MS, '[sync] reading ahead', async () => {
    ahead().cancel = undefined;
    if (dataVersion() === version) await read();
    else onceQuiet(read);
  });
}

/** The budget's year goes first, since most tabs wait for it. */
async function readFigures(mcId: number): Promise<void> {
  await attempt('[budget] the year ahead', () => readYearAhead(mcId));
  await attempt('[overview] the charts ahead', () => readChartsAhead(mcId));
  ahead().readAt = steadyNow();
}

export function readAhead(mcId: number | null): void {
  ahead().cancel?.();
  Object.assign(ahead(), { mcId, seenAt: steadyNow(), cancel: undefined });
  if (mcId === null) return;
  onceQuiet(async () => {
    await readFigures(mcId);
    await attempt('[bills] those to pay ahead', () => readBillsAhead(mcId));
  });
}

/** Call it now and then while the app has the focus: what has changed is read again, and the rest isn't forgotten. */
export function readAgain({ isBack = false } = {}): void {
  if (isBack) ahead().seenAt = steadyNow();
  const { mcId, seenAt, readAt, cancel } = ahead();
  const isDue = steadyNow() - readAt >= LEAST_GAP_MS && steadyNow() - seenAt < FOLLOWED_MS;
  if (mcId !== null && !cancel && isDue) onceQuiet(() => readFigures(mcId));
}
