/** Spreads the years of a plan's lines over the months by the yacht's calendar, and saves her seasons and her pattern. */
import { transaction } from '#core/store/db';
import { isoOf, planBounds } from '#shared/budget/engine/calendar';
import { BudgetError, no } from '#shared/budget/engine/checks';
import { phasingPlanOf, withFigures } from '#shared/budget/engine/phasing';
import { seasonShape, seasonsCheck } from '#shared/budget/engine/seasons';
import { firstWindow } from '#shared/budget/plan/bodies';
import { isPattern, patternOf } from '#shared/budget/plan/patterns';
import type { LineBody, LineRow, PlanBody, Season } from '#shared/budget/plan/records';
import { now } from '#shared/clock';
import { unique } from '#shared/collections';
import { localDay } from '#shared/days';
import { isoSecond } from '#shared/stamps';
import { isOneOf, record, text } from '#shared/values';
import { attempt, editablePlan, moneyGate } from '../edits/gates';
import { CURVE_METHODS, movedMonths } from '../edits/line-figures';
import { changedLines } from '../edits/lines';
import { planFromForm } from '../edits/plan-from-form';
import { linesOf } from '../store';
import { writePlan } from '../store/writers';
import { type Calendar, monthsOfHeads } from './curves';
import { type CalendarChanges, calendarChanges, periods } from './periods';
import { reviseLines, revisionSince } from './revise';
import { shapeInputOf } from './shape-input';

export interface ShapeRow {
  line: string;
  head: string | null;
  name: string;
  class: string | null;
  from: string | null;
  before_minor: number[];
  after_minor: number[];
  phasing_bp: number[];
  /**
   * Goes by the months alone: false for a line whose curve or stamp is new while its twelve
   * figures stayed.
   */
  changed: boolean;
  base_bp?: number;
  kinds?: string[];
  /** Only in a revision. */
  months_moved?: number[];
}

export interface ShapeAnswer {
  ok: true;
  rows: ShapeRow[];
  at: string;
  /**
   * Left out when the whole year was shaped.
   */
  revision?: { since: string; as_of: string; kinds: string[]; changed: CalendarChanges };
}

function shapeRow({ qzid, body }: LineRow, stored: readonly LineRow[]): ShapeRow {
  // A line without stored months is compared with an empty list, so its twelve figures count as
  // moved.
  const before = stored.find((row) => row.qzid === qzid)?.body.monthly_minor ?? [];
  const { base_bp, kinds } = body.shape ?? {};
  return {
    line: qzid,
    head: body.head ?? null,
    name: body.name,
    class: body.shape?.class ?? null,
    from: body.shape?.from ?? null,
    before_minor: before,
    after_minor: body.monthly_minor,
    phasing_bp: body.phasing_bp ?? [],
    changed: movedMonths(before, body.monthly_minor).length > 0,
    ...(typeof base_bp === 'number' && { base_bp }),
    ...(kinds && { kinds }),
  };
}

/** Null for a line that is left alone: one with months of its own, and one of a flat head that was never made flat. */
function inputToShape(line: LineBody, plan: PlanBody, calendar: Calendar, lines: readonly LineRow[]) {
  // One pinned month is enough to keep the whole line out, even when its method takes a curve.
  if (!isOneOf(line.method, CURVE_METHODS) || line.pinned_months?.length) return null;
  const bodies = lines.map((row) => row.body);
  // A share is shaped by the months of the heads that it names. They are read from `lines` at each
  // call, so a base shaped earlier in the same run is seen with its new months.
  const base = line.method === 'pct_of_lines' ? monthsOfHeads(bodies, line.pct?.heads ?? []) : null;
  const input = shapeInputOf(line, plan, calendar.pattern, calendar.periods, base);
  return input?.class === 'F' && line.shape?.class !== 'F' ? null : input;
}

/** The lines shaped for the whole year, in the order shaped: those that follow others last, to see their new months. */
function shapeLines(stored: readonly LineRow[], plan: PlanBody, calendar: Calendar): LineRow[] {
  // The loop puts new bodies and figures on these copies. `stored` must keep the old ones, as
  // `answer` compares the two to find what to write.
  const lines = stored.map((row) => ({ ...row }));
  const shaped: LineRow[] = [];
  for (const following of [false, true]) {
    for (const [index, line] of lines.entries()) {
      // Worked out anew in both passes: in the second, the bases that were shaped in the first
      // have other months than before.
      const input = inputToShape(line.body, plan, calendar, lines);
      if (!input || (input.class === 'follows') !== following) continue;
      const { phasing_bp, from } = seasonShape(input);
      // Only the inputs of S and Y have `kinds`, so a flat or following line is stored with its
      // class and without a base or kinds.
      const rule = 'kinds' in input ? { base_bp: input.base_bp, kinds: [...input.kinds] } : {};
      line.body = { ...line.body, phasing_bp, shape: { class: input.class, ...rule, from, at: calendar.at } };
      // The figures of all lines are worked out, but just this line's are taken over. The others
      // keep what they have until their own turn. The row is picked by its index, so `withFigures`
      // has to answer in the order it was given.
      Object.assign(line, withFigures(lines, plan)[index]);
      shaped.push(line);
    }
  }
  return shaped;
}

/** Once a plan has been approved, only what the calendar changed since is shaped, and only in the months to come. */
export function shape(mcId: number, fy: number, dry: boolean) {
  return attempt((): ShapeAnswer => {
    const plan = editablePlan(mcId, fy);
    // A dry run skips the gate, so the outcome can be looked at even while the plan's money is
    // fixed.
    if (!dry) moneyGate(plan);
    const stored = linesOf(mcId, plan.qzid);
    const { start, end } = planBounds(plan.body);
    const ofTheYear = periods(mcId, isoOf(start), isoOf(end));
    // `at` is read once, so the lines shaped for the whole year and the answer carry the same
    // stamp.
    const calendar: Calendar = {
      plan: phasingPlanOf(plan.body),
      periods: ofTheYear.map((period) => period.body),
      pattern: patternOf(plan.body.profile),
      at: isoSecond(now()),
    };

    // Both ways through `shape` end here. What differs from the stored lines is written, and a row
    // is answered for each line handed in, whether or not its months moved.
    function answer(lines: LineRow[]): ShapeAnswer {
      const changed = dry ? [] : changedLines(stored, lines);
      if (changed.length) writePlan(mcId, null, changed);
      return { ok: true, rows: lines.map((line) => shapeRow(line, stored)), at: calendar.at };
    }

    const bodies = stored.map((row) => row.body);
    // Without a `since` the whole year is shaped. A plan that is neither being revised nor
    // approved never has one.
    const since = isOneOf(plan.body.status, ['revising', 'approved']) ? revisionSince(bodies, plan.body) : null;
    if (!since) return answer(shapeLines(stored, plan.body, calendar));

    const changed = calendarChanges(mcId, ofTheYear, since);
    // Leads from the changed periods to their kinds. Two changed periods of one kind give that
    // kind once, and a changed id that is not among the periods of this year adds none.
    const changedIds = Object.values(changed).flatMap((changes) => changes.map((change) => change.period));
    const kinds = unique(ofTheYear.filter(({ qzid }) => changedIds.includes(qzid)).map(({ body }) => body.kind));
    const as_of = localDay();
    const revision = answer(reviseLines({ ...calendar, lines: stored, kinds, as_of }));
    // By now `answer` has written the lines. The moved months are added for the reader only and
    // are not stored.
    const rows = revision.rows.map((row) => ({ ...row, months_moved: movedMonths(row.before_minor, row.after_minor) }));
    return { ...revision, rows, revision: { since, as_of, kinds, changed } };
  });
}

/** Seasons and the pattern move no money: they may be saved whatever the plan's status, and nothing is reshaped. */
function changePlan(
  mcId: number,
  fy: number,
  change: (plan: PlanBody) => Partial<PlanBody>,
  opened: Partial<PlanBody> | null = null,
) {
  // Runs inside the `attempt` of its callers: a year without a plan throws here and becomes a
  // refusal there.
  const plan = editablePlan(mcId, fy);
  transaction(() => {
    writePlan(mcId, { qzid: plan.qzid, body: planFromForm(mcId, plan, change(plan.body), opened) });
  });
  return { ok: true as const };
}

/**
 * Takes untyped input field by field, so whatever lies beyond these four fields is dropped. Key
 * and label are trimmed, the days are not.
 */
function checkedSeasons(given: readonly unknown[]): Season[] {
  const seasons = given.map(record).map(({ key, label, from, to }) => ({
    key: text(key).trim(),
    label: text(label).trim(),
    from: text(from),
    to: text(to),
  }));
  try {
    seasonsCheck(seasons);
    return seasons;
  } catch (error) {
    // Only the engine's errors are put into other words. The choice rests on phrases in the
    // engine's message: if 'overlap' or 'more than 4' were reworded there, both cases would get
    // the last sentence. `no` throws, so the first match ends the search.
    if (!(error instanceof BudgetError)) throw error;
    if (error.message.includes('overlap')) no('Two seasons cover the same day', error.code);
    if (error.message.includes('more than 4')) no('Four seasons at most', error.code);
    return no('Each season needs a name and its days', error.code);
  }
}

/** `opened` are the seasons that the form was opened with. */
export function saveSeasons(mcId: number, fy: number, given: readonly unknown[], opened: Season[] | null = null) {
  return attempt(() => {
    const seasons = checkedSeasons(given);
    // Has the same two fields as the change below, with `season` derived in the same way, so that
    // like is set against like.
    const seen = opened && { seasons: opened, season: firstWindow(opened) };
    return changePlan(mcId, fy, () => ({ seasons, season: firstWindow(seasons) }), seen);
  });
}

export function savePattern(mcId: number, fy: number, pattern: string) {
  return attempt(() => {
    if (!isPattern(pattern)) no('Not a pattern');
    // The pattern is laid over the profile that is stored, so the other fields of the profile
    // stay.
    return changePlan(mcId, fy, (plan) => ({ profile: { ...plan.profile, pattern } }));
  });
}
