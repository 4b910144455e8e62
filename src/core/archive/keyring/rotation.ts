/** The store takes a write only from the key that first wrote there, or from a new key together with that one. */

import { log } from '#core/base/log';
import type { SigningKey } from '#core/network/keys';
import { SERVICE_NAME } from '#shared/addresses';
import { isSignatureRefusal } from '../encrypted-store';
import { deriveKeyringKey, keyringSigner } from './format';

interface Claim {
  keyringId: string;
  /** The master passphrases before the present one, newest first. */
  earlier: readonly string[];
  rotationPending: boolean;
}

/** Writes until the store accepts the signatures. `write` signs with the present key, and with `oldSigner` if given. */
export async function putKeyring(
  { keyringId, earlier, rotationPending }: Claim,
  write: (oldSigner?: SigningKey) => Promise<void>,
): Promise<void> {
  async function isAccepted(oldMaster: string | undefined): Promise<boolean> {
    try {
      await write(oldMaster ? keyringSigner(deriveKeyringKey(keyringId, oldMaster)) : undefined);
      return true;
    } catch (error) {
      if (isSignatureRefusal(error)) return false;
      throw error;
    }
  }

  const likeliest = rotationPending ? earlier[0] : undefined;
  if (await isAccepted(likeliest)) return;
  for (const oldMaster of earlier) {
    if (oldMaster === likeliest || !(await isAccepted(oldMaster))) continue;
    log.info(`[operatorKeyring] rotated the ${SERVICE_NAME} claim to the current master passphrase`);
    return;
  }
  throw new Error(
    `${SERVICE_NAME} holds this keyring under a different master passphrase (set earlier, or on another Mac). Set that passphrase here once, then the new one, to rotate it.`,
  );
}
