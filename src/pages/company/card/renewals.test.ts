/*
 * Checks which papers become renewal rows, their order and their words, against the fixed day
 * 2026-06-15.
 */
import { expect, test } from 'vitest';
import { renewalRows, renewalStatus } from './renewals';

test('renewals come soonest first, each with its status', () => {
  const paper = (name: string, expiryDate: string | null, docType = 'flag_registry') => {
    return { name, docType, expiryDate, documentNumber: null, issueDate: null };
  };
  // 2026-08-14 is 60 days off and still warns; 2026-08-15 is 61 and reads 'Valid'. The photo is
  // left out, and the 'Far' of 2025 gives way to its later namesake.
  const papers = [
    paper('Deed', null, 'vat_tax'),
    paper('Photo', '2026-06-01', 'vessel_photo'),
    paper('Far', '2026-08-15'),
    paper('Near', '2026-08-14'),
    paper('Gone', '2026-06-14'),
    paper('Far', '2025-08-15'),
  ];
  const crew = [{ who: 'Sofia', name: 'ENG1', type: 'medical', number: null, issuedOn: null, expiresOn: '2026-06-16' }];
  const rows = renewalRows(papers, crew, '2026-06-15');
  expect(rows.map(({ name, type, daysLeft }) => [name, type, renewalStatus(daysLeft).text])).toEqual([
    ['Gone', 'Flag registry', 'Expired 1 day ago'],
    ['ENG1 · Sofia', 'Crew · Medical (ENG1)', 'Expires in 1 day'],
    ['Near', 'Flag registry', 'Expires in 60 days'],
    ['Far', 'Flag registry', 'Valid'],
    ['Deed', 'VAT / tax', 'No expiry on file'],
  ]);
});
