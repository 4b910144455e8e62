/** The ways of signing in that the service offers, and those that the signed-in person has set up. */

import { log } from '#core/base/log';
import { type Refusal, refusal } from '#core/base/refusal';
import { hasFeature } from '#core/identity/features';
import { loadSession } from '#core/identity/session-store';
import { ownWords, routeClosed, SERVICE_TROUBLE } from '#core/identity/sign-in-words';
import { type Answer, personCall } from '#core/network/client';
import { personUrl } from '#core/network/endpoint';
import { NeedsSignIn } from '#core/network/errors';
import { isOnline } from '#core/network/installation';
import { SERVICE_NAME, SIGNIN_METHODS_PAGE } from '#shared/addresses';
import { isRecord, type JsonRecord, numberOr, textOrNull } from '#shared/values';
import { openInBrowser } from './browser-handoff';
import { getAuth } from './handoff';

const EMAIL_MAX = 254;

export type SignInOptions = Record<'passkeys' | 'passkeyHandoff' | 'qr' | 'signup' | 'google' | 'apple', boolean>;

/** Null when the provider is not linked. */
type LinkedProvider = { email: string | null } | null;

export interface SignInMethods {
  password: boolean;
  /** How many. */
  passkeys: number;
  authenticator: boolean;
  google: LinkedProvider;
  apple: LinkedProvider;
  canChange: boolean;
}

/** With `hidden` there is nothing to show, not even an error. */
export type SignInMethodsResult = { ok: true; methods: SignInMethods } | (Refusal & { hidden?: true });

/** Null when the service cannot say. */
export async function authOptions(): Promise<SignInOptions | null> {
  // Offline, no request is made; the null answer then fails the status check below, just as a
  // request without an answer does.
  const answer = isOnline() ? await getAuth('options') : null;
  if (answer?.status !== 200 || !isRecord(answer.data)) return null;
  const { passkeys, passkey_handoff, qr, signup, google, apple } = answer.data;
  // Only a literal `true` counts as offered, so a missing field, 1 or 'true' leaves the option
  // off.
  return {
    passkeys: passkeys === true,
    passkeyHandoff: passkey_handoff === true,
    qr: qr === true,
    signup: signup === true,
    google: google === true,
    apple: apple === true,
  };
}

function linkedProvider(value: unknown): LinkedProvider {
  // Trimming comes before the cut, and an address with nothing left becomes null: `{ email: ' ' }`
  // gives `{ email: null }`, which still means linked.
  if (isRecord(value)) return { email: textOrNull(value.email)?.trim().slice(0, EMAIL_MAX) || null };
  // A bare `true` is a link whose address is unknown. Other values, such as an empty array, read
  // as not linked.
  return value === true ? { email: null } : null;
}

/**
 * Tolerates odd data instead of refusing the whole answer: passkeys of '2.5' become 2, -1 becomes
 * 0, and a flag that is not exactly `true` is false.
 */
function parseMethods(data: JsonRecord): SignInMethods {
  return {
    password: data.password === true,
    passkeys: Math.max(0, Math.floor(numberOr(data.passkeys, 0))),
    authenticator: data.authenticator === true,
    google: linkedProvider(data.google),
    apple: linkedProvider(data.apple),
    canChange: data.can_change === true,
  };
}

/**
 * The status is judged first, so the service's own words are used only when it is neither limiting
 * calls nor in trouble.
 */
function refusalWords(answer: Answer): string {
  if (answer.status === 429) return 'Too many tries — wait a minute and try again.';
  if (answer.status >= 500 || answer.status === 0) return SERVICE_TROUBLE;
  return ownWords(answer) ?? 'Your sign-in methods could not be read — try again.';
}

function hidden(code: number | null = null): SignInMethodsResult {
  return { ...refusal('', code), hidden: true };
}

export function signinMethodsOffered(): boolean {
  return hasFeature('signin_methods') && loadSession()?.state === 'active';
}

/**
 * Checks what needs no request first: the feature and an active session, then the connection. Not
 * being offered outranks being offline, so a person without the feature sees no error.
 */
export async function signinMethods(): Promise<SignInMethodsResult> {
  if (!signinMethodsOffered()) return hidden();
  if (!isOnline()) return refusal('No internet — your sign-in methods show here once this computer is online.');
  let answer: Answer;
  try {
    answer = await personCall('GET', personUrl('people/me/logins'), null);
  } catch (error) {
    // A session that no longer holds hides the list; other thrown errors are told as the service
    // being out of reach.
    if (error instanceof NeedsSignIn) return hidden();
    return refusal(`${SERVICE_NAME} could not be reached — your sign-in methods show here when it can.`);
  }
  // Must stand before the general status check, which would turn a closed route into a visible
  // error.
  if (routeClosed(answer)) return hidden(answer.code);
  if (answer.status !== 200 || !isRecord(answer.data)) return refusal(refusalWords(answer), answer.code);
  return { ok: true, methods: parseMethods(answer.data) };
}

export async function openSignInMethodsPage(): Promise<boolean> {
  const opened = await openInBrowser(SIGNIN_METHODS_PAGE);
  if (opened) log.info(`[signin] opened Sign-in methods on ${SERVICE_NAME} in the browser`);
  return opened;
}
