/** The references by which an import knows its documents again, here and at the network service. */
import { sha256Hex } from '#core/base/hash';
import type { ImportLine } from '#shared/import/lines';
import { mayBeOneSupplier } from '#shared/supplier-names';
import { refHash } from '../reading/lines';
import { isSameAmount } from './amounts';
import { normNumber } from './numbers';

type Referred = Pick<ImportLine, 'ref' | 'supplier' | 'number' | 'date' | 'total' | 'currency'>;

/** A held document, as far as it tells which import it came from. */
export interface HeldReference {
  ref: string | null;
  vendor: string | null;
  number: string | null;
  total: number | null;
  date: string | null;
}

function contentHash({ supplier, number, date, total, currency }: Referred): string {
  return refHash([supplier, number, date, total, currency]);
}

/** Plain spreadsheets all number their rows from 1. Every other reference names one document for good. */
function isUnmistakable(ref: string, line: Referred): boolean {
  return !ref.startsWith('csv:') || ref.includes(contentHash(line));
}

/** The reference that no line of another spreadsheet has, here, on another device or at the network service. */
export function lastingRef(line: Referred): string {
  return isUnmistakable(line.ref, line) ? line.ref : `${line.ref}:${contentHash(line)}`;
}

/** The line's own reference within a lasting one. Earlier versions stored it as it is. */
export function ownRef(ref: string): string {
  return ref.replace(/^(csv:.+):[0-9a-f]{24}$/, '$1');
}

/**
 * The references that an earlier import may have given the line, as a repeat within its file or not. Earlier versions did not see
 * a currency that only a workbook's format names.
 */
export function earlierRefs(line: Referred): string[] {
  const unnamed = line.ref.replace(contentHash(line), contentHash({ ...line, currency: null }));
  return [line.ref, unnamed].flatMap((ref) => [ref, ref.replace(/#\d+$/, '')]);
}

/**
 * Whether a document held under one of the line's references is the line's. In a plain spreadsheet the day must be the same,
 * by which regular purchases differ, and the supplier or the total: the other may have been corrected since. With another
 * number it is another purchase, unless all else is the same.
 */
export function isEarlierImport(line: Referred, held: HeldReference, refs = earlierRefs(line)): boolean {
  const { ref, vendor, total, date } = held;
  const [number, heldNumber] = [normNumber(line.number), normNumber(held.number)];
  if (!ref || !refs.includes(ownRef(ref))) return false;
  if (isUnmistakable(ref, line)) return true;
  const isSupplier = mayBeOneSupplier(vendor, line.supplier) || (!vendor && !line.supplier);
  const facts = [isSupplier, isSameAmount(total, line.total)];
  const isOtherNumber = number !== '' && heldNumber !== '' && number !== heldNumber;
  if (date !== line.date) return !(date && line.date) && facts.every(Boolean);
  return isOtherNumber ? facts.every(Boolean) : facts.some(Boolean);
}

/** The network service knows a receipt that is sent again by this id. */
export function receiptIdFor(companyUid: string, line: Referred): string {
  const digest = sha256Hex(`import-receipt|${companyUid.toLowerCase()}|${lastingRef(line)}`);
  const variant = ((Number.parseInt(digest.charAt(16), 16) & 0b0011) | 0b1000).toString(16);
  const groups = [
    digest.slice(0, 8),
    digest.slice(8, 12),
    `4${digest.slice(13, 16)}`,
    variant + digest.slice(17, 20),
    digest.slice(20, 32),
  ];
  return groups.join('-');
}

/** The object of the log entry that links a receipt to its payment. */
export function receiptLinkObject(receiptId: string): string {
  return `qz:rec:${sha256Hex(`link|${receiptId.trim().toLowerCase()}`)}`;
}
