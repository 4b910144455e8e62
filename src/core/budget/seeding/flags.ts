/** The warnings of a draft that strays from last year, and their sentences. */
import { big, rhu } from '#shared/budget/engine/exact';
import type { LineBody } from '#shared/budget/plan/records';
import { sumBy, unique } from '#shared/collections';
import { isPresent } from '#shared/values';
import { formatNumber, money0 } from '#shared/written-money';
import type { LastYear, LastYearEntry } from './last-year';
import type { SeedFlag } from './records';

/**
 * The last 12 months span two calendar years, so they are named without a year, and `lastYear` is
 * not used.
 */
function outturnName(from: LastYearEntry['from'], lastYear: number | null): string {
  if (from === 'last12') return 'the last 12 months';
  return `the ${lastYear} ${from === 'budget' ? 'budget' : 'outturn'}`;
}

/** The heads whose draft is more than a tenth off last year, but for those that are flagged already. */
export function offOutturnFlags(
  lines: readonly LineBody[],
  lastYear: LastYear,
  raised: readonly SeedFlag[],
): SeedFlag[] {
  // Each head is judged once, however many lines it has, and lines without a head are left out.
  return unique(lines.map((line) => line.head).filter(isPresent)).flatMap((head): SeedFlag[] => {
    const entry = lastYear[head];
    // Last year's figure must be above zero, since it is the divisor below.
    if (!entry || entry.outturn_minor <= 0 || raised.some((flag) => flag.head === head)) return [];
    const { outturn_minor, from: outturn_from } = entry;
    const draft_minor = sumBy(lines, (line) => (line.head === head ? line.annual_minor : 0));
    const delta = draft_minor - outturn_minor;
    // Multiplying keeps the test in whole numbers. Exactly a tenth passes: against 1000, a draft
    // of 1100 raises nothing and one of 1101 does.
    if (Math.abs(delta) * 10 <= outturn_minor) return [];
    // The product is taken as a bigint so that large sums lose no digits. 1150 against 1000 gives
    // 1500, and a draft below last year gives a negative figure.
    const delta_bp = rhu(big(delta) * 10_000n, outturn_minor);
    return [{ head, kind: 'off_outturn', draft_minor, outturn_minor, outturn_from, delta_bp }];
  });
}

export function flagWords(flag: SeedFlag, fiscalYear: number, currency?: string): string {
  if (flag.kind === 'payroll_under_market') {
    return `The payroll roster × 1.30 gives ${money0(flag.roster_minor, currency)}, and the market’s lowest figure is ${money0(flag.market_minor, currency)}. Check every crew member is on Payroll before proposing.`;
  }
  // The kinds that remain both compare with last year, so they share this phrase.
  const outturn = `${outturnName(flag.outturn_from, fiscalYear - 1)} of ${money0(flag.outturn_minor, currency)}`;
  if (flag.kind === 'payroll_under_outturn') {
    return `The payroll roster × 1.30 gives ${money0(flag.roster_minor, currency)}, more than 10% under ${outturn} — that is kept. Check every crew member is on Payroll before proposing.`;
  }
  // Basis points are rounded to tenths of a percent, and a whole percent is written without a
  // decimal: 1234 reads 12.3 and 1200 reads 12. The sign is dropped, as the words above and under
  // carry it.
  const tenths = rhu(Math.abs(flag.delta_bp), 10);
  const percent = formatNumber(tenths / 10, tenths % 10 ? 1 : 0);
  return `${percent}% ${flag.delta_bp > 0 ? 'above' : 'under'} ${outturn} — check it before proposing.`;
}

/** The note on a payroll line that keeps last year's figure. */
export function keptPayrollNote(
  rosterMinor: number,
  keptMinor: number,
  entry: LastYearEntry,
  currency?: string,
): string {
  // The year comes from the entry itself, while `flagWords` counts back one from the draft's.
  const year = outturnName(entry.from, entry.fiscal_year);
  return `The payroll roster gives ${money0(rosterMinor, currency)} a year with on-costs, more than 10% under ${year} of ${money0(keptMinor, currency)} — ${year} is kept; check the roster before proposing`;
}
