/** How the card's facts reach this Mac's other records, and how those fill the card's gaps. */

import { vatCountryOf } from '#core/vat/law/territories';
import { checkTaxId } from '#core/vat/tax-numbers';
import { unique } from '#shared/collections';
import {
  isLocked,
  isPersonalCard,
  onCard,
  PROFILE_COLUMNS,
  PROFILE_PATH,
  type ProfileColumn,
  primaryRegistration,
  valueAt,
} from '#shared/company/card/paths';
import type { CompanyCard, SetOp } from '#shared/company/card/records';
import { stripBankSuffix } from '#shared/company-groups';
import { stableStringify } from '#shared/stable-json';
import { type JsonRecord, records, text, trimmedOrNull } from '#shared/values';

type ProfileValues = Partial<Record<ProfileColumn, string | null>>;

/** The columns that the card sets. Null clears one; one that is left out keeps its value. */
export function profileMirror(card: CompanyCard): ProfileValues {
  const { identity, contact, addresses, tax } = card;
  const primary = primaryRegistration(card);
  const ofEveryCard = {
    registered_address: trimmedOrNull(addresses.registered),
    billing_email: trimmedOrNull(contact.billing_email),
    phone: trimmedOrNull(contact.phone),
    tax_country: trimmedOrNull(tax.tax_country ?? primary?.country)?.toUpperCase() ?? null,
  };
  if (isPersonalCard(card)) return { ...ofEveryCard, legal_name: trimmedOrNull(identity.display_name) };
  return {
    ...ofEveryCard,
    legal_name: trimmedOrNull(identity.legal_name),
    registration_number: trimmedOrNull(identity.registration_number),
    incorporation_date: trimmedOrNull(identity.incorporation_date),
    website: trimmedOrNull(contact.website),
    vat_number: trimmedOrNull(tax.vat_number ?? primary?.vat_number),
  };
}

const upper = (value: unknown) => text(value).toUpperCase();

export function foldTaxNumber(value: unknown): string {
  return upper(value).replace(/[^A-Z0-9]/g, '');
}

const NEVER_CHECKED = { viesValid: null, viesCheckedAt: null, viesConsultation: null };

/** The state whose VAT applies: Monaco's numbers are French. */
const stateOf = (country: unknown) => vatCountryOf(text(country)) ?? upper(country);

/** The form in which two numbers are compared. Some are written without their country. */
function vatNumberOf(number: unknown, country: unknown): string {
  return checkTaxId(text(number), text(country)).normalized ?? foldTaxNumber(number);
}

const heldNumber = ({ vatNumber, country }: JsonRecord) => vatNumberOf(vatNumber, country);

function vatNumbersOn(card: CompanyCard | null): Set<string> {
  return new Set(card?.tax.registrations.map((each) => vatNumberOf(each.vat_number, each.country)));
}

/** Null where the card doesn't say. After a new number was typed over an old one, the day may still be that one's. */
function validFromOn(card: CompanyCard, before: CompanyCard | null): string | null {
  const now = primaryRegistration(card);
  const then = before?.tax.registrations.find(({ ref }) => ref === now?.ref);
  const isOfOldNumber = then && then.vat_number !== now?.vat_number && then.valid_from === now?.valid_from;
  return isOfOldNumber ? null : (now?.valid_from ?? null);
}

interface CardChange {
  before: CompanyCard | null;
  /** When the card was changed. */
  day: string;
  /** Whether invoices that are addressed to the company bear the VAT number. */
  isOnInvoices(vatNumber: string): boolean;
}

/** The company's number, as the card says, and the registrations that the VAT profile has. */
interface Registered {
  vatNumber: string;
  country: string;
  held: readonly JsonRecord[];
}

/**
 * The registration that has the number from now on: the one that had it before, or else the state's primary one, whose own number
 * was a mistake. One that the card still lists, or that invoices bear, was none: it stays for its years, and a new registration
 * follows it.
 */
function holderOf(
  { vatNumber, country, held }: Registered,
  establishment: unknown,
  card: CompanyCard,
  { before, day, isOnInvoices }: CardChange,
): JsonRecord {
  const same = held.find((each) => heldNumber(each) === vatNumber);
  if (same) return same;
  const former = held.find((each) => each.primary && stateOf(each.country) === country);
  const number = former ? heldNumber(former) : '';
  const isOfOtherYears = number !== '' && (vatNumbersOn(card).has(number) || isOnInvoices(number));
  if (former && !isOfOtherYears) return former;
  return {
    kind: stateOf(establishment) === country ? 'established' : 'non_established',
    validFrom: validFromOn(card, before) ?? (isOfOtherYears ? day : null),
    validTo: null,
    filing: former?.filing ?? null,
  };
}

/**
 * Those that stay beside the holder. One that was to follow it, and is off the card again, was a mistake, unless invoices bear it:
 * a company that leaves a VAT group had the group's number for years.
 */
function keptBeside(
  holder: JsonRecord,
  { country, held }: Registered,
  card: CompanyCard,
  { before, isOnInvoices }: CardChange,
): JsonRecord[] {
  const takenOff = vatNumbersOn(before).difference(vatNumbersOn(card));
  const isMistake = (each: JsonRecord) =>
    stateOf(each.country) === country &&
    text(each.validFrom) > text(holder.validFrom) &&
    takenOff.has(heldNumber(each)) &&
    !isOnInvoices(heldNumber(each));
  return held.filter((each) => !isMistake(each));
}

/** The stored VAT profile with the card's VAT number as its one primary registration; null when nothing changes. */
export function vatProfileMirror(body: JsonRecord, card: CompanyCard, change: CardChange): JsonRecord | null {
  const primary = primaryRegistration(card);
  const written = foldTaxNumber(primary?.vat_number ?? card.tax.vat_number);
  const country = stateOf(primary?.country ?? card.tax.tax_country);
  if (!written || country.length !== 2) return null;

  const vatNumber = vatNumberOf(written, country);
  const registered = { vatNumber, country, held: records(body.registrations) };
  const holder = holderOf(registered, body.establishment, card, change);
  const kept = keptBeside(holder, registered, card, change);
  // Of two in one country that are valid on a day, the first counts.
  const hasRival = kept.some((each) => each !== holder && stateOf(each.country) === country);
  const all = unique(hasRival ? [holder, ...kept] : [...kept, holder]);
  // What VIES said of one number is no proof of another.
  const news = heldNumber(holder) === vatNumber ? { country } : { ...NEVER_CHECKED, vatNumber, country };
  const registrations = all.map((each) =>
    each === holder ? { ...each, ...news, primary: true } : { ...each, primary: false },
  );
  return stableStringify(registrations) === stableStringify(registered.held) ? null : { ...body, registrations };
}

/** The ops that give the card's empty fields what the company profile holds. */
export function gapFillOps(card: CompanyCard, local: ProfileValues): SetOp[] {
  return PROFILE_COLUMNS.flatMap((column): SetOp[] => {
    const path = PROFILE_PATH[column];
    const value = trimmedOrNull(local[column]);
    const isGap = onCard(card, path) && !isLocked(card, path) && !trimmedOrNull(valueAt(card, path));
    const followsRegistration = path.startsWith('tax.') && card.tax.registrations.length > 0;
    return value && isGap && !followsRegistration ? [{ kind: 'set', path, value }] : [];
  });
}

/** Null unless the label is the company's old name, with or without its bank's. */
export function renamedLabel(label: string, oldName: string | null, newName: string | null): string | null {
  const [from, to, current] = [trimmedOrNull(oldName), trimmedOrNull(newName), label.trim()];
  if (!from || !to || from === to || !current.startsWith(from)) return null;
  return current === from || stripBankSuffix(current) === from ? to + current.slice(from.length) : null;
}
