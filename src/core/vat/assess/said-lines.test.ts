/*
 * Checks that a nature given to a line finds that line again after the document is read anew.
 * storedNatures writes each nature with a mark of the line's words and amount, and naturesNow
 * looks for that mark among the lines it is given. Handwritten strings stand in for marks with
 * other amounts or no words.
 */
import { expect, test } from 'vitest';
import { naturesNow, storedNatures } from './said-lines';

const items = (...lines: [description: string, total: number][]) => ({
  lineItems: lines.map(([description, total]) => ({ description, total })),
});

test('what a person said of a line follows it through new readings, and never passes to another', () => {
  const first = items(['Berth', 100], ['Water', 20], ['Water', 20], ['Fuel', 60]);
  const stored = storedNatures({ 1: 'berth', 3: 'fuel' }, first);
  expect(naturesNow(stored, first)).toEqual({ 1: 'berth', 3: 'fuel' });
  // The two Water lines are now one of 40.00, so "water|20.00" is found by its words alone, while
  // Fuel has moved from 3 to 2.
  expect(naturesNow(stored, items(['Berth', 100], ['Water', 40], ['Fuel ', 60]))).toEqual({ 1: 'berth', 2: 'fuel' });
  expect(naturesNow(stored, items(['Berth, June', 60], ['Diesel fuel, 40 l', 60], ['Soap', 100]))).toEqual({
    1: 'fuel',
  });
  expect(naturesNow('{"1":"fuel"}', first)).toEqual({ 1: 'fuel' });
  expect(storedNatures({}, first)).toBeNull();
  // Until its items had words, one line without a name stood for them.
  const said = '{"0":"repair","lines":{"0":"|90.00"}}';
  expect(naturesNow(said, { ...items(['Berth', 100], ['Discount', -10]), total: 90 })).toEqual({ 0: 'repair' });
  const several = items(['Berth', 60], ['Fuel', 40], ['Discount', -10]);
  // 60 + 40 - 10 is the stored 90.00, so the nature spreads to both lines.
  expect(naturesNow(said, several)).toEqual({ 0: 'repair', 1: 'repair' });
  expect(naturesNow(said.replace('|', 'berth|'), several)).toEqual({ 0: 'repair', 1: 'repair' });
  // Nor did a line always bear its share of a discount that only the totals tell.
  const discounted = { ...items(['Item 7', 100], ['Item 8', 50]), subtotal: 120, vatAmount: 24, vatRate: 20 };
  expect(naturesNow('{"0":"repair","lines":{"0":"item 7|100.00"}}', discounted)).toEqual({ 0: 'repair' });
});

test('what a person said holds though another release works out other amounts', () => {
  const net = { ...items(['Berth', 100], ['Fuel', 200]), total: 354 };
  net.lineItems = net.lineItems.map((item) => ({ ...item, vatRate: 18 }));
  expect(naturesNow('{"1":"repair","lines":{"1":"fuel|236.00"}}', net)).toEqual({ 1: 'repair' });
  expect(naturesNow('{"0":"repair","lines":{"0":"|118.00"}}', { vatRate: 18, total: 118 })).toEqual({ 0: 'repair' });
});
