/**
 * Rounding and minor units. Banks speak in main units (12.5), our own records in minor units (1250). Those of cash books and
 * payment requests are the currency's smallest; those of bills, orders, payroll and budgets are hundredths, also of a yen.
 */

/** As ISO 4217 has them. `Intl` knows what shops write, and gives the forint, the lek and the rupiah no decimals. */
const WITHOUT_DECIMALS = new Set('BIF CLP DJF GNF ISK JPY KMF KRW PYG RWF UGX UYI VND VUV XAF XOF XPF'.split(' '));
const WITH_THREE_DECIMALS = new Set('BHD IQD JOD KWD LYD OMR TND'.split(' '));

/** How many make a euro, at least: it may be a few times as many. Of all other currencies, about one does. */
const PER_EURO = new Map(
  Object.entries({
    10: 'CNY CZK DKK DOP EGP HKD MAD MDL MKD MUR MVR MXN NOK PHP SCR SEK THB TRY TTD TWD UAH UYU ZAR',
    100: 'ALL AMD CRC CVE DZD HUF INR ISK JMD JPY KES KZT LKR PKR RSD RUB VUV XAF XOF XPF',
    1000: 'ARS CLP COP KRW MMK NGN TZS UGX',
    10000: 'IDR KHR LAK LBP PYG VND',
  }).flatMap(([count, codes]) => codes.split(' ').map((code) => [code, Number(count)] as const)),
);

/** What is smaller than this is only the noise of a sum. */
export const HALF_CENT = 0.005;

/** Halves go up, so -0.125 becomes -0.12. Signed fingerprints depend on exactly this arithmetic. */
export function roundTo(value: number, decimals: number): number {
  const scale = 10 ** decimals;
  // Adding zero turns a negative zero, which would print as "-0.00", into a plain one.
  return Math.round(value * scale) / scale + 0;
}

export function round2(value: number): number {
  return roundTo(value, 2);
}

export function round6(value: number): number {
  return roundTo(value, 6);
}

/** Whole hundredths, whatever the currency: for comparing and bucketing amounts. */
export function toCents(amount: number): number {
  return Math.round(amount * 100) + 0;
}

/** Hundredths for sums: a dinar's thousandths stay, as tenths of them. */
export function exactCents(amount: number): number {
  return roundTo(amount * 100, 1);
}

export function currencyDecimals(currency: string | null | undefined): 0 | 2 | 3 {
  const code = currency?.toUpperCase() ?? '';
  if (WITHOUT_DECIMALS.has(code)) return 0;
  return WITH_THREE_DECIMALS.has(code) ? 3 : 2;
}

/** In hundredths. Nobody writes a forint's, and what is paid in cash is rounded to its smallest coin, of five. */
export function smallestUnit(currency: string | null | undefined): 1 | 100 {
  return currency?.toUpperCase() === 'HUF' || currencyDecimals(currency) === 0 ? 100 : 1;
}

/**
 * What is worth so many euros, by the order of its size alone: for telling what is small, round or a usual fee in any currency, and
 * the same on every device and day.
 */
export function aboutEuros(euros: number, currency: string | null | undefined): number {
  return euros * (PER_EURO.get(currency?.toUpperCase() ?? '') ?? 1);
}

/** To the decimals of the currency. Without one, to the most that any has, which still ends the noise of a sum. */
export function roundMoney(value: number, currency?: string | null): number {
  return roundTo(value, currency ? currencyDecimals(currency) : 3);
}

/** Whole units of the currency's last decimal, as cash books and payment requests count them. */
export function toMinor(amount: number, currency: string | null | undefined): number {
  return Math.round(amount * 10 ** currencyDecimals(currency)) + 0;
}

export function fromMinor(minor: number, currency: string | null | undefined): number {
  return minor / 10 ** currencyDecimals(currency);
}

/** Bills, orders and budgets count hundredths in every currency, where cash books count its smallest unit. */
export function minorToHundredths(minor: number, currency: string | null | undefined): number {
  return toCents(fromMinor(minor, currency));
}

export function hundredthsToMinor(hundredths: number, currency: string | null | undefined): number {
  return Math.round((hundredths * 10 ** currencyDecimals(currency)) / 100);
}
