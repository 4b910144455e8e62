/*
 * Pins down the texts and figures that the orders screen derives from list rows: the line under a
 * state, the delivery banners, the sums, the cells of a row, the group counts and the note on
 * checks. `row` builds each full list row from a fixture order in a given state and lays a case's
 * own fields over it, while small helpers supply the approval, delivery, receipt and bill parts
 * that cases share. What is read against a clock uses one reader with a fixed moment and zone, so
 * the expected texts don't depend on when or where the tests run.
 */
import { expect, test } from 'vitest';
import type { OrderListRow } from '#core/provisioning/orders/lists';
import { orderPage } from '#testing/fixtures/order-pages';
import { groupCounts } from './groups';
import { checkNote } from './page';
import { deliveryToday, orderCells, orderStateDetail, ordersSummary, stillToReceive, viaShort } from './words';

/**
 * Monaco is two hours ahead of UTC in June, so `now` is 12:00 on board and an approval at 07:12Z
 * reads 09:12. The expected texts are all in that local time.
 */
const READER = {
  tz: 'Europe/Monaco',
  now: '2026-06-15T10:00:00Z',
  // Only 'captain' has a name and a role. Another id, such as 'x', gives null and so brings out
  // the fallback words, for example "by someone".
  nameOf: (person: string | null | undefined) => (person === 'captain' ? 'James Reed' : null),
  roleOf: (person: string | null | undefined) => (person === 'captain' ? 'captain' : null),
};
const DELIVERED_AT = '2026-06-15T08:05:00Z';

/**
 * The changes come last and replace whole top-level fields; nothing is merged deeper down. A case
 * that alters part of a nested object must supply the rest of it too.
 */
function row(state: string, changes: Partial<OrderListRow> = {}): OrderListRow {
  const { summary } = orderPage({ order: { state, number: 'AUR-GAL-0001' } }).answer;
  return { ...summary, approved_check: null, approved_move: false, bill: null, last_cancelled: null, ...changes };
}

const approved = (changes: object) => ({
  approved: { by: 'captain', role: 'captain', rule: 'captain', at: '2026-06-15T07:12:00Z', ...changes },
});
/**
 * The window's end is fixed at 13:00Z on 15 June, even where a case starts on another day. That
 * does no harm, as only the end's time of day is written: "Thu 18 Jun 11:00–15:00".
 */
const dueAt = (from: string, place = 'quay') => ({ deliver: { from, to: '2026-06-15T13:00:00Z', place } });
/**
 * Copies the other status facts from a fresh received row, because `row` would otherwise put an
 * object with nothing but `received_at` in their place.
 */
const receivedAt = (received_at: string) => ({ status_facts: { ...row('received').status_facts, received_at } });
const billed = { bill: { bill: '1', number: '2026-118', state: 'to_review' } };

// The first two cases differ in when the order was sent. At the very moment of approval no second
// time is written; at 07:30Z the text gains "09:30". The others go through the approval rules, the
// delivery days, the bills and the quotes.
test.each<[state: string, changes: Partial<OrderListRow>, detail: string | null]>([
  [
    'sent',
    { ...approved({}), sent: { at: '2026-06-15T07:12:00Z', via: ['email', 'pdf'] } },
    'approved by James Reed 09:12 · e-mail with the PDF',
  ],
  [
    'sent',
    { ...approved({}), sent: { at: '2026-06-15T07:30:00Z', via: ['phone'] } },
    'approved by James Reed 09:12 · phone 09:30',
  ],
  ['approved', approved({ by: 'x', rule: 'hod' }), 'approved 09:12 within the head of department’s own limit'],
  ['approved', approved({ rule: 'hod' }), 'approved 09:12 within the head of department’s own limit'],
  ['approved', { ...approved({}), approved_move: true }, 'approved 09:12 on the captain’s move'],
  ['confirmed', approved({ at: '2026-06-01T07:12:00Z' }), 'approved by James Reed Mon 1 Jun 09:12'],
  [
    'sent',
    { ...approved({}), ...dueAt('2026-06-15T09:00:00Z', 'tender') },
    'delivery today 11:00–15:00 by tender · arrived',
  ],
  [
    'confirmed',
    { ...approved({ at: '2026-06-01T07:12:00Z' }), ...dueAt('2026-06-18T09:00:00Z') },
    'delivery Thu 18 Jun 11:00–15:00',
  ],
  [
    'received',
    { funding: 'apa', ...receivedAt(DELIVERED_AT) },
    'Mon 15 Jun 10:05 · paid from the APA · its bill to come',
  ],
  [
    'received',
    { funding: 'apa', ...receivedAt(DELIVERED_AT), ...billed },
    'Mon 15 Jun 10:05 · paid from the APA · invoice 2026-118 in To Pay',
  ],
  [
    'billed',
    { last_receipt: { at: DELIVERED_AT, by: null }, ...billed },
    'Mon 15 Jun 10:05 · invoice 2026-118 in To Pay',
  ],
  ['closed', billed, null],
  [
    'quoting',
    { quotes: { received: 1, asked: 3, chosen: false, at: DELIVERED_AT, by: 'x' } },
    '1 of 3 quotes in · asked Mon 15 Jun 10:05 by someone',
  ],
  [
    'quoting',
    { quotes: { received: 3, asked: 3, chosen: true, at: DELIVERED_AT, by: 'x' } },
    'A quote is chosen · whoever made the order submits it',
  ],
])('under an order that is %s (%#)', (state, changes, detail) => {
  // Several cases share a state, so the test's title carries the index of the case as well.
  expect(orderStateDetail(row(state, changes), READER)).toBe(detail);
});

test('an order that was sent back is open, and no longer to approve', () => {
  const returned = row('submitted', { review: { state: 'returned' } });
  // Both rows are in the state 'submitted'. The returned one still counts as open, so only
  // `to_approve` drops to 1.
  expect(groupCounts([row('submitted'), returned])).toMatchObject({ to_approve: 1, open: 2, all: 2 });
});

test('the banner of today’s deliveries leads to the first that is still to be received', () => {
  // Its window starts at 09:00 local time. As the first row it gives the title its hours, although
  // it has already been received.
  const first = row('received', { ...dueAt('2026-06-15T07:00:00Z'), ...receivedAt(DELIVERED_AT) });
  const due = (order: string, from: string) => row('sent', { order, number: order, ...dueAt(from) });
  // At 12:00, B's window (from 11:00) has begun and C's (from 14:00) has not. The received order
  // is passed over, so `receive` is B.
  expect(deliveryToday([first, due('B', '2026-06-15T09:00:00Z'), due('C', '2026-06-15T12:00:00Z')], READER)).toEqual({
    title: 'Deliveries today 09:00–15:00',
    text: 'AUR-GAL-0001 received 10:05 · B on the quay now · C due 14:00',
    receive: 'B',
  });
  // Tomorrow's delivery gives no banner today.
  expect(deliveryToday([due('D', '2026-06-16T09:00:00Z')], READER)).toBeNull();
  // Due today but received the day before: it no longer belongs to today's deliveries.
  const dayBefore = { ...dueAt('2026-06-15T09:00:00Z'), ...receivedAt('2026-06-14T09:00:00Z') };
  expect(deliveryToday([row('received', dayBefore)], READER)).toBeNull();
});

test('the banner of earlier orders names a few, and leads to the first that may be received', () => {
  // Only A is unsent and may not be received, so the order to receive has to be found further down
  // the list.
  const order = (number: string | null, supplier: string | null = null) => ({
    order: `id-${number}`,
    number,
    supplier,
    is_sent: number !== 'A',
    may_receive: number !== 'A',
  });
  // Three of the five are named and two are counted. The second has no number, yet it is the first
  // that may be received, hence 'id-null'.
  expect(stillToReceive([order('A', 'Marché'), order(null), order('C'), order('D'), order('E')])).toEqual({
    title: '4 earlier orders still to be received · 1 earlier order never sent',
    text: 'A Marché · An order · C · 2 more. What isn’t received or cancelled stays committed.',
    receive: 'id-null',
  });
  expect(stillToReceive([])).toBeNull();
});

test('sums keep each currency apart', () => {
  // An empty list still states a zero sum, in the yacht's own currency.
  expect(ordersSummary([], 'EUR')).toBe('0 orders · €0.00 estimated · nothing to approve');
  // Each fixture order is estimated at 1,000.00. The two in euros add up to €2,000.00, and the one
  // in pounds stays a sum of its own.
  const rows = [row('submitted'), row('billed', { currency: 'GBP' }), row('sent', { funding: 'apa' })];
  expect(ordersSummary(rows, 'EUR')).toBe(
    '3 orders · €2,000.00 + £1,000.00 estimated · €1,000.00 to approve · €1,000.00 from the APA · £1,000.00 billed',
  );
});

test('a row says for whom it waits, unless it is back with its author', () => {
  const waiting = { status_words: 'To approve', waiting_for: 'manager+second' } as const;
  // `String` stands in for the department wording, which this test doesn't look at.
  const stateOf = (changes: object, me = 'chef') =>
    orderCells(row('submitted', { ...waiting, ...changes }), String, me).state;
  expect(stateOf({})).toBe('To approve · waiting for the manager and a second approver');
  expect(stateOf({ review: { state: 'returned' } })).toBe('To approve');
  // The same row reads differently by reader: the submitter sees "you", anyone else sees the
  // submitter's name.
  const own = { waiting_for: 'self', submitted: { by: 'captain', name: 'James Reed' } };
  expect([stateOf(own, 'captain'), stateOf(own)]).toEqual([
    'To approve · waiting for you',
    'To approve · waiting for James Reed',
  ]);
});

test.each([
  [['pdf', 'email'], 'e-mail with the PDF'],
  [['pdf'], 'PDF'],
  [['whatsapp', 'pdf'], 'WhatsApp'],
])('sent by %j is %s', (ways, words) => {
  expect(viaShort(ways)).toBe(words);
});

test('the note on the checks stops speaking of a quote to choose once one is chosen', () => {
  const quoting = (chosen: boolean) =>
    row('quoting', { quotes: { received: 1, asked: 2, chosen, at: DELIVERED_AT, by: 'x' } });
  // The order is in the same state both times; only `chosen` decides whether the note mentions the
  // quote.
  expect(checkNote([quoting(false)])).toContain('(AUR-GAL-0001: as it reads now, before a quote is chosen)');
  expect(checkNote([quoting(true)])).toContain('(AUR-GAL-0001: as it reads now)');
});
