/** Compares the profile with the register's own record of the company, and fills it from there. */
import { nowIso } from '#shared/clock';
import type { ProfileColumn } from '#shared/company/card/paths';
import type { Verification } from '#shared/company/verification';
import { isOneOf, type JsonRecord, record, recordOrNull, records, text, trimmedOrNull } from '#shared/values';
import { dayOrNull } from '../papers/reading';
import {
  applyFacts,
  columnOf,
  type Facts,
  factsOf,
  getCompanyProfile,
  markProfileDirty,
  overwriteFacts,
} from './facts';

const NOT_PASSED = 'No passed company check yet — verify the company first.';
const CHOSEN = 'chosen by a person over the card’s own value';

/**
 * The order here is the order of the lines that registerLines returns. A column left out is
 * neither compared nor filled, and one that registerFacts doesn't supply reads as "none".
 */
const COMPARED: [ProfileColumn, string][] = [
  ['legal_name', 'Legal name'],
  ['registration_number', 'Registration no.'],
  ['incorporation_date', 'Incorporated'],
  ['registered_address', 'Registered address'],
  ['tax_country', 'Tax country'],
  ['vat_number', 'VAT / tax no.'],
];

export interface RegisterLine {
  field: ProfileColumn;
  label: string;
  card: string | null;
  register: string | null;
  /** "none": the register has no value. "gap": only the register has one. */
  state: 'none' | 'gap' | 'same' | 'differs';
}

export interface RegistryFill {
  changed: ProfileColumn[];
  error?: string;
}

/**
 * Only the first ten characters count, so a time after the day does no harm: 2019-04-02T00:00:00Z
 * is read as 2019-04-02.
 */
function dayOf(written: unknown): string | null {
  return dayOrNull(text(written).slice(0, 10));
}

/**
 * A country or tax number of the wrong shape becomes null, which later counts as the register
 * having no value: it can then neither differ from the card nor fill it.
 */
function registerFacts(company: JsonRecord | null): Partial<Facts> {
  if (!company) return {};
  const country = text(company.country).trim().toUpperCase();
  // Spaces go before the pattern is tested: "gb 123 456 789" becomes GB123456789 and is kept,
  // while 123456789 without its two letters is dropped.
  const taxNumber = text(company.tax_number).replace(/\s/g, '').toUpperCase();
  return {
    legal_name: trimmedOrNull(company.name),
    registration_number: trimmedOrNull(company.registration_number),
    incorporation_date: dayOf(company.incorporated),
    registered_address: trimmedOrNull(company.address),
    tax_country: /^[A-Z]{2}$/.test(country) ? country : null,
    vat_number: /^[A-Z]{2}[A-Z0-9]{6,14}$/.test(taxNumber) ? taxNumber : null,
  };
}

/** The letters of every script count, or any two Greek names would be the same. */
function fold(written: string): string {
  // The order matters. Whole words are shortened while spaces still mark where they end, and only
  // then do spaces and punctuation go: "Aurelia Yachting Limited" and "AURELIA YACHTING LTD." both
  // become aureliayachtingltd.
  return written
    .normalize()
    .toLowerCase()
    .replace(/\blimited\b/g, 'ltd')
    .replace(/\bcompany\b/g, 'co')
    .replace(/[^\p{L}\p{M}\p{N}]/gu, '');
}

function sameFact(field: ProfileColumn, card: string, register: string): boolean {
  // The register's day has been through dayOf already in registerFacts, so only the card's needs
  // it here.
  return field === 'incorporation_date' ? dayOf(card) === register : fold(card) === fold(register);
}

function stateOf(field: ProfileColumn, card: string | null, register: string | null): RegisterLine['state'] {
  // The register is tested first, so a field that is empty on both sides is "none" and not "gap".
  if (register === null) return 'none';
  if (card === null) return 'gap';
  return sameFact(field, card, register) ? 'same' : 'differs';
}

export function registerLines(held: Partial<Facts>, company: JsonRecord | null): RegisterLine[] {
  const facts = registerFacts(company);
  return COMPARED.map(([field, label]) => {
    // Without a company the facts are an empty object. The fallback to null matters because
    // stateOf tests for null exactly, and undefined would go on to be compared.
    const [card, register] = [trimmedOrNull(held[field]), facts[field] ?? null];
    return { field, label, card, register, state: stateOf(field, card, register) };
  });
}

function companyOf(verification: Verification | null): JsonRecord | null {
  return recordOrNull(record(verification?.summary).company);
}

export function registerDiff(
  mcId: number,
  verification: Verification | null,
): (RegisterLine & { cardSource: string | null })[] {
  const profile = getCompanyProfile(mcId);
  const lines = registerLines(factsOf(profile), companyOf(verification));
  return lines.map((line) => ({ ...line, cardSource: profile.sources[line.field]?.source ?? null }));
}

/** A check can fail on one of its people while the register's part of it has passed. */
function hasPassed({ state, summary }: Verification): boolean {
  const checks = records(record(summary).checks);
  return (
    state === 'approved' || checks.some((each) => each.check === 'Registry' && /approved/i.test(text(each.status)))
  );
}

/** By itself it replaces only a look-up's values and its own. Fields that a person chose are replaced whoever gave them. */
export function fillFromRegistry(
  mcId: number,
  verification: Verification | null,
  { fields }: { fields?: string[] } = {},
): RegistryFill {
  // A missing, companyless or unpassed check comes back as an error with no changes; nothing is
  // thrown here.
  if (!verification || !companyOf(verification) || !hasPassed(verification)) return { changed: [], error: NOT_PASSED };
  const check = verification.kind === 'registry' ? 'register lookup' : 'KYB';
  const evidence = [`Company register via Didit ${check} #${verification.id}`];
  // The facts carry the time of the decision; the present time stands in when that is missing or
  // empty.
  const origin = { source: 'registry', at: verification.decided_at || nowIso(), evidence };
  // Lines without a register value are dropped before either branch, so a fill can't blank what
  // the card holds.
  const lines = registerDiff(mcId, verification).filter(({ register }) => register !== null);

  let changed: ProfileColumn[];
  if (fields) {
    // An empty list still takes this branch and chooses nothing. Names pass through columnOf
    // first, and one that leads to no compared column is ignored.
    const chosen = lines.filter(({ field }) => fields.some((name) => columnOf(name) === field));
    const byChoice = { ...origin, evidence: [...evidence, CHOSEN] };
    const changes = chosen.map(({ field, register }) => ({ column: field, value: register, origin: byChoice }));
    changed = overwriteFacts(mcId, changes);
  } else {
    // A card value without a recorded source has a null cardSource, so it stays as it is.
    const open = lines.filter(({ card, cardSource }) => card === null || isOneOf(cardSource, ['inferred', 'registry']));
    changed = applyFacts(mcId, Object.fromEntries(open.map(({ field, register }) => [field, register])), origin);
  }
  if (changed.length > 0) markProfileDirty(mcId);
  return { changed };
}
