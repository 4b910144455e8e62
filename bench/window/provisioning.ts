/** Provisioning's screens over the large company. */
import { localDay } from '#shared/days';
import type { AppWindow } from '#testing/window/app';
import { openTab } from '#testing/window/demo';
import { provisioningDrawn } from '#testing/window/provisioning';
import { timeOnce } from '../frame/measure';
import { timeClick } from './screens';

/** The core shares what it has read until something changes, and each floor must read it afresh. */
async function timeReads(app: AppWindow, mcId: number, read: () => Promise<unknown>): Promise<number> {
  const day = localDay();
  await openTab(app, { company: null });
  await app.bridge.b0250SavePeriod(mcId, null, { kind: 'crew_only', starts_on: day, ends_on: day });
  return timeOnce(read);
}

/** The floors are what the views read, asked for directly. */
export async function timeProvisioning(app: AppWindow, mcId: number) {
  const { bridge, page } = app;
  await openTab(app, { tab: 'provisioning' });
  await provisioningDrawn(app);
  const orders = await timeClick(page.getByRole('tab', { name: 'Orders' }), '.p6-orders tbody tr');
  await page.getByRole('tab', { name: 'Stock' }).click();
  await provisioningDrawn(app);
  const stock = await timeClick(page.getByRole('button', { name: /^All items/ }), '.p6-items tbody tr:nth-child(400)');
  const readStock = () =>
    Promise.all([bridge.provItems(mcId), bridge.provStock(mcId), bridge.provSuggest(mcId), bridge.provSuppliers(mcId)]);
  const readOrders = () => bridge.provOrders(mcId, { group: 'all' });
  const orderReads = await timeReads(app, mcId, readOrders);
  return { orders, stock, orderReads, stockReads: await timeOnce(readStock) };
}
