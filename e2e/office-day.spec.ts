/** A day in the yacht's office: four people on four computers, who work only through the screens. */
import { expect } from '@playwright/test';
import { TRADERS } from '#sandbox/demo/books/traders';
import { DEMO_COMPANIES, DEMO_PEOPLE } from '#sandbox/demo/people';
import { sendMarketReceipt } from '#sandbox/demo/phone';
import { todaysPost } from '#sandbox/demo/post';
import { receiptPhoto } from '#sandbox/model/samples';
import { sumBy } from '#shared/collections';
import { MINUTE_MS } from '#shared/days';
import { readPdf } from '#testing/pdf';
import { secretsInTheClear } from '#testing/secrets';
import { test } from '#testing/window';
import { passWelcome, signInByPassword, signInByPhone } from '#testing/window/account';
import type { AppWindow } from '#testing/window/app';
import { fromDrawer, ledgerRow, typeBankLogin, typeBankLoginCode } from '#testing/window/bank';
import { goToTab, listRow, press } from '#testing/window/controls';
import { confirmAmount, enterBankCode, paymentSheet } from '#testing/window/payments';
import { billAside, openBill, withoutBudget } from '#testing/window/to-pay';

const AURELIA = DEMO_COMPANIES.aurelia;
/**
 * The amount has neither sign nor currency, because it is typed back as it stands when the payment
 * is signed. Ledger lookups put `-€` before it, which makes `-€318.60`.
 */
const BILL = { number: 'KM-5160', amount: '318.60' };
/** The demo's manager has asked the owner about this payment. */
const RELIEF_ENGINEER = '12,400.00';
/** A button may wait for another computer: the log is read once a minute without the focus, the vault written every two. */
const ARRIVAL_LIMIT_MS = 5 * MINUTE_MS;

/**
 * Finds a payment's document chip through its ledger row, so the amount has to be written as the
 * ledger prints it, sign and currency included: `-€2,950.00`, not `2950`.
 */
function documentsOf({ page }: AppWindow, amount: string) {
  return ledgerRow(page, amount).locator('.docs-chip');
}

/**
 * Takes a payment sheet that is already open through to its end: sign, type the amount back, enter
 * the bank's code. It waits for the bank's confirmation before it presses Done, so a caller may
 * look at the ledger as soon as this returns.
 */
async function signAndPay({ page }: AppWindow, amount: string): Promise<void> {
  await press(page, 'Sign & pay');
  await confirmAmount(page, amount);
  await enterBankCode(page);
  await expect(paymentSheet(page).getByText('Sent to the bank')).toBeVisible();
  await press(page, 'Done');
}

// The steps share four computers and one sandbox, and they build on each other. The bill that the
// operator adds is approved by the owner and then paid by the operator, and the last steps look at
// what the earlier ones left behind. A step cannot be moved or run by itself.
test('what four people do in a day, from the first sign-in on, is all there on another computer', async ({
  openDemo,
  launch,
  sandbox,
}) => {
  test.slow(true, 'New computers fetch their companies at the pace that the service asks for.');
  // The accountant starts inside the company, on his tax tab. The other three computers are
  // launched bare, since signing in on them is part of what is tested.
  const { app: accountant } = await openDemo({ as: 'accountant', tab: 'tax', prepare: withoutBudget });
  const [operator, crew, owner, post] = await Promise.all([launch(), launch(), launch(), todaysPost()]);
  // This limit holds for actions such as clicks. Assertions made with `expect` keep their own
  // timeout, which is why the poll for the vault further down is given the limit once more.
  for (const { page } of [accountant, operator, crew, owner]) page.setDefaultTimeout(ARRIVAL_LIMIT_MS);
  // However long ago the demo was prepared, the manager still holds the bank.
  for (const lease of sandbox.network.bankLeases.held(AURELIA)) lease.renewed_at = sandbox.network.nowIso();
  // Adds up the rows of those vault parts whose name contains `statement_archive`, and gives 0
  // while the company has no vault. It is a function because the poll below has to read the latest
  // vault anew at each try.
  const statementsInVault = () =>
    sumBy(sandbox.network.vault.latest(AURELIA.uid)?.parts ?? [], ({ name, rows }) =>
      String(name).includes('statement_archive') ? Number(rows) : 0,
    );
  // Counted before anything is issued. The demo may hold statements already, so the later check
  // asks for more than this number and not for a fixed one.
  const issuedBefore = statementsInVault();

  await test.step('the operator and the stewardess sign in on new computers', async () => {
    await passWelcome(operator);
    await signInByPassword(operator, DEMO_PEOPLE.operator);
    await press(operator.page, `Open ${AURELIA.name}`);
    await passWelcome(crew);
    await signInByPassword(crew, DEMO_PEOPLE.crew);
    await press(crew.page, `Open ${AURELIA.name}`);
    const tabs = crew.page.getByRole('group', { name: /^Tabs of / });
    // Records has to be visible first. The count of zero on the next line would also pass on a
    // window that has not drawn its tabs yet.
    await expect(tabs.getByRole('button', { name: 'Records' })).toBeVisible();
    await expect(tabs.getByRole('button', { name: /^(Bank|To Pay|Payments|VAT|Statements|Payroll)/ })).toHaveCount(0);
  });

  await test.step('meanwhile the accountant keeps the last quarter’s VAT run', async () => {
    await expect(accountant.page.getByRole('button', { name: 'Profile confirmed' })).toBeVisible();
    await press(accountant.page, 'Keep this run (signed)');
    await expect(accountant.page.getByRole('button', { name: 'Kept · signed' })).toBeVisible();
  });

  await test.step('he issues a statement, and the QR code on its last page verifies', async () => {
    const { page } = accountant;
    const path = accountant.file('Statement.pdf');
    await goToTab(page, 'Statements');
    await page.getByRole('button', { name: /^Bank statement:/ }).click();
    // The answer to the save dialog is laid ready before the press that opens it. The same path is
    // read back below, so the code that gets verified comes from the file on disk and not from the
    // screen.
    accountant.desktop.answerDialog(path);
    await press(page, 'Sign & issue the statement');
    await expect(page.getByText('Anyone can check it')).toBeVisible();
    const { scanned } = await readPdf(path);
    expect(sandbox.verifier.check(scanned ?? '')).toMatchObject({
      verdict: 'verified',
      summary: { holder: AURELIA.name },
    });
  });

  await test.step('the operator reads the ledger, which has come without the bank being asked', async () => {
    const { page } = operator;
    await goToTab(page, 'Bank');
    // These two rows are the starting point for later steps: the first has its documents, and the
    // second lacks the invoice that the operator drops on it further down.
    await expect(documentsOf(operator, '-€2,950.00')).toContainText('Complete');
    await expect(documentsOf(operator, '-€1,864.40')).toContainText('Missing');
    // The pay button stays hidden as long as another person holds the bank. The same button is
    // expected to be visible once the operator has taken the connection over.
    await expect(page.locator('#bank-pay')).toBeHidden();
  });

  await test.step('the owner signs in with her phone, once the accountant’s work has left his computer', async () => {
    // Statements and VAT runs travel in the vault, which a running computer reads only every five minutes.
    await expect.poll(statementsInVault, { timeout: ARRIVAL_LIMIT_MS }).toBeGreaterThan(issuedBefore);
    await passWelcome(owner);
    await signInByPhone(owner, DEMO_PEOPLE.owner);
    await expect(owner.page.getByText(`Signed in as ${DEMO_PEOPLE.owner.name}`)).toBeVisible();
    await press(owner.page, `Open ${AURELIA.name}`);
  });

  await test.step('the operator connects the bank, taking it over from the manager', async () => {
    const { page } = operator;
    await fromDrawer(page, 'Sign in to the bank…');
    await typeBankLogin(page, 'aurelia');
    // Taking over needs two presses, one to ask for it and one to confirm. It is offered because
    // the manager's lease was renewed at the start of the test; with a lapsed lease there might be
    // nobody to take over from.
    await press(page, 'Take over the bank connection…');
    await press(page, 'Take over');
    await typeBankLoginCode(page);
    await expect(page.locator('#bank-pay')).toBeVisible();
  });

  await test.step('she drops the missing invoice on its payment', async () => {
    const { name, pdf } = post.missingInvoice;
    // Matches the chip only once it reads Complete, so waiting for this locator is waiting for the
    // link between invoice and payment.
    const complete = documentsOf(operator, '-€1,864.40').filter({ hasText: 'Complete' });
    const relink = operator.page.getByRole('button', { name: 'Re-link' });
    const refuse = operator.page.getByRole('button', { name: 'Don’t link it' });
    // The bank's first answers redraw the ledger. A row that moves under the file loses it, or leaves it to another row.
    await expect(async () => {
      // A retry repeats the drop as well, not just the check. A second drop may therefore meet a
      // file that is known already, and the app then offers to link it again or asks whether to
      // link it at all.
      await operator.drop(ledgerRow(operator.page, '-€1,864.40'), operator.file(name, pdf));
      await expect(complete.or(relink).or(refuse)).toBeVisible({ timeout: 20_000 });
      // `isVisible` answers at once and does not wait. It can be relied on here because the line
      // before has waited until one of the three outcomes is on screen.
      if (await relink.isVisible()) await relink.click();
      if (await refuse.isVisible()) await refuse.click();
      await expect(complete).toBeVisible({ timeout: 20_000 });
    }).toPass();
  });

  await test.step('she reconciles an invoice that was paid with a surcharge', async () => {
    const { page } = operator;
    await goToTab(page, 'Records');
    // The invoice is for €1,875.00 and the payment for €1,912.50. The €37.50 between them is the
    // surcharge, 2 % of the invoice, so the two have to be matched by hand although their amounts
    // differ.
    await listRow(page, '€1,875.00').getByRole('button').click();
    const picker = page.getByRole('dialog', { name: 'Reconcile invoice' });
    await listRow(picker, '€1,912.50').getByRole('button').click();
    await press(page, 'Link');
    await expect(picker.getByRole('button', { name: 'Unlink' })).toBeVisible();
    await press(picker, 'Done');
    // A reconciled invoice leaves the list, so its row disappearing shows that the link was stored
    // and not just displayed in the picker.
    await expect(listRow(page, '€1,875.00')).toBeHidden();
  });

  await test.step('the stewardess sends one receipt by phone and drops another, and sees no other papers', async () => {
    await sendMarketReceipt(sandbox);
    const photo = await receiptPhoto({ type: 'receipt', vendor: TRADERS.taxi, total: 47.15 });
    await goToTab(crew.page, 'Records');
    // The empty list's own text is the drop target. The drop therefore works only if the
    // stewardess has no papers before it.
    await crew.drop(crew.page.getByText('No documents yet'), crew.file('Taxi.jpg', photo));
    // An array with one pattern demands exactly one matching row. Another paper with a euro amount
    // in her list would fail this, even with the taxi receipt present.
    await expect(listRow(crew.page, '€')).toHaveText([/€47\.15/]);
  });

  await test.step('the operator adds a bill, which she may not pay before the owner has approved it', async () => {
    const { page } = operator;
    const aside = billAside(page);
    await goToTab(page, 'To Pay');
    await expect(aside).toBeVisible();
    operator.desktop.answerDialog(operator.file(post.newBill.name, post.newBill.pdf));
    await press(page, 'Add a bill');
    await expect(aside).toContainText(BILL.number);
    // Checked after the aside shows the new bill's number. Before that, the missing buttons could
    // belong to whatever the aside showed earlier.
    await expect(aside.getByRole('button', { name: /^(Pay|Approve)$/ })).toHaveCount(0);
    await press(aside, 'Ask…');
    await page.getByRole('checkbox', { name: DEMO_PEOPLE.owner.name }).check();
    await press(page, 'Ask');
    // The closed dialog shows that the question has gone out. The next step depends on it, because
    // the owner approves this very bill on another computer.
    await expect(page.getByRole('dialog')).toBeHidden();
  });

  await test.step('the owner approves the bill, and a payment that waits for her', async () => {
    const { page } = owner;
    await goToTab(page, 'To Pay');
    await press(await openBill(page, BILL.number), 'Approve');
    await expect(billAside(page)).toContainText('Approved by you');
    await goToTab(page, 'Bank');
    await expect(ledgerRow(page, '-€2,950.00')).toBeVisible();
    await fromDrawer(page, 'Payments…');
    const asked = page.locator('.pay-approval', { hasText: RELIEF_ENGINEER });
    await press(asked, 'Approve');
    await expect(asked).toContainText(`Approved · ${DEMO_PEOPLE.owner.name}`);
    await page.keyboard.press('Escape');
  });

  await test.step('the operator pays both with the bank’s code, and the bank gets the bill’s invoice', async () => {
    const { page } = operator;
    // The array is taken once and its length noted. The comparison at the end of the step relies
    // on the portal adding new transfers to this same array.
    const { transfers } = sandbox.portal.holder('aurelia').state;
    const earlier = transfers.length;
    // The operator's To Pay tab has stayed open on the bill since she added it. Pay was absent
    // then, and it appears once the owner's approval has arrived, so this press may wait for
    // minutes.
    await press(billAside(page), 'Pay');
    await press(page, 'Continue');
    await signAndPay(operator, BILL.amount);
    await expect(billAside(page)).toContainText('Bill · paid');

    await goToTab(page, 'Bank');
    await fromDrawer(page, 'Payments…');
    await press(page.locator('.pay-approval', { hasText: RELIEF_ENGINEER }), 'Send');
    await signAndPay(operator, RELIEF_ENGINEER);
    await expect(ledgerRow(page, `-€${RELIEF_ENGINEER}`)).toBeVisible();
    // The lists must be equally long, so exactly two transfers may have been made, in this order.
    // The bill's transfer must carry one document; nothing is asked about documents on the second.
    expect(transfers.slice(earlier)).toMatchObject([
      { amount: 318.6, authorised: true, documents: [expect.anything()] },
      { amount: 12_400, authorised: true },
    ]);
  });

  await test.step('the owner sees all of it on her computer', async () => {
    const { page } = owner;
    await expect(ledgerRow(page, `-€${RELIEF_ENGINEER}`)).toBeVisible();
    // The invoice was dropped on the operator's computer, so the chip here shows that the link
    // itself has travelled and not just the bank's row.
    await expect(documentsOf(owner, '-€1,864.40')).toContainText('Complete');
    await expect(documentsOf(owner, '-€1,912.50')).toContainText(/Complete|Partial/);
    // These two are verified minutes later: the bill when the operator's background reader has had its turn, and the
    // receipt, at the latest, when its reading has come through the vault.
    await expect(documentsOf(owner, `-€${BILL.amount}`)).toContainText(BILL.number);
    await expect(documentsOf(owner, '-€86.30')).toContainText(/Complete|Unverified/);
    await goToTab(page, 'To Pay');
    await page.getByRole('tab', { name: /^Paid this month/ }).click();
    await expect(listRow(page, BILL.number)).toBeVisible();
    await goToTab(page, 'Statements');
    await expect(listRow(page, 'Bank statement')).toContainText(DEMO_PEOPLE.accountant.name);
    await goToTab(page, 'VAT & tax');
    await expect(page.getByRole('button', { name: 'Profile confirmed' })).toBeVisible();
    await page.getByRole('button', { name: 'Full report' }).first().click();
    await expect(page.getByRole('table', { name: 'Runs kept' })).toContainText('Yes');
  });

  await test.step('no computer keeps a token, a password or a key in the clear', async () => {
    for (const computer of [accountant, operator, crew, owner]) {
      // The sync status is read before the stop, because a stopped computer has no page left to
      // ask. The search for secrets follows the stop.
      await expect(computer.page.locator('#bb-sync')).not.toContainText('didn’t accept');
      await computer.stop();
      expect(secretsInTheClear(computer)).toEqual([]);
    }
  });
});
