/** The firm that files a company's taxes, and the jurisdiction in which the company is at home. */
import { markDirtyLazy } from '#core/sharing/changed';
import { savedFrom } from '#core/sharing/opened';
import { propagateCompanyFields } from '#core/store/companies';
import { transaction } from '#core/store/db';
import * as managed from '#core/store/managed-clients';
import { jsonSetting } from '#core/store/settings';
import { normalizeCountryCode } from '#core/vat/law/countries';
import { hasEmailShape } from '#shared/text';
import { type JsonRecord, parseJson, record, text, trimmedOrNull } from '#shared/values';
import { isoOrNull } from '../tax-pack/countries';

/**
 * The firm is the one field that must be there; the others are null when blank.
 */
export interface Accountant {
  firm: string;
  contact: string | null;
  email: string | null;
  country: string | null;
  notes: string | null;
}

/** `opened` is the accountant as the form was opened with it. */
export type AccountantInput = Pick<Accountant, 'firm'> & Partial<Accountant> & { opened?: Partial<Accountant> | null };

const SETTING = 'accountant';

/**
 * Reads an accountant from anything: the stored setting, the form and the merged result all pass
 * through here and come out in one shape. Without a firm there is no accountant, whatever else is
 * filled in.
 */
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

/**
 * Each company has a setting of its own, such as "accountant:12" for id 12.
 */
function accountantSetting(mcId: number) {
  return jsonSetting(`${SETTING}:${mcId}`, accountantOf);
}

export function getAccountant(mcId: number): Accountant | null {
  return accountantSetting(mcId).get();
}

/** The setting as the vault has it. */
function rowOf(accountant: object): JsonRecord {
  return { name: SETTING, value: JSON.stringify(accountant) };
}

/** What others have changed while the form was open stays. */
export function setAccountant(mcId: number, input: AccountantInput): Accountant {
  const typed = accountantOf(input);
  if (!typed) throw new Error('Accountant firm name is required');
  // The address is checked when it is saved and not when it is read, so getAccountant does not
  // throw over its form.
  if (typed.email && !hasEmailShape(typed.email)) throw new Error('Accountant email looks invalid');
  // The stored accountant is read, merged and written in one transaction, so that no other change
  // comes between the reading and the writing.
  return transaction(() => {
    const stored = getAccountant(mcId);
    // Merges three versions: the one the form was opened with, the one typed and the one stored
    // now. The first is what shows whether a field was changed here or elsewhere. All go in as
    // rows of the vault's shape.
    const saved = savedFrom(
      { companyUid: managed.companyUidOf(mcId), kind: 'company_settings', object: SETTING },
      { opened: input.opened && rowOf(input.opened), typed: rowOf(typed), now: stored && rowOf(stored) },
    );
    // The merged value is read back through accountantOf. If it has no firm, what was typed is
    // kept.
    const accountant = accountantOf(parseJson(text(saved.value))) ?? typed;
    accountantSetting(mcId).set(accountant);
    markDirtyLazy(mcId, 'accountant');
    return accountant;
  });
}

/**
 * Null both for an unknown client and for one without a usable country.
 */
export function homeCountryOf(mcId: number): string | null {
  return isoOrNull(managed.get(mcId)?.vat_country);
}

export function setHomeCountry(mcId: number, code: string): void {
  const patch = { vat_country: isoOrNull(code) };
  // A code that is not recognised is refused before anything is written, so it cannot clear the
  // country that is set.
  if (!patch.vat_country) throw new Error('Home jurisdiction must be a 2-letter country code');
  // The client and the fields shared across the company change together or not at all.
  transaction(() => {
    managed.update(mcId, patch);
    propagateCompanyFields(mcId, patch);
  });
  markDirtyLazy(mcId, 'home country');
}
