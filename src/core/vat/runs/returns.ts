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

/** The kept runs, the newest first. If a period was kept several times, only the last run counts. */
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

/** In days, by how much two months or two quarters may differ in length. */
const ALIKE_WITHIN = 3;

const lengthOf = ({ from, to }: Period) => daysBetween(from, to);
const unlike = (one: Period, other: Period) => Math.abs(lengthOf(one) - lengthOf(other));
export const areAlike = (one: Period, other: Period) => unlike(one, other) <= ALIKE_WITHIN;

/**
 * Whether the run is only a look to a run of these days. No state takes a return of the year so far, though that may be nearly as
 * long as a quarter. Two months are a return only to other runs of two months, since only Norway and Ireland ask for them.
 */
function isLookTo(period: Period, run: Period): boolean {
  const areOfTwoMonths = [period, run].every((days) => isOfMonths(2, days));
  return !areOfTwoMonths && !FILINGS.some((filing) => isReturnPeriod(filing, run));
}

/**
 * Whether the run only sums up others, as one of the whole year does with its quarters. It doesn't if the year is the return, and
 * the quarters were looks. Nor does a quarter of which the accountant got one month by itself.
 */
function isSum(run: KeptRun, runs: readonly KeptRun[]): boolean {
  const parts = runs.filter((part) => part !== run && run.from <= part.from && part.to <= run.to);
  const filed = parts.filter(({ isNoReturn }) => isNoReturn !== null);
  const isReturn = !run.isNoReturn && filed.length > 0 && filed.every(({ isNoReturn }) => isNoReturn);
  return sumBy(parts, (part) => lengthOf(part) + 1) > lengthOf(run) && !isReturn;
}

/**
 * The kept runs that are the returns before and after this period. They follow each other and share no days, so a run of the year
 * so far isn't among them, beside its quarters. If one state takes a return each month and another each quarter, the months follow
 * the months, and not the quarters.
 */
export function otherReturns(period: Period, runs: readonly KeptRun[]): KeptRun[] {
  const isLook = (run: Period) => isLookTo(period, run);
  const beside = runs.filter(
    (run) => run.from <= period.to && run.to >= period.from && !isLook(run) && !areAlike(run, period),
  );
  const isOfOtherKind = (run: KeptRun) => beside.some((other) => areAlike(run, other));
  // A quarter isn't taken for a sum here, since the accountant may have got each of its months by itself.
  const isQuarterToo = (run: KeptRun) => [period, run].every((days) => isOfMonths(3, days));
  const isSide = (run: KeptRun) => isLook(run) || (beside.length === 0 && !isQuarterToo(run) && isSum(run, runs));
  const likeliest = runs.toSorted(
    (one, other) =>
      Number(isOfOtherKind(one)) - Number(isOfOtherKind(other)) ||
      Number(isSide(one)) - Number(isSide(other)) ||
      unlike(one, period) - unlike(other, period),
  );
  /** The nearest of these runs and, if several are as near, the likeliest. */
  const nearest = (among: readonly KeptRun[], daysTo: (run: KeptRun) => number) =>
    minBy(
      among.filter((run) => daysTo(run) > 0),
      daysTo,
    );
  // A look is used only if nothing else is there: it may have been kept for days whose return never was.
  const noLooks = likeliest.filter((run) => !isLook(run));
  // The runs before this one may be of another kind: the first month that is filed by itself follows a quarter.
  const before = (day: string) => {
    const daysTo = ({ to }: KeptRun) => daysBetween(to, day);
    return nearest(noLooks, daysTo) ?? nearest(likeliest, daysTo);
  };
  // The run after this one is of the same kind, or else a longer one: the first year that is filed as a whole also follows a
  // quarter.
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
