/** What the overview takes from the network sync pass, the log and the vault. */

import { syncLogEnabled } from '#core/network/registry';
import { vaultStatus } from '#core/network/vault/state';
import { cursorOf, isSound } from '#core/sharing/cursors';
import { memory } from '#core/sharing/memory';
import { orElse } from '#core/store/guarded';
import { isOfDisk } from '#shared/errors';
import { plainReason } from '../pass/outcome';
import type { PushStatus } from '../pass/status';
import type { VaultLine } from './record';

/** Why the company's changes are not reaching its team, or the team's this Mac; or null. */
export function shareWords({ needsUpdate, problem, lastError }: PushStatus): string | null {
  if (needsUpdate) return 'Update required — sync waits for the update';
  const ofLog = memory().lastError;
  if (isOfDisk(ofLog)) return ofLog;
  return problem?.words || (lastError ? `Sync problem — ${plainReason(lastError)}` : null);
}

/** When the company's log was last found to be in step. A Mac that only reads has no other sign of that. */
export function logInStepAt(uid: string | null): string | null {
  if (uid === null || !syncLogEnabled()) return null;
  const cursor = cursorOf(uid);
  return isSound(cursor) ? cursor.last_changes_at : null;
}

/** Undefined when the vault's state cannot be read. */
export function vaultLine(mcId: number): VaultLine | undefined {
  return orElse(undefined, () => {
    const { mergedVersionId, mergedAt, pushedAt, checkedAt, lastError, parts } = vaultStatus(mcId);
    return { versionId: mergedVersionId, mergedAt, pushedAt, checkedAt, lastError, parts };
  });
}
