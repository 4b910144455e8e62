/** The lines of an order that is being built. */
import type { OrderDetail } from '#core/provisioning/orders/reads';
import type { ItemView } from '#core/provisioning/stock/items';
import type { Department } from '#shared/budget/heads';
import { headOf } from '#shared/provisioning/order/budget-money';
import { currencyOf, lineValue } from '#shared/provisioning/order/rules';
import { isOneOf } from '#shared/values';

export interface BuilderLine {
  /** Null for free text. */
  item: string | null;
  text: string;
  unit: string;
  /** Whole units; 1 for an item that does not come in packs. */
  pack: number;
  qty_milli: number;
  /** For one unit. It counts only while the order is in its currency. */
  price: { minor: number; currency: string } | null;
  price_to_confirm: boolean;
  allergens: string[];
  /** The budget head on which a saved line was booked. */
  head: string | null;
  high_value: boolean;
}

export type LineUse = 'crew_mess' | 'technical' | 'guest' | 'owner' | 'yacht';

export function lineFromItem(item: ItemView): BuilderLine {
  const { last_price: last, pack } = item;
  const size = pack?.size && pack.size > 1 ? pack.size : 1;
  return {
    item: item.item,
    text: item.name,
    unit: item.unit ?? 'pc',
    pack: size,
    qty_milli: Math.round(size * 1000),
    price: last && { minor: last.minor, currency: last.currency },
    price_to_confirm: !last,
    allergens: item.allergens,
    head: null,
    high_value: item.high_value,
  };
}

export function freeLine(text: string): BuilderLine {
  const nothing = { item: null, price: null, price_to_confirm: true, allergens: [], head: null, high_value: false };
  return { ...nothing, text, unit: 'pc', pack: 1, qty_milli: 1000 };
}

/** What there is to reorder, as lines. An item that has left the catalogue since is left out. */
export function suggestedLines(
  suggestions: readonly { item: string; suggest_milli: number }[],
  items: readonly ItemView[],
): BuilderLine[] {
  return suggestions.flatMap(({ item, suggest_milli }) => {
    const known = items.find((view) => view.item === item);
    return known ? [{ ...lineFromItem(known), qty_milli: suggest_milli }] : [];
  });
}

/** The lines of a saved draft. `headOf` gives the head of a line of the budget. */
export function savedLines(
  { answer: { order } }: OrderDetail,
  items: readonly ItemView[],
  headOf: (line: string) => string | null,
): BuilderLine[] {
  return order.lines.map((line) => {
    const item = items.find((view) => view.item === line.item);
    const minor = line.price_minor ?? null;
    return {
      ...(item ? lineFromItem(item) : freeLine(line.text)),
      item: line.item ?? null,
      text: line.text,
      unit: line.unit || item?.unit || 'pc',
      qty_milli: line.qty_milli,
      price: minor === null ? null : { minor, currency: currencyOf(order) },
      price_to_confirm: minor === null || line.price_to_confirm === true,
      allergens: line.allergens ?? [],
      head: line.line ? headOf(line.line) : null,
    };
  });
}

/** The lines of an earlier order. What is known of an item's allergens may have changed since. */
export function linesAgain(earlier: OrderDetail, items: readonly ItemView[]): BuilderLine[] {
  return savedLines(earlier, items, () => null).map((line) => {
    const item = items.find((view) => view.item === line.item);
    return { ...line, allergens: item?.allergens ?? line.allergens };
  });
}

/** The price in the order's currency. One in another currency is no price: the supplier has to say theirs. */
export function priceIn({ price }: BuilderLine, currency: string): number | null {
  return price?.currency === currency ? price.minor : null;
}

export function estimateOf(line: BuilderLine, currency: string): number {
  return lineValue({ qty_milli: line.qty_milli, price_minor: priceIn(line, currency) });
}

/** The budget head on which a line counts. That of a saved line holds while the order is for the same thing as then. */
export function headOfLine(
  line: BuilderLine,
  itemHead: string | null | undefined,
  { dept, use }: { dept: Department; use: LineUse },
  saved: OrderDetail['answer']['order'] | undefined,
): string | null {
  const isAsSaved = saved?.dept === dept && saved.lines.some((each) => (each.use ?? use) === use);
  return (isAsSaved ? line.head : null) ?? headOf({ dept }, { use }, itemHead);
}

/** Food is provisions whichever department orders it. */
export function kindOfOrder(dept: Department, lines: readonly BuilderLine[]): 'parts' | 'provisions' | 'stores' {
  if (dept === 'engineering') return 'parts';
  const isFood = lines.some(({ allergens, head }) => allergens.length > 0 || head === 'O03');
  return isOneOf(dept, ['deck', 'interior']) && !isFood ? 'stores' : 'provisions';
}
