/** Reading what the network service says of personal accounts. */
import { unique } from '#shared/collections';
import { asKind, kindOfCompanyType } from '#shared/company-kind';
import type { AccountExport, PersonalAccessRow, PersonalInfo, PersonalSummary } from '#shared/personal-account';
import { clippedOrNull, isRecord, isUuid, type JsonRecord, record, records, textOrNull, texts } from '#shared/values';

/**
 * Answers the whole string and not just the part that matched, so a pattern without an end anchor
 * lets a longer value through.
 */
function matching(value: unknown, pattern: RegExp): string | null {
  return typeof value === 'string' && pattern.test(value) ? value : null;
}

/**
 * Only the beginning is checked, and only its shape. Both "2026-07-15" and "2026-07-15T08:00:00Z"
 * pass, each unchanged.
 */
function dateField(value: unknown): string | null {
  return matching(value, /^\d{4}-\d{2}-\d{2}/);
}

/**
 * A tab's name is 1 to 32 characters long: a small letter first, then small letters, digits or
 * underscores. Others are dropped one by one, so a single bad name does not cost the whole list.
 */
function tabList(value: unknown): string[] {
  return unique(texts(value).filter((tab) => /^[a-z][a-z0-9_]{0,31}$/.test(tab)));
}

function personName(value: unknown): string {
  return clippedOrNull(value, 120) ?? 'Someone';
}

function parseExport(value: unknown): AccountExport | null {
  const { id: given, created_at, bytes, sha256, download } = record(value);
  const id = clippedOrNull(given, 80);
  // Without an id there is no export to speak of. The other fields may be missing one by one and
  // are then null.
  if (!id) return null;
  return {
    id,
    createdAt: dateField(created_at),
    bytes: typeof bytes === 'number' && bytes >= 0 ? bytes : null,
    sha256: matching(sha256, /^[0-9a-f]{64}$/i)?.toLowerCase() ?? null,
    download: clippedOrNull(download, 200),
  };
}

/**
 * Any status but "suspended" reads as active, so rows with further statuses must be filtered out
 * before they get here.
 */
function accessRow(row: JsonRecord): PersonalAccessRow {
  return {
    personUid: clippedOrNull(row.person_uid, 64),
    name: personName(row.name),
    role: clippedOrNull(row.role, 40),
    title: clippedOrNull(row.title, 80),
    status: row.status === 'suspended' ? 'suspended' : 'active',
    isOwner: row.is_owner === true,
  };
}

/**
 * Owners come first, then names in alphabetical order. For an owner as `other` and a member as
 * `one`, the difference is 1 - 0, which puts the owner ahead.
 */
export function parseAccess(value: unknown): PersonalAccessRow[] {
  return records(value)
    .map(accessRow)
    .sort((one, other) => Number(other.isOwner) - Number(one.isOwner) || one.name.localeCompare(other.name));
}

/** The same rows from a company's list of people. */
export function accessOfMembers(members: unknown): PersonalAccessRow[] {
  // Needed because `accessRow` would show a person of any other status as active.
  const rows = records(members)
    .filter(({ status }) => status === 'active' || status === 'suspended')
    .map(({ person, role, title, status }) => {
      const { uid, name } = record(person);
      // Brought into the field names of a summary's rows, so that both sources share one reader
      // and one order.
      return { person_uid: uid, name, role, title, status, is_owner: role === 'owner' };
    });
  return parseAccess(rows);
}

/**
 * With no facts the account counts as active and not owned. `tabs` is null when they were not
 * told, while an empty list means that none are on.
 */
function parseInfo(uid: string, facts: JsonRecord): PersonalInfo {
  return {
    uid,
    status: facts.status === 'deleting' ? 'deleting' : 'active',
    deleteAfter: dateField(facts.delete_after),
    isOwner: facts.is_owner === true,
    tabs: Array.isArray(facts.tabs) ? tabList(facts.tabs) : null,
  };
}

export function infoOfSummary({ uid, status, deleteAfter, isOwner, tabs }: PersonalSummary): PersonalInfo {
  return { uid, status, deleteAfter, isOwner, tabs };
}

export function parseSummary(value: unknown): PersonalSummary | null {
  const given = record(value);
  // A missing kind counts as personal, since some answers leave it out; a kind that says something
  // else is refused. UIDs are lower-cased below, because the state uses them as keys.
  if (!isUuid(given.uid) || (given.kind ?? 'personal') !== 'personal') return null;
  const owner = record(given.owner);
  const ownerUid = textOrNull(owner.uid);
  // The spread must come first: the `tabs` further down replace the possible null of `parseInfo`
  // with a list, which a summary always has.
  return {
    ...parseInfo(given.uid.toLowerCase(), given),
    name: clippedOrNull(given.name, 191) ?? 'Personal account',
    kind: 'personal',
    owner: ownerUid === null ? null : { uid: ownerUid.toLowerCase(), name: personName(owner.name) },
    origin: given.origin === 'tagged' ? 'tagged' : 'opened',
    openedAt: dateField(given.opened_at),
    deleteRequestedAt: dateField(given.delete_requested_at),
    tabs: tabList(given.tabs),
    tabsDefault: tabList(given.tabs_default),
    tabsOptional: tabList(given.tabs_optional),
    tabsOn: tabList(given.tabs_on),
    export: parseExport(given.export),
    access: parseAccess(given.access),
  };
}

function isPersonal(company: JsonRecord): boolean {
  // The stated kind outranks the type. A company of type "personal" whose kind is "holding" is
  // therefore no personal account.
  return (asKind(record(company.kind).value) ?? kindOfCompanyType(company.type)) === 'personal';
}

/** The person's own account, and every personal account among the companies of the "me" answer. */
export function personalOfMe(answer: unknown): {
  mine: PersonalSummary | null;
  accounts: Record<string, PersonalInfo>;
} {
  const me = record(answer);
  const asMember = records(me.memberships).map((membership) => {
    const company = record(membership.company);
    return { company, facts: membership.personal ?? company.personal };
  });
  // These companies count only when the answer itself sets `godmode` to true.
  const passedThrough = me.godmode === true ? records(me.godmode_companies) : [];
  const companies = [...asMember, ...passedThrough.map((company) => ({ company, facts: company.personal }))];

  const accounts: Record<string, PersonalInfo> = {};
  for (const { company, facts } of companies) {
    if (!isUuid(company.uid)) continue;
    const uid = company.uid.toLowerCase();
    // Facts overwrite, while a bare mention only fills a gap. If one company comes bare, then with
    // `is_owner`, then bare again, it stays one entry with `isOwner` true.
    if (isRecord(facts)) accounts[uid] = parseInfo(uid, facts);
    else if (isPersonal(company)) accounts[uid] ??= parseInfo(uid, {});
  }
  const mine = parseSummary(me.personal);
  // The person's own account is added when no company named it; an entry built from the companies
  // stays as it is.
  if (mine) accounts[mine.uid] ??= infoOfSummary(mine);
  return { mine, accounts };
}
