import { compactTaxNumber } from '#shared/papers/tax-numbers';
import { isOneSupplier } from '#shared/supplier-names';
import type { VatParty } from '../document';
import { canonicalNumberOf } from '../parties';
import { getVatProfile, saveSupplierRules } from '.';
import { cleanRule, MAX_RULES } from './clean';
import type { SupplierRule, VatProfile } from './record';

export interface Supplier {
  name: string;
  vat?: string | null;
}

/** What a suggestion calls a supplier whose document names none. */
export const UNNAMED_SUPPLIER = 'this supplier';

/** By VAT number first; then by name, where a rule without a number goes before one with another, and the latest first. */
export function supplierRuleFor({ supplierRules = [] }: VatProfile, vendor: VatParty | null): SupplierRule | null {
  const number = vendor && canonicalNumberOf(vendor);
  const byNumber = number && supplierRules.find(({ vat }) => vat === number);
  if (byNumber) return byNumber;
  const byName = supplierRules.filter(({ name }) => isOneSupplier(name, vendor?.name));
  return byName.findLast(({ vat }) => !vat) ?? byName.at(-1) ?? null;
}

function isSameSupplier(rule: SupplierRule, supplier: Supplier): boolean {
  const vat = compactTaxNumber(supplier.vat);
  return rule.vat && vat ? rule.vat === vat : isOneSupplier(rule.name, supplier.name);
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
