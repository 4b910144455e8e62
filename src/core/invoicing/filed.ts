/** Which issued invoices are documents, and which document each of them is. */
import { issuedInvoiceRef, resolveDocRef } from '#core/documents/consolidate/identity';
import { type DocumentRow, documentRow } from '#core/documents/rows';
import { scopeSql } from '#core/store/companies';
import { sql } from '#core/store/db';
import type { SalesInvoice } from '#shared/invoicing/records';
import { isOneOf } from '#shared/values';
import type { Company } from './kept';

/** Money of the charterer's, or of a client for whom a bill was paid: it is asked for, but it pays for no supply. */
const NO_SUPPLY = ['apa', 'apa_topup'];

/** Whether it stands, and sells something. */
export function isSale({ sent, state, source, lines }: SalesInvoice): boolean {
  if (!sent || state === 'canceled' || !lines?.length || isOneOf(source?.type, NO_SUPPLY)) return false;
  return source?.type !== 'bills' || lines.some((line) => line.tax_minor !== 0);
}

export type Filed = Pick<DocumentRow, 'id' | 'parsed_json' | 'source'>;

/** It may have been folded into another copy. */
export function filedAs({ primary }: Company, invoice: SalesInvoice): Filed | null {
  const scope = scopeSql(primary);
  const own = sql<Filed>(`
    SELECT id, parsed_json, source FROM parsed_invoices WHERE ${scope.sql} AND external_ref = ?
  `).get(...scope.args, issuedInvoiceRef(invoice.id));
  return own ?? documentRow(resolveDocRef(primary, issuedInvoiceRef(invoice.id)) ?? 0);
}
