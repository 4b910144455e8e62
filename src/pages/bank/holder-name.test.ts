import { expect, test } from 'vitest';
import { walletAccount } from '#testing/ledger';
import { deriveAccountHolder, panelHolderName } from './holder-name';
import { bankKinds, bankState } from './state';

test.each([
  [['ACME YACHTS LTD EUR', 'ACME YACHTS LTD USD MAIN'], 'ACME YACHTS LTD'],
  [['Acme Yachts, (EUR) current', ' '], 'Acme Yachts'],
  [['ACME YACHTS LTD SEPA', 'ACME YACHTS LTD SWIFT'], 'ACME YACHTS LTD'],
  [['Operating', 'Open account'], null],
  [['Main'], null],
  [['Operating EUR'], null],
  [['40012345 - EUR'], null],
  [[], null],
])('accounts named %j are held by %s', (names, holder) => {
  expect(deriveAccountHolder(names)).toBe(holder);
});

test.each([
  ['tolvik', 'ACME YACHTS EUR', 'ACME YACHTS'],
  ['wise', 'EUR balance', 'Acme Yachting Ltd'],
])('at a %s bank, the account "%s" is held by %s', (kind, name, holder) => {
  bankKinds.set(7, kind);
  bankState.cachedAccounts = [{ ...walletAccount({ name }), bankMc: 7 }];
  bankState.holderIdentity = { companyName: 'Acme Yachting Ltd' };
  expect(panelHolderName()).toBe(holder);
});
