/** Signing in with a QR code that the person scans and approves in the phone app. */

import { emit } from '#bridge/events';
import { host } from '#core/base/host';
import { perRun } from '#core/base/lifecycle';
import { log } from '#core/base/log';
import { type Refusal, refusal } from '#core/base/refusal';
import { type NewDeviceKey, newDeviceKey } from '#core/identity/device-key';
import { personSigner } from '#core/identity/session-store';
import { cannotBegin, routeClosed, serverWords, UNUSABLE_ANSWER } from '#core/identity/sign-in-words';
import { SERVICE_NAME } from '#shared/addresses';
import { sleepUnlessAborted } from '#shared/async';
import { now } from '#shared/clock';
import { MINUTE_MS, SECOND_MS } from '#shared/days';
import { errorText } from '#shared/errors';
import { clamp, record } from '#shared/values';
import { finishSignIn, type SignedIn } from '../session';
import { deviceClaim, lifeOf, onSite, type Poll, pollHandoff, postAuth, secondsOr, validCode } from './handoff';

const QR_POLL_MS = 2 * SECOND_MS;
/**
 * Used when the service names no life; `lifeOf` still keeps a named one between 10 seconds and 5
 * minutes.
 */
const QR_LIFE_MS = 2 * MINUTE_MS;
const NO_INTERNET = 'No internet — the QR code shows once this computer is online.';
const qrRefusedWords = 'You chose “Not me” on your phone — nothing was signed in. Here is a new code.';

export interface QrProgress {
  state: 'waiting' | 'confirming' | 'paused' | 'refused' | 'signed-in' | 'failed' | 'error';
  qr: string | null;
  expiresAt: string | null;
  message: string | null;
  /** Only with `signed-in`. */
  verified?: SignedIn;
}

/** With `closed` the service does not offer QR codes, and the page stops offering them. */
type QrRefusal = Refusal & { closed?: true };

export type QrStarted = { ok: true; qr: string; expiresAt: string; pollSeconds: number } | QrRefusal;

interface QrCode {
  ok: true;
  code: string;
  qr: string;
  key: NewDeviceKey;
  deadline: number;
  pollMs: number;
  /** The phone has scanned it and is asking the person. */
  confirming: boolean;
}

interface Run {
  stop: AbortController;
  current: QrCode;
  paused: boolean;
  /** The device key in use when the run began. Every sign-in brings a new one. */
  keyAtStart: string | undefined;
}

/**
 * Holds the stop switch of the latest start, which is how `qrStop` reaches a run it has no other
 * reference to.
 */
const slot = perRun<{ stop?: AbortController }>(() => ({}));

/**
 * Makes a fresh device key for each code, so a code is polled and finished with the key it was
 * requested with.
 */
async function newQrCode(): Promise<QrCode | QrRefusal> {
  const key = newDeviceKey();
  const answer = await postAuth('qr', deviceClaim(key));
  if (!answer) return refusal(NO_INTERNET);
  if (answer.status !== 200 || !answer.data) {
    return routeClosed(answer)
      ? { ...refusal(`Signing in with a QR code is not open on ${SERVICE_NAME} yet.`, answer.code), closed: true }
      : refusal(serverWords(answer, `${SERVICE_NAME} could not make a QR code — try again.`), answer.code);
  }
  const { code, qr, expires_in, poll_seconds } = record(answer.data);
  if (!validCode(code) || !onSite(qr)) return refusal(UNUSABLE_ANSWER);
  // Keeps the pace between 1 and 10 seconds: 30 becomes 10, 0.2 becomes 1, and a missing or zero
  // value gives the default of 2.
  const pollMs = clamp(secondsOr(poll_seconds, QR_POLL_MS), SECOND_MS, 10 * SECOND_MS);
  return { ok: true, code, qr, key, deadline: now() + lifeOf(expires_in, QR_LIFE_MS), pollMs, confirming: false };
}

function report(state: QrProgress['state'], { qr, deadline }: QrCode, message: string | null = null): void {
  emit('signinQr', { state, qr, expiresAt: new Date(deadline).toISOString(), message });
}

function reportStanding(code: QrCode): void {
  report(code.confirming ? 'confirming' : 'waiting', code);
}

/**
 * Aborting ends the loop at its next sleep, so no further poll follows the error.
 */
function endWithError(run: Run, message: string): void {
  run.stop.abort();
  emit('signinQr', { state: 'error', qr: null, expiresAt: null, message });
}

/**
 * Swaps a new code into the same run, which goes on under the same stop switch. With `words` the
 * new code is reported as `refused`, otherwise as `waiting`.
 */
async function renew(run: Run, words: string | null = null): Promise<void> {
  const made = await newQrCode();
  // The run may have been stopped while the request was under way; its code is then dropped
  // without an event.
  if (run.stop.signal.aborted) return;
  if (!made.ok) return endWithError(run, made.error);
  run.current = made;
  report(words ? 'refused' : 'waiting', made, words);
}

async function finish(run: Run, data: unknown): Promise<void> {
  // Ends polling before the sign-in is finished. From here `qrStop` no longer holds anything back:
  // the outcome is still reported.
  run.stop.abort();
  log.info('[signin] signed in with a QR code approved on a phone');
  const result = await finishSignIn(data, run.current.key.pkcs8);
  const ended = { qr: null, expiresAt: null };
  if (result.ok) emit('signinQr', { ...ended, state: 'signed-in', message: null, verified: result });
  else emit('signinQr', { ...ended, state: 'failed', message: result.error });
}

async function actOn(run: Run, poll: Poll): Promise<void> {
  switch (poll.outcome) {
    case 'waiting':
    case 'confirming':
      // Only a change is reported. Repeated `waiting` polls stay quiet, while a step from
      // `confirming` back to `waiting` is told.
      if (run.current.confirming === (poll.outcome === 'confirming')) return;
      run.current.confirming = !run.current.confirming;
      return reportStanding(run.current);
    case 'allowed':
      return finish(run, poll.answer.data);
    case 'refused':
      log.info('[signin] QR code refused on the phone — a new code');
      return renew(run, qrRefusedWords);
    case 'expired':
    case 'elsewhere':
      return renew(run);
    case 'failed':
      return endWithError(run, serverWords(poll.answer, 'The QR code could not be checked — try again.'));
    // Keeps the code as it is; the next turn polls again until the deadline brings a new one.
    case 'silent':
      return;
  }
}

/**
 * A different device key means that a sign-in was completed some other way. Having no key at all
 * does not count.
 */
function hasSignedInSince({ keyAtStart }: Run): boolean {
  const key = personSigner()?.publicKey;
  return key !== undefined && key !== keyAtStart;
}

/**
 * One step of the loop, and its order matters: pause, then expiry, then resuming, then the poll.
 * While paused it neither polls nor renews, so a code may run out unnoticed until a window shows
 * again.
 */
async function takeTurn(run: Run): Promise<void> {
  const { current, paused: wasPaused } = run;
  // Focus would be too strict: a code can be scanned from a window that is not in front.
  run.paused = host().windows.pages().length === 0;
  // The pause is reported on its first turn only.
  if (run.paused) return wasPaused ? undefined : report('paused', current);
  // Stands before the resume report, so a code that ran out during the pause is replaced and not
  // shown again.
  if (now() >= current.deadline) return renew(run);
  if (wasPaused) reportStanding(current);
  const poll = await pollHandoff(current.code, current.key);
  // A stop during the poll discards its outcome, even an approval.
  if (!run.stop.signal.aborted) await actOn(run, poll);
}

async function qrLoop(run: Run): Promise<void> {
  // The pace is read anew each round because a renewed code may bring its own. The key is checked
  // after the sleep, so a sign-in made meanwhile ends the loop before another poll, without an
  // event.
  while ((await sleepUnlessAborted(run.current.pollMs, run.stop.signal)) && !hasSignedInSince(run)) await takeTurn(run);
}

/** Answers the first code. Later codes, and the outcome, come as `signinQr` events. */
export async function qrStart(): Promise<QrStarted> {
  // Comes before the obstacle check, so an earlier run ends even when this start is refused.
  qrStop();
  const obstacle = cannotBegin(NO_INTERNET);
  if (obstacle) return obstacle;
  const stop = new AbortController();
  // Stored before the request goes out, so that `qrStop`, or a second start, can reach this one
  // while it waits for its code.
  slot().stop = stop;
  const keyAtStart = personSigner()?.publicKey;
  const current = await newQrCode();
  if (stop.signal.aborted) return refusal('');
  if (!current.ok) return current;
  // Not awaited: the caller gets the first code while the loop runs on. An unexpected error ends
  // the loop and is only logged.
  qrLoop({ stop, current, paused: false, keyAtStart }).catch((error: unknown) =>
    log.warn(`[signin] QR poll stopped: ${errorText(error, 160)}`),
  );
  const { qr, deadline, pollMs } = current;
  // Whole seconds only: a pace of 1500 ms is told as 2, while the loop keeps the exact value.
  return { ok: true, qr, expiresAt: new Date(deadline).toISOString(), pollSeconds: Math.round(pollMs / SECOND_MS) };
}

export function qrStop(): void {
  slot().stop?.abort();
}
