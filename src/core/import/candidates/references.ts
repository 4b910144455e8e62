/** The references by which an import knows its documents again, here and at the network service. */
import { sha256Hex } from '#core/base/hash';
import type { ImportLine } from '#shared/import/lines';
import { refHash } from '../reading/lines';
import { isSameAmount } from './amounts';
import { sameSupplier } from './names';

type Referred = Pick<ImportLine, 'ref' | 'supplier' | 'number' | 'date' | 'total' | 'currency'>;

/** A held document, as far as it tells which import it came from. */
export interface HeldReference {
  ref: string | null;
  vendor: string | null;
  total: number | null;
  date: string | null;
}

function contentHash({ supplier, number, date, total, currency }: Referred): string {
  return refHash([supplier, number, date, total, currency]);
}

/** The reference of a line whose own one belongs to another document. */
export function distinctRef(line: Referred): string {
  return `${line.ref}:${contentHash(line)}`;
}

/** The references under which an earlier import may have stored the line, as a repeat within its file or not. */
export function earlierRefs(line: Referred): string[] {
  return [line.ref, line.ref.replace(/#\d+$/, ''), distinctRef(line)];
}

/**
 * Whether a document held under one of the line's references is the line's. Plain spreadsheets all number their rows
 * from 1, so there two of supplier, total and date must be the same too. The third may have been corrected since.
 */
export function isEarlierImport(line: Referred, held: HeldReference): boolean {
  const { ref, vendor, total, date } = held;
  if (!ref || !earlierRefs(line).includes(ref)) return false;
  if (!ref.startsWith('csv:') || ref.includes(contentHash(line))) return true;
  const isSupplier = sameSupplier(vendor, line.supplier) || (!vendor && !line.supplier);
  return [isSupplier, isSameAmount(total, line.total), date === line.date].filter(Boolean).length >= 2;
}

/** The network service knows a receipt that is sent again by this id. */
export function receiptIdFor(companyUid: string, ref: string): string {
  const digest = sha256Hex(`import-receipt|${companyUid.toLowerCase()}|${ref}`);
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
