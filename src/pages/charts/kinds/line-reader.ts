/*
 * Draws a hidden crosshair, dots and range highlight over a finished line plot, then lets pointer
 * and keyboard handlers drive them. Both sets of handlers share one `Cursor`: they change it
 * through its methods and read `current` and `range` back when a pick is made. The press of a drag
 * and the keyboard's anchor stay private to their own handlers. Picks leave through `onPick` as
 * point indexes, the lower one first.
 */
import { paint, s } from '#pages/charts/elements';
import type { Point } from '#pages/charts/geometry/paths';
import { indexAt } from '#pages/charts/geometry/scales';
import { isPickKey, stepIndex, takeKey } from '#pages/charts/keys';
import { readBy } from '#pages/charts/reading';
import { onPointer, posIn, posOf, type TooltipRow } from '#pages/charts/tooltip';
import { NOT_KNOWN, wholeMoney } from '#pages/charts/words';
import { isPresent } from '#shared/values';
import type { LineOptions, LinePlot } from './line';
import { pointerIn, upright } from './plot';

/** What a line chart shows of the point being read and the range being picked. */
type Cursor = {
  /** -1 while no point is being read. */
  current: number;
  /**
   * Point indexes, never pixels, with `first` at or below `last` because `mark` sorts them.
   */
  range: [first: number, last: number] | null;
  /** Shows a point, with the tooltip at the pointer when there is one. */
  show(index: number, pointer?: Point): void;
  hide(): void;
  mark(from: number, to: number): void;
  unmark(): void;
};

const KEYBOARD_TIP_TOP = 26;
/** A shorter drag is a click that slipped. */
const MIN_DRAG_POINTS = 2;

/** Lets the pointer and the keyboard read a line chart point by point, and pick points or ranges. */
export function readLine(plot: LinePlot, options: LineOptions): void {
  // The cursor is drawn first because SVG paints later elements on top: the pointer surface has to
  // lie above the highlight and the marks.
  const cursor = drawCursor(plot, options);
  followPointer(plot, options, cursor);
  followKeys(plot, options, cursor);
}

function drawCursor(plot: LinePlot, options: LineOptions): Cursor {
  const highlight = upright(plot, 'qzc-range', plot.left, 0);
  const marks = s('g', { display: 'none' }, plot.svg);
  const crosshair = s('line', { class: 'qzc-crosshair', y1: plot.top, y2: plot.bottom }, marks);
  const dots = options.series.map((series) => ({
    values: series.values,
    dot: paint(s('circle', { class: 'qzc-dot', r: 4.5 }, marks), { color: plot.colorOf(series) }),
  }));

  // The methods reach their state through `cursor` rather than `this`, since `followKeys` hands
  // `show` and `hide` over as bare callbacks.
  const cursor: Cursor = {
    current: -1,
    range: null,
    show(index, pointer) {
      cursor.current = index;
      marks.removeAttribute('display');
      // The crosshair and the dots have no horizontal position of their own, so this one shift of
      // the group moves them all.
      marks.setAttribute('transform', `translate(${plot.x(index).toFixed(1)})`);
      for (const { dot, values } of dots) {
        const value = values[index];
        // A series without a value here hides its dot; the zero used for its height below is then
        // never seen.
        dot.setAttribute('display', isPresent(value) ? 'inline' : 'none');
        dot.setAttribute('cy', plot.y(value ?? 0).toFixed(1));
      }
      // The crosshair's place is asked for only now that the group is displayed and moved, as an
      // undisplayed element has no box.
      const { x, y } = pointer ?? { x: posOf(plot.card, crosshair).x, y: KEYBOARD_TIP_TOP };
      plot.tip.show(x, y, options.head(index), rowsAt(index, plot, options));
    },
    hide() {
      cursor.current = -1;
      marks.setAttribute('display', 'none');
      plot.tip.hide();
    },
    mark(from, to) {
      // A drag to the left arrives reversed: 7 to 3 is kept as [3, 7], which also keeps the
      // rectangle's width from going negative.
      const [first, last] = from < to ? [from, to] : [to, from];
      cursor.range = [first, last];
      highlight.setAttribute('x', plot.x(first).toFixed(1));
      highlight.setAttribute('width', (plot.x(last) - plot.x(first)).toFixed(1));
    },
    unmark() {
      cursor.range = null;
      highlight.setAttribute('width', '0');
    },
  };
  return cursor;
}

function rowsAt(index: number, plot: LinePlot, { series, ccy }: LineOptions): TooltipRow[] {
  return series.flatMap((one) => {
    const value = one.values[index];
    if (!isPresent(value) && one.quietUnknown) return [];
    return { value: isPresent(value) ? wholeMoney(value, ccy) : NOT_KNOWN, label: one.name, color: plot.colorOf(one) };
  });
}

function followPointer(plot: LinePlot, { xs, brush, onPick }: LineOptions, cursor: Cursor): void {
  if (plot.count === 0) return;
  const surface = upright(plot, 'qzc-surface', plot.left, plot.right - plot.left);
  let press: { start: number; dragged: boolean } | null = null;

  const nearest = (event: PointerEvent) => {
    const { x } = pointerIn(plot, event);
    if (!xs) return indexAt(x, plot.left, plot.right, plot.count);
    // Uneven points are compared by drawn distance. With points at 40 and 60 and the pointer at
    // 50, both are 10 away and `indexOf` takes the earlier one.
    const distances = xs.map((_, index) => Math.abs(plot.x(index) - x));
    return distances.indexOf(Math.min(...distances));
  };

  surface.addEventListener('pointerdown', (event) => {
    if (!onPick || event.button !== 0) return;
    press = { start: nearest(event), dragged: false };
    // Capture keeps the moves and the release coming here when the drag leaves the surface.
    surface.setPointerCapture(event.pointerId);
  });
  onPointer(surface, (event) => {
    const index = nearest(event);
    cursor.show(index, posIn(plot.card, event));
    if (!press || !brush) return;
    // Once set, this stays set: a press at 5 that reaches 7 is a drag, and going back to 6 still
    // marks 5 to 6.
    press.dragged ||= Math.abs(index - press.start) >= MIN_DRAG_POINTS;
    if (press.dragged) cursor.mark(press.start, index);
  });
  surface.addEventListener('pointerup', () => {
    if (!press) return;
    // A range left from an earlier drag must not answer for this click.
    if (!press.dragged) cursor.unmark();
    const [first, last] = cursor.range ?? [press.start, press.start];
    press = null;
    onPick?.(first, last);
  });
  surface.addEventListener('pointercancel', () => {
    press = null;
  });
  surface.addEventListener('pointerleave', () => {
    if (!press) cursor.hide();
  });
}

function followKeys(plot: LinePlot, { brush, onPick }: LineOptions, cursor: Cursor): void {
  // The fixed end of a range picked with Shift; null until such a range is begun.
  let anchor: number | null = null;
  const dropRange = () => {
    anchor = null;
    cursor.unmark();
  };
  const stepTo = (next: number, extending: boolean) => {
    if (extending) {
      // Must run before `show` overwrites `current`. From point 4, two extended steps mark 4 to 5,
      // then 4 to 6. With nothing being read, the range starts at the point stepped to.
      anchor ??= cursor.current < 0 ? next : cursor.current;
      cursor.mark(anchor, next);
    } else {
      dropRange();
    }
    cursor.show(next);
  };

  readBy(plot.svg, { place: () => cursor.current, readAt: cursor.show });
  plot.svg.addEventListener('blur', cursor.hide);
  plot.svg.addEventListener('keydown', (event) => {
    const next = stepIndex(event.key, cursor.current, plot.count, event.altKey);
    if (next !== null) {
      takeKey(event);
      stepTo(next, event.shiftKey && brush === true && onPick !== undefined);
    } else if (onPick && isPickKey(event)) {
      takeKey(event);
      // Without a range the current point is both ends. It is -1 when nothing is read, and then
      // nothing is picked.
      const [first, last] = cursor.range ?? [cursor.current, cursor.current];
      if (first >= 0) onPick(first, last);
    } else if (event.key === 'Escape') {
      dropRange();
      cursor.hide();
    }
  });
}
