import { perRun } from '#core/app/lifecycle';
import { primaryOf } from '#core/store/companies';
import { areasRun } from './companions/areas';
import { keysRun } from './companions/keys';
import { readersRun } from './companions/readers';
import { SyncQueue } from './queue';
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
