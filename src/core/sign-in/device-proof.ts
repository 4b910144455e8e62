/*
 * Builds the text that ties a device key to a challenge and signs it with that key.
 */
import type { DeviceKey } from '#core/identity/device-key';
import { signB64 } from '#core/network/ed25519';
import { deviceId } from '#core/network/installation';
import { LABELS } from '#shared/labels';

export function deviceProofMessage(challenge: string, installationId: string, devicePubkey: string): string {
  // Field order and separator are part of the signed text, so the verifying side must rebuild both
  // exactly.
  return [LABELS.deviceProof, 'v1', challenge, installationId, devicePubkey].join('|');
}

/** Binds a new key, on this installation, to a sign-in challenge. */
export function deviceProof({ key, publicKey }: DeviceKey, challenge: string): string {
  return signB64(key, deviceProofMessage(challenge, deviceId(), publicKey));
}
