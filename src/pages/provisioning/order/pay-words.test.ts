/*
 * Checks the words for how an order is paid, first for pro-forma orders and then for orders paid
 * by the bills that came. Each test builds a page from the fixture, adds what is known of its
 * bills, and compares the text that payWords returns; one test goes through happened instead, for
 * the history. BILL is a bill as the order holds it and FACTS the fuller record of the same bill,
 * and the tests spread small changes over them. All times are told in UTC, so the expected days do
 * not depend on the machine.
 */
import { expect, test } from 'vitest';
import { orderPage } from '#testing/fixtures/order-pages';
import { payWords } from './pay-words';
import { happened, type OrderBillFacts } from './words/history';

const BILL = { bill: 'qz:bill:1', state: 'approved', amount_minor: 95_000, currency: 'EUR' };
/**
 * The id after the spread replaces 'qz:bill:1' by the bare '1'. billBlock strips the bill's id
 * before it compares, so with the long form here no facts would be found.
 */
const FACTS: OrderBillFacts = {
  ...BILL,
  bill: '1',
  number: 'PF-7',
  payee: 'Noordzee',
  issue_date: '2026-06-10',
  due_date: '2026-07-10',
  channel: 'mail_in',
  reference: 'RF18',
  on_tolvik: false,
  arrived_at: null,
  approved: { by: null, name: 'Mia Borg', at: '2026-06-11T08:00:00Z' },
  paid: null,
  adds_minor: 0,
};
const PAID = { at: '2026-06-12T08:00:00Z', by: null, name: 'Mia Borg', via: null };

/**
 * Gives each step as one string, such as "○ Paid · closed | When …", so that mark, title and text
 * are compared together. Null facts stand for an order with no known bill; {} stands for FACTS
 * unchanged.
 */
function steps(state: string, facts: Partial<OrderBillFacts> | null) {
  const page = orderPage({ order: { state, pay_by: 'proforma', number: 'AUR-ENG-0001' } });
  const words = payWords(page, facts ? [{ ...FACTS, ...facts }] : [], 'UTC');
  return words?.kind === 'proforma'
    ? words.steps.map(({ done, title, sub }) => `${done ? '✓' : '○'} ${title} | ${sub}`)
    : [];
}

test('an order on a pro forma is told in three steps', () => {
  expect(steps('approved', null)).toEqual([
    '✓ Pro-forma order · €1,000.00 | Counts at once, as soon as it is approved',
    '○ The supplier’s invoice · waiting | Its bill takes the order’s place on the budget line: it adds nothing.',
    '○ Paid · closed | When its invoice is paid, AUR-ENG-0001 closes once the goods have come.',
  ]);
  // The first step is cut off, as this case is about the invoice. adds_minor is 0 in FACTS, which
  // gives "Adds nothing · from its order".
  expect(steps('sent', {}).slice(1)).toEqual([
    '✓ Invoice PF-7 from Noordzee · in To Pay · approved | Issued Wed 10 Jun · due Fri 10 Jul · RF18 · approved by Mia Borg Thu 11 Jun 08:00 · Adds nothing · from its order',
    '○ Paid · closed | When PF-7 is paid with its reference RF18, the bill is paid and AUR-ENG-0001 closes once the goods have come.',
  ]);
});

test('an invoice that was withdrawn leaves a pro forma to the next', () => {
  const page = orderPage({ order: { state: 'sent', pay_by: 'proforma' } });
  const withdrawn = { ...FACTS, number: 'PF-6', state: 'withdrawn' };
  // Titles only, without the order step, so the test shows which bill was picked and not how it is
  // described.
  const titlesWith = (known: OrderBillFacts[]) => {
    const words = payWords(page, known, 'UTC');
    return words?.kind === 'proforma' && words.steps.map(({ title }) => title).slice(1);
  };
  // The withdrawn bill is known but passed over, so the step reads as if no invoice had come.
  expect(titlesWith([withdrawn])).toEqual(['The supplier’s invoice · waiting', 'Paid · closed']);
  expect(titlesWith([withdrawn, { ...FACTS, paid: PAID }])).toEqual([
    'Invoice PF-7 from Noordzee · in To Pay · approved',
    'Paid Fri 12 Jun',
  ]);
});

test('an order that is paid and not delivered is not said to be closed', () => {
  // 95_000 minor units become €950.00. The order is still 'sent', so the title ends at the day of
  // payment.
  expect(steps('sent', { paid: PAID }).at(-1)).toBe(
    '✓ Paid Fri 12 Jun | €950.00 paid by Mia Borg with RF18 · PF-7 paid',
  );
  // Same payment, but the state is now 'closed', and only that adds the word to the title.
  expect(steps('closed', { paid: PAID }).at(-1)).toMatch(/^✓ Paid Fri 12 Jun · closed/);
});

test('of two bills the last payment closed the order', () => {
  const page = orderPage({ order: { state: 'closed' }, bills: [BILL, { ...BILL, bill: 'qz:bill:2' }] });
  // PF-8 is paid on 13 June, a day after PF-7, yet is passed first below. The expected lines still
  // end with PF-8, and it alone carries "the order closed".
  const last = { ...FACTS, bill: '2', number: 'PF-8', paid: { ...PAID, at: '2026-06-13T08:00:00Z' } };
  const told = happened(page, { tz: 'UTC', me: 'chef', rules: null, now: '' }, [last, { ...FACTS, paid: PAID }]).map(
    ({ words }) => words,
  );
  expect(told.filter((words) => words.startsWith('Paid'))).toEqual([
    'Paid by Mia Borg with RF18 · PF-7 paid',
    'Paid by Mia Borg with RF18 · PF-8 paid · the order closed',
  ]);
});

test('other orders have a block for each of their bills, and none before one comes', () => {
  // The fixture's own order is not on a pro forma and has no bills, which is the one case that
  // gives null.
  expect(payWords(orderPage(), [], 'UTC')).toBeNull();
  // Two bills but facts for the first only: the second must still get a block, with its rows left
  // empty.
  const words = payWords(
    orderPage({ bills: [BILL, { ...BILL, bill: 'qz:bill:2', state: 'to_review' }] }),
    [FACTS],
    'UTC',
  );
  expect(words?.kind === 'bills' && words.bills).toMatchObject([
    { amount: '€950.00', sub: 'Approved · matched to its order', link: { text: 'Bill · €950.00 · in To Pay' } },
    { sub: 'To review · matched to its order', rows: [] },
  ]);
  expect(words?.kind === 'bills' && words.bills[0]?.rows).toContainEqual([
    'Arrived',
    'by mail-in · exact link to this order',
  ]);
  expect(words?.note).toContain('by its due date');
  // A denied bill is still shown, under the word "Rejected", but nothing is owed on it and so the
  // note about paying is gone.
  const ended = payWords(orderPage({ bills: [{ ...BILL, state: 'denied' }] }), [], 'UTC');
  expect(ended).toMatchObject({ bills: [{ sub: 'Rejected · matched to its order' }], note: null });
});
