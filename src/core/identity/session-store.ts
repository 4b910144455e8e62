/** Who is signed in on this Mac, and how far the service's clock is from ours. */
import { removePath } from '#core/base/files';
import { perRun } from '#core/base/lifecycle';
import { now } from '#shared/clock';
import { SECOND_MS } from '#shared/days';
import { isRecord, oneOf, parseJson, record, records, text, textOrNull, texts } from '#shared/values';
import { type DeviceKey, loadDeviceKey } from './device-key';
import { encryptionAvailable, identityPath, readSealedFile, writeSealedFile } from './sealed-files';

const SESSION_FILE = 'session.bin';
const SESSION_STATES = ['active', 'expired', 'revoked'] as const;

export type SessionState = (typeof SESSION_STATES)[number];

export interface Person {
  /** In lower case. */
  uid: string;
  name: string | null;
  emails: { email: string; confirmed: boolean }[];
}

export interface PersonSession {
  /** Empty after a revocation. */
  token: string;
  expiresAt: string | null;
  /** The token before the last renewal, kept until the new one is proven. */
  prevToken: string | null;
  person: Person;
  /** The person is one of the maker's administrators. */
  godmode: boolean;
  /** The administrators' pass-through is open now. */
  godmodeReady: boolean;
  godmodeNeedsAuthenticator: boolean;
  /** When the pass-through ends. Like `stepUpMethods`, absent until the service has sent it. */
  godmodeUntil?: string | null;
  stepUpMethods?: string[];
  deviceId: string;
  signedInAt: string;
  renewedAt: string | null;
  state: SessionState;
  /** When the service last answered about the person's companies. */
  lastMeAt: string | null;
}

/** What signing a request as the person needs. */
export interface PersonSigner extends DeviceKey {
  token: string;
  /** The service's time. */
  nowSec: number;
}

/** `session` is undefined until the file has been read. */
const state = perRun<{ session?: PersonSession | null; serverOffsetSec: number }>(() => ({ serverOffsetSec: 0 }));

/** A person as the service describes one. Only an explicit false makes an address unconfirmed. */
export function parsePerson(value: unknown): Person {
  const { uid, name, emails } = record(value);
  return {
    uid: text(uid).toLowerCase(),
    name: textOrNull(name),
    emails: records(emails).map(({ email, confirmed }) => ({ email: text(email), confirmed: confirmed !== false })),
  };
}

function parseSession(stored: unknown): PersonSession | null {
  if (!isRecord(stored) || !isRecord(stored.person)) return null;
  return {
    token: text(stored.token),
    expiresAt: textOrNull(stored.expiresAt),
    prevToken: textOrNull(stored.prevToken),
    person: parsePerson(stored.person),
    godmode: stored.godmode === true,
    godmodeReady: stored.godmodeReady === true,
    godmodeNeedsAuthenticator: stored.godmodeNeedsAuthenticator === true,
    ...('godmodeUntil' in stored && { godmodeUntil: textOrNull(stored.godmodeUntil) }),
    ...('stepUpMethods' in stored && { stepUpMethods: texts(stored.stepUpMethods) }),
    deviceId: text(stored.deviceId),
    signedInAt: text(stored.signedInAt),
    renewedAt: textOrNull(stored.renewedAt),
    state: oneOf(stored.state, SESSION_STATES) ?? 'expired',
    lastMeAt: textOrNull(stored.lastMeAt),
  };
}

/** The file is read once in a run. */
export function loadSession(): PersonSession | null {
  const held = state();
  if (held.session === undefined) held.session = parseSession(parseJson(readSealedFile(SESSION_FILE)));
  return held.session;
}

export function saveSession(session: PersonSession): void {
  if (!encryptionAvailable()) throw new Error('Secure storage is unavailable on this Mac — cannot stay signed in.');
  writeSealedFile(SESSION_FILE, JSON.stringify(session));
  state().session = session;
}

/** Null, and nothing saved, when nobody is signed in. */
export function updateSession(patch: Partial<PersonSession>): PersonSession | null {
  const current = loadSession();
  if (!current) return null;
  const updated = { ...current, ...patch };
  saveSession(updated);
  return updated;
}

export function clearSessionFile(): void {
  removePath(identityPath(SESSION_FILE));
  state().session = null;
}

export function currentPersonUid(): string | null {
  return loadSession()?.person.uid.toLowerCase() || null;
}

/** Null unless the session is active and its device key loads. */
export function personSigner(): PersonSigner | null {
  const session = loadSession();
  if (session?.state !== 'active' || !session.token) return null;
  const deviceKey = loadDeviceKey(session.person.uid);
  return deviceKey && { ...deviceKey, token: session.token, nowSec: serverNowSec() };
}

export function sessionActive(): boolean {
  return personSigner() !== null;
}

export function setServerTime(serverSec: number): void {
  if (Number.isFinite(serverSec) && serverSec > 0) state().serverOffsetSec = Math.round(serverSec - now() / SECOND_MS);
}

/** The service's time, as far as its answers have told it. */
export function serverNow(): number {
  return now() + state().serverOffsetSec * SECOND_MS;
}

/** In whole seconds. */
export function serverNowSec(): number {
  return Math.floor(serverNow() / SECOND_MS);
}
