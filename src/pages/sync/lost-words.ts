/** What a change was that gave way to others’ or was refused, and what stands in its place. */
import type { LostEntry, RefusedEntry } from '#core/sync/status/record';
import { fromMinor } from '#shared/money';
import { capitalize, clip, joinPresent } from '#shared/text';
import { isPresent, isRecord } from '#shared/values';
import { formatNumber } from '#shared/written-money';
import { changeWords } from './change-words';

const LONGEST_VALUE = 80;
const MOST_LINES = 4;

const CLOSED = 'The month’s pay was approved or issued before this arrived, so it is left out';

const BEGUN_TWICE = 'Somebody else had begun this budget before yours was shared, so their draft stands';

/** Parts of a path that only hold the others. */
const WRAPPERS = ['body', 'plan', 'value'];

/** How a number is kept, by the end of its field's name. */
const KEPT_AS: [RegExp, (value: number) => string][] = [
  [/_minor$|_cents$|Cents$/, (value) => formatNumber(fromMinor(value, null))],
  [/_milli$/, (value) => String(value / 1000)],
  [/_bp$|Bp$/, (value) => `${formatNumber(value / 100)}%`],
];

function fieldWords(path: readonly string[]): string {
  const names = path.filter((part) => !WRAPPERS.includes(part));
  const plain = names.map((name) =>
    name
      .replace(/(_minor|_cents|_milli|_bp|_json|Cents|Bp)$/, '')
      .replace(/([a-z])([A-Z])/g, '$1 $2')
      .replaceAll('_', ' ')
      .toLowerCase(),
  );
  return capitalize(plain.join(', ')) || 'Details';
}

/** Null for a value that a line cannot hold. */
function valueWords(value: unknown, field: string): string | null {
  if (!isPresent(value) || value === '') return 'nothing';
  if (typeof value === 'boolean') return value ? 'yes' : 'no';
  if (typeof value === 'number') return KEPT_AS.find(([ending]) => ending.test(field))?.[1](value) ?? String(value);
  if (Array.isArray(value) && value.every((item) => typeof item === 'string')) {
    return valueWords(value.join(', '), field);
  }
  // A note is kept with who wrote it and when.
  if (isRecord(value) && typeof value.text === 'string') return valueWords(value.text, field);
  return typeof value === 'string' ? `“${clip(value, LONGEST_VALUE)}”` : null;
}

/** Null where a line cannot hold the values. */
function valuesLine({ path, yours, stands }: LostEntry['fields'][number]): string | null {
  const field = path.at(-1) ?? '';
  const [mine, theirs] = [valueWords(yours, field), valueWords(stands, field)];
  return mine && theirs ? `${fieldWords(path)}: you put ${mine}, it says ${theirs}` : null;
}

function fieldLine(field: LostEntry['fields'][number]): string {
  if (field.path[0] === 'begun') return BEGUN_TWICE;
  return valuesLine(field) ?? `${fieldWords(field.path)}: your change was left out`;
}

export function typedLines({ typed, wasDeletion }: Pick<RefusedEntry, 'typed' | 'wasDeletion'>): string[] {
  if (wasDeletion) return ['You removed it'];
  return typed.flatMap((field) => valuesLine(field) ?? []).slice(0, MOST_LINES);
}

export function lostTitle({ type, name, company }: Pick<LostEntry, 'type' | 'name' | 'company'>): string {
  return joinPresent([changeWords(type), name && clip(name, LONGEST_VALUE), company]);
}

export function lostLines({
  type,
  wasDeleted,
  fields,
}: Pick<LostEntry, 'wasDeleted' | 'fields'> & Partial<LostEntry>): string[] {
  if (wasDeleted) return ['You removed it while somebody else changed it, so it is still there'];
  // Each person has a layout of their own.
  if (type === 'rec.dashboard_layout')
    return ['You arranged it on another computer first, so it stands as it is there'];
  if (type === 'payroll_payslips') return [CLOSED, ...fields.map(fieldLine)];
  if (fields.length === 0 && type === 'payroll_pay_items') return [CLOSED];
  if (fields.length === 0) return ['You changed it after somebody else had removed it'];
  const lines = fields.slice(0, MOST_LINES).map(fieldLine);
  return fields.length > MOST_LINES ? [...lines, `and ${fields.length - MOST_LINES} more`] : lines;
}
