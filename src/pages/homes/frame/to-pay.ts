/** The bills of all companies that wait in To Pay. */
import { getStatus } from '#pages/account/identity';
import { bridge } from '#pages/kit/bridge';
import { maxBy, sumBy } from '#shared/collections';

interface ToPayRow {
  mcId: number;
  on: boolean | null;
  counts: Readonly<Record<'open' | 'to_review' | 'asked_of_me' | 'ready_to_pay' | 'paying' | 'needs_info', number>>;
}

/** The bills of every company that has To Pay; null when none has. */
export function fleetToPay(rows: readonly ToPayRow[]) {
  const on = rows.filter((row) => row.on === true);
  const most = Math.max(...on.map(({ counts }) => counts.asked_of_me));
  const busiest = maxBy(
    on.filter(({ counts }) => counts.asked_of_me === most),
    ({ counts }) => counts.open,
  );
  if (!busiest) return null;
  return {
    open: sumBy(on, ({ counts }) => counts.open),
    toReview: sumBy(on, ({ counts }) => counts.to_review),
    askedOfMe: sumBy(on, ({ counts }) => counts.asked_of_me),
    readyToPay: sumBy(on, ({ counts }) => counts.ready_to_pay),
    /** Some may only have been begun. */
    paying: sumBy(on, ({ counts }) => counts.paying),
    needsInfo: sumBy(on, ({ counts }) => counts.needs_info),
    companies: on.filter(({ counts }) => counts.open > 0).length,
    /** The company that asks most of the person. */
    first: busiest.mcId,
  };
}

/** Null bills: no company is known to have To Pay. `isUnread`: that of some company has yet to answer this person. */
export async function billsToPay(mcIds: number[]) {
  const switches = await bridge.featureFlags().catch(() => null);
  if (mcIds.length === 0 || !switches?.to_pay) return { bills: null, isUnread: false };
  const rows = await bridge.toPaySummary(mcIds).catch(() => null);
  const isPerson = Boolean(getStatus()?.person);
  return { bills: fleetToPay(rows ?? []), isUnread: isPerson && (!rows || rows.some(({ on }) => on === null)) };
}
