/*
 * Checks the budget by category, the cash settings and the owner's edition of the budget, with a
 * demo of its own for each test. The first test walks one category budget from a colleague's new
 * line to the ledger, and most of its checks are about typing while the table is saved and drawn
 * again. Its figures carry over from one part to the next, so the order matters. The footer's
 * status line tells when a save has landed, and the test waits for it before it relies on the
 * result.
 */
import { expect, type Page } from '@playwright/test';
import { ACCOUNTS } from '#sandbox/demo/books/accounts';
import { localDay } from '#shared/days';
import { test } from '#testing/window';
import { budgetDrawn, openOwnersBudget, thisYear } from '#testing/window/budget';
import { button } from '#testing/window/controls';

/**
 * The two categories play different parts: the first is added by hand from the menu, the second
 * arrives with a bank fee and a line saved through the bridge.
 */
const [RENT, FEES] = ['Other', 'Banking fees'];

const annual = (page: Page, category: string) => page.getByLabel(`Annual budget for ${category}`);
/**
 * Successful changes are announced here, while a refused amount shows up as a toast.
 */
const status = (page: Page) => page.locator('.tc-foot [role="status"]');

async function chooseFromLine(page: Page, category: string, item: string): Promise<void> {
  // The button has the same name on other lines, so the search starts from the category's own row.
  // The menu item is looked up on the whole page.
  await page.locator(`[data-category="${category}"]`).getByRole('button', { name: 'Line actions' }).click();
  await page.getByRole('menuitem', { name: item }).click();
}

test('a budget by category is filled from history, split by month, and opens the ledger', async ({ openDemo }) => {
  const { app, mcIdOf } = await openDemo({ company: 'holding', tab: 'budget' });
  const { page } = app;
  const mcId = mcIdOf('holding');
  await expect(page.getByRole('group', { name: 'Totals' })).toBeVisible();
  // The open budget follows what the bank brings. A new year has no fee yet.
  const fee = { account: ACCOUNTS.holding.main.number, date: localDay(), amount: -35, type: 'FEE', narrative: 'Fee' };
  // Added at the bank first, then fetched by the sync. The other order would bring nothing new.
  app.sandbox.portal.holder('holding').addRows([fee]);
  await app.bridge.bankSyncHistory(mcId);
  // A colleague's new line puts its nought into a field that is already in use.
  await annual(page, FEES).focus();
  const opened = await app.bridge.budgetGetPlan(mcId, thisYear());
  const line = { category: FEES, annualCents: 0, monthlyCents: null, note: null };
  // The plan as it was read goes along as opened, next to the changed lines, so the save carries
  // both the old state and the new one.
  await app.bridge.budgetSavePlan(mcId, { ...opened, lines: [...opened.lines, line], opened });
  await expect(annual(page, FEES)).toHaveValue('0');
  await page.keyboard.type('300');
  await page.keyboard.press('Enter');
  // €300.00 also shows that the digits were not put in front of the nought, which would make 3000.
  await expect(status(page)).toHaveText(`Budget for ${FEES} set to €300.00`);

  await button(page, /Add category$/).click();
  await page.getByRole('menuitem', { name: RENT }).click();
  await expect(status(page)).toHaveText(`${RENT} added — type its annual figure`);
  await annual(page, RENT).fill('1,000.00');
  await annual(page, RENT).press('Enter');
  await expect(status(page)).toHaveText(`Budget for ${RENT} set to €1,000.00`);
  await button(page, 'Suggest from history').click();
  await expect(status(page)).toContainText(/^Suggested \d+ budget lines? from/);
  // A figure set by hand outlives the suggestions. It comes back without the cents that were
  // typed.
  await expect(annual(page, RENT)).toHaveValue('1,000');

  // The first save paints the table again while the second figure is half typed. No suggestion is so odd a sum.
  await annual(page, RENT).fill('1200');
  // Filling this field takes the focus from the one above, and that alone saves the 1200: no Enter
  // was pressed.
  await annual(page, FEES).fill('41');
  await expect(status(page)).toHaveText(`Budget for ${RENT} set to €1,200.00`);
  await expect(page.locator('.fb-body:not([aria-busy])')).toBeVisible();
  // Adds to what is in the field instead of replacing it. If the redraw had thrown away the 41,
  // the result would be 7 and not 417.
  await annual(page, FEES).pressSequentially('7');
  await annual(page, FEES).press('Enter');
  await expect(status(page)).toHaveText(`Budget for ${FEES} set to €417.00`);
  await expect(annual(page, RENT)).toHaveValue('1,200');
  await expect(annual(page, FEES)).toHaveValue('417');

  await annual(page, RENT).fill('-5');
  await annual(page, RENT).press('Enter');
  await expect(page.locator('.toast')).toHaveText('Enter a non-negative amount');
  await annual(page, RENT).fill('1000');
  await annual(page, RENT).press('Enter');
  await expect(status(page)).toHaveText(`Budget for ${RENT} set to €1,000.00`);

  await expect(page.locator('.fb-body:not([aria-busy])')).toBeVisible();
  await chooseFromLine(page, RENT, 'Set monthly split…');
  const months = page.locator('.fb-months input');
  // €1,000.00 over twelve months is 83.33 with four cents left over, and the first four months
  // take one each: 4 × 83.34 + 8 × 83.33 = 1,000.00. The fourth and fifth fields sit on either
  // side of that edge.
  await expect(months.nth(3)).toHaveValue('83.34');
  await expect(months.nth(4)).toHaveValue('83.33');
  await months.nth(0).fill('100');
  // 100 − 83.34 = 16.66 too much, so the split cannot be saved.
  await expect(page.getByText('· +€16.66 vs annual')).toBeVisible();
  await expect(button(page, 'Save split')).toBeDisabled();
  // 83.34 − 16.66 = 66.68 brings the twelve months back to the annual figure.
  await months.nth(1).fill('66.68');
  await button(page, 'Save split').click();
  await expect(page.getByText(/lines? · seasonal split$/)).toBeVisible();

  await chooseFromLine(page, RENT, 'Remove budget line');
  await button(page, 'Undo').click();
  await expect(status(page)).toHaveText(`${RENT} is back in the budget`);
  // Undo has to restore the monthly split as well as the annual figure.
  await expect(page.getByText(/lines? · seasonal split$/)).toBeVisible();

  await chooseFromLine(page, RENT, 'Remove budget line');
  // The offer must be seen before the year is changed. Otherwise the check that it is gone would
  // pass without it ever having been there.
  await expect(button(page, 'Undo')).toBeVisible();
  await page.getByLabel('Fiscal year').selectOption(String(thisYear() + 1));
  await expect(page.getByText(`${thisYear() + 1} has not started yet`)).toBeVisible();
  await expect(button(page, 'Undo')).toBeHidden();

  await page.getByLabel('Fiscal year').selectOption(String(thisYear()));
  await page.getByRole('button', { name: /^Banking fees: spent .* Open these payments in the ledger\.$/ }).click();
  await expect(page.getByTitle(/^Category: Banking fees/)).toBeVisible();
});

test('the settings change the cash floor and the reserve, and read amounts as they are typed', async ({ openDemo }) => {
  const { app } = await openDemo({ tab: 'settings' });
  const { page } = app;
  await button(page, 'Change the cash rules…').click();
  // An empty floor is refused and not read as zero.
  await page.getByLabel('Floor of the operating account, in euros').fill('');
  await button(page, 'Save').click();
  await expect(page.getByText('Write the floor in euros — it is never prefilled.')).toBeVisible();
  await page.getByLabel('Floor of the operating account, in euros').fill('120,000.00');
  await button(page, 'Save').click();
  await expect(page.locator('.toast')).toHaveText('Cash rules saved');
  await expect(page.getByText('€120,000', { exact: true })).toBeVisible();

  await button(page, 'Set your reserve').click();
  await page.getByLabel('Amount a year').fill('10,000');
  // 10,000 ÷ 12 = 833.33, shown in whole euros.
  await expect(page.getByText('€833 a month, moved on the last day of each month.')).toBeVisible();
  await button(page, 'Save').click();
  await expect(page.getByText('€10,000 a year', { exact: true })).toBeVisible();

  await button(page, 'Set your reserve').click();
  // Zero is a valid amount here, unlike an empty floor above: it ends the reserve after a warning.
  await page.getByLabel('Amount a year').fill('0');
  await expect(page.getByText(/^This ends the reserve/)).toBeVisible();
  await button(page, 'Save').click();
  await expect(page.getByText('€0 a year', { exact: true })).toBeVisible();
  await expect(page.getByText('— · —', { exact: true })).toBeVisible();
});

test('the owner’s edition tells the coming year’s story, and notes each window of the running one', async ({
  openDemo,
}) => {
  const { app } = await openDemo({ as: 'owner', blank: true });
  const { page } = app;
  await openOwnersBudget(app, { params: { fy: String(thisYear() + 1) } });
  await expect(page.getByText(/^Proposed to you on .* · waiting for you$/)).toBeVisible();
  await expect(page.getByText(/^Proposed again · “Without the new toys\.” · /)).toBeVisible();

  await openOwnersBudget(app);
  await expect(page.getByText('A revision is the captain’s or the manager’s')).toBeVisible();
  await page.getByRole('tab', { name: 'Grid' }).click();
  // The buttons below are expected to be hidden, which would also hold on a page that is still
  // empty. So the budget has to be drawn first.
  await budgetDrawn(app);
  await expect(page.getByText(/^Day × week · /)).toBeVisible();
  await expect(button(page, 'Record it on the Overview')).toBeHidden();
  await expect(button(page, 'Export…')).toBeHidden();
  await openOwnersBudget(app);
  await button(page, 'Half').click();
  await expect(page.getByText('The two halves')).toBeVisible();
});
