/** What a bank says about its holder, in the form in which the network service compares it with a company. */
import { holderOfAccountNames } from '#shared/account-names';
import type { BankKind } from '#shared/bank-kinds';
import type { WalletAccount } from '#shared/bank-records';
import { unique } from '#shared/collections';
import { normalizeIban } from '#shared/iban';
import {
  clippedOrNull,
  isKeyOf,
  isOneOf,
  isPresent,
  list,
  record,
  records,
  texts,
  trimmedOrNull,
} from '#shared/values';
import type { HolderIdentity } from '../records';

/**
 * The keys are the bank kinds that givesEvidence accepts, and the values are the sources that
 * normalizeEvidence accepts, so a new kind has to be entered here before it can give evidence.
 * Both portal banks share the source 'portal', on which buildEvidence bases its fallback for the
 * holder's name.
 */
const SOURCE_OF_KIND = { tolvik: 'portal', corvane: 'portal', revolut: 'revolut', wise: 'wise' } as const;
/**
 * The keys are field names of the evidence: normalizeEvidence loops over them to refuse what is
 * too long, and buildEvidence cuts to the same numbers, so what one builds stays within what the
 * other takes.
 */
const TEXT_LIMITS = { holder_name: 255, registration_number: 64, vat_number: 64 };
const LIST_LIMITS = { ibans: 50, account_names: 20 };
const MAX_ACCOUNT_NAME_CHARS = 120;

export interface OwnershipEvidence {
  bank_kind: BankKind;
  source: (typeof SOURCE_OF_KIND)[BankKind];
  holder_name: string | null;
  registration_number: string | null;
  vat_number: string | null;
  ibans: string[];
  account_names: string[];
}

/** The first answers of a bank after a sign-in. */
export interface FirstRead {
  identity: HolderIdentity;
  accounts: WalletAccount[];
  /** The accounts came from the bank just now. A copy may be an earlier holder's, and proves nothing. */
  live: boolean;
}

export function givesEvidence(kind: unknown): kind is BankKind {
  return isKeyOf(kind, SOURCE_OF_KIND);
}

/**
 * The kind and the source are left out because they are set even when the bank said nothing. An
 * empty string counts as no value.
 */
export function isEmptyEvidence(evidence: OwnershipEvidence): boolean {
  const { holder_name, registration_number, vat_number, ibans, account_names } = evidence;
  return !holder_name && !registration_number && !vat_number && ibans.length === 0 && account_names.length === 0;
}

/**
 * The first check that fails decides the error. A text or list that is absent or null passes as
 * empty, and a list entry that is no valid IBAN is dropped without refusing the whole input.
 */
export function normalizeEvidence(
  input: unknown,
): { ok: true; evidence: OwnershipEvidence } | { ok: false; error: string } {
  const given = record(input);
  const { bank_kind, source } = given;
  if (!givesEvidence(bank_kind)) return { ok: false, error: 'bank_kind is one of tolvik, corvane, revolut, wise' };
  if (!isOneOf(source, Object.values(SOURCE_OF_KIND))) return { ok: false, error: 'source is portal, revolut or wise' };
  for (const [field, limit] of Object.entries(TEXT_LIMITS)) {
    const value = given[field] ?? '';
    if (typeof value !== 'string') return { ok: false, error: `${field} is not text` };
    // The length is taken after trimming, as the stored value is trimmed too: 255 characters with
    // a space on either side still pass as a holder name.
    if (value.trim().length > limit) return { ok: false, error: `${field} is too long` };
  }
  for (const [field, limit] of Object.entries(LIST_LIMITS)) {
    // The limit counts the entries as given, before duplicates go: 51 copies of one IBAN are
    // refused, though they would have come down to one.
    const value = given[field] ?? [];
    if (!Array.isArray(value) || value.length > limit)
      return { ok: false, error: `${field} is a list of at most ${limit}` };
  }
  const evidence = {
    bank_kind,
    source,
    holder_name: trimmedOrNull(given.holder_name),
    registration_number: trimmedOrNull(given.registration_number),
    vat_number: trimmedOrNull(given.vat_number),
    ibans: validIbans(list(given.ibans)),
    account_names: texts(given.account_names).map(trimmedOrNull).filter(isPresent),
  };
  return { ok: true, evidence };
}

/**
 * Normalizing comes before the removal of duplicates, so that two spellings of one IBAN become one
 * entry.
 */
function validIbans(candidates: unknown[]): string[] {
  return unique(candidates.map(normalizeIban).filter(isPresent));
}

/**
 * The candidates may be undefined or some other kind of account number; validIbans sorts those
 * out.
 */
function ibanCandidates({ number, raw }: WalletAccount): unknown[] {
  return [number, raw.iban, ...records(raw.bank_details).map((details) => details.iban)];
}

/** Every field is cut to what the service takes. Without a read, the evidence is empty. */
export function buildEvidence(kind: BankKind, read: FirstRead | null): OwnershipEvidence {
  const source = SOURCE_OF_KIND[kind];
  const identity = read?.identity ?? {};
  // A read that is not live still gives its identity, but neither IBANs nor account names.
  const accounts = read?.live ? read.accounts : [];
  const names = accounts.map(({ name }) => clippedOrNull(name, MAX_ACCOUNT_NAME_CHARS)).filter(isPresent);
  const holder = clippedOrNull(identity.companyName, TEXT_LIMITS.holder_name);
  // Only a portal bank without a company name takes its holder from the account names, and from
  // all of them, not just the 20 that are sent. Duplicate IBANs go before the cut, so 60
  // candidates with 15 repeats give 45 and lose none.
  return {
    bank_kind: kind,
    source,
    holder_name: holder ?? (source === 'portal' ? holderOfAccountNames(names) : null),
    registration_number: clippedOrNull(identity.registrationNumber, TEXT_LIMITS.registration_number),
    vat_number: clippedOrNull(identity.vatNumber, TEXT_LIMITS.vat_number),
    ibans: validIbans(accounts.flatMap(ibanCandidates)).slice(0, LIST_LIMITS.ibans),
    account_names: names.slice(0, LIST_LIMITS.account_names),
  };
}
