/*
 * Works through the approvals of several companies in one list: a move between budget lines,
 * bills, and a decision tried offline. Cards are found by their words, and a decided card must
 * leave the list and lower the badge. The steps share one demo, so each decision changes what the
 * next one sees.
 */
import { expect, type Locator, type Page } from '@playwright/test';
import { test } from '#testing/window';
import { SMALLEST_VIEW } from '#testing/window/app';
import { seriousAxeFindings } from '#testing/window/axe';
import { press } from '#testing/window/controls';
import { openTab } from '#testing/window/demo';
import { billAside } from '#testing/window/to-pay';

/**
 * May fit several cards: callers pass words that single one out, or take the first.
 */
function card(page: Page, words: string): Locator {
  return page.getByRole('article').filter({ hasText: words });
}

test('what waits in two companies is decided in one place', async ({ openDemo }) => {
  const { app } = await openDemo({ company: null, tab: 'approvals' });
  const { page } = app;
  await expect(card(page, 'Boreas Marine Ltd').first()).toBeVisible();
  const badge = page.getByRole('img', { name: /waiting for you$/ });
  // The label begins with the number: "7 waiting for you" gives 7, and 6 is expected after one
  // decision.
  const waiting = Number.parseInt((await badge.getAttribute('aria-label')) ?? '', 10);
  expect(await seriousAxeFindings(page)).toEqual([]);

  // Zoomed in to 150%, nothing lies over the list.
  await page.setViewportSize({ width: SMALLEST_VIEW.width / 1.5, height: SMALLEST_VIEW.height });
  await page.getByRole('radio', { name: 'Moves' }).click();
  await page.setViewportSize(SMALLEST_VIEW);
  const move = card(page, 'Move €1,500');
  await move.getByRole('button', { name: 'Move €1,500' }).click();
  await expect(page.getByText('Above it: the manager decides.')).toBeVisible();
  await press(move, 'Decline…');
  await expect(page.getByRole('dialog')).toContainText('Callum is told; the €1,500 stays on Unplanned repairs.');
  await press(page.getByRole('dialog'), 'Cancel');
  await press(move, 'Apply');
  await expect(page.getByText('Move applied · Touch ID').first()).toBeVisible();
  await expect(move).toHaveCount(0);
  const done = page.getByRole('region', { name: /^Done today/ });
  await done.getByRole('button', { name: /€1,500 move/ }).click();
  await expect(page.getByText('The two lines, before → after')).toBeVisible();
  await expect(badge).toHaveAccessibleName(`${waiting - 1} waiting for you`);

  // Another card moves up under the pointer. What was still meant for this one must not decide on that.
  await page.getByRole('radio', { name: 'All' }).click();
  const approve = card(page, 'APA-REPAY').getByRole('button', { name: 'Approve' });
  // Not awaited here, so that the watch is running in the page before the click. It checks at each
  // frame until the card's button is gone, then reads which button lies at the same spot.
  // Undefined means none, so a second click there would decide nothing.
  const underPointer = approve.evaluate(async (button) => {
    const { x, y } = button.getBoundingClientRect();
    const isThere = () => document.querySelector(`[data-key="${button.dataset.key}"]`) !== null;
    while (isThere()) await new Promise(requestAnimationFrame);
    return document.elementFromPoint(x + 4, y + 4)?.closest('button')?.textContent;
  });
  await approve.click();
  expect(await underPointer).toBeUndefined();

  await press(card(page, 'BP-2340'), 'Reject…');
  await expect(page.getByRole('dialog')).toContainText('Reject the €8,906.00 bill');
  await press(page.getByRole('dialog'), 'Cancel');
  await expect(billAside(page)).toContainText('BP-2340');

  await page.getByRole('button', { name: /^Approvals/ }).click();
  // Approving this one leads to the bill itself, whose name then stands in the title.
  await press(card(page, 'AUR-INT'), 'Approve');
  await expect(page.locator('#tc-title')).toContainText(/AUR.INT/);

  app.setUnplugged(true);
  await app.restart();
  // From here on `app.page` is used, since `page` is the window from before the restart.
  await openTab(app, { company: null, tab: 'approvals' });
  await expect(app.page.getByText(/^Offline · /).first()).toBeVisible();
  await press(card(app.page, 'KM-5144'), 'Approve');
  await expect(app.page.locator('.toast')).toContainText('decisions go when you are online');
});
