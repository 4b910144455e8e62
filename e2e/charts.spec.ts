/*
 * Exercises the gallery's chart cards by keyboard, mouse and table. The charts section is opened
 * before each test, chartCard picks a card by its title and sample company, and picks are checked
 * through the toast that names the resulting ledger filter. The sample data has a fixed today, 19
 * October 2026. The 90 days of the cash chart therefore run from index 0, 22 July, to index 89,
 * and the expected dates follow from that count.
 */
import { expect, type Locator, type Page } from '@playwright/test';
import { galleryTest as test } from '#testing/window';

// In this mode the tests run in order in one worker, even where the configuration runs files fully
// in parallel. Unlike serial mode, a failure does not skip the tests after it.
test.describe.configure({ mode: 'default' });

test.beforeEach(({ app }) => app.open('gallery', { section: 'charts' }));

/**
 * Cards of both sample companies can carry the same title, so the region's name alone could match
 * two. The second condition must hold for the same element.
 */
function chartCard(page: Page, name: string, company: 'settled' | 'young') {
  const card = page.getByRole('region', { name }).and(page.locator(`[data-company=${company}]`));
  return { card, drawing: card.getByRole('img'), tip: card.getByRole('status') };
}

/** The gallery answers a pick with a toast that spells out the ledger filter. */
const expectLedger = (page: Page, filter: string) => expect(page.locator('.toast')).toHaveText(`Ledger from ${filter}`);

async function press(page: Page, ...keys: string[]): Promise<void> {
  for (const key of keys) await page.keyboard.press(key);
}

/**
 * The box is measured in the viewport, as mouse positions are, so the target is scrolled into view
 * first. Scrolling after this call makes the numbers stale.
 */
async function boxOf(target: Locator) {
  await target.scrollIntoViewIfNeeded();
  const box = await target.boundingBox();
  if (!box) throw new Error('The element is not visible.');
  return box;
}

test('a chart shades what is not known yet, reads by arrow keys and flips to its table', async ({ app: { page } }) => {
  const { card, drawing, tip } = chartCard(page, 'Cash', 'young');
  await expect(drawing).toContainText('Not known yet — the ledger starts 3 Sep 2026');
  await expect(drawing).toHaveAccessibleDescription(/Days before 3 September 2026 are not known yet\.$/);
  // The ledger starts on the 44th of the 90 days.
  const plot = await boxOf(card.locator('.qzc-surface'));
  // 90 days have 89 gaps between them, and 3 September is 43 gaps after 22 July. The shaded share
  // is 43 / 89, about 0.483, and toBeCloseTo allows a difference below 0.005.
  expect((await boxOf(card.locator('.qzc-unknown'))).width / plot.width).toBeCloseTo(43 / 89);

  await drawing.focus();
  await press(page, 'ArrowRight');
  await expect(tip).toHaveText(/^19 October 2026 · today€334,650All banks$/);
  await press(page, 'Home');
  await expect(tip).toHaveText(/^22 July 2026not known yet/);
  // End goes to 19 October and Alt+ArrowLeft a week back to the 12th. Each Shift+ArrowLeft
  // stretches the choice by a day, to the 10th, and Enter picks 10 to 12 October.
  await press(page, 'End', 'Alt+ArrowLeft', 'Shift+ArrowLeft', 'Shift+ArrowLeft', 'Enter');
  await expectLedger(page, '2026-10-10 to 2026-10-12');
  await press(page, 'Escape');
  await expect(tip).toBeHidden();

  await card.getByRole('button', { name: 'Show as table' }).click();
  // Row 0 is the header. The newest day comes first, so the last row is 22 July, before the ledger
  // starts.
  await expect(card.getByRole('row').nth(1)).toHaveText('19 Oct 2026€334,650.00');
  await expect(card.getByRole('row').last()).toContainText('not known yet');

  // Neither a new size nor a new period brings the drawing back.
  await page.setViewportSize({ width: 1400, height: 800 });
  await expect(card.getByRole('table')).toBeVisible();
  await card.getByRole('button', { name: '30 days' }).click();
  await expect(card.getByRole('table', { name: 'Closing balance each day, newest first' })).toBeVisible();
  await card.getByRole('button', { name: 'Show as chart' }).click();
  await expect(drawing).toHaveAccessibleName(/^Cash in EUR, the last 30 days/);
  // The last 30 days begin on 20 September, after the ledger's start on the 3rd, so nothing is
  // left to shade.
  await expect(card.locator('.qzc-unknown')).toHaveCount(0);
});

test('a drag picks its days, and a click after it picks one', async ({ app: { page } }) => {
  const plot = await boxOf(chartCard(page, 'Cash', 'settled').card.locator('.qzc-surface'));
  // The first and last day lie on the plot's edges, hence 89 and not 90: index 0 is the left edge
  // and index 89 the right.
  const moveToDay = (index: number) => page.mouse.move(plot.x + (plot.width * index) / 89, plot.y + 40);
  const drag = async (from: number, to: number) => {
    await moveToDay(from);
    await page.mouse.down();
    await moveToDay(to);
    await page.mouse.up();
  };
  // Dragging backwards must still give an ordered range: index 10 is 1 August and index 20 is 11
  // August.
  await drag(20, 10);
  await expectLedger(page, '2026-08-01 to 2026-08-11');
  // So short a move counts as a click. Index 41, where the button went down, is 1 September, and
  // the 2nd is not added.
  await drag(41, 42);
  await expectLedger(page, '2026-09-01 to 2026-09-01');
});

test('bars open the payments behind them by keyboard', async ({ app: { page } }) => {
  const flow = chartCard(page, 'Money in and out', 'young');
  await flow.drawing.focus();
  await press(page, 'Home');
  await expect(flow.tip).toContainText('not known yetbefore the bank’s history');
  // Each bar is a week from Monday. End is the week of 19 October, and two steps left reach 5 to
  // 11 October. ArrowUp then moves from the money out to the money in of the same week.
  await press(page, 'End', 'ArrowLeft', 'ArrowLeft', 'Enter');
  await expectLedger(page, '2026-10-05 to 2026-10-11 · out');
  await press(page, 'ArrowUp', 'Enter');
  await expectLedger(page, '2026-10-05 to 2026-10-11 · in');

  const other = chartCard(page, 'Spending by category', 'settled').card.getByRole('button', { name: /^Other/ });
  // This bar gathers several categories, so Enter unfolds it and keeps the focus there. Only a
  // category inside it leads to the ledger.
  await other.press('Enter');
  await expect(other).toBeFocused();
  await expect(other).toHaveAttribute('aria-expanded', 'true');
  await press(page, 'ArrowDown', 'Enter');
  await expectLedger(page, '2026-07-22 to 2026-10-19 · out · Insurance');
});

test('the cards of a company chart one currency, and each says which', async ({ app: { page } }) => {
  // The currency is chosen on one card and read on another of the same company. It must also
  // survive the switch to months.
  await chartCard(page, 'Cash', 'settled').card.getByRole('button', { name: 'GBP' }).click();
  const { card } = chartCard(page, 'Money in and out', 'settled');
  await card.getByRole('button', { name: 'Months' }).click();
  await expect(card.getByRole('heading')).toHaveText('Money in and out · GBP');
  await expect(card.getByRole('button', { name: 'GBP', pressed: true })).toBeVisible();
});
