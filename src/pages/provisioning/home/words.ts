/** What provisioning's home says of today, of the next trip and of how the yacht is set up. */
import type { ProvHome } from '#core/provisioning/home';
import type { OrderListRow } from '#core/provisioning/orders/lists';
import type { Tone } from '#pages/kit/tone';
import { APPROVED_STATES } from '#shared/provisioning/order/states';
import { joinPresent, plural } from '#shared/text';
import { isOneOf } from '#shared/values';
import { dayLong } from '#shared/written-days';
import { money0, money2 } from '#shared/written-money';
import type { TimeZone } from '#shared/zones';
import { overdueWords } from '../orders/words';

type Trip = NonNullable<ProvHome['next_trip']>;

/**
 * `key` decides in the page where the tile leads, and `tone` plays a part in that for the
 * deliveries.
 */
interface HomeTile {
  key: 'deliveries' | 'to_approve' | 'critical' | 'below_par';
  title: string;
  big: number;
  lines: string[];
  /** None while nothing waits for anybody. */
  tone: Tone | null;
}

/** The person's own orders, of which nobody else would tell them. */
function ownLines({ send, change }: ProvHome['today']['own']): string[] {
  // Each kind adds a line only when it has orders, so the result has 0 to 2 lines. Two orders to
  // send and one sent back give two lines.
  return [
    ...(send.length > 0 ? [`${plural(send.length, 'approved order')} of yours to send`] : []),
    ...(change.length > 0 ? [`${plural(change.length, 'order')} sent back to you`] : []),
  ];
}

/**
 * The tiles come in a fixed order, and each has at least one line, so a quiet day is said and not
 * left blank. `big` counts only what the title names: overdue deliveries and a person's own orders
 * add lines and a warning but leave the number alone. It can therefore be 0 on a tile that warns.
 */
export function homeTiles({ today }: Pick<ProvHome, 'today'>): HomeTile[] {
  const { deliveries, overdue, to_approve, own, critical_below_min: critical, below_par } = today;
  const ownToDo = ownLines(own);
  // A delivery gives two lines, its words and then what it is for and who pays. The second may
  // come out empty and is filtered out below.
  const coming = deliveries.flatMap((delivery) => [
    delivery.words,
    joinPresent([delivery.for, delivery.funding === 'apa' && 'paid from the APA']),
  ]);
  return [
    {
      key: 'deliveries',
      title: 'Deliveries today',
      big: deliveries.length,
      lines: [
        ...(deliveries.length > 0 ? coming.filter(Boolean) : ['Nothing is due today']),
        ...(overdue.length > 0 ? [overdueWords(overdue)] : []),
      ],
      tone: overdue.length > 0 ? 'warn' : null,
    },
    {
      key: 'to_approve',
      title: 'Orders to approve',
      big: to_approve.count,
      lines: [to_approve.count > 0 ? to_approve.words : 'Nothing waits for approval', ...ownToDo],
      tone: to_approve.count + ownToDo.length > 0 ? 'warn' : null,
    },
    {
      key: 'critical',
      title: 'Critical spares below minimum',
      big: critical.length,
      lines: critical.length > 0 ? critical.map(({ words }) => words) : ['None below its minimum'],
      tone: critical.length > 0 ? 'bad' : null,
    },
    {
      key: 'below_par',
      title: 'Stores below par',
      big: below_par.count,
      lines: [below_par.count > 0 ? (below_par.words ?? '') : 'Every tracked item is at par'],
      tone: null,
    },
  ];
}

export function nextTripTitle({ starts_on }: Pick<Trip, 'starts_on'>): string {
  return `Next trip · ${dayLong(starts_on)}`;
}

/** The one order that the advance has committed, or how many there are. */
function committedTo(period: string, orders: readonly OrderListRow[]): string | null {
  // An order counts when it is paid from the advance, belongs to this very trip and is approved
  // but not closed. The period is compared because the caller may hand over other orders too.
  const paid = orders.filter(
    (order) =>
      order.funding === 'apa' &&
      order.for?.period === period &&
      order.state !== 'closed' &&
      isOneOf(order.state, APPROVED_STATES),
  );
  const [only] = paid;
  // No match gives null, and the committed amount then stands alone. This is also what happens
  // when the orders could not be read.
  if (!only) return null;
  if (paid.length > 1) return `${paid.length} orders`;
  return joinPresent([only.number || 'an order', only.supplier?.name], ', ');
}

/** How the charterer's advance stands; nothing for a trip without one. */
export function tripFacts(
  { apa, period }: Pick<Trip, 'apa' | 'period'>,
  orders: readonly OrderListRow[],
  currency: string,
): [label: string, value: string][] {
  // The empty list is what lets the trip card leave out its facts altogether.
  if (!apa) return [];
  const money = (minor: number) => money0(minor, currency);
  // The orders are named only beside an amount other than 0. With 341,500 committed and one
  // matching order the value reads "€3,415 · A, Marché"; with 0 it is just "€0", whatever orders
  // are passed.
  const { committed_minor: committed } = apa;
  return [
    ['APA received', money(apa.received_minor)],
    ['Committed', joinPresent([money(committed), committed !== 0 && committedTo(period, orders)])],
    ['APA left', money(apa.left_minor)],
    ['Trip allowance', `${money(apa.allowance_used_minor)} used of ${money(apa.allowance_minor)}`],
  ];
}

/**
 * Lists the heads in the order of the department's budget lines, for the muted text beside its
 * name.
 */
export function deptHeads({ lines }: Pick<ProvHome['departments'][number], 'lines'>): string {
  return joinPresent(
    lines.map(({ head }) => head),
    ', ',
  );
}

/**
 * The chips keep their order because the set-up card finds the view and the count of each by its
 * position. The opening chip has to stay last: it is missing until there is an opening time, and
 * anywhere else its absence would shift the others.
 */
export function setupWords(
  { first_day, setup, currency }: Pick<ProvHome, 'first_day' | 'setup' | 'currency'>,
  zone?: TimeZone,
): { chips: string[]; line: string } {
  const items = plural(first_day.catalogue, 'item');
  const places = plural(first_day.places, 'place');
  const suppliers = plural(first_day.suppliers, 'supplier');
  // The zone decides which day a time near midnight falls on, so the page passes the context's
  // own.
  const opening = setup.opening_at ? dayLong(setup.opening_at, zone) : null;
  return {
    chips: [
      `Catalogue · ${items}`,
      `Places · ${places}`,
      `Suppliers · ${suppliers}`,
      ...(opening ? [`Opening counts · ${opening}`] : []),
    ],
    line: joinPresent([
      `Stock at cost ${money2(setup.stock_minor, currency)} in all places`,
      opening && `opening counts ${opening}`,
      items,
      places,
      suppliers,
    ]),
  };
}
