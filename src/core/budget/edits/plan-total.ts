/** The arithmetic of setting a plan's total: the difference is shared, in whole hundreds, among the lines that may move. */

import { planBounds } from '#shared/budget/engine/calendar';
import { no } from '#shared/budget/engine/checks';
import { big, floorDiv, safe } from '#shared/budget/engine/exact';
import type { PhasingPlan } from '#shared/budget/engine/phasing';
import { lineLocked, paidByOwner } from '#shared/budget/plan/bodies';
import type { Bucket, TotalScope } from '#shared/budget/plan/records';
import { sum, sumBy } from '#shared/collections';
import { isOneOf } from '#shared/values';
import { HUNDRED_MINOR } from '../seeding/amounts';
import {
  type EditLine,
  FIXED_METHODS,
  type LineEdit,
  lineSetYear,
  pinnedMinor,
  spreadByFirstUsable,
} from './line-figures';

export interface TotalLine extends EditLine {
  id: string;
  bucket: Bucket;
  annual_minor: number;
  source?: string | null;
  locked?: boolean | null;
}

export interface MovedLine extends Pick<LineEdit, 'method' | 'annual_minor' | 'monthly_minor' | 'dated'> {
  id: string;
  /** Hundreds, signed. */
  units: number;
}

/**
 * What was reached stands beside what was asked: total_minor can lie below target_minor, by less
 * than one hundred.
 */
export interface TotalSet {
  refused: false;
  total_minor: number;
  target_minor: number;
  delta_minor: number;
  movable_minor: number;
  lines: MovedLine[];
}

interface TotalEdit {
  plan: PhasingPlan;
  target_minor: number;
  scope: TotalScope;
  lines: readonly TotalLine[];
}

export function inScope(bucket: Bucket, scope: TotalScope): boolean {
  return scope === 'plan' ? paidByOwner({ bucket }) : bucket === scope;
}

/**
 * Works out the new figures without writing them. Invalid input is stopped through no, while a
 * target that the lines cannot reach comes back as a refusal with the amount that could have
 * moved.
 */
export function planSetTotal(edit: TotalEdit): TotalSet | { refused: true; code: 2884; movable_minor: number } {
  const { plan, target_minor, scope } = edit;
  planBounds(plan);
  if (!isOneOf(scope, ['plan', 'planned', 'operational'])) no('scope');
  if (!Number.isSafeInteger(target_minor) || target_minor < 0) no('target_minor');

  const counted = edit.lines.filter((line) => inScope(line.bucket, scope));
  // Locked lines and those with other methods count towards the total although they cannot move,
  // so the candidates carry the whole difference.
  const total = sumBy(counted, (line) => line.annual_minor);
  const candidates = counted.filter((line) => !lineLocked(line) && isOneOf(line.method, FIXED_METHODS));
  const movables = candidates.map((line) => {
    const free = line.annual_minor - pinnedMinor(line);
    // A line may be asked for no hundred that it has only a part of.
    return target_minor < total ? free - (free % HUNDRED_MINOR) : free;
  });
  const movable_minor = sum(movables);

  // Rounded down either way, so that the total never ends above the target.
  const units = safe(floorDiv(big(target_minor - total), big(HUNDRED_MINOR)));
  // Lines worth 12.5 hundreds with a target of 15 give 2 units and end at 14.5. With a target of
  // 10 they give -3 and end at 9.5.
  const delta_minor = units * HUNDRED_MINOR;
  // Raising makes -delta_minor zero or negative, so the movable amount acts as a limit on cuts. A
  // target equal to the total passes even without candidates and moves nothing.
  if (target_minor !== total && (!candidates.length || -delta_minor > movable_minor)) {
    return { refused: true, code: 2884, movable_minor };
  }

  const shares = spreadByFirstUsable(Math.abs(units), candidates.length, movables);
  const lines = candidates.flatMap((line, index): MovedLine[] => {
    // The units were shared out by size alone, so the sign is put back here. The shares run
    // parallel to the candidates, and a line with no share is left out of the answer.
    const share = Math.sign(units) * (shares[index] ?? 0);
    if (!share) return [];
    const year = line.annual_minor + share * HUNDRED_MINOR;
    const { method, annual_minor, monthly_minor, dated } = lineSetYear(line, year, plan);
    return [{ id: line.id, units: share, annual_minor, monthly_minor, method, ...(dated && { dated }) }];
  });
  return { refused: false, total_minor: total + delta_minor, target_minor, delta_minor, movable_minor, lines };
}
