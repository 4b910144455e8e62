/*
 * Feeds hand-made service records to the cash book's parsers and checks the defaults they fill in,
 * the entries they drop and the limits they keep. The last test goes a step further and hands a
 * parsed page to cashBookRequest, so that reading the moves and running a month's balances are
 * checked together.
 */
import { expect, test } from 'vitest';
import { cashErrorWords, NO_ANSWER } from '#shared/cash/book-refusals';
import { cashPathId, parseBook, parseCount, parseMove, parseMovesPage } from './records';
import { cashBookRequest } from './statement';

test('a book takes its defaults, and drops a box without an id', () => {
  expect(parseBook({ boxes: {} })).toBeNull();
  // Case counts in the service's words: 'Office' and 'CLOSED' match nothing known and fall back to
  // 'onboard' and 'open'. The currency is trimmed and put in capitals before it is checked, so '
  // usd' is read.
  const boxes = [{ name: 'No id' }, { id: 7, kind: 'Office', status: 'CLOSED', currency: ' usd', can_keep: '1' }];
  expect(parseBook({ boxes })).toMatchObject({
    name: 'Cash',
    approveOver: { amountMinor: 2000, currency: 'EUR' },
    boxes: [{ id: '7', kind: 'onboard', status: 'open', currency: 'USD', canKeep: true, lastCount: null }],
  });
});

test.each([
  ['-1500', -1500],
  [1e13, 1e13],
  [1e13 + 1, undefined],
  ['15.00', undefined],
])('a move of %s', (amount_minor, read) => {
  // A move without a readable amount is null as a whole, so undefined here means that the move was
  // dropped.
  expect(parseMove({ id: 'm', kind: 'sale', amount_minor })?.amountMinor).toBe(read);
});

test('a count works out its difference and keeps only real notes', () => {
  // 1234567 has seven digits, one more than a denomination may have, and 'x' is no number of
  // pieces.
  const notes = { 50: '3', '0.50': 4, 1234567: 1, 20: 'x' };
  const count = parseCount({ id: 'c', counted_minor: 900, expected_minor: 1000, notes });
  expect(count?.differenceMinor).toBe(-100);
  expect(count?.notes).toEqual({ 50: '3', '0.50': '4' });
});

test('ids lose their prefix, and a trace is no sentence', () => {
  expect(cashPathId(' QZ:CASH:abc ')).toBe('abc');
  expect(cashErrorWords(9999, 'x'.repeat(250))).toBe(NO_ANSWER);
});

test('a month runs by day from its own opening, whatever balances the service sent', () => {
  const move = (id: string, date: string, amount_minor: number, more = {}) => ({
    id,
    date,
    amount_minor,
    kind: 'sale',
    balance_after_minor: 1,
    ...more,
  });
  // The opening of 10,000 and January's 5,000 make 15,000, or 150. Then 300 brings it to 153 and
  // -1,000 to 143. The pending -2,000 changes no balance, and March is left out.
  const items = [
    move('late', '2024-02-20', -1000, { what: 'Cap', category: 'Other', rate: '1.5' }),
    move('before', '2024-01-31', 5000),
    move('waiting', '2024-02-03', -2000, { state: 'pending' }),
    move('early', '2024-02-03', 300),
    move('after', '2024-03-01', 9),
  ];
  const page = parseMovesPage({ box: { id: 'b', opening_minor: 10_000 }, items });
  if (!page?.box) throw new Error('The page was not read.');
  const month = { mcId: 1, companyLabel: 'Aurelia', bookName: 'Cash onboard', month: '2024-02', holder: null };
  expect(cashBookRequest({ ...month, box: page.box, moves: page.items })).toMatchObject({
    to: '2024-02-29',
    rangeLabel: 'February 2024',
    transactions: [{ id: 'early' }, { id: 'late', direction: 'out', balanceAfter: { amount: 143 } }],
    cashBook: {
      opening: 150,
      closing: 143,
      movesBefore: 1,
      moves: [
        { id: 'waiting', balanceAfter: null },
        { id: 'early', balanceAfter: 153, detail: null },
        { id: 'late', balanceAfter: 143, rate: 1.5, detail: 'Cash sale · Other · rate 1.5' },
      ],
    },
  });
});
