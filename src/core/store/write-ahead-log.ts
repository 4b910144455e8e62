import { once } from 'node:events';
import { createRequire } from 'node:module';
import { Worker } from 'node:worker_threads';
import { background } from '#core/base/background';
import type { Connection } from './db';

/** Carried over any sooner, the pages of a long index would be written again and again. */
const LONG_LOG_PAGES = 8000;
/** From here on the writes carry the log over themselves, so that it cannot fill the disk. */
const LONGEST_LOG_PAGES = 250_000;

/** It tries to catch up with what is written meanwhile, for only then does the log begin anew. */
const THREAD = `
  const { library, path } = require('node:worker_threads').workerData;
  const database = new (require(library))(path, { fileMustExist: true });
  for (let round = 0, length = -1; round < 10; round++) {
    const [{ log, checkpointed }] = database.pragma('wal_checkpoint(PASSIVE)');
    if (log === length || checkpointed < log) break;
    length = log;
  }
  database.close();
`;

interface LogState {
  /** Its length in pages. */
  log: number;
  checkpointed: number;
}

/**
 * What is written stands in a log first, and is carried into the database later. After a long snapshot that takes half a
 * second, in which the write that did it would hold up the whole core. Call the answer after a write and after a snapshot: it
 * leaves a long log to a thread of its own.
 */
export function logCarrier(connection: Connection): () => void {
  connection.pragma(`wal_autocheckpoint = ${LONGEST_LOG_PAGES}`);
  const readState = connection.prepare<[], LogState>('PRAGMA wal_checkpoint(NOOP)');
  let isUnderWay = false;

  async function carry(length: number): Promise<void> {
    const workerData = { library: createRequire(import.meta.url).resolve('better-sqlite3'), path: connection.name };
    let limit = LONG_LOG_PAGES;
    // A write that came before the thread has begun would carry all of it. Should the thread never end, later ones must.
    connection.pragma(`wal_autocheckpoint = ${length + LONGEST_LOG_PAGES}`);
    try {
      await once(new Worker(THREAD, { eval: true, execArgv: [], workerData }), 'exit');
      limit = LONGEST_LOG_PAGES;
      isUnderWay = false;
    } finally {
      if (connection.open) connection.pragma(`wal_autocheckpoint = ${limit}`);
    }
  }

  return () => {
    if (isUnderWay || connection.inTransaction) return;
    const state = readState.get();
    if (!state || state.log - state.checkpointed < LONG_LOG_PAGES) return;
    isUnderWay = true;
    background('[db] carrying the log into the database', () => carry(state.log));
  };
}
