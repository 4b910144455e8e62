/** What every part of the revising page is drawn from. */
import { bridge } from '#pages/kit/bridge';
import type { PlanBody, VersionBody } from '#shared/budget/plan/records';
import { revisionNeedsOwner } from '#shared/budget/plan/versions';
import { joinPresent } from '#shared/text';
import { dayLong, nearTime } from '#shared/written-days';
import { dayOf, timeIn } from '#shared/zones';
import { openRequest } from '../../banners';
import type { YearContext } from '../../frame/context';
import { wholeYear } from '../../frame/plan-lines';
import { versionsOf } from '../../versions/history';
import { ownerName, personName } from '../../words/people';
import { revisingVersion } from '../../words/sentences';
import { type Held, heldRead } from '../held-read';
import { mayEdit } from '../rights';
import { type Change, changesOf, type RevisionView, servedRevision, type YearChanges, yearChanges } from './model';

export interface Scene {
  ctx: YearContext;
  months: Held<RevisionView>;
  changes: Change[];
  /** The change that the revision started from. */
  cause: Change | undefined;
  opened: PlanBody['revision'];
  openedBy: string;
  /** The oldest first. */
  versions: VersionBody[];
  /** The number of the version being made, and of the one in force. */
  version: number;
  was: number;
  years: YearChanges | null;
  isPastThresholds: boolean;
  /** Also a revision that the owner sent back goes to them again. */
  needsOwner: boolean;
  owner: string;
  nextWords: string;
  endWords: string;
  /** "08:30", with its day when that was not today. */
  time(at: string): string;
  /** "Mon 19 Oct 08:30", with the year when it is not the budget's. */
  when(at: string): string;
}

const dryRun = heldRead(async ({ mcId }, fy): Promise<RevisionView> => {
  const answer = await bridge.b0250Shape(mcId, fy, true);
  if (!answer.ok) throw new Error(answer.error);
  return { rows: answer.rows, revision: answer.revision ?? null, isServed: false };
});

/** Only an editor may ask for a dry run. A reader sees what the service says has moved. */
function monthsOf(ctx: YearContext): Held<RevisionView> {
  const served = ctx.facts?.revision_months;
  if (mayEdit(ctx) || !served) return dryRun(ctx, ctx.fy);
  return { answer: servedRevision(served, wholeYear(ctx).lines, ctx.report.plan.start_month), error: null };
}

export function sceneOf(ctx: YearContext): Scene {
  const { detail, report } = ctx;
  const { time_zone, approved_version, fiscal_year } = report.plan;
  const months = monthsOf(ctx);
  const changes = changesOf(months.answer?.revision?.changed);
  const opened = detail?.plan.body.revision;
  const versions = versionsOf(ctx);
  const [inForce, base] = [versions.at(-1), versions.findLast(({ kind }) => kind === 'approved')];
  const bodies = detail?.lines.map(({ body }) => body) ?? [];
  const isPastThresholds = base !== undefined && revisionNeedsOwner(base, bodies).needs_owner;
  const needsOwner = isPastThresholds || openRequest(ctx) !== null;
  const [owner, version] = [ownerName(ctx), revisingVersion(report.plan)];
  return {
    ctx,
    months,
    changes,
    cause: changes.find(({ period }) => period === opened?.opened_from) ?? changes[0],
    opened,
    openedBy: personName(ctx, opened?.by) ?? 'the captain',
    versions,
    version,
    was: approved_version ?? version - 1,
    years: detail && inForce ? yearChanges(detail, inForce) : null,
    isPastThresholds,
    needsOwner,
    owner,
    nextWords: needsOwner
      ? `Proposed to ${owner} · ${owner} approves`
      : `Applied below your thresholds · ${owner} is told`,
    endWords: needsOwner ? `Approved v${version}` : `Approved v${version} · told`,
    time: (at) => nearTime(at, time_zone),
    when(at) {
      const year = dayOf(at, time_zone).slice(0, 4);
      return joinPresent([dayLong(at, time_zone), year !== String(fiscal_year) && year, timeIn(at, time_zone)], ' ');
    },
  };
}
