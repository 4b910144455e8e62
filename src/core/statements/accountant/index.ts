/** The firm that files a company's taxes, and the jurisdiction in which the company is at home. */
import { markDirtyLazy } from '#core/sharing/changed';
import { propagateCompanyFields } from '#core/store/companies';
import { transaction } from '#core/store/db';
import * as managed from '#core/store/managed-clients';
import { jsonSetting } from '#core/store/settings';
import { normalizeCountryCode } from '#core/vat/law/countries';
import { hasEmailShape } from '#shared/text';
import { record, trimmedOrNull } from '#shared/values';
import { isoOrNull } from '../tax-pack/countries';

export interface Accountant {
  firm: string;
  contact: string | null;
  email: string | null;
  country: string | null;
  notes: string | null;
}

export type AccountantInput = Pick<Accountant, 'firm'> & Partial<Accountant>;

function accountantOf(value: unknown): Accountant | null {
  const given = record(value);
  const firm = trimmedOrNull(given.firm);
  if (!firm) return null;
  return {
    firm,
    contact: trimmedOrNull(given.contact),
    email: trimmedOrNull(given.email),
    country: normalizeCountryCode(trimmedOrNull(given.country)),
    notes: trimmedOrNull(given.notes),
  };
}

function accountantSetting(mcId: number) {
  return jsonSetting(`accountant:${mcId}`, accountantOf);
}

export function getAccountant(mcId: number): Accountant | null {
  return accountantSetting(mcId).get();
}

export function setAccountant(mcId: number, input: AccountantInput): Accountant {
  const accountant = accountantOf(input);
  if (!accountant) throw new Error('Accountant firm name is required');
  if (accountant.email && !hasEmailShape(accountant.email)) throw new Error('Accountant email looks invalid');
  accountantSetting(mcId).set(accountant);
  markDirtyLazy(mcId, 'accountant');
  return accountant;
}

export function homeCountryOf(mcId: number): string | null {
  return isoOrNull(managed.get(mcId)?.vat_country);
}

export function setHomeCountry(mcId: number, code: string): void {
  const patch = { vat_country: isoOrNull(code) };
  if (!patch.vat_country) throw new Error('Home jurisdiction must be a 2-letter country code');
  transaction(() => {
    managed.update(mcId, patch);
    propagateCompanyFields(mcId, patch);
  });
  markDirtyLazy(mcId, 'home country');
}
