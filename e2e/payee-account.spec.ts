/*
 * Scans an invoice that carries a known supplier's name but a different IBAN, and follows the
 * payment sheet until the person has chosen between the two accounts. Signing must be refused
 * before the choice and go on after it.
 */
import { expect } from '@playwright/test';
import { invoicePdf } from '#sandbox/model/samples';
import { SUPPLIERS } from '#sandbox/model/samples/parties';
import { localDay } from '#shared/days';
import { test } from '#testing/window';
import { seriousAxeFindings } from '#testing/window/axe';
import { press } from '#testing/window/controls';
import { paymentSheet } from '#testing/window/payments';

const OTHER_IBAN = 'FR9130417006120003158204977';

test('where an invoice names another account than its payee was paid to, the person chooses', async ({ openDemo }) => {
  const { app } = await openDemo({ as: 'operator', tab: 'bank' });
  const { page } = app;
  const { chandler } = SUPPLIERS;
  const vendor = { ...chandler, name: 'Kalkara Marine Supplies Limited', iban: OTHER_IBAN };
  const invoice = await invoicePdf({ vendor, number: 'KM-6120', total: 742.3, date: localDay() });
  app.desktop.answerDialog(app.file('chandler.pdf', invoice));
  await page.locator('#bank-manage').click();
  await press(page, 'Payments…');
  await press(page, 'New payment');
  await page.getByText('Scan an invoice to autofill').click();
  const sheet = paymentSheet(page);
  await expect(sheet.getByText('This payee is known by another account')).toBeVisible();
  expect(await seriousAxeFindings(page)).toEqual([]);
  // Pressed on purpose without a choice: the sheet has to ask for one and must not settle on
  // either account by itself.
  await press(page, 'Sign & pay');
  await expect(sheet.getByText('Choose the account to pay.')).toBeVisible();

  await sheet.getByRole('radio', { name: /^MT78/ }).check();
  // The radio button fills in the IBAN known from before, in place of the one that was read from
  // the invoice.
  await expect(sheet.getByLabel('Beneficiary IBAN')).toHaveValue(chandler.iban);
  await expect(sheet.getByText(/^Country: Malta/)).toBeVisible();
  await press(page, 'Sign & pay');
  // The account is shown once more together with its BIC, which tells that signing has now moved
  // on to the confirmation.
  await expect(sheet.getByText(/^MT78 .* BIC /)).toBeVisible();
});
