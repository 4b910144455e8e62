/** A company's documents by their key in the log: the hash of the content. */

import { isSha } from '#core/base/hash';
import { resolveDocRef } from '#core/documents/consolidate/identity';
import { isWagesPaper } from '#core/documents/rights';
import { type DocumentRow, documentRow } from '#core/documents/rows';
import type { LogEntry } from '#core/network/entry';
import type { CompanyContext } from '#core/sharing/context';
import { docKeySql } from '#core/sharing/outbox/hooks/documents';
import { placeholders, sql } from '#core/store/db';
import { DOC_PREFIX, docQzid } from '#shared/doc-qzid';
import { text } from '#shared/values';
import type { EntryState } from '../../apply/result';

/** Null when the entry names no proper hash, or speaks of another document than its object. */
export function docKeyOfEntry({ blob, object }: Pick<LogEntry, 'blob' | 'object'>, state: EntryState): string | null {
  const own = object.replace(DOC_PREFIX, '').toLowerCase();
  const key = (text(state?.sha256) || blob || own).toLowerCase();
  return isSha(key) && (key === own || !isSha(own)) ? key : null;
}

/** Oldest first. Several banks of a company can each hold a copy. */
export function docRowsOf({ mcIds }: CompanyContext, key: string): DocumentRow[] {
  // The plus keeps the planner on the key's index rather than walking all of a bank's documents.
  return sql<DocumentRow>(
    `SELECT * FROM parsed_invoices p
     WHERE ${docKeySql()} = ? AND +managed_client_id IN (${placeholders(mcIds)}) ORDER BY id`,
  ).all(key, mcIds);
}

export function docRowOf(ctx: CompanyContext, key: string): DocumentRow | null {
  return docRowsOf(ctx, key)[0] ?? null;
}

/**
 * The document into which this device has folded the one with that key. A colleague may change the copy before hearing of the
 * other, and means the invoice.
 */
export function keeperOf({ primaryId }: CompanyContext, key: string): DocumentRow | null {
  const id = primaryId === null ? null : resolveDocRef(primaryId, docQzid(key));
  const keeper = id === null ? null : documentRow(id);
  return keeper && !isWagesPaper(keeper) ? keeper : null;
}

export function hasExternalRef(mcId: number, reference: string): boolean {
  const query = 'SELECT 1 FROM parsed_invoices WHERE managed_client_id = ? AND external_ref = ?';
  return sql(query).get(mcId, reference) !== undefined;
}
