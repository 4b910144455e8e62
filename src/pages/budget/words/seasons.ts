/** A plan's seasons, and the words of the filter that narrows the screen to them. */
import type { Season } from '#shared/budget/plan/records';
import { seasonMask, seasonsOf } from '#shared/budget/plan/seasons';
import { md } from '#shared/budget/words/formats';
import { WORDS_0250 } from '#shared/budget/words/screen-table';
import { range } from '#shared/collections';
import { pad2 } from '#shared/days';
import { joinWords } from '#shared/text';
import type { BudgetContext } from '../frame/context';
import { fiscalMonth, monthSpan } from './days';

type Seasoned = Pick<BudgetContext, 'report' | 'detail' | 'season'>;

const { seasons: WORDS } = WORDS_0250;

export function isFiltered({ season }: Pick<BudgetContext, 'season'>): boolean {
  return season !== 'all';
}

/** What the filter keeps, within a sentence. */
export function filterWord({ season }: Pick<BudgetContext, 'season'>): 'season' | 'off-season' {
  return season === 'off' ? 'off-season' : 'season';
}

export function seasonList({ detail, report }: Omit<Seasoned, 'season'>): Season[] {
  return seasonsOf(detail?.plan.body ?? { season: report?.plan.season_window, profile: report?.plan.profile });
}

/** The seasons that a token names: "season" names them all. */
export function seasonsNamed(ctx: Seasoned, token = ctx.season): Season[] {
  return seasonList(ctx).filter(({ key }) => token === 'season' || token === `season:${key}`);
}

/** Whether the filter names seasons that were taken out of the plan, here or on another Mac. */
export function isFilterGone(ctx: Seasoned): boolean {
  if (!ctx.report || !isFiltered(ctx)) return false;
  return (ctx.season === 'off' ? seasonList(ctx) : seasonsNamed(ctx)).length === 0;
}

/** The filter's tokens with their words; none for a plan without seasons. */
export function seasonChoices(ctx: Omit<Seasoned, 'season'>): [token: string, words: string][] {
  const seasons = seasonList(ctx);
  if (seasons.length === 0) return [];
  const each = seasons.map(({ key, label }): [string, string] =>
    seasons.length > 1 ? [`season:${key}`, label] : ['season', WORDS.season],
  );
  return [['all', WORDS.all], ...each, ['off', WORDS.off]];
}

export function seasonLabel(ctx: Seasoned, token = ctx.season): string {
  if (token === 'off') return WORDS.off;
  return joinWords(seasonsNamed(ctx, token).map(({ label }) => label)) || WORDS.season;
}

/** "1 May – 30 Sep" */
export function seasonSpans(seasons: readonly Season[]): string {
  return joinWords(seasons.map(({ from, to }) => `${md(from)} – ${md(to)}`));
}

/** The calendar months that the report's figures keep, in the plan's order. */
function keptMonths(ctx: Omit<Seasoned, 'season'>, token: string): number[] {
  if (!ctx.report) return [];
  const { fiscal_year, start_month } = ctx.report.plan;
  const isKept = seasonMask({ fiscal_year, start_month, seasons: seasonList(ctx) }, token);
  return range(12).flatMap((index) => (isKept[index] ? fiscalMonth(start_month, index) : []));
}

/** How many months the filter keeps. */
export function seasonMonths(ctx: Seasoned): number {
  return keptMonths(ctx, ctx.season).length;
}

/** "Jan – May, Oct – Dec": the months outside every season, in the plan's order. */
export function offWindowWords(ctx: Omit<Seasoned, 'season'>): string {
  const runs: number[][] = [];
  for (const month of keptMonths(ctx, 'off')) {
    const run = runs.at(-1);
    if (run?.at(-1) === month - 1) run.push(month);
    else runs.push([month]);
  }
  return runs.map((run) => monthSpan(run.map((month) => `0000-${pad2(month)}`))).join(', ');
}

/** The months that the filter keeps. */
export function monthsWords(ctx: Seasoned): string {
  return ctx.season === 'off' ? offWindowWords(ctx).replace(', ', ' and ') : seasonSpans(seasonsNamed(ctx));
}
