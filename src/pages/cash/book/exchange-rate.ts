import { fromMinor } from '#shared/money';

/** What one unit of the paid currency bought, with four decimals. */
export function impliedRate(outMinor: number, outCurrency: string, inMinor: number, inCurrency: string): string | null {
  if (outMinor <= 0 || inMinor <= 0) return null;
  const rate = fromMinor(inMinor, inCurrency) / fromMinor(outMinor, outCurrency);
  return Number.isFinite(rate) ? rate.toFixed(4) : null;
}

export function typedCurrency(typed: string): string | null {
  const code = typed.trim().toUpperCase();
  return /^[A-Z]{3}$/.test(code) ? code : null;
}
