/** What an older record of the same transaction can give back to a thin one, which was rebuilt from the network's columns. */
import { isDeepStrictEqual } from 'node:util';
import type { JsonRecord } from '#shared/values';

export interface Restore {
  record: JsonRecord;
  /** The names of the fields that came back. */
  fields: string[];
  /** The copy held the bank's own record, so the row is thin no longer. */
  wholesale: boolean;
  dateMoved: boolean;
}

const IN_COLUMNS_ONLY = ['raw', 'firstSeenAt', 'updatedAt', 'category', 'categorySource', 'categorySplit'];
const NEVER_FILLED = new Set([
  ...IN_COLUMNS_ONLY,
  ...['id', 'amount', 'currency', 'direction', 'date', 'time', 'restoredFromColumns', 'bankGone'],
]);

export function isThin(record: JsonRecord): boolean {
  return record.restoredFromColumns === true;
}

function isMissing(value: unknown): boolean {
  return typeof value === 'object' ? Object.keys(value ?? {}).length === 0 : value === undefined || value === '';
}

function isOtherDay(current: JsonRecord, copy: JsonRecord): boolean {
  return !isMissing(copy.date) && copy.date !== current.date;
}

function takeWhole(current: JsonRecord, { bankGone: _bankGone, ...copy }: JsonRecord): Restore {
  // The copy comes first for the order of its fields, by which the ledger sees that the bank's next answer is no change.
  const record: JsonRecord = { ...copy, ...current, ...copy, id: current.id, amount: current.amount };
  for (const field of ['currency', 'direction']) {
    if (isMissing(copy[field])) record[field] = current[field];
  }
  for (const field of ['restoredFromColumns', ...IN_COLUMNS_ONLY]) delete record[field];
  const fields = Object.keys(record).filter(
    (field) => !isDeepStrictEqual(record[field] ?? null, current[field] ?? null),
  );
  return { record, fields, wholesale: true, dateMoved: isOtherDay(current, copy) };
}

function fillGaps(current: JsonRecord, copy: JsonRecord): Restore | null {
  const isGained = (field: string) => isMissing(current[field]) && !isMissing(copy[field]);
  const fields = Object.keys(copy).filter((field) => !NEVER_FILLED.has(field) && isGained(field));
  // A day without a time may be the network's; one with a time is the bank's own.
  const dateMoved = isGained('time') && isOtherDay(current, copy);
  if (isGained('time')) fields.push('time');
  if (dateMoved) fields.push('date');
  if (fields.length === 0) return null;
  const record = { ...current, ...Object.fromEntries(fields.map((field) => [field, copy[field]])) };
  return { record, fields, wholesale: false, dateMoved };
}

/** Null when the copy is thin too and has nothing to add. */
export function restoreFrom(current: JsonRecord, copy: JsonRecord): Restore | null {
  return isThin(copy) ? fillGaps(current, copy) : takeWhole(current, copy);
}
