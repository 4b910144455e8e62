/** How the dashboard writes amounts, shares and days. */
import { shortMoney } from '#pages/charts/words';
import { fmtMoney } from '#pages/kit/format';
import type { Balances } from '#shared/balances';
import { compareText } from '#shared/text';

const FITS = 14;

export const money = fmtMoney;

/** "€1.2k" */
export function compact(major: number, currency?: string | null): string {
  return shortMoney(major, currency || 'EUR');
}

/** The full amount where it is at most `max` characters long, else the short one. */
export function fitted(major: number, currency: string | null | undefined, max = FITS): string {
  const full = money(major, currency);
  return full.length <= max ? full : compact(major, currency);
}

export function centsFit(minor: number, currency: string | null | undefined, max = FITS): string {
  return fitted(minor / 100, currency, max);
}

export function pct(fraction: number): string {
  return `${Math.round(fraction * 100)}%`;
}

/** How much is done. While anything is left, that is never 100%. */
export function pctDone(fraction: number): string {
  return fraction < 1 ? pct(Math.min(fraction, 0.99)) : pct(fraction);
}

/** The largest in size first. */
export function byMagnitude(amounts: Balances): [currency: string, amount: number][] {
  return Object.entries(amounts)
    .filter(([, amount]) => Number.isFinite(amount))
    .sort(([codeA, a], [codeB, b]) => Math.abs(b) - Math.abs(a) || compareText(codeA, codeB));
}

/** "ISM · technical" */
export function roleText(roles: readonly string[]): string {
  return roles.map((role) => (role.toLowerCase() === 'ism' ? 'ISM' : role)).join(' · ');
}
