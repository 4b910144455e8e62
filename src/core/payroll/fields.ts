/** The values of a form, a reading or a JSON column, as payroll keeps them. What is empty or of the wrong kind is null. */
import { compactIban, isMistypedIban, MISTYPED_IBAN } from '#shared/iban';
import type { Allowance, NamedAmount } from '#shared/payroll/records';
import { type JsonRecord, numberOrNull, record, records, text, textOrNull, trimmedOrNull } from '#shared/values';

export function textOf(value: unknown): string | null {
  return trimmedOrNull(textOrNull(value));
}

export function upperOf(value: unknown): string | null {
  return textOf(value)?.toUpperCase() ?? null;
}

/** Its form is not checked: an account number that is no IBAN stays. */
export function accountOf(value: unknown): string | null {
  return compactIban(textOf(value)) || null;
}

/** Refuses a mistyped IBAN, to which nothing could be paid later. One with which the form was opened is left alone. */
export function assertAccount({ iban, opened }: { iban?: unknown; opened?: { iban?: unknown } | null }): void {
  const account = accountOf(iban) ?? '';
  if (account !== accountOf(opened?.iban) && isMistypedIban(account)) throw new Error(MISTYPED_IBAN);
}

export function countryOf(value: unknown): string | null {
  const code = upperOf(value);
  return code && /^[A-Z]{2}$/.test(code) ? code : null;
}

function namedAmountOf(entry: JsonRecord): NamedAmount[] {
  const amount = numberOrNull(entry.amount);
  return entry.label && amount !== null ? [{ label: text(entry.label).trim(), amount }] : [];
}

/** The entries that have a label and an amount. */
export function namedAmountsOf(value: unknown): NamedAmount[] {
  return records(value).flatMap(namedAmountOf);
}

export function allowancesOf(value: unknown, taxableUnlessSaid = false): Allowance[] {
  return records(value).flatMap((entry) => {
    const taxable = typeof entry.taxable === 'boolean' ? entry.taxable : taxableUnlessSaid;
    return namedAmountOf(entry).map((named) => ({ ...named, taxable }));
  });
}

/** The members that are numbers. */
export function numbersOf(value: unknown): Record<string, number> {
  return Object.fromEntries(
    Object.entries(record(value)).flatMap(([name, given]) => {
      const number = numberOrNull(given);
      return number === null ? [] : [[name, number]];
    }),
  );
}
