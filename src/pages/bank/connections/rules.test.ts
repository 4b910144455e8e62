/*
 * Checks the slug behind a made-up address and the list of bank kinds on offer.
 */
import { expect, test } from 'vitest';
import { localCompanyEmail, offeredBankKinds } from './rules';

test('a local company gets an address from its name', () => {
  // A run of other characters becomes one hyphen, so the space and “é” before “lan” give a single
  // one.
  expect(localCompanyEmail('m/y Élan II')).toBe('m-y-lan-ii@local.quendrill');
  expect(localCompanyEmail('***')).toMatch(/^tenant-\d+@local\.quendrill$/);
});

test('the kind that a connection has is always offered', () => {
  const kinds = (preset: string) => offeredBankKinds(preset, 'quendrill').map(({ value }) => value);
  expect(kinds('tolvik')).toEqual(['tolvik', 'revolut', 'wise']);
  expect(kinds('corvane')).toContain('corvane');
  expect(kinds('newbank')).toContain('newbank');
});
