/** What the import window sends, and what was stored of it: whatever does not fit is left out. */

import { isDay } from '#shared/days';
import type { ReadOverride, TypedFacts } from '#shared/import/lines';
import { type ColumnMapping, IMPORT_FIELDS, PLATFORM_LABELS, type ReadOptions } from '#shared/import/platforms';
import { IMPORT_ACTIONS, type LineDecision } from '#shared/import/sessions';
import { round2 } from '#shared/money';
import {
  integerOrNull,
  isKeyOf,
  isPositiveInteger,
  isRecord,
  oneOf,
  record,
  textOrNull,
  trimmedOrNull,
} from '#shared/values';

/** Keeps the order of the given members, by which a mapping is known again. */
export function mappingFrom(value: unknown): ColumnMapping {
  // Places count from 0, so 0 passes and -1 does not. `inOrderOf` relies on this: it marks a
  // column it could not find again with -1, and the field is dropped here.
  const columns = Object.entries(record(value)).filter(([field, column]) => {
    const place = typeof column === 'number' ? integerOrNull(column) : null;
    return oneOf(field, IMPORT_FIELDS) && place !== null && place >= 0;
  });
  return Object.fromEntries(columns);
}

/** Upper case; null for anything but three letters. */
function currencyFrom(value: unknown): string | null {
  // The pattern covers the whole trimmed text, so " usd " gives "USD" while "US" and "EURO" give
  // null.
  return /^[A-Z]{3}$/.exec(textOrNull(value)?.trim().toUpperCase() ?? '')?.[0] ?? null;
}

export function optionsFrom(value: unknown): Partial<ReadOptions> {
  const given = record(value);
  const dateOrder = oneOf(given.dateOrder, ['dmy', 'mdy', 'ymd']);
  const decimal = oneOf(given.decimal, ['dot', 'comma']);
  const defaultSide = oneOf(given.defaultSide, ['purchase', 'sales']);
  const minus = oneOf(given.minus, ['credit', 'spent']);
  // An unrecognised choice leaves no member at all. One set to undefined would overwrite the
  // default when `allOptionsFrom` spreads this result.
  return {
    ...(dateOrder && { dateOrder }),
    ...(decimal && { decimal }),
    // Null is a choice too: lines that name no currency get none.
    ...(given.defaultCurrency !== undefined && { defaultCurrency: currencyFrom(given.defaultCurrency) }),
    ...(defaultSide && { defaultSide }),
    ...(minus && { minus }),
  };
}

export function allOptionsFrom(value: unknown): ReadOptions {
  // The given options come last so that they win over the defaults. `minus` has no default and
  // stays absent unless it was given.
  return { dateOrder: 'dmy', decimal: 'dot', defaultCurrency: null, defaultSide: 'purchase', ...optionsFrom(value) };
}

export function overrideFrom(value: unknown): ReadOverride {
  const { platform, mapping, options } = record(value);
  // `options` is present even when empty, while an unknown platform or a mapping that is no record
  // is absent.
  return {
    ...(isKeyOf(platform, PLATFORM_LABELS) && { platform }),
    ...(isRecord(mapping) && { mapping: mappingFrom(mapping) }),
    options: optionsFrom(options),
  };
}

export function typedFrom(value: unknown): TypedFacts {
  const { date, total } = record(value);
  // Zero, negative and endless totals are left out, and so is a date that no calendar has, such as
  // 2026-02-30.
  return {
    ...(isDay(date) && { date }),
    ...(typeof total === 'number' && total > 0 && Number.isFinite(total) && { total: round2(total) }),
  };
}

/** Null for something that decides nothing. */
export function decisionFrom(value: unknown): LineDecision | null {
  const given = record(value);
  const action = oneOf(given.action, IMPORT_ACTIONS);
  if (!action) return null;
  const transferKey = trimmedOrNull(given.transferKey);
  const transferLabel = textOrNull(given.transferLabel);
  const billUid = trimmedOrNull(given.billUid);
  // Only the action is required. A match without its payment passes, so whoever takes the decision
  // has to check that the action has what it needs.
  return {
    action,
    ...(transferKey && { transferKey }),
    ...(transferLabel && { transferLabel }),
    ...(isPositiveInteger(given.invoiceId) && { invoiceId: given.invoiceId }),
    ...(billUid && { billUid }),
  };
}
