/** What the consumers have in common. None of them may stop a batch, so each step logs its own failure. */
import { backgroundAfter } from '#core/base/background';
import { log } from '#core/base/log';
import { isInactive } from '#core/identity/access';
import { primaryIdForUid } from '#core/store/companies';
import type { Cancel } from '#shared/clock';
import { errorText } from '#shared/errors';

/** `what` is the whole beginning of the line: "[receipts] mc=3: receipts not worked". */
export function warnFailed(what: string, error: unknown): void {
  log.warn(`${what}: ${errorText(error, 200)}`);
}

/** The step's result, or null when it failed. */
export function guarded<Result>(what: string, step: () => Result): Result | null {
  try {
    return step();
  } catch (error) {
    warnFailed(what, error);
    return null;
  }
}

/** Access that cannot be read is no reason to leave a company's work undone. */
export function isActive(mcId: number): boolean {
  return guarded(`[sync] mc=${mcId}: access not read`, () => isInactive(mcId)) !== true;
}

export function activeCompanies(uids: readonly string[]): { uid: string; mcId: number }[] {
  return uids.flatMap((uid) => {
    const mcId = primaryIdForUid(uid);
    return mcId !== null && isActive(mcId) ? [{ uid: uid.toLowerCase(), mcId }] : [];
  });
}

/** One job at a time for each company. However often it is asked for during a run, it runs once more afterwards. */
export class CompanyJobs {
  readonly #timers = new Map<number, Cancel>();
  readonly #running = new Map<number, Promise<void>>();
  readonly #askedAgain = new Set<number>();
  readonly #what: string;
  readonly #job: (mcId: number) => Promise<void>;

  constructor(what: string, job: (mcId: number) => Promise<void>) {
    this.#what = what;
    this.#job = job;
  }

  /** Restarts the company's timer. */
  request(mcId: number, delayMs: number): void {
    this.#timers.get(mcId)?.();
    const cancel = backgroundAfter(delayMs, this.#what, () => this.runNow(mcId));
    this.#timers.set(mcId, cancel);
  }

  runNow(mcId: number): Promise<void> {
    const running = this.#running.get(mcId);
    if (running) {
      this.#askedAgain.add(mcId);
      return running;
    }
    const run = Promise.resolve().then(() => this.#work(mcId));
    this.#running.set(mcId, run);
    return run;
  }

  async #work(mcId: number): Promise<void> {
    try {
      do await this.#job(mcId);
      while (this.#askedAgain.delete(mcId));
    } finally {
      this.#running.delete(mcId);
    }
  }
}
