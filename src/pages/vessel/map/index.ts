/** The vessel's map. It turns into a sketch for good when the live one cannot be had. */
import './map.css';
import { el, fill } from '#pages/kit/el';
import { AIS_PROVIDER } from '#shared/addresses';
import type { Point } from '#shared/vessel/track';
import { allPoints, bounds, GIVE_UP_MS, type MapData, watchTheme } from './drawing';
import { addLayers, baseOptions, type LiveMap, load, lonLat, setSources, tintStyle } from './renderer';
import { sketch } from './sketch';

export const ATTRIBUTION = `© OpenStreetMap contributors · OpenFreeMap · OpenSeaMap · AIS by ${AIS_PROVIDER}`;

const OFFLINE_NOTE = 'The live map is offline — this is a sketch';
/**
 * In pixels. A sketch of this width or narrower goes without the note.
 */
const NOTE_FROM_WIDTH = 240;
/**
 * What the map looks at while it loads, and afterwards if there is no point at all to show.
 */
const FIRST_CENTRE = { lat: 43.2, lon: 16.4 };
/**
 * In degrees. Points closer together than this, or a single one, would be fitted far too closely,
 * so the view jumps to the set zoom instead.
 */
const LEAST_FITTED_SPAN = 0.01;
const CLOSE_ZOOM = 10;

interface MapSettings {
  interactive: boolean;
  zoom: number;
  onFallback?: () => void;
}

export interface VesselMap {
  set(data: MapData, options?: { fit?: boolean }): void;
  focus(point: Point): void;
  dispose(): void;
}

/** The library is large, so what stands around the map is shown before it loads. */
function nextFrame(): Promise<void> {
  // A frame callback runs before the browser paints, so the timeout inside it lets that frame
  // appear first.
  return new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)));
}

function placeView(map: LiveMap, data: MapData, { interactive, zoom }: MapSettings): void {
  const points = allPoints(data);
  // With no points the box is inside out and its spans are -Infinity, so the fitting is skipped
  // and `lastKnown` is used.
  const { west, south, east, north } = bounds(points);
  const centre = points.at(-1) ?? data.lastKnown;
  if (Math.max(east - west, north - south) > LEAST_FITTED_SPAN) {
    map.fitBounds([west, south, east, north], { padding: interactive ? 80 : 36, maxZoom: 11, animate: false });
  } else if (centre) map.jumpTo({ center: lonLat(centre), zoom });
}

/**
 * `phase` governs everything here: `build` starts in "building", which ends in "ready" or
 * "sketch". Data set meanwhile is kept and painted once either is reached.
 */
export function mountMap(host: HTMLElement, settings: MapSettings): VesselMap {
  const { interactive, zoom } = settings;
  let data: MapData = { track: [] };
  let phase: 'building' | 'ready' | 'sketch' | 'disposed' = 'building';
  let map: LiveMap | null = null;
  let deadline: ReturnType<typeof setTimeout> | undefined;
  let fitNext = true;

  // Clearing `deadline` and `map` also stops a `createLiveMap` that is still waiting, since it
  // compares both with its own after each wait.
  function removeLiveMap(): void {
    clearTimeout(deadline);
    deadline = undefined;
    map?.remove();
    map = null;
  }

  function paint(): void {
    if (phase === 'sketch') {
      const [width, height] = [Math.max(80, host.clientWidth || 400), Math.max(48, host.clientHeight || 220)];
      fill(host, sketch(data, width, height, width > NOTE_FROM_WIDTH ? OFFLINE_NOTE : undefined));
    } else if (phase === 'ready' && map) {
      host.setAttribute('aria-busy', 'true');
      setSources(map, data);
      if (fitNext) placeView(map, data, settings);
      // Spent once used, so later data leaves the view where the user moved it unless a new fit is
      // asked for.
      fitNext = false;
    }
  }

  function fallBack(): void {
    // Only a map that is still being built gives way to the sketch. A failure after it is ready,
    // or after disposal, changes nothing.
    if (phase !== 'building') return;
    removeLiveMap();
    phase = 'sketch';
    host.classList.add('vy-offline');
    host.removeAttribute('aria-busy');
    paint();
    settings.onFallback?.();
  }

  async function createLiveMap(): Promise<void> {
    // The timer is both the time limit and the mark of this attempt: a later build sets another
    // one.
    const ownDeadline = setTimeout(fallBack, GIVE_UP_MS);
    deadline = ownDeadline;
    await nextFrame();
    const renderer = await load();
    // It was given up, disposed or begun again in the other theme meanwhile.
    if (deadline !== ownDeadline) return;
    const canvas = el('div', { class: 'vy-map-canvas' });
    fill(host, canvas);
    const view = { center: lonLat(FIRST_CENTRE), zoom, interactive, maxTileCacheSize: interactive ? null : 32 };
    const live = new renderer.Map({ ...baseOptions(canvas), ...view });
    map = live;
    if (interactive) live.addControl(new renderer.NavigationControl({ showCompass: false }), 'top-right');
    live.on('error', ({ error }) => {
      // Seamarks are an extra, so their errors do not cost the map. Errors of a map already
      // replaced are ignored.
      if (map === live && !/openseamap/i.test(error.message)) fallBack();
    });
    await live.once('load');
    if (map !== live) return;
    clearTimeout(deadline);
    phase = 'ready';
    tintStyle(live);
    addLayers(live, interactive);
    live.on('idle', () => host.setAttribute('aria-busy', 'false'));
    paint();
  }

  function build(): void {
    removeLiveMap();
    phase = 'building';
    fitNext = true;
    host.setAttribute('aria-busy', 'true');
    if (!navigator.onLine) fallBack();
    else {
      createLiveMap().catch(() => {
        // A throw while the finished map is tinted or painted comes after "ready", and `fallBack`
        // acts only in "building".
        if (phase === 'ready') phase = 'building';
        fallBack();
      });
    }
  }

  // A sketch only needs new colours. A live map is built again, because its style is chosen when
  // it is made.
  const stopWatchingTheme = watchTheme(() => (phase === 'sketch' ? paint() : build()));
  host.classList.add('vy-map');
  // Offline, this draws the sketch and calls `onFallback` before `mountMap` has returned.
  build();

  return {
    set(next, { fit = true } = {}) {
      data = next;
      // A fit asked for while the map is loading is kept, even if a later call passes false.
      fitNext ||= fit;
      paint();
    },
    focus(point) {
      if (phase !== 'ready') return;
      map?.easeTo({ center: lonLat(point), zoom: Math.max(map.getZoom(), CLOSE_ZOOM), duration: 600 });
    },
    dispose() {
      // Set first, so that whatever still finishes or fails finds nothing to do.
      phase = 'disposed';
      stopWatchingTheme();
      removeLiveMap();
    },
  };
}
