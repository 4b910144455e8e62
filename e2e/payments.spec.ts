/*
 * Drives the payment sheet through what can go wrong between filling it in and the bank's answer:
 * unclear amounts, changed payees, failed or doubtful transfers, invoices already paid in part,
 * and an owner who declines. The last test turns to the receiving side, with QR codes and payment
 * requests. The tests act through the window and use the sandbox to make the bank fail or answer
 * late. Afterwards they often read the stored payments through the bridge, because the count and
 * status of the records show whether money could go out twice.
 */
import { expect } from '@playwright/test';
import { DEMO_COMPANIES } from '#sandbox/demo/people';
import { invoicePdf } from '#sandbox/model/samples';
import { localDay } from '#shared/days';
import { test } from '#testing/window';
import { seriousAxeFindings } from '#testing/window/axe';
import { press } from '#testing/window/controls';
import {
  confirmAmount,
  decodeQr,
  enterBankCode,
  fillPayment,
  openPayments,
  paymentSheet,
} from '#testing/window/payments';

/**
 * Names the request that makes a transfer at the bank. The sandbox uses it both to let that
 * request fail and to list how often it was sent.
 */
const CREATE_TRANSFER = 'POST /v2/transfer/outgoing';
const FRENCH_IBAN = 'FR9130417006120003158204977';
const GERMAN_IBAN = 'DE89370400440532013000';

/** Of today: with an older one, a payment that its supplier had since would be asked about. */
const chandlersInvoice = () => invoicePdf({ number: 'KM-6120', total: 742.3, date: localDay() });

test('a payment is typed back and authorised, and one in doubt is finished from a locked sheet', async ({
  openDemo,
}) => {
  const { app, mcId } = await openDemo({ as: 'operator', blank: true });
  const { page } = app;
  await openPayments(app);
  // `1,5,0` cannot be read as one certain amount, so signing has to stop at the field and put the
  // focus there.
  const sheet = await fillPayment(page, '1,5,0');
  await expect(sheet).toContainText(`New payment · ${DEMO_COMPANIES.aurelia.name}`);
  await press(page, 'Sign & pay');
  await expect(sheet.getByText(/^Type the amount in figures/)).toBeVisible();
  await expect(sheet.getByLabel('Amount', { exact: true })).toBeFocused();
  await sheet.getByLabel('Amount', { exact: true }).clear();
  await page.keyboard.type('1,50');
  await expect(sheet.getByText(/^Type the amount in figures/)).toBeHidden();
  expect(await seriousAxeFindings(page)).toEqual([]);
  await sheet.getByLabel('Save this payee for next time').check();
  await press(page, 'Sign & pay');
  // Here the dot separates thousands, so `1.500` is read as €1,500.00 and does not match the €1.50
  // of the payment. The send button must stay disabled.
  await confirmAmount(page, '1.500');
  await expect(sheet.getByText('That reads as €1,500.00 — this payment is €1.50.')).toBeVisible();
  await expect(sheet.getByRole('button', { name: 'Send €1.50' })).toBeDisabled();
  await page.keyboard.press('Escape');
  await page.keyboard.press('Escape');
  // Leaving a sheet that has been filled in raises a question first. Staying has to keep what was
  // entered, as the reference shows further down.
  await press(page, 'Stay');
  for (const key of ['W', 'Q']) {
    // Answered at once: a key that comes up as the question opens waits for the answer.
    const stayed = page.waitForEvent('dialog').then((question) => question.dismiss());
    await page.keyboard.press(`ControlOrMeta+${key}`);
    await stayed;
  }
  // The sheet has by now outlived Escape and the keys for closing and quitting, and its fields
  // must still be filled.
  await expect(sheet.getByLabel('Reference')).toHaveValue('Audit fee');

  // What stands in the way is said before anybody types the amount back.
  await sheet.getByLabel('Currency').fill('USD');
  await press(page, 'Sign & pay');
  await expect(sheet.getByText(/^This payment is in USD, and its account in EUR/)).toBeVisible();
  await sheet.getByLabel('Currency').fill('EUR');

  // A corrected IBAN does not keep the hidden BIC of the one before it.
  await sheet.getByLabel('Beneficiary IBAN').fill(FRENCH_IBAN);
  await page.keyboard.press('Tab');
  await expect(sheet.getByText(/^Country: France/)).toBeVisible();
  await press(page, 'Sign & pay');
  await expect(sheet.getByText(/^FR91 .* BIC BLITFRPP$/)).toBeVisible();
  await confirmAmount(page, '1,50');
  // The payee was known by another account, so after the amount a further question comes up, and
  // the payment goes on only when it is answered.
  await expect(sheet.getByText(/^New account FR91 .*: until now /)).toBeVisible();
  await press(page, 'Pay it all the same');
  // A wrong code fails the authorisation but not the transfer, which exists at the bank by now.
  await enterBankCode(page, '000001');
  await expect(sheet.getByText(/^Verification failed: /)).toBeVisible();
  await page.locator('.toast').click();
  await expect(page.locator('.toast')).toHaveCount(0);
  // The payee can no longer be changed, since the transfer was made out to this account. The next
  // press goes straight to the code and does not ask for the amount again.
  await expect(sheet.getByLabel('Beneficiary IBAN')).toBeDisabled();
  await press(page, 'Sign & pay');
  await enterBankCode(page);
  await expect(sheet.getByText('Sent to the bank')).toBeVisible();
  await press(page, 'Done');
  await expect(page.locator('.pay-row', { hasText: '€1.50' })).toContainText('Executed');
  // The payee was ticked for saving before the payment went out, and is in the list now that it
  // has.
  expect((await app.bridge.beneficiariesList(mcId)).map(({ name }) => name)).toContain('Zammit Audit & Advisory Ltd');

  // What the directory answers late is not written over the payee who was chosen meanwhile.
  const { supplier, boreas } = DEMO_COMPANIES;
  const { uid } = supplier;
  const theirs = { iban: FRENCH_IBAN, bic: null, bank_name: null, currency: 'EUR', label: null };
  // The same company publishes a second account in dollars. Which of the two is filled in depends
  // on the payment's currency, and that is tested further down.
  const inDollars = { ...theirs, iban: 'GB82WEST12345698765432', currency: 'USD' };
  for (const company of [supplier, boreas]) {
    app.sandbox.network.payDirectory.put(company.uid, company.name, [theirs, inDollars]);
  }
  const saved = { name: 'Bräuer Yachttechnik', iban: GERMAN_IBAN, tolvikUid: boreas.uid };
  await app.bridge.beneficiariesAdd(mcId, saved);
  await press(page, 'New payment');
  // The directory's answer is held back so that the order is certain: the request goes out,
  // another payee is chosen, and then the answer arrives. The hold must be in place before the UID
  // is typed.
  const asked = app.sandbox.hold('GET /directory/');
  await sheet.getByLabel('Pay by Tolvik UID').fill(uid);
  await page.keyboard.press('Tab');
  // Without this wait, the other payee might be chosen before the lookup had even begun, and
  // nothing would arrive late.
  await asked.arrived;
  const payees = sheet.getByLabel('Saved payee');
  await payees.selectOption(await payees.locator('option', { hasText: saved.name }).getAttribute('value'));
  asked.release();
  // A check made straight after the release could pass before the late answer had come in. This
  // second lookup is awaited in between.
  expect(await app.bridge.payDirectoryResolve(mcId, uid)).toMatchObject({ found: true });
  await expect(sheet.getByLabel('Beneficiary name')).toHaveValue(saved.name);
  // Nor is what it says of the payee who was chosen, once the keyboard passes their UID.
  await sheet.getByLabel('Pay by Tolvik UID').focus();
  await page.keyboard.press('Tab');
  expect(await app.bridge.payDirectoryResolve(mcId, boreas.uid)).toMatchObject({ found: true });
  await expect(sheet.getByLabel('Beneficiary IBAN')).toHaveValue(saved.iban);
  await expect(sheet.getByText('Tolvik directory')).toBeHidden();
  const accounts = sheet.getByLabel('From account');
  await accounts.selectOption(await accounts.locator('option', { hasText: 'GBP' }).first().getAttribute('value'));
  // The currency follows the account that pays. With pounds chosen, neither of the two published
  // accounts fits, in euros or in dollars.
  await expect(sheet.getByLabel('Currency')).toHaveValue('GBP');
  // Typed again, the same UID counts again, and then the payee is paid to the account in the payment's currency.
  await sheet.getByLabel('Pay by Tolvik UID').fill(uid);
  await page.keyboard.press('Tab');
  await expect(sheet.getByText(/accounts published, none in GBP/)).toBeVisible();
  await sheet.getByLabel('Currency').fill('usd');
  await page.keyboard.press('Tab');
  // Lower-case `usd` counts as USD, and the IBAN changes to the dollar account although the UID
  // has not been typed again.
  await expect(sheet.getByLabel('Beneficiary IBAN')).toHaveValue(inDollars.iban);
  await press(page, 'Cancel');

  await fillPayment(page, '240');
  // The transfer is made, and then the bank will not go on.
  app.sandbox.failNext('GET /request-challenge', { status: 400, body: { message: 'Not now.' } });
  await press(page, 'Sign & pay');
  await confirmAmount(page, '240');
  // The bank's own words are passed on, and the message takes the focus so that it is noticed by
  // those who use a keyboard or a screen reader.
  await expect(sheet.getByText(/^Not paid/)).toContainText('Not now.');
  await expect(sheet.getByText(/^Not paid/)).toBeFocused();
  await expect(sheet.getByRole('button', { name: 'Sign & pay' })).toBeEnabled();
  await expect(sheet.getByRole('button', { name: 'Ask the owner' })).toBeHidden();
  await press(page, 'Close');
  // Another payment is in doubt too.
  const inDoubt = page.locator('.pay-row', { hasText: '€240.00' });
  await expect(inDoubt).toContainText('Checking with the bank');
  await press(inDoubt, 'Send again…');
  // The transfer exists already, so the amount is fixed. Sending again finishes that payment and
  // is no chance to change it.
  await expect(sheet.getByLabel('Amount', { exact: true })).toBeDisabled();
  await press(page, 'Sign & pay');
  await confirmAmount(page, '240');
  await enterBankCode(page);
  await expect(sheet.getByText('Sent to the bank')).toBeVisible();
  const payments = await app.bridge.paymentList(mcId);
  // The list must hold exactly one payment of €240.00. A second entry would mean that sending
  // again had made a new payment.
  expect(payments.filter(({ amount }) => amount === 240)).toMatchObject([{ status: 'executed' }]);
});

test('a recorded payment that the bank refuses is not sent anew from its sheet', async ({ openDemo }) => {
  const { app, mcId } = await openDemo({ as: 'operator', tab: 'bank' });
  const { page } = app;
  // With To Pay on there is no Payments tab, and the bank's own list is the way to a payment in doubt.
  async function openBankPayments(): Promise<void> {
    // The way to the payments leads through the bank's menu here, and it is taken a second time
    // after the sheet has been closed.
    await page.locator('#bank-manage').click();
    await press(page, 'Payments…');
  }
  await openBankPayments();
  const sheet = await fillPayment(page, '240');
  // A timeout while the transfer is being made leaves open whether the bank has it, so the payment
  // counts as unknown and not as failed.
  app.sandbox.failNext(CREATE_TRANSFER, { status: 408, body: { message: 'Too slow.' } });
  await press(page, 'Sign & pay');
  await confirmAmount(page, '240');
  await expect(sheet.getByText(/^Status unknown/)).toBeVisible();
  await press(page, 'Close');

  await openBankPayments();
  // This time the bank gives a plain refusal. That settles the doubt, and the payment is failed
  // for good.
  app.sandbox.failNext(CREATE_TRANSFER, { status: 422, body: { message: 'No.' } });
  await press(page.locator('.pay-row', { hasText: '€240.00' }), 'Send again…');
  await press(page, 'Sign & pay');
  await confirmAmount(page, '240');
  await expect(sheet.getByText('Payment failed: No.')).toBeVisible();
  // One more press must not make a transfer from the failed record. The sheet points to a new
  // payment instead, and the list still holds a single one of €240.00.
  await press(page, 'Sign & pay');
  await expect(sheet.getByText(/start a new one\.$/).last()).toContainText('This payment has failed');
  const payments = await app.bridge.paymentList(mcId);
  expect(payments.filter(({ amount }) => amount === 240)).toMatchObject([{ status: 'failed' }]);
});

test('an invoice that has a payment says so when it is scanned again', async ({ openDemo }) => {
  const { app, mcId } = await openDemo({ as: 'operator', tab: 'bank' });
  const { page } = app;
  const file = app.file('chandler.pdf', await chandlersInvoice());
  const scan = async (): Promise<void> => {
    // One answer serves one file dialog, so each scan lays its own ready before the click that
    // opens it.
    app.desktop.answerDialog(file);
    await page.getByText('Scan an invoice to autofill').click();
  };
  await page.locator('#bank-manage').click();
  await press(page, 'Payments…');
  await press(page, 'New payment');
  await scan();
  const amount = page.getByRole('dialog', { name: 'New payment' }).getByLabel('Amount', { exact: true });
  // The filled amount shows that the scan is done. Only then can the invoice be found in the list
  // on the next line.
  await expect(amount).toHaveValue(/742/);
  const invoice = (await app.bridge.invoiceList(mcId)).find(({ invoiceNumber }) => invoiceNumber === 'KM-6120');
  const draft = await app.bridge.paymentDraftFromInvoice(mcId, invoice?.id ?? 0);
  // Asking the owner records a payment without sending anything to the bank. That is enough for
  // the second scan to warn.
  expect(await app.bridge.paymentAskOwner(mcId, { ...draft, fromAccount: 'MT' })).toMatchObject({ ok: true });
  await scan();
  await expect(page.getByText(/^A payment for this is already under way/).first()).toBeVisible();
});

test('an invoice that was paid in part is sent again only on purpose, and then for the rest', async ({ openDemo }) => {
  const { app, mcId } = await openDemo({ as: 'operator', tab: 'bank' });
  const { page, bridge } = app;
  app.desktop.answerDialog(app.file('chandler.pdf', await chandlersInvoice()));
  await page.locator('#bank-manage').click();
  await press(page, 'Payments…');
  await press(page, 'New payment');
  await page.getByText('Scan an invoice to autofill').click();
  const sheet = paymentSheet(page);
  const amount = sheet.getByLabel('Amount', { exact: true });
  await expect(amount).toHaveValue('742.30');
  // Pays €500.00 of the €742.30 that the invoice asks for, which leaves €242.30 owed.
  await amount.fill('500');
  await press(page, 'Sign & pay');
  await confirmAmount(page, '500');
  await enterBankCode(page);
  await press(page, 'Done');

  const invoice = (await bridge.invoiceList(mcId)).find(({ invoiceNumber }) => invoiceNumber === 'KM-6120');
  // The draft offers what is left and not the invoice's total: 742.30 less 500 is 242.30.
  expect(await bridge.paymentDraftFromInvoice(mcId, invoice?.id ?? 0)).toMatchObject({ amount: 242.3 });
  await page.locator('#bank-manage').click();
  await press(page, 'Payments…');
  await press(page, 'New payment');
  // The invoice is generated again with the same number and total, and the app has to recognise it
  // as the one that is partly paid.
  app.desktop.answerDialog(app.file('chandler.pdf', await chandlersInvoice()));
  await page.getByText('Scan an invoice to autofill').click();
  await expect(amount).toHaveValue('242.30');
  await press(page, 'Sign & pay');
  await confirmAmount(page, '242.30');
  await expect(sheet.getByText(/^€500\.00 was paid from .* €242\.30 of €742\.30 is still owed\.$/)).toBeVisible();
  expect(await seriousAxeFindings(page)).toEqual([]);
  // Turning the question down must not send anything or remember a yes. The next try has to ask
  // for the amount and for the decision again.
  await press(page, 'Not now');
  await press(page, 'Sign & pay');
  await confirmAmount(page, '242.30');
  await press(page, 'Pay the rest');
  await enterBankCode(page);
  await expect(sheet.getByText('Sent to the bank')).toBeVisible();
});

test('the owner decides on another device, and what the owner declines never goes out', async ({ openDemo }) => {
  // Two devices are at work from here on, and what one of them decides reaches the other through
  // the sandbox's network.
  test.slow(true, 'The second device restores the company first.');
  const { app, mcId } = await openDemo({ as: 'operator', blank: true });
  const { page } = app;
  await openPayments(app);
  const { app: owner, mcId: ownersId } = await openDemo({ as: 'owner' });

  const sheet = await fillPayment(page, '6200');
  await press(page, 'Ask the owner');
  await sheet.getByLabel('A note for the owner').fill('The yearly audit.');
  await press(page, 'Ask the owner');
  await expect(page.locator('.pay-approval', { hasText: 'The yearly audit.' })).toContainText('Waiting for the owner');

  // The demo's own request has reached both devices; a new one would wait minutes for the vault.
  await expect
    .poll(async () => {
      // Each try syncs first and then reads, so the poll does not merely look at the same local
      // list again.
      await owner.bridge.networkSyncNow(ownersId);
      return owner.bridge.approvalsList(ownersId);
    })
    .not.toEqual([]);
  await openPayments(owner);
  const asked = owner.page.locator('.pay-approval', { hasText: '€12,400.00' });
  // An owner neither prepares payments nor sends or cancels them.
  await expect(asked).toBeVisible();
  await expect(owner.page.getByRole('button', { name: /^(New payment|Send|Cancel payment)/ })).toHaveCount(0);
  await asked.getByRole('button', { name: 'Approve', exact: true }).click();
  await expect(asked.getByRole('button', { name: 'Approve', exact: true })).toBeHidden();

  // The decision comes with the log, which is asked every 15 seconds.
  const approved = page.locator('.pay-approval', { hasText: '€12,400.00' });
  await expect(approved).toContainText('Approved');
  await approved.getByRole('button', { name: 'Send', exact: true }).click();
  await expect(paymentSheet(page).getByRole('heading', { name: 'Send the approved payment' })).toBeVisible();
  const approval = (await owner.bridge.approvalsList(ownersId)).find(({ payment }) => payment.amount === 12_400);
  // The owner changes the decision while the approved payment stands open on the operator's
  // screen. That sheet still offers to send, so the refusal has to come when it is signed.
  expect(await owner.bridge.approvalDecide(ownersId, approval?.paymentRecordId ?? '', 'declined')).toEqual({
    ok: true,
  });

  // The locator is evaluated when it is used. It was made for the sheet of €6,200.00 and now finds
  // the one of the approved payment.
  const declined = sheet.getByText('Payment failed: The owner declined this payment.');
  await press(page, 'Sign & pay');
  await confirmAmount(page, '12400');
  await expect(declined).toBeVisible();
  await press(page, 'Sign & pay');
  await expect(declined).toBeVisible();
  await expect(sheet.getByRole('button', { name: 'Sign & pay' })).toBeEnabled();
  // No transfer was requested at any point in this test, so the payment was stopped before the
  // bank heard of it.
  expect(app.sandbox.requests(CREATE_TRANSFER)).toEqual([]);
  const ownersToDecide = (await app.bridge.paymentList(mcId)).filter(({ amount }) => [6200, 12_400].includes(amount));
  // Declining leaves the record waiting for the owner and does not mark it as failed. It is the
  // operator who then cancels it.
  expect(ownersToDecide.map(({ status }) => status)).toEqual(['awaiting_owner', 'awaiting_owner']);

  await press(page, 'Close');
  await page
    .locator('.pay-approval', { hasText: '€12,400.00' })
    .getByRole('button', { name: 'Cancel payment…' })
    .click();
  await press(page, 'Cancel payment');
  await expect(page.locator('.pay-row', { hasText: '€12,400.00' })).toContainText('Cancelled');
});

test('the codes on screen decode to their pay links, and a request follows its payer', async ({ openDemo }) => {
  const { app, mcId } = await openDemo({ blank: true });
  const { page } = app;
  const codeOnScreen = () => decodeQr(page.locator('.pay-qr[data-size="large"]'));
  // The limit is set in złoty before the window opens the section, so that the form further down
  // has a currency other than the euro to show.
  await app.bridge.payreqSetLimit(mcId, '1000000', 'PLN');
  await app.open('gallery', { section: 'payments' });
  // Gives the link that holds now, or the error's text in its place, so a failed call shows up in
  // the comparison.
  const link = async () => {
    const answer = await app.bridge.payreqCompanyQr(mcId);
    return answer.ok ? answer.qr.url : answer.error;
  };
  const first = await link();
  await press(page, 'Rotate…');
  await press(page, 'Rotate');
  await expect(page.getByText('A new company QR — the old one no longer works').first()).toBeVisible();
  // Rotating has to replace the link itself. The notice on screen would not prove that.
  expect(await link()).not.toBe(first);
  await press(page, 'Show to the payer');
  // The picture is decoded and compared with the current link, so a code left over from before the
  // rotation would fail. It is polled because the code may be drawn a moment after the dialog
  // opens.
  await expect.poll(codeOnScreen).toBe(await link());
  await page.keyboard.press('Escape');

  await press(page, 'Change…');
  await expect(page.getByLabel('Currency')).toHaveValue('PLN');
  await page.getByLabel('Currency').selectOption('EUR');
  // Typed with a dot for thousands and a comma for cents, `2.500,00` has to be read as €2,500.00.
  await page.getByLabel('Up to').fill('2.500,00');
  await press(page, 'Save');
  await expect(page.getByText('€2,500.00 · one press up to this')).toBeVisible();

  await press(page, 'Request payment');
  await press(page, 'Create the request');
  await expect(page.getByText('Type the amount (for example 1,250.00)')).toBeVisible();
  await page.getByLabel('Amount', { exact: true }).fill('1.250,50');
  await press(page, 'Create the request');
  const screen = page.getByRole('dialog', { name: 'Show to the payer' });
  await expect(screen.getByText('€1,250.50')).toBeVisible();
  // The link is taken from the title attribute of the same dialog, so the code and the link beside
  // it must be one and the same.
  await expect.poll(codeOnScreen).toBe(await screen.locator('[title^="https://"]').getAttribute('title'));

  const { payreqs } = app.sandbox.network;
  // The request is stored in cents and as text: `1.250,50` in the form becomes `125050` here.
  const request = payreqs.of(DEMO_COMPANIES.aurelia.uid).find(({ fields }) => fields.amount === '125050');
  if (!request) throw new Error('The request was not made.');
  // The payment is reported at the service and nothing is pressed in the window. The open dialog
  // has to notice it by itself, name the payer and drop the hint for people without the app.
  payreqs.move(request, 'paid', { payer: { company_uid: DEMO_COMPANIES.boreas.uid, name: 'Boreas' } });
  await expect(screen.getByText('Scanned by Boreas')).toBeVisible();
  await expect(screen.getByText('No Tolvik?')).toBeHidden();
});
