/** Reads the rules sheet's fields. */

import type { CashRules } from '#shared/company/rules';
import { typedHundredths } from '#shared/typed-amount';
import { money0 } from '#shared/written-money';

/**
 * The upper limits, in days. The sheet sets them as the inputs' `max`, and `readRules` checks them
 * again because a typed value can exceed that attribute.
 */
export const MOST_DAYS = { lead_days: 60, terms_days: 180 } as const;

/**
 * The rules typed as free text. These are the ones that can fail to read; the other two are picked
 * from fixed choices.
 */
type TypedRule = 'floor_minor' | keyof typeof MOST_DAYS;

export type RuleFields = Record<TypedRule, string> & Pick<CashRules, 'cadence' | 'charter_income'>;

interface Reading {
  /** Only the rules that differ from those in force. */
  changes: Partial<CashRules>;
  /** The first field that does not read. */
  fault: { rule: TypedRule; error: string } | null;
}

/**
 * A floor of null becomes an empty field, which `readRules` in turn takes as no change.
 */
export function ruleFields(rules: CashRules, currency: string): RuleFields {
  return {
    floor_minor: rules.floor_minor === null ? '' : money0(rules.floor_minor, currency),
    cadence: rules.cadence,
    lead_days: String(rules.lead_days),
    terms_days: String(rules.terms_days),
    charter_income: rules.charter_income,
  };
}

export function readRules(fields: RuleFields, rules: CashRules, currency: string): Reading {
  const reading: Reading = { changes: {}, fault: null };
  const { changes } = reading;
  // `??=` keeps the first fault, so the order of the calls below decides which field is named.
  // Later fields are still read, and their changes collected.
  const take = (rule: TypedRule, value: number | null, error: string) => {
    if (value === null) reading.fault ??= { rule, error };
    else if (value !== rules[rule]) changes[rule] = value;
  };

  // The field shows whole units, so a floor with cents would differ from itself.
  const floor = fields.floor_minor.trim();
  if (floor !== '' && floor !== ruleFields(rules, currency).floor_minor) {
    const minor = typedHundredths(floor, currency, { allowZero: true, allowSign: true });
    take('floor_minor', minor, 'Write the floor as an amount, e.g. 100,000.');
  }
  for (const rule of ['lead_days', 'terms_days'] as const) {
    // The pattern is tested first because `Number('')` is 0, which would turn an emptied field
    // into zero days. It also stops "1.5" and "-1"; "61" passes it but fails the limit of 60 for
    // `lead_days`.
    const days = /^\d+$/.test(fields[rule]) && Number(fields[rule]) <= MOST_DAYS[rule] ? Number(fields[rule]) : null;
    take(rule, days, `Write the days as a whole number from 0 to ${MOST_DAYS[rule]}.`);
  }
  if (fields.cadence !== rules.cadence) changes.cadence = fields.cadence;
  if (fields.charter_income !== rules.charter_income) changes.charter_income = fields.charter_income;
  return reading;
}
