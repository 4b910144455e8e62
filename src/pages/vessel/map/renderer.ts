/** The map library, which is loaded when the first map shows, and the layers that it draws for us. */
import 'maplibre-gl/dist/maplibre-gl.css';
import type { CircleLayerSpecification, GeoJSONSource, Map as LiveMap, MapOptions } from 'maplibre-gl';
import { MAP_STYLES, SEAMARKS_URL } from '#shared/addresses';
import { isPresent } from '#shared/values';
import type { Point } from '#shared/vessel/track';
import { HALO_OPACITY, isDark, type MapData, palette } from './drawing';

export type { LiveMap };

/**
 * Label layers whose id begins otherwise keep the names that the style gives them.
 */
const LABEL_LAYER = /^(?:label_|place|water_name)/;
/**
 * In order of preference; the first that a place has is shown.
 */
const NAME_FIELDS = ['name:en', 'name_en', 'name:latin', 'name'];
const SEAMARK_ZOOMS = { minzoom: 9, maxzoom: 18 };

/**
 * One promise for all maps, so the library and its worker are fetched once, even when several maps
 * mount together.
 */
let lib: ReturnType<typeof importRenderer> | null = null;

/** The host answers a page's requests but not a worker's, so the worker's script is handed over in memory. */
async function importRenderer() {
  const [renderer, worker] = await Promise.all([import('maplibre-gl'), fetch('/map-worker.js')]);
  // `fetch` does not reject on a status such as 404, so a missing script must be caught here.
  if (!worker.ok) throw new Error('The map’s worker is missing.');
  // This has to happen before the first map is made, which holds because callers get the library
  // only from `load`.
  renderer.setWorkerUrl(URL.createObjectURL(await worker.blob()));
  return renderer;
}

export function load(): ReturnType<typeof importRenderer> {
  // A failed load is forgotten, so the next map tries again. The error is thrown on to everyone
  // who waited for this one.
  lib ??= importRenderer().catch((error) => {
    lib = null;
    throw error;
  });
  return lib;
}

export function baseOptions(container: HTMLElement): MapOptions {
  // The style is fixed here by the theme of the moment, which is why a change of theme needs a new
  // map.
  return { container, style: isDark() ? MAP_STYLES.night : MAP_STYLES.day, attributionControl: false, fadeDuration: 0 };
}

/**
 * The library and GeoJSON put longitude first: lat 43.2, lon 16.4 becomes [16.4, 43.2].
 */
export function lonLat({ lat, lon }: Point): [number, number] {
  return [lon, lat];
}

/**
 * Absent points are skipped. `[null]` gives an empty collection, which wipes what the source
 * showed before.
 */
export function pointsOf(points: readonly (Point | null | undefined)[]) {
  const features = points.filter(isPresent).map((point) => ({
    type: 'Feature' as const,
    properties: {},
    geometry: { type: 'Point' as const, coordinates: lonLat(point) },
  }));
  return { type: 'FeatureCollection' as const, features };
}

/**
 * A line needs at least two positions; `setSources` checks that before calling.
 */
function lineOf(points: readonly Point[]) {
  const geometry = { type: 'LineString' as const, coordinates: points.map(lonLat) };
  return { type: 'Feature' as const, properties: {}, geometry };
}

/** Our land and water, and names in English. A layer that refuses is reported as an event, and stays as it is. */
export function tintStyle(map: LiveMap): void {
  const { land, water } = palette();
  // The style must have loaded. `mountMap` calls this before `addLayers`, so only the layers of
  // the base style are walked.
  for (const layer of map.getStyle().layers) {
    if (layer.type === 'background') map.setPaintProperty(layer.id, 'background-color', land);
    // Styles may name the water in the layer's id or in its source layer, so either will do.
    if (layer.type === 'fill' && [layer.id, layer['source-layer']].includes('water')) {
      map.setPaintProperty(layer.id, 'fill-color', water);
    }
    if (layer.type === 'symbol' && LABEL_LAYER.test(layer.id)) {
      const names = NAME_FIELDS.map((field): ['get', string] => ['get', field]);
      map.setLayoutProperty(layer.id, 'text-field', ['coalesce', ...names]);
    }
  }
}

export function disc(radius: number, fill: string, outline: string, width: number): CircleLayerSpecification['paint'] {
  return {
    'circle-radius': radius,
    'circle-color': fill,
    'circle-stroke-color': outline,
    'circle-stroke-width': width,
  };
}

/**
 * Sources are added before the layers that read them, and layers are drawn in the order added:
 * seamarks lowest, the present position on top. Adding the same id twice is an error, so this runs
 * once for each map.
 */
export function addLayers(map: LiveMap, interactive: boolean): void {
  const { track, water, ring, approx } = palette();
  const size = (large: number, small: number) => (interactive ? large : small);
  // The source has the layer's id unless another is named, as for the halo, which shares `vy-now`
  // and so moves with the dot.
  const circles = (id: string, paint: CircleLayerSpecification['paint'], source = id) =>
    map.addLayer({ id, type: 'circle', source, paint });

  const tiles = [`${SEAMARKS_URL}/seamark/{z}/{x}/{y}.png`];
  map.addSource('vy-seamarks', { type: 'raster', tiles, tileSize: 256, ...SEAMARK_ZOOMS });
  // Empty for now; `setSources` fills them by the same ids.
  for (const id of ['vy-track', 'vy-stops', 'vy-approx', 'vy-now']) {
    map.addSource(id, { type: 'geojson', data: pointsOf([]) });
  }
  map.addLayer({ id: 'vy-seamarks', type: 'raster', source: 'vy-seamarks', minzoom: SEAMARK_ZOOMS.minzoom });
  map.addLayer({
    id: 'vy-track',
    type: 'line',
    source: 'vy-track',
    layout: { 'line-join': 'round', 'line-cap': 'round' },
    paint: { 'line-color': track, 'line-width': size(3, 2.5), 'line-opacity': 0.9 },
  });
  circles('vy-stops', disc(size(6, 4), water, track, 2));
  circles('vy-approx', { ...disc(9, 'transparent', approx, 2), 'circle-stroke-opacity': 0.9 });
  circles('vy-now-halo', { ...disc(size(18, 12), track, track, 0), 'circle-opacity': HALO_OPACITY }, 'vy-now');
  circles('vy-now', disc(size(8, 6), track, ring, size(3, 2)));
}

export function setSources(map: LiveMap, { track, stops = [], current, approx }: MapData): void {
  // All four are sent each time, so a position that is gone from the data also goes from the map.
  // A track of one point is sent as empty, as it makes no line.
  const sources = {
    'vy-track': track.length > 1 ? lineOf(track) : pointsOf([]),
    'vy-stops': pointsOf(stops),
    'vy-now': pointsOf([current]),
    'vy-approx': pointsOf([approx]),
  };
  for (const [id, data] of Object.entries(sources)) void map.getSource<GeoJSONSource>(id)?.setData(data);
}
