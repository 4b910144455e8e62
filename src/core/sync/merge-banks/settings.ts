/** Carries the dropped client's settings over to the kept one. */

import { ACCOUNT_SETTING_PREFIXES, ACCOUNT_SETTING_SCOPES } from '#core/store/managed-clients';
import { settingKeys, textSetting } from '#core/store/settings';
import { unique } from '#shared/collections';
import { BANK_SETTINGS } from '#shared/managed-client';
import { type Merge, setAside } from './rows';

/** These only note how far some work has come, and are not worth setting aside. */
const BOOKKEEPING_SETTINGS = [
  'netsync',
  'machine_restore',
  'machine_restore_person',
  'paydir_last_pass',
  'paydir_published',
  'internal_sweep',
  'card_fx_sweep',
];

/** Removes the one key, and gives its value to the other unless that has one. Answers both values when they differ. */
function carryOver(fromKey: string, toKey: string): { dropped: string; kept: string } | null {
  const dropped = textSetting(fromKey).get();
  const kept = textSetting(toKey).get();
  textSetting(fromKey).clear();
  if (dropped === null || dropped === kept) return null;
  if (kept !== null) return { dropped, kept };
  textSetting(toKey).set(dropped);
  return null;
}

function mergeSetting(merge: Merge, name: string): void {
  const keptKey = `${name}:${merge.keep}`;
  const droppedKey = `${name}:${merge.drop}`;
  const clash = carryOver(droppedKey, keptKey);
  if (!clash) return;
  if (merge.dropIsCanonical && BANK_SETTINGS.includes(name)) {
    const values = { key: keptKey, value: clash.kept };
    setAside(merge, 'settings', { values }, 'the bank’s copy the vault knows was kept');
    textSetting(keptKey).set(clash.dropped);
  } else if (!BOOKKEEPING_SETTINGS.includes(name)) {
    setAside(merge, 'settings', { values: { key: droppedKey, value: clash.dropped } }, 'the kept account had its own');
  }
}

export function restartNetworkSync(mcId: number): void {
  textSetting(`netsync:${mcId}`).clear();
}

export function mergeSettings(merge: Merge): void {
  for (const name of unique([...ACCOUNT_SETTING_PREFIXES, ...BANK_SETTINGS, ...BOOKKEEPING_SETTINGS])) {
    mergeSetting(merge, name);
  }
  for (const scope of ACCOUNT_SETTING_SCOPES) {
    const prefix = `${scope}:${merge.drop}:`;
    for (const key of settingKeys(prefix)) carryOver(key, `${scope}:${merge.keep}:${key.slice(prefix.length)}`);
  }
  restartNetworkSync(merge.keep);
}
