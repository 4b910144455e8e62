/*
 * Drives the To Pay tab through what can happen to a bill: dropped, read or filled in by hand,
 * approved, paid, settled some other way, rejected or moved to Records, with incoming requests
 * sharing the same aside. The tests act through the window but also read and change the sandbox's
 * own bills, so several expected counts are worked out from the demo data before an action and
 * compared after it. Steps inside a test build on each other, since a state set early decides
 * which question a later press brings up.
 */
import { expect, type Page } from '@playwright/test';
import { DEMO_COMPANIES } from '#sandbox/demo/people';
import { invoicePdf } from '#sandbox/model/samples';
import { BUYERS, SUPPLIERS } from '#sandbox/model/samples/parties';
import { OPEN } from '#sandbox/network/bills/bills';
import { ACTIVE } from '#sandbox/network/payreqs/requests';
import { SAYS_PAID } from '#shared/bills/cautions';
import type { BillState } from '#shared/bills/vocabulary';
import { range } from '#shared/collections';
import { localDay } from '#shared/days';
import { test } from '#testing/window';
import type { AppWindow } from '#testing/window/app';
import { seriousAxeFindings } from '#testing/window/axe';
import { listRow, press } from '#testing/window/controls';
import { openTab } from '#testing/window/demo';
import { confirmAmount, enterBankCode } from '#testing/window/payments';
import { billAside, openBill, withoutBudget } from '#testing/window/to-pay';

const AURELIA = DEMO_COMPANIES.aurelia.uid;

const WITHOUT_BUDGET = { tab: 'topay', prepare: withoutBudget };

/**
 * The whole name has to match, count included, so waiting for a pill such as "Ready to pay 3" also
 * waits for its number to be right.
 */
const pill = (page: Page, name: string) => page.getByRole('tab', { name, exact: true });

/** How many of the yacht's bills are in one of these states. */
function inState({ sandbox }: AppWindow, ...states: readonly BillState[]): number {
  return sandbox.network.bills.of(AURELIA).filter(({ state }) => states.includes(state)).length;
}

async function more(page: Page, entry: string): Promise<void> {
  // Only the button is sought in the aside; the menu's entries are looked up on the whole page.
  await press(billAside(page), 'More…');
  await page.getByRole('menuitem', { name: entry }).click();
}

test('a dropped invoice is read, approved and paid, and the counts follow', async ({ openDemo }) => {
  const { app } = await openDemo(WITHOUT_BUDGET);
  const { page } = app;
  const { bills } = app.sandbox.network;
  const aside = billAside(page);
  // With reading at once switched off, the bill stays in its being-read state until bills.read is
  // called below, which gives the checks in between something steady to look at.
  bills.settings.readsAtOnce = false;
  const ready = inState(app, 'approved');
  await expect(pill(page, `Ready to pay ${ready}`)).toBeVisible();
  const facts = { vendor: SUPPLIERS.chandler, buyer: BUYERS.aurelia, number: 'KM-7001', total: 318.6 };
  const pdf = await invoicePdf({ ...facts, date: localDay() });
  const invoice = app.file('ropes.pdf', pdf);
  await app.drop(page.locator('.tp-drop'), invoice, app.file('notes.txt', 'not a bill'));
  await expect(page.getByText('The bill is in To Pay — being read').first()).toBeVisible();
  await expect(page.getByText(/^notes\.txt: /).first()).toBeVisible();
  await expect(aside).toContainText('Tolvik is reading it');
  await expect(pill(page, `All ${inState(app, ...OPEN)}`)).toBeVisible();
  // The dropped bill is expected at the head of the list. An empty list would give undefined,
  // hence the guards where it is used.
  const [dropped] = bills.of(AURELIA);
  if (dropped) bills.read(dropped);
  await app.bridge.syncLogNow(null);
  await expect(aside).toContainText('€318.60');
  await expect(aside.locator('iframe')).toHaveAttribute('title', 'ropes.pdf');
  // The same file goes to another drop area, and is recognised instead of becoming a second bill.
  await app.drop(page.locator('.tp-main'), invoice);
  await expect(page.getByText('ropes.pdf is already in To Pay').first()).toBeVisible();

  await press(aside, 'Approve');
  await expect(pill(page, `Ready to pay ${ready + 1}`)).toBeVisible();
  await expect(aside).toContainText('Approved by you');
  await expect(aside).toBeFocused();
  // Set after the approval and before Pay, this mark from the issuer is what brings up the
  // caution. Continue passes it, and it is shown once more after Sign & pay.
  if (dropped) dropped.body.mirror = { issuer_status: 'paid' };
  await press(aside, 'Pay');
  await expect(page.getByRole('dialog')).toContainText(SAYS_PAID);
  await press(page, 'Continue');
  await expect(page.getByLabel('Amount', { exact: true })).toBeDisabled();
  await press(page, 'Close');
  // Closing the payment does not undo it: the bill has joined one that was already being paid,
  // which is why the count goes back to 1 once this one is paid.
  await expect(pill(page, 'Paying 2')).toBeVisible();
  const asked = () => app.sandbox.requests('/api/client').length;
  // Counted only now, so the limit of 7 covers opening the payment again, signing and the code,
  // and not the drop or the approval before.
  const before = asked();
  await press(aside, 'Open the payment');
  await press(page, 'Sign & pay');
  await expect(page.getByText(SAYS_PAID)).toBeVisible();
  await confirmAmount(page, '318.60');
  await enterBankCode(page);
  await press(page, 'Done');
  await expect(aside).toContainText('Bill · paid');
  // The transfer, its document in two steps, its code in three, and perhaps a look at what is new.
  expect(asked() - before).toBeLessThanOrEqual(7);
  await expect(pill(page, 'Paying 1')).toBeVisible();
  await expect(listRow(page, 'KM-7001')).toHaveCount(0);
});

test('all files of a large drop become bills, and each one that did not is named', async ({ openDemo }) => {
  const { app } = await openDemo(WITHOUT_BUDGET);
  const { page } = app;
  const sheet = page.getByRole('dialog');
  const open = inState(app, ...OPEN);
  // Each scan gets its own name and text, scan-1.jpg with photo 1 up to scan-45.jpg with photo 45,
  // so none is the double of another. Dropping the same 45 again below adds nothing.
  const scans = range(45).map((index) => app.file(`scan-${index + 1}.jpg`, `photo ${index + 1}`));
  const others = [app.file('notes.txt', 'not a bill'), app.file('empty.pdf', '')];
  await app.drop(page.locator('.tp-drop'), ...scans, ...others);
  await expect(sheet).toContainText('45 added · 2 not added');
  await expect(sheet).toContainText('notes.txt');
  await expect(sheet).toContainText('The file is empty');
  await press(sheet, 'Done');
  // The two refused files leave no bill behind: 47 were dropped, and there are 45 more open bills.
  expect(inState(app, ...OPEN)).toBe(open + 45);

  await app.drop(page.locator('.tp-drop'), ...scans);
  await expect(sheet).toContainText('45 not added');
  await expect(sheet.getByText('Already in To Pay')).toHaveCount(45);
});

test('a bill that could not be read is filled in by hand, and then approved', async ({ openDemo }) => {
  const { app } = await openDemo(WITHOUT_BUDGET);
  const { page } = app;
  const aside = billAside(page);
  await app.drop(page.locator('.tp-drop'), app.file('scan.jpg', 'a blurred photo'));
  await press(aside, 'Fill it in…');
  await page.getByLabel('Payee').fill('Port de Nice');
  // Only the last digit differs from the IBAN typed later, which is enough to fail the mod-97
  // check that IBANs carry.
  await page.getByLabel('IBAN').fill('FR14 2004 1010 0505 0001 3M02 607');
  // The amount is wrong at the same time, but its message is looked for only once the IBAN is put
  // right. A point between the thousands with a single decimal after the comma is refused with a
  // suggestion, whereas 1240,50 below is taken as €1,240.50.
  await page.getByLabel('Amount').fill('1.240,5');
  await press(page, 'Save');
  await expect(page.getByText('That is not a valid IBAN.')).toBeVisible();
  await page.getByLabel('IBAN').fill('FR14 2004 1010 0505 0001 3M02 606');
  await press(page, 'Save');
  await expect(page.getByText('Type the amount like 1,250.00: write 1,240.5')).toBeVisible();
  await page.getByLabel('Amount').fill('1240,50');
  await press(page, 'Save');
  await expect(aside).toContainText('€1,240.50');
  await expect(aside).toContainText('Port de Nice');
  await press(aside, 'Approve');
  await expect(aside).toContainText('Approved by you');
  await expect(aside.getByRole('button', { name: 'Fill it in…' })).toBeHidden();
});

test('a new payee waits, a dismissed question pays nothing, and a paper moves to Records', async ({ openDemo }) => {
  const { app } = await openDemo(WITHOUT_BUDGET);
  const { page, sandbox } = app;
  // With each payee counted as added this very moment, the payment has to wait, and the dialog
  // says from when it is payable. The loop further down takes the time away again before the bill
  // is settled with cash.
  for (const bill of sandbox.network.bills.of(AURELIA)) bill.payeeAddedAt = sandbox.network.nowIso();
  const aside = await openBill(page, 'PSC-10482');
  await press(aside, 'Pay');
  await press(page, 'Continue');
  // A visitor’s berth there has no paper.
  await press(page, 'Pay it all the same');
  await expect(page.getByRole('dialog')).toContainText('Payable from');
  await openTab(app, { tab: 'topay' });
  await openBill(page, 'PSC-10482');
  await expect(aside.getByRole('button', { name: 'Pay', exact: true })).toBeDisabled();
  for (const bill of sandbox.network.bills.of(AURELIA)) bill.payeeAddedAt = undefined;
  await more(page, 'Paid with cash');
  await press(page, 'Take it from the box');
  await expect(aside).toContainText('Bill · paid');

  await openBill(page, 'BP-2291');
  const slip = app.file('slip.pdf', await invoicePdf({ number: 'SLIP-1' }));
  // The file dialog's answer has to be in place before the menu entry asks for it, and it is given
  // again for the second round. Escape at the question in between leaves the bill unpaid, so the
  // same entry can be chosen once more.
  app.desktop.answerDialog(slip);
  await more(page, 'Already paid…');
  await expect(page.getByRole('dialog', { name: 'Paid by card?' })).toBeVisible();
  await page.keyboard.press('Escape');
  app.desktop.answerDialog(slip);
  await more(page, 'Already paid…');
  await press(page, 'By card');
  await expect(aside).toContainText('Bill · paid');
  // The aside says only that the bill is paid, so the method is read from the bill's own body.
  const fuel = sandbox.network.bills.of(AURELIA).find(({ body }) => body.money.invoice_number === 'BP-2291');
  expect(fuel?.body.payment?.method).toBe('card');

  await openBill(page, 'BP-2340');
  await press(aside, 'Reject…');
  await page.getByLabel('Why').fill('Not their IBAN');
  await press(page, 'Reject');
  await expect(aside.getByRole('alert')).toContainText('Not their IBAN');

  await openBill(page, 'KM-5144');
  await press(aside, 'Needs info');
  // An empty question is refused first. The pill's 2 further down counts this bill and one that
  // was already waiting for information.
  await press(page, 'Ask for it');
  await expect(page.getByText('Say what is missing.')).toBeVisible();
  await page.getByLabel('What', { exact: true }).fill('The delivery note');
  await press(page, 'Ask for it');
  await expect(pill(page, 'Needs info 2')).toBeVisible();
  await more(page, 'Move to Records');
  await press(page, 'Move');
  await expect(page.locator('#tc-title')).toContainText('Records');
});

test('of a bill that was paid in part only the rest is paid, and a paid one only on purpose', async ({ openDemo }) => {
  const { app, mcId } = await openDemo(WITHOUT_BUDGET);
  const { page, bridge, sandbox } = app;
  const bill = sandbox.network.bills.of(AURELIA).find(({ body }) => body.money.invoice_number === 'PSC-10482');
  // The body holds minor units, so 125000 there would be 1250 here, the unit in which the links
  // below are allocated and the amount field is filled.
  const total = Number(bill?.body.money.amount) / 100;
  // Links are made to an invoice in Records, so the bill goes there first to get its invoiceId.
  const { invoiceId } = await bridge.billToRecords(mcId, bill?.id ?? '');
  const { transfers } = await bridge.bankStoredTransactions(mcId, { limit: 50 });
  // The first outgoing euro transfer found serves as the payment, whatever it was for.
  const paid = transfers.find(({ direction, currency }) => direction === 'out' && currency === 'EUR');
  const link = (allocatedAmount: number) =>
    bridge.docLinksCreate(invoiceId ?? 0, paid?.id ?? '', { allocatedAmount, allocatedCurrency: 'EUR', force: true });

  // A link of 10 leaves the bill paid in part, so the dialog offers the rest and the amount field
  // holds the total less 10.
  expect(await link(10)).toMatchObject({ ok: true });
  const aside = await openBill(page, 'PSC-10482');
  await press(aside, 'Pay');
  await press(page, 'Continue');
  await expect(page.getByRole('dialog', { name: 'Paid in part' })).toContainText('€10.00 was paid from');
  await press(page, 'Pay the rest');
  await expect(page.getByLabel('Amount', { exact: true })).toHaveValue((total - 10).toFixed(2));
  // Cancelling takes the bill back out of payment, so Pay can be pressed afresh below.
  await press(page, 'Cancel');

  // Once the full total is linked too, Pay no longer offers a rest but asks whether the bill
  // should be marked as paid instead.
  expect(await link(total)).toMatchObject({ ok: true });
  await press(aside, 'Pay');
  await press(page, 'Continue');
  await expect(page.getByRole('dialog', { name: 'Look before you pay' })).toContainText('mark it as paid instead');
  await page.keyboard.press('Escape');
  // Escape counts as a no, so the state must not have moved. It turns to paying only after "Pay it
  // all the same".
  expect(bill?.state).toBe('approved');
  await press(page, 'Continue');
  await press(page, 'Pay it all the same');
  await expect(page.getByLabel('Amount', { exact: true })).toBeDisabled();
  expect(bill?.state).toBe('paying');
  // Nobody is asked twice.
  await press(page, 'Sign & pay');
  await confirmAmount(page, total.toFixed(2));
  await enterBankCode(page);
});

test('an incoming request takes the aside from the bill, and can be cancelled', async ({ openDemo }) => {
  const { page, sandbox } = (await openDemo(WITHOUT_BUDGET)).app;
  // Counted by state before anything is touched, because the pill shows the active requests and
  // must read one less after the cancellation.
  const requests = sandbox.network.payreqs.of(AURELIA).filter(({ state }) => ACTIVE.includes(state)).length;
  const aside = await openBill(page, 'KM-5144');
  await pill(page, `Incoming ${requests}`).click();
  await listRow(page, 'Charter extras').click();
  await expect(aside.getByRole('img', { name: 'Tolvik QR code' })).toBeVisible();
  await expect(aside).not.toContainText('KM-5144');
  expect(await seriousAxeFindings(page)).toEqual([]);
  const screen = page.getByRole('dialog', { name: 'Show to the payer' });
  const sendOn = screen.getByRole('button', { name: 'Send to a Tolvik company…' });
  await press(aside, 'Show to the payer');
  await expect(sendOn).toBeVisible();
  await page.keyboard.press('Escape');
  // An invoice would not learn that a like request was paid.
  await listRow(page, 'AUR-0').first().click();
  await press(aside, 'Show to the payer');
  await expect(screen.getByRole('button', { name: 'Cancel the request' })).toBeVisible();
  await expect(sendOn).toBeHidden();
  await page.keyboard.press('Escape');
  await listRow(page, 'Charter extras').click();
  await press(aside, 'Cancel the request');
  // The confirming button has the same words as the one in the aside, so it is sought inside the
  // dialog.
  await press(page.getByRole('dialog'), 'Cancel the request');
  await expect(aside).toContainText('Request · cancelled');
  await expect(pill(page, `Incoming ${requests - 1}`)).toBeVisible();
  await page.getByRole('tab', { name: 'All' }).click();
  // Leaving the incoming list gives the aside back to the bill that was open before, without
  // opening it again.
  await expect(aside).toContainText('KM-5144');
});
