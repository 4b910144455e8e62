import { linear, type Scale } from './scales';

export type Point = { x: number; y: number };
type Gapped = readonly (number | null | undefined)[];

const coarse = (x: number, y: number) => `${x.toFixed(1)},${y.toFixed(1)}`;
const fine = (x: number, y: number) => `${x.toFixed(2)},${y.toFixed(2)}`;

export function polyline(points: readonly Point[]): string {
  return points.map(({ x, y }, place) => `${place === 0 ? 'M' : 'L'}${coarse(x, y)}`).join('');
}

/** The points of each unbroken run of known values. */
function runsOf(values: Gapped, X: Scale, Y: Scale): Point[][] {
  const runs: Point[][] = [[]];
  for (const [place, value] of values.entries()) {
    if (typeof value === 'number') runs.at(-1)?.push({ x: X(place), y: Y(value) });
    else runs.push([]);
  }
  return runs.filter((run) => run.length > 0);
}

/** A line through the known values, broken at every unknown one. `X` places an index and `Y` a value. */
export function gappedPath(values: Gapped, X: Scale, Y: Scale): string {
  return runsOf(values, X, Y).map(polyline).join('');
}

/** The area between each run of known values and the horizontal line at `base`. */
export function gappedArea(values: Gapped, X: Scale, Y: Scale, base: number): string {
  const onBase = (points: Point[]) => points.map(({ x }) => ({ x, y: base }));
  return runsOf(values, X, Y)
    .map((run) => `${polyline([...onBase(run.slice(0, 1)), ...run, ...onBase(run.slice(-1))])}Z`)
    .join('');
}

const BAR_RADIUS = 4;

/** A bar from `base` to `end`, rounded at its data end only. */
export function barPath(x: number, width: number, base: number, end: number): string {
  const corner = Math.max(0, Math.min(BAR_RADIUS, width / 2, Math.abs(end - base)));
  const shoulder = end < base ? end + corner : end - corner;
  const right = x + width;
  return [
    `M${fine(x, base)}`,
    `L${fine(x, shoulder)}`,
    `Q${fine(x, end)} ${fine(x + corner, end)}`,
    `L${fine(right - corner, end)}`,
    `Q${fine(right, end)} ${fine(right, shoulder)}`,
    `L${fine(right, base)}Z`,
  ].join('');
}

export type SparkGeometry = { line: string; area: string; end: Point; known: number };

/** What the dot at its end takes. */
const SPARK_MARGIN = 5;

/** A small chart with no axes; null when there is no line to draw. */
export function sparkGeometry(values: Gapped, width: number, height: number): SparkGeometry | null {
  const known = values.filter((value) => typeof value === 'number');
  const last = known.at(-1);
  if (last === undefined || known.length < 2) return null;
  const X = linear(0, values.length - 1, SPARK_MARGIN, width - SPARK_MARGIN);
  const Y = linear(Math.min(...known), Math.max(...known), height - SPARK_MARGIN, SPARK_MARGIN);
  return {
    line: gappedPath(values, X, Y),
    area: gappedArea(values, X, Y, height),
    end: { x: X(values.lastIndexOf(last)), y: Y(last) },
    known: known.length,
  };
}

/** A ring around (`cx`, `cy`) of outer radius `r` and inner radius `r × ratio`, its slices `gap` apart. */
export type Ring = { cx: number; cy: number; r: number; ratio: number; gap: number };

export type DonutArc = {
  /** The outline; empty for a slice of nothing. */
  d: string;
  /** Radians, clockwise from twelve o'clock. */
  a0: number;
  a1: number;
  share: number;
  /** Where a label goes. */
  mid: Point;
};

export function donutArcs(values: readonly number[], ring: Ring): DonutArc[] {
  const live = values.filter((value) => value > 0);
  const total = live.reduce((sum, value) => sum + value, 0);
  const outline = (a0: number, a1: number) => (live.length === 1 ? wholeRing(ring) : slice(ring, a0, a1));
  let angle = 0;
  return values.map((value) => {
    const share = value > 0 ? value / total : 0;
    const a0 = angle;
    const a1 = a0 + share * 2 * Math.PI;
    angle = a1;
    const mid = pointOn(ring, (ring.r * (1 + ring.ratio)) / 2, (a0 + a1) / 2);
    return { d: share > 0 ? outline(a0, a1) : '', a0, a1, share, mid };
  });
}

function pointOn({ cx, cy }: Ring, radius: number, angle: number): Point {
  return { x: cx + radius * Math.sin(angle), y: cy - radius * Math.cos(angle) };
}

/** One edge of a ring between two angles: where it starts, and the arc from there. */
function edge(ring: Ring, radius: number, from: number, to: number): { start: string; arc: string } {
  const start = pointOn(ring, radius, from);
  const end = pointOn(ring, radius, to);
  const flags = `${Math.abs(to - from) > Math.PI ? 1 : 0} ${to >= from ? 1 : 0}`;
  return { start: fine(start.x, start.y), arc: `A${fine(radius, radius)} 0 ${flags} ${fine(end.x, end.y)}` };
}

/** An arc cannot end where it starts, so each circle is two halves. The inner one runs backwards to leave a hole. */
function wholeRing(ring: Ring): string {
  const circle = (radius: number, halfTurn: number) => {
    const first = edge(ring, radius, 0, halfTurn);
    return `M${first.start}${first.arc}${edge(ring, radius, halfTurn, 2 * halfTurn).arc}Z`;
  };
  return circle(ring.r, Math.PI) + circle(ring.r * ring.ratio, -Math.PI);
}

function slice(ring: Ring, a0: number, a1: number): string {
  // A sliver shrinks to nothing rather than reach into its neighbours.
  const trim = (radius: number) => (radius > 0 ? Math.min(ring.gap / 2 / radius, (a1 - a0) / 2) : 0);
  const innerRadius = ring.r * ring.ratio;
  const outer = edge(ring, ring.r, a0 + trim(ring.r), a1 - trim(ring.r));
  const inner = edge(ring, innerRadius, a1 - trim(innerRadius), a0 + trim(innerRadius));
  return `M${outer.start}${outer.arc}L${inner.start}${inner.arc}Z`;
}
