/*
 * Takes a captain through two maintenance jobs: quotes are asked for and the first job is marked
 * done, then a half-written note on the second is protected from a link. The steps build on one
 * another, since the cost and the hours entered show up on the job afterwards.
 */
import { expect } from '@playwright/test';
import { localDay } from '#shared/days';
import { test } from '#testing/window';
import { openTab } from '#testing/window/demo';

test('the captain asks for quotes, and marks a job done after a reading that is too low', async ({ openDemo }) => {
  const { app } = await openDemo({ as: 'captain', blank: true });
  const { page } = app;
  // This finds whichever sheet is open when it is used, so it serves for the quotes and for both
  // “Mark done” sheets.
  const sheet = page.getByRole('dialog');
  const spoken = page.locator('#qz-live-status');
  await openTab(app, { tab: 'company', params: { view: 'maintenance' } });
  await page.getByRole('row', { name: /Port engine oil/ }).click();
  await expect(page.getByText('Job sheet · Port engine oil')).toBeVisible();
  await expect(page.getByText('Port engine oil due')).toBeVisible();

  await page.getByRole('button', { name: 'Get 3 quotes' }).click();
  for (const supplier of [/Kalkara/, /Meridian/, /Noordzee/])
    await sheet.getByRole('checkbox', { name: supplier }).check();
  // The hold is set before the click, so that the request can't slip past it. Until the release,
  // the first asking is surely unfinished.
  const asking = app.sandbox.hold('/quotes');
  await sheet.getByRole('button', { name: 'Ask for quotes' }).click();
  await asking.arrived;
  // Typing draws the buttons anew, yet the step is still under way.
  await sheet.getByLabel('Message to the suppliers').fill('Before Friday');
  // This second click falls while the first request is held, and it must send nothing. The count
  // of one request below would show it.
  await sheet.getByRole('button', { name: 'Ask for quotes' }).click();
  asking.release();
  await expect(spoken).toHaveText('Quotes asked from 3 suppliers');
  expect(app.sandbox.requests('/quotes')).toHaveLength(1);

  await page.getByRole('button', { name: 'Mark done…' }).click();
  await sheet.getByLabel('Hour reading').fill('4100');
  await sheet.getByLabel('Done on').fill(localDay());
  // The comma is read as a decimal sign. 1960.50 against an expected 1840.00 gives the “€120.50
  // over” below.
  await sheet.getByLabel('Actual cost').fill('1960,50');
  await sheet.getByRole('button', { name: 'Mark done' }).click();
  await expect(sheet.getByText('The meter already read 4180 h')).toBeVisible();
  // 4100 lies under the 4180 already recorded and is refused. Only the reading is typed again, so
  // the date and the cost must have stayed in the sheet.
  await sheet.getByLabel('Hour reading').fill('4190');
  await sheet.getByRole('button', { name: 'Mark done' }).click();
  await expect(page.getByText('€120.50 over')).toBeVisible();
  await expect(page.getByText('Propulsion · 4,190 h')).toBeVisible();
  await expect(page.getByText('Port engine oil due')).toBeHidden();

  // A link to the order would take the sheet away.
  await page.getByRole('row', { name: /Generator 1 service/ }).click();
  await page.getByRole('button', { name: 'Mark done…' }).click();
  await sheet.getByLabel('Notes').fill('New impeller');
  await sheet.getByRole('button', { name: 'AUR-ENG-0001' }).click();
  await page.getByRole('button', { name: 'Stay' }).click();
  await expect(sheet.getByLabel('Notes')).toHaveValue('New impeller');
});
