/** Signing in to the portal with a password and a one-time code, and out of it again. */

import { createHash } from 'node:crypto';
import { attempt } from '#core/base/background';
import { log } from '#core/base/log';
import { refuseWebPage } from '#core/base/stray-page';
import * as managed from '#core/store/managed-clients';
import { withAbortAfter } from '#shared/async';
import { errorText } from '#shared/errors';
import type { ManagedClient } from '#shared/managed-client';
import { type JsonRecord, parseJson, record, textOrNull } from '#shared/values';
import { WebbankError } from '../errors';
import type { BankLoginResult } from '../records';
import { admitOrThrow, bankBudget, budgetHost } from '../request-budget';
import { LOCK_WORDS, LOCKED_WORDS, loginDiagnostic, WRONG_CODE_WORDS } from '../saved-logins/failures';
import { resetSessionReads } from './accounts';
import { fitsHeader } from './paths';
import { ACCEPT_JSON, call, enqueue, LOGOUT_PATH, pageHeaders, REQUEST_TIMEOUT_MS } from './session';
import { bankHost, forgetDeadToken, getToken, partitionOf, TOKEN_HEADER, writeRotatedToken } from './token';

interface LoginStep {
  username: string;
  passwordDigest: string;
  /** Null in the first step. */
  otp: string | null;
}

type LoginAnswer = { response: Response; body: JsonRecord } | { response: null; timedOut: boolean; error: unknown };

export function sha512Hex(text: string): string {
  return createHash('sha512').update(text).digest('hex');
}

/** One step of a login: without `otp` the first, with it the second. With `hashed`, the password is its digest already. */
export function programmaticLogin(
  mcId: number,
  username: string,
  password: string,
  otp?: string | null,
  options: { hashed?: boolean } = {},
): Promise<BankLoginResult> {
  const passwordDigest = options.hashed ? password : sha512Hex(password);
  return enqueue(mcId, () => doLogin(mcId, { username: username.trim(), passwordDigest, otp: otp || null }));
}

/** Lets requests go again after a sign-in, here or in the login window. */
export function noteBankSignedIn(mcId: number): void {
  forgetDeadToken(mcId);
  bankBudget().signedIn(budgetHost(mcId), mcId);
}

async function doLogin(mcId: number, step: LoginStep): Promise<BankLoginResult> {
  const client = managed.get(mcId);
  if (!client) return { status: 'failed', error: 'Unknown account' };
  if (!fitsHeader(step.username + (step.otp ?? '').trim())) {
    return {
      status: 'failed',
      error: 'The user name or the code has a character that the bank does not take.',
      notSent: true,
    };
  }
  if (step.otp === null) resetSessionReads(mcId);

  let host: string;
  try {
    host = admitOrThrow(mcId, 'login');
  } catch (error) {
    if (!(error instanceof WebbankError)) throw error;
    return { status: 'failed', httpStatus: error.status, error: error.message, notSent: true };
  }

  const answer = await sendLogin(client, step);
  if (!answer.response) {
    bankBudget().settle(host, mcId, 0);
    logDiagnostic(mcId, step, 0, answer.timedOut ? 'timeout' : 'network error');
    const error = answer.timedOut
      ? 'The bank did not answer in time — try again.'
      : `Network error: ${errorText(answer.error)}`;
    return { status: 'failed', httpStatus: 0, error };
  }

  const { response, body } = answer;
  // A wrong password or code says nothing about the session, so the budget must not take it for its end.
  const isRefused = response.status === 401 || response.status === 403;
  bankBudget().settle(host, mcId, isRefused ? 400 : response.status, response.headers.get('Retry-After'));
  logDiagnostic(mcId, step, response.status, messageOf(body));
  if (!response.ok) return outcomeOfRefusal(response.status, body, step);
  return finishLogin(mcId, response.headers.get(TOKEN_HEADER) || textOrNull(body.session));
}

/** Unlike other requests it goes through the partition, so that a cookie set by the answer lands where it is read. */
function sendLogin(client: ManagedClient, { username, passwordDigest, otp }: LoginStep): Promise<LoginAnswer> {
  const base = bankHost(client.id);
  const headers = {
    Accept: ACCEPT_JSON,
    'Content-Type': 'application/json',
    ...pageHeaders(base),
    'X-Username': username,
    'X-Password': passwordDigest,
    ...(otp !== null && { 'X-Challenge-Type': 'plainOtp', 'X-Plain-Otp': otp.trim() }),
  };
  return withAbortAfter<LoginAnswer>(REQUEST_TIMEOUT_MS, async (signal) => {
    try {
      const request = { method: 'POST', body: '{}', headers, signal };
      const response = await partitionOf(client).fetch(`${base}/api/client/token`, request);
      const body = await response.text();
      refuseWebPage(response, body);
      return { response, body: record(parseJson(body)) };
    } catch (error) {
      return { response: null, timedOut: signal.aborted, error };
    }
  });
}

async function finishLogin(mcId: number, token: string | null): Promise<BankLoginResult> {
  if (token) await writeRotatedToken(mcId, token);
  if (!(await getToken(mcId))) return { status: 'failed', error: 'Signed in but no session token was returned.' };
  noteBankSignedIn(mcId);
  return { status: 'ok' };
}

function messageOf(body: JsonRecord): string {
  return textOrNull(body.message) ?? textOrNull(body.code) ?? '';
}

function outcomeOfRefusal(httpStatus: number, body: JsonRecord, step: LoginStep): BankLoginResult {
  const message = messageOf(body);
  if (httpStatus === 401 && /2fa|otp|challenge/i.test(message)) {
    return { status: 'needs_otp', channel: textOrNull(record(body.messageArgs).channel) ?? 'nativeApp' };
  }
  if (step.otp !== null && httpStatus >= 400 && httpStatus < 500) {
    const isLocked = httpStatus === 429 || LOCK_WORDS.test(message);
    return { status: 'failed', httpStatus, error: isLocked ? LOCKED_WORDS : WRONG_CODE_WORDS };
  }
  return { status: 'failed', httpStatus, error: message || silentRefusal(httpStatus) };
}

/** For an answer in which the bank gives no reason. */
function silentRefusal(httpStatus: number): string {
  if (httpStatus === 401) return 'Incorrect username or password.';
  return httpStatus >= 500
    ? `The bank could not sign you in just now (HTTP ${httpStatus}). Your password may well be right — try again in a few minutes.`
    : `The bank refused the sign-in without a reason (HTTP ${httpStatus}). Check the username and the password, or sign in on the bank’s own site.`;
}

function logDiagnostic(mcId: number, step: LoginStep, httpStatus: number, message: string): void {
  const line = loginDiagnostic(mcId, step.otp === null ? 'password' : 'code', httpStatus, message, step.username);
  if (line) log.info(line);
}

/** Ends the session here whether or not the bank hears of it. Never fails. */
export async function logoutFromBank(mcId: number): Promise<void> {
  const client = managed.get(mcId);
  if (!client) return;
  forgetDeadToken(mcId);
  resetSessionReads(mcId);
  // With no session, or no answer, there is nothing more to do at the bank: its token runs out by itself.
  await call(mcId, LOGOUT_PATH, { method: 'POST' }).catch(() => null);
  await attempt('[bank] removing the session cookies', async () => {
    const partition = partitionOf(client);
    const cookies = await partition.cookies(client.bank_url);
    await Promise.allSettled(cookies.map(({ name }) => partition.removeCookie(client.bank_url, name)));
  });
  // Again, since a read that was queued before the logout may have filled them meanwhile.
  resetSessionReads(mcId);
}
