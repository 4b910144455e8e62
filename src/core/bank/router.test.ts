/*
 * Checks how the bank router picks a connector by a client's bank kind, and what it answers when
 * the kind is unknown or lacks an operation. Those tests start an offline core and add banks to
 * its store before they call the router. The two tables at the end need no core: they pin down
 * which errors count as a definite refusal and how holder details are read from differently named
 * fields.
 */
import { expect, test } from 'vitest';
import { startOfflineCore } from '#testing/core';
import { addBank, column } from '#testing/fixtures/store';
import { isDefiniteRejection, WebbankError } from './errors';
import { extractHolderIdentity } from './holder-identity';
import * as router from './router';

test('a bank that this version does not know can be described and nothing more', async () => {
  await startOfflineCore();
  const id = addBank();
  column('UPDATE managed_clients SET bank_kind = ? RETURNING id', 'monzo');
  expect(await router.getCapabilities(id)).toMatchObject({ label: 'Bank (monzo)', cards: false, paymentTypes: [] });
  expect(await router.connectorStatus(id)).toMatchObject({
    configured: false,
    detail: expect.stringContaining("can't be connected"),
  });
  // Describing the bank needs no connector, but reading accounts does, so it rejects and does not
  // answer with an empty list.
  await expect(router.getAccounts(id)).rejects.toMatchObject({
    status: 501,
    code: 'NOT_SUPPORTED',
    message: 'Bank (monzo) on this version of Tolvik (update the app) is not available for this bank.',
  });
});

test('each family of bank refuses the operations of the other', async () => {
  await startOfflineCore();
  const [portal, wise] = [addBank(), addBank('Aurora Wise', { bank_kind: 'wise' })];
  expect(await router.getCapabilities(portal)).toMatchObject({
    label: 'Tolvik portal',
    cardOps: true,
    paymentAuth: 'otp',
  });
  expect(await router.connectorStatus(portal)).toMatchObject({ configured: true, connected: false });
  await expect(router.useBankProfile(portal, '1')).rejects.toThrow('This account is not an API bank.');
  await expect(router.cancelWaitingPayment(portal, '1')).rejects.toMatchObject({ code: 'NOT_SUPPORTED' });
  await expect(router.blockCard(wise, 1)).rejects.toThrow('Card blocking is not available for this bank.');
});

// A 409, a 429, a 503 or a timeout leaves the outcome open. The last row shows that status 400 on
// a plain Error is not enough: the error must be a WebbankError.
test.each([
  [new WebbankError('', 404), true],
  [new WebbankError('', 0, 'PAYMENTS_DISABLED'), true],
  [new WebbankError('', 409), false],
  [new WebbankError('', 429), false],
  [new WebbankError('', 503), false],
  [new WebbankError('', 0, 'TIMEOUT'), false],
  [Object.assign(new Error(), { status: 400 }), false],
])('only a certain refusal counts as one (%#)', (error, isDefinite) => {
  expect(isDefiniteRejection(error)).toBe(isDefinite);
});

// The first row skips a blank legalName, matches BUSINESS_NAME despite its capitals, trims the
// value and turns the number into text.
test.each([
  [
    { legalName: ' ', BUSINESS_NAME: ' Aurora ', regNumber: 84512 },
    { companyName: 'Aurora', registrationNumber: '84512' },
  ],
  [
    { profileId: 7, address: { Street: 'Quay 1', country: 'MT', city: 'Valletta' } },
    { customerId: '7', address: 'Quay 1, Valletta, MT' },
  ],
  [{ legalAddress: { city: 'Nice' }, address: 'Quay 1' }, { address: 'Quay 1' }],
  ['not a record', {}],
])('finds the holder whatever the bank calls the fields (%#)', (profile, identity) => {
  expect(extractHolderIdentity(profile)).toEqual(identity);
});
