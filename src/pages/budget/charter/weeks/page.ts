/** The budget's tab of charter weeks: what each brought in, and the close of its advance. */
import { banner } from '#pages/kit/banner';
import { button } from '#pages/kit/button';
import { card } from '#pages/kit/card';
import type { Child } from '#pages/kit/el';
import { emptyState, loadingState } from '#pages/kit/states';
import { NETWORK_DOMAIN } from '#shared/addresses';
import { joinPresent } from '#shared/text';
import { dayLong } from '#shared/written-days';
import type { Head, YearContext } from '../../frame/context';
import { spanOf } from '../../words/days';
import { apaBanner } from '../advance/after-words';
import { charterNo, isOpen, weekName } from '../advance/week-words';
import { afterDetail } from './after-card';
import { closedDetail } from './closed-card';
import { figures } from './figures';
import { afterOf, type ChartersContext, openApa, referenceDay, selected } from './model';
import { openDetail } from './open-card';
import { weeksTable } from './table';

const NO_CHARTER =
  'No charter this year. Bookings of the Charter module come in as use periods by themselves; owner trips, deliveries and yard periods are added in the apps.';

/**
 * Narrows the context, so that what runs after it can read `ctx.charters` without a null check. It
 * is false both while the charters are not read and when there are none, so a caller that must
 * tell these apart checks for null first, as `chartersView` does.
 */
function hasCharters(ctx: YearContext): ctx is ChartersContext {
  return (ctx.charters?.charters.length ?? 0) > 0;
}

export function chartersHead(ctx: YearContext): Head {
  const crumbs = ['Budget', 'Charters'];
  if (!hasCharters(ctx)) return { title: 'Charters', crumbs };
  const { card: shown, isPicked } = selected(ctx);
  // The charter's name joins the crumbs only if the person picked it and it is still open. One
  // that is shown by default, or has ended, leaves the crumbs as they are.
  const isNamed = shown && isPicked && isOpen(shown, referenceDay(ctx));
  const name = isNamed && joinPresent([weekName(shown), charterNo(shown.period)], ' ');
  return { title: 'Charters', crumbs: name ? [...crumbs, name] : crumbs };
}

function keptBanner({ charters }: ChartersContext): HTMLElement | null {
  const { offline, kept_at } = charters.from;
  if (!offline) return null;
  // Keeps the date part of the timestamp: "2027-08-03T09:15" becomes "2027-08-03". Without a time
  // the sentence says "as read last".
  const read = kept_at ? `on ${dayLong(kept_at.slice(0, 10))}` : 'last';
  return banner({
    tone: 'busy',
    title: `${NETWORK_DOMAIN} cannot be reached. `,
    text: `These are its charter figures as read ${read}; they update when this Mac reaches it.`,
  });
}

/** The first charter that has a next step. */
function afterBanner(ctx: ChartersContext): HTMLElement | null {
  // Passes over charters that have no step after their end, and those for which `apaBanner` has no
  // words. The loop returns at its first hit, so at most one banner shows, and the order of the
  // list decides which.
  for (const each of ctx.charters.charters) {
    const after = afterOf(ctx, each);
    const ccy = each.apa?.currency ?? ctx.ccy();
    const words = after && apaBanner(weekName(each, 'The charter'), spanOf(each.period), after, ccy);
    if (!words) continue;
    // A true-up warns and speaks of a late bill; any other act is an ordinary close. Both lead to
    // the same `openApa`.
    const isLate = words.act === 'true_up';
    const label = isLate ? 'True-up for a late bill…' : `Close APA · ${weekName(each, 'the charter')}`;
    const actions = button(label, { onClick: () => openApa(ctx, each) });
    return banner({ tone: isLate ? 'warn' : 'ok', title: words.title, text: words.sub, actions });
  }
  return null;
}

/**
 * The order of the checks matters: not read yet, then no charters, then a charter to show. An
 * empty list shows its error if it has one, so a failed reading does not pass for a year without
 * charters.
 */
export function chartersView(ctx: YearContext): Child[] {
  const title = `Charter weeks · ${ctx.fy}`;
  if (!ctx.charters) return [card({ title }, loadingState('Reading the charter weeks…'))];
  if (!hasCharters(ctx)) {
    return [card({ title }, emptyState({ text: ctx.charters.error ?? NO_CHARTER, compact: true }))];
  }
  const day = referenceDay(ctx);
  const { card: shown } = selected(ctx);
  const head = [keptBanner(ctx), afterBanner(ctx), ...figures(ctx)];
  // An open charter goes above a short table. For the others the full table leads and the detail
  // follows.
  if (shown && isOpen(shown, day)) return [...head, openDetail(ctx, shown), weeksTable(ctx, shown, { full: false })];
  const after = shown && afterOf(ctx, shown);
  // An ended charter with a next step gets the card for that step, any other one the closed card.
  // With no charter selected the value is null and the table stands alone.
  const detail = after ? afterDetail(ctx, shown, after) : shown && closedDetail(ctx, shown);
  return [...head, weeksTable(ctx, shown, { full: true }), detail];
}
