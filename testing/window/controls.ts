/** Controls that every screen has. */
import type { Locator, Page } from '@playwright/test';

export function press(within: Page | Locator, name: string): Promise<void> {
  return within.getByRole('button', { name, exact: true }).click();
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
