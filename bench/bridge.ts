/** What the wire format adds to the answers that pages ask for most: long lists and documents. */
import { randomBytes } from 'node:crypto';
import { decodeCoreMessage, encode } from '#bridge/wire';
import { range } from '#shared/collections';
import { type Benchmark, measure } from './frame/measure';

const cross = (value: unknown) => decodeCoreMessage(encode({ kind: 'answer', id: 1, value }));

export const run: Benchmark = async () => {
  const rows = range(10_000).map((index) => ({
    id: `transfer-${index}`,
    date: '2026-06-15',
    amount: index * 1.25,
    currency: 'EUR',
    narrative: `Berth and shore power, invoice ${index}`,
    card: null,
  }));
  const document = randomBytes(5_000_000);
  return [
    {
      name: '10,000 transactions',
      value: await measure(() => cross(rows)),
      floor: { name: 'JSON', value: await measure(() => JSON.parse(JSON.stringify(rows))) },
    },
    {
      name: 'a document of 5 MB',
      value: await measure(() => cross(document)),
      floor: { name: 'base64', value: await measure(() => Buffer.from(document.toString('base64'), 'base64')) },
    },
  ];
};
