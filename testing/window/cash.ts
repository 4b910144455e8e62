import type { AppWindow } from './app';
import { openBudget } from './budget';
import { companyId, type Place } from './demo';

/** Opens Budget › Cash, and waits for the forecast. */
export async function openCash(app: AppWindow, company?: Place['company']): Promise<void> {
  await openBudget(app, { company, params: { view: 'cash' } });
}

/** Opens Aurelia's budget of the year of its latest withdrawal, which early in a year is the one before. */
export async function openAtmYear(app: AppWindow): Promise<void> {
  const [latest] = await app.bridge.cashAtm(await companyId(app, 'aurelia'));
  await openBudget(app, { params: { fy: latest?.on.slice(0, 4) ?? '' } });
}
