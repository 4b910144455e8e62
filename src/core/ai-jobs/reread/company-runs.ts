import { scopeIds } from '#core/store/companies';

/** Keeps a job to one run for each company, whichever of its banks asks, and carries a request to stop to that run. */
export class CompanyRuns {
  readonly #runs = new Map<number, AbortController>();

  #keyOf(mcId: number): number {
    return scopeIds(mcId)[0] ?? mcId;
  }

  has(mcId: number): boolean {
    return this.#runs.has(this.#keyOf(mcId));
  }

  /** Does nothing while no run is under way. */
  stop(mcId: number): void {
    this.#runs.get(this.#keyOf(mcId))?.abort();
  }

  /** The caller has made sure with `has` that the company is free. */
  async run<Result>(mcId: number, job: (stop: AbortSignal) => Promise<Result>): Promise<Result> {
    const key = this.#keyOf(mcId);
    const controller = new AbortController();
    this.#runs.set(key, controller);
    try {
      return await job(controller.signal);
    } finally {
      this.#runs.delete(key);
    }
  }
}
