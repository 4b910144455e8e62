/** How the card's facts reach this Mac's other records, and how those fill the card's gaps. */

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

/** The VAT numbers of the registrations that somebody has taken off the card. */
function numbersTakenOff(card: CompanyCard, before: CompanyCard | null): string[] {
  const listed = card.tax.registrations;
  const gone = before?.tax.registrations.filter(({ ref }) => !listed.some((each) => each.ref === ref)) ?? [];
  return gone.map(({ vat_number }) => foldTaxNumber(vat_number));
}

/**
 * The stored VAT profile with the card's VAT number as its one primary registration; null when nothing changes. A number that
 * the card still lists beside a new one keeps its own: it is that of the returns before.
 */
export function vatProfileMirror(
  body: JsonRecord | null,
  card: CompanyCard,
  before: CompanyCard | null,
): JsonRecord | null {
  if (!body || body.rulesOnly) return null;
  const primary = primaryRegistration(card);
  const vatNumber = foldTaxNumber(primary?.vat_number ?? card.tax.vat_number);
  const country = upper(primary?.country ?? card.tax.tax_country);
  if (!vatNumber || country.length !== 2) return null;

  const held = records(body.registrations);
  const former = held.find((each) => each.primary && upper(each.country) === country);
  const formerNumber = foldTaxNumber(former?.vatNumber);
  const hasSuccessor =
    former !== undefined && card.tax.registrations.some((each) => foldTaxNumber(each.vat_number) === formerNumber);
  const target = held.find((each) => foldTaxNumber(each.vatNumber) === vatNumber) ??
    (hasSuccessor ? null : former) ?? {
      kind: upper(body.establishment) === country ? 'established' : 'non_established',
      validFrom: hasSuccessor ? (primary?.valid_from ?? null) : null,
      validTo: null,
      filing: former?.filing ?? null,
    };
  // One that was added by mistake goes when the number before it is the company's again.
  const isMistake = !hasSuccessor && numbersTakenOff(card, before).includes(formerNumber);
  const kept = held.filter((each) => each === target || each !== former || !isMistake);
  // Of two in one country that are valid on a day, the first counts.
  const hasRival = kept.some((each) => each !== target && upper(each.country) === country);
  const all = unique(hasRival ? [target, ...kept] : [...kept, target]);
  // What VIES said of one number is no proof of another.
  const vies = foldTaxNumber(target.vatNumber) === vatNumber ? {} : NEVER_CHECKED;
  const registrations = all.map((each) =>
    each === target ? { ...each, ...vies, vatNumber, country, primary: true } : { ...each, primary: false },
  );
  return stableStringify(registrations) === stableStringify(held) ? null : { ...body, registrations };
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
