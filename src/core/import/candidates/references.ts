/** The references by which an import knows its documents again, here and at the network service. */
import { sha256Hex } from '#core/base/hash';
import type { ImportLine } from '#shared/import/lines';
import { refHash } from '../reading/lines';
import { isSameAmount } from './amounts';

type Referred = Pick<ImportLine, 'ref' | 'supplier' | 'number' | 'date' | 'total' | 'currency'>;

/** A held document, as far as it tells which import it came from. */
export interface HeldReference {
  ref: string | null;
  total: number | null;
  date: string | null;
}

/** The reference of a line whose own one belongs to another document. */
export function distinctRef({ ref, supplier, number, date, total, currency }: Referred): string {
  return `${ref}:${refHash([supplier, number, date, total, currency])}`;
}

/** The references under which an earlier import may have stored the line, as a repeat within its file or not. */
export function earlierRefs(line: Referred): string[] {
  return [line.ref, line.ref.replace(/#\d+$/, ''), distinctRef(line)];
}

/**
 * Whether a document held under one of the line's references is the line's. Plain spreadsheets all number their rows
 * from 1, so there an equal reference with another total and another date is another document.
 */
export function isEarlierImport(line: Referred, held: HeldReference): boolean {
  const { ref, total, date } = held;
  if (!ref || !earlierRefs(line).includes(ref)) return false;
  if (!ref.startsWith('csv:') || ref === distinctRef(line)) return true;
  return isSameAmount(total, line.total) || date === line.date;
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
