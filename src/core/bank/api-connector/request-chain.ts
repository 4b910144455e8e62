import { WebbankError } from '../errors';
import { SpacedQueues } from '../spaced-queues';

/** Spaces an API bank's requests for each managed client, and sends none for a client whose credential is dead. */
export class RequestChain {
  readonly #queues: SpacedQueues;
  readonly #deadReasons = new Map<number, string>();

  constructor(gapMs: number) {
    this.#queues = new SpacedQueues(gapMs);
  }

  markDead(mcId: number, reason: string): void {
    this.#deadReasons.set(mcId, reason);
  }

  clearDead(mcId: number): void {
    this.#deadReasons.delete(mcId);
  }

  /** The reason, when the client is marked. */
  isDead(mcId: number): string | null {
    return this.#deadReasons.get(mcId) ?? null;
  }

  run<Result>(mcId: number, task: () => Promise<Result>): Promise<Result> {
    return this.#queues.run(mcId, task, () => {
      const reason = this.isDead(mcId);
      if (reason !== null) throw new WebbankError(reason, 401, 'SESSION_DEAD');
    });
  }
}
