/*
 * Drives the yearly budget screen in a demo window and compares what it shows with what the bridge
 * has stored. The first test is one long story: its steps share a single draft two years ahead,
 * and later steps use the lines and figures that earlier ones left, so they cannot be reordered or
 * run alone. Between the steps the owner's answer enters through the sandbox and reaches the page
 * by a log sync. The second test opens its own demo and reads next year's draft after it was sent
 * back.
 */
import { expect, type Page } from '@playwright/test';

import { screenMoney0 } from '#pages/budget/words/money';
import { dayParts, localDay } from '#shared/days';
import { AURELIA } from '#testing/sync-log';
import { test } from '#testing/window';
import { budgetDrawn, openBudget } from '#testing/window/budget';
import { button, lookAtRecords, toast } from '#testing/window/controls';

/**
 * Counted from today's local day, so the years stay ahead whenever the suite runs: in 2030,
 * yearAhead(2) gives 2032.
 */
const yearAhead = (years: number) => dayParts(localDay()).year + years;
/**
 * Finds the element whose whole text is the code, and a click on it bubbles up to the row. Two
 * lines with the same code give two matches, and a click then needs first() or Playwright refuses
 * it.
 */
const lineRow = (page: Page, head: string) => page.locator('.b2 tr[tabindex]').getByText(head, { exact: true });

test('the captain starts a year, works on its draft, and answers the owner’s request for less', async ({
  openDemo,
}) => {
  const { app, mcId } = await openDemo({ as: 'captain', blank: true });
  const { page, bridge } = app;
  const fy = yearAhead(2);
  const aside = page.locator('.b2-aside');
  // Null means that the year has no report yet, which is how the first step tells that nothing was
  // stored. It reads once and does not retry, so wait for a sign on the screen before calling it
  // after a change.
  const total = async () => (await bridge.budget2Report(mcId, fy))?.totals.budget_minor ?? null;
  await openBudget(app, { params: { fy: String(fy) } });

  await test.step('four steps, and nothing stored before the last button', async () => {
    // The hold has to be in place before the click. Waiting for arrived then proves that the
    // refresh is still under way while the panel is opened and typed into.
    const refreshing = app.sandbox.hold('GET /changes');
    await button(page, 'Refresh').click();
    await refreshing.arrived;
    await button(page, /^From the market/).click();
    await aside.getByLabel('Length').fill('x');
    // The refresh ends beside the open panel, and leaves it.
    refreshing.release();
    await expect(page.locator('#tc-refresh')).not.toContainText('Refreshing');
    await expect(aside.getByText('Type her length to see the market')).toBeVisible();
    // The comma is a decimal sign here: 35.5 falls in the 30–40 m band, where 355 would not.
    await aside.getByLabel('Length').fill('35,5');
    await expect(aside.getByText('30–40 m')).toBeVisible();
    await aside.getByLabel('Market only').check();
    await button(page, 'Next: the use').click();
    // Her last plan's, where the market has ten.
    await expect(aside.getByLabel('Charter weeks')).toHaveValue('7');
    await aside.getByLabel('Owner days').fill('30');
    await aside.getByLabel('Owner guests').fill('8');
    // Guest-days are worked out from the two fields above: 30 days × 8 guests = 240.
    await expect(aside.getByLabel('Owner guest-days')).toHaveValue('240');
    await button(page, 'Next: the lines').click();
    // Kept so that the figure for 45 m can be compared with it. Without the comparison, a preview
    // that ignored the new length would go unnoticed.
    const smaller = await aside.locator('.b2-lead').innerText();
    await aside.getByRole('button', { name: 'Yacht' }).click();
    await aside.getByLabel('Length').fill('45');
    await aside.getByRole('button', { name: 'Lines' }).click();
    await expect(page.getByText(`the ${fy} draft as it will be made`)).toBeVisible();
    const shown = await aside.locator('.b2-lead').innerText();
    expect(shown).not.toBe(smaller);
    // The preview is on show by now, so a total here would mean that the draft was stored too
    // early.
    expect(await total()).toBeNull();
    await button(page, 'Make the draft').click();
    await expect(aside.getByText('Step 4 · propose')).toBeVisible();
    // The stored total, rounded for the screen in the same way, must be the very figure that the
    // preview promised.
    expect(screenMoney0((await total()) ?? 0, 'EUR')).toBe(shown);
    expect((await bridge.budget2Plan(mcId, fy))?.plan.body.use).toMatchObject({ owner_guest_days: 240 });
    // What was begun for the owner outlives a look at another screen.
    await aside.getByLabel('Note to the owner').fill('Two weeks more of charter');
    await lookAtRecords(page, 'Budget');
    await button(page, String(fy)).click();
    await button(page, 'Propose to the owner…').click();
    await expect(aside.getByLabel('Note to the owner')).toHaveValue('Two weeks more of charter');
  });

  await test.step('a line is set, added and removed; the use and the curve change', async () => {
    await page.locator('.b2').getByRole('tab', { name: 'Operational' }).click();
    await lineRow(page, 'O07').click();
    await page.getByLabel(/^Yearly budget of/).fill('40,000');
    await button(page, 'Set the budget').click();
    await expect(toast(page, /set to €40,000$/)).toBeVisible();
    await lineRow(page, 'O10').click();
    await button(page, 'Remove this line').click();
    await button(page, 'Remove').click();
    await expect(lineRow(page, 'O10')).toBeHidden();
    await button(page, /Add line$/).click();
    await page.getByRole('menuitem', { name: /^O07/ }).click();
    // The menu offers a code that the draft already has, and adding it makes a second line instead
    // of replacing the first.
    await expect(lineRow(page, 'O07')).toHaveCount(2);
    await button(page, /^Nights in marinas: /).click();
    await page.keyboard.type('55');
    await page.keyboard.press('Enter');
    await expect(toast(page, /^Nights in marinas: 55/)).toBeVisible();
    await page.locator('.b2').getByRole('tab', { name: 'Planned' }).click();
    await button(page, 'Change the curve').click();
    const january = page.getByLabel('Phasing').getByRole('textbox').first();
    // One point off January takes the sum from 100 to 99.0. One decimal is kept, so rounding does
    // not shift the sum further.
    await january.fill((Number(await january.inputValue()) - 1).toFixed(1));
    await expect(page.getByText('adds up to 99.0% — it must be 100%')).toBeVisible();
    await button(page, 'Save the curve').click();
    // This is the refusal. The curve stays unsaved, and that is why the next step is asked whether
    // to leave it.
    await expect(toast(page, /100/)).toBeVisible();
    await button(page, 'Copy CSV').click();
    await expect(toast(page, 'The lines copied as CSV')).toBeVisible();
  });

  await test.step('a figure that is typed and not set holds the proposal back', async () => {
    await page.locator('.b2').getByRole('tab', { name: 'Operational' }).click();
    // The curve was refused.
    await button(page, 'Leave').click();
    // Two lines carry O07 since the step before, hence first().
    await lineRow(page, 'O07').first().click();
    const figure = page.getByLabel(/^Yearly budget of/);
    await figure.fill('41,000');
    await aside.getByRole('button', { name: /^Propose to/ }).click();
    await expect(aside.getByText(/typed on a line is not set yet/)).toBeVisible();
    await button(page, 'Set the budget').click();
    await expect(toast(page, /set to €41,000$/)).toBeVisible();
    // The field comes back with plain digits once the figure is stored, without the comma that was
    // typed.
    await expect(figure).toHaveValue('41000');
  });

  // Rounds down to whole thousands of euros and takes off €10,000 more, in minor units. A total of
  // 123,456,789 gives 123,400,000 − 1,000,000 = 122,400,000, which is €1,224,000. The result is
  // below the present total and has no cents, so it can be typed into a field as it is.
  const target = Math.floor(((await total()) ?? 0) / 100_000) * 100_000 - 1_000_000;
  // The log tells of the proposal only after the page has read the year again.
  await bridge.syncLogNow(null);
  // Placed after the sync above, so the request it catches is a later one. It is let go once the
  // budget is drawn again.
  const news = app.sandbox.hold('GET /changes');
  await aside.getByRole('button', { name: /^Propose to/ }).click();
  await expect(toast(page, /^Proposed — /)).toBeVisible();
  await news.arrived;
  await budgetDrawn(app);
  news.release();
  // The answer is made on the owner's side of the sandbox. The page learns of it by the sync that
  // follows.
  app.sandbox.network.budget.ownersPhone(AURELIA, fy).askChanges({ comment: 'Less', target_total_minor: target });
  await bridge.syncLogNow(null);
  await expect(page.getByText(/asked for changes at \d\d:\d\d · “Less”/)).toBeVisible();

  await test.step('a line takes the figure that the owner asks for', async () => {
    await lineRow(page, 'P03').click();
    await page.getByLabel(/^Yearly budget of/).fill('50,000');
    await button(page, 'Set the budget').click();
    await expect(toast(page, /set to €50,000$/)).toBeVisible();
  });

  await test.step('a pinned month is a what-if until it is saved', async () => {
    // Trying a pin must not touch the stored total, so the same figure is expected again after
    // Undo.
    const before = await total();
    await lineRow(page, 'P09').click();
    await button(page, 'Pin a month…').click();
    // JavaScript would read 1e5 as 100,000. The field has to refuse it as an amount.
    await page.getByLabel('Typed by hand').fill('1e5');
    await button(page, 'Try it').click();
    await expect(page.getByText('A figure of zero or more')).toBeVisible();
    await page.getByLabel('Typed by hand').fill('60,000');
    await button(page, 'Try it').click();
    await expect(page.getByText('It follows · O08 Unplanned repairs')).toBeVisible();
    await button(page, 'Undo').click();
    expect(await total()).toBe(before);
    await button(page, 'Pin a month…').click();
    await page.getByLabel('Typed by hand').fill('1,000');
    await button(page, 'Try it').click();
    await button(page, 'Save to the draft').click();
    await expect(toast(page, 'January pinned at €1,000.00 — saved to the draft')).toBeVisible();
    await button(page, 'Unpin January').click();
    await expect(toast(page, 'January is no longer pinned')).toBeVisible();
    // The pin has to be gone before the yearly figure is changed below, so that the whole €150,000
    // is free to be spread.
    await expect(button(page, 'Unpin January')).toBeHidden();
    // A line with months of its own takes a new year, too.
    await page.getByLabel(/^Yearly budget of/).fill('150,000');
    await button(page, 'Set the budget').click();
    await expect(page.locator('.b2-line-panel')).toContainText(`Draft ${fy}€150,000.00`);
  });

  await test.step('new engine hours outlast a reload, and a line is added', async () => {
    await lineRow(page, 'O01').click();
    await button(page, 'Set its use or its rate…').click();
    // Nothing has been changed yet, so there is nothing to save.
    await expect(button(page, 'Save to the draft')).toBeDisabled();
    await aside.getByLabel('Owner-paid engine h').first().fill('210');
    await button(page, 'Save to the draft').click();
    // The panel closes when the save is done. The next line reads the plan a single time and would
    // otherwise race with it.
    await expect(aside).toBeHidden();
    expect((await bridge.budget2Plan(mcId, fy))?.plan.body.use).toMatchObject({ engine_h_owner: 210 });
    await expect(page.locator('.b2-line-panel')).toContainText('Suggested from the use');
    await button(page, 'Add line').click();
    await aside.getByLabel('Amount').fill('500');
    await aside.getByRole('radio', { name: /^O10/ }).check();
    await button(page, 'Add').click();
    await expect(page.locator('.b2-line-panel')).toContainText(`O10 · Travel & sundries · ${fy}€500`);
  });

  await test.step('only the total on show can be applied', async () => {
    await button(page, 'Set the total').click();
    const apply = button(page, 'Apply to the draft');
    await expect(apply).toBeEnabled();
    // The pattern allows no decimal point, so the change on the first row has to be in whole
    // hundreds: +€1,200 passes, +€1,250 and +€1,200.00 do not.
    await expect(aside.locator('tbody tr').first()).toContainText(/[+−]€[\d,]*00$/);
    await aside.getByLabel('New total').fill('1000');
    // Read once, without a retry: the button must be disabled as soon as the total is typed,
    // before the answer for the new figure is in. A retrying check would also pass if it were
    // disabled late.
    expect(await apply.isDisabled()).toBe(true);
    await expect(aside.locator('.k-banner')).toContainText(/Refused · 2884\s*Only €/);
    // The field takes euros while the target is in minor units. The click then waits until the new
    // total may be applied.
    await aside.getByLabel('New total').fill(String(target / 100));
    await apply.click();
    await expect(page.getByText(`The total is set: ${screenMoney0(target, 'EUR')}`)).toBeVisible();
    await button(page, 'Propose to the owner…').click();
    const message = aside.getByLabel(/^A note for/);
    await expect(message).toHaveValue(`Set to ${screenMoney0(target, 'EUR')} as you asked.`);
    // The caret goes to the end first, so the words follow the ready-made sentence and do not
    // split it.
    await message.press('End');
    await message.pressSequentially(' The refit waits.');
    // A look at another panel loses no words.
    await button(page, 'Add line').click();
    await button(page, 'Propose to the owner…').click();
    await expect(message).toHaveValue(/as you asked\. The refit waits\.$/);
    // A line changed beside the open sheet changes what it says of the total.
    await lineRow(page, 'P03').click();
    await page.getByLabel(/^Yearly budget of/).fill('51,000');
    await button(page, 'Set the budget').click();
    // The sentence about the total is no longer true after the change and goes. The words typed by
    // hand stay.
    await expect(message).toHaveValue('The refit waits.');
    await expect(aside.locator('.b2-lead')).toContainText(screenMoney0((await total()) ?? 0, 'EUR'));
    await button(page, 'Propose to the owner').click();
    await expect(toast(page, /^Proposed again — /)).toBeVisible();
  });
});

test('the manager reads a draft that was sent back, and the months of one of its periods', async ({ openDemo }) => {
  const { app } = await openDemo();
  const { page } = app;
  const fy = yearAhead(1);
  // Sent back and synced before the budget is opened, so the page starts from the answered state.
  app.sandbox.network.budget.ownersPhone(AURELIA, fy).askChanges({ comment: 'Less' });
  await app.bridge.syncLogNow(null);
  await openBudget(app, { params: { fy: String(fy), view: 'planned' } });
  const lines = page.getByRole('heading', { name: `Lines · draft ${fy}` });
  // The heading for the whole year, to show that the period picked on the Overview does not narrow
  // the lines on Planned.
  const wholeYear = await lines.innerText();
  await page.locator('.b2').getByRole('tab', { name: 'Overview' }).click();
  await button(page, 'Off-season').click();
  await expect(button(page, 'Off-season')).toHaveAttribute('aria-pressed', 'true');
  await page.locator('.b2').getByRole('tab', { name: 'Planned' }).click();
  await expect(lines).toHaveText(wholeYear);
  await expect(button(page, 'Set the total')).toBeDisabled();
  // The reason is read from the accessible description, so a screen reader also learns whose step
  // it is.
  await expect(button(page, 'Set the total')).toHaveAccessibleDescription('Callum Reid’s step');

  await page.locator('.b2').getByRole('tab', { name: 'Calendar' }).click();
  await page.getByText(new RegExp(`\\d \\w{3} \\(${fy}\\)$`)).click();
  // 364 days are 52 whole weeks, so a copied entry falls on the same weekday as the year before.
  await expect(page.getByText(`Copied from ${fy - 1} (+364 days) by Callum Reid`)).toBeVisible();
  await expect(page.getByRole('heading', { name: new RegExp(`^\\w+ ${fy}.* in the draft`) })).toBeVisible();
  await expect(page.locator('tfoot')).not.toContainText('€0.00');
  await button(page, `Open the ${fy} draft`).click();
  await expect(page.getByText(`Lines · draft ${fy}`)).toBeVisible();
});
