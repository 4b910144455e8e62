/*
 * Pins down the words and marks of a ledger line by calling the functions of words.ts and marks.ts
 * directly, without drawing anything. Most cases start from storedTransaction and override just
 * the fields that matter, so the remaining values come from the fixture. Several expectations
 * spell out exact text, including separators and dashes, so a change of wording there has to be
 * made in both places.
 */
import { expect, test } from 'vitest';
import { joinPresent } from '#shared/text';
import { storedTransaction } from '#testing/fixtures/bank-records';
import { docsMark, lineVatMark } from './marks';
import {
  amountLineOf,
  categoryNotes,
  referenceOf,
  stateClass,
  subLineOf,
  tellsFee,
  unsettledState,
  withDetail,
} from './words';

/**
 * Cents are counted against a whole of 1000, so a share of 0.4 carries 400.
 */
const share = (category: string, part: number) => ({ category, share: part, cents: part * 1000 });

// Each row gives the state, its tone and the words for it; null means the state is settled and is
// not pointed out.
test.each([
  ['EXECUTED', 'ok', null],
  ['PROCESSING', 'warn', 'Processing'],
  ['CANCELLED', 'bad', 'Cancelled'],
  ['REVERTED', 'neutral', 'Reverted'],
  ['FUNDS_CONVERTED', 'neutral', 'Funds converted'],
  ['INCOMING_PAYMENT_WAITING', 'neutral', 'Not paid yet'],
])('the state %s is %s and is pointed out as %s', (state, tone, words) => {
  expect([stateClass(state), unsettledState(state)]).toEqual([tone, words]);
});

test('the reference copies the bank’s own before the id', () => {
  const of = (id: string | null, bankReference: string | null) => referenceOf(storedTransaction({ id, bankReference }));
  expect(of('7', 'R1')).toMatchObject({
    title: 'Bank reference: R1\nInternal id: 7 — click to copy',
    copy: { value: 'R1' },
  });
  // The line shows the last eight characters of a long id, but the copy must hold all ten.
  expect(of('1234567890', null)).toMatchObject({ text: '#34567890', copy: { value: '1234567890' } });
  expect(of(null, null)).toEqual({ text: '—' });
});

test('a merchant shows its place; a transfer its masked account and its purpose', () => {
  // The narrative “POS” is there to prove that a card payment with a merchant leaves its purpose
  // out.
  const card = storedTransaction({ merchant: 'Spar', merchantCity: 'Split', merchantCountry: 'HR', narrative: 'POS' });
  const transfer = storedTransaction({
    partnerName: 'Yard',
    partnerAccount: 'MT84MALT011000012345',
    narrative: 'Teak',
  });
  expect(subLineOf(card).map(({ text }) => text)).toEqual(['Split, HR']);
  expect(subLineOf(transfer).map(({ text }) => text)).toEqual(['MT84 •••• 2345', 'Teak']);
});

test('the detail fills in the party and a missing time, and never overrules the row', () => {
  // The amount and time contradict the row below on purpose, and the empty partner name checks
  // that a gap in the detail does not erase a known one.
  const detail = storedTransaction({ amount: -1, time: '23:59', bankSwift: 'MALTMTMT', partnerName: null });
  const row = storedTransaction({ amount: -50, time: '09:00', partnerName: 'Yard' });
  expect(withDetail(row, detail)).toMatchObject({
    amount: -50,
    time: '09:00',
    bankSwift: 'MALTMTMT',
    partnerName: 'Yard',
  });
  expect(withDetail({ ...row, time: null }, detail).time).toBe('23:59');
  expect([amountLineOf(row, false), amountLineOf(row, true)]).toEqual(['', 'no fee']);
});

test('the stored copy of a portal’s payment does not tell that there was no fee', () => {
  const stored = storedTransaction();
  // Taking firstSeenAt away is what turns the stored copy into a live answer; the rest of the
  // record is the same.
  const { firstSeenAt, ...live } = stored;
  expect([tellsFee(stored, 'tolvik'), tellsFee(live, 'tolvik'), tellsFee(stored, 'wise')]).toEqual([false, true, true]);
});

test('a split shows three parts, and a choice by hand that differs from the invoice is flagged', () => {
  // Four parts, one more than the line shows, so the last must turn up in the hint only. The
  // manual category matches none of them, which brings out the second note.
  const categorySplit = [share('Taxes & duties', 0.4), share('FX', 0.3), share('Refunds', 0.2), share('Other', 0.1)];
  const txn = storedTransaction({ category: 'Insurance', categorySource: 'manual', categorySplit });
  expect(categoryNotes(txn)).toMatchObject([
    { text: 'Taxes 40% · FX 30% · Refunds 20%', title: expect.stringContaining('Other 10%') },
    { text: 'invoice: Taxes & duties 40%' },
  ]);
  // A single part that agrees with the manual choice leaves no split to show and no difference to
  // flag.
  expect(categoryNotes({ ...txn, categorySplit: [share('Insurance', 1)] })).toEqual([{ text: 'set manually' }]);
});

// The invented status checks the fallback, and the missing one checks that the bare count does not
// open documents.
test.each([
  ['complete', 3, 'Invoice 7', '● Complete · 3 docs · Invoice 7', true],
  ['partial', 2, undefined, '◐ Partial', true],
  ['of_a_later_version', 0, undefined, '– Exempt', true],
  ['not_required', 1, 'Invoice 7', '– Not required', false],
  [undefined, 2, undefined, '2', false],
])('the status %s with %i documents', (status, linked, primary, text, opensDocuments) => {
  const mark = docsMark(status, linked, primary);
  expect([joinPresent([mark?.text, mark?.detail]), mark?.opensDocuments]).toEqual([text, opensDocuments]);
});

test('cash drawn at a machine is not called a fee', () => {
  const text = (category?: string) => docsMark('exempt_fee', 0, undefined, category)?.text;
  expect([text('Cash & ATM'), text('Banking fees'), text()]).toEqual(['– Cash', '– Fee', '– Fee']);
});

test('VAT in two currencies is shown as two amounts', () => {
  // No status is given, which is why the expected hint is the one for VAT that cannot be
  // reclaimed.
  const line = { source: 'invoice', country: 'MT', vat: 10, currency: 'EUR', otherCurrencies: { GBP: 7 } } as const;
  expect(lineVatMark(line, {})).toMatchObject({ text: 'MT VAT €10.00 · £7.00', title: 'Not reclaimable' });
});
