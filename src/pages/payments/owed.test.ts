/*
 * Checks that an answer of uncertain shape is reduced to what can be read, and that amounts are
 * written with the decimals of their currency. One shared list of companies mixes good entries
 * with broken ones, and the tests add totals or another company to it.
 */
import { expect, test } from 'vitest';
import { minorText, owedModel } from './owed';

const money = (currency: string, amount_minor: number) => ({ currency, amount_minor });

/**
 * In A, "eur" and "EUR" merge into 300 and the fraction 0.5 is dropped. B has only a zero and an
 * unknown source, so it disappears, as does the company without a uid.
 */
const COMPANIES = [
  { uid: 'A', owed_to_me: [money('eur', 100), money('USD', 500), money('EUR', 200), money('EUR', 0.5)] },
  { uid: 'B', owed_to_me: [money('EUR', 0)], items: [{ source: 'loan' }] },
  {
    uid: 'C',
    items: [{ source: 'bill', amount_minor: 12.5, state: 'on_hold', invoice_number: '7', date: '2026-03-05' }],
  },
  { name: 'Without a uid', owed_to_me: [money('EUR', 1)] },
];

test('keeps what can be read, each currency on its own', () => {
  expect(owedModel({ companies: COMPANIES })).toMatchObject({
    companies: [
      { uid: 'a', name: 'A company', owedText: 'US$5.00 + €3.00', heldText: '' },
      {
        uid: 'c',
        items: [{ what: 'Reimbursement', sub: 'Reimbursement · on hold · no. 7 · 5 Mar 2026', amountText: '€0.00' }],
      },
    ],
    totals: { owedText: 'US$5.00 + €3.00' },
  });
  // A total in the answer wins over the sum of the companies: 9 minor units give €0.09.
  expect(owedModel({ companies: COMPANIES, totals: { owed_to_me: [money('EUR', 9)] } }).totals.owedText).toBe('€0.09');
  expect(owedModel('nonsense').empty).toBe(true);
  // D holds cash but owes nothing, so owing stays at 2, for A and C.
  const holding = { uid: 'D', held_by_me: [money('EUR', 5)], items: [{ source: 'advance', amount_minor: 5 }] };
  expect(owedModel({ companies: [...COMPANIES, holding] })).toMatchObject({ owing: 2, totals: { heldText: '€0.05' } });
});

test('minor units follow the decimals of their currency', () => {
  expect(minorText(1250, 'jpy')).toBe('JP¥1,250');
  expect(minorText(1250, 'KWD')).toMatch(/^KWD\s1\.250$/);
});
