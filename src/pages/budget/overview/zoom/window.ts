/** The windows of the zoom: their names, their queries, and the ways from one to the next. */
import { takeKey } from '#pages/charts/keys';
import { type TimeWindow, type WindowKind, windowOf } from '#pages/charts/windows';
import { WORDS_0250 } from '#shared/budget/words/screen-table';
import { dayLong, monthName } from '#shared/written-days';
import type { SeriesQuery, YearContext } from '../../frame/context';
import { perView } from '../../frame/kept-reads';
import { showWindow, windowNow, yearWindow } from '../../frame/windows';

const WIDER: Partial<Record<WindowKind, WindowKind>> = { day: 'week', week: 'month', month: 'quarter' };

/** Set while a new window waits to take the focus over from the one that opened it. */
const handover = perView(() => ({ isDue: false }));

export function windowName({ kind, n, from, name, fy }: TimeWindow): string {
  const names: Record<WindowKind, string> = {
    year: String(fy),
    half: `H${n}`,
    quarter: `Q${n}`,
    month: monthName(from),
    week: `W${n}`,
    day: dayLong(from),
    period: name || WORDS_0250.window.period,
  };
  return names[kind];
}

/** A series cannot start before the plan's year, as a week or a charter over the new year would. */
export function inYear(ctx: YearContext, day: string): string {
  const { from } = yearWindow(ctx.report.plan);
  return day < from ? from : day;
}

/** Every day of a span in total, with the payments behind them. */
export function byDays(ctx: YearContext, from: string, to: string): SeriesQuery {
  return { from: inYear(ctx, from), to, unit: 'day', by: 'total', days: true };
}

export function windowAround(ctx: YearContext, kind: WindowKind, day: string): TimeWindow {
  return { ...windowOf(kind, inYear(ctx, day), ctx.report.plan), fy: ctx.fy };
}

export function goUp(ctx: YearContext): void {
  const { kind, from } = windowNow(ctx);
  handFocusOver(ctx);
  showWindow(ctx, windowAround(ctx, WIDER[kind] ?? 'year', from));
}

export function handFocusOver(ctx: YearContext): void {
  handover(ctx).isDue = true;
}

/** Lets the keyboard go on in a window that a chart has just opened. */
export function takeFocusOver(ctx: YearContext, host: HTMLElement): void {
  if (!handover(ctx).isDue) return;
  // The page is put in place only after it is drawn. The next key comes after that.
  queueMicrotask(() => {
    if (!host.isConnected) return;
    handover(ctx).isDue = false;
    // Meanwhile the person may have gone elsewhere.
    if (document.activeElement !== document.body) return;
    (host.querySelector<SVGElement | HTMLElement>('svg[tabindex="0"], td[tabindex="0"]') ?? host).focus({
      preventScroll: true,
    });
  });
}

export function goUpOnKeys(ctx: YearContext, element: HTMLElement): void {
  element.addEventListener('keydown', (event) => {
    if (event.key !== 'Escape' && event.key !== 'Backspace') return;
    takeKey(event);
    goUp(ctx);
  });
}
