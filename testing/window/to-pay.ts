/** Working the To Pay board. */
import { expect, type Locator, type Page } from '@playwright/test';
import { listRow } from './controls';

export function billAside(page: Page): Locator {
  return page.getByRole('complementary', { name: 'The bill' });
}

export async function openBill(page: Page, number: string): Promise<Locator> {
  await listRow(page, number).getByRole('button').click();
  await expect(billAside(page)).toContainText(number);
  return billAside(page);
}
