import { sum } from '#shared/collections';

/**
 * The purchase that a refund gives back, of its supplier's, the last first. It names none, so it goes with the last one of its
 * sum. Where a part was kept, that is the last that cost more. Undefined where none cost as much.
 */
export function refundedOf<Purchase>(
  cents: number,
  purchases: readonly Purchase[],
  /** Of each thing that was bought with it, in the refund's currency. None in another. */
  costsOf: (purchase: Purchase) => readonly number[],
): Purchase | undefined {
  return (
    purchases.find((purchase) => costsOf(purchase).includes(cents)) ??
    purchases.find((purchase) => sum(costsOf(purchase)) >= cents)
  );
}
