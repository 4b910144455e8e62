/**
 * Narrows values that come from outside the type system: JSON of a service, a stored column, a page's argument.
 * Nothing here throws; a value of the wrong kind reads as empty.
 */

export type JsonRecord = Record<string, unknown>;

/** Whether the value is an object with named fields: not null and not a list. */
export function isRecord(value: unknown): value is JsonRecord {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}

export function record(value: unknown): JsonRecord {
  return isRecord(value) ? value : {};
}

export function recordOrNull(value: unknown): JsonRecord | null {
  return isRecord(value) ? value : null;
}

export function list(value: unknown): unknown[] {
  return Array.isArray(value) ? value : [];
}

/** The entries of a list that are records. */
export function records(value: unknown): JsonRecord[] {
  return list(value).filter(isRecord);
}

/** The entries of a list that are texts. */
export function texts(value: unknown): string[] {
  return list(value).filter((entry) => typeof entry === 'string');
}

/**
 * A text, a finite number or flag written out, anything else as the empty text. Half a character, which no address
 * can carry, becomes the replacement character.
 */
export function text(value: unknown): string {
  if (typeof value === 'string') return value.toWellFormed();
  const writable = Number.isFinite(value) || typeof value === 'boolean' || typeof value === 'bigint';
  return writable ? String(value) : '';
}

/** A text as it is, even an empty one; null for every other kind of value. */
export function textOrNull(value: unknown): string | null {
  return typeof value === 'string' ? value : null;
}

/** `text`, trimmed; null when nothing is left. */
export function trimmedOrNull(value: unknown): string | null {
  return text(value).trim() || null;
}

/** The first that is not blank, trimmed. */
export function firstFilled(...values: unknown[]): string | undefined {
  return values.map(trimmedOrNull).find(isPresent);
}

/** A text, trimmed and cut to at most `max` characters; null when it is empty or no text. */
export function clippedOrNull(value: unknown, max: number): string | null {
  return textOrNull(value)?.trim().slice(0, max).trimEnd() || null;
}

/** A finite number, given as a number or as a text that holds one. Null, blanks and flags are not 0. */
export function numberOrNull(value: unknown): number | null {
  const parsed = typeof value === 'string' && value.trim() !== '' ? Number(value) : value;
  return typeof parsed === 'number' && Number.isFinite(parsed) ? parsed : null;
}

export function numberOr(value: unknown, fallback: number): number {
  return numberOrNull(value) ?? fallback;
}

/** `numberOrNull`, for whole numbers that are exact. */
export function integerOrNull(value: unknown): number | null {
  const parsed = numberOrNull(value);
  return Number.isSafeInteger(parsed) ? parsed : null;
}

/** Whether the value can be a row id. */
export function isPositiveInteger(value: unknown): value is number {
  return typeof value === 'number' && Number.isSafeInteger(value) && value > 0;
}

export function isOneOf<const Choice>(value: unknown, choices: readonly Choice[]): value is Choice {
  return choices.some((choice) => choice === value);
}

export function oneOf<const Choice>(value: unknown, choices: readonly Choice[]): Choice | null {
  return isOneOf(value, choices) ? value : null;
}

/** Whether the value is one of a table's own keys, so that "constructor" never finds an entry. */
export function isKeyOf<Table extends object>(value: unknown, table: Table): value is keyof Table {
  return (typeof value === 'string' || typeof value === 'number') && Object.hasOwn(table, value);
}

/** Neither null nor undefined; for `filter`. */
export function isPresent<Value>(value: Value | null | undefined): value is Value {
  return value !== null && value !== undefined;
}

/** Without the fields that say nothing. */
export function presentFields<Value>(fields: Record<string, Value | null | undefined>): Record<string, Value> {
  return Object.fromEntries(
    Object.entries(fields).flatMap(([name, value]) => (isPresent(value) ? [[name, value] as const] : [])),
  );
}

export function isUuid(value: unknown): value is string {
  return typeof value === 'string' && /^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$/i.test(value);
}

/** The name `__proto__`, or a letter of it written as an escape. */
const MAY_NAME_PROTO = /__proto__|\\u00[5-7]/;

/** A member named `__proto__` is dropped: copying it would change a prototype, and the bridge cannot carry it. */
function parsePlain(json: string): unknown {
  if (!MAY_NAME_PROTO.test(json)) return JSON.parse(json);
  return JSON.parse(json, (name, value) => (name === '__proto__' ? undefined : value));
}

/** The value that a JSON text holds; null when the text is missing or is not JSON. */
export function parseJson(json: string | null | undefined): unknown {
  if (!json) return null;
  try {
    return parsePlain(json);
  } catch {
    return null;
  }
}

export function clamp(value: number, lowest: number, highest: number): number {
  return Math.min(highest, Math.max(lowest, value));
}

/** An id that a page sent, as a number or in digits. Anything else is 0, which no row has; `Number(true)` would be 1. */
export function idOf(id: unknown): number {
  return integerOrNull(id) ?? 0;
}

/** An id that a page may leave out. */
export function idOrNull(id: unknown): number | null {
  return isPresent(id) ? idOf(id) : null;
}

/** Trimmed and in lower case; null unless it is a text with something in it. */
export function lowerOrNull(value: unknown): string | null {
  return trimmedOrNull(value)?.toLowerCase() ?? null;
}

/** The parsed JSON, or the text itself when it is none. */
export function jsonOrText(written: string): unknown {
  try {
    return parsePlain(written);
  } catch {
    return written;
  }
}
