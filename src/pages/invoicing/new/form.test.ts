/*
 * These tests build form states and run them through the same functions that the screens use,
 * against one shared set of service data. Some check the request body that `createBodyOf` makes,
 * others the texts that `newScreen` and `apaTopupScreen` draw. The central table ties the two
 * together: for each incomplete form, the reason from `formOff`, the refusal of `createBodyOf` and
 * the words on the screen must agree. No test changes the shared data; variations are spread into
 * new objects.
 */
import { expect, test } from 'vitest';
import type { InvoiceForm, InvoiceFormData } from '#shared/invoicing/records';
import { invoicing, textsIn } from '#testing/fixtures/invoice-screens';
import { schemeWords, spanDays, taxOptions } from './fields';
import { createBodyOf, emptyForm, emptyLine, formOff, type InvoiceFormState } from './form';
import { newScreen } from './screen';
import { apaTopupScreen } from './top-up-screen';

/**
 * Shared by both bills below, which add only their id and currency.
 */
const bill = { payee: 'Port', reference: null, date: '2026-10-01', line: null, invoiced: null, amount_minor: 92_000 };
/**
 * The data holds the awkward cases on purpose: two taxes at 20%, so that one must be dropped, and
 * two bills in different currencies, so that choosing both must be refused. EUR stands among the
 * currencies, so a new form's default is valid here.
 */
const DATA: InvoiceFormData = {
  next: 'AUR-0008',
  clients: [{ id: 4, name: 'Azure', tolvik_uid: null }],
  taxes: [
    { id: 1, rate_percent: '5.50', name: '' },
    { id: 2, rate_percent: '20.00', name: '' },
    { id: 3, rate_percent: '20.00', name: 'Again' },
  ],
  currencies: ['EUR', 'USD'],
  bills: [
    { ...bill, bill: 'a', currency: 'USD' },
    { ...bill, bill: 'b', currency: 'EUR' },
  ],
  periods: [{ qzid: 'qz:rec:week', name: null, starts_on: '2026-10-03', ends_on: '2026-10-09', nights: 6 }],
  owner: { name: 'Helena Voss', tolvik_uid: 'uid-helena' },
  error: null,
};
/**
 * A line that is ready as it stands: quantity "1" comes from `emptyLine`, and tax "2" is an id
 * from `DATA`, not a rate. The spaces around the name check that it is trimmed.
 */
const extras = { ...emptyLine(), name: ' Extras ', price: '40,00', tax: '2' };

/**
 * Starts with client 4 and a valid issue date, so that a case fails only for what it overrides or
 * for what its kind of form still lacks.
 */
function filled(type: InvoiceForm, more: Partial<InvoiceFormState>): InvoiceFormState {
  return { ...emptyForm(type, '2026-10-20'), client: '4', ...more };
}

test('lines by hand are priced by the unit or as a whole, and taxed or exempt', () => {
  // A quantity of 2.5 becomes 2500 thousandths with a unit price of 4000. An empty quantity counts
  // as 1000 thousandths, exactly one, so the same 4000 is sent as the whole amount.
  const lines = [
    { ...extras, qty: '2.5' },
    { ...extras, qty: '', tax: '0', note: ' Outside the scope ' },
  ];
  const uid = ' E8A1C0DE-5A17-4C2B-9F3E-2C6B9D1A0E26 ';
  expect(createBodyOf(filled('manual', { client: 'uid', uid, lines, dueDays: '0' }), DATA)).toEqual({
    ok: true,
    body: {
      source: { type: 'manual' },
      currency: 'EUR',
      issue_date: '2026-10-20',
      due: '2026-10-20',
      client: { tolvik_uid: uid.trim().toLowerCase() },
      lines: [
        { name: 'Extras', qty_milli: 2500, unit_price_minor: 4000, tax_id: 2 },
        { name: 'Extras', amount_minor: 4000, exempt_note: 'Outside the scope' },
      ],
    },
  });
});

// Each row is a kind of form, its overrides and the first thing it lacks; null means ready. The
// rows pin the order of the checks. A blank line beside a filled one is unfinished, while a form
// of blank lines alone asks for a line. Tax "0" without a note counts as unfinished, not as a
// missing rate. "1,5" is refused because a quantity takes a point, though a price may take a
// comma.
test.each<[InvoiceForm, Partial<InvoiceFormState>, string | null]>([
  ['manual', {}, 'Add a line first'],
  ['manual', { lines: [{ ...extras, tax: '' }] }, 'Choose a rate'],
  ['manual', { lines: [{ ...extras, tax: '0' }] }, 'Finish each line or remove it'],
  ['manual', { lines: [extras, emptyLine()] }, 'Finish each line or remove it'],
  ['manual', { lines: [extras, { ...extras, tax: '0' }] }, 'Finish each line or remove it'],
  ['manual', { lines: [extras, { ...extras, qty: '1,5' }] }, 'Write the quantity like 2.5'],
  ['manual', { lines: [{ ...extras, price: '$40' }] }, 'Finish each line or remove it'],
  ['manual', { lines: [extras], client: 'uid', uid: 'e8a1' }, 'Choose the client first'],
  ['manual', { lines: [extras], issue: '' }, 'Choose the issue date'],
  ['manual', { lines: [extras] }, null],
  ['bills', {}, 'Choose a bill first'],
  ['bills', { bills: ['a', 'b'] }, 'Choose bills in one currency'],
  ['bills', { bills: ['a'], client: '' }, 'Choose the client first'],
  ['owner_charter', { amount: '5' }, 'Choose the period first'],
  ['owner_charter', { period: 'qz:rec:invoiced-meanwhile', amount: '5' }, 'Choose the period first'],
  ['owner_charter', { period: 'qz:rec:week', amount: '0,500' }, 'Enter an amount first'],
  ['owner_charter', { period: 'qz:rec:week', amount: '5' }, 'Choose a rate'],
])('a form %s with %j lacks: %s', (type, more, missing) => {
  const form = filled(type, more);
  expect(formOff(form, DATA)).toBe(missing);
  // The button's state alone does not protect the request, so `createBodyOf` must refuse the same
  // forms that `formOff` does.
  expect(createBodyOf(form, DATA).ok).toBe(missing === null);
  if (missing) expect(textsIn(newScreen(invoicing(), form, DATA))).toContain(missing);
});

// `filled` leaves the currency at "EUR", which this company lacks, so `currencyOf` falls back to
// the first one listed. Body and screen are both checked because they must not differ.
test('a company without euros invoices in the currency that its form shows', () => {
  const data = { ...DATA, currencies: ['USD'] };
  const form = filled('manual', { lines: [extras] });
  expect(createBodyOf(form, data)).toMatchObject({ body: { currency: 'USD' } });
  expect(JSON.stringify(newScreen(invoicing(), form, data))).toContain('"value":"USD"');
});

test('bills are invoiced in their own currency, and an owner’s week to the owner', () => {
  // The form still says EUR. `billsBody` gives its own currency, and it wins because the content
  // is spread after the terms.
  expect(createBodyOf(filled('bills', { bills: ['a'] }), DATA)).toMatchObject({
    body: { currency: 'USD', source: { bills: ['a'] }, client: { id: 4 } },
  });
  // "12,000" is read as twelve thousand, hence 1,200,000 hundredths. Tax "0" needs no typed note
  // here, since `ownerBody` supplies a fixed one, and the owner's UID takes the place of client 4.
  const week = { period: 'qz:rec:week', amount: '12,000', lines: [{ ...emptyLine(), tax: '0' }] };
  expect(createBodyOf(filled('owner_charter', week), DATA)).toMatchObject({
    body: {
      source: { period: 'qz:rec:week', amount_minor: 1_200_000 },
      client: { tolvik_uid: 'uid-helena' },
      exempt_note: 'Owner charter · no VAT',
    },
  });
});

test('a form says where what it lacks comes from, and no failed read passes for an empty one', () => {
  const texts = (type: InvoiceForm, more: Partial<InvoiceFormData>) =>
    textsIn(newScreen(invoicing(), filled(type, {}), { ...DATA, ...more }));
  expect(texts('bills', { bills: [] })).toContain('No bills to re-invoice yet');
  // An empty list after an error must show the error alone: claiming that there are no bills would
  // state something the failed read never established.
  const unread = texts('bills', { bills: [], error: 'No connection' });
  expect(unread).toContain('No connection');
  expect(unread).not.toContain('No bills to re-invoice yet');
  const lacking = texts('owner_charter', { owner: null, periods: [] }).join('\n');
  // The texts are joined by line breaks, so the pattern needs the `s` flag for `.*` to cross them.
  // It also fixes the order: the hint about the owner comes before the one about periods.
  expect(lacking).toMatch(/invoice him by hand.*No owner trip waits to be invoiced/s);
});

test('no rate is chosen beforehand, and a week over the New Year shows its year', () => {
  // The first entry begins with a space because its value is empty, which is what makes the form
  // ask for a rate.
  expect(taxOptions(DATA).map(([value, label]) => `${value} ${label}`)).toEqual([
    ' Choose a rate',
    '2 20%',
    '1 5.5%',
    '0 0%',
  ]);
  expect(spanDays('2026-10-03', '2026-10-09')).toBe('3–9 Oct 2026');
  expect(spanDays('2026-12-28', '2027-01-03')).toBe('28 Dec – 3 Jan 2027');
  expect(schemeWords('Aurelia', 'AUR-0128')).toBe('Aurelia numbers its invoices from AUR-0001');
});

test('a top-up says why it cannot be asked for', () => {
  // The sums fit together: 1,500,000 spent less 1,200,000 received is the 300,000 to ask for. The
  // screen takes `topup_minor` as given, so a test that changes one figure does not move the
  // others.
  const money = {
    received_minor: 1_200_000,
    spent_minor: 1_500_000,
    refunded_minor: 0,
    asked_minor: 0,
    topup_minor: 300_000,
    currency: 'EUR',
  };
  const dates = { starts_on: '2026-09-28', ends_on: '2026-10-03' };
  const data = { period: 'qz:rec:p', name: 'Lindqvist', ...dates, to: null, ...money, next: null, invoice: null };
  const texts = (...args: Parameters<typeof apaTopupScreen>) => textsIn(apaTopupScreen(...args));
  expect(texts(invoicing(), data)).toContain('APA top-up, charter Lindqvist 28 Sep – 3 Oct');
  expect(texts(invoicing(), { ...data, topup_minor: 0 })).toContain('Nothing to ask for');
  // The top-up is still due here, so only the role stands in the way. The reason names the issuer,
  // or the manager when there is none.
  const captain = { ...invoicing(), readOnly: true };
  expect(texts(captain, data)).toContain('Marco’s step');
  expect(texts({ ...captain, issuer: null }, data)).toContain('The manager’s step');
});
