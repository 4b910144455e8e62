/** Failures, the back-off that follows them, and companies that the service pauses. */
import { log } from '#core/base/log';
import { NotSignedIn } from '#core/network/errors';
import { shortUids } from '#core/sharing/context';
import { saveCursor } from '#core/sharing/cursors';
import { memory } from '#core/sharing/memory';
import { SERVICE_NAME } from '#shared/addresses';
import { ANSWER_CODES } from '#shared/answer-codes';
import { steadyNow } from '#shared/clock';
import { SECOND_MS } from '#shared/days';
import { errorText } from '#shared/errors';
import type { Reply } from '../transport';

/** By the number of failures in a row. */
const BACKOFF_MS = [5, 15, 30, 60].map((seconds) => seconds * SECOND_MS);

/**
 * Index 3, the 60 s entry. A fourth or later failure in a row waits no longer than the third.
 */
export const LONGEST_BACKOFF_FAILURES = BACKOFF_MS.length - 1;

function backoffMs(): number {
  // The count is the index itself: one failure waits 15 s, two wait 30 s. The minimum keeps a
  // longer run inside the list.
  return BACKOFF_MS[Math.min(memory().failures, LONGEST_BACKOFF_FAILURES)] ?? 0;
}

export function inBackoff(): boolean {
  const { failures, lastFailAt } = memory();
  // The steady clock keeps a corrected system time from stretching the wait. At exactly the full
  // wait a call may go out again.
  return failures > 0 && steadyNow() - lastFailAt < backoffMs();
}

export function resetBackoff(): void {
  Object.assign(memory(), { failures: 0, lastFailAt: 0 });
}

/** Waits as if at least so many calls had failed, the last one now. */
export function backOff(failures: number): void {
  const engine = memory();
  // The larger number wins, so a caller can lengthen a run of failures but not shorten it. With 0
  // the count stays as it is, and a run without failures still waits for nothing.
  engine.failures = Math.max(engine.failures, failures);
  engine.lastFailAt = steadyNow();
}

export function ranThrough(): void {
  resetBackoff();
  memory().lastError = null;
}

export function fail(error: unknown): void {
  const engine = memory();
  if (error instanceof NotSignedIn) {
    // Trying again cannot help before a sign-in, so this counts as no failure. The flag stops the
    // ticks instead.
    engine.needsSignIn = true;
    engine.lastError = null;
    return;
  }
  // Has to come before the log line, which prints the new count and wait: "failure 1, next try in
  // 15 s".
  backOff(engine.failures + 1);
  engine.lastError = errorText(error, 200);
  log.warn(`[sync] ${engine.lastError} (failure ${engine.failures}, next try in ${backoffMs() / SECOND_MS} s)`);
}

export function unexpectedStatus(route: string, { status, message }: Reply): Error {
  return new Error(`${route}: HTTP ${status} ${message}`.trim());
}

/** "403 2095", or "403" where the answer has no code. */
export function statusAndCode({ status, code }: Reply): string {
  return code === null ? String(status) : `${status} ${code}`;
}

export function pauseCompany(uid: string): void {
  saveCursor(uid, { paused: ANSWER_CODES.stepUpNeeded });
}

/** A whole call was refused until the administrator's pass-through is renewed. */
export function pauseNamed(route: 'heads' | 'changes', companies: Record<string, { paused: number | null }>): void {
  // Companies that the answer lists without this code are left unpaused.
  const named = Object.keys(companies).filter((uid) => companies[uid]?.paused === ANSWER_CODES.stepUpNeeded);
  const anyNamed = named.length > 0;
  for (const uid of named) pauseCompany(uid);
  memory().lastError = anyNamed ? null : `${SERVICE_NAME} asks for your authenticator code`;
  // Once the named companies are paused, the others can go on at once. With none named, the same
  // call would be refused again, so it waits at least 15 s.
  backOff(anyNamed ? 0 : 1);
  const what = anyNamed ? `paused ${shortUids(named)}` : 'no company named; nothing paused, retried after the backoff';
  log.warn(`[sync] ${route}: 403 2096 — ${what}`);
}
