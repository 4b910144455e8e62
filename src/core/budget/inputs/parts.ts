/** A payment that paid for several things has an item for each: the first has its id, and the others that id with their number. */
import { rhu } from '#shared/budget/engine/exact';
import type { MoneyItem } from '#shared/budget/report/records';
import { sumBy } from '#shared/collections';

/** The id of the payment that a split part is of. */
export const wholeOf = (target: string) => target.replace(/#\d+$/, '');

/** By the weight of each part, whatever these come to. The last takes what rounding has left. */
export function splitInto(whole: MoneyItem, parts: readonly (Partial<MoneyItem> & { cents: number })[]): MoneyItem[] {
  const total = sumBy(parts, ({ cents }) => cents);
  if (total <= 0) return [whole];
  let left = whole.amount_minor;
  return parts.map(({ cents, ...own }, index) => {
    const amount = index === parts.length - 1 ? left : rhu(BigInt(whole.amount_minor) * BigInt(cents), total);
    left -= amount;
    return {
      ...whole,
      ...own,
      target: index === 0 ? whole.target : `${whole.target}#${index + 1}`,
      amount_minor: amount,
    };
  });
}
