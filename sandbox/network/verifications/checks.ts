/** The checks that the service runs with the provider, and the register and watch lists behind them. */
import { VERIFICATION_DOMAIN } from '#shared/addresses';
import type { Officer, RegisterCompany, RegisterQuery, ScreeningHit, Verification } from '#shared/company/verification';
import { DAY_MS, SECOND_MS } from '#shared/days';
import { isOnePerson } from '#shared/person-names';
import { isOneSupplier } from '#shared/supplier-names';
import { text } from '#shared/values';
import type { Cards } from '../company-card/cards';
import { randomToken } from '../crypto';
import type { Network } from '../network';

/**
 * Holds the checks of all companies in one list and moves them from `started` to a final state. A
 * search or an old link is settled by time whenever the list is read through `all`, a registry
 * look-up or a screening is settled as soon as it is added, and an opened check waits for
 * `decide`. Each settlement goes through one method that changes the record in place, so whoever
 * holds the record sees the outcome. Approvals also write to the company card.
 */
export const PROVIDER_HOST = `verify.${VERIFICATION_DOMAIN}`;

const SEARCH_TAKES_MS = 4 * SECOND_MS;
const LINK_LASTS_MS = 7 * DAY_MS;

const STATUS_WORDS: Record<string, string> = {
  started: 'Not Started',
  approved: 'Approved',
  declined: 'Declined',
  expired: 'Expired',
  review: 'In Review',
};

export interface RegisterEntry {
  company: RegisterCompany;
  people: Officer[];
}

type Kind = 'kyb' | 'kyc' | 'registry' | 'registry_search' | 'aml';

export interface Check {
  kind: Kind;
  companyUid: string;
  /** The member whom it is about. */
  personUid?: string;
  /** In the form in which it is sent. */
  record: Verification;
}

/**
 * Drops everything but letters and digits of any script, so `AB-12 34` and `ab1234` compare as
 * equal.
 */
function folded(value: unknown): string {
  return text(value)
    .toLowerCase()
    .replace(/[^\p{L}\p{N}]/gu, '');
}

export class Checks {
  /** Which checks the maker has set the provider up for. */
  readonly configured = { kyc: true, kyb: true, aml: true, registry: true };
  /** Every country's companies. A candidate's id is its place here. */
  readonly register: RegisterEntry[];
  /** By name. */
  readonly watchList: Map<string, ScreeningHit[]>;
  /** Oldest first. */
  readonly #checks: Check[];
  readonly #network: Network;
  readonly #cards: Cards;

  constructor(network: Network, cards: Cards) {
    this.#network = network;
    this.#cards = cards;
    this.register = network.keep('network.register', () => []);
    this.watchList = network.keep('network.watch-list', () => new Map());
    // The two lists and the checks come from `network.keep` under fixed keys; the configured flags
    // are plain fields of the instance.
    this.#checks = network.keep('network.checks', () => []);
  }

  /** As they stand now: a search finishes, and a link runs out, by the time alone. */
  all(): Check[] {
    // There is no timer: states advance only when this method runs, so readers must go through it
    // and not through the raw list. `filter` makes a new array, and settling changes the records
    // inside it.
    for (const check of this.#checks.filter(({ record }) => record.state === 'started')) {
      const { requested_at: requestedAt, summary } = check.record;
      // Without a request time the age is NaN, both comparisons below are false, and the check
      // stays started.
      const age = this.#network.now() - Date.parse(requestedAt ?? '');
      // Tested before the expiry, so a search first read after eight days still gets its
      // candidates and does not expire.
      if (summary?.query && age >= SEARCH_TAKES_MS) {
        this.#settle(check, 'approved', { ...summary, candidates: this.#candidatesFor(summary.query) });
      } else if (age >= LINK_LASTS_MS) {
        this.#settle(check, 'expired', null);
      }
    }
    return this.#checks;
  }

  /**
   * The id is the count so far plus one, which stays unique because nothing here removes a check.
   * `fields` is spread last and may override any default, and the record returned is the one in
   * the list.
   */
  add(about: Omit<Check, 'record'>, requestedBy: string, fields: Verification = {}): Check {
    const record = {
      id: this.#checks.length + 1,
      kind: about.kind,
      state: 'started',
      status: STATUS_WORDS.started,
      requested_at: this.#network.nowIso(),
      requested_by: requestedBy,
      ...fields,
    };
    const check = { ...about, record };
    this.#checks.push(check);
    return check;
  }

  /** A check that someone completes on the provider's page. */
  open(about: Omit<Check, 'record'>, requestedBy: string): Check {
    return this.add(about, requestedBy, { url: `https://${PROVIDER_HOST}/session/${randomToken()}` });
  }

  /**
   * The register entry is already known, so the check is added and approved in one go.
   */
  lookUp(companyUid: string, requestedBy: string, entry: RegisterEntry): Verification {
    const summary = { ...entry, checks: [{ check: 'Registry', status: 'Approved' }] };
    return this.#settle(this.add({ kind: 'registry', companyUid }, requestedBy), 'approved', summary);
  }

  /**
   * Any hit puts the check in `review`, and none approves it at once. The hits are kept in the
   * summary in both cases.
   */
  screen(about: Omit<Check, 'record' | 'kind'>, requestedBy: string, name: string): Verification {
    const hits = this.#hitsOn(name);
    const check = this.add({ ...about, kind: 'aml' }, requestedBy);
    return this.#settle(check, hits.length > 0 ? 'review' : 'approved', { person: { name }, hits });
  }

  /** What the button on the provider's page does. An approval verifies the company's card, or the person's own. */
  decide(check: Check, state: 'approved' | 'declined'): void {
    // A declined check keeps no summary and leaves the card untouched.
    if (state === 'declined') this.#settle(check, state, null);
    else if (check.personUid) this.#approvePerson(check, check.personUid);
    else this.#approveCompany(check);
  }

  /**
   * The result goes to the card of the personal company that the person owns, not to the company
   * that asked for the check. Without such a company the check is still approved, but with a null
   * country and no card to verify.
   */
  #approvePerson(check: Check, personUid: string): void {
    const { directory } = this.#network;
    const { name } = directory.person(personUid);
    const own = directory
      .membershipsOf(personUid)
      .find(({ role, companyUid }) => role === 'owner' && directory.company(companyUid).type === 'personal');
    const country = own ? text(this.#cards.of(own.companyUid).fields['identity.nationality']) : '';
    const person = { name, document: 'Passport', country: country || null };
    this.#settle(check, 'approved', { person, aml_hits: this.#hitsOn(name).length });
    if (own) this.#cards.verify(own.companyUid, { 'identity.display_name': name });
  }

  /**
   * A company that is not in the register is approved all the same: `entry` is undefined, so the
   * summary holds only the three checks, and `verify` is called with no register values.
   */
  #approveCompany(check: Check): void {
    const { fields } = this.#cards.of(check.companyUid);
    const entry = this.register.find(({ company }) =>
      isOneSupplier(company.name, text(fields['identity.legal_name']), { byLegalForm: true }),
    );
    const checks = ['Registry', 'Ownership', 'AML'].map((name) => ({ check: name, status: 'Approved' }));
    this.#settle(check, 'approved', { ...entry, checks });
    const found = entry && {
      'identity.legal_name': entry.company.name,
      'identity.registration_number': entry.company.registration_number,
      'identity.incorporation_date': entry.company.incorporated,
      'addresses.registered': entry.company.address,
    };
    this.#cards.verify(check.companyUid, found);
  }

  /**
   * Clearing the url is what ends a link, since the provider's page finds a check by its url.
   * `Object.assign` returns the same record that the list holds.
   */
  #settle({ record }: Check, state: string, summary: Verification['summary']): Verification {
    const decided = { state, status: STATUS_WORDS[state], decided_at: this.#network.nowIso() };
    return Object.assign(record, decided, { url: null, summary });
  }

  /**
   * Goes through the whole list instead of looking the name up, because `isOnePerson` may match
   * names that are not spelled alike.
   */
  #hitsOn(name: string): ScreeningHit[] {
    return [...this.watchList].flatMap(([listed, hits]) => (isOnePerson(listed, name) ? hits : []));
  }

  /** A number decides; without one, any name that holds the words asked for. */
  #candidatesFor({ country, name, registration_number: number }: RegisterQuery) {
    return this.register.flatMap(({ company }, index) => {
      const matches = number
        ? folded(company.registration_number) === folded(number)
        : folded(company.name).includes(folded(name));
      // Only the first two characters of the country asked for count, so `DE-BY` finds companies
      // in `DE`.
      if (!matches || (country && company.country !== country.slice(0, 2))) return [];
      const { registration_number, type, registry_status: status } = company;
      // The id is the place in the whole register, not among the matches: hits at places 0 and 3
      // get `0` and `3`. Reordering the register would make earlier ids point at other companies.
      return [{ id: String(index), name: company.name, registration_number, type, status }];
    });
  }
}
