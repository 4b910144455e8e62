/** Brings the access rows and the local companies in line with the companies that the service lists. */

import {
  type AccessRow,
  type AccessVia,
  dropAccessRow,
  rowOfCompany,
  rowsOfPerson,
  saveGrantedRow,
} from '#core/identity/access-rows';
import { getLanternwickPassphrase } from '#core/network/passphrases';
import { readWith } from '#core/sharing/left-out';
import { primaryIdForUid } from '#core/store/companies';
import { parseJson, texts } from '#shared/values';
import type { ListedCompany } from './listed';
import { materialize, materializeConnections } from './local';

export interface RefreshCounts {
  /** Local companies created. */
  added: number;
  /** Companies that were on this Mac without an access row. */
  adopted: number;
  updated: number;
  frozen: number;
  unfrozen: number;
  godmodeListed: number;
  memberships: number;
}

export interface AppliedGrants {
  counts: RefreshCounts;
  /** The primaries of companies that are new here or back, or in which a bank or the role is new: they should sync soon. */
  kicked: Set<number>;
  /** Companies that are no longer listed and have yet to be frozen. */
  ended: { companyUid: string; primaryId: number }[];
  /** The primaries of companies whose banks the person could hold, and no longer may. */
  lowered: number[];
}

export function noCounts(): RefreshCounts {
  return { added: 0, adopted: 0, updated: 0, frozen: 0, unfrozen: 0, godmodeListed: 0, memberships: 0 };
}

function saveGrant(personUid: string, company: ListedCompany, mcId: number | null, via: AccessVia): void {
  readWith(company.uid, company.abilities);
  saveGrantedRow({
    company_uid: company.uid,
    managed_client_id: mcId,
    person_uid: personUid,
    company_name: company.name,
    company_type: company.type,
    membership_uid: company.membership?.uid ?? null,
    role: company.membership?.role ?? null,
    title: company.membership?.title ?? null,
    abilities: JSON.stringify(company.abilities),
    can_admin: Number(company.canAdmin),
    via,
    state: mcId === null ? 'lazy' : 'active',
    bank_kind: company.bankKind,
  });
}

function place(company: ListedCompany, { counts, kicked }: AppliedGrants): { id: number; added: boolean } {
  const local = materialize(company);
  const banksAdded = materializeConnections(local.id, company.connections);
  if (local.added) counts.added += 1;
  if (local.added || banksAdded > 0) kicked.add(local.id);
  return local;
}

function applyMembership(personUid: string, company: ListedCompany, applied: AppliedGrants): void {
  const before = rowOfCompany(company.uid);
  const { id, added } = place(company, applied);
  if (!added) applied.counts[before ? 'updated' : 'adopted'] += 1;
  if (before?.state === 'frozen') applied.counts.unfrozen += 1;
  // What the service refused the old role, it may take or give now.
  const isSameRole = before?.abilities === JSON.stringify(company.abilities);
  if (before?.state !== 'active' || !isSameRole) applied.kicked.add(id);
  saveGrant(personUid, company, id, 'member');
}

/** Without the right to read transactions the company is only listed, and comes to this Mac when it is opened. */
function applyAdminCompany(personUid: string, company: ListedCompany, applied: AppliedGrants): void {
  const mcId = company.abilities.includes('txn.read') ? place(company, applied).id : primaryIdForUid(company.uid);
  const isHeldByKey = mcId !== null && getLanternwickPassphrase(mcId) !== '';
  saveGrant(personUid, company, mcId, isHeldByKey ? 'key' : 'godmode');
  applied.counts.godmodeListed += 1;
}

function mayHoldBank({ via, abilities }: AccessRow): boolean {
  return via === 'key' || texts(parseJson(abilities)).includes('bank.hold');
}

export function applyGrants(
  personUid: string,
  memberships: ListedCompany[],
  adminCompanies: ListedCompany[],
): AppliedGrants {
  const applied: AppliedGrants = {
    counts: { ...noCounts(), memberships: memberships.length },
    kicked: new Set(),
    ended: [],
    lowered: [],
  };
  const heldBefore = rowsOfPerson(personUid)
    .filter(mayHoldBank)
    .map((row) => row.company_uid);
  const seen = new Set<string>();
  for (const company of memberships) {
    seen.add(company.uid);
    applyMembership(personUid, company, applied);
  }
  for (const company of adminCompanies) {
    if (seen.has(company.uid)) continue;
    seen.add(company.uid);
    applyAdminCompany(personUid, company, applied);
  }

  for (const row of rowsOfPerson(personUid)) {
    const { company_uid: companyUid, managed_client_id: primaryId, via, state } = row;
    if (primaryId !== null && heldBefore.includes(companyUid) && !mayHoldBank(row)) applied.lowered.push(primaryId);
    if (via === 'key' || seen.has(companyUid)) continue;
    if (primaryId === null) dropAccessRow(companyUid);
    else if (state !== 'frozen') applied.ended.push({ companyUid, primaryId });
  }
  applied.counts.frozen = applied.ended.length;
  return applied;
}
