/** New plans and lines, the rules that every writer of a line obeys, and the order of lines. */
import type { CompanyKind } from '#shared/company-kind';
import { stableStringify } from '#shared/stable-json';
import { isOneOf } from '#shared/values';
import { MED_SINGLE_BP } from '../engine/phasing';
import { twelve } from '../engine/spreads';
import { bucketOf, HEADS, headInfo } from '../heads';
import type { LineBody, LineMethod, PlanBody, Season, SeasonWindow } from './records';

export interface NewPlan {
  fiscal_year: number;
  start_month?: number | null;
  currency?: string | null;
  kind: CompanyKind;
}

export interface NewLine {
  plan: string;
  fiscal_year: number;
  kind: CompanyKind;
  head?: string | null;
  method?: LineMethod | null;
  name?: string | null;
  category?: string | null;
  order?: number | null;
  annual_minor?: number | null;
  /**
   * Copied as given, not derived from `annual_minor`. Without it the months are twelve zeros, even
   * when an annual amount is set.
   */
  monthly_minor?: readonly number[] | null;
  source?: string | null;
  /** Laid over everything else. */
  extra?: Partial<LineBody>;
}

export interface LineRefusal {
  code: number;
  message: string;
}

export const PERIOD_KINDS = ['charter', 'owner_trip', 'delivery', 'yard', 'laid_up', 'crew_only'] as const;
export const PERIOD_STATES = ['planned', 'confirmed', 'on', 'closed', 'cancelled'] as const;
export type PeriodKind = (typeof PERIOD_KINDS)[number];

export const MONEY_IS_FIXED = 'Money on an approved budget moves only by a move or a revision';
export const HEAD_IS_RESERVED = 'Only Tolvik writes the reserve and the APA’s lines';

const LONGEST_NAME = 191;
/**
 * Also stands in for a missing order when lines are sorted.
 */
export const LAST_ORDER = 900;
export const BUCKET_ORDER: readonly string[] = ['planned', 'operational', 'single', 'reserve', 'apa'];

/**
 * An empty currency falls back to EUR just as a missing one does. The phasing curve is copied, so
 * that changing one plan's curve leaves the shared constant alone.
 */
export function newPlanBody({ fiscal_year, start_month, currency, kind }: NewPlan): PlanBody {
  return {
    v: 2,
    fiscal_year,
    start_month: start_month ?? 1,
    currency: (currency || 'EUR').toUpperCase(),
    kind,
    status: 'draft',
    version: 0,
    approved_version: null,
    phasing_bp: [...MED_SINGLE_BP],
    phasing_from: 'med_single',
    season: kind === 'vessel' ? { from: '04-01', to: '10-31' } : null,
  };
}

/** What a plan keeps as its `season`. */
export function firstWindow([first]: readonly Season[]): SeasonWindow | null {
  // The key and label are dropped, as are later seasons: `two_seasons` gives 05-15 to 09-30, and
  // an empty list gives null.
  return first ? { from: first.from, to: first.to } : null;
}

/**
 * What the caller gives wins over what the head suggests, and that over the fixed defaults.
 * Amounts lose their fraction and do not go below zero: 12.9 becomes 12, and -3 becomes 0. `extra`
 * is spread last and unchecked, so it can replace even these cleaned values.
 */
export function lineBody(line: NewLine): LineBody {
  const head = line.head ?? null;
  const info = headInfo(head);
  // An empty category becomes null, so that the line gets no `match` rule for an empty name.
  const category = line.category || null;
  // `reserve` is a method of heads that a line does not inherit; such a line falls through to
  // `annual_spread`.
  const usualMethod = info?.method === 'reserve' ? null : info?.method;
  return {
    v: 1,
    plan: line.plan,
    fiscal_year: line.fiscal_year,
    bucket: bucketOf(head, line.kind),
    head,
    name: (line.name || info?.name || category || 'Budget line').trim().slice(0, LONGEST_NAME),
    category,
    parent: null,
    dept: info?.dept ?? null,
    order: line.order ?? (info ? HEADS.indexOf(info) * 10 : LAST_ORDER),
    method: line.method ?? usualMethod ?? 'annual_spread',
    annual_minor: Math.max(0, Math.trunc(line.annual_minor ?? 0)),
    monthly_minor: line.monthly_minor ? [...line.monthly_minor] : twelve(0),
    dated: null,
    driver: null,
    pct: null,
    match: category ? { categories: [category] } : null,
    source: line.source ?? 'person',
    market: null,
    note: null,
    variance_note: null,
    ...line.extra,
  };
}

/**
 * A missing plan counts as not editable, so `lineRefusal` then guards the money as on an approved
 * one.
 */
export function moneyEditable(plan: Pick<PlanBody, 'status'> | null | undefined): boolean {
  return plan?.status === 'draft' || plan?.status === 'revising';
}

/** The refit reserve, and the charter costs that the charterer's advance pays. */
export function isReservedHead(head: string | null | undefined): boolean {
  return head === 'P11' || head === 'O12';
}

/** Not the reserve, and not a charterer's advance. */
export function paidByOwner({ bucket }: { bucket: string }): boolean {
  return bucket !== 'reserve' && bucket !== 'apa';
}

/**
 * The head is tested besides the bucket, so a P11 or O12 line stays out of the total even if its
 * bucket says otherwise.
 */
export function inTotal(line: { bucket: string; head?: string | null }): boolean {
  return paidByOwner(line) && !isReservedHead(line.head);
}

/**
 * One string makes lists and nested records comparable by content. Name, order and notes are left
 * out, which is what lets them change on an approved budget. A field added here becomes fixed on
 * approval.
 */
function moneyOfLine({ annual_minor, monthly_minor, dated, driver, pct, method }: LineBody): string {
  return stableStringify([annual_minor, monthly_minor, dated, driver, pct, method]);
}

/**
 * A reserved head is refused for any kind of account. An undefined kind, from a missing plan, is
 * treated like one that is not a vessel.
 */
function misplacement(kind: CompanyKind | undefined, { head, bucket }: LineBody): string | null {
  if (isReservedHead(head)) return HEAD_IS_RESERVED;
  if (kind === 'vessel') return bucket === 'single' ? 'A vessel’s line is Planned or Operational' : null;
  const isForVessels = bucket === 'planned' || bucket === 'operational';
  return isForVessels ? 'Planned and Operational are for vessels; this account keeps one list' : null;
}

function moneyChange(before: LineBody | null, after: LineBody | null): string | null {
  // With neither a `before` nor an `after` this gives null, so nothing is refused.
  if (!after) return before && 'On an approved budget a line goes to zero only by a move — revise it first';
  if (!before) return 'An approved budget takes new lines through a revision';
  return moneyOfLine(before) === moneyOfLine(after) ? null : MONEY_IS_FIXED;
}

/** Why a line may not change so; null when it may. No `before` is a new line, no `after` a removed one. */
export function lineRefusal(
  plan: Pick<PlanBody, 'status' | 'kind'> | null,
  before: LineBody | null,
  after: LineBody | null,
): LineRefusal | null {
  // Placement is checked whatever the plan's status, and before money, so 2879 wins when both
  // rules are broken. It looks at the line as it would become: even a new name for a reserved line
  // is refused. A removal has no `after` and skips this step.
  const misplaced = after && misplacement(plan?.kind, after);
  if (misplaced) return { code: 2879, message: misplaced };
  const message = moneyEditable(plan) ? null : moneyChange(before, after);
  return message ? { code: 2872, message } : null;
}

function bucketRank(bucket: string): number {
  const rank = BUCKET_ORDER.indexOf(bucket);
  // `indexOf` gives -1 for an unknown bucket, which would sort it first; the list's length puts it
  // last.
  return rank < 0 ? BUCKET_ORDER.length : rank;
}

/** The order in which lines are shown and summed. */
export function sortLines<Line extends { qzid: string; body: Pick<LineBody, 'bucket' | 'order' | 'head' | 'name'> }>(
  rows: readonly Line[],
): Line[] {
  const { compare } = new Intl.Collator('en');
  // Each comparison counts only when those before it tie at 0. The id comes last, so that equal
  // lines do not depend on the order in which they arrived. `toSorted` leaves `rows` as it was.
  return rows.toSorted(
    ({ qzid: leftId, body: left }, { qzid: rightId, body: right }) =>
      bucketRank(left.bucket) - bucketRank(right.bucket) ||
      (left.order ?? LAST_ORDER) - (right.order ?? LAST_ORDER) ||
      compare(left.head ?? 'Z', right.head ?? 'Z') ||
      compare(left.name, right.name) ||
      compare(leftId, rightId),
  );
}

/** Unless a person said otherwise, an amount that comes from somewhere else is not for Set the total to move. */
export function lineLocked(line: { locked?: boolean | null; source?: string | null; method: string }): boolean {
  // An explicit false counts too: it opens a payroll line that the sources below would lock.
  if (typeof line.locked === 'boolean') return line.locked;
  return isOneOf(line.source, ['payroll', 'contract', 'job_plan']) || isOneOf(line.method, ['driver', 'pct_of_lines']);
}
