/** Taking a batch must cost about as much as reading its rows, however long the queue is. */
import { queueEntry } from '#core/sharing/outbox';
import { takeBatch } from '#core/sharing/outbox/batch';
import { sql, transaction } from '#core/store/db';
import { runCore } from '#testing/core-run';
import { addBank, COMPANY_UID } from '#testing/fixtures/store';
import { type Benchmark, type Figure, measure } from './frame/measure';

const OTHER_COMPANY = '0b1f6a52-3c0e-4d5a-9a51-6f2f0c1d7e33';

async function figure(name: string, prefer: string): Promise<Figure> {
  const readRows = () => sql('SELECT * FROM entries_outbox LIMIT 200').all();
  return {
    name,
    value: await measure(() => takeBatch({ prefer })),
    floor: { name: 'reading 200 rows', value: await measure(readRows) },
    // Sorting the queue would cost hundreds of times the floor.
    target: { timesFloor: 25 },
  };
}

export const run: Benchmark = async (folder) => {
  const core = await runCore(folder, { jobs: false });
  try {
    const mcId = addBank();
    transaction(() => {
      for (let index = 0; index < 100_000; index++) {
        queueEntry({ mcId, object: `qz:txn:${index}`, type: 'txn', state: { index, narrative: 'HARBOUR SUPPLIES' } });
      }
    });
    return [
      await figure('a batch from 100,000, of the company on screen', COMPANY_UID),
      await figure('a batch from 100,000, of another company', OTHER_COMPANY),
    ];
  } finally {
    await core.stop();
  }
};
