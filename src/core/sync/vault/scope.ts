/** How much of a company's vault this device has merged. A person's areas and a device's banks can grow and shrink. */

import type { ManifestPart } from '#core/network/vault/manifest';
import { mergedParts, saveState, stateOf } from '#core/network/vault/state';
import { syncState } from '#core/sharing/state';
import { sql, uncounted } from '#core/store/db';
import { parseJson, recordOrNull, texts } from '#shared/values';
import { parsePartName } from './parts';

export interface MergedScope {
  areas: string[];
  /** Connection uids, and the empty text for what belongs to the whole company. */
  banks: string[];
}

const COMPANY_TABLES = [
  'vault_state',
  'vault_shadow',
  'vault_sent',
  'vault_foreign',
  'vault_file_queue',
  'shared_merchants',
];

function scopeState(uid: string) {
  return syncState(`vault:scope:${uid}`);
}

export function mergedScope(uid: string): MergedScope | null {
  const stored = recordOrNull(parseJson(scopeState(uid).get()));
  return stored && { areas: texts(stored.areas), banks: texts(stored.banks) };
}

export function saveMergedScope(uid: string, scope: MergedScope): void {
  uncounted(() => scopeState(uid).set(JSON.stringify(scope)));
}

/** The value of `merged_parts`. */
export function partDigests(parts: readonly Pick<ManifestPart, 'name' | 'sha256'>[]): string {
  return JSON.stringify(Object.fromEntries(parts.map(({ name, sha256 }) => [name, sha256])));
}

/**
 * For a company that leaves this device. Were its shadow to stay, its rows would count as deleted here when it comes
 * back, and the next push would delete them everywhere.
 */
export function forgetCompanyVault(uid: string): void {
  for (const table of COMPANY_TABLES) sql(`DELETE FROM ${table} WHERE company_uid = ?`).run(uid);
  scopeState(uid).clear();
}

/** The same for one bank. The primary takes the rows of the whole company with it. */
export function forgetBankInVault(uid: string, connectionUid: string | null, wasPrimary: boolean): void {
  const gone = [...(connectionUid ? [connectionUid] : []), ...(wasPrimary ? [''] : [])];
  for (const bank of gone) {
    for (const table of ['vault_shadow', 'vault_sent']) {
      sql(`DELETE FROM ${table} WHERE company_uid = ? AND coalesce(bank, '') = ?`).run(uid, bank);
    }
  }
  if (stateOf(uid).merged_version_id === null) return;
  const staying = [...mergedParts(uid)].filter(([name]) => !gone.includes(parsePartName(name)?.bank ?? ''));
  saveState(uid, { merged_parts: JSON.stringify(Object.fromEntries(staying)) });
  const scope = mergedScope(uid);
  if (scope) saveMergedScope(uid, { ...scope, banks: scope.banks.filter((bank) => !gone.includes(bank)) });
}
