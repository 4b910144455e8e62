/*
 * Runs `kinshipOf` over pairs of papers that differ in a few facts and checks which kinship, if
 * any, it finds. Each row patches one shared invoice, so whatever a row does not mention is equal
 * on both sides.
 */
import { expect, test } from 'vitest';
import { type InvoiceFacts, type Kinship, kinshipOf } from './kinship';

const INVOICE: InvoiceFacts = {
  document_type: 'invoice',
  invoice_number: '2026-0746',
  issue_date: '2026-06-08',
  total: 1180,
  currency: 'EUR',
  vendor_name: 'Kalkara Marine Supplies Ltd',
  supplier_vat_id: null,
};
/**
 * Date, sum and supplier still come from `INVOICE`, so two slips can differ only in their numbers.
 */
const SLIP = { document_type: 'receipt', invoice_number: '0917' };

// `other` changes the second paper and `one` the first. Where a row keeps day and sum, a misread
// number still gives `alike`; rows that change the total reach the rules about numbers. "T3-0917"
// contains the four digits of "0917" and may be the same slip, while "0918" does not and is
// another ticket.
test.each<[what: string, is: Kinship | null, other: Partial<InvoiceFacts>, one?: Partial<InvoiceFacts>]>([
  ['its scan', 'one', { invoice_number: 'No. 2026/0746', vendor_name: 'KALKARA MARINE SUPPLIES' }],
  [
    'its scan with the tax number for abroad',
    'one',
    { supplier_vat_id: 'MT21840608' },
    { supplier_vat_id: '21840608' },
  ],
  ['its scan with a misread digit', 'alike', { invoice_number: '2026-0749' }],
  ['its scan without the number', 'alike', { invoice_number: null }],
  ['its scan under the trading name', 'alike', { vendor_name: 'Sultana' }],
  ['its till slip', 'alike', SLIP],
  ['its correction', 'corrected', { invoice_number: '2026-0746-R', total: 900 }],
  ['its second revision', 'corrected', { invoice_number: '2026-0746 Rev. 2', total: 900 }],
  ['its number with a letter', 'numbered', { invoice_number: '2026-0746 A', issue_date: '2026-06-20' }],
  ['its number with a digit', 'numbered', { invoice_number: '2026-0746/2', total: 900 }],
  ['the eleventh invoice of the year', null, { invoice_number: '2026-11', total: 900 }, { invoice_number: '2026-1' }],
  ['the first invoice of the year', null, { invoice_number: '2026-1', total: 900 }, { invoice_number: '2026' }],
  ['its reminder', 'numbered', { issue_date: '2026-07-08', total: 1200 }],
  ['its pro forma', 'ahead', { document_type: 'proforma', invoice_number: 'PF-7', issue_date: '2026-06-01' }],
  ['its credit note', null, { document_type: 'credit_note' }],
  ['another of that day', null, { invoice_number: '2026-0747', total: 640 }],
  [
    'another firm’s of a number as short',
    null,
    { invoice_number: '17', vendor_name: 'Sultana' },
    { invoice_number: '17' },
  ],
  ['another firm’s of that day and sum', null, { invoice_number: '88/1/1', vendor_name: 'Sultana' }],
  [
    'another firm’s of its number',
    null,
    { vendor_name: 'Sultana', supplier_vat_id: 'HR98765432109' },
    { supplier_vat_id: 'MT21840608' },
  ],
  ['another photograph, which shows the till', 'alike', { ...SLIP, invoice_number: 'T3-0917' }, SLIP],
  ['the next ticket', null, { ...SLIP, invoice_number: '0918' }, SLIP],
])('beside a paper, %s is %j', (_what, is, other, one = {}) => {
  const [first, second] = [one, other].map((facts) => ({ ...INVOICE, ...facts })) as [InvoiceFacts, InvoiceFacts];
  // Callers may pass the papers in either order, so both must give the same answer. The pro forma
  // and the slips test this most, since one rule depends on which paper came first and the other
  // on which number is longer.
  expect([kinshipOf(first, second), kinshipOf(second, first)]).toEqual([is, is]);
});
