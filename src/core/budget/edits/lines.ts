/**
 * The edits of the line drawer and the sheets: a year, a month, a lock, the pins and the total. Each reads, computes and
 * writes without waiting, so two never interleave. A dry run answers the same and writes nothing.
 */

import { refusal } from '#core/base/refusal';
import { currentPersonUid } from '#core/identity/session-store';
import { BudgetError, no } from '#shared/budget/engine/checks';
import type { PhasingPlan } from '#shared/budget/engine/phasing';
import { phasingPlanOf, withFigures } from '#shared/budget/engine/phasing';
import type { LineBody, LineRow, PlanRow, TotalScope } from '#shared/budget/plan/records';
import { say0250 } from '#shared/budget/words/screen-formats';
import { now } from '#shared/clock';
import { indexBy, sumBy } from '#shared/collections';
import { stableStringify } from '#shared/stable-json';
import { isoSecond } from '#shared/stamps';
import { type JsonRecord, oneOf } from '#shared/values';
import { BUDGET_CODES } from '../network/refusals';
import { BudgetWriteError } from '../refusal';
import { HUNDRED_MINOR } from '../seeding/amounts';
import { linesOf } from '../store';
import { writePlan } from '../store/writers';
import { attempt, editablePlan, moneyGate, overtakenRefusal } from './gates';
import { FOLLOWS_ITS_BASE, isMonthIndex, type LineEdit, lineSetMonth, lineSetYear, sortedMonths } from './line-figures';
import { inScope, type MovedLine, planSetTotal } from './plan-total';
import { sharesMoved } from './write-line';

const TOTAL_OVERTAKEN = 'A colleague has changed the budget meanwhile. Look at the new figures, then set the total';

function lineAmong(lines: readonly LineRow[], qzid: string): LineRow {
  const line = lines.find((row) => row.qzid === qzid);
  if (!line) throw new BudgetWriteError('That line is not in this budget', 2878);
  return line;
}

/**
 * Lays an edit over a stored line and marks it as a person's. The pins are handed in apart,
 * because `editMoney` passes those of the edit and `moveTotal` those that the line already has.
 */
function edited(body: LineBody, edit: Omit<MovedLine, 'id' | 'units'>, pins: LineBody['pinned_months']): LineBody {
  const { method, annual_minor, monthly_minor } = edit;
  // A line that stays `dated` keeps its items unless the edit brings scaled ones. With another
  // method they are cleared, as the months no longer come from them.
  const dated = edit.dated ?? (method === 'dated' ? body.dated : null);
  const pinned_months = pins?.length ? pins : null;
  return { ...body, method, annual_minor, monthly_minor, pinned_months, source: 'person', dated };
}

/** The lines among `after` that are not as they are stored. */
export function changedLines(stored: readonly LineRow[], after: readonly LineRow[]): LineRow[] {
  // Bodies are compared by content, so one that was rebuilt with equal fields is left out. A row
  // that is not among `stored` makes this throw.
  return after.filter(({ qzid, body }) => stableStringify(body) !== stableStringify(lineAmong(stored, qzid).body));
}

/** The shares of other lines whose year changed with their base. */
function followersAmong(stored: readonly LineRow[], after: readonly LineRow[]) {
  return sharesMoved(stored, after).map(({ qzid, body }) => ({
    line: qzid,
    name: body.name,
    annual_minor: body.annual_minor,
    before_minor: lineAmong(stored, qzid).body.annual_minor,
  }));
}

/** A share that is refused an edit names the lines that it follows. */
function namingTheBase(line: LineBody, lines: readonly LineRow[], edit: () => LineEdit): LineEdit {
  try {
    return edit();
  } catch (error) {
    const heads = line.pct?.heads ?? [];
    // Recognises the refusal by its exact sentence, which is why that is a shared constant. Other
    // errors, and shares that name no heads, pass through as they are.
    if (!(error instanceof BudgetError) || error.message !== FOLLOWS_ITS_BASE || !heads.length) throw error;
    // A head without a line in this plan is named by its key.
    const names = heads.map((head) => lines.find(({ body }) => body.head === head)?.body.name ?? head);
    return no(`It follows ${names.join(' and ')}`);
  }
}

export interface SeenEdit {
  /** Answers as the edit would, and writes nothing. */
  dry: boolean;
  /** What the person was shown, when a colleague may have changed it since. */
  opened: JsonRecord | null;
}

function editMoney(
  mcId: number,
  fy: number,
  qzid: string,
  { dry, opened }: SeenEdit,
  change: (line: LineBody, plan: PhasingPlan) => LineEdit,
) {
  return attempt(() => {
    // A dry run passes the same gate, so an edit that the plan's status forbids is refused in the
    // preview as well.
    const plan = moneyGate(editablePlan(mcId, fy));
    const stored = linesOf(mcId, plan.qzid);
    const before = lineAmong(stored, qzid).body;
    const edit = namingTheBase(before, stored, () => change(before, phasingPlanOf(plan.body)));
    const body = edited(before, edit, edit.pinned_months);
    // Compares just the fields that the edit would change, so the edit has to be worked out first.
    // Without `opened` nothing is compared.
    const overtaken = opened && overtakenRefusal(plan.body, before, edit, opened);
    if (overtaken) return overtaken;
    // All lines are worked out with the new body in place, since the shares of this line move with
    // it.
    const after = withFigures(
      stored.map((row) => (row.qzid === qzid ? { ...row, body } : row)),
      plan.body,
    );
    const follows = followersAmong(stored, after);
    // The edited line is included even if nothing in it changed. The rows come from `after`, so
    // the line and its shares are written with figures that fit together.
    const written = [qzid, ...follows.map(({ line }) => line)].map((id) => lineAmong(after, id));
    if (!dry) writePlan(mcId, null, written);
    const { annual_minor, monthly_minor, pinned_months, method } = edit;
    const figures = { annual_minor, monthly_minor, pinned_months, method };
    return { ok: true as const, edit: { line: qzid, ...figures, follows, before_minor: before.annual_minor } };
  });
}

export function setYear(mcId: number, fy: number, qzid: string, amount: number, seen: SeenEdit) {
  // Fractions of a minor unit are cut off: 1500.9 becomes 1500. What is not a number stays so and
  // is refused by `lineSetYear`.
  return editMoney(mcId, fy, qzid, seen, (line, plan) => lineSetYear(line, Math.trunc(amount), plan));
}

export function setMonth(
  mcId: number,
  fy: number,
  qzid: string,
  pin: { month: number; minor: number },
  seen: SeenEdit,
) {
  const change = { month: Math.trunc(pin.month), minor: Math.trunc(pin.minor) };
  // No followers are passed, because `editMoney` works out the shares from the stored lines.
  return editMoney(mcId, fy, qzid, seen, (line, plan) => lineSetMonth({ line, plan, ...change }).line);
}

/** A lock or a pin is no money, so it may be set whatever the plan's status. */
function markLine(mcId: number, fy: number, qzid: string, mark: () => Pick<LineBody, 'locked' | 'pinned_months'>) {
  return attempt(() => {
    const { body } = lineAmong(linesOf(mcId, editablePlan(mcId, fy).qzid), qzid);
    // Only the mark is laid over the stored body. Method, months and year stay, and no other line
    // is worked out anew.
    writePlan(mcId, null, [{ qzid, body: { ...body, ...mark() } }]);
    return { ok: true as const };
  });
}

export function setLock(mcId: number, fy: number, qzid: string, locked: boolean) {
  return markLine(mcId, fy, qzid, () => ({ locked }));
}

export function setPins(mcId: number, fy: number, qzid: string, months: readonly number[]) {
  return markLine(mcId, fy, qzid, () => {
    // Cut to whole numbers before doubles are dropped, so 2 and 2.7 make one pin. An empty list
    // clears the pins, which is stored as null.
    const pins = sortedMonths(months.map(Math.trunc));
    if (!pins.every(isMonthIndex)) no('A month of the plan is 0–11');
    return { pinned_months: pins.length ? pins : null };
  });
}

interface TotalAsked {
  plan: PlanRow;
  /**
   * Each try of the search starts from these rows and not from the outcome of the try before.
   */
  stored: readonly LineRow[];
  scope: TotalScope;
  target_minor: number;
}

function totalIn(scope: TotalScope, rows: readonly LineRow[]): number {
  return sumBy(rows, ({ body }) => (inScope(body.bucket, scope) ? body.annual_minor : 0));
}

/** The plan once its open lines have moved towards `aim`, and the shares of other lines with them. */
function moveTotal({ plan, stored, scope, target_minor }: TotalAsked, aim: number) {
  const lines = stored.map(({ qzid, body }) => ({ ...body, id: qzid, locked: oneOf(body.locked, [true, false]) }));
  // `aim` is what the open lines move towards, and `target_minor` what the person asked for. They
  // are kept apart because `reachTotal` tries other aims, while the answer has to name the target
  // that was asked.
  const result = planSetTotal({ plan: phasingPlanOf(plan.body), target_minor: aim, scope, lines });
  if (result.refused) return result;
  const moves = indexBy(result.lines, (line) => line.id);
  const moved = stored.map((row) => {
    const move = moves.get(row.qzid);
    return move ? { ...row, body: edited(row.body, move, row.body.pinned_months) } : row;
  });
  // The shares are worked out after the moves, so the total is added up anew below and can differ
  // from the one that `planSetTotal` reached.
  const after = moves.size > 0 ? withFigures(moved, plan.body) : stored;
  return { ...result, target_minor, total_minor: totalIn(scope, after), after };
}

/** The shares that follow would carry the total past its target, so the open lines move by as many hundreds fewer. */
function reachTotal(asked: TotalAsked) {
  const first = moveTotal(asked, asked.target_minor);
  if (first.refused || first.delta_minor === 0) return first;
  const fits = ({ total_minor }: typeof first) => total_minor <= asked.target_minor;
  // At or under the target and less than one hundred short of it: whole hundreds come no nearer,
  // so no search is needed.
  if (fits(first) && asked.target_minor - first.total_minor < HUNDRED_MINOR) return first;

  const before = totalIn(asked.scope, asked.stored);
  const hundreds = first.delta_minor / HUNDRED_MINOR;
  // The bounds count hundreds from the stored total. A first move of 8 up gives 0 to 8, and one of
  // 8 down gives -8 to 0.
  let [within, beyond] = [Math.min(hundreds, 0), Math.max(hundreds, 0)];
  // An increase starts from the plan unmoved. A cut starts from the first try, which may have gone
  // too far down once the shares fell as well.
  let best = within === 0 ? moveTotal(asked, before) : first;
  // Halves the gap until the bounds are neighbours. If 7 is the most that fits between 0 and 8,
  // the tries are 4, 6 and 7, and the last one is kept.
  while (beyond - within > 1) {
    const middle = Math.floor((within + beyond) / 2);
    const tried = moveTotal(asked, before + middle * HUNDRED_MINOR);
    // A refused try counts as too far, just like one whose total lies above the target.
    if (!tried.refused && fits(tried)) [within, best] = [middle, tried];
    else beyond = middle;
  }
  return best;
}

type TotalReached = Exclude<ReturnType<typeof moveTotal>, { refused: true }>;

/** The plan's story tells who set the total, and whether the owner had asked for just that one. It speaks of the whole plan. */
function writeTotal(
  mcId: number,
  { plan, stored, scope }: TotalAsked,
  { after, lines, ...reached }: TotalReached,
): void {
  const at = isoSecond(now());
  const by = currentPersonUid();
  // What lies outside the scope is added to both figures: a target of 300 for a scope with 100
  // beside it is noted as 400.
  const others = totalIn('plan', after) - totalIn(scope, after);
  const [target_minor, total_minor] = [reached.target_minor + others, reached.total_minor + others];
  const { changes_asked } = plan.body;
  // An asker is noted only if the total that was asked for is exactly this one, and below only if
  // it was somebody else who set it.
  const asker = changes_asked?.target_total_minor === target_minor ? changes_asked.by : null;
  const moved = lines.map((line) => line.id);
  const set_total = {
    at,
    by,
    target_minor,
    from_minor: totalIn('plan', stored),
    scope,
    ...(asker && asker !== by ? { asked_by: asker } : {}),
    lines: moved,
  };
  const body = { ...plan.body, set_total, total_set: { target_minor, total_minor, at, by } };
  // Lines that the total itself moved get a note of their earlier year and source. A share that
  // merely followed is written without one.
  const noted = after.map((row) => {
    if (!moved.includes(row.qzid)) return row;
    // Read from the stored line, because `row` already has the new year and a person as its
    // source.
    const { annual_minor, source = null } = lineAmong(stored, row.qzid).body;
    const note = { target_minor, at, before_minor: annual_minor, before_source: source };
    return { ...row, body: { ...row.body, set_total: note } };
  });
  // The comparison picks up the moved lines and the shares that followed them, and leaves the rest
  // unwritten.
  writePlan(mcId, { qzid: plan.qzid, body }, changedLines(stored, noted));
}

/** `opened` has the year of each line, by its id. */
export function setTotal(mcId: number, fy: number, target: number, scope: TotalScope, { dry, opened }: SeenEdit) {
  return attempt(() => {
    const plan = moneyGate(editablePlan(mcId, fy));
    const stored = linesOf(mcId, plan.qzid);
    const years = Object.fromEntries(stored.map(({ qzid, body }) => [qzid, body.annual_minor]));
    // The years of all lines are compared at once, so a line added or removed since counts as a
    // change too. One that leaves every year alone, such as a new lock, does not.
    if (opened && stableStringify(opened) !== stableStringify(years)) {
      return refusal(TOTAL_OVERTAKEN, BUDGET_CODES.changedSinceSeen);
    }
    const asked = { plan, stored, scope, target_minor: Math.trunc(target) };
    const result = reachTotal(asked);
    if (result.refused) {
      const { code, movable_minor } = result;
      const sentence = say0250('refusals.2884_total', { movable_minor }, plan.body.currency);
      return { ...refusal(sentence, code), movable_minor };
    }

    // When no line moved, nothing is written, and the plan gets no note of a set total either.
    if (!dry && result.lines.length > 0) writeTotal(mcId, asked, result);
    const names = Object.fromEntries(
      stored.map(({ qzid, body }) => [
        qzid,
        { name: body.name, head: body.head ?? null, before_minor: body.annual_minor },
      ]),
    );
    const { after, ...reached } = result;
    // Replaces the delta of the open lines with that of the whole scope, which includes the shares
    // that followed.
    const delta_minor = reached.total_minor - totalIn(scope, stored);
    return { ok: true as const, answer: { ...reached, delta_minor, follows: followersAmong(stored, after), names } };
  });
}
