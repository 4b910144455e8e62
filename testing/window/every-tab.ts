/** Opens every tab that a company shows, and each view within it, as a check that none of them breaks. */
import { expect, type Locator, type Page } from '@playwright/test';
import type { AppWindow } from './app';
import { shellBooted } from './demo';

const STILL_MS = 400;
const LOAD_LIMIT_MS = 30_000;

/** What a screen shows when it was handed something that it cannot draw. */
const RAW_WORDS = /Cannot read|is not a function|not iterable|Invalid time|\[object |\bundefined\b|\bNaN\b/;

/** Answers the text of them all. */
export async function readEveryTab(app: AppWindow, mcId: number): Promise<string> {
  const { page } = app;
  const main = page.locator('#tc-main');
  const tabs = page.locator(`.tcn-open[data-key^="tab:${mcId}:"]`);
  await tabs.first().waitFor();
  let seen = '';
  const opened = new Set<string>();
  // A tab may come or go while the service tells which parts are switched on, so it is chosen and opened in one step.
  for (;;) {
    const key = await tabs.evaluateAll(
      (all, before) => {
        const next = all.find((each) => !before.includes(each.getAttribute('data-key') ?? ''));
        if (next instanceof HTMLElement) next.click();
        return next?.getAttribute('data-key');
      },
      [...opened],
    );
    if (!key) break;
    opened.add(key);
    await shellBooted(app);
    seen += await expectSense(page, main, key);
    const views = main.getByRole('tab');
    for (const [at, view] of (await views.allInnerTexts()).entries()) {
      await views.nth(at).click();
      seen += await expectSense(page, main, `${key} › ${view}`);
    }
  }
  return seen;
}

async function expectSense(page: Page, main: Locator, place: string): Promise<string> {
  const text = await screenText(page, main);
  expect.soft(await main.locator('.k-state[role=alert]').allInnerTexts(), place).toEqual([]);
  expect.soft(RAW_WORDS.exec(text)?.[0], place).toBeUndefined();
  await expect(page.locator('marquee'), place).toHaveCount(0);
  return text;
}

/** Waits until the screen has drawn all that it reads. */
async function screenText(page: Page, main: Locator): Promise<string> {
  let text = '';
  await expect(async () => {
    text = await main.innerText();
    await page.waitForTimeout(STILL_MS);
    expect(await main.locator('.k-state[role=status], .k-skeleton').count()).toBe(0);
    expect(await main.innerText()).toBe(text);
  }).toPass({ timeout: LOAD_LIMIT_MS });
  return text;
}
