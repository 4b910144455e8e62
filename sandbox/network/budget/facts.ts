/** What the service adds to a report: its suggestions, what the calendar has done since the approval, and the versions. */
import type { Suggestion } from '#shared/budget/plan/facts';
import type { LineBody } from '#shared/budget/plan/records';
import { linesFingerprint } from '#shared/budget/plan/versions';
import type { BudgetReport } from '#shared/budget/report/records';
import { calendarChangedWords } from '#shared/budget/words/calendar-changes';
import { nowIso } from '#shared/clock';
import { sumBy } from '#shared/collections';
import { makeDay, monthOf } from '#shared/days';
import { oneOf } from '#shared/values';
import { type Budgets, daysOf, lineIn, type Year } from './budgets';
import { lockRows, lockView } from './locks';
import { type ReportOptions, reportOf } from './report';

/** What settles a line's amount, where that is not a person's judgement. */
function settledBy({ method, source }: LineBody) {
  // The method is asked before the source, so a line with a driver that also comes from payroll
  // answers 'driver'. Null means that a person decides the amount.
  return oneOf(method, ['driver', 'pct_of_lines']) ?? oneOf(source, ['payroll', 'contract', 'job_plan']);
}

function lockedWhy(line: LineBody): string | null {
  // An explicit false opens the line even where its method or source would settle it. If the field
  // is absent, the settling reason still locks the line.
  if (line.locked === false) return null;
  return settledBy(line) ?? (line.locked ? 'person' : null);
}

/** Lines of different years are the same by their head, or else by their name. */
export function isSameLine(one: Pick<LineBody, 'head' | 'name'>, other: Pick<LineBody, 'head' | 'name'>): boolean {
  // Two lines under head O03 match whatever their names are. Two lines without a head need the
  // same name, and a line with a head never matches one without.
  return one.head === other.head && (one.head !== null || one.name === other.name);
}

function suggestionOf(line: LineBody, before: BudgetReport | null): Suggestion | null {
  const earlier = before?.lines.filter((each) => isSameLine(each, line)) ?? [];
  // Several of last year's lines can share a head, so they are added up: projections of 300,000
  // and 200,000 give an outturn of 500,000.
  const minor = sumBy(earlier, (each) => each.projected_minor);
  const outturn = before && earlier.length > 0 ? { fiscal_year: before.plan.fiscal_year, minor } : null;
  const band = line.market ? { low_minor: line.market.min_minor, high_minor: line.market.max_minor } : null;
  const suggest = (from: string, suggested_minor: number) => ({ suggested_minor, from, band, outturn });
  const settled = settledBy(line);
  // The order is the ranking: a settled amount first, then last year's outturn, then the market's
  // typical figure. The band and the outturn go along with whichever is chosen, so a reader can
  // still compare them.
  if (settled) return suggest(settled, line.annual_minor);
  if (outturn) return suggest('last_year', outturn.minor);
  return line.market ? suggest('market', line.market.typ_minor) : null;
}

/** The year's periods that were written after its last version; null when there are none. */
export function calendarChanged(budgets: Budgets, year: Year) {
  const { log } = budgets.network;
  const { companyUid, plan } = year;
  // The log's sequence number of the version's entry is the dividing line for everything below.
  const since = log.current(companyUid, budgets.versionsOf(year).at(-1)?.qzid ?? '');
  if (!since) return null;
  const { from, to } = daysOf(plan.body);
  const written = log.entries(companyUid).filter(({ type }) => type === 'rec.period');
  const changes = budgets.periodsOf(companyUid).flatMap(({ qzid, body }) => {
    const own = written.filter(({ object }) => object === qzid);
    const last = own.at(-1);
    // A period counts when its latest entry is not older than the version and it overlaps the
    // plan's year by at least one day. One that starts before the year and runs into it is
    // therefore included.
    if (!last || last.seq < since.seq || body.starts_on > to || body.ends_on < from) return [];
    const { kind, starts_on, ends_on, status, name = null } = body;
    // With the version at sequence 40, a period written at 12 and 55 has moved, while one written
    // only at 55 was added. A cancelled status overrides both.
    const unlessCancelled = own.some(({ seq }) => seq < since.seq) ? 'moved' : 'added';
    const fate = status === 'cancelled' ? status : unlessCancelled;
    return { fate, period: qzid, kind, starts_on, ends_on, status, name, at: last.at };
  });
  // Object.groupBy makes no key for an empty group, so the defaults supply the empty lists.
  const { added = [], moved = [], cancelled = [] } = Object.groupBy(changes, ({ fate }) => fate);
  const words = calendarChangedWords({ added, moved, cancelled }, plan.body.currency);
  return words ? { since: since.at, added, moved, cancelled, words } : null;
}

/** While a plan is revised, the months of its lines that the calendar has shaped away from the version in force. */
function revisionMonths(budgets: Budgets, year: Year) {
  const { status, fiscal_year, start_month } = year.plan.body;
  const inForce = budgets.versionsOf(year).at(-1)?.body;
  if (status !== 'revising' || !inForce) return null;
  // Lines whose source is a move are left out, because the calendar did not shape their months.
  const shaped = year.lines.filter(({ body }) => body.source !== 'move');
  const moved = shaped.flatMap(({ qzid: line, body: { head, name, monthly_minor } }) => {
    // A line that the version in force does not hold is compared with itself and so reports no
    // changed months.
    const before = inForce.lines.find((frozen) => frozen.line === line)?.monthly_minor ?? monthly_minor;
    return monthly_minor.flatMap((now_minor, index) => {
      // The index counts from the start of the plan's year. With a start in month 4, index 10 asks
      // for month 14, so makeDay has to carry over into the next calendar year.
      const month = monthOf(makeDay(fiscal_year, start_month + index, 1));
      return now_minor === before[index] ? [] : { line, month, head, name, was_minor: before[index], now_minor };
    });
  });
  return { moved, calendar_changed: calendarChanged(budgets, year), found_at: nowIso() };
}

/** The number that the plan's next version will have. */
export function nextVersion({ plan }: Year): number {
  // The first version is 1, as a plan that was never approved counts from 0.
  return (plan.body.approved_version ?? 0) + 1;
}

/** Here a draft need not wait for the autumn: any year to come is open since this year's New Year. */
function nextYearOf(budgets: Budgets, { plan }: Year) {
  const newYear = `${budgets.today().slice(0, 4)}-01-01`;
  const { from } = daysOf(plan.body);
  // Days are ISO text, so comparing them as strings puts them in date order. On 2026-03-10 a plan
  // from 2026-04-01 gives 2026-01-01, while one from 2025-07-01 gives its own first day.
  return { fiscal_year: plan.body.fiscal_year + 1, opens_on: from < newYear ? from : newYear };
}

export function servedReport(budgets: Budgets, year: Year, options: ReportOptions) {
  const { status, approved, fiscal_year } = year.plan.body;
  const report = reportOf(budgets, year, options);
  const earlier = budgets.findYear(year.companyUid, fiscal_year - 1);
  // Last year's report is built without this request's options, and once for all lines. It stays
  // empty when there is no earlier year, and suggestionOf then has no outturn to offer.
  const before = earlier && reportOf(budgets, earlier);
  return {
    ...report,
    plan: {
      ...report.plan,
      lines_sha: linesFingerprint(year.lines),
      pending_version: status === 'approved' ? null : nextVersion(year),
      approved: budgets.historyOf(year).versions.get(approved?.version ?? 0)?.stamp ?? approved ?? null,
    },
    lines: report.lines.map((line) => {
      // The suggestion and the lock are judged on the stored line, found by its id, and then added
      // to the report's line.
      const { body } = lineIn(year, line.qzid);
      return { ...line, suggest: suggestionOf(body, before), locked_why: lockedWhy(body) };
    }),
    calendar_changed: calendarChanged(budgets, year),
    revision_months: revisionMonths(budgets, year),
    next_year: nextYearOf(budgets, year),
    lock: lockView(lockRows(budgets.network, year.companyUid).at(-1)),
  };
}

export function servedVersions(budgets: Budgets, year: Year) {
  const { proposals, versions } = budgets.historyOf(year);
  return {
    proposals,
    versions: budgets.versionsOf(year).map(({ qzid, body: { lines: _lines, approved, told, ...version } }) => {
      const { stamp, changes = null } = versions.get(version.version) ?? {};
      // Later spreads win where names meet, so the stamp from the history overrides what the
      // version itself says of its approval. The frozen lines are taken out above to keep the list
      // short.
      return { qzid, ...version, ...told, ...approved, ...stamp, changes };
    }),
  };
}
