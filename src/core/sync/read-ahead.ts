/** What most tabs of a company wait for, read while the person looks at the first one. */
import { attempt, backgroundAfter } from '#core/base/background';
import { perRun } from '#core/base/lifecycle';
import { readYearAhead } from '#core/budget/service/report';
import { readChartsAhead } from '#core/company/overview/chart-facts';
import { readBillsAhead } from '#core/payments/to-pay/view';
import { dataVersion } from '#core/store/db';
import type { Cancel } from '#shared/clock';
import { SECOND_MS } from '#shared/days';

/** By then the tab that the person opened has read what it needs. */
const READ_AHEAD_MS = 1.5 * SECOND_MS;

const next = perRun<{ cancel?: Cancel }>(() => ({}));

/**
 * The budget's year goes first, since most tabs wait for it. What is read while rows are written is not kept, and would
 * only hold up what the person opens. So it waits until nothing was written for a while.
 */
export function readAhead(mcId: number | null): void {
  next().cancel?.();
  if (mcId === null) return;
  const version = dataVersion();
  next().cancel = backgroundAfter(READ_AHEAD_MS, '[sync] reading ahead', async () => {
    if (dataVersion() !== version) return readAhead(mcId);
    await attempt('[budget] the year ahead', () => readYearAhead(mcId));
    await attempt('[overview] the charts ahead', () => readChartsAhead(mcId));
    await attempt('[bills] those to pay ahead', () => readBillsAhead(mcId));
  });
}
