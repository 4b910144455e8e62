import { MINUTE_MS } from '#shared/days';
import type { Network, PersonCall } from '../network';
import { refuse } from '../refusals';

const RECENT_MS = 10 * MINUTE_MS;

/** Whether the person signed in or stepped up on this device a moment ago. */
export function hasRecentProof(network: Network, { device }: PersonCall): boolean {
  return network.now() - (device.twoFactorAt ?? device.signedInAt) <= RECENT_MS;
}

export function requireRecentProof(network: Network, call: PersonCall): void {
  if (!hasRecentProof(network, call)) refuse(403, 2212, 'Confirm it is you first.');
}
