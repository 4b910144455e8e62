/*
 * Checks that the receiving sheet's model agrees with the receipt that `makeReceipt` builds, and
 * that its sentences carry the right figures. One order of two lines serves the whole run:
 * `openLines` gives its first line, `typed` turns what a person enters on that line into a
 * difference, and the differences then go both to `moneyOf` and to `makeReceipt`. The later tests
 * check the wording of deliveries, bills and credits from plain numbers, and the case of a
 * deposit. Quantities are in thousandths of a unit and money in minor units.
 */
import { expect, test } from 'vitest';
import { type Difference, makeReceipt } from '#shared/provisioning/receiving';
import { orderBody } from '#testing/fixtures/order-rows';
import {
  billWords,
  committedBefore,
  countWords,
  differenceOf,
  isPaidFor,
  moneyOf,
  type Outcome,
  openLines,
  receiptWords,
  receivedWords,
  rowWords,
} from './model';

const order = {
  ...orderBody([{ unit: 'btl' }, { unit: 'btl', price_minor: null, est_minor: 1000 }]),
  qzid: 'order',
  rev: 1,
};
const WHO = { by: 'chef', at: '2026-06-15T10:00:00Z' };
const [line] = openLines({ order, receipts: [] });

function typed(outcome: Outcome, count: string, price = '') {
  return line ? differenceOf(line, { count, outcome, substitute: '', price, currency: 'EUR' }) : null;
}

// A full count marked `ok` is no difference, while any other count turns `ok` into `short`, even
// 12 of 10. The unreadable count `x` is taken as 0. With `to_follow`, a count left at the full 10
// means that nothing has come. For a substitute the count goes to `sub` and the ordered goods stay
// at 0: 10 × €12.50 = €125.00 against 10 × €2.00 = €20.00, with the comma read as the decimal
// sign.
test.each<[Outcome, count: string, price: string, expected: Difference | null, words: string]>([
  ['ok', '10', '', null, ''],
  ['ok', '7', '', { n: 1, outcome: 'short', received_milli: 7000 }, '7 of 10 bottles · short 3 btl'],
  ['ok', '12', '', { n: 1, outcome: 'short', received_milli: 12_000 }, '12 of 10 bottles · 2 btl more than ordered'],
  ['short', 'x', '', { n: 1, outcome: 'short', received_milli: 0 }, '0 of 10 bottles · short 10 btl'],
  [
    'to_follow',
    '10',
    '',
    { n: 1, outcome: 'to_follow', received_milli: 0 },
    '0 of 10 bottles · 10 btl to follow · stays committed',
  ],
  [
    'damaged',
    '6',
    '',
    { n: 1, outcome: 'damaged', received_milli: 6000, refused_milli: 4000 },
    '6 of 10 bottles · 4 btl damaged',
  ],
  [
    'substituted',
    '10',
    '12,50',
    {
      n: 1,
      outcome: 'substituted',
      received_milli: 0,
      sub: { text: 'Tomatoes (substitute)', qty_milli: 10_000, price_minor: 1250 },
    },
    'Tomatoes 10 bottles → Tomatoes (substitute) 10 btl · €125.00 instead of €20.00',
  ],
])('%s with %s received', (outcome, count, price, expected, words) => {
  const difference = typed(outcome, count, price);
  expect(difference).toEqual(expected);
  expect(line && difference ? rowWords(line, difference, 'EUR') : '').toBe(words);
});

test('the sheet shows the money that the core will record, and the next one only what is still open', () => {
  const differences = [typed('to_follow', '4'), { n: 2, outcome: 'short', received_milli: 5000 }].filter(
    (each) => each !== null,
  );
  const receipt = makeReceipt({ qzid: 'order', body: order }, differences, WHO);
  const shown = moneyOf({ order, receipts: [], billed_in_part: 0 }, differences);
  expect(shown.credit_request_minor).toBe(receipt.credit_minor);
  expect(shown.committed_after_minor).toBe(receipt.committed_after_minor);
  // The receipt gets an id, as if it were already recorded, and is then fed back in as the order's
  // history.
  const answered = { ...receipt, receipt: 'first' };
  expect(committedBefore({ order, receipts: [answered], billed_in_part: 0 })).toBe(receipt.committed_after_minor);
  expect(openLines({ order, receipts: [answered] })).toMatchObject([{ n: 1, qty_milli: 6000, est_minor: 1200 }]);
});

test('what is said of the delivery', () => {
  expect([countWords(0, 4), countWords(1, 4), countWords(2, 4)]).toEqual([
    '4 lines · all as ordered',
    '1 line differs',
    '2 lines differ',
  ]);
  expect(receiptWords({ credit_minor: 500, committed_after_minor: 2500 }, 3000, 'EUR')).toBe(
    'A credit of €5.00 is asked of the supplier · Committed €30.00 → €25.00',
  );
  const money = { credit_request_minor: 500, to_follow_minor: 0, committed_after_minor: 2500 };
  const open = { isToFollow: true, isPriceOpen: false, isPaid: false, isCash: false, isBilledInPart: false };
  const facts = { supplier: 'Market', currency: 'EUR', funding: 'owner', ...open };
  expect(billWords(money, facts)).toBe(
    'The bill from Market should be €25.00; what is to follow stays committed until it comes.',
  );
  expect(billWords(money, { ...facts, isToFollow: false, isPriceOpen: true })).toBe(
    'The bill from Market may differ from €25.00, as a price is still to confirm.',
  );
  // Without a credit no amount is disputed, so only the way of paying changes the sentence.
  const asOrdered = { ...money, credit_request_minor: 0 };
  expect([false, true].map((isCash) => billWords(asOrdered, { ...facts, isCash }))).toEqual([
    '€25.00 stays committed until the bill comes.',
    'It is paid in cash.',
  ]);
  // A paid bill outranks the rest: `isToFollow` is still true here, yet only the credit note is
  // mentioned.
  expect(billWords(money, { ...facts, isPaid: true })).toBe('The bill is already paid: ask Market for a credit note.');
  const said = [
    receivedWords({ credit_minor: 500 }, 1, 'EUR'),
    // A dearer substitute: nothing is asked for.
    receivedWords({ credit_minor: -500 }, 1, 'EUR'),
    receivedWords({ credit_minor: 0, queued: true }, 0, 'EUR'),
    receivedWords({ credit_minor: 500 }, 1, 'EUR', true),
  ];
  expect(said).toEqual([
    'Received · a credit of €5.00 is asked for on the bill',
    'Received · 1 line differs',
    'Received as ordered · sends when online',
    'Received · the bill is paid: ask the supplier for a credit note of €5.00',
  ]);
});

// €30.00 less the €10.00 deposit leaves €20.00 committed. Five bottles short at €2.00 take off
// another €10.00, so €10.00 is still to be billed.
test('after a deposit that was paid, a credit comes off the rest, which is still to be billed', () => {
  const deposit = { bill: 'qz:bill:1', state: 'paid', amount_minor: 1000, currency: 'EUR' };
  const paid = { order, receipts: [], bills: [deposit], billed_in_part: 1000 };
  // The same paid bill settles the order only when `billed_in_part` is null.
  expect([isPaidFor(paid), isPaidFor({ ...paid, billed_in_part: null })]).toEqual([false, true]);
  const money = moneyOf(paid, [{ n: 1, outcome: 'short', received_milli: 5000 }]);
  expect([committedBefore(paid), money.committed_after_minor]).toEqual([2000, 1000]);
  const facts = { supplier: 'Market', currency: 'EUR', funding: 'owner', isToFollow: false, isPriceOpen: false };
  const words = billWords(money, { ...facts, isPaid: false, isCash: false, isBilledInPart: true });
  expect(words).toBe('What Market still bills should be €10.00.');
});
