/** The next thirty days on one line. */

import { button } from '#pages/kit/button';
import { el } from '#pages/kit/el';
import { addDays, localDay } from '#shared/days';
import { joinPresent } from '#shared/text';
import { dayAndMonth } from '#shared/written-days';
import { card, cardHead } from './pieces';

export const TIMELINE_DAYS = 30;
/**
 * Weekly marks, all inside the thirty days, so no label lands on the capped right end.
 */
const TICKS = [0, 7, 14, 21, 28];

/**
 * An event arrives with its words ready and its day already counted from today; the timeline
 * places it, but neither sorts nor groups.
 */
export interface TimelineEvent {
  /** Days from today; 0 for what is overdue. */
  d: number;
  /** In capitals; null on the home of one company. */
  company: string | null;
  title: string;
  when: string;
  tone: 'warn' | 'rose';
  /** Above or below the line. */
  slot?: 'up' | 'dn';
  /** How many events around the same days have no box of their own. */
  more?: number;
}

interface EmptyTimeline {
  title: string;
  sub: string;
  actions: readonly (readonly [label: string, run: () => unknown])[];
}

export function timeline(
  title: string,
  meta: string,
  events: readonly TimelineEvent[],
  now: number,
  empty: EmptyTimeline,
): HTMLElement {
  const today = localDay(now);
  const ticks = TICKS.map((day) =>
    el('span', { class: 'hb-tick', style: placeAt(day) }, day === 0 ? 'Today' : dayAndMonth(addDays(today, day))),
  );
  // Without events the same track holds the empty words and their buttons.
  const boxes = events.length > 0 ? events.map(eventBox) : emptyWords(empty);
  // The boxes are hidden from screen readers, which get this list instead. An empty track stays
  // exposed, because its buttons must be reachable.
  const spoken = events.map(({ company, title: what, when }) => el('li', {}, joinPresent([company, what, when])));
  return card(
    'hb-timeline',
    title,
    cardHead(title, meta),
    el(
      'div',
      { class: 'hb-track', 'aria-hidden': events.length > 0 ? 'true' : undefined },
      el('i', { class: 'hb-today' }),
      ticks,
      boxes,
    ),
    spoken.length > 0 && el('ul', { class: 'sr-only' }, spoken),
  );
}

/**
 * Day 7 is at 23.33%. Whatever lies beyond day 30 is held at the right end; there is no lower
 * limit, so days must not be negative.
 */
function placeAt(day: number): string {
  return `left: ${(Math.min(day / TIMELINE_DAYS, 1) * 100).toFixed(2)}%`;
}

function eventBox({ d, company, title, when, tone, slot, more }: TimelineEvent, place: number): HTMLElement {
  const along = d / TIMELINE_DAYS;
  // Near an edge the box hangs to one side of its dot: days 0 to 2 anchor at the start, days from
  // 20 on at the end, those between in the middle.
  const inside = along < 0.08 ? 'start' : 'middle';
  // The tooltip repeats the box's main words in full, without the count of further events.
  const words = joinPresent([company, title, when]);
  return el(
    'div',
    {
      class: 'hb-event',
      'data-tone': tone === 'warn' ? 'warn' : 'accent',
      'data-slot': slot ?? (place % 2 === 0 ? 'up' : 'dn'),
      'data-anchor': along > 0.66 ? 'end' : inside,
      style: placeAt(d),
    },
    el('i', { class: 'hb-event-dot' }),
    el(
      'div',
      { class: 'hb-event-box', title: words },
      company && el('small', { class: 'hb-caption' }, company),
      el('b', {}, title),
      el('span', {}, when),
      !!more && el('small', {}, `+${more} more on these days`),
    ),
  );
}

function emptyWords({ title, sub, actions }: EmptyTimeline): HTMLElement {
  return el(
    'div',
    { class: 'hb-track-empty' },
    el('b', {}, title),
    el('span', { class: 'k-muted' }, sub),
    el(
      'div',
      { class: 'hb-pills' },
      actions.map(([label, run]) => button(label, { size: 'small', onClick: run })),
    ),
  );
}
