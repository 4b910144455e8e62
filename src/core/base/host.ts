import type { Host } from '#host/host';

let current: Host | null = null;

/** Called once, before the core starts. */
export function setHost(next: Host): void {
  current = next;
}

export function host(): Host {
  if (!current) throw new Error('The core has no host yet.');
  return current;
}
