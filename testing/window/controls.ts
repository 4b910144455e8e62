/** Controls that every screen has. */
import { expect, type Locator, type Page } from '@playwright/test';

export function button(within: Page | Locator, name: string | RegExp): Locator {
  return within.getByRole('button', { name, exact: true });
}

export function press(within: Page | Locator, name: string): Promise<void> {
  return button(within, name).click();
}

/** Expects the page to say so, at least once. */
export function told(page: Page, words: string | RegExp): Promise<void> {
  return expect(page.getByText(words).first()).toBeVisible();
}

/** Chooses from the menu at the end of the page's heading. */
export async function chooseMore(page: Page, item: string): Promise<void> {
  await press(page, 'More');
  await page.getByRole('menuitem', { name: item }).click();
}

export function toast(page: Page, words: string | RegExp): Locator {
  return page.locator('.toast').getByText(words);
}

export function listRow(within: Page | Locator, words: string): Locator {
  return within.locator('.k-list-row', { hasText: words });
}

/** Goes to a tab of the open company by the sidebar, where a count may follow its title. */
export function goToTab(page: Page, title: string): Promise<void> {
  return page
    .getByRole('group', { name: /^Tabs of / })
    .getByRole('button', { name: title })
    .click();
}

/** Has a look at Records and comes back. Until Records has opened, the screen before it would take the next press. */
export async function lookAtRecords(page: Page, backTo: string): Promise<void> {
  await goToTab(page, 'Records');
  await expect(page.locator('#tc-title')).toContainText('Records');
  await goToTab(page, backTo);
}
