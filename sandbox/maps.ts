/** The map's two base styles, as a coarse coast of the Mediterranean, and sea-mark tiles that show nothing. */
import { readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { Hono } from 'hono';
import { cors } from 'hono/cors';
import { feature } from 'topojson-client';
import { MAP_STYLES, MAP_URL, SEAMARKS_URL } from '#shared/addresses';

type Ring = number[][];

const SEA = { west: -8, south: 29, east: 38, north: 48 };
const COAST_PATH = '/mediterranean.json';
const CLEAR_PIXEL = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAAC0lEQVR4nGNgAAIAAAUAAXpeqz8AAAAASUVORK5CYII=';

/** The part of a ring on one side of a meridian (axis 0) or a parallel (axis 1). */
function cut(ring: Ring, axis: 0 | 1, limit: number, side: 1 | -1): Ring {
  const depth = (point: number[]) => ((point[axis] ?? 0) - limit) * side;
  return ring.flatMap((point, index) => {
    const before = ring.at(index - 1) ?? point;
    const kept = depth(point) >= 0 ? [point] : [];
    if (depth(point) >= 0 === depth(before) >= 0) return kept;
    const share = depth(point) / (depth(point) - depth(before));
    return [point.map((value, each) => value + ((before[each] ?? 0) - value) * share), ...kept];
  });
}

function readCoast(): string {
  const atlas = JSON.parse(readFileSync(createRequire(import.meta.url).resolve('world-atlas/land-10m.json'), 'utf8'));
  const land = feature(atlas, atlas.objects.land);
  const shapes = 'features' in land && Array.isArray(land.features) ? land.features : [land];
  const outlines = shapes.flatMap(({ geometry }): Ring[][] => geometry.coordinates).map(([outline = []]) => outline);
  const coordinates = outlines
    .map((ring) => cut(cut(cut(cut(ring, 0, SEA.west, 1), 0, SEA.east, -1), 1, SEA.south, 1), 1, SEA.north, -1))
    .filter((ring) => ring.length > 2)
    .map((ring) => [[...ring, ring[0]]]);
  return JSON.stringify({ type: 'MultiPolygon', coordinates });
}

/** The atlas knows only land, so the water covers the world and the land is drawn over it. */
function styleOf(land: string, water: string) {
  const world = [-180, 180, 180, -180, -180].map((lon, corner) => [lon, corner === 2 || corner === 3 ? 85 : -85]);
  return {
    version: 8,
    sources: {
      water: { type: 'geojson', data: { type: 'Polygon', coordinates: [world] } },
      land: { type: 'geojson', data: MAP_URL + COAST_PATH },
    },
    layers: [
      { id: 'background', type: 'background', paint: { 'background-color': land } },
      { id: 'water', type: 'fill', source: 'water', paint: { 'fill-color': water } },
      { id: 'land', type: 'fill', source: 'land', paint: { 'fill-color': land } },
    ],
  };
}

/** To read it takes a second, and each journey has a sandbox of its own. */
let coast: string | undefined;

export function mapsStandIn() {
  const routes = new Hono()
    .use(cors())
    .get(new URL(MAP_STYLES.day).pathname, (c) => c.json(styleOf('#f7f5ee', '#c2c8ca')))
    .get(new URL(MAP_STYLES.night).pathname, (c) => c.json(styleOf('#222c39', '#1b1b1d')))
    .get(COAST_PATH, (c) => {
      coast ??= readCoast();
      return c.body(coast, 200, { 'content-type': 'application/json' });
    })
    .get('/seamark/:zoom/:column/:row', (c) =>
      c.body(Buffer.from(CLEAR_PIXEL, 'base64'), 200, { 'content-type': 'image/png' }),
    );
  return { hosts: [MAP_URL, SEAMARKS_URL].map((address) => new URL(address).host), routes, handle: {} };
}
