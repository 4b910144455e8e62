/*
 * Opens the company tab's maintenance view as the captain, and for two of the stops presses one
 * button there.
 */
import type { AppWindow } from '#testing/window/app';
import { openTab } from '#testing/window/demo';
import type { Stop } from '#testing/window/tour';

/**
 * The job sheet's text is awaited before the press; without `button` the stop ends on the plan
 * itself.
 */
async function openPlan(app: AppWindow, button?: string): Promise<void> {
  await openTab(app, { tab: 'company', params: { view: 'maintenance' } });
  await app.page.getByText(/^Job sheet/).waitFor();
  if (button) await app.page.getByRole('button', { name: button }).click();
}

export const stops: Stop[] = [
  { name: 'plan', as: 'captain', go: (app) => openPlan(app) },
  { name: 'mark-done', as: 'captain', go: (app) => openPlan(app, 'Mark done…') },
  { name: 'quotes', as: 'captain', go: (app) => openPlan(app, 'Get 3 quotes') },
];
