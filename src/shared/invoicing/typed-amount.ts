const SIGNS_AND_SPACES = /[€$£\s]/g;
const CURRENCY_CODE = /[a-z]{3}/gi;
const ENDS_IN_DECIMALS = /,\d{1,2}$/;
/** Nobody groups thousands after a bare zero: "0,500" is no amount, and must never be read as five hundred. */
const GROUPING_COMMA = /(?<=^[1-9][\d,]*),(?=\d{3}(?:\D|$))/g;

/** An amount as it stands on an invoice ("1,500.00", "€ 1 500,00", "EUR 12") in hundredths; null when it is none. */
export function minorOfTyped(text: string): number | null {
  const figure = text.replace(SIGNS_AND_SPACES, '').replace(CURRENCY_CODE, '');
  const hasDecimalComma = ENDS_IN_DECIMALS.test(figure) && !/\.\d/.test(figure);
  const plain = hasDecimalComma ? figure.replaceAll('.', '').replace(',', '.') : figure.replace(GROUPING_COMMA, '');
  const [, whole, decimals = ''] = /^(\d+)(?:\.(\d{1,2}))?$/.exec(plain) ?? [];
  const minor = whole === undefined ? null : Number(whole + decimals.padEnd(2, '0'));
  return Number.isSafeInteger(minor) ? minor : null;
}
