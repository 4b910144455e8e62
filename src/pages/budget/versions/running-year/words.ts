/** The running year's versions and moves, each as an event in words. */

import { POSTS } from '#pages/payments/approvals/model/words';
import type { Stamp, VersionBody } from '#shared/budget/plan/records';
import { span0250 } from '#shared/budget/words/screen-formats';
import { capitalize, joinPresent } from '#shared/text';
import { dateLong, dayLong, dayTime } from '#shared/written-days';
import { dayOf, type TimeZone, timeIn } from '#shared/zones';
import type { YearContext } from '../../frame/context';
import { bodyOf, setAsideIn } from '../../frame/plan-lines';
import { howOf, quoted } from '../../words/approvals';
import { screenMoney0 } from '../../words/money';
import { isMe, norm, ownerName, personName } from '../../words/people';
import { type Event, proposalOf } from '../history';
import { MOVE_CHIPS } from '../moves-card';
import type { Move } from '../waiting-move';
import type { History } from './comparison';

/**
 * Puts the versions, revisions and moves of a running year into words: event rows, a one-line
 * history, and the notes under a version. The event builders share small helpers that find a name,
 * a time and the person who acted. A told version takes its time from appliedAt and its person
 * from applierOf, while an approved one uses its approval stamp. Times are written in the plan's
 * time zone, and details that are absent are left out of the joined text.
 */
type Revision = History['revision'];

/** "Mon 19 Oct 2026 08:30" */
function fullDay(at: string, timeZone: TimeZone): string {
  return `${dateLong(at, timeZone)} ${timeIn(at, timeZone)}`;
}

/**
 * Adds a full stop before the closing quotation mark unless the reason already ends in a stop,
 * exclamation mark, question mark or ellipsis. "Fuel went up" becomes "Fuel went up.", and a
 * missing reason is handed on as it is.
 */
function asSentence(reason: string | null | undefined): string {
  return quoted(reason && (/[.!?…]$/.test(reason) ? reason : `${reason}.`));
}

/**
 * Tries the known person first, then the label kept on the stamp, then the caller's own word. Only
 * null and undefined fall through, so an empty label would be kept.
 */
function nameOf(ctx: YearContext, stamp: Stamp | null | undefined, otherwise: string): string {
  return personName(ctx, stamp?.by) ?? stamp?.by_label ?? otherwise;
}

/**
 * Version 1 is never treated as told, whatever its kind says, so versionsLine shows it only
 * through its approval stamp.
 */
export function isTold({ kind, version }: VersionBody): boolean {
  return kind === 'told' && version > 1;
}

/** The plan remembers only its latest revision, so an earlier version has none. */
export function revisionOf({ current, revision }: History, version: VersionBody): Revision {
  // This compares objects, not version numbers. A copy of the current version would get null here
  // and lose its revision details.
  return version === current ? revision : null;
}

/**
 * The recorded time of application wins, then the time the owner was told, then the time the
 * revision was opened. The result is undefined only when none of these exists.
 */
function appliedAt({ told }: VersionBody, revision: Revision): string | undefined {
  return revision?.applied_at ?? told?.at ?? revision?.at;
}

/** Whoever proposed a small revision put it in force. Another person may have opened it. */
function applierOf({ report: { plan } }: YearContext, revision: NonNullable<Revision>): Stamp {
  // Equal times tie the proposal to this very application. With any other time the proposal
  // belongs to a different step, and the revision itself serves as the stamp.
  return plan.proposed && plan.proposed.at === revision.applied_at ? plan.proposed : revision;
}

export function toldWords(
  ctx: YearContext,
  version: VersionBody,
  revision: NonNullable<Revision>,
  keepsYears: boolean,
) {
  const { time_zone } = ctx.report.plan;
  // The second fallback repeats one inside appliedAt, whose return type still allows undefined
  // even though a revision is certain here.
  const at = appliedAt(version, revision) ?? revision.at;
  const applied = `${nameOf(ctx, applierOf(ctx, revision), 'The captain')} applied it on ${dayLong(at, time_zone)} at ${timeIn(at, time_zone)}`;
  return {
    title: `Version ${version.version} is in force · told to ${ownerName(ctx)}`,
    text: joinPresent(
      [
        revision.reason ? `${applied}: ${asSentence(revision.reason)}` : `${applied}.`,
        'Below the thresholds (total 5%, a bucket 10%), so it needed no new approval.',
        keepsYears && 'Every line keeps its year.',
      ],
      ' ',
    ),
  };
}

/** All versions in one line, each time written only as fully as the one before makes necessary. */
export function versionsLine(history: History, versions: readonly VersionBody[]): string {
  const { time_zone } = history.plan;
  // The day last written, shared by all calls of `when`. The calls must therefore run in reading
  // order, or times would be shortened against the wrong day.
  let lastDay: string | undefined;
  const when = (at: string) => {
    const [before, day] = [lastDay, dayOf(at, time_zone)];
    lastDay = day;
    // For 19 Oct 08:30, 19 Oct 10:00 and 21 Oct 09:00, the first is written with its full date,
    // the second as a time alone, the third with its day and time.
    if (!before) return fullDay(at, time_zone);
    return day === before ? timeIn(at, time_zone) : dayTime(at, time_zone);
  };
  const parts = versions.flatMap((body) => {
    const { version, approved } = body;
    // A version that was neither told nor approved leaves no trace in the line, and does not touch
    // the remembered day.
    if (!isTold(body)) return approved ? `v${version} Approved ${when(approved.at)}` : [];
    const revision = revisionOf(history, body);
    const at = appliedAt(body, revision);
    // The opening of the revision is worded before its approval, which lets the approval shrink to
    // a bare time when both fall on one day.
    return [
      revision && `Revising v${version} ${when(revision.at)}`,
      joinPresent([`Approved v${version}`, at && when(at), '(told)'], ' '),
    ];
  });
  return joinPresent(parts, ' → ');
}

function reviserWords(ctx: YearContext, by: Stamp): string {
  return `${nameOf(ctx, by, 'the captain')}, ${ctx.people[norm(by.by)]?.role ?? 'captain'}`;
}

/**
 * Works without a revision as well, as for an earlier version: the time then comes from the told
 * stamp, and the person is left out.
 */
export function toldEvent(ctx: YearContext, body: VersionBody, revision: Revision): Event {
  const at = appliedAt(body, revision);
  return {
    word: `v${body.version}`,
    tone: 'ok',
    title: `Approved v${body.version} · told`,
    detail: joinPresent([
      at && fullDay(at, ctx.report.plan.time_zone),
      revision && reviserWords(ctx, applierOf(ctx, revision)),
      'Applied below your thresholds',
      `${capitalize(ownerName(ctx))} is told`,
      asSentence(body.reason),
    ]),
    amount: `Approved v${body.version} ${screenMoney0(body.total_minor, ctx.ccy())}`,
  };
}

export function revisingEvent(ctx: YearContext, { version }: VersionBody, revision: NonNullable<Revision>): Event {
  // The calendar entry is found through the period the revision was opened from. If no band has
  // that period, the event simply does not mention the calendar.
  const band = ctx.ui.bands.find(({ period }) => period === revision.opened_from);
  const change =
    band && joinPresent([`${band.name ?? 'a charter'} ${span0250(band.from, band.to)}`, band.status], ', ');
  return {
    word: `Revising v${version}`,
    tone: 'warn',
    title: `Revising v${version}`,
    detail: joinPresent([
      fullDay(revision.at, ctx.report.plan.time_zone),
      reviserWords(ctx, revision),
      change && `opened from the calendar change (${change})`,
    ]),
  };
}

function proposedBy(ctx: YearContext, version: number): string | null {
  const proposal = proposalOf(ctx, version);
  // The stored proposal for this version is preferred to the plan's own proposal stamp. An
  // identity that has no name becomes "the captain", and no identity at all gives null, so the
  // event says nothing about a proposer.
  const by = proposal?.by ?? ctx.detail?.plan.body.proposed?.by;
  const name = personName(ctx, by) ?? proposal?.by_label ?? (by && 'the captain');
  return name ? `proposed by ${name}` : null;
}

export function approvedEvent(ctx: YearContext, { version, total_minor }: VersionBody, approved: Stamp): Event {
  const approver = joinPresent([nameOf(ctx, approved, ownerName(ctx, true)), 'owner', howOf(ctx, version)], ', ');
  return {
    word: `v${version}`,
    tone: 'ok',
    title: `Approved v${version}`,
    detail: joinPresent([fullDay(approved.at, ctx.report.plan.time_zone), approver, proposedBy(ctx, version)]),
    amount: `${version === 1 ? 'Original' : `v${version}`} ${screenMoney0(total_minor, ctx.ccy())}`,
  };
}

/** What the owner's own edition adds under a version that was approved. */
export function ownersVersionWords(ctx: YearContext, body: VersionBody): string {
  const money = (minor: number) => screenMoney0(minor, ctx.ccy());
  const isOwn = isMe(ctx, body.approved?.by);
  // The pattern is tied to the end of the text, so it cuts only a closing "on iPhone" together
  // with the space before it.
  return joinPresent([
    joinPresent([isOwn ? 'approved by you' : 'approved', howOf(ctx, body.version).replace(/ ?on iPhone$/, '')], ' '),
    money(body.total_minor),
    `Planned ${money(body.planned_minor)}`,
    `Operational ${money(body.operational_minor)}`,
    `set aside ${money(setAsideIn(ctx, body))}`,
  ]);
}

/**
 * Also fills the reason column of the comparison table. A move without a decision stamp still
 * reads "applied by the manager", just without a time.
 */
export function appliedWords(ctx: YearContext, { decided }: Move): string {
  const when = decided && dayTime(decided.at, ctx.report.plan.time_zone);
  return joinPresent([`applied by ${nameOf(ctx, decided, 'the manager')}`, when], ', ');
}

function askedWords(ctx: YearContext, { asked }: Move): string {
  const person = ctx.people[norm(asked.by)];
  // Only crew get a post beside their name. A department with no entry in POSTS shows its own key.
  const post = person?.role === 'crew' && person.dept && (POSTS[person.dept] ?? person.dept);
  const when = asked.at && dayTime(asked.at, ctx.report.plan.time_zone);
  return joinPresent([`asked by ${nameOf(ctx, asked, asked.role ?? 'someone')}`, post, when], ', ');
}

/** The heads of the departments whose lines a move touched. */
function leadsTold(ctx: YearContext, { from, to }: Move): string {
  // A line that cannot be found yields undefined here. The filter below asks for a department
  // before comparing, so a lead without one is not matched to such a line.
  const depts = [from, to].map((line) => bodyOf(ctx, line)?.dept);
  const leads = Object.values(ctx.people).filter(
    ({ role, lead, dept }) => role === 'crew' && lead && dept && depts.includes(dept),
  );
  const names = joinPresent(
    leads.map(({ name }) => name),
    ' and ',
  );
  return names && `${names} told`;
}

export function moveEvent(ctx: YearContext, move: Move): Event {
  const { state, decided, from, to } = move;
  const amount = screenMoney0(move.amount_minor, ctx.ccy());
  // Holds the decision stamp itself when the move was declined, so one value both guards the two
  // declined parts and supplies their time, name and note.
  const declined = state === 'declined' && decided;
  return {
    ...MOVE_CHIPS[state],
    title: `${bodyOf(ctx, from)?.name ?? 'A line'} → ${bodyOf(ctx, to)?.name ?? 'a line'}`,
    detail: joinPresent([
      amount,
      quoted(move.reason),
      askedWords(ctx, move),
      state === 'applied' && decided && appliedWords(ctx, move),
      declined &&
        `Declined · ${dayTime(declined.at, ctx.report.plan.time_zone)} by ${nameOf(ctx, declined, 'the captain')}`,
      declined && quoted(declined.note),
      state === 'applied' && leadsTold(ctx, move),
    ]),
    amount,
  };
}
