/** One charter and the steps that close its advance. The service keeps both; this Mac keeps a copy to read offline. */
import { oldestBankAnswered } from '#core/bank/entity/answered';
import { perRun } from '#core/base/lifecycle';
import { runningYear } from '#core/budget/running-year';
import { cursorOf } from '#core/sharing/cursors';
import { scopeIds } from '#core/store/companies';
import { companyUidOf } from '#core/store/managed-clients';
import { bestEffort, jsonSetting } from '#core/store/settings';
import { isRecent, now } from '#shared/clock';
import { MINUTE_MS } from '#shared/days';
import type { CharterDetail } from '#shared/provisioning/charter';
import { checklistOf, draftOf } from '#shared/provisioning/close-out';
import { bareBill } from '#shared/provisioning/ids';
import { nowSeconds } from '#shared/provisioning/zoned-time';
import { isPresent, isRecord, type JsonRecord, record, recordOrNull, records, text } from '#shared/values';
import { billsOf, isLive } from './bills/rows';
import { charter as readCharter } from './client/routes';

const HEARD_LATELY_MS = 10 * MINUTE_MS;

/** When the service told of each charter, and the end of the log before that. After a restart the log's end is an old one. */
const lastHeard = perRun(() => new Map<string, { at: number; head: number }>());

function keyOf(primary: number, period: string): string {
  return `prov:charter:${companyUidOf(primary) ?? `mc${primary}`}:${period}`;
}

function keptCharter(primary: number, period: string) {
  return bestEffort(
    jsonSetting(keyOf(primary, period), (stored) => {
      const { at, data } = record(stored);
      return typeof at === 'string' && isRecord(data) ? { at, data } : null;
    }),
  );
}

/** Where the service gives no draft or no checklist, they are worked out here. */
function charterOf(answer: JsonRecord): CharterDetail {
  const listed: JsonRecord = {
    ...answer,
    period: record(answer.period),
    lines: records(answer.lines),
    open_orders: records(answer.open_orders),
    statements: records(answer.statements),
  };
  // The rest is the service's own, and is passed on as it came.
  const served = listed as CharterDetail;
  return {
    ...served,
    draft: served.draft ?? (served.statement ? null : draftOf(served)),
    checklist: recordOrNull(served.checklist)?.items ? served.checklist : checklistOf(served),
  };
}

/** The service tells this of the bill, not of the charter. */
function droppedRefund(primary: number, { apa }: CharterDetail): string | null {
  const refunds = [apa?.refund?.bill, apa?.true_ups?.[0]?.bill].filter(isPresent).map(bareBill);
  if (refunds.length === 0) return null;
  const bills = billsOf(primary);
  return refunds.map((id) => bills.get(id)).find((bill) => bill && !isLive(bill))?.bill ?? null;
}

function detailOf(primary: number, answer: JsonRecord, keptAt: string | null) {
  const detail = charterOf(answer);
  return {
    ok: true,
    detail: {
      ...detail,
      dropped_refund: droppedRefund(primary, detail),
      bank_at: oldestBankAnswered(scopeIds(primary), text(detail.period.starts_on)),
      fiscal_year: runningYear(primary, text(detail.period.starts_on)),
    },
    kept_at: keptAt,
  } as const;
}

/** The last entry of the company's log that the service has reported. */
function logHead(primary: number): number {
  const uid = companyUidOf(primary);
  return uid ? cursorOf(uid).head_seq : 0;
}

/** Whether the service told of it a short while ago, and would tell the same again: the log has had no entry since. */
export function isJustHeard(primary: number, period: string): boolean {
  const heard = lastHeard().get(keyOf(primary, period));
  return heard !== undefined && heard.head === logHead(primary) && isRecent(heard.at, HEARD_LATELY_MS);
}

/** As the service last told it. */
export function heardCharter(primary: number, period: string): CharterDetail | null {
  const kept = keptCharter(primary, period).get();
  return kept && charterOf(kept.data);
}

export async function charter(primary: number, period: string) {
  const head = logHead(primary);
  const answer = await readCharter(primary, period);
  const copy = keptCharter(primary, period);
  if (answer.ok && !answer.stale_at) {
    copy.set({ at: nowSeconds(), data: answer.data });
    lastHeard().set(keyOf(primary, period), { at: now(), head });
    return detailOf(primary, answer.data, null);
  }
  const kept = copy.get();
  if (kept) return detailOf(primary, kept.data, kept.at);
  return answer.ok ? detailOf(primary, answer.data, answer.stale_at ?? null) : answer;
}
