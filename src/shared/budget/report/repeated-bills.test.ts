import { expect, test } from 'vitest';
import type { MoneyItem } from './records';
import { repeatedBills } from './repeated-bills';

/**
 * Fifty days before the default day of the bills, 20 April. So an invoice with that default is
 * within the 300 days of a pro forma, but past the 27 in which it counts as soon.
 */
const PROFORMA = { date: '2026-03-01', is_proforma: true };

// After the title come the positions of the bills that cost nothing, the bills, and the position
// of the one with a known payment.
test.each<[string, free: number[], bills: Partial<MoneyItem>[], tied?: number]>([
  ['the invoice after a pro forma', [1], [PROFORMA, { counterparty: 'CANTIERE ROSSI SRL' }]],
  [
    'the invoice after a pro forma, for fewer nights',
    [1],
    [PROFORMA, { amount_minor: 95_000 }, { amount_minor: 50_000 }],
  ],
  ['nothing of that figure in other money', [], [PROFORMA, { original: { minor: 100_000, currency: 'USD' } }]],
  [
    'a photo of an invoice that came by mail',
    [1],
    [
      { invoice_number: 'A-77' },
      { invoice_number: 'A 77', counterparty: 'Cantiere Rossi' },
      { invoice_number: 'A-78' },
    ],
  ],
  [
    'the same from a supplier of two letters',
    [1],
    [
      { invoice_number: 'A-77', counterparty: 'GO d.o.o.' },
      { invoice_number: 'A 77', counterparty: 'GO' },
    ],
  ],
  [
    'neither of two equal invoices, though only one has a payment',
    [],
    [{ invoice_number: 'A-746' }, { invoice_number: 'A-747' }],
    0,
  ],
  [
    'the correction of an invoice',
    [1],
    [{ invoice_number: 'A-77' }, { invoice_number: 'A-77-R', amount_minor: 90_000, date: '2026-05-02' }],
  ],
  [
    'neither of a yard’s invoice and the one for extras, which has its number with an addition',
    [],
    [{ invoice_number: '2451' }, { invoice_number: '2451-1', amount_minor: 90_000, date: '2026-04-28' }],
    0,
  ],
  [
    'an invoice whose reminder was paid, which has a day of its own',
    [0],
    [{ invoice_number: 'A-77' }, { invoice_number: 'A-77', date: '2026-04-22' }],
    1,
  ],
  [
    'no other bill that bears the customer’s number',
    [],
    [
      { invoice_number: 'K-77' },
      { invoice_number: 'K-77', date: '2026-04-27', amount_minor: 90_000 },
      { invoice_number: 'K-77', date: '2026-05-20' },
    ],
    0,
  ],
  [
    'nor one where neither has a payment',
    [],
    [{ invoice_number: 'K-77' }, { invoice_number: 'K-77', date: '2026-04-27' }],
  ],
  [
    'no instalment of a premium',
    [],
    [
      { invoice_number: 'P-8', due: '2026-05-01' },
      { invoice_number: 'P-8', due: '2026-08-01' },
    ],
  ],
  ['of a contract’s monthly invoices the one that came soon', [1], [PROFORMA, { date: '2026-03-05' }, {}]],
  [
    'each invoice after a month’s pro forma',
    [1, 3],
    [PROFORMA, { date: '2026-03-31' }, { ...PROFORMA, date: '2026-04-01' }, { date: '2026-04-30' }],
  ],
  ['nothing of suppliers without a name', [], [{ ...PROFORMA, counterparty: '' }, { counterparty: '' }]],
  ['no later purchase of about the sum', [], [PROFORMA, { amount_minor: 50_000 }, { amount_minor: 95_000 }]],
  ['none of them where the pro forma’s own was rejected', [], [PROFORMA, {}, { date: '2026-05-20' }]],
  [
    'no month of which only the statement came',
    [1],
    [{}, { repeats: 'statement' }, { date: '2026-05-31', repeats: 'statement' }],
  ],
])('what costs nothing beside the others: %s', (_which, free, bills, tied) => {
  const paid = bills.map((bill, index): MoneyItem => {
    const own = { kind: 'bill', type: 'bill', target: `${index}`, date: '2026-04-20', amount_minor: 100_000 } as const;
    return { ...own, counterparty: 'Cantiere Rossi S.r.l.', ...bill } as MoneyItem;
  });
  // Without a tied position the index is -1, which gives undefined, so no bill has a payment.
  // Position 0 is kept, because ?? replaces no zero.
  const repeated = repeatedBills(paid, (bill) => bill === paid[tied ?? -1]);
  // The set holds the very objects of paid, so has() finds them, and positions follow the case's
  // order though repeatedBills sorts by day.
  expect(paid.flatMap((bill, index) => (repeated.has(bill) ? index : []))).toEqual(free);
});
