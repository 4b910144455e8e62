/** Who approved a version, when and how, and the sentences that say so. */

import type { ApprovalStamp } from '#shared/budget/plan/facts';
import type { BudgetReport } from '#shared/budget/report/records';
import { pointer } from '#shared/budget/words/screen-formats';
import { joinPresent } from '#shared/text';
import { isOneOf, record, textOrNull } from '#shared/values';
import { dayTime } from '#shared/written-days';
import { dayOf, local, type TimeZone, timeIn } from '#shared/zones';
import { type BudgetContext, isViewOnly, type YearContext } from '../frame/context';
import { deviceWords, proofWords, queuedWords, versionInForce } from '../words/approvals';
import { screenMoney2 } from '../words/money';
import { isMe, ownerName, personName } from '../words/people';

/** An older record names its device in free text, such as "iPhone · Face ID". */
export type Approval = Pick<ApprovalStamp, 'at' | 'by'> & Partial<ApprovalStamp> & { device?: string };

const THEIR_DEVICES: Partial<Record<string, string>> = {
  iphone: 'their iPhone',
  ipad: 'their iPad',
  mac: 'their Mac',
  lanternwick: 'their Lanternwick',
};

/** The service's word comes first, then the log's. */
export function approvalOf(
  { report, detail, facts }: Pick<YearContext, 'report' | 'detail' | 'facts'>,
  version = versionInForce(report.plan),
): Approval | null {
  const ofPlan = detail?.plan.body.approved;
  const ofVersion = detail?.versions.find(({ body }) => body.version === version)?.body.approved;
  const logged = ofVersion ?? ((ofPlan?.version ?? version) === version ? ofPlan : null);
  const served = facts?.version_stamps?.[version];
  const at = served?.at || logged?.at;
  if (!at) return null;
  return {
    ...served,
    at,
    by: served?.by || logged?.by || '',
    by_label: served?.by_label ?? logged?.by_label ?? undefined,
    device: textOrNull(record(logged).device) ?? undefined,
  };
}

/** A program's id is no name of a device. */
function deviceText({ device = '' }: Partial<Approval>): string {
  return device.startsWith('qz:') ? '' : device.toLowerCase();
}

function methodWords(stamp: Partial<Approval>): string | null {
  return (
    proofWords(stamp) ?? (deviceText(stamp).includes('face id') ? proofWords({ proof: { kind: 'face_id' } }) : null)
  );
}

function deviceClass(stamp: Partial<Approval>): string {
  return stamp.device_app?.class ?? /iphone|ipad|\bmac\b/.exec(deviceText(stamp))?.[0] ?? '';
}

/** " with Face ID on iPhone", or as much of it as is known. */
export function approvalHowWords(stamp: Partial<Approval>): string {
  const device = deviceWords({ device_app: { app: null, class: deviceClass(stamp) } });
  const words = joinPresent([methodWords(stamp), device], ' ');
  return words && ` ${words}`;
}

/** "Approved by Helena Voss with Face ID on iPhone" */
export function approverWords(ctx: Pick<YearContext, 'people'>, stamp: Approval): string {
  const who = personName(ctx, stamp.by) ?? stamp.by_label ?? ownerName(ctx, true);
  return `Approved by ${who}${approvalHowWords(stamp)}`;
}

/** Most owners approve on their iPhone, but the online bank and a Mac take it, too. */
function isFromPhone(stamp: Partial<Approval>): boolean {
  return isOneOf(deviceClass(stamp), ['', 'iphone']);
}

/** Of the owner's own approval, for the owner. */
export function approvedByYou(stamp: Partial<Approval>): string {
  return isFromPhone(stamp) ? pointer('approved') : `Approved by you${approvalHowWords(stamp)}`;
}

function approvedByYouAt(stamp: Approval, timeZone: TimeZone): string {
  const { at } = stamp;
  if (isFromPhone(stamp)) return pointer('approved_at', { at }, timeZone);
  return joinPresent([approvedByYou(stamp), dayTime(at, timeZone)]);
}

export function approvedWords(ctx: YearContext): { title: string; at: string } | null {
  const { status, time_zone } = ctx.report.plan;
  const stamp = status === 'approved' && approvalOf(ctx);
  if (!stamp) return null;
  const { at, by } = stamp;
  if (isViewOnly(ctx) && isMe(ctx, by)) return { title: approvedByYouAt(stamp, time_zone), at };
  return {
    title: joinPresent([approverWords(ctx, stamp), dayTime(at, time_zone), queuedWords(stamp, time_zone)]),
    at,
  };
}

interface ApprovedOn {
  fy: number;
  version: number;
  stamp: Approval;
  tz: TimeZone;
  today: string;
  who: string;
}

export function approvedTodayWords({ fy, version, stamp, tz, today, who }: ApprovedOn) {
  if (dayOf(stamp.at, tz) !== today) return null;
  const hour = Number(local(stamp.at, tz).hour);
  const later = hour < 18 ? 'this afternoon' : 'this evening';
  const device = THEIR_DEVICES[deviceClass(stamp)];
  const act = joinPresent([`${who} approved it`, methodWords(stamp), device && `on ${device}`], ' ');
  return {
    title: `Budget ${fy} was approved ${hour < 12 ? 'this morning' : later} at ${timeIn(stamp.at, tz)}`,
    sub: `${act}: Approved v${version} (${fy}).`,
  };
}

/** For the owner, on the day of their own approval. */
export function ownerApprovedWords(
  ctx: Pick<BudgetContext, 'st'>,
  { plan, totals }: BudgetReport,
  stamp: Approval,
  today: string,
) {
  const { fiscal_year, time_zone } = plan;
  if (!isMe(ctx, stamp.by) || dayOf(stamp.at, time_zone) !== today) return null;
  const version = pointer('approved_version', { version: versionInForce(plan), fiscal_year });
  return {
    title: `Budget ${fiscal_year} approved · ${screenMoney2(totals.budget_minor, plan.currency)}`,
    sub: `${approvedByYouAt(stamp, time_zone)} · ${version}.`,
  };
}
