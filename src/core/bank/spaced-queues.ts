import { SerialQueues } from '#shared/async';
import { now, sleep } from '#shared/clock';

/** Runs each managed client's tasks one at a time, with a least gap between their starts. */
export class SpacedQueues {
  readonly #gapMs: number;
  readonly #queues = new SerialQueues<number>();
  readonly #lastStarts = new Map<number, number>();

  constructor(gapMs: number) {
    this.#gapMs = gapMs;
  }

  /** `guard` runs when the task's turn comes. If it throws, the task fails at once and does not count as started. */
  run<Result>(mcId: number, task: () => Promise<Result>, guard?: () => void): Promise<Result> {
    return this.#queues.run(mcId, async () => {
      guard?.();
      const elapsed = now() - (this.#lastStarts.get(mcId) ?? Number.NEGATIVE_INFINITY);
      // A clock that was set back must not stall the queue for longer than one gap.
      if (elapsed < this.#gapMs) await sleep(this.#gapMs - Math.max(0, elapsed));
      this.#lastStarts.set(mcId, now());
      return task();
    });
  }
}
