/** One process's share of a test's time: its timers, and whether it is still at work. */
import { subscribe } from 'node:diagnostics_channel';
import { ClientRequest } from 'node:http';
import { hasWorkUnderWay } from '#core/base/steps';
import type { Cancel, Clock } from '#shared/clock';
import { isRecord } from '#shared/values';

export interface Activity {
  /** Requests that have no answer yet. */
  requests: number;
  /** Whether a pass is under way, or files or an answer's body are still moving. */
  working: boolean;
  /** When its next timer is due; Infinity when it has none. */
  nextDue: number;
}

export interface Participant {
  activity(): Activity | Promise<Activity>;
  /** Sets the time and runs the timers that are due by then. */
  moveTo(time: number): void | Promise<void>;
}

const unanswered = new Set<unknown>();
let bodyMoved = false;

const requestOf = (message: unknown) => (isRecord(message) && isRecord(message.request) ? message.request : {});

subscribe('undici:request:create', (message) => {
  // The request that opens a tunnel never completes.
  if (requestOf(message).method !== 'CONNECT') unanswered.add(requestOf(message));
});
subscribe('undici:request:headers', (message) => unanswered.delete(requestOf(message)));
subscribe('undici:request:error', (message) => unanswered.delete(requestOf(message)));
subscribe('undici:request:bodyChunkReceived', () => {
  bodyMoved = true;
});

// The relay's requests do not go through `fetch`.
subscribe('http.client.request.created', (message) => {
  const request = isRecord(message) && message.request;
  if (!(request instanceof ClientRequest) || request.method === 'CONNECT') return;
  unanswered.add(request);
  request.once('close', () => unanswered.delete(request));
});

/** Time stands still until it is moved. */
export class ManualTimers implements Clock, Participant {
  readonly #timers = new Set<{ due: number; task(): void }>();
  #time: number;
  /** By how much the clock was put back. */
  #lead = 0;

  constructor(time: number) {
    this.#time = time;
    unanswered.clear();
  }

  now(): number {
    return this.#time;
  }

  steady(): number {
    return this.#time + this.#lead;
  }

  /** As when somebody puts right a clock that was ahead. No timer waits longer for it. */
  putBack(ms: number): void {
    this.#time -= ms;
    this.#lead += ms;
    for (const timer of this.#timers) timer.due -= ms;
  }

  schedule(ms: number, task: () => void): Cancel {
    const timer = { due: this.#time + ms, task };
    this.#timers.add(timer);
    return () => void this.#timers.delete(timer);
  }

  activity(): Activity {
    const isMovingFiles = () => process.getActiveResourcesInfo().some((kind) => /^(FSReq|CloseReq)/.test(kind));
    const working = bodyMoved || hasWorkUnderWay() || isMovingFiles();
    bodyMoved = false;
    return { requests: unanswered.size, working, nextDue: Math.min(...[...this.#timers].map(({ due }) => due)) };
  }

  moveTo(time: number): void {
    this.#time = time;
    const dueTimers = [...this.#timers].filter(({ due }) => due <= time).sort((one, other) => one.due - other.due);
    for (const timer of dueTimers) {
      if (this.#timers.delete(timer)) timer.task();
    }
  }
}
