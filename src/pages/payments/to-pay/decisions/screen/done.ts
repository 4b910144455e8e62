/** The banner that tells of an approval. */
import { banner } from '#pages/kit/banner';
import { button } from '#pages/kit/button';
import { el } from '#pages/kit/el';
import { row, stack } from '#pages/kit/layout';
import { repaint } from '#pages/kit/redraw/repaint';
import { muted } from '#pages/kit/text';
import { maxBy } from '#shared/collections';
import { HOUR_MS } from '#shared/days';
import { type DoneBanner, doneBanner } from '../models/done';
import type { Bill } from '../models/records';
import { chipEl } from './parts';
import type { Live, Screen } from './state';

/**
 * Shows a banner after an approval, from the single value screen.done. greetOwner fills that value
 * from the person's own approvals of the last twelve hours but does not paint, so paintDone has to
 * run afterwards for the banner to appear. Closing the banner empties the value and paints the
 * slot again.
 */
const RECENT_MS = 12 * HOUR_MS;

/**
 * Closing leaves shownDone as it is, so greetOwner does not bring the same greeting back.
 */
function doneEl(screen: Screen, { chip, title, text, summary, note }: DoneBanner): HTMLElement {
  const close = button('OK', {
    onClick() {
      screen.done = null;
      paintDone(screen);
    },
  });
  return banner({
    tone: 'ok',
    title: row({ wrap: true }, title, chipEl({ text: chip, tone: 'ok' })),
    text: stack(
      { gap: 1 },
      el('div', {}, text),
      row(
        { gap: 4, wrap: true },
        summary.map(({ label, value }) => el('span', {}, muted(label), ' ', value)),
      ),
      muted(note),
    ),
    actions: close,
  });
}

export function paintDone(screen: Screen): void {
  repaint(screen.slots.done, screen.done && doneEl(screen, screen.done));
}

/** The person's own latest approval of a bill, if it was given within the last hours. */
function recentApproval({ approvals }: Bill, now: string) {
  const mine = approvals.flatMap(({ isMe, at, via }) => (isMe && at ? [{ at, via }] : []));
  const latest = maxBy(mine, ({ at }) => Date.parse(at));
  // An approval exactly 12 hours old is no longer recent; one of 11 hours 59 minutes is. The -1
  // stands for no approval and fails the same test as a time after now. An unreadable time gives
  // NaN, which fails it too.
  const age = latest ? Date.parse(now) - Date.parse(latest.at) : -1;
  return latest && age >= 0 && age < RECENT_MS ? latest : null;
}

/** In the view-only edition the owner may have decided on another device just before. It is told once. */
export function greetOwner(screen: Screen, { seat, open }: Live): void {
  // A banner already on show is not replaced, and one greeting is enough for this screen.
  if (!seat.lanternwick || screen.done || screen.shownDone) return;
  const approved = open.flatMap((bill) => {
    const approval = recentApproval(bill, seat.now);
    return approval ? [{ bill, ...approval }] : [];
  });
  const latest = maxBy(approved, ({ at }) => Date.parse(at));
  // Leaves shownDone unset, so a later call can still greet once a recent approval turns up.
  if (!latest) return;
  const { bill, via, at } = latest;
  screen.done = doneBanner(bill, seat, open, via, at);
  screen.shownDone = true;
  screen.autoDoneBill = bill.bill;
  // Fills only an empty selection, so a bill that is already chosen stays open.
  screen.selected ??= bill.bill;
}
