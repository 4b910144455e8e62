/** What a version freezes of a plan, and whether a revision moves far enough from it to need the owner again. */
import { sha256 } from '@noble/hashes/sha2.js';
import { bytesToHex, utf8ToBytes } from '@noble/hashes/utils.js';
import { sumBy } from '#shared/collections';
import { stableStringify } from '#shared/stable-json';
import { parseStamp } from '#shared/stamps';
import { compareText } from '#shared/text';
import { numberOr } from '#shared/values';
import { exceedsBp } from '../engine/exact';
import { twelve } from '../engine/spreads';
import { rulesOf, type StoredRules } from '../rules/approvals';
import { inTotal } from './bodies';
import type { Keyed, LineBody, MoveBody, PlanTotals, VersionBody, VersionLine } from './records';

type TotalledLine = Pick<LineBody, 'bucket' | 'head' | 'annual_minor'>;
type ComparedTotals = Omit<PlanTotals, 'reserve_minor'>;

export type RevisionVerdict = { needs_owner: boolean; why: ('total' | 'planned' | 'operational')[] };

/** The reserve is never part of the total, and the charterer's money is in no figure. */
export function planTotals(lines: readonly TotalledLine[]): PlanTotals {
  const totals = { total_minor: 0, planned_minor: 0, operational_minor: 0, reserve_minor: 0 };
  for (const line of lines) {
    const year = line.annual_minor ?? 0;
    // This check comes first, so a line with head P11 counts as reserve whatever its bucket. A
    // `single` line that belongs to the total is added to the planned figure.
    if (line.bucket === 'reserve' || line.head === 'P11') totals.reserve_minor += year;
    else if (inTotal(line)) totals[line.bucket === 'operational' ? 'operational_minor' : 'planned_minor'] += year;
  }
  return { ...totals, total_minor: totals.planned_minor + totals.operational_minor };
}

/**
 * Each figure is measured against its own base, and a cut weighs as much as a raise because only
 * the size of the difference counts. With a limit of 500 basis points, 100,000 may move by 5,000
 * but not by 5,001. The reserve is not compared at all.
 */
export function revision(base: ComparedTotals, next: ComparedTotals, stored?: StoredRules): RevisionVerdict {
  const rules = rulesOf(stored);
  const why = (['total', 'planned', 'operational'] as const).filter((figure) => {
    const [before, after] = [base[`${figure}_minor`], next[`${figure}_minor`]];
    const threshold = figure === 'total' ? rules.reapprove_total_bp : rules.reapprove_bucket_bp;
    return exceedsBp(Math.abs(after - before), before, threshold);
  });
  return { needs_owner: why.length > 0, why };
}

export function revisionNeedsOwner(
  base: ComparedTotals,
  lines: readonly TotalledLine[],
  rules?: StoredRules,
): RevisionVerdict {
  return revision(base, planTotals(lines), rules);
}

/**
 * Sorting by `qzid` makes the result independent of the order in which rows arrive. `filter` has
 * already made a new array, so the sort leaves the caller's rows in place.
 */
export function versionLines(rows: readonly Keyed<Partial<LineBody>>[]): VersionLine[] {
  const whole = (figure: unknown) => Math.trunc(numberOr(figure, 0));
  return rows
    .filter((row) => !row.body._deleted)
    .sort((left, right) => compareText(left.qzid, right.qzid))
    .map(({ qzid, body }) => ({
      line: qzid,
      head: body.head ?? null,
      bucket: body.bucket ?? 'single',
      annual_minor: whole(body.annual_minor),
      monthly_minor: body.monthly_minor?.map(whole) ?? twelve(0),
    }));
}

/** A version's lines, with the money that was moved between them since. */
export function linesInForce(
  { approved, told, lines }: Pick<VersionBody, 'approved' | 'told' | 'lines'>,
  moves: readonly MoveBody[],
): VersionLine[] {
  const frozenAt = parseStamp(approved?.at ?? told?.at ?? '');
  // A move decided at the very moment of freezing counts as later. One without a decision goes by
  // the time it was asked.
  const since = moves.filter(
    ({ state, decided, asked }) => state === 'applied' && parseStamp((decided ?? asked).at) >= frozenAt,
  );
  // A move of 300 from A to B gives A -300 and B +300, so their sum holds. One from a line to
  // itself gives 0.
  const movedOnto = (line: string) =>
    sumBy(since, ({ from, to, amount_minor }) => (Number(to === line) - Number(from === line)) * amount_minor);
  // Only the year's figure follows the moves; `monthly_minor` stays as it was frozen.
  return lines.map((line) => ({ ...line, annual_minor: line.annual_minor + movedOnto(line.line) }));
}

/** Names the money of a plan's lines, so that the owner approves exactly what they saw. */
export function linesFingerprint(rows: readonly Keyed<Partial<LineBody>>[]): string {
  // Head, bucket and the monthly split are hashed too, so shifting money between two months
  // changes the result even when the year's sum stays the same.
  return bytesToHex(sha256(utf8ToBytes(stableStringify(versionLines(rows)))));
}
