/** Every step of a plan, from its first proposal to the owner's approval. */
import type { Proposal } from '#shared/budget/plan/facts';
import type { Stamp, VersionBody } from '#shared/budget/plan/records';
import { linesFingerprint } from '#shared/budget/plan/versions';
import { pointer, word0250 } from '#shared/budget/words/screen-formats';
import { nowIso } from '#shared/clock';
import { uniqueBy } from '#shared/collections';
import { parseStamp } from '#shared/stamps';
import { joinPresent, plural, pluralWord } from '#shared/text';
import { dayLong, dayTime } from '#shared/written-days';
import { lockedCount, setLines, setTotalBefore } from '../../approval/set-total';
import { approvalOf, approvedByYou } from '../../approval/stamp';
import { lifeOf } from '../../approval/story';
import { isViewOnly, type YearContext } from '../../frame/context';
import { bodyOf } from '../../frame/plan-lines';
import { howOf, quoted, shownVersion } from '../../words/approvals';
import { numWord } from '../../words/days';
import { screenMoney2 } from '../../words/money';
import { isMe, ownerName, personName } from '../../words/people';
import { type Event, versionsOf } from '../history';

const PROPOSED = { word: 'Proposed', tone: 'warn' } as const;
const DRAFT = { word: 'Draft', tone: 'neutral' } as const;

export type Story = ReturnType<typeof storyOf>;
/**
 * The false and null members let the builders write `condition && {...}` for a step that may not
 * apply; stepsOf drops both. A past step must carry `at`, because stepsOf sorts by it.
 */
type Step = (Event & { at: string }) | false | null;
/**
 * The fields beyond the stamp are optional because the plan's own records join the service's
 * proposals in one list, so a reader has to cope with a missing note, total or fingerprint.
 */
type ToldProposal = Stamp & Partial<Pick<Proposal, 'note' | 'by_label' | 'lines_sha' | 'total_minor'>>;

/**
 * Shows the first eight characters, so a value starting 1a2b3c4d5e reads "fingerprint 1a2b3c4d". A
 * missing value gives an empty string, which lets proposalSteps fall through to another
 * fingerprint with `||`.
 */
function fingerprintWords(hex: string | null | undefined): string {
  return hex ? `fingerprint ${hex.slice(0, 8)}` : '';
}

/** Each record once, the oldest first. The service and the plan stamp it alike. */
function inOrder<Stamped extends { at: string }>(records: readonly (Stamped | null | undefined)[]): Stamped[] {
  // Filtering also makes a new array, so the sort below cannot reorder the caller's records.
  const known = records.filter((each) => each !== null && each !== undefined);
  // The parsed time is both the identity and the order: two records whose stamps parse to the same
  // moment count as one, even when the stamps are spelled differently. Comparing the raw text
  // would list such a proposal twice.
  return uniqueBy(known, ({ at }) => parseStamp(at)).sort((one, other) => parseStamp(one.at) - parseStamp(other.at));
}

/** The plan's own records, completed by the proposals that the service has kept. */
export function storyOf(ctx: Pick<YearContext, 'detail' | 'facts'>) {
  // The fields of `life` are spread first in the result, so the merged `first`, `proposals` and
  // `asks` below replace any of the same name.
  const life = lifeOf(ctx);
  const kept = ctx.facts?.proposals ?? [];
  const proposals = inOrder<ToldProposal>([...kept, life.first, life.proposed]);
  // A request for changes is kept on the proposal that answered it. Proposals that answered none
  // add nothing here, and a request still open comes from `life.asked` instead.
  const answered = kept.flatMap(({ after_changes_asked: asked }) => asked ?? []);
  const lines = ctx.detail?.lines ?? [];
  return {
    ...life,
    proposals,
    asks: inOrder([...answered.map((asked) => ({ ...asked, by: null, comment: asked.note })), life.asked]),
    first: kept[0] ?? life.first,
    proposed: proposals.at(-1) ?? null,
    again: life.again || proposals.length > 1,
    fingerprint: lines.length > 0 ? fingerprintWords(linesFingerprint(lines)) : '',
  };
}

/** When the months were last shaped from the calendar, which lines were, and which of them only follow others. */
export function shapedLines(ctx: Pick<YearContext, 'report' | 'detail'>) {
  // Planned lines come first: with a planned `other` and an unplanned `one` the difference is 1,
  // which puts `other` ahead. The sort is stable, so lines within each group stay in report order,
  // and toSorted leaves the report itself untouched.
  const lines = ctx.report.lines
    .toSorted((one, other) => Number(other.bucket === 'planned') - Number(one.bucket === 'planned'))
    .flatMap(({ qzid, head, name }) => {
      const { shape, pct } = bodyOf(ctx, qzid) ?? {};
      // `of` is false for a line with a shape of its own and a list of heads for one that follows
      // others. An empty list is still truthy, so a follower without heads is not counted among
      // `own`. Lines that were never shaped drop out.
      return shape?.at ? { at: shape.at, name: head ?? name, of: shape.class === 'follows' && (pct?.heads ?? []) } : [];
    });
  // Stamps are sorted as text, so the last is the latest as long as they share one format. With no
  // shaped line the result is a null `at`, and draftSteps then leaves the step out.
  const times = lines.map(({ at }) => at).sort();
  return {
    at: times.at(-1) ?? null,
    own: lines.filter(({ of }) => !of).map(({ name }) => name),
    follows: lines.flatMap(({ name, of }) => (of ? `${name} follows ${of.join(' and ')}` : [])),
  };
}

/**
 * Binds the plan's time zone and currency once, so the step builders format alike. `who` prefers
 * the known person's name, then the label stored with the stamp, then the fallback given by the
 * caller.
 */
function wordsFor(ctx: YearContext) {
  const { time_zone, currency } = ctx.report.plan;
  return {
    when: (at: string) => dayTime(at, time_zone),
    money: (minor: number) => screenMoney2(minor, currency),
    who: (stamp: { by: string | null; by_label?: string | null }, otherwise = 'the captain') =>
      personName(ctx, stamp.by) ?? stamp.by_label ?? otherwise,
  };
}

export function stepsOf(ctx: YearContext, story: Story): Event[] {
  const past = [
    ...proposalSteps(ctx, story),
    ...askedSteps(ctx, story),
    ...draftSteps(ctx, story),
    ...versionsOf(ctx).map((version) => approvalStep(ctx, version)),
  ].flatMap((step) => step || []);
  // The present step has no `at` and cannot take part in the sort, so it is appended afterwards
  // and ends the list whatever the times of the others.
  return [...past.sort((one, other) => parseStamp(one.at) - parseStamp(other.at)), ...presentStep(ctx, story)];
}

function proposalSteps(ctx: YearContext, { proposals, first, fingerprint }: Story): Step[] {
  const { plan, totals } = ctx.report;
  const { when, money, who } = wordsFor(ctx);
  // Looked up only while the plan stands approved. Otherwise it stays undefined, and the last
  // proposal is told with the report's current total.
  const approved = versionsOf(ctx).find(({ version }) => plan.status === 'approved' && version === shownVersion(plan));
  return proposals.map((proposal) => {
    const { at, note, lines_sha, total_minor } = proposal;
    // Decided by the stamp rather than by position, so the title follows the `first` that storyOf
    // chose.
    const isFirst = at === first?.at;
    // The lines have changed since any other.
    const stands = proposal === proposals.at(-1) && plan.status !== 'draft';
    // A fallback for proposals that stored no total. The latest one, once out of draft, takes the
    // approved version's total or else the report's; an earlier one takes the total from before it
    // was set. A stored `total_minor` wins over both.
    const total = stands ? (approved?.total_minor ?? totals.budget_minor) : setTotalBefore(ctx);
    return {
      ...PROPOSED,
      at,
      title: isFirst ? `Proposed v${shownVersion(plan)}` : 'Proposed again',
      detail: joinPresent([
        isFirst ? dayLong(at, plan.time_zone) : when(at),
        who(proposal),
        quoted(note),
        fingerprintWords(lines_sha) || (stands && fingerprint),
      ]),
      amount: money(total_minor ?? total),
    };
  });
}

function askedSteps(ctx: YearContext, { asks }: Story): Step[] {
  // Requests taken from later proposals have their `by` set to null in storyOf, so unless a label
  // is stored the owner's name passed to `who` is what appears.
  const { when, who } = wordsFor(ctx);
  return asks.map((asked) => ({
    at: asked.at,
    word: 'Asked',
    tone: 'warn',
    title: 'Changes asked',
    detail: joinPresent([
      when(asked.at),
      who(asked, ownerName(ctx)),
      quoted(asked.comment),
      ctx.report.plan.status !== 'approved' && 'back to a draft',
    ]),
  }));
}

function draftSteps(ctx: YearContext, { copied, totalSet }: Story): Step[] {
  const { when, money, who } = wordsFor(ctx);
  // The amount for the shaping step, and the yardstick for the words "lower" and "higher" when a
  // total was set later.
  const before = setTotalBefore(ctx);
  const { at, own, follows } = shapedLines(ctx);
  // Own lines come first and followers in brackets: Fuel and Crew, with Food following Crew, give
  // "Fuel, Crew (Food follows Crew)". The brackets are left out when nothing follows.
  const heads = joinPresent([own.join(', '), follows.length > 0 && `(${follows.join('; ')})`], ' ');
  const counted = (count: number, kind: string) => `${numWord(count)} ${kind} ${pluralWord(count, 'line')}`;
  return [
    copied && {
      ...DRAFT,
      at: copied.at,
      title: 'Calendar copied',
      detail: joinPresent([
        when(copied.at),
        who(copied),
        `${plural(copied.periods, 'owner trip')} copied from ${copied.from_fy} (+364 days)`,
      ]),
    },
    at !== null && {
      ...DRAFT,
      at,
      title: 'Months shaped from the calendar',
      detail: joinPresent([when(at), heads, 'each line keeps its year']),
      amount: money(before),
    },
    totalSet && {
      ...DRAFT,
      at: totalSet.at,
      title: word0250('edit.set_total'),
      detail: joinPresent([
        when(totalSet.at),
        who(totalSet),
        `${counted(setLines(ctx).length, 'open')} set ${totalSet.total_minor < before ? 'lower' : 'higher'}, ${counted(lockedCount(ctx), 'locked')} unchanged`,
      ]),
      amount: money(totalSet.total_minor),
    },
  ];
}

function approvalStep(ctx: YearContext, { version, approved, total_minor }: VersionBody): Step {
  // A version without an approval record yields null, which stepsOf removes, so it leaves no row
  // among the steps.
  if (!approved) return null;
  const { when, money, who } = wordsFor(ctx);
  // A view-only reader who gave the approval is addressed directly and pointed to the approved
  // version. Anyone else reads who approved and how.
  const by =
    isViewOnly(ctx) && isMe(ctx, approved.by)
      ? [approvedByYou(approvalOf(ctx, version) ?? {}), pointer('approved_version', { version, fiscal_year: ctx.fy })]
      : [who(approved, ownerName(ctx, true)), howOf(ctx, version)];
  const detail = joinPresent([when(approved.at), ...by]);
  return {
    at: approved.at,
    word: 'Approved',
    tone: 'ok',
    title: `Approved v${version}`,
    detail,
    amount: money(total_minor),
  };
}

function presentStep(ctx: YearContext, { asked }: Story): Event[] {
  const { status, time_zone } = ctx.report.plan;
  if (status === 'proposed') {
    const detail = `Sent to ${ownerName(ctx, true)} with the push “A budget is waiting for your approval”`;
    return [{ word: 'Waiting', tone: 'neutral', title: `Waiting for ${ownerName(ctx)}`, detail }];
  }
  // By now "proposed" has been dealt with, so this leaves out plans that are no longer in draft:
  // their last past step is also where they stand.
  if (status !== 'draft') return [];
  // `asked` is the open request from the plan's own life, not the longer `asks` list, so requests
  // that a later proposal answered do not mark the draft.
  const title = `Now · draft${asked ? ' with changes asked' : ''}`;
  const detail = `${dayTime(nowIso(), time_zone)} · change it here, then propose it again with a note`;
  return [{ ...DRAFT, title, detail }];
}
