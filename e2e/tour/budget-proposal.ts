/*
 * Shows a budget year proposed for the first time, proposed again and approved, syncing the log
 * after the approval so that the page opens on it.
 */
import { dayParts, localDay } from '#shared/days';
import { AURELIA } from '#testing/sync-log';
import { openBudget, proposeFirstTime } from '#testing/window/budget';
import type { Stop } from '#testing/window/tour';

/**
 * Read once when the module loads, so all stops agree on the year.
 */
const { year } = dayParts(localDay());

export const stops: Stop[] = [
  {
    name: 'proposed',
    async go(app) {
      await proposeFirstTime(app, year + 2);
      await openBudget(app, { params: { fy: String(year + 2) } });
    },
  },
  { name: 'proposed-again', go: (app) => openBudget(app, { params: { fy: String(year + 1) } }) },
  {
    name: 'approved',
    async go(app) {
      app.sandbox.network.budget.ownersPhone(AURELIA, year + 1).approve();
      await app.bridge.syncLogNow(null);
      await openBudget(app, { params: { fy: String(year + 1) } });
    },
  },
];
