/** Personal accounts: opening one, its tabs and export, and its deletion with thirty days to restore it. */
import { randomUUID } from 'node:crypto';
import { getOrCreate, sumBy } from '#shared/collections';
import { addDays, utcDay } from '#shared/days';
import { type JsonRecord, text, texts } from '#shared/values';
import { hashHex } from './crypto';
import type { Company, Person } from './directory';
import type { CompanyCall, Grant, Network, PersonCall } from './network';
import { hasRecentProof } from './passkeys/recent-proof';
import { refuse } from './refusals';

/**
 * Shown for every account and not open to being switched off; the route for tabs accepts only the
 * optional ones.
 */
const DEFAULT_TABS = ['dashboard', 'bank', 'payments', 'documents', 'income', 'statements', 'ask', 'structure'];
const OPTIONAL_TABS = ['tax', 'payroll', 'invoices', 'budget'];
/**
 * Counted from the UTC day of the request. Requested on day 0, an account can be restored up to
 * and including day 30, and `sweep` may remove it from day 31.
 */
const RESTORABLE_DAYS = 30;

interface Account {
  /**
   * When the record was first asked for, which `of` sets, not a time taken from the company.
   */
  openedAt: string;
  /**
   * Holds optional tabs alone; `summary` puts the default ones in front.
   */
  tabsOn: Set<string>;
  /**
   * `after` is a day, the last on which restoring works, while `requestedAt` is a time.
   */
  deletion: { requestedAt: string; after: string } | null;
  /**
   * The whole export is kept as text, and a new one replaces it.
   */
  export: { id: string; createdAt: string; json: string } | null;
}

/** In the form in which it is sent. An advance is held by the person; the others are owed to them. */
export interface OwedItem extends JsonRecord {
  source: 'bill' | 'receipt' | 'advance';
  currency: string;
  amount_minor: number;
}

/**
 * Adds up by currency and never across currencies, and does not set advances against debts. A bill
 * of 500 and a receipt of 200 in EUR, with an advance of 300 EUR, give 700 owed and 300 held.
 */
function moneyOf(items: OwedItem[]) {
  const sums = (some: OwedItem[]) =>
    [...Map.groupBy(some, ({ currency }) => currency)].map(([currency, each]) => ({
      currency,
      amount_minor: sumBy(each, ({ amount_minor }) => amount_minor),
    }));
  return {
    owed_to_me: sums(items.filter(({ source }) => source !== 'advance')),
    held_by_me: sums(items.filter(({ source }) => source === 'advance')),
  };
}

class Accounts {
  readonly #network: Network;
  readonly #accounts: Map<string, Account>;

  constructor(network: Network) {
    this.#network = network;
    this.#accounts = network.keep('network.personal', () => new Map());
  }

  of({ uid }: Company): Account {
    const openedAt = this.#network.nowIso();
    // The record comes into being the first time somebody asks for it, so opening an account needs
    // no separate step here.
    return getOrCreate(this.#accounts, uid, () => ({ openedAt, tabsOn: new Set(), deletion: null, export: null }));
  }

  /** Removes the accounts whose time to restore them has passed. */
  sweep(): void {
    const { directory } = this.#network;
    // Deleting from a Map while iterating over it is well defined, so entries can go inside the
    // loop.
    for (const [uid, { deletion }] of this.#accounts) {
      // The last day itself still counts as restorable, hence `<=`, in step with the check in the
      // restore route.
      if (!deletion || utcDay(this.#network.now()) <= deletion.after) continue;
      // Memberships go together with the company, or `ownedBy` would look up a company that is no
      // longer there.
      for (const { personUid } of directory.membersOf(uid)) directory.removeMember(personUid, uid);
      directory.companies.delete(uid);
      this.#accounts.delete(uid);
    }
  }

  /**
   * Being a member of somebody else's personal account does not count, only the role of owner
   * does. Gives undefined when there is none.
   */
  ownedBy(person: Person): Company | undefined {
    const { directory } = this.#network;
    return directory
      .membershipsOf(person)
      .filter(({ role }) => role === 'owner')
      .map(({ companyUid }) => directory.company(companyUid))
      .find(({ type }) => type === 'personal');
  }

  summary(company: Company, person: Person): JsonRecord {
    const { directory } = this.#network;
    // `export` is a reserved word and cannot name a variable, hence `made`.
    const { openedAt, tabsOn, deletion, export: made } = this.of(company);
    const access = directory.membersOf(company).map(({ personUid, role, title }) => {
      const { name } = directory.person(personUid);
      return { person_uid: personUid, name, role, title, status: 'active', is_owner: role === 'owner' };
    });
    // Nobody may hold the role of owner. `owner` is then undefined and `is_owner` false.
    const owner = access.find(({ is_owner }) => is_owner);
    // Without a deletion both `delete_` fields are undefined and drop out of the JSON, whereas
    // `export` is null. Its `bytes` counts encoded bytes, not characters, so it matches the
    // download.
    return {
      uid: company.uid,
      name: company.name,
      kind: 'personal',
      status: deletion ? 'deleting' : 'active',
      owner: owner && { uid: owner.person_uid, name: owner.name },
      is_owner: owner?.person_uid === person.uid,
      origin: 'opened',
      opened_at: openedAt,
      delete_requested_at: deletion?.requestedAt,
      delete_after: deletion?.after,
      tabs: [...DEFAULT_TABS, ...tabsOn],
      tabs_default: DEFAULT_TABS,
      tabs_optional: OPTIONAL_TABS,
      tabs_on: [...tabsOn],
      export: made && {
        id: made.id,
        created_at: made.createdAt,
        bytes: Buffer.byteLength(made.json),
        sha256: hashHex(made.json),
      },
      access,
    };
  }

  ownSummary(person: Person): JsonRecord | null {
    const own = this.ownedBy(person);
    return own ? this.summary(own, person) : null;
  }
}

/**
 * Asked on each request, not when the routes are set up, so switching the feature off takes effect
 * at once.
 */
function requireSwitchedOn({ features }: Network): void {
  if (!features.has('personal_accounts')) refuse(403, 2840, 'Personal accounts are switched off.');
}

function accountRoutes(network: Network, accounts: Accounts): void {
  /** `act` may answer; else the answer is the account as it stands afterwards. */
  function route(
    method: 'GET' | 'POST' | 'DELETE',
    path: string,
    codeUnlessOwner: number | null,
    act: (account: Account, call: CompanyCall) => unknown,
  ): void {
    network.companyRoute(method, path, 'member', (call) => {
      requireSwitchedOn(network);
      if (call.company.type !== 'personal') refuse(404, 2847, 'This is not a personal account.');
      // A null code opens the route to every member. Otherwise the code is also the one with which
      // others are refused.
      if (codeUnlessOwner && call.membership?.role !== 'owner') refuse(403, codeUnlessOwner, 'Only its owner may.');
      // The summary is worked out after `act` has run, so it shows the change just made. `act`
      // falls through to it by returning null or nothing.
      return act(accounts.of(call.company), call) ?? { personal: accounts.summary(call.company, call.person) };
    });
  }

  route('GET', 'personal', null, () => null);

  route('POST', 'personal/tabs', 2844, ({ tabsOn }, { body }) => {
    const [on, off] = [texts(body.on), texts(body.off)];
    // Both lists are checked before either is applied. Switching on `tax` together with `bank` is
    // refused as a whole, because `bank` is a default tab.
    if (![...on, ...off].every((tab) => OPTIONAL_TABS.includes(tab))) refuse(422, 2848, 'That tab is not optional.');
    for (const tab of on) tabsOn.add(tab);
    // Runs after the additions, so a tab named in both lists ends up off.
    for (const tab of off) tabsOn.delete(tab);
  });

  route('POST', 'personal/export', 2844, (account, { company, person }) => {
    // Built before the new export is stored, so the summary inside describes the previous export,
    // if there was one.
    const content = { account: accounts.summary(company, person), entries: network.log.entries(company.uid) };
    account.export = { id: randomUUID(), createdAt: network.nowIso(), json: JSON.stringify(content, null, 2) };
    return { export: accounts.summary(company, person).export };
  });

  route('GET', 'personal/export', 2844, (account) => {
    const { json, createdAt } = account.export ?? refuse(404, 2855, 'There is no export.');
    const disposition = `attachment; filename="tolvik-personal-export-${createdAt.slice(0, 10)}.json"`;
    // A finished response is not null, so `route` passes it on and adds no summary.
    return new Response(json, {
      headers: { 'content-type': 'application/octet-stream', 'content-disposition': disposition },
    });
  });

  route('DELETE', 'personal', 2854, (account, call) => {
    // Only the boolean true confirms; the text "true" does not.
    if (call.body.confirm !== true) refuse(422, 2848, 'The deletion must be confirmed.');
    // A second request would otherwise move the last day for restoring further away.
    if (account.deletion) refuse(409, 2845, 'It is already being deleted.');
    if (!hasRecentProof(network, call)) {
      refuse(403, 2843, 'Confirm it is you first.', { error: { step_up_methods: ['passkey', 'password'] } });
    }
    // Only marks the account. Members and entries remain until `sweep` finds the day has passed.
    account.deletion = { requestedAt: network.nowIso(), after: addDays(utcDay(network.now()), RESTORABLE_DAYS) };
  });

  route('POST', 'personal/restore', 2844, (account) => {
    // The day is checked here as well, because `sweep` runs only when personal accounts are read,
    // and an expired account may still be present.
    if (!account.deletion || utcDay(network.now()) > account.deletion.after) refuse(409, 2845, 'Nothing to restore.');
    account.deletion = null;
  });
}

export function personalRoutes(network: Network) {
  const { directory } = network;
  const accounts = new Accounts(network);
  /** Each family adds what one company owes the caller, or has advanced to them. */
  const owed: ((grant: Grant, call: PersonCall) => OwedItem[])[] = [];
  const isPersonal = ({ company }: Grant) => company.type === 'personal';
  // A grant can come without a membership; such companies are left out of the lists below.
  const membershipsOf = (call: PersonCall) => network.grantsOf(call).filter(({ membership }) => membership);

  network.features.add('personal_accounts');
  network.meParts.push({
    top: ({ person }) => ({ personal: accounts.ownSummary(person) }),
    // An empty object adds no field to a company that is not personal.
    company: (grant, { person }) => (isPersonal(grant) ? { personal: accounts.summary(grant.company, person) } : {}),
  });

  network.personRoute('GET', 'personal', (call) => {
    // Comes first, so that an account whose time has passed is neither listed nor stands in the
    // way of opening a new one.
    accounts.sweep();
    const on = network.features.has('personal_accounts');
    const personal = accounts.ownSummary(call.person);
    const all = membershipsOf(call).filter(isPersonal);
    const personal_accounts = all.map(({ company }) => accounts.summary(company, call.person));
    return { on, personal, personal_accounts, may_open: on && !personal, why_not: null };
  });

  network.personRoute('POST', 'personal', ({ person, body }) => {
    requireSwitchedOn(network);
    if (!/^[A-Z]{3}$/.test(text(body.currency ?? 'EUR'))) refuse(422, 2848, 'Unknown currency.');
    const own = accounts.ownedBy(person);
    // Opening twice is harmless: the existing account is answered, with `created` false.
    const company = own ?? directory.addCompany({ name: person.name, type: 'personal', bankKind: null });
    const membership = own ? directory.membership(person, own) : directory.addMember(person, company, 'owner');
    return { personal: accounts.summary(company, person), created: !own, membership_uid: membership.uid };
  });

  network.personRoute('GET', 'personal/owed-to-me', (call) => {
    requireSwitchedOn(network);
    const companies = membershipsOf(call).flatMap((grant) => {
      const items = owed.flatMap((itemsOf) => itemsOf(grant, call));
      // Companies with nothing owed or advanced drop out. The totals below add up the items again,
      // so amounts in one currency merge across companies.
      return items.length > 0 ? [{ uid: grant.company.uid, name: grant.company.name, items, ...moneyOf(items) }] : [];
    });
    return { companies, totals: moneyOf(companies.flatMap(({ items }) => items)) };
  });

  network.personRoute('GET', 'personal/my-companies', (call) => {
    requireSwitchedOn(network);
    const companies = membershipsOf(call)
      .filter((grant) => !isPersonal(grant))
      .map(({ company: { uid, name, type }, membership }) => ({ uid, name, type, roles: [membership?.role] }));
    return { companies: companies.map((company) => ({ ...company, member: true, sources: ['membership'] })) };
  });

  accountRoutes(network, accounts);
  return { owed };
}
