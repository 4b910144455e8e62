/** What the assistant reads of a large ledger at two banks. */
import { blankAnswer } from '#core/ask/answer/record';
import { newChat, saveMessage } from '#core/ask/chats';
import { coverage, factsBlock } from '#core/ask/facts';
import { contextOf, readPromptly } from '#core/ask/records';
import { askChat } from '#core/ask/stored-answers';
import { aggregate } from '#core/ask/tools/ledger';
import { upsertTransactions } from '#core/ledger/transactions';
import { sql } from '#core/store/db';
import { range } from '#shared/collections';
import { addDays, localDay } from '#shared/days';
import { txnKey } from '#shared/txn-key';
import { runCore } from '#testing/core-run';
import { bankTransaction } from '#testing/fixtures/bank-records';
import { addBank } from '#testing/fixtures/store';
import { type Benchmark, measure, watchStalls } from './frame/measure';

const LINES_A_BANK = 50_000;
const LINES_A_DAY = 35;
const ANSWERS = 100;

function addFilledBank(): number {
  const mcId = addBank();
  const lines = range(LINES_A_BANK).map((id) => {
    const date = addDays(localDay(), -Math.floor(id / LINES_A_DAY));
    return bankTransaction({
      id,
      date,
      amount: id % 10 === 0 ? id + 1 : -(id % 700) - 0.5,
      partnerName: `Supplier ${id % 300}`,
    });
  });
  upsertTransactions(mcId, lines);
  return mcId;
}

function addChat(mcId: number): string {
  const chatId = newChat(mcId, 'A long chat');
  for (const index of range(ANSWERS)) {
    const keys = range(50).map((row) => txnKey(mcId, index * 400 + row));
    saveMessage(mcId, { ...blankAnswer(chatId, 'Which?', null), blocks: [{ type: 'txns', keys, more: 0 }] }, {}, 0);
  }
  return chatId;
}

export const run: Benchmark = async (folder) => {
  const core = await runCore(folder, { jobs: false });
  try {
    const mcId = addFilledBank();
    addFilledBank();
    const chatId = addChat(mcId);
    const scan = () => sql("SELECT data ->> 'partnerName' FROM bank_transactions").pluck().all();
    const floor = { name: 'reading one field of each line', value: await measure(scan, 3) };

    const longestStall = await watchStalls();
    const [context, covered] = [await contextOf(mcId), await coverage(mcId)];
    const reads = {
      'pairing own transfers': () => contextOf(mcId),
      'the facts': () => readPromptly(factsBlock(context, 'Aurora', localDay(), covered)),
      'an unfiltered aggregate': () => aggregate(context, { group_by: ['category'] }),
      'opening a chat of 100 answers': () => askChat(mcId, chatId),
    };
    const figures = [];
    for (const [name, read] of Object.entries(reads)) {
      figures.push({ name, value: await measure(read, 3), floor, target: { timesFloor: 5 } });
    }
    return [...figures, { name: 'the longest stall', value: await longestStall(), target: { atMost: 100 } }];
  } finally {
    await core.stop();
  }
};
