/** Bank transactions that came back from the network service, which may have turned their values into texts. */
import { isRecord, type JsonRecord } from '#shared/values';

const NUMBER_FIELDS = ['amount', 'rate', 'paymentCardTypeId'];
const MONEY_FIELDS = ['fee', 'bankFee', 'balanceAfter'];
const FLAG_FIELDS = ['isExchange', 'isExpress', 'sameProfile'];
/** What only the bank's own row has. */
const BANK_FIELDS = ['type', 'state', 'time', 'partnerAccount'];

const PLAIN_DECIMAL = /^\s*-?\d+(\.\d+)?(e[+-]?\d+)?\s*$/i;
const FLAGS = new Map<unknown, boolean>([
  ['true', true],
  ['1', true],
  ['false', false],
  ['0', false],
  ['', false],
]);

function withNumbers(row: JsonRecord, fields: string[]): JsonRecord {
  const copy = { ...row };
  for (const field of fields) {
    const value = copy[field];
    if (typeof value === 'string' && PLAIN_DECIMAL.test(value)) copy[field] = Number(value);
  }
  return copy;
}

/** A copy with its numbers and flags restored. Anything but a record is answered as it is. */
export function normalizePulledRow(row: JsonRecord): JsonRecord;
export function normalizePulledRow(row: unknown): unknown;
export function normalizePulledRow(row: unknown): unknown {
  if (!isRecord(row)) return row;
  const repaired = withNumbers(row, NUMBER_FIELDS);
  for (const field of MONEY_FIELDS) {
    const money = row[field];
    if (isRecord(money)) repaired[field] = withNumbers(money, ['amount']);
  }
  for (const field of FLAG_FIELDS) {
    if (FLAGS.has(row[field])) repaired[field] = FLAGS.get(row[field]);
  }
  return repaired;
}

/** Whether a stored transaction was put together from table columns instead of the bank's own row. */
export function isRebuilt(transaction: unknown): boolean {
  if (!isRecord(transaction)) return false;
  const { restoredFromColumns, typeLabel } = transaction;
  const hasPlainLabel = typeLabel === 'Incoming' || typeLabel === 'Outgoing';
  return restoredFromColumns === true || (hasPlainLabel && !BANK_FIELDS.some((field) => transaction[field]));
}
