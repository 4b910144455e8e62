import { text } from './values';

/** What suppliers add to the number of an invoice that they correct. "R1" may be a series, and so is what follows a mere year. */
const CORRECTED =
  /(?<=\d)(?<!^\D*202\d)(?:[^A-Z0-9]+R|[^A-Z0-9]*(?:REV|[CK]ORR|RECT|RETT)[A-Z]*[^A-Z0-9]*[A-Z0-9]?)[^A-Z0-9]*$/i;

/** As it is written on the invoice that was corrected: "INV-1012" for "INV-1012-R" and for "INV-1012 Rev. 2". */
export function withoutCorrection(number: unknown): string {
  return text(number).replace(CORRECTED, '');
}
