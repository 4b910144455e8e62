/*
 * Tests what API banks share: which period a sync reads, how rows are paged and narrowed, what is
 * answered when the bank fails, how requests are spaced and how failed answers become errors.
 * MemoryBank stands in for a real bank, and a test sets its accounts and rows, then reads
 * periodsRead to see what was asked of it. The clock is under the tests' control, so dates and
 * waits are exact.
 */
import { describe, expect, test } from 'vitest';
import type { BankTransaction, WalletAccount } from '#shared/bank-records';
import { now } from '#shared/clock';
import { DAY_MS } from '#shared/days';
import { parseJson } from '#shared/values';
import { startClock } from '#testing/clock';
import { startOfflineCore } from '#testing/core';
import { addBank } from '#testing/fixtures/store';
import { getStaleness } from '../read-cache';
import { apiError } from './http';
import { ApiConnector } from './index';
import { RequestChain } from './request-chain';
import { blankTxn } from './rows';

/**
 * Fills the abstract methods these tests do not need. A call to one rejects, so it shows up as a
 * failure.
 */
const unused = () => Promise.reject(new Error('The base never calls this.'));

/** A bank that answers from memory. */
class MemoryBank extends ApiConnector {
  readonly kind = 'wise';
  /**
   * A gap of 0 lets requests follow at once, without moving the clock.
   */
  protected readonly chain = new RequestChain(0, () => 'key');
  /**
   * Null means that the bank does not answer, while an empty array is a good answer with no
   * accounts.
   */
  accounts: WalletAccount[] | null = null;
  rows: BankTransaction[] = [];
  readonly periodsRead: string[] = [];

  capabilities = unused;
  status = unused;
  configure = unused;
  authorize = unused;
  forget = unused;
  isLoggedIn = unused;
  sessionInfo = unused;
  ping = unused;
  logout = unused;
  getProfile = unused;
  getFundingInstructions = unused;
  submitPayment = unused;
  tracePayment = unused;

  protected async fetchAccounts(): Promise<WalletAccount[]> {
    if (!this.accounts) throw new Error('No answer');
    return this.accounts;
  }

  /**
   * Notes the period but does not filter by it: the rows come back whatever dates were asked for.
   */
  protected async fetchTransactions(_mcId: number, from: string, to: string): Promise<BankTransaction[]> {
    this.periodsRead.push(`${from} to ${to}`);
    return this.rows;
  }
}

async function setUp() {
  const { clock } = await startOfflineCore({ now: '2025-03-10T10:00:00Z' });
  const bank = new MemoryBank();
  // Rows a and b share a date and c is a day later, which the expected order below relies on.
  const row = (id: string, fields: Partial<BankTransaction>) => ({ ...blankTxn(), id, date: '2025-03-01', ...fields });
  bank.rows = [
    row('a', { cardLast4: '1234' }),
    row('b', { accountName: 'BE68 EUR' }),
    row('c', { date: '2025-03-02', raw: { card: { id: 'k' } } }),
  ];
  return { bank, clock, id: addBank('Aurora Wise', { bank_kind: 'wise' }) };
}

describe('an API connector', () => {
  test('reads twelve whole months at first and 14 days again later, once however many ask, or from money still on its way', async () => {
    const { bank, id, clock } = await setUp();
    await expect(bank.getTransactionDetail(id, 'a')).rejects.toMatchObject({ code: 'NOT_FOUND' });
    // Both calls get the count of a single read. The list of periods proves it: three syncs so
    // far, two reads.
    expect(await Promise.all([bank.syncHistory(id), bank.syncHistory(id)])).toEqual([{ count: 3 }, { count: 3 }]);
    await bank.syncHistory(id);
    expect(bank.periodsRead).toEqual(['2024-03-01 to 2025-03-10', '2025-02-24 to 2025-03-10']);
    expect(await bank.getTransactionDetail(id, 'a')).toMatchObject({ cardLast4: '1234' });
    // Dated before the usual 14-day start of 2025-02-24, so only its PENDING state can pull the
    // start back. The paid row is a day older still and must not.
    const held = { ...blankTxn(), id: 'held', date: '2025-02-03', amount: -500, state: 'PENDING' };
    bank.rows = [held, { ...held, id: 'paid', date: '2025-02-02', state: 'COMPLETED' }];
    await bank.syncHistory(id);
    // The sync before this one first brings in the pending row, so it is this one that starts from
    // 2025-02-03.
    await bank.syncHistory(id);
    expect(bank.periodsRead.at(-1)).toBe('2025-02-03 to 2025-03-10');
    // Ninety days on it is 2025-06-08. The next sync still reaches back to the pending row; the
    // one after starts 14 days back, on 2025-05-25, though the bank still reports that row as
    // pending.
    await clock.jump(90 * DAY_MS);
    for (const since of ['2025-02-03', '2025-05-25']) {
      await bank.syncHistory(id);
      expect(bank.periodsRead.at(-1)).toBe(`${since} to 2025-06-08`);
    }
  });

  test('pages and narrows the live window, newest first', async () => {
    const { bank, id } = await setUp();
    const pages = await Promise.all([
      bank.getTransactions(id),
      bank.getTransactions(id, { limit: 0, page: 2 }),
      bank.getAccountTransactions(id, ' BE68 '),
      bank.getAccountTransactions(id, ''),
      bank.getCardTransactions(id, '1234'),
      bank.getCardTransactions(id, 'k'),
    ]);
    // A limit of 0 acts as 1, so page 2 of c, b, a is b. The account text is trimmed and may match
    // part of a name, but an empty one matches nothing. A card is found by its last four digits or
    // by the id in the raw row.
    expect(pages.map(({ transfers }) => transfers.map((row) => row.id).join(''))).toEqual([
      'cba',
      'b',
      'b',
      '',
      'a',
      'c',
    ]);
    // Ninety days, counting both ends.
    expect(bank.periodsRead[0]).toBe('2024-12-11 to 2025-03-10');
  });

  test('answers the last accounts, even none, when the bank does not', async () => {
    const { bank, id } = await setUp();
    // Nothing was read before, so there is nothing to fall back on and the error comes through.
    await expect(bank.getAccounts(id)).rejects.toThrow('No answer');
    bank.accounts = [];
    await bank.getAccounts(id);
    expect(getStaleness(id).lastError).toBeNull();
    bank.accounts = null;
    expect(await bank.getAccounts(id)).toEqual([]);
    expect(getStaleness(id).lastError).toBe('No answer');
  });
});

test('a request chain spaces each client’s tasks, also after a failure, and runs none of a dead client', async () => {
  const clock = startClock();
  const chain = new RequestChain(1000, () => 'key');
  const start = now();
  const startedAfter = async () => now() - start;
  // Client 3 is marked under the key in use, so its task must not run. Client 2 is marked under
  // another key, which must not stop it.
  chain.markDead(3, 'key', 'Revoked.');
  chain.markDead(2, 'an earlier key', 'Revoked.');
  const tasks = [
    chain.run(1, unused),
    chain.run(1, startedAfter),
    chain.run(2, startedAfter),
    chain.run(3, startedAfter),
  ];
  // Client 1's second task waits the full 1000 ms although the first failed. Client 2 starts at 0,
  // as the gap applies to each client apart.
  expect(await clock.run(Promise.allSettled(tasks))).toMatchObject([
    { status: 'rejected' },
    { value: 1000 },
    { value: 0 },
    { reason: { code: 'SESSION_DEAD', message: 'Revoked.' } },
  ]);
});

// The cases run from the most specific text to the least: a nested error, then a plain field with
// a blank one passed over, then the raw body, then the status alone. A numeric code comes out as a
// string.
test.each([
  ['{"errors":[{"code":"X1","message":"Bad IBAN"}]}', 'Wise: Bad IBAN', 'X1'],
  ['{"message":" ","error":"invalid_grant","code":9002}', 'Wise: invalid_grant', '9002'],
  ['Bad gateway', 'Wise: Bad gateway', undefined],
  ['', 'Wise: HTTP 422', undefined],
])('the failed answer %s becomes a bank error', (text, message, code) => {
  expect(apiError('Wise', { status: 422, text, json: parseJson(text) })).toMatchObject({ message, code, status: 422 });
});
