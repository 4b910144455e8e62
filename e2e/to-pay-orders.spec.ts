/*
 * Follows one order through an otherwise empty demo window: its supplier's bill arrives above the
 * approved amount, is linked by hand, and the order is then cancelled while that bill is open. The
 * plan, the order and the bill go into the sandbox first, and a sync brings them into the window
 * before the page is read. Until the link is made the order stays under Expected; after it, the
 * bill's aside tells what becomes of the order.
 */
import { expect } from '@playwright/test';
import { invoicePdf } from '#sandbox/model/samples';
import { BUYERS, SUPPLIERS } from '#sandbox/model/samples/parties';
import { nowIso } from '#shared/clock';
import { dayParts, localDay } from '#shared/days';
import { logForAurelia, logPlan } from '#testing/fixtures/budget';
import { orderBody } from '#testing/fixtures/order-rows';
import { AURELIA } from '#testing/sync-log';
import { test } from '#testing/window';
import { press } from '#testing/window/controls';
import { openTab } from '#testing/window/demo';
import { openBill, toClassicBoard } from '#testing/window/to-pay';

test('an order is expected in To Pay until a bill is linked to it', async ({ openDemo }) => {
  const { app, mcId } = await openDemo({ empty: true });
  const { page, sandbox, bridge } = app;
  const vendor = { ...SUPPLIERS.chandler, name: 'Gozo Rope Works Ltd' };
  const date = localDay();
  logPlan(sandbox, { O07: { name: 'Deck stores', annual_minor: 10_000_000 } }, { fiscal_year: dayParts(date).year });
  const placed = { number: 'AUR-DEK-0001', dept: 'deck', supplier_name: vendor.name, approvals: [{ at: nowIso() }] };
  // The order's amount is in minor units, 100_000 for €1,000.00, while the bill's total of 1100
  // below is in whole euros. The bill is therefore €100.00 above the order and over the €50.00
  // limit.
  logForAurelia(sandbox, 'prov.order', 'qz:prov:ropes', orderBody(100_000, placed));
  const pdf = await invoicePdf({ vendor, buyer: BUYERS.aurelia, number: 'KM-7002', total: 1100, date });
  sandbox.network.bills.receive(AURELIA, 'ropes.pdf', pdf, { channel: 'upload' });
  await bridge.provState(mcId);
  await bridge.syncLogNow(null);
  await openTab(app, { tab: 'topay' });
  await toClassicBoard(page);

  const expectedTab = page.getByRole('tab', { name: /^Expected/ });
  await expectedTab.click();
  const awaited = page.getByText('its bill to come · committed on Deck stores');
  await expect(awaited).toBeVisible();
  await page.getByRole('tab').first().click();

  const aside = await openBill(page, 'KM-7002');
  await expect(aside).toContainText('Above its order by €100.00 (limit €50.00) · needs approving again');
  await aside.getByRole('button', { name: 'Link to AUR-DEK-0001' }).click();
  await expect(aside).toContainText(/From AUR.DEK.0001 · €1,000.00 approved/);
  await expectedTab.click();
  // The looser text waits for the list to be drawn, so the hidden check after it cannot pass on a
  // page that is still switching tabs.
  await expect(page.getByText('its bill to come').first()).toBeVisible();
  await expect(awaited).toBeHidden();

  // Somebody on board calls the order off while its bill is open here.
  await press(page, '‹ To Pay');
  await openBill(page, 'KM-7002');
  await expect(aside).toContainText('Exact link');
  // Logged under the same key as before, so this changes the order already linked instead of
  // adding a second one.
  logForAurelia(sandbox, 'prov.order', 'qz:prov:ropes', orderBody(100_000, { ...placed, state: 'cancelled' }));
  await bridge.syncLogNow(null);
  await expect(aside).toContainText('Its order AUR-DEK-0001 was cancelled');
});
