/*
 * These tests check how managed clients are stored, updated and removed, using a core that is
 * started before each test. They write through `managed` and `remove`, then look at what is left
 * in rows, settings and files. For removal, `furnish` leaves a trace of a bank in several places
 * and `tracesOf` reads the same places back as booleans, so one list tells whether everything went
 * or everything stayed.
 */
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, describe, expect, test } from 'vitest';
import { writeFileAtomic } from '#core/base/files';
import { MAKER_PORTAL_URL, PARTNER_PORTAL_URL } from '#shared/addresses';
import { type OfflineCore, startOfflineCore } from '#testing/core';
import { addBank, COMPANY_UID, column, insertRow } from '#testing/fixtures/store';
import { sql } from './db';
import * as managed from './managed-clients';
import { remove } from './remove-client';
import { loadConnectorSecrets, saveConnectorSecrets } from './secret-files';
import { textSetting } from './settings';

let core: OfflineCore;
beforeEach(async () => {
  core = await startOfflineCore();
});

test('adding tidies the fields and refuses blank ones', () => {
  const input = { label: ' Aurora ', crm_email: ' a@b.example ', vat_country: ' mt ', legal_name: ' ' };
  // The blank legal name is trimmed to empty text and stored as null. The partition ends in a
  // random number below 1,000,000 without padding, hence one to six digits.
  expect(managed.add(input)).toMatchObject({
    label: 'Aurora',
    crm_email: 'a@b.example',
    vat_country: 'MT',
    legal_name: null,
    bank_partition: expect.stringMatching(/^persist:bank-\d+-\d{1,6}$/),
  });
  expect(() => managed.add({ ...input, label: ' ' })).toThrow('Label is required');
  expect(() => managed.add({ ...input, crm_email: ' ' })).toThrow('CRM email is required');
});

// "two words" has no valid shape, so it becomes `tolvik`, which keeps the given address, trimmed.
// `corvane` has a fixed address, which wins over the given one.
test.each([
  [' Wise ', null, 'wise', MAKER_PORTAL_URL],
  ['future_bank', 'https://own.example', 'future_bank', 'https://own.example'],
  ['two words', ' https://own.example ', 'tolvik', 'https://own.example'],
  ['corvane', 'https://own.example', 'corvane', PARTNER_PORTAL_URL],
])('a bank of kind "%s" at %s is stored as %s at %s', (kind, url, bank_kind, bank_url) => {
  expect(managed.get(addBank('A', { bank_kind: kind, bank_url: url }))).toMatchObject({ bank_kind, bank_url });
});

test('an update keeps absent and null fields and blanks empty ones', () => {
  const id = addBank('A', { bank_kind: 'corvane', legal_name: 'A Ltd', vat_number: 'MT1', vat_country: 'MT' });
  // The update runs `coalesce(?, field)`, so null keeps "MT1" while empty text replaces "A Ltd".
  // An empty kind is turned into null first, and the address then follows the stored kind,
  // `corvane`, not the patch.
  const patch = { legal_name: '', vat_number: null, bank_kind: '', bank_url: 'https://elsewhere.example' };
  expect(managed.update(id, patch)).toMatchObject({
    label: 'A',
    legal_name: '',
    vat_number: 'MT1',
    vat_country: 'MT',
    bank_kind: 'corvane',
    bank_url: PARTNER_PORTAL_URL,
  });
  expect(() => managed.update(99, {})).toThrow('Unknown managed client');
});

test('a session is stored encrypted, and one that cannot be read counts as none', () => {
  const id = addBank();
  const file = join(core.userData, 'sessions', `${id}.bin`);
  managed.setSession(id, { cookie: 'precious' });
  expect(managed.getSession(id)).toEqual({ cookie: 'precious' });
  // A read made before the session was saved notes the id as having none. `setSession` must drop
  // that note, or this would stay false.
  expect(managed.get(id)?.crm_logged_in).toBe(true);
  // Decoded first, because base64 alone would already hide the word.
  expect(Buffer.from(readFileSync(file, 'utf8'), 'base64').includes('precious')).toBe(false);
  writeFileSync(file, 'damaged');
  expect(managed.get(id)?.crm_logged_in).toBe(false);
});

describe('removing', () => {
  // `netsync` and `link` are in the exported lists of prefixes and scopes; the other two are in
  // neither, and must go all the same.
  const keysOf = (id: number) => [`netsync:${id}`, `bank-lease:${id}`, `machine_restore_person:${id}`, `link:${id}:x`];

  function furnish(id: number): void {
    // Moves the new row to the wanted id before other rows refer to it.
    sql('UPDATE managed_clients SET id = ? WHERE id = ?').run(id, addBank());
    insertRow('bank_transactions', { managed_client_id: id, transfer_id: 't' });
    insertRow('table_of_a_later_release', { managed_client_id: id });
    for (const key of keysOf(id)) textSetting(key).set('1');
    writeFileAtomic(managed.clientFolder(id, 'invoices', 'a.pdf'), 'pdf');
    managed.setSession(id, {});
    saveConnectorSecrets(id, {});
  }

  function tracesOf(id: number): boolean[] {
    return [
      managed.get(id) !== null,
      column('SELECT 1 FROM bank_transactions WHERE managed_client_id = ?', id).length > 0,
      column('SELECT 1 FROM table_of_a_later_release WHERE managed_client_id = ?', id).length > 0,
      ...keysOf(id).map((key) => textSetting(key).get() !== null),
      existsSync(managed.clientFolder(id)),
      managed.getSession(id) !== null,
      loadConnectorSecrets(id) !== null,
    ];
  }

  test("12 deletes its rows, keys, secrets and folder, and none of 120's", () => {
    // Must exist before `furnish` inserts into it. Its `managed_client_id` column is what marks it
    // as a table of a client's rows.
    sql('CREATE TABLE table_of_a_later_release (managed_client_id INTEGER)').run();
    // "netsync:12" is also the start of "netsync:120", so a removal that matched by bare prefix
    // would take the other bank's keys.
    furnish(12);
    furnish(120);
    remove(12);
    expect(tracesOf(12)).not.toContain(true);
    expect(tracesOf(120)).not.toContain(false);
  });

  test("leaves the company's roles and unsent card edits to its next bank", () => {
    const [first, next] = [addBank(), addBank()];
    const owned = { company_uid: COMPANY_UID, managed_client_id: first };
    insertRow('account_access', { ...owned, person_uid: 'anna', via: 'member', state: 'active' });
    insertRow('company_card_edits', { ...owned, ops: '[]' });
    // `UNION ALL` keeps equal ids, so each table shows up with its own entry.
    const banks = () =>
      column('SELECT managed_client_id FROM account_access UNION ALL SELECT managed_client_id FROM company_card_edits');
    remove(first);
    expect(banks()).toEqual([next, next]);
    remove(next);
    expect(banks()).toEqual([]);
  });

  test('keeps an own transfer until both of its sides are gone', () => {
    const [payer, payee] = [addBank(), addBank()];
    const pair = { kind: 'own-bank', out_mc: payer, out_transfer_id: 'a', in_mc: payee, in_transfer_id: 'b' };
    insertRow('internal_transfers', pair);
    const pairs = () => sql('SELECT * FROM internal_transfers').all();
    remove(payer);
    // Only the removed side is blanked; the payee's side still needs the row.
    expect(pairs()).toMatchObject([{ ...pair, out_mc: null, out_transfer_id: null }]);
    remove(payee);
    expect(pairs()).toEqual([]);
  });

  test('never frees an id for another bank or document', () => {
    const bank = addBank();
    const document = insertRow('parsed_invoices', { managed_client_id: bank });
    remove(bank);
    // The highest id dealt is kept in `sqlite_sequence` and outlives the row: after bank 5 is
    // removed, the next gets at least 6.
    expect(addBank()).toBeGreaterThan(bank);
    // `bank + 1` is the bank just added. Without a lasting counter SQLite would deal the highest
    // remaining id plus one, and a deleted document's id could return.
    expect(insertRow('parsed_invoices', { managed_client_id: bank + 1 })).toBeGreaterThan(document);
  });
});
