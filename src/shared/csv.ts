import { text } from './values';

/** Without it Excel does not read the file as UTF-8. */
export const BYTE_ORDER_MARK = '\uFEFF';

const FORMULA_START = /^[=+\-@\t\r]/;
/** "-1250.50", and a balance: "-1250.5 EUR". */
const SIGNED_FIGURE = /^[+-]\d+(\.\d+)?( [A-Z]{3})?$/;

type Cell = string | number | null | undefined;

/** Payers and suppliers write their own texts, and none may reach a spreadsheet as a formula. */
export function asPlainCell(value: Cell): string {
  const field = text(value);
  return typeof value === 'string' && FORMULA_START.test(field) && !SIGNED_FIGURE.test(field) ? `'${field}` : field;
}

/** In quotes, whatever it holds. */
export function quotedCell(value: Cell): string {
  return `"${asPlainCell(value).replaceAll('"', '""')}"`;
}

export function csvEscape(value: Cell): string {
  const field = asPlainCell(value);
  return /[",\r\n]/.test(field) ? quotedCell(value) : field;
}
