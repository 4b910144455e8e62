/** How the budget writes money, shares, quantities and days. Its minus is never a hyphen, but in `thousands`. */
import { rhu } from '#shared/budget/engine/exact';
import { clamp, isKeyOf } from '#shared/values';
import { dayIn, SHORT_MONTH_NAMES } from '#shared/written-days';
import { grouped, MINUS, money0, money2 } from '#shared/written-money';
import { local, type TimeZone, timeIn } from '#shared/zones';
import { WORDS } from './table';

/** A fact as a whole number. What is neither a number, a flag nor a text of digits counts as 0. */
export function int(value: unknown): number {
  const numeric =
    typeof value === 'string' ? /^-?\d+$/.test(value.trim()) : ['number', 'boolean'].includes(typeof value);
  const number = numeric ? Number(value) : 0;
  // Adding zero turns a negative zero into a plain one.
  return Number.isFinite(number) ? Math.trunc(number) + 0 : 0;
}

export function thousands(number: number): string {
  return `${number < 0 ? '-' : ''}${grouped(number, ',')}`;
}

/** "+€129,162", "−€3,450" or "€0" */
export function signed0(minor: number, currency = 'EUR'): string {
  return `${rhu(minor, 100) > 0 ? '+' : ''}${money0(minor, currency)}`;
}

/** "€25" or "€1.52" */
export function rate(minor: number, currency = 'EUR'): string {
  return minor % 100 === 0 ? money0(minor, currency) : money2(minor, currency);
}

/** Thousandths: "400" or "45.2". */
export function dec(milli: number): string {
  const size = Math.abs(Math.trunc(milli));
  const decimals = `.${String(size % 1000).padStart(3, '0')}`.replace(/\.?0+$/, '');
  return `${milli <= -1 ? MINUS : ''}${grouped(size / 1000, ',')}${decimals}`;
}

/** Basis points: "15%" or "18.8%". */
export function pct(bp: number): string {
  const tenths = rhu(bp, 10);
  return `${tenths < 0 ? MINUS : ''}${Math.abs(tenths) / 10}%`;
}

export function pctSigned(bp: number): string {
  return `${rhu(bp, 10) > 0 ? '+' : ''}${pct(bp)}`;
}

/** "62%", or a dash when there is no whole to take a share of. */
export function pctOf(part: number, whole: number): string {
  return whole > 0 ? `${Math.round((part * 100) / whole)}%` : '—';
}

/** "1 Apr", of "04-01". */
export function md(monthDay: string): string {
  return `${Number(monthDay.slice(3))} ${SHORT_MONTH_NAMES[Number(monthDay.slice(0, 2)) - 1] ?? ''}`;
}

function monthName(names: readonly string[], month: number): string {
  return names[clamp(month, 1, 12) - 1] ?? '';
}

type Format = (value: unknown, currency: string, timeZone: TimeZone) => string;

const FORMATS = {
  '': (value) => String(value ?? ''),
  money0: (value, currency) => money0(int(value), currency),
  money2: (value, currency) => money2(int(value), currency),
  signed0: (value, currency) => signed0(int(value), currency),
  rate: (value, currency) => rate(int(value), currency),
  int: (value) => thousands(int(value)),
  dec: (value) => dec(int(value)),
  pct: (value) => pct(int(value)),
  pct_signed: (value) => pctSigned(int(value)),
  pct_n: (value) => pct(int(value)).slice(0, -1),
  month: (value) => monthName(WORDS.months, int(value)),
  mon: (value) => monthName(WORDS.mons, int(String(value).slice(5, 7))),
  year: (value) => String(int(value)),
  time: (value, _currency, timeZone) => timeIn(String(value), timeZone),
  day: (value, _currency, timeZone) => dayIn(String(value), timeZone),
  date: (value, _currency, timeZone) => `${dayIn(String(value), timeZone)} ${local(String(value), timeZone).year}`,
} satisfies Record<string, Format>;

/** One fact in a format that a template names. */
export function format(name: string, value: unknown, currency = 'EUR', timeZone: TimeZone = 'UTC'): string {
  if (!isKeyOf(name, FORMATS)) throw new Error(`budget words: no format ${name}`);
  return FORMATS[name](value, currency, timeZone);
}
