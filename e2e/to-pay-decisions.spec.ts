/*
 * These tests follow bills in To Pay through the decisions people make on them: approving, paying,
 * asking, rejecting, correcting, reopening and linking to an order. Each starts from a fresh demo,
 * opens a bill beside the list, presses through the dialogs and checks the panel and the list.
 * Where a screen could hide a double payment or a wrong booking, the sandbox or the bridge is
 * asked as well. Two helpers serve several tests: one finds the open dialog, the other prepares a
 * bill that is paid in part.
 */
import { expect, type Locator, type Page } from '@playwright/test';
import { invoicePdf } from '#sandbox/model/samples';
import { lockRows } from '#sandbox/network/budget/locks';
import { sumBy } from '#shared/collections';
import { addDays, dayParts, localDay } from '#shared/days';
import { dayLong } from '#shared/written-days';
import { inKeychain, setUpPaymentKey } from '#testing/addon';
import { AURELIA } from '#testing/sync-log';
import { test } from '#testing/window';
import type { AppWindow } from '#testing/window/app';
import { seriousAxeFindings } from '#testing/window/axe';
import { listRow, press } from '#testing/window/controls';
import { openTab } from '#testing/window/demo';
import { confirmAmount, enterBankCode } from '#testing/window/payments';
import { billAside, openBill } from '#testing/window/to-pay';

/**
 * This finds whichever dialog is open and fails if there are two, because Playwright acts on a
 * single match. Where one dialog lies over another, the tests name it or take the last.
 */
function sheet(page: Page): Locator {
  return page.getByRole('dialog');
}

/**
 * What is committed on a line, in this year and the last: a bill counts in the year it was issued in.
 * On the days of a charter, its guests' money carries it.
 */
async function committedOn({ bridge }: AppWindow, mcId: number, name: string): Promise<number> {
  const { year } = dayParts(localDay());
  const reports = await Promise.all(
    [year - 1, year].map((each) => bridge.budget2Report(mcId, each, { basis: 'paid' })),
  );
  // A year without a report adds no lines, and a line that is not there gives a sum of 0, so the
  // amounts before and after can still be compared.
  const lines = reports.flatMap((report) => report?.lines.filter((line) => line.name === name) ?? []);
  return sumBy(lines, (line) => line.committed_minor + line.apa_minor);
}

/** Opens the payment of the rest of a bill, of which €10 were paid in Banking. */
async function openRest({ page, bridge, sandbox }: AppWindow, mcId: number): Promise<{ aside: Locator; bill: string }> {
  const bill = sandbox.network.bills.of(AURELIA).find(({ body }) => body.money.invoice_number === 'PSC-10482');
  if (!bill) throw new Error('The demo has no such bill.');
  // The bill is taken into Records first, because the link to a bank transfer is made with the id
  // of its invoice.
  const { invoiceId } = await bridge.billToRecords(mcId, bill.id);
  const { transfers } = await bridge.bankStoredTransactions(mcId, { limit: 50 });
  const paid = transfers.find(({ direction, currency }) => direction === 'out' && currency === 'EUR');
  // Just €10 of the transfer is allotted to the invoice, whatever the transfer's own amount, which
  // leaves €4,670.00 of €4,680.00 open.
  const part = { allocatedAmount: 10, allocatedCurrency: 'EUR', force: true };
  expect(await bridge.docLinksCreate(invoiceId ?? 0, paid?.id ?? '', part)).toMatchObject({ ok: true });

  const aside = await openBill(page, 'PSC-10482');
  // The button still names the full amount. The part already paid comes up after the confirmation,
  // and "Pay the rest" then opens a form with 4,680 − 10 = 4,670.
  await press(aside, 'Pay €4,680.00…');
  await press(sheet(page), 'Pay €4,680.00 with Touch ID');
  await press(page, 'Pay the rest');
  return { aside, bill: bill.id };
}

test('the owner approves a bill, and the operator’s computer pays it once', async ({ openDemo }) => {
  // Operator and owner have a window each in the same demo, so what one decides must show up in
  // the other.
  const { app: operator, mcId } = await openDemo({ as: 'operator', tab: 'topay' });
  const { app: owner } = await openDemo({ as: 'owner', company: null });
  await openTab(owner, { tab: 'topay' });
  const line = 'Deck stores, tenders & toys';
  // This is read before anything is approved, as the later check compares the growth of the line
  // and not its total.
  const before = await committedOn(operator, mcId, line);

  const decided = await openBill(owner.page, 'KM-5144');
  await press(decided, 'Not from an order');
  // A double click must open one dialog. A second one would make sheet() ambiguous, and the next
  // press would fail.
  await decided.getByRole('button', { name: 'Approve' }).dblclick();
  await press(sheet(owner.page), 'Approve with your passkey');
  // This dialog comes up while the approval waits behind it, so it is found by its name.
  const keySheet = owner.page.getByRole('dialog', { name: 'Touch ID for payments' });
  await press(keySheet, 'Set up Touch ID');
  await press(keySheet, 'Close');
  // The next use of the key is answered as canceled. That is no error: the button becomes usable
  // again, no message appears, and the same press then succeeds.
  inKeychain(owner, ({ refusals }) => refusals.push('canceled'));
  await press(sheet(owner.page), 'Approve with Touch ID');
  await expect(sheet(owner.page).getByRole('button', { name: 'Approve with Touch ID' })).toBeEnabled();
  await expect(owner.page.locator('.toast')).toHaveCount(0);
  await press(sheet(owner.page), 'Approve with Touch ID');
  await expect(sheet(owner.page)).toHaveCount(0);
  await expect(owner.page.getByText(/^You approved KM-5144 of €1,298.00 .* with Touch ID at /)).toBeVisible();
  await expect(owner.page.getByText(/^It stays in To Pay until .+ pays it\.$/)).toBeVisible();
  await press(owner.page, 'OK');

  const { page } = operator;
  await expect(listRow(page, 'KM-5144')).toContainText('approved by Helena Voss');
  // The operator's window learns of the approval by itself, hence the polling. €1,298.00 is
  // 129,800 in minor units, and the line must grow by exactly that.
  await expect.poll(() => committedOn(operator, mcId, line)).toBe(before + 129_800);
  const aside = await openBill(page, 'KM-5144');
  await press(aside, 'Pay €1,298.00…');
  await press(sheet(page), 'Pay €1,298.00 with Touch ID');
  // The amount was confirmed with Touch ID, so it cannot be changed in the form afterwards.
  await expect(page.getByLabel('Amount', { exact: true })).toBeDisabled();
  await press(page, 'Close');
  // Closing the form does not drop the payment. The bill now leads back to it and does not offer
  // to pay again.
  await press(aside, 'Open the payment');
  await press(page, 'Sign & pay');
  await confirmAmount(page, '1298.00');
  await enterBankCode(page);
  await press(page, 'Done');
  // The form was opened twice, but only one transfer may reach the bank.
  expect(operator.sandbox.requests('POST /v2/transfer/outgoing')).toHaveLength(1);
  await expect(page.getByRole('region', { name: /^Paid this month/ })).toContainText('KM-5144');
  // A paid bill leaves nothing to decide, so the panel has no buttons left.
  await expect(aside.getByRole('button')).toHaveCount(0);
});

test('of a bill that was paid in part the rest is paid, and the board says so', async ({ openDemo }) => {
  const { app, mcId } = await openDemo({ tab: 'topay' });
  const { page } = app;
  const { aside } = await openRest(app, mcId);
  await press(page, 'Sign & pay');
  await confirmAmount(page, '4670.00');
  await enterBankCode(page);
  await press(page, 'Done');
  // The €10 and the €4,670.00 together cover the bill, but paying does not by itself mark it as
  // paid, and the panel has to say so.
  await expect(aside).toContainText('paid, not marked as paid yet');
});

test('an invoice that is scanned into the payment of a bill’s rest is not booked on that bill', async ({
  openDemo,
}) => {
  const { app, mcId } = await openDemo({ tab: 'topay' });
  const { page, bridge } = app;
  const { bill } = await openRest(app, mcId);
  const amount = page.getByLabel('Amount', { exact: true });
  // The amount of the rest is awaited before the scan, so that the next check sees it replaced by
  // that of the scanned invoice.
  await expect(amount).toHaveValue('4670.00');
  const invoice = await invoicePdf({ number: 'KM-6120', total: 742.3, date: localDay() });
  app.desktop.answerDialog(app.file('chandler.pdf', invoice));
  await page.getByText('Scan an invoice to autofill').click();
  await expect(amount).toHaveValue('742.30');
  await press(page, 'Sign & pay');
  await confirmAmount(page, '742.30');
  await enterBankCode(page);
  await press(page, 'Done');
  // Asking to pay the bill once more shows what it still lacks. Had the 742.30 been booked on it,
  // the rest would be 3,927.70 and not 4,670.
  expect(await bridge.billPay(mcId, bill, { method: 'bank' })).toMatchObject({ rest: { amount: 4670 } });
});

test('after a deposit on a pro forma only the rest of the bill is paid, and To Pay knows it', async ({ openDemo }) => {
  const { app } = await openDemo({ tab: 'topay' });
  const { page } = app;
  // With the key set up beforehand, the approval offers Touch ID at once and the steps for setting
  // it up do not come between.
  await setUpPaymentKey(app);
  const aside = await openBill(page, 'F-0811');
  await press(aside, 'Approve');
  await press(sheet(page), 'Approve with Touch ID');
  await expect(
    page.getByText(
      /^€9,680\.00 was paid from Tolvik on a pro forma.* approve it only to mark it as paid, or reject it if it is a copy or in another bill\.$/,
    ),
  ).toBeVisible();
  // The warning about the deposit can be overruled, and it has to come back before the payment,
  // where it matters most.
  await press(page, 'Approve it all the same');
  await press(aside, 'Pay €27,830.00…');
  await press(sheet(page), 'Pay €27,830.00 with Touch ID');
  await expect(page.getByText(/^€9,680\.00 was paid from Tolvik on a pro forma/)).toBeVisible();
  // The warning lies over the payment dialog, so the last one is meant. The focus is on Cancel, so
  // that a hasty Enter does not pay the full amount.
  await expect(sheet(page).last().getByRole('button', { name: 'Cancel' })).toBeFocused();
  await press(page, 'Pay only the rest…');
  // 27,830 − 9,680 = 18,150 is what the deposit leaves to pay.
  await expect(page.getByLabel('Amount', { exact: true })).toHaveValue('18150.00');
  await press(page, 'Sign & pay');
  await confirmAmount(page, '18150.00');
  await enterBankCode(page);
  await press(page, 'Done');
  // On the bill itself only the new transfer counts: 27,830 − 18,150 leaves 9,680 open, the amount
  // that was paid on the pro forma.
  await expect(aside).toContainText('€9,680.00 still owed');
});

test('what cannot be paid or decided says why, and a question waits beside the bill', async ({ openDemo }) => {
  const { app } = await openDemo({ tab: 'topay' });
  const { page, sandbox } = app;
  const aside = await openBill(page, 'CFD-118');
  await press(aside, 'Pay €640.00…');
  await press(sheet(page), 'Pay €640.00 with Touch ID');
  await expect(aside).toContainText('Payable from');
  await press(sheet(page), 'Cancel');
  // The button could be pressed at first. After the refused attempt the panel knows why this bill
  // cannot be paid, and keeps the button disabled.
  await expect(aside.getByRole('button', { name: 'Pay €640.00…' })).toBeDisabled();
  expect(await seriousAxeFindings(page)).toEqual([]);

  await openBill(page, 'KM-5144');
  await press(aside, 'Ask…');
  // The dialog says what is missing before anything is written, so a question cannot be sent empty
  // unnoticed.
  await expect(sheet(page)).toContainText('Write your question first');
  await sheet(page).getByLabel('Your question').fill('Which tender is it for?');
  await press(sheet(page), 'Send');
  await expect(listRow(page, 'KM-5144')).toContainText('Needs info');
  await expect(aside).toContainText('Needs info: Which tender is it for?');

  await openBill(page, 'BP-2340');
  await press(aside, 'Reject…');
  // Spaces alone are no reason, so the button must stay disabled until there is a word.
  await sheet(page).getByLabel('Why it is rejected').fill('   ');
  await expect(sheet(page).getByRole('button', { name: 'Reject', exact: true })).toBeDisabled();
  await sheet(page).getByLabel('Why it is rejected').fill('Not their IBAN');
  await press(sheet(page), 'Reject');
  await expect(listRow(page, 'BP-2340')).toHaveCount(0);

  // The lock goes into the sandbox after the rejection above, since it stops decisions on bills in
  // the locked period. It runs through today, and approving and rejecting F-0811 are both disabled
  // from then on.
  lockRows(sandbox.network, AURELIA).push({ through: localDay(), by: '', by_name: '', at: '', note: null });
  // A link leads to its bill, also where no list has it any more.
  const rejected = sandbox.network.bills.of(AURELIA).find(({ state }) => state === 'denied');
  // The bill is opened by its id, because the list no longer has a row that could be clicked.
  await openTab(app, { tab: 'topay', params: { bill: rejected?.id ?? '' } });
  await expect(aside).toContainText('Rejected: Not their IBAN');
  await openBill(page, 'F-0811');
  await expect(aside.getByRole('button', { name: 'Approve' })).toBeDisabled();
  await expect(aside.getByRole('button', { name: 'Reject…' })).toBeDisabled();
  await expect(aside.getByText(/^This period is locked/).first()).toBeVisible();

  // The kept board can be read without a connection, and decides nothing.
  app.setUnplugged(true);
  await app.restart();
  await openTab(app, { tab: 'topay' });
  // The restart brings a new window. From here on app.page is used, as page and aside still belong
  // to the old one.
  await expect(app.page.getByText(/^Offline · as of/).first()).toBeVisible();
  await press(await openBill(app.page, 'NS-77412'), 'Open the payment');
  await expect(app.page.locator('.toast')).toContainText('decisions and payments go when you are online');
  // The question can be written offline, but sending it gives the message that it waits for a
  // connection.
  await press(await openBill(app.page, 'MVP-6620'), 'Ask…');
  await sheet(app.page).getByLabel('Your question').fill('Which charter?');
  await press(sheet(app.page), 'Send');
  await expect(app.page.locator('.toast')).toContainText('the question goes when you are online');
});

test('a person says which order a bill is from, and every page agrees', async ({ openDemo }) => {
  const { page } = (await openDemo({ tab: 'topay' })).app;
  const aside = await openBill(page, 'KM-5138');
  await expect(aside).toContainText('A person confirms; Tolvik never links it alone.');
  await press(aside, 'Confirm the link');
  await expect(aside).toContainText('Exact link');
  // textContent does not wait for a text to appear, so the check of the exact link has to come
  // first. The dots in the pattern accept any separator between the parts of the number. Without a
  // match the number is empty, and the next press finds no such button.
  const [number = ''] = (await aside.textContent())?.match(/AUR.DEC.\d+/) ?? [];
  await press(aside, `The bills of ${number}`);
  // The 1 after the dot is the count: the order has this one bill, as it was linked a moment ago.
  await expect(page.getByText(`The bills of ${number} · 1`)).toBeVisible();
  await press(page, '‹ To Pay');
  await press(page, 'Every link state');
  const row = page.getByRole('row', { name: /KM.5138/ });
  await expect(row).toContainText('Exact');

  await press(page, '‹ To Pay');
  await openBill(page, 'Azure Coast');
  await expect(aside).toContainText('Refund now');
  await press(aside, 'Approve');
  await press(sheet(page), 'Approve with Touch ID');
  // The amount is left open in the pattern, because the test is about what the dialog says and not
  // about the sum.
  await aside.getByRole('button', { name: /^Pay €/ }).click();
  await expect(sheet(page)).toContainText('APA');
});

test('a bill that could not be read is filled in, and can then be approved', async ({ openDemo }) => {
  const { app } = await openDemo({ as: 'owner', tab: 'topay' });
  const { page } = app;
  const aside = billAside(page);
  const scan = app.file('scan.jpg', 'a blurred photo');
  // The file has the name of a photo but holds plain words, so no amount or payee can be read from
  // it. It becomes a bill all the same, but one that cannot be approved yet.
  await app.drop(page.locator('.tp-main'), scan);
  await expect(aside.getByRole('button', { name: 'Approve', exact: true })).toBeDisabled();
  // Rejected by mistake, it comes back with its file.
  await press(aside, 'Reject…');
  await sheet(page).getByLabel('Why it is rejected').fill('Not ours');
  await press(sheet(page), 'Reject');
  await expect(sheet(page)).toHaveCount(0);
  // The same file is dropped again. It is recognised as the rejected one, so the app offers to put
  // that bill back and does not start a second.
  await app.drop(page.locator('.tp-main'), scan);
  await press(sheet(page), 'Put it back');
  await press(aside, 'Fill it in…');
  await page.getByLabel('Payee').fill('Lauderdale Rigging Inc');
  // People copy account numbers with dashes and spaces, and the form has to take them as they are.
  await page.getByLabel('Account number').fill('0210-0002 4471');
  // Here the comma separates the cents: 1240,50 becomes €1,240.50.
  await page.getByLabel('Amount').fill('1240,50');
  await press(page, 'Save');
  await expect(aside).toContainText('€1,240.50');
  await expect(aside.getByRole('button', { name: 'Fill it in…' })).toBeHidden();
  await expect(aside.getByRole('button', { name: 'Approve', exact: true })).toBeEnabled();
});

test('a misread bill is corrected, and one that was rejected by mistake comes back', async ({ openDemo }) => {
  const { app, mcId } = await openDemo({ tab: 'topay' });
  const { page } = app;
  const aside = await openBill(page, 'PSC-10482');
  await press(aside, 'Correct it…');
  // In this amount the comma groups the thousands, so 4,860.00 must become €4,860.00 and not
  // €4.86.
  await sheet(page).getByLabel('Amount').fill('4,860.00');
  // A half-typed day reads as none.
  await sheet(page).getByLabel('Invoice date').fill('');
  // The field is cleared and gets one digit. A date input reports an empty value for that, so
  // saving has to tell it from a day left out on purpose, or the old date would vanish without a
  // word.
  await sheet(page).getByLabel('Invoice date').press('5');
  await press(sheet(page), 'Save');
  await expect(sheet(page).getByRole('alert')).toContainText('This date is not complete');
  // The dialog stayed open after the refusal, so the day can be completed in place and saved
  // again.
  await sheet(page).getByLabel('Invoice date').fill(addDays(localDay(), -4));
  await press(sheet(page), 'Save');
  await expect(aside).toContainText('€4,860.00');
  await expect(aside).toContainText(dayLong(addDays(localDay(), -4)));
  await expect(aside.getByRole('button', { name: 'Approve', exact: true })).toBeEnabled();

  await openBill(page, 'BP-2291');
  // The payment slip is made ready first, because the dialog that asks for a file is answered from
  // here.
  app.desktop.answerDialog(app.file('slip.pdf', await invoicePdf({ number: 'SLIP-2' })));
  await press(aside, 'Already paid…');
  await press(sheet(page), 'Outside Tolvik');
  await expect(aside).toContainText('paid outside Tolvik');
  // Refreshing keeps the bill beside the list.
  await press(page, 'Refresh');
  // The bill is looked for again when the refresh is over, otherwise the check could pass on the
  // panel from before it.
  await expect(page.locator('#tc-refresh')).not.toContainText('Refreshing');
  await expect(aside).toContainText('BP-2291');

  // What a supplier credits is no bill to pay, and counts from its place in Records.
  const credit = app.file('credit.pdf', await invoicePdf({ type: 'credit_note', number: 'CN-77' }));
  await app.drop(page.locator('.tp-main'), credit);
  await expect(aside).toContainText('CN-77');
  await press(aside, 'Reject…');
  await sheet(page).getByLabel('Why it is rejected').fill('A credit note');
  await press(sheet(page), 'Reject');
  await expect(sheet(page)).toHaveCount(0);
  const filed = expect.objectContaining({ documentType: 'credit_note', invoiceNumber: 'CN-77' });
  // Rejecting the credit note takes it off To Pay but not out of Records, where it is listed as a
  // credit note under its own number.
  expect(await app.bridge.invoiceList(mcId)).toContainEqual(filed);
  await openBill(page, 'PSC-10482');

  // Nor does a bill that was rejected need its file to come back.
  await press(aside, 'Reject…');
  await sheet(page).getByLabel('Why it is rejected').fill('Not ours');
  await press(sheet(page), 'Reject');
  await expect(sheet(page)).toHaveCount(0);
  await press(page, 'More…');
  // Closed bills have a list of their own, reached through "More…". The rejected bill and its
  // reason can be read there.
  await listRow(sheet(page), 'Closed').click();
  const rejected = listRow(page, 'PSC-10482');
  await rejected.click();
  await expect(billAside(page)).toContainText('Not ours');
  await press(billAside(page), 'More…');
  await page.getByRole('menuitem', { name: 'Reopen' }).click();
  // Once reopened, the bill has to leave the closed list. Opening it from To Pay at the end then
  // proves that it came back there, and this time without dropping any file.
  await expect(rejected).toHaveCount(0);
  await press(page, '‹ To Pay');
  await openBill(page, 'PSC-10482');
});

test('a supplier sees what its clients owe, and no tabs', async ({ openDemo }) => {
  const { app } = await openDemo({ as: 'supplier', company: 'supplier', tab: 'topay' });
  const { page } = app;
  await expect(page.getByRole('region', { name: /^Incoming/ })).toContainText('MVP-6691');
  // The supplier starts on a page without a single tab. They appear when it opens the invoice, and
  // the way back still leads to To Pay.
  await expect(page.getByRole('tab')).toHaveCount(0);
  await press(billAside(page), 'Open the invoice');
  await expect(page.getByRole('tab', { name: /^Incoming/ })).toBeVisible();
  await press(page, '‹ To Pay');
  // What its clients owe is listed as incoming and does not count as something to pay.
  await expect(page.getByText('Nothing to pay')).toBeVisible();
});

test('a mail from somebody unknown becomes a bill once its sender is accepted', async ({ openDemo }) => {
  const { page } = (await openDemo({ as: 'owner', tab: 'topay' })).app;
  await listRow(page, 'unknown sender').getByRole('button').click();
  const aside = billAside(page);
  await expect(aside).toContainText('Unknown sender');
  // Approving is not merely disabled but absent, as there is no bill to decide on until the sender
  // is accepted.
  await expect(aside.getByRole('button', { name: 'Approve' })).toHaveCount(0);
  await press(aside, 'Accept');
  // The number comes from the invoice in the mail, so seeing it means that the mail was read and
  // turned into a bill.
  await expect(aside).toContainText('JYA-3402');
  await expect(aside.getByRole('button', { name: 'Approve' })).toBeEnabled();
});

test('another order is chosen for a bill, or none', async ({ openDemo }) => {
  const { page } = (await openDemo({ tab: 'topay' })).app;
  const aside = await openBill(page, 'KM-5138');
  await press(aside, 'Another order…');
  // The order that the app proposes is already selected, so the dialog starts from the present
  // state and not from an empty choice.
  await expect(sheet(page).getByRole('radio', { checked: true })).toHaveCount(1);
  await expect(sheet(page)).toContainText('Kalkara Marine Supplies Ltd’s orders');
  await sheet(page).getByText('No order', { exact: true }).click();
  await press(sheet(page), 'Link');
  await expect(sheet(page)).toHaveCount(0);
  await expect(aside).toContainText('It matches no order');
  // With no order there is no link left to confirm. The button for choosing one changes its name
  // too, from "Another order…" to "From an order…".
  await expect(aside.getByRole('button', { name: 'Confirm the link' })).toHaveCount(0);
  await press(aside, 'From an order…');
  // Any order of this supplier will do here. Choosing one by hand after "No order" shows that the
  // earlier answer can be taken back.
  await sheet(page).getByRole('radio').first().check();
  await press(sheet(page), 'Link');
  await expect(aside).toContainText('From its order');
});
