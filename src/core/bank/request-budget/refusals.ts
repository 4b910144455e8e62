/** The budget's limits, and what it says when a request may not go. */

import { DAY_MS, localTime, MINUTE_MS, SECOND_MS } from '#shared/days';
import { nearTime, shortMomentText } from '#shared/written-days';

export const BUDGET = {
  perHour: 120,
  perDay: 600,
  /** What a payment takes: the transfer, its document in two steps, its code in three, and a look at what is new or at the payee's bank. */
  perPayment: 7,
  /** Enough to sign in and pay. Whatever runs `asUser` may use them, too. */
  keptForPaying: 20,
  /** Enough to pay ten bills. Long readings can wait until an hour later. */
  keptForPayday: 60,
  /** The least time between the starts of two background windows of one managed client. */
  backgroundGapMs: 15 * MINUTE_MS,
  backgroundWindowMs: 2 * MINUTE_MS,
  backgroundPerWindow: 30,
  idleAfterSec: 300,
  backoffBaseMs: 30 * SECOND_MS,
  backoffMaxMs: 30 * MINUTE_MS,
  /** The least wait after the bank asked for a stop, whatever its Retry-After says. */
  stopDefaultMs: 15 * MINUTE_MS,
  retryAfterMaxMs: DAY_MS,
} as const;

export type RefusalCode =
  | 'SERVER_STOP'
  | 'BANK_STOPPED'
  | 'NO_AUTO_LOGIN'
  | 'NEEDS_USER'
  | 'BACKOFF'
  | 'CAP_HOUR'
  | 'CAP_DAY'
  | 'KEPT_FOR_PAYING'
  | 'IDLE'
  | 'BACKGROUND_WAIT';

export interface Refusal {
  code: RefusalCode;
  /** Becomes the status of the bank error. */
  status: number;
  message: string;
  /** When the request may succeed; null when that depends on a person. */
  until: number | null;
}

export interface BudgetRefusal extends Refusal {
  host: string;
  mcId: number;
}

export interface BudgetNotice {
  host: string;
  mcId: number | null;
  code: RefusalCode | 'RESUMED';
  message: string;
  until: number | null;
}

const SESSION_EXPIRED = 'Bank session expired — sign in to the bank again to continue.';

function refusal(code: RefusalCode, status: number, message: string, until: number | null = null): Refusal {
  return { code, status, message, until };
}

/** The next full minute, as people are told no seconds. */
export function minuteOf(time: number): string {
  return new Date(Math.ceil(time / MINUTE_MS) * MINUTE_MS).toISOString();
}

export const refusals = {
  serverStop: (sentence: string) => refusal('SERVER_STOP', 0, sentence),

  bankStopped(status: number, notBefore: number | null) {
    const wait = notBefore === null ? '' : ` (not before ${localTime(notBefore)})`;
    return refusal(
      'BANK_STOPPED',
      status,
      `The bank asked Tolvik to slow down (HTTP ${status}). Nothing more is sent to it until you press Try again${wait}.`,
    );
  },

  stillStopped: (status: number, until: number) =>
    refusal('BANK_STOPPED', status, `The bank asked Tolvik to wait until ${localTime(until)} — try again then.`, until),

  noAutoLogin: () =>
    refusal('NO_AUTO_LOGIN', 401, 'Tolvik never signs in to the bank by itself — sign in when you are ready.'),

  needsUser(status: number, which: 'this request' | 'a request') {
    const forbidden = `The bank refused ${which} (HTTP 403). Nothing more is sent for this account until you sign in again or press Try again.`;
    return refusal('NEEDS_USER', status, status === 401 ? SESSION_EXPIRED : forbidden);
  },

  backoff: (until: number) =>
    refusal(
      'BACKOFF',
      0,
      `The bank did not answer properly — Tolvik waits before asking again (next try after ${localTime(until)}).`,
      until,
    ),

  hourlyCap: (until: number) =>
    refusal(
      'CAP_HOUR',
      429,
      `This Mac has sent ${BUDGET.perHour} requests to the bank in the last hour — its limit. Bank data shows from this Mac's copy until ${localTime(until)}.`,
      until,
    ),

  dailyCap: (until: number) =>
    refusal(
      'CAP_DAY',
      429,
      `This Mac has sent ${BUDGET.perDay} requests to the bank in the last 24 hours — its limit. Bank data shows from this Mac's copy until ${shortMomentText(until)}.`,
      until,
    ),

  keptForPaying: (until: number) =>
    refusal(
      'KEPT_FOR_PAYING',
      429,
      `Tolvik keeps its last requests to the bank for payments. Bank data shows from this Mac’s copy until ${nearTime(minuteOf(until))}.`,
      until,
    ),

  idle: () => refusal('IDLE', 0, 'Not asked while nobody is using this Mac — the bank is asked when you are back.'),

  backgroundWait: (until: number) =>
    refusal(
      'BACKGROUND_WAIT',
      0,
      'Not asked in the background now — the bank is asked at most every 15 minutes unless you ask.',
      until,
    ),
};
