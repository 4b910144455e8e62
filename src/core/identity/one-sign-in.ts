/** The older per-company keys and passphrases, which the person's sign-in has replaced. */

import { log } from '#core/base/log';
import { textSetting } from '#core/store/settings';
import { nowIso } from '#shared/clock';
import { errorText } from '#shared/errors';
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

export function forgetOfflineChoice(): boolean {
  if (!personOnThisMac() || offlineRouteChosenAt() === null) return false;
  textSetting(OFFLINE_KEY).clear();
  return true;
}
