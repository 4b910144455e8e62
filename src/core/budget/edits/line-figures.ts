/**
 * The arithmetic of changing one line: its year, one of its months, or its months still to come. A month that a person
 * set by hand is pinned, and the other edits leave it as it is.
 */
import { civilOf, dateArg, keyIndex, planBounds } from '#shared/budget/engine/calendar';
import { check12, checkBp, isWholeIn, no, nonneg, strict } from '#shared/budget/engine/checks';
import { sumExact } from '#shared/budget/engine/exact';
import {
  type EngineLine,
  type LineFigures,
  type PhasingPlan,
  pctCheck,
  phase,
  phase0250,
} from '#shared/budget/engine/phasing';
import { spreadBy } from '#shared/budget/engine/spreads';
import type { DatedItem, LineMethod } from '#shared/budget/plan/records';
import { range, sum, unique } from '#shared/collections';
import { isOneOf, isPresent } from '#shared/values';

export interface EditLine extends Omit<EngineLine, 'method' | 'monthly_minor' | 'phasing_bp' | 'dated'> {
  method: LineMethod;
  monthly_minor: number[];
  phasing_bp?: number[] | null;
  dated?: DatedItem[] | null;
  /**
   * Indexes into `monthly_minor`, where 0 is the first month of the plan's year and not always
   * January.
   */
  pinned_months?: number[] | null;
}

interface EditedFigures extends LineFigures {
  method: LineMethod;
  pinned_months: number[];
}

export interface LineEdit extends EditedFigures {
  source: 'person';
  dated?: DatedItem[];
}

export interface LineRevision extends EditedFigures {
  /**
   * Null when nothing was laid anew and the line has no curve of its own.
   */
  phasing_bp: number[] | null;
  months_moved: number[];
}

/** A line that is a share of the edited one and, by `base_other_minor`, of others. */
export interface Follower {
  id: string;
  bp: number;
  /**
   * Counts as true when left out. The share is then a part of base and share together: 1000 bp on
   * a base of 90 000 is 10 000.
   */
  inclusive?: boolean;
  phasing_bp?: number[] | null;
  /**
   * The year of the base without the edited line, whose new year `lineSetMonth` adds.
   */
  base_other_minor: number;
}

/** The methods whose months come from a curve. */
export const CURVE_METHODS = ['annual_spread', 'driver', 'pct_of_lines'] as const;
/** The methods whose months are figures of their own. */
export const MONTHS_METHODS = ['monthly', 'monthly_fixed', 'dated'] as const;
/** The methods whose year is an amount that somebody fixed, not the result of a rule. */
export const FIXED_METHODS = ['annual_spread', ...MONTHS_METHODS] as const;

export const FOLLOWS_ITS_BASE = 'It follows its base lines';

export const isMonthIndex = (month: unknown) => isWholeIn(month, 0, 11);
/**
 * Needs the comparison by number: the default sort goes by text and would put 10 before 2.
 */
export const sortedMonths = (months: readonly number[]) => unique(months).sort((left, right) => left - right);

const pick = (figures: readonly number[], months: readonly number[]) => months.map((month) => figures[month] ?? 0);

/** The figures, with `parts` in place of those of `months`. */
function replaced(figures: readonly number[], months: readonly number[], parts: readonly number[]): number[] {
  // `parts` goes by the position in `months`: for months [2, 5] and parts [7, 9], month 5 becomes
  // 9. A month that is not listed has position -1, finds no part and keeps its figure.
  return figures.map((figure, month) => parts[months.indexOf(month)] ?? figure);
}

export function movedMonths(before: readonly number[], after: readonly number[]): number[] {
  return range(12).filter((month) => before[month] !== after[month]);
}

/**
 * A doubled pin is refused and not dropped, so callers can rely on the length: twelve pins are all
 * twelve months.
 */
export function pinsOf({ pinned_months }: Pick<EditLine, 'pinned_months'>): number[] {
  const pins = pinned_months ?? [];
  const isSound = Array.isArray(pins) && pins.every(isMonthIndex) && unique(pins).length === pins.length;
  return isSound ? sortedMonths(pins) : no('pinned_months: unique months 0–11');
}

export function pinnedMinor(line: EditLine): number {
  return sum(pick(line.monthly_minor, pinsOf(line)));
}

function checkPlan(plan: PhasingPlan): void {
  planBounds(plan);
  checkBp(plan.phasing_bp, 'plan.phasing_bp');
}

function checkOwnCurve({ phasing_bp }: EditLine): void {
  if (isPresent(phasing_bp)) checkBp(phasing_bp, 'line.phasing_bp');
}

function checkMonths({ monthly_minor }: EditLine): void {
  check12(monthly_minor, 'monthly_minor');
  if (monthly_minor.some((minor) => minor < 0)) no('monthly_minor: non-negative months');
}

function checkIsNoShare({ method }: EditLine): void {
  if (method === 'pct_of_lines' || method === 'reserve') no(FOLLOWS_ITS_BASE);
}

/** Spreads by the first of the weights that can carry an amount, else evenly. */
export function spreadByFirstUsable(total: number, count: number, ...choices: (readonly number[])[]): number[] {
  // Weights are usable when none is negative and their sum is above zero, as zeros give nothing to
  // divide by. With choices [0, 0] and [1, 3], a total of 100 becomes 25 and 75. A count of 0
  // gives an empty list.
  const usable = choices.find((weights) => sum(weights) > 0 && weights.every((weight) => weight >= 0));
  return count ? spreadBy(total, usable ?? new Array<number>(count).fill(1)) : [];
}

/** A line keeps the shape that it has; a line of zeros takes its own curve, or the plan's. */
function respread(free: number, line: EditLine, plan: PhasingPlan, months: readonly number[]): number[] {
  // Each shape is cut down to the free months before it is judged, so one whose whole weight lies
  // in pinned months is passed over for the next.
  const shapes = [line.monthly_minor, line.phasing_bp, plan.phasing_bp].filter(isPresent);
  return spreadByFirstUsable(free, months.length, ...shapes.map((shape) => pick(shape, months)));
}

/**
 * Amounts keep their proportions: 100 and 300 become 200 and 600 for a year of 800. Items that are
 * all zero share the year evenly.
 */
function scaledItems(items: readonly DatedItem[], annual: number): DatedItem[] {
  const amounts = items.map((item) => strict(item).amount_minor);
  const scaled = spreadByFirstUsable(annual, items.length, amounts);
  return items.map((item, index) => ({ ...item, month: strict(item).month, amount_minor: scaled[index] ?? 0 }));
}

/**
 * Takes what the pins hold from the new year and lays out the rest. Without pins, a line with a
 * rule of its own keeps its method, and dated items are scaled. Otherwise the free months are
 * spread anew and the line becomes `monthly`.
 */
export function lineSetYear(line: EditLine, annual: number, plan: PhasingPlan): LineEdit {
  checkPlan(plan);
  checkOwnCurve(line);
  if (line.method === 'driver') no('Set its use or its rate');
  checkIsNoShare(line);
  if (!Number.isSafeInteger(annual) || annual < 0) no('annual_minor');
  checkMonths(line);
  const pins = pinsOf(line);
  const free = annual - pinnedMinor(line);
  if (free < 0) no('The year is less than its fixed months', 2880);
  // With twelve pins the one year that passes is their exact sum: less is refused above, more is
  // refused here.
  if (free > 0 && pins.length === 12) no('All twelve months are fixed — change a month, or free one first', 2880);

  const { method, phasing_bp } = line;
  const edit = { annual_minor: annual, pinned_months: pins, source: 'person' as const };
  // `phase` is told nothing of pins and works out all twelve months, so a single pin has to lead
  // past this branch.
  if (!pins.length && (method === 'annual_spread' || method === 'monthly_fixed')) {
    return { ...edit, method, ...phase({ method, annual_minor: annual, phasing_bp }, plan) };
  }
  // A dated line without items has nothing to scale and goes on to the months.
  if (!pins.length && method === 'dated' && line.dated?.length) {
    const dated = scaledItems(line.dated, annual);
    return { ...edit, method, dated, ...phase({ method, dated }, plan) };
  }
  // When the pins take up the whole year, the months left here are set to zero.
  const months = range(12).filter((month) => !pins.includes(month));
  const monthly_minor = replaced(line.monthly_minor, months, respread(free, line, plan, months));
  return { ...edit, method: 'monthly', monthly_minor };
}

function follow({ id, bp, inclusive = true, phasing_bp }: Follower, base_minor: number, plan: PhasingPlan) {
  pctCheck(base_minor, bp, inclusive);
  if (isPresent(phasing_bp)) checkBp(phasing_bp, 'follows.phasing_bp');
  return { id, ...phase({ method: 'pct_of_lines', base_minor, bp, inclusive, phasing_bp }, plan) };
}

interface MonthEdit {
  line: EditLine;
  plan: PhasingPlan;
  month: number;
  minor: number;
  follows?: readonly Follower[];
}

/**
 * Here the year gives way: it becomes the sum of the twelve months, and the other eleven stay. The
 * line turns `monthly`, since its months no longer come from a rule. For that reason a `driver`
 * line is accepted here, while `lineSetYear` refuses it.
 */
export function lineSetMonth({ line, plan, month, minor, follows = [] }: MonthEdit) {
  checkPlan(plan);
  checkOwnCurve(line);
  checkIsNoShare(line);
  if (!isMonthIndex(month)) no('month 0–11');
  if (!Number.isSafeInteger(minor) || minor < 0) no('minor');
  checkMonths(line);
  const monthly_minor = line.monthly_minor.with(month, minor);
  const annual_minor = sumExact(monthly_minor);
  // Setting a pinned month again adds no second pin, as doubles are dropped.
  const pinned_months = sortedMonths([...pinsOf(line), month]);
  const edit: LineEdit = { method: 'monthly', annual_minor, monthly_minor, pinned_months, source: 'person' };
  return {
    line: edit,
    follows: follows.map((follower) => {
      nonneg(follower.base_other_minor, 'follows.base_other_minor');
      return follow(follower, follower.base_other_minor + annual_minor, plan);
    }),
  };
}

/** The first fiscal month after that of the day: 0 before the year, 12 in its last month and after it. */
export function firstFree(plan: PhasingPlan, asOf: string): number {
  const { keys, start, end } = planBounds(plan);
  const day = dateArg(asOf);
  if (day < start) return 0;
  if (day > end) return 12;
  const [year, month] = civilOf(day);
  // The month of the day itself counts as gone by, hence the 1: a day in June, index 5 in a year
  // from January, gives 6.
  return keyIndex(keys, year, month) + 1;
}

/** What `figures` holds in those months, laid over them anew by the shape. Null when the shape gives them no weight. */
function reshaped(figures: readonly number[], months: readonly number[], shape: readonly number[]): number[] | null {
  const weights = pick(shape, months);
  // Only what these months already hold is shared out, so their sum stays, and with it the total.
  // Figures 100, 200 and 300 with weights 1 and 4 on the last two become 100, 100 and 400.
  return sum(weights) > 0 ? replaced(figures, months, spreadBy(sum(pick(figures, months)), weights)) : null;
}

interface MonthsRevision {
  plan: PhasingPlan;
  line: EditLine;
  shape_bp: readonly number[];
  as_of: string;
}

type Relaid = Pick<LineRevision, 'method' | 'monthly_minor' | 'phasing_bp'>;

function reviseCurve({ plan, line, shape_bp }: MonthsRevision, toCome: readonly number[]): Relaid | null {
  // The curve is relaid here, not the money, and the months are then worked out from it. A line
  // without a curve starts from the plan's and ends up with its own.
  const phasing_bp = reshaped(line.phasing_bp ?? plan.phasing_bp, toCome, shape_bp);
  if (!phasing_bp) return null;
  const { monthly_minor } = phase0250({ plan, line: strict({ ...line, phasing_bp }) });
  return { method: line.method, monthly_minor, phasing_bp };
}

function reviseFigures({ plan, line, shape_bp }: MonthsRevision, toCome: readonly number[]): Relaid | null {
  checkMonths(line);
  const pins = pinsOf(line);
  // Pins among the months to come are spared too: their amounts stay out of what is shared anew.
  const free = toCome.filter((month) => !pins.includes(month));
  const monthly_minor = reshaped(line.monthly_minor, free, shape_bp);
  if (!monthly_minor) return null;
  // The curve is read back from the new months. A year of zeros has no proportions to read, so it
  // takes a copy of the plan's curve.
  const phasing_bp = sum(monthly_minor) ? spreadBy(10_000, monthly_minor) : [...plan.phasing_bp];
  return { method: 'monthly', monthly_minor, phasing_bp };
}

/** Lays the months after the as-of month by a new shape. The year stays. */
export function lineReviseMonths(revision: MonthsRevision): LineRevision {
  const { plan, line } = revision;
  checkPlan(plan);
  checkBp(revision.shape_bp, 'shape_bp');
  // An index of 6 leaves months 6 to 11. An index of 12 leaves none, so the shape has no weight
  // and the line stays as it is.
  const toCome = range(12).slice(firstFree(plan, revision.as_of));
  const hasCurve = isOneOf(line.method, CURVE_METHODS);
  // A `pct_of_lines` line passes, though its year cannot be set by hand: it has a curve, and
  // relaying that leaves the rule for its year alone.
  if (!hasCurve && !isOneOf(line.method, MONTHS_METHODS)) no(FOLLOWS_ITS_BASE);
  check12(line.monthly_minor, 'monthly_minor');
  checkOwnCurve(line);
  const pinned_months = pinsOf(line);

  const unchanged = {
    method: line.method,
    monthly_minor: [...line.monthly_minor],
    phasing_bp: line.phasing_bp ?? null,
  };
  const relaid = (hasCurve ? reviseCurve(revision, toCome) : reviseFigures(revision, toCome)) ?? unchanged;
  const months_moved = movedMonths(line.monthly_minor, relaid.monthly_minor);
  // Taken from the months and not from the `annual_minor` that came in, so year and months agree.
  return { ...relaid, annual_minor: sum(relaid.monthly_minor), pinned_months, months_moved };
}
