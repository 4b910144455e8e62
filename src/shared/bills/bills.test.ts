/*
 * Feeds hand-made service answers to the bill readers and checks what comes out, then passes
 * parsed details on to the payment draft and the AI-style reading. Much of the input is
 * deliberately malformed, to pin which defect drops an entry, which falls back to a default and
 * which becomes null. The last cases check the sentences and waiting times drawn from refusals.
 * Amounts go in as hundredths and come out of the conversions in main units.
 */
import { assert, describe, expect, test } from 'vitest';
import { SERVICE_NAME } from '#shared/addresses';
import type { JsonRecord } from '#shared/values';
import { billMovedOf, billPayOrderOf } from './answers';
import { billAsReading, billPaymentDraft } from './conversions';
import { billDetailOf } from './detail';
import { billRowOf, billsPageOf } from './row';
import { NO_COUNTS } from './vocabulary';
import { billCodeSentence, payableFromWords, payeeWaitOf, qrLimitInSettings, refusalDetailsOf } from './words';

/**
 * Lower case matters: the list test sends this id in capitals and expects it back in this form.
 */
const bill = '0192f3a0-1111-7abc-8def-0123456789ab';

/**
 * The first argument becomes the nested body; the second lies beside the bill id, where docs, apa
 * and history are sent. The assertion fails at once on an unreadable bill and lets the cases use
 * the result without null checks.
 */
function detail(body: JsonRecord, top: JsonRecord = {}) {
  const parsed = billDetailOf({ bill, body, ...top });
  assert(parsed);
  return parsed;
}

describe('a list', () => {
  test('drops entries without a bill id and gives the rest their defaults', () => {
    // Each field is wrong in its own way: an unknown state falls back to received, a revision
    // below 1 to 1, a negative count of documents to 0. The creator comes out as Tolvik although
    // Ana was sent.
    const odd = {
      bill: bill.toUpperCase(),
      state: 'lost',
      rev: -2,
      docs: -1,
      kind: 'apa_refund',
      created_by: { label: 'Ana', is_me: 1 },
    };
    // The second entry has an id that is not a bill id and the third is no object; both go without
    // disturbing the first.
    const page = billsPageOf({ bills: [odd, { bill: '../pay' }, null], counts: { open: '3', paying: -1 } });
    expect(page.bills).toMatchObject([
      {
        bill,
        object: `qz:bill:${bill}`,
        state: 'received',
        rev: 1,
        docs: 0,
        channel: 'api',
        createdBy: { label: 'Tolvik', isMe: false },
      },
    ]);
    // A count sent as text is read as a number, while the negative one and those not sent keep
    // their values from NO_COUNTS.
    expect(page.counts).toEqual({ ...NO_COUNTS, open: 3 });
  });

  test.each([
    [12100, '12100'],
    [' -250 ', '-250'],
    [12.5, null],
    ['12.50', null],
    [1e21, null],
    [true, null],
  ])('reads the amount %j as %j', (amount, digits) => {
    // The amount stays a text of whole hundredths. A fraction is refused rather than rounded, and
    // 1e21 is refused too, being a number that JavaScript writes with an exponent.
    expect(billRowOf({ bill, amount })?.amount).toBe(digits);
  });

  test('tells a field that was not sent from one sent empty', () => {
    expect(billRowOf({ bill, order: 'o1' })).toMatchObject({ order: 'o1' });
    // toMatchObject ignores extra keys, so the absence of orderLink needs a check of its own.
    expect(Object.keys(billRowOf({ bill, order: 'o1' }) ?? {})).not.toContain('orderLink');
    expect(billRowOf({ bill })).not.toHaveProperty('poNumber');
    // Here the three fields were sent but hold nothing usable, so the keys exist with null.
    expect(billRowOf({ bill, po_number: null, order: {}, locked: {} })).toMatchObject({
      poNumber: null,
      orderLink: null,
      locked: null,
    });
  });
});

describe('a detail', () => {
  test('keeps only files with a whole digest and checks with a verdict', () => {
    // The first check has no verdict and is dropped. The second gives its percentage as text and
    // no overrun, which become the number 104.5 and 0.
    const checks = [{ check: 'iban' }, { check: 'budget', verdict: 'check', budget: { pct_after: '104.5' } }];
    const { docs, ai } = detail(
      { review: { ai: { checks } } },
      { docs: [{ sha256: 'a'.repeat(63) }, { sha256: 'B'.repeat(64) }] },
    );
    // A SHA-256 digest has 64 hexadecimal digits, so the one with 63 is dropped; the other is put
    // in lower case.
    expect(docs).toMatchObject([{ sha256: 'b'.repeat(64), role: 'other', bytes: null }]);
    expect(ai?.checks).toMatchObject([{ check: 'budget', note: '', budget: { pctAfter: 104.5, overByMinor: 0 } }]);
  });

  test('is a payment request only while its payee is locked', () => {
    const body = { source: { payreq: 'qz:rec:1' }, payreq: { assurance: 'total' } };
    expect(detail(body).payreq).toBeNull();
    // The assurance "total" is not a known word and falls to none, so an unknown value never
    // claims more certainty.
    expect(detail({ ...body, lock: { payee: true } }).payreq).toMatchObject({ request: 'qz:rec:1', assurance: 'none' });
  });

  test('has a landed cost only with an order, and an advance only with a period', () => {
    // "fuel" is not a record id, so nothing places the bill and the landed kind alone does not
    // keep the block.
    expect(detail({ budget: { line: 'fuel', landed: 'duty' } }).budget).toBeNull();
    expect(detail({ budget: { order: 'o1', landed: 'duty' } }).budget).toMatchObject({
      landed: 'duty',
      link: 'confirmed',
    });
    // A sequence of 0 becomes 1, and a sum sent as text is not read but counts as 0. The amount
    // due back was not sent and stays null, which differs from owing nothing.
    const statement = { seq: 0, spent_minor: '500' };
    expect(detail({}, { apa: { statement } }).apa).toBeNull();
    expect(detail({}, { apa: { period: { id: 'p' }, statement } }).apa?.statement).toMatchObject({
      seq: 1,
      spentMinor: 0,
      dueBackMinor: null,
    });
  });

  test('becomes a payment once it has an amount, a currency and an account', () => {
    const money = { amount: '12150', currency: 'USD', invoice_number: 'A-7' };
    const payee = { account_number: '001' };
    // 12150 hundredths are 121.50. An account number without an IBAN makes a SWIFT payment; once
    // an IBAN is there, the same bill becomes SEPA.
    expect(billPaymentDraft(detail({ money, payee }))).toMatchObject({
      type: 'swift',
      amount: 121.5,
      reference: 'A-7',
    });
    expect(billPaymentDraft(detail({ money, payee: { ...payee, iban: 'MT84' } }))).toMatchObject({
      type: 'sepa',
      beneficiaryIban: 'MT84',
    });
    // The service counts hundredths of a yen as well.
    const yen = { amount: '500000', currency: 'JPY' };
    // 500000 divided by 100 is 5000 yen. Treating the yen as having no hundredths would pay a
    // hundred times too much.
    expect(billPaymentDraft(detail({ money: yen, payee }))).toMatchObject({ amount: 5000, currency: 'JPY' });
    expect(billPaymentDraft(detail({ money }))).toBeNull();
    expect(billPaymentDraft(detail({ money: { currency: 'USD' }, payee }))).toBeNull();
  });

  test('becomes a reading whose VAT is the total, else the sum of the lines', () => {
    const money = { amount: '12100' };
    const lines = [
      { rate: '20', base: '5000', vat: '1000' },
      { rate: 22, base: '5000', vat: '1100' },
    ];
    // The lines give 1000 + 1100 = 2100, so 21.00 of VAT, and 121.00 less 21.00 leaves 100.00. Two
    // different rates cannot be told as one, hence null.
    expect(billAsReading(detail({ money, vat: { lines } }))).toMatchObject({
      vatAmount: 21,
      subtotal: 100,
      vatRate: null,
    });
    // A total of 0 was really sent and wins over the 11.00 of the remaining line, so zero must not
    // be taken for absent.
    expect(billAsReading(detail({ money, vat: { lines: lines.slice(1), total: '0' } }))).toMatchObject({
      vatAmount: 0,
      vatRate: 22,
    });
    // Without lines or a total the VAT is unknown, which must not read as zero.
    const untold = { vatAmount: null, subtotal: null, vatLines: [] };
    expect(billAsReading(detail({ money }))).toMatchObject(untold);
    // The VAT of a misread amount does not outlast it.
    const corrected = detail({ money: { amount: '1210' }, vat: { lines } }, { history: [{ action: 'edit' }] });
    expect(billAsReading(corrected)).toMatchObject(untold);
  });
});

test('a change answers only what was sent, and a pay order needs its idempotency key', () => {
  const body = { review: { ai: { checks: [] } } };
  // The checks are found under the body, since the top level has none, and an empty list still
  // counts as sent. Fields such as created were not sent and do not appear.
  expect(billMovedOf({ bill, state: 'approved', rev: '4', link_sent: 1, body })).toEqual({
    bill,
    state: 'approved',
    rev: 4,
    linkSent: true,
    checks: [],
  });
  // No object was sent, so it is built from the record id.
  expect(billPayOrderOf({ record_id: bill, idempotency_key: 'k' })).toMatchObject({ object: `qz:pay:${bill}` });
  expect(billPayOrderOf({ record_id: bill, idempotency_key: '' })).toBeNull();
});

describe('a refusal', () => {
  // For 2602 the service's own message wins, trimmed, unless it is blank; for 2604 the fixed
  // sentence stands whatever the message. Without a known code the status decides, and 418 has no
  // sentence beyond its number.
  test.each<[number | null, number, string | null, string]>([
    [2602, 409, '  ', 'This bill can’t do that now — look at it again'],
    [2602, 409, ' It is paid ', 'It is paid'],
    [2604, 409, 'stale', 'The bill changed after it was approved — approve it again'],
    [null, 503, 'upstream', `${SERVICE_NAME} had a problem — try again in a moment`],
    [2999, 418, null, `${SERVICE_NAME} answered 418`],
  ])('with code %j and status %j has its sentence', (code, status, message, sentence) => {
    expect(billCodeSentence(code, status, message)).toBe(sentence);
  });

  test('says when a new payee can be paid and which limit was passed', () => {
    const refusal = (code: number, json: JsonRecord) => ({ code, details: refusalDetailsOf(json, code) });
    const payableAt = '2026-12-21T17:22:00Z';
    expect(payeeWaitOf(refusal(2608, { payable_at: payableAt }))).toEqual({ payeeAddedAt: null, payableAt });
    // "soon" is not a time, so no wait is reported.
    expect(payeeWaitOf(refusal(2608, { error: { details: { payable_at: 'soon' } } }))).toBeNull();
    expect(qrLimitInSettings(refusal(2707, { settings: 'qr_limit' }))).toBe(true);
    // Malta is one hour ahead of UTC in December, so 17:22 becomes 18:22.
    expect(payableFromWords(payableAt, 'Europe/Malta')).toMatch(/^Payable from Mon 21 Dec 18:22 — /);
  });
});
