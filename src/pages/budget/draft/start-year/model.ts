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
  /** Her last plan's figures, else the market's. */
  defaults: PlanUse;
  /** The market's own for the profile as it was when the figures last followed it. */
  marketUse: PlanUse;
}

export interface Wizard extends UseFigures {
  readonly ctx: BudgetContext;
  readonly panel: SidePanel;
  readonly market: FlowSpec<'seed'>['start']['market'];
  /** The draft's. The market's figures are in euros. */
  readonly currency: string;
  readonly isYacht: boolean;
  readonly monthsOfHistory: number;
  readonly profile: PlanProfile;
  /** The profile has changed since the use figures last followed the market. */
  isUseBehind: boolean;
  from: Start;
  /** The person types the lines, so the draft has none yet. */
  isEmpty: boolean;
  /** A dry run has answered. */
  isTried: boolean;
  go(step: Step): void;
}

/** The figures that the market has otherwise for the new profile change with it, but for those that the person has typed. */
export function withNewDefaults({ use, defaults, marketUse }: UseFigures, market: PlanUse): UseFigures {
  const moved = Object.entries(market).filter(([key, figure]) => figure !== marketUse[key]);
  const untouched = moved.filter(([key]) => use[key] === defaults[key]);
  return {
    use: { ...use, ...Object.fromEntries(untouched) },
    defaults: { ...defaults, ...Object.fromEntries(moved) },
    marketUse: market,
  };
}

export function startOf({
  isYacht,
  monthsOfHistory,
  from,
}: Pick<Wizard, 'isYacht' | 'monthsOfHistory' | 'from'>): Start {
  return isYacht || monthsOfHistory >= MONTHS_NEEDED ? from : 'market';
}
