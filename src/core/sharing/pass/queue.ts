import { attempt, background } from '#core/base/background';
import { sleep } from '#shared/clock';

interface Item {
  id: number;
  force: boolean;
  /** Releases everyone who asked for this run. */
  waiters: PromiseWithResolvers<void>;
}

interface QueueOptions {
  /** How many companies run at once. */
  limit?: number;
  /** A worker's pause after a run, while others wait. */
  gapMs?: number;
  /** Whether even a plain request for a running company gets a run after that one. */
  queueRunning?: boolean;
}

type Run = (id: number, force: boolean) => Promise<void>;

/** Companies that run at the same time in each pool. */
export const POOL = 4;
export const COMPANION_POOL: QueueOptions = { limit: POOL, queueRunning: true };

/** Runs a few companies at a time, never one of them twice at once, and the one on screen first. */
export class SyncQueue {
  readonly #run: Run;
  readonly #options: Required<QueueOptions>;
  readonly #items: Item[] = [];
  readonly #running = new Set<number>();
  #workers = 0;
  #onScreen: number | null = null;

  constructor(run: Run, { limit = 1, gapMs = 0, queueRunning = false }: QueueOptions = {}) {
    this.#run = run;
    this.#options = { limit: Math.max(1, Math.floor(limit)), gapMs: Math.max(0, gapMs), queueRunning };
  }

  /** Whether the company waits or runs. */
  has(id: number): boolean {
    return this.#running.has(id) || this.#items.some((item) => item.id === id);
  }

  /** In the order in which they started. */
  get runningIds(): number[] {
    return [...this.#running];
  }

  /** The waiting companies, in the order in which they will run. */
  get pending(): number[] {
    return this.#inRunOrder().map((item) => item.id);
  }

  get size(): number {
    return this.#items.length;
  }

  setOnScreen(id: number | null): void {
    this.#onScreen = id;
  }

  /** Settles when the run has ended or was removed, and never rejects. */
  push(id: number, { front = false, force = false } = {}): Promise<void> {
    const waiting = this.#items.find((item) => item.id === id);
    if (!waiting && this.#running.has(id) && !force && !this.#options.queueRunning) return Promise.resolve();

    const item = waiting ?? { id, force, waiters: Promise.withResolvers<void>() };
    item.force ||= force;
    if (front) {
      if (waiting) this.#take(waiting);
      this.#items.unshift(item);
    } else if (!waiting) {
      this.#items.push(item);
    }
    this.#pump();
    return item.waiters.promise;
  }

  /** A run that has started is left to finish. */
  remove(id: number): void {
    const item = this.#items.find((waiting) => waiting.id === id);
    if (item) this.#take(item).waiters.resolve();
  }

  #inRunOrder(): Item[] {
    return this.#items.toSorted((a, b) => Number(b.id === this.#onScreen) - Number(a.id === this.#onScreen));
  }

  #take(item: Item): Item {
    this.#items.splice(this.#items.indexOf(item), 1);
    return item;
  }

  #next(): Item | undefined {
    return this.#inRunOrder().find((item) => !this.#running.has(item.id));
  }

  #pump(): void {
    while (this.#workers < this.#options.limit && this.#next()) {
      this.#workers += 1;
      background('[netsync] a worker', () => this.#work());
    }
  }

  async #work(): Promise<void> {
    for (let item = this.#next(); item; item = this.#next()) {
      const { id, force, waiters } = this.#take(item);
      this.#running.add(id);
      await attempt(`[netsync] mc=${id}: a run`, () => this.#run(id, force));
      this.#running.delete(id);
      waiters.resolve();
      if (this.#options.gapMs > 0 && this.size > 0) await sleep(this.#options.gapMs);
    }
    this.#workers -= 1;
  }
}
