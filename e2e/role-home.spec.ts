/*
 * Follows a captain from the home page through a failed refresh, a good one, the overview and a
 * restart, then signs an operator in on the same computer. The restart makes the next visit one
 * that has something to count from, and the operator, who has not looked before, must not inherit
 * that.
 */
import { expect } from '@playwright/test';
import { test } from '#testing/window';
import { seriousAxeFindings } from '#testing/window/axe';
import { openTab, shellBooted, signInToDemo } from '#testing/window/demo';

test('a person leaves their home for the overview and comes back, and learns what is new', async ({ openDemo }) => {
  const { app } = await openDemo({ as: 'captain', company: null });
  const { page } = app;
  const home = page.getByRole('heading', { level: 1, name: /^Today/ });
  const refresh = page.getByRole('button', { name: 'Refresh everything' });
  await expect(home).toBeVisible();
  expect(await seriousAxeFindings(page)).toEqual([]);

  // The refresh has to be pressed while the sandbox is offline, and the second one only after it
  // is back, or neither message would be the one expected.
  app.sandbox.setOffline(true);
  await refresh.click();
  await expect(page.locator('.rh-meta')).toContainText('did not answer in full');
  app.sandbox.setOffline(false);
  await page.keyboard.press('ControlOrMeta+r');
  await expect(page.locator('.rh-meta')).toContainText('updated just now');

  const overview = page.getByRole('button', { name: 'Every company at a glance' });
  await overview.evaluate((link) => link.scrollIntoView());
  expect(await page.evaluate(() => window.scrollY)).toBe(0);
  await overview.click();
  await expect(page.locator('.overview-company').first()).toBeVisible();
  await app.restart();
  await shellBooted(app);
  // From the restart on, the window is reached through app.page, not through the page taken before
  // it.
  await app.page.getByRole('button', { name: 'Back to your home' }).click();
  await expect(app.page.getByRole('heading', { level: 1, name: /^Today/ })).toBeVisible();
  const since = app.page.getByRole('navigation', { name: 'Since you last looked' });
  await expect(since).toBeVisible();

  // Whoever else uses this Mac has not looked yet, though the page before is drawn for them once more.
  const operator = app.page.getByText('Odile Ferrand · Operator');
  await openTab(app);
  await app.bridge.sessionSignOut({ removeData: true });
  await signInToDemo(app, 'operator');
  await expect(operator).toBeVisible();
  await openTab(app, { company: null });
  await expect(operator).toBeVisible();
  await expect(app.page.getByText('Money in banks').first()).toBeVisible();
  await expect(since).toBeHidden();
});
