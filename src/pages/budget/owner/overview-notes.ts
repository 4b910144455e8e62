/** What the owner's own edition adds to the pages of a running year. */
import './owner.css';
import { card } from '#pages/kit/card';
import { chip } from '#pages/kit/chip';
import { type Child, el } from '#pages/kit/el';
import { strong } from '#pages/kit/text';
import type { ReportBucket, ReportLine, ReportPlan } from '#shared/budget/report/records';
import { pct } from '#shared/budget/words/formats';
import { stateWord } from '#shared/budget/words/states';
import { joinPresent, plural } from '#shared/text';
import { shortDayText } from '#shared/written-days';
import { dayOf, timeIn } from '#shared/zones';
import { type Approval, approvalOf } from '../approval/stamp';
import { drafterOf } from '../frame/captain-step';
import { type BudgetContext, isViewOnly, type YearContext } from '../frame/context';
import { spentTitle } from '../lines/rows';
import { COMMITTED_WORDS, SPENT_VERBS, SPENT_WORDS } from '../overview/year-words';
import { bigMoney, figureRow, figureTile } from '../parts/figures';
import { lineRow } from '../parts/line-row';
import { lineTable } from '../parts/line-table';
import { note } from '../parts/text';
import { versionInForce } from '../words/approvals';
import { BUCKET_WORDS, linesInUse } from '../words/lines';
import { mx, screenMoney0, screenSigned0 } from '../words/money';
import { isMe, personName } from '../words/people';
import { filterWord } from '../words/seasons';
import { asOfParts, yearSpan } from './words';

/**
 * Compared with the kind of an approval's proof in approvalWords.
 */
const WITH_FACE_ID = ['passkey', 'face_id'];
/**
 * Compared with the class of the device that gave the approval.
 */
const PHONES = ['phone', 'iphone'];

/** "1 Jan 2026 – 31 Dec 2026 · as of Mon 19 Oct 2026, 14:05 Monaco · 80% of the year elapsed · gross, VAT included" */
export function lwYearAsOf(ctx: YearContext): string {
  // The first part is the moment itself. It is split off so that the share of the year can stand
  // directly after it, before the remaining parts.
  const [moment, ...rest] = asOfParts(ctx);
  // The plan holds the elapsed share in basis points: 8,000 becomes 80.
  const elapsed = Math.round(ctx.report.plan.elapsed_bp / 100);
  // Tested after rounding, so 40 basis points round to 0 and 9,960 round to 100, and neither is
  // shown.
  const share = elapsed > 0 && elapsed < 100 && `${elapsed}% of the year elapsed`;
  return joinPresent([yearSpan(ctx.report.plan), moment, share, ...rest]);
}

/**
 * Names the approver by the first that applies: the reader as "you", the label stored with the
 * approval, the name found among the people, and last a general word.
 */
function approvalWords(ctx: YearContext, { at, by, by_label, proof, device_app }: Approval): string {
  const { time_zone } = ctx.report.plan;
  const who = isMe(ctx, by) ? 'you' : (by_label ?? personName(ctx, by) ?? 'the owner');
  // A missing proof or device is read as an empty string, which is in neither list, so such an
  // approval gets no mention of Face ID from that side.
  const isByFace = WITH_FACE_ID.includes(proof?.kind ?? '') || PHONES.includes(device_app?.class ?? '');
  // Day and time are both taken in the plan's time zone. Mixing zones could put an approval near
  // midnight on the wrong day.
  const when = `${shortDayText(dayOf(at, time_zone))}, ${timeIn(at, time_zone)}`;
  return `approved by ${who} on ${when}${isByFace ? ' with Face ID' : ''}`;
}

/**
 * Shared by the buckets and the reserve, so that their rows in the plan card line up.
 */
function leftRow(name: string, left: string, words: string): HTMLElement {
  return el('div', { class: 'b2-change' }, el('div', {}, name, note(words)), strong(left));
}

/**
 * The row leads with what is left of the budget. The smaller words under it tell how that came
 * about, and the warning is added when the report says the money will not last.
 */
function bucketRow(figures: ReportBucket, { basis, currency: ccy }: ReportPlan): HTMLElement {
  const { bucket, budget_minor, spent_minor, committed_minor, left_minor, projected_minor, delta_minor } = figures;
  const projected = `projected ${screenMoney0(projected_minor, ccy)} (${screenSigned0(delta_minor, ccy)})`;
  // Only the operational bucket is tied to the season in words; this ending is used when
  // will_not_last is set.
  const ending = bucket === 'operational' ? 'will not last the season' : 'will not last';
  return leftRow(
    BUCKET_WORDS[bucket],
    `${screenMoney0(left_minor, ccy)} left of ${screenMoney0(budget_minor, ccy)}`,
    joinPresent([
      `${SPENT_VERBS[basis]} ${mx(spent_minor, ccy)}`,
      `committed ${mx(committed_minor, ccy)}`,
      projected,
      figures.will_not_last && ending,
    ]),
  );
}

export function lwPlanCard(ctx: YearContext): HTMLElement {
  const { plan, buckets, reserve } = ctx.report;
  const ccy = plan.currency;
  const money = (minor: number) => screenMoney0(minor, ccy);
  // There may be no approval to tell of, and the card then goes without that note.
  const stamp = approvalOf(ctx);
  // What is left is the target less what was moved in: a target of 1,200,000 with 900,000 moved
  // leaves 300,000. The balance is compared with null, so a balance of zero is still told.
  const setAside =
    reserve &&
    leftRow(
      'Set aside · refit & survey reserve',
      `${money(reserve.target_annual_minor - reserve.moved_minor)} left of ${money(reserve.target_annual_minor)}`,
      joinPresent([
        `moved ${money(reserve.moved_minor)}`,
        reserve.balance_minor !== null && `balance ${money(reserve.balance_minor)}`,
        'kept apart from the budget',
      ]),
    );
  return card(
    { title: 'The plan', chips: chip(`Approved v${versionInForce(plan)}`, 'ok') },
    stamp && note(approvalWords(ctx, stamp)),
    buckets.map((bucket) => bucketRow(bucket, plan)),
    setAside,
    note('A revision is the captain’s or the manager’s: you see what it changes here before it is decided.'),
  );
}

export function lwSeasonLines(ctx: YearContext): HTMLElement {
  // The same word goes into the title and the budget column, so a reader sees that the figures
  // belong to the chosen part of the year.
  const kept = filterWord(ctx);
  const money = (minor: number) => screenMoney0(minor, ctx.ccy());
  const lines = linesInUse(ctx.report.lines);
  // Counted from the state the report gave each line, not by comparing amounts again, so the title
  // agrees with the state words in the last column.
  const over = lines.filter(({ state }) => state === 'over').length;
  // The order of these cells must match the headings below; the state word stands under the empty
  // last heading.
  const rows = lines.map((line) => [
    joinPresent([line.head, line.name], ' '),
    money(line.budget_minor),
    money(line.spent_minor),
    money(line.committed_minor),
    money(line.projected_minor),
    stateWord({ state: line.state }),
  ]);
  // The count of lines that are over is left out when it is zero.
  const title = joinPresent([`Lines in the ${kept}`, over > 0 && `${over} over in the ${kept}`]);
  const head = ['Line', `Budget · ${kept}`, spentTitle(ctx.report.plan.basis), 'Committed', 'Projected', ''];
  return card({ title, flush: true }, lineTable(head, rows, { words: true }));
}

/** The words name how the line's bar draws its budget and its projection. */
export function lwLineMoney(line: ReportLine, { basis, currency: ccy }: ReportPlan): HTMLElement {
  // A committed amount of zero is left out of the words, while spent, budget and projected are
  // told even at zero. The words in brackets must keep matching the marks that the bar draws.
  const { spent_minor, committed_minor, budget_minor, projected_minor } = line;
  return note(
    joinPresent([
      `${SPENT_VERBS[basis]} ${mx(spent_minor, ccy)}`,
      committed_minor !== 0 && `committed ${mx(committed_minor, ccy)}`,
      `budget ${screenMoney0(budget_minor, ccy)} (tick)`,
      `projected ${mx(projected_minor, ccy)} (dashed)`,
    ]),
  );
}

/** A line's row, with its money in words under it for the owner. */
export function ownersLineRow(ctx: BudgetContext, line: ReportLine): HTMLElement[] {
  const row = lineRow(ctx, line, ctx.ccy());
  // A reader who can edit gets the plain row. Without a report there is no plan to take the basis
  // and the currency from, so the words are left out too.
  if (!isViewOnly(ctx) || !ctx.report) return [row];
  // The words are a sibling of the row, not a child, which is why the result is a list.
  return [row, el('div', { class: 'b2-owner-money' }, lwLineMoney(line, ctx.report.plan))];
}

/** Why a bucket is projected where it is. */
function whyWords({ bucket, will_not_last }: ReportBucket, lines: readonly ReportLine[]): string {
  // Running out of money before the season ends comes before naming the lines that push the
  // projection up.
  if (bucket === 'operational' && will_not_last) return 'will not last the season';
  // Lines below their plan are ignored even when they offset the others, so the words name what
  // pushes up, not the net result.
  const pushers = lines.filter((line) => line.bucket === bucket && line.delta_minor > 0);
  // The first two entries are enough to tell none, one and several apart. No line reads "on plan",
  // a single line named Fuel reads "the fuel", and two or more are given as a number.
  const [only, another] = pushers;
  if (!only) return 'on plan';
  return another ? plural(pushers.length, 'line') : `the ${only.name.toLowerCase()}`;
}

/**
 * Gives null when the report has no such bucket, so the caller can place the result without a
 * check of its own.
 */
export function lwBucketTiles({ report }: YearContext, bucket: 'planned' | 'operational'): HTMLElement | null {
  const figures = report.buckets.find((each) => each.bucket === bucket);
  if (!figures) return null;
  const { basis, currency: ccy } = report.plan;
  const { budget_minor, spent_minor, committed_minor, left_minor, needs_minor, projected_minor, delta_minor } = figures;
  const [label, sub] =
    bucket === 'planned' ? ['Planned budget', 'fixed and scheduled'] : ['Operational budget', 'driven by her use'];
  // Cents are asked for when the amount is not a whole number of hundreds: 12,345 has them, 12,300
  // does not. The test holds below zero as well, since the remainder of -50 is -50.
  const cents = (minor: number) => bigMoney(minor, ccy, minor % 100 !== 0);
  return figureRow([
    figureTile(label, bigMoney(budget_minor, ccy), sub, { lead: true }),
    figureTile(spentTitle(basis), cents(spent_minor), SPENT_WORDS[basis]),
    figureTile('Committed', cents(committed_minor), COMMITTED_WORDS[basis]),
    figureTile('Left', cents(left_minor), `the projection needs ${screenMoney0(needs_minor, ccy)}`),
    figureTile(
      'Projected',
      bigMoney(projected_minor, ccy),
      joinPresent([screenSigned0(delta_minor, ccy), whyWords(figures, report.lines)]),
      { bad: delta_minor > 0 },
    ),
  ]);
}

/**
 * Does not decide whether a note is due: it words the case for a line the caller has already
 * picked.
 */
export function lwNeedsNote(ctx: YearContext, line: ReportLine): Child[] {
  // The floor of 1 keeps a budget of zero from dividing by zero. A projection of 1,150,000 on a
  // budget of 1,000,000 gives 115.
  const share = Math.round((line.projected_minor * 100) / Math.max(1, line.budget_minor));
  return [
    lwLineMoney(line, ctx.report.plan),
    note(
      `Needs a note: projected ${share}% of its budget, no note yet. The ${drafterOf(ctx)} writes the note; you read it here once it is written.`,
    ),
  ];
}

export function lwReserveWords({ report: { reserve, plan } }: YearContext): HTMLElement | null {
  if (!reserve) return null;
  const money = (minor: number) => screenMoney0(minor, plan.currency);
  const target = reserve.target_annual_minor;
  // Money spent from the reserve does not enter here, since this is what remains to be moved in.
  // Moving 1,300,000 against a target of 1,200,000 gives 0, not a negative amount.
  const left = Math.max(0, target - reserve.moved_minor);
  return note(
    `Spent from it ${money(reserve.spent_minor)} · moved this year: ${money(left)} left of ${money(target)} · kept apart from the budget and from the donut.`,
  );
}

/** "The year’s month curve, Med season: 8.3% · …" */
export function lwCurve({ report, detail }: YearContext): string | null {
  // The detail may be absent. The empty list then fails the length test below, and no curve is
  // told.
  const shares = detail?.plan.body.phasing_bp ?? [];
  // One share a month is needed, because the words list them without month names and a shorter
  // list could not be read.
  if (shares.length !== 12) return null;
  // The season is named for this one programme; other plans get the same sentence without it.
  const programme = report.plan.profile?.programme === 'med_single' ? ', Med season' : '';
  return `The year’s month curve${programme}: ${shares.map((share) => pct(share)).join(' · ')}.`;
}
