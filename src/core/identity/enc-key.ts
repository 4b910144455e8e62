import { perRun } from '#core/base/lifecycle';
import { personCall } from '#core/network/client';
import { personUrl } from '#core/network/endpoint';
import type { DeviceKey } from './device-key';
import { deviceEncKey } from './sealed-box';
import { personSigner } from './session-store';

const registered = perRun(() => new Set<string>());

/**
 * The person's sealed-box key, once the network service knows it. Null without secure storage, and when the service
 * does not take it. Throws when no answer comes.
 */
export async function ensureEncKey(personUid: string): Promise<{ key: DeviceKey } | null> {
  const key = deviceEncKey(personUid);
  if (!key) return null;
  // The sealing key outlives a sign-in that expired or was revoked, but to the service the next one is a new device.
  const pair = `${personSigner()?.publicKey}|${key.publicKey}`;
  if (!registered().has(pair)) {
    const { status } = await personCall('POST', personUrl('devices/me/enc-key'), null, { enc_pubkey: key.publicKey });
    if (status !== 200) return null;
    registered().add(pair);
  }
  return { key };
}
