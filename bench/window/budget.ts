/** The budget's screens over the large company. */
import { dayParts, localDay } from '#shared/days';
import type { AppWindow } from '#testing/window/app';
import { openTab } from '#testing/window/demo';
import { timeOnce } from '../frame/measure';
import { timeClick, timeTab } from './screens';

/** Opens the budget, zooms to this month and opens the grid. The floor is one report and one series, asked for directly. */
export async function timeBudget(app: AppWindow, mcId: number) {
  const { bridge, page } = app;
  const { year } = dayParts(localDay());
  const open = await timeTab(app, 'Budget');
  const month = await timeClick(page.locator('.b2-column.b2-now'), '.b2-zoom-table');
  const grid = await timeClick(page.getByRole('tab', { name: 'Grid' }), '.b2-heat');

  // The core shares what it has read until something changes, and the floor must read it afresh.
  const period = { kind: 'crew_only', starts_on: localDay(), ends_on: localDay() };
  await openTab(app, { company: null });
  await bridge.b0250SavePeriod(mcId, null, period);
  const floor = await timeOnce(async () => {
    await bridge.budget2Report(mcId, year);
    await bridge.b0250Series(mcId, year, {});
  });
  return { open, month, grid, floor };
}
