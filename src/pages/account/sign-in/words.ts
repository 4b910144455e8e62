/** What the sign-in sheet says, and what it checks before it asks the core. */

import type { JoinOffer } from '#core/sign-in/device-group/join';
import type { SignInOptions } from '#core/sign-in/methods';
import type { HandoffProgress } from '#core/sign-in/methods/browser-handoff';
import type { PasskeyCaps } from '#core/sign-in/passkeys/capabilities';
import type { SignInChallenge } from '#core/sign-in/password-sign-in';
import { firstNameOf } from '#pages/kit/format';
import { SERVICE_NAME } from '#shared/addresses';
import { pad2, SECOND_MS } from '#shared/days';
import type { AppFlavor } from '#shared/edition';
import { hasEmailShape, joinPresent } from '#shared/text';

/**
 * Typed as a Record over the editions, so a new edition does not compile until it has a title
 * here.
 */
export const APP_TITLES: Record<AppFlavor, string> = {
  quendrill: 'Quendrill',
  thistlecomb: 'Thistlecomb',
  lanternwick: 'Lanternwick',
};

export const NO_INTERNET_TO_SIGN_IN = 'No internet — signing in needs a connection the first time.';
export const NEW_CODE_SENT = 'A new code is on its way.';

const OPENING_BROWSER = `Opening ${SERVICE_NAME} in your browser…`;
const WAITING_FOR_BROWSER = 'Waiting for your browser';

export function thisMachine(): string {
  // Looks at both strings, in any letter case: a platform of "MacIntel" gives "this Mac", while
  // "Win32" with a Windows user agent gives "this computer".
  return /mac/i.test(`${navigator.platform} ${navigator.userAgent}`) ? 'this Mac' : 'this computer';
}

/** Nobody may have signed out: what says who is signed in cannot be opened. */
export function keychainWords(): string {
  return `The keychain of ${thisMachine()} is locked or missing, so Tolvik can’t see who is signed in. Unlock it, then quit Tolvik and open it again.`;
}

export function welcomeHint(edition: AppFlavor): string {
  // Only one edition has a sentence of its own; every other one, including any added later, gets
  // the second.
  const next =
    edition === 'lanternwick'
      ? 'The companies shared with you open here — ledgers, documents and payments waiting for you.'
      : `Your companies then come to this Mac from ${SERVICE_NAME}, complete — ledgers, documents and their QR codes.`;
  return `Sign in with your ${SERVICE_NAME} account. ${next}`;
}

export function continueName({ name, email }: JoinOffer): string {
  // Uses || and not ??, so an empty result falls through as a missing one does. No name and an
  // email of mere spaces, which trims to nothing, gives "you".
  return firstNameOf(name) || email?.trim() || 'you';
}

export function continueSentence({ fromApp }: JoinOffer, edition: AppFlavor, machine: string): string {
  // The other app is named only when it differs from this one. From 'quendrill' in 'thistlecomb'
  // on "this Mac" the result is: "You're signed in to Tolvik on this Mac in Quendrill. Thistlecomb
  // can use the same sign-in."
  const where = fromApp && fromApp !== edition ? ` in ${APP_TITLES[fromApp]}` : '';
  return `You're signed in to Tolvik on ${machine}${where}. ${APP_TITLES[edition]} can use the same sign-in.`;
}

export function staysSignedIn(machine: string): string {
  return `You stay signed in on ${machine} — also offline — until you sign it out in This Mac & devices.`;
}

/**
 * The last sentence serves every method not named above it. 'none' does not come here from the
 * password form, which verifies such a challenge without showing the code step.
 */
export function codeSentWords({ method, maskedDestination }: SignInChallenge): string {
  const address = maskedDestination || 'your email';
  if (method === 'authenticator') return 'From your authenticator app.';
  if (method === 'both') return `From your authenticator app, or the email we just sent to ${address}.`;
  return `We sent a code to ${address}. Codes last 10 minutes.`;
}

/**
 * Judges a refusal by its wording. The password form relies on it for the reset link and for
 * leaving the code step after a refused resend, so rewording those refusals changes where a person
 * ends up.
 */
export function mentionsPassword(sentence: string): boolean {
  return /password/i.test(sentence);
}

/**
 * Expects an address that is already trimmed, as mere spaces would not count as empty. Null means
 * there is nothing to complain of.
 */
export function emailProblem(email: string): string | null {
  if (!email) return 'Enter your email address.';
  return hasEmailShape(email) ? null : 'That doesn’t look like an email address — check it.';
}

/** Why this Mac cannot use passkeys, without a full stop. */
export function passkeyNote({ note }: Pick<PasskeyCaps, 'note'>): string {
  return note || 'Passkeys on this Mac: being set up by Tolvik';
}

/** A way that the network service has closed is hidden; one that only this Mac lacks is shown, with the reason. */
export function offersPasskey(caps: PasskeyCaps, options: SignInOptions | null): boolean {
  // Unless passkeys are ready, the service's options play no part: 'unavailable' is shown, so that
  // the reason can be given, and 'hidden' is not.
  if (caps.signIn !== 'ready') return caps.signIn === 'unavailable';
  // A service that did not say is taken to offer passkeys. On Windows the way through the browser
  // is what counts, elsewhere the direct one.
  return !options || (caps.platform === 'windows' ? options.passkeyHandoff : options.passkeys);
}

/**
 * Null means that there is nothing left to say, because the handoff is neither starting nor
 * waiting. No progress yet reads as starting.
 */
export function passkeyHandoffWords(progress: HandoffProgress | null, at: number): string | null {
  if (!progress || progress.state === 'starting') return OPENING_BROWSER;
  if (progress.state !== 'waiting') return null;
  const waiting = joinPresent([progress.message || WAITING_FOR_BROWSER, timeLeft(progress, at)]);
  return `${waiting} — sign in there with your passkey, then choose Allow.`;
}

export function providerHandoffWords(progress: HandoffProgress | null, at: number): string | null {
  if (!progress || progress.state === 'starting') return OPENING_BROWSER;
  if (progress.state !== 'waiting') return null;
  // A message from the service replaces the whole line, time left included, whereas the passkey
  // line keeps the time beside it.
  return progress.message || joinPresent([WAITING_FOR_BROWSER, timeLeft(progress, at)]);
}

function timeLeft({ expiresAt }: HandoffProgress, at: number): string | null {
  // A missing or unreadable expiry parses to NaN, and NaN > 0 is false, so no time is shown. With
  // 65,400 ms to go this is 65 seconds, hence "1:05 left"; at 400 ms it rounds to 0 and the time
  // disappears.
  const seconds = Math.round((Date.parse(expiresAt ?? '') - at) / SECOND_MS);
  return seconds > 0 ? `${Math.floor(seconds / 60)}:${pad2(seconds % 60)} left` : null;
}
