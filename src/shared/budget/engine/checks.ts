/** The engine's refusal, and its checks of records that come from a page or from another device. */
import { sum } from '#shared/collections';

export const MALFORMED = 2889;
/** Month figures that do not add up, or that lie outside the fiscal year. */
export const BAD_MONTHS = 2880;

export class BudgetError extends Error {
  override name = 'BudgetError';

  constructor(
    readonly code: number,
    message: string,
  ) {
    super(message);
  }
}

export function no(why: string, code = MALFORMED): never {
  throw new BudgetError(code, why);
}

const strictViews = new WeakMap<object, unknown>();

/** A view in which reading a field that is not there is refused, at every depth, so that no default hides the gap. */
export function strict<Value>(value: Value): Value {
  if (typeof value !== 'object' || value === null) return value;
  if (!strictViews.has(value)) strictViews.set(value, new Proxy(value, { get: strictField }));
  return strictViews.get(value) as Value;
}

function strictField(target: object, field: string | symbol): unknown {
  if (typeof field === 'string' && !(field in target)) no(`budget engine: the input has no ${field}`);
  return strict(Reflect.get(target, field));
}

export function isWhole(value: unknown): value is number {
  return Number.isInteger(value);
}

export function isWholeIn(value: unknown, lowest: number, highest: number): value is number {
  return isWhole(value) && value >= lowest && value <= highest;
}

function isTwelveWhole(value: unknown): value is number[] {
  return Array.isArray(value) && value.length === 12 && [...value].every(isWhole);
}

/** Twelve shares of a year, in basis points. */
export function isCurve(value: unknown): value is number[] {
  return isTwelveWhole(value) && value.every((share) => share >= 0) && sum(value) === 10_000;
}

export function check12(value: unknown, what: string, code = MALFORMED): number[] {
  return isTwelveWhole(value) ? value : no(`${what}: 12 integers`, code);
}

export function checkBp(value: unknown, what: string): number[] {
  check12(value, what, BAD_MONTHS);
  return isCurve(value) ? value : no(`${what}: 12 non-negative figures adding up to 10,000`, BAD_MONTHS);
}

export function nonneg(value: unknown, what: string): void {
  if (!(typeof value === 'bigint' || isWhole(value)) || value < 0) no(`${what}: a non-negative integer`);
}

/** A list that a record may leave out. */
export function listOf<Key extends string, Item>(
  holder: { readonly [Name in Key]?: readonly Item[] | null },
  key: Key,
  nullIsEmpty = false,
): readonly Item[] {
  const value: readonly Item[] | null | undefined = key in holder ? holder[key] : undefined;
  if (value === undefined || (value === null && nullIsEmpty)) return [];
  return Array.isArray(value) ? value : no(`${key}: a list`);
}
