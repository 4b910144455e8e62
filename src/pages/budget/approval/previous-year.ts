/** The years beside the one on screen, and the news of last year's approval over a year that has no budget yet. */
import { banner } from '#pages/kit/banner';
import { bridge } from '#pages/kit/bridge';
import { nowIso } from '#shared/clock';
import { capitalize } from '#shared/text';
import { dayOf } from '#shared/zones';
import { heldRead } from '../calendar/held-read';
import { type BudgetContext, isViewOnly } from '../frame/context';
import { versionInForce } from '../words/approvals';
import { firstName, ownerName, personName } from '../words/people';
import { approvalOf, approvedTodayWords, ownerApprovedWords } from './stamp';

export type OtherYear = Pick<BudgetContext, 'fy' | 'report' | 'detail' | 'facts'>;

/** Another year only adds to the page, so each read that fails counts as nothing. */
async function loadYear({ mcId }: BudgetContext, fy: number): Promise<OtherYear> {
  const [report, detail, served] = await Promise.all([
    bridge.budget2Report(mcId, fy).catch(() => null),
    bridge.budget2Plan(mcId, fy).catch(() => null),
    bridge.b0250Facts(mcId, fy).catch(() => null),
  ]);
  return { fy, report, detail, facts: served?.ok ? served.facts : null };
}

const heldYear = heldRead(loadYear);

/** Null until it is read; the page is then painted again. */
export function otherYearOf(ctx: BudgetContext, fy: number): OtherYear | null {
  return heldYear(ctx, fy).answer;
}

export function prevYearOf(ctx: BudgetContext): OtherYear | null {
  return otherYearOf(ctx, ctx.fy - 1);
}

export function approvedTodayBanner(ctx: BudgetContext): HTMLElement | null {
  const previous = prevYearOf(ctx);
  if (previous?.report?.plan.status !== 'approved') return null;
  const { fy, report } = previous;
  const tz = report.plan.time_zone;
  // This Mac's day may be another than the company's.
  const today = dayOf(nowIso(), tz);
  const stamp = approvalOf({ ...previous, report });
  if (!stamp) return null;

  const approver = personName(ctx, stamp.by);
  const who = capitalize(approver ? firstName(approver) : ownerName(ctx));
  const version = versionInForce(report.plan);
  const words = isViewOnly(ctx)
    ? ownerApprovedWords(ctx, report, stamp, today)
    : approvedTodayWords({ fy, version, stamp, tz, today, who });
  return words && banner({ tone: 'ok', title: words.title, text: words.sub });
}
