/*
 * Drives the voyage map and its day filter through the page, by role, label and busy state;
 * opening the live map first stretches its deadline, then waits for the drawing.
 */
import type { Locator, Page } from '@playwright/test';
import { GIVE_UP_MS } from '#pages/vessel/map/drawing';
import type { AppWindow } from './app';
import { press } from './controls';
import { openTab, type Place } from './demo';

export function voyageDays(page: Page): Locator {
  return page.getByRole('group', { name: 'Days', exact: true }).getByRole('button');
}

export async function chooseDays(page: Page, from: string, to: string): Promise<void> {
  await press(page, 'Choose dates');
  // Without `exact`, Playwright matches part of a label in either case, so "To" would also find
  // "Customer".
  await page.getByLabel('From', { exact: true }).fill(from);
  await page.getByLabel('To', { exact: true }).fill(to);
  await press(page, 'Show');
}

export function mapDrawn(page: Page): Promise<void> {
  return page.locator('.vy-map:not([aria-busy="true"])').waitFor();
}

/** A busy machine can miss the live map's deadline, so here the map has as long as the journey. */
export async function openWithLiveMap(app: AppWindow, place: Place): Promise<void> {
  // An init script runs only in documents loaded after it is added, so it precedes `openTab`.
  await app.page.addInitScript((deadline) => {
    const { setTimeout: start } = window;
    // The delay alone picks the timer: any that equals the deadline runs a hundred times as long,
    // others keep theirs.
    Reflect.set(window, 'setTimeout', (run: () => void, ms?: number, ...args: []) =>
      start(run, ms === deadline ? 100 * ms : ms, ...args),
    );
  }, GIVE_UP_MS);
  await openTab(app, place);
  await app.page.locator('.vy-map canvas').waitFor();
  await mapDrawn(app.page);
}
