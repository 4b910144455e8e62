/**
 * The app's entry for journeys and the tour. The time is real, and so is every deadline, back-off and debounce. Only
 * the courtesy to a real service is cut short: the gaps between requests, and those between its most frequent polls.
 */
import { existsSync } from 'node:fs';
import { host } from '#core/base/host';
import { setClock, systemClock, type Wait } from '#shared/clock';
import { SECOND_MS } from '#shared/days';

function shortened(ms: number, wait: Wait): number {
  if (wait === 'pause' && ms <= 1.5 * SECOND_MS) return ms / 20;
  if (wait === 'interval' && ms <= 15 * SECOND_MS) return Math.min(ms, 2 * SECOND_MS);
  return ms;
}

setClock({ ...systemClock, schedule: (ms, task, wait) => systemClock.schedule(shortened(ms, wait), task, wait) });
await import('../../src/main');

// Behind the sandbox's proxy the computer would never find itself without a network.
host().system.isOnline = () => !existsSync(process.env.JOURNEY_UNPLUGGED_FILE ?? '');

// The set has a last day, after which no journey could start a budget from the market.
const { MARKET } = await import('#core/budget/market/table');
MARKET.review_by = '9999-12-31';
