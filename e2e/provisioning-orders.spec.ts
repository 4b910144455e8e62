/*
 * Drives the provisioning orders of a demo app through approving, sending back, sharing and
 * choosing quotes. Each test opens its own demo in one role and then works the page as that person
 * would. Reads and setup that need no page go through app.bridge, while the sandbox's network
 * plays the other people, whose acts reach the order from outside this window. Orders are picked
 * by a property, such as state or purpose, because their numbers are not fixed here. Most messages
 * are looked up with first(), since Playwright refuses to judge a locator that matches several
 * elements.
 */
import { expect } from '@playwright/test';
import type { OrderListRow } from '#core/provisioning/orders/lists';
import { DEMO_PEOPLE } from '#sandbox/demo/people';
import { AURELIA } from '#testing/sync-log';
import { test } from '#testing/window';
import type { AppWindow } from '#testing/window/app';
import { thisYear } from '#testing/window/budget';
import { openProvisioning, provisioningDrawn } from '#testing/window/provisioning';

/**
 * Finds the order through the bridge, opens it on the page and returns its id, which callers use
 * for later reads. The first match wins, so isWanted has to be narrow enough. A demo without such
 * an order stops the test here with a plain message, instead of a timeout on some missing text
 * later.
 */
async function openOrder(app: AppWindow, mcId: number, isWanted: (order: OrderListRow) => boolean): Promise<string> {
  const found = (await app.bridge.provOrders(mcId)).find(isWanted);
  if (!found) throw new Error('The demo has no such order.');
  await openProvisioning(app, { params: { order: found.order } });
  return found.order;
}

test('a captain lightens an order over plan and approves it with money from another line', async ({ openDemo }) => {
  const { app, mcId } = await openDemo({ as: 'captain', blank: true });
  const { page } = app;
  const order = await openOrder(app, mcId, ({ for: purpose }) => purpose?.label === 'The owner’s cellar');
  await expect(page.getByText(/^Over plan · Takes Bar, wine & spirits to \d+%/)).toBeVisible();
  const badge = page.getByRole('img', { name: /waiting for you$/ });
  await expect(badge).toBeVisible();
  // Quantity nought keeps the line on the order but takes its cost out. The total shown next is
  // worked out on the page; the order is checked again only at approval.
  await page.getByLabel('Quantity of Champagne, rosé').fill('0');
  await expect(page.getByText('1 line changed · new total €3,720.00 · checked again as you approve')).toBeVisible();

  // The sheet is opened to see that an empty note blocks sending back, then cancelled. The order
  // has to stay with the captain, as the approval below needs it.
  await page.getByRole('button', { name: 'Send back…' }).click();
  const sheet = page.getByRole('dialog', { name: /^Send AUR.INT.\d+ back to Sofia Marin\?$/ });
  await expect(sheet.getByText('Write a note first: say what to change')).toBeVisible();
  await expect(sheet.getByRole('button', { name: 'Send back' })).toBeDisabled();
  await sheet.getByRole('button', { name: 'Cancel' }).click();

  await page.getByRole('radio', { name: /^Approve over plan, with a reason/ }).check();
  // Pressing without a reason must not approve: it puts the cursor in the reason field, and the
  // test can still switch to the other choice.
  await page.getByRole('button', { name: 'Approve over plan' }).click();
  await expect(page.getByLabel('Reason for approving over plan')).toBeFocused();
  await page.getByRole('radio', { name: /^Move from another line/ }).check();
  // The amounts depend on the demo's budget, so the pattern fixes only the wording. The middle
  // part about how much can move is optional.
  await expect(
    page.getByText(
      /^€[\d,]+ left there · (€[\d,]+ of it can move · )?over €[\d,]+, so the manager confirms · .* is told$/,
    ),
  ).toBeVisible();
  await page.getByRole('button', { name: 'Approve with the move' }).click();
  await expect(page.getByText(/^AUR.INT.\d+ approved · the move waits for the manager$/).first()).toBeVisible();
  // The badge was visible before, so this shows that approval took the order off the captain's
  // hands even though the move still waits for the manager.
  await expect(badge).toBeHidden();
  await expect(page.getByText('Lines · 2')).toBeVisible();
  await expect(page.getByText(/^Approved by you with the move over plan/)).toBeVisible();
  // It asks for what the lighter order is over by.
  const approved = await app.bridge.provOrder(mcId, order);
  // The amount asked for is compared with the check stored on the same order, not with a fixed
  // figure, so the test holds when the demo's budget changes.
  const over_by_minor = approved?.moves_asked[0]?.amount_minor;
  expect(approved?.answer.order.check).toMatchObject({ over_by_minor });
});

test('money that was moved to a line before covers no further order over plan', async ({ openDemo }) => {
  const { app, mcId } = await openDemo({ as: 'captain', blank: true });
  await openProvisioning(app);
  const lines = (await app.bridge.budget2Report(mcId, thisYear()))?.lines ?? [];
  const stores = lines.find(({ name }) => name === 'Interior stores & amenities');
  if (!stores) throw new Error('The demo has no budget for the interior’s stores.');
  // What is left of the year's budget, never below nought. If 5,000 minor units are left, the
  // towels cost 65,000 and the line goes over by 60,000; if it is overspent already, left is 0 and
  // they cost 60,000.
  const left = Math.max(0, stores.budget_minor - stores.spent_minor - stores.committed_minor);
  // Quantities are in thousandths, so 1000 is one piece and the price is also the line's total.
  const towels = { text: 'Bath towels', qty_milli: 1000, price_minor: left + 60_000 };
  const draft = { dept: 'interior', kind: 'provisions', funding: 'owner' as const, lines: [towels] };
  // Borrows the supplier of the first interior order found, so that no id has to be written here.
  const supplier = (await app.bridge.provOrders(mcId)).find(({ dept }) => dept === 'interior')?.supplier?.qzid;
  // The null stands where an existing order's id would go: this saves a new draft, and the id it
  // returns is used from here on.
  const saved = await app.bridge.provSaveDraft(mcId, null, { ...draft, supplier });
  if (!saved.ok) throw new Error(saved.error);
  expect(await app.bridge.provSubmit(mcId, saved.qzid, { send_when_approved: false })).toMatchObject({ ok: true });
  await openProvisioning(app, { params: { order: saved.qzid } });

  await expect(app.page.getByText(/^Over plan · Takes Interior stores & amenities to \d+%/)).toBeVisible();
  await expect(app.page.getByRole('radio', { name: /^Move from another line/ })).toBeChecked();
  // Exactly two ways to approve are offered. Money moved to this line earlier must not appear as a
  // third one that covers the new order.
  await expect(app.page.getByRole('radio')).toHaveCount(2);

  // Somebody else cancels it while a quantity is being typed.
  const approve = app.page.getByRole('button', { name: /^Approve/ });
  await app.page.getByLabel('Quantity of Bath towels').fill('1');
  // The manager acts on the sandbox's network, not through this window's bridge, and the test asks
  // for no sync before the click. The approval therefore meets an order that was cancelled
  // meanwhile, and the page has to end up showing that.
  const ashore = app.sandbox.network.provisioning.of(AURELIA, DEMO_PEOPLE.manager.uid);
  ashore.step(saved.qzid, 'cancel', { reason: 'We have enough' });
  await approve.click();
  await expect(app.page.getByText('Cancelled').first()).toBeVisible();
  await expect(approve).toBeHidden();
});

test('sharing an order marks it as sent, once, and only when something was shared', async ({ openDemo }) => {
  const { app, mcId } = await openDemo({ as: 'captain', blank: true });
  const { page } = app;
  const id = await openOrder(app, mcId, (order) => order.state === 'approved' && order.approved_move);
  // A function rather than a value, so that each call reads the stored state anew and expect.poll
  // can repeat it.
  const state = async () => (await app.bridge.provOrder(mcId, id))?.answer.order.state;
  // Replaces the page's clipboard with one that fails or succeeds on demand. The flag is passed as
  // an argument because the inner function runs in the browser and cannot see this scope. Without
  // configurable, the second call could not redefine the property.
  const refuseCopying = (refused: boolean) =>
    page.evaluate((isRefused) => {
      const writeText = () => (isRefused ? Promise.reject(new Error('The clipboard is busy.')) : Promise.resolve());
      Object.defineProperty(navigator, 'clipboard', { configurable: true, value: { writeText } });
    }, refused);

  await page.getByRole('button', { name: 'Share…' }).click();
  const sheet = page.getByRole('dialog', { name: 'Share with the supplier' });
  await expect(sheet.getByText('Any of these marks the order as sent, also the PDF.')).toBeVisible();
  const copy = sheet.getByRole('button', { name: 'Copy the WhatsApp text' });
  await refuseCopying(true);
  await copy.click();
  await expect(page.getByText('The clipboard is busy.').first()).toBeVisible();
  // The failed copy must leave the order approved. It is read after the error has appeared, when
  // the attempt is over.
  expect(await state()).toBe('approved');

  await refuseCopying(false);
  await copy.click();
  await expect(page.getByText('The WhatsApp text is copied — paste it to the supplier').first()).toBeVisible();
  // Polled, since the message about the copy may show before the order is marked.
  await expect.poll(state).toBe('sent');
  await expect(sheet.getByRole('button', { name: 'Mark as sent…' })).toBeHidden();
  await sheet.getByRole('button', { name: 'Download the PDF' }).click();
  await expect(sheet.getByText('The PDF is still to be sent to the supplier.')).toBeVisible();
  await sheet.getByRole('button', { name: 'Close' }).click();
  await provisioningDrawn(app);

  await page.getByRole('button', { name: 'More' }).click();
  await page.getByRole('menuitem', { name: 'The supplier replied: edit the order…' }).click();
  const reply = page.getByRole('dialog', { name: /^The supplier’s reply/ });
  // This ends in the letter O, not a nought, so it must be refused instead of being read as 34.
  await reply.getByLabel('Price of Bed linen, king').fill('34O');
  await expect(reply.getByText('The price of Bed linen, king cannot be read')).toBeVisible();
  await reply.getByLabel('Price of Bed linen, king').fill('380');
  // The rise is €560.00 on €6,248.00, nearly 9%. Five percent would have allowed up to €6,560.40.
  await expect(reply.getByText('€6,248.00 → €6,808.00 · more than 5% above: it needs approving again')).toBeVisible();
  await reply.getByRole('button', { name: 'Record the reply' }).click();
  await expect(page.getByText('Needs approving again').first()).toBeVisible();
  await expect(page.getByText('The supplier replied: €6,248.00 → €6,808.00')).toBeVisible();

  await page.getByRole('button', { name: 'More' }).click();
  await page.getByRole('menuitem', { name: 'The supplier replied: edit the order…' }).click();
  // Takes the choice on the last line, which the remark expected below names as Beach towels. The
  // reply locator is looked up afresh, so it fits the dialog's second opening too.
  await reply.getByText('Cannot deliver').last().click();
  await reply.getByRole('button', { name: 'Record the reply' }).click();
  await expect(page.getByText(/“Cannot deliver Beach towels.*”$/)).toBeVisible();
});

test('the lower of two quotes is chosen, and the order goes on to its approval', async ({ openDemo }) => {
  const { app, mcId } = await openDemo({ as: 'engineer', blank: true });
  const { page } = app;
  const order = await openOrder(app, mcId, ({ state }) => state === 'quoting');
  await expect(page.getByText('Asked of 3 suppliers · 2 received')).toBeVisible();
  await page.getByRole('button', { name: 'More' }).click();
  await page.getByRole('menuitem', { name: 'Ask more suppliers…' }).click();
  const asking = page.getByRole('dialog', { name: 'Ask for quotes' });
  await expect(asking.getByText('Choose at least one supplier')).toBeVisible();
  await asking.getByRole('checkbox', { name: /^Corredo di Bordo/ }).check();
  await asking.getByRole('button', { name: 'Ask for quotes' }).click();
  await expect(page.getByText('1 supplier asked · 1 e-mail sent').first()).toBeVisible();
  // One more supplier is asked, from 3 to 4, while the quotes received stay at 2.
  await expect(page.getByText('Asked of 4 suppliers · 2 received')).toBeVisible();

  // The first button belongs to the quote expected to be the lower one; the dialog's title, which
  // names the supplier, proves that the right one was pressed.
  await page.getByRole('button', { name: 'Choose this quote' }).first().click();
  const sheet = page.getByRole('dialog', { name: 'Choose Noordzee Diesel Parts B.V.’s quote?' });
  await sheet.getByRole('button', { name: 'Choose this quote' }).click();
  await expect(page.getByText('Noordzee Diesel Parts B.V.’s quote is chosen · submitted').first()).toBeVisible();
  await expect(page.getByText('Waiting for Callum Reid')).toBeVisible();
  await expect(page.getByText('€6,720.00').first()).toBeVisible();

  const captain = app.sandbox.network.provisioning.of(AURELIA, DEMO_PEOPLE.captain.uid);
  captain.step(order, 'send-back', { comment: 'Ask one more' });
  // The captain's step was made on the network, so the engineer's window is told to sync before
  // the comment is looked for.
  await app.bridge.syncLogNow(null);
  await expect(page.getByText('“Ask one more” — the next submit sends it again.')).toBeVisible();
  await page.getByRole('button', { name: 'More' }).click();
  await page.getByRole('menuitem', { name: 'Ask more suppliers…' }).click();
  // Once sent back, the order must let more suppliers be asked again, although a quote had been
  // chosen.
  await expect(asking).toBeVisible();
});
