/*
 * Works on single budget lines: their figures, rules, notes and curve, and money moved between
 * them. The first test changes a new draft on screen and compares its use with the stored plan at
 * the end. The second follows what a captain may explain and open, then opens a second window as a
 * crew member, who sees two lines and can ask for a move. Several checks are about unsaved work,
 * which has to survive a change of tab or a refusal.
 */
import { expect, type Page } from '@playwright/test';

import { test } from '#testing/window';
import { budgetTab, draftBoreasYear, openBudget, thisYear } from '#testing/window/budget';
import { button, toast } from '#testing/window/controls';

/**
 * Matches a part of the row's text, so a code finds its line whatever else the row says. Rows
 * without aria-expanded, which cannot be opened, are left out.
 */
const lineRow = (page: Page, words: string) => page.locator('.b2 tr[aria-expanded]', { hasText: words });

test('a draft’s lines are set, added and removed, and follow its use and curve', async ({ openDemo }) => {
  const { app } = await openDemo();
  const { page } = app;
  const mcId = await draftBoreasYear(app);
  // Reads the plan afresh at each call, so it shows what was saved and not what the page believes.
  const stored = async () => (await app.bridge.budget2Plan(mcId, thisYear()))?.plan.body;
  await openBudget(app, { company: 'boreas', params: { view: 'planned' } });

  await button(page, /Add line$/).click();
  await page.getByRole('menuitem', { name: /^P07 .*\(a second line\)$/ }).click();
  const yearly = page.getByLabel(/^Yearly budget of /);
  // The same refusal as for other amounts: 1e5 is a number to JavaScript but not a yearly figure.
  await yearly.fill('1e5');
  await yearly.press('Enter');
  await expect(toast(page, 'A yearly figure of zero or more')).toBeVisible();
  // A euro sign and a thousands comma are accepted, and the row shows the figure in the same form.
  await yearly.fill('€12,345');
  await button(page, 'Set the budget').click();
  await expect(page.locator('.b2 tr[aria-expanded="true"]')).toContainText('€12,345');
  await button(page, 'Change the rule').click();
  // The gap between the commas is deliberate: the empty entry is dropped, and the rule names two
  // counterparties.
  await page.getByLabel('Money to (counterparties)').fill('Atlas Marine, , Bluewater');
  await button(page, 'Save the rule').click();
  await expect(page.getByText('Money to Atlas Marine or Bluewater lands here.')).toBeVisible();
  await button(page, 'Remove this line').click();
  await button(page, 'Remove').click();
  // The line that was open, the second P07, is the one removed. The first must still be there.
  await expect(lineRow(page, 'P07')).toHaveCount(1);
  await button(page, 'Copy CSV').click();
  await expect(toast(page, 'The lines copied as CSV')).toBeVisible();

  await button(page, 'Change the curve').click();
  for (const month of await page.locator('.b2-curve input').all()) await month.fill('8.3');
  // Eleven months at 8.3 make 91.3, and 7.7 brings them to 99.0. The 8.7 further down makes it
  // exactly 100.0.
  await page.getByRole('textbox', { name: 'December' }).fill('7.7');
  await expect(page.getByText('adds up to 99.0% — it must be 100%')).toBeVisible();
  await button(page, 'Save the curve').click();
  await expect(toast(page, 'The twelve months must add up to 100%')).toBeVisible();
  await page.getByRole('textbox', { name: 'December' }).fill('8.7');
  await button(page, 'Save the curve').click();
  await expect(page.getByRole('heading', { name: /^Phasing · person/ })).toBeVisible();

  await budgetTab(page, 'Operational').click();
  await lineRow(page, 'O01').click();
  await page.getByLabel('Quantity').first().fill('350');
  await button(page, 'Set').first().click();
  await expect(button(page, 'Engine h · owner-paid: 350. Change it.')).toBeVisible();
  // Escape goes first: the button must still say 30 when the loop comes round, which shows that
  // the 12 was thrown away. Enter then keeps it. Neither key may close the drawer around the
  // field.
  for (const key of ['Escape', 'Enter']) {
    await button(page, 'Owner days: 30. Change it.').click();
    await page.keyboard.type('12');
    await page.keyboard.press(key);
    await expect(page.locator('.b2-drawer')).toBeVisible();
  }
  // With 12 owner days stored the guest-days read 96, which is 12 × 8.
  await expect(button(page, 'Owner guest-days: 96. Change it.')).toBeVisible();
  await button(page, 'Type the hours run and nights so far').click();
  await page.getByLabel('Nights in marinas so far').fill('7');
  await button(page, 'Save').click();
  await expect(page.getByText('7 so far · 45 m')).toBeVisible();
  // The screen has shown the last of these changes by now, so one read of the plan is enough for
  // all three.
  expect((await stored())?.use).toMatchObject({ engine_h_owner: 350, owner_days: 12, done: { marina_nights: 7 } });
});

test('the captain explains a line and opens a group; Sofia sees only Interior, offline too', async ({ openDemo }) => {
  const { app } = await openDemo({ as: 'captain', blank: true });
  const { page } = app;
  await openBudget(app, { params: { view: 'planned' } });

  const cards = button(page, 'Add a note…');
  // The locator stays live while this count does not, so the list can be compared with it after
  // one note is saved.
  const needing = await cards.count();
  // Early in the year no line may be far off its budget yet.
  if (needing > 0) {
    await cards.first().click();
    // Blanks alone are not a note, so the button stays disabled until there are words.
    await page.keyboard.type('  ');
    await expect(button(page, 'Save the note')).toBeDisabled();
    await page.keyboard.type('The shaft seal had to be replaced');
    await budgetTab(page, 'Overview').click();
    await budgetTab(page, 'Planned').click();
    // The note is opened again and saved without typing: the words have to have outlived the two
    // changes of tab.
    await cards.first().click();
    await button(page, 'Save the note').click();
    await expect(cards).toHaveCount(needing - 1);
  }
  await budgetTab(page, 'Operational').click();
  await button(page, 'Type the hours run and nights so far').click();
  await page.getByLabel('Nights in marinas so far').fill('41');
  await button(page, 'Save').click();
  await expect(page.getByText(/^41 of \d+$/)).toBeVisible();
  await lineRow(page, 'O01').press('Enter');
  const drawer = page.locator('.b2-drawer');
  await expect(drawer).toBeInViewport();
  // One pattern over the whole drawer, so the parts must also come in this order.
  await expect(drawer).toContainText(/Movements · \d.*What the APA pays….*Projected.*unit rates/);
  await button(page, 'Change the rule').click();
  const counterparties = page.getByLabel('Money to (counterparties)');
  await counterparties.fill('Atlas Marine');
  // Three ways to lose the unsaved rule: another tab, another line and the drawer's own button.
  // Each must ask first, and Stay must leave the typed name in place.
  for (const way of [budgetTab(page, 'Overview'), lineRow(page, 'O02'), button(drawer, 'Close')]) {
    await way.click();
    await button(page, 'Stay').click();
    await expect(counterparties).toHaveValue('Atlas Marine');
  }
  // Gives up the rule on purpose, so that the next click is not met by the same question.
  await button(drawer, 'Cancel').click();
  // The wording depends on how the line stands that day, so both directions are accepted.
  await button(page, /^Move money (to|from) this line…$/).click();
  await expect(page.getByRole('heading', { name: 'Move money between lines' })).toBeVisible();
  await button(page, 'Cancel').click();

  await budgetTab(page, 'Overview').click();
  await button(page, /^Maintenance & repairs/).click();
  await expect(page.getByText(/^Unplanned repairs is \d+% of /)).toBeVisible();
  await expect(page.locator('#b2-depts')).toContainText('Maintenance & repairs sits in Engineering');

  const { app: sofia } = await openDemo({ as: 'crew', blank: true });
  await openBudget(sofia);
  // A list here demands exactly these two lines in this order, so a third one would fail the test.
  await expect(sofia.page.locator('.b2-line small')).toHaveText(['O04', 'O06']);
  await expect(sofia.page.locator('.b2').getByRole('tab')).toHaveCount(0);
  await button(sofia.page, 'Ask to move…').click();
  // On some days of the year the linen on order leaves nothing on the second line.
  const isSpent = await sofia.page.locator('.b2-line', { hasText: 'O06' }).getByText(/^Over/).isVisible();
  // The option numbers follow the two lines, O04 first. Money normally goes from O06 to O04, and
  // the other way when O06 is already over, so that the giving line has something left.
  await sofia.page.getByLabel('From', { exact: true }).selectOption({ index: isSpent ? 0 : 1 });
  await sofia.page.getByLabel('To', { exact: true }).selectOption({ index: isSpent ? 1 : 0 });
  await sofia.page.getByLabel('Amount').fill('20');
  await sofia.page.getByLabel('Reason').fill('More tonic');
  await button(sofia.page, 'Move money').click();
  // The move is a request at this point and waits for the captain's answer.
  await expect(toast(sofia.page, /^Asked — it waits for the captain/)).toBeVisible();
  sofia.sandbox.setOffline(true);
  await openBudget(sofia);
  await expect(sofia.page.getByText(/read only · kept from /)).toBeVisible();
  // The copy kept for offline use must be as narrow as the live view and may not show more lines.
  await expect(sofia.page.locator('.b2-line small')).toHaveText(['O04', 'O06']);
});
