/*
 * Checks how quotesWords lines up the quotes of one order: their sequence, the words on each row,
 * which of them can still be chosen and the note underneath. The helpers build quotes from a
 * supplier and an amount and reduce each row to four values, so a test shows only what it is
 * about.
 */
import { expect, test } from 'vitest';
import type { QuoteBody } from '#shared/provisioning/records';
import { orderPage } from '#testing/fixtures/order-pages';
import { quotesWords } from './words';

/**
 * One supplier has more ports than a row shows, the other has neither ports nor types. Rows are
 * thus seen both with a cut list and with none.
 */
const SUPPLIERS = [
  { supplier: 'a', name: 'Noordzee', ports: ['Rotterdam', 'Ostend', 'Hull'], types: ['oem'], email: null },
  { supplier: 'b', name: 'Kalkara', ports: [], types: [], email: null },
];

/**
 * A null amount makes a request without an answer, any number a received quote. `changes` is
 * spread last, so it can override the state that follows from the amount.
 */
function quote(supplier: string, amount_minor: number | null, changes: Partial<QuoteBody> = {}) {
  const received = amount_minor === null ? null : { at: '2026-06-15T09:30:00Z' };
  const state = received ? 'received' : 'requested';
  return {
    _qzid: supplier,
    supplier,
    amount_minor,
    state,
    received,
    asked: { at: '2026-06-15T08:00:00Z' },
    ...changes,
  };
}

function compared(...quotes: ReturnType<typeof quote>[]) {
  const words = quotesWords(
    orderPage({ order: { state: 'quoting', quote_reason: 'Nobody else has it' }, quotes }),
    SUPPLIERS,
    'Europe/Monaco',
  );
  return { ...words, rows: words.rows.map(({ name, sub, state, choosable }) => [name, sub, state, choosable]) };
}

test('quotes are compared, the cheapest first', () => {
  // Passed in from dearest to cheapest, with the unanswered one first, so the sequence cannot come
  // from the input. 714,000 less 672,000 is 42,000 in minor units, hence "€420.00 more". Supplier
  // c is not in the list and gets the stand-by name.
  expect(compared(quote('c', null), quote('b', 714_000), quote('a', 672_000))).toMatchObject({
    head: 'Asked of 3 suppliers · 2 received',
    rows: [
      ['Noordzee', 'Rotterdam · Ostend · OEM · received Mon 15 Jun 11:30 · lowest', 'Received', true],
      ['Kalkara', 'received Mon 15 Jun 11:30 · €420.00 more', 'Received', true],
      ['A supplier', 'asked, no answer yet', 'Asked', false],
    ],
  });
});

test('amounts in two currencies are not compared, and one quote alone is not the lowest', () => {
  // Each quote is the only one in its currency, so neither row says "lowest" or gives a
  // difference. Both still count as received, which the note confirms.
  const { rows, note } = compared(quote('a', 672_000), quote('b', 600_000, { currency: 'GBP' }));
  expect(rows.map(([, sub]) => sub)).toEqual([
    'received Mon 15 Jun 11:30',
    'Rotterdam · Ostend · OEM · received Mon 15 Jun 11:30',
  ]);
  expect(note).toMatch(/^With two quotes in, you can choose one now\./);
});

test('after the choice the silent are told as such, and only what comes later can still be chosen', () => {
  // The chosen state overrides the one that follows from the amount, while the received time
  // stays, so this quote still counts as received.
  const chosen = quote('a', 672_000, { state: 'chosen' });
  expect(compared(chosen, quote('b', null, { state: 'not_chosen' }))).toMatchObject({
    head: 'Asked of 2 suppliers · 1 received · Noordzee chosen',
    rows: [
      [expect.anything(), expect.anything(), 'Chosen', false],
      ['Kalkara', 'asked Mon 15 Jun 10:00, no answer', 'No answer', false],
    ],
    note: 'Fewer than two quotes were in: the reason given is kept on the order. “Nobody else has it”',
  });
  // It was sent back, and one more supplier was asked.
  expect(compared(chosen, quote('b', 600_000)).rows).toMatchObject([{ 2: 'Received', 3: true }, { 2: 'Chosen' }]);
  // Two quotes are in and none is chosen, yet the order has left the quoting state: the note then
  // tells what happened instead of inviting a choice.
  const wentOn = orderPage({ order: { state: 'submitted' }, quotes: [quote('a', 672_000), quote('b', 714_000)] });
  expect(quotesWords(wentOn, SUPPLIERS, 'UTC').note).toBe('The order went on without choosing a quote.');
});
