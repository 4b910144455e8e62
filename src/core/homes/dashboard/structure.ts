/** Whom a company owns or manages, and who owns or manages it. */
import { promptly } from '#core/base/steps';
import { accountProfile } from '#core/company/account-profile';
import { overviewRow } from '#core/company/overview/summary';
import { countJudged } from '#core/documents/compliance/reports';
import { mayStillRead } from '#core/identity/access';
import { listAllRecords, type NetworkRecord } from '#core/sharing/records/local';
import { companyNameOf, listEntities, scopeIds } from '#core/store/companies';
import { fromSnapshot } from '#core/store/db';
import { guarded, guardedAnswer } from '#core/store/guarded';
import { particulars } from '#core/vessel/particulars';
import { type Link, type LinkTarget, relOf, resolve } from '#shared/company/relations';
import { factValue } from '#shared/vessel/facts';
import { bankAtOf } from '../reads/companies';
import { budgetWidget } from './budget';
import type { ChildSummary, DashboardSummary, VesselHeadline } from './records';
import { worstSyncStatus } from './sync';

type Structure = Pick<DashboardSummary, 'relations' | 'children' | 'external' | 'parents'>;

/**
 * A relation record with its parsed link and the company on this Mac that it points to. A null
 * `target` means that none matched, which puts the link among the external ones.
 */
interface StoredLink {
  link: Link;
  stored: NetworkRecord;
  target: LinkTarget | null;
}

/**
 * Null when none of the three facts has a value, so one known fact is enough for a headline.
 */
function vesselHeadline(mcId: number): VesselHeadline | null {
  const facts = particulars(mcId);
  const headline = { name: factValue(facts, 'name'), loa: factValue(facts, 'loa'), flag: factValue(facts, 'flag') };
  return headline.name || headline.loa || headline.flag ? headline : null;
}

async function childSummary({ link, stored }: StoredLink, mcId: number): Promise<ChildSummary> {
  // Without a row the child still gets its summary, with empty balances and an unknown number of
  // undocumented payments.
  const row = await guardedAnswer('a company’s figures', () => promptly(fromSnapshot(overviewRow(mcId))));
  // The right is checked on the child itself, not on the company whose dashboard is drawn.
  const budget = mayStillRead(mcId, 'budget.read') ? await budgetWidget(mcId) : null;
  // A budget without a plan counts as none, which leaves the shares and the currency null.
  const planned = budget?.hasPlan ? budget : null;
  const sync = await worstSyncStatus(mcId);
  // The shares are fractions of the whole year's budget: 30,000 cents spent of 120,000 give a
  // `budgetUsed` of 0.25.
  return {
    recordId: stored.recordId,
    mcId,
    label: companyNameOf(mcId),
    relation: link.kind,
    shareBp: link.shareBp,
    roles: link.roles,
    entityType: guarded('a company’s kind', () => accountProfile(mcId).entityType),
    cashByCurrency: row?.balances ?? {},
    cashAsOf: bankAtOf(scopeIds(mcId)),
    budgetUsed: planned && planned.spentCents / planned.budgetCents,
    budgetExpected: planned && planned.expectedCents / planned.budgetCents,
    budgetCurrency: planned?.currency ?? null,
    undocumented: row?.undocumented ?? null,
    documentedTotal: guarded('a company’s documents', () => countJudged(scopeIds(mcId))),
    syncLevel: sync?.level ?? null,
    syncReason: sync?.reason ?? null,
    vessel: guarded('a vessel’s particulars', () => vesselHeadline(mcId)),
  };
}

/** The links of each kind, once for each company that they point to. */
function oncePerTarget(links: readonly StoredLink[]): StoredLink[] {
  // The kind is part of the key, so a company that is both owned and managed keeps two entries,
  // while two records of the same kind keep only the first.
  const byTarget = Map.groupBy(links, ({ link, target }) => `${link.kind} ${target?.id}`);
  return [...byTarget.values()].flatMap(([first]) => first ?? []);
}

/**
 * Sorts the relation records of all companies by which end this company is on: links it holds
 * become children or external ones, links from others become parents.
 */
export async function structureOf(mcId: number): Promise<Structure> {
  const companies: LinkTarget[] = listEntities().map(({ id, tolvik_uid: uid, label }) => ({ id, uid, label }));
  const records = guarded('the relations', () => listAllRecords('relation')) ?? [];
  // A record whose body gives no link is left out here, but `relations` still lists it if this
  // company holds it.
  const links = records.flatMap((stored) => {
    const link = relOf(stored.body);
    return link ? { link, stored, target: resolve(stored, companies) } : [];
  });
  const held = links.filter(({ stored }) => stored.managedClientId === mcId);
  // A link from the company to itself is no child. It is no parent either, as the filter on
  // `parents` drops links that this company holds.
  const owned = held.filter(({ target }) => target !== null && target.id !== mcId);
  const pointingHere = links.filter(({ target }) => target?.id === mcId);
  // A set, since a link from the company to itself is both held here and pointing here, and must
  // be listed once.
  const involved = new Set([
    ...records.filter((stored) => stored.managedClientId === mcId),
    ...pointingHere.map(({ stored }) => stored),
  ]);

  const children: ChildSummary[] = [];
  // Repeated links go first, so that a company's figures are not worked out again for each of
  // them.
  for (const each of oncePerTarget(owned)) if (each.target) children.push(await childSummary(each, each.target.id));
  // In `relations` the record's id and holder come after the body, so fields of the same names in
  // the body cannot replace them.
  return {
    relations: [...involved].map(({ recordId, managedClientId, body }) => ({
      ...body,
      recordId,
      fromMc: managedClientId,
    })),
    children: children.sort((a, b) => a.label.localeCompare(b.label)),
    external: held
      .filter(({ target }) => target === null)
      .map(({ stored: { recordId }, link: { kind, toLabel, toUid, shareBp, roles } }) => ({
        recordId,
        relation: kind,
        toLabel,
        toUid,
        shareBp,
        roles,
      })),
    parents: pointingHere
      .filter(
        ({ stored }) => stored.managedClientId !== mcId && companies.some(({ id }) => id === stored.managedClientId),
      )
      .map(({ stored: { recordId, managedClientId }, link: { kind, shareBp, roles } }) => ({
        recordId,
        mcId: managedClientId,
        label: companyNameOf(managedClientId),
        relation: kind,
        shareBp,
        roles,
      })),
  };
}
