/** Where the money goes, by group of lines. */

import { donut, groupBars } from '#pages/charts/budget/donut';
import type { Measure } from '#pages/charts/budget/words';
import { donutCentre, donutRows, donutSummary, type GroupRow } from '#pages/charts/budget/words';
import { chartCard } from '#pages/charts/card';
import { table } from '#pages/charts/kinds/table';
import { seg } from '#pages/charts/switches';
import { share1 } from '#pages/charts/words';
import { el, fill } from '#pages/kit/el';
import { sumBy } from '#shared/collections';
import { capitalize, joinPresent } from '#shared/text';
import { paidInWords } from '../../charter/advance/week-words';
import { hasBegun, isViewOnly, type SeriesQuery, type YearContext } from '../../frame/context';
import { seriesOf, whenRead } from '../../frame/kept-reads';
import { lwDonutWords } from '../../owner/zoom';
import { screenMoney0 } from '../../words/money';
import { filterWord, isFiltered } from '../../words/seasons';
import { YEAR_BY_MONTH } from './year-series';

/**
 * Also the order of the choices in the switch.
 */
const MEASURES: readonly Measure[] = ['budget', 'spent', 'projected'];

/** With `q`, the card shows a zoomed window: the ring alone, without the sorted bars and the year's note. */
export function donutCard(ctx: YearContext, options: { title?: string; q?: SeriesQuery } = {}): HTMLElement {
  // Read once for each drawing of the card. The switch changes it on the context and repaints,
  // which builds the card anew with the other measure.
  const { measure } = ctx;
  const ccy = ctx.ccy();
  // A title given by the caller wins; otherwise a filter puts its own word into the question.
  const title = options.title ?? `Where the ${isFiltered(ctx) ? `${filterWord(ctx)}’s ` : ''}money goes`;
  const chart = chartCard({
    key: `budget2:${ctx.mcId}:donut`,
    title: `${title} · ${ccy}`,
    tools: [measureSwitch(ctx)],
  });
  // The amounts kept apart are those of the whole year, so the note is left out for a zoomed
  // window and under a season filter.
  if (!options.q && !isFiltered(ctx)) chart.setNote(`Kept apart, never in the donut: ${keptApart(ctx)}.`);

  // Sits beneath the chart and stays empty unless the view-only words are written into it below.
  const words = el('div');
  chart.card.append(words);

  // Without `q` this is the same query that the curve and the months ask for.
  whenRead(ctx, chart.body, seriesOf(ctx, options.q ?? YEAR_BY_MONTH), ({ view }) => {
    // A group stays if either its amount or its budget is not zero: one with a budget of 1,000 and
    // nothing spent is still listed, while one with neither is dropped.
    const rows = donutRows(view, measure).filter((row) => row.minor !== 0 || row.budget !== 0);
    // Shared by the ring and the bars, so both show the same rows and a click on either opens the
    // same group.
    const groups = { rows, ccy, onPick: (group: string) => ctx.goTo('group', { group }) };
    // Makes new elements at each call, so it can be run again on any host. For a zoomed window
    // `sorted` is left out of the host and the bars are not drawn.
    const drawChart = (host: HTMLElement) => {
      const [ring, bars] = [el('div'), el('div')];
      const sorted = [el('h4', { class: 'b2-subhead' }, 'The same, sorted · the budget as a tick'), bars];
      fill(host, ring, !options.q && sorted);
      donut(ring, { ...groups, centre: donutCentre(rows, measure, ccy), label: title });
      if (!options.q) groupBars(bars, { ...groups, label: 'The same, sorted' });
    };
    chart.setSummary(donutSummary(rows, measure, ccy, title));
    // The chart and the table are two drawings of the same filtered rows, so they cannot list
    // different groups.
    chart.twin(drawChart, (host) => drawTable(host, rows, measure, ccy));
    // The extra words need a view-only reader, the whole year and a year that has begun.
    if (isViewOnly(ctx) && !isFiltered(ctx) && hasBegun(ctx))
      words.replaceChildren(lwDonutWords(view, ccy, Boolean(options.q)));
  });
  return chart.card;
}

/**
 * The measure is set before the repaint, because the new card reads it from the context; the other
 * order would draw the old choice again.
 */
function measureSwitch(ctx: YearContext): HTMLElement {
  const choices = MEASURES.map((measure) => [measure, capitalize(measure)] as const);
  return seg('Measure', choices, ctx.measure, (measure) => {
    ctx.measure = measure;
    ctx.paint();
  });
}

/**
 * Shares are taken of the listed rows: 3,000 beside 1,000 is measured against 4,000. The divisor
 * is at least 1, so rows that sum to zero cause no division by zero.
 */
function drawTable(host: HTMLElement, rows: readonly GroupRow[], measure: Measure, ccy: string): void {
  const total = sumBy(rows, (row) => row.minor);
  table(
    host,
    [{ label: 'Group' }, { label: capitalize(measure), num: true }, { label: 'Share', num: true }],
    rows.map(({ name, minor }) => [name, screenMoney0(minor, ccy), share1(minor, Math.max(1, total))]),
  );
}

/**
 * The reserve is always named, with zeros if the report has none. The charter advance and the ATM
 * cash are named only when their amount is not zero.
 */
function keptApart({ report, charters }: YearContext): string {
  const { plan, reserve, totals } = report;
  // The default turns an undefined amount, as from a missing reserve, into zero. It does not catch
  // null.
  const money = (minor = 0) => screenMoney0(minor, plan.currency);
  return joinPresent([
    `reserve ${money(reserve?.target_annual_minor)} (${money(reserve?.moved_minor)} moved)`,
    totals.apa.received_minor !== 0 && `APA received ${paidInWords(charters, report, 'received_minor')}`,
    totals.unaccounted_minor !== 0 && `ATM cash ${money(totals.unaccounted_minor)} waiting to be recorded`,
  ]);
}
