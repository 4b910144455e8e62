/*
 * Checks the yacht page and the voyage as a person would use them. The first test compares facts
 * taken from papers with facts typed by hand, the second walks through the days by keyboard and
 * follows a payment there and back. Both start with one company and end with boreas, in the same
 * app.
 */
import { expect } from '@playwright/test';
import { SILENT_DAYS_AGO } from '#sandbox/demo/voyage';
import { addDays, localDay, utcDay } from '#shared/days';
import { test } from '#testing/window';
import { press } from '#testing/window/controls';
import { openTab } from '#testing/window/demo';
import { chooseDays, openWithLiveMap, voyageDays } from '#testing/window/vessel';

test('her papers fill the yacht page, and the sheet takes only what they leave open', async ({ openDemo }) => {
  const { app } = await openDemo({ tab: 'company' });
  const { page } = app;
  const particulars = page.getByRole('region', { name: 'Particulars' });
  await expect(particulars).toContainText('42.5 m · 398 GT');
  await expect(particulars.getByTitle(/392 — Class Certificate/)).toHaveText('a paper differs');
  await press(page, 'Type a fact');
  // A fact that her papers give cannot be typed over.
  await expect(page.getByLabel(/^IMO number/)).toBeDisabled();
  await press(page, 'Cancel');

  await openTab(app, { company: 'boreas', tab: 'company' });
  await press(page, 'Type a fact');
  // The length is typed with a comma and its unit, and is expected below as 52.6 m.
  await page.getByLabel('Length overall (m)').fill('52,6 m');
  // The first six digits times 7 down to 2 give 63 + 54 + 40 + 24 + 9 + 4 = 194, so the last digit
  // must be 4. This number ends in 5 and is turned down; the one typed next passes.
  await page.getByLabel('IMO number').fill('9986325');
  await page.keyboard.press('Enter');
  await expect(page.getByText('That IMO number does not pass its check digit')).toBeVisible();
  await page.getByLabel('IMO number').fill('9986324');
  await page.keyboard.press('Enter');
  await expect(particulars).toContainText('52.6 m');
  // The two facts are the length and the IMO number typed above.
  await expect(particulars).toContainText('2 of 15 facts');
});

test('the voyage leads from day to day, to a payment and back', async ({ openDemo }) => {
  const { app } = await openDemo({ tab: 'company' });
  const { page } = app;
  const place = page.locator('.vy-place');
  await openWithLiveMap(app, { tab: 'voyage' });
  await expect(voyageDays(page)).toHaveCount(7);
  await press(page, 'Season');
  await expect(page.getByRole('heading', { name: 'Ports this season' })).toBeVisible();

  // One day later than the silent day, so that a single step back lands on it.
  const afterSilence = addDays(utcDay(), 1 - SILENT_DAYS_AGO);
  // The later day is given first, and the range still has to come out as 40 days, both ends
  // counted.
  await chooseDays(page, afterSilence, addDays(afterSilence, -39));
  await expect(voyageDays(page)).toHaveCount(40);
  await expect(page.getByText('Agay, France').first()).toBeVisible();
  await page.keyboard.press('ArrowLeft');
  await expect(place).toContainText('No AIS that day');

  // A locator looks again at each use, so this one means the first payment of whichever day is
  // shown.
  const payment = page.locator('.vy-payment').first();
  await page.keyboard.press('ArrowLeft');
  // The loop steps back before it looks, so the day reached by the press above is passed over
  // without being checked.
  do await page.keyboard.press('ArrowLeft');
  while (!(await payment.isVisible()));
  // The day is noted before the payment is opened, to be compared after the way back.
  const day = await place.innerText();
  await payment.click();
  await expect(page.locator('.tc-where-pane')).toContainText('her time');
  await page.getByRole('button', { name: 'See that day on the voyage' }).click();
  // The text was read as it is rendered, so it has to be compared in that form too.
  await expect(place).toHaveText(day, { useInnerText: true });

  await openTab(app, { company: 'boreas', tab: 'voyage' });
  await chooseDays(page, addDays(localDay(), -120), localDay());
  await page
    .getByRole('button', { name: /Palma \(approx\.\)/ })
    .first()
    .click();
  await expect(place).toContainText('Approximate — from card payments in Palma, not AIS');
});
