/** Working the Bank tab. */
import type { Locator, Page } from '@playwright/test';
import { BANK_PASSWORD } from '#sandbox/demo/banks';
import { PORTAL_CODE } from '#sandbox/portal/records';

/**
 * Finds ledger rows by amount and works the drawer and the bank login, whose password and code are
 * the sandbox's constants, so a caller chooses only the username.
 */
export function ledgerRow(page: Page, amount: string): Locator {
  // Matches part of the text: "50.00" also finds a row of "150.00".
  return page.locator('.txn-row', { has: page.locator('.txn-amount', { hasText: amount }) });
}

export async function fromDrawer(page: Page, name: string): Promise<void> {
  await page.locator('#bank-manage').click();
  await page.locator('.bank-drawer').getByRole('button', { name }).click();
}

export async function typeBankLogin(page: Page, username: string): Promise<void> {
  await page.getByLabel('Username', { exact: true }).fill(username);
  await page.getByLabel('Password', { exact: true }).fill(BANK_PASSWORD);
  // Filling left the focus in the password field, so Enter lands there.
  await page.keyboard.press('Enter');
}

export async function typeBankLoginCode(page: Page): Promise<void> {
  await page.getByLabel('Verification code').fill(PORTAL_CODE);
  await page.keyboard.press('Enter');
}
