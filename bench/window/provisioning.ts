/** Provisioning's screens on a yacht with years of orders. */
import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import Database from 'better-sqlite3';
import { localDay } from '#shared/days';
import type { AppWindow } from '#testing/window/app';
import { companyId, openTab, shellBooted } from '#testing/window/demo';
import { provisioningDrawn } from '#testing/window/provisioning';
import { timeOnce } from '../frame/measure';
import { timeClick, timeTab } from './screens';

const ORDERS = 2000;
const ITEMS = 3000;

/** Repeats the demo's orders under new numbers. Works on the folder of an app that is not running. */
function repeatOrders({ userData }: AppWindow): void {
  const database = new Database(join(userData, 'quendrill.db'));
  const rows = database.prepare<[], { body: string }>('SELECT * FROM prov_orders WHERE deleted_at IS NULL').all();
  const add = database.prepare(
    `INSERT INTO prov_orders (qzid, managed_client_id, number, state, dept, rev, body)
     VALUES (@qzid, @managed_client_id, @number, @state, @dept, 1, @body)`,
  );
  const repeat = database.transaction(() => {
    for (let index = rows.length; index < ORDERS; index++) {
      const row = rows[index % rows.length];
      const number = `AUR-OLD-${index}`;
      add.run({
        ...row,
        qzid: `qz:prov:${randomUUID()}`,
        number,
        body: JSON.stringify({ ...JSON.parse(row?.body ?? ''), number }),
      });
    }
  });
  repeat();
  repeatItems(database);
  database.close();
}

/** Repeats the catalogue. The new items have never been counted. */
function repeatItems(database: Database.Database): void {
  const rows = database.prepare<[], { body: string }>('SELECT * FROM prov_items WHERE deleted_at IS NULL').all();
  const add = database.prepare(
    'INSERT INTO prov_items (qzid, managed_client_id, rev, body) VALUES (@qzid, @managed_client_id, 1, @body)',
  );
  const repeat = database.transaction(() => {
    for (let index = rows.length; index < ITEMS; index++) {
      add.run({ ...rows[index % rows.length], qzid: `qz:prov:${randomUUID()}` });
    }
  });
  repeat();
}

/** The core shares what it has read until something changes, and each floor must read it afresh. */
async function timeReads(app: AppWindow, mcId: number, read: () => Promise<unknown>): Promise<number> {
  const day = localDay();
  await openTab(app, { company: null });
  await app.bridge.b0250SavePeriod(mcId, null, { kind: 'crew_only', starts_on: day, ends_on: day });
  return timeOnce(read);
}

/** The floors are what the views read, asked for directly. */
export async function measureProvisioning(app: AppWindow) {
  repeatOrders(app);
  await app.start();
  await shellBooted(app);
  const { bridge, page } = app;
  const mcId = await companyId(app, 'aurelia');
  const home = await timeTab(app, 'Provisioning', '.p6-tiles');
  await provisioningDrawn(app);
  const orders = await timeClick(page.getByRole('tab', { name: 'Orders' }), '.p6-orders tbody tr');
  await page.getByRole('tab', { name: 'Stock' }).click();
  await provisioningDrawn(app);
  const stock = await timeClick(page.getByRole('button', { name: /^All items/ }), '.p6-items tbody tr:nth-child(400)');
  const readStock = () =>
    Promise.all([bridge.provItems(mcId), bridge.provStock(mcId), bridge.provSuggest(mcId), bridge.provSuppliers(mcId)]);
  const readOrders = () => bridge.provOrders(mcId, { group: 'all' });
  const homeReads = await timeReads(app, mcId, async () => {
    await bridge.provState(mcId);
    await bridge.provHome(mcId, null);
    await readOrders();
  });
  const orderReads = await timeOnce(readOrders);
  return { home, orders, stock, homeReads, orderReads, stockReads: await timeOnce(readStock) };
}
