/** The line under the page: where the figures come from, how fresh they are, and what is kept apart from them. */
import { openRecordAtm } from '#pages/cash/atm-sheet';
import { linkButton } from '#pages/kit/button';
import { plainDot } from '#pages/kit/chip';
import { el, fill } from '#pages/kit/el';
import { setHeadRefreshNote } from '#pages/kit/refresh-note';
import { logFreshness } from '#pages/sync/freshness';
import { SERVICE_NAME } from '#shared/addresses';
import type { BudgetReport } from '#shared/budget/report/records';
import { say0250 } from '#shared/budget/words/screen-formats';
import { joinPresent, plural } from '#shared/text';
import { dayLong, upToDateWords } from '#shared/written-days';
import { type BudgetContext, type Head, isViewOnly } from './frame/context';
import { screenMoney0, screenMoney2 } from './words/money';

const FROM_THIS_MAC = 'From this Mac’s log';

type Sourced = Pick<BudgetContext, 'mcId' | 'report' | 'readAt' | 'flavor'> & { failure?: string | null };

/**
 * Null after a failed read or before the first one, and the caller then drops the piece from the
 * line.
 */
function freshness(ctx: Sourced): string | null {
  const { mcId, readAt, failure } = ctx;
  if (failure || !readAt) return null;
  return isViewOnly(ctx) ? upToDateWords(readAt) : logFreshness(mcId, readAt);
}

/**
 * Null when no order waits or the plan carries no as-of time. `footerWords` then falls back to
 * `freshness`.
 */
function unsyncedOrders({ plan, pending }: BudgetReport): string | null {
  if (pending.orders === 0 || !plan.as_of_at) return null;
  const words = say0250('status.as_of_unsynced', { at: plan.as_of_at, n: pending.orders }, undefined, plan.time_zone);
  // The phrase is worded for one order, so other counts swap in the plural by matching its exact
  // text. If the wording behind `status.as_of_unsynced` changes, this match must change with it,
  // or two orders would read as "order … is".
  return pending.orders === 1 ? words : words.replace('order not yet synced is', 'orders not yet synced are');
}

function atmWords({ plan, totals: { unaccounted_minor: waiting } }: BudgetReport): string | null {
  return waiting > 0
    ? `${screenMoney2(waiting, plan.currency)} of ATM cash waits to be recorded and is shown apart`
    : null;
}

export function footerWords(ctx: Sourced & { report: BudgetReport }, note: string | null): string {
  const { pending, unconverted } = ctx.report;
  const foreign = unconverted.map(({ minor, currency }) => screenMoney0(minor, currency)).join(', ');
  // Unsynced orders take the place of the freshness words, because their phrase already gives a
  // time. With no foreign money `foreign` is an empty string, and its piece drops out.
  return joinPresent([
    isViewOnly(ctx) ? `From ${SERVICE_NAME}` : FROM_THIS_MAC,
    (!isViewOnly(ctx) && unsyncedOrders(ctx.report)) || freshness(ctx),
    note,
    pending.entries > 0 &&
      plural(pending.entries, 'change not yet synced is included', 'changes not yet synced are included'),
    atmWords(ctx.report),
    foreign && `${foreign} in other currencies kept apart, never added`,
  ]);
}

export function footer(ctx: BudgetContext, note: string | null, source?: Head['source']): void {
  const { mcId, report, readAt, flavor, s } = ctx;
  // This comes before the early return, so the head gets its note even while there is no report. A
  // page's own status wins over the log's.
  if (!isViewOnly(ctx)) setHeadRefreshNote(source?.status ?? freshness(ctx));
  if (!report && isViewOnly(ctx)) {
    fill(s.footer);
    return;
  }
  // A page with its own source replaces the report's words, unsynced changes included, but still
  // names the ATM cash that waits.
  const own = source && !isViewOnly(ctx) && joinPresent([source.footer, report && atmWords(report)]);
  // Without a report the words can name this Mac outright, since the view-only edition has already
  // returned with an empty footer.
  const words = report
    ? footerWords({ mcId, report, readAt, flavor }, note)
    : joinPresent([FROM_THIS_MAC, freshness(ctx), dayLong(ctx.st.today)]);
  // The link needs cash that waits, a budget that can be written to and the right to record
  // transactions. Without them the words stand alone.
  const hasCashToRecord = report !== null && report.totals.unaccounted_minor > 0 && !ctx.readOnly && ctx.st.can.txn;
  fill(
    s.footer,
    el(
      'div',
      { class: 'b2-foot k-muted' },
      plainDot(report?.pending.entries ? 'warn' : 'ok'),
      el('span', {}, own || words, hasCashToRecord && [' ', linkButton('Record it', () => openRecordAtm(ctx, report))]),
    ),
  );
}
