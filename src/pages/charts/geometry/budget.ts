import type { Slot } from '#pages/charts/slots';
import { daysBetween } from '#shared/days';
import { clamp } from '#shared/values';

const STACK_KINDS = ['paid', 'committed', 'forecast'] as const;
type StackKind = (typeof STACK_KINDS)[number];

/** One amount per bucket for each kind of money, in minor units. */
export type StackSeries = { key: string; name?: string | null; slot?: number | null } & {
  [Kind in StackKind as `${Kind}_minor`]?: readonly (number | null)[];
};

export type StackedPart = {
  key: string;
  name: string;
  slot: Slot | null;
  kind: StackKind;
  minor: number;
  y0: number;
  y1: number;
};

/** The stacked bar of bucket `i`: all that is paid lies below all that is committed, and that below the forecast. */
export function stackParts(series: readonly StackSeries[], i: number, { total = false } = {}): StackedPart[] {
  const parts: StackedPart[] = [];
  for (const kind of STACK_KINDS) {
    for (const one of series) {
      const minor = one[`${kind}_minor`]?.[i] ?? 0;
      if (minor <= 0) continue;
      const y0 = parts.at(-1)?.y1 ?? 0;
      const slot = total ? 'total' : (one.slot ?? null);
      parts.push({ key: one.key, name: one.name || one.key, slot, kind, minor, y0, y1: y0 + minor });
    }
  }
  return parts;
}

/** How much of a bucket lies on or before today, from 0 to 1. */
export function nowFraction(bucket: { from: string; to: string; days: number }, today: string): number {
  if (today < bucket.from) return 0;
  if (today > bucket.to) return 1;
  return clamp((daysBetween(bucket.from, today) + 1) / Math.max(1, bucket.days), 0, 1);
}

/** `fut` is a cell not known yet and `none` one with neither plan nor payment. */
export type HeatLevel = { level: 'fut' | 'none' | number; pct: number | null };

/** The highest percentage of the plan that is still level 1, 2 and 3. */
const HEAT_LIMITS = [105, 150, 300];

export function heatLevel(paid: number | null | undefined, plan: number | null | undefined): HeatLevel {
  if (paid === null || paid === undefined) return { level: 'fut', pct: null };
  if (!plan || plan < 0) return { level: paid > 0 ? 4 : 'none', pct: null };
  if (paid <= 0) return { level: 0, pct: 0 };
  const pct = Math.round((paid * 100) / plan);
  return { level: 1 + HEAT_LIMITS.filter((limit) => pct > limit).length, pct };
}

export const BAND_ORDER: readonly string[] = ['charter', 'owner_trip', 'delivery', 'yard', 'laid_up', 'crew_only'];

/** A stretch of the yacht's calendar. */
export type Band = {
  kind: string;
  from: string;
  to: string;
  name?: string | null;
  status?: string | null;
  period?: string | null;
};

export type PlacedBand = Required<Band> & {
  lane: number;
  /** Its start and end as fractions of the window. */
  x0: number;
  x1: number;
  /** Whether it reaches outside the window. */
  clipped: boolean;
};

/** Places the bands that touch a window of days, lane by lane. */
export function ribbonPlace(bands: readonly Band[], from: string, to: string): PlacedBand[] {
  const length = daysBetween(from, to) + 1;
  return bands
    .filter((band) => band.status !== 'cancelled' && band.to >= from && band.from <= to)
    .map((band) => ({
      kind: band.kind,
      lane: BAND_ORDER.includes(band.kind) ? BAND_ORDER.indexOf(band.kind) : BAND_ORDER.length,
      x0: Math.max(0, daysBetween(from, band.from) / length),
      x1: Math.min(1, (daysBetween(from, band.to) + 1) / length),
      clipped: band.from < from || band.to > to,
      from: band.from,
      to: band.to,
      name: band.name ?? null,
      status: band.status ?? null,
      period: band.period ?? null,
    }))
    .sort((a, b) => a.lane - b.lane || a.x0 - b.x0);
}
