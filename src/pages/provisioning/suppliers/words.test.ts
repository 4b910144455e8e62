/*
 * Pins the exact wording of a supplier's lines against one fixture, varying only its terms.
 */
import { expect, test } from 'vitest';
import { deliveriesWords, lastOrderWords, type SupplierRow, supplierSub, termsWords } from './words';

/**
 * Holds just the fields these functions read, hence the cast. "service" stands before
 * "parts_house" so that supplierSub has to move the parts house to the front.
 */
const SUPPLIER = {
  types: ['service', 'parts_house'],
  language: 'fr',
  terms: 'on_account',
  payment_days: 30,
  deliveries: 3,
  on_time_bp: 6667,
  last_order: { number: null, on: '2026-06-12', est_minor: 120_000, currency: 'USD' },
} as unknown as SupplierRow;

test('a supplier is told in a line', () => {
  expect(supplierSub(SUPPLIER)).toBe('parts house · service · French · on account, 30 days');
  expect(termsWords(SUPPLIER)).toBe('On account, 30 days');
  expect(termsWords({ ...SUPPLIER, terms: 'proforma' })).toBe('Pro-forma');
  expect(termsWords({ ...SUPPLIER, terms: null })).toBe('—');
  expect(deliveriesWords(SUPPLIER)).toBe('3 deliveries · 67% on time');
  expect(lastOrderWords(SUPPLIER)).toEqual(['Not numbered yet', 'Fri 12 Jun · US$1,200']);
});
