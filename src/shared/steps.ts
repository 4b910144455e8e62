/** Long work as a generator that yields wherever it could pause. The core can also run it in turns. */

export type Steps<Result = void> = Generator<void, Result, void>;

export function atOnce<Result>(steps: Steps<Result>): Result {
  for (;;) {
    const step = steps.next();
    if (step.done) return step.value;
  }
}

/** Pauses after every `size` items. Choose a size that takes some ten milliseconds. */
export function* eachInSteps<Item>(items: Iterable<Item>, size: number, work: (item: Item) => void): Steps {
  let done = 0;
  for (const item of items) {
    work(item);
    if (++done % size === 0) yield;
  }
}
