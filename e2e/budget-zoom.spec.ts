/*
 * Drives the budget screen by mouse and keyboard and compares what it shows with reports read
 * through the bridge or with the sandbox's books. The tests zoom through the year and its grid,
 * send money moves between a captain and a manager, and shape and revise a year from its calendar.
 * Much of the checking concerns what outlives a redraw: focus, the selected cell and the current
 * zoom. Baseline figures are read before the action that changes them, so that order matters.
 */
import { expect, type Locator, type Page } from '@playwright/test';

import { screenMoney2 } from '#pages/budget/words/money';
import { ACCOUNTS } from '#sandbox/demo/books/accounts';
import { maxBy, sum } from '#shared/collections';
import { dayParts, localDay } from '#shared/days';
import { AURELIA } from '#testing/sync-log';
import { test } from '#testing/window';
import { budgetTab, openBudget, reviseAfterCharter, thisYear } from '#testing/window/budget';
import { button, toast } from '#testing/window/controls';

const heading = (page: Page, name: string | RegExp) => page.getByRole('heading', { name });

test('the year zooms down to a January day and up again, and the grid leads to its lines and days', async ({
  openDemo,
}) => {
  const { app, mcId } = await openDemo({ blank: true });
  const { page } = app;
  await openBudget(app);

  await page.locator('.b2-column').first().click();
  await expect(heading(page, 'January by days · EUR')).toBeVisible();
  const january = (await app.bridge.budget2Report(mcId, thisYear()))?.months[0];
  await expect(page.locator('.b2-zoom-table tfoot')).toContainText(screenMoney2(january?.budget_minor ?? 0, 'EUR'));
  // `nth` counts from zero, so 9 is the tenth day, the 10 Jan expected below.
  await page.locator('.b2-column').nth(9).click();
  await expect(page.getByText(/^Plan · \w+ 10 Jan$/)).toBeVisible();
  await expect(page.locator('.b2-zoom')).toBeFocused();
  // Brings a new bank line in and waits for the redraw. The mark sits on the element drawn now,
  // and a freshly drawn element lacks it, so a count of zero proves the replacement. Without that
  // wait, a focus check afterwards could pass on the old element.
  const newMoneyArrives = async (shown: Locator) => {
    await shown.evaluate((drawn) => drawn.setAttribute('data-earlier', ''));
    const fee = {
      account: ACCOUNTS.aurelia.main.number,
      date: localDay(),
      amount: -1234,
      type: 'FEE',
      narrative: 'Fee',
    };
    app.sandbox.portal.holder('aurelia').addRows([fee]);
    await app.bridge.bankSyncHistory(mcId);
    await expect(page.locator('[data-earlier]')).toHaveCount(0);
  };
  await newMoneyArrives(page.locator('.b2-zoom'));
  await expect(page.locator('.b2-zoom')).toBeFocused();
  // Escape widens the view one step at a time, from the day to its week, its month and then its
  // quarter. The order of the patterns is therefore the order of the steps.
  for (const wider of [/^W\d by days/, /^January by days/, /^Q1 by weeks/]) {
    await page.keyboard.press('Escape');
    await expect(heading(page, wider)).toBeVisible();
    // Focus has to land on the new chart each time, or the next Escape would have nothing to act
    // on.
    await expect(page.locator('.b2-zoom svg:focus')).toBeVisible();
  }
  await page.keyboard.press('Escape');
  await page
    .locator('.b2-ribbon-band', { hasText: /^Charter .* charter · / })
    .first()
    .click();
  await expect(page.getByText(/^Window set from the .* band · 8 days$/)).toBeVisible();
  await expect(page.getByText('Week result')).toBeVisible();
  await button(page, 'Half').click();
  await expect(page.getByText(/^H\d \w+–\w+: budget €/)).toBeVisible();

  await budgetTab(page, 'Grid').click();
  await expect(page.locator('.b2-heat [data-now]').first()).toHaveText('—');
  await button(page, 'Day × week').click();
  await expect(page.locator('.b2-days [aria-selected="true"]')).toContainText('today');
  // Which of these notes appears depends on the day the test runs, so one of the three is enough.
  await expect(page.getByText(/is a part week|runs to|Each day’s plan/)).toBeVisible();
  await button(page, '‹ Grid').click();
  // In January no month is over, so no cell can be picked.
  if (dayParts(localDay()).month === 1) return;
  // The heading expected next says January, so the first unselected cell has to belong to that
  // month.
  const cell = page.locator('.b2-heat [aria-selected="false"]').first();
  await cell.click();
  await expect(heading(page, /^Selected · .* · January$/)).toBeVisible();
  await newMoneyArrives(page.locator('.b2-heat'));
  // The cell was picked before the fee arrived. Both its selection and its focus must come through
  // the redraw, since the Enter below goes to whatever has focus.
  await expect(page.locator('.b2-heat [aria-selected="true"]')).toBeFocused();
  await page.keyboard.press('Enter');
  await expect(budgetTab(page, 'Planned')).toHaveAttribute('aria-selected', 'true');
});

test('a move above the captain’s limit waits for the manager, and a small one applies at once', async ({
  openDemo,
}) => {
  const { app: manager } = await openDemo({ blank: true });
  const { app: captain, mcId } = await openDemo({ as: 'captain', blank: true });
  // Reads the line's yearly amount from the captain's sandbox, not from the screen, and gives 0
  // when the line isn't there.
  const yearOf = (head: string) =>
    captain.sandbox.network.budget.year(AURELIA, thisYear()).lines.find(({ body }) => body.head === head)?.body
      .annual_minor ?? 0;
  // Taken before either window opens. The later check adds the move to it: 1,200,000 minor shows
  // as €12,000 first and as €13,500 once €1,500 has been moved.
  const before = yearOf('P10');
  await Promise.all([openBudget(captain), openBudget(manager)]);
  const { page } = captain;

  await button(page, 'Move money…').click();
  // A request is already waiting when the test starts, so the captain sees it in place of an empty
  // form and can't send another yet.
  await expect(page.getByText(/asked; \w+ decides \(above the captain’s €[\d,]+ limit\)/)).toBeVisible();
  await expect(button(page, 'Move money')).toBeDisabled();
  await button(page, 'Cancel').click();
  const watched = page.locator('.b2-line', { hasText: 'P10' }).first();
  await expect(watched).toContainText(`of €${(before / 100).toLocaleString('en-GB')}`);

  await button(manager.page, 'Move money…').click();
  // Declining without a reason is held back and leaves the request open, which is why it can still
  // be applied two steps later.
  await button(manager.page, 'Decline…').click();
  await expect(manager.page.getByText('Say why, then Decline again.')).toBeVisible();
  await button(manager.page, 'Apply move').click();
  await expect(toast(manager.page, /^€1,500 moved — /)).toBeVisible();
  // The captain's window gets no click or sync call in between; the manager's move has to reach it
  // by itself.
  await expect(watched).toContainText(`of €${(before / 100 + 1500).toLocaleString('en-GB')}`);

  // Money leaves only the months to come, so the line must have enough even in December.
  const lines = (await captain.bridge.budget2Report(mcId, thisYear()))?.lines ?? [];
  // Scores a line by the smaller of what is left and its December amount, then takes the highest.
  // With 400,000 left but 20,000 in December a line scores 20,000, and loses to one with 90,000
  // and 80,000, which scores 80,000.
  const source = maxBy(lines, (line) => Math.min(line.left_minor, line.monthly_minor[11] ?? 0));
  // The two amounts fall on either side of the captain's limit, so the same form ends once in a
  // move and once in a request.
  for (const [amount, verdict, outcome] of [
    ['500', 'Applied at once — within your limit', /^€500 moved — both lines/],
    ['1,500', 'Goes to the manager to decide', 'Asked — it waits for the manager to decide'],
  ] as const) {
    await button(page, 'Move money…').click();
    // Pressed with the form still empty, to show that a missing amount is caught before anything
    // is sent.
    await button(page, 'Move money').click();
    await expect(page.getByText('An amount above zero')).toBeVisible();
    await page.getByLabel('From', { exact: true }).selectOption(source?.qzid ?? '');
    await page.getByLabel('To', { exact: true }).selectOption(lines.find(({ head }) => head === 'P10')?.qzid ?? '');
    await page.getByLabel('Amount').fill(amount);
    await expect(page.locator('.b2-route').first()).toContainText(verdict);
    await page.getByLabel('Reason').fill('More tender fuel');
    await button(page, 'Move money').click();
    await expect(toast(page, outcome)).toBeVisible();
  }
});

test('the calendar keeps seasons and a pattern, shapes a draft, and revises an approved year', async ({ openDemo }) => {
  const { app, mcIdOf } = await openDemo({ blank: true });
  const { page, bridge } = app;
  const next = thisYear() + 1;
  await openBudget(app, { company: 'boreas', params: { fy: String(next) } });
  await budgetTab(page, 'Calendar').click();

  await button(page, 'Seasons…').click();
  // Four ways of writing a day are tried at once. The first window ends on 15 April and the second
  // starts on 15 April, and that single shared day is enough for the refusal.
  for (const [field, day] of Object.entries({
    '1 from': '1 Dec',
    '1 to': '15/4',
    '2 from': '04-15',
    '2 to': 'September 30',
  })) {
    await page.getByLabel(`Window ${field}`).fill(day);
  }
  await button(page, 'Save seasons').click();
  await expect(page.getByText('Two windows may not overlap · Refused · 2928')).toBeVisible();
  await button(page, 'Remove window 2').click();
  await button(page, 'Save seasons').click();
  // The window left runs from 1 December to 15 April, across the new year, so one window is drawn
  // as two bands.
  await expect(page.locator('.b2-year').first().locator('.b2-year-season')).toHaveCount(2);
  await button(page, 'Seasons…').click();
  await button(page, 'Use this sample').click();
  await button(page, 'Save seasons').click();
  await expect(page.locator('.b2-year').first().locator('.b2-year-season')).toHaveCount(3);

  await page.getByRole('button', { name: /^Expedition/ }).click();
  await button(page, 'Make it hers').click();
  await expect(page.locator('.k-list-row', { hasText: 'Hers' })).toContainText('Expedition');

  const monthsOf = async () =>
    (await bridge.budget2Report(mcIdOf('boreas'), next))?.lines.map((line) => line.monthly_minor) ?? [];
  // Kept from before the shaping, as the baseline for both the preview and the applied result.
  const unshaped = await monthsOf();
  await button(page, 'Shape the months from the calendar').click();
  await expect(page.getByText('Year unchanged on every line')).toBeVisible();
  // The preview alone must not alter the draft.
  expect(await monthsOf()).toEqual(unshaped);
  await button(page, `Apply to the ${next} draft`).click();
  await expect(toast(page, /^The months of \d+ lines follow the calendar\.$/)).toBeVisible();
  const shaped = await monthsOf();
  expect(shaped).not.toEqual(unshaped);
  // Shaping moves money between a line's months but keeps its year: 100, 100, 100 may become 50,
  // 100, 150, and both add up to 300.
  expect(shaped.map(sum)).toEqual(unshaped.map(sum));

  await reviseAfterCharter(app, next);
  await openBudget(app, { params: { fy: String(next) } });
  await expect(page.getByText('Her calendar changed: 1 charter added in December.')).toBeVisible();
  await expect(page.locator('.b2-moved tbody tr').first()).toBeVisible();
  await expect(page.getByText('The total does not move and no bucket moves.')).toBeVisible();
  await button(page, 'Apply the revision').click();
  await expect(toast(page, `${next} is Approved v2 · Helena is told, with the reason`)).toBeVisible();
});
