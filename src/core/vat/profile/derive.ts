/** Reads a company's VAT profile from its records, for as long as no person has confirmed one. */
import { accountProfile } from '#core/company/account-profile';
import { getSingleton } from '#core/sharing/records/local';
import { primaryOf, scopeIds, scopeSql } from '#core/store/companies';
import { sql } from '#core/store/db';
import * as managed from '#core/store/managed-clients';
import { uniqueBy } from '#shared/collections';
import type { ManagedClient } from '#shared/managed-client';
import { isKeyOf, isPresent, textOrNull } from '#shared/values';
import { cardFactsOf } from '../company-identity';
import type { Activity } from '../law/activities';
import { vatCountryOf } from '../law/territories';
import { checkTaxId } from '../tax-numbers';
import { viesProofs } from '../vies/answers';
import type { VatProfile, VatRegistration } from './record';

/**
 * A candidate VAT number and the record it was read from. `source` completes the sentence “VAT
 * registration … — from …” in the profile's `derivedFrom`, so it has to read as a noun phrase.
 */
interface FoundNumber {
  vatNumber: string;
  country: string;
  source: string;
}

/**
 * Counts printed values before they are checked: a value that fails `checkTaxId` still uses up a
 * place.
 */
const MOST_PRINTED = 10;

/**
 * The keys are matched exactly against the vessel's `use` text. A use that is not a key leaves the
 * activity unknown.
 */
const ACTIVITY_BY_VESSEL_USE = {
  Commercial: 'commercial_charter',
  Private: 'private_use',
  'Private & commercial': 'mixed',
} as const;

/**
 * The keys also form the return type of `deductionFor`, so a derived profile cannot come out as
 * `pro_rata`; that takes a saved one.
 */
const DEDUCTION_NOTES = {
  full: 'Full right to deduct — a VAT-registered business whose activity is taxed.',
  none: 'No right to deduct — private use or a holding without its own activity.',
  unknown: 'The right to deduct is not known (mixed use, or no VAT registration) — set it.',
};

/**
 * Gives null unless the check yields both a normalized number and a country. It does not look at
 * `valid`, so numbers from the card and the banks pass on their form, while `numbersOnInvoices`
 * tests validity before it calls this.
 */
function foundNumber(
  raw: string | null | undefined,
  hint: string | null | undefined,
  source: string,
): FoundNumber | null {
  const { normalized, country } = checkTaxId(raw, hint);
  return normalized && country ? { vatNumber: normalized, country: vatCountryOf(country) ?? country, source } : null;
}

interface PrintedNumber {
  /**
   * SQLite returns a number where the JSON holds one, hence the `String(vatId)` before each check.
   */
  vatId: string | number;
  country: unknown;
  documents: number;
}

/** The customer's numbers on the invoices that are addressed to the company, the most frequent first. */
function printedNumbers(mcId: number): PrintedNumber[] {
  const scope = scopeSql(mcId);
  // The CASE makes `json_valid` run before `json_extract`, which raises an error on malformed
  // JSON. A missing or empty number fails the condition too, so such invoices drop out. Ordering
  // by `vatId` after the count keeps ties in a fixed order.
  return sql<PrintedNumber>(`
    SELECT json_extract(parsed_json, '$.buyer.vatId') AS vatId, json_extract(parsed_json, '$.buyer.countryCode') AS country,
      COUNT(*) AS documents
    FROM parsed_invoices
    WHERE ${scope.sql} AND instr(fiscal_checks, '"code":"customer-is-company","ok":true')
      AND CASE WHEN json_valid(parsed_json) THEN json_extract(parsed_json, '$.buyer.vatId') <> '' END
    GROUP BY vatId, country ORDER BY documents DESC, vatId
  `).all(...scope.args);
}

/** One invoice may carry a misprint; two that agree are believed. */
function numbersOnInvoices(mcId: number): (FoundNumber | null)[] {
  // The count is per pair of number and country: one number printed once with a country code and
  // once without makes two groups of 1, and neither is believed.
  const believed = printedNumbers(mcId).filter(({ documents }) => documents >= 2);
  return believed.slice(0, MOST_PRINTED).map(({ vatId, country, documents }) => {
    const source = `printed as the customer’s VAT number on ${documents} supplier invoices addressed to the company`;
    const [raw, hint] = [String(vatId), textOrNull(country)];
    return checkTaxId(raw, hint).valid ? foundNumber(raw, hint, source) : null;
  });
}

/** `vatNumber` in its canonical form. */
export function isPrintedOnInvoices(mcId: number, vatNumber: string): boolean {
  // A single invoice is enough here, and the list is not cut, unlike in `numbersOnInvoices`.
  return printedNumbers(mcId).some(
    ({ vatId, country }) => checkTaxId(String(vatId), textOrNull(country)).normalized === vatNumber,
  );
}

function numbersOf(mcId: number, banks: ManagedClient[]): FoundNumber[] {
  const card = cardFactsOf(mcId);
  // The order is a ranking. Whatever ends up first becomes the primary registration, and its
  // country is the last resort for the establishment.
  const found = [
    foundNumber(card?.vat_number, card?.tax_country, 'the company card'),
    ...banks.map((bank) =>
      foundNumber(bank.vat_number, bank.vat_country, `the ${bank.label || 'bank'} account’s VAT number`),
    ),
    ...numbersOnInvoices(mcId),
  ];
  return uniqueBy(found.filter(isPresent), ({ vatNumber }) => vatNumber);
}

/**
 * The first candidate whose country `vatCountryOf` recognises wins, and the note names where it
 * came from. With no tax country on the card but a VAT country on a bank account, the bank decides
 * and the VAT number is not consulted.
 */
function establishmentOf(mcId: number, banks: ManagedClient[], numbers: FoundNumber[]) {
  const found = [
    { country: vatCountryOf(cardFactsOf(mcId)?.tax_country), source: 'the company card (tax country)' },
    {
      country: vatCountryOf(banks.find((bank) => bank.vat_country)?.vat_country),
      source: 'the bank account’s VAT country',
    },
    { country: vatCountryOf(numbers[0]?.country), source: 'its VAT number' },
  ].find(({ country }) => country);
  return {
    country: found?.country ?? null,
    note: found
      ? `Established in ${found.country} — from ${found.source}.`
      : 'Where the company is established is not known — set it.',
  };
}

/**
 * The kind follows from comparing countries: with establishment MT, a number of IT becomes
 * `non_established`. When the establishment is null, so does every number. The VIES fields stay
 * null when no proof is stored under this exact normalized number.
 */
function registrationOf(
  { vatNumber, country }: FoundNumber,
  primary: boolean,
  establishment: string | null,
): VatRegistration {
  const vies = viesProofs().get(vatNumber);
  return {
    country,
    vatNumber,
    kind: country === establishment ? 'established' : 'non_established',
    validFrom: null,
    validTo: null,
    filing: null,
    primary,
    viesValid: vies?.valid ?? null,
    viesCheckedAt: vies?.checkedAt ?? null,
    viesConsultation: vies?.consultation ?? null,
    derived: true,
  };
}

/**
 * The order of the tests matters. Holding and personal accounts are settled by type alone, then a
 * vessel's use outranks `shore`: a shore account with use “Private” gives `private_use`, and one
 * with an unlisted use gives null, not `management_services`.
 */
function activityFor(entityType: string | null, use: string | null): Activity | null {
  if (entityType === 'holding') return 'holding';
  if (entityType === 'personal') return 'private_use';
  if (entityType === 'vessel' || use) return isKeyOf(use, ACTIVITY_BY_VESSEL_USE) ? ACTIVITY_BY_VESSEL_USE[use] : null;
  return entityType === 'shore' ? 'management_services' : null;
}

function activityOf(mcId: number): { activity: Activity | null; note: string } {
  const { entityType } = accountProfile(mcId);
  const use = textOrNull(getSingleton(mcId, 'vessel_particulars')?.body.use);
  const activity = activityFor(entityType, use);
  if (!activity)
    return { activity, note: 'What the company does (charter, private use, management …) is not known — set it.' };
  const source = use && entityType !== 'personal' ? `the vessel’s use (“${use}”)` : `the account type (${entityType})`;
  return { activity, note: `Activity: ${activity.replaceAll('_', ' ')} — from ${source}.` };
}

/**
 * `full` needs a known, unmixed activity and at least one VAT number. A commercial charter without
 * a number therefore stays `unknown`.
 */
function deductionFor(activity: Activity | null, registered: boolean): keyof typeof DEDUCTION_NOTES {
  if (activity === 'private_use' || activity === 'holding') return 'none';
  return activity && activity !== 'mixed' && registered ? 'full' : 'unknown';
}

export function deriveVatProfile(anyMcId: number): VatProfile {
  const mcId = primaryOf(anyMcId);
  // Bank accounts are gathered from the whole scope of the company, and ids without a client are
  // dropped.
  const banks = scopeIds(mcId).flatMap((id) => managed.get(id) ?? []);
  const numbers = numbersOf(mcId, banks);
  const establishment = establishmentOf(mcId, banks, numbers);
  const { activity, note: activityNote } = activityOf(mcId);
  const registered = numbers.length > 0;
  const deduction = deductionFor(activity, registered);
  // These activities make the company taxable even before a number is found: a charter business
  // without one is taxable, with its deduction `unknown`. A holding is taxable only if it has a
  // number, and still deducts nothing.
  const trades = activity === 'commercial_charter' || activity === 'management_services';
  return {
    mcId,
    establishment: establishment.country,
    taxable: activity !== 'private_use' && (registered || trades),
    activity,
    deduction,
    proRataPct: null,
    vesselQualifiesArt148: activity === 'private_use' ? false : null,
    registrations: numbers.map((number, index) => registrationOf(number, index === 0, establishment.country)),
    source: 'derived',
    derivedFrom: [
      establishment.note,
      ...numbers.map(({ vatNumber, source }) => `VAT registration ${vatNumber} — from ${source}.`),
      activityNote,
      DEDUCTION_NOTES[deduction],
    ],
    notes: null,
    updatedAt: null,
    updatedBy: null,
  };
}
