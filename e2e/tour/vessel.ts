/*
 * Lists the stops for the yacht's own page and her voyage, with a live map, without one, and on a
 * day with a card payment. `openPaidDay` finds such a day by walking back through the voyage, and
 * two stops go on from it. Where the map is part of what is shown, `mapDrawn` comes last.
 */
import { addDays, localDay } from '#shared/days';
import type { AppWindow } from '#testing/window/app';
import { press } from '#testing/window/controls';
import { openTab } from '#testing/window/demo';
import type { Stop } from '#testing/window/tour';
import { chooseDays, mapDrawn, openWithLiveMap, voyageDays } from '#testing/window/vessel';

async function openPaidDay(app: AppWindow, company: 'aurelia' | 'boreas'): Promise<void> {
  await openTab(app, { company, tab: 'voyage' });
  // The demo's payments of today may be later than now, when nobody knows yet where she is.
  await chooseDays(app.page, addDays(localDay(), -41), addDays(localDay(), -1));
  // From 41 days ago to yesterday is 41 days with both ends counted. Counting starts at 0, so
  // number 40 is the last of them, and its presence means that the whole range is drawn.
  await voyageDays(app.page).nth(40).waitFor();
  const hasPaid = () => app.page.locator('.vy-payment', { hasText: 'card' }).first().isVisible();
  // Forty steps back lead from the last of 41 days to the first, which bounds the walk when no day
  // has a card payment.
  for (let back = 0; back < 40 && !(await hasPaid()); back++) await app.page.keyboard.press('ArrowLeft');
}

export const stops: Stop[] = [
  {
    name: 'yacht',
    go: (app) => openWithLiveMap(app, { tab: 'company' }),
  },
  {
    name: 'details',
    async go(app) {
      await openTab(app, { tab: 'company' });
      await press(app.page, 'Type a fact');
    },
  },
  {
    name: 'unknown',
    async go(app) {
      await openTab(app, { company: 'boreas', tab: 'company' });
      await mapDrawn(app.page);
    },
  },
  {
    name: 'voyage',
    async go(app) {
      await openWithLiveMap(app, { tab: 'voyage' });
      await app.page.locator('.vy-port').first().waitFor();
      await mapDrawn(app.page);
    },
  },
  {
    name: 'estimate',
    async go(app) {
      await openPaidDay(app, 'boreas');
      await mapDrawn(app.page);
    },
  },
  {
    name: 'where-she-was',
    async go(app) {
      await openPaidDay(app, 'aurelia');
      await app.page.locator('.vy-payment', { hasText: 'card' }).first().click();
      await app.page.locator('.tc-where-thumb img').scrollIntoViewIfNeeded();
    },
  },
  {
    name: 'sketch',
    async go(app) {
      // The network goes away before the tab opens, so the voyage is drawn as a sketch. It comes
      // back only once the line is there, for whatever uses this app next.
      app.sandbox.setOffline(true);
      await openTab(app, { tab: 'voyage' });
      await app.page.locator('.vy-sketch polyline').waitFor();
      app.sandbox.setOffline(false);
    },
  },
];
