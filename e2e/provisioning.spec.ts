/*
 * Follows provisioning from the home view to a delivered order: what the home shows, how an order
 * is written, submitted, sent and received, and what happens to it without a connection. Each test
 * has its own demo, mostly as the chef. Much of it is about work in progress that must survive a
 * redraw, a failed submit, a look at another page or a restart. The order of the steps matters,
 * because later line counts, quantities and messages build on what was typed earlier in the same
 * test.
 */
import { expect } from '@playwright/test';
import { addDays, localDay } from '#shared/days';
import { shortDayText } from '#shared/written-days';
import { test } from '#testing/window';
import { seriousAxeFindings } from '#testing/window/axe';
import { lookAtRecords, press, told } from '#testing/window/controls';
import { openTab } from '#testing/window/demo';
import { openProvisioning, provisioningDrawn } from '#testing/window/provisioning';

/**
 * Used both as the option to choose and as the text expected of the chosen one, so it must match
 * the demo's supplier name exactly.
 */
const MARKET = 'Marché du Vieux Port SARL';

test('the home shows the day on board, and leads on', async ({ openDemo }) => {
  const { app } = await openDemo({ tab: 'provisioning' });
  const { page } = app;
  await provisioningDrawn(app);
  for (const tile of ['Deliveries today', 'Orders to approve', 'Critical spares below minimum', 'Stores below par']) {
    await expect(page.getByText(tile)).toBeVisible();
  }
  // The minus sign is optional, since the demo's advance may be overspent. It is the typographic
  // sign and not a hyphen.
  await expect(page.getByRole('img', { name: /^APA left −?€[\d,]+ of €[\d,]+$/ })).toBeVisible();
  await expect(page.getByRole('img', { name: /^Galley: €[\d,]+ paid, .* left of / })).toBeVisible();
  await expect(page.getByRole('button', { name: 'New order' })).toBeHidden();

  await page.getByRole('button', { name: /^Orders to approve/ }).click();
  // Coming from the tile, the list must arrive with its filter on: one order in the button's count
  // and one row in the table.
  await expect(page.getByRole('button', { name: 'To approve 1' })).toHaveAttribute('aria-pressed', 'true');
  await expect(page.getByRole('table').locator('tbody tr')).toHaveCount(1);
  expect(await seriousAxeFindings(page)).toEqual([]);
  await page.getByRole('row', { name: /Caves de la Garoupe/ }).press('Enter');
  await expect(page.getByRole('heading', { level: 1 })).toHaveText(/^AUR-INT-/);
  // Escape leads from the order back to the list it was opened from.
  await page.keyboard.press('Escape');
  await expect(page.getByRole('heading', { level: 1 })).toHaveText('Orders');

  await openProvisioning(app, { company: 'boreas' });
  await expect(page.getByText('First day · Provisioning')).toBeVisible();
  // Nobody else makes her orders.
  await expect(page.getByRole('button', { name: 'New order' })).toBeVisible();
  await openTab(app, { company: 'holding' });
  await expect(page.locator('.tcn-tab').getByText('Provisioning')).toBeHidden();
});

test('the chef builds an order, saves it, changes it and submits it', async ({ openDemo }) => {
  const { app, mcId } = await openDemo({ as: 'chef', tab: 'provisioning', params: { view: 'orders' } });
  const { page } = app;
  // A month ahead, which sets this order apart from the demo's own when it is looked for at the
  // end.
  const delivery = addDays(localDay(), 30);
  await provisioningDrawn(app);
  // News that draws the head again comes while its button is held down.
  await page.getByRole('button', { name: 'New order' }).hover();
  // The press is split into its halves so that the event can fall between them. A browser makes a
  // click only when the same element gets both, so a redraw that replaced the button would swallow
  // it and the form would not open.
  await page.mouse.down();
  await page.evaluate(() => window.dispatchEvent(new Event('online')));
  await page.mouse.up();
  const save = page.getByRole('button', { name: 'Save draft' });
  await expect(save).toBeDisabled();
  await expect(page.getByText('Choose a supplier first')).toBeVisible();

  // A charterer's advance pays for what is for their charter, and for nothing else unasked.
  const [purpose, paidFrom] = [page.getByLabel('For', { exact: true }), page.getByLabel('Paid from')];
  // The option's value is read from the page, because the same value is expected in the Paid from
  // field once the charter is chosen.
  const charter = await purpose
    .getByRole('option', { name: /^Charter / })
    .first()
    .getAttribute('value');
  await purpose.selectOption(charter);
  await expect(paidFrom).toHaveValue(charter ?? '');
  await purpose.selectOption('Crew mess');
  // Going back to a purpose that is no charter must also take the payment back to the owner.
  await expect(paidFrom).toHaveValue('owner');

  await page.getByLabel('Supplier', { exact: true }).selectOption(MARKET);
  // Turns year-month-day into day/month/year, a form a person might type. The field is expected to
  // show the app's own short form afterwards.
  await page.getByLabel('Delivery day').fill(delivery.split('-').reverse().join('/'));
  await page.getByRole('searchbox', { name: /^Search the catalogue/ }).fill('basil');
  await page.keyboard.press('Enter');
  await page.getByLabel('Quantity of Basil').fill('3');
  // The wheel scrolls on, and changes no number.
  await page.getByLabel('Quantity of Basil').hover();
  await page.mouse.wheel(0, 10);
  await page.getByLabel('Price of Basil').fill('1,99');
  // The comma is read as a decimal sign: 3 × 1.99 = 5.97. It also shows that the wheel left the
  // quantity at 3.
  await expect(page.getByRole('row', { name: /Basil/ })).toContainText('€5.97');
  await expect(page.getByLabel('Delivery day')).toHaveValue(shortDayText(delivery));
  // It leaves what is being filled in, and later the page that is open.
  const refresh = page.getByRole('button', { name: 'Refresh' });
  // Refreshing in the middle of the form must not clear it; the lines counted further down include
  // the basil added before.
  await refresh.click();
  await expect(refresh).toBeEnabled();
  await page.getByRole('radio', { name: 'Free text' }).click();
  await page.getByLabel('What to order').fill('Edible flowers');
  await page.keyboard.press('Enter');
  // A line in free text has no price. It counts as nothing in the total and is named, so that the
  // total is not taken for complete.
  await expect(page.getByText('1 line has its price to confirm; it counts at €0.00')).toContainText(
    'The captain approves',
  );
  await page.getByRole('radio', { name: 'Suggestions' }).click();
  const suggest = page.getByRole('button', { name: 'Add the suggestions' });
  await suggest.click();
  // Basil, the flowers and three suggestions make five. The second press finds all of them on the
  // order and adds nothing.
  await expect(page.getByText('Lines · 5')).toBeVisible();
  await suggest.click();
  await expect(page.getByText('Lines · 5')).toBeVisible();
  await page.getByRole('button', { name: 'Remove Lemons, Menton' }).click();
  await expect(page.getByText('Lines · 4')).toBeVisible();
  // The save is refused and the form stays open, so the day can be put right without losing the
  // lines.
  await page.getByLabel('Delivery day').fill('Friday');
  await save.click();
  await expect(page.getByText(/^Type the day like /)).toBeVisible();
  await page.getByLabel('Delivery day').fill(shortDayText(delivery));
  // A point before three digits could mean 1.2 or 1200, so the price is refused and not guessed.
  await page.getByLabel('Price of Basil').fill('1.200');
  await save.click();
  await expect(page.getByText('The price of Basil cannot be read').first()).toBeVisible();
  await page.getByLabel('Price of Basil').fill('1,99');
  const submit = page.getByRole('button', { name: 'Submit', exact: true });
  await page.evaluate(() => {
    const { provSubmit } = quendrill;
    quendrill.provSubmit = () => {
      quendrill.provSubmit = provSubmit;
      return Promise.reject(new Error('Connect once to submit it.'));
    };
  });
  // What could not be submitted is a saved draft, and goes on as one.
  await submit.click();
  // The lines were stored although the submission failed, so the form now edits that draft. Saving
  // again must not create a second order.
  await expect(page.getByRole('heading', { level: 1 })).toHaveText('Edit Draft');
  await save.click();

  await expect(page.getByText('Draft saved').first()).toBeVisible();
  await expect(page.getByText('On · by e-mail with the PDF')).toBeVisible();
  await refresh.click();
  await expect(refresh).toBeEnabled();
  await page.getByRole('button', { name: 'Edit…' }).click();
  // Typed as 1,99 and shown as 1.99 once it has been stored and read again.
  await expect(page.getByLabel('Price of Basil')).toHaveValue('1.99');
  await expect(page.getByLabel('Delivery day')).toHaveValue(shortDayText(delivery));
  await page.getByRole('button', { name: 'Remove Edible flowers' }).click();
  await submit.click();
  await expect(page.getByText('Submitted').first()).toBeVisible();
  await expect(page.getByRole('heading', { level: 1 })).toHaveText(/^AUR-GAL-/);

  // After the lemons and the flowers are gone, basil and two suggestions are left, hence three
  // lines. Exactly one such order for that day proves that the failed submit left no copy behind.
  const mine = (await app.bridge.provOrders(mcId, { dept: 'galley' })).filter(({ lines }) => lines === 3);
  expect(mine.filter(({ deliver }) => deliver?.from?.startsWith(delivery))).toHaveLength(1);
});

test('a delivery is received in two parts, with a photo', async ({ openDemo }) => {
  const { app } = await openDemo({ as: 'chef', tab: 'provisioning', params: { view: 'orders' } });
  const { page } = app;
  await page.getByRole('button', { name: 'Receive…' }).click();
  // Kept to the action area, because the first press was on the orders view, and this button is
  // the one that opens the sheet. It is also used for the second part and to see that nothing is
  // left to receive.
  const receive = page.locator('#tc-actions').getByRole('button', { name: 'Receive…' });
  await receive.click();
  const sheet = page.getByRole('dialog', { name: /^Receiving · AUR-GAL-/ });
  await expect(sheet.getByText('4 lines · all as ordered')).toBeVisible();
  await sheet.getByLabel('Received into').selectOption('Dry store');
  // Made in memory, so the test needs no picture on disk.
  const photo = { name: 'note.jpg', mimeType: 'image/jpeg', buffer: Buffer.from([0xff, 0xd8, 0xff, 0xd9]) };
  await sheet.locator('input[type="file"]').setInputFiles(photo);
  await expect(sheet.getByRole('button', { name: '1 photo attached' })).toBeVisible();

  const cream = sheet.getByLabel('Received of Cream, 35%');
  // Typed key by key, since the field reads the number while it is being entered. A comma before
  // three digits separates thousands, so 1,250 is 1250, but after a leading nought it is a decimal
  // sign, so 0,125 stays 0.125.
  for (const [typed, value] of Object.entries({ '3,5': '3.5', '1,250': '1250', '0,125': '0.125' })) {
    await cream.fill('');
    await cream.pressSequentially(typed);
    await expect(cream).toHaveValue(value);
  }
  await cream.fill('4');
  await expect(sheet.getByText('4 lines · all as ordered')).toBeVisible();
  await cream.fill('3');
  await sheet.getByLabel('What happened to Avocados').selectOption('To follow');
  await expect(sheet.getByText('2 lines differ')).toBeVisible();
  // One cream short gives €5.40. The avocados are to follow and add nothing, as the credit for two
  // creams short below is exactly twice that.
  await expect(sheet.getByText('A credit of €5.40 is asked of the supplier')).toBeVisible();
  // Enter finishes at once, with what was typed last.
  await cream.fill('2');
  await page.keyboard.press('Enter');
  await expect(page.getByText('Received · a credit of €10.80 is asked for on the bill').first()).toBeVisible();

  await receive.click();
  // Only what was to follow is open now: the 12 avocados. The cream that came short is settled by
  // the credit and is not asked for again.
  await expect(sheet.getByText('1 line · all as ordered')).toBeVisible();
  await expect(sheet.getByLabel('Received of Avocados')).toHaveValue('12');
  // Holds back the request that records the delivery, so that the sheet can be closed while it is
  // under way. Waiting for its arrival makes sure it was sent before Cancel is pressed; without
  // that, Cancel might simply stop it.
  const held = app.sandbox.hold(/\/receive$/);
  await sheet.getByRole('button', { name: 'Finish receiving' }).click();
  await held.arrived;
  // Leaving does not take the delivery back.
  await sheet.getByRole('button', { name: 'Cancel' }).click();
  await expect(sheet).toBeHidden();
  held.release();
  await expect(page.getByText('Received as ordered').first()).toBeVisible();
  await expect(receive).toBeHidden();

  await page.getByRole('button', { name: 'More' }).click();
  await page.getByRole('menuitem', { name: 'Order these again' }).click();
  // All four lines of the order are copied, not just the last part received, and the new order can
  // be saved at once.
  await expect(page.getByText('Lines · 4')).toBeVisible();
  await expect(page.getByLabel('Quantity of Eggs, free-range')).toHaveValue('60');
  await expect(page.getByRole('button', { name: 'Save draft' })).toBeEnabled();
});

test('the chef learns at home of an approved order that is his to send, until it is sent', async ({ openDemo }) => {
  // Without a company the app opens on the view over all companies, where the notice is expected.
  const { app } = await openDemo({ as: 'chef', company: null });
  const { page } = app;
  const waits = page.getByText('1 order waits for you');
  await expect(waits).toBeVisible();
  await press(page.locator('#tc-main'), 'Aurelia Yachting Ltd');
  await press(page, 'Open: 1 approved order to send');
  await press(page, 'Share…');
  await page.getByRole('dialog').getByRole('button', { name: 'Mark as sent…' }).click();
  await page.getByLabel('How', { exact: true }).selectOption('Phone');
  await press(page, 'Mark as sent');
  await told(page, /is marked as sent$/);
  await press(page, 'All companies');
  // This line shows that the overview is drawn again. Without waiting for it, the notice could
  // count as hidden only because the page was not there yet.
  await expect(page.getByText('Your role does not include bank balances.')).toBeVisible();
  await expect(waits).toBeHidden();
});

test('without a connection an order is written here, and counted as waiting', async ({ openDemo }) => {
  const { app } = await openDemo({ as: 'chef', tab: 'provisioning' });
  const { page } = app;
  await provisioningDrawn(app);
  // The page's network and the app's own connection are cut separately, and both have to be
  // restored below.
  await app.page.context().setOffline(true);
  app.setUnplugged(true);
  await expect(page.getByText('Offline.')).toBeVisible();
  await page.getByRole('button', { name: 'New order' }).click();
  // A look elsewhere loses nothing of it.
  const lookElsewhere = async () => {
    await lookAtRecords(page, 'Provisioning');
    await page.getByRole('button', { name: 'New order' }).click();
  };
  await page.getByLabel('Supplier', { exact: true }).selectOption(MARKET);
  await lookElsewhere();
  await page.getByRole('radio', { name: 'Free text' }).click();
  await page.getByLabel('What to order').fill('Ice');
  await page.keyboard.press('Enter');
  await lookElsewhere();
  const ice = page.getByRole('cell', { name: 'Ice', exact: true });
  await expect(ice).toBeVisible();
  // Nor does what the stock suggests take its place unasked.
  await page.getByRole('tab', { name: 'Stock' }).click();
  // The stock offers to begin an order of its own. With one unfinished, the app has to ask first,
  // and going on keeps the ice.
  await page.getByRole('button', { name: /to reorder$/ }).click();
  await page.getByRole('button', { name: 'Go on with it' }).click();
  await expect(ice).toBeVisible();
  await page.getByRole('button', { name: 'Save draft' }).click();
  // The saved order is counted as a waiting change until the connection is back. Both notices then
  // go away without anything being pressed.
  await expect(page.getByText('1 change not yet synced is included')).toBeVisible();
  app.setUnplugged(false);
  await app.page.context().setOffline(false);
  await expect(page.getByText('Offline.')).toBeHidden();
  await expect(page.getByText('1 change not yet synced is included')).toBeHidden();

  const change = page.getByRole('button', { name: 'Edit…' });
  await change.click();
  await page.getByLabel('Quantity of Ice').fill('7');
  await lookAtRecords(page, 'Provisioning');
  // Found by its missing number and single line. The quantity of 7 was never saved, so seeing it
  // again shows that changes to a stored draft are kept as well.
  await page.getByRole('button', { name: /^Not numbered yet · .* 1 line/ }).click();
  await change.click();
  await expect(page.getByLabel('Quantity of Ice')).toHaveValue('7');

  // Nor is it lost when the app is quit.
  await page.getByRole('tab', { name: 'Orders' }).click();
  await page.getByRole('button', { name: 'New order' }).click();
  // The order that was open before stays on screen until then.
  await expect(page.getByText('a new order of your own')).toBeVisible();
  await page.getByLabel('Supplier', { exact: true }).selectOption(MARKET);
  await page.getByRole('radio', { name: 'Free text' }).click();
  await page.getByLabel('What to order').fill('Salt');
  await page.keyboard.press('Enter');
  await page.getByLabel('Quantity of Salt').fill('12');
  // Quitting comes straight after the last input, with no save. From here on the page is taken
  // from app anew, because the one held in page belongs to the app before the restart.
  await app.restart();
  await openProvisioning(app);
  await app.page.getByRole('button', { name: 'New order' }).click();
  await expect(app.page.getByLabel('Quantity of Salt')).toHaveValue('12');
  // The chosen option is compared by its text, as the value of the field need not be the
  // supplier's name.
  await expect(app.page.getByLabel('Supplier', { exact: true }).locator(':checked')).toHaveText(MARKET);
});
