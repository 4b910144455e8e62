/** What a document's items come to once the discounts among them are taken off what they reduce. */
import { sumBy } from '#shared/collections';
import { HALF_CENT } from '#shared/money';
import type { VatLineItem } from '../document';
import { natureByCategory, natureByWords } from '../natures';

export type PricedItem = VatLineItem & { total: number };

function kindOf({ description, category }: VatLineItem) {
  return natureByWords(description) ?? natureByCategory(category);
}

/** The items of the kind that the discount names, of those the ones at its rate. */
function reducedBy(discount: PricedItem, items: readonly PricedItem[]): readonly PricedItem[] {
  const matching = (pool: readonly PricedItem[], isMatch: (item: PricedItem) => boolean) => {
    const found = pool.filter(isMatch);
    return found.length > 0 ? found : pool;
  };
  const kind = kindOf(discount);
  const ofItsKind = kind ? matching(items, (item) => kindOf(item) === kind) : items;
  return matching(ofItsKind, ({ vatRate }) => vatRate === discount.vatRate);
}

/** What is charged, each less its share of the discounts, which have the other sign. */
export function lessDiscounts(items: readonly PricedItem[]): PricedItem[] {
  const sign = Math.sign(sumBy(items, ({ total }) => total));
  let left = items.filter(({ total }) => Math.sign(total) === sign);
  for (const discount of items.filter(({ total }) => Math.sign(total) === -sign)) {
    const reduced = reducedBy(discount, left);
    const share = Math.max(0, 1 + discount.total / sumBy(reduced, ({ total }) => total));
    left = left.map((item) => {
      if (!reduced.includes(item)) return item;
      const vatAmount = typeof item.vatAmount === 'number' ? item.vatAmount * share : null;
      return { ...item, total: item.total * share, vatAmount };
    });
  }
  return left.filter(({ total }) => Math.abs(total) > HALF_CENT);
}
