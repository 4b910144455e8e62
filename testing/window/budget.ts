import type { Locator, Page } from '@playwright/test';
import { DEMO_PEOPLE } from '#sandbox/demo/people';
import { dayParts, localDay } from '#shared/days';
import { AURELIA } from '../sync-log';
import type { AppWindow } from './app';
import { companyId, loadNextAs, openTab, type Place } from './demo';

export function thisYear(): number {
  return dayParts(localDay()).year;
}

/** A tab of the budget's own page. */
export function budgetTab(page: Page, name: string): Locator {
  return page.locator('.b2').getByRole('tab', { name });
}

/** Opens a company's budget, and waits until its page and the cards that read for themselves have drawn. */
export async function openBudget(app: AppWindow, place: Omit<Place, 'tab'> = {}): Promise<void> {
  await openTab(app, { ...place, tab: 'budget' });
  await budgetDrawn(app);
}

/** Opens a company's budget as the owner's own edition shows it, up to the next load of the page. */
export async function openOwnersBudget(app: AppWindow, place: Omit<Place, 'tab'> = {}): Promise<void> {
  await loadNextAs(app, 'lanternwick');
  await openBudget(app, place);
}

export async function budgetDrawn(app: AppWindow): Promise<void> {
  await app.page.locator('.b2:not([aria-busy], :has(.b2-waiting, .k-state[role="status"]))').waitFor();
}

/** Adds a charter to Aurelia's calendar, and opens a revision of that year. A year still to come is approved first. */
export async function reviseAfterCharter({ bridge, sandbox }: AppWindow, fy = thisYear()): Promise<void> {
  const { budget } = sandbox.network;
  if (budget.year(AURELIA, fy).plan.body.status === 'proposed') budget.ownersPhone(AURELIA, fy).approve();
  const days = { starts_on: `${fy}-12-20`, ends_on: `${fy}-12-27` };
  const charter = { v: 1, kind: 'charter', status: 'confirmed', name: 'Marlowe', fee_minor: 9_000_000, ...days };
  // The app tells a change of the calendar by its time, which is kept to the second.
  sandbox.network.clockSkewMs += 2000;
  budget.write(AURELIA, 'rec.period', `qz:rec:${crypto.randomUUID()}`, charter);
  sandbox.network.clockSkewMs -= 2000;
  budget.as(AURELIA, fy, DEMO_PEOPLE.captain.uid).revise('A Christmas charter was added');
  await bridge.syncLogNow(null);
}

/** Starts this year for Boreas, who has no budget in it, as a draft from the market. Answers her id on this device. */
export async function draftBoreasYear(app: AppWindow): Promise<number> {
  const mcId = await companyId(app, 'boreas');
  const profile = { loa_cm: 4500, band: '40-50', use: 'charter_and_owner', programme: 'med_single', crew_on_paper: 9 };
  const use = { owner_days: 30, owner_guests: 8, owner_guest_days: 240, engine_h_owner: 300, marina_nights: 40 };
  const { year } = dayParts(localDay());
  if (!(await app.bridge.budget2Plan(mcId, year)))
    await app.bridge.budget2Seed(mcId, year, { profile, use, from: 'market' });
  return mcId;
}

/** Drafts a year of Aurelia's that has no plan yet, and proposes it. */
export async function proposeFirstTime(app: AppWindow, year: number): Promise<void> {
  const mcId = await companyId(app, 'aurelia');
  const profile = { loa_cm: 4500, band: '40-50', use: 'charter_and_owner', programme: 'med_single', crew_on_paper: 9 };
  const use = { owner_days: 30, owner_guests: 8, owner_guest_days: 240, engine_h_owner: 300, marina_nights: 40 };
  await app.bridge.budget2Seed(mcId, year, { profile, use, from: 'market' });
  await app.bridge.budget2Propose(mcId, year, 'A first look at the year');
  await app.bridge.syncLogNow(null);
}
