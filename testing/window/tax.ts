/** Steps through the VAT and tax screens that journeys and the tour share. */
import type { Page } from '@playwright/test';
import { MINUTE_MS } from '#shared/days';
import type { AppWindow } from './app';

/** Without a right to deduct, every purchase of the company is in doubt. */
export async function forgetRightToDeduct({ bridge }: AppWindow, mcId: number): Promise<void> {
  const { profile } = await bridge.vatProfileGet(mcId);
  await bridge.vatProfileSave(mcId, { ...profile, deduction: 'unknown' });
}

/** On the VAT tab. It ends when the run has been prepared again. */
export async function confirmCharterProfile(page: Page): Promise<void> {
  await page.getByRole('button', { name: 'Profile to confirm' }).click();
  await page.getByRole('button', { name: 'Review and confirm' }).click();
  await page.getByLabel('What it does').selectOption('commercial_charter');
  await page.getByLabel('Right to deduct').selectOption('full');
  await page.getByRole('button', { name: 'Confirm the profile' }).click();
  await page.getByRole('button', { name: 'Profile confirmed' }).waitFor();
  await page.getByText('Before it goes').waitFor();
}

/** On the tax packs, with Malta as the home country. */
export async function prepareForMalta(page: Page): Promise<void> {
  await page.getByRole('button', { name: 'Prepare for accountant…' }).click();
  const form = page.getByRole('dialog', { name: 'Prepare for accountant' });
  await form.waitFor();
  for (const box of await form.getByRole('checkbox').all()) await box.uncheck();
  await form.getByRole('checkbox', { name: 'Malta' }).check();
  await form.getByRole('button', { name: 'Prepare documents' }).click();
  // Several papers are printed first.
  await form.getByRole('button', { name: 'Done' }).waitFor({ timeout: 3 * MINUTE_MS });
}
