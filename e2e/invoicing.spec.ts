/*
 * Takes invoices through their life in the main window: drafting, sending, payment, cancelling,
 * invoicing a received order or supplier bills, and topping up an advance. The page is operated
 * like a person would, while the sandbox plays the service behind it, where tests lose, hold or
 * refuse requests and change records directly. After a change made behind the page's back, the
 * test presses Refresh or lets the window regain focus, because the page has to read again before
 * it can show it. Messages and headings serve as the points to wait for between steps.
 */
import { expect, type Page } from '@playwright/test';
import { DEMO_COMPANIES, DEMO_PEOPLE } from '#sandbox/demo/people';
import { addDays, dayParts, localDay } from '#shared/days';
import { inKeychain, setUpPaymentKey } from '#testing/addon';
import { AURELIA } from '#testing/sync-log';
import { test } from '#testing/window';
import { seriousAxeFindings } from '#testing/window/axe';
import { chooseMore, listRow, press, told } from '#testing/window/controls';
import { openTab } from '#testing/window/demo';

/**
 * The last dialog in the document is taken as the one on top, in case an earlier one is still
 * there.
 */
const sheet = (page: Page) => page.getByRole('dialog').last();
/**
 * Returns the pending assertion, so a caller has to await it; otherwise the test would run on
 * before the page has changed.
 */
const heading = (page: Page, name: string | RegExp) =>
  expect(page.getByRole('heading', { level: 1, name })).toBeVisible();
const region = (page: Page, name: string | RegExp) => page.getByRole('region', { name });

/** What a window says of itself when the person comes back to it. */
async function comeBack(page: Page): Promise<void> {
  // The event is made by hand, so no other window needs to take the focus first. The tests call
  // this after changing something the page has not been told about.
  await page.evaluate(() => window.dispatchEvent(new Event('focus')));
}

test('an invoice by hand is drafted once, sent, and paid in part', async ({ openDemo }) => {
  const { app } = await openDemo({ tab: 'invoices' });
  const { page, sandbox } = app;
  // Recording a payment further down asks for a confirmation from this key, so it has to exist
  // beforehand.
  await setUpPaymentKey(app);
  await page.getByRole('button', { name: /^Sent · unpaid/ }).click();
  await told(page, '2 of 7 shown');
  await listRow(page, 'AUR-0004').getByRole('button').click();
  await expect(page.getByRole('region', { name: 'Invoice', exact: true })).toContainText('€3,636.00');
  expect(await seriousAxeFindings(page)).toEqual([]);

  await press(page, 'New invoice');
  const create = page.getByRole('button', { name: 'Create draft' });
  await page.getByLabel('Name').fill('Tender hours');
  await page.getByLabel('Qty').fill('2.5');
  // Typed with a decimal comma: 2.5 times 40.00 is 100.00, and with 18% tax the draft comes to the
  // 118.00 checked below.
  await page.getByLabel('Unit price or amount').pressSequentially('40,00');
  // The added line stays empty on purpose, to show that an unfinished line holds up the draft
  // until it is removed.
  await press(page, 'Add a line');
  await page.getByLabel('Tax').first().selectOption('18%');
  await told(page, 'Finish each line or remove it');
  await page.getByRole('button', { name: 'Remove' }).last().click();
  await page.getByLabel('Client').selectOption('Azure Coast Charters SAS');
  await page.getByLabel('Issue date').fill('');
  await told(page, 'Choose the issue date');
  await page.getByLabel('Issue date').fill(localDay());
  // A glance at another kind loses nothing.
  await page.getByRole('button', { name: /^From bills/ }).click();
  await told(page, 'One line per bill, with its VAT and reference');
  // Nor does cancelling that one.
  await press(page, 'Cancel');
  await press(page, 'New invoice');
  await expect(page.getByLabel('Name')).toHaveValue('Tender hours');
  // Nor does a look at the other invoices, or at another tab, as for the UID of a client.
  await press(page, '‹ Invoices');
  const tabs = page.getByRole('group', { name: /^Tabs of / });
  await tabs.getByRole('button', { name: 'Records' }).click();
  await heading(page, 'Records');
  await tabs.getByRole('button', { name: 'Invoices' }).click();
  await press(page, 'New invoice');
  await expect(page.getByLabel('Name')).toHaveValue('Tender hours');
  // Nor does the end of the app, after which the page is a new one.
  await page.reload();
  await press(page, 'New invoice');
  await expect(page.getByLabel('Name')).toHaveValue('Tender hours');
  // The request is lost to the page but not to the service: the page reports no connection, and
  // the second press finds a draft already made. That is how the test proves that pressing again
  // doesn't create a second invoice.
  sandbox.dropNext(/^POST .*\/invoices$/);
  // The note is left by this very press.
  await page.getByLabel('Note', { exact: true }).pressSequentially('Thank you');
  await create.click();
  await expect(page.getByRole('alert').filter({ hasText: 'No connection' }).first()).toBeVisible();
  await page.getByLabel('Note', { exact: true }).pressSequentially('!');
  await create.click();
  // The exclamation mark was typed after the first press, so the draft found again does not have
  // it, and the message has to say so.
  await told(page, /^AUR-0008 · draft \(already made\)\. It .* lacks what you changed since/);
  await heading(page, 'AUR-0008');
  await expect(region(page, 'Amount')).toContainText('€118.00');

  // Closing the sheet does not hide that nothing was sent.
  const refusal = Promise.withResolvers<Response>();
  // The answer to sending is held back until the test resolves it. This leaves time to close the
  // sheet while the request is still under way, so the refusal arrives with no sheet to show it.
  sandbox.intercept(/\/send$/, ({ wait }) => wait(refusal.promise));
  await press(page, 'Send…');
  await press(sheet(page), 'Send');
  await press(sheet(page), 'Cancel');
  refusal.resolve(Response.json({ error: { innererror: { code: 2922 } } }, { status: 409 }));
  await told(page, 'This invoice’s state does not allow that.');
  await press(page, 'Send…');
  await press(sheet(page), 'Send');
  await told(page, /^AUR-0008 issued · QZ-[0-9A-F]{6} · pass its PDF on to Azure Coast Charters SAS$/);
  await press(page, 'Record a payment…');
  const amount = sheet(page).getByLabel('Amount received');
  await expect(amount).toHaveValue('118.00');
  // Step by step, 118.00 becomes 118.0 and then 118.01, which is one cent more than is due, so
  // recording is disabled. Removing the first digit gives 18.01, and 118.00 less 18.01 leaves the
  // 99.99 shown as still due.
  await amount.press('End');
  await amount.press('Backspace');
  await amount.pressSequentially('1');
  await expect(sheet(page).getByRole('button', { name: 'Record a payment' })).toBeDisabled();
  // A figure is corrected in its middle: 118.01 becomes 18.01.
  await amount.press('Home');
  await amount.press('Delete');
  await expect(amount).toHaveValue('18.01');
  await told(page, 'After saving, AUR-0008 reads Part paid with €99.99 due.');
  // Queues one cancelled confirmation. The first attempt uses it up and must record nothing, and
  // the same button then succeeds with the sheet still open.
  inKeychain(app, ({ refusals }) => refusals.push('canceled'));
  await press(sheet(page), 'Record a payment');
  await told(page, 'Not confirmed — nothing was recorded.');
  await press(sheet(page), 'Record a payment');
  await told(page, 'Payment recorded · AUR-0008 Part paid');
  await expect(region(page, 'Amount due')).toContainText('€99.99');
  await press(page, 'More');
  // The complete list is compared: once part of the invoice is paid, recording another payment is
  // the one action left in the menu.
  await expect(page.getByRole('menuitem')).toHaveText(['Record a payment…']);
  await page.keyboard.press('Escape');
  await press(page, 'PDF');
  await expect.poll(() => app.desktop.opened().some((file) => file.endsWith('AUR-0008.pdf'))).toBe(true);
});

test('a supplier invoices a short order as it was received, and again after cancelling', async ({ openDemo }) => {
  // The window is opened for an order that has been cancelled in the meantime. It must say so and
  // still show the other orders.
  const params = { order: 'qz:prov:cancelled-meanwhile' };
  const { app } = await openDemo({ as: 'supplier', company: 'supplier', tab: 'invoices', params });
  const { page, sandbox } = app;
  await told(page, 'This order is no longer to be invoiced.');
  await setUpPaymentKey(app);
  const order = listRow(region(page, /^Orders to invoice/), 'AUR-GAL-0010');
  await expect(order).toContainText('€112.00 credit out');
  // Holds the page's reading of the invoices. Awaiting its arrival makes sure that the draft is
  // asked for while that reading is still unfinished.
  const reading = sandbox.hold(({ method, path }) => method === 'GET' && path.endsWith('/invoices'));
  await press(order, 'Invoice this order');
  await heading(page, 'Invoice this order');
  await reading.arrived;
  // A refresh that ends while the press waits for what is being read doesn't lose it.
  await press(page, 'Create draft');
  await press(page, 'Refresh');
  await expect(page.getByRole('button', { name: 'Refresh', exact: true })).toBeEnabled();
  // Only now can the waiting press go on. Released before the refresh had ended, the reading would
  // not test whether the press survives it.
  reading.release();
  await told(page, 'MAR-0002 · draft — Send… puts it in Aurelia Yachting Ltd’s To Pay');
  await press(page, 'Send…');
  await press(sheet(page), 'Send');
  await told(page, /^MAR-0002 sent · QZ-/);
  await expect(region(page, 'Amount due')).toContainText('€143.20');

  await chooseMore(page, 'Cancel the invoice…');
  await sheet(page).getByLabel('Why it is cancelled').pressSequentially('Wrong delivery date');
  await press(sheet(page), 'Cancel the invoice');
  await told(page, 'MAR-0002 cancelled');
  await expect(region(page, 'At Aurelia Yachting Ltd')).toContainText('Withdrawn by Tolvik');

  // The way back leads to the order again, since cancelling its invoice has made it open to
  // invoicing once more.
  await press(page, '‹ Invoices');
  await heading(page, 'Invoice this order');
  // The draft is deleted at the service before any list has shown it.
  const { invoicing } = sandbox.network;
  // Takes the first entry of the service's own records, not of the page's list. It is a function
  // because the answer changes once the next draft is made.
  const newest = () => invoicing.of(DEMO_COMPANIES.supplier.uid)[0];
  // Only a reading that comes after MAR-0003 exists is held. Earlier ones pass, so the page never
  // receives a list with this draft in it.
  const listing = sandbox.hold(
    ({ method, path }) => method === 'GET' && path.endsWith('/invoices') && newest()?.number === 'MAR-0003',
  );
  await press(page, 'Create draft');
  await told(page, 'MAR-0003 · draft — Send… puts it in Aurelia Yachting Ltd’s To Pay');
  await told(page, 'The draft is made');
  await listing.arrived;
  const draft = newest();
  // Deleted while the list is still held. The page knows the draft only from making it, and must
  // not take it for one that still exists: the next press has to make MAR-0004.
  if (draft) invoicing.deleteDraft(draft);
  await press(page, 'Refresh');
  await press(page, 'Create draft');
  await told(page, 'MAR-0004 · draft — Send… puts it in Aurelia Yachting Ltd’s To Pay');
  listing.release();
  await press(page, '‹ Orders to invoice');
  await heading(page, 'Orders to invoice');
  await press(page, '‹ Invoices');
  await heading(page, 'Invoices');
  // The cancelled invoice has to point to the one that finally replaced it, MAR-0004, and not to
  // the deleted draft in between.
  await page.getByRole('row', { name: /MAR-0002/ }).click();
  await press(region(page, 'MAR-0004 · issued instead'), 'Open');
  await heading(page, 'MAR-0004');
});

test('bills are invoiced on at cost, and a draft deleted at the service leaves the list', async ({ openDemo }) => {
  const { app } = await openDemo({ company: 'management', tab: 'invoices' });
  const { page, sandbox } = app;
  await press(page, 'New invoice');
  await page.getByRole('button', { name: /^From bills/ }).click();
  await page.getByRole('row', { name: /Nordlicht/ }).click();
  await page.getByRole('row', { name: /Jadran/ }).click();
  await page.getByLabel('Client').selectOption('Boreas Marine Ltd · linked');
  await expect(region(page, /^New invoice · from bills/)).toContainText('€1,825.00');
  await press(page, 'Create draft');
  await heading(page, 'MER-0002');
  await expect(region(page, 'Lines · 2')).toContainText('No VAT · at cost');

  // The counterpart to the deletion below: as long as the draft exists at the service, a refresh
  // must keep it open.
  await press(page, 'Refresh');
  await expect(page.getByRole('button', { name: 'Refresh', exact: true })).toBeEnabled();
  await expect(region(page, 'Lines · 2')).toBeVisible();
  await chooseMore(page, 'Delete draft');
  await told(page, 'The draft opens on Tolvik Online: delete it there, then Refresh.');
  // A poll gives back no value, so the address is read once more after it has passed. Waiting for
  // the ending keeps an address opened earlier from being taken for it.
  const address = await expect
    .poll(() => app.desktop.opened().at(-1))
    .toMatch(/\/edit$/)
    .then(() => app.desktop.opened().at(-1) ?? '');
  // Stands in for the person who deletes the draft in the browser: the form is posted straight to
  // the sandbox's routes.
  await sandbox.network.routes.request(address, { method: 'POST', body: new URLSearchParams({ do: 'delete' }) });
  await comeBack(page);
  await heading(page, 'Invoices');
  await expect(listRow(page, 'MER-0002')).toHaveCount(0);
});

test('an invoice to a company on the service is a bill there, and is paid with it', async ({ openDemo }) => {
  const { app, mcId } = await openDemo({ tab: 'invoices' });
  const { page, sandbox } = app;
  await told(page, 'All 7 shown · pick a tab to filter');
  const client = { tolvik_uid: DEMO_COMPANIES.holding.uid };
  const terms = { currency: 'EUR', issue_date: localDay(), due: addDays(localDay(), 30), client };
  const lines = [{ name: 'Guest transfer', amount_minor: 48_000, exempt_note: 'Outside the scope' }];
  // Made through the bridge, past the form, so the page learns of it only when the window regains
  // focus. The amount of 48,000 minor units is the 480.00 looked for in the client's list.
  const made = await app.bridge.invCreate(mcId, 'new:manual:journey', { ...terms, lines, source: { type: 'manual' } });
  expect(made.ok).toBe(true);
  await comeBack(page);
  await listRow(page, 'AUR-0008').getByRole('button').click();
  await press(page, 'Open');
  await press(page, 'Send…');
  await press(sheet(page), 'Send');
  await told(page, /^AUR-0008 sent/);

  // A second app, signed in as the client's owner, sees the sent invoice as a bill of its own.
  const { app: owner, mcIdOf } = await openDemo({ as: 'owner', company: 'holding', tab: 'topay' });
  await expect(listRow(owner.page, '480.00')).toBeVisible();
  const bills = await owner.bridge.billsList(mcIdOf('holding'));
  const bill = bills.ok ? bills.bills.find(({ invoiceNumber }) => invoiceNumber === 'AUR-0008')?.bill : undefined;
  await owner.bridge.billPay(mcIdOf('holding'), bill ?? '', { method: 'outside' });
  // The payment was made in the other app, so the issuer's page has to read again before it can
  // show it.
  await comeBack(page);
  await expect(region(page, 'At Halcyon Holdings Ltd')).toContainText('Their bill is paid.');

  sandbox.setOffline(true);
  await press(page, '‹ Invoices');
  await told(page, /^Kept from \d\d:\d\d · not connected/);
  sandbox.setOffline(false);
  // Switching invoicing off for the company at the service has to remove the whole tab, not just
  // empty its list. The connection must be back by then, or the page would keep showing its stored
  // copy.
  sandbox.network.invoicing.settings.off.add(AURELIA);
  await comeBack(page);
  await expect(page.getByRole('group', { name: /^Tabs of / }).getByRole('button', { name: 'Invoices' })).toHaveCount(0);
});

test('an overspent advance is topped up in one step', async ({ openDemo }) => {
  const { app, mcId } = await openDemo();
  const { page, sandbox } = app;
  const { bills, provisioning } = sandbox.network;
  const today = localDay();
  const books = provisioning.of(AURELIA, DEMO_PEOPLE.manager.uid);
  const broker = { name: 'Azure Coast Charters SAS', email: 'ap@azure.example' };
  const dates = { starts_on: today, ends_on: addDays(today, 7) };
  const charter = { kind: 'charter', name: 'Okafor party', ...dates, charter: { broker } };
  const period = books.put('rec.period', 'qz:rec:okafor', charter).qzid;
  // The budget line is looked up in the year of today's date, which keeps the test from depending
  // on a fixed year.
  const lines = books.office.budget.inputOf(AURELIA, dayParts(today).year)?.lines ?? [];
  const food = lines.find(({ body }) => body.head === 'O03');
  const budget = { line: food?.qzid, funding: 'apa', period };
  const money = { amount: '1500000', currency: 'EUR', issue_date: today };
  const bill = bills.create(AURELIA, { source: { channel: 'api' }, money, budget }, null);
  // The bill is approved before the spending is read, so that the figure is taken with the bill in
  // its final state.
  bills.move(bill, 'decide', 'approved', null);
  const spent = await app.bridge.invTopupData(mcId, period);
  // The payment is worked out from what was spent, so the shortfall is always 300,000 minor units,
  // the €3,000.00 expected below. Had 1,500,000 been spent, 1,200,000 would be paid in.
  books.payIn(period, { minor: (spent.ok ? spent.data.spent_minor : 0) - 300_000 });

  await openTab(app, { tab: 'invoices', params: { topup: period } });
  await expect(region(page, /^Charter APA · Okafor party/)).toContainText('Top-up due€3,000.00');
  await press(page, 'Create and send');
  await told(page, /^AUR-0008 sent with its pay request · QZ-/);
  await heading(page, 'AUR-0008');
  // Creating and sending together must leave a single entry in the history, not one for each half.
  await expect(page.getByRole('list', { name: 'History' }).getByRole('listitem')).toHaveCount(1);
});
