/** The fridges, stores and lockers on board. */
import { bridge } from '#pages/kit/bridge';
import { card } from '#pages/kit/card';
import { chip } from '#pages/kit/chip';
import type { Content } from '#pages/kit/el';
import { emptyState } from '#pages/kit/states';
import { table } from '#pages/kit/table';
import { muted } from '#pages/kit/text';
import { nowIso } from '#shared/clock';
import { plural } from '#shared/text';
import { dueSince } from '#shared/written-days';
import { money2 } from '#shared/written-money';
import type { ProvContext } from '../frame/context';
import { unreadCard } from '../kit/unread';
import { lastCountWords, scheduleWords } from '../words/counts';
import { deptWord } from '../words/tables';
import { nameCell } from './card';
import { openPlaceSheet } from './sheet';
import { placesLine } from './words';

/**
 * Taken from the bridge's answer, so that the table and the sheet work on the same shape.
 */
type Places = Awaited<ReturnType<typeof bridge.provPlaces>>;
type Place = Places['places'][number];

/**
 * Takes the whole answer, not just the places, because the sheet opened from a row shows the
 * totals on board.
 */
function placesTable(ctx: ProvContext, answer: Places): HTMLElement {
  const { places, value_minor, currency } = answer;
  // Changing needs the right to manage and a context that isn't read-only. It governs both the
  // click and its label, so the two can't disagree.
  const mayChange = ctx.st.can.manage && !ctx.readOnly;
  return table<Place>({
    label: 'Places on board',
    rows: places,
    columns: [
      { title: 'Place', cell: nameCell, total: plural(places.length, 'place') },
      { title: 'Department', cell: ({ dept }) => deptWord(dept) || '—' },
      { title: 'Items counted', cell: ({ items }) => String(items), numeric: true },
      {
        title: 'At cost',
        // The place's own value; the column's total comes with the answer and isn't added up here.
        // Both are written in the answer's one currency.
        cell: (place) => money2(place.value_minor, currency),
        numeric: true,
        total: money2(value_minor, currency),
      },
      { title: 'Count schedule', cell: ({ every, blind }) => scheduleWords(every, blind), wrap: true },
      { title: 'Last count', cell: ({ last }) => lastCountWords(last, ctx.tz()), wrap: true },
      {
        title: 'Due',
        titleHidden: true,
        // A chip needs the due flag and a date. `dueSince` can return null, and the chip then
        // reads "Due today".
        cell: ({ due, next_on }) => due && next_on && chip(dueSince(next_on, ctx.st.today) ?? 'Due today', 'warn'),
      },
    ],
    onOpen: mayChange ? (place) => openPlaceSheet(ctx, place, answer) : undefined,
    // The label tells what a click does, so it is left off where rows can't be opened.
    rowAttributes: ({ name }) => (mayChange ? { 'aria-label': `${name}: change the place` } : {}),
  });
}

/**
 * Reads the places afresh on each call. A failed read and an empty list look different: the first
 * gives the unread card, the second a hint to add places.
 */
export async function placesView(ctx: ProvContext): Promise<Content> {
  // Turns a failure into null, so that the view still resolves and the page has something to show.
  const answer = await bridge.provPlaces(ctx.mcId).catch(() => null);
  if (!answer) return unreadCard(ctx, 'Places are read on the Thistlecomb, from this Mac’s log.');
  const title = 'Places on board';
  const none = 'No place yet · add the fridges, stores and lockers you count.';
  // The line is dated by the home answer when there is one, and by the present moment otherwise.
  return [
    muted(placesLine(ctx.home?.as_of_at ?? nowIso(), ctx.tz(), answer)),
    answer.places.length > 0
      ? card({ title, flush: true, class: 'p6-places' }, placesTable(ctx, answer))
      : card({ title }, emptyState({ text: none, compact: true })),
    muted('Counts are made on the iPhone, place by place; differences on high-value items wait for the captain.'),
  ];
}
