/*
 * Takes the payments screens through their states: composing, confirming, bank answers, the
 * owner's approval, QR codes, requests and personal income. Small helpers build on one another:
 * `compose` fills a payment and `review` takes it to signing, while `companyQr`, `requestSheet`,
 * `showRequest` and `paidRequest` each begin with the one before. Some stops change the sandbox's
 * data or use payments left by earlier stops, so their order in the list matters.
 */
import { ACCOUNTS } from '#sandbox/demo/books/accounts';
import { DEMO_COMPANIES } from '#sandbox/demo/people';
import { DEMO_WISE_TOKEN } from '#sandbox/demo/wise';
import { invoicePdf } from '#sandbox/model/samples';
import type { OwedItem } from '#sandbox/network/personal';
import { nowIso } from '#shared/clock';
import { records } from '#shared/values';
import type { AppWindow } from '#testing/window/app';
import { press } from '#testing/window/controls';
import { openTab } from '#testing/window/demo';
import {
  confirmAmount,
  enterBankCode,
  fillPayment,
  openPayments,
  payFromBank,
  paymentSheet,
} from '#testing/window/payments';
import type { Stop } from '#testing/window/tour';

/**
 * Amounts are in minor units: 184_000 in EUR is €1,840.00.
 */
const OWED: OwedItem[] = [
  { source: 'bill', currency: 'EUR', amount_minor: 184_000, what: 'Flights for the relief crew', state: 'approved' },
  { source: 'receipt', currency: 'USD', amount_minor: 21_650, what: 'Harbour dues, Nassau', date: '2026-05-28' },
  { source: 'advance', currency: 'EUR', amount_minor: 50_000, moves: 2 },
];

async function pdfDrawn({ page }: AppWindow): Promise<void> {
  // The frame is awaited first, so the pause that follows starts once the viewer is on the page.
  await page.locator('iframe').waitFor();
  // The browser's PDF viewer gives no sign that it has drawn its page.
  await page.waitForTimeout(3000);
}

async function compose(app: AppWindow, amount: string): Promise<void> {
  await openPayments(app, 'boreas');
  await fillPayment(app.page, amount);
}

/**
 * Ends at the press that asks for confirmation; callers go on with `confirmAmount`.
 */
async function review(app: AppWindow, amount: string): Promise<void> {
  await compose(app, amount);
  await press(app.page, 'Sign & pay');
}

/**
 * Stops with the note filled in but not yet sent. The 'panel' stop presses 'Ask the owner' a
 * second time to send it.
 */
async function askStep(app: AppWindow): Promise<void> {
  await compose(app, '6200');
  await press(app.page, 'Ask the owner');
  await app.page.getByLabel('A note for the owner').fill('The yearly audit, as agreed in March.');
}

/** Presses the first button of its name in the panel, as the stops before have filled it. */
function fromPanel(name: string, control: string, shown: string): Stop {
  return {
    name,
    async go(app) {
      // Adds no payment of its own, so a stop made here needs an earlier one to have left a
      // payment with that button.
      await openPayments(app, 'boreas');
      await app.page.getByRole('button', { name: control }).first().click();
      await app.page.getByText(shown).first().waitFor();
    },
  };
}

async function companyQr(app: AppWindow): Promise<void> {
  await app.open('gallery', { section: 'payments' });
  await app.page.getByRole('img', { name: 'Tolvik QR code' }).waitFor();
}

async function requestSheet(app: AppWindow): Promise<void> {
  await companyQr(app);
  await app.page.getByRole('button', { name: 'Request payment' }).click();
  // The same amount is looked for in `paidRequest`, there in minor units; the two have to be
  // changed together.
  await app.page.getByLabel('Amount', { exact: true }).fill('2,180.00');
  await app.page.getByRole('button', { name: 'Create the request' }).waitFor();
}

/**
 * Suits controls of the gallery's payments section that can be pressed straight away; `shown`
 * proves that the press took effect.
 */
function fromCompanyQr(name: string, control: string, shown: string): Stop {
  return {
    name,
    async go(app) {
      await companyQr(app);
      await press(app.page, control);
      await app.page.getByText(shown).first().waitFor();
    },
  };
}

async function showRequest(app: AppWindow): Promise<void> {
  await requestSheet(app);
  // Indexes count from 0, so this takes the second option of the list.
  await app.page.getByLabel('Or a bill in To Pay…').selectOption({ index: 1 });
  await press(app.page, 'Create the request');
  await app.page.getByRole('img', { name: 'SEPA payment code' }).waitFor();
}

/** The request's own bill stands in for the payer's confirmation. */
async function paidRequest(app: AppWindow): Promise<void> {
  await showRequest(app);
  const { payreqs } = app.sandbox.network;
  const { aurelia, boreas } = DEMO_COMPANIES;
  // €2,180.00 is stored as the text '218000'. Requests with a payer are passed over, because the
  // move to paid below sets one: a second run of this helper must not pick a request that an
  // earlier run has paid.
  const request = payreqs.of(aurelia.uid).find(({ fields }) => fields.amount === '218000' && !fields.payer);
  if (!request) throw new Error('The request was not made.');
  const at = nowIso();
  // The confirmation is the hash of the request's first document, or undefined if it has none.
  const paid = { at, confirmation_doc: records(request.fields.docs)[0]?.sha256 };
  // The claim and the payment share one time, `at`. The change is made straight in the sandbox,
  // not through the window.
  payreqs.move(request, 'paid', { payer: { company_uid: boreas.uid, name: boreas.name }, claimed_at: at, paid });
  // The window has to catch up with the sandbox before a stop can press this button.
  await app.page.getByRole('button', { name: 'Payment confirmation' }).waitFor();
}

/**
 * `shown` is a pattern, so a page may be recognised by either of two texts, as 'my-companies'
 * does.
 */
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
      await compose(app, '6200');
      await app.page.getByText('Exact fee is shown').waitFor();
    },
  },
  {
    name: 'sheet-with-invoice',
    async go(app) {
      await openPayments(app, 'boreas');
      await press(app.page, 'New payment');
      // The file is laid ready before the click that opens the dialog.
      app.desktop.answerDialog(app.file('chandler.pdf', await invoicePdf({ number: 'KM-6120', total: 742.3 })));
      await app.page.getByText('Scan an invoice to autofill').click();
      await pdfDrawn(app);
    },
  },
  {
    name: 'sheet-internal',
    async go(app) {
      await compose(app, '5000');
      await app.page.getByLabel('Payment type').selectOption('internal');
      // Read from the demo's books, so the number belongs to an account that the look-up can find.
      await app.page.getByLabel('Recipient Tolvik account number').fill(ACCOUNTS.aurelia.main.number);
      // Leaves the field, so that its value counts as entered before the account's name is
      // awaited.
      await app.page.keyboard.press('Tab');
      await app.page.getByText('Recipient account found').waitFor();
    },
  },
  {
    name: 'confirm',
    async go(app) {
      await review(app, '1.50');
      // Types the amount as 1.500 against a payment of 1.50, and ends there without waiting for a
      // further step.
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
    name: 'in-doubt',
    async go(app) {
      await review(app, '240');
      // Set between the review and the confirmation, so that the failure meets the transfer
      // itself. After a time-out the sender can't tell whether the bank took the order, hence the
      // unknown status.
      app.sandbox.failNext('POST /v2/transfer/outgoing', { status: 408, body: { message: 'Too slow.' } });
      await confirmAmount(app.page, '240');
      await app.page.getByText(/^Status unknown/).waitFor();
    },
  },
  {
    name: 'prepared',
    async go(app) {
      const token = app.sandbox.wise.tokens.get(DEMO_WISE_TOKEN);
      // Withdraws the token's right to fund before the payment is made, so the transfer is
      // prepared and left waiting. The sandbox's token is changed in place and isn't set back
      // here.
      if (token) token.mayFund = false;
      await compose(app, '310');
      await payFromBank(app.page, 'Wise');
      await press(app.page, 'Sign & pay');
      await confirmAmount(app.page, '310');
      await paymentSheet(app.page).getByText('Waiting in Wise').waitFor();
    },
  },
  { name: 'ask-owner', go: askStep },
  {
    name: 'panel',
    async go(app) {
      // The payment sent here is one that the stops after it can find in the panel.
      await askStep(app);
      await press(app.page, 'Ask the owner');
      await app.page.locator('.pay-approval').waitFor();
    },
  },
  fromPanel('locked', 'Send again…', 'This is the payment as it was stored'),
  fromPanel('cancel', 'Cancel payment…', 'Cancel this payment?'),
  {
    name: 'approval',
    as: 'owner',
    async go(app) {
      await openPayments(app);
      await press(app.page, 'Ask a question');
      await app.page.getByLabel('Your question for the operator').fill('Is the flight part of this?');
      await press(app.page, 'Ask');
      await app.page.getByText('The owner asked a question').waitFor();
      // Pressed after the question has shown up, so the stop ends with both the question and the
      // declining on view.
      await press(app.page, 'Decline');
    },
  },
  fromCompanyQr('panel-sheet', 'Payments sheet', 'Waiting for the owner'),
  fromCompanyQr('qr-limit', 'Change…', 'Up to'),
  fromCompanyQr('rotate', 'Rotate…', 'Rotate the company QR?'),
  { name: 'company-qr', go: companyQr },
  {
    name: 'show-company-qr',
    async go(app) {
      await companyQr(app);
      // The large code is awaited by its size attribute, as a smaller one is already on the page.
      await app.page.getByRole('button', { name: 'Show to the payer' }).click();
      await app.page.locator('.pay-qr[data-size="large"] img').waitFor();
    },
  },
  { name: 'request', go: requestSheet },
  { name: 'show-request', go: showRequest },
  {
    name: 'send-request',
    async go(app) {
      await showRequest(app);
      await press(app.page, 'Send to a Tolvik company…');
      await app.page.getByText('The company that pays').waitFor();
    },
  },
  { name: 'request-paid', go: paidRequest },
  {
    name: 'request-document',
    async go(app) {
      await paidRequest(app);
      await press(app.page, 'Payment confirmation');
      await pdfDrawn(app);
    },
  },
  personalPage('income-empty', 'income', /Nothing is owed/),
  {
    name: 'income',
    as: 'owner',
    async go(app) {
      // Adds a source that owes OWED for one company and nothing for the others. It isn't taken
      // out again here, which is why 'income-empty' comes earlier in the list.
      app.sandbox.network.personal.owed.push(({ company }) => (company.uid === DEMO_COMPANIES.aurelia.uid ? OWED : []));
      await openTab(app, { company: 'personal', tab: 'income' });
      await app.page.getByText('Owes you').waitFor();
    },
  },
  {
    name: 'personal-qr-limit',
    as: 'owner',
    async go(app) {
      await openTab(app, { company: 'personal', tab: 'income' });
      await app.page.locator('#btn-settings').click();
      await app.page.getByRole('navigation', { name: 'Settings rooms' }).getByText('Companies & people').click();
      // The option is chosen by the demo's own name for the company, so a renamed company is still
      // found.
      await app.page.getByLabel('Company', { exact: true }).selectOption({ label: DEMO_COMPANIES.personal.name });
      await app.page.getByText('Your QR limit').scrollIntoViewIfNeeded();
    },
  },
  personalPage('my-companies', 'structure', /you own|recorded as yours/),
];
