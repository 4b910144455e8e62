/** Still pictures of one position, drawn off screen one at a time. */
import { el } from '#pages/kit/el';
import type { Point } from '#shared/vessel/track';
import { GIVE_UP_MS, isDark, palette } from './drawing';
import { baseOptions, disc, type LiveMap, load, lonLat, pointsOf, tintStyle } from './renderer';

const MAX_KEPT = 100;
const SIZE = 'width: 160px; height: 96px';

type Kind = 'ais' | 'approx';

const thumbs = new Map<string, string>();
let thumbChain: Promise<unknown> = Promise.resolve();

async function pictureOf(map: LiveMap, point: Point, kind: Kind): Promise<string> {
  const { track, ring, approx } = palette();
  await map.once('load');
  tintStyle(map);
  map.addSource('pt', { type: 'geojson', data: pointsOf([point]) });
  const paint = kind === 'ais' ? disc(9, track, ring, 3) : disc(12, 'transparent', approx, 3);
  map.addLayer({ id: 'pt', type: 'circle', source: 'pt', paint });
  await map.once('idle');
  return map.getCanvas().toDataURL('image/png');
}

async function render(point: Point, kind: Kind): Promise<string | null> {
  if (!navigator.onLine) return null;
  const renderer = await load();
  const box = el('div', {
    class: 'vy-offscreen',
    style: SIZE,
    'aria-hidden': 'true',
  });
  const tooLate = Promise.withResolvers<null>();
  const deadline = setTimeout(() => tooLate.resolve(null), GIVE_UP_MS);
  let map: LiveMap | undefined;
  document.body.append(box);
  try {
    const view = { center: lonLat(point), zoom: 10, interactive: false };
    map = new renderer.Map({ ...baseOptions(box), ...view, canvasContextAttributes: { preserveDrawingBuffer: true } });
    // A tile that fails leaves a gap in the picture; unheard, it would be logged as an error of the page.
    map.on('error', () => {});
    return await Promise.race([pictureOf(map, point, kind), tooLate.promise]);
  } finally {
    clearTimeout(deadline);
    map?.remove();
    box.remove();
  }
}

/** A PNG data address, or null when the live map cannot be had. */
export async function thumbnail(point: Point, kind: Kind): Promise<string | null> {
  const key = [point.lat.toFixed(3), point.lon.toFixed(3), isDark() ? 'n' : 'd', kind].join(',');
  const kept = thumbs.get(key);
  if (kept) return kept;
  const turn = thumbChain.then(() => render(point, kind)).catch(() => null);
  thumbChain = turn;
  const picture = await turn;
  if (thumbs.size >= MAX_KEPT) thumbs.clear();
  if (picture) thumbs.set(key, picture);
  return picture;
}
