/** A line's draft as a dot on the market's band, with last year's outturn as a tick. */

import { el } from '#pages/kit/el';
import { muted } from '#pages/kit/text';
import type { ReportLine } from '#shared/budget/report/records';
import { word0250 } from '#shared/budget/words/screen-formats';
import { usesFuel } from '../../approval/story-tables';
import type { YearContext } from '../../frame/context';
import { rangeBar } from '../range-bar';
import { bandEnds, bandPlace, suggestionOf } from '../words';

/**
 * Draws a line's draft budget as a dot on a bar with the market band and last year's outturn, and
 * the legend that explains the marks. The scale runs 8 percent past the largest of the band's top,
 * the draft and the outturn, so the highest mark stays short of the end: a band up to 100,000 and
 * a draft of 120,000 give a scale of 129,600. A line without a band gets a dash.
 */
const HEADROOM = 1.08;

export function bandBar(ctx: YearContext, line: ReportLine): HTMLElement {
  const { band, outturn } = suggestionOf(ctx, line);
  if (!band) return muted('—');
  const ends = bandEnds(band, ctx.ccy());
  return rangeBar({
    label: `${bandPlace(line.budget_minor, band)}, ${ends}`,
    scale: HEADROOM * Math.max(band.high_minor, line.budget_minor, outturn?.minor ?? 0),
    range: { low: band.low_minor, high: band.high_minor, title: ends },
    tick: outturn?.minor,
    dot: line.budget_minor,
  });
}

export function bandLegend({ fy, report }: YearContext): HTMLElement {
  // The first line that uses fuel lends its head to the legend. With no such line, or one without
  // a head, the plain band label stands alone.
  const fuel = report.lines.find(usesFuel)?.head;
  const key = (mark: string, words: string) => el('span', {}, el('i', { class: `b2-range-${mark}` }), words);
  return el(
    'div',
    { class: 'b2-range-legend' },
    key(
      'band',
      fuel ? `${word0250('suggest.band_label')} (${fuel}: the band from its use)` : word0250('suggest.band_label'),
    ),
    key('dot', `Draft ${fy}`),
    key('tick', `${fy - 1} outturn`),
  );
}
