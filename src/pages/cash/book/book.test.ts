/*
 * Tests the plain functions behind the cash book: adding up a count, judging its difference,
 * exchange rates, bank line offers and the wording of boxes and moves. Boxes and moves are built
 * through the real parsers, so a fixture that no longer parses throws at once instead of failing
 * later with a puzzling result. The last two tests are about explaining a count that does not
 * match, and there the time an entry was made matters as well as the day it is dated.
 */
import { expect, test } from 'vitest';
import { type CashBox, type CashMove, parseBox, parseMove } from '#core/cash/book/records';
import { bankLineOffer } from './bank-line-offer';
import { countTotal, differenceWords, filledNotes } from './counting';
import { impliedRate } from './exchange-rate';
import { chosenBox, countLine, dayLabel, doubleWords, doubtOf, tabName } from './words';

/**
 * The approval limit: 20.00, and only in euros.
 */
const RULE = { amountMinor: 2000, currency: 'EUR' };

/**
 * An open box that the person may keep, with 100.00 in it by the book; the fields given override
 * these.
 */
function box(fields = {}): CashBox {
  const read = parseBox({ id: 'safe', name: 'Safe', balance_minor: 10_000, can_keep: true, ...fields });
  if (!read) throw new Error('The box was not read.');
  return read;
}

// Blank and zero add nothing. Three 50s and seven 0.05 coins make 150.35, or 15,035. One entry
// that is no whole count makes the total null, so a half-typed number cannot pass for a smaller
// sum.
test.each([
  [{ 500: '', 50: '0' }, 0],
  [{ 50: ' 3 ', '0.05': '7' }, 15_035],
  [{ 500: '3.', 50: '1' }, null],
  [{ 50: '-1' }, null],
])('the keypad %o totals %s', (typed, total) => {
  expect(countTotal(filledNotes(typed), 'EUR')).toBe(total);
});

// A difference of exactly 20.00 still posts and 20.01 needs approval. The limit is in euros, so
// for a dollar box even one cent is left undecided.
test.each([
  [10_000, 'EUR', 'It matches the book.'],
  [8000, 'EUR', 'Less than the book by €20.00 — it posts.'],
  [12_001, 'EUR', 'More than the book by €20.01 — over €20.00, an owner or manager approves it.'],
  [9999, 'USD', 'Less than the book by US$0.01 — Tolvik Online decides whether it needs an approval.'],
])('a count of %i %s', (total, currency, words) => {
  expect(differenceWords(total, box({ currency }), RULE)).toBe(words);
});

test('a rate is in whole units, with four decimals', () => {
  // 1,000 dollars for 920 euros is 1.08696, rounded to 1.0870. The yen has no minor unit, so
  // 16,000 is already whole and gives 160 for each of the 100 euros.
  expect(impliedRate(92_000, 'EUR', 100_000, 'USD')).toBe('1.0870');
  expect(impliedRate(10_000, 'EUR', 16_000, 'JPY')).toBe('160.0000');
});

test.each([
  ['out', 'Cash & ATM', '', 'top_up'],
  ['in', 'Cash & ATM', '', 'return'],
  ['neutral', 'Cash & ATM', '', undefined],
  ['in', null, 'CASH deposits, branch 4', 'return'],
  ['in', null, 'Filialbareinzahlung', 'return'],
  ['in', null, 'Paid cash. Deposit for June', undefined],
  ['out', null, 'Cash deposit', undefined],
] as const)('a line %s, %s, "%s" is offered as %s', (direction, category, narrative, kind) => {
  // The closed box and the one that somebody else keeps come first, so an offer of "safe" proves
  // that both were passed over.
  const boxes = [box({ id: 'old', status: 'closed' }), box({ id: 'theirs', can_keep: false }), box()];
  const offer = bankLineOffer({ direction, category, narrative, typeLabel: '', currency: 'eur' }, boxes);
  expect(offer).toEqual(kind ? { kind, box: 'safe' } : null);
});

test('a box is chosen, named and dated', () => {
  const boxes = [box({ id: 'old', name: 'EUR float', status: 'closed' }), box()];
  // An id that matches nothing falls back to a box that is open, past the closed one before it.
  expect(chosenBox({ boxes }, 'gone')?.id).toBe('safe');
  // The currency is added only when the name does not already hold it.
  expect(boxes.map(tabName)).toEqual(['EUR float · closed', 'Safe · EUR']);
  // Only 18 hours lie between count and reading, yet it says yesterday, since calendar days are
  // compared.
  const counted = box({ last_count: { id: 'c', at: '2026-06-14T12:00:00Z', difference_minor: 150 } });
  expect(countLine(counted, Date.parse('2026-06-15T06:00:00Z'))).toBe('Counted yesterday · difference +€1.50');
  expect(['2026-10-19', '2025-10-19'].map((day) => dayLabel(day, '2026-01-02'))).toEqual(['19 Oct', '19 Oct 2025']);
});

/** Entered at that hour of 15 June. */
function move(what: string, day: number, enteredAt: number, amount_minor: number): CashMove {
  // Day and hour go in without padding, so both need two digits to make a valid date.
  const created_at = `2026-06-15T${enteredAt}:00:00Z`;
  const read = parseMove({ id: what, kind: 'expense', what, date: `2026-06-${day}`, amount_minor, created_at });
  if (!read) throw new Error('The move was not read.');
  return read;
}

test('what was entered after a count may be what was missing in it', () => {
  const counted = move('Count difference', 15, 12, -4515);
  // Each of these fails on one point: entered before the count, larger than the gap, money in
  // instead of out, or dated after the count.
  const others = [
    move('Known before', 14, 11, -4515),
    move('Larger', 14, 13, -4516),
    move('Received', 14, 13, 4515),
    move('Later', 16, 13, -4515),
  ];
  expect(doubtOf(counted, others)).toBeNull();
  expect(doubtOf(counted, [...others, move('Dive tanks', 13, 13, -4515)])).toContain('“Dive tanks” of −€45.15');
  // The crew still hold 300.00 − 45.20 = 254.80. That can explain a surplus up to exactly this
  // sum, and one cent more, 25,481, is beyond it.
  const advance = { ...move('Market days', 12, 10, -30_000), kind: 'advance' } as const;
  const back = { ...move('Left over', 14, 11, 4520), kind: 'advance_back' } as const;
  expect(doubtOf(move('More', 15, 12, 25_480), [advance, back])).toContain('still have €254.80 of their advances');
  expect(doubtOf(move('Far more', 15, 12, 25_481), [advance, back])).toBeNull();
});

test('an expense that was typed and came once more with its receipt is told until the next count', () => {
  const withReceipt = { ...move('Konzum', 13, 14, -8635), doc: 'qz:doc:slip' };
  const moves = [move('Fish', 12, 10, -8635), withReceipt, move('Bread', 13, 10, -300)];
  const told = (at?: string) => {
    const counted = box(at ? { last_count: { id: 'c', at, difference_minor: 0 } } : {});
    // Eighteen characters are enough to show that each entry names the other one, with its date.
    return moves.map((each) => doubleWords(each, moves, counted, RULE)?.slice(0, 18));
  };
  const both = ['“Konzum” on 13 Jun', '“Fish” on 12 Jun i', undefined];
  expect(told()).toEqual(both);
  // This count falls between the two entries, made at 10 and 14 o'clock, so it cannot have settled
  // the pair; the one at 15 comes after both.
  expect(told('2026-06-15T12:00:00Z')).toEqual(both);
  expect(told('2026-06-15T15:00:00Z')).toEqual([undefined, undefined, undefined]);
  // Two coffees of one price are nothing to ask about.
  const coffee = { ...move('Caffè', 13, 14, -350), doc: 'qz:doc:coffee' };
  // Like the pair above, one has a document and the other has none; the sum of 3.50 is what is too
  // small to ask about.
  expect(doubleWords(coffee, [coffee, move('Bar', 13, 15, -350)], box(), RULE)).toBeNull();
  // An expense booked twice leaves the box 86.35 above the book, the very surplus counted here.
  expect(doubtOf(move('More', 15, 16, 8635), moves)).toContain('may stand in the book twice');
  // An earlier count has found those in order.
  expect(doubtOf({ ...move('More', 15, 16, 8635), date: '2026-08-15' }, moves)).toBeNull();
});
