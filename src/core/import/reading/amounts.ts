/** Amounts and currencies as people write them. */
import type { DecimalDetection } from '#shared/import/lines';
import type { DecimalStyle } from '#shared/import/platforms';
import { round2 } from '#shared/money';

/** The first that the text holds. "CA$" comes before "A$", which it contains. */
const CURRENCY_SIGNS: readonly [sign: string, currency: string][] = [
  ['€', 'EUR'],
  ['£', 'GBP'],
  ['US$', 'USD'],
  ['USD', 'USD'],
  ['CHF', 'CHF'],
  ['CA$', 'CAD'],
  ['A$', 'AUD'],
  ['AUD', 'AUD'],
  ['C$', 'CAD'],
  ['CAD', 'CAD'],
  ['NZ$', 'NZD'],
  ['HK$', 'HKD'],
  ['$', 'USD'],
  ['¥', 'JPY'],
  ['JPY', 'JPY'],
  ['KN', 'HRK'],
  ['HRK', 'HRK'],
  ['₺', 'TRY'],
  ['TL', 'TRY'],
];

/** The digits and marks, without the point of an abbreviation: "100,00 kr." and "Fr. 100.00" have one mark each. */
function figuresOf(text: string): string {
  const amount = text.replace(/(?<=\p{L})[.,]|[.,](?!\s*\d)/gu, '');
  return amount.replace(/[^\d.,]+/g, '');
}

/** The decimal mark that the value shows. Null for one that can be read either way, such as "1,000". */
export function decimalOf(text: string): DecimalStyle | null {
  const figures = figuresOf(text);
  const point = figures.lastIndexOf('.');
  const comma = figures.lastIndexOf(',');
  if (point < 0 && comma < 0) return null;
  if (point >= 0 && comma >= 0) return point > comma ? 'dot' : 'comma';
  const mark = Math.max(point, comma);
  const isRepeated = figures.indexOf(figures.charAt(mark)) < mark;
  if (isRepeated) return point >= 0 ? 'comma' : 'dot';
  if (figures.length - mark - 1 === 3) return null;
  return point >= 0 ? 'dot' : 'comma';
}

/** The decimal mark of a whole file, and why. */
export function detectDecimal(values: readonly string[]): DecimalDetection {
  const styles = values.map(decimalOf);
  const points = styles.filter((style) => style === 'dot').length;
  const commas = styles.filter((style) => style === 'comma').length;
  if (points + commas === 0) {
    return { style: 'dot', ambiguous: true, why: 'no amount in the file shows its decimal mark' };
  }
  const style = commas > points ? 'comma' : 'dot';
  if (points > 0 && commas > 0) {
    const counts = `${points} with a decimal point, ${commas} with a decimal comma`;
    return { style, ambiguous: true, why: `the file mixes both marks (${counts})` };
  }
  const example = values[styles.indexOf(style)]?.trim();
  const mark = style === 'comma' ? 'comma' : 'point';
  return { style, ambiguous: false, why: `amounts like ${example} use a decimal ${mark}` };
}

/** The text without its mark of a negative amount: brackets, "CR", or a minus before or after. */
function readSign(written: string): { text: string; negative: boolean } {
  // The dash of "12.-" stands for the cents.
  let text = written.trim().replace(/(?<=\d[.,])[-–—]+$/, '');
  let negative = false;
  if (text.startsWith('(') && text.endsWith(')')) {
    text = text.slice(1, -1).trim();
    negative = true;
  }
  const credit = /\d\s*(cr|credit)\.?$/i.exec(text);
  if (credit) {
    text = text.slice(0, credit.index + 1);
    negative = true;
  }
  if (text.endsWith('-')) {
    text = text.slice(0, -1);
    negative = true;
  }
  return { text, negative: negative || /^\D*[-−–]/.test(text) };
}

/** To the cent. The file's style decides only where the amount itself does not tell. Null without a digit. */
export function parseAmount(written: string, style: DecimalStyle = 'dot'): number | null {
  const { text, negative } = readSign(written);
  const figures = figuresOf(text);
  if (!/\d/.test(figures)) return null;
  const mark = (decimalOf(figures) ?? style) === 'comma' ? ',' : '.';
  const at = figures.lastIndexOf(mark);
  const digits = (part: string) => part.replace(/\D+/g, '');
  const whole = at < 0 ? figures : figures.slice(0, at);
  const decimals = at < 0 ? '' : figures.slice(at + 1);
  const amount = Number(`${digits(whole)}.${digits(decimals)}`);
  if (!Number.isFinite(amount)) return null;
  return negative ? 0 - round2(amount) : round2(amount);
}

/** The code of a currency, or of the sign or code beside an amount. */
export function currencyOf(written: string): string | null {
  const text = written.trim().toUpperCase();
  if (/^[A-Z]{3}$/.test(text)) return text;
  const signed = CURRENCY_SIGNS.find(([sign]) => text.includes(sign));
  return signed?.[1] ?? /\b[A-Z]{3}\b/.exec(text)?.[0] ?? null;
}
