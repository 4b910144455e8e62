import { text } from './values';

/** Without it Excel does not read the file as UTF-8. */
export const BYTE_ORDER_MARK = '\uFEFF';

export function csvEscape(value: string | number | null | undefined): string {
  const field = text(value);
  return /[",\r\n]/.test(field) ? `"${field.replaceAll('"', '""')}"` : field;
}
