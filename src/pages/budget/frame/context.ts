/** The one record from which every view of the budget is drawn. */

import type { Bridge } from '#bridge/page-bridge';
import type { SeedResult } from '#core/budget/seeding/records';
import type { CashPlace } from '#pages/cash/forecast/state';
import type { Measure } from '#pages/charts/budget/words';
import type { Band } from '#pages/charts/geometry/budget';
import type { BarGroup } from '#pages/charts/window-control';
import type { BarUnit, NamedPeriod, TimeWindow } from '#pages/charts/windows';
import type { Child, Content } from '#pages/kit/el';
import type { Surface } from '#pages/kit/surfaces';
import type { LedgerFilter } from '#pages/navigation/ledger-link';
import { monthsInto } from '#shared/budget/engine/calendar';
import type { Basis, BudgetReport } from '#shared/budget/report/records';
import type { DayRow } from '#shared/budget/series/day-rows';
import type { SeriesQuery, SeriesView } from '#shared/budget/series/view';
import { dayParts } from '#shared/days';
import type { AppFlavor } from '#shared/edition';
import type { Flows } from './side-panel';

type Answer<Name extends keyof Bridge> = Bridge[Name] extends (...args: never[]) => infer Given
  ? Awaited<Given>
  : never;
type Granted<Name extends keyof Bridge> = Extract<Answer<Name>, { ok: true }>;

export type BudgetState = Answer<'budget2State'>;
export type PlanDetail = NonNullable<Answer<'budget2Plan'>>;
export type SeedStart = Answer<'budget2SeedStart'>;
export type SeriesAnswer = Granted<'b0250Series'>;
export type { DayRow, SeriesQuery, SeriesView };

export const BUDGET_VIEWS = [
  'overview',
  'planned',
  'operational',
  'lines',
  'grid',
  'calendar',
  'cash',
  'charters',
  'versions',
  'maintenance',
  'group',
  'dept',
  'approval',
] as const;

export type BudgetView = (typeof BUDGET_VIEWS)[number];

/** What a reload leaves in the screen memory. It outlasts a change of view. */
interface LastingMemory {
  /** The shell's crumb, before the budget's own. */
  baseCrumb: string;
  bands: Band[];
  /** The owner's latest question on next year's proposal. */
  nextAsk?: string | null;
  dept?: Granted<'b0250Dept'> | null;
  deptError?: string | null;
}

/** What one view tells another, or the frame. A view keeps its own state with `perView`. */
export interface ViewMemory {
  'first:start'?: 'last' | 'market' | 'hand';
  'approval.ask'?: boolean;
  'cal.shape'?: 'open';
  /** The period whose months the overview of a coming year shows. */
  'y.period'?: NamedPeriod | null;
  'grid.mode'?: 'month' | 'day';
  /** The period of the charter that the Charters tab shows. */
  charter?: string | null;
  /** What the Cash tab shows in place of the forecast. */
  'cash.place'?: CashPlace;
}

/** A field that is left out stays as it is, but for `line`. */
export interface Destination {
  line?: string | null;
  group?: string | null;
  dept?: string | null;
  win?: TimeWindow | null;
  fy?: number;
  /** What the screen memory holds on arrival. */
  memory?: ViewMemory;
}

/** What a page puts in the window's head. A field that is left out gets the frame's default. */
export interface Head {
  title?: string;
  crumbs?: string[];
  chips?: Child[];
  sub?: string;
  actions?: Content;
  /** For a page whose figures are not the report's: how fresh they are, and the footer's words for that. */
  source?: { status: string; footer: string };
}

/** Places on the budget's pages that other features fill. */
export type Slots = Partial<Record<'ownerReport' | 'export' | 'nextTopUp', (ctx: YearContext) => Child>>;

export interface BudgetContext {
  readonly s: Surface;
  readonly page: HTMLElement;
  readonly mcId: number;
  readonly label: string;
  readonly flavor: AppFlavor;
  readonly st: BudgetState;
  readonly readOnly: boolean;
  /** The person sees one department's lines, and not the whole budget. */
  readonly deptSeat: boolean;
  readonly flows: Flows;
  readonly slots: Slots;

  fy: number;
  view: BudgetView;
  /** "all", "off", "season" for every season together, or "season:" and one season's key. */
  season: string;
  basis: Basis;
  compare: boolean;
  openLine: string | null;
  dept: string | null;
  group: string | null;
  /** Null for the whole year. */
  win: TimeWindow | null;
  unit: BarUnit | null;
  by: BarGroup;
  measure: Measure;
  period: NamedPeriod | null;
  /** A draft that is looked at before it is made. */
  preview: SeedResult | null;
  ui: LastingMemory & ViewMemory;
  /** Opens the screen that has taken the budget's place, as the head's Refresh does anew. */
  aside: ((ctx: YearContext) => Promise<void>) | null;

  report: BudgetReport | null;
  /** Why the report could not be read. */
  failure: string | null;
  detail: PlanDetail | null;
  next: BudgetReport | null;
  marketRates: Answer<'budget2Market'>['rates'] | null;
  readAt: string | null;
  /** Counts the reloads that have landed. */
  reads: number;
  /** These three come from the network service, after the first paint. */
  charters: Answer<'budget2Charters'> | null;
  facts: Granted<'b0250Facts'>['facts'] | null;
  people: Answer<'b0250People'>;

  ccy(): string;
  /** Reads the year again and paints. It never rejects, and does not wait for the network service. */
  reload(): Promise<void>;
  paint(): void;
  go(view: BudgetView): void;
  goTo(view: BudgetView, destination?: Destination): void;
  toLedger(filter: LedgerFilter): void;
}

/** The context of a year that has a budget. A reload may take the report away, so read it before any `await`. */
export type YearContext = BudgetContext & { report: BudgetReport };

export function hasReport(ctx: BudgetContext): ctx is YearContext {
  return ctx.report !== null;
}

/** The owner's edition, which reads and decides but changes nothing. */
export function isViewOnly({ flavor }: Pick<BudgetContext, 'flavor'>): boolean {
  return flavor === 'lanternwick';
}

export function hasBegun({ report }: Pick<BudgetContext, 'report'>): boolean {
  return report !== null && report.plan.elapsed_bp > 0;
}

/** Nothing is planned or asked for in it any more. */
export function isOver({ report, st }: Pick<YearContext, 'report' | 'st'>): boolean {
  const { year, month } = dayParts(st.today);
  return monthsInto(report.plan, year, month) > 11;
}

/** A bill or an order can belong to a year that has not begun. */
export function hasMoney({ report: { totals } }: { report: Pick<BudgetReport, 'totals'> }): boolean {
  return totals.spent_minor + totals.committed_minor !== 0;
}

/** A yacht's year that has begun on a plan in force. */
export function isRunningYear({ report }: Pick<BudgetContext, 'report'>): boolean {
  return (
    report?.plan.kind === 'vessel' && hasBegun({ report }) && ['approved', 'revising'].includes(report.plan.status)
  );
}
