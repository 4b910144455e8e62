/** The track without a coast, for when the live map cannot be had. */
import { type Attributes, svg } from '#pages/kit/el';
import { roundTo } from '#shared/money';
import { type Point, radians } from '#shared/vessel/track';
import { allPoints, bounds, HALO_OPACITY, type MapData, palette } from './drawing';

const MARGIN = 28;
const NOTE_ROOM = 12;
/**
 * In degrees. It keeps a single point or a very short track from a division by zero or an absurd
 * scale.
 */
const LEAST_SPAN = 0.02;

function projection(points: readonly Point[], width: number, height: number) {
  const { west, south, east, north } = bounds(points);
  const middle = { lat: (south + north) / 2, lon: (west + east) / 2 };
  // A degree of longitude shrinks with the cosine of the latitude; at 60° it is half as wide as at
  // the equator.
  const narrowing = Math.cos(radians(middle.lat));
  // The smaller scale wins, so the track fits both ways. One point in 400 by 220 gives 344 / 0.02
  // = 17,200 and 164 / 0.02 = 8,200; 8,200 is used and the point lands in the middle.
  const scale = Math.min(
    (width - 2 * MARGIN) / Math.max(LEAST_SPAN, (east - west) * narrowing),
    // A picture lower than its two margins must not come out upside down.
    Math.max(1, height - 2 * MARGIN) / Math.max(LEAST_SPAN, north - south),
  );
  // Latitude grows upwards and the picture's y downwards, hence the minus.
  return ({ lat, lon }: Point) => ({
    cx: roundTo(width / 2 + (lon - middle.lon) * narrowing * scale, 1),
    cy: roundTo(height / 2 - (lat - middle.lat) * scale, 1),
  });
}

export function sketch(data: MapData, width = 400, height = 220, note?: string): SVGElement {
  const colours = palette();
  // With a note, the track is fitted to a picture 12 lower, which leaves the foot to the words.
  const place = projection(allPoints(data), width, note ? height - NOTE_ROOM : height);
  const circle = (point: Point, r: number, look: Attributes) =>
    svg('circle', { ...place(point), r, 'stroke-width': 2, ...look });
  const { track, stops = [], current, approx } = data;
  // A current position wins over an approximate one, which is drawn as a hollow dashed ring.
  const mark = current ?? approx;
  const dot = current
    ? { fill: colours.track, stroke: colours.ring }
    : { fill: 'none', stroke: colours.approx, 'stroke-dasharray': '3 2' };
  const line = { fill: 'none', stroke: colours.track, 'stroke-width': 2.5, 'stroke-linejoin': 'round', opacity: 0.85 };
  const points = track.map(place).map(({ cx, cy }) => `${cx},${cy}`);
  const words = { x: width / 2, y: height - 14, 'text-anchor': 'middle', 'font-size': 11, fill: colours.approx };
  // Children are painted in this order, so the track lies under the stops, and the mark covers
  // both.
  return svg(
    'svg',
    {
      class: 'vy-sketch',
      viewBox: `0 0 ${width} ${height}`,
      preserveAspectRatio: 'xMidYMid slice',
      'aria-hidden': 'true',
    },
    // Where the sketch may overflow, as under the days of a voyage, the water goes on.
    svg('rect', { width, height: 2 * height, fill: colours.water }),
    track.length > 1 && svg('polyline', { points: points.join(' '), ...line }),
    stops.map((stop) => circle(stop, 5, { fill: colours.water, stroke: colours.track })),
    mark && circle(mark, 14, { fill: current ? colours.track : colours.approx, opacity: HALO_OPACITY }),
    mark && circle(mark, 6, dot),
    note && svg('text', words, note),
  );
}
