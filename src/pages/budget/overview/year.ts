/** A yacht's running year at a glance. */
import './overview.css';
import { headlineAmount } from '#pages/kit/amount';
import { banner } from '#pages/kit/banner';
import { linkButton } from '#pages/kit/button';
import { type Content, el } from '#pages/kit/el';
import { stack } from '#pages/kit/layout';
import { WORDS_0250 } from '#shared/budget/words/screen-table';
import { changesAskedBanner } from '../banners';
import { isViewOnly, type YearContext } from '../frame/context';
import { seriesOf, type WindowReports, windowReports } from '../frame/kept-reads';
import { lwPlanCard, lwSeasonLines, lwYearAsOf } from '../owner/overview-notes';
import { figureRow, figureTile } from '../parts/figures';
import { reviewLink } from '../parts/line-row';
import { note } from '../parts/text';
import { showSeason } from '../toolbar';
import { filterWord, isFiltered } from '../words/seasons';
import { bannerParts } from '../words/sentences';
import { awaitingCard } from './cards/awaiting';
import { bucketCards } from './cards/buckets';
import { donutCard } from './cards/donut';
import { linesCard, watchCard } from './cards/lines';
import { monthsCard } from './cards/months';
import { notAddingCard, windowsTable } from './cards/seasons';
import { spendCard } from './cards/spend';
import { YEAR_BY_MONTH } from './cards/year-series';
import { unbudgetedCard } from './summary/lines';
import { stateWords, yearAsOf, yearFigures } from './year-words';

/**
 * Two questions shape the page: whether the whole year or a season is shown, and whether the
 * reader may only view. Those who can edit get the banner about changes asked for, while view-only
 * readers get their own notes and season lines.
 */
export function yearView(ctx: YearContext): Content {
  // Asked for first, since most cards wait for it.
  void seriesOf(ctx, YEAR_BY_MONTH);
  const isWhole = !isFiltered(ctx);
  const isOwners = isViewOnly(ctx);
  // Whatever is left of a figure after its three texts, the lead and bad marks, goes to the tile
  // unchanged.
  const figures = yearFigures(ctx).map(({ label, value, sub, ...marks }) =>
    figureTile(label, headlineAmount(value, { inline: true }), sub, marks),
  );
  // A part that does not apply leaves false or null in its place, which keeps the order of the
  // page readable here. Buckets, watched lines and the spend curve belong to the whole year; the
  // waiting money and the table of windows belong to a season.
  return [
    note(isOwners && isWhole ? lwYearAsOf(ctx) : yearAsOf(ctx)),
    !isOwners && changesAskedBanner(ctx),
    !isWhole && notAddingCard(ctx),
    figureRow(figures),
    !isWhole && awaitingCard(ctx),
    stateBanner(ctx),
    isWhole && bucketCards(ctx),
    el(
      'div',
      { class: 'b2-columns' },
      stack(
        { gap: 4 },
        isWhole && watchCard(ctx),
        isOwners && !isWhole ? lwSeasonLines(ctx) : linesCard(ctx),
        isOwners && isWhole && lwPlanCard(ctx),
      ),
      stack({ gap: 4 }, donutCard(ctx), isWhole && spendCard(ctx), monthsCard(ctx)),
    ),
    unbudgetedCard(ctx.report),
    !isWhole && windowsTable(ctx),
  ];
}

/**
 * Without any counts there is no banner at all, even if the year is projected over its budget; the
 * figures still mark that as bad.
 */
function stateBanner(ctx: YearContext): HTMLElement | null {
  const { totals } = ctx.report;
  const title = bannerParts(totals).join(' · ');
  if (!title) return null;
  const tone = totals.delta_minor > 0 || totals.lines_over > 0 ? 'bad' : 'warn';
  // The whole year offers the link to the review. A season offers the way back to the whole year
  // instead, and adds the year's counts so that the season's are not taken for them.
  if (!isFiltered(ctx)) return banner({ tone, title, text: stateWords(ctx), actions: reviewLink(ctx) });
  return banner({
    tone,
    title: `${title} — in the ${filterWord(ctx)} window`,
    text: [stateWords(ctx), wholeYearCounts(ctx)],
    actions: linkButton(WORDS_0250.seasons.all_wide, () => showSeason(ctx, 'all')),
  });
}

/**
 * Returns an empty element at once and fills it when the window reports arrive, so the banner does
 * not wait for them. If they fail, the element stays empty.
 */
function wholeYearCounts(ctx: YearContext): HTMLElement {
  const line = el('div');
  // Reads the report under "all", not the one in the context, which covers only the chosen season.
  const write = ({ all: { totals } }: WindowReports) => {
    line.textContent = `Over the whole year it is ${totals.lines_over} over · ${totals.over_once_paid} over once paid · ${totals.will_be_over} will be over.`;
  };
  // The cards that wait for the same reports say why they did not come.
  windowReports(ctx).then(write, () => null);
  return line;
}
