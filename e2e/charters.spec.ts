/*
 * Plays out the life of a charter's advance in the app's window: its close, later statements,
 * top-ups and their invoices, the budget's view of charters, and the owner's decision on next
 * year's budget. A test opens a demo under a role, acts on the page and checks the result either
 * on screen or in the sandbox network behind it. That network also plays the other side, such as
 * the charterer who acknowledges or the owner who approves. Steps build on one another within a
 * test, since a statement must be sent before it is acknowledged. After a change made behind the
 * page, the screen is usually opened again before it is read.
 */
import { expect } from '@playwright/test';
import { invoicingState } from '#sandbox/network/invoicing/store';
import { changeAdvance } from '#sandbox/network/provisioning/charters/closing';
import { NETWORK_URL } from '#shared/addresses';
import { dayParts, localDay } from '#shared/days';
import { AURELIA } from '#testing/sync-log';
import { test } from '#testing/window';
import { seriousAxeFindings } from '#testing/window/axe';
import { openBudget, proposeFirstTime } from '#testing/window/budget';
import { charterOf, endLately, onlyOverNewYear, openCharter } from '#testing/window/charters';
import { button, toast } from '#testing/window/controls';
import { openProvisioning } from '#testing/window/provisioning';

/** How far a charter is overspent depends on what was paid on its days. */
const TOP_UP = /^Ask for €[\d,]+$/;

test('a charter’s advance is closed: statement, acknowledgement and a refund in To Pay', async ({ openDemo }) => {
  const { app } = await openDemo({ as: 'captain', blank: true });
  const { page } = app;
  await openCharter(app, 'Harcourt party');
  await expect(page.getByRole('heading', { level: 1 })).toHaveText('Close APA · Harcourt party');
  await expect(page.getByText('Checklist · 7 of 7 · done')).toBeVisible();
  // A full checklist is not enough: with no statement sent yet there is nothing to acknowledge, so
  // the button has to stay disabled.
  await expect(button(page, 'Mark acknowledged…')).toBeDisabled();
  expect(await seriousAxeFindings(page)).toEqual([]);

  await button(page, 'Send the statement').click();
  const sheet = page.getByRole('dialog', { name: 'Send the statement' });
  const held = sheet.getByLabel('Held back · EUR');
  // The button that opens the sheet and the one that sends from it share a name. Locators are
  // looked up at each use, so last() means the sheet's own button only while the sheet is open.
  const send = button(page, 'Send the statement').last();
  // Text that is no amount is stopped before sending, by the disabled button. A well-formed amount
  // that is too high can be sent, is then refused with an alert, and stays in the field for
  // correction.
  await held.fill('four hundred');
  await expect(send).toBeDisabled();
  await held.fill('99,000,000');
  await send.click();
  await expect(sheet.getByRole('alert')).toHaveText(/more than what is due back$/);
  await expect(held).toHaveValue('99,000,000');
  // The comma is read by what follows it. Here two digits follow, so it marks the decimals and the
  // page later shows €450.50. In 99,000,000 above, and in the 2,500 of a later test, three digits
  // follow and it groups thousands.
  await held.fill('450,50');
  await sheet.getByLabel('Held back for').fill('the wine invoice');
  await send.click();
  await expect(toast(page, /^The statement is sent .* the acknowledgement link is copied: /)).toBeVisible();
  await expect(page.getByText('€450.50 held back', { exact: true })).toBeVisible();

  // The clipboard may be read only after the toast above has appeared, because the toast is what
  // reports that the link was copied.
  const link = await page.evaluate(() => navigator.clipboard.readText());
  expect(link).toContain(`${NETWORK_URL}/apa/ack/`);
  // The charterer's signature is given straight on the network, with the copied link as the only
  // key to the statement. The charter is then opened again so that the page shows it.
  app.sandbox.network.provisioning.acknowledge(link);
  await openCharter(app, 'Harcourt party');
  await expect(page.getByText('Signed through the link in the statement e-mail.')).toBeVisible();
  // Two quick presses send one refund.
  await button(page, 'Refund in To Pay').dblclick();
  await expect(toast(page, 'The refund is in To Pay')).toBeVisible();
  await expect(page.getByText(/^In To Pay · €/)).toBeVisible();
  // The toast and the new state were awaited first, so the request has been made by now. A length
  // of 2 would mean that the second press had paid the refund twice.
  expect(app.sandbox.requests(/\/apa\/refund$/)).toHaveLength(1);
  // Once the refund exists, the same button leads to another screen and sends nothing new.
  await button(page, 'Refund in To Pay').click();
  await expect(page.getByRole('heading', { level: 1 })).toHaveText(/To Pay|APA/);
});

test('a late bill is settled by a second statement, and an overspent charter by a top-up', async ({ openDemo }) => {
  const { app } = await openDemo({ as: 'captain', blank: true });
  const { page } = app;
  await openProvisioning(app, { params: { view: 'trips' } });
  await expect(page.getByText(/^APA received this year €/)).toBeVisible();
  await openCharter(app, 'Moreau family');
  // The second refund is the €450.00 held back less €70.00, which makes €380.00. The same €380.00
  // has to come back below when statement 2 is sent and again when it is acknowledged.
  await expect(page.getByText(/statement 2 refunds €380\.00 \(= €450\.00 − €70\.00\); nothing is due/)).toBeVisible();
  await button(page, 'True-up for a late bill…').click();
  const sheet = page.getByRole('dialog', { name: /^True-up for a late bill/ });
  await expect(sheet.getByText('This refund')).toBeVisible();
  await button(page, 'Send statement 2').click();
  await expect(toast(page, /^Statement 2 is sent with its own acknowledgement link/)).toBeVisible();
  await expect(page.getByText('Statement 2 · sent · refund €380.00')).toBeVisible();
  // An acknowledgement can also be recorded by hand, with a note on how it came. The first test
  // covers the other way, through the link.
  await button(page, 'Mark statement 2 acknowledged…').click();
  await page.getByLabel('A note').fill('By e-mail');
  await button(page, 'Mark acknowledged').click();
  await expect(page.getByText('Statement 2 · acknowledged · refund €380.00')).toBeVisible();

  // The helper is the same as for a close, but an overspent charter opens on a top-up page, so the
  // heading tells which of the two cases the app chose.
  await openCharter(app, 'Castellane party');
  await expect(page.getByRole('heading', { level: 1 })).toHaveText('APA top-up · Castellane party');
  await expect(button(page, TOP_UP)).toBeEnabled();

  // A charter over New Year belongs to the year in which it began, and is shown until it ends.
  await onlyOverNewYear(app, 'Moreau family');
  await openProvisioning(app, { params: { view: 'trips' } });
  await expect(page.getByRole('row', { name: /^Moreau family/ })).toBeVisible();
});

test('a charterer is invoiced for what a close leaves due, and for more during the charter', async ({ openDemo }) => {
  const { app, mcId } = await openDemo({ as: 'manager', blank: true });
  const { page } = app;
  await openCharter(app, 'Castellane party');
  await button(page, TOP_UP).click();
  await button(page, 'Create and send').click();
  await expect(toast(page, / sent with its pay request · QZ-/)).toBeVisible();
  await openCharter(app, 'Castellane party');
  // While the request for money is open, a second one for the same charter must not be possible.
  // That is why the button is disabled here and comes back only after the invoice is cancelled.
  await expect(page.getByText(/ is made$/)).toBeVisible();
  await expect(button(page, TOP_UP)).toBeDisabled();
  // Read right after the invoice was made, while the last id is still that of the top-up. Another
  // invoice made in between would be the one cancelled.
  const { lastId } = invoicingState(app.sandbox.network);
  expect(await app.bridge.invCancel(mcId, lastId, 'The wrong broker')).toMatchObject({ ok: true });
  await openCharter(app, 'Castellane party');
  await expect(button(page, TOP_UP)).toBeEnabled();

  await openProvisioning(app, { params: { view: 'trips' } });
  await button(page, 'Ask for an APA top-up…').click();
  const sheet = page.getByRole('dialog', { name: /^Ask for an APA top-up/ });
  await expect(sheet.getByText('Type an amount first')).toBeVisible();
  await sheet.getByLabel('Amount to ask for').fill('2,500');
  // Two quick presses ask once.
  await button(page, 'Ask for the top-up').dblclick();
  await expect(page.getByText('€2,500.00 due')).toBeVisible();
  // One request belongs to the Castellane top-up and one to the €2,500.00 asked for here. A third
  // would mean that the double press had asked twice.
  expect(app.sandbox.requests(/topup-request$/)).toHaveLength(2);
});

test('the budget leads to the close of a charter, which only the captain steps through', async ({ openDemo }) => {
  const { app, mcId } = await openDemo({ as: 'captain' });
  const { page } = app;
  // The helper returns the budget year in which the charter now counts. It goes into the page's
  // parameters as it is, and is turned into a number for the bridge.
  const fy = await endLately(app, 'Moreau family');
  const books = app.sandbox.network.provisioning.of(AURELIA);
  // The currency is changed in the network's books before the budget is opened, so the first
  // reading of the page already has dollars to show.
  changeAdvance(books, charterOf(app, 'Adair family').qzid, { currency: 'USD' });
  await openBudget(app, { params: { view: 'charters', fy } });
  // One that is over counts as closed only once it is, as in the year's sums and the owner's report.
  const { closed } = (await app.bridge.budget2Charters(mcId, Number(fy))).year;
  await expect(page.getByText(new RegExp(`^${closed.count} closed · .*Moreau family ended`))).toBeVisible();
  // This locator is used again after other rows were opened and after the budget was loaded anew.
  // It holds a description and not an element, so it finds the current row each time.
  const row = page.getByRole('row', { name: /^Moreau family/ });
  await expect(row).toContainText('€450.00 held back · late bill CG-4471 €520.00');
  // A charterer's dollars stay dollars. What a guest's day cost is held against the market, in the budget's money.
  await page.getByRole('row', { name: /^Adair family/ }).click();
  const advance = page.locator('dl', { hasText: 'Guest-days · APA rate' });
  // One list has to show both currencies: the amount received in US$, and the cost of a guest-day
  // in €.
  await expect(advance).toContainText(/^ReceivedUS\$.* a guest-day€\d+/);
  const overseas = page.getByRole('row', { name: /^Pelican Bay charter/ });
  // More than one row can match this name, and Playwright refuses to click a locator that matches
  // several elements.
  await overseas.first().click();
  await expect(page.getByText('agreed at US$96,000')).toBeVisible();
  await row.click();
  await expect(page.getByText(/^Statement 1 · APA$/)).toBeVisible();
  expect(await seriousAxeFindings(page)).toEqual([]);

  await button(page, 'Close APA · Moreau family').click();
  const sheet = page.getByRole('dialog', { name: 'The charter’s APA' });
  // Its answer is lost, but the page learns that the statement was sent.
  app.sandbox.dropNext(/^POST .*\/apa\/true-up$/);
  await sheet.getByRole('button', { name: 'True-up for a late bill…' }).click();
  // This is the request whose answer gets dropped. The sent state must then show up in the sheet
  // without a second press, which could send the statement twice.
  await button(page, 'Send statement 2').click();
  await expect(sheet.getByText('Statement 2 · sent · refund €380.00')).toBeVisible();
  await button(page, 'Cancel').click();
  await sheet.getByRole('button', { name: '‹ Trips & APA' }).click();
  await expect(sheet).toBeHidden();
  await expect(page.getByRole('heading', { level: 1 })).toHaveText('Trips & APA');

  // With the connection gone, the budget must say so and still show the charter's row from what
  // the app already holds.
  app.setUnplugged(true);
  await openBudget(app, { params: { view: 'charters', fy } });
  await expect(page.getByText(/ cannot be reached\. /)).toBeVisible();
  await expect(row).toBeVisible();
  app.setUnplugged(false);
});

test('next year waits for the owner, is proposed again and approved', async ({ openDemo }) => {
  const { app } = await openDemo();
  const { page } = app;
  const { budget } = app.sandbox.network;
  // Years are counted from today, so the test does not age. In 2026 it would propose 2028 for the
  // first time and find 2027 already proposed again.
  const year = dayParts(localDay()).year;

  await proposeFirstTime(app, year + 2);
  await openBudget(app, { params: { fy: String(year + 2) } });
  await expect(page.getByText(`Budget ${year + 2} · waiting for Helena`)).toBeVisible();
  await expect(page.getByText('You proposed it', { exact: false })).toBeVisible();
  await expect(page.getByText('“A first look at the year”')).toBeVisible();
  await expect(page.getByText('If Helena asks for changes')).toBeVisible();
  expect(await seriousAxeFindings(page)).toEqual([]);

  // No step here proposes this year: the demo comes with it already sent to the owner a second
  // time, comments included.
  await openBudget(app, { params: { fy: String(year + 1) } });
  await expect(page.getByText(`Budget ${year + 1} · proposed again`)).toBeVisible();
  await expect(page.getByText(/proposed again \w+ \d+ \w+ \d\d:\d\d, waiting for Helena/)).toBeVisible();
  await expect(page.getByText(/^Read-only while Helena decides\./)).toBeVisible();
  await page.getByRole('button', { name: '2 comments' }).click();
  await expect(page.getByText('Can the new toys wait a year?')).toBeVisible();

  // The owner's approval happens on the network only. The sync that follows brings it to the app,
  // and the open page has to change without being loaded again.
  budget.ownersPhone(AURELIA, year + 1).approve();
  await app.bridge.syncLogNow(null);
  await expect(page.getByText(`Budget ${year + 1} · Approved v1`)).toBeVisible();
  await expect(page.getByText(/You were sent the push “Your budget was decided”/)).toBeVisible();
  // The year's first top-up or, while the forecast does not reach it, the next one.
  await expect(page.getByRole('region', { name: /^(Cash|Next top-up)$/ })).toBeVisible();
});
