/** Import VAT is deducted on customs' own paper, which is no invoice: it bears no supplier's number, and its sums are of the goods. */
import { isOneOf } from '#shared/values';
import type { FiscalDocument } from './document';
import { isCustomsOffice } from './law/markers';
import { buildLines } from './lines/build';

/** What readers call a declaration. Of one import there may also be an invoice or a receipt. */
const DECLARATION = ['other', 'unknown'] as const;
const CALLED = ['invoice', 'credit_note', 'receipt', ...DECLARATION] as const;

/** Also where a small invoice prints no more than the rate. */
export function chargesVat(document: FiscalDocument): boolean {
  return buildLines(document).some(({ vat }) => vat !== 0);
}

const typeOf = ({ documentType }: FiscalDocument) => documentType?.toLowerCase() || 'unknown';

export function isCustomsPaper(document: FiscalDocument): boolean {
  return isOneOf(typeOf(document), CALLED) && isCustomsOffice(document.vendor?.name) && chargesVat(document);
}

export function isCustomsDeclaration(document: FiscalDocument): boolean {
  return isOneOf(typeOf(document), DECLARATION) && isCustomsPaper(document);
}

/** The type by which the VAT rules go. */
export function vatPaperType(document: FiscalDocument): string {
  const type = typeOf(document);
  return type !== 'credit_note' && isCustomsPaper(document) ? 'invoice' : type;
}
