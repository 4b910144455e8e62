import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { PARTNER_PORTAL_URL } from '#shared/addresses';
import { DEFAULT_PORTAL_URL } from '#shared/bank-kinds';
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

test('a page chooses a bank’s kind, but neither its address nor whose it is', async () => {
  const { bridge } = core;
  const theirs = { bank_url: 'https://x.example', crm_base_url: 'https://x.example' };
  const input = { label: 'Zenith', crm_email: 'a@aurora.example', ...theirs };
  const { id, ...added } = await bridge.addManagedClient(input);
  expect(added).toMatchObject({ bank_url: DEFAULT_PORTAL_URL, crm_base_url: expect.not.stringContaining('x.example') });

  const patch = { legal_name: 'Zenith Ltd', tolvik_uid: COMPANY_UID, ...theirs };
  const fixed = { tolvik_uid: null, bank_url: DEFAULT_PORTAL_URL, crm_base_url: added.crm_base_url };
  expect(await bridge.updateManagedClient(id, patch)).toMatchObject({ legal_name: 'Zenith Ltd', ...fixed });
  const kinds = [];
  for (const bank_kind of ['corvane', 'wise', 'tolvik'])
    kinds.push(await bridge.updateManagedClient(id, { bank_kind }));
  expect(kinds.map(({ bank_url }) => bank_url)).toEqual([PARTNER_PORTAL_URL, PARTNER_PORTAL_URL, DEFAULT_PORTAL_URL]);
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
