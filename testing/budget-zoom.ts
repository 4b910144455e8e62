/** A window of a budget that holds one line and the payments given. */

import type { Zoom } from '#pages/budget/overview/zoom/model';
import { type BarUnit, type WindowKind, windowOf } from '#pages/charts/windows';
import { twelve } from '#shared/budget/engine/spreads';
import type { DayRow } from '#shared/budget/series/day-rows';
import { planSeries } from '#shared/budget/series/plan-series';

/**
 * The plan's as_of, the default anchor of a window and the zoom's own today all use this day, so
 * they agree.
 */
export const TODAY = '2026-10-19';
const PLAN = { fiscal_year: 2026, start_month: 1, as_of: TODAY };

/**
 * Spreads `money` last, so it replaces the zero amounts and any other default: PAYROLL swaps the
 * kind 'txn' for 'payroll_run' and keeps paid and awaiting at 0. The line 'fuel' and head 'O01'
 * match the one line that `seriesOf` plans.
 */
export function row(on: string, what: string, money: Partial<DayRow>): DayRow {
  const none = { paid_minor: 0, committed_minor: 0, awaiting_minor: 0 };
  return { on, what, line: 'fuel', head: 'O01', target: what, kind: 'txn', state: null, ...none, ...money };
}

export const PAYROLL = row('2026-10-30', 'Payroll', { kind: 'payroll_run', committed_minor: 400_000 });

/** One line, planned at €100 a day in October. */
export function seriesOf(window: Parameters<typeof planSeries>[0]['window'], days: DayRow[]) {
  // Gives an entry for each day, even where the amount is 0. The paid list drops those zeros
  // below; the committed one keeps them.
  const amounts = (kind: 'paid_minor' | 'committed_minor') => days.map((day) => ({ on: day.on, minor: day[kind] }));
  // October has 31 days, so 310,000 a month comes to 10,000 minor units a day.
  const plan = { method: 'monthly', monthly_minor: twelve(310_000), to_come_minor: 0, committed_future_minor: 0 };
  const paid = amounts('paid_minor').filter(({ minor }) => minor);
  const line = { id: 'fuel', name: 'Fuel', head: 'O01', bucket: 'operational', ...plan, paid } as const;
  return planSeries({ plan: PLAN, lines: [{ ...line, committed: amounts('committed_minor') }], window });
}

export function zoomOf(
  kind: WindowKind,
  days: DayRow[],
  { anchor = TODAY, unit }: { anchor?: string; unit?: BarUnit } = {},
): Zoom {
  const window = windowOf(kind, anchor, PLAN);
  // A unit from the caller wins over the window's own. The series and the zoom both take this
  // value, so the bars match their label.
  const bars = unit ?? window.unit;
  const view = { ...seriesOf({ from: window.from, to: window.to, unit: bars }, days), bands: [] };
  return { window, unit: bars, view, days, today: TODAY, asOfTime: '08:30', ccy: 'EUR', spent: 'Paid' };
}
