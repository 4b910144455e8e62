/*
 * Checks the invoices' rules directly on values from the fixtures, without drawing a screen. Each
 * test builds its own context, calls one or two functions on it and compares the words or records
 * that come back. Several also check what must stay as it was: the journal that went in, the
 * invoice as read, and a day that the person chose.
 */
import { expect, test } from 'vitest';
import type { InvoicePayment } from '#shared/invoicing/records';
import { invoiceLine, invoicing, salesInvoice } from '#testing/fixtures/invoice-screens';
import { ctxOf, statusWords } from './context';
import { apaFacts, cancelOf, effective, numberAfter } from './derived-facts';
import { newView } from './frame/state';
import { firstAct, withServerActs } from './journal';
import { deliveryWords } from './orders/facts';

// The flag matters in both cases: with a time it decides between fresh and kept data, and without
// one between having nothing and still waiting.
test.each([
  ['2026-10-20T08:00:00Z', false, 'Up to date · 08:00 · Tue 20 Oct'],
  ['2026-10-19T08:00:00Z', true, 'Kept from 08:00 · Mon 19 Oct · not connected'],
  [null, true, 'Not connected · nothing kept on this Mac yet'],
  [null, false, 'Reading…'],
])('data read at %s, offline: %s', (readAt, offline, words) => {
  expect(statusWords({ ...invoicing(), readAt, offline })).toBe(words);
});

test('an invoice that is taken up again is issued on that day, unless another was chosen', () => {
  const unfinished = new Map();
  // The map hands out the same view each time, so this `form` shows what later calls do. On the
  // 22nd the issue day still equals the offered day, the 20th, and both move. The 31st differs
  // from the offered 22nd, so the third call leaves it.
  const { form } = newView(unfinished, 'manual', '2026-10-20');
  newView(unfinished, 'manual', '2026-10-22');
  expect(form.issue).toBe('2026-10-22');
  form.issue = '2026-10-31';
  newView(unfinished, 'manual', '2026-11-02');
  expect(form.issue).toBe('2026-10-31');
});

test('the service’s acts follow those of this Mac, each payment once and none that it matched itself', () => {
  const by_label = 'Ana';
  const paid = { amount_minor: 500, paid_on: '2026-10-06', at: null, by_label, gateway: 'Offline', reference: null };
  // The first two are equal in day and amount and give one entry. The third is left out because of
  // its `tolvik` flag, not because of its other day.
  const payments: InvoicePayment[] = [
    { ...paid, tolvik: false },
    { ...paid, tolvik: false },
    { ...paid, paid_on: '2026-10-07', tolvik: true },
  ];
  const here = {
    id: 7,
    number: 'AUR-0007',
    act: 'created',
    at: '2026-10-05T06:59:00Z',
    by: 'Marco',
    note: 'By hand',
  } as const;
  const before = invoicing({ journal: [here] });
  const ctx = withServerActs(before, [salesInvoice({ payments })]);
  // Identity matters here: the act done on this Mac must be found itself, not an entry rebuilt
  // from the service's report.
  expect(firstAct(ctx, 7, 'created')).toBe(here);
  expect(ctx.journal.get(7)).toMatchObject([
    { act: 'created' },
    { act: 'sent', by: 'Marco' },
    { act: 'payment', by: 'Ana', at: '2026-10-06T12:00:00Z', method: 'bank transfer' },
  ]);
  // The merge works on copies, so the context that went in still holds its single act.
  expect(before.journal.get(7)).toHaveLength(1);
});

test('an older invoice of a charter’s advance is known by its line, and its pay request by its payment', () => {
  const charter = { name: 'Lindqvist family', starts_on: '2026-11-03', ends_on: '2026-11-09', period: 'qz:rec:p' };
  // The same charter stands under its name and its label: the old invoice's line has only the
  // name, while the source that is worked out carries the label.
  const ctx = invoicing({ charters: { 'Lindqvist family': charter, 'CH-12': charter } });
  const payment = { amount_minor: 1, paid_on: '2026-10-06', at: null, by_label: null, gateway: null, tolvik: true };
  const read = salesInvoice({
    source: null,
    lines: [invoiceLine({ name: 'APA, charter Lindqvist family 3–9 Nov' })],
    payments: [{ ...payment, reference: 'QZ-0A1B2C' }],
  });
  const invoice = effective(ctx, read);
  expect(invoice).toMatchObject({ source: { type: 'apa', label: 'CH-12' }, request: { qz_ref: 'QZ-0A1B2C' } });
  expect(apaFacts(ctx, invoice)).toBe(charter);
  // A plain object inherits a property called `constructor`, so a bare lookup by label would find
  // something that is no charter.
  expect(apaFacts(ctx, { source: { type: 'apa', label: 'constructor', order: null } })).toBeNull();
  expect(read.source).toBeNull();
});

// Only a full time at the end is taken as the moment, so a reason may itself contain the
// separator, and a bare date stays a reason. A missing name becomes "Someone". The words have to
// begin a line, which the last row does not do.
test.each([
  ['Cancelled by Ana', { by: 'Ana', reason: null, at: null }],
  [
    'Thanks\nCancelled by Ana · late · again · 2026-10-06T08:00:00Z',
    { by: 'Ana', reason: 'late · again', at: '2026-10-06T08:00:00Z' },
  ],
  ['Cancelled by  · 2026-10-06', { by: 'Someone', reason: '2026-10-06', at: null }],
  ['Never Cancelled by Ana', null],
])('the cancellation in %j', (note, cancellation) => {
  expect(cancelOf({ note })).toEqual(cancellation);
});

test('the next number keeps its width, and a delivery its window', () => {
  // Zeros are kept while they fit: 0009 gives 0010, but 99 grows to 100. Without digits at the end
  // there is no next number.
  expect(['AUR-0009', '2026-99', 'A1B', null].map(numberAfter)).toEqual(['AUR-0010', '2026-100', null, null]);
  const deliver = { from: '2026-10-19T06:00:00Z', to: '2026-10-19T08:00:00Z', place: 'quay', berth: '12' };
  expect(deliveryWords(ctxOf({ ...invoicing(), journal: [] }, null, false), { deliver })).toBe(
    'Mon 19 Oct 08:00–10:00, quay 12',
  );
  // Ends that are bare days carry no hours, so just the first day is named.
  expect(deliveryWords(invoicing(), { deliver: { from: '2026-10-19', to: '2026-10-20' } })).toBe('Mon 19 Oct');
});
