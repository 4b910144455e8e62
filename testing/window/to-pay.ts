/** Working the To Pay board. */
import { expect, type Locator, type Page } from '@playwright/test';
import type { Sandbox } from '#sandbox/sandbox';
import { listRow, press } from './controls';

/** For the `prepare` of a demo. Where the budget is on, each decision on a bill is confirmed with the payment key. */
export function withoutBudget({ network }: Sandbox): void {
  network.features.delete('budget_v2');
}

/** From the board of a person who has the budget to the classic one. */
export async function toClassicBoard(page: Page): Promise<void> {
  await press(page, 'More…');
  await page
    .getByRole('dialog')
    .getByRole('button', { name: /^Expected/ })
    .click();
  await page.getByRole('tab', { name: /^All/ }).click();
}

export function billAside(page: Page): Locator {
  return page.getByRole('complementary', { name: 'The bill' });
}

export async function openBill(page: Page, number: string): Promise<Locator> {
  await listRow(page, number).getByRole('button').click();
  await expect(billAside(page)).toContainText(number);
  return billAside(page);
}
