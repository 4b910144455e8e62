/** Signing in with a saved login. It arrives sealed for this device, and the bank still asks for its one-time code. */

import { log } from '#core/base/log';
import type { DeviceKey } from '#core/identity/device-key';
import { ensureEncKey } from '#core/identity/enc-key';
import { openSealed } from '#core/identity/sealed-box';
import { currentPersonUid } from '#core/identity/session-store';
import { SERVICE_NAME } from '#shared/addresses';
import type { BankRefusal } from '#shared/bank-refusal-words';
import { now } from '#shared/clock';
import { SERVICE_UNREACHABLE } from '#shared/errors';
import { record, textOrNull } from '#shared/values';
import { giveUpSignIn, guardSignIn } from '../lease';
import { setSavedLoginLocal } from '../ownership/banking';
import { afterBankLogin, ownershipPreflight } from '../ownership/check';
import { programmaticLogin } from '../portal/login';
import type { BankLoginResult } from '../records';
import { bankConnected } from '../sign-in';
import { classifyFailure, LOCKED_WORDS, WRONG_CODE_WORDS } from './failures';
import { awaitingCode, type HeldLogin, wipe } from './held';
import { NOT_KEPT_WORDS, savedStatus, UNKNOWN_CONNECTION_WORDS } from './index';
import { type Connection, callLogin, connectionFor, LOGIN_CODES, sayHttp } from './service';

/**
 * THIRD_CODE_WORDS names this number in its text, so the two change together.
 */
const MAX_CODE_TRIES = 3;
/**
 * SHA-512 gives 64 bytes, which is 128 hex digits; anything else from the opened box is turned
 * away before it reaches the bank.
 */
const DIGEST = /^[0-9a-f]{128}$/i;
const REENTER_WORDS = 'The bank no longer accepts the saved login — type it again.';
const THIRD_CODE_WORDS =
  'That was the third code the bank did not accept — choose “Sign in with a code” on the bank again for a new one.';

/**
 * Flags beside the error text that tell the caller which step to offer next, so that it needn't
 * read the wording.
 */
interface Markers {
  /** There is no usable saved login: offer the typed form. */
  none?: true;
  /**
   * The bank refused the saved password; it has to be typed and saved anew.
   */
  reenter?: true;
  refusal?: BankRefusal;
  /**
   * The lease was not granted. In the code step the held login stays, so the same code may be
   * tried again once the bank is taken back.
   */
  leaseHeld?: true;
  /** The code step is over: start again. */
  closed?: true;
  /**
   * Set while the code step is still open.
   */
  triesLeft?: number;
}

type Failed = { status: 'failed'; error: string } & Markers;

/** After "needs_proof" the person confirms who they are and the caller starts again. */
export type SavedSignIn =
  { status: 'ok' } | { status: 'needs_otp'; channel: string | null } | { status: 'needs_proof' } | Failed;

function failed(error: string, markers: Markers = {}): Failed {
  return { status: 'failed', error, ...markers };
}

/**
 * Runs the local checks, the ownership preflight and the key lookup before the release, since the
 * service limits releases per hour and one shouldn't be spent on a sign-in that can't go on. From
 * there `release` fetches the login and `sendToBank` uses it; finishSavedLogin continues if a code
 * is needed.
 */
export async function startSavedLogin(mcId: number): Promise<SavedSignIn> {
  const { available, state } = savedStatus(mcId);
  if (!available) return failed(NOT_KEPT_WORDS, { none: true });
  if (state === 'reenter') return failed(REENTER_WORDS, { reenter: true });
  if (!state) return failed(`No bank login is saved on ${SERVICE_NAME} for this connection.`, { none: true });
  const connection = connectionFor(mcId);
  if (!connection) return failed(UNKNOWN_CONNECTION_WORDS, { none: true });
  // A new start replaces an unfinished code step, with its login and its count of tries.
  awaitingCode().drop(mcId);

  const refusal = ownershipPreflight(mcId);
  if (refusal?.kind === 'offline')
    return failed(`Connect to the internet to add this bank to ${refusal.company.name}.`, { refusal });
  if (refusal) return failed(`${SERVICE_NAME} could not be reached.`, { refusal });
  const key = await ensureSealingKey();
  if (!key) return failed('This Mac cannot keep a saved login safe — type it instead.', { none: true });

  const released = await release(connection, key);
  // A HeldLogin has no `status`, so the field marks an outcome to pass on instead of a login.
  if ('status' in released) return released;
  try {
    // The `await` matters: returning the bare promise would run `finally` at once and blank the
    // login while the lease is still being asked for. A login that waits for a code survives the
    // wipe, because sendToBank stores a copy.
    return await sendToBank(mcId, connection, released);
  } finally {
    wipe(released);
  }
}

/**
 * Null when nobody is signed in or the key can't be set up; both lead to the typed form.
 */
async function ensureSealingKey(): Promise<DeviceKey | null> {
  const personUid = currentPersonUid();
  const registered = personUid ? await ensureEncKey(personUid).catch(() => null) : null;
  return registered?.key ?? null;
}

/** The login, or what to tell the person in its place. */
async function release(connection: Connection, key: DeviceKey): Promise<HeldLogin | SavedSignIn> {
  const answer = await callLogin(connection, 'POST', 'login/release');
  if (!answer) return failed(SERVICE_UNREACHABLE);
  if (answer.code === LOGIN_CODES.proofNeeded) return { status: 'needs_proof' };
  // The service knows better than the local state here, for instance after a refusal on another
  // device. Storing it makes the next start stop before a release.
  if (answer.code === LOGIN_CODES.reenter) {
    setSavedLoginLocal(connection.uid, connection.conn, 'reenter');
    return failed(REENTER_WORDS, { reenter: true });
  }
  if (answer.code === LOGIN_CODES.noneSaved) {
    setSavedLoginLocal(connection.uid, connection.conn, null);
    return failed(`No bank login is saved on ${SERVICE_NAME} for this connection any more.`, { none: true });
  }
  const sealed = textOrNull(record(answer.data).sealed);
  if (answer.status !== 200 || !sealed) return failed(sayHttp(answer));

  const opened = openSealed(sealed, key);
  const username = textOrNull(opened?.username);
  const hash = textOrNull(opened?.password_sha512) ?? '';
  // Covers a box that didn't open as well as one with a missing username or a malformed digest.
  if (!username || !DIGEST.test(hash))
    return failed('The saved login could not be opened on this Mac — type it instead.');
  return { username, hash, at: now() };
}

/**
 * The lease comes first, so a colleague's session is respected before the password step is sent.
 * It is kept while a code is awaited and given up when the bank fails the login.
 */
async function sendToBank(mcId: number, connection: Connection, login: HeldLogin): Promise<SavedSignIn> {
  const lease = await guardSignIn(mcId);
  if (!lease.ok) return failed(lease.message, { leaseHeld: true });
  // `hashed` tells the login that it receives the digest and not a typed password. No code exists
  // yet, hence undefined.
  const result = await programmaticLogin(mcId, login.username, login.hash, undefined, { hashed: true });
  if (result.status === 'needs_otp') {
    // `at` is set anew so that the three minutes run from the bank's request for a code, not from
    // the release.
    awaitingCode().set(mcId, { ...login, at: now(), tries: 0 });
    return { status: 'needs_otp', channel: result.channel || null };
  }
  wipe(login);
  if (result.status === 'ok') return connectedOrRefused(mcId);
  await giveUpSignIn(mcId);
  return onFailure(mcId, connection, result);
}

/**
 * Just a refusal marks the login for re-entry. A lockout or an unanswered request leaves it
 * active, as the password may still be right.
 */
async function onFailure(
  mcId: number,
  connection: Connection,
  result: Extract<BankLoginResult, { status: 'failed' }>,
): Promise<Failed> {
  const failure = classifyFailure(result, 'password');
  if (failure === 'locked') return failed(LOCKED_WORDS);
  if (failure !== 'refused') return failed(result.error || 'The bank did not answer — try again.');
  await markRefused(mcId, connection);
  return failed(REENTER_WORDS, { reenter: true });
}

/** No device may send the login again: repeated refusals make the bank lock it. */
async function markRefused(mcId: number, connection: Connection): Promise<void> {
  // Set before the report, so this Mac stops using the login even when the service can't be told.
  setSavedLoginLocal(connection.uid, connection.conn, 'reenter');
  if (await callLogin(connection, 'POST', 'login/refused')) return;
  log.info(
    `[bank-login] mc=${mcId}: the refusal could not be reported (offline) — the saved login stays blocked on this Mac`,
  );
}

/**
 * Shared end of both paths. The bank's yes isn't enough: the account must also pass the ownership
 * check before the connection is announced. The code step passes `closed` for a refusal, since its
 * held login is already gone.
 */
async function connectedOrRefused(mcId: number, whenRefused: Markers = {}): Promise<SavedSignIn> {
  const check = await afterBankLogin(mcId);
  if (!check.ok) {
    const { refusal } = check;
    return failed(`This bank account can’t be added to ${refusal.company.name}.`, { refusal, ...whenRefused });
  }
  bankConnected(mcId, 'saved login');
  return { status: 'ok' };
}

export async function finishSavedLogin(mcId: number, otp: string): Promise<SavedSignIn> {
  // A colleague may have taken the bank over while the code was on its way.
  const lease = await guardSignIn(mcId);
  // Returns before the held login is touched, so neither it nor a try is lost to a lease refusal.
  if (!lease.ok) return failed(lease.message, { leaseHeld: true });
  // This is the stored object itself, so changes to `tries` below carry over to the next code.
  const login = awaitingCode().fresh(mcId);
  if (!login) return closeCodeStep(mcId, 'The saved login timed out — press Sign in again.');
  const code = otp.trim();
  if (!code) return failed('Enter the code.', { triesLeft: MAX_CODE_TRIES - login.tries });

  login.tries += 1;
  const result = await programmaticLogin(mcId, login.username, login.hash, code, { hashed: true });
  if (result.status === 'ok') {
    awaitingCode().drop(mcId);
    return connectedOrRefused(mcId, { closed: true });
  }
  const failure = result.status === 'failed' ? result : null;
  // A code that our own request budget held back was never tried.
  if (failure?.notSent) login.tries -= 1;
  // Any outcome that is neither ok nor failed, such as being asked for a code again, counts as a
  // wrong code.
  const kind = failure ? classifyFailure(failure, 'code') : 'wrong-code';
  // A lockout ends the step whatever tries remain, since more codes can't help until it lifts.
  if (kind === 'locked') return closeCodeStep(mcId, LOCKED_WORDS);
  // Keeps the failure's own text when the bank gave no verdict, so the person isn't told the code
  // was wrong. On a third try met by a 503, `tries` is 3 and the step closes with this text.
  const unanswered = kind === 'unreachable' ? failure?.error : null;
  if (login.tries < MAX_CODE_TRIES)
    return failed(unanswered || WRONG_CODE_WORDS, { triesLeft: MAX_CODE_TRIES - login.tries });
  return closeCodeStep(mcId, unanswered || THIRD_CODE_WORDS);
}

async function closeCodeStep(mcId: number, error: string): Promise<Failed> {
  await cancelSavedLogin(mcId);
  return failed(error, { closed: true });
}

/**
 * Also the way out for a person who gives up. The held login is wiped before the lease is handed
 * back, so no later code can go on with it.
 */
export async function cancelSavedLogin(mcId: number): Promise<void> {
  awaitingCode().drop(mcId);
  await giveUpSignIn(mcId);
}
