/** The book of reading runs: what each read and what it cost. */

import { READER_VERSION } from '#core/ai/reading/version';
import { scopeSql } from '#core/store/companies';
import { sql } from '#core/store/db';
import { orElse } from '#core/store/guarded';
import { startOfMonth, utcDay } from '#shared/days';

/** The estimate until enough documents have been read to measure it. */
export const COST_PER_DOCUMENT_USD = 0.03;
const MEASURED_FROM = 10;

export interface ReadingRun {
  read: number;
  failed: number;
  input: number;
  output: number;
  usd: number;
}

interface RunTotals {
  read: number;
  usd: number;
}

/** Other readers book their runs under a version of their own, and so share the month's cap. */
export function bookRun(mcId: number, version: string, { read, failed, input, output, usd }: ReadingRun): void {
  sql(`
    INSERT INTO reread_runs (managed_client_id, reader_version, read, failed, input_tokens, output_tokens, usd)
    VALUES (?, ?, ?, ?, ?, ?, ?)
  `).run(mcId, version, read, failed, input, output, usd);
}

/** Over one company's runs or, without `mcId`, over those of all. */
function totals(mcId: number | undefined, condition = 'true', ...values: string[]): RunTotals {
  const none = { read: 0, usd: 0 };
  return orElse(none, () => {
    const scope = mcId === undefined ? { sql: 'true', args: [] } : scopeSql(mcId);
    const query = `SELECT total(read) AS read, total(usd) AS usd FROM reread_runs WHERE ${scope.sql} AND ${condition}`;
    return sql<RunTotals>(query).get(...scope.args, ...values) ?? none;
  });
}

function averageUsd({ read, usd }: RunTotals): number {
  return read >= MEASURED_FROM ? usd / read : COST_PER_DOCUMENT_USD;
}

/** What the current reader has cost a company so far. */
export function readerSpending(mcId: number): { spentUsd: number; perDocumentUsd: number; measured: boolean } {
  const runs = totals(mcId, 'reader_version = ?', READER_VERSION);
  return { spentUsd: runs.usd, perDocumentUsd: averageUsd(runs), measured: runs.read >= MEASURED_FROM };
}

export function perDocumentUsd(mcId: number): number {
  return readerSpending(mcId).perDocumentUsd;
}

/** Over every company and every reader. */
export function overallPerDocumentUsd(): number {
  return averageUsd(totals(undefined));
}

function thisMonth(): string {
  return startOfMonth(utcDay());
}

/** In the calendar month of UTC, by one company or by all. */
export function monthSpendUsd(mcId?: number): number {
  return totals(mcId, 'at >= ?', thisMonth()).usd;
}

/** The documents that arrived this month, and those that were read again in it. */
export function readThisMonth(): number {
  const query = "SELECT count(*) FROM parsed_invoices WHERE parsed_at >= ? AND file_path != ''";
  const arrived = orElse(0, () => sql<number>(query).pluck().get(thisMonth()) ?? 0);
  return arrived + totals(undefined, 'at >= ?', thisMonth()).read;
}
