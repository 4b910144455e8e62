/** The signed-in person's seat in each company on this Mac. */
import { perRun } from '#core/base/lifecycle';
import { pilotOnSoon } from '#core/budget/network/pilot';
import { currentYear } from '#core/budget/store';
import { accessOf } from '#core/identity/access';
import { budgetParts, hasFeature } from '#core/identity/features';
import { currentPersonUid } from '#core/identity/session-store';
import { myDepartment } from '#core/provisioning/members';
import { entityOf, listEntities } from '#core/store/companies';
import { companyUidOf, type ManagedClient } from '#shared/managed-client';
import type { BadgeRow, CompanySeat, SeatsState } from '#shared/seats';
import { badgesAtHand, seatsChanged } from './badges';

/**
 * A company shows invoices only when the person has all three features.
 */
const INVOICE_SWITCHES = ['invoices', 'to_pay', 'qr_pay'] as const;

/** The uids of the companies for which the service has refused sales invoices in this run. */
const invoicesOff = perRun(() => new Set<string>());

/**
 * Returns early when the company has no uid or the set already says the same, so `seatsChanged` is
 * sent only on a real change and repeated calls do not make the window read again.
 */
export function rememberInvoicesOff(companyId: number, off: boolean): void {
  const { uid } = entityOf(companyId);
  if (!uid || invoicesOff().has(uid) === off) return;
  if (off) invoicesOff().add(uid);
  else invoicesOff().delete(uid);
  seatsChanged();
}

/**
 * Features belong to the person and the set to the company, so both must agree. A company without
 * a uid has no invoices.
 */
function invoicesOn(company: ManagedClient): boolean {
  const uid = companyUidOf(company);
  return INVOICE_SWITCHES.every(hasFeature) && uid !== null && !invoicesOff().has(uid);
}

/**
 * The person's uid is passed on only where they have access to this company; otherwise `member` is
 * the empty result of `accessOf`.
 */
function seatIn(company: ManagedClient): CompanySeat {
  const member = accessOf(company.id) && currentPersonUid();
  const budgetV2 = pilotOnSoon(company.id, currentYear());
  return { ...myDepartment(company.id, member), budgetV2, invoices: invoicesOn(company) };
}

/**
 * Turns rows keyed by uid into an object keyed by managed client id. A company without a row is
 * left out and not given zeros, and a row for a company that is not on this Mac is ignored.
 */
export function badgesByCompany(rows: readonly BadgeRow[]): SeatsState['badges'] {
  const entries = listEntities().flatMap((company) => {
    const row = rows.find(({ uid }) => uid === companyUidOf(company));
    return row ? [[company.id, row] as const] : [];
  });
  return Object.fromEntries(entries);
}

export async function seatsState(): Promise<SeatsState> {
  // The seats are worked out before the wait below, so a change during that wait shows only in the
  // next call.
  const companies = Object.fromEntries(listEntities().map((company) => [company.id, seatIn(company)]));
  const { served, rows, at } = await badgesAtHand();
  return {
    companies,
    budgetFleet: budgetParts().budgetFleet,
    badgesServed: served,
    badges: badgesByCompany(rows),
    badgesAt: at,
  };
}
