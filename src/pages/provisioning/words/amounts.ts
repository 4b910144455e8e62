/** Quantities in words, and the figures that a person types. */
import { dec } from '#shared/budget/words/formats';
import { marksOf } from '#shared/provisioning/words/languages';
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

/**
 * A typed amount or quantity: "1,234.50", "12,5", "1 000". None for an empty text, and NaN for one that cannot be read
 * or is below zero.
 */
export function parseDecimal(text: string): number | null {
  const figure = text.replace(/\s/g, '');
  if (figure === '') return null;
  // Nobody groups thousands after a bare zero.
  if (/^(\d+,\d{1,2}|0,\d+)$/.test(figure)) return Number(figure.replace(',', '.'));
  if (/^\d{1,3}(,\d{3})+(\.\d*)?$/.test(figure)) return Number(figure.replaceAll(',', ''));
  return /^(\d+\.?\d*|\.\d+)$/.test(figure) ? Number(figure) : Number.NaN;
}
