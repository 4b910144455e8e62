/** The company that a piece of work is for. It follows the work through every wait, and chooses its AI credential. */
import { AsyncLocalStorage } from 'node:async_hooks';
import { perRun } from '#core/base/lifecycle';

const context = perRun(() => new AsyncLocalStorage<number>());

export function withCompany<Result>(mcId: number, work: () => Result): Result {
  return context().run(mcId, work);
}

/** The managed client given to the innermost `withCompany`; null outside of one. */
export function workingCompany(): number | null {
  return context().getStore() ?? null;
}
