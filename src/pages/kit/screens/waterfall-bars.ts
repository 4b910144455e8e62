import { money0 } from '#shared/written-money';

export interface BridgeBar {
  label: string;
  /** Signed. */
  minor: number;
  /** A total is a level; the others are steps from the level before them. */
  kind: 'total' | 'up' | 'down';
}

export const WATERFALL = { width: 420, height: 150, labelLine: 144 };
const BASE_LINE = 128;
const RISE = 110;
const LEAST_HEIGHT = 2;

/** Each bar with its rectangle and its amount in words. The scale starts near the lowest step, so that steps show. */
export function waterfallBars(bars: readonly BridgeBar[], ccy: string) {
  let level = 0;
  const spans = bars.map((bar) => {
    const from = bar.kind === 'total' ? 0 : level;
    level = from + bar.minor;
    return bar.kind === 'total'
      ? { ...bar, low: level, high: level }
      : { ...bar, low: Math.min(from, level), high: Math.max(from, level) };
  });
  const lowest = Math.min(...spans.map(({ low }) => low));
  const highest = Math.max(...spans.map(({ high }) => high));
  // The margins are taken outwards, so that a level below zero stays on the canvas too.
  const floor = lowest - 0.12 * Math.abs(lowest);
  const ceiling = highest + 0.04 * Math.abs(highest);
  const heightOf = (value: number) => BASE_LINE - ((value - floor) / Math.max(1, ceiling - floor)) * RISE;
  const slot = WATERFALL.width / bars.length;

  return spans.map(({ label, kind, minor, low, high }, index) => {
    const y = heightOf(high);
    const bottom = kind === 'total' ? BASE_LINE : heightOf(low);
    const amount = kind === 'total' ? money0(minor, ccy) : `${minor < 0 ? '−' : '+'}${money0(Math.abs(minor), ccy)}`;
    return {
      label,
      kind,
      amount,
      x: (index + 0.2) * slot,
      y,
      width: 0.6 * slot,
      height: Math.max(LEAST_HEIGHT, bottom - y),
    };
  });
}
