/** The banking facts of the network service's "me" answer. A change made here lasts until the next answer. */
import { perRun } from '#core/base/lifecycle';
import { recall, remember } from '#core/network/remembered';
import { SUPPORT_EMAIL } from '#shared/addresses';
import { asKind, type CompanyKind } from '#shared/company-kind';
import {
  clippedOrNull,
  isRecord,
  isUuid,
  type JsonRecord,
  oneOf,
  record,
  records,
  textOrNull,
  texts,
} from '#shared/values';

const BANKING_KEY = 'me:banking';
/**
 * The words accepted from the network. `parseOwnership` turns any other into null, so a new word
 * has to be added here before it can be seen, and the type follows from the list.
 */
const OWNERSHIP_WORDS = ['match', 'unverified', 'unknown', 'mismatch', 'forced', 'review'] as const;
/**
 * A source that is given but not listed becomes “other”, so that it still differs from no source
 * at all.
 */
const KIND_SOURCES = ['app', 'web', 'admin', 'inferred'] as const;

export type OwnershipWord = (typeof OWNERSHIP_WORDS)[number];

/** "reenter": a login is saved, but the bank refused it. */
export type SavedLoginState = 'active' | 'reenter';

/**
 * `value` and `source` can each be null, but `parseKind` never gives both as null: then there is
 * no kind at all.
 */
export interface NetworkKind {
  value: CompanyKind | null;
  source: (typeof KIND_SOURCES)[number] | 'other' | null;
  by: string | null;
  at: string | null;
}

/**
 * A null in `ownership` is a connection that was named without a known word. `networkOwnership`
 * answers null for it just as for a connection that is not listed.
 */
interface CompanyBanking {
  kind: NetworkKind | null;
  /** By connection uid. */
  ownership: Record<string, OwnershipWord | null>;
  /** The connections with a login saved on the network, and those whose login must be typed again. */
  logins: string[];
  reenter: string[];
}

interface BankingInfo {
  support: string | null;
  /** By company uid in lower case. */
  companies: Record<string, CompanyBanking>;
}

type Uid = string | null | undefined;

/**
 * Starts from the last remembered answer, so that lookups have something to work with before a new
 * one arrives. The two members are recovered separately: when `companies` is damaged it becomes
 * empty, and the support address is still used.
 */
const state = perRun(() => {
  const stored = recall(BANKING_KEY);
  const isWhole = isRecord(stored) && isRecord(stored.companies);
  // What is readable is trusted to be what `store` wrote.
  const companies = isWhole ? (stored.companies as BankingInfo['companies']) : {};
  const info: BankingInfo = { support: textOrNull(record(stored).support), companies };
  return { info };
});

/**
 * Memory and the remembered copy change together. Changes have to go through here, or they would
 * be gone at the next start.
 */
function store(info: BankingInfo): void {
  state().info = info;
  remember(BANKING_KEY, info);
}

/** The address in an answer's `support` member, when it has the form of one. */
export function supportAddress(support: unknown): string | null {
  const email = textOrNull(record(support).email)?.trim() ?? '';
  // One “@” with 1 to 64 characters before it and 1 to 190 after, without spaces or angle
  // brackets. An address wrapped in a display name fails; one without a dot in its domain passes.
  return /^[^\s@<>]{1,64}@[^\s@<>]{1,190}$/.test(email) ? email : null;
}

function parseKind(kind: unknown): NetworkKind | null {
  const given = record(kind);
  const value = asKind(given.value);
  // A kind without a value but with the unlisted source “import” is kept as value null, source
  // “other”.
  const source = oneOf(given.source, KIND_SOURCES) ?? (textOrNull(given.source) ? 'other' : null);
  return value || source ? { value, source, by: clippedOrNull(given.by, 120), at: textOrNull(given.at) } : null;
}

/**
 * Connections without a uid are left out, since they could not be looked up. If a uid comes twice,
 * the later word stands.
 */
function parseOwnership(connections: unknown): CompanyBanking['ownership'] {
  const named = records(connections).filter((connection) => textOrNull(connection.connection_uid));
  return Object.fromEntries(named.map((each) => [each.connection_uid, oneOf(each.ownership, OWNERSHIP_WORDS)]));
}

/**
 * Entries of 1 to 64 characters stay, in their order; longer and empty ones are dropped, not cut.
 */
export function shortTexts(value: unknown): string[] {
  return texts(value).filter((each) => each.length >= 1 && each.length <= 64);
}

/**
 * The membership's connections come before the company's own, even as an empty list; the company's
 * are used only when the membership has none to give. Called with an empty record, it makes the
 * blank entry that `changeCompany` starts from.
 */
function parseCompany(company: JsonRecord, membership: JsonRecord = {}): CompanyBanking {
  return {
    kind: parseKind(company.kind),
    ownership: parseOwnership(membership.bank_connections ?? company.bank_connections),
    logins: shortTexts(membership.bank_logins),
    reenter: shortTexts(membership.bank_logins_reenter),
  };
}

function parseMeBanking(me: JsonRecord): BankingInfo {
  const companies: BankingInfo['companies'] = {};
  for (const membership of records(me.memberships)) {
    const company = record(membership.company);
    if (isUuid(company.uid)) companies[company.uid.toLowerCase()] = parseCompany(company, membership);
  }
  // These companies come second and fill gaps only. Their entries are parsed without a membership
  // and so have no saved logins; overwriting would lose those of a company where the person is a
  // member.
  for (const company of me.godmode === true ? records(me.godmode_companies) : []) {
    if (isUuid(company.uid)) companies[company.uid.toLowerCase()] ??= parseCompany(company);
  }
  return { support: supportAddress(me.support), companies };
}

/**
 * The companies are replaced as a whole, so one that the new answer leaves out is gone. The
 * support address is kept when the answer has none of the right form.
 */
export function rememberMeBanking(me: unknown): void {
  const { support, companies } = parseMeBanking(record(me));
  store({ support: support ?? state().info.support, companies });
}

export function supportEmail(): string {
  return state().info.support ?? SUPPORT_EMAIL;
}

export function bankingOf(companyUid: Uid): CompanyBanking | null {
  // Keys are in lower case, so the uid is lowered before the lookup. A malformed uid and an
  // unknown company both give null.
  return isUuid(companyUid) ? (state().info.companies[companyUid.toLowerCase()] ?? null) : null;
}

export function networkKindOf(companyUid: Uid): NetworkKind | null {
  return bankingOf(companyUid)?.kind ?? null;
}

export function networkOwnership(companyUid: Uid, connectionUid: Uid): OwnershipWord | null {
  return connectionUid ? (bankingOf(companyUid)?.ownership[connectionUid] ?? null) : null;
}

export function savedLoginState(companyUid: Uid, connectionUid: Uid): SavedLoginState | null {
  const banking = bankingOf(companyUid);
  if (!banking || !connectionUid) return null;
  // “reenter” is asked first: a uid that stands in both lists must be typed again, and must not
  // pass as active.
  if (banking.reenter.includes(connectionUid)) return 'reenter';
  return banking.logins.includes(connectionUid) ? 'active' : null;
}

/**
 * Builds new objects and leaves the current ones as they are. `change` sees the present entry, or
 * a blank one for an unknown company, and returns only the members that differ.
 */
function changeCompany(companyUid: string, change: (banking: CompanyBanking) => Partial<CompanyBanking>): void {
  const { support, companies } = state().info;
  const banking = bankingOf(companyUid) ?? parseCompany({});
  store({ support, companies: { ...companies, [companyUid.toLowerCase()]: { ...banking, ...change(banking) } } });
}

/**
 * The uid is taken out of both lists and put back into one at most. With logins [a, b] and a set
 * to “reenter”, logins become [b] and reenter [a]; with null it is in neither.
 */
export function setSavedLoginLocal(companyUid: string, connectionUid: string, saved: SavedLoginState | null): void {
  const listed = (uids: string[], when: SavedLoginState) =>
    uids.filter((uid) => uid !== connectionUid).concat(saved === when ? [connectionUid] : []);
  changeCompany(companyUid, ({ logins, reenter }) => ({
    logins: listed(logins, 'active'),
    reenter: listed(reenter, 'reenter'),
  }));
}

/** A match, or the maker's own word, is never lowered here. */
export function setOwnershipLocal(companyUid: string, connectionUid: string, word: OwnershipWord): void {
  const known = networkOwnership(companyUid, connectionUid);
  // A word that arrives after “match” or “forced” is ignored, whatever it says; the next answer of
  // the network can still replace them.
  if (known === 'match' || known === 'forced') return;
  changeCompany(companyUid, ({ ownership }) => ({ ownership: { ...ownership, [connectionUid]: word } }));
}
