/** The first budget in words and figures, and the edits of its plan. Nothing here draws. */
import type { Bridge } from '#bridge/page-bridge';
import { fmtMoney } from '#pages/kit/format';
import type { Tone } from '#pages/kit/tone';
import { evenSplit, type Pace, UNCATEGORIZED } from '#shared/budget/by-category';
import { SPENDING_CATEGORIES } from '#shared/budget/heads';
import type { Category } from '#shared/categories';
import { range, sum } from '#shared/collections';
import { quotedCell } from '#shared/csv';
import { addMonths, makeDay } from '#shared/days';
import { joinPresent, plural } from '#shared/text';
import { typedMinor } from '#shared/typed-amount';
import { shortDayText, shortMonthText } from '#shared/written-days';
import { MINUS, plainHundredths, trimmedNumber } from '#shared/written-money';

/**
 * These types are derived from what the bridge returns, so a change of its reports reaches this
 * model through the type checker.
 */
export type Report = Awaited<ReturnType<Bridge['budgetReport']>>;
export type Suggestion = Awaited<ReturnType<Bridge['budgetSuggest']>>[number];
export type CategoryFigures = Report['categories'][number];
export type PeriodFigures = Report['periods'][number];
export type Plan = Report['plan'];
export type Line = Plan['lines'][number];
/**
 * An edit gets the lines read-only and answers with a new list. It must not change a line in
 * place.
 */
export type Edit = (lines: readonly Line[]) => Line[];

/**
 * Keyed by every Pace, as are the two tables below, so a new pace does not compile until it has a
 * label, a title and a tone. These labels also go into the CSV.
 */
export const PACE_LABEL: Record<Pace, string> = {
  under: 'Under',
  on_track: 'On track',
  watch: 'Watch',
  over: 'Over',
  unbudgeted: 'Unbudgeted',
  none: '—',
};

export const PACE_TITLE: Record<Pace, string> = {
  under: 'Spending is well below the expected pace for today',
  on_track: 'Spending is within the expected pace for today',
  watch: 'Spending is ahead of the expected pace for today',
  over: 'Spending is far ahead of pace, or the annual budget is already exceeded',
  unbudgeted: 'Money is going here but no budget is set',
  none: 'Nothing spent yet',
};

export const PACE_TONE: Record<Pace, Tone> = {
  under: 'ok',
  on_track: 'ok',
  watch: 'warn',
  over: 'bad',
  unbudgeted: 'warn',
  none: 'neutral',
};

/** Plans count in cents whatever their currency. */
const CENTS = 'EUR';

export function money(cents: number, currency: string): string {
  return fmtMoney(cents / 100, currency);
}

/**
 * The sign is set before the formatted absolute amount, so it stands ahead of the currency: 50
 * gives +€0.50. Zero has no sign.
 */
export function signedMoney(cents: number, currency: string): string {
  const sign = cents < 0 ? MINUS : '+';
  return `${cents === 0 ? '' : sign}${money(Math.abs(cents), currency)}`;
}

/** Null for what is no amount of 0 or more. */
export function typedCents(text: string): number | null {
  return typedMinor(text, CENTS, { allowZero: true });
}

/** "12,500.5", as a field shows it at rest. */
export function groupedFigure(cents: number): string {
  return trimmedNumber(cents / 100, 2);
}

/** "12500.5", as a field shows it while it is edited. */
export function plainFigure(cents: number): string {
  return String(cents / 100);
}

export function isUncategorized({ category }: Pick<CategoryFigures, 'category'>): boolean {
  return category === UNCATEGORIZED;
}

/**
 * For display only. The category as stored stays the key of the plan's lines and is what the CSV
 * writes.
 */
export function nameOf(figures: CategoryFigures): string {
  return isUncategorized(figures) ? 'Uncategorised' : figures.category;
}

/** "3 lines · seasonal split" */
export function countWords({ txnCount, monthlyCents }: CategoryFigures): string {
  return joinPresent([plural(txnCount, 'line'), monthlyCents && 'seasonal split']);
}

/** "1 Jan 2026 – 31 Dec 2026 · as of 15 Jun 2026 · 45% of the year elapsed" */
export function asOfWords({ from, to, asOf, elapsedFraction }: Report): string {
  const span = `${shortDayText(from)} – ${shortDayText(to)}`;
  return `${span} · as of ${shortDayText(asOf)} · ${Math.round(elapsedFraction * 100)}% of the year elapsed`;
}

/** What the figures leave out, and where they come from. */
export function notesSentence({ excludedInternalCents, otherCurrencies, plan }: Report): string {
  // Each currency is written by itself and never added to another.
  const others = Object.entries(otherCurrencies).map(([currency, cents]) => money(cents, currency));
  const excluded = money(excludedInternalCents, plan.currency);
  // A condition that fails leaves `false` in the list, which joinPresent skips.
  const sentences = [
    excludedInternalCents > 0 &&
      `Excluded as not spend: ${excluded} of own-account moves, FX conversions and owner / shareholder flows.`,
    others.length > 0 && `Not counted (other currencies, no conversion applied): ${others.join(' · ')}.`,
    'Actuals are the categorised ledger — recategorising a line in History updates this view. Expected-to-date follows the monthly split when set, otherwise the annual figure pro-rata by days.',
  ];
  return joinPresent(sentences, ' ');
}

/** The twelve fiscal months, "Jan 2026" and on, whatever periods the report has. */
export function monthLabels({ fiscalYear, startMonth }: Pick<Plan, 'fiscalYear' | 'startMonth'>): string[] {
  // The fiscal year is named after the calendar year in which it starts, and months count from 1:
  // 2026 with start month 4 runs from Apr 2026 to Mar 2027.
  const first = makeDay(fiscalYear, startMonth, 1);
  return range(12).map((index) => shortMonthText(addMonths(first, index)));
}

/**
 * Changes the category's line where it stands, or appends one that starts at 0 without months or
 * note. A field missing from `change` keeps its value, while null clears it, as when a note is
 * removed.
 */
export function withLine(lines: readonly Line[], category: string, change: Partial<Line>): Line[] {
  // The category comes last, so a change cannot rename a line and make a duplicate.
  const changed = (line: Line): Line => ({ ...line, ...change, category });
  if (lines.some((line) => line.category === category)) {
    return lines.map((line) => (line.category === category ? changed(line) : line));
  }
  return [...lines, changed({ category, annualCents: 0, monthlyCents: null, note: null })];
}

/** A seasonal split adds up to the year, so it goes when the year's figure changes. */
export function withAnnual(lines: readonly Line[], category: string, annualCents: number): Line[] {
  const line = lines.find((planned) => planned.category === category);
  // Entering the same figure again keeps the split. From 100,000 to 5 the months would no longer
  // add up, so they become null, as they do for a category that had no line.
  const monthlyCents = line?.annualCents === annualCents ? line.monthlyCents : null;
  return withLine(lines, category, { annualCents, monthlyCents });
}

export function withoutLine(lines: readonly Line[], category: string): Line[] {
  return lines.filter((line) => line.category !== category);
}

/** Nothing is added when the category has a line again. */
export function withLineBack(lines: readonly Line[], line: Line, at: number): Line[] {
  // `at` is an index into the list as it is now, which may have become shorter. Past the end,
  // toSpliced appends.
  return lines.some(({ category }) => category === line.category) ? [...lines] : lines.toSpliced(at, 0, line);
}

/** The suggestions that overwrite nothing. */
export function usableSuggestions(suggestions: readonly Suggestion[], lines: readonly Line[]): Suggestion[] {
  // A line at 0 counts as empty and may be filled. Only a figure above 0 is protected.
  const taken = new Set(lines.filter(({ annualCents }) => annualCents > 0).map(({ category }) => category));
  return suggestions.filter(({ category }) => isBudgetable(category) && !taken.has(category));
}

export function suggestedWords(kept: readonly Suggestion[]): string {
  // The basis is read from the first suggestion and speaks for the whole list.
  const basis = kept[0]?.basis === 'fiscal_prev' ? 'the previous fiscal year' : 'the last 12 months';
  return `Suggested ${plural(kept.length, 'budget line')} from ${basis} (rounded up to the nearest 100) — adjust any figure inline`;
}

function isBudgetable(category: string): boolean {
  return SPENDING_CATEGORIES.some((spending) => spending === category);
}

/**
 * Here a line at 0 does rule its category out, unlike in usableSuggestions, because adding it
 * again would change nothing.
 */
export function categoriesToAdd(lines: readonly Line[]): Category[] {
  return SPENDING_CATEGORIES.filter((category) => !lines.some((line) => line.category === category));
}

/** What the typed months add up to, in words, and in cents once that is the year's figure. An empty month counts 0. */
export function splitState(
  texts: readonly string[],
  annualCents: number,
  currency: string,
): { words: string; months: number[] | null } {
  // A blank text becomes 0 before it is parsed. Null is left for text that was typed but is no
  // amount.
  const months = texts.map((text) => (text.trim() ? typedCents(text) : 0));
  // One bad month stops the sum. The check by `every` also narrows the list to numbers for the
  // lines below.
  if (!months.every((cents) => cents !== null)) return { words: 'A month is no amount of 0 or more', months: null };
  const total = sum(months);
  const words = `Total ${money(total, currency)}`;
  // The match has to be exact. Twelve months of 83.33 make 999.96, which is 4 cents short of
  // 1,000.00, so no months are returned and the split cannot be saved.
  if (total === annualCents) return { words: `${words} ✓`, months };
  return { words: `${words} · ${signedMoney(total - annualCents, currency)} vs annual`, months: null };
}

/**
 * The texts have no grouping commas and read back as the same cents, so a split that nobody has
 * touched still adds up: 8,340 becomes 83.4 and then 8,340 again.
 */
export function startingSplit({ monthlyCents, annualCents }: Pick<Line, 'monthlyCents' | 'annualCents'>): string[] {
  return (monthlyCents ?? evenSplit(annualCents)).map(plainFigure);
}

/**
 * One row for the header, one for each category and one for the total. The header's months come
 * from the report's periods and a row's from its own category, so both need the same months in the
 * same order.
 */
export function budgetCsv({ plan, categories, totals, periods }: Report): string {
  // The order of the fields here has to match `header`. Only the name is quoted, and amounts carry
  // no grouping, as in 1234.56, because a comma inside one would shift the columns after it.
  const line = (
    name: string,
    pace: string,
    figures: Omit<Report['totals'], 'unbudgetedCents' | 'uncategorizedCents'>,
    of: readonly PeriodFigures[],
  ) => [
    quotedCell(name),
    ...[figures.annualCents, figures.actualYtdCents, figures.expectedYtdCents, figures.varianceCents].map(
      plainHundredths,
    ),
    pace,
    plainHundredths(figures.projectedYearCents),
    ...of.map(({ actualCents }) => plainHundredths(actualCents)),
    ...of.map(({ budgetCents }) => plainHundredths(budgetCents)),
  ];
  // All months spent come first, then all months budgeted, as in the rows. These cells are not
  // quoted, so a label must not contain a comma.
  const header = [
    'Category',
    `Budget ${plan.fiscalYear} (${plan.currency})`,
    ...['Spent to date', 'Expected to date', 'Variance', 'Pace', 'Projected year-end'],
    ...periods.map(({ label }) => `${label} spent`),
    ...periods.map(({ label }) => `${label} budget`),
  ];
  const rows = categories.map((each) => line(each.category, PACE_LABEL[each.pace], each, each.periods));
  // The total has no pace, but its empty field is kept so that the projection stays in its column.
  return [header, ...rows, line('TOTAL', '', totals, periods)].map((fields) => fields.join(',')).join('\n');
}
