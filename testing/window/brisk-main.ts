/**
 * The app's entry for journeys and the tour. The time is real, and so is every deadline, back-off and debounce. Only
 * the courtesy to a real service is cut short: the gaps between requests, and those between its most frequent polls.
 */
import { existsSync } from 'node:fs';
import { launch } from '#core/app/launch';
import { setHost } from '#core/base/host';
import { createChromiumHost } from '#host/chromium';
import { setClock, systemClock, type Wait } from '#shared/clock';
import { SECOND_MS } from '#shared/days';

function shortened(ms: number, wait: Wait): number {
  if (wait === 'pause' && ms <= 1.5 * SECOND_MS) return ms / 20;
  if (wait === 'interval' && ms <= 15 * SECOND_MS) return Math.min(ms, 2 * SECOND_MS);
  return ms;
}

setClock({ ...systemClock, schedule: (ms, task, wait) => systemClock.schedule(shortened(ms, wait), task, wait) });

const host = createChromiumHost(import.meta.dirname);
const { windows, system } = host;

// Behind the sandbox's proxy the computer would never find itself without a network.
system.isOnline = () => !existsSync(process.env.JOURNEY_UNPLUGGED_FILE ?? '');

// A journey that begins at a place has the main window open without its shell, and then loads that once, at the place.
if (process.env.JOURNEY_WITHOUT_SHELL) {
  const openPage = windows.openPage.bind(windows);
  windows.openPage = (options) => {
    windows.openPage = openPage;
    // The question mark makes a query of what follows in a page's path.
    const window = openPage({ ...options, page: 'icon.svg?' });
    void window.loaded.then(() => Object.assign(window, { page: options.page }));
    return window;
  };
}

setHost(host);
void launch();

// The set has a last day, after which no journey could start a budget from the market.
const { MARKET } = await import('#core/budget/market/table');
MARKET.review_by = '9999-12-31';
