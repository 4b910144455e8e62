/*
 * Pins down how three readers turn loosely shaped input into fixed readings: holder evidence, the
 * answer to a check, and an offer of companies. Each test hands a plain object to one reader and
 * compares what comes back, so the tests share no state and may run in any order.
 */
import { expect, test } from 'vitest';
import { normalizeEvidence } from './evidence';
import { parseIdentify } from './offer';
import { readCheck } from './verdict';

test('evidence keeps each valid IBAN once and names the first field that is wrong', () => {
  const portal = { bank_kind: 'tolvik', source: 'portal' };
  // The first two spellings are one IBAN once spaces and case are evened out. The third changes
  // the last digit, so its check digits no longer fit, and 7 is not text. Such entries drop out
  // without failing the whole evidence.
  const ibans = ['GB82 WEST 1234 5698 7654 32', 'gb82west12345698765432', 'GB82WEST12345698765433', 7];
  expect(normalizeEvidence({ ...portal, holder_name: ' ', ibans })).toMatchObject({
    evidence: { holder_name: null, ibans: ['GB82WEST12345698765432'] },
  });
  expect(normalizeEvidence({ ...portal, vat_number: 7 })).toEqual({ ok: false, error: 'vat_number is not text' });
  expect(normalizeEvidence({ ...portal, ibans: Array(51) })).toEqual({
    ok: false,
    error: 'ibans is a list of at most 50',
  });
});

test.each([
  [{ verdict: 'mismatch' }, { allow: false, kind: 'mismatch' }],
  [{ standing: 'forced' }, { allow: true, standing: 'forced' }],
  [
    { decision: 'refuse', reasons: ['other_company'] },
    { allow: false, kind: 'other_company' },
  ],
  [
    { decision: 'refuse', code: 2281 },
    { allow: false, kind: 'other_company' },
  ],
  [
    { decision: 'accept', code: 2999 },
    { allow: false, kind: 'review' },
  ],
  [
    { decision: 'accept', assurance: 'forced' },
    { allow: true, standing: 'forced' },
  ],
  [
    { decision: 'review', code: 2291 },
    { allow: false, kind: 'unchecked' },
  ],
  [
    { decision: 'review', standing: 'unverified' },
    { allow: true, standing: 'unverified' },
  ],
])('the check answer %j reads as %j', (data, reading) => {
  // The filler verdict gets a row without one past the reader's demand for a text verdict. A row's
  // own verdict replaces it, as the spread comes last.
  expect(readCheck({ verdict: 'other', ...data })).toMatchObject(reading);
});

test('an offer preselects a company only when the choice is plain', () => {
  const uid = (digit: number) => `0000000${digit}-0000-4000-8000-000000000000`;
  const company = (digit: number, more = {}) => ({
    uid: uid(digit),
    decision: 'accept',
    can_hold: true,
    connection_uid: `bc_${'a'.repeat(24)}`,
    ...more,
  });
  const offer = (...companies: object[]) =>
    parseIdentify({ status: 'found', companies, support: { email: 'help@tolvik.example' } });
  // One mark decides between two companies that can hold the bank, while two marks cancel each
  // other out. Without a mark, the sole company that can hold it is chosen.
  expect(offer(company(1), company(2, { preselect: true }))?.preselect).toBe(uid(2));
  expect(offer(company(1, { preselect: true }), company(2, { preselect: true }))?.preselect).toBeNull();
  expect(offer(company(1), company(2, { can_hold: false }))).toMatchObject({
    preselect: uid(1),
    cannotHold: [{ uid: uid(2) }],
  });
  expect(parseIdentify({ status: 'done' })).toBeNull();
});
