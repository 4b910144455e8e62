/*
 * Takes one mismatch refusal, varies it by spreading, and checks the title, body, steps and
 * support details made from it. The cases pin what happens when a holder's name or number is
 * absent, when a reason code has no words, and when the legal name repeats the short one.
 */
import { expect, test } from 'vitest';
import { SERVICE_NAME } from './addresses';
import { type BankRefusal, refusalBody, refusalDetails, refusalSteps, refusalTitle } from './bank-refusal-words';

const mismatch: BankRefusal = {
  kind: 'mismatch',
  reasons: ['name', 'registration'],
  bankName: 'Wise',
  bankKind: 'wise',
  holder: { name: 'Borea Ltd', registrationNumber: 'C 2' },
  company: { name: 'Aurelia', legalName: 'Aurelia Ltd', registrationNumber: 'C 1' },
  companyUid: null,
  supportEmail: 'help@tolvik.example',
  at: '2026-10-19T09:00:00Z',
};

test('a mismatch names both holders and the most telling reason', () => {
  expect(refusalTitle(mismatch)).toBe(
    `This bank account belongs to Borea Ltd, not Aurelia — it can’t be added to Aurelia on ${SERVICE_NAME}`,
  );
  // Both reasons are present, yet the registration sentence is followed at once by the closing
  // one: the order of the mismatch lines decides, and one sentence is enough.
  expect(refusalBody(mismatch)).toContain(
    `is Borea Ltd · registration C 2. Aurelia on ${SERVICE_NAME} is Aurelia Ltd · registration C 1. The registration number is not the company’s. Tolvik only`,
  );
  expect(refusalSteps(mismatch)).toHaveLength(3);
});

test('what the bank did not give is left out', () => {
  // A name of one blank is trimmed to nothing, so it counts as no name.
  const numberOnly = { ...mismatch, holder: { name: ' ', registrationNumber: 'C 2' } };
  expect(refusalTitle(numberOnly)).toMatch(/^This bank account can’t be added/);
  expect(refusalBody(numberOnly)).toMatch(/^The bank says its holder is registration C 2\. /);
  // With neither name nor number the whole sentence about the holder goes.
  expect(refusalBody({ ...mismatch, holder: { name: null, registrationNumber: null } })).toMatch(/^Aurelia on /);
});

test('a review gives the reasons that have words, and no steps', () => {
  // The code unheard_of has no phrase and is dropped, so no raw code reaches the reader.
  const review: BankRefusal = { ...mismatch, kind: 'review', reasons: ['no_evidence', 'unheard_of'] };
  expect(refusalBody(review)).toContain(
    'added. That is because the bank gave nothing to compare. Tolvik has been told',
  );
  expect(refusalBody({ ...review, reasons: [] })).toContain('added. Tolvik has been told');
  expect(refusalSteps(review)).toEqual([]);
});

test('the details for support are six lines that repeat nothing', () => {
  const company = { name: 'Aurelia', legalName: 'Aurelia', registrationNumber: null };
  expect(refusalDetails({ ...mismatch, company }).split('\n')).toEqual([
    'Bank: Wise (wise)',
    'Holder as the bank gave it: Borea Ltd · registration C 2',
    'Company: Aurelia',
    'Company UID: —',
    'Result: mismatch (name, registration)',
    'Time: 2026-10-19T09:00:00Z',
  ]);
});
