/*
 * Words the lease facts for the person: a short phrase for where a connection is, and full
 * sentences for a refusal, a pause, a release or a takeover. Nothing here keeps state; each
 * function builds its text from its arguments, apart from `sharedMessage`, which also asks which
 * edition is running.
 */
import { appFlavor, EDITION_NAMES } from '#shared/edition';
import type { LeaseFacts, LeaseInfo } from './records';

const MAX_STOP_CHARS = 200;
const MAX_SHARED_CHARS = 120;

/**
 * A null holder, or an app other than 'quendrill', reads as Thistlecomb.
 */
function editionOnThisMac(holder: LeaseInfo | null): string {
  return `${EDITION_NAMES[holder?.app === 'quendrill' ? 'quendrill' : 'thistlecomb']} on this Mac`;
}

/**
 * `shared` is tested before the device label, so another edition on this computer is named by
 * edition. An empty label falls through to the generic words.
 */
export function connectionOf({ status, safeguard, heldBy, shared }: LeaseFacts): string | null {
  if (status === 'held') return safeguard === 'network' ? 'this Mac' : 'this Mac, not yet confirmed';
  if (status !== 'held-elsewhere') return null;
  if (shared) return editionOnThisMac(heldBy);
  return heldBy?.deviceLabel || (heldBy?.app === 'thistlecomb' ? 'Tolvik Thistlecomb on another Mac' : 'another Mac');
}

/**
 * The server's sentence is kept only if it begins with 'Held by ' and has at most 120 characters
 * once trimmed; at 121 the local wording replaces it.
 */
export function sharedWords(serverMessage: string, by: LeaseInfo | null): string {
  const said = serverMessage.trim();
  return said.startsWith('Held by ') && said.length <= MAX_SHARED_CHARS ? said : `Held by ${editionOnThisMac(by)}`;
}

export function sharedMessage(words: string): string {
  const edition = appFlavor() === 'thistlecomb' ? 'Thistlecomb' : 'Quendrill';
  return `${words} — ${edition} shows the same company from its own copy and does not sign in to the bank itself.`;
}

export function heldMessage(label: string | undefined, by: LeaseInfo | null, isSameComputer: boolean): string {
  const edition = EDITION_NAMES[by?.app === 'thistlecomb' ? 'thistlecomb' : 'quendrill'];
  const where = isSameComputer ? 'this Mac' : by?.deviceLabel || 'another computer';
  return `${label || 'This account'}’s bank connection is held by ${edition} on ${where}. Take it over, or disconnect it there first — two connections to the same bank lock the account.`;
}

/** Why the network service paused a bank's requests: its own sentence, when that is fit to show. */
export function stopSentence(label: string | undefined, serverMessage: string): string {
  const said = serverMessage.trim();
  if (said && said.length <= MAX_STOP_CHARS) return said;
  return `Tolvik paused ${label || 'this account'}’s bank requests from this Mac. Your data stays on screen from this Mac’s copy.`;
}

/**
 * An empty label leaves out the brackets too.
 */
export function freedNote(deviceLabel: string): string {
  const named = deviceLabel && ` (${deviceLabel})`;
  return `The last holder${named} had not checked in for 30 minutes — the bank connection is on this Mac now.`;
}

export function takenOverMessage(label: string | undefined, by: LeaseInfo | null): string {
  const taker = by?.deviceLabel ? ` by ${by.deviceLabel}` : '';
  return `${label || 'An account'}’s bank connection was taken over${taker}. This Mac disconnected from the bank.`;
}
