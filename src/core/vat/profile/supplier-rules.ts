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

/** An assessment holds every rule against every document. */
const ruleNames = new WeakMap<SupplierRule, string>();

function nameKeyOf(rule: SupplierRule): string {
  const key = ruleNames.get(rule) ?? nameTokens(rule.name).join(' ');
  ruleNames.set(rule, key);
  return key;
}

/** By VAT number first; then by name, where a rule without a number goes before one with another. */
export function supplierRuleFor(profile: VatProfile, vendor: VatParty | null): SupplierRule | null {
  const rules = profile.supplierRules;
  if (!rules?.length || !vendor) return null;
  const number = canonicalNumberOf(vendor);
  const byNumber = number && rules.find(({ vat }) => vat === number);
  if (byNumber) return byNumber;
  const name = nameTokens(vendor.name).join(' ');
  const byName = name ? rules.filter((rule) => nameKeyOf(rule) === name) : [];
  return byName.find(({ vat }) => !vat) ?? byName[0] ?? null;
}

function isSameSupplier(rule: SupplierRule, supplier: Supplier): boolean {
  const vat = compactTaxNumber(supplier.vat);
  if (rule.vat && vat) return rule.vat === vat;
  return rule.name.toLowerCase() === supplier.name.trim().toLowerCase();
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
