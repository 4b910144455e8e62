import { background } from '#core/base/background';

const HISTORY_PARALLEL = 3;

interface HistoryWork {
  run(uid: string): Promise<void>;
  onScreen(): string | null;
  /** Also called when the run failed: the log is then read without the history. */
  onDone(uid: string): void;
}

/** Brings companies' histories a few at a time, the company on screen first. */
export class HistoryQueue {
  readonly waiting: string[] = [];
  readonly running = new Set<string>();
  readonly #work: HistoryWork;
  readonly #limit: number;

  constructor(work: HistoryWork, limit = HISTORY_PARALLEL) {
    this.#work = work;
    this.#limit = limit;
  }

  get size(): number {
    return this.waiting.length + this.running.size;
  }

  has(uid: string): boolean {
    return this.running.has(uid) || this.waiting.includes(uid);
  }

  add(uids: readonly string[]): void {
    for (const uid of uids) {
      if (!this.has(uid)) this.waiting.push(uid);
    }
    this.pump();
  }

  peek(): string | null {
    const onScreen = this.#work.onScreen();
    return this.waiting.find((uid) => uid === onScreen) ?? this.waiting[0] ?? null;
  }

  /** Runs already started go on, and still report. */
  clear(): void {
    this.waiting.length = 0;
  }

  pump(): void {
    while (this.running.size < this.#limit) {
      const uid = this.peek();
      if (uid === null) return;
      this.waiting.splice(this.waiting.indexOf(uid), 1);
      this.running.add(uid);
      background('[sync] bringing a history', () => this.#run(uid).finally(() => this.#finish(uid)));
    }
  }

  async #run(uid: string): Promise<void> {
    await this.#work.run(uid);
  }

  #finish(uid: string): void {
    this.running.delete(uid);
    try {
      this.#work.onDone(uid);
    } finally {
      this.pump();
    }
  }
}
