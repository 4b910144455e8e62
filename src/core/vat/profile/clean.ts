/** Brings what a person entered, or another device stored, into form. Cleaning never fails. */
import { nowIso } from '#shared/clock';
import { hasDayShape } from '#shared/days';
import { compactTaxNumber } from '#shared/papers/tax-numbers';
import { clamp, type JsonRecord, list, oneOf, record, records, text, textOrNull } from '#shared/values';
import { isFigure } from '../amounts';
import { ACTIVITIES } from '../law/activities';
import { vatCountryOf } from '../law/territories';
import { NATURES } from '../natures';
import {
  DEDUCTION_RIGHTS,
  FILINGS,
  REGISTRATION_KINDS,
  type SupplierRule,
  type VatProfile,
  type VatRegistration,
} from './record';

/**
 * Applied before the entries are cleaned, so unusable ones use up places too, and those past the
 * limit are dropped without an error.
 */
export const MAX_RULES = 500;

/**
 * Empty text becomes null, but spaces are not trimmed, so a value of spaces alone is kept.
 */
function cut(value: unknown, max: number): string | null {
  return text(value).slice(0, max) || null;
}

/**
 * Null means that nobody has said, which has to stay distinct from a plain no; Boolean() would
 * merge the two.
 */
function flagOrNull(value: unknown): boolean | null {
  return typeof value === 'boolean' ? value : null;
}

/** A share from 0 to 100; null for anything that is not a number. */
export function percentOrNull(value: unknown): number | null {
  // 120 becomes 100 and -5 becomes 0.
  return isFigure(value) ? clamp(value, 0, 100) : null;
}

function cleanRegistration(given: JsonRecord): VatRegistration {
  // A country that is not recognized stays as text in capitals, and clean then drops the
  // registration unless that is two characters long. Whatever the input says, derived is false,
  // since a cleaned registration counts as entered.
  return {
    country: vatCountryOf(text(given.country)) ?? text(given.country).toUpperCase(),
    vatNumber: compactTaxNumber(text(given.vatNumber)) || null,
    kind: oneOf(given.kind, REGISTRATION_KINDS) ?? 'non_established',
    validFrom: hasDayShape(given.validFrom) ? given.validFrom : null,
    validTo: hasDayShape(given.validTo) ? given.validTo : null,
    filing: oneOf(given.filing, FILINGS),
    primary: Boolean(given.primary),
    viesValid: flagOrNull(given.viesValid),
    viesCheckedAt: textOrNull(given.viesCheckedAt),
    viesConsultation: textOrNull(given.viesConsultation),
    derived: false,
  };
}

/** Null for a rule that names no supplier or no known nature. */
export function cleanRule(entry: unknown): SupplierRule | null {
  const given = record(entry);
  const vat = cut(compactTaxNumber(text(given.vat)), 20);
  const name = text(given.name).trim().slice(0, 191);
  const nature = oneOf(given.nature, NATURES);
  // Either a name or a number is enough to tell the supplier, but without a known nature the rule
  // would decide nothing.
  if (!nature || (!name && !vat)) return null;
  // A given time is kept, so cleaning a stored rule again does not make it look new; just a rule
  // without one gets the present time.
  return {
    vat,
    name,
    nature,
    note: cut(given.note, 300),
    setBy: cut(given.setBy, 120),
    setAt: cut(given.setAt, 30) ?? nowIso(),
  };
}

export function cleanRules(rules: unknown): SupplierRule[] {
  return list(rules)
    .slice(0, MAX_RULES)
    .flatMap((entry) => cleanRule(entry) ?? []);
}

/**
 * The company comes from the argument, not from the input, so a profile cannot land under another
 * id. Source and derivedFrom are fixed as well: what passes through here counts as the operator's
 * own.
 */
export function clean(input: unknown, mcId: number): VatProfile {
  const given = record(input);
  return {
    mcId,
    establishment: vatCountryOf(text(given.establishment)),
    taxable: Boolean(given.taxable),
    activity: oneOf(given.activity, ACTIVITIES),
    deduction: oneOf(given.deduction, DEDUCTION_RIGHTS) ?? 'unknown',
    proRataPct: percentOrNull(given.proRataPct),
    vesselQualifiesArt148: flagOrNull(given.vesselQualifiesArt148),
    registrations: records(given.registrations)
      .map(cleanRegistration)
      .filter(({ country }) => country.length === 2),
    source: 'operator',
    derivedFrom: [],
    notes: cut(given.notes, 2000),
    supplierRules: cleanRules(given.supplierRules),
    updatedAt: textOrNull(given.updatedAt),
    updatedBy: textOrNull(given.updatedBy),
  };
}
