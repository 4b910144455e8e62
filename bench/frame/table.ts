/** The figures of a run as one table. */
import type { Figure } from './measure';

/**
 * The order matches what `cellsOf` builds: name, value, limit, verdict, floor, ratio to the floor,
 * name of the floor. The count also fixes how many columns get a width.
 */
const HEADINGS = ['', 'figure', 'target', '', 'floor', '×', ''];
const RIGHT_ALIGNED = new Set([1, 2, 4, 5]);

function amount(value: number, unit = 'ms'): string {
  // Two significant digits below 100, so 0.01234 becomes 0.012; whole numbers from there on.
  const digits = value < 100 ? { maximumSignificantDigits: 2 } : { maximumFractionDigits: 0 };
  return `${value.toLocaleString('en-GB', digits)} ${unit}`;
}

export function isMissed({ value, floor, target }: Figure): boolean {
  if (!target) return false;
  // A multiple of a floor that is absent gives a limit of 0, which every positive value exceeds.
  const limit = 'atMost' in target ? target.atMost : target.timesFloor * (floor?.value ?? 0);
  // Negated rather than written as `>`, so that NaN counts as missed.
  return !(value <= limit);
}

function targetCells(figure: Figure): string[] {
  const { target, unit } = figure;
  if (!target) return ['', ''];
  const limit = 'atMost' in target ? amount(target.atMost, unit) : `${target.timesFloor}× floor`;
  return [limit, isMissed(figure) ? 'MISSED' : 'met'];
}

function cellsOf(figure: Figure): string[] {
  const { name, value, unit, floor } = figure;
  const floorCells = floor ? [amount(floor.value, unit), (value / floor.value).toFixed(1), floor.name] : [];
  return [`  ${name}`, amount(value, unit), ...targetCells(figure), ...floorCells];
}

export function table(results: Map<string, Figure[]>): string {
  // A row with a group's name has one cell, hence the fallback to 0 in the widths.
  const rows = [HEADINGS, ...[...results].flatMap(([name, figures]) => [[name], ...figures.map(cellsOf)])];
  const widths = HEADINGS.map((_, column) => Math.max(...rows.map((row) => row[column]?.length ?? 0)));
  const padded = (cell: string, column: number) =>
    RIGHT_ALIGNED.has(column) ? cell.padStart(widths[column] ?? 0) : cell.padEnd(widths[column] ?? 0);
  return rows.map((row) => row.map(padded).join('  ').trimEnd()).join('\n');
}
