/** The keys to which the service seals what only one device may read. */
import type { JsonRecord } from '#shared/values';
import { sealTo } from '../crypto';
import type { Network } from '../network';
import { refuse, requiredText } from '../refusals';
import type { Device } from '../sign-in/devices';

function encKeys(network: Network): Map<number, string> {
  return network.keep('network.encKeys', () => new Map<number, string>());
}

/** Refuses when the device has registered no key. */
export function sealFor(network: Network, device: Device, secret: JsonRecord): string {
  return sealTo(encKeys(network).get(device.id) ?? refuse(422, 2282, 'This device has no sealing key.'), secret);
}

export function encKeyRoutes(network: Network) {
  network.personRoute('POST', 'devices/me/enc-key', ({ device, body }) => {
    const key = requiredText(body, 'enc_pubkey');
    if (!/^[\w-]{43}$/.test(key)) refuse(422, null, 'The enc_pubkey field is not a key.');
    encKeys(network).set(device.id, key);
    return {};
  });
  return { byDevice: encKeys(network) };
}
