/** The guided set-up of a Revolut connection: the certificate to add there, and the Client ID that comes back. */
import { host } from '#core/base/host';
import { keysBeingFetched } from '#core/identity/provided-keys';
import { bankSetupInfo } from '#core/identity/provided-keys/banks';
import { keysPending } from '#core/sharing/pass/company-keys';
import { reportedKind } from '#core/store/companies/connections';
import { get } from '#core/store/managed-clients';
import { clearConnectorSecrets } from '#core/store/secret-files';
import { textSetting } from '#core/store/settings';
import { REVOLUT_REDIRECT_URI, REVOLUT_SETTINGS_URL } from '#shared/addresses';
import { nowIso } from '#shared/clock';
import {
  clipboardClientId,
  isClientId,
  REVOLUT_TITLE,
  type RevolutStep,
  revolutCopyLines,
  revolutStep,
} from '#shared/revolut-setup';
import { relayIpv4, relayOn } from '../../relay';
import { generateSelfSignedCertificate } from '../certificate';
import {
  issuerOf,
  NO_TOKENS,
  type RevolutSecrets,
  type RevolutSection,
  revolutSecrets,
  saveRevolutSecrets,
} from '../secrets';
import { keptByNetwork } from './self-set-up';

/**
 * Thrown by ensurePair while keys may still arrive. setupOf turns it into null, but
 * revolutSaveClientId lets it through to its caller.
 */
class KeysComingError extends Error {
  override readonly name = 'KeysComingError';

  constructor() {
    super('Tolvik is still checking for keys it has set up for this bank.');
  }
}

function isKeysComing(error: unknown): error is KeysComingError {
  return error instanceof KeysComingError;
}

/**
 * What the guide shows, put together by setupOf from the stored section, the relay's state and the
 * derived progress.
 */
export interface RevolutSetup {
  title: string;
  redirectUri: string;
  certificatePem: string;
  /** The address to whitelist; null while the relay is off. */
  address: string | null;
  settingsUrl: string;
  clientId: string | null;
  wentToRevolut: boolean;
  connected: boolean;
  step: RevolutStep;
  /** The network service will keep the keys for every Mac of the company. */
  sharedWithCompany: boolean;
}

type Refused = { ok: false; error: string };

/** When the person last copied a line or opened Revolut's settings. */
const wentToRevolutMark = (mcId: number) => textSetting(`revolut_setup:${mcId}`);

/**
 * Throws, where the other refusals in this module are returned: an unknown client or another
 * bank's kind is a caller's mistake, not something the person can correct.
 */
function assertRevolut(mcId: number): void {
  const client = get(mcId);
  if (!client) throw new Error('Unknown bank connection');
  if (reportedKind(client) !== 'revolut') throw new Error('This connection is not Revolut Business.');
}

export function markWentToRevolut(mcId: number): void {
  assertRevolut(mcId);
  wentToRevolutMark(mcId).set(nowIso());
}

export function clearWentToRevolut(mcId: number): void {
  wentToRevolutMark(mcId).clear();
}

/**
 * Both halves must be there and not empty; a private key without its certificate is no pair.
 */
function hasPair(secrets: RevolutSecrets | null): boolean {
  return Boolean(secrets?.revolut.certificatePem && secrets.revolut.privateKeyPem);
}

/** Keys that the maker set up are never replaced here: the person can only authorise them. */
function areMakersKeys(mcId: number, secrets: RevolutSecrets | null): boolean {
  // The source "setup" also marks keys that the company handed over itself, so the set-up info has
  // to tell them apart. When that info is missing, the keys count as the maker's.
  return secrets?.source === 'setup' && !bankSetupInfo(mcId)?.self;
}

/**
 * Returns the stored pair or makes one. The checks go from what is already here to what may still
 * come, and a new pair is made only when none of them applies, because saving it overwrites the
 * record.
 */
function ensurePair(mcId: number, keysComing = () => false): RevolutSecrets {
  const stored = revolutSecrets(mcId);
  // An existing pair comes back unchanged, so the certificate that the person has added in Revolut
  // keeps matching the private key here.
  if (stored && hasPair(stored)) return stored;
  // Only an explicit false blocks here; with no set-up info and no "setup" source, the later
  // checks decide.
  if (stored?.source === 'setup' || bankSetupInfo(mcId)?.self === false) {
    throw new Error('Tolvik has already set this bank up — authorise in Revolut instead.');
  }
  // Reached by a record with a Client ID but half a pair, such as a private key without a
  // certificate. New keys would replace the ones that this ID belongs to.
  if (stored?.revolut.clientId) {
    throw new Error('This connection already has keys that were not made here — authorise, or start again.');
  }
  // The default keysComing answers false, so only revolutPrepare adds the keysPending check.
  if (keysBeingFetched(mcId) || keysComing()) throw new KeysComingError();

  const { privateKeyPem, certificatePem } = generateSelfSignedCertificate({ commonName: REVOLUT_TITLE });
  const redirect = { issuer: issuerOf(REVOLUT_REDIRECT_URI), redirectUri: REVOLUT_REDIRECT_URI };
  const secrets: RevolutSecrets = {
    kind: 'revolut',
    environment: stored?.environment ?? 'production',
    revolut: { clientId: '', privateKeyPem, certificatePem, ...redirect, ...NO_TOKENS },
  };
  // Saved before it is returned, so the next call finds this pair and does not make another.
  saveRevolutSecrets(mcId, secrets);
  return secrets;
}

/**
 * Progress is not stored as a step: it is worked out each time from the refresh token, the mark
 * and whether a Client ID is saved.
 */
function progressOf(mcId: number, { clientId, refreshToken }: RevolutSection) {
  const facts = { connected: refreshToken !== null, wentToRevolut: wentToRevolutMark(mcId).get() !== null };
  return { ...facts, step: revolutStep({ ...facts, clientIdSaved: clientId !== '' }) };
}

/** Null while keys that the maker may have set up are still on their way. */
function setupOf(mcId: number, keysComing?: () => boolean): RevolutSetup | null {
  assertRevolut(mcId);
  try {
    const { revolut } = ensurePair(mcId, keysComing);
    return {
      title: REVOLUT_TITLE,
      redirectUri: revolut.redirectUri || REVOLUT_REDIRECT_URI,
      certificatePem: revolut.certificatePem ?? '',
      address: relayOn() ? relayIpv4() : null,
      settingsUrl: REVOLUT_SETTINGS_URL,
      clientId: revolut.clientId || null,
      ...progressOf(mcId, revolut),
      sharedWithCompany: keptByNetwork(mcId),
    };
  } catch (error) {
    // Every other error, such as a bank that is already set up, goes on to the caller.
    if (isKeysComing(error)) return null;
    throw error;
  }
}

/** Makes the key pair the first time. */
export function revolutPrepare(mcId: number): RevolutSetup | { checking: true } {
  return setupOf(mcId, () => keysPending(mcId)) ?? { checking: true };
}

export async function revolutCopy(mcId: number, lineId: string): Promise<boolean> {
  const setup = setupOf(mcId);
  const line = setup && revolutCopyLines(setup).find(({ id }) => id === lineId);
  if (!line) return false;
  // The mark follows the write, so a clipboard that fails rejects the call and leaves the guide's
  // progress as it was.
  await host().clipboard.writeText(line.value);
  markWentToRevolut(mcId);
  return true;
}

/**
 * A clipboard that cannot be read gives null, the same as one without a usable Client ID.
 */
export function clipboardClientIdNow(): Promise<string | null> {
  return host()
    .clipboard.readText()
    .then(clipboardClientId, () => null);
}

/** Another client id voids every token, and makes the keys this Mac's alone until they are handed over again. */
function replaceClientId(mcId: number, secrets: RevolutSecrets, clientId: string): RevolutSection {
  // The order of the spreads matters: NO_TOKENS has to follow the stored section, or the old
  // tokens would survive the new ID.
  const revolut = { ...secrets.revolut, ...NO_TOKENS, clientId };
  // With the source gone, keepKeys no longer stops at "already kept" and offers the keys to the
  // network service again.
  saveRevolutSecrets(mcId, { ...secrets, source: undefined, revolut });
  return revolut;
}

export function revolutSaveClientId(
  mcId: number,
  typed: string,
): { ok: true; changed: boolean; step: RevolutStep } | Refused {
  assertRevolut(mcId);
  if (!isClientId(typed)) {
    return { ok: false, error: 'That does not look like a Client ID — copy it again from Revolut.' };
  }
  // Has to come before ensurePair, which would return the maker's pair as a normal one and let its
  // Client ID be replaced.
  if (areMakersKeys(mcId, revolutSecrets(mcId))) {
    return { ok: false, error: 'These keys are kept by Tolvik — authorise in Revolut instead.' };
  }
  const secrets = ensurePair(mcId);
  // Compared without the surrounding spaces: with "abc" stored, typing "abc " changes nothing and
  // the tokens stay.
  const changed = secrets.revolut.clientId !== typed.trim();
  const section = changed ? replaceClientId(mcId, secrets, typed.trim()) : secrets.revolut;
  return { ok: true, changed, step: progressOf(mcId, section).step };
}

/** Keys that the network service keeps hold on to their certificate; this Mac's own are thrown away. */
export function revolutReset(mcId: number): { ok: true } | Refused {
  assertRevolut(mcId);
  const secrets = revolutSecrets(mcId);
  if (secrets?.revolut.refreshToken) {
    return { ok: false, error: 'This connection is authorised — disconnect it first.' };
  }
  const isKept = secrets?.source === 'setup';
  // Handed-over keys without a full pair are refused too, since there would be no certificate to
  // hold on to.
  if (isKept && (areMakersKeys(mcId, secrets) || !hasPair(secrets))) {
    return { ok: false, error: 'Tolvik set these keys up — authorise in Revolut, or ask Tolvik.' };
  }
  // An empty ID keeps the pair but drops the tokens and the source. The other branch clears the
  // whole record, so the next ensurePair starts from nothing.
  if (isKept) replaceClientId(mcId, secrets, '');
  else clearConnectorSecrets(mcId);
  clearWentToRevolut(mcId);
  return { ok: true };
}
