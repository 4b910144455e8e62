import { stripAccents } from '#shared/text';
import { text } from '#shared/values';
import { nameTokens } from '../company-names';
import type { VatParty } from '../document';
import { canonicalNumberOf } from '../parties';
import { compactTaxNumber } from '../tax-numbers';
import { getVatProfile, saveSupplierRules } from '.';
import { cleanRule, MAX_RULES } from './clean';
import type { SupplierRule, VatProfile } from './record';

export interface Supplier {
  name: string;
  vat?: string | null;
}

/** What a suggestion calls a supplier whose document names none. */
export const UNNAMED_SUPPLIER = 'this supplier';

/** How names are compared. The tokens hold only Latin letters, so a name without any is compared whole. */
function nameKey(name: string | null | undefined): string {
  const tokens = nameTokens(name).join(' ');
  return tokens || stripAccents(text(name)).trim().toLowerCase();
}

/** An assessment holds every rule against every document. */
const ruleNames = new WeakMap<SupplierRule, string>();

function nameKeyOf(rule: SupplierRule): string {
  const key = ruleNames.get(rule) ?? nameKey(rule.name);
  ruleNames.set(rule, key);
  return key;
}

function hasName(rule: SupplierRule, name: string | null | undefined): boolean {
  return rule.name.toLowerCase() === name?.trim().toLowerCase();
}

/**
 * By VAT number first; then by name, where a rule without a number goes before one with another, and the very name
 * before one like it.
 */
export function supplierRuleFor(profile: VatProfile, vendor: VatParty | null): SupplierRule | null {
  const rules = profile.supplierRules;
  if (!rules?.length || !vendor) return null;
  const number = canonicalNumberOf(vendor);
  const byNumber = number && rules.find(({ vat }) => vat === number);
  if (byNumber) return byNumber;
  const name = nameKey(vendor.name);
  const byName = name ? rules.filter((rule) => nameKeyOf(rule) === name) : [];
  const unnumbered = byName.filter(({ vat }) => !vat);
  const likeliest = unnumbered.length > 0 ? unnumbered : byName;
  return likeliest.find((rule) => hasName(rule, vendor.name)) ?? likeliest[0] ?? null;
}

function isSameSupplier(rule: SupplierRule, supplier: Supplier): boolean {
  const vat = compactTaxNumber(supplier.vat);
  if (rule.vat && vat) return rule.vat === vat;
  return hasName(rule, supplier.name);
}

/** Replaces the supplier's rule; without a nature it only removes it. */
export function setSupplierRule(
  mcId: number,
  supplier: Supplier,
  nature: string | null,
  note: string | null,
  by: string | null,
): SupplierRule | null {
  const rule = nature ? cleanRule({ ...supplier, nature, note, setBy: by }) : null;
  if (nature && !rule) throw new Error(`Unknown nature: ${nature}`);
  const others = (getVatProfile(mcId).supplierRules ?? []).filter((kept) => !isSameSupplier(kept, supplier));
  if (rule && others.length >= MAX_RULES) {
    throw new Error(`A company can have at most ${MAX_RULES} supplier rules. Remove one first.`);
  }
  saveSupplierRules(mcId, rule ? [...others, rule] : others, by);
  return rule;
}
