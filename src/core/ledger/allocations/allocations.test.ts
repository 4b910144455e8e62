/*
 * Checks how a document's line gets its category, how a paid sum is shared out in cents, and how
 * stored payments follow their linked documents. The first tests call `lineCategory` and
 * `splitByLines` directly, with line totals in whole units and paid sums in cents. The last one
 * uses a local store and a test clock, and its steps build on one another, since they all change
 * the same payment.
 */
import { expect, test } from 'vitest';
import { dataVersion, sql } from '#core/store/db';
import type { VatLineItem } from '#core/vat/document';
import { startOfflineCore } from '#testing/core';
import { bankTransaction } from '#testing/fixtures/bank-records';
import { addLocalBank } from '#testing/fixtures/store';
import { getStoredOne } from '../transaction-lists';
import { setCategory, upsertTransactions } from '../transactions';
import { onBankWrite } from '../write-notices';
import { recomputeAllAllocations, scheduleAllocation } from './index';
import { lineCategory, splitByLines } from './split';

const FUEL = 'Fuel & bunkering';
const BERTH = 'Berthing & port';
const STORES = 'Provisions & supplies';
const line = (description: string, total: number, vatRate?: number): VatLineItem => ({ description, total, vatRate });

// "Marina fuel dock" matches both fuel and berthing, and the earlier entry wins. The last three
// hold a known word inside a longer one; "Vezšina" would slip through if only ASCII letters
// counted as part of a word.
test.each([
  ['Gas-oil 400 l', FUEL],
  ['BMB95', FUEL],
  ['Marina fuel dock', FUEL],
  ['Lučke  pristojbe', BERTH],
  ['Odvoz: SMEĆE', BERTH],
  ['Customs formalities', 'Agency & management'],
  ['Boravišna pristojba', 'Taxes & duties'],
  ['Hull polishing', 'Maintenance & repairs'],
  ['P & I call', 'Insurance'],
  ['Marinade', null],
  ['Povez', null],
  ['Vezšina', null],
])('the line "%s" is %s', (description, category) => {
  // A reader's "Internal transfer" is passed over, so the words alone decide here.
  expect(lineCategory({ description, category: 'Internal transfer' }).category).toBe(category);
});

test("the reader's category comes first, and a station's other lines are fuel", () => {
  expect(lineCategory({ description: 'Diesel', category: 'Other' })).toEqual({ category: 'Other', source: 'reader' });
  expect(lineCategory({ description: 'Coffee' }, 'INA d.d.')).toEqual({ category: FUEL, source: 'station' });
});

// In the first case fuel is 87.50 with its VAT, and the unknown 10 joins it: 97.50 of 117.50. In
// the last, fuel's own VAT is 5 of the 20, and the other 15 falls on it too, which makes 70. Three
// equal parts of 100 cents have floors of 33, and the cent left over goes to the first.
test.each<[string, VatLineItem[], number | null, number, [string, number][] | undefined]>([
  [
    'unknown lines join the largest',
    [line('fuel', 70, 25), line('provisions', 20), line('misc', 10)],
    17.5,
    11750,
    [
      [FUEL, 9750],
      [STORES, 2000],
    ],
  ],
  ['less than half known', [line('fuel', 40), line('misc', 60)], null, 10000, undefined],
  ['exactly half known', [line('fuel', 50), line('misc', 50)], null, 10000, [[FUEL, 10000]]],
  [
    'a discount is no purchase, but lowers what it is taken off',
    [line('berth', 200), line('fuel', 100), { ...line('Discount', -60), category: 'Other' }],
    null,
    24000,
    [
      [BERTH, 16000],
      [FUEL, 8000],
    ],
  ],
  [
    'the odd cent goes to the first',
    [line('berth', 1), line('fuel', 1), line('groceries', 1)],
    null,
    100,
    [
      [BERTH, 34],
      [FUEL, 33],
      [STORES, 33],
    ],
  ],
  [
    'further VAT falls on taxed lines',
    [line('fuel', 50, 10), line('berth', 50)],
    20,
    12000,
    [
      [FUEL, 7000],
      [BERTH, 5000],
    ],
  ],
])('%s', (_name, lines, vatAmount, paid, expected) => {
  // With a single document the weight cancels out, so any positive one would give the same split.
  const split = splitByLines([{ reading: { lineItems: lines, vatAmount }, weight: paid }], paid);
  expect(split?.map(({ category, cents }) => [category, cents])).toEqual(expected);
});

// With VAT the purchases come to 1180 and 590. Counted as a line, the deposit of -1770 would bring
// the sum to zero and leave nothing to share out.
test('a payment is shared out over what was bought, and not over the deposit that was paid for it', () => {
  const lineItems = [
    line('berth', 1000, 18),
    line('groceries', 500, 18),
    { ...line('Deposit', -1770), category: 'Other' },
  ];
  const reading = { lineItems, subtotal: 1500, vatAmount: 270, total: 1770 };
  expect(splitByLines([{ reading, weight: 1770 }], 177000)).toMatchObject([
    { category: BERTH, cents: 118000 },
    { category: STORES, cents: 59000 },
  ]);
});

test('what went out was no income, and what came back is no purchase', () => {
  const commission = [{ ...line('Charter commission', 80), category: 'Charter & revenue' }, line('groceries', 20)];
  const charter = [{ ...line('Charter, 7 days', 900), category: 'Charter & revenue' }, line('diesel', 100)];
  const split = (lineItems: VatLineItem[], direction: 'in' | 'out') =>
    splitByLines([{ reading: { lineItems }, weight: 1 }], 1000, direction);
  // Going out, the 80 of revenue does not fit, and the 20 of groceries is under half of the value.
  // Coming in, groceries alone leave nothing known.
  expect([split(commission, 'out'), split([line('groceries', 10)], 'in')]).toEqual([null, null]);
  expect(split(charter, 'in')).toMatchObject([{ category: 'Charter & revenue', cents: 1000 }]);
});

/**
 * The link names no allocated amount, so the document's total becomes its weight against the
 * others.
 */
function linkDocument(bank: number, role: string, total: number, lineItems: VatLineItem[]): void {
  const { lastInsertRowid } = sql(
    'INSERT INTO parsed_invoices (managed_client_id, total, parsed_json) VALUES (?, ?, ?)',
  ).run(bank, total, JSON.stringify({ lineItems }));
  sql(
    "INSERT INTO document_links (managed_client_id, invoice_id, transfer_id, role, status) VALUES (?, ?, 't-1', ?, 'active')",
  ).run(bank, lastInsertRowid, role);
}

test("a payment follows its documents, but never over a person's choice", async () => {
  const core = await startOfflineCore();
  const bank = addLocalBank();
  upsertTransactions(bank, [bankTransaction()]);
  let notices = 0;
  // Registered after the payment is stored, so that only the writes of the recomputing are
  // counted.
  onBankWrite(() => notices++);
  const payment = () => getStoredOne(bank, 't-1');

  linkDocument(bank, 'proforma', 100, [line('berth', 100)]);
  scheduleAllocation(bank, ['t-1']);
  // The batch waits 1500 ms from the first request, so nothing is recomputed before this.
  await core.clock.advance(1500);
  expect(payment()).toMatchObject({ category: BERTH, categorySource: 'invoice' });

  // These two displace the pro forma. Their totals of 25 and 75 set the shares, though each line's
  // total is 1.
  linkDocument(bank, 'invoice', 25, [line('groceries', 1)]);
  linkDocument(bank, 'receipt', 75, [line('diesel', 1)]);
  await recomputeAllAllocations();
  // Taken once the new split is stored; the repeat below finds equal rows and must write nothing.
  // The array is evaluated in order, so the version and the notices are read after that run.
  const version = dataVersion();
  // As each launch does. Whatever has been read ahead would be read again.
  expect([await recomputeAllAllocations(), dataVersion(), notices]).toEqual([1, version, 2]);
  expect(payment()).toMatchObject({
    category: FUEL,
    categorySplit: [
      { category: FUEL, cents: 7500, share: 0.75 },
      { category: STORES, cents: 2500, share: 0.25 },
    ],
  });

  // The payment is still found through its stored split, and without documents the category they
  // gave is taken back.
  sql('DELETE FROM document_links').run();
  await recomputeAllAllocations([bank]);
  expect(payment()).toMatchObject({ category: null, categorySource: null, categorySplit: null });

  // A manual category stays, yet the split is still worked out and stored beside it.
  setCategory(bank, 't-1', 'Other', 'manual');
  linkDocument(bank, 'invoice', 100, [line('diesel', 1)]);
  await recomputeAllAllocations();
  expect(payment()).toMatchObject({ category: 'Other', categorySplit: [{ category: FUEL }] });
});
