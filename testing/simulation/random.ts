import { createHash } from 'node:crypto';

/** Choices that are the same for the same seed, on every machine. */
export class Random {
  readonly #seed: number;
  #draws = 0;

  constructor(seed: number) {
    this.#seed = seed;
  }

  /** A whole number from 0 up to, but not including, the limit. */
  below(limit: number): number {
    return (
      createHash('sha256')
        .update(`${this.#seed}:${this.#draws++}`)
        .digest()
        .readUInt32BE() % limit
    );
  }

  oneIn(times: number): boolean {
    return this.below(times) === 0;
  }

  of<Item>(items: readonly Item[]): Item {
    const item = nth(items, this.below(items.length));
    if (item === undefined) throw new Error('There is nothing to choose from.');
    return item;
  }

  weighted<Name extends string>(weights: readonly (readonly [Name, number])[]): Name {
    return this.of(weights.flatMap(([name, weight]) => Array<Name>(weight).fill(name)));
  }
}

/** Counts round and round, so that a plan can choose among things of which it does not know how many there will be. */
export function nth<Item>(items: readonly Item[], count: number): Item | undefined {
  return items[count % items.length];
}
