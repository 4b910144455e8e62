/*
 * Checks for two kinds of bank whether the holder on screen comes from the account's name or the
 * company's.
 */
import { expect, test } from 'vitest';
import { walletAccount } from '#testing/fixtures/bank-records';
import { panelHolderName } from './holder-name';
import { bankKinds, bankState } from './state';

test.each([
  ['tolvik', 'ACME YACHTS EUR', 'ACME YACHTS'],
  ['wise', 'EUR balance', 'Acme Yachting Ltd'],
])('at a %s bank, the account "%s" is held by %s', (kind, name, holder) => {
  bankKinds.set(7, kind);
  bankState.cachedAccounts = [{ ...walletAccount({ name }), bankMc: 7 }];
  // Counts only when no account name tells the holder.
  bankState.holderIdentity = { companyName: 'Acme Yachting Ltd' };
  expect(panelHolderName()).toBe(holder);
});
