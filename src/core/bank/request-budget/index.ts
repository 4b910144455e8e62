/** This computer's one request budget. Every request to a bank portal asks it first and reports the answer to it. */
import { AsyncLocalStorage } from 'node:async_hooks';
import { emit } from '#bridge/events';
import { background } from '#core/base/background';
import { host } from '#core/base/host';
import { perRun } from '#core/base/lifecycle';
import { log } from '#core/base/log';
import { signInExpiredFor } from '#core/identity/access';
import { updateGateOn } from '#core/network/registry';
import { get } from '#core/store/managed-clients';
import { jsonSetting } from '#core/store/settings';
import { SERVICE_NAME } from '#shared/addresses';
import { now } from '#shared/clock';
import { HOUR_MS } from '#shared/days';
import { nearTime } from '#shared/written-days';
import { WebbankError } from '../errors';
import { BankBudget, type BudgetStatus, type RequestKind, type RequestOrigin } from './budget';
import { BUDGET, type BudgetNotice, minuteOf } from './refusals';
import type { HostBudget } from './state';

export const BUDGET_KEY = 'bank_budget:';
const UPDATE_FIRST = 'Tolvik paused bank requests from this version — update the app to continue.';
const SIGN_IN_FIRST = `Sign in again to ${SERVICE_NAME} to read the bank. Your data stays on screen from this Mac’s copy.`;

const budgetSetting = (bankHost: string) => jsonSetting<HostBudget>(`${BUDGET_KEY}${bankHost}`);

const origin = new AsyncLocalStorage<RequestOrigin>();
const serverStops = perRun(() => new Map<number, string>());

export const bankBudget = perRun(
  () =>
    new BankBudget({
      now,
      random: Math.random,
      idleSeconds: () => host().system.idleSeconds(),
      serverStop: stopOf,
      load: (bankHost) => budgetSetting(bankHost).get(),
      // What could not be saved stays in memory and goes with the next change.
      save: (bankHost, state) => background('[bank-budget] saving', () => budgetSetting(bankHost).set(state)),
      notify: (notice) => background('[bank-budget] notice', () => tellBudget(notice)),
    }),
);

function stopOf(mcId: number, kind: RequestKind): string | null {
  if (updateGateOn()) return UPDATE_FIRST;
  // The lease cannot be renewed then, so a colleague may be connected by now. Leaving the bank is always right.
  if (kind !== 'logout' && signInExpiredFor(mcId)) return SIGN_IN_FIRST;
  return serverStopOf(mcId);
}

/** Managed clients at the same address share one budget. */
export function budgetHost(mcId: number): string {
  return URL.parse(get(mcId)?.bank_url ?? '')?.host.toLowerCase() || 'unknown';
}

/** Whatever else reads the bank, a person who pays still can. A look at what is new there may be a part of that. */
function leftForPaying(kind: RequestKind): number {
  if (kind !== 'read' || currentOrigin() === 'user') return 0;
  return currentOrigin() === 'look' ? BUDGET.perPayment : BUDGET.keptForPaying;
}

/** Answers the host under which the request must then be settled, exactly once. */
export function admitOrThrow(mcId: number, kind: RequestKind): string {
  const bankHost = budgetHost(mcId);
  const refusal = bankBudget().admit(bankHost, mcId, { kind, origin: currentOrigin(), leaving: leftForPaying(kind) });
  if (refusal)
    throw new WebbankError(refusal.message, refusal.status, `BUDGET_${refusal.code}`, { until: refusal.until });
  return bankHost;
}

/** Status 0 when no answer came. A look that fails says nothing of whether the bank takes the next payment. */
export function settleRequest(bankHost: string, mcId: number, status: number, retryAfter?: string | null): void {
  if (currentOrigin() === 'look' && (status === 0 || status >= 500)) return;
  bankBudget().settle(bankHost, mcId, status, retryAfter);
}

/** The person pressed Try again. Answers why the bank may still not be asked, or null when it may. */
export function resumeBankRequests(mcId: number): string | null {
  return bankBudget().resume(budgetHost(mcId), mcId)?.message ?? null;
}

export function bankBudgetStatus(mcId: number): BudgetStatus & { host: string } {
  const bankHost = budgetHost(mcId);
  return { host: bankHost, ...bankBudget().status(bankHost, mcId) };
}

/** How many requests the hourly and the daily cap still allow. */
export function bankRequestsLeft(mcId: number): number {
  const { lastHour, lastDay } = bankBudgetStatus(mcId);
  return Math.min(BUDGET.perHour - lastHour, BUDGET.perDay - lastDay);
}

/**
 * How many of the payments can go out in a row from now on, and when the next one can. Null if all can. `besides` are the requests
 * that are made beside them.
 */
export function roomForPayments(
  mcId: number,
  count: number,
  besides: number,
): { atOnce: number; nextAt: string } | null {
  const atOnce = Math.max(0, Math.floor((bankRequestsLeft(mcId) - besides) / BUDGET.perPayment));
  if (atOnce >= count) return null;
  // Where nothing was asked in the last hour, it waits for what the first of them are about to ask.
  const nextAt = bankBudget().roomAt(budgetHost(mcId), besides + (atOnce + 1) * BUDGET.perPayment) ?? now() + HOUR_MS;
  return { atOnce, nextAt: minuteOf(nextAt) };
}

/** Why a payment that still takes so many requests is not to go on now; null when it can be finished. */
export function whyNoRoom(mcId: number, requests: number): string | null {
  const roomAt = bankBudget().roomAt(budgetHost(mcId), requests);
  if (roomAt === null) return null;
  return `This payment can be sent from ${nearTime(minuteOf(roomAt))}. Until then, this Mac may not ask the bank often enough to finish it.`;
}

/** How many of them a long reading may take, as it can wait and payments can't. */
export function bankRequestsToSpare(mcId: number): number {
  return Math.max(0, bankRequestsLeft(mcId) - BUDGET.keptForPayday);
}

/** Every bank request started within the work, across its awaits, counts as made in the background. */
export function asBackground<Result>(work: () => Result): Result {
  return origin.run('background', work);
}

/** The same for what a person does and cannot do without: to pay, to use a card, to give an IBAN. It may use up the budget. */
export function asUser<Result>(work: () => Result): Result {
  return origin.run('user', work);
}

/** The same for what is read beside payments, which can do without it. */
export function asLook<Result>(work: () => Result): Result {
  return origin.run('look', work);
}

export function currentOrigin(): RequestOrigin {
  return origin.getStore() ?? null;
}

/** Pauses a managed client's bank requests with the network service's sentence; without one, lets them go again. */
export function setServerStop(mcId: number, sentence?: string | null): void {
  if (sentence) serverStops().set(mcId, sentence);
  else serverStops().delete(mcId);
}

export function serverStopOf(mcId: number): string | null {
  return serverStops().get(mcId) ?? null;
}

function tellBudget(notice: BudgetNotice): void {
  const { mcId, code, message } = notice;
  log.warn(`[bank-budget] ${notice.host}${mcId === null ? '' : ` mc=${mcId}`}: ${code} — ${message}`);
  emit('bankBudget', notice);
  // A session that ran out is everyday news, and the bank panel already shows it.
  const isRoutine = code === 'RESUMED' || (code === 'NEEDS_USER' && message.includes('expired'));
  const { notifications } = host();
  if (!isRoutine && notifications.isSupported()) {
    notifications.show({ title: 'Tolvik stopped asking the bank', body: message });
  }
}
