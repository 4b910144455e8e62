/** A line's projection, worked out row by row. */

import type { LineMethod } from '#shared/budget/plan/records';
import type { ProjectionWorking, ReportLine, WorkedComponent } from '#shared/budget/report/records';
import { keyWords } from '#shared/budget/words/fill';
import { WORDS } from '#shared/budget/words/table';
import { unique } from '#shared/collections';
import { trimmedNumber } from '#shared/written-money';
import { screenMoney2 } from './money';

export type ProjectionRow = { words: string; minor: number };

/**
 * What follows the comma in the sentences of `doneFromWords`.
 */
const DONE_FROM: Record<WorkedComponent['done_from'], string> = {
  logs: 'from the logs',
  periods: 'from the use periods',
  phasing: 'the share of the plan the year has reached',
};

/** What a driver counts: "crew-days". */
export function driverKeyWords(key: string): string {
  return key === 'metre_nights' ? 'metre-nights' : keyWords(key);
}

export function oneDecimal(number: number): string {
  return trimmedNumber(number, 1);
}

/**
 * A base with a quantity of one is a plain amount, so quantity times rate would tell the reader
 * nothing.
 */
function isLumpSum({ key, qty }: WorkedComponent): boolean {
  return key === 'base' && qty === 1;
}

/**
 * Spells out quantity × factor × rate. The factor is held in thousandths, so 1500 reads "1.5".
 */
function workingOf({ key, unit, qty_left, factor_milli, rate_minor }: WorkedComponent, ccy: string): string {
  const left = `${oneDecimal(qty_left)} ${driverKeyWords(key)}`;
  const factor = oneDecimal(factor_milli / 1000);
  const rate = screenMoney2(rate_minor, ccy);
  // Litres always show their factor, as consumption, and it is per hour when the driver's words
  // end in " h".
  if (unit === 'L') return `${left} × ${factor} L${left.endsWith(' h') ? '/h' : ''} × ${rate}`;
  // Elsewhere a factor of exactly 1 is left out, and a whole rate loses its ".00".
  return `${left}${factor_milli === 1000 ? '' : ` × ${factor}`} × ${rate.replace(/\.00$/, '')}`;
}

function componentRows(component: WorkedComponent, ccy: string): ProjectionRow[] {
  const minor = component.amount_minor;
  // A lump sum with nothing left gives no row at all; other components keep theirs even at zero.
  if (isLumpSum(component))
    return component.qty_left > 0 ? [{ words: 'Still to come · the base still to come', minor }] : [];
  const sub = component.sub ? `${component.sub}: ` : '';
  const blend = component.rate_from === 'blend' ? ' (last year’s rate blended with what was paid)' : '';
  // The amount is the component's own, not a product of the rounded figures in the words.
  return [{ words: `Still to come · ${sub}${workingOf(component, ccy)}${blend}`, minor }];
}

/** What is still to come as one row, for a line that follows no use. */
function projectionRows({ rule, still_to_come_minor: minor }: ProjectionWorking, method: LineMethod): ProjectionRow[] {
  if (rule === 'on_plan') return [{ words: WORDS.projection.on_plan, minor }];
  return [{ words: WORDS.projection[method === 'pct_of_lines' ? 'still_to_come_share' : 'still_to_come'], minor }];
}

export function projectionRows0250(projection: ProjectionWorking, ccy: string, method: LineMethod): ProjectionRow[] {
  const { rule, components = [] } = projection;
  // Only a projection by use that has components is split up; every other one becomes a single
  // row.
  if (rule !== 'use' || components.length === 0) return projectionRows(projection, method);
  return components.flatMap((component) => componentRows(component, ccy));
}

/** The row that takes committed money off what is still to come, so that the rows add up to the projection. */
export function projectionCommitted(
  line: Pick<ReportLine, 'spent_minor' | 'committed_minor' | 'projected_minor'> & {
    projection: Pick<ProjectionWorking, 'still_to_come_minor' | 'committed_covers'>;
  },
): ProjectionRow | null {
  const { still_to_come_minor, committed_covers } = line.projection;
  // The gap between the projection and its parts: 100,000 projected, less 30,000 spent, 20,000
  // committed and 60,000 to come, leaves -10,000. At zero or above there is nothing to take off,
  // so no row is given.
  const minor = line.projected_minor - line.spent_minor - line.committed_minor - still_to_come_minor;
  return minor < 0
    ? { words: WORDS.projection[committed_covers ? 'committed_covers' : 'less_committed'], minor }
    : null;
}

/** Where the use done so far comes from. */
export function doneFromWords({ components = [] }: ProjectionWorking): string | null {
  // Lump sums are skipped because they have no use to count. If no other component remains, the
  // result is null.
  const parts = components
    .filter((component) => !isLumpSum(component))
    .map(({ key, qty, qty_done, done_from }) => {
      const done = `${trimmedNumber(qty_done)} of ${trimmedNumber(qty)}`;
      return `${driverKeyWords(key)} done: ${done}, ${DONE_FROM[done_from]}`;
    });
  // Components that share a driver and its counts produce the same sentence, which is then said
  // once.
  return parts.length > 0 ? `${unique(parts).join(' · ')}.` : null;
}
