/** The runs that were kept, and which of them are returns that follow each other. */
import { sql } from '#core/store/db';
import { minBy, sumBy, uniqueBy } from '#shared/collections';
import { daysBetween } from '#shared/days';
import { FILINGS } from '../profile/record';
import { isOfMonths, isReturnPeriod } from './filings';
import type { Period } from './record';

export interface KeptRun extends Period {
  runId: string;
  /** 1 where the company's states take no return for these days. Null where it has nothing to file. */
  isNoReturn?: number | null;
}

/** The newest first, and of each period only that. */
export function keptRuns(primary: number): KeptRun[] {
  const runs = sql<KeptRun>(`
    SELECT run_id AS runId, period_from AS "from", period_to AS "to", (
      SELECT min(value ->> 'otherFiling' IS NOT NULL) FROM json_each(iif(json_valid(summary), summary, '{}'), '$.returns')
    ) AS isNoReturn
    FROM vat_runs WHERE managed_client_id = ?
    ORDER BY created_at DESC, rowid DESC
  `).all(primary);
  return uniqueBy(runs, ({ from, to }) => `${from} ${to}`);
}

/** Days by which two months differ, or two quarters. */
const ALIKE_WITHIN = 3;

const lengthOf = ({ from, to }: Period) => daysBetween(from, to);
const unlike = (one: Period, other: Period) => Math.abs(lengthOf(one) - lengthOf(other));
export const areAlike = (one: Period, other: Period) => unlike(one, other) <= ALIKE_WITHIN;

/**
 * The year so far is kept as a look, though it may be nearly as long as a quarter. Two months, which Norway and Ireland ask for, are
 * a return only to other runs of two months.
 */
function isLookTo(period: Period, run: Period): boolean {
  const areOfTwoMonths = [period, run].every((days) => isOfMonths(2, days));
  return !areOfTwoMonths && !FILINGS.some((filing) => isReturnPeriod(filing, run));
}

/**
 * A run of the whole year sums up its quarters, unless the year is the return and they were looks. A quarter is no sum of the
 * one month that its accountant got by itself.
 */
function isSum(run: KeptRun, runs: readonly KeptRun[]): boolean {
  const parts = runs.filter((part) => part !== run && run.from <= part.from && part.to <= run.to);
  const filed = parts.filter(({ isNoReturn }) => isNoReturn !== null);
  const isReturn = !run.isNoReturn && filed.length > 0 && filed.every(({ isNoReturn }) => isNoReturn);
  return sumBy(parts, (part) => lengthOf(part) + 1) > lengthOf(run) && !isReturn;
}

/**
 * Those of other days, which follow each other without sharing any: beside the quarters, a run of the year so far is a look and
 * no return. Where one state takes a return each quarter and another each month, the months follow no quarter.
 */
export function otherReturns(period: Period, runs: readonly KeptRun[]): KeptRun[] {
  const isLook = (run: Period) => isLookTo(period, run);
  const beside = runs.filter(
    (run) => run.from <= period.to && run.to >= period.from && !isLook(run) && !areAlike(run, period),
  );
  const isOfOtherKind = (run: KeptRun) => beside.some((other) => areAlike(run, other));
  // The accountant may have got each month of the last quarter by itself.
  const isQuarterToo = (run: KeptRun) => [period, run].every((days) => isOfMonths(3, days));
  const isSide = (run: KeptRun) => isLook(run) || (beside.length === 0 && !isQuarterToo(run) && isSum(run, runs));
  const likeliest = runs.toSorted(
    (one, other) =>
      Number(isOfOtherKind(one)) - Number(isOfOtherKind(other)) ||
      Number(isSide(one)) - Number(isSide(other)) ||
      unlike(one, period) - unlike(other, period),
  );
  /** Of those as near, the likeliest. */
  const nearest = (among: readonly KeptRun[], daysTo: (run: KeptRun) => number) =>
    minBy(
      among.filter((run) => daysTo(run) > 0),
      daysTo,
    );
  // A look may have been kept in days whose return was not.
  const noLooks = likeliest.filter((run) => !isLook(run));
  // The first month that is filed by itself follows a quarter.
  const before = (day: string) => {
    const daysTo = ({ to }: KeptRun) => daysBetween(to, day);
    return nearest(noLooks, daysTo) ?? nearest(likeliest, daysTo);
  };
  // So does the first year that is filed at once.
  const ofItsKind = likeliest.filter((run) => !isOfOtherKind(run));
  const longer = noLooks.filter((run) => lengthOf(run) > lengthOf(period));
  const after = (day: string) => {
    const daysTo = ({ from }: KeptRun) => daysBetween(day, from);
    return nearest(ofItsKind, daysTo) ?? nearest(longer, daysTo);
  };
  const returns: KeptRun[] = [];
  for (let run = before(period.from); run; run = before(run.from)) returns.push(run);
  for (let run = after(period.to); run; run = after(run.to)) returns.push(run);
  return returns;
}
