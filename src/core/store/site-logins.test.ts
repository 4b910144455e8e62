/*
 * Checks saved logins together with the secret files behind them, since each login is split
 * between `accounts.json` and a password file named by its id. The tests cover who sees which
 * login, which ids may reach a secret, and what remains on disk when a password or the list itself
 * cannot be handled.
 */
import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { startOfflineCore } from '#testing/core';
import { getApiKey, setApiKey } from './secret-files';
import { addAccount, deleteAccount, getPassword, listAccounts, setCredential } from './site-logins';

/**
 * Without a password no secret file is written, which is what makes `hasSecret` false.
 */
function addLogin(label: string, mcId: number | null, password?: string) {
  return addAccount({ managed_client_id: mcId, label, username: 'ann', url: 'https://port.example', password });
}

test('a company sees its own logins and the common ones, and a password goes with its login', async () => {
  const core = await startOfflineCore();
  const own = addLogin(' Marina ', 1, 'hunter2');
  addLogin('Customs', null);
  addLogin('Agent', 2);
  // The login of company 2 is missing here, and the label has lost the spaces it was added with.
  expect(listAccounts(1)).toMatchObject([
    { label: 'Marina', hasSecret: true },
    { label: 'Customs', hasSecret: false },
  ]);
  expect(getPassword(own.id)).toBe('hunter2');
  expect(readFileSync(join(core.userData, 'accounts.json'), 'utf8')).not.toContain('hunter2');

  deleteAccount(own.id);
  expect(listAccounts(null).map((login) => login.label)).toEqual(['Customs', 'Agent']);
  expect(readdirSync(join(core.userData, 'secrets'))).toEqual([]);
});

// The first id would name the API key's own file if it were used directly. The second holds
// slashes, which `secretPath` answers by throwing. Neither is in the list of logins, so both stop
// at that check.
test.each(['apikey-claude', '../secrets/apikey-claude'])('the id %s reaches no API key', async (id) => {
  await startOfflineCore();
  setApiKey('claude', 'key');
  expect(getPassword(id)).toBeNull();
  expect(() => setCredential(id, 'other')).toThrow('Unknown account');
  deleteAccount(id);
  expect(getApiKey('claude')).toBe('key');
});

test('without a keychain the login is kept and its password refused', async () => {
  const core = await startOfflineCore();
  core.host.machine.hasKeychain = false;
  // The list is saved before the password is stored, so the error arrives when the login is
  // already there.
  expect(() => addLogin('Marina', 1, 'hunter2')).toThrow('refusing to save passwords in plaintext');
  expect(listAccounts(1)).toMatchObject([{ label: 'Marina', hasSecret: false }]);
});

test('a damaged list is kept aside, not overwritten', async () => {
  const core = await startOfflineCore();
  // JSON cut off in the middle reads as an empty list, so the login added next is the only one
  // listed.
  writeFileSync(join(core.userData, 'accounts.json'), '[{"label": "Mar');
  addLogin('Customs', null);
  expect(listAccounts(null)).toHaveLength(1);
  expect(readFileSync(join(core.userData, `accounts.json.damaged-${core.clock.now()}`), 'utf8')).toBe(
    '[{"label": "Mar',
  );
});
