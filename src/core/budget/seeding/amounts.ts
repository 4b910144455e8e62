/** The yearly amounts that a draft starts from: the market's, and the past months' scaled to a year. */
import { big, ceilDiv, type Q, q, rhu, safe } from '#shared/budget/engine/exact';
import type { PlanProfile } from '#shared/budget/plan/records';
import { sumBy } from '#shared/collections';

/** One hundred of the currency, in minor units. */
export const HUNDRED_MINOR = 10_000;

interface BenchmarkCell {
  band: string | null;
  use: string | null;
  programme: string | null;
  head: string;
  bucket: string;
  /** Whole euros a year. */
  typ: number;
  seeded: boolean;
}

interface SeedModifier {
  value: Readonly<Partial<Record<string, string | number>>>;
  adds_line?: string;
}

export interface Benchmark {
  cells: readonly BenchmarkCell[];
  seed_modifiers: Readonly<Partial<Record<string, SeedModifier>>>;
}

export interface MarketSeed {
  /** By head, in the order of the codes. */
  lines: Record<string, { bucket: string; annual_minor: number }>;
  planned_minor: number;
  operational_minor: number;
  total_minor: number;
  planned_bp: number;
  adds_line?: string;
}

export function round100HalfUp(minor: number | Q): number {
  return rhu(minor, HUNDRED_MINOR) * HUNDRED_MINOR;
}

export function round100Up(minor: number): number {
  return safe(ceilDiv(big(minor), big(HUNDRED_MINOR)) * big(HUNDRED_MINOR));
}

export function seedLast12(actualMinor: number, monthsWithHistory: number): number {
  return round100Up(rhu(big(actualMinor) * 12n, monthsWithHistory));
}

/** A record's entries in the order of their keys as plain text, so the operational heads come before the planned. */
export function inKeyOrder<Value>(entries: Iterable<[string, Value]>): [string, Value][] {
  return [...entries].sort(([left], [right]) => (left < right ? -1 : Number(left > right)));
}

/** The cells that seed a yacht of that size, use and programme. */
export function seededCells<Cell extends BenchmarkCell>(cells: readonly Cell[], profile: PlanProfile): Cell[] {
  const { band = null, use = null, programme = null } = profile;
  return cells.filter((cell) => cell.seeded && cell.band === band && cell.use === use && cell.programme === programme);
}

export function seedMarket(profile: PlanProfile, benchmark: Benchmark): MarketSeed {
  const sail = profile.hull === 'sail' ? benchmark.seed_modifiers['hull.sail'] : undefined;
  const isAged = profile.age === '11-20' || profile.age === '20+';
  const age = isAged ? benchmark.seed_modifiers[`age.${profile.age}`] : undefined;

  const heads: MarketSeed['lines'] = {};
  for (const { head, bucket, typ } of seededCells(benchmark.cells, profile)) {
    const multiplier = q(sail?.value[head] ?? 1).mul(age?.value[head] ?? 1);
    heads[head] = { bucket, annual_minor: round100HalfUp(multiplier.mul(typ).mul(100)) };
  }
  const totalOf = (bucket: string) =>
    sumBy(Object.values(heads), (line) => (line.bucket === bucket ? line.annual_minor : 0));
  const planned = totalOf('planned');
  const total = planned + totalOf('operational');
  return {
    lines: Object.fromEntries(inKeyOrder(Object.entries(heads))),
    planned_minor: planned,
    operational_minor: total - planned,
    total_minor: total,
    planned_bp: total ? rhu(big(planned) * 10_000n, total) : 0,
    ...(sail?.adds_line ? { adds_line: sail.adds_line } : {}),
  };
}
