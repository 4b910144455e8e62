import { shortMoney } from '#pages/charts/words';
import { round2 } from '#shared/money';
import { clamp } from '#shared/values';
import { dayAndMonth, shortMonthName } from '#shared/written-days';

export type Scale = (value: number) => number;

export type MoneyScale = {
  ticks: number[];
  lo: number;
  hi: number;
  labels: string[];
  /** The width that the labels need on the left. */
  pad: number;
};

/** A label of the x axis at the position `i`. */
export type Tick = { i: number; text: string };

const NICE_STEPS = [1, 2, 2.5, 5, 10];
const TOLERANCE = 1e-9;
const HEADROOM = 0.04;

/** Round values that cover `lo` to `hi` in about `n` steps. */
export function niceTicks(lo: number, hi: number, n = 4): number[] {
  const top = hi > lo ? hi : lo + 1;
  const raw = (top - lo) / Math.max(1, n);
  const magnitude = 10 ** Math.floor(Math.log10(raw));
  const step = magnitude * (NICE_STEPS.find((nice) => nice * magnitude >= raw - TOLERANCE) ?? 10);
  const first = Math.floor(lo / step + TOLERANCE);
  const last = Math.ceil(top / step - TOLERANCE);
  return Array.from({ length: last - first + 1 }, (_, place) => round2((first + place) * step));
}

export function moneyScale(
  values: readonly (number | null | undefined)[],
  ccy: string,
  n = 4,
  { fromZero = true }: { fromZero?: boolean } = {},
): MoneyScale {
  const known = values.filter((value): value is number => Number.isFinite(value));
  let lo = known.length > 0 ? Math.min(...known) : 0;
  let hi = known.length > 0 ? Math.max(...known) : 1;
  if (fromZero) lo = Math.min(lo, 0);
  if (lo === hi) hi += Math.abs(lo) || 1;
  if (hi > 0) hi += hi * HEADROOM;
  return scaleOf(niceTicks(lo, hi, n), (tick) => shortMoney(tick, ccy));
}

/** The axis with money in above zero and money out below it. Neither side carries a sign. */
export function flowScale(maxIn: number, maxOut: number, ccy: string): MoneyScale {
  return scaleOf(niceTicks(-Math.max(1, maxOut), Math.max(1, maxIn), 4), (tick) => shortMoney(Math.abs(tick), ccy));
}

function scaleOf(ticks: number[], labelOf: (tick: number) => string): MoneyScale {
  // Labels are whole amounts: one at a half would name the amount of its neighbour.
  const labels = ticks.map((tick) => (tick === 0 ? '0' : Number.isInteger(tick) ? labelOf(tick) : ''));
  return { ticks, lo: ticks[0] ?? 0, hi: ticks.at(-1) ?? 1, labels, pad: axisPad(labels) };
}

/** About the width of a character on an axis. */
const CHARACTER_WIDTH = 6.51;

export function axisPad(labels: readonly string[]): number {
  const longest = Math.max(0, ...labels.map((label) => label.length));
  return Math.max(40, Math.ceil(longest * CHARACTER_WIDTH) + 12);
}

/** Maps the domain `d0` to `d1` onto the range `r0` to `r1`. */
export function linear(d0: number, d1: number, r0: number, r1: number): Scale {
  if (d0 === d1) return () => (r0 + r1) / 2;
  return (value) => r0 + ((value - d0) / (d1 - d0)) * (r1 - r0);
}

/** The nearest to `px` of `n` points spread evenly from `x0` to `x1`. */
export function indexAt(px: number, x0: number, x1: number, n: number): number {
  if (n <= 1) return 0;
  return clamp(Math.round(linear(x0, x1, 0, n - 1)(px)), 0, n - 1);
}

/** Labelling every k-th of `n` items keeps the labels `minGap` apart: answers k. */
export function labelEvery(n: number, width: number, minGap = 46): number {
  return Math.max(1, Math.ceil(n / Math.max(1, Math.floor(width / minGap))));
}

/** The labels of a daily axis: days for a short range, months for a long one. */
export function dayTicks(days: readonly string[], width: number): Tick[] {
  if (days.length <= 45) {
    const every = labelEvery(days.length, width, 52);
    return days.flatMap((day, i) => (i % every === 0 ? [{ i, text: dayAndMonth(day) }] : []));
  }
  const x = linear(0, days.length - 1, 0, width);
  const ticks: Tick[] = [];
  for (const [i, day] of days.entries()) {
    const previous = ticks.at(-1);
    if (!previous || (day.endsWith('-01') && x(i) - x(previous.i) >= 40)) ticks.push({ i, text: shortMonthName(day) });
  }
  return ticks;
}
