/** The Grid tab: how each month, or each day of this one, went against its plan. */
import './grid.css';
import { seg } from '#pages/charts/switches';
import { button, linkButton } from '#pages/kit/button';
import { card } from '#pages/kit/card';
import type { Child } from '#pages/kit/el';
import { row, toolbar } from '#pages/kit/layout';
import { strong } from '#pages/kit/text';
import { WORDS_0250 } from '#shared/budget/words/screen-table';
import { type Head, isViewOnly, type YearContext } from '../../frame/context';
import { note } from '../../parts/text';
import { showSeason } from '../../toolbar';
import { yearSoFar } from '../../words/days';
import { mx } from '../../words/money';
import { seasonChoices } from '../../words/seasons';
import { dayGrid } from './day-grid';
import { monthGrid, monthSelection } from './month-grid';

/**
 * Pairs the stored mode with its label. `Mode` is derived from the first entries, so a pair added
 * here also widens the type.
 */
const MODES = [
  ['month', 'Line × month'],
  ['day', 'Day × week'],
] as const;

type Mode = (typeof MODES)[number][0];

/**
 * The mode lives in `ctx.ui` and falls back to months until a choice is stored.
 */
function modeOf({ ui }: YearContext): Mode {
  return ui['grid.mode'] ?? 'month';
}

/**
 * Stores before painting, because the paint reads the mode again through `modeOf`.
 */
function setMode(ctx: YearContext, mode: Mode): void {
  ctx.ui['grid.mode'] = mode;
  ctx.paint();
}

/**
 * Clears the selected cell first: its line and column belong to the old year and would point at
 * the wrong month or at no line. The season's loading is not waited for.
 */
function setSeason(ctx: YearContext, season: string): void {
  monthSelection(ctx).cell = null;
  void showSeason(ctx, season);
}

/**
 * The back button appears in day mode only; in month mode the spread of `false` adds nothing.
 */
export function gridHead(ctx: YearContext): Head {
  const back = button('‹ Grid', { onClick: () => setMode(ctx, 'month') });
  return { title: 'Grid', ...(modeOf(ctx) === 'day' && { actions: back }) };
}

/**
 * Seasons can be switched only by month, since the day grid shows the month of the as-of day.
 */
export function gridView(ctx: YearContext): Child[] {
  const byMonth = modeOf(ctx) === 'month';
  const seasons = byMonth ? seasonChoices(ctx) : [];
  return [
    toolbar(
      seg('Grid', MODES, modeOf(ctx), (mode) => setMode(ctx, mode)),
      seasons.length > 0 && seg(WORDS_0250.seasons.label, seasons, ctx.season, (season) => setSeason(ctx, season)),
    ),
    ...(byMonth ? monthGrid(ctx) : dayGrid(ctx)),
    atmCard(ctx, byMonth && !isViewOnly(ctx)),
  ];
}

/**
 * Gives no card when no cash is open. The two actions have separate conditions: recording depends
 * on `readOnly`, the Banking link on the caller, which grants it by month and not to a view-only
 * reader.
 */
function atmCard(ctx: YearContext, withBanking: boolean): Child {
  const { totals, plan } = ctx.report;
  if (totals.unaccounted_minor <= 0) return null;
  const openBanking = () => ctx.toLedger({ category: 'Cash & ATM', direction: 'out', ...yearSoFar(plan) });
  return card(
    { title: 'Not on a line yet' },
    strong(`${mx(totals.unaccounted_minor, ctx.ccy())} ATM cash waits to be recorded`),
    note('It is shown apart and is in no cell until it is recorded on a line.'),
    row(
      { gap: 3 },
      !ctx.readOnly && button('Record it on the Overview', { onClick: () => ctx.goTo('overview', { win: null }) }),
      withBanking && linkButton('Open in Banking', openBanking),
    ),
  );
}
