/** Every step of a plan, from its first proposal to the owner's approval. */
import type { VersionBody } from '#shared/budget/plan/records';
import { linesFingerprint } from '#shared/budget/plan/versions';
import { pointer } from '#shared/budget/words/screen-formats';
import { nowIso } from '#shared/clock';
import { joinPresent, plural, pluralWord } from '#shared/text';
import { lockedCount, setLines, setTotalBefore } from '../../approval/set-total';
import { lifeOf } from '../../approval/story';
import { isViewOnly, type YearContext } from '../../frame/context';
import { bodyOf } from '../../frame/plan-lines';
import { howOf, quoted, shownVersion, whenWords } from '../../words/approvals';
import { dayLongWord, numWord } from '../../words/days';
import { money2 } from '../../words/money';
import { isMe, ownerName, personName } from '../../words/people';
import { type Event, versionsOf } from '../history';

const PROPOSED = { word: 'Proposed', tone: 'warn' } as const;
const DRAFT = { word: 'Draft', tone: 'neutral' } as const;

export type Story = ReturnType<typeof storyOf>;
type Step = Event | false | null;

function fingerprintWords(hex: string | null | undefined): string {
  return hex ? `fingerprint ${hex.slice(0, 8)}` : '';
}

/** The plan's own records, completed by the proposals that the service has kept. */
export function storyOf(ctx: Pick<YearContext, 'detail' | 'facts'>) {
  const life = lifeOf(ctx);
  const [oldest, ...later] = ctx.facts?.proposals ?? [];
  const last = later.at(-1);
  const answered = last?.after_changes_asked;
  const lines = ctx.detail?.lines ?? [];
  return {
    ...life,
    asked: life.asked ?? (answered && { ...answered, by: null, comment: answered.note }),
    first: oldest ?? (life.first && { ...life.first, lines_sha: null, total_minor: null }),
    proposed: last ?? life.proposed,
    again: life.again || last !== undefined,
    fingerprint: lines.length > 0 ? fingerprintWords(linesFingerprint(lines)) : '',
  };
}

/** When the months were last shaped from the calendar, which lines were, and which of them only follow others. */
export function shapedLines(ctx: Pick<YearContext, 'report' | 'detail'>) {
  const lines = ctx.report.lines
    .toSorted((one, other) => Number(other.bucket === 'planned') - Number(one.bucket === 'planned'))
    .flatMap(({ qzid, head, name }) => {
      const { shape, pct } = bodyOf(ctx, qzid) ?? {};
      return shape?.at ? { at: shape.at, name: head ?? name, of: shape.class === 'follows' && (pct?.heads ?? []) } : [];
    });
  const times = lines.map(({ at }) => at).sort();
  return {
    at: times.at(-1) ?? null,
    own: lines.filter(({ of }) => !of).map(({ name }) => name),
    follows: lines.flatMap(({ name, of }) => (of ? `${name} follows ${of.join(' and ')}` : [])),
  };
}

function wordsFor(ctx: YearContext) {
  const { time_zone, currency } = ctx.report.plan;
  return {
    when: (at: string) => whenWords(at, time_zone),
    money: (minor: number) => money2(minor, currency),
    who: (stamp: { by: string | null; by_label?: string | null }, otherwise = 'the captain') =>
      personName(ctx, stamp.by) ?? stamp.by_label ?? otherwise,
  };
}

export function stepsOf(ctx: YearContext, story: Story): Event[] {
  const steps = [
    ...openingSteps(ctx, story),
    ...draftSteps(ctx, story),
    againStep(ctx, story),
    ...versionsOf(ctx).map((version) => approvalStep(ctx, version)),
    presentStep(ctx, story),
  ];
  return steps.flatMap((step) => step || []);
}

function openingSteps(ctx: YearContext, { first, asked, again, totalSet, fingerprint }: Story): Step[] {
  const { plan, totals } = ctx.report;
  const { when, money, who } = wordsFor(ctx);
  return [
    first && {
      ...PROPOSED,
      title: `Proposed v${shownVersion(plan)}`,
      detail: joinPresent([
        dayLongWord(first.at, plan.time_zone),
        who(first),
        quoted(first.note),
        fingerprintWords(first.lines_sha) || (!again && fingerprint),
      ]),
      amount: money(first.total_minor ?? (again || totalSet ? setTotalBefore(ctx) : totals.budget_minor)),
    },
    !!asked && {
      word: 'Asked',
      tone: 'warn',
      title: 'Changes asked',
      detail: joinPresent([
        when(asked.at),
        who(asked, ownerName(ctx)),
        quoted(asked.comment),
        plan.status !== 'approved' && 'back to a draft',
      ]),
    },
  ];
}

function draftSteps(ctx: YearContext, { copied, totalSet }: Story): Step[] {
  const { when, money, who } = wordsFor(ctx);
  const before = setTotalBefore(ctx);
  const { at, own, follows } = shapedLines(ctx);
  const heads = joinPresent([own.join(', '), follows.length > 0 && `(${follows.join('; ')})`], ' ');
  const counted = (count: number, kind: string) => `${numWord(count)} ${kind} ${pluralWord(count, 'line')}`;
  return [
    copied && {
      ...DRAFT,
      title: 'Calendar copied',
      detail: joinPresent([
        when(copied.at),
        who(copied),
        `${plural(copied.periods, 'owner trip')} copied from ${copied.from_fy} (+364 days)`,
      ]),
    },
    at !== null && {
      ...DRAFT,
      title: 'Months shaped from the calendar',
      detail: joinPresent([when(at), heads, 'each line keeps its year']),
      amount: money(before),
    },
    totalSet && {
      ...DRAFT,
      title: 'Set the total',
      detail: joinPresent([
        when(totalSet.at),
        who(totalSet),
        `${counted(setLines(ctx).length, 'open')} set ${totalSet.total_minor < before ? 'lower' : 'higher'}, ${counted(lockedCount(ctx), 'locked')} unchanged`,
      ]),
      amount: money(totalSet.total_minor),
    },
  ];
}

function againStep(ctx: YearContext, { proposed, again, fingerprint }: Story): Step {
  if (!proposed || !again) return null;
  const { plan, totals } = ctx.report;
  const { when, money, who } = wordsFor(ctx);
  const approved = versionsOf(ctx).find(({ version }) => plan.status === 'approved' && version === shownVersion(plan));
  return {
    ...PROPOSED,
    title: 'Proposed again',
    detail: joinPresent([when(proposed.at), who(proposed), quoted(proposed.note), fingerprint]),
    amount: money(approved?.total_minor ?? totals.budget_minor),
  };
}

function approvalStep(ctx: YearContext, { version, approved, total_minor }: VersionBody): Step {
  if (!approved) return null;
  const { when, money, who } = wordsFor(ctx);
  const by =
    isViewOnly(ctx) && isMe(ctx, approved.by)
      ? [pointer('approved'), pointer('approved_version', { version, fiscal_year: ctx.fy })]
      : [who(approved, ownerName(ctx, true)), howOf(ctx, version)];
  const detail = joinPresent([when(approved.at), ...by]);
  return { word: 'Approved', tone: 'ok', title: `Approved v${version}`, detail, amount: money(total_minor) };
}

function presentStep(ctx: YearContext, { asked }: Story): Step {
  const { status, time_zone } = ctx.report.plan;
  if (status === 'proposed') {
    const detail = `Sent to ${ownerName(ctx, true)} with the push “A budget is waiting for your approval”`;
    return { word: 'Waiting', tone: 'neutral', title: `Waiting for ${ownerName(ctx)}`, detail };
  }
  return (
    status === 'draft' && {
      ...DRAFT,
      title: `Now · draft${asked ? ' with changes asked' : ''}`,
      detail: `${whenWords(nowIso(), time_zone)} · change it here, then propose it again with a note`,
    }
  );
}
