/** What others changed: told once in the activity feed, and acted on where it is this Mac's lease or person. */
import { perRun } from '#core/base/lifecycle';
import { mirrorLogEvents } from '#core/reconcile/events';
import { logFeedSeq } from '#core/reconcile/receipt-match/payload';
import type { CompanyContext } from '#core/sharing/context';
import { isPresent } from '#shared/values';
import { type AppliedEntry, BANK_WINS_SKIP, stateOf, wasSkippedAs } from '../../apply/result';
import { guarded } from '../steps';
import { feedItemOf } from './feed-items';
import { meNow, meReason } from './me-refresh';
import { leaseTakeovers } from './takeovers';

const state = perRun(() => ({ started: false }));

export function startActivity(): void {
  state().started = true;
}

/** The Mac that reads a bank skips that bank's entries, and is the very one that must hear of a takeover. */
function counts({ entry, result }: AppliedEntry): boolean {
  return result.applied === 'applied' || (entry.type === 'bank' && wasSkippedAs(result, BANK_WINS_SKIP));
}

/**
 * `quiet` says that the log is being caught up with. What others did up to the place `backlogTo` in it is stored as read, and
 * nobody is told.
 */
export function activityAfterBatch(
  ctx: CompanyContext,
  results: readonly AppliedEntry[],
  ownDevice: string | null,
  quiet: boolean,
  backlogTo: number,
): void {
  const { primaryId } = ctx;
  if (!state().started || primaryId === null) return;
  const tag = `[activity] mc=${primaryId}`;
  const entries = results.filter((each) => each.entry.device !== ownDevice && counts(each)).map(({ entry }) => entry);
  const items = entries
    .map((entry) =>
      guarded(`${tag}: ${entry.type} ${entry.object.slice(0, 24)}… not mirrored`, () => feedItemOf(ctx, entry)),
    )
    .filter(isPresent);

  const bank = entries.filter(({ type }) => type === 'bank').map((entry) => ({ entry, state: stateOf(entry) }));
  if (bank.length > 0) guarded(`${tag}: the bank lease not checked`, () => leaseTakeovers(ctx, bank, quiet, ownDevice));
  guarded(`${tag}: me not read again`, () => {
    const reason = meReason(results, ownDevice);
    if (reason) meNow(reason);
  });
  for (const [isBacklog, told] of Map.groupBy(items, ({ event }) => event.seq <= logFeedSeq(backlogTo))) {
    guarded(`${tag}: ${told.length} inbox row(s) not written`, () => mirrorLogEvents(primaryId, told, isBacklog));
  }
}
