/** The clock of a test. It moves only when the test says so, for the core, the sandbox and every device alike. */
import { setImmediate as nextTurn, setTimeout as pause } from 'node:timers/promises';
import { onTestFinished } from 'vitest';
import { cancelAllTimers, setClock, systemClock } from '#shared/clock';
import { sumBy } from '#shared/collections';
import { HOUR_MS } from '#shared/days';
import { ManualTimers, type Participant } from './timers';

/** A Monday, at an hour when nearly every time zone has the same date. */
const DEFAULT_START = '2026-06-15T10:00:00.000Z';

const QUIET_TURNS = 4;
/** After so many turns the wait is for something slow, which needs the processor more than this loop does. */
const EAGER_TURNS = 200;
const SETTLE_LIMIT_MS = 100_000;

export class TestClock {
  readonly #timers: ManualTimers;
  readonly #participants = new Set<Participant>();
  /** Counts the requests that wait on purpose, which settling does not wait for. */
  parked = () => 0;

  constructor(timers: ManualTimers) {
    this.#timers = timers;
    this.#participants.add(this.#timers);
  }

  now(): number {
    return this.#timers.now();
  }

  /** Moves the time on, stopping at each timer on the way until the requests that it started are answered. */
  async advance(ms: number): Promise<void> {
    const end = this.now() + ms;
    for (let due = await this.#nextDue(); due <= end; due = await this.#nextDue()) await this.#moveTo(due);
    await this.#moveTo(end);
    await this.settle();
  }

  /** Moves the time on in one step, as after the computer slept: each overdue timer runs once. Use it for days. */
  async jump(ms: number): Promise<void> {
    await this.settle();
    await this.#moveTo(this.now() + ms);
    await this.settle();
  }

  /** Puts this process's clock back, and so the core's and the sandbox's, but not another device's. */
  putBack(ms: number): void {
    this.#timers.putBack(ms);
  }

  /** Awaits a call that sleeps on its way, moving from timer to timer until it is done. */
  async run<Value>(call: Promise<Value>): Promise<Value> {
    let isDone = false;
    const finish = () => {
      isDone = true;
    };
    call.then(finish, finish);
    const end = this.now() + HOUR_MS;
    for (let due = await this.#nextDue(); !isDone && due <= end; due = await this.#nextDue()) await this.#moveTo(due);
    return call;
  }

  /** Waits, with the time standing still, until no request and no file operation is under way. */
  async settle(): Promise<void> {
    await this.#nextDue();
  }

  /** Has another process keep this time. */
  join(participant: Participant): void {
    this.#participants.add(participant);
  }

  async #moveTo(time: number): Promise<void> {
    await Promise.all([...this.#participants].map((participant) => participant.moveTo(time)));
  }

  /** Settles, and answers when the next timer of any process is due. */
  async #nextDue(): Promise<number> {
    const limit = performance.now() + SETTLE_LIMIT_MS;
    let quietTurns = 0;
    for (let turn = 0; performance.now() < limit; turn++) {
      await (turn > EAGER_TURNS && quietTurns === 0 ? pause(1) : nextTurn());
      const all = await Promise.all([...this.#participants].map((participant) => participant.activity()));
      const isBusy = all.some(({ working }) => working) || sumBy(all, ({ requests }) => requests) > this.parked();
      quietTurns = isBusy ? 0 : quietTurns + 1;
      if (quietTurns === QUIET_TURNS) return Math.min(...all.map(({ nextDue }) => nextDue));
    }
    throw new Error('The traffic never settled. A stand-in that waits on purpose must wait through `park`.');
  }
}

/** Takes the place of the real time until the test ends. `startCore` does so by itself. */
export function startClock(start = DEFAULT_START): TestClock {
  const timers = new ManualTimers(Date.parse(start));
  setClock(timers);
  onTestFinished(() => {
    cancelAllTimers();
    setClock(systemClock);
  });
  return new TestClock(timers);
}
