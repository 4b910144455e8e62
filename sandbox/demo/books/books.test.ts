/*
 * Checks the generated books as a whole, through `writeBooks` and `statementOf`, and the account
 * table they are built on.
 */
import { expect, test } from 'vitest';
import { hasIbanChecksum } from '#shared/iban';
import { statementOf, writeBooks } from '.';
import { ACCOUNTS, type DemoAccount } from './accounts';

test.each(['2026-01-01', '2026-06-15', '2028-02-29'])(
  'on %s no row is in the future and no account runs low',
  (today) => {
    for (const book of Object.values(writeBooks(today))) {
      for (const account of Object.values<DemoAccount>(ACCOUNTS[book.company])) {
        const { rows, balance } = statementOf(book, account);
        // A row without a balance counts as 0 and so fails too, as every reserve is above zero.
        expect(rows.filter(({ date, balanceAfter = 0 }) => date > today || balanceAfter < account.reserve)).toEqual([]);
        expect(rows.at(-1)?.balanceAfter).toBe(balance);
      }
    }
  },
);

test('a past month reads the same on a later day', () => {
  // Incoming rows are left out because owner funding depends on `today`: `fund` carries its spare
  // money on from the first month, and that month moves along with the day.
  const march = (today: string) =>
    writeBooks(today).aurelia.entries.filter(({ date, amount }) => date.startsWith('2026-03') && amount < 0);
  expect(march('2026-09-20')).toEqual(march('2026-06-15'));
});

test('every IBAN is sound, and no account number is part of another account', () => {
  const accounts = Object.values(ACCOUNTS).flatMap((own) => Object.values<DemoAccount>(own));
  for (const { number, iban } of accounts) {
    expect(hasIbanChecksum(iban)).toBe(true);
    // The one match is the account's own IBAN.
    expect(accounts.filter((other) => other.iban.includes(number))).toHaveLength(1);
  }
});
