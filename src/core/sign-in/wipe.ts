/*
 * Runs a fixed list of wipe functions, each from the module that owns what it removes. A step that
 * answers true is counted as having found something, and a step that throws is logged while the
 * rest still run. The names of the steps that found something are logged together and returned.
 */
import { wipeLegacyPublishSecrets } from '#core/archive/encrypted-store/passphrases';
import { wipeOperatorKeyring } from '#core/archive/keyring';
import { wipeArchiveToken } from '#core/archive/statements/config';
import { log } from '#core/base/log';
import { wipeDocHostToken } from '#core/documents/hosting/config';
import { retireKeyRows } from '#core/identity/access-rows';
import { forgetOfflineChoice } from '#core/identity/one-sign-in';
import { wipeIngestKey } from '#core/network/endpoint';
import { errorText } from '#shared/errors';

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
    // The try is inside the loop so that one failing step cannot keep the later ones from running.
    // A failed step is missing from the result just like one that found nothing; the warning in
    // the log is what tells them apart.
    try {
      if (wipe()) wiped.push(name);
    } catch (error) {
      log.warn(`[one sign-in] ${name} not wiped: ${errorText(error, 120)}`);
    }
  }
  if (wiped.length > 0) log.info(`[one sign-in] removed from this Mac: ${wiped.join(', ')}`);
  return { wiped };
}
