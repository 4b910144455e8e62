/*
 * These tests run the gathering step against an offline core with fixture banks, and fix what a
 * statement may claim about money and time. Most feed a request to asBooked and look at its rows,
 * its balances and the day or hour up to which the bank data reach. Others go through
 * buildDocument, gatherExportData or the printed words. In the fixtures a negative amount is money
 * that came in. The clock is set in each test where "today" decides the result, because a period
 * counts as past by comparison with it.
 */
import { expect, test, vi } from 'vitest';
import { noteUnreadHistory } from '#core/ledger/history-state';
import { allStoredCompany } from '#core/ledger/transaction-lists';
import { saveWalletAccounts } from '#core/ledger/wallets';
import { markDisconnected } from '#core/store/companies/disconnected';
import { MINUTE_MS } from '#shared/days';
import { startOfflineCore } from '#testing/core';
import { walletAccount } from '#testing/fixtures/bank-records';
import { addPayment } from '#testing/fixtures/documents';
import { startPaying } from '#testing/fixtures/paying';
import { pay } from '#testing/fixtures/payments';
import { statementRequest, wordsOf } from '#testing/fixtures/statements';
import { addBank } from '#testing/fixtures/store';
import { fillMay, MAY } from '#testing/fixtures/tax-period';
import { balancesAsAt } from '../print/vocabulary';
import type { StatementRequest } from '../records';
import { renderStatementHtml } from '.';
import { asBooked, gatherExportData } from './gather';
import { buildDocument } from './steps';

test('no statement is signed for months that a bank has not given yet', async () => {
  await startOfflineCore();
  const [mcId, other] = [addBank(), addBank()];
  const request = { managedClientId: mcId, to: '2026-05-31' };
  const build = (from: string, asked: Partial<StatementRequest> = {}) =>
    buildDocument(statementRequest({ ...request, from, ...asked }));
  await expect(build('')).resolves.toBeDefined();
  // The unread stretch includes both of its ends: a period that starts on 10 May is refused, one
  // that starts on 11 May is built, and so is one that ends on 1 April, the day before the gap.
  noteUnreadHistory(mcId, { page: 3, lacks: { from: '2026-04-02', until: '2026-05-10' } });
  const refusal = 'broke off before all payments of this period were read';
  await expect(build('2026-05-10')).rejects.toThrow(refusal);
  await expect(build('2026-05-11')).resolves.toBeDefined();
  await expect(build('2026-01-01', { to: '2026-04-01' }), 'read whole before').resolves.toBeDefined();

  const ofCompany = { docType: 'company_statement', managedClientId: other } as const;
  // The request names the other bank, yet the gap of the first one stops it, since a company
  // statement covers both.
  await expect(build('2026-05-01', ofCompany)).rejects.toThrow(refusal);
  // Once disconnected, the bank can't fill its gap, and refusing would block the company's
  // statements for good.
  markDisconnected(mcId);
  await expect(build('2026-05-01', ofCompany), 'the bank may never come back').resolves.toBeDefined();
});

test('a purchase stays one when money came in under the same id at another bank of the company', async () => {
  await startOfflineCore();
  const mcId = addBank();
  fillMay(mcId);
  // The id is the same as that of a purchase in May, but the direction is the opposite. Ids are
  // unique within one bank only.
  addPayment(addBank('Aurora · Corvane'), 'paint', -500, { date: '2026-05-05', direction: 'in' });

  const transactions = allStoredCompany(mcId, { dateFrom: MAY.from, dateTo: MAY.to });
  // The rows of all banks are passed, though the document is a VAT report of one. That is the case
  // in which loadVat has to key the other bank's row by its bank.
  const request = statementRequest({ ...MAY, managedClientId: mcId, docType: 'vat', transactions });
  const { vat } = await gatherExportData(request);
  // The input tax of 700 would change if the incoming payment's direction replaced that of the
  // purchase with the same id.
  expect(vat?.summary).toMatchObject({ output: { totalTax: 7560 }, input: { totalTax: 700 } });
});

test('a card payment that Revolut books in the next month is in that month’s statement alone', async () => {
  await startOfflineCore({ now: '2026-06-01T10:00:00Z' });
  const mcId = addBank('Aurora Yachting', { bank_kind: 'revolut' });
  // The 900 is what the bank holds today: 1000 came in by the sale and 100 is taken by the fuel
  // payment that is added below.
  const account = walletAccount({ amount: 900 });
  saveWalletAccounts(mcId, [account]);
  addPayment(mcId, 'sale', -1000, { date: '2026-05-02' });
  // Gives the ids of the rows and the balances that the statement would show, so both can be
  // compared at once.
  const statementOf = (from: string, to: string) => {
    const transactions = allStoredCompany(mcId, { dateFrom: from, dateTo: to });
    const { number, name, currency } = account;
    const accounts = [{ number, name, currency, balance: account.amount }];
    const booked = asBooked(statementRequest({ managedClientId: mcId, from, to, transactions, accounts }));
    return [booked.transactions.map(({ id }) => id), booked.accounts?.map(({ balance }) => balance)];
  };
  const may = [['sale'], [1000]];
  // Made on 30 May and still on hold on 1 June. The May statement has to leave out the row and add
  // its 100 back to the 900, which gives 1000.
  addPayment(mcId, 'fuel', 100, { date: '2026-05-30', state: 'PENDING' });
  expect(statementOf(MAY.from, MAY.to)).toEqual(may);
  // The same id is stored again, now booked with a June date. May must read the same as before.
  addPayment(mcId, 'fuel', 100, { date: '2026-06-01', state: 'COMPLETED' });
  expect(statementOf(MAY.from, MAY.to)).toEqual(may);
  // June is not over on 1 June, so the balance is today's 900 and isn't worked back.
  expect(statementOf('2026-06-01', '2026-06-30')).toEqual([['fuel'], [900]]);
  // Nobody hears of so old a hold any more, and the balance has lacked its money ever since.
  addPayment(mcId, 'berth', 50, { date: '2026-03-20', state: 'PENDING' });
  // Going back from 900, the fuel's 100 is added and the sale's 1000 taken off, which leaves 0.
  // The 50 of the old hold is not added back, and its row is shown in March.
  expect(statementOf('2026-03-01', '2026-03-31')).toEqual([['berth'], [0]]);
  expect(statementOf(MAY.from, MAY.to)).toEqual(may);
});

test('a certificate tells how old its balances are, also of a bank that broke off', async () => {
  await startOfflineCore({ now: '2026-06-15T10:00:00Z' });
  const mcId = addBank();
  saveWalletAccounts(mcId, [walletAccount({ readAt: '2026-06-10T10:00:00.000Z' })]);
  noteUnreadHistory(mcId, { page: 2, lacks: { from: '', until: '2026-06-09' } });
  const request = statementRequest({ managedClientId: mcId, docType: 'account_certificate', ...MAY });
  // A certificate isn't a statement of a past period, so it gives the full time of the answer
  // rather than a day. It is told because the answer is from 10 June and today is the 15th.
  expect(asBooked(request).dataUntil).toBe('2026-06-10T10:00:00.000Z');
});

test('in Singapore a month’s statement isn’t whole before eight in the morning of the first', async () => {
  // Singapore is eight hours ahead of UTC, and the bank's day turns at midnight UTC, which is
  // 08:00 there.
  vi.stubEnv('TZ', 'Asia/Singapore');
  await startOfflineCore({ now: '2026-06-01T01:00:00Z' });
  const mcId = addBank();
  const answeredAt = (readAt: string) => {
    saveWalletAccounts(mcId, [walletAccount({ readAt })]);
    return asBooked(statementRequest({ managedClientId: mcId, ...MAY })).dataUntil;
  };
  // 07:59 in Singapore is 23:59 UTC on 31 May. More could still be booked on that day, so the
  // statement says that its data reach until then.
  expect(answeredAt('2026-06-01T07:59:00+08:00')).toBe('2026-05-31');
  // 08:01 is already 1 June in UTC, after the period's last day, so nothing has to be said.
  expect(answeredAt('2026-06-01T08:01:00+08:00')).toBeUndefined();
});

test('a bank that was left before a company statement’s period dates its own balances alone', async () => {
  await startOfflineCore({ now: '2026-06-15T10:00:00Z' });
  const [current, closed] = [addBank(), addBank('Sea Holly Ltd (2)', { bank_kind: 'revolut' })];
  saveWalletAccounts(current, [walletAccount({ readAt: '2026-06-14T10:00:00.000Z' })]);
  saveWalletAccounts(closed, [walletAccount({ readAt: '2026-04-20T10:00:00.000Z' })]);
  const balancesOf = (from: string, to: string) => {
    const asked = statementRequest({ managedClientId: current, docType: 'company_statement', from, to });
    return balancesAsAt(asBooked(asked));
  };
  // While both banks count as connected, the older answer of 20 April dates the whole statement.
  expect(balancesOf(MAY.from, MAY.to)).toBe('as at the end of 31 May 2026, from bank data up to 20 Apr 2026');
  markDisconnected(closed);
  const may = 'as at the end of 31 May 2026, Revolut Business’s from bank data up to 20 Apr 2026';
  // Now the bank has ended before May begins. Its old date is told beside its own name and no
  // longer casts doubt on the other bank's balances.
  expect(balancesOf(MAY.from, MAY.to)).toBe(may);
  const april = 'as at the end of 30 Apr 2026, from bank data up to 20 Apr 2026';
  // April had begun when the bank last answered, so it still belongs to that period and dates the
  // whole statement again.
  expect(balancesOf('2026-04-01', '2026-04-30')).toBe(april);
});

// In the second case the closed pocket has the number of the open EUR account, so only the
// currency tells them apart.
test.each([
  ['an account', '40067890 Charter', ['40067890', 'Charter']],
  ['a pocket that shares its number', '40012345 - USD', ['40012345', 'USD']],
])('%s that was closed after a period is in its statement, with what it held', async (_which, walletLabel, named) => {
  await startOfflineCore({ now: '2026-08-15T10:00:00Z' });
  const mcId = addBank();
  const open = walletAccount({ amount: 900 });
  const balancesOf = (to: string) => {
    const accounts = [{ number: open.number, name: open.name, currency: 'EUR', balance: 900 }];
    const asked = statementRequest({
      managedClientId: mcId,
      docType: 'company_statement',
      from: '2026-05-01',
      to,
      accounts,
    });
    return asBooked(asked).accounts?.map(({ number, name, balance }) => [number, name, balance]);
  };
  // Stores a payment in the USD account with the balance that the bank reported after it. That
  // reported balance is how a closed account's past can be known.
  const move = (id: string, date: string, amount: number, left: number) =>
    addPayment(mcId, id, amount, {
      date,
      walletLabel,
      currency: 'USD',
      balanceAfter: { amount: left, currency: 'USD' },
    });
  addPayment(mcId, 'first', 100, { date: '2026-05-01' });
  // 5000 comes in on 10 May, and 1000 goes out on 2 July. At the end of June the account therefore
  // held 5000.
  move('fee', '2026-05-10', -5000, 5000);
  move('paint', '2026-07-02', 1000, 4000);
  saveWalletAccounts(mcId, [open]);
  const main = ['40012345', 'Main', 900];
  // Its last known balance is 4000, not zero, so its absence from the bank's list doesn't prove
  // that it was closed.
  expect(balancesOf('2026-06-30'), 'it may go on under another name').toEqual([main]);

  move('closed', '2026-07-09', 4000, 0);
  // With the last 4000 gone on 9 July, it counts as closed, and June shows the 5000 that it held
  // then.
  expect(balancesOf('2026-06-30')).toEqual([main, [...named, 5000]]);
  // By the end of July it was empty, so there is nothing to list.
  expect(balancesOf('2026-07-31')).toEqual([main]);
  const [number = ''] = named;
  // The new name doesn't matter: number and currency match an account that the bank still lists.
  saveWalletAccounts(mcId, [open, walletAccount({ id: 2, number, name: 'Renamed', currency: 'USD', amount: 0 })]);
  expect(balancesOf('2026-06-30'), 'the bank still lists it').toEqual([main]);

  saveWalletAccounts(mcId, [open]);
  const byCard = { walletKind: 'card', walletLabel: 'Captain 4417', cardLast4: '4417', currency: 'USD' } as const;
  addPayment(mcId, 'card', 20, { date: '2026-07-05', ...byCard });
  // The balances reported around the card payment add up without it: 5000 less 1000 is 4000, and
  // less 4000 is 0. So the card's 20 came from elsewhere.
  expect(balancesOf('2026-06-30'), 'the card draws on another account').toEqual([main, [...named, 5000]]);
  // The first money arrived on 10 May, one day after this period ends.
  expect(balancesOf('2026-05-09'), 'opened later').toEqual([main]);
  // Stored again under its id, the last payment now takes 3980 from 4000 and still leaves 0. The
  // missing 20 is the card's payment.
  move('closed', '2026-07-09', 3980, 0);
  // The account is still listed, but its balance is null: an unsure amount is not printed.
  expect(balancesOf('2026-06-30'), 'the card drew on it').toEqual([main, [...named, null]]);
});

test('a paper names the hour of its bank data where money was paid since', async () => {
  const { core, id } = await startPaying();
  const asked = { managedClientId: id, from: '2026-06-01', to: '2026-06-15' };
  const papers = [
    ['bank', 'Balances are as at the issue date.'],
    ['account_certificate', 'Balances are as at the issue date.'],
    ['payment_confirmation', 'with the status shown as at the issue time.'],
  ] as const;
  // Each paper must have exactly one of two wordings, the plain one while the bank data are fresh
  // or the one with the hour. Both at once, or neither, fails.
  const expectPapers = async (areNew: boolean) => {
    for (const [docType, present] of papers) {
      const words = wordsOf(await renderStatementHtml(statementRequest({ ...asked, docType })));
      expect([words.includes(present), /from bank data up to 15 Jun 2026, 10:\d\d\./.test(words)]).toEqual([
        areNew,
        !areNew,
      ]);
    }
  };
  await expectPapers(true);
  // Time has to pass so that the payment comes after the bank's last answer.
  await core.clock.advance(10 * MINUTE_MS);
  expect(await pay(core, core, id)).toMatchObject({ status: 'executed' });
  await expectPapers(false);
  await core.clock.run(core.bridge.bankSyncHistory(id));
  // The movements have the payment, and the balances don't.
  await expectPapers(false);
  // Reading the balances after the payment is what lets the papers drop the hour again.
  await core.clock.run(core.bridge.bankAccounts(id));
  await expectPapers(true);
});
