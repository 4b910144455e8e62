/** The links of one company, and the checks on a new one. */
import { sumBy } from '#shared/collections';
import {
  companyWithUid,
  type Link,
  type LinkKind,
  type LinkRecord,
  type LinkTarget,
  relOf,
  resolve,
} from '#shared/company/relations';
import type { CompanyKind } from '#shared/company-kind';
import { normalizeCompanyUid } from '#shared/managed-client';
import { typedMinor } from '#shared/typed-amount';
import { isUuid } from '#shared/values';
import type { Objection } from '../record-parts';

export const EXAMPLE_UID = 'e36f471c-fa8d-42eb-802d-5857b742bb34';

/**
 * The order here is the order in which roles are offered and saved. Keys must stay in lower case,
 * since stored ones are lowered before they are looked up.
 */
export const MANAGEMENT_ROLES = new Map([
  ['ism', 'ISM'],
  ['technical', 'Technical'],
  ['crew', 'Crew'],
  ['accounting', 'Accounting'],
]);

/**
 * Shares are whole hundredths of a percent, so 33.33% is 3333 and sums stay exact.
 */
const WHOLE_BP = 10_000;
const LONGEST_LABEL = 160;

export interface Company extends LinkTarget {
  kind: CompanyKind | null;
}

/**
 * A link together with the record it was read from. checkLink recognises the edited link by that
 * very record object, so it must be passed on and not copied. The target is null when no listed
 * company matches.
 */
export interface HeldLink<Stored extends LinkRecord = LinkRecord> extends Link {
  stored: Stored;
  target: Company | null;
}

export interface Structure<Stored extends LinkRecord = LinkRecord> {
  /** The company whose tab this is. */
  mcId: number;
  /**
   * Targets are compared as objects and not by id, so links and typed choices must be resolved
   * against this same array.
   */
  companies: Company[];
  /** Of every company on this Mac. */
  links: HeldLink<Stored>[];
}

/** A form as it was filled in. */
export interface TypedLink {
  kind: LinkKind;
  /** The id of a company on this Mac, which is empty when none is chosen, or another company. */
  to: { mcId: string } | { name: string; uid: string };
  /**
   * As typed, such as "3,33%"; it is read for owning alone, as the roles are for managing alone.
   */
  share: string;
  roles: ReadonlySet<string>;
}

type Refused = Objection<'company' | 'name' | 'uid' | 'share'>;

interface Aim {
  target: Company | null;
  toUid: string | null;
  toLabel: string;
}

/**
 * Records that relOf cannot read as a link are dropped. A link whose target is not listed stays,
 * with a null target.
 */
export function structureOf<Stored extends LinkRecord>(
  mcId: number,
  companies: Company[],
  records: readonly Stored[],
): Structure<Stored> {
  const links = records.flatMap((stored) => {
    const link = relOf(stored.body);
    return link ? { ...link, stored, target: resolve(stored, companies) } : [];
  });
  return { mcId, companies, links };
}

export function roleLabel(key: string): string {
  return MANAGEMENT_ROLES.get(key.toLowerCase()) ?? key;
}

/** "60", "33.33". */
export function percent(bp: number): string {
  // Number drops the zeros that toFixed adds: 6000 gives "60" and 3330 gives "33.3".
  return String(Number((bp / 100).toFixed(2)));
}

export function share(bp: number | null): string {
  return bp === null ? '—' : `${percent(bp)}%`;
}

export function linksHeldBy<Stored extends LinkRecord>({ links }: Structure<Stored>, holder: number, kind: LinkKind) {
  return links.filter((link) => link.kind === kind && link.stored.managedClientId === holder);
}

/**
 * The opposite view to linksHeldBy: links of this kind that end at this company, each with the
 * company that holds it. A link whose holder is not listed is left out, as there would be nobody
 * to name.
 */
export function pointingHere({ mcId, companies, links }: Structure, kind: LinkKind) {
  return links.flatMap((link) => {
    const holder = companies.find(({ id }) => id === link.stored.managedClientId);
    return holder && holder.id !== mcId && link.kind === kind && link.target?.id === mcId ? { holder, link } : [];
  });
}

function typedShare(typed: string): number | null {
  // An amount in euros has two decimals, so its cents are the hundredths of a percent wanted here:
  // "33.33" gives 3333. The percent sign is cut off first.
  const bp = typedMinor(typed.replace(/%\s*$/, ''), 'EUR');
  return bp !== null && bp <= WHOLE_BP ? bp : null;
}

/**
 * Brings both ways of naming a company to one shape. A typed UID may turn out to be that of a
 * listed company, which then becomes the target and meets the loop and total checks too.
 */
function aimOf({ companies }: Structure, to: TypedLink['to']): Aim | Refused {
  if ('mcId' in to) {
    const target = companies.find(({ id }) => String(id) === to.mcId);
    if (!target) return { error: 'Choose the company.', field: 'company' };
    return { target, toUid: target.uid, toLabel: target.label };
  }
  const toLabel = to.name.trim().slice(0, LONGEST_LABEL);
  const toUid = to.uid.trim() || null;
  if (!toLabel) return { error: 'Name the company.', field: 'name' };
  if (toUid && !isUuid(toUid)) return { error: `A Tolvik UID looks like ${EXAMPLE_UID}.`, field: 'uid' };
  return { target: companyWithUid(companies, toUid), toUid, toLabel };
}

/**
 * The surest evidence decides first: the same listed company, then the UIDs if both sides have
 * one, then the name. Two namesakes with different UIDs are therefore two companies, and a name is
 * compared only with a link that has no listed target.
 */
function hasSameTarget(aim: Aim, other: HeldLink): boolean {
  if (aim.target && aim.target === other.target) return true;
  if (aim.toUid && other.toUid) return normalizeCompanyUid(aim.toUid) === normalizeCompanyUid(other.toUid);
  return !other.target && other.toLabel?.trim().toLowerCase() === aim.toLabel.toLowerCase();
}

function ownsThisCompany(structure: Structure, owner: number): boolean {
  const reached = new Set([owner]);
  // A Set also visits what is added during the loop and holds each id once, so this walks the
  // whole chain and ends even if the links form a circle. From Top it reaches Mid, then Yacht.
  for (const holder of reached) {
    for (const { target } of linksHeldBy(structure, holder, 'owns')) if (target) reached.add(target.id);
  }
  return reached.has(structure.mcId);
}

function ownershipObjection(structure: Structure, target: Company, shareBp: number): Refused | null {
  if (ownsThisCompany(structure, target.id)) {
    return { error: `That would make a loop: ${target.label} already owns this company, directly or through another.` };
  }
  // The owners come from the links of all companies, not just this one: 6000 held elsewhere and
  // 4100 typed here make 10,100, shown as 101%.
  const owners = structure.links.filter((link) => link.kind === 'owns' && link.target === target);
  const total = shareBp + sumBy(owners, (link) => link.shareBp ?? 0);
  if (total <= WHOLE_BP) return null;
  return { error: `Shares in ${target.label} would add up to ${share(total)} across its owners.`, field: 'share' };
}

/** The body to save, or the first thing that is wrong. The link that is `edited` counts for nothing. */
export function checkLink(all: Structure, typed: TypedLink, edited: LinkRecord | null): { body: Link } | Refused {
  // Without this, raising a share from 60 to 100 would count as 160, and the link would be refused
  // as a duplicate of itself. When adding, edited is null and nothing is filtered out.
  const structure = { ...all, links: all.links.filter(({ stored }) => stored !== edited) };
  const { kind } = typed;
  const aim = aimOf(structure, typed.to);
  if ('error' in aim) return aim;
  const { target, toUid, toLabel } = aim;
  if (target?.id === structure.mcId) return { error: 'A company cannot own or manage itself.' };

  const owns = kind === 'owns';
  const shareBp = owns ? typedShare(typed.share) : null;
  const roles = owns ? [] : [...MANAGEMENT_ROLES.keys()].filter((key) => typed.roles.has(key));
  // A share of zero is refused here along with one that could not be read, since both are falsy.
  if (owns && !shareBp) {
    return { error: 'Share: a percentage above 0 and up to 100, e.g. 60 or 33.33.', field: 'share' };
  }
  if (!owns && roles.length === 0) return { error: 'Choose at least one role.' };

  // Only links of the same kind are compared, so one company may both own and manage another.
  if (linksHeldBy(structure, structure.mcId, kind).some((other) => hasSameTarget(aim, other))) {
    return { error: `${toLabel} is already ${owns ? 'owned' : 'managed'} by this company — edit that line instead.` };
  }
  // Loops and totals can be followed only through a listed company, so an outside one skips this
  // check.
  const objection = target && shareBp ? ownershipObjection(structure, target, shareBp) : null;
  return objection ?? { body: { kind, toMc: target?.id ?? null, toUid, toLabel, shareBp, roles } };
}
