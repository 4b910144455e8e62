/** Splits of a whole amount into whole parts that add up to it exactly. */
import { BAD_MONTHS, no } from './checks';
import { big, compareBig, floorDiv, floorMod, safe, sumBig, type Whole } from './exact';

/** Each part is its share rounded down; the units left over go to the largest remainders, the earlier part first. */
export function spreadByBig(total: Whole, weights: readonly Whole[]): bigint[] {
  const amount = big(total);
  const allWeights = sumBig(weights);
  const shares = weights.map((weight) => {
    const product = amount * big(weight);
    return { part: floorDiv(product, allWeights), remainder: floorMod(product, allWeights) };
  });
  const leftOver = amount - sumBig(shares.map((share) => share.part));
  const byRemainder = shares.toSorted((left, right) => compareBig(right.remainder, left.remainder));
  for (const share of byRemainder.slice(0, Number(leftOver))) share.part += 1n;
  return shares.map((share) => share.part);
}

export function spreadBy(total: Whole, weights: readonly Whole[]): number[] {
  return spreadByBig(total, weights).map(safe);
}

export function spreadWeights(total: Whole, weightsBp: readonly number[]): number[] {
  if (sumBig(weightsBp) !== 10_000n) no('the month phasing does not add up to 10,000', BAD_MONTHS);
  return spreadBy(total, weightsBp);
}

export function spreadEven(total: Whole): number[] {
  return spreadBy(total, twelve(1));
}

/** The same figure for every month. */
export function twelve<Value>(value: Value): Value[] {
  return new Array<Value>(12).fill(value);
}

/** Adds to one figure of a list, in place. */
export function addAt(figures: number[], index: number, amount: number): void {
  figures[index] = (figures[index] ?? 0) + amount;
}
