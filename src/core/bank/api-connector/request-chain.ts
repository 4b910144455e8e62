import { WebbankError } from '../errors';
import { SpacedQueues } from '../spaced-queues';

type Credential = string | null | undefined;

/** Spaces an API bank's requests for each managed client, and sends none for a client whose credential is dead. */
export class RequestChain {
  readonly #queues: SpacedQueues;
  readonly #credentialOf: (mcId: number) => Credential;
  readonly #dead = new Map<number, { credential: Credential; reason: string }>();

  constructor(gapMs: number, credentialOf: (mcId: number) => Credential) {
    this.#queues = new SpacedQueues(gapMs);
    this.#credentialOf = credentialOf;
  }

  /** Says nothing of a credential that takes its place, which may also arrive from the network service. */
  markDead(mcId: number, credential: Credential, reason: string): void {
    this.#dead.set(mcId, { credential, reason });
  }

  clearDead(mcId: number): void {
    this.#dead.delete(mcId);
  }

  /** The reason, when the client is marked. */
  isDead(mcId: number): string | null {
    const mark = this.#dead.get(mcId);
    return mark && mark.credential === this.#credentialOf(mcId) ? mark.reason : null;
  }

  run<Result>(mcId: number, task: () => Promise<Result>): Promise<Result> {
    return this.#queues.run(mcId, task, () => {
      const reason = this.isDead(mcId);
      if (reason !== null) throw new WebbankError(reason, 401, 'SESSION_DEAD');
    });
  }
}
