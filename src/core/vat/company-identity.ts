/** How a company, and the person's other companies, are recognised on a document. */
import type { DocumentRow } from '#core/documents/rows';
import { primaryOf, scopeIds } from '#core/store/companies';
import { sql } from '#core/store/db';
import * as managed from '#core/store/managed-clients';
import { untilWritten } from '#core/store/until-written';
import { getOrCreate, unique, uniqueBy } from '#shared/collections';
import { compactAccount } from '#shared/iban';
import { isOneToTheLetter } from '#shared/supplier-names';
import { isOneOf, isPresent, type JsonRecord, parseJson, record, records, text, trimmedOrNull } from '#shared/values';
import { type CompanyIdentity, type CompanyMatch, isCompany, nameTokens } from './company-names';
import type { VatParty } from './document';
import { partyOf } from './stored-reading';
import { checkTaxId } from './tax-numbers';

export interface GroupCompany extends CompanyIdentity {
  mcId: number;
  label: string;
}

export interface KnownParties {
  company: CompanyIdentity;
  ibans: ReadonlySet<string>;
  group: readonly GroupCompany[];
  /** The same few parties stand on thousands of documents, so each is matched once. */
  matched: Map<string, { own: CompanyMatch; isSisters: boolean; groupLabel: string | null }>;
}

interface CardFacts {
  legal_name: string | null;
  tax_country: string | null;
  vat_number: string | null;
}

const VESSEL_NAME = /^M\/?Y\b/i;
const WRITTEN_TO = /\b(?:c\/o|care of|attn)\b/i;
/** Where a company has the name of one that is here already, as after it was set up anew. */
const LISTED_AGAIN = / \(\d+\)$/;
const ACCOUNT_NUMBER_FIELDS = ['iban', 'number', 'account_number', 'accountNumber'];
const SHORTEST_ACCOUNT_NUMBER = 10;

/** What the company card says of a managed client's name and tax. */
export function cardFactsOf(mcId: number): CardFacts | undefined {
  return sql<CardFacts>(
    'SELECT legal_name, tax_country, vat_number FROM company_profile WHERE managed_client_id = ?',
  ).get(mcId);
}

function distinctTexts(values: unknown[]): string[] {
  return unique(values.map(trimmedOrNull).filter(isPresent));
}

/** The VAT numbers of the profile that a person saved: suppliers print the one of their own country. */
function registeredNumbers(mcId: number): unknown[] {
  const body = sql<string>('SELECT body FROM vat_profiles WHERE managed_client_id = ?').pluck().get(primaryOf(mcId));
  return records(record(parseJson(body)).registrations).map(({ vatNumber }) => vatNumber);
}

function cardOf(mcId: number): JsonRecord {
  const card = sql<string>('SELECT card FROM company_cards WHERE managed_client_id = ?').pluck().get(primaryOf(mcId));
  return record(parseJson(card));
}

/** Also those that have ended: the invoices of their time bear their numbers and names. */
export function registrationsOnCard(mcId: number): JsonRecord[] {
  return records(record(cardOf(mcId).tax).registrations);
}

export function companyOf(mcId: number): CompanyIdentity {
  const banks = scopeIds(mcId).map((id) => ({ card: cardFactsOf(id), client: managed.get(id) }));
  const registrations = registrationsOnCard(mcId);
  return {
    names: distinctTexts([
      ...banks.flatMap(({ card, client }) => [card?.legal_name, client?.legal_name, client?.label]),
      ...registrations.map(({ local_legal_name }) => local_legal_name),
      // A bank's label may have been changed on this Mac alone.
      record(cardOf(mcId).identity).display_name,
    ]),
    vatIds: distinctTexts([
      ...banks.flatMap(({ card, client }) => [card?.vat_number, client?.vat_number]),
      ...registrations.map(({ vat_number }) => vat_number),
      ...registeredNumbers(mcId),
    ]),
  };
}

/** The other companies on this computer, each once. */
export function groupCompanies(mcId: number): GroupCompany[] {
  const own = scopeIds(mcId);
  const others = managed
    .list()
    .filter(({ id }) => !own.includes(id))
    .map((client) => {
      const { names, vatIds } = companyOf(client.id);
      const name = names.find((candidate) => !VESSEL_NAME.test(candidate)) ?? names[0];
      return { mcId: client.id, label: name || client.label || `company ${client.id}`, names, vatIds };
    })
    .filter(({ names, vatIds }) => names.length > 0 || vatIds.length > 0);
  return uniqueBy(others, ({ label }) => label);
}

function companyIbans(mcId: number): Set<string> {
  const stored = sql<string | null>('SELECT accounts FROM bank_wallets WHERE managed_client_id = ?');
  const numbers = scopeIds(mcId)
    .flatMap((id) => records(parseJson(stored.pluck().get(id))))
    .flatMap((account) => ACCOUNT_NUMBER_FIELDS.map((field) => compactAccount(text(account[field]))));
  return new Set(numbers.filter((number) => number.length >= SHORTEST_ACCOUNT_NUMBER));
}

export const knownParties = untilWritten(
  (mcId: number): KnownParties => ({
    company: companyOf(mcId),
    ibans: companyIbans(mcId),
    group: groupCompanies(mcId),
    matched: new Map(),
  }),
);

/** Whether that is the whole of one of its names: neither "Blue Wave II" nor "Hotel Blue Wave" is Blue Wave. */
function isCalled(name: string | null | undefined, { names }: CompanyIdentity): boolean {
  return names.some((ours) => isOneToTheLetter(ours.replace(LISTED_AGAIN, ''), name));
}

function matchOf(party: VatParty, { company, group, matched }: KnownParties) {
  return getOrCreate(matched, JSON.stringify([party.name, party.vatId, party.address]), () => {
    const [name = ''] = text(party.name).split(WRITTEN_TO);
    const own = isCompany(party, company);
    const others = group.filter((other) => isCompany(party, other));
    // The names of sister companies often begin alike.
    const sister = isCalled(name, company) ? undefined : others.find((other) => isCalled(name, other));
    const isSisters = own === 'name' && sister !== undefined && isCompany({ name }, company) !== false;
    return { own: isSisters ? false : own, isSisters, groupLabel: (sister ?? others[0])?.label ?? null };
  });
}

interface Traded {
  type: string | null;
  vendor: VatParty | null;
  buyer: VatParty | null;
  /** Of the linked payment. */
  direction: string | null;
}

/** Which way the money of what a company has sold goes. */
export const takesMoney = (type: string | null) => (type === 'credit_note' ? 'out' : 'in');

/** An invoice also prints its customer's number, which a reader may take for that of a seller who is called otherwise. */
function isSellersOwn({ type, vendor, buyer, direction }: Traded, known: KnownParties): boolean {
  const customer = buyer?.name && isOneOf(matchOf(buyer, known).own, ['vat', 'name']) ? buyer.name : null;
  const names = distinctTexts([...known.company.names, customer]);
  if (isCompany({ name: vendor?.name }, { names, vatIds: [] })) return true;
  return isOneOf(direction, ['in', 'out']) ? direction === takesMoney(type) : !customer;
}

/**
 * Whether a document's seller is the company, by its number, one of its accounts or its name. A supplier that debits an invoice prints
 * the company's account, too, as does an operator who writes the company's own invoice, so there the payment tells. A marina or a café
 * may bear the yacht's name, so the name alone counts only where the company got the money, or where nobody has paid yet and somebody
 * else is the buyer.
 */
export function isIssuedByCompany(traded: Traded, known: KnownParties): boolean {
  const { type, vendor, buyer, direction } = traded;
  if (!vendor) return false;
  const { own } = matchOf(vendor, known);
  if (own === 'vat') return isSellersOwn(traded, known);
  // A supplier's credit note names the account to which it gives money back.
  const isToOurAccount = type !== 'credit_note' && known.ibans.has(compactAccount(vendor.iban));
  if (!own && !isToOurAccount) return false;
  if (isToOurAccount && direction === 'in') return true;
  if (buyer?.name && isOneOf(matchOf(buyer, known).own, ['vat', 'name'])) return false;
  if (direction || !(buyer?.name || isToOurAccount)) return direction === takesMoney(type);
  // Under a number that nobody here knows, the company may sell too, but by its whole name.
  return isToOurAccount || own === 'name' || isCalled(vendor.name, known.company);
}

type IssuedDocument = Pick<DocumentRow, 'managed_client_id' | 'document_type' | 'parsed_json'> &
  Pick<Traded, 'direction'>;

/**
 * Tells what the company itself issued: that names it as the vendor, and not the customer who paid. It needs no VAT answer,
 * which a document that has just come from a colleague does not have.
 */
export function ownSaleFinder(): (document: IssuedDocument) => boolean {
  const companies = new Map<number, KnownParties>();
  return ({ managed_client_id: mcId, document_type: type, parsed_json, direction }) => {
    const known = getOrCreate(companies, mcId, () => ({
      company: companyOf(mcId),
      ibans: companyIbans(mcId),
      group: [],
      matched: new Map(),
    }));
    const { vendor, buyer } = record(parseJson(parsed_json));
    return isIssuedByCompany({ type, vendor: partyOf(vendor), buyer: partyOf(buyer), direction }, known);
  };
}

export function groupLabelOf(party: VatParty | null, known: KnownParties): string | null {
  return party && matchOf(party, known).groupLabel;
}

/**
 * Whether an invoice names the company with a VAT number that is nobody's here. It may have been misread or misprinted, or be
 * a former one. Companies of one office share its address, and those of one yacht her name, so neither makes it another's.
 */
export function hasUnknownNumber(buyer: VatParty | null, known: KnownParties): boolean {
  if (!buyer || matchOf({ ...buyer, address: null }, known).own !== 'vat-differs') return false;
  return !known.group.some((other) => isOneOf(isCompany(buyer, other), ['vat', 'name']));
}

/** Whether an invoice bears the company's name only as a part of a sister company's. */
export function isForSister(buyer: VatParty | null, known: KnownParties): boolean {
  return buyer !== null && matchOf(buyer, known).isSisters;
}

/** As "M/Y Aurora" is for Aurora Charters, though the company that owns her may be called Aurora. */
function isShortFor(name: string, { names }: CompanyIdentity): boolean {
  return names.some((ours) => isCompany({ name: ours }, { names: [name], vatIds: [] }));
}

/**
 * Suppliers write the yacht's name, a short one or the captain's. So what lacks the company's own may be for it all the same, unless
 * it names another company here, or has the VAT number of some other.
 */
export function mayBeForCompany(buyer: VatParty | null, known: KnownParties): boolean {
  const [name = ''] = text(buyer?.name).split(WRITTEN_TO);
  const isStrangers = checkTaxId(buyer?.vatId, buyer?.countryCode).valid === true;
  return !isStrangers && (!groupLabelOf({ name }, known) || isShortFor(name, known.company));
}

/** Somebody else's, who has their post sent to the company: "M/Y Aurora c/o Blue Horizon Management". */
export function isInCareOf(buyer: VatParty | null, { company }: KnownParties): boolean {
  const [name, ...office] = text(buyer?.name).split(WRITTEN_TO);
  return office.length > 0 && nameTokens(name).length > 0 && !isCompany({ name, vatId: buyer?.vatId ?? null }, company);
}

/**
 * The other company on this computer to which an invoice is addressed; null where it is the company's own, or a stranger's.
 * Whoever is only written to, such as the yacht's manager, owes nothing.
 */
export function otherAddressee({ managed_client_id, document_type: type, parsed_json }: DocumentRow): string | null {
  const reading = record(parseJson(parsed_json));
  const [vendor, buyer] = [partyOf(reading.vendor), partyOf(reading.buyer)];
  const known = knownParties(managed_client_id);
  if (!buyer || isIssuedByCompany({ type, vendor, buyer, direction: null }, known)) return null;
  if (isForSister(buyer, known)) return groupLabelOf(buyer, known);
  const { company, group } = known;
  const { vatId, address } = buyer;
  const name = text(buyer.name).split(WRITTEN_TO)[0] ?? '';
  const isNumberOf = (one: CompanyIdentity) => isCompany({ vatId }, one) === 'vat';
  const isNameOf = (one: CompanyIdentity) => isCompany({ name }, one) !== false;
  const bearsOurName = isCompany({ name: buyer.name, address }, company) !== false || isShortFor(name, company);
  if (bearsOurName && isNumberOf(company)) return null;
  // Companies of one yacht often bear her name, and those of a VAT group one number. Then only both together tell them apart.
  const isShared = bearsOurName || isNumberOf(company);
  const addressee = group.find((other) =>
    isShared ? isNameOf(other) && isNumberOf(other) : isNameOf(other) || isNumberOf(other),
  );
  return addressee?.label ?? null;
}
