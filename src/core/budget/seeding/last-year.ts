/** What each head came to last year: by last year's approved plan when there is one, else by the spending history. */
import { CATEGORY_HEAD, headInfo } from '#shared/budget/heads';
import { headShapeOf } from '#shared/budget/plan/patterns';
import type { LineBody } from '#shared/budget/plan/records';
import { range, sumBy } from '#shared/collections';
import { addMonths, dayParts, monthOf } from '#shared/days';
import { isOneOf } from '#shared/values';
import { inKeyOrder, round100HalfUp, round100Up, seedLast12 } from './amounts';

/** In months. */
export const YEAR = 12;

/** The reserve, cash not yet accounted for and what the APA pays: never seeded. */
const NOT_IN_TOTAL: readonly string[] = ['P11', 'O11', 'O12'];

/** Fewer months of spending say too little about a year. */
export const LEAST_MONTHS = 9;

/** In months. Few bill the next year sooner. */
const RENEWED_AFTER = 10;

/** In months. What is paid more often, such as a berth for the winter, has more payments in some years. */
const QUARTER = 3;

/** The owner-paid spending of twelve whole months, mostly the last ones. */
export interface SpendingHistory {
  /** How many of them had spending. */
  months: number;
  /** How many have passed since the first spending that is known. */
  known: number;
  /** By category instead for a company that is no yacht. */
  by_head: Record<string, number>;
  /** As above, then by "YYYY-MM". */
  by_month: Record<string, Record<string, number>>;
  /** How much of `by_head` is of berths and policies that were paid anew since, for the next year. */
  renewed?: Record<string, number>;
  /** What has no category yet, and so lies under none of them. */
  unfiled_minor?: number;
}

export interface LastYearEntry {
  /** What a year came to, or was to cost where it is `from` the budget. */
  outturn_minor: number;
  /** The figure that it gives the draft. */
  seed_minor: number;
  from: 'plan' | 'budget' | 'last12';
  fiscal_year: number | null;
  method: string;
}

/** By head, in the order of the codes. */
export type LastYear = Record<string, LastYearEntry>;

export interface EarlierPlan {
  fiscal_year: number;
  approved_version?: number | null;
  lines: readonly LineBody[];
}

interface OutturnLine {
  head: string | null;
  budget_minor: number;
  projected_minor: number;
  method: string;
}

export interface LastYearInput {
  fiscal_year: number;
  previous: EarlierPlan | null;
  /** The lines of the previous plan's report. */
  outturn: readonly OutturnLine[] | null;
  /** In how many months of that plan's year anything may have been spent. */
  outturn_months: number;
  history: SpendingHistory | null;
}

export function isSeededHead(head: string | null | undefined): head is string {
  return Boolean(head) && !NOT_IN_TOTAL.includes(head ?? '');
}

export function isApprovedYearBefore(
  previous: Omit<EarlierPlan, 'lines'> | null | undefined,
  fiscalYear: number,
): boolean {
  return previous?.fiscal_year === fiscalYear - 1 && Number.isInteger(previous.approved_version);
}

/** What a head cost in the last month in which anything was spent, and in the two before it. */
function lastThreeMonths({ by_month }: SpendingHistory, head: string): number[] {
  const spent = Object.values(by_month).flatMap((months) => Object.keys(months).filter((month) => months[month]));
  const last = spent.sort().at(-1);
  return range(3).map((ago) => (last && by_month[head]?.[monthOf(addMonths(`${last}-01`, -ago))]) || 0);
}

/** The latest month of a cost that is the same each month: the two before it came to about as much. */
function latestOfFixed(history: SpendingHistory, head: string): number | null {
  const [latest = 0, ...before] = lastThreeMonths(history, head);
  const isAlike = (earlier: number) => Math.max(earlier, latest) * 2 <= Math.min(earlier, latest) * 3;
  return latest > 0 && before.every(isAlike) ? latest : null;
}

/** What berths and policies lie on. Without a rule for the marina, the contract's line has none of its bills. */
export function isOfContracts(head: string): boolean {
  return headShapeOf(head)?.class === 'D' || head === 'O02';
}

/** Whether the larger is at most a quarter more. */
export function isNearly(one: number, other: number): boolean {
  return Math.max(one, other) * 4 <= Math.min(one, other) * 5;
}

export function monthNumber(month: string): number {
  const { year, month: ofYear } = dayParts(`${month}-01`);
  return year * YEAR + ofYear;
}

/**
 * A year of a cost that kept returning since a company's first months, such as wages or a quarterly premium: each payment
 * stands for the time to the next. Null for any other cost, and once the history holds a whole year.
 */
function yearOfReturning({ known, by_head, by_month }: SpendingHistory, head: string): number | null {
  const paid = Object.entries(by_month[head] ?? {}).flatMap(([month, minor]) => (minor > 0 ? monthNumber(month) : []));
  if (known < LEAST_MONTHS || known >= YEAR || paid.length < 3) return null;
  const between = (Math.max(...paid) - Math.min(...paid)) / (paid.length - 1);
  const covered = between * paid.length;
  if (covered + between <= known) return null;
  const spent = by_head[head] ?? 0;
  return round100Up(Math.max(spent, Math.round((spent * YEAR) / covered)));
}

/**
 * A fixed cost is best told by its latest month. Where the year began no dearer, what was paid beside it comes back, too: a season's
 * crew, a thirteenth salary, a yearly fee.
 */
function yearOfLatest({ known, by_month }: SpendingHistory, head: string, spent: number, latest: number): number {
  const months = inKeyOrder(Object.entries(by_month[head] ?? {})).map(([, minor]) => minor);
  const beganDearer = Math.min(...months.slice(0, 3)) > latest * 1.05;
  return beganDearer ? YEAR * latest : Math.max(YEAR * latest, spent + (YEAR - known) * latest);
}

function yearFromHistory(history: SpendingHistory, head: string, spent: number, method: string): number {
  // One-off payments are a year's worth as they fell.
  if (method === 'dated') return yearOfReturning(history, head) ?? round100Up(spent);
  const fixed = method === 'monthly_fixed' ? latestOfFixed(history, head) : null;
  return fixed === null ? seedLast12(spent, history.known) : round100Up(yearOfLatest(history, head, spent, fixed));
}

/** `by_head` without what it has twice. */
export function yearsSpending({ by_head, renewed }: SpendingHistory): Record<string, number> {
  return Object.fromEntries(Object.entries(by_head).map(([head, spent]) => [head, spent - (renewed?.[head] ?? 0)]));
}

function fromHistory(history: SpendingHistory | null, lines: readonly LineBody[]): [string, LastYearEntry][] {
  if (!history || history.months < LEAST_MONTHS) return [];
  return Object.entries(yearsSpending(history)).flatMap(([head, spent]): [string, LastYearEntry][] => {
    const info = headInfo(head);
    if (!info || !isSeededHead(head) || spent <= 0) return [];
    const method = lines.find((line) => line.head === head)?.method ?? info.method ?? 'annual_spread';
    const year = yearFromHistory(history, head, spent, method);
    // Who came for the summer looks like one more for good until autumn, and is asked about.
    const outturn_minor = history.known >= YEAR ? round100Up(spent) : year;
    return year > 0 ? [[head, { outturn_minor, seed_minor: year, from: 'last12', fiscal_year: null, method }]] : [];
  });
}

/**
 * A year of a fixed cost that began with the company, where its outturn is what was paid and goes on to the year's end. That of a
 * season's crew is less, and that of a budget for a whole year more. None once the history holds a whole year.
 */
function yearOfFixed(history: SpendingHistory, head: string, outturn_minor: number, months: number): number {
  if (Math.max(months, history.known) >= YEAR || headInfo(head)?.method !== 'monthly_fixed') return 0;
  // Another of the three may have a thirteenth salary, or the wages of two months.
  const [, monthly = 0] = lastThreeMonths(history, head).sort((one, other) => one - other);
  const goingOn = (history.by_head[head] ?? 0) + monthly * (months - history.known);
  return isNearly(goingOn, outturn_minor) ? round100Up(YEAR * monthly) : 0;
}

/**
 * What was paid for a head in the last twelve months, as far as the plan had that much for it. The outturn lacks some of a yearly
 * premium that the plan spreads over the months, or where the year began in March. One that nobody has paid yet is due as planned. A
 * berth or the yard may have been paid on another line, since no category leads to theirs.
 */
function yearJustPaid({ by_head }: SpendingHistory, head: string, budget_minor: number, months: number): number {
  const isPaidOnDays = headShapeOf(head)?.class === 'D';
  if (months >= YEAR && !isPaidOnDays) return 0;
  const isStillDue = isPaidOnDays && isOneOf(head, Object.values(CATEGORY_HEAD));
  const paid = by_head[head] ?? (isStillDue ? budget_minor : 0);
  return round100HalfUp(Math.min(paid, budget_minor));
}

/**
 * What the year has twice of a berth or a policy: paid in January, it is billed anew in December, for the next year. The plan had money
 * for one of the two, and the later one tells the price.
 */
function billedTwice({ by_head, by_month }: SpendingHistory, head: string, spent: number, budget: number): number {
  const inOrder = inKeyOrder(Object.entries(by_month[head] ?? {}));
  const paid = inOrder.map(([month, minor]) => ({ month: monthNumber(month), minor }));
  const last = paid.at(-1);
  // What the whole months lack has come since. Where they have more, some of it is of the year before.
  const since = spent - (by_head[head] ?? 0);
  const isOverPlan = spent * 5 > budget * 6;
  if (!last || !isOfContracts(head) || !isOverPlan || since < 0) return 0;
  const wholeMonths = Object.values(by_month).flatMap((months) => Object.keys(months).map(monthNumber));
  const renewal = since > 0 ? { month: Math.max(...wholeMonths) + 1, minor: since } : last;
  // Where another month cost clearly more, two like bills in winter are for visits.
  const isOfVisits = head === 'O02' && paid.some(({ minor }) => minor * 4 > renewal.minor * 5);
  if (isOfVisits) return 0;
  const [first = renewal, second = renewal] = paid.filter(({ minor }) => isNearly(minor, renewal.minor));
  return renewal.month - first.month >= RENEWED_AFTER && second.month - first.month >= QUARTER ? first.minor : 0;
}

/** By the previous plan's report. What was paid can tell that a whole year costs more. */
function fromOutturn(outturn: readonly OutturnLine[], input: LastYearInput): [string, LastYearEntry][] {
  const { fiscal_year, outturn_months: months, history } = input;
  // What a yacht that came in mid-season has cost tells little of a year. What was planned was mostly for a whole one.
  const isPart = months < YEAR && Math.min(months, history?.known ?? 0) < LEAST_MONTHS;
  return [...Map.groupBy(outturn, ({ head }) => head)].flatMap(([head, lines]): [string, LastYearEntry][] => {
    const spent = sumBy(lines, (line) => line.projected_minor);
    const budget = sumBy(lines, (line) => line.budget_minor);
    const from = isPart && budget > spent ? 'budget' : 'plan';
    const outturn_minor = from === 'budget' ? budget : spent;
    if (!isSeededHead(head)) return [];
    // What was billed ahead lies in the year before, and is due again all the same.
    if (outturn_minor === 0 && !history?.by_head[head]) return [];

    const yearPaid = (past: SpendingHistory) =>
      yearOfReturning(past, head) ??
      Math.max(yearJustPaid(past, head, budget, months), yearOfFixed(past, head, outturn_minor, months));
    const twice = history && from === 'plan' ? billedTwice(history, head, spent, budget) : 0;
    const seed_minor = Math.max(round100HalfUp(outturn_minor - twice), history ? yearPaid(history) : 0);
    // What came back may be more than was paid, of what is due again all the same.
    if (Math.max(outturn_minor, seed_minor) <= 0) return [];
    const method = lines.at(-1)?.method ?? '';
    return [[head, { outturn_minor, seed_minor, from, fiscal_year: fiscal_year - 1, method }]];
  });
}

export function lastYearOf(input: LastYearInput): LastYear {
  const { fiscal_year, previous, outturn, history } = input;
  const byPlan = outturn && isApprovedYearBefore(previous, fiscal_year) ? fromOutturn(outturn, input) : [];
  return Object.fromEntries(inKeyOrder(byPlan.length > 0 ? byPlan : fromHistory(history, previous?.lines ?? [])));
}
