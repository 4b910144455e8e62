/** The key that the editions on one Mac have in common, and the proof with which it vouches for a new device key. */
import { type KeyObject, randomBytes } from 'node:crypto';
import { fromBase64url } from '#core/base/hash';
import { privateKeyFromSeed, signB64 } from '#core/network/ed25519';
import { APP_FLAVORS, type AppFlavor } from '#shared/edition';
import { LABELS } from '#shared/labels';
import { isOneOf } from '#shared/values';

const SEED_BYTES = 32;

/** The editions that take part. */
export const MAC_APPS = APP_FLAVORS;

export function isMacApp(value: unknown): value is AppFlavor {
  return isOneOf(value, MAC_APPS);
}

export function newGroupSeed(): Buffer {
  return randomBytes(SEED_BYTES);
}

export function groupKeyFromSeed(seed: Uint8Array): KeyObject {
  if (seed.length !== SEED_BYTES) throw new Error('A group key seed is 32 bytes');
  return privateKeyFromSeed(seed);
}

/** The key of a seed as it is stored; null when that is no seed. */
export function keyOfStoredSeed(seed: string | null): KeyObject | null {
  const bytes = fromBase64url(seed ?? '');
  return bytes.length === SEED_BYTES ? groupKeyFromSeed(bytes) : null;
}

/** Whether the value is a raw public key: 32 bytes are 43 characters of base64url. */
export function validKey(value: unknown): value is string {
  return typeof value === 'string' && /^[\w-]{43}$/.test(value);
}

export interface JoinClaim {
  personUid: string;
  app: AppFlavor;
  deviceKey: string;
  /** The service's time in seconds. */
  time: number;
}

export function signJoinProof(groupKey: KeyObject, { personUid, app, deviceKey, time }: JoinClaim): string {
  return signB64(
    groupKey,
    [LABELS.deviceJoin, 'v1', personUid.toLowerCase(), app, deviceKey, Math.trunc(time)].join('|'),
  );
}
