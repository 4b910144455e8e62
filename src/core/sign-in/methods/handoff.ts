/** A hand-off is a sign-in or step-up that the person finishes elsewhere, while this computer polls for the outcome. */

import type { DeviceKey } from '#core/identity/device-key';
import { SIGN_IN_CODES } from '#core/identity/sign-in-words';
import { type Answer, http, postJson } from '#core/network/client';
import { personUrl } from '#core/network/endpoint';
import { deviceId, deviceLabel } from '#core/network/installation';
import { SITE } from '#shared/addresses';
import { MINUTE_MS, SECOND_MS } from '#shared/days';
import { appFlavor } from '#shared/edition';
import { clamp, type JsonRecord, numberOrNull, record } from '#shared/values';
import { deviceProof } from '../device-proof';

const HANDOFF_MIN_MS = 10 * SECOND_MS;
export const HANDOFF_MAX_MS = 5 * MINUTE_MS;

/** `silent` is no answer, or one that says to try later. */
export type Poll =
  | { outcome: 'silent' | 'waiting' | 'confirming' | 'refused' | 'expired' | 'elsewhere' }
  | { outcome: 'allowed' | 'failed'; answer: Answer };

export function validCode(code: unknown): code is string {
  return typeof code === 'string' && /^[\w-]{6,128}$/.test(code);
}

export function onSite(link: unknown): link is string {
  return typeof link === 'string' && link.startsWith(SITE) && !/\s/.test(link);
}

/** Seconds that the service gave, in milliseconds; the default when it gave none. */
export function secondsOr(seconds: unknown, defaultMs: number): number {
  return (numberOrNull(seconds) ?? 0) * SECOND_MS || defaultMs;
}

export function lifeOf(expiresIn: unknown, defaultMs: number): number {
  return clamp(secondsOr(expiresIn, defaultMs), HANDOFF_MIN_MS, HANDOFF_MAX_MS);
}

/** What this computer says of itself when a sign-in begins. */
export function deviceClaim({ publicKey }: DeviceKey): JsonRecord {
  return { device_id: deviceId(), device_pubkey: publicKey, device_label: deviceLabel(), app: appFlavor() };
}

/** An unsigned call of a sign-in route. Null when no answer came. */
export function postAuth(path: string, body: JsonRecord): Promise<Answer | null> {
  return postJson(personUrl(`auth/${path}`), body).catch(() => null);
}

/** As `postAuth`. */
export function getAuth(path: string, headers: Record<string, string> = {}): Promise<Answer | null> {
  const request = { method: 'GET', headers: { accept: 'application/json', ...headers } };
  return http(personUrl(`auth/${path}`), request).catch(() => null);
}

/** They show that a poll comes from the device that started the hand-off. */
function proofHeaders(key: DeviceKey, code: string): Record<string, string> {
  return { 'X-Tolvik-Pubkey': key.publicKey, 'X-Tolvik-Sig': deviceProof(key, code) };
}

export async function pollHandoff(code: string, key: DeviceKey): Promise<Poll> {
  const answer = await getAuth(`passkey/handoff/${encodeURIComponent(code)}`, proofHeaders(key, code));
  if (!answer) return { outcome: 'silent' };
  const { status } = answer;
  if (status === 202) return { outcome: record(answer.data).status === 'confirming' ? 'confirming' : 'waiting' };
  if (status === 200) return { outcome: 'allowed', answer };
  if (answer.code === SIGN_IN_CODES.handoffRefused) return { outcome: 'refused' };
  if (answer.code === SIGN_IN_CODES.handoffExpired || status === 410) return { outcome: 'expired' };
  if (answer.code === SIGN_IN_CODES.otherDevice) return { outcome: 'elsewhere' };
  return status === 429 || status >= 500 ? { outcome: 'silent' } : { outcome: 'failed', answer };
}
