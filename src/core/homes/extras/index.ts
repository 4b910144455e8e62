/** What the homes of the owner, the fleet and the day add for each company: its lines, its week and its set-up. */
import type { Steps } from '#core/base/steps';
import { accountProfile } from '#core/company/account-profile';
import { quarterOf, vatRunOf } from '#core/company/overview/needs';
import { companyComplianceSummary } from '#core/documents/compliance/reports';
import { crewOverview } from '#core/payroll/crew/profiles';
import { databaseTime } from '#core/store/db';
import { guarded, guardedSteps } from '#core/store/guarded';
import { profileConfirmed } from '#core/vat/law/activities';
import { getVatProfile } from '#core/vat/profile';
import { trackHead } from '#core/vessel/track/head';
import { sumBy } from '#shared/collections';
import type { CompanyKind } from '#shared/company-kind';
import { addDays, localDay } from '#shared/days';
import { hasBudget } from '../reads/budget';
import { openInvoices } from '../reads/invoices';
import type { HomeCash, HomeCompany, HomeExtra, HomePosition, SetupStep } from '../records';
import { recentMoneyOf } from './series';
import { countOf, decisionTimes, READ_AT, sinceOf } from './since';

/** The statuses of a transaction that needs documents. */
const DOCUMENTABLE = ['complete', 'partial', 'missing', 'unverified'] as const;

/**
 * The time is appended because a bare date would be read as midnight in UTC, while one with a time
 * and no zone is read on this Mac's clock.
 */
function startOfDay(day: string): number {
  return new Date(`${day}T00:00`).getTime();
}

/**
 * Null without a head. A head without a latest point still gives a position, with `at` and `sog`
 * null.
 */
export function positionOf(mcId: number): HomePosition | null {
  const head = guarded('the position', () => trackHead(mcId));
  if (!head) return null;
  const { mmsi, place, state, note, latest } = head;
  return { mmsi, place, state, at: latest?.ts ?? null, sog: latest?.sog ?? null, note };
}

/** The particulars may lie on any of the company's banks. */
function vesselPosition({ ids }: HomeCompany): HomePosition | null {
  // The first bank with an MMSI wins. If none has one, the first bank's position is used, which
  // may itself be null.
  const positions = ids.map(positionOf);
  return positions.find((position) => position?.mmsi) ?? positions[0] ?? null;
}

/**
 * With 40 complete, 5 partial and 3 missing, `total` is 48, `filed` 40 and `toCheck` 8. Without a
 * summary all three are zero.
 */
function quarterDocuments(mcId: number, today: string) {
  const { label, from, to } = quarterOf(today);
  const summary = guarded('the documents of the quarter', () => companyComplianceSummary(mcId, { from, to }));
  const filed = summary?.byStatus.complete?.count ?? 0;
  const total = sumBy(DOCUMENTABLE, (status) => summary?.byStatus[status]?.count ?? 0);
  return { quarter: label, filed, toCheck: total - filed, total };
}

/**
 * The search starts at today and stops at one invoice; null when there is none.
 */
function* nextDueOf(ids: readonly number[], today: string): Steps<HomeExtra['nextDue']> {
  const [next] = yield* openInvoices(ids, { from: today, atMost: 1 });
  if (!next) return null;
  return { supplier: next.vendor_name, amount: next.total, currency: next.currency, dueDate: next.due_date };
}

/**
 * What `setupOf` judges by. `homeExtraOf` has read it all for its own answer, so nothing here is
 * queried twice.
 */
interface SetupFacts {
  company: HomeCompany;
  kind: CompanyKind | null;
  cash: HomeCash | null;
  position: HomePosition | null;
  invoices: number;
  crew: number;
  crewOnApp: number;
  time: number;
}

/** What a company still has to set up, in the order in which one would. */
function setupOf({ company, kind, cash, position, invoices, crew, crewOnApp, time }: SetupFacts): SetupStep[] {
  const { mcId, uid } = company;
  // An unknown kind counts as one that employs, so the crew and payroll steps are hidden only from
  // holdings and personal companies.
  const employs = kind !== 'holding' && kind !== 'personal';
  const isVatConfirmed = guarded('the VAT profile', () => profileConfirmed(getVatProfile(mcId))) ?? false;
  // A function, so that the receipts are counted only when the crew step is shown and nobody of
  // the crew is on the app.
  const usesApp = () => crewOnApp > 0 || countOf(mcId, 'external_receipts') > 0;
  // A step that does not apply is left out rather than marked as done, so the length of the list
  // differs between companies.
  return [
    { key: 'tolvik', done: uid !== null },
    { key: 'bank', done: cash !== null },
    ...(kind === 'vessel' ? [{ key: 'mmsi', done: Boolean(position?.mmsi) } as const] : []),
    { key: 'invoices', done: invoices > 0 },
    ...(employs ? [{ key: 'crew', done: usesApp() } as const, { key: 'payroll', done: crew > 0 } as const] : []),
    ...(vatRunOf(mcId) ? [{ key: 'vat', done: isVatConfirmed } as const] : []),
    { key: 'budget', done: hasBudget(mcId, time) },
  ];
}

/** `since` is when the person last looked; null when nobody asks. Run it `fromSnapshot`. */
export function* homeExtraOf(
  company: HomeCompany,
  cash: HomeCash | null,
  time: number,
  since: number | null,
): Steps<HomeExtra> {
  const { mcId, ids, uid } = company;
  const today = localDay(time);
  const weekAgo = addDays(today, -7);
  // With today the 15th, `weekAgo` is the 8th and this is midnight at the start of the 9th: seven
  // calendar days, today included.
  const sixDaysAgo = startOfDay(addDays(weekAgo, 1));
  const kind = guarded('the company kind', () => accountProfile(mcId).entityType);
  // Other kinds are never asked for a position, and `setupOf` gives them no `mmsi` step.
  const position = kind === 'vessel' ? vesselPosition(company) : null;
  const { series, paid, paidCount } = yield* recentMoneyOf(company, cash, today);
  yield;
  // `datetime()` brings the stored stamps into one written form, without which comparing them as
  // text could go wrong.
  const readThisWeek = countOf(mcId, 'parsed_invoices', `datetime(${READ_AT}) >= ?`, databaseTime(startOfDay(weekAgo)));
  const docs = { ...quarterDocuments(mcId, today), readThisWeek };
  const week = {
    paidCount,
    paid,
    filed: countOf(mcId, 'document_links', `status = 'active' AND datetime(created_at) >= ?`, databaseTime(sixDaysAgo)),
    decided: decisionTimes(ids).filter((at) => at >= sixDaysAgo).length,
  };
  yield;
  // Only active people count. If the crew cannot be read, both crew figures are 0 and the payroll
  // step stays open.
  const people =
    guarded('the crew', () => crewOverview(mcId).profiles.filter(({ status }) => status === 'active')) ?? [];
  const crew = people.length;
  const crewOnApp = people.filter(({ personUid }) => personUid).length;
  const invoices = countOf(mcId, 'parsed_invoices');
  const nextDue = yield* nextDueOf(ids, today);
  yield;
  // `since` is compared with null and not tested for truth, so a time of 0 still gets its summary.
  // `sinceOf` does not run at all when nobody asks.
  return {
    entityType: kind,
    series,
    position,
    docs,
    week,
    nextDue,
    setup: setupOf({ company, kind, cash, position, invoices, crew, crewOnApp, time }),
    invoicesEver: invoices,
    crewTotal: crew,
    crewOnApp,
    since: since === null ? null : yield* guardedSteps('what is new', () => sinceOf(company, since)),
    companyUid: uid,
  };
}
