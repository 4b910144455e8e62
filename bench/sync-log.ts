/** A new device reading a long log: verifying and applying transaction entries, beside the raw insert of as many rows. */
import { join } from 'node:path';
import { backgroundIdle } from '#core/base/background';
import { sql, transaction } from '#core/store/db';
import { setConnectionUid } from '#core/store/managed-clients';
import { deps, setEngineDeps } from '#core/sync/engine/deps';
import { pull } from '#core/sync/pull';
import { entryOf } from '#core/sync/transport';
import { hashHex } from '#sandbox/network/crypto';
import { chained, type EntryContent, entryId, GENESIS, sortedJson } from '#sandbox/network/log/format';
import { range } from '#shared/collections';
import { addDays } from '#shared/days';
import { isPresent, list } from '#shared/values';
import { runCore } from '#testing/core-run';
import { bankTransaction } from '#testing/fixtures/bank-records';
import { addBank, addLocalBank, COMPANY_UID } from '#testing/fixtures/store';
import { type Benchmark, type Figure, MEGABYTE } from './frame/measure';

const CONNECTION = `bc_${'1'.repeat(24)}`;
const PAGE = 500;
/**
 * The entries that timePull expects one pull to take: 40 pages of 500, or 20,000. The short log of
 * 10,000 therefore needs one pull and the long one of 100,000 needs five.
 */
const ENTRIES_PER_PULL = 40 * PAGE;

/**
 * The days come round again after 900 entries, while the amount keeps growing: entry 901 falls on
 * 2024-01-02 with an amount of -225.25.
 */
function rowOf(seq: number) {
  return bankTransaction({ id: `t-${seq}`, date: addDays('2024-01-01', seq % 900), amount: -seq / 4 });
}

/** Makes the log page by page, as JSON text, so that its memory is not counted as the reader's. */
function* pagesOf(count: number): Generator<string, undefined> {
  // Lives across the yields, so that the first entry of a page is chained to the last one of the
  // page before.
  let prev = GENESIS;
  // Pages are full ones, so the count has to be a multiple of PAGE. A count of 10,200 would make
  // 10,500 entries, and timePull would throw when it compares the rows stored.
  for (let first = 1; first <= count; first += PAGE) {
    const entries = range(PAGE).map((index) => {
      const seq = first + index;
      // Made into text once, because body_sha must be the hash of the very characters that travel
      // as the body.
      const body = sortedJson({
        transfer_id: `t-${seq}`,
        connection_uid: CONNECTION,
        bank_kind: 'tolvik',
        data: rowOf(seq),
      });
      const content: EntryContent = {
        entity: `qz:entity:${COMPANY_UID}`,
        object: `qz:txn:${hashHex(String(seq))}`,
        type: 'txn',
        op: 'upsert',
        rev: 1,
        body_sha: hashHex(body),
        blob: null,
        at: '2026-06-15T10:00:00Z',
        actor: `qz:person:${COMPANY_UID}`,
        device: `qz:device:${'c'.repeat(64)}`,
      };
      // The id is taken from the content alone, before the signature and the body join it.
      // Chaining comes last, as it needs the finished entry, its number and the hash before it.
      const entry = chained({ ...content, evt: entryId(content), sig: 's'.repeat(86), body }, seq, prev);
      prev = entry.hash;
      return entry;
    });
    yield JSON.stringify(entries);
  }
}

/**
 * Gives the reader's milliseconds alone. The service runs in this same process, so the time it
 * takes to make its pages is summed up in serviceMs and taken off at the end.
 */
async function timePull(count: number): Promise<number> {
  const pages = pagesOf(count);
  let serviceMs = 0;
  setEngineDeps({
    transport: {
      ...deps().transport,
      async registry() {
        // As a service that has none.
        return { status: 404, code: null, message: '', version: null, sha256: null, serverDevice: null };
      },
      async changes() {
        const start = performance.now();
        // A page is made at this call and not earlier. Once the generator has finished, its value
        // is undefined, and the empty list takes its place.
        const page = pages.next().value ?? '[]';
        // The service's clock stops here: parsing the page and checking its entries below is work
        // that a reader has to do, and stays in the figure.
        serviceMs += performance.now() - start;
        const entries = list(JSON.parse(page)).map(entryOf).filter(isPresent);
        // A page with entries promises more, even the last one. The end of the log shows as an
        // empty page, which says that there is no more.
        const changes = { entries, has_more: entries.length > 0, paused: null, denied: null, snapshot: false };
        return {
          status: 200,
          code: null,
          message: '',
          companies: { [COMPANY_UID]: changes },
          cursor: null,
          serverTime: null,
        };
      },
    },
  });
  const start = performance.now();
  for (const _each of range(Math.ceil(count / ENTRIES_PER_PULL))) await pull('benchmark');
  // What the pulls left to the background belongs to the cost of applying, and must be done before
  // the rows are counted.
  await backgroundIdle();
  const ms = performance.now() - start - serviceMs;
  const stored = sql<number>('SELECT count(*) FROM bank_transactions').pluck().get();
  // Entries that were dropped on the way would make the pull look fast, so a short count fails the
  // benchmark instead of giving a figure.
  if (stored !== count) throw new Error(`${stored} of ${count} transactions arrived.`);
  return ms;
}

/** The rows that the pull stored, written once more for another bank. */
function timeRawInsert(): number {
  const otherBank = addLocalBank();
  // Pages by rowid, which works while the pulled rows hold the numbers from 1 to count without a
  // gap: with 500 done, it reads rows 501 to 1,000.
  const read = sql<Record<string, unknown>>('SELECT * FROM bank_transactions WHERE rowid > ? ORDER BY rowid LIMIT ?');
  // Counted before the first insert. The copies go into the same table, and a count taken later
  // would have them copied too.
  const count = sql<number>('SELECT count(*) FROM bank_transactions').pluck().get() ?? 0;
  let ms = 0;
  for (let done = 0; done < count; done += PAGE) {
    // The values are bound by position, in the order of the table's columns. Replacing a key that
    // the row already has keeps its place in that order.
    const rows = read.all(done, PAGE).map((row) => Object.values({ ...row, managed_client_id: otherBank, qzid: null }));
    const insert = sql(`INSERT INTO bank_transactions VALUES (${rows[0]?.map(() => '?').join()})`);
    // Reading the page and preparing the insert are done by now, so the floor holds just the
    // inserts and the commit of their transaction.
    const start = performance.now();
    transaction(() => {
      for (const row of rows) insert.run(row);
    });
    ms += performance.now() - start;
  }
  return ms;
}

/**
 * Each count gets a folder and a core of its own, so the long log does not land on the rows of the
 * short one. The raw insert has to follow the pull, whose rows it copies.
 */
async function figureOf(folder: string, count: number): Promise<Figure> {
  const core = await runCore(join(folder, String(count)), { jobs: false });
  try {
    // The bank must carry the same connection uid that pagesOf writes into the bodies.
    setConnectionUid(addBank(), CONNECTION);
    const ms = await timePull(count);
    const name = `pulling and applying ${count.toLocaleString('en-GB')} entries`;
    return { name, value: ms, floor: { name: 'raw insert', value: timeRawInsert() } };
  } finally {
    await core.stop();
  }
}

export const run: Benchmark = async (folder) => {
  const short = await figureOf(folder, 10_000);
  const long = await figureOf(folder, 100_000);
  // The growth is judged against the short log: if 10,000 entries took 400 ms, the floor is 4,000
  // ms and 100,000 may take 6,000. The memory is the peak of the whole process over both runs;
  // maxRSS comes in kilobytes, hence the 1024.
  return [
    short,
    { ...long, target: { timesFloor: 15 } },
    {
      name: 'its growth from 10,000',
      value: long.value,
      floor: { name: 'ten times the short log', value: 10 * short.value },
      // Linear, with room for indexes that get deeper. Quadratic growth would be ten times the floor.
      target: { timesFloor: 1.5 },
    },
    {
      name: 'the most memory in use',
      value: (process.resourceUsage().maxRSS * 1024) / MEGABYTE,
      unit: 'MB',
      target: { atMost: 600 },
    },
  ];
};
