/*
 * Pins down the wording and the verdict of the closing table for June 2026, seen from early July.
 * A builder makes a company with nothing left to do, and each test changes just the facts it is
 * about. The finished rows then go on into the note to the operators and the lead, so these are
 * tested on what closeRow really gives.
 */
import { expect, test } from 'vitest';
import type { VatGlance } from '#core/homes/records';
import { askOperatorsText, closeLead, closeRow } from './rows';

/**
 * Noon on 6 July in local time; months count from 0 here, so 6 is July.
 */
const NOW = new Date(2026, 6, 6, 12).getTime();
const JUNE = { from: '2026-06-01', to: '2026-06-30', name: 'June' };

type Company = Parameters<typeof closeRow>[0];

/**
 * By default the quarter ends on the same day as June, so the run belongs to the month being
 * closed.
 */
const vat = (fields: Partial<VatGlance> = {}): VatGlance => {
  const state = { toCheck: 0, prepared: false, kept: false, signed: false, returns: [], refunds: [] };
  return { period: 'Q2 2026', from: '2026-04-01', to: '2026-06-30', ...state, ...fields };
};

function row(fields: Partial<Company> = {}) {
  const company: Company = {
    mcId: 1,
    label: 'Aurelia',
    bankAt: new Date(2026, 6, 1, 8).toISOString(),
    lastTxn: null,
    documents: { done: 4, total: 4, missing: 0, cards: 0 },
    vat: null,
    openQuestions: 0,
    askedAt: null,
    bankKind: null,
    ...fields,
  };
  const closed = closeRow(company, JUNE, NOW);
  const { bank, documents, vat: tax, questions } = closed;
  // The words are in the table's order: bank, documents, VAT, questions.
  return { closed, words: [bank, documents, tax, questions].map(({ text }) => text), complete: closed.complete };
}

test('a month is complete once the bank is read past its end and all is filed', () => {
  expect(row()).toMatchObject({
    words: ['complete to 30 Jun', '4 of 4', 'no VAT returns', 'none'],
    complete: true,
  });
  expect(row({ endedBanks: ['Wise'] }).words[0]).toBe('complete to 30 Jun, without Wise, which was disconnected');
  // A read at 23:00 on the last day isn't enough, as the day read must be later than the month's
  // end.
  const lastEvening = new Date(2026, 5, 30, 23).toISOString();
  expect(row({ bankAt: lastEvening })).toMatchObject({
    words: ['only to 30 Jun', '4 of 4', 'no VAT returns', 'bank needs reading again'],
    complete: false,
  });
});

// The first two runs end on another day than June does, so what they have to check doesn't hold
// the month up. A kept run passes even with three to check; the same three block one that isn't
// kept.
test.each([
  [vat({ to: '2026-09-30', period: 'Q3 2026', toCheck: 3 }), 'Q3 ends 30 Sep', true],
  [vat({ to: '2026-03-31', period: 'Q1 2026', toCheck: 3 }), 'Q1 run not kept yet', true],
  [vat({ kept: true, signed: true, toCheck: 3 }), 'Q2 run kept · signed', true],
  [vat({ toCheck: 3 }), '3 to check', false],
  [vat({ refunds: [{ country: 'IT', currency: 'EUR', vat: 10 }] }), 'Q2 run ready', true],
  [vat(), 'no VAT documents', true],
])('the VAT of %j', (own, words, complete) => {
  // Key 2 picks the VAT words out of the list and leaves the other cells unchecked.
  expect(row({ vat: own })).toMatchObject({ words: { 2: words }, complete });
});

test('the operators are asked for exactly what is open', () => {
  const open = row({
    bankAt: null,
    documents: { done: 1, total: 4, missing: 3, cards: 2 },
    vat: vat(),
    openQuestions: 1,
    askedAt: new Date(2026, 6, 5, 9).toISOString(),
  });
  const questions = 'bank not read yet · 3 card receipts missing · 1 question waiting';
  expect(open.words).toEqual(['not read yet', '1 of 4', 'waits for the bank', `${questions} · asked yesterday`]);
  expect(askOperatorsText(open.closed, 'June')).toBe(
    `To close June for Aurelia: the bank is not read yet; documents 1 of 4; ${questions}.`,
  );
  // Bank and documents are in order and there is no question, so VAT is all that the note asks
  // about.
  const checked = row({ vat: vat({ toCheck: 1 }), askedAt: new Date(NOW).toISOString() });
  expect(askOperatorsText(checked.closed, 'June')).toBe('To close June for Aurelia: VAT 1 to check.');
  expect(checked.words[3]).toMatch(/^asked today/);
});

test('nothing is said of a company that still arrives on this Mac', () => {
  const { closed, words } = row({ bankAt: null, isArriving: true });
  expect(words).toEqual(['still arriving', 'not known yet', 'not known yet', 'not known yet']);
  // A company that arrives isn't counted as waiting either, so the second sentence is missing.
  expect(closeLead([closed])).toBe('0 of 1 company is complete.');
});

test('the lead counts who is waited for', () => {
  // The lead needs two flags of a row, so no full rows are built.
  const lead = (...complete: boolean[]) => closeLead(complete.map((one) => ({ complete: one, isArriving: false })));
  expect([lead(), lead(true), lead(true, true), lead(false), lead(true, false, false)]).toEqual([
    'No company to close yet.',
    'The company is complete.',
    'All 2 companies are complete.',
    '0 of 1 company is complete. 1 is waiting on its operator.',
    '1 of 3 companies are complete. 2 are waiting on their operators.',
  ]);
});
