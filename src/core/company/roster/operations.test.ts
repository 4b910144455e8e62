import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { type OfflineCore, startOfflineCore } from '#testing/core';
import { COMPANY_UID } from '#testing/fixtures/store';

let core: OfflineCore;
beforeEach(async () => {
  core = await startOfflineCore();
});

test("a page adds, changes and removes banks, and a company's facts reach all of its banks", async () => {
  const { bridge } = core;
  const company = { crm_email: 'office@aurora.example', tolvik_uid: COMPANY_UID };
  const primary = await bridge.addManagedClient({ ...company, label: 'Zenith' });
  const second = await bridge.addManagedClient({ ...company, label: 'aurora', bank_kind: 'wise' });
  await bridge.updateManagedClient(second.id, { label: 'aurora float', vat_country: ' fr ' });
  expect(await bridge.listManagedClients()).toMatchObject([
    { label: 'aurora float', vat_country: 'FR', entity_primary_id: primary.id },
    { label: 'Zenith', vat_country: 'FR', entity_primary_id: primary.id },
  ]);

  await bridge.deleteManagedClient(primary.id);
  expect(await bridge.listManagedClients()).toMatchObject([{ id: second.id, entity_primary_id: second.id }]);
});

test.each(['..', '', '1/../..', 1.5, null])('the id %j removes nothing', async (id) => {
  // @ts-expect-error A page can send anything.
  await expect(core.bridge.deleteManagedClient(id)).rejects.toThrow('Not a valid id');
  expect(existsSync(join(core.userData, 'quendrill.db'))).toBe(true);
});

test('a copied password leaves the clipboard after 30 seconds, unless something else was copied', async () => {
  const { bridge, clock } = core;
  const { clipboard } = core.host;
  const login = { managed_client_id: null, label: 'Port', username: 'anna', url: 'https://port.example' };
  const { id } = await bridge.addAccount(login);
  await clipboard.writeText('mine');
  expect(await bridge.copyPassword(id)).toBe(false);
  expect(await clipboard.readText()).toBe('mine');

  await bridge.setCredential(id, 'hunter2');
  expect(await bridge.copyPassword(id)).toBe(true);
  await clock.advance(29_999);
  expect(await clipboard.readText()).toBe('hunter2');
  await clock.advance(1);
  expect(await clipboard.readText()).toBe('');

  await bridge.copyPassword(id);
  await clipboard.writeText('mine');
  await clock.advance(30_000);
  expect(await clipboard.readText()).toBe('mine');
});
