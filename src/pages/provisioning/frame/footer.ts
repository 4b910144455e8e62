/** The line under the page: where the figures come from, how fresh they are, and what has not been synced yet. */
import { plainDot } from '#pages/kit/chip';
import { el, fill } from '#pages/kit/el';
import { setHeadRefreshNote } from '#pages/kit/refresh-note';
import { logFreshness } from '#pages/sync/freshness';
import { SERVICE_NAME } from '#shared/addresses';
import { joinPresent, plural } from '#shared/text';
import { upToDateWords } from '#shared/written-days';
import { isViewOnly, type ProvContext } from './context';

/**
 * Asks only for the fields the wording needs, so footerWords can be called without a whole
 * context.
 */
type Sourced = Pick<ProvContext, 'mcId' | 'flavor' | 'readAt'> & {
  home: Pick<NonNullable<ProvContext['home']>, 'as_of_at' | 'pending'> | null;
};

function freshness(ctx: Sourced): string | null {
  // The home record's own time goes first, then the time of the last successful read. With
  // neither, the freshness is null and the line does without it.
  const at = ctx.home?.as_of_at ?? ctx.readAt;
  if (!at) return null;
  return isViewOnly(ctx) ? upToDateWords(at) : logFreshness(ctx.mcId, at);
}

export function footerWords(ctx: Sourced): string {
  // A home record that could not be read counts as nothing waiting, which also leaves the dot at
  // ok.
  const waiting = ctx.home?.pending.entries ?? 0;
  return joinPresent([
    isViewOnly(ctx) ? `From ${SERVICE_NAME}` : 'From this Mac’s log',
    freshness(ctx),
    waiting > 0 && plural(waiting, 'change not yet synced is included', 'changes not yet synced are included'),
  ]);
}

export function footer(ctx: ProvContext): void {
  // The note in the head outlives a single paint; renderProvisioning clears it when the surface
  // closes.
  if (!isViewOnly(ctx)) setHeadRefreshNote(freshness(ctx));
  const tone = ctx.home?.pending.entries ? 'warn' : 'ok';
  fill(ctx.s.footer, el('div', { class: 'k-row k-muted p6-foot' }, plainDot(tone), footerWords(ctx)));
}
