/** What the screens say of lines and their buckets. */
import type { LineState } from '#shared/budget/engine/figures';
import { paidByOwner } from '#shared/budget/plan/bodies';
import type { Bucket, LineMatch } from '#shared/budget/plan/records';
import type { BudgetReport, ReportBucket, ReportLine } from '#shared/budget/report/records';
import { isOnPlan, stateWord } from '#shared/budget/words/states';
import { sumBy } from '#shared/collections';
import { joinPresent, joinWords, plural } from '#shared/text';
import { screenMoney0, screenSigned0 } from './money';

/**
 * A bucket added to the type fails to compile until it has a name here and a subtitle in
 * `BUCKET_SUB`.
 */
export const BUCKET_WORDS: Record<Bucket, string> = {
  planned: 'Planned',
  operational: 'Operational',
  single: 'Lines',
  reserve: 'Set aside',
  apa: 'APA',
};

export const BUCKET_SUB: Record<Bucket, string> = {
  planned: 'fixed and scheduled',
  operational: 'follows use',
  single: 'every line',
  reserve: 'refit & survey reserve',
  apa: 'paid from the charterer’s advance',
};

/** Of a bucket whose budget does not cover what is still to come. */
export const WILL_NOT_LAST = 'Will not last';

/**
 * These texts only explain a state that has already been decided. The 5% is fixed wording, so it
 * has to be kept in step with the rule that sets `will_be_over`.
 */
export const STATE_TITLE: Record<LineState, string> = {
  none: 'Nothing on this line yet',
  unbudgeted: 'Money is landing here but the line has no budget',
  over: 'More is spent than the line’s budget',
  over_once_paid: 'Spent and committed together are above the budget — over once the open bills are paid',
  will_be_over: 'The projection is more than 5% above the budget',
  watch: 'Spent and committed are ahead of the plan to date',
  on_track: 'Within the plan to date',
  under: 'Well below the plan to date',
};

/**
 * Only an on-plan line is handed over whole, so that `stateWord` can see its projection. For other
 * lines just the state goes through, and the projection cannot change the word.
 */
export function lineStateWord(line: { state: LineState; projection?: { rule: string } | null }): string {
  return stateWord(isOnPlan(line) ? line : { state: line.state });
}

/** The lines that the owner pays for. */
export function ownLines<Line extends { bucket: Bucket }>(lines: readonly Line[]): Line[] {
  return lines.filter(paidByOwner);
}

/** The owner's lines that have a budget, or money on them. */
export function linesInUse(lines: readonly ReportLine[]): ReportLine[] {
  // Paid and committed are added before the test, so a refund of 500 against a commitment of 500
  // counts as no money. A line with a budget stays in even when nothing has happened on it.
  return ownLines(lines).filter((line) => line.budget_minor > 0 || line.paid_minor + line.committed_minor > 0);
}

/** A company that is no yacht has one bucket, which holds every line. */
export function linesOfBucket({ plan, lines }: BudgetReport, bucket: Bucket): ReportLine[] {
  // The owner's filter runs first, so for a yacht a bucket that the owner does not pay for comes
  // back empty. For other companies `bucket` is ignored: asking for each bucket in turn would
  // return the same lines every time.
  return ownLines(lines).filter((line) => plan.kind !== 'vessel' || line.bucket === bucket);
}

export function budgetOfBucket({ buckets }: Pick<BudgetReport, 'buckets'>, wanted: Bucket): number {
  // A bucket that the report does not list counts as a budget of 0, so callers can print it
  // without a check.
  return buckets.find(({ bucket }) => bucket === wanted)?.budget_minor ?? 0;
}

/** "Planned €1,400,000 · Operational €600,000" for a yacht, with her `reserve` if asked; else "12 lines". */
export function budgetMakeUp(report: BudgetReport, { reserve = false } = {}): string {
  const { plan, lines } = report;
  if (plan.kind !== 'vessel') return plural(lines.filter((line) => line.budget_minor > 0).length, 'line');
  // Not asked for, no reserve and a target of 0 all end up falsy here, and the "set aside" part is
  // then left out.
  const setAside = reserve && report.reserve?.target_annual_minor;
  const budgetOf = (bucket: Bucket) => screenMoney0(budgetOfBucket(report, bucket), plan.currency);
  return joinPresent([
    `Planned ${budgetOf('planned')}`,
    `Operational ${budgetOf('operational')}`,
    setAside ? `plus ${screenMoney0(setAside, plan.currency)} set aside` : null,
  ]);
}

/** "Fuel", of "Fuel & lubricants". */
export function shortName(name: string): string {
  // Cuts at the first of the four signs. A name that begins with one, such as "(Other)", leaves an
  // empty first piece, so the full name is used instead.
  return name.split(/[&:(,]/)[0]?.trim() || name;
}

type Pushing = Pick<ReportLine, 'name' | 'delta_minor'>;

/**
 * Largest overrun first; lines at or below their budget never appear, so the result may be shorter
 * than `limit` or empty. The sort works in place, but on the array that `filter` has just made, so
 * the caller's order is kept.
 */
function pushers(lines: readonly Pushing[], limit: number): Pushing[] {
  return lines
    .filter((line) => line.delta_minor > 0)
    .sort((first, second) => second.delta_minor - first.delta_minor)
    .slice(0, limit);
}

/** "Fuel (+€12,400) and Berths (+€3,100)": the lines that push the year over. */
export function pushersWords(lines: readonly Pushing[], ccy: string): string {
  return joinWords(
    pushers(lines, 2).map((line) => `${shortName(line.name)} (${screenSigned0(line.delta_minor, ccy)})`),
  );
}

/** "fuel and berths" */
export function pusherNames(lines: readonly Pushing[], limit = 2): string {
  return joinWords(pushers(lines, limit).map((line) => shortName(line.name).toLowerCase()));
}

const NEEDS_NAMED = 3;

/** "fuel €40,000, berths €9,000, other lines €1,200" */
export function needsWords(lines: readonly Pick<ReportLine, 'name' | 'needs_minor'>[], ccy: string): string {
  // As in `pushers`, the filter's new array is what gets sorted, not the caller's. The order
  // matters below: the slices split it into the largest needs and the remainder.
  const needing = lines
    .filter((line) => line.needs_minor > 0)
    .sort((first, second) => second.needs_minor - first.needs_minor);
  const named = needing
    .slice(0, NEEDS_NAMED)
    .map((line) => `${shortName(line.name).toLowerCase()} ${screenMoney0(line.needs_minor, ccy)}`);
  // With needs of 4,000,000, 900,000, 700,000, 80,000 and 40,000 hundredths, the first three are
  // named and the last two become "other lines €1,200". With three or fewer the sum is 0 and the
  // part drops out.
  const rest = sumBy(needing.slice(NEEDS_NAMED), (line) => line.needs_minor);
  return joinPresent([...named, rest > 0 && `other lines ${screenMoney0(rest, ccy)}`], ', ');
}

export function runwayWords({ left_minor, needs_minor }: ReportBucket, ccy: string): string {
  // The word carries the sign, hence the absolute amount: -250,000 reads "€2,500 over". Exactly 0
  // reads as "left".
  const standing = `${screenMoney0(Math.abs(left_minor), ccy)} ${left_minor < 0 ? 'over' : 'left'}`;
  // A negative need is shown as zero.
  return `${standing} · the rest of the year needs ${screenMoney0(Math.max(0, needs_minor), ccy)}`;
}

/** What money lands on a line, without a full stop. */
export function matchSentence(match: LineMatch | null, head: string | null): string {
  const keywords = match?.keywords?.filter((keyword) => keyword.trim()).map((keyword) => `“${keyword}”`);
  // Gives false for a missing or empty list, which `joinPresent` then leaves out, so no lead
  // stands without its items.
  const part = (lead: string, items?: string[] | null) =>
    Boolean(items?.length) && `${lead} ${joinWords(items ?? [], 'or')}`;
  const payees = part('to', match?.counterparties);
  // Payee "Harbour Office" with keywords "berth" and "mooring" gives "to Harbour Office or that
  // mentions “berth” or “mooring”". Any rule found here takes precedence over `head` below.
  const rules = joinPresent([payees, part('categorised', match?.categories), part('that mentions', keywords)], ' or ');
  if (rules) return `Money ${rules} lands here`;
  if (head) return `Money whose category belongs to ${head} lands here, unless another line matches it first`;
  return 'Only money a person places here lands on this line';
}
