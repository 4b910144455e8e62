import type { Locator, Page } from '@playwright/test';
import type { AppWindow } from './app';
import { press } from './controls';
import { openTab, type Place } from './demo';

export function voyageDays(page: Page): Locator {
  return page.getByRole('group', { name: 'Days', exact: true }).getByRole('button');
}

export async function chooseDays(page: Page, from: string, to: string): Promise<void> {
  await press(page, 'Choose dates');
  await page.getByLabel('From', { exact: true }).fill(from);
  await page.getByLabel('To', { exact: true }).fill(to);
  await press(page, 'Show');
}

export function mapDrawn(page: Page): Promise<void> {
  return page.locator('.vy-map:not([aria-busy="true"])').waitFor();
}

/** A busy machine can miss the live map's deadline while the renderer is cold, so the tab gets further tries. */
export async function openWithLiveMap(app: AppWindow, place: Place): Promise<void> {
  for (let tries = 0; tries < 3; tries++) {
    await openTab(app, place);
    await mapDrawn(app.page);
    if (await app.page.locator('.vy-map canvas').isVisible()) return;
  }
  throw new Error('The live map gave way to the sketch each time.');
}
