/**
 * Long work, written once as a generator that yields wherever it could pause. A caller that needs the answer now runs
 * it `atOnce`; a background pass runs it `inTurns`, so that the windows stay alive.
 */

import { nextTurn } from '#shared/async';
import { atOnce, eachInSteps, type Steps } from '#shared/steps';
import { inThisRun, onStop, perRun } from './lifecycle';

export { atOnce, eachInSteps, type Steps };

/** Work that the core's stop interrupts is ended there, so that it lets go of what it holds. */
const underWay = perRun(() => {
  const all = new Set<Steps<unknown>>();
  onStop(() => {
    for (const steps of all) abandon(steps);
  });
  return all;
});

/** Ends the steps where they stand. Their `finally` blocks run, and the queries that they iterate are closed. */
export function abandon(steps: Steps<unknown>): void {
  steps.return(undefined);
}

/** While somebody waits, a pass takes one turn in so many. Turns that nobody else needs go by within microseconds. */
const TURNS_LEFT_TO_OTHERS = 10;

const queue = perRun(() => ({ lastTurn: Promise.resolve(), awaited: 0 }));

async function patientTurn(): Promise<void> {
  await nextTurn();
  for (let left = 1; left < TURNS_LEFT_TO_OTHERS && queue().awaited > 0; left++) await nextTurn();
}

/** One step to a turn, however many passes are under way, so that their steps never add up to a long pause. */
function ownTurn(): Promise<void> {
  const turns = queue();
  turns.lastTurn = turns.lastTurn.then(patientTurn);
  return turns.lastTurn;
}

/** Until it ends, the background's passes leave most turns to it, and to all that it waits for. */
export async function awaited<Result>(work: () => Result | Promise<Result>): Promise<Result> {
  const turns = queue();
  turns.awaited += 1;
  try {
    return await work();
  } finally {
    turns.awaited -= 1;
  }
}

/** Long passes get no turn until the answer is called, so that something more pressing has the event loop to itself. */
export function holdTurns(): () => void {
  const { promise, resolve } = Promise.withResolvers<void>();
  queue().lastTurn = promise;
  return resolve;
}

export const hasWorkUnderWay = () => underWay().size > 0;

async function drive<Result>(steps: Steps<Result>, pause: () => Promise<void>): Promise<Result> {
  const all = underWay().add(steps);
  try {
    for (;;) {
      const step = steps.next();
      if (step.done) return step.value;
      await inThisRun(pause());
    }
  } finally {
    all.delete(steps);
  }
}

/**
 * The first step runs before this returns, so work that never pauses is as good as synchronous. As soon and as long as it
 * `isUrgent`, it goes on like `promptly`.
 */
export function inTurns<Result>(steps: Steps<Result>, isUrgent = () => false): Promise<Result> {
  return drive(steps, () => (isUrgent() ? nextTurn() : ownTurn()));
}

/** For work that a person is waiting for: it takes every turn, and does not queue behind the background's passes. */
export function promptly<Result>(steps: Steps<Result>): Promise<Result> {
  return drive(steps, nextTurn);
}

export function* mapInSteps<Item, Mapped>(
  items: Iterable<Item>,
  size: number,
  map: (item: Item) => Mapped,
): Steps<Mapped[]> {
  const mapped: Mapped[] = [];
  yield* eachInSteps(items, size, (item) => mapped.push(map(item)));
  return mapped;
}

export function listInSteps<Item>(items: Iterable<Item>, size: number): Steps<Item[]> {
  return mapInSteps(items, size, (item) => item);
}
