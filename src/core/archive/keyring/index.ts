/**
 * The older way of sharing with the crew's phones: one encrypted list of every company's passphrase, which a master
 * passphrase opens. It works only while older keys are allowed.
 */

import { randomUUID } from 'node:crypto';
import { emit } from '#bridge/events';
import { perRun } from '#core/base/lifecycle';
import { log } from '#core/base/log';
import { assertLegacyKeys, legacyKeysAllowed } from '#core/identity/one-sign-in';
import { encryptJsonWithKey } from '#core/network/keys';
import { isRemote, publishEndpoint } from '#core/network/passphrases';
import { markKeyringDirtyLazy } from '#core/sharing/changed';
import { SERVICE_NAME } from '#shared/addresses';
import { now, nowIso } from '#shared/clock';
import { DAY_MS } from '#shared/days';
import { errorText } from '#shared/errors';
import { putBlob } from '../encrypted-store';
import { type OperatorKeyringConfig, openSlot, readConfig, sealSlot, updateConfig } from './config';
import {
  buildKeyring,
  deriveKeyringKey,
  keyringAccounts,
  keyringFingerprint,
  keyringLocator,
  keyringSigner,
  normalKeyringId,
  type OperatorKeyring,
} from './format';
import { rosterInputs } from './roster';
import { putKeyring } from './rotation';

/**
 * Measured without the blanks at either end, although the passphrase is stored with them: ten
 * letters between two spaces are too short.
 */
const MIN_PASSPHRASE = 12;
/**
 * How many earlier passphrases are kept. The oldest falls off the end when a sixth would come in.
 */
const MAX_PREVIOUS = 5;
/**
 * Even an unchanged keyring is written again once the last publish is this old.
 */
const REPUBLISH_AFTER_MS = DAY_MS;

/** The network sync knows these by their words, and does not retry them. */
const REFUSALS = {
  signInInstead: `The operator keyring is not turned on — crew sign in to Mossbinder with their own ${SERVICE_NAME} account.`,
  off: 'The operator keyring is not turned on.',
  noMaster: 'Set a master passphrase first.',
  running: 'A keyring publish is already running.',
  empty:
    'No account passphrase is readable right now — the published keyring was left as it is. Use “Publish now” to replace it anyway.',
};

export interface OperatorKeyringStatus {
  enabled: boolean;
  keyringId: string | null;
  hasMasterPassphrase: boolean;
  accountsCount: number;
  /** Companies without a uid or a passphrase. */
  accountsMissing: number;
  /**
   * Counted at the last successful publish, whereas accountsCount is what a publish would send
   * now.
   */
  publishedAccounts: number;
  lastPublishedAt: string | null;
  lastAttemptAt: string | null;
  /**
   * Compares content, passphrase and endpoint only. It can be true while a publish is still due
   * because of age or a pending rotation.
   */
  upToDate: boolean;
  publishing: boolean;
  error: string | null;
  endpoint: string;
  isHttp: boolean;
}

export type KeyringPublish =
  { ok: true; accounts: number; skipped?: true; publishedAt?: string } | { ok: false; error: string };

/**
 * Kept in memory and not in the config file, so a run that ends in mid-publish cannot leave the
 * next one blocked.
 */
const state = perRun(() => ({ publishing: false }));

export function operatorKeyringStatus(): OperatorKeyringStatus {
  const config = readConfig();
  const { enabled, keyringId, lastPublishedAt, lastAttemptAt } = config;
  const master = openSlot(config.master);
  const { inputs, missing } = rosterInputs();
  const endpoint = publishEndpoint();
  const id = normalKeyringId(keyringId);
  // Builds the keyring as a publish would and compares fingerprints. The new updatedAt does no
  // harm, because the fingerprint leaves the time out. Without an id or a readable master
  // passphrase there is nothing to compare, and upToDate is false.
  const fingerprint = enabled && id && master ? keyringFingerprint(buildKeyring(id, inputs), master, endpoint) : null;
  return {
    enabled,
    keyringId,
    hasMasterPassphrase: master !== '',
    accountsCount: keyringAccounts(inputs).length,
    accountsMissing: missing,
    publishedAccounts: config.lastAccounts,
    lastPublishedAt,
    lastAttemptAt,
    upToDate: fingerprint !== null && fingerprint === config.lastFingerprint,
    publishing: state().publishing,
    error: config.lastError,
    endpoint,
    isHttp: isRemote(endpoint),
  };
}

/**
 * Asks whether a master slot is stored, not whether it opens. With a locked keychain the keyring
 * still counts as active, and the publish itself then answers with a refusal.
 */
export function operatorKeyringActive(): boolean {
  const { enabled, keyringId, master } = readConfig();
  return legacyKeysAllowed() && enabled && !!keyringId && master !== null;
}

export function enableOperatorKeyring(): OperatorKeyringStatus {
  assertLegacyKeys('operator keyring');
  const { keyringId, createdAt } = readConfig();
  updateConfig({
    enabled: true,
    keyringId: normalKeyringId(keyringId) ?? randomUUID(),
    createdAt: createdAt ?? nowIso(),
  });
  markKeyringDirtyLazy('enabled');
  emit('operatorKeyringChanged');
  return operatorKeyringStatus();
}

export function setOperatorKeyringPassphrase(passphrase: string): OperatorKeyringStatus {
  assertLegacyKeys('master passphrase');
  if (passphrase.trim().length < MIN_PASSPHRASE) {
    throw new Error(`Use at least ${MIN_PASSPHRASE} characters — this passphrase opens every company in the keyring.`);
  }
  const { master, previous, rotationPending, lastPublishedAt } = readConfig();
  const present = openSlot(master);
  // Saving the same passphrase again changes nothing. Without this return it would join its own
  // list of earlier ones and start a needless rotation.
  if (passphrase === present) return operatorKeyringStatus();
  updateConfig({
    master: sealSlot(passphrase),
    previous: present ? [sealSlot(present), ...previous].slice(0, MAX_PREVIOUS) : previous,
    rotationPending: rotationPending || (present !== '' && lastPublishedAt !== null),
    lastFingerprint: null,
    lastError: null,
  });
  markKeyringDirtyLazy('master-passphrase');
  emit('operatorKeyringChanged');
  return operatorKeyringStatus();
}

function isPublished(
  fingerprint: string,
  { lastFingerprint, lastPublishedAt, rotationPending }: OperatorKeyringConfig,
): boolean {
  // Without a publish time the parse gives NaN, the comparison is false, and the keyring counts as
  // not recent. A publish 23 hours ago is recent, one 25 hours ago is not.
  const isRecent = now() - Date.parse(lastPublishedAt ?? '') < REPUBLISH_AFTER_MS;
  return fingerprint === lastFingerprint && isRecent && !rotationPending;
}

/**
 * Gathers what putKeyring needs for a rotation and hands it the write as a callback, which takes
 * the earlier signer as its argument.
 */
function encryptAndWrite(
  keyring: OperatorKeyring,
  master: string,
  { previous, rotationPending }: OperatorKeyringConfig,
): Promise<void> {
  const { keyringId } = keyring;
  // The derivation is slow, so it is done once and the key serves both the encryption and the
  // signer.
  const key = deriveKeyringKey(keyringId, master);
  const envelope = encryptJsonWithKey(key, keyring);
  // Slots that do not open come out empty and are dropped, and so is the passphrase in use now.
  // The newest stays first.
  const earlier = previous.map(openSlot).filter((passphrase) => passphrase && passphrase !== master);
  return putKeyring({ keyringId, earlier, rotationPending }, (oldSigner) =>
    putBlob(keyringLocator(keyringId), envelope, keyringSigner(key), oldSigner),
  );
}

async function publish(
  keyring: OperatorKeyring,
  master: string,
  fingerprint: string,
  reason?: string,
): Promise<KeyringPublish> {
  // Set before the first await. The check in publishOperatorKeyring runs in the same synchronous
  // stretch, so two calls cannot both get past it.
  state().publishing = true;
  emit('operatorKeyringChanged');
  const at = nowIso();
  const accounts = keyring.accounts.length;
  try {
    await encryptAndWrite(keyring, master, readConfig());
    updateConfig({
      lastPublishedAt: at,
      lastAttemptAt: at,
      lastError: null,
      lastFingerprint: fingerprint,
      lastAccounts: accounts,
      rotationPending: false,
    });
    log.info(`[operatorKeyring] published ${accounts} account(s)${reason ? ` (${reason})` : ''}`);
    return { ok: true, accounts, publishedAt: at };
  } catch (failure) {
    const error = errorText(failure, 300);
    // Leaves the fingerprint, the publish time and rotationPending as they were, so the last
    // success still decides whether a later call may skip.
    updateConfig({ lastError: error, lastAttemptAt: at });
    log.warn(`[operatorKeyring] publish failed: ${errorText(failure, 160)}`);
    return { ok: false, error };
  } finally {
    // Runs after success and failure alike; otherwise one failed publish would block all later
    // ones in this run.
    state().publishing = false;
    emit('operatorKeyringChanged');
  }
}

/**
 * Goes through the refusals first, then builds the keyring and decides whether it needs sending.
 * Refusals are returned and not thrown, so the caller must look at ok.
 */
export async function publishOperatorKeyring({
  force,
  reason,
}: {
  force?: boolean;
  reason?: string;
} = {}): Promise<KeyringPublish> {
  if (!legacyKeysAllowed()) return { ok: false, error: REFUSALS.signInInstead };
  const config = readConfig();
  if (!config.enabled || !config.keyringId) return { ok: false, error: REFUSALS.off };
  const keyringId = normalKeyringId(config.keyringId);
  if (!keyringId) return { ok: false, error: 'The stored keyring id is not a UUID.' };
  const master = openSlot(config.master);
  if (!master) return { ok: false, error: REFUSALS.noMaster };
  // force does not get past this check; it lifts only the two below.
  if (state().publishing) return { ok: false, error: REFUSALS.running };

  const keyring = buildKeyring(keyringId, rosterInputs().inputs);
  const accounts = keyring.accounts.length;
  const fingerprint = keyringFingerprint(keyring, master, publishEndpoint());
  // Answers ok without touching the config, so lastAttemptAt does not move for a skipped call.
  if (!force && isPublished(fingerprint, config)) return { ok: true, skipped: true, accounts };
  // A locked keychain must not empty the keyring on every phone.
  if (!force && accounts === 0 && config.lastAccounts > 0) {
    // With 4 accounts published before and none readable now, nothing is sent; the refusal is kept
    // as lastError, where the status shows it.
    updateConfig({ lastError: REFUSALS.empty, lastAttemptAt: nowIso() });
    emit('operatorKeyringChanged');
    return { ok: false, error: REFUSALS.empty };
  }
  return publish(keyring, master, fingerprint, reason);
}

/** Answers whether there was anything to remove. The id and the publish history stay. */
export function wipeOperatorKeyring(): boolean {
  const { enabled, master, previous } = readConfig();
  // Looks at the slots as stored, without opening them, so passphrases that the keychain cannot
  // open are removed too.
  if (!enabled && !master && previous.length === 0) return false;
  // Clears the earlier passphrases along with the present one, since each is a sealed secret of
  // its own. With the fingerprint gone, a keyring that is set up again is not taken for already
  // published.
  updateConfig({
    enabled: false,
    master: null,
    previous: [],
    rotationPending: false,
    lastError: null,
    lastFingerprint: null,
  });
  emit('operatorKeyringChanged');
  return true;
}

/** The drawing of the code that a phone scans; empty without a keyring. */
export async function operatorKeyringQr(render: (text: string) => Promise<string>): Promise<string> {
  const keyringId = normalKeyringId(readConfig().keyringId);
  // The code carries the keyring id but not the master passphrase. It does not depend on enabled,
  // so it can still be drawn after a wipe, which keeps the id.
  return keyringId ? render(`tolvik-keyring:${keyringId}`) : '';
}
