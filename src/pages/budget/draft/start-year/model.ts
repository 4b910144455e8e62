/** What the person has chosen so far for a new year, and the rules between the steps. */
import type { PlanProfile, PlanUse } from '#shared/budget/plan/records';
import type { BudgetContext } from '../../frame/context';
import type { FlowSpec, SidePanel } from '../../frame/side-panel';

/** With fewer months of spending than this, last year does not count. */
export const MONTHS_NEEDED = 9;

export type Step = 1 | 2 | 3 | 4;
export type Start = FlowSpec<'seed'>['from'];

export interface UseFigures {
  use: PlanUse;
  defaults: PlanUse;
}

export interface Wizard extends UseFigures {
  readonly ctx: BudgetContext;
  readonly panel: SidePanel;
  readonly market: FlowSpec<'seed'>['start']['market'];
  readonly isYacht: boolean;
  readonly monthsOfHistory: number;
  readonly profile: PlanProfile;
  /** The profile has changed since the use figures took the market's defaults. */
  isUseBehind: boolean;
  from: Start;
  /** The person types the lines, so the draft has none yet. */
  isEmpty: boolean;
  /** A dry run has answered. */
  isTried: boolean;
  go(step: Step): void;
}

/** The market's figures for the new profile, but for those that the person changed and the price of fuel. */
export function withNewDefaults({ use, defaults }: UseFigures, market: PlanUse): UseFigures {
  const { fuel_minor_per_l, fuel_from } = use.fuel_minor_per_l ? use : market;
  const fresh = { ...market, fuel_minor_per_l, fuel_from };
  const changed = Object.entries(use).filter(([key, value]) => typeof value === 'number' && value !== defaults[key]);
  return { use: { ...fresh, ...Object.fromEntries(changed) }, defaults: fresh };
}

export function startOf({
  isYacht,
  monthsOfHistory,
  from,
}: Pick<Wizard, 'isYacht' | 'monthsOfHistory' | 'from'>): Start {
  return isYacht || monthsOfHistory >= MONTHS_NEEDED ? from : 'market';
}
