/** The older per-company keys and passphrases, which the person's sign-in has replaced. */

import { wipeLegacyPublishSecrets } from '#core/archive/encrypted-store/passphrases';
import { wipeOperatorKeyring } from '#core/archive/keyring';
import { wipeArchiveToken } from '#core/archive/statements/config';
import { log } from '#core/base/log';
import { wipeDocHostToken } from '#core/documents/hosting/config';
import { wipeIngestKey } from '#core/network/endpoint';
import { textSetting } from '#core/store/settings';
import { nowIso } from '#shared/clock';
import { errorText } from '#shared/errors';
import { retireKeyRows } from './access-rows';
import { NoLegacyKeys } from './errors';
import { currentPersonUid } from './session-store';

export const SIGN_IN_AGAIN = 'Sign in again to share your changes — nothing is lost.';
export const SIGN_IN_TO_SHARE = 'Sign in to Tolvik to share your changes — nothing is lost.';

const OFFLINE_KEY = 'one_signin_offline_at';

export function legacyKeysAllowed(): boolean {
  return process.env.QUENDRILL_LEGACY_KEYS === '1';
}

/** To be called before an older secret is stored. `what` names it: "ingest key". */
export function assertLegacyKeys(what: string): void {
  if (!legacyKeysAllowed()) throw new NoLegacyKeys(what);
}

export function personOnThisMac(): boolean {
  return currentPersonUid() !== null;
}

/** The person chose to go on without signing in. */
export function chooseOfflineRoute(): { offline: true; at: string } {
  const at = nowIso();
  try {
    textSetting(OFFLINE_KEY).set(at);
  } catch (error) {
    log.warn(`[one sign-in] offline choice not kept: ${errorText(error, 120)}`);
  }
  return { offline: true, at };
}

export function offlineRouteChosenAt(): string | null {
  return textSetting(OFFLINE_KEY).get();
}

function forgetOfflineChoice(): boolean {
  if (!personOnThisMac() || offlineRouteChosenAt() === null) return false;
  textSetting(OFFLINE_KEY).clear();
  return true;
}

/** Removes what the sign-in has replaced and answers the names of the steps that found something. */
export function wipeLegacyKeys(): { wiped: string[] } {
  const steps: [name: string, wipe: () => boolean][] = [
    ['lanternwick passphrases', wipeLegacyPublishSecrets],
    ['ingest key', wipeIngestKey],
    ['operator keyring', wipeOperatorKeyring],
    ['archive token', wipeArchiveToken],
    ['document host token', wipeDocHostToken],
    ['company-key access', retireKeyRows],
    ['offline choice', forgetOfflineChoice],
  ];
  const wiped: string[] = [];
  for (const [name, wipe] of steps) {
    try {
      if (wipe()) wiped.push(name);
    } catch (error) {
      log.warn(`[one sign-in] ${name} not wiped: ${errorText(error, 120)}`);
    }
  }
  if (wiped.length > 0) log.info(`[one sign-in] removed from this Mac: ${wiped.join(', ')}`);
  return { wiped };
}
