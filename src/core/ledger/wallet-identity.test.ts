/*
 * Checks the pure rules that decide when two wallet entries are one account or card, and what
 * reference each gets. The inputs are plain objects, so no database or stored state is involved
 * and the tests can run in any order. Expected arrays follow input order, which the functions
 * keep.
 */
import { expect, test } from 'vitest';
import {
  accountAliases,
  bankOwnWalletId,
  keepStableNumbers,
  labelIsAccount,
  parseWalletRef,
  pickAccount,
  unlistedWalletId,
  type WalletEntry,
  walletRefs,
  withoutNetworkCopies,
} from './wallet-identity';

const LT = 'LT121000011101001000';
const GB = 'GB29NWBK60161331926819';
const account = (id: string, number: string, currency: string) => ({ id, number, currency });

test('accounts that share a number get references of their own, which read back', () => {
  const accounts = [
    account('u1', LT, 'USD'),
    account('e', LT, 'EUR'),
    account('u2', LT, 'USD'),
    account('x', GB, 'EUR'),
    account('g', GB, 'GBP'),
    account('p', '400123', 'USD'),
    account('q', '400123', 'CHF'),
  ];
  // The account in its IBAN's home currency keeps the plain form: EUR for LT, GBP for GB. 400123
  // is no IBAN, so the first currency by name, CHF, keeps it. The second USD account adds its id
  // because -USD is already taken.
  expect(walletRefs(accounts)).toEqual([
    `acct:${LT}-USD`,
    `acct:${LT}`,
    `acct:${LT}-USD-u2`,
    `acct:${GB}-EUR`,
    `acct:${GB}`,
    'acct:400123-USD',
    'acct:400123',
  ]);
  // A currency suffix is cut off only behind an IBAN, so 400123-USD comes back whole.
  expect(parseWalletRef(`acct:${LT}-USD-u2`, 'usd')).toEqual({ number: LT });
  expect(parseWalletRef('acct:400123-USD', 'USD')).toEqual({ number: '400123-USD' });
  expect(parseWalletRef('card:4417')).toBeNull();
});

test('an account keeps its IBAN through a read without details, unless another has taken it', () => {
  const stored = [account('7', LT, 'EUR')];
  const fallback = account('7', 'WISE-7', 'EUR');
  expect(keepStableNumbers([fallback, account('8', LT, 'USD')], stored)[0]?.number).toBe(LT);
  // Number and currency together make a clash: account 8 in USD leaves the IBAN free, in EUR it
  // holds it.
  expect(keepStableNumbers([fallback, account('8', LT, 'EUR')], stored)[0]?.number).toBe('WISE-7');
});

test('an account is picked by id, then in the wanted currency, then in any', () => {
  const aliases = accountAliases({
    id: 'b',
    number: 'WISE-2',
    raw: { details: [{ iban: 'lt12 1000 0111 0100 1000', note: 'hello', account_no: 5566 }] },
  });
  // The id b is shorter than four characters and the note has no IBAN shape, so neither becomes an
  // alias.
  expect(aliases).toEqual(['WISE-2', LT, '5566']);
  const accounts = [account('a', LT, 'EUR'), { ...account('b', 'WISE-2', 'USD'), aliases }];
  const picked = [
    { id: 'b', number: LT },
    { number: LT, currency: 'usd' },
    { number: LT, currency: 'CHF' },
    { currency: 'EUR' },
  ].map((wanted) => pickAccount(accounts, wanted)?.id);
  // For CHF nothing matches, so the first candidate wins, and a match by number comes before one
  // by alias. A currency alone picks nothing.
  expect(picked).toEqual(['b', 'b', 'a', undefined]);
});

// A currency inside a reference outranks the entry's own field, hence the second row. In the last,
// both sides have a key and none is shared, so equal digits do not count.
test.each<[WalletEntry, WalletEntry, boolean]>([
  [account('1', LT, 'EUR'), { id: `acct:${LT}`, currency: 'EUR' }, true],
  [account('1', LT, 'EUR'), { id: `acct:${LT}-USD`, currency: 'EUR' }, false],
  [account('1', '400123', 'EUR'), { id: 'wallet:400123 - EUR' }, true],
  [{ id: 'token-9', shortNumber: '**4417' }, { id: 'card:4417' }, true],
  [{ id: 'card:4417' }, { id: 'wallet:Captain * 4417' }, true],
  [{ id: 'token-9', shortNumber: '4417' }, { id: 'card:4417', uuid: 'token-8' }, false],
])('beside %o, the copy %o is dropped: %s', (own, copy, dropped) => {
  expect(withoutNetworkCopies([own, copy])).toEqual(dropped ? [own] : [own, copy]);
});

test('a wallet’s id shows whether its bank gave it, and a label to which account it belongs', () => {
  expect([
    bankOwnWalletId('wise', 'account', 12),
    bankOwnWalletId('wise', 'card', 'tok'),
    bankOwnWalletId('later', 'card', 'x'),
  ]).not.toContain(false);
  expect([
    bankOwnWalletId('revolut', 'account', '12'),
    bankOwnWalletId(null, 'card', 'tok'),
    bankOwnWalletId('later', 'account', 'acct:1'),
  ]).not.toContain(true);
  expect([`${LT} - EUR`, `${LT} - USD`].map((label) => labelIsAccount(label, account('1', LT, 'EUR')))).toEqual([
    true,
    false,
  ]);
  const used = new Set(['card:4417']);
  // 400123 has the six digits an account reference needs and 12 does not; card:4417 is already
  // used, so that label stays whole.
  expect([
    unlistedWalletId('400123 - EUR', false, null, used),
    unlistedWalletId('•• 4417', true, null, used),
    unlistedWalletId('12 Savings', false, null, used),
  ]).toEqual(['acct:400123', 'wallet:•• 4417', 'wallet:12 Savings']);
});
