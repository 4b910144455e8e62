/** Quantities in words, and the figures that a person types. */
import { dec } from '#shared/budget/words/formats';
import { marksOf } from '#shared/provisioning/words/languages';
import { typedHundredths } from '#shared/typed-amount';
import { isKeyOf } from '#shared/values';
import { UNIT_WORDS } from './tables';

const WORDS = { ...marksOf('en').units, ...UNIT_WORDS };

/** One word for every unit; one that has none is said as it is. */
export function unitWord(milli: number, unit: string): string {
  const [one = unit, several = unit] = isKeyOf(unit, WORDS) ? WORDS[unit] : [];
  return milli === 1000 ? one : several;
}

/** "1.5 kilos" */
export function qtyWords(milli: number, unit: string | null | undefined): string {
  return unit ? `${dec(milli)} ${unitWord(milli, unit)}` : dec(milli);
}

/** "6 btl = 1 case", of a pack of more than one. */
export function packWords(pack: { size: number; unit: string } | null | undefined): string | null {
  return pack && pack.size > 1 ? `${pack.size} ${pack.unit} = 1 case` : null;
}

/** The hundredths of a typed price. None while the field is empty, and NaN for what cannot be read. */
export function typedPrice(text: string, currency: string): number | null {
  if (text.trim() === '') return null;
  return typedHundredths(text, currency, { allowZero: true, allowSign: true }) ?? Number.NaN;
}

export function priceRefusal(what: string): string {
  return `The price of ${what} cannot be read: write it like 1,200 or 12.50`;
}
