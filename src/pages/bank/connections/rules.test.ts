import { expect, test } from 'vitest';
import { PARTNER_PORTAL_URL } from '#shared/addresses';
import { bankChange, localCompanyEmail, offeredBankKinds } from './rules';

test('a local company gets an address from its name', () => {
  expect(localCompanyEmail('m/y Élan II')).toBe('m-y-lan-ii@local.quendrill');
  expect(localCompanyEmail('***')).toMatch(/^tenant-\d+@local\.quendrill$/);
});

test('only a change to a portal sends an address', () => {
  expect(bankChange('wise', 'corvane')).toEqual({ bank_kind: 'corvane', bank_url: PARTNER_PORTAL_URL });
  expect(bankChange('tolvik', 'wise')).toEqual({ bank_kind: 'wise' });
  expect(bankChange('corvane', 'corvane')).toEqual({ bank_kind: 'corvane' });
});

test('the kind that a connection has is always offered', () => {
  const kinds = (preset: string) => offeredBankKinds(preset, 'quendrill').map(({ value }) => value);
  expect(kinds('tolvik')).toEqual(['tolvik', 'revolut', 'wise']);
  expect(kinds('corvane')).toContain('corvane');
  expect(kinds('newbank')).toContain('newbank');
});
