import { groupIban } from '#shared/iban';
import { currencyDecimals } from '#shared/money';
import { shortDayText } from '#shared/written-days';
import { inAnyCurrency, inCurrency, MINUS } from '#shared/written-money';

/** An amount in major units, as in €12.50 or -€3.00. No currency means euro. */
export function fmtMoney(amount: number, currency?: string | null): string {
  const code = currency || 'EUR';
  return inCurrency(amount, code) ?? `${code} ${amount.toFixed(2)}`;
}

/** Minor units in three parts that join to −€1,234.50, so that the cents can be set smaller. */
export function moneyParts(minor: number, currency: string): { sign: string; whole: string; cents: string } {
  const decimals = currencyDecimals(currency);
  const scale = 10 ** decimals;
  const size = Math.abs(minor);
  return {
    sign: minor < 0 ? MINUS : '',
    whole: inAnyCurrency(Math.floor(size / scale), currency, 0),
    cents: decimals === 0 ? '' : `.${String(size % scale).padStart(decimals, '0')}`,
  };
}

/** The same in one piece. */
export function cashMoney(minor: number, currency: string): string {
  const { sign, whole, cents } = moneyParts(minor, currency);
  return `${sign}${whole}${cents}`;
}

/** The day as it is written in the value, whatever the time zone: 19 Oct 2026. */
export function dayWord(value: string | null | undefined): string {
  return value ? shortDayText(value) : '—';
}

/** Two days as a period, naming a shared year once: 3 Mar – 19 Oct 2026. */
export function periodWords(from: string, to: string): string {
  const first = dayWord(from);
  const year = from.slice(0, 4);
  const sharesYear = year === to.slice(0, 4) && first.endsWith(` ${year}`);
  return `${sharesYear ? first.slice(0, -5) : first} – ${dayWord(to)}`;
}

export function ibanGrouped(iban: string | null | undefined): string {
  return groupIban(iban ?? '');
}

/** Null without a name. */
export function firstNameOf(name: string | null | undefined): string | null {
  return name?.trim().split(/\s+/)[0] || null;
}

/** Ties "M/Y" and its like to the name, so that the prefix never ends a line. */
export function keepVesselName(name: string): string {
  return name.replace(/^(M\/Y|S\/Y|M\/V|MY|SY|MV)\s+/i, '$1\u00a0');
}

/** The name of the app a document came from, where it is worth showing. */
export function docSourceLabel(source: string | null | undefined): string | null {
  return source === 'varnholt' ? 'Mossbinder' : null;
}

/** The sentence a failed bridge call was thrown with, without its wrapper and its kind. */
export function ipcErrorText(error: unknown, fallback = 'Something went wrong — try again.'): string {
  const hasMessage = typeof error === 'object' && error !== null && 'message' in error;
  const sentence = String((hasMessage ? error.message : error) ?? '')
    .trim()
    .replace(/^Error invoking remote method '.*?':\s*/, '')
    .replace(/^[A-Za-z]*Error:\s*/, '')
    .trim();
  return sentence || fallback;
}

/** The last part of a path, whichever way its slashes lean. */
export function fileNameOf(path: string | null | undefined, fallback = ''): string {
  return path?.split(/[\\/]/).at(-1) || fallback;
}

/** A reference such as AUR-GAL-0001 gets hyphens at which no line breaks. */
export function keepNumber(text: string): string {
  return text.replace(/\b[A-Z]{2,4}-[A-Z0-9]{2,6}-\d{2,}\b/g, (number) => number.replaceAll('-', '\u2011'));
}
