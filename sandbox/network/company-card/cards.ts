/** Each company's card as the service keeps it, and as it shows it. */
import { getOrCreate } from '#shared/collections';
import type { CardList } from '#shared/company/card/records';
import { kindOfCompanyType } from '#shared/company-kind';
import { type JsonRecord, record } from '#shared/values';
import type { KindRecord } from '../company-kinds';
import type { Company } from '../directory';
import type { Network } from '../network';
import { publishedByConnection } from '../pay-directory';

export type Item = JsonRecord & { ref: string };

/**
 * One object per company, held in the map of `Cards` and changed in place. Callers keep hold of it
 * across a change, so put new values into it and do not swap the object.
 */
export interface StoredCard {
  /**
   * Starts at 1 and goes up by one with each `Cards.change`. A PATCH must name the current number.
   */
  rev: number;
  /** The single fields by path, such as `contact.phone`. Those of `tax` are the primary registration's. */
  fields: JsonRecord;
  lists: Record<CardList, Item[]>;
  /** The documents' files by their hashes. */
  files: Map<string, Uint8Array>;
  logo: { url: string; bytes: Uint8Array; mime: string } | null;
  verification: { status: string; source: string; verified_at: string } | null;
  /**
   * Counts the refs handed out over the three lists together. Removing an item does not lower it,
   * so the ref of a removed item is not handed out again.
   */
  refsGiven: number;
}

const REF_LETTERS = { 'addresses.list': 'a', 'tax.registrations': 'r', documents: 'd' };

/** What a passed check locks. */
const LOCKS = {
  company: [
    'identity.legal_name',
    'identity.registration_number',
    'identity.incorporation_date',
    'addresses.registered',
  ],
  personal: ['identity.display_name', 'identity.date_of_birth', 'identity.nationality_id'],
};

export function variantOf({ type }: Company): 'company' | 'personal' {
  return type === 'personal' ? type : 'company';
}

/**
 * Any verification locks, whatever its `status` says. Without one no path is locked.
 */
export function lockedPaths(company: Company, { verification }: StoredCard): string[] {
  return verification ? LOCKS[variantOf(company)] : [];
}

/**
 * The counter is shared: an address, a registration and a document added in turn to a new card get
 * `a1`, `r2` and `d3`. Returns the very object in the list, so a caller can go on filling it.
 */
export function addItem(card: StoredCard, list: CardList, fields: JsonRecord): Item {
  card.refsGiven += 1;
  const blank = list === 'tax.registrations' ? { status: 'active' } : {};
  // Later parts win: a given `status` replaces the blank one, and a `ref` among the fields gives
  // way to the new one.
  const item = { ...blank, ...fields, ref: `${REF_LETTERS[list]}${card.refsGiven}` };
  card.lists[list].push(item);
  return item;
}

/**
 * The first marked registration, else the first of all, else undefined. The fallback matters
 * between adding an item and `settleMarks`, when none may be marked yet.
 */
export function primaryOf({ lists }: StoredCard): Item | undefined {
  const registrations = lists['tax.registrations'];
  return registrations.find(({ is_primary }) => is_primary) ?? registrations[0];
}

/** Exactly one address is the default, and exactly one registration the primary. */
function settleMarks(card: StoredCard): void {
  const addresses = card.lists['addresses.list'];
  // If two are marked, the first in the list wins. On an empty list `main` is undefined and the
  // loop does nothing.
  const main = addresses.find(({ is_default }) => is_default) ?? addresses[0];
  for (const address of addresses) address.is_default = address === main;
  // Found before the loop, because the loop rewrites the marks that `primaryOf` reads.
  const primary = primaryOf(card);
  for (const registration of card.lists['tax.registrations']) registration.is_primary = registration === primary;
}

/**
 * For `contact`, the path `contact.phone` loses its first 8 characters and becomes `phone`. The
 * dot in the prefix keeps out a group whose name merely begins the same.
 */
function groupOf({ fields }: StoredCard, group: string): JsonRecord {
  const own = Object.entries(fields).filter(([path]) => path.startsWith(`${group}.`));
  return Object.fromEntries(own.map(([path, value]) => [path.slice(group.length + 1), value]));
}

export class Cards {
  /** Off, the card's routes answer that they are not there yet, and only the company profile is served. */
  isOn = true;
  readonly #network: Network;
  readonly #kinds: Map<string, KindRecord>;
  readonly #cards: Map<string, StoredCard>;

  constructor(network: Network, kinds: Map<string, KindRecord>) {
    this.#network = network;
    this.#kinds = kinds;
    this.#cards = network.keep('network.company-cards', () => new Map());
  }

  /** A card starts with what the service knows of the company: its name. */
  of(companyUid: string): StoredCard {
    const company = this.#network.directory.company(companyUid);
    const legalName = variantOf(company) === 'company' ? { 'identity.legal_name': company.name } : {};
    return getOrCreate(this.#cards, company.uid, () => ({
      rev: 1,
      fields: { 'identity.display_name': company.name, ...legalName },
      lists: { 'addresses.list': [], 'tax.registrations': [], documents: [] },
      files: new Map(),
      logo: null,
      verification: null,
      refsGiven: 0,
    }));
  }

  /** Makes a change, unchecked, under a new revision. A test plays somebody else's edit with it. */
  change(companyUid: string, change: (card: StoredCard) => unknown, personUid?: string): void {
    const company = this.#network.directory.company(companyUid);
    const card = this.of(companyUid);
    // The order counts: marks are settled on the changed lists, and the revision is raised before
    // `view` builds the state for the log, so both carry the same number. If `change` throws, none
    // of the steps below happens.
    change(card);
    settleMarks(card);
    card.rev += 1;
    const { 'identity.display_name': name, 'identity.legal_name': legalName } = card.fields;
    // The directory's company follows the card. A name that is not a text leaves the old one in
    // place, but a missing legal name clears `legalName`, and `view` then gives `name` as the
    // account holder.
    if (typeof name === 'string') company.name = name;
    company.legalName = typeof legalName === 'string' ? legalName : undefined;
    // Off, the change still stands and still counts as a revision; only the log entry is left out.
    if (!this.isOn) return;
    // The log gets the card without its bank part, and the number of documents in place of the
    // documents.
    const { bank: _bank, documents, ...state } = this.view(company);
    const entry = { type: 'entity', object: state.entity, rev: card.rev, personUid };
    this.#network.log.write(company.uid, { ...entry, state: { ...state, documents_count: documents.length } });
  }

  /** Sets single fields by path. */
  set(companyUid: string, fields: JsonRecord): void {
    this.change(companyUid, (card) => Object.assign(card.fields, fields));
  }

  /** A check has passed: what it found takes the place of what was typed, and is locked. */
  verify(companyUid: string, found: JsonRecord = {}): void {
    this.change(companyUid, (card) => {
      Object.assign(card.fields, found);
      card.verification = { status: 'verified', source: 'didit', verified_at: this.#network.nowIso() };
    });
  }

  /**
   * The lists in the answer are the card's own arrays, not copies, so a later change in place
   * shows in a view taken earlier.
   */
  view(company: Company) {
    const card = this.of(company.uid);
    // The single tax facts are read off the primary registration, so they cannot drift from the
    // list. One that it lacks comes as null.
    const { vat_number = null, tax_number = null, country = null } = record(primaryOf(card));
    const kind = this.#kinds.get(company.uid);
    // In each group the stored fields are spread first, so computed keys such as `kind` and `list`
    // win over a stored field of the same name.
    return {
      uid: company.uid,
      entity: `qz:entity:${company.uid}`,
      rev: card.rev,
      variant: variantOf(company),
      identity: {
        ...groupOf(card, 'identity'),
        kind: kind?.value ?? kindOfCompanyType(company.type),
        kind_source: kind?.source ?? 'web',
        company_type: company.type,
        logo_url: card.logo?.url ?? null,
        currency: 'EUR',
      },
      contact: groupOf(card, 'contact'),
      addresses: { ...groupOf(card, 'addresses'), list: card.lists['addresses.list'] },
      tax: {
        vat_number,
        tax_number,
        tax_country: country,
        invoice_vat: vat_number,
        registrations: card.lists['tax.registrations'],
      },
      bank: {
        ...groupOf(card, 'bank'),
        connections: company.bankConnections.map(({ transactions: _count, ...connection }) => ({
          ...connection,
          holder_name: company.legalName ?? company.name,
        })),
        receiving_accounts: publishedByConnection(this.#network, company.uid),
      },
      documents: card.lists.documents,
      verification: card.verification,
      locked: lockedPaths(company, card),
    };
  }
}
