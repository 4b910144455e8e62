/** The sentences of the page that shows a proposal as the owner meets it. */
import type { ChangeRow } from '#shared/budget/report/records';
import { sumBy } from '#shared/collections';
import { capitalize, joinPresent, plural } from '#shared/text';
import { isOneOf } from '#shared/values';
import { dayIn, dayLong, nearTime } from '#shared/written-days';
import type { YearContext } from '../../frame/context';
import { wholeYear } from '../../frame/plan-lines';
import { shownVersion } from '../../words/approvals';
import { atWords } from '../../words/days';
import { screenMoney0, screenMoney2, screenSigned0 } from '../../words/money';
import { isMe, ownerName, personName } from '../../words/people';
import { statusWords } from '../../words/sentences';
import { beforeSet, lockedCount, setLines, setTotalBefore } from '../set-total';
import { lifeOf, toWholeUnits } from '../story';

/**
 * Derived from what sceneOf returns, so a field added or renamed there changes this type
 * everywhere at once.
 */
export type Scene = NonNullable<ReturnType<typeof sceneOf>>;

/** Null unless this is a yacht's plan that has been proposed. */
export function sceneOf(ctx: YearContext) {
  const { plan } = ctx.report;
  const life = lifeOf(ctx);
  if (plan.kind !== 'vessel' || !life.proposed) return null;
  const isDraft = plan.status === 'draft';
  // For a draft, the first proposal is taken when lifeOf has one, otherwise the latest. The choice
  // also settles who counts as the proposer and which recorded figures seenFigures finds, since it
  // matches on the time of this proposal.
  const proposal = (isDraft && life.first) || life.proposed;
  const { asked } = life;
  // The spread comes first so that the fields below win over any of the same name. It also carries
  // asked along, which may be set on a plan that is no draft; readers who want the open request
  // must use request.
  return {
    ...life,
    ctx,
    isDraft,
    /** Why nobody waits for the owner: they have approved, or the plan is being revised since. */
    decided: isOneOf(plan.status, ['approved', 'revising']) ? statusWords(plan) : null,
    proposal,
    /** The request that made the plan a draft again. */
    request: isDraft ? asked : null,
    fy: plan.fiscal_year,
    ccy: plan.currency,
    version: shownVersion(plan),
    owner: ownerName(ctx),
    /** For the start of a sentence. */
    Owner: capitalize(ownerName(ctx)),
    fullOwner: ownerName(ctx, true),
    requester: personName(ctx, asked?.by) ?? ownerName(ctx, true),
    proposer: personName(ctx, proposal.by) ?? 'the captain',
    isProposer: isMe(ctx, proposal.by),
    // These four take anything with an at, so proposals, requests and set totals share them, and
    // all of them use the plan's time zone and not the reader's.
    time: ({ at }: { at: string }) => nearTime(at, plan.time_zone),
    /** Within a sentence. */
    atTime: ({ at }: { at: string }) => atWords(at, plan.time_zone),
    day: ({ at }: { at: string }) => dayLong(at, plan.time_zone),
    shortDay: ({ at }: { at: string }) => dayIn(at, plan.time_zone),
  };
}

/**
 * The parts that do not apply are false and drop out of the sentence. A proposer reading about
 * their own second proposal, after setting the total and with a note, gets "You set the total …
 * and proposed it with your note". The set total is mentioned only when the plan was proposed
 * again.
 */
export function waitingWords({ proposal, again, totalSet, isProposer, proposer, owner, Owner, atTime }: Scene) {
  const act = joinPresent(
    [
      isProposer ? 'You' : capitalize(proposer),
      again && totalSet && `set the total ${atTime(totalSet)} and`,
      'proposed it',
      proposal.note && `with ${isProposer ? 'your' : 'the'} note`,
    ],
    ' ',
  );
  return {
    title: joinPresent([`Waiting for ${owner}`, again && `proposed again ${atTime(proposal)}`]),
    text: `${act} ${atTime(proposal)}. ${Owner} was told: “A budget is waiting for your approval”. They approve on iPhone with Face ID, or in the online bank with a confirm dialog bound to what they saw.`,
  };
}

/** The figures that the owner had before them. A draft may have been edited since, so there they are the proposal's. */
export function seenFigures({ ctx, isDraft, proposal }: Scene) {
  // Matched by the exact time string of the proposal. The result is null when the facts were not
  // read or hold no such time, and callers must allow for that.
  if (isDraft) return ctx.facts?.proposals?.find(({ at }) => at === proposal.at) ?? null;
  const report = wholeYear(ctx);
  // A line in any other bucket counts in neither sum, so the two parts need not add up to the
  // total, which is taken from the report's own totals.
  const budgetOf = (wanted: string) => sumBy(report.lines, (line) => (line.bucket === wanted ? line.budget_minor : 0));
  return {
    total_minor: report.totals.budget_minor,
    planned_minor: budgetOf('planned'),
    operational_minor: budgetOf('operational'),
  };
}

/** The smaller changes one by one, but those that Set the total made in one phrase. */
export function otherChangesWords(ctx: YearContext, rest: readonly ChangeRow[]): string[] {
  const ccy = ctx.report.plan.currency;
  const { totalSet } = lifeOf(ctx);
  const moved = setLines(ctx);
  const whole = (minor: number) => screenSigned0(toWholeUnits(minor), ccy);
  // A line that Set the total moved is named here only if it still rose. A moved line at +300 is
  // named, a moved line at -300 is left to the phrase below, and an unmoved line at -300 is named.
  // The filter makes a new array, so the sort does not disturb the caller's rows. Largest rises
  // come first: +300, +50, -200.
  const named = rest
    .filter((row) => row.delta_minor > 0 || !moved.some(({ qzid }) => qzid === row.line))
    .sort((one, other) => other.delta_minor - one.delta_minor)
    .map((row) => `${row.head ?? row.name} ${whole(row.delta_minor)}`);
  // New amount less old over all moved lines, not just those in rest: a line taken from 100,000 to
  // 90,000 adds -10,000, and a negative sum reads "lower". A sum of exactly 0 reads "higher".
  const change = sumBy(moved, (line) => line.budget_minor - beforeSet(ctx, line));
  const set =
    totalSet &&
    moved.length > 0 &&
    `${moved.length} set ${change < 0 ? 'lower' : 'higher'} for ${screenMoney0(totalSet.target_minor, ccy)}: ${whole(change)}`;
  // Without a set total or moved lines, set is falsy and only the named rows are returned.
  return set ? [...named, set] : named;
}

export function totalSetWords({ ctx, ccy, time }: Scene, set: NonNullable<Scene['totalSet']>): string {
  // The direction compares whole totals: 500,000 before and 480,000 after reads "lower", while
  // equal totals read "higher".
  const before = setTotalBefore(ctx);
  const moved = `${plural(setLines(ctx).length, 'line')} ${set.total_minor < before ? 'lower' : 'higher'}`;
  return `Set the total · ${time(set)} · ${screenMoney2(before, ccy)} → ${screenMoney2(set.total_minor, ccy)}, ${moved}, ${lockedCount(ctx)} locked.`;
}

/**
 * The sentences a refused approval would bring, filled with this plan's own figures. They suit a
 * plan that was proposed, had its total set and was proposed again, which is why only
 * totalSetCards calls this.
 */
export function refusalRows(scene: Scene): { code: string; sentence: string; when: string }[] {
  const { ctx, ccy, first, proposal, Owner, owner, fullOwner, day, shortDay, time } = scene;
  // The total before the set stands for what the owner had open. Without a first proposal the
  // bracket with its day drops out, and the row below says "earlier" in place of the day.
  const opened = `${screenMoney2(setTotalBefore(ctx), ccy)}${first ? ` (proposed ${day(first)})` : ''}`;
  const now = `${screenMoney2(ctx.report.totals.budget_minor, ccy)} (proposed again ${time(proposal)})`;
  return [
    {
      code: '2877',
      sentence: `This budget changed since you opened it: you opened ${opened}; it is now ${now}. Read it again.`,
      when: `${Owner} had the ${first ? shortDay(first) : 'earlier'} proposal open: their app shows the new figures and they read them again before approving.`,
    },
    {
      code: '2876',
      sentence: `Only ${fullOwner} can approve this budget.`,
      when: `Said on the Thistlecomb to anyone else who tries to approve: ${owner} approves on iPhone or in the online bank.`,
    },
    {
      code: '2871',
      sentence: 'This budget is no longer waiting for approval: it was approved or sent back meanwhile.',
      when: 'Their screen shows the plan as it is now.',
    },
  ];
}
