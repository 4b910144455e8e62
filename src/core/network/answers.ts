/** What every answer of the network service may tell us besides its data: the time, and trouble with the session. */
import { background } from '#core/base/background';
import { perRun } from '#core/base/lifecycle';
import { loadSession, setServerTime } from '#core/identity/session-store';
import { ANSWER_CODES } from '#shared/answer-codes';
import { SECOND_MS } from '#shared/days';
import { isPresent, record } from '#shared/values';

export interface PersonProblem {
  /** `forbidden`: not a member of the company any more. `session`: the sign-in is no longer valid. */
  kind: 'forbidden' | 'session';
  code: number;
  url: string;
}

const SESSION_CODES = new Set<number>([
  ANSWER_CODES.sessionExpired,
  ANSWER_CODES.deviceRevoked,
  ANSWER_CODES.tokenReplaced,
]);
const DIGITS = /^\d+$/;

interface Listeners {
  personProblem?: (problem: PersonProblem) => void;
  stepUpNeeded?: (url: string) => void;
}

const listeners = perRun<Listeners>(() => ({}));

/** Replaces the one listener. */
export function onPersonProblem(listener: (problem: PersonProblem) => void): void {
  listeners().personProblem = listener;
}

/** Replaces the one listener, which is given the URL that was refused. */
export function onStepUpNeeded(listener: (url: string) => void): void {
  listeners().stepUpNeeded = listener;
}

/** The answer code of a body. */
export function innerCode(body: unknown): number | null {
  const { code } = record(record(record(body).error).innererror);
  if (typeof code === 'number') return code;
  return typeof code === 'string' && DIGITS.test(code) ? Number(code) : null;
}

/** Whether the request was refused only for its timestamp, so that signing it again will do. */
export function isClockRefusal({ status, code }: { status: number; code: number | null }): boolean {
  return status === 401 && code === ANSWER_CODES.clockSkew;
}

export function isExpiredSignIn({ status, code }: { status: number; code: number | null }): boolean {
  return status === 401 && (code === ANSWER_CODES.sessionExpired || code === ANSWER_CODES.tokenReplaced);
}

/** In Unix seconds. */
function serverTimeOf(body: unknown): number | null {
  const { error, data } = record(body);
  const time = [error, record(error).innererror, data, body].map((place) => record(place).server_time).find(isPresent);
  if (typeof time === 'number') return time;
  if (typeof time !== 'string') return null;
  return DIGITS.test(time) ? Number(time) : Date.parse(time) / SECOND_MS;
}

export function observeServerTime({ headers }: { headers: Headers }): void {
  const seconds = headers.get('X-Tolvik-Server-Time')?.trim() ?? '';
  if (/^\d{9,11}$/.test(seconds)) setServerTime(Number(seconds));
}

/** Signing in again ends the earlier sign-in, and what is refused to that one says nothing of the new one. */
function isOfThisSignIn(headers: HeadersInit | undefined): boolean {
  return new Headers(headers).get('authorization') === `Bearer ${loadSession()?.token}`;
}

/** To be called with the answer to every person-signed request, and with that request's headers. It never throws. */
export function observePersonResponse(
  status: number,
  body: unknown,
  url: string,
  headers: HeadersInit | undefined,
): void {
  const code = innerCode(body);
  if (code === null) return;
  const { personProblem, stepUpNeeded } = listeners();
  if (code === ANSWER_CODES.clockSkew) {
    const seconds = serverTimeOf(body);
    if (seconds !== null) setServerTime(seconds);
  } else if (status === 403 && code === ANSWER_CODES.stepUpNeeded) {
    background('[network] noting a paused company', () => stepUpNeeded?.(url));
  } else if (status === 403 && code === ANSWER_CODES.notAMember) {
    background('[network] noting a refusal', () => personProblem?.({ kind: 'forbidden', code, url }));
  } else if (status === 401 && SESSION_CODES.has(code) && isOfThisSignIn(headers)) {
    background('[network] noting a session problem', () => personProblem?.({ kind: 'session', code, url }));
  }
}
