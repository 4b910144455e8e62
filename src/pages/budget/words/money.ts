/**
 * Money and shares as the budget's screens write them, from hundredths. The currency's sign is the platform's. In sentences
 * of the word tables it is the table's own: see `money0` in `written-money`.
 */
import { rhu } from '#shared/budget/engine/exact';
import { pctSigned } from '#shared/budget/words/formats';
import { currencyDecimals } from '#shared/money';
import { inAnyCurrency, MINUS, symbol } from '#shared/written-money';

function written(minor: number, size: number, ccy: string, digits: number): string {
  return `${minor < 0 ? MINUS : ''}${inAnyCurrency(size, ccy || 'EUR', digits)}`;
}

/** "€2,036,063". A negative amount keeps its minus even when it rounds to nothing. */
export function screenMoney0(minor: number, ccy: string): string {
  return written(minor, Math.round(Math.abs(minor) / 100), ccy, 0);
}

/** "€1,701,935.48", and "ISK 1,701,935", as nobody writes a króna's hundredths. */
export function screenMoney2(minor: number, ccy: string): string {
  return written(minor, Math.abs(minor) / 100, ccy, Math.min(2, currencyDecimals(ccy)));
}

/** "+€129,162" */
export function screenSigned0(minor: number, ccy: string): string {
  return `${minor > 0 ? '+' : ''}${screenMoney0(minor, ccy)}`;
}

/** With cents only when there are some. */
export function mx(minor: number, ccy: string): string {
  return minor % 100 === 0 ? screenMoney0(minor, ccy) : screenMoney2(minor, ccy);
}

/** As `mx`, with a plus before a rise. */
export function sgn(minor: number, ccy: string): string {
  return `${minor > 0 ? '+' : ''}${mx(minor, ccy)}`;
}

/** To the nearest hundred major units. */
export function to100(minor: number): number {
  return rhu(Math.round(minor), 10_000) * 10_000;
}

/** " +6.5%", to follow an amount. */
export function pctBp(bp: number | null | undefined): string {
  return typeof bp === 'number' ? ` ${pctSigned(bp)}` : '';
}

/** "€ a litre", as a field asks for it. */
export function aLitre(ccy: string): string {
  return `${symbol(ccy).trim()} a litre`;
}
