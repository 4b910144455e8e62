/*
 * Pins down the wording that the home page shows, by calling the word functions with plain data
 * and without drawing anything. The two fixtures describe a day with nothing to do and an advance
 * that is partly committed; a test spreads one of them and overrides just what it is about. The
 * expected strings are exact, so a changed word, separator or order of lines fails here.
 */
import { expect, test } from 'vitest';
import type { OrderListRow } from '#core/provisioning/orders/lists';
import { orderPage } from '#testing/fixtures/order-pages';
import { homeTiles, setupWords, tripFacts } from './words';

const QUIET: Parameters<typeof homeTiles>[0]['today'] = {
  deliveries: [],
  overdue: [],
  to_approve: { count: 0, minor: 0, over_plan: 0, for_jobs: 0, job_due: null, orders: [], words: '€0 waiting' },
  critical_below_min: [],
  below_par: { count: 0, items: [], words: null },
  own: { send: [], change: [] },
};
/**
 * The amounts agree with each other: 1,740,000 received less 341,500 committed leaves 1,398,500,
 * with nothing spent.
 */
const APA = {
  received_minor: 1_740_000,
  spent_minor: 0,
  committed_minor: 341_500,
  left_minor: 1_398_500,
  allowance_minor: 1_044_000,
  allowance_used_minor: 341_500,
  low: false,
  paid_in: 'EUR',
};

test('a quiet day says so on each of its tiles', () => {
  expect(homeTiles({ today: QUIET }).map(({ lines, tone }) => [...lines, tone])).toEqual([
    ['Nothing is due today', null],
    ['Nothing waits for approval', null],
    ['None below its minimum', null],
    ['Every tracked item is at par', null],
  ]);
});

test('what was due earlier is told until it has come', () => {
  const order = { order: 'A', number: 'A', supplier: null, is_sent: true, may_receive: true };
  // One order was sent and one was not, so the line has to count them apart, as 1 and 1.
  const overdue = [order, { ...order, is_sent: false }];
  expect(homeTiles({ today: { ...QUIET, overdue } })[0]).toMatchObject({
    lines: ['Nothing is due today', '1 earlier order still to be received · 1 earlier order never sent'],
    tone: 'warn',
  });
});

test('the author of an order learns that it is theirs to send, or came back', () => {
  // The count to approve stays 0 in this case, so the warning tone can only come from the person's
  // own orders.
  const own = { send: ['A', 'B'], change: ['C'] };
  expect(homeTiles({ today: { ...QUIET, own } })[1]).toMatchObject({
    lines: ['Nothing waits for approval', '2 approved orders of yours to send', '1 order sent back to you'],
    tone: 'warn',
  });
});

test('the next trip names the order that its advance is committed to, or counts them', () => {
  // The fixture's summary is overwritten where it matters: the period has to equal the trip's, or
  // `tripFacts` would not count the order.
  const paidFrom = (number: string, state = 'sent'): OrderListRow => {
    const { summary } = orderPage({ order: { state, number, funding: 'apa' } }).answer;
    const supplier = { qzid: 's', name: 'Marché' };
    return {
      ...summary,
      for: { period: 'trip' },
      supplier,
      approved_check: null,
      approved_move: false,
      bill: null,
      last_cancelled: null,
    };
  };
  // The second fact is the committed one, and its second part is the value. Without an advance
  // there are no facts, which gives undefined.
  const committed = (apa: typeof APA | null, ...orders: OrderListRow[]) =>
    tripFacts({ period: 'trip', apa }, orders, 'EUR')[1]?.[1];
  // The draft is not approved and does not count, so one order remains and is named.
  expect(committed(APA, paidFrom('A'), paidFrom('B', 'draft'))).toBe('€3,415 · A, Marché');
  expect(committed(APA, paidFrom('A'), paidFrom('B'))).toBe('€3,415 · 2 orders');
  expect(committed({ ...APA, committed_minor: 0 }, paidFrom('A'))).toBe('€0');
  expect(committed(null, paidFrom('A'))).toBeUndefined();
});

test('the set-up is counted', () => {
  const first_day = {
    catalogue: 1,
    places: 2,
    suppliers: 3,
    orders: 0,
    procurement_vendors: 0,
    band: null,
    places_suggested: null,
  };
  // With an opening time there are four chips; no zone is passed, so the day is written with the
  // default of `dayLong`.
  const setup = { stock_minor: 123_456, opening_at: '2026-06-15T10:00:00Z', counted: 1 };
  expect(setupWords({ first_day, setup, currency: 'EUR' })).toEqual({
    chips: ['Catalogue · 1 item', 'Places · 2 places', 'Suppliers · 3 suppliers', 'Opening counts · Mon 15 Jun'],
    line: 'Stock at cost €1,234.56 in all places · opening counts Mon 15 Jun · 1 item · 2 places · 3 suppliers',
  });
});
