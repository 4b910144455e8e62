/*
 * Puts the account's sign-in methods and passkeys into words for the settings rooms. One function
 * builds a fixed, ordered list of method lines, each with its text and an `on` flag that the
 * drawing code uses for its look. Another gives the details line of a single passkey. Nothing here
 * fetches or draws.
 */
import type { SignInMethods } from '#core/sign-in/methods';
import type { Passkey } from '#core/sign-in/passkeys/account';
import { joinPresent } from '#shared/text';
import { counted } from '#shared/written-money';
import { fmtDay } from '../../times';

export interface MethodLine {
  id: 'password' | 'passkeys' | 'authenticator' | 'google' | 'apple';
  name: string;
  words: string;
  on: boolean;
}

export function signInMethodLines(methods: Omit<SignInMethods, 'canChange'>): MethodLine[] {
  const { password, authenticator, google, apple } = methods;
  // Guards the count before it is shown: 2.7 becomes 2, -1 becomes 0, and NaN falls through `||`
  // to 0.
  const passkeys = Math.max(0, Math.trunc(methods.passkeys) || 0);
  const passkeyWords = passkeys ? counted(passkeys, 'passkey') : 'None yet';
  return [
    { id: 'password', name: 'Email & password', words: password ? 'On' : 'Set a password', on: password },
    { id: 'passkeys', name: 'Passkeys', words: passkeyWords, on: passkeys > 0 },
    { id: 'authenticator', name: 'Authenticator app', words: authenticator ? 'On' : 'Off', on: authenticator },
    { id: 'google', name: 'Google', words: providerWords(google), on: google !== null },
    { id: 'apple', name: 'Apple', words: providerWords(apple), on: apple !== null },
  ];
}

function providerWords(link: SignInMethods['google']): string {
  // A null link means not connected. A link without an address still counts as connected, in step
  // with the `!== null` test for `on`.
  if (!link) return 'Not connected';
  return link.email ? `Connected as ${link.email}` : 'Connected';
}

export function passkeyDetails({ provider, synced, created_at, last_used_at, last_used_device }: Passkey): string {
  // The device is named only together with the date of last use. Without that date the line says
  // "not used yet" and leaves the device out.
  const device = last_used_device ? ` on ${last_used_device}` : '';
  return joinPresent([
    provider,
    synced && 'synced',
    created_at && `added ${fmtDay(created_at)}`,
    last_used_at ? `last used ${fmtDay(last_used_at)}${device}` : 'not used yet',
  ]);
}
