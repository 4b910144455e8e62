/** The overview of a window smaller than the year: a half, a quarter, a month, a week or a period. */
import './zoom.css';
import { ribbon } from '#pages/charts/budget/ribbon';
import { stack } from '#pages/charts/budget/stacked-bars';
import { bandColor, bucketHead, stackLegend, stackSummary, windowTotals } from '#pages/charts/budget/words';
import { type ChartCard, chartCard, type LegendItem } from '#pages/charts/card';
import { table } from '#pages/charts/kinds/table';
import { stopSizing } from '#pages/charts/sizing';
import { COLORS, slotColor } from '#pages/charts/slots';
import { UNIT_WORDS } from '#pages/charts/window-words';
import { shiftWindow, type TimeWindow } from '#pages/charts/windows';
import { type Child, el, fill } from '#pages/kit/el';
import { say0250, seriesWord, span0250 } from '#shared/budget/words/screen-formats';
import { capitalize } from '#shared/text';
import { shortMonthName } from '#shared/written-days';
import { type DayRow, isViewOnly, type YearContext } from '../../frame/context';
import { seriesOf, whenKnown, whenRead } from '../../frame/kept-reads';
import { openBand, windowNow, zoomTo } from '../../frame/windows';
import { spentTitle } from '../../lines/rows';
import { lwZoomMore } from '../../owner/zoom';
import { lwTileWords, lwZoomAsOf, type TileWords } from '../../owner/zoom-words';
import { bigMoney, figureRow, figureTile } from '../../parts/figures';
import { note } from '../../parts/text';
import { asOfTime } from '../../words/days';
import { mx, screenMoney0 } from '../../words/money';
import { donutCard } from '../cards/donut';
import { SPENT_VERBS } from '../year-words';
import { nowCard, tableCards } from './cards';
import { periodCards } from './charter';
import { awaitingTile, dayView } from './day';
import { isAwaiting, type Zoom } from './model';
import { barCells } from './table';
import { figureColumns } from './table/parts';
import { goUp, handFocusOver, inYear, takeFocusOver, windowName } from './window';
import { committedSub, forecastSub, paidSub, planSub, projectedSub, zoomNote } from './words';

export function zoomView(ctx: YearContext): Child[] {
  // What is new draws a day's page again, and the keyboard goes on there.
  if (ctx.page.querySelector('.b2-zoom:focus')) handFocusOver(ctx);
  const window = windowNow(ctx);
  if (window.kind === 'day') return dayView(ctx, window);
  const unit = ctx.unit ?? window.unit;
  const span = { from: inYear(ctx, window.from), to: window.to, unit };
  const isPeriod = window.kind === 'period';
  const isOwners = isViewOnly(ctx) && !isPeriod;
  const body = el('div', { class: 'b2-zoom' }, isPeriod && periodCards(ctx, window));
  const donutTitle = `Where ${windowName(window)}’s money goes`;

  whenRead(ctx, body, seriesOf(ctx, { ...span, by: ctx.by, days: true }), ({ view, days = null }) => {
    const spent = spentTitle(ctx.report.plan.basis);
    const read = { today: ctx.st.today, asOfTime: asOfTime(ctx), ccy: ctx.ccy() };
    const zoom: Zoom = { window, unit, view, days, spent, ...read };
    const bars = barsCard(ctx, zoom);
    fill(
      body,
      tiles(zoom, isOwners ? lwTileWords(zoom) : {}),
      isPeriod && periodCards(ctx, window),
      bars.card,
      nowCard(ctx, zoom),
      window.kind === 'quarter' && donutCard(ctx, { title: donutTitle, q: { ...span, by: 'group' } }),
      tableCards(ctx, zoom),
      isOwners && lwZoomMore(ctx, zoom, bars.setNote),
    );
  });
  return [
    isOwners && note(lwZoomAsOf(ctx, window, unit)),
    isPeriod && note(say0250('heading.window_from_band', { name: window.name || 'period', days: window.days })),
    window.kind === 'half' && otherHalf(ctx, window),
    body,
  ];
}

function otherHalf(ctx: YearContext, half: TimeWindow): HTMLElement {
  const { n, from, to } = shiftWindow(half, half.n === 1 ? 1 : -1, ctx.report.plan);
  const [line, ccy] = [note(), ctx.ccy()];
  whenKnown(
    seriesOf(ctx, { from, to, unit: 'month', by: 'total' }),
    ({ view }) => {
      const { plan, paid } = windowTotals(view);
      fill(
        line,
        `H${n} ${shortMonthName(from)}–${shortMonthName(to)}: budget ${screenMoney0(plan, ccy)} · ${SPENT_VERBS[ctx.report.plan.basis]} ${mx(paid ?? 0, ccy)}`,
      );
    },
    () => line.remove(),
  );
  return line;
}

function awaitingRows({ window, days }: Zoom): DayRow[] {
  return (window.kind === 'month' && days?.filter(isAwaiting)) || [];
}

function tiles(zoom: Zoom, words: TileWords): HTMLElement {
  const { window, view, ccy } = zoom;
  const { kind } = window;
  const { plan, paid, committed, forecast, projected } = windowTotals(view);
  const name = kind === 'period' ? `${window.days} days` : windowName(window);
  const planCents = plan % 100 !== 0 || kind === 'half' || kind === 'week';
  const committedCents = committed % 100 !== 0 || committed === 0 || kind === 'half';
  return figureRow([
    figureTile(`${seriesWord('plan')} · ${name}`, bigMoney(plan, ccy, planCents), planSub(zoom)),
    figureTile(
      zoom.spent,
      paid === null ? seriesWord('not_known') : bigMoney(paid, ccy, true),
      words.paid ?? paidSub(zoom),
      {
        ghost: paid === null,
      },
    ),
    figureTile(
      seriesWord('committed'),
      bigMoney(committed, ccy, committedCents),
      words.committed ?? committedSub(zoom),
    ),
    kind !== 'period' &&
      kind !== 'month' &&
      figureTile(seriesWord('still_to_come'), bigMoney(forecast, ccy, true), forecastSub(zoom)),
    figureTile(
      `${seriesWord('projected')} · ${name}`,
      bigMoney(projected, ccy, true),
      words.projected ?? projectedSub(zoom),
    ),
    awaitingTile(awaitingRows(zoom), ccy),
  ]);
}

function bandsShown({ unit, view }: Zoom) {
  return unit === 'day' ? view.bands.filter(({ status }) => status !== 'cancelled') : [];
}

function legendOf(zoom: Zoom): LegendItem[] {
  const legend: LegendItem[] = stackLegend(zoom.spent).map((entry) => ({
    ...entry,
    color: entry.kind === 'tick' ? COLORS.ink : slotColor('total'),
  }));
  if (awaitingRows(zoom).length > 0)
    legend.push({ label: 'Waiting for approval · apart', color: 'var(--warn)', kind: 'bar' });
  if (bandsShown(zoom).some(({ kind }) => kind === 'charter'))
    legend.push({ label: 'Charter', color: bandColor('charter'), kind: 'bar' });
  return legend;
}

function barsCard(ctx: YearContext, zoom: Zoom): ChartCard {
  const { window, unit, view, ccy, spent } = zoom;
  const name = windowName(window);
  const titled = window.kind === 'period' ? `${name} · ${span0250(window.from, window.to)}` : name;
  const title = `${say0250('bars.chart_title', { window: titled, unit: UNIT_WORDS[unit].toLowerCase() })} · ${ccy}`;
  const chart = chartCard({ key: `${ctx.mcId}:zoom`, title });
  chart.setLegend(legendOf(zoom));
  chart.setSummary(stackSummary(view, ccy, name, spent));
  chart.setNote(zoomNote(zoom));
  const columns = [{ label: capitalize(unit) }, ...figureColumns(zoom).map((label) => ({ label, num: true }))];
  const rows = view.buckets.map((bucket, index) => [bucketHead(bucket).head, ...barCells(zoom, index)]);
  chart.twin(
    (host) => drawBars(ctx, zoom, host),
    (host) => table(host, columns, rows, title),
  );
  return chart;
}

function drawBars(ctx: YearContext, zoom: Zoom, host: HTMLElement): void {
  const { window, unit, view, today, ccy, spent } = zoom;
  const [bars, strip] = [el('div'), el('div')];
  const bands = bandsShown(zoom);
  stopSizing(host);
  fill(host, bars, bands.length > 0 && strip);
  stack(bars, {
    view,
    ccy,
    today,
    spent,
    mode: ctx.by === 'total' || unit === 'day' ? 'total' : 'series',
    label: windowName(window),
    selected: view.buckets.findIndex(({ when }) => when === 'now'),
    onPick(index) {
      handFocusOver(ctx);
      zoomTo(ctx, view, index);
    },
    onUp: () => goUp(ctx),
  });
  takeFocusOver(ctx, bars);
  if (bands.length === 0) return;
  const { from, to } = view.window;
  const inset = { left: 48, right: 14 };
  ribbon(strip, { from, to, bands, inset, label: 'What she was doing', onPick: (band) => openBand(ctx, band) });
}
