/** What the yacht was doing over a window of days, with her seasons behind it. */
import './ribbon.css';
import { nextId, s, svgText } from '#pages/charts/elements';
import { type Band, type PlacedBand, ribbonPlace } from '#pages/charts/geometry/budget';
import { isPickKey, takeKey } from '#pages/charts/keys';
import { readBy } from '#pages/charts/reading';
import { sized } from '#pages/charts/sizing';
import { cardOf, onPointer, posIn, posOf, tooltip } from '#pages/charts/tooltip';
import { el, flag } from '#pages/kit/el';
import type { Season } from '#shared/budget/plan/records';
import { map0250, say0250, span0250 } from '#shared/budget/words/screen-formats';
import { WORDS_0250 } from '#shared/budget/words/screen-table';
import { range, unique } from '#shared/collections';
import { addDays, addMonths, dayParts, daysBetween, endOfMonth, isDay, startOfMonth } from '#shared/days';
import { collapseSpaces } from '#shared/text';
import { clamp } from '#shared/values';
import { shortMonthName } from '#shared/written-days';
import { bandColor, kindLane, kindName, seasonWords } from './words';

/**
 * Both ends count as days of the window: one from 1 to 10 July has ten. With no `mode` the ribbon
 * is a strip, since only `'lanes'` turns the lanes on.
 */
interface RibbonInput {
  from: string;
  to: string;
  bands: readonly Band[];
  /** With whole dates, as `seasonStretches` gives them. */
  seasons?: readonly Season[];
  /** A strip lays every band on one line. */
  mode?: 'strip' | 'lanes';
  /**
   * True when left out, yet it matters only with lanes: a strip draws no months and keeps no room
   * for them.
   */
  months?: boolean;
  inset?: { left?: number; right?: number };
  label: string;
  onPick?(band: Band): void;
}

/** The drawing, and where days and lanes lie in it. */
interface Layout {
  svg: SVGSVGElement;
  hasLanes: boolean;
  top: number;
  height: number;
  /** Where a day starts. */
  x(day: string): number;
  /**
   * A strip ignores the number, so each lane has the same middle there.
   */
  laneMiddle(lane: number): number;
}

/**
 * A narrower host still gets a drawing this wide, so that beside the label column of 104 some 136
 * are left for the days, less any insets.
 */
const MIN_WIDTH = 240;
const LABEL_COLUMN = 104;
/**
 * An estimate: words are cut by their count of letters and not measured, so this has to fit the
 * font size.
 */
const LETTER_WIDTH = 6;
const HATCHED_KINDS = ['yard', 'laid_up'];

/** "Charter Marlowe · 3–10 Jul · confirmed" */
export function bandWords({ kind, name, from, to, status }: Band): string {
  // A kind or status without a wording is shown as it stands. With no status the words would end
  // in " · ", which is cut off; the cut looks for the last space, so it comes before the spaces
  // are collapsed.
  const words = say0250('seasons.band', {
    kind: map0250('seasons.kinds')[kind] ?? kind,
    name: name ?? '',
    span: span0250(from, to),
    status: status ? (map0250('seasons.statuses')[status] ?? status) : '',
  });
  return collapseSpaces(words.replace(/ · $/, ''));
}

/** Every occurrence of the yearly windows that touches those days, with whole dates. One may wrap over the new year. */
export function seasonStretches(seasons: readonly Season[], from: string, to: string): Season[] {
  // Starts a year early, because a season that wraps over the new year may still be running. For
  // days from 10 January 2026, a season of 12-15 to 01-31 is found through 2025, as 2025-12-15 to
  // 2026-01-31.
  const firstYear = dayParts(from).year - 1;
  const years = range(dayParts(to).year - firstYear + 1).map((index) => firstYear + index);
  return seasons.flatMap((season) =>
    years.flatMap((year) => {
      // Month and day compare as text in calendar order, so a `from` that is later than `to` means
      // that the season ends in the next year.
      const [start, end] = [`${year}-${season.from}`, `${season.from > season.to ? year + 1 : year}-${season.to}`];
      // 29 February is a season's day in every year.
      const first = isDay(start) ? start : addDays(endOfMonth(start), 1);
      // In 2026 a start of 02-29 becomes 1 March and an end of 02-29 becomes 28 February.
      const last = isDay(end) ? end : endOfMonth(end);
      // Both ends are inclusive: a season whose last day is `from` still touches the window.
      return first <= to && last >= from ? [{ ...season, from: first, to: last }] : [];
    }),
  );
}

/**
 * Takes the years off again, so 2026-12-15 becomes 12-15. Stretches of one season in two years
 * then read alike, and `drawRibbon` speaks them once.
 */
function stretchWords(season: Season): string {
  return seasonWords({ ...season, from: season.from.slice(5), to: season.to.slice(5) });
}

/** What the colours of the bands mean. The key "planned" stands for a charter that is only planned. */
export function bandLegend(entries: readonly (readonly [kind: string, words: string])[]): HTMLElement {
  const key = (kind: string) => {
    const color = bandColor(kind === 'planned' ? 'charter' : kind);
    return el('i', { class: 'b2-band-key', style: `color: ${color}`, 'data-planned': flag(kind === 'planned') });
  };
  return el(
    'div',
    { class: 'qzc-legend' },
    entries.map(([kind, words]) => el('span', {}, key(kind), words)),
  );
}

/**
 * Each drawing is built from `input` alone and replaces the one before it, so the band reached
 * with the keys is not carried over to a new width.
 */
export function ribbon(host: HTMLElement, input: RibbonInput): void {
  sized(host, (width) => drawRibbon(host, Math.max(MIN_WIDTH, width), input));
}

/**
 * At a width of 600 with months, three lanes and no inset, the days start at 104 and have 496 to
 * share, and the height is 22 + 3 × 34 + 4 = 128.
 */
function layoutOf(width: number, lanes: number, { from, to, mode, months = true, inset }: RibbonInput): Layout {
  const hasLanes = mode === 'lanes';
  const left = (inset?.left ?? 0) + (hasLanes ? LABEL_COLUMN : 0);
  const length = width - (inset?.right ?? 0) - left;
  const top = hasLanes && months ? 22 : 2;
  const laneHeight = hasLanes ? 34 : 16;
  const height = top + (hasLanes ? lanes : 1) * laneHeight + 4;
  const days = daysBetween(from, to) + 1;
  return {
    svg: s('svg', { class: 'qzc-svg b2-ribbon', viewBox: `0 0 ${width} ${height}`, width, height, role: 'img' }),
    hasLanes,
    top,
    height,
    // The clamp puts days before the window on its left edge and later ones on its right, which
    // cuts off whatever overruns it. In ten days over 496, the sixth day starts at 104 + 0.5 × 496
    // = 352.
    x: (day) => left + clamp(daysBetween(from, day) / days, 0, 1) * length,
    laneMiddle: (lane) => top + ((hasLanes ? lane : 0) + 0.5) * laneHeight,
  };
}

/**
 * Measures to the start of the day after `to`, as the last day counts in full; otherwise a single
 * day would have no width.
 */
function stretchOf({ x }: Layout, { from, to }: { from: string; to: string }): { x: number; width: number } {
  return { x: x(from), width: x(addDays(to, 1)) - x(from) };
}

function drawRibbon(host: HTMLElement, width: number, input: RibbonInput): void {
  const { from, to, label, months = true, inset } = input;
  const bands = ribbonPlace(input.bands, from, to);
  const seasons = (input.seasons ?? []).filter((season) => season.from <= to && season.to >= from);
  const kinds = unique(bands.map(({ kind }) => kind));
  // The season's lane has to come first: `drawSeason` draws in lane 0, and `firstLane` below
  // counts on it.
  const lanes = [...(seasons.length > 0 ? [WORDS_0250.charts.ribbon.season] : []), ...kinds.map(kindLane)];
  const layout = layoutOf(width, lanes.length, input);
  const { svg, hasLanes, height } = layout;

  // Shades go in before all else, because SVG paints later elements over earlier ones.
  for (const season of seasons) {
    const { x, width: length } = stretchOf(layout, season);
    s('rect', { class: 'b2-ribbon-shade', x, y: 0, width: Math.max(1, length), height }, svg);
  }
  if (hasLanes) {
    if (months) drawMonths(layout, input);
    for (const [lane, words] of lanes.entries()) svgText(svg, inset?.left ?? 0, layout.laneMiddle(lane) + 4, words);
    for (const season of seasons) drawSeason(layout, season);
  }
  // This is 1 with a season lane and 0 without. For the lanes season, charter and yard it is 3 - 2
  // = 1, so yard lands in lane 1 + 1 = 2.
  const firstLane = lanes.length - kinds.length;
  const marks = bands.map((band) => ({ band, mark: drawBand(layout, band, firstLane + kinds.indexOf(band.kind)) }));

  const spoken = [...unique(seasons.map(stretchWords)), ...bands.map(bandWords)].join('; ');
  // An element with the role `img` is read as one picture, so its label has to name every season
  // and band.
  svg.setAttribute('aria-label', `${label}: ${spoken || 'nothing on the calendar'}`);
  svg.setAttribute('aria-roledescription', 'timeline');
  svg.classList.toggle('b2-ribbon-pickable', input.onPick !== undefined);
  host.replaceChildren(svg);
  // Without bands there is no tooltip, no key handling and no tab stop.
  if (marks.length > 0) readBands(cardOf(host), svg, marks, input.onPick);
}

function drawMonths(layout: Layout, { from, to }: RibbonInput): void {
  const { svg, top, height } = layout;
  // The first month may begin before the window; its line then falls on the left edge, and its
  // name is centred on the days that show.
  for (let month = startOfMonth(from); month <= to; month = addMonths(month, 1)) {
    const { x, width } = stretchOf(layout, { from: month, to: endOfMonth(month) });
    s('line', { class: 'qzc-grid', x1: x, x2: x, y1: top - 2, y2: height }, svg);
    if (width > 24) svgText(svg, x + width / 2, 13, shortMonthName(month), 'qzc-ax', 'middle');
  }
}

/** Words inside a bar, cut short where they would run over its end. */
function writeIn(parent: Element, { x, width }: { x: number; width: number }, middle: number, words: string): void {
  // Leaves 6 free at either end. A bar of 66 has room for 9 letters, so longer words keep 8 and
  // the ellipsis. Callers write only in bars wider than 64, which keeps the end of the slice
  // positive.
  const room = Math.floor((width - 12) / LETTER_WIDTH);
  svgText(parent, x + 6, middle + 4, words.length > room ? `${words.slice(0, room - 1)}…` : words, 'b2-ribbon-words');
}

function drawSeason(layout: Layout, season: Season): void {
  const stretch = stretchOf(layout, season);
  const middle = layout.laneMiddle(0);
  s('rect', { class: 'b2-ribbon-season', ...stretch, y: middle - 9, height: 18, rx: 4 }, layout.svg);
  if (stretch.width > 120) writeIn(layout.svg, stretch, middle, stretchWords(season).replace(' · ', ' '));
}

/**
 * The pattern lies within the band's group to take its `currentColor` from there. An id counts for
 * the whole page, so each hatch needs a new one.
 */
function hatchIn(group: Element): string {
  const id = nextId('b2hatch');
  const tile = { id, width: 5, height: 5, patternUnits: 'userSpaceOnUse', patternTransform: 'rotate(45)' };
  s('rect', { width: 2, height: 5, fill: 'currentColor' }, s('pattern', tile, group));
  return `fill: url(#${id})`;
}

function drawBand(layout: Layout, band: PlacedBand, lane: number): SVGElement {
  const { svg, hasLanes } = layout;
  const stretch = stretchOf(layout, band);
  const [middle, height] = [layout.laneMiddle(lane), hasLanes ? 18 : 12];
  const isPlanned = hasLanes && band.status === 'planned';
  const marks = {
    style: `color: ${bandColor(band.kind)}`,
    'data-period': band.period,
    'data-planned': isPlanned && '',
  };
  const group = s('g', { class: 'b2-ribbon-band', ...marks }, svg);
  s('title', { text: bandWords(band) }, group);
  // Half a unit is left free at each end, so bands on adjoining days stay 1 apart. Very short
  // bands are still drawn 2 wide.
  const box = { x: stretch.x + 0.5, y: middle - height / 2, width: Math.max(2, stretch.width - 1), height, rx: 3 };
  s('rect', { ...box, style: HATCHED_KINDS.includes(band.kind) && hatchIn(group) }, group);
  // An empty name gives way to the kind's name too, which `??` would not do.
  if (hasLanes && stretch.width > 64) writeIn(group, stretch, middle, band.name || kindName(band.kind));
  return group;
}

/**
 * Pointer and keys share one tooltip. Pointing at a band shows its words but leaves `current`
 * alone, so the arrow keys go on from the band they last reached.
 */
function readBands(
  card: HTMLElement,
  svg: SVGSVGElement,
  marks: readonly { band: PlacedBand; mark: SVGElement }[],
  onPick: RibbonInput['onPick'],
): void {
  const tip = tooltip(card);
  const tell = (band: Band, { x, y }: { x: number; y: number }) => tip.show(x, y, bandWords(band), []);
  let current = -1;

  // An index without a mark, such as -1, clears the highlight from every band and hides the
  // tooltip.
  function moveTo(index: number): void {
    current = index;
    for (const [place, { mark }] of marks.entries()) mark.classList.toggle('qzc-current', place === index);
    const reached = marks[index];
    if (reached) tell(reached.band, posOf(card, reached.mark));
    else tip.hide();
  }

  for (const { band, mark } of marks) {
    onPointer(mark, (event) => tell(band, posIn(card, event)));
    mark.addEventListener('pointerleave', tip.hide);
    mark.addEventListener('click', () => onPick?.(band));
  }
  svg.tabIndex = 0;
  readBy(svg, { place: () => current, readAt: moveTo });
  svg.addEventListener('blur', () => moveTo(-1));
  svg.addEventListener('keydown', (event) => {
    const last = marks.length - 1;
    // Steps may leave the range and are clamped below: from -1, ArrowRight gives 0 and ArrowLeft
    // gives -2, which also ends at 0.
    const stops: Record<string, number> = { ArrowRight: current + 1, ArrowLeft: current - 1, Home: 0, End: last };
    const [stop, band] = [stops[event.key], marks[current]?.band];
    // Compared with undefined because 0, the stop of Home, is falsy.
    if (stop !== undefined) moveTo(clamp(stop, 0, last));
    else if (band && isPickKey(event)) onPick?.(band);
    else if (band && event.key === 'Escape') moveTo(-1);
    else return;
    // Reached only by keys that were handled; others return above and keep their usual effect.
    takeKey(event);
  });
}
