/** The operating account's balance over the forecast, above a strip of the money that goes out. */

import { paint, s, svgText } from '#pages/charts/elements';
import { polyline } from '#pages/charts/geometry/paths';
import { labelEvery, linear, moneyScale, type Scale } from '#pages/charts/geometry/scales';
import { stepIndex, takeKey } from '#pages/charts/keys';
import { drawPlot, type Plot, pointerIn } from '#pages/charts/kinds/plot';
import { readBy } from '#pages/charts/reading';
import { sized } from '#pages/charts/sizing';
import { COLORS } from '#pages/charts/slots';
import { onPointer, posOf, type TooltipRow } from '#pages/charts/tooltip';
import type { CashAnswer, CashPeriod, CashZoom } from '#shared/cash/forecast';
import { clamp, isPresent } from '#shared/values';
import { dayLong } from '#shared/written-days';
import { money0, money2 } from '#shared/written-money';

/**
 * The legend and the tooltip take their colours from here as well, so a change reaches them
 * together with the drawing.
 */
export const SERIES = {
  withTopUps: 'var(--accent-text)',
  without: COLORS.label,
  floor: 'var(--warn)',
  firm: COLORS.out,
  planned: `color-mix(in srgb, ${COLORS.out} 40%, transparent)`,
};

const MIN_WIDTH = 320;
const HEIGHT = 260;
const STRIP = 46;
/**
 * The strip's bars stand on 242 and are at most 38 high, so they reach up to 204. The bottom
 * margin of 68 ends the plot at 192, which leaves 12 between the two.
 */
const BAR_BASE = HEIGHT - 18;
const TALLEST_BAR = STRIP - 8;
const LABEL_GAP = 54;
const DIAMOND = 6;
const TIP_TOP = 26;

/** `x` places a period by its index, and `level` an amount in minor units. */
type Chart = Plot & { answer: CashAnswer; zoom: CashZoom; band: number; x: Scale; level: Scale };

/**
 * Draws the parts in the order in which they must lie over each other, since SVG paints later
 * elements on top.
 */
export function k7(host: HTMLElement, answer: CashAnswer, zoom: CashZoom): void {
  sized(host, (width) => {
    // A host narrower than 320 still gets a chart of that width, so the bands do not shrink
    // further.
    const chart = emptyChart(host, Math.max(MIN_WIDTH, width), answer, zoom);
    drawMoneyOut(chart);
    drawLabels(chart);
    drawBalances(chart);
    drawFloor(chart);
    drawTopUps(chart);
    // Comes last because its surface has to lie over the lines and bars to receive the pointer.
    readPeriods(chart);
  });
}

function emptyChart(host: HTMLElement, width: number, answer: CashAnswer, zoom: CashZoom): Chart {
  const { periods, opening, floor_minor, currency } = answer;
  // Both balances, the floor and the opening all go into the scale, so that no line is drawn
  // beyond it. A missing floor is dropped.
  const balances = periods.flatMap((period) => [period.balance_minor, period.balance_with_topups_minor]);
  // The scale works in hundredths turned into whole units. `level` below divides by the same 100,
  // and the two must stay alike.
  const amounts = [...balances, floor_minor, opening.minor].filter(isPresent).map((minor) => minor / 100);
  const plot = drawPlot(host, {
    width,
    height: HEIGHT,
    scale: moneyScale(amounts, currency),
    margin: { top: 22, right: 12, bottom: STRIP + 22 },
    name: `Balance by ${zoom}. Left and right arrows read each ${zoom}.`,
    pickable: false,
  });
  // With this role a screen reader hands the arrow keys to the chart instead of using them itself.
  plot.svg.setAttribute('role', 'application');
  const band = (plot.right - plot.left) / periods.length;
  // The half step puts a period in the middle of its band: with `left` at 60 and bands of 100,
  // index 0 lies at 110 and index 1 at 210.
  const x = (index: number) => plot.left + band * (index + 0.5);
  return { ...plot, answer, zoom, band, x, level: (minor) => plot.y(minor / 100) };
}

function drawMoneyOut({ svg, answer: { periods }, band, x }: Chart): void {
  // Firm and planned money share one bar, so the largest sum of the two sets the scale. The 1
  // keeps the scale from having no extent when nothing goes out.
  const largest = Math.max(1, ...periods.map((period) => period.out_firm_minor + period.out_plan_minor));
  const heightOf = linear(0, largest, 0, TALLEST_BAR);
  const width = Math.min(22, band * 0.56);
  for (const [index, period] of periods.entries()) {
    const bar = (base: number, height: number, color: string) => {
      const box = { x: x(index) - width / 2, y: base - height, width, height, rx: 2 };
      // A part without money draws no rectangle.
      if (height > 0) paint(s('rect', { class: 'qzc-bar', ...box }, svg), { color });
    };
    const firm = heightOf(period.out_firm_minor);
    bar(BAR_BASE, firm, SERIES.firm);
    // The planned part stands on top of the firm one. If the largest period has 6000 firm and 2000
    // planned, the parts are 28.5 and 9.5 high, together the full 38.
    bar(BAR_BASE - firm, heightOf(period.out_plan_minor), SERIES.planned);
  }
}

/** Weeks are counted from the forecast's first, as in the page's sentences and its table. */
function axisLabel({ label, starts }: CashPeriod, zoom: CashZoom, index: number): string {
  if (zoom === 'day') return dayLong(starts).slice(0, 6);
  // A month loses what its label has in brackets at the end, so "October (part)" is written as
  // "October".
  return zoom === 'month' ? label.replace(/\s*\(.*\)$/, '') : `Wk ${index + 1}`;
}

function drawLabels({ svg, answer: { periods }, zoom, left, right, x }: Chart): void {
  const every = labelEvery(periods.length, right - left, LABEL_GAP);
  for (const [index, period] of periods.entries()) {
    // Skips labels where the bands are too narrow for them: when `every` is 3, the periods at
    // indexes 0, 3 and 6 are labelled.
    if (index % every === 0) svgText(svg, x(index), HEIGHT - 5, axisLabel(period, zoom, index), 'qzc-ax', 'middle');
  }
}

function drawFloor({ svg, answer: { floor_minor, currency }, left, right, level }: Chart): void {
  if (floor_minor === null) return;
  const y = level(floor_minor);
  const group = paint(s('g', {}, svg), { color: SERIES.floor });
  s('line', { class: 'qzc-line qzc-dash', x1: left, x2: right, y1: y, y2: y }, group);
  // Below its line: the top-ups write their amounts above it.
  svgText(group, right, y + 13, `Floor ${money0(floor_minor, currency)}`, 'cf-chart-words', 'end');
}

function drawBalances({ svg, answer: { periods, opening, floor_minor }, left, bottom, x, level }: Chart): void {
  // Both lines start from the opening balance at the left edge, half a band before the first
  // period's point.
  const through = (balanceOf: (period: CashPeriod) => number) => [
    { x: left, y: level(opening.minor) },
    ...periods.map((period, index) => ({ x: x(index), y: level(balanceOf(period)) })),
  ];
  const path = (name: string, d: string, color: string) => paint(s('path', { class: name, d }, svg), { color });
  const withTopUps = polyline(through((period) => period.balance_with_topups_minor));
  // SVG's y grows downwards, so the smaller value is the higher place: the area closes at the zero
  // line, or at the plot's bottom when zero lies below it.
  path('qzc-area', `${withTopUps}V${Math.min(level(0), bottom)}H${left}Z`, SERIES.withTopUps);
  path('qzc-line', polyline(through((period) => period.balance_minor)), SERIES.without);
  path('qzc-line qzc-emphasis', withTopUps, SERIES.withTopUps);
  for (const [index, { balance_minor }] of periods.entries()) {
    // The dots mark the balance without top-ups, even where the top-ups lift the other line above
    // the floor. A balance exactly on the floor gets none.
    if (floor_minor === null || balance_minor >= floor_minor) continue;
    s('circle', { class: 'cf-below', cx: x(index), cy: level(balance_minor), r: 3 }, svg);
  }
}

function drawTopUps({ svg, answer: { periods, topups, currency }, x, level }: Chart): void {
  const group = paint(s('g', {}, svg), { color: SERIES.withTopUps });
  for (const [index, { starts, ends, balance_with_topups_minor }] of periods.entries()) {
    // Both ends count, so a top-up due on a period's last day belongs to that period. One due
    // outside all the periods is not drawn.
    const due = topups.filter(({ due_on }) => starts <= due_on && due_on <= ends);
    const [cx, cy] = [x(index), level(balance_with_topups_minor)];
    const corners = `${cx},${cy - DIAMOND} ${cx + DIAMOND},${cy} ${cx},${cy + DIAMOND} ${cx - DIAMOND},${cy}`;
    if (due.length === 0) continue;
    // The top-ups of one period share their place, where separate labels would be written over each other.
    const amounts = due.map(({ amount_minor }) => `+${money0(amount_minor, currency)}`).join(' ');
    s('polygon', { class: 'qzc-dot', points: corners }, group);
    // The amounts go above the diamond, but no higher than 12, so that a balance near the top does
    // not push them out of the drawing.
    svgText(group, cx, Math.max(12, cy - 10), amounts, 'cf-chart-words', 'middle');
  }
}

function tipHead({ isoWeek, label, starts, ends }: CashPeriod, zoom: CashZoom, index: number): string {
  if (zoom === 'week') return `Week ${index + 1} · ${isoWeek ?? label} · ${dayLong(starts)} – ${dayLong(ends)}`;
  return zoom === 'day' ? dayLong(starts) : label;
}

/**
 * The top-up row appears just for a period that has one, while the other four rows are always
 * there.
 */
function tipRows(period: CashPeriod, currency: string): TooltipRow[] {
  const exact = (minor: number) => money2(minor, currency);
  const topUp = { value: `+${exact(period.topup_in_minor)}`, label: 'Top-up in, on its due date' };
  return [
    { value: exact(period.balance_with_topups_minor), label: 'Balance with the top-ups', color: SERIES.withTopUps },
    { value: exact(period.balance_minor), label: 'Without top-ups', color: SERIES.without },
    ...(period.topup_in_minor > 0 ? [{ ...topUp, color: SERIES.withTopUps }] : []),
    { value: exact(period.out_firm_minor), label: 'Out, firm', color: SERIES.firm, bar: true },
    { value: exact(period.out_plan_minor), label: 'Out, planned', color: SERIES.planned, bar: true },
  ];
}

/**
 * Pointer and keys share one `current` index and one way to show it, so the arrows go on from
 * where the pointer was.
 */
function readPeriods(chart: Chart): void {
  const { svg, card, tip, answer, zoom, left, right, top, band, x } = chart;
  const last = answer.periods.length - 1;
  const cross = s('line', { class: 'qzc-crosshair', y1: top, y2: BAR_BASE, visibility: 'hidden' }, svg);
  const surface = s('rect', { class: 'qzc-surface', x: left, y: 0, width: right - left, height: HEIGHT }, svg);
  // -1 means that no period is being read.
  let current = -1;

  function show(index: number): void {
    // Pointer moves within one band end here, without building the tooltip again.
    if (index === current) return;
    current = index;
    // -1 finds no period, and that is how leaving, blur and Escape hide both the line and the
    // tooltip.
    const period = answer.periods[index];
    cross.setAttribute('visibility', period ? 'visible' : 'hidden');
    if (!period) {
      tip.hide();
      return;
    }
    // The line has to move first, because the tooltip takes its place from where the line then
    // stands.
    for (const end of ['x1', 'x2']) cross.setAttribute(end, String(x(index)));
    tip.show(posOf(card, cross).x, TIP_TOP, tipHead(period, zoom, index), tipRows(period, answer.currency));
  }

  // Gives the index to show next, -1 to stop reading, or null for a key that the chart does not
  // use. With nothing shown, the right arrow starts at the first period and the left one at the
  // last, and Escape gives null.
  function indexAfter(key: string): number | null {
    if (current >= 0) return key === 'Escape' ? -1 : stepIndex(key, current, last + 1);
    if (key === 'ArrowRight' || key === 'Home') return 0;
    return key === 'ArrowLeft' || key === 'End' ? last : null;
  }

  onPointer(surface, (event) => {
    // At the very right edge the division gives one index too many: with 7 bands of 100, a pointer
    // 700 from the left gives 7, which the clamp brings back to 6.
    show(clamp(Math.floor((pointerIn(chart, event).x - left) / band), 0, last));
  });
  surface.addEventListener('pointerleave', () => show(-1));
  // Passed as a function, since `current` changes after this call.
  readBy(svg, { place: () => current, readAt: show });
  svg.addEventListener('blur', () => show(-1));
  svg.addEventListener('keydown', (event) => {
    const next = indexAfter(event.key);
    // Leaves before takeKey, so a key without a meaning here is not taken.
    if (next === null) return;
    takeKey(event);
    show(next);
  });
}
