/** Reading the whole ledger without stopping the core. */
import type { Steps } from '#core/base/steps';
import { sql } from '#core/store/db';
import { isPresent } from '#shared/values';

export interface Condition {
  sql: string;
  args: (string | number)[];
}

const ROWS_PER_SLICE = 2000;

/**
 * Runs a query over the lines that meet the condition, a slice of the table at a time. Sorting or grouping them all in
 * one statement, or looking for a word that none holds, would stop the core until the last line was read.
 */
export function* inSlices<Row>(query: (lines: string) => string, where: Condition, take: (row: Row) => void): Steps {
  const statement = query(
    `(SELECT * FROM bank_transactions bt NOT INDEXED WHERE bt.rowid BETWEEN ? AND ? AND ${where.sql}) bt`,
  );
  const firstFrom = (rowid: number) =>
    sql<number | null>('SELECT min(rowid) FROM bank_transactions WHERE rowid >= ?').pluck().get(rowid);
  for (let first = firstFrom(0); isPresent(first); first = firstFrom(first + ROWS_PER_SLICE)) {
    for (const row of sql<Row>(statement).all(first, first + ROWS_PER_SLICE - 1, ...where.args)) take(row);
    yield;
  }
}
