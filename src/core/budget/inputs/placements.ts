/** Where a year's money lies. That is the same in every season and on every basis, so all views of a year share it. */
import { perRun } from '#core/base/lifecycle';
import type { Steps } from '#core/base/steps';
import { type Placement, placementSteps } from '#shared/budget/report/placement';
import type { MoneyItem, ReportInput } from '#shared/budget/report/records';

/** By the money of the input, which is read anew whenever anything has changed that could place it elsewhere. */
const known = perRun(() => new WeakMap<readonly MoneyItem[], readonly Placement[]>());

export function* placementsOf(input: ReportInput): Steps<readonly Placement[]> {
  const placements = known().get(input.money) ?? (yield* placementSteps(input));
  known().set(input.money, placements);
  return placements;
}
