/** The sync passphrases of the older keys, and the earlier ones that may still hold a company's locators. */

import { assertLegacyKeys, legacyKeysAllowed } from '#core/identity/one-sign-in';
import { dec, enc, getLanternwickPassphrase, readConfig, writeConfig } from '#core/network/passphrases';
import { formerPassphrase } from '#core/payments/directory/older-keys';
import { markKeyringDirtyLazy } from '#core/sharing/changed';
import { entityMcIds } from '#core/store/companies';
import { transaction } from '#core/store/db';
import * as managed from '#core/store/managed-clients';
import { settingKeys, textSetting } from '#core/store/settings';
import { unique } from '#shared/collections';
import { forgetPublishedDocuments } from '../owner-view/publish/state';
import { rejectUndecided } from '../owner-view/uploads/rows';

/** The first that any of the company's banks has, the primary one's before the others. */
export function companyPassphrase(mcId: number): string {
  return entityMcIds(mcId).map(getLanternwickPassphrase).find(Boolean) ?? '';
}

/** An empty passphrase removes the stored one. */
export function setLanternwickPassphrase(mcId: number, passphrase: string): void {
  if (passphrase) assertLegacyKeys('sync passphrase');
  const config = readConfig();
  const previous = dec(config.passphrases[mcId]);
  if (passphrase) config.passphrases[mcId] = enc(passphrase);
  else delete config.passphrases[mcId];

  const isReplaced = passphrase !== '' && passphrase !== previous;
  if (isReplaced && previous) config.rotations[mcId] = enc(previous);
  transaction(() => {
    if (isReplaced) {
      forgetPublishedDocuments(mcId);
      rejectUndecided(mcId, 'orphaned by passphrase change');
    }
    writeConfig(config);
  });
  if (passphrase !== previous) markKeyringDirtyLazy('passphrase');
}

/** Empty when none is staged. */
export function stagedRotation(mcId: number): string {
  return dec(readConfig().rotations[mcId]);
}

/** Stages the passphrase exactly as given; null ends the rotation. */
export function setRotation(mcId: number, previous: string | null): void {
  const config = readConfig();
  if (previous === null) delete config.rotations[mcId];
  else config.rotations[mcId] = enc(previous);
  writeConfig(config);
}

/** Stages an earlier passphrase that a person typed. */
export function stageLanternwickRotation(mcId: number, previous: string): void {
  if (previous.trim() && legacyKeysAllowed()) setRotation(mcId, previous.trim());
}

/** The other passphrases on this Mac, the likeliest first: a removed account may be an earlier copy of this one. */
export function rotationCandidates(mcId: number): string[] {
  if (!legacyKeysAllowed()) return [];
  const { passphrases } = readConfig();
  const ids = Object.keys(passphrases).map(Number);
  const kept = [...ids.filter((id) => !managed.get(id)), ...ids].map((id) => dec(passphrases[id]));
  const current = dec(passphrases[mcId]);
  return unique([formerPassphrase(mcId) ?? '', ...kept]).filter((each) => each && each !== current);
}

/** Answers whether there was anything to remove. The endpoint stays. */
export function wipeLegacyPublishSecrets(): boolean {
  const { endpoint, token, passphrases, rotations } = readConfig();
  const holdsSecrets = token !== '' || Object.keys({ ...passphrases, ...rotations }).length > 0;
  if (holdsSecrets) writeConfig({ endpoint, token: '', enc: false, passphrases: {}, rotations: {} });
  const formerKeys = settingKeys('paydir_last_pass:');
  for (const key of formerKeys) textSetting(key).clear();
  return holdsSecrets || formerKeys.length > 0;
}
