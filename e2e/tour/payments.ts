import type { AppWindow } from '#testing/window/app';
import { openTab } from '#testing/window/demo';
import { confirmAmount, enterBankCode, fillPayment, openPayments, paymentSheet } from '#testing/window/payments';
import type { Stop } from '#testing/window/tour';

async function review(app: AppWindow, amount: string): Promise<void> {
  await openPayments(app, 'boreas');
  const sheet = await fillPayment(app.page, amount);
  await sheet.getByRole('button', { name: 'Sign & pay' }).click();
}

async function companyQr(app: AppWindow): Promise<void> {
  await app.open('gallery', { section: 'payments' });
  await app.page.getByRole('img', { name: 'Tolvik QR code' }).waitFor();
}

async function requestSheet(app: AppWindow): Promise<void> {
  await companyQr(app);
  await app.page.getByRole('button', { name: 'Request payment' }).click();
  await app.page.getByLabel('Amount', { exact: true }).fill('3,450.00');
  await app.page.getByRole('button', { name: 'Create the request' }).waitFor();
}

function personalPage(name: string, tab: string, shown: RegExp): Stop {
  return {
    name,
    as: 'owner',
    async go(app) {
      await openTab(app, { company: 'personal', tab });
      await app.page.getByText(shown).first().waitFor();
    },
  };
}

export const stops: Stop[] = [
  {
    name: 'sheet',
    async go(app) {
      await openPayments(app, 'boreas');
      await fillPayment(app.page, '6200');
      await app.page.getByText('Exact fee is shown').waitFor();
    },
  },
  {
    name: 'sheet-with-invoice',
    async go(app) {
      await openPayments(app, 'boreas');
      const sheet = await fillPayment(app.page, '6200');
      app.desktop.answerDialog(app.file('audit-fee.heic', 'photo'));
      await sheet.getByRole('button', { name: 'Attach invoice' }).click();
      await sheet.getByText('Attached — no inline preview').waitFor();
    },
  },
  {
    name: 'confirm',
    async go(app) {
      await review(app, '1.50');
      await confirmAmount(app.page, '1.500');
    },
  },
  {
    name: 'bank-code',
    async go(app) {
      await review(app, '480');
      await confirmAmount(app.page, '480');
      await app.page.getByLabel('The bank’s code').waitFor();
    },
  },
  {
    name: 'sent',
    async go(app) {
      await review(app, '620');
      await confirmAmount(app.page, '620');
      await enterBankCode(app.page);
      await paymentSheet(app.page).getByText('Sent to the bank').waitFor();
    },
  },
  {
    name: 'panel',
    async go(app) {
      await openPayments(app, 'boreas');
      const sheet = await fillPayment(app.page, '6200');
      await sheet.getByRole('button', { name: 'Ask the owner' }).click();
      await sheet.getByLabel('A note for the owner').fill('The yearly audit, as agreed in March.');
      await sheet.getByRole('button', { name: 'Ask the owner' }).click();
      await app.page.locator('.pay-approval').waitFor();
    },
  },
  { name: 'company-qr', go: companyQr },
  {
    name: 'show-company-qr',
    async go(app) {
      await companyQr(app);
      await app.page.getByRole('button', { name: 'Show to the payer' }).click();
      await app.page.locator('.pay-qr[data-size="large"] img').waitFor();
    },
  },
  { name: 'request', go: requestSheet },
  {
    name: 'show-request',
    async go(app) {
      await requestSheet(app);
      await app.page.getByRole('button', { name: 'Create the request' }).click();
      await app.page.getByRole('img', { name: 'SEPA payment code' }).waitFor();
    },
  },
  personalPage('income', 'income', /Owed to me/),
  personalPage('my-companies', 'structure', /you own|recorded as yours/),
];
