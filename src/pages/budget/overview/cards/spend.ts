/** Spend through the year as a curve, over a strip of what the yacht was doing. */

import { cumulative, cumulativeModel, cumulativeSummary } from '#pages/charts/budget/cumulative';
import { bandLegend, ribbon, seasonStretches } from '#pages/charts/budget/ribbon';
import { colorOf, kindName } from '#pages/charts/budget/words';
import { chartCard, type LegendItem } from '#pages/charts/card';
import type { Band } from '#pages/charts/geometry/budget';
import { COLORS } from '#pages/charts/slots';
import { el, fill } from '#pages/kit/el';
import { stack } from '#pages/kit/layout';
import { unique } from '#shared/collections';
import { isViewOnly, type YearContext } from '../../frame/context';
import { seriesOf, whenRead } from '../../frame/kept-reads';
import { openBand, zoomTo } from '../../frame/windows';
import { spentTitle } from '../../lines/rows';
import { standingWords } from '../year-words';
import { YEAR_BY_MONTH } from './year-series';

/**
 * Used for both the card's heading and the spoken summary, so the two agree.
 */
const TITLE = 'Spend through the year';

/**
 * Spent and projected share the total's colour and differ only by the dash; the plan has the
 * reference colour.
 */
function legendWith(spent: string): LegendItem[] {
  return [
    { label: spent, color: colorOf('total') },
    { label: 'Plan, by month', color: COLORS.ref, kind: 'dash' },
    { label: 'Projected', color: colorOf('total'), kind: 'dash' },
  ];
}

/**
 * The card is returned at once, and its legend, summary, note and drawings all arrive with the
 * series. It offers no table button.
 */
export function spendCard(ctx: YearContext): HTMLElement {
  const { report } = ctx;
  const ccy = ctx.ccy();
  const spent = spentTitle(report.plan.basis);
  const chart = chartCard({ key: `budget2:${ctx.mcId}:cum`, title: `${TITLE} · ${ccy}`, tableButton: false });
  // Given to the summary's model and to the curve alike, so the words and the drawing use the same
  // day and the same plan to date.
  const present = { today: ctx.st.today, planToDateMinor: report.totals.plan_to_date_minor };

  whenRead(ctx, chart.body, seriesOf(ctx, YEAR_BY_MONTH), ({ view }) => {
    const { from, to } = view.window;
    const [curve, strip] = [el('div'), el('div')];
    // Shared through the context and replaced at each read. It is set before the ribbon exists, so
    // the bands are in place by the time one can be clicked.
    ctx.ui.bands = view.bands;
    chart.setLegend(legendWith(spent));
    chart.setSummary(cumulativeSummary(cumulativeModel(view, present), ccy, TITLE, spent));
    chart.setNote(standingWords(report, isViewOnly(ctx)));
    // Replaces the body's content with fresh hosts in the order they are seen: the curve, the
    // strip and its legend. The two drawings below then fill them.
    fill(chart.body, stack({ gap: 2 }, curve, strip, legendOf(view.bands)));
    cumulative(curve, view, {
      ...present,
      ccy,
      label: `${spent} through the year`,
      spent,
      onPick: (index) => zoomTo(ctx, view, index),
    });
    // Covers the same window as the curve above it, with the seasons cut to that window too.
    ribbon(strip, {
      from,
      to,
      bands: view.bands,
      seasons: seasonStretches(view.seasons, from, to),
      inset: { left: 48, right: 14 },
      label: 'What she was doing',
      // A click on the strip opens the band itself, while one on the curve zooms to a month.
      onPick: (band) => openBand(ctx, band),
    });
  });
  return chart.card;
}

/**
 * One legend entry a kind, however many bands have it. A kind whose bands are all cancelled gets
 * none.
 */
function legendOf(bands: readonly Band[]): HTMLElement {
  const kinds = unique(bands.filter((band) => band.status !== 'cancelled').map((band) => band.kind));
  return bandLegend(kinds.map((kind) => [kind, kindName(kind)]));
}
