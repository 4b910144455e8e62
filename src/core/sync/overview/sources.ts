/** What the overview takes from the network sync pass, the log and the vault. */

import { syncLogEnabled } from '#core/network/registry';
import { vaultStatus } from '#core/network/vault/state';
import { cursorOf, isBroken, isSound } from '#core/sharing/cursors';
import { memory } from '#core/sharing/memory';
import { refusedCount } from '#core/sharing/outbox/refused';
import { orElse } from '#core/store/guarded';
import { isOfDisk } from '#shared/errors';
import { plural } from '#shared/text';
import { plainReason } from '../pass/outcome';
import type { PushStatus } from '../pass/status';
import { refusedCompanies } from '../push';
import type { VaultLine } from './record';

/** Why the company's log is not read or written. A pause and a denial leave no error, and the next pull clears a refusal's. */
export function companyProblem(uid: string): string | null {
  const cursor = cursorOf(uid);
  const { last_error, paused, denied } = cursor;
  if (isBroken(cursor)) return 'your team’s changes can’t be verified, so contact Tolvik';
  if (last_error !== null) return last_error;
  if (paused !== null) return 'this company waits for your authenticator code';
  if (denied !== null) return 'you may not read this company’s changes';
  return refusedCompanies().includes(uid) ? 'this company’s changes were refused — kept here' : null;
}

/** Why the company's changes are not reaching its team, or the team's this Mac; or null. */
export function shareWords({ needsUpdate, problem, lastError }: PushStatus, uid: string | null): string | null {
  if (needsUpdate) return 'Update required — sync waits for the update';
  const ofLog = memory().lastError;
  if (isOfDisk(ofLog)) return ofLog;
  if (problem?.words) return problem.words;
  const reason = lastError ? plainReason(lastError) : uid && syncLogEnabled() && (companyProblem(uid) ?? refused(uid));
  return reason ? `Sync problem — ${reason}` : null;
}

/** They wait for the person, so nothing is sharing them. */
function refused(uid: string): string | null {
  const count = refusedCount(uid);
  return count > 0 ? `${plural(count, 'change')} not accepted, and kept here` : null;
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
