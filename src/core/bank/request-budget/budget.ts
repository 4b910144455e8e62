import { getOrCreate } from '#shared/collections';
import { DAY_MS, HOUR_MS, SECOND_MS } from '#shared/days';
import { clamp } from '#shared/values';
import { BUDGET, type BudgetNotice, type BudgetRefusal, type Refusal, type RefusalCode, refusals } from './refusals';
import { countFromNow, type HostBudget, readHostBudget, type SessionBudget, sessionOf } from './state';

export type RequestKind = 'read' | 'write' | 'login' | 'logout';
export type RequestOrigin = 'background' | 'user' | 'look' | null;

/** None of these may throw. */
export interface BankBudgetDeps {
  now(): number;
  /** From 0 to 1. */
  random(): number;
  idleSeconds(): number;
  /** Why this managed client's bank may not be asked now, whatever the budget allows. */
  serverStop(mcId: number, kind: RequestKind): string | null;
  load(host: string): unknown;
  save(host: string, state: HostBudget): void;
  notify(notice: BudgetNotice): void;
}

export interface BudgetRequest {
  kind?: RequestKind;
  origin?: RequestOrigin;
  /** How many requests it has to leave for others. */
  leaving?: number;
}

export interface BudgetStatus extends Pick<HostBudget, 'coolUntil'>, Pick<SessionBudget, 'needsUser'> {
  lastHour: number;
  lastDay: number;
  stopped: HostBudget['stop'];
}

/** A refusal that the person has been told of. `mcId` is null for one that concerns the whole host. */
interface Episode {
  host: string;
  mcId: number | null;
  code: RefusalCode;
}

const HOST_WIDE: RefusalCode[] = ['BANK_STOPPED', 'CAP_HOUR', 'CAP_DAY', 'KEPT_FOR_PAYING', 'BACKOFF'];
const NEVER_TOLD: RefusalCode[] = ['IDLE', 'BACKGROUND_WAIT'];

/** The wait that a Retry-After header asks for, in seconds or as a date; null when it asks for none. */
export function retryAfterMs(value: string | null | undefined, now: number): number | null {
  const given = value?.trim();
  if (!given) return null;
  if (/^\d+$/.test(given)) return Number(given) * SECOND_MS;
  const date = Date.parse(given);
  return Number.isNaN(date) ? null : Math.max(0, date - now);
}

/** Decides whether this computer may send a request to a bank host, from what it sent and how the bank answered. */
export class BankBudget {
  readonly #deps: BankBudgetDeps;
  readonly #hosts = new Map<string, HostBudget>();
  #told: Episode[] = [];

  constructor(deps: BankBudgetDeps) {
    this.#deps = deps;
  }

  /** Counts the request and answers null when it may be sent. */
  admit(host: string, mcId: number, request: BudgetRequest = {}): BudgetRefusal | null {
    const budget = this.#budgetOf(host);
    const refusal = this.#refusalOf(budget, mcId, request);
    if (refusal) {
      this.#tell(host, mcId, refusal);
      return { ...refusal, host, mcId };
    }
    budget.stamps.push(this.#deps.now());
    this.#deps.save(host, budget);
    return null;
  }

  /** Records how the bank answered an admitted request: status 0 when it did not. */
  settle(host: string, mcId: number, status: number, retryAfter?: string | null): void {
    const budget = this.#budgetOf(host);
    const now = this.#deps.now();
    if (status === 423 || status === 429) {
      const wait = clamp(retryAfterMs(retryAfter, now) ?? 0, BUDGET.stopDefaultMs, BUDGET.retryAfterMaxMs);
      budget.stop = { status, at: now, until: now + wait };
      this.#tell(host, mcId, refusals.bankStopped(status, now + wait));
    } else if (status === 401 || status === 403) {
      sessionOf(budget, mcId).needsUser = { status, at: now };
      this.#tell(host, mcId, refusals.needsUser(status, 'a request'));
    } else if (status === 0 || status >= 500) {
      budget.failures += 1;
      budget.coolUntil = now + backoffMs(budget.failures, this.#deps.random());
      this.#forget(host, null, ['BACKOFF']);
    } else if (status >= 200 && status < 400) {
      budget.failures = 0;
      budget.coolUntil = 0;
    }
    this.#deps.save(host, budget);
  }

  signedIn(host: string, mcId: number): void {
    const budget = this.#budgetOf(host);
    sessionOf(budget, mcId).needsUser = null;
    this.#forget(host, mcId, ['NEEDS_USER', 'NO_AUTO_LOGIN']);
    this.#deps.save(host, budget);
  }

  /** The person pressed Try again. Answers the refusal that still stands. */
  resume(host: string, mcId: number | null): BudgetRefusal | null {
    const budget = this.#budgetOf(host);
    if (mcId !== null) sessionOf(budget, mcId).needsUser = null;
    budget.failures = 0;
    budget.coolUntil = 0;
    this.#forget(host, mcId, ['NEEDS_USER', 'BACKOFF', 'NO_AUTO_LOGIN']);
    if (budget.stop && this.#deps.now() >= budget.stop.until) {
      budget.stop = null;
      this.#forget(host, null, ['BANK_STOPPED']);
    }
    this.#deps.save(host, budget);
    if (budget.stop) return { ...refusals.stillStopped(budget.stop.status, budget.stop.until), host, mcId: mcId ?? 0 };
    this.#deps.notify({ host, mcId, code: 'RESUMED', message: 'Bank requests can go again.', until: null });
    return null;
  }

  status(host: string, mcId: number | null): BudgetStatus {
    const budget = this.#budgetOf(host);
    const now = this.#deps.now();
    return {
      lastHour: within(HOUR_MS, budget.stamps, now).length,
      lastDay: within(DAY_MS, budget.stamps, now).length,
      stopped: budget.stop,
      coolUntil: budget.coolUntil,
      needsUser: mcId === null ? null : sessionOf(budget, mcId).needsUser,
    };
  }

  /** When the caps have room for so many more requests; null when they have now. */
  roomAt(host: string, count: number): number | null {
    const now = this.#deps.now();
    return roomUnderBothCaps(within(DAY_MS, this.#budgetOf(host).stamps, now), now, count);
  }

  #budgetOf(host: string): HostBudget {
    const budget = getOrCreate(this.#hosts, host, () => readHostBudget(this.#deps.load(host)));
    countFromNow(budget, this.#deps.now());
    return budget;
  }

  /** The first rule that applies decides. */
  #refusalOf(budget: HostBudget, mcId: number, request: BudgetRequest): Refusal | null {
    const { kind = 'read', origin = null, leaving = 0 } = request;
    const now = this.#deps.now();
    const session = sessionOf(budget, mcId);
    const serverStop = this.#deps.serverStop(mcId, kind);
    if (serverStop) return refusals.serverStop(serverStop);
    const { stop } = budget;
    if (stop) return refusals.bankStopped(stop.status, now < stop.until ? stop.until : null);

    const isIdle = this.#deps.idleSeconds() >= BUDGET.idleAfterSec;
    const isBackground = origin === 'background' || (origin !== 'user' && isIdle);
    if (kind === 'login' && isBackground) return refusals.noAutoLogin();
    if (kind !== 'login' && session.needsUser) return refusals.needsUser(session.needsUser.status, 'this request');
    if (now < budget.coolUntil) return refusals.backoff(budget.coolUntil);

    budget.stamps = within(DAY_MS, budget.stamps, now);
    const cap = capReached(budget.stamps, now) ?? capTooNear(budget.stamps, now, leaving);
    // A logout does not wait for somebody to come back: a colleague's session beside the open one would lock the account.
    if (cap || !isBackground || kind === 'logout') return cap;
    return isIdle ? refusals.idle() : enterBackgroundWindow(session, now);
  }

  /** Tells the person once, until the episode is forgotten. */
  #tell(host: string, mcId: number, { code, message, until }: Refusal): void {
    if (NEVER_TOLD.includes(code)) return;
    const who = HOST_WIDE.includes(code) ? null : mcId;
    if (this.#told.some((told) => told.host === host && told.mcId === who && told.code === code)) return;
    this.#told.push({ host, mcId: who, code });
    this.#deps.notify({ host, mcId, code, message, until });
  }

  /** Forgets the host's own episodes of these codes and those of the managed client; with null, of every client. */
  #forget(host: string, mcId: number | null, codes: RefusalCode[]): void {
    const isMeant = (told: Episode) => mcId === null || told.mcId === null || told.mcId === mcId;
    this.#told = this.#told.filter((told) => !(told.host === host && codes.includes(told.code) && isMeant(told)));
  }
}

function within(spanMs: number, stamps: number[], now: number): number[] {
  return stamps.filter((stamp) => now - stamp < spanMs);
}

/** When a cap has room for so many more requests; null when it has now. */
function roomAt(sent: number[], count: number, cap: number, spanMs: number): number | null {
  const inTheWay = sent.toSorted((one, other) => one - other)[sent.length + count - cap - 1];
  return inTheWay === undefined ? null : inTheWay + spanMs;
}

function roomUnderCaps(lastDay: number[], now: number, count: number) {
  return {
    hour: roomAt(within(HOUR_MS, lastDay, now), count, BUDGET.perHour, HOUR_MS),
    day: roomAt(lastDay, count, BUDGET.perDay, DAY_MS),
  };
}

function roomUnderBothCaps(lastDay: number[], now: number, count: number): number | null {
  const { hour, day } = roomUnderCaps(lastDay, now, count);
  return hour === null && day === null ? null : Math.max(hour ?? 0, day ?? 0);
}

function capReached(lastDay: number[], now: number): Refusal | null {
  const { hour, day } = roomUnderCaps(lastDay, now, 1);
  if (hour !== null) return refusals.hourlyCap(hour);
  return day === null ? null : refusals.dailyCap(day);
}

function capTooNear(lastDay: number[], now: number, leaving: number): Refusal | null {
  const roomAt = roomUnderBothCaps(lastDay, now, 1 + leaving);
  return roomAt === null ? null : refusals.keptForPaying(roomAt);
}

/** Counts the request into the session's window, opening a new one when it is time. */
function enterBackgroundWindow(session: SessionBudget, now: number): Refusal | null {
  const age = now - session.bgStart;
  if (age >= BUDGET.backgroundGapMs) {
    session.bgStart = now;
    session.bgCount = 0;
  } else if (age > BUDGET.backgroundWindowMs || session.bgCount >= BUDGET.backgroundPerWindow) {
    return refusals.backgroundWait(session.bgStart + BUDGET.backgroundGapMs);
  }
  session.bgCount += 1;
  return null;
}

/** Doubles with each failure, give or take a fifth so that several computers do not return together. */
function backoffMs(failures: number, random: number): number {
  const base = Math.min(BUDGET.backoffMaxMs, BUDGET.backoffBaseMs * 2 ** (failures - 1));
  return Math.round(Math.min(BUDGET.backoffMaxMs, base * (0.8 + 0.4 * clamp(random, 0, 1))));
}
