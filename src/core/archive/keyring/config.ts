/** The keyring's file. It is read again for every operation. */
import { OWNER_ONLY, readJsonFile, userDataPath, writeFileAtomic } from '#core/base/files';
import { encryptionAvailable } from '#core/identity/sealed-files';
import { decryptOrEmpty, encryptText } from '#core/store/secret-files';
import { list, numberOr, record, textOrNull } from '#shared/values';

const CONFIG_FILE = 'operator-keyring.json';

/** A passphrase under the keychain's encryption. */
interface Slot {
  /**
   * Tells the form of d. parseSlot turns a slot with another tag into null, as if none were
   * stored.
   */
  v: 'enc';
  d: string;
}

export interface OperatorKeyringConfig {
  enabled: boolean;
  keyringId: string | null;
  createdAt: string | null;
  master: Slot | null;
  /** Earlier master passphrases, newest first. */
  previous: Slot[];
  /** The published keyring is still claimed under the previous master passphrase. */
  rotationPending: boolean;
  lastPublishedAt: string | null;
  lastAttemptAt: string | null;
  lastError: string | null;
  /**
   * Null makes the next publish count as changed, which is how a new passphrase or a wipe forces a
   * fresh upload.
   */
  lastFingerprint: string | null;
  /**
   * The number of accounts in the last successful publish. An unforced publish compares with it
   * before it would replace a filled keyring with an empty one.
   */
  lastAccounts: number;
}

function parseSlot(stored: unknown): Slot | null {
  const { v, d } = record(stored);
  return v === 'enc' && typeof d === 'string' ? { v, d } : null;
}

/**
 * Checks each field by itself, so one malformed value falls back to its default and the others
 * survive. For example, enabled: "yes" reads as false, and a bad entry in previous is dropped
 * while its neighbours keep their order.
 */
export function readConfig(): OperatorKeyringConfig {
  const stored = record(readJsonFile(userDataPath(CONFIG_FILE)));
  return {
    enabled: stored.enabled === true,
    keyringId: textOrNull(stored.keyringId),
    createdAt: textOrNull(stored.createdAt),
    master: parseSlot(stored.master),
    previous: list(stored.previous).flatMap((slot) => parseSlot(slot) ?? []),
    rotationPending: stored.rotationPending === true,
    lastPublishedAt: textOrNull(stored.lastPublishedAt),
    lastAttemptAt: textOrNull(stored.lastAttemptAt),
    lastError: textOrNull(stored.lastError),
    lastFingerprint: textOrNull(stored.lastFingerprint),
    lastAccounts: numberOr(stored.lastAccounts, 0),
  };
}

/**
 * Merges the patch into what the file holds now, so callers name only the fields they change. To
 * clear a field, pass null; leaving it out keeps the old value.
 */
export function updateConfig(patch: Partial<OperatorKeyringConfig>): void {
  writeFileAtomic(userDataPath(CONFIG_FILE), JSON.stringify({ ...readConfig(), ...patch }, null, 2), OWNER_ONLY);
}

/**
 * Throws before anything is written, so a caller that seals inside its patch leaves the stored
 * config unchanged.
 */
export function sealSlot(passphrase: string): Slot {
  if (!encryptionAvailable()) {
    throw new Error(
      'Secure storage (macOS Keychain) is unavailable; refusing to save the master passphrase in plaintext.',
    );
  }
  return { v: 'enc', d: encryptText(passphrase) };
}

/** Empty when there is no slot, or it does not open. */
export function openSlot(slot: Slot | null): string {
  return slot ? decryptOrEmpty(slot.d) : '';
}
