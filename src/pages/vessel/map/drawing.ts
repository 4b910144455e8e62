/** What a map shows and in which colours, whether the renderer draws it or the sketch. */
import { SECOND_MS } from '#shared/days';
import { isPresent } from '#shared/values';
import type { Point } from '#shared/vessel/track';

/** How long the renderer may take before a sketch stands in for it. */
export const GIVE_UP_MS = 9 * SECOND_MS;

export interface MapData {
  /** Oldest first. */
  track: readonly Point[];
  stops?: readonly Point[];
  current?: Point | null;
  /** A position that is not from AIS. */
  approx?: Point | null;
  /** Where to look when there is nothing else to show. */
  lastKnown?: Point | null;
}

/** The renderer paints on a canvas, which the stylesheet's tokens do not reach. */
const PALETTES = {
  light: { water: '#dfe7ec', land: '#eef0ea', track: '#7B2342', ring: '#ffffff', approx: '#6b6b6b' },
  dark: { water: '#0c1520', land: '#17202b', track: '#d98aa8', ring: '#06080c', approx: '#a9adb8' },
};

/** The one that the stylesheet follows. */
const THEME_ATTRIBUTE = 'data-theme-resolved';

export const HALO_OPACITY = 0.18;

export function isDark(): boolean {
  return document.documentElement.getAttribute(THEME_ATTRIBUTE) !== 'light';
}

export function watchTheme(onChange: () => void): () => void {
  const observer = new MutationObserver(([change]) => {
    if (change?.oldValue !== document.documentElement.getAttribute(THEME_ATTRIBUTE)) onChange();
  });
  observer.observe(document.documentElement, { attributeFilter: [THEME_ATTRIBUTE], attributeOldValue: true });
  return () => observer.disconnect();
}

export function palette() {
  return PALETTES[isDark() ? 'dark' : 'light'];
}

export function allPoints({ track, stops = [], current, approx }: MapData): Point[] {
  return [...track, ...stops, current, approx].filter(isPresent);
}

export function bounds(points: readonly Point[]) {
  const box = { west: Infinity, south: Infinity, east: -Infinity, north: -Infinity };
  for (const { lat, lon } of points) {
    box.west = Math.min(box.west, lon);
    box.south = Math.min(box.south, lat);
    box.east = Math.max(box.east, lon);
    box.north = Math.max(box.north, lat);
  }
  return box;
}
