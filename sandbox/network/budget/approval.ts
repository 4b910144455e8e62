/** A plan's way from draft to version: proposed, sent back, approved, and revised. */
import type { ApprovalStamp } from '#shared/budget/plan/facts';
import { betaAsV2 } from '#shared/budget/plan/migration';
import type { VersionBody } from '#shared/budget/plan/records';
import { linesFingerprint, planTotals, revision, versionLines } from '#shared/budget/plan/versions';
import { whatChanged } from '#shared/budget/report/changes';
import { integerOrNull, list, numberOr, record, records, text, textOrNull, trimmedOrNull } from '#shared/values';
import { refuse } from '../refusals';
import {
  type Actor,
  type Budgets,
  CODES,
  derivedId,
  lineIn,
  requiredReason,
  requireStatus,
  type Year,
} from './budgets';
import { addComment } from './comments';
import { calendarChanged, nextVersion } from './facts';
import { changesBaseOf } from './report';

/** Where and how a decision was made. */
export type Means = Pick<ApprovalStamp, 'device_app' | 'proof'>;

/**
 * askChanges takes these fields as unknown and checks each itself, so the types here describe a
 * well-formed request and not what may arrive.
 */
export interface ChangesAsk {
  comment: string;
  line?: string | null;
  target_total_minor?: number | null;
}

/**
 * What sets an approved version apart from one the owner is only told of; freeze spreads it into
 * the version's body.
 */
type VersionKind = Pick<VersionBody, 'kind' | 'approved' | 'told' | 'reason'>;

function totalsOf({ lines }: Year) {
  return planTotals(lines.map(({ body }) => body));
}

/**
 * Keeps a version in two places: the history gets the full lines, the changes and the stamp, the
 * log gets the totals and the lines as versionLines gives them. The changes are worked out before
 * the version enters the history, so it cannot serve as its own base.
 */
function freeze(budgets: Budgets, year: Year, version: number, kind: VersionKind, stamp: ApprovalStamp | null): void {
  const { companyUid, plan, lines } = year;
  const changes = whatChanged(plan.body, lines, changesBaseOf(budgets, year), null);
  budgets.historyOf(year).versions.set(version, { stamp, changes, lines });
  const body: VersionBody = { v: 1, plan: plan.qzid, version, ...kind, ...totalsOf(year), lines: versionLines(lines) };
  // The id follows from plan and version number, so the same version frozen twice lands on one
  // object.
  budgets.write(companyUid, 'rec.budget_version', derivedId('budget_version', companyUid, plan.qzid, version), body);
}

/** The plan's fields once that version is in force. */
function inForce({ plan }: Year, version: number, at: string) {
  // A plan approved for the first time has no revision, and spreading the empty value then adds no
  // field.
  const { revision: opened } = plan.body;
  const revised = opened && { revision: { ...opened, applied_at: at } };
  return { status: 'approved' as const, version, approved_version: version, ...revised };
}

/**
 * Files the proposal in the history, then moves the plan to 'proposed'. The totals go in without
 * the reserve and the lines without their months, while the fingerprint is taken from the full
 * lines. A pending request for changes is copied along, so the proposal shows what it answers.
 */
function recordProposal(budgets: Budgets, year: Year, by: Actor, note: string | null): void {
  const { proposals } = budgets.historyOf(year);
  const { changes_asked: asked, proposed_first } = year.plan.body;
  const { reserve_minor: _reserve, ...totals } = totalsOf(year);
  const proposed = { ...budgets.stamp(by), note };
  proposals.push({
    n: proposals.length + 1,
    ...proposed,
    ...totals,
    lines_sha: linesFingerprint(year.lines),
    after_changes_asked: asked
      ? {
          at: asked.at,
          by_label: asked.by_label ?? null,
          note: asked.comment,
          target_total_minor: asked.target_total_minor ?? null,
        }
      : null,
    lines: versionLines(year.lines).map(({ monthly_minor: _months, ...line }) => line),
  });
  // `proposed` is replaced at each round; `proposed_first` keeps the stamp of the first.
  budgets.changePlan(year, { status: 'proposed', proposed, proposed_first: proposed_first ?? proposed }, by);
}

/** A revision is measured against what the owner last approved, so that small ones cannot add up unseen. */
export function propose(budgets: Budgets, year: Year, by: Actor, note: unknown) {
  requireStatus(year, 'draft', 'revising');
  const version = nextVersion(year);
  // Versions come in ascending order, so this finds the latest approved one and skips those only
  // told. With version 1 approved at 100,000 and version 2 told at 102,000, a third at 103,000 is
  // measured against 100,000.
  const base = budgets.versionsOf(year).findLast(({ body }) => body.kind === 'approved')?.body;
  // The owner decides when nothing was approved before, when changes were asked for, or when the
  // rules say the difference is too large.
  const needsOwner =
    !base ||
    Boolean(year.plan.body.changes_asked) ||
    revision(base, totalsOf(year), budgets.rulesOf(year.companyUid)).needs_owner;
  if (needsOwner) {
    recordProposal(budgets, year, by, trimmedOrNull(note));
    return { status: 'proposed', applied: false, version };
  }
  // From here the version takes force at once, without a proposal in the history and without an
  // approval stamp.
  const proposed = { ...budgets.stamp(by), note: trimmedOrNull(note) };
  const reason = year.plan.body.revision?.reason ?? proposed.note;
  freeze(budgets, year, version, { kind: 'told', told: { at: proposed.at }, reason }, null);
  budgets.changePlan(year, { ...inForce(year, version, proposed.at), proposed }, by);
  return { status: 'approved', applied: true, version };
}

export function approve(
  budgets: Budgets,
  year: Year,
  by: Actor,
  seen: { version?: unknown; fingerprint?: unknown },
  means: Means,
) {
  requireStatus(year, 'proposed');
  const version = nextVersion(year);
  // Compared strictly, so the text "3" does not pass for version 3. A wrong version ends in 404,
  // while the right version with other lines ends in 409.
  if (seen.version !== version) refuse(404, CODES.notFound, 'That version does not wait for approval.');
  if (seen.fingerprint !== linesFingerprint(year.lines)) {
    refuse(409, CODES.changedSinceSeen, 'The budget is not the one that was shown.');
  }
  const approved = budgets.stamp(by);
  const stamp = { ...approved, version, received_at: approved.at, ...means };
  // Frozen before the plan changes. changePlan writes a new body to the log and leaves `year` as
  // it was read, so both calls work from the same state.
  freeze(budgets, year, version, { kind: 'approved', approved, reason: year.plan.body.revision?.reason }, stamp);
  budgets.changePlan(year, { ...inForce(year, version, approved.at), approved: { ...approved, version } }, by);
  return { status: 'approved', version };
}

/** A request about one line also opens that line's thread. */
export function askChanges(budgets: Budgets, year: Year, by: Actor, ask: Partial<Record<keyof ChangesAsk, unknown>>) {
  requireStatus(year, 'proposed');
  const comment = requiredReason(ask.comment);
  // An unknown line is refused here, before the thread or the plan is written.
  const line = ask.line ? lineIn(year, ask.line).qzid : null;
  if (line) addComment(budgets, year, by, line, comment);
  // Both are states from which propose accepts the plan again.
  const status = year.plan.body.approved_version ? 'revising' : 'draft';
  const target_total_minor = integerOrNull(ask.target_total_minor);
  budgets.changePlan(year, { status, changes_asked: { ...budgets.stamp(by), comment, line, target_total_minor } }, by);
  return { status };
}

export function revise(budgets: Budgets, year: Year, by: Actor, reason: unknown) {
  requireStatus(year, 'approved');
  const { added = [], moved = [], cancelled = [] } = calendarChanged(budgets, year) ?? {};
  // The first change counts, looked up among added, then moved, then cancelled entries; null if
  // the calendar is unchanged.
  const opened_from = [...added, ...moved, ...cancelled][0]?.period ?? null;
  const opened = { ...budgets.stamp(by), reason: requiredReason(reason), applied_at: null, opened_from };
  // The old request is cleared, since propose would otherwise send even a small revision to the
  // owner.
  budgets.changePlan(year, { status: 'revising', revision: opened, changes_asked: null }, by);
  return { status: 'revising', version: nextVersion(year) };
}

/** Turns the year's plan of the first format, if it has one, into one of the second under the same ids. */
export function migrate(budgets: Budgets, companyUid: string, fiscalYear: number): void {
  const planId = derivedId('budget', companyUid, fiscalYear);
  const first = record(budgets.row(companyUid, 'rec.budget', planId)?.body);
  const lines = records(record(first.plan).lines).map((line) => ({
    category: text(line.category),
    annualCents: numberOr(line.annualCents, 0),
    monthlyCents: list(line.monthlyCents).map((cents) => numberOr(cents, 0)),
    note: textOrNull(line.note),
  }));
  // A plan already in the second format, or one without lines, stays untouched, so a repeated call
  // does no harm.
  if (first.v === 2 || lines.length === 0) return;

  // Read before the writes below, as the new plan goes under this same id and would replace the
  // entry whose time is wanted.
  const updatedAt = budgets.network.log.current(companyUid, planId)?.at;
  const beta = {
    fiscalYear,
    startMonth: integerOrNull(first.start_month),
    currency: text(first.currency),
    updatedAt,
    lines,
  };
  const ids = { plan: planId, line: (category: string) => derivedId('budget_line', companyUid, fiscalYear, category) };
  const year = { companyUid, ...betaAsV2(beta, ids, budgets.kindOf(companyUid), Number(budgets.today().slice(0, 4))) };
  for (const { qzid, body } of year.lines) budgets.write(companyUid, 'rec.budget_line', qzid, body);
  const { approved } = year.plan.body;
  if (approved) freeze(budgets, year, 1, { kind: 'approved', approved }, null);
  // Written last: years() lists only plans with `v` 2, so the year shows up once its lines and
  // first version are in the log.
  budgets.write(companyUid, 'rec.budget', planId, year.plan.body);
}
