import { perRun } from '#core/base/lifecycle';
import { keysRun } from '#core/sharing/pass/companions/keys';
import { SyncQueue } from '#core/sharing/pass/queue';
import { primaryOf } from '#core/store/companies';
import { areasRun } from './companions/areas';
import { readersRun } from './companions/readers';
import { runOne } from './run';

/** Companies that run at the same time in each pool. */
const POOL = 4;
const COMPANION = { limit: POOL, queueRunning: true };

export const pools = perRun(() => ({
  passes: new SyncQueue(runOne, { limit: POOL }),
  readers: new SyncQueue(readersRun, COMPANION),
  areas: new SyncQueue(areasRun, COMPANION),
  keys: new SyncQueue(keysRun, COMPANION),
}));

/** The person looks at this company, so it goes first in every pool. */
export function focusCompany(mcId: number): void {
  const primaryId = primaryOf(mcId);
  for (const pool of Object.values(pools())) pool.setOnScreen(primaryId);
}
