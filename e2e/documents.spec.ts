/*
 * Drives the documents tab as a person would, by drops, file dialogs and buttons, and checks the
 * result mostly in the lists, now and then through the bridge. Each test opens its own demo and
 * then works in sequence: a later step counts on the links, rows and open dialogs that the earlier
 * ones left. Rows are found by their amounts, so an amount stands for one invoice or payment
 * throughout a test. Answers for the desktop's file dialog are laid ready before the button that
 * opens it is pressed.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect } from '@playwright/test';
import { todaysExports } from '#sandbox/demo/exports';
import { DEMO_COMPANIES } from '#sandbox/demo/people';
import { invoicePdf } from '#sandbox/model/samples';
import { SUPPLIERS } from '#sandbox/model/samples/parties';
import { localDay } from '#shared/days';
import { test } from '#testing/window';
import { seriousAxeFindings } from '#testing/window/axe';
import { openTab } from '#testing/window/demo';

test('the library reads dropped files, and a document is linked, unlinked and deleted', async ({ openDemo }) => {
  const { app, mcId } = await openDemo({ tab: 'documents' });
  const { page } = app;
  const rows = page.locator('.dl .k-list-row');
  await expect(page.getByRole('radio', { name: /^Needs you/ })).toBeChecked();
  await expect(rows.filter({ hasText: '5,712.00' })).toContainText('Find its payment');
  expect(await seriousAxeFindings(page)).toEqual([]);

  const invoice = app.file('chandler.pdf', await invoicePdf({ number: 'KM-6001', total: 1864.4 }));
  const notes = app.file('readme.txt', 'not a document');
  // A drop with nothing usable in it is told which types are accepted. The next drop mixes both
  // files, and there the good one is added while the other is only counted.
  await app.drop(rows.first(), notes);
  const toast = page.locator('.toast');
  await expect(toast).toHaveText('PDFs and photos (JPG, PNG, WebP, GIF) can be added');
  await app.drop(rows.first(), notes, invoice);
  await expect(toast).toHaveText('1 document added · 1 file unsupported');
  await page.getByRole('radio', { name: /^All/ }).click();
  // The list draws its rows by the hundred: the second hundred comes only once the last drawn row
  // is scrolled into view.
  await expect(rows).toHaveCount(100);
  await rows.last().scrollIntoViewIfNeeded();
  await expect(rows).toHaveCount(200);

  // Two scans of one invoice become one document, and the list shows it without losing the person's place.
  const focused = page.locator('.dl :focus');
  // Index 150 lies in the second hundred, so a list that fell back to its first hundred would lose
  // this row and its focus.
  await rows.nth(150).getByRole('button').focus();
  // The text tells whether the focus is still on the same document, and the height whether the
  // list has moved under the person.
  const before = [await focused.textContent(), (await focused.boundingBox())?.y];
  const rope = { number: 'KM-6002', total: 95.2 };
  // Both files carry the number KM-6002 and the total 95.20. They differ in the payment terms, so
  // the pair has to be joined although its two readings are not equal.
  for (const [index, misread] of [{}, { paymentTerms: 'At once' }].entries()) {
    await app.bridge.invoiceParse(mcId, app.file(`rope-${index}.pdf`, await invoicePdf({ ...rope, misread })));
  }
  await expect(rows.filter({ hasText: '95.20' })).toHaveCount(1);
  expect([await focused.textContent(), (await focused.boundingBox())?.y]).toEqual(before);

  await page.getByRole('radio', { name: /^Needs you/ }).click();
  await rows.filter({ hasText: '1,875.00' }).getByRole('button').click();
  const picker = page.getByRole('dialog', { name: 'Reconcile invoice' });
  await expect(picker).toBeFocused();
  await picker.getByRole('button', { name: 'Done' }).press('Tab');
  // Tab on Done has to land on a button of the same dialog; the focus must not leave for the page
  // behind it.
  await expect(picker.getByRole('button', { name: 'Read again' })).toBeFocused();
  await picker.getByRole('button', { name: 'Preview' }).click();
  await expect.poll(() => app.desktop.opened()).toHaveLength(1);
  await picker.locator('.k-list-row', { hasText: '1,912.50' }).getByRole('button').click();
  // Names are matched by part and without regard to case, so without exact this would also find
  // Unlink.
  await page.getByRole('button', { name: 'Link', exact: true }).click();
  await picker.getByRole('button', { name: 'Unlink' }).click();
  await expect(picker.getByText('Suggested matches', { exact: true })).toBeVisible();
  await picker.getByRole('button', { name: 'Delete' }).click();
  // The picker stays open behind the question and has a Delete button too, so the button is looked
  // for inside the question.
  await page.getByRole('dialog', { name: 'Delete invoice' }).getByRole('button', { name: 'Delete' }).click();
  await expect(picker).toBeHidden();
  await expect(rows.filter({ hasText: '1,875.00' })).toHaveCount(0);

  // Signed in, the run would first ask the bank about every transfer, at the bank's pace.
  await app.bridge.bankLogout(mcId);
  await page.getByRole('button', { name: 'Match to payments' }).click();
  await page
    .getByRole('dialog')
    .getByRole('button', { name: /^Match/ })
    .click();
  await expect(page.getByText(/\d+ matched · .*sign in to the bank/).first()).toBeVisible();
});

test('a document that the reader refuses gets its figures by hand, wherever it came from', async ({ openDemo }) => {
  const { app, mcId } = await openDemo({ tab: 'records' });
  const { page, sandbox } = app;
  const folder = join(app.userData, 'managed-clients', String(mcId), 'inbox');
  // Creating the deepest folder with recursive makes the inbox as well, which both writes below
  // need.
  mkdirSync(join(folder, 'processed', 'failed'), { recursive: true });
  writeFileSync(join(folder, 'notes.txt'), 'no document');
  writeFileSync(join(folder, 'processed', 'failed', 'torn.pdf'), 'half a scan');

  // The refusals must be lined up before the drop, because the drop is what sends the file to the
  // reader.
  sandbox.failNext('POST /v1/messages', { status: 400, times: 3 });
  await app.drop(page.locator('.dl'), app.file('locked.pdf', 'with a password'));
  const outcomes = page.getByRole('dialog', { name: '0 added · 1 could not be read' });
  await outcomes.getByRole('button', { name: 'Add its figures…' }).click();
  const form = page.getByRole('dialog', { name: 'Add the figures of locked.pdf' });
  await form.getByLabel('From').fill('Port de Nice');
  await form.getByLabel('Date').fill('2027-10-04');
  await form.getByLabel('Amount').fill('1.240,5');
  await form.getByRole('button', { name: 'Save' }).click();
  // With a point and a comma in it, 1.240,5 is not taken as typed: the form keeps it and proposes
  // 1,240.5. The plain 1240,50 below is accepted and appears in the list as 1,240.50.
  await expect(form.getByText('Type the amount like 1,250.00: write 1,240.5')).toBeVisible();
  expect(await seriousAxeFindings(page)).toEqual([]);
  await form.getByLabel('Amount').fill('1240,50');
  await form.getByRole('button', { name: 'Save' }).click();
  await expect(outcomes.locator('.k-list-row', { hasText: 'locked.pdf' })).toContainText('Added');
  await outcomes.getByRole('button', { name: 'Done' }).click();

  // The list was read again, and with it the inbox folder.
  const row = page.locator('.dl .k-list-row', { hasText: '1,240.50' });
  await expect(row).toContainText('Port de Nice');
  await page.getByRole('button', { name: 'Look at them…' }).click();
  const inbox = page.getByRole('dialog', { name: 'In the inbox folder' });
  // The offered file lies in processed/failed, below the inbox. The text file lies in the inbox
  // itself and is left out.
  await expect(inbox).toContainText('torn.pdf');
  await expect(inbox).not.toContainText('notes.txt');
  await inbox.getByRole('button', { name: 'Put aside' }).click();
  await expect(page.getByRole('button', { name: 'Look at them…' })).toBeHidden();

  await row.getByRole('button').click();
  const picker = page.getByRole('dialog', { name: 'Reconcile invoice' });
  await picker.getByRole('button', { name: 'Correct…' }).click();
  const correction = page.getByRole('dialog', { name: 'Correct its figures' });
  await correction.getByLabel('Amount').fill('-1240,50');
  // The VAT is typed without a sign and takes that of the amount: 240 beside -1240,50 is shown as
  // -€240.00.
  await correction.getByLabel('VAT').fill('240');
  await correction.getByRole('button', { name: 'Save' }).click();
  await expect(picker).toContainText('-€240.00');
  await expect(picker).toContainText(/credit.note/);
});

test('payments are documented by review, by a final invoice and as own funds', async ({ openDemo }) => {
  const { app, mcId } = await openDemo({ tab: 'documents', params: { tab: 'reconcile' } });
  const { page, bridge } = app;
  const payment = (amount: string) => page.locator('.recon-list .k-list-row', { hasText: amount });
  // Two payments share this amount. The review below documents one of them, so the count must fall
  // to one and not to none.
  await expect(payment('€1,260.00')).toHaveCount(2);

  await page.getByRole('button', { name: 'Review matches…' }).click();
  const queue = page.getByRole('dialog', { name: 'Reconciliation review' });
  const berth = queue.locator('.review-row', { hasText: '€1,260.00' });
  await berth.getByText('Best match').click();
  // The preview is loaded from a blob address made in the page, so the attribute is the sign that
  // the file's bytes have come.
  await expect(queue.getByTitle('invoice PDF')).toHaveAttribute('src', /^blob:/);
  await berth.getByRole('button', { name: 'Link best' }).click();
  await expect(berth).toHaveCount(0);
  await queue.locator('.sheet-footer').getByRole('button', { name: 'Close' }).click();
  await expect(payment('€1,260.00')).toHaveCount(1);

  // Its tick goes with it once it has its document.
  await payment('€9,680.00').getByRole('checkbox').check();
  await payment('€9,680.00').getByRole('button').click();
  const chain = page.locator('.chain');
  await expect(chain).toContainText('the pro-forma stays in history');
  expect(await seriousAxeFindings(page)).toEqual([]);
  await chain.getByRole('button', { name: '+ Add final invoice' }).click();
  // The total equals the payment of €9,680.00, and the same facts are used again below to make
  // another scan of this invoice.
  const final = { vendor: SUPPLIERS.shipyard, number: 'F-0801', total: 9680, date: localDay() };
  app.desktop.answerDialog(app.file('final.pdf', await invoicePdf(final)));
  await page.getByRole('button', { name: 'Choose file & attach' }).click();
  await page.getByRole('button', { name: 'Mark as final' }).click();
  // The pro-forma is not removed: it stays in the chain as superseded, and the entry without that
  // class is the one that now counts.
  await expect(chain.locator('.chain-entry.superseded')).toContainText('PF-0241');
  await expect(chain.locator('.chain-entry:not(.superseded)')).toContainText('F-0801');
  await expect(payment('€9,680.00')).toHaveCount(0);

  await payment('€412.50').getByRole('button').click();
  await chain.getByRole('button', { name: '+ Add receipt' }).click();
  // A line that begins with % is a comment in a PDF. The added one changes the bytes but not the
  // page, so the file is new while the invoice F-0801 is known.
  const secondScan = Buffer.concat([await invoicePdf(final), Buffer.from('\n% scanned again')]);
  app.desktop.answerDialog(app.file('final.pdf', secondScan));
  await page.getByRole('button', { name: 'Choose file & attach' }).click();
  // The invoice says 9,680.00 and the payment 412.50, so the person has to confirm before the link
  // is made.
  await page.getByRole('button', { name: 'Link it all the same' }).click();
  const question = page.getByRole('dialog', { name: 'Re-link invoice' });
  await expect(question.getByRole('button', { name: 'Link to both' })).toBeVisible();
  // The invoice already belongs to the shipyard's payment. Re-link takes it away from there, which
  // is why €9,680.00 is back in the list at the end, whereas Link to both is the other choice
  // offered.
  await question.getByRole('button', { name: 'Re-link' }).click();
  await expect(chain.locator('.chain-entry')).toContainText('F-0801');
  const invoices = async () =>
    (await bridge.invoiceList(mcId)).filter(({ invoiceNumber }) => invoiceNumber === 'F-0801');
  // Two scans have been attached by now, and they must end as one invoice before its link is read.
  // Until then the first match might not be the one that remains.
  await expect.poll(invoices).toHaveLength(1);
  const [invoice] = await invoices();
  expect(await bridge.docLinksForTransfer(mcId, invoice?.linkedTransferId ?? '')).toMatchObject([{ role: 'receipt' }]);
  await expect(payment('€9,680.00')).toHaveCount(1);

  for (const amount of ['€164.50', '€1,864.40']) await payment(amount).getByRole('checkbox').check();
  await page.getByRole('button', { name: 'Mark as own funds' }).click();
  await expect(page.getByText('Marked 2 as own funds').first()).toBeVisible();
  // One locator covers both amounts, so a count of zero proves that neither payment is left.
  await expect(payment('€164.50').or(payment('€1,864.40'))).toHaveCount(0);

  await payment('€86.30').getByRole('button').click();
  await expect(chain).toContainText('Drop the receipt here');
  await chain.getByRole('button', { name: 'Documentation options' }).click();
  await page.getByRole('menuitem', { name: 'Documentation not required (fee)' }).click();
  await expect(payment('€86.30')).toHaveCount(0);
  // The payment has left the list, but its chain is still open beside it, and from there the
  // choice can be undone.
  await chain.getByRole('button', { name: 'Change' }).click();
  await page.getByRole('menuitem', { name: 'Requires documentation (undo)' }).click();
  await expect(payment('€86.30')).toHaveCount(1);
});

test('an export of Dext fills the library, which tells how many of its files are here', async ({ openDemo }) => {
  const { app, mcId } = await openDemo({ tab: 'documents' });
  const { dext } = await todaysExports();
  await app.bridge.dextImportStart(mcId, app.file(dext.name, dext.bytes));
  // The image of the fourth is gone.
  await expect(app.page.getByText('3 of 4 from Dext here')).toBeVisible();
});

test('a paper that was taken for a copy becomes a document of its own again', async ({ openDemo }) => {
  const { app, mcId } = await openDemo({ tab: 'documents' });
  const { page, bridge } = app;
  const facts = { number: 'KM-7001', total: 940.3 };
  const scans = [await invoicePdf(facts), await invoicePdf({ ...facts, misread: { paymentTerms: 'At once' } })];
  const ids: number[] = [];
  for (const [index, bytes] of scans.entries()) {
    // Each file's own id is kept, even when the second file is later joined to the first document.
    ids.push((await bridge.invoiceParse(mcId, app.file(`scan-${index}.pdf`, bytes))).id);
  }
  const rows = page.locator('.dl .k-list-row', { hasText: '940.30' });
  // An id is looked up for the document that it now leads to. While the scans are apart the set
  // has two members; once both ids give the same document it has one.
  const shown = async () => new Set((await Promise.all(ids.map(bridge.invoiceGet))).map((document) => document?.id));
  await expect.poll(async () => (await shown()).size).toBe(1);
  // The tab is opened after the joining has been seen, so that the list starts from the joined
  // document.
  await openTab(app, { tab: 'documents' });
  await page.getByRole('radio', { name: /^All/ }).click();

  await rows.getByRole('button').click();
  const picker = page.getByRole('dialog', { name: 'Reconcile invoice' });
  await expect(picker.getByText('Taken for copies of it')).toBeVisible();
  await picker.getByRole('button', { name: 'Separate' }).click();
  await expect(picker.getByText('Taken for copies of it')).toBeHidden();
  await picker.getByRole('button', { name: 'Done' }).click();
  await expect(rows).toHaveCount(2);

  // Its own company pays it, also where the person has gone to another one while it was opening.
  await rows.first().getByRole('button').click();
  // The open dialog lies over the company's button, and a normal click would wait for it to be
  // uncovered. The event is sent to the button directly, so the company changes while the picker
  // is still up.
  await page.getByRole('button', { name: DEMO_COMPANIES.boreas.name, exact: true }).dispatchEvent('click');
  await picker.getByRole('button', { name: 'Pay…' }).click();
  await expect(page.getByRole('dialog', { name: 'Pay invoice' })).toContainText(DEMO_COMPANIES.aurelia.name);
});
