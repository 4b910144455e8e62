/** Working the payment sheet and reading a QR code, as a person and a phone would. */
import type { Locator, Page } from '@playwright/test';
import jsQR from 'jsqr';
import { TRADERS } from '#sandbox/demo/books/traders';
import type { DemoCompanyName } from '#sandbox/demo/people';
import { PORTAL_CODE } from '#sandbox/portal/records';
import type { AppWindow } from './app';
import { openTab } from './demo';

export function openPayments(app: AppWindow, company: DemoCompanyName = 'aurelia'): Promise<void> {
  return openTab(app, { company, tab: 'payments' });
}

export function paymentSheet(page: Page): Locator {
  return page.locator('.pay-sheet');
}

/** Starts a payment to the auditor from the Payments panel. */
export async function fillPayment(page: Page, amount: string): Promise<Locator> {
  const sheet = paymentSheet(page);
  await page.getByRole('button', { name: 'New payment' }).click();
  await sheet.getByLabel('Beneficiary name').fill(TRADERS.auditor.name);
  await sheet.getByLabel('Beneficiary IBAN').fill(TRADERS.auditor.iban);
  await sheet.getByLabel('Amount', { exact: true }).fill(amount);
  await sheet.getByLabel('Reference').fill('Audit fee');
  await sheet.getByText(/^Country: (?!—)/).waitFor();
  return sheet;
}

/** Moves the payment to the first account of another bank, which opens the sheet anew. */
export async function payFromBank(page: Page, bank: string): Promise<void> {
  const accounts = paymentSheet(page).getByLabel('From account');
  const theirs = accounts.locator(`optgroup[label^="${bank}"] > option`).first();
  await accounts.selectOption(await theirs.getAttribute('value'));
  await theirs.and(page.locator(':not([value^="bank:"])')).waitFor({ state: 'attached' });
}

export async function confirmAmount(page: Page, typed: string): Promise<void> {
  await page.getByLabel(/^Type the amount to (send|prepare) it$/).fill(typed);
  await page.keyboard.press('Enter');
}

export async function enterBankCode(page: Page, code = PORTAL_CODE): Promise<void> {
  await page.getByLabel('The bank’s code').fill(code);
  await page.getByRole('button', { name: 'Authorise' }).click();
}

/** What the code holds as it stands on screen; null while none can be read. */
export async function decodeQr(code: Locator): Promise<string | null> {
  const picture = (await code.screenshot()).toString('base64');
  const { pixels, width, height } = await code.page().evaluate(async (base64) => {
    const image = await createImageBitmap(new Blob([Uint8Array.from(atob(base64), (byte) => byte.charCodeAt(0))]));
    const canvas = new OffscreenCanvas(image.width, image.height).getContext('2d');
    canvas?.drawImage(image, 0, 0);
    const read = canvas?.getImageData(0, 0, image.width, image.height);
    return { pixels: new Uint8Array(read?.data ?? []), width: image.width, height: image.height };
  }, picture);
  return jsQR(new Uint8ClampedArray(pixels), width, height)?.data ?? null;
}
