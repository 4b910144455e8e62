/*
 * Follows three kinds of output from the budget: the owner's report, the audit export with its
 * period lock, and a set of prices applied to several drafts. Each test opens its own blank demo
 * and goes through the screen, using the bridge to fill in notes or to sync the log. Many checks
 * depend on what must come first: notes before sending, a period short enough before exporting, a
 * preview before applying.
 */
import { expect } from '@playwright/test';
import { dayParts, localDay } from '#shared/days';
import { test } from '#testing/window';
import { openBudget } from '#testing/window/budget';
import { openTab } from '#testing/window/demo';

test('the owner’s report is sent once its lines have their notes, and its line opens in the budget', async ({
  openDemo,
}) => {
  const { app, mcId } = await openDemo({ blank: true });
  const { page, bridge } = app;
  const { year } = dayParts(localDay());
  await openBudget(app);
  await page.getByRole('button', { name: 'Owner report' }).click();
  await expect(page.getByText('01 · Where the year ends')).toBeVisible();
  // A refresh while the report is open must end with the same report on show.
  await page.locator('#tc-refresh').getByRole('button').click();
  await expect(page.locator('#tc-refresh')).toContainText('Up to date');
  await expect(page.getByText('01 · Where the year ends')).toBeVisible();

  // Exact, because the button that confirms is called Send it and would match as well.
  const send = page.getByRole('button', { name: 'Send', exact: true });
  const answer = await bridge.p3Report(mcId, year);
  // The lines that still block sending. A failed answer counts as none, and the test then goes
  // straight on to Send.
  const missing = answer.ok ? answer.data.send.needs_note : [];
  // Early in the year no line may be far off its budget yet.
  if (missing[0]) {
    await expect(send).toBeDisabled();
    // The name in the report leads out of it, to the drawer of that line in the budget.
    await page.getByRole('button', { name: missing[0].name }).first().click();
    await expect(page.locator('.b2-drawer')).toContainText(missing[0].name);
    // The notes go in through the bridge, since typing them is not the point here. The sync and
    // the reopening below bring them to the page, and the report has to be opened again because
    // the click above left it.
    for (const { line } of missing) await bridge.budget2Note(mcId, year, line, 'As agreed with the owner');
    await bridge.syncLogNow(null);
    await openBudget(app);
    await page.getByRole('button', { name: 'Owner report' }).click();
  }
  await send.click();
  await page.getByRole('button', { name: 'Send it' }).click();
  await expect(page.locator('#qz-live-status')).toHaveText('Owner report sent');
  await expect(page.getByText(/^Sent \w{3} \d+ \w{3}$/)).toBeVisible();

  const saved = app.file('report.csv', Buffer.from(''));
  // The answer to the save dialog has to be ready before the click that asks for it.
  app.desktop.answerDialog(saved);
  await page.getByRole('button', { name: 'CSV' }).click();
  await expect(page.locator('#qz-live-status')).toHaveText('Saved report.csv');
  await page.keyboard.press('Escape');
  await expect(page.getByRole('tab', { name: 'Overview' })).toBeVisible();
});

test('a period is locked, unlocked and locked again, and its export lands in Records', async ({ openDemo }) => {
  const { app } = await openDemo({ blank: true });
  const { page } = app;
  const spoken = page.locator('#qz-live-status');
  const sheet = page.getByRole('dialog');
  await openBudget(app);
  await page.getByRole('button', { name: 'Export…' }).click();

  // Used twice, to show that a period can be locked again after it was unlocked. The inner button
  // is looked up in the sheet and by its exact name, apart from the one on the page that starts
  // with the same word.
  const lock = async () => {
    await page.getByRole('button', { name: /^Lock the period through/ }).click();
    await sheet.getByRole('button', { name: 'Lock', exact: true }).click();
    await expect(page.getByText('Period lock · locked')).toBeVisible();
  };
  await lock();
  await page.getByRole('button', { name: 'Unlock…' }).click();
  // Unlocking takes a reason, which goes in the log. Locking is done without one.
  await sheet.getByLabel('Why (in the log)').fill('A late invoice');
  await sheet.getByRole('button', { name: 'Unlock', exact: true }).click();
  await expect(spoken).toHaveText('Period unlocked — logged');
  await lock();
  await expect(page.getByText(/\(you\)/)).toBeVisible();

  const run = page.getByRole('button', { name: 'Export', exact: true });
  const to = page.getByLabel('To', { exact: true });
  const { year } = dayParts(localDay());
  await page.getByLabel('From', { exact: true }).fill(`${year - 1}-01-01`);
  // From January of last year to the end of February is 12 + 2 = 14 months, one more than a file
  // may cover. The second try ends in December and has 12.
  await to.fill(`${year}-02-28`);
  await run.click();
  await expect(page.getByText('One file covers at most 13 months — export the period in parts')).toBeVisible();
  await to.fill(`${year - 1}-12-31`);
  await run.click();
  await expect(page.getByText('in Records')).toHaveCount(2);

  // Synced first, so that the new export is known by the time Records is opened.
  await app.bridge.syncLogNow(null);
  await openTab(app, { tab: 'records' });
  await page.getByRole('tab', { name: /^Bank documents/ }).click();
  await page.getByRole('radio', { name: /^All/ }).click();
  await expect(page.getByRole('button', { name: /^Audit export .*\.xlsx/ })).toBeVisible();
});

test('a price set changes Boreas’s draft by what was previewed', async ({ openDemo }) => {
  const { app } = await openDemo({ blank: true });
  const { page } = app;
  await openTab(app, { company: null, tab: 'fleetbudget' });
  await page.getByRole('button', { name: 'New assumption set…' }).click();
  const sheet = page.getByRole('dialog');
  const preview = sheet.getByRole('button', { name: 'Preview' });
  await sheet.getByRole('checkbox', { name: /Boreas/ }).check();
  // A yacht alone is not enough: there is nothing to preview until a price is typed.
  await expect(preview).toBeDisabled();
  // The comma is a decimal sign, so this is €1.70 a litre.
  await sheet.getByLabel('Fuel price a litre').fill('1,70');
  await preview.click();
  await expect(sheet.getByText(/\+€\d.* in all/)).toBeVisible();
  const apply = sheet.getByRole('button', { name: 'Apply to the drafts' });
  await sheet.getByRole('checkbox', { name: /Aurelia/ }).check();
  // Another yacht makes the preview out of date, and the button goes away with it. What can be
  // applied is always what was last previewed.
  await expect(apply).toHaveCount(0);

  await preview.click();
  // One refusal does not hold up the rest: the set can still be applied to the other draft, where
  // it changes one line.
  await expect(sheet.getByText('Refused · 2871')).toBeVisible();
  await apply.click();
  await expect(sheet.getByText('Applied · 1 line re-priced')).toBeVisible();
  // The set is already applied, so this closes the sheet and takes nothing back.
  await sheet.getByRole('button', { name: 'Cancel' }).click();
  await expect(page.getByText(/applied to Boreas Marine Ltd/)).toBeVisible();
});
