/*
 * Reads the budget screen's figures, charts and banners and checks them against the bridge's
 * report for the same year and season. The tests go through the running year, the owner's answer
 * on the next one, and a year still held in the older budget. Changes are made in the sandbox, at
 * the owner's phone or at the bank, and then fetched by a sync call before the screen is checked.
 * Several steps make sure that focus, tips and the chosen year stay put while the screen is drawn
 * again.
 */
import { expect, type Page } from '@playwright/test';
import { ACCOUNTS } from '#sandbox/demo/books/accounts';
import { localDay } from '#shared/days';
import { money0, money2 } from '#shared/written-money';
import { AURELIA } from '#testing/sync-log';
import { test } from '#testing/window';
import { openBudget, thisYear } from '#testing/window/budget';

/**
 * Finds a figure by the muted label directly inside it, so the same words deeper in another figure
 * don't match. A string label may be just a part of the text.
 */
const figure = (page: Page, label: string | RegExp) =>
  page.locator('.b2-figures > .k-figure', { has: page.locator('> .k-muted', { hasText: label }) });

/**
 * Both names are exact because Playwright otherwise accepts part of a name in any letter case, and
 * short names such as `Season` or `Budget` could then match several controls.
 */
const choice = (page: Page, group: string, name: string) =>
  page.getByRole('group', { name: group, exact: true }).getByRole('button', { name, exact: true });

test('a running year shows its report, whole and by season, and is read by keyboard', async ({ openDemo }) => {
  const { app, mcId } = await openDemo({ blank: true });
  const { page, bridge } = app;
  // Throws when there is no report, so a missing budget stops the test with a clear message
  // instead of being compared as undefined. The basis is fixed to paid for the season sums below.
  const totalsOf = async (season: string) => {
    const report = await bridge.budget2Report(mcId, thisYear(), { basis: 'paid', season });
    if (!report) throw new Error('The demo has no budget for this year.');
    return report.totals;
  };
  await openBudget(app);
  const year = await totalsOf('all');
  await expect(figure(page, 'Annual budget')).toContainText(money0(year.budget_minor));
  await expect(figure(page, /^Spent/)).toContainText(money0(year.spent_minor));
  await expect(figure(page, 'Plan to date')).toContainText(money2(year.plan_to_date_minor));
  await expect(figure(page, /^Projected/)).toContainText(money0(year.projected_minor));
  await expect(page.locator('.b2-ring-value')).toHaveText(money0(year.projected_minor));
  await expect(page.getByRole('row', { name: /^Year/ })).toContainText(money2(year.projected_minor));

  await choice(page, 'Measure', 'Budget').press('Enter');
  await expect(page.locator('.b2-ring-value')).toHaveText(money0(year.budget_minor));
  // Changing the measure redraws the ring. A keyboard user must still be on the same button
  // afterwards, and it must not have scrolled away.
  await expect(choice(page, 'Measure', 'Budget')).toBeFocused();
  await expect(choice(page, 'Measure', 'Budget')).toBeInViewport();

  const months = page.getByRole('img', { name: /^Month by month\./ });
  // Home goes to the first month, whatever month it is today, so the tip and the breadcrumb can be
  // checked against January.
  await months.press('Home');
  await expect(page.locator('.qzc-tip:visible')).toContainText(`January ${thisYear()}`);
  await months.press('Enter');
  await expect(page.locator('#tc-crumb')).toContainText(`Budget ${thisYear()} › January`);
  await page.keyboard.press('Escape');
  await expect(figure(page, 'Annual budget')).toBeVisible();

  await choice(page, 'Season', 'Off-season').click();
  const [off, season] = [await totalsOf('off'), await totalsOf('season')];
  // The two seasons split the year with no overlap and no gap. If 300 was paid off-season and 700
  // in season, the year must say 1,000.
  expect(off.paid_minor + season.paid_minor).toBe(year.paid_minor);
  await expect(figure(page, 'Spent · off-season')).toContainText(money0(off.spent_minor));
  await expect(page.getByRole('row', { name: /^Off-season/ })).toContainText(money2(off.projected_minor));
  await expect(page.getByText(`add up to the year’s ${money0(year.paid_minor)};`)).toBeVisible();
  await page.getByRole('button', { name: 'Move money…' }).click();
  await expect(page.getByText(`never the year’s projected total (${money0(year.projected_minor)})`)).toBeVisible();
  await page.getByRole('button', { name: 'Close', exact: true }).click();

  await choice(page, 'Spent means', 'Incurred').click();
  await expect(page.getByText(/^Season filter on: .* basis incurred$/)).toBeVisible();
  await openBudget(app, { company: 'management' });
  await expect(figure(page, 'Spent (incurred)')).toBeVisible();
  // A list of texts checks the number and order of the tabs as well as their names.
  await expect(page.getByRole('tab')).toHaveText(['Overview', 'Lines', 'Versions']);
});

test('the screen follows the owner and the bank, keeps its side panel, and opens offline', async ({ openDemo }) => {
  const { app, mcId } = await openDemo({ blank: true });
  const { page, bridge, sandbox } = app;
  const nextYear = thisYear() + 1;
  await openBudget(app);
  const waiting = page.locator('.k-banner', { hasText: `Budget ${nextYear} · waiting for Helena` });
  await expect(waiting).toContainText('Helena asked about the');

  const panel = page.getByRole('complementary', { name: 'Budget' });
  await page.getByRole('button', { name: 'Revise…' }).click();
  await page.getByRole('button', { name: 'Move money…' }).click();
  // Two buttons have each asked for a side panel. The second takes the place of the first instead
  // of opening beside it.
  await expect(panel).toHaveCount(1);
  // The owner answers outside this window, so the sync on the next line is what lets the banner
  // go.
  sandbox.network.budget.ownersPhone(AURELIA, nextYear).askChanges({ comment: 'Less on toys, please' });
  await bridge.syncLogNow(null);
  await expect(waiting).toBeHidden();
  const spent = figure(page, /^Spent/);
  // Read before the fee is booked, since the check after the bank sync is just that the text has
  // changed.
  const before = (await spent.textContent()) ?? '';
  const months = page.getByRole('img', { name: /^Month by month\./ });
  // Puts focus and the tip on January before the bank line arrives, so the checks that follow show
  // that both survive the update.
  await months.press('Home');
  const fee = { account: ACCOUNTS.aurelia.main.number, date: localDay(), amount: -1234, type: 'FEE', narrative: 'Fee' };
  sandbox.portal.holder('aurelia').addRows([fee]);
  await bridge.bankSyncHistory(mcId);
  await expect(spent).not.toHaveText(before);
  await expect(months).toBeFocused();
  await expect(page.locator('.qzc-tip:visible')).toContainText(`January ${thisYear()}`);
  await panel.getByRole('button', { name: 'Close' }).click();
  // Closing gives focus back to the button that opened the panel last, not to the first one used.
  await expect(page.getByRole('button', { name: 'Move money…' })).toBeFocused();

  await choice(page, 'Fiscal year', String(nextYear)).click();
  await expect(page.getByText('The owner asked for changes: “Less on toys, please”')).toBeVisible();
  // The two chips are read as one text with no space between them, hence the joined words.
  await expect(page.locator('#tc-head-chips')).toHaveText('DraftHelena asked for changes');

  await choice(page, 'Fiscal year', String(nextYear + 1)).click();
  await expect(page.getByRole('heading', { name: `No budget for ${nextYear + 1} yet` })).toBeVisible();
  await expect(page.getByRole('tab')).toHaveText(['Overview']);
  await page.getByRole('button', { name: /^From the market/ }).click();
  await expect(panel).toBeVisible();
  // What it asks belongs to the year that is left.
  await choice(page, 'Fiscal year', String(nextYear)).click();
  await expect(panel).toBeHidden();

  // A refresh draws the screen anew, on the same year.
  await page.locator('.b2').evaluate((drawn) => drawn.setAttribute('data-earlier', ''));
  await page.getByRole('button', { name: 'Refresh', exact: true }).click();
  // The mark was put on the old drawing, so its absence proves that the screen really was drawn
  // again. The chips can then show that the year was kept.
  await expect(page.locator('[data-earlier]')).toHaveCount(0);
  await expect(page.locator('#tc-head-chips')).toHaveText('DraftHelena asked for changes');

  // The budget has been opened online by now; opening it again must still show its figures with no
  // connection.
  sandbox.setOffline(true);
  await openBudget(app);
  await expect(figure(page, 'Annual budget')).toBeVisible();
  await expect(page.locator('.b2-ring-value')).toBeVisible();
});

test('a year of the older budget says so, and offers no change', async ({ openDemo }) => {
  const { app } = await openDemo();
  const { page, sandbox } = app;
  // Any read of that year at the service would carry it over.
  sandbox.setOffline(true);
  await openBudget(app, { company: 'management', params: { fy: String(thisYear() - 1) } });
  await expect(page.locator('#tc-head-chips')).toContainText('from the beta');
  // Zero matches means the change buttons are absent, not merely disabled.
  await expect(page.locator('#tc-actions').getByRole('button', { name: /Move money|Propose/ })).toHaveCount(0);
  // The connection has to be back before the next click, as the carry-over happens at the service.
  sandbox.setOffline(false);
  await page.getByRole('button', { name: 'Carry it over now' }).click();
  await expect(page.getByText('Carried over from the Budget beta.')).toBeHidden();
});
