/** Which lines of a large ledger are in the cash book. */
import { randomUUID } from 'node:crypto';
import { cachedMoves, keepBook, keepMoves } from '#core/cash/book/client/kept';
import { cashLinkedLines } from '#core/cash/book/linked-lines';
import { parseBook, parseMove } from '#core/cash/book/records';
import { txnQzidOf } from '#core/ledger/bank-ids';
import { upsertTransactions } from '#core/ledger/transactions';
import { sql } from '#core/store/db';
import { nowIso } from '#shared/clock';
import { range } from '#shared/collections';
import { runCore } from '#testing/core-run';
import { bankTransaction } from '#testing/fixtures/bank-records';
import { addBank, COMPANY_UID } from '#testing/fixtures/store';
import { type Benchmark, measure } from './frame/measure';

const LINES = 100_000;
const BOOKED = 500;
const BOX = 'safe';

export const run: Benchmark = async (folder) => {
  const core = await runCore(folder, { jobs: false });
  try {
    const mcId = addBank('Sea Holly Ltd', { bank_kind: 'wise' });
    sql('UPDATE managed_clients SET connection_uid = ?').run(randomUUID());
    upsertTransactions(
      mcId,
      range(LINES).map((id) => bankTransaction({ id: `t${id}` })),
    );
    const book = parseBook({ boxes: [{ id: BOX }] });
    if (book) keepBook(COMPANY_UID, { book, fetchedAt: nowIso() });
    const moves = range(BOOKED).flatMap((id) => {
      const txn = txnQzidOf(mcId, `t${(id * LINES) / BOOKED}`);
      return parseMove({ id, kind: 'top_up', amount_minor: 100, txn }) ?? [];
    });
    keepMoves(COMPANY_UID, BOX, moves);
    if (Object.keys(cashLinkedLines(mcId)).length !== BOOKED) throw new Error('The booked lines were not found.');
    return [
      {
        name: '500 booked lines among 100,000',
        value: await measure(() => cashLinkedLines(mcId)),
        floor: { name: 'parsing the kept moves', value: await measure(() => cachedMoves(COMPANY_UID, BOX)) },
        target: { atMost: 20 },
      },
    ];
  } finally {
    await core.stop();
  }
};
