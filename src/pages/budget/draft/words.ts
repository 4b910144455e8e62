/** What the draft editor and its sheets say of a line, and of the plan's way back to the owner. */
import { driverValue } from '#shared/budget/engine/phasing';
import { lineLocked } from '#shared/budget/plan/bodies';
import type { Suggestion } from '#shared/budget/plan/facts';
import type { DriverComponent } from '#shared/budget/plan/records';
import type { BudgetReport, ReportLine } from '#shared/budget/report/records';
import { nowIso } from '#shared/clock';
import { sumBy } from '#shared/collections';
import { joinPresent } from '#shared/text';
import { dayLong, nearTime } from '#shared/written-days';
import { dayOf } from '#shared/zones';
import { lifeOf } from '../approval/story';
import type { BudgetContext, YearContext } from '../frame/context';
import { bodyOf, bucketLines, wholeYear } from '../frame/plan-lines';
import { rangeWords } from '../lines/rows';
import { fiscalMonthName } from '../words/days';
import { screenMoney0, screenMoney2 } from '../words/money';
import { driverKeyWords } from '../words/projection';

type Band = NonNullable<Suggestion['band']>;

export const NOT_LOCKED = 'open';

const LOCKING_SOURCES: Partial<Record<string, string>> = {
  payroll: 'from the payroll roster',
  contract: 'from the contract',
  job_plan: 'from the job plan',
};

/** Of a fiscal month, which may be counted on round the year. */
export function monthName({ plan }: { plan: { start_month: number } }, index: number, long = false): string {
  const name = fiscalMonthName(plan.start_month, index);
  return long ? name : name.slice(0, 3);
}

/** The planned and the operational lines: those that make up the total. */
export function draftLines({ lines }: BudgetReport, bucket?: 'planned' | 'operational'): ReportLine[] {
  return bucketLines(lines).filter((line) => !bucket || line.bucket === bucket);
}

export function draftSum(lines: readonly ReportLine[]): number {
  return sumBy(lines, (line) => line.budget_minor);
}

/** The total, when it was set in answer to the owner's request. */
export function setAfterAsk(ctx: YearContext) {
  const { asked, totalSet } = lifeOf(ctx);
  return asked && totalSet && totalSet.at > asked.at ? totalSet : null;
}

/** The same, while the draft still comes to it. A line changed since then has moved the total. */
export function standingTotal(ctx: YearContext) {
  const total = setAfterAsk(ctx);
  return total?.total_minor === wholeYear(ctx).totals.budget_minor ? total : null;
}

/** "€480,000 · €479,962.40 exactly" */
export function exactWords(total: { target_minor: number; total_minor: number }, ccy: string): string {
  return `${screenMoney0(total.target_minor, ccy)} · ${screenMoney2(total.total_minor, ccy)} exactly`;
}

/** The day of the latest proposal, which is the one that came back. */
export function proposalDay(ctx: YearContext): string | null {
  const { first, proposed } = lifeOf(ctx);
  const at = proposed?.at ?? first?.at;
  return at ? dayLong(at, ctx.report.plan.time_zone) : null;
}

export function planTime({ report }: YearContext, at: string): string {
  return nearTime(at, report.plan.time_zone);
}

export function nowWords(ctx: YearContext, withDay = false): string {
  const now = nowIso();
  return joinPresent([withDay && dayLong(dayOf(now, ctx.report.plan.time_zone)), planTime(ctx, now)], ' ');
}

export function sheetTitle({ fy }: BudgetContext, what: string): string {
  return `Budget ${fy} · draft · ${what}`;
}

/** When lines were last shaped from the calendar. */
export function lastShaped(ctx: YearContext): string | undefined {
  return ctx.report.lines
    .flatMap(({ qzid }) => bodyOf(ctx, qzid)?.shape?.at ?? [])
    .sort()
    .at(-1);
}

export function suggestionOf({ facts }: BudgetContext, line: ReportLine): Suggestion {
  return facts?.suggest[line.qzid] ?? {};
}

export function atSuggestion(ctx: BudgetContext, line: ReportLine): boolean {
  const { from, suggested_minor } = suggestionOf(ctx, line);
  return from === 'driver' && suggested_minor === line.budget_minor;
}

/** Nothing within a tenth of last year's outturn. */
export function offOutturn(draft: number, outturn: number | undefined, fy: number): string | null {
  if (!outturn || outturn < 0) return null;
  const gap = Math.abs(draft - outturn);
  if (gap * 10 <= outturn) return null;
  return `${Math.round((gap * 100) / outturn)}% ${draft > outturn ? 'above' : 'below'} the ${fy - 1} outturn`;
}

export function bandEnds({ low_minor, high_minor }: Band, ccy: string): string {
  return rangeWords(low_minor, high_minor, ccy);
}

export function bandPlace(minor: number, band: Suggestion['band']): string {
  if (!band) return 'no market band';
  if (minor < band.low_minor) return 'below the market band';
  return minor > band.high_minor ? 'above the market band' : 'inside the market band';
}

/** The line that a share of other lines follows. */
export function baseOf(ctx: YearContext, line: ReportLine): ReportLine | undefined {
  const heads = bodyOf(ctx, line.qzid)?.pct?.heads ?? [];
  return ctx.report.lines.find(({ qzid, head }) => qzid !== line.qzid && head !== null && heads.includes(head));
}

export function baseName(ctx: YearContext, line: ReportLine): string {
  return baseOf(ctx, line)?.name ?? 'its base lines';
}

export function followersOf(ctx: YearContext, line: ReportLine): ReportLine[] {
  return ctx.report.lines.filter((other) => other.method === 'pct_of_lines' && baseOf(ctx, other)?.qzid === line.qzid);
}

export function lockWord(ctx: YearContext, line: ReportLine): string {
  const body = bodyOf(ctx, line.qzid);
  const method = body?.method ?? line.method;
  const source = body?.source ?? line.source;
  if (!lineLocked({ locked: body?.locked, source, method })) return NOT_LOCKED;
  if (method === 'driver') return 'follows the use';
  if (method === 'pct_of_lines') return `follows ${baseName(ctx, line)}`;
  return LOCKING_SOURCES[source ?? ''] ?? 'locked';
}

/** Those that hold more than twice the line's smallest month. */
export function busyMonths(report: Parameters<typeof monthName>[0], months: readonly number[]): string[] {
  if (months.length !== 12) return [];
  const least = Math.min(...months);
  return months.flatMap((minor, index) => (minor > 2 * least ? monthName(report, index, true) : []));
}

export function compsOf(ctx: BudgetContext, line: ReportLine): readonly DriverComponent[] {
  return bodyOf(ctx, line.qzid)?.driver?.components ?? line.components ?? [];
}

export function fmtN(number: number): string {
  return number.toLocaleString('en-GB', { maximumFractionDigits: 3 });
}

export function isLitres({ unit }: DriverComponent): boolean {
  return unit === 'L';
}

export function litresAnHour({ factor_milli = 1000 }: DriverComponent): number {
  return factor_milli / 1000;
}

export function countedWords({ key }: DriverComponent): string | null {
  return key ? driverKeyWords(key) : null;
}

/** "54,000 L × €1.52 + 300 h × €12". `parts` adds each piece's money, and `long` says what the hours count. */
export function useWords(components: readonly DriverComponent[], ccy: string, { parts = false, long = false } = {}) {
  const piece = (quantity: string, rate: number, counted: readonly DriverComponent[]) => {
    const money = parts ? ` (${screenMoney0(sumBy(counted, driverValue), ccy)})` : '';
    return `${quantity} × ${screenMoney2(rate, ccy).replace(/\.00$/, '')}${money}`;
  };
  const fuel = components.filter(isLitres);
  const litres = sumBy(fuel, (each) => each.qty * litresAnHour(each));
  const others = components
    .filter((each) => !isLitres(each))
    .map((each) => piece(`${fmtN(each.qty)} ${unitOf(each, long)}`, each.rate_minor, [each]));
  return joinPresent([fuel[0] && piece(`${fmtN(litres)} L`, fuel[0].rate_minor, fuel), ...others], ' + ');
}

/** Only hours shorten to "h": guest-days and nights are always named. */
function unitOf(component: DriverComponent, long: boolean): string {
  const words = countedWords(component) ?? 'h';
  return !long && words.endsWith(' h') ? 'h' : words;
}
