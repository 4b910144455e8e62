/*
 * Drives the read-ahead on a test clock and checks it through the charts' shared facts, which are
 * raced against null so that figures not yet read show as undefined. Payments come from this
 * device and through the log, and the count must follow them.
 */
import { expect, test } from 'vitest';
import { sharedChartFacts } from '#core/company/overview/chart-facts';
import { upsertTransactions } from '#core/ledger/transactions';
import { HOUR_MS, SECOND_MS } from '#shared/days';
import { bankTransaction } from '#testing/fixtures/bank-records';
import { CONNECTION_UID, startWithLog } from '#testing/fixtures/log';
import { readAgain, readAhead } from './read-ahead';

test('what has changed, here or on another device, is read again before the person opens a tab', async () => {
  const { core, mcId, receive } = await startWithLog();
  const { clock } = core;
  /** The number of payments that the charts count, or nothing where a tab would wait for them. */
  const knownPayments = () =>
    Promise.race([sharedChartFacts(mcId), null]).then((facts) => facts?.spend.map(({ n }) => n));
  const pay = (id: string) => upsertTransactions(mcId, [bankTransaction({ id })]);

  pay('first');
  readAhead(mcId);
  await clock.advance(2 * SECOND_MS);
  expect(await knownPayments()).toEqual([1]);

  pay('second');
  const data = bankTransaction({ id: 'third' });
  receive('txn', 'qz:txn:3', { connection_uid: CONNECTION_UID, transfer_id: 'third', data });
  // Together with the two seconds before, this passes the least gap of ten seconds since the last
  // read, without which readAgain would do nothing.
  await clock.advance(10 * SECOND_MS);
  readAgain();
  await clock.advance(2 * SECOND_MS);
  expect(await knownPayments()).toEqual([3]);

  pay('while nobody is there');
  await clock.jump(HOUR_MS);
  readAgain();
  await clock.advance(2 * SECOND_MS);
  // An hour exceeds the ten minutes for which a person is followed, so nothing was read.
  expect(await knownPayments()).toBeUndefined();
  pay('before the person is back');
  readAgain({ isBack: true });
  await clock.advance(2 * SECOND_MS);
  expect(await knownPayments()).toEqual([5]);
});
