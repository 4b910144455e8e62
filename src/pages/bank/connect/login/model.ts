/** What the bank login sheet shows in each of its states. */

import type { FormSignIn } from '#core/bank/local-login';
import { SERVICE_NAME } from '#shared/addresses';

export const WAITING = 'Waiting for the bank…';
export const CONNECTED = 'Bank connected';

export const REMEMBER_ON_NETWORK = `Next time only the bank’s code is asked. Tolvik keeps your username and a fingerprint of your password (its SHA-512 — exactly what the bank receives), encrypted on ${SERVICE_NAME}; never the password itself. Only your own signed-in devices can use it, and every use is recorded. You can remove it whenever you like. Because the bank accepts that fingerprint, Tolvik could technically use it too.`;

export interface LoginState {
  /** "saved" signs in with the login that the network service keeps. */
  mode: 'form' | 'saved';
  step: 'cred' | 'otp';
  /** How the bank sent the code. */
  channel: string | null;
  /** The call that is under way. */
  busy: 'form' | 'saved' | 'code' | 'window' | null;
  error: string | null;
  /** Another app holds the bank connection, and may be asked to give it up. */
  offersTakeover: boolean;
  /** The network service may keep this login. */
  networkKeeps: boolean;
  hasKeychainLogin: boolean;
  /** The username of a login on this Mac that could move to the network service. */
  movable: string | null;
}

export const FIRST_STATE: LoginState = {
  mode: 'form',
  step: 'cred',
  channel: null,
  busy: null,
  error: null,
  offersTakeover: false,
  networkKeeps: false,
  hasKeychainLogin: false,
  movable: null,
};

const STEPS = {
  form: {
    subtitle: 'Sign in to your bank — this stays inside the app; the bank may send you a one-time code.',
    primary: 'Connect',
  },
  saved: {
    subtitle: `Your login is saved on ${SERVICE_NAME} — the bank only needs its one-time code.`,
    primary: 'Sign in with a code',
  },
};

const BUSY_LABELS = { form: 'Connecting…', saved: 'Signing in…', code: 'Verifying…', window: null };

const CHANNEL_WORDS = new Map([
  ['nativeapp', ' to your Tolvik app'],
  ['sms', ' by SMS'],
  ['email', ' by email'],
  ['e-mail', ' by email'],
]);

export function channelWords(channel: string | null): string {
  const name = channel?.trim();
  return name ? (CHANNEL_WORDS.get(name.toLowerCase()) ?? ` via ${name}`) : '';
}

export function loginWords({ mode, step, channel, busy, hasKeychainLogin }: LoginState) {
  const { subtitle, primary } =
    step === 'otp'
      ? { subtitle: `Enter the one-time code the bank sent${channelWords(channel)}.`, primary: 'Verify & connect' }
      : STEPS[mode];
  return {
    subtitle,
    primary: (busy && BUSY_LABELS[busy]) ?? primary,
    cancel: busy ? WAITING : 'Cancel',
    ownWindow: busy === 'window' ? 'Opening bank window…' : 'Use the bank’s own window',
    passwordHint: hasKeychainLogin ? 'Using saved password — leave blank' : 'Password',
  };
}

export function savedNote(bank: string): string {
  return `Your ${bank} login is kept on ${SERVICE_NAME}, encrypted. Tolvik opens it for this Mac only after you confirm it’s you, and every use is recorded. The bank then asks for its one-time code.`;
}

export function moveNote(bank: string, username: string): string {
  return `Your ${bank} login (${username}) is saved on this Mac only. Move it to Tolvik: your devices then ask only for the bank’s code, and this Mac’s copy is deleted.`;
}

export function connectedWords({ standing, saved }: Extract<FormSignIn, { status: 'ok' }>): string {
  const isUnchecked = standing === 'unverified' || standing === 'unknown';
  const connected = `${CONNECTED}${isUnchecked ? ' · not checked against the company yet' : ''}`;
  if (saved?.state === 'saved') return `${connected} — your login is saved with Tolvik`;
  return saved?.state === 'not_saved' ? `${connected} — but your login was not saved: ${saved.error}` : connected;
}
