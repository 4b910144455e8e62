/** How a value of the service's bill answers is read. None of these throws: what does not fit takes a default. */
import { isOneOf, isRecord, type JsonRecord, oneOf, record } from '#shared/values';
import { BILL_STATES, type BillState } from './vocabulary';

const INTEGER = /^-?\d+$/;
const DECIMAL = /^-?\d+(\.\d+)?$/;

const isFiniteNumber = (value: unknown): value is number => Number.isFinite(value);

export function textOf(value: unknown): string | null {
  if (isFiniteNumber(value)) return String(value);
  return typeof value === 'string' && value !== '' ? value : null;
}

export function numberOf(value: unknown): number {
  if (isFiniteNumber(value)) return value;
  return typeof value === 'string' && INTEGER.test(value) ? Number(value) : 0;
}

/** `numberOf`, but a value that was not sent stays null. */
export function sentNumberOf(value: unknown): number | null {
  return value === undefined || value === null ? null : numberOf(value);
}

export function countOf(value: unknown): number {
  return Math.max(0, Math.trunc(numberOf(value)));
}

export function revisionOf(value: unknown): number {
  return countOf(value) || 1;
}

export function flagOf(value: unknown): boolean {
  return isOneOf(value, [true, 1, '1', 'true']);
}

/** Whole minor units stay a digit string, so that no amount passes through a float. */
export function minorOf(value: unknown): string | null {
  const digits = (textOf(value) ?? '').trim();
  return INTEGER.test(digits) ? digits : null;
}

export function decimalOf(value: unknown): number | null {
  if (isFiniteNumber(value)) return value;
  return typeof value === 'string' && DECIMAL.test(value) ? Number(value) : null;
}

export function wholeOf(value: unknown): number | null {
  return isFiniteNumber(value) ? Math.trunc(value) : null;
}

/** Reads a block that may be missing. */
export function blockOf<Block>(value: unknown, read: (block: JsonRecord) => Block): Block | null {
  return isRecord(value) ? read(value) : null;
}

export function billStateOf(value: unknown): BillState {
  return oneOf(value, BILL_STATES) ?? 'received';
}

/** "exact" comes from the supplier's invoice; "confirmed" was linked by a person. */
export function orderLinkOf(value: unknown): 'exact' | 'confirmed' {
  return value === 'exact' ? 'exact' : 'confirmed';
}

/** Who drafted a bill. The refund of a charterer's advance is always the service's own draft. */
export function drafterOf(kind: unknown, createdBy: unknown): { label: string; isMe: boolean } {
  const drafter = kind === 'apa_refund' ? {} : record(createdBy);
  return { label: textOf(drafter.label) ?? 'Tolvik', isMe: flagOf(drafter.is_me) };
}
