/** What the stock says of one item. */
import type { ItemView } from '#core/provisioning/stock/items';
import { valueMilli } from '#shared/budget/rules/advance-and-stock';
import { dec } from '#shared/budget/words/formats';
import { joinPresent } from '#shared/text';
import { isPresent } from '#shared/values';
import { dayLong } from '#shared/written-days';
import { money2 } from '#shared/written-money';
import { scheduleWords } from '../words/counts';
import { allergenText } from '../words/preferences';
import { packSizeWords } from '../words/tables';

interface Known {
  /** When the item's home place is counted, if it is one of the places. */
  schedule?: { every: string; blind?: boolean } | null;
  /** The name of the budget line under which it is bought. */
  line?: string | null;
}

/** "12,345" or "1.5", and a dash for none. */
export function units(milli: number | null | undefined): string {
  return isPresent(milli) ? dec(milli) : '–';
}

export function unitsOf(milli: number, unit: string | null): string {
  return joinPresent([units(milli), unit], ' ');
}

export function binWords({ bin }: Pick<ItemView, 'bin'>): string | null {
  return bin && `bin ${bin}`;
}

export function parWords({ par, unit }: Pick<ItemView, 'par' | 'unit'>): string {
  return par ? joinPresent([`${units(par.min_milli)}–${units(par.max_milli)}`, unit], ' ') : '–';
}

/** Up to the par's maximum. Null when there is nothing to fill up, or no count to reckon from. */
function suggestWords({ par, on_hand_milli: held, unit }: ItemView): string | null {
  if (!par || held === null || held >= par.max_milli) return null;
  const { max_milli: max } = par;
  return `${unitsOf(max - held, unit)} · up to the maximum, ${units(max)} − ${units(held)} on hand`;
}

function priceWords({ last_price: last, supplier }: ItemView): string | null {
  return last && joinPresent([money2(last.minor, last.currency), last.on && dayLong(last.on), supplier?.name]);
}

/** Each fact with its name, in the order in which they are shown. */
export function itemWords(item: ItemView, { schedule, line }: Known = {}): [name: string, words: string][] {
  const { on_hand_milli: held, unit, location, pack, last_price: last, allergens, budget_head: head } = item;
  const size = pack?.size ?? 1;
  const onHand = held === null ? 'Not counted yet' : joinPresent([unitsOf(held, unit), location?.name, binWords(item)]);
  const facts: [string, string | null | false | undefined][] = [
    ['On hand', onHand],
    ['Suggests', suggestWords(item)],
    ['Pack', size > 1 && packSizeWords(size, unit)],
    ['Last price', priceWords(item)],
    ['Value at cost', last && held !== null && money2(valueMilli(held, last.minor), last.currency)],
    ['Allergens', allergens.map(allergenText).join(', ') || 'none'],
    ['Counted', schedule && location && `${scheduleWords(schedule.every, schedule.blind)} · with the ${location.name}`],
    ['Budget line', head && joinPresent([head, line])],
  ];
  return facts.flatMap(([name, words]) => (words ? [[name, words]] : []));
}

/** A par level as the person left it: null for none, NaN for what is no quantity. */
export function typedLevel({ value, valueAsNumber, validity }: HTMLInputElement): number | null {
  if (value === '' && !validity.badInput) return null;
  return valueAsNumber >= 0 ? Math.round(valueAsNumber * 1000) : Number.NaN;
}

interface Levels {
  min: number | null;
  max: number | null;
}

/** Why the levels cannot be saved as an item's par. */
export function whyNotPar({ min, max }: Levels, stored: ItemView['par']): string | null {
  if (Number.isNaN(min) || Number.isNaN(max)) return 'Par is a quantity of the item’s unit';
  if (min === (stored?.min_milli ?? null) && max === (stored?.max_milli ?? null)) return 'Nothing changed yet';
  if ((min === null) !== (max === null)) return 'Fill in both, or neither';
  return min !== null && max !== null && min > max ? 'The minimum is above the maximum' : null;
}
