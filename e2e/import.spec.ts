/*
 * Walks through the import of invoices and receipts as a person would: an export is read, its
 * lines are decided one by one, files are matched to them, and Sync writes the result. The tests
 * work in the import's own window beside the main one, and reach through the bridge or the
 * sandbox's network for what the page does not show. The last test covers the sheet that takes
 * over when that window cannot be opened. Most line by line steps depend on the counter of the
 * current line, so a test has to wait for it before it presses the next key. A restart closes the
 * import window, and the page has to be fetched again afterwards.
 */
import { dirname } from 'node:path';
import { expect, type Page } from '@playwright/test';
import { TRADERS } from '#sandbox/demo/books/traders';
import { todaysExports, todaysScans } from '#sandbox/demo/exports';
import { DEMO_COMPANIES, DEMO_PEOPLE } from '#sandbox/demo/people';
import { invoicePdf, receiptPhoto } from '#sandbox/model/samples';
import { addDays, localDay } from '#shared/days';
import { test } from '#testing/window';
import type { AppWindow } from '#testing/window/app';
import { seriousAxeFindings } from '#testing/window/axe';
import { press } from '#testing/window/controls';
import { openTab } from '#testing/window/demo';
import { dropExport, importWindows, openImport, readExport, startImport } from '#testing/window/import';

const AURELIA = DEMO_COMPANIES.aurelia.uid;

/**
 * The level 2 heading carries the supplier of the line being decided, so the tests use it as the
 * sign of which line is open.
 */
const supplier = (page: Page, name: string) => page.getByRole('heading', { name, level: 2 });
const chosen = (page: Page) => page.getByRole('option', { selected: true });
const tile = (page: Page, words: string) => page.locator('.iw-tile', { hasText: words });

/**
 * Writes every scan to disk and returns the folder of the first one, which stands for all of them
 * as long as they are written side by side. With no scans the path is empty and dirname gives the
 * current folder.
 */
function scansFolder(app: AppWindow, scans: Awaited<ReturnType<typeof todaysScans>>): string {
  const [first = ''] = scans.map(({ name, bytes }) => app.file(name, bytes));
  return dirname(first);
}

/** Decides lines of the Dext export by their keys, from the given one on. */
async function decideByKeys(page: Page, first: number, ...keys: string[]): Promise<void> {
  for (const [step, key] of keys.entries()) {
    // Waiting for the counter keeps a key from falling on the line before. With first 5 and the
    // keys b, c, n, it waits for "5 of 7", "6 of 7" and "7 of 7" in turn. Nothing is waited for
    // after the last key, so the caller has to check the outcome.
    await expect(page.getByText(`${first + step} of 7`)).toBeVisible();
    await page.keyboard.press(key);
  }
}

test('the library, the menu and the Import module open one and the same window', async ({ openDemo }) => {
  const { app, mcId } = await openDemo({ tab: 'documents' });
  await press(app.page, 'Import invoices and receipts — from Dext or another platform');
  const page = await app.window('/import/');
  await expect(page.getByLabel('Company', { exact: true })).toHaveValue(String(mcId));
  await press(app.page, 'Application menu');
  await app.page.getByRole('menuitem', { name: 'Import invoices & receipts…' }).click();
  await openTab(app, { company: null, tab: 'import' });
  await press(app.page, 'Open the import…');
  // The library, the menu and the module have each asked for the window by now, so a count of one
  // shows that the later requests reused the first window.
  expect(importWindows(app)).toHaveLength(1);
  await expect(page.getByLabel('Company', { exact: true })).toHaveValue(String(mcId));

  // Another company's library turns the window to that company, as long as no import is under way.
  const { mcId: boreas } = await openOther(app);
  await expect(page.getByLabel('Company', { exact: true })).toHaveValue(String(boreas));
  // The module has no company of its own, and goes by the one that was open before it.
  await openTab(app);
  await press(app.page, 'Import…');
  await press(app.page, 'Open the import…');
  await expect(page.getByLabel('Company', { exact: true })).toHaveValue(String(mcId));
  await openTab(app, { company: 'boreas' });
  await press(app.page, 'Import…');
  await press(app.page, 'Start…');
  await expect(app.page.locator('#tc-body').getByText('Boreas Marine Ltd')).toBeVisible();
});

/**
 * Opens the window for the second company through the bridge, without going by its library in the
 * main window. The company is found by the start of its label, and an unknown label gives the id
 * 0.
 */
async function openOther(app: AppWindow): Promise<{ mcId: number }> {
  const companies = await app.bridge.importCompanies();
  const mcId = companies.find(({ label }) => label.startsWith('Boreas'))?.id ?? 0;
  await app.bridge.importOpenWindow(mcId);
  return { mcId };
}

test('a plain file asks how its dates are written, and the next one is read as before', async ({ openDemo }) => {
  const { app } = await openDemo();
  const page = await openImport(app);
  await readExport(app, page, 'dext');
  await expect(page.getByText('This is a Dext export.')).toBeVisible();
  // The same window reads a known layout first and an unknown one next, so the second file must
  // replace what was said of the first.
  await readExport(app, page, 'cash');
  await expect(page.getByText('Not a platform this app knows')).toBeVisible();
  expect(await seriousAxeFindings(page)).toEqual([]);

  // Without its amounts nothing can start, and another change does not answer for the dates.
  const total = page.getByLabel('Total', { exact: true });
  const start = page.getByRole('button', { name: /^Start line by line/ });
  await total.selectOption('— not in the file —');
  await expect(page.getByText('Choose the column with the amount')).toBeVisible();
  await expect(start).toBeDisabled();
  await total.selectOption('Amount');
  await expect(page.getByText('How are the dates written?')).toBeVisible();
  // Both answers are given in turn: the choice can still be changed before the start, and the last
  // one, day first, is what counts.
  await page.getByRole('button', { name: /^Month first/ }).click();
  await page.getByRole('button', { name: /^Day first/ }).click();
  await start.click();
  await expect(supplier(page, 'Marché du Vieux Port')).toBeVisible();

  // The layout was answered for once, so reading the same file again must neither ask about the
  // dates nor lose the import under way. That one is still offered, and is discarded in two steps:
  // in the waiting panel, then in the dialog that asks to confirm.
  await press(page, '1 Source');
  await readExport(app, page, 'cash');
  await expect(page.getByText('Read as before')).toBeVisible();
  await expect(page.getByText('How are the dates written?')).toBeHidden();
  await page.locator('.iw-waiting').getByRole('button', { name: 'Discard' }).click();
  await page.getByRole('dialog').getByRole('button', { name: 'Discard' }).click();
  await expect(page.getByText('Continue where you left off')).toBeHidden();

  // A file that cannot be used reports its error and leaves the file read before it in place.
  await dropExport(app, page, 'empty.csv', '');
  await expect(page.getByText('That file is empty.').first()).toBeVisible();
  await expect(page.getByText('Read as before')).toBeVisible();
});

test('a file asks what its few minuses mean, and a line for the date that cannot be read', async ({ openDemo }) => {
  const { app } = await openDemo();
  const page = await openImport(app);
  // The first row has a word where its date should be, and both totals are negative with a decimal
  // comma, so the file raises the question of the minus and one unreadable date at once.
  const rows = [
    'Date;Supplier;Number;Total;Currency',
    'uskoro;Čačić d.o.o.;R-1;-45,00;EUR',
    '8. 1. 2026.;Marina;M-1;-7,50;EUR',
  ];
  // Writing as latin1 stores each character up to 0xFF as the byte of the same number. The three
  // Croatian letters lie beyond that range, so they are first swapped for the characters with the
  // bytes E8, C8 and, through the fallback, E6. The file is thus not UTF-8, and the supplier's
  // name below appears correctly only if the import recognises the encoding.
  const bytes = Buffer.from(
    rows.join('\r\n').replace(/[čČć]/g, (letter) => ({ č: '\xe8', Č: '\xc8' })[letter] ?? '\xe6'),
    'latin1',
  );
  await dropExport(app, page, 'troškovi.csv', bytes);
  await expect(page.getByText('What does the minus mean?')).toBeVisible();
  await press(page, 'Invoices (money spent)');
  // With the minus taken as money spent, neither negative row may turn into a credit note.
  await expect(page.getByRole('cell', { name: 'Credit note' })).toHaveCount(0);
  await page.getByRole('button', { name: /^Start line by line/ }).click();
  await expect(supplier(page, 'Čačić d.o.o.')).toBeVisible();
  await expect(page.getByText('the date “uskoro” could not be read')).toBeVisible();
  // Saving without a date is refused and keeps the line as it was. Once a date is given, the
  // remark about the unreadable word has to go as well.
  await press(page, 'Save');
  await expect(page.getByText('Write the date or the amount first.').first()).toBeVisible();
  await page.getByLabel('Date', { exact: true }).fill('2026-01-05');
  await press(page, 'Save');
  await expect(page.getByText('the date “uskoro” could not be read')).toBeHidden();
  await expect(page.locator('.iw-facts')).toContainText('5 Jan 2026');
  expect(await seriousAxeFindings(page)).toEqual([]);
});

test('lines are decided by their keys, and an import is continued after a restart', async ({ openDemo }) => {
  const { app } = await openDemo();
  // Not a constant, because the restart below ends this window and a new page takes its place.
  let page = await openImport(app);
  await startImport(app, page, 'dext');
  await expect(supplier(page, 'Restaurant La Vigie')).toBeVisible();
  await expect(page.getByAltText('The receipt or invoice')).toBeVisible();
  await expect(chosen(page)).toContainText('€412.50');
  expect(await seriousAxeFindings(page)).toEqual([]);

  await page.getByLabel('Accept clear matches').check();
  await expect(page.getByText('1 clear match accepted').first()).toBeVisible();
  await expect(page.getByText('Matched to a payment (clear match)')).toBeVisible();

  // The same payment cannot be had twice.
  await page.keyboard.press('ArrowRight');
  // The first line was decided by the clear match and stayed in view, so the arrow key moves on to
  // the second. The search there uses a decimal comma and still finds the payment of 412.50 that
  // the first line has taken.
  await expect(supplier(page, 'Taxi')).toBeVisible();
  const search = page.getByLabel('Search the payments');
  await search.fill('412,50');
  await search.press('Enter');
  const taken = page.getByRole('option', { name: /412\.50/ }).first();
  await taken.dblclick();
  await expect(page.getByText('Choose a payment that is free').first()).toBeVisible();
  await press(page, 'Back to the best');
  // The key is pressed and deliberately not released. Playwright sends the next down of a key
  // still held as a repeat, just as a keyboard does.
  await page.keyboard.down('Enter');
  await expect(page.getByText('3 of 7')).toBeVisible();
  // Held down, a key decides one line only.
  await page.keyboard.down('Enter');
  await page.keyboard.up('Enter');
  await press(page, 'Show it');
  await expect(page.getByRole('dialog', { name: 'The document held' })).toBeVisible();
  // While the document is shown in its dialog, a deciding key must not reach the line behind it.
  // The counter still at 3 after Escape proves that, and the next key then decides as usual.
  await page.keyboard.press('s');
  await page.keyboard.press('Escape');
  await expect(page.getByText('3 of 7')).toBeVisible();
  await page.keyboard.press('d');
  await expect(page.getByText('4 of 7')).toBeVisible();

  // Three lines are decided at this point, so continuing has to open the fourth, not the first.
  await app.restart();
  page = await openImport(app);
  await press(page, 'Continue');
  await expect(page.getByText('4 of 7')).toBeVisible();
  // Nor does a double click.
  await page.getByRole('button', { name: 'Not ours' }).dblclick({ delay: 100 });
  // Starting at 5 checks the double click: had its second click counted too, the counter would
  // already stand at 6 and the wait for "5 of 7" would fail.
  await decideByKeys(page, 5, 'b', 'c', 'n');
  await expect(page.getByText('Every line is decided').first()).toBeVisible();
  // The two are the clear match on the first line and the payment accepted with Enter on the
  // second.
  await expect(tile(page, 'matched to a payment')).toContainText('2');
});

/** The crew's phone has sent the restaurant's receipt as well, under another number. */
async function sendSameSupper({ sandbox }: AppWindow): Promise<void> {
  // Supplier and total are those of the export's first line, while the number differs. The receipt
  // can therefore compete for the same payment without being recognised by its number. The date
  // counts back from today, so it stays recent whenever the test runs.
  const facts = { vendor: TRADERS.restaurant, total: 412.5, date: addDays(localDay(), -2) };
  const bytes = await receiptPhoto({ ...facts, type: 'receipt', number: 'R-9' });
  const fields = {
    supplier_name: facts.vendor.name,
    invoice_number: 'R-9',
    issue_date: facts.date,
    total: facts.total,
    currency: 'EUR',
    paid: { method: 'card' },
  };
  sandbox.network.phoneReceipts.sendToLog(AURELIA, DEMO_PEOPLE.crew, fields, { bytes, mime: 'image/jpeg' });
}

test('a folder brings files, Sync asks about To Pay, and every device then has each document once', async ({
  openDemo,
}) => {
  const { app, mcId } = await openDemo({ tab: 'records' });
  // Counts the documents a device holds. Without arguments it asks this device; the second device
  // passes its own app and company id.
  const documents = async (on = app, id = mcId) => (await on.bridge.invoiceList(id)).length;
  const held = await documents();
  const page = await openImport(app);
  await startImport(app, page, 'dext');

  await press(page, '3 Files');
  // The answer has to be ready before the press, since the folder is asked for in a dialog of the
  // system that the page cannot operate.
  app.desktop.answerDialog(scansFolder(app, await todaysScans()));
  await press(page, 'Point at a folder…');
  // Of five files two match by name. Reading the other three matches one more, so two remain, and
  // Scan 0012 must not be among them.
  await expect(page.getByText('2 of 5 files matched by their names · 3 left').first()).toBeVisible();
  await press(page, 'Read the files (3)');
  await expect(page.getByText('3 read · 1 matched').first()).toBeVisible();
  await expect(page.getByText('Not matched yet')).not.toContainText('Scan 0012');

  await press(page, 'Back to the lines');
  await decideByKeys(page, 1, 'Enter', 'Enter', 'd', 'e', 'b', 'c', 'n');
  const sync = page.getByRole('button', { name: 'Sync', exact: true });
  // All seven lines are decided, yet Sync stays closed until the To Pay question is answered, and
  // its title says why.
  await expect(sync).toBeDisabled();
  await expect(sync).toHaveAttribute('title', 'Answer the To Pay question first');
  await press(page, 'Yes, put them in To Pay');
  // The phone's receipt has its payment before the import is written, which then leaves that one alone.
  await sendSameSupper(app);
  await app.bridge.syncLogNow(null);
  // True once the phone's receipt is here and linked to a payment. Sync may start only then; any
  // earlier, the import could take the payment first and the conflict below would not arise.
  const isPhonesMatched = async () =>
    (await app.bridge.invoiceList(mcId)).some((each) => each.invoiceNumber === 'R-9' && each.linkedTransferId);
  await expect.poll(isPhonesMatched).toBe(true);
  await sync.click();
  await expect(page.getByRole('heading', { name: 'Synced' })).toBeVisible();
  // Two lines were matched to payments by Enter. The first one lost its payment to the phone's
  // receipt, so one link is left.
  await expect(tile(page, 'linked to their payment')).toContainText('1');
  await expect(page.getByText('Line 1: that payment gained a document meanwhile')).toBeVisible();
  await expect(tile(page, 'held document added to')).toContainText('1');
  await expect(tile(page, 'put in To Pay')).toContainText('1');
  await expect(page.getByText('Line 1: possible duplicate of expense')).toBeVisible();
  expect(await seriousAxeFindings(page)).toEqual([]);
  expect(app.sandbox.network.bills.of(AURELIA)).toContainEqual(
    expect.objectContaining({
      body: expect.objectContaining({ money: expect.objectContaining({ invoice_number: 'KM-5171' }) }),
    }),
  );

  // The receipts come back through the log, and the same export brings nothing new.
  await app.bridge.syncLogNow(null);
  await expect.poll(() => documents()).toBe(held + 4);
  // The second device starts without documents of its own, so reaching the same count shows that
  // the log alone brings them all, each once.
  const other = await openDemo({ tab: 'records', empty: true });
  await expect.poll(() => documents(other.app, other.mcId)).toBe(held + 4);
  await press(page, 'New import');
  await startImport(app, page, 'dext');
  await expect(page.getByText('imported before from an export')).toBeVisible();
  // The other device may have filed a paper before it heard of it here. Its copy is folded soon after it has come.
  await expect.poll(() => documents()).toBe(held + 4);
  // The repeated import is discarded, and its confirmation leads back to the empty start of the
  // import.
  await press(page, '4 Sync');
  await press(page, 'Discard this import');
  await press(page.getByRole('dialog'), 'Discard');
  await expect(page.getByText('What happens')).toBeVisible();
});

/** Brings in one invoice with its file, up to the end of Sync. */
async function importOne(app: AppWindow, number: string, inCash = false): Promise<Page> {
  const page = await openImport(app);
  // A single row dated today. The fixed total of 77.70 comes back in the PDF and, for a cash
  // payment, in the cash book.
  const rows = ['Date,Supplier,Number,Total,Currency', `${localDay()},Velum Sails,${number},77.70,EUR`];
  await app.drop(page.getByRole('button', { name: /^Drop the export/ }), app.file(`${number}.csv`, rows.join('\n')));
  await press(page, 'Start line by line (1)');
  const pdf = await invoicePdf({ number, total: 77.7 });
  // The PDF is dropped on the area of the open line, so it belongs to that line without any
  // matching by name. Waiting until it is shown makes sure that it is attached before the line is
  // decided.
  await app.drop(page.getByRole('region', { name: 'The receipt or invoice' }), app.file(`${number}.pdf`, pdf));
  await expect(page.getByTitle('The document')).toBeVisible();
  await press(page, inCash ? 'Paid in cash' : 'No payment yet');
  // The question about To Pay comes up only for a line without a payment. After a cash line the
  // button would not exist, and the press would wait in vain.
  if (!inCash) await press(page, 'No, keep them in Records');
  await press(page, 'Sync');
  await expect(page.getByRole('heading', { name: 'Synced' })).toBeVisible();
  return page;
}

test('an import is taken back as long as nobody else has seen it', async ({ openDemo }) => {
  const { app, mcId } = await openDemo({ tab: 'records' });
  const isHeld = async (number: string) =>
    (await app.bridge.invoiceList(mcId)).some((document) => document.invoiceNumber === number);
  // The connection is cut before the import, so that its document cannot leave this device and can
  // still be taken back.
  app.setUnplugged(true);
  let page = await importOne(app, 'VS-1');
  expect(await isHeld('VS-1')).toBe(true);
  await press(page, 'Take back what has not left this Mac (1)');
  await press(page.getByRole('dialog'), 'Take back');
  await expect(page.getByRole('heading', { name: 'Taken back' })).toBeVisible();
  expect(await isHeld('VS-1')).toBe(false);

  app.setUnplugged(false);
  page = await importOne(app, 'VS-2');
  // Sending may need more than one round, so the sync and the look at the pane are repeated
  // together until the offer is gone. The short timeout ends a failed round quickly.
  await expect(async () => {
    await app.bridge.syncLogNow(null);
    await press(page, '4 Sync');
    await expect(page.getByRole('button', { name: /^Take back/ })).toBeHidden({ timeout: 500 });
  }).toPass();
  // The test began on Records, so the main window is moved to another tab first. Otherwise the
  // supplier's name below could be there without the button having done anything.
  await openTab(app, { tab: 'bank' });
  await press(page, 'Show Records');
  await expect.poll(() => importWindows(app)).toEqual([]);
  await expect(app.page.getByText('Velum Sails').first()).toBeVisible();
});

test('a receipt that could not be sent is found again after a restart, and sent', async ({ openDemo }) => {
  const { app } = await openDemo({ tab: 'records' });
  app.setUnplugged(true);
  let page = await importOne(app, 'VS-3', true);
  await expect(page.getByText('Line 1: the receipt was not sent')).toBeVisible();
  // Starting a new import must not bury the receipt that is still waiting, and neither must the
  // restart that follows.
  await press(page, 'New import');
  await expect(page.getByText('1 receipt not sent')).toBeVisible();
  await app.restart();
  await app.page.locator('#tc-account').click();
  await app.page.getByRole('menuitem', { name: 'Sign out…' }).click();
  await app.page.getByText("Remove this Mac's data").click();
  await press(app.page, 'Sign out this Mac');
  // Signing out with the data removed would lose the unsent receipt, so the person is warned.
  // Escape backs out, and the account and the receipt stay for the steps below.
  await expect(app.page.getByText('1 imported receipt has not reached the network service yet')).toBeVisible();
  await app.page.keyboard.press('Escape');
  app.setUnplugged(false);
  page = await openImport(app);
  await press(page, 'Show');
  expect(await seriousAxeFindings(page)).toEqual([]);
  await press(page, 'Send 1 receipt');
  await expect(tile(page, 'receipt sent as a receipt')).toContainText('1');
  await expect(page.getByText('the receipt was not sent')).toBeHidden();
  // The boxes are flattened because it doesn't matter which one took the payment. The amount is in
  // minor units and negative as money spent: 77.70 becomes -7770.
  const moves = app.sandbox.network.cashBook.boxesOf(AURELIA).flatMap((box) => box.moves);
  expect(moves).toContainEqual(expect.objectContaining({ what: 'Velum Sails', amount_minor: -7770 }));
});

test('without the import’s window, a Dext export is gone through on a sheet', async ({ openDemo }) => {
  const { app } = await openDemo({ tab: 'documents' });
  const { page } = app;
  // Taking the function off the bridge has to happen before the button is pressed. The page then
  // falls back to the sheet in the main window.
  await page.evaluate(() => Reflect.deleteProperty(Reflect.get(globalThis, 'quendrill'), 'importOpenWindow'));
  const { dext } = await todaysExports();
  const open = () => press(page, 'Import invoices and receipts — from Dext or another platform');
  await open();
  // No file has been offered for this first press, so no sheet may open. Waiting until the button
  // is no longer busy matters: the sheet would also be hidden while the press is still being
  // handled.
  await expect(page.locator('#inv-import:not([aria-busy])')).toBeVisible();
  const sheet = page.getByRole('dialog', { name: 'Import Dext export' });
  await expect(sheet).toBeHidden();

  app.desktop.answerDialog(app.file(dext.name, dext.bytes));
  await open();
  await expect(sheet).toContainText('3 rows have no image link');
  await press(sheet, 'Scan the ledger');
  const row = (name: string) => sheet.getByRole('group', { name }).first();
  await expect(row('Restaurant La Vigie')).toContainText('Ready');
  expect(await seriousAxeFindings(page)).toEqual([]);
  await press(sheet, 'Skip unmatched');
  await press(row('Kalkara Marine Supplies Ltd').last(), 'Skip');
  // Escape must not close the sheet here, because the import button pressed next is inside it.
  await page.keyboard.press('Escape');
  await sheet.getByRole('button', { name: /^Import \d+ document/ }).click();
  await expect(sheet).toContainText('Attached to a transaction');
  await press(sheet, 'Done');
  await page.getByRole('radio', { name: /^All/ }).click();
  await expect(page.getByText('Restaurant La Vigie').first()).toBeVisible();
});
