/** The devices on which people are signed in, their tokens, and the check of every signed request. */
import type { StandInContext } from '#sandbox/frame/stand-in';
import { ANSWER_CODES } from '#shared/answer-codes';
import { DAY_MS, HOUR_MS, MINUTE_MS, SECOND_MS } from '#shared/days';
import { LABELS } from '#shared/labels';
import type { JsonRecord } from '#shared/values';
import { hashHex, isSignedBy, randomToken } from '../crypto';
import { type Person, personAnswer } from '../directory';
import { refuse, requiredText } from '../refusals';

const TOKEN_LIFE_MS = 365 * DAY_MS;
/** Requests that were under way when a renewed token was first used must still pass. */
const REPLACED_TOKEN_GRACE_MS = 2 * MINUTE_MS;
const CLOCK_TOLERANCE_MS = 5 * MINUTE_MS;
const PASS_THROUGH_MS = 12 * HOUR_MS;

/** What an app says of itself when a sign-in begins. */
export interface DeviceClaim {
  installationId: string;
  publicKey: string;
  label: string;
  app: string;
}

/** One sign-in of one person on one installation. */
export interface Device extends DeviceClaim {
  id: number;
  personUid: string;
  signedInAt: number;
  lastSeenAt: number;
  /** When a strong second factor was last proven here. */
  twoFactorAt: number | null;
  /** `ended` by signing out or by expiry; `revoked` from elsewhere. */
  state: 'active' | 'ended' | 'revoked';
}

interface Token {
  deviceId: number;
  expiresAt: number;
  /** The token that this one renews, until this one is first used. */
  renews: string | null;
  replacedAt: number | null;
}

/** What a signature covers. `path` is what follows the API's root, with the query. */
export interface SignedRequest {
  method: string;
  path: string;
  headers: Headers;
  bytes: Buffer;
}

export function readDeviceClaim(body: JsonRecord): DeviceClaim {
  const publicKey = requiredText(body, 'device_pubkey');
  if (!/^[\w-]{43}$/.test(publicKey)) refuse(422, null, 'The device_pubkey field is not a key.');
  return {
    installationId: requiredText(body, 'device_id'),
    publicKey,
    label: requiredText(body, 'device_label'),
    app: requiredText(body, 'app'),
  };
}

/** Refuses unless the key that began the sign-in has signed the challenge. */
export function requireDeviceProof({ installationId, publicKey }: DeviceClaim, challenge: string, proof: string): void {
  const message = [LABELS.deviceProof, 'v1', challenge, installationId, publicKey].join('|');
  if (!isSignedBy(publicKey, message, proof)) refuse(401, ANSWER_CODES.badSignature, 'The device proof is not valid.');
}

/** When an administrator's pass-through ends on this device; null when it was never opened. */
export function passThroughEnd({ twoFactorAt }: Device): number | null {
  return twoFactorAt === null ? null : twoFactorAt + PASS_THROUGH_MS;
}

export class Devices {
  readonly all: Device[];
  readonly #tokens: Map<string, Token>;
  readonly #nonces = new Set<string>();
  readonly #now: () => number;

  constructor(keep: StandInContext['keep'], now: () => number) {
    this.all = keep<Device[]>('network.devices', () => []);
    this.#tokens = keep('network.tokens', () => new Map());
    this.#now = now;
  }

  /** The devices on which the person is signed in, oldest first. */
  of(person: { uid: string }): Device[] {
    return this.all.filter(({ personUid, state }) => personUid === person.uid && state === 'active');
  }

  /** Signs the person in. `answer` is the `data` with which every kind of sign-in ends. */
  signIn(person: Person, claim: DeviceClaim, { twoFactor = false } = {}): { device: Device; answer: JsonRecord } {
    for (const earlier of this.of(person)) {
      if (earlier.installationId === claim.installationId) earlier.state = 'ended';
    }
    const now = this.#now();
    const device: Device = {
      ...claim,
      id: this.all.length + 1,
      personUid: person.uid,
      signedInAt: now,
      lastSeenAt: now,
      twoFactorAt: twoFactor ? now : null,
      state: 'active',
    };
    this.all.push(device);
    return { device, answer: { ...this.issueToken(device), person: personAnswer(person) } };
  }

  issueToken(device: Device, renews: string | null = null): { token: string; expires_at: string } {
    const token = randomToken();
    const expiresAt = this.#now() + TOKEN_LIFE_MS;
    this.#tokens.set(token, { deviceId: device.id, expiresAt, renews, replacedAt: null });
    return { token, expires_at: new Date(expiresAt).toISOString() };
  }

  /** Checks token, signature, time and nonce. The signature must name one of `companyUids`, where null is none. */
  authenticate(request: SignedRequest, companyUids: (string | null)[]): { device: Device; token: string } {
    const header = (name: string): string => request.headers.get(name) ?? '';
    const token = /^Bearer (.+)$/.exec(header('authorization'))?.[1] ?? '';
    const { device, held } = this.#holderOf(token);

    const [timestamp, nonce] = [header('X-Tolvik-Ts'), header('X-Tolvik-Nonce')];
    const covered = [
      request.method,
      request.path,
      timestamp,
      nonce,
      hashHex(token).slice(0, 16),
      hashHex(request.bytes),
    ];
    const isSignedFor = (uid: string | null): boolean =>
      isSignedBy(
        device.publicKey,
        [LABELS.signedRequest, 'v2', uid ?? '-', ...covered].join('|'),
        header('X-Tolvik-Sig'),
      );
    const isOwnKey = header('X-Tolvik-Sig-V') === '2' && header('X-Tolvik-Pubkey') === device.publicKey;
    if (!isOwnKey || !companyUids.some(isSignedFor))
      refuse(401, ANSWER_CODES.badSignature, 'The signature is not valid.');

    const now = this.#now();
    if (!/^\d+$/.test(timestamp) || Math.abs(Number(timestamp) * SECOND_MS - now) > CLOCK_TOLERANCE_MS) {
      const error = { server_time: Math.floor(now / SECOND_MS) };
      refuse(401, ANSWER_CODES.clockSkew, 'The request’s time is too far from ours.', { error });
    }
    if (!nonce || this.#nonces.has(nonce)) refuse(401, ANSWER_CODES.badSignature, 'This request was seen before.');
    this.#nonces.add(nonce);

    device.lastSeenAt = now;
    const renewed = this.#tokens.get(held.renews ?? '');
    if (renewed) renewed.replacedAt = now;
    held.renews = null;
    return { device, token };
  }

  #holderOf(token: string): { device: Device; held: Token } {
    const held = this.#tokens.get(token);
    const device = this.all.find(({ id }) => id === held?.deviceId);
    if (device?.state === 'revoked') refuse(401, ANSWER_CODES.deviceRevoked, 'This device was signed out.');
    if (!held || device?.state !== 'active' || this.#now() >= held.expiresAt) {
      refuse(401, ANSWER_CODES.sessionExpired, 'Sign in again.');
    }
    if (held.replacedAt !== null && this.#now() > held.replacedAt + REPLACED_TOKEN_GRACE_MS) {
      refuse(401, ANSWER_CODES.tokenReplaced, 'This token was replaced.');
    }
    return { device, held };
  }
}
