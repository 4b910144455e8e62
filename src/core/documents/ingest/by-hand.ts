/** What a person types of a document that the reader refuses, or read wrongly. */
import { emptyParsed } from '#core/ai/reading/validate';
import { afterReading } from '#core/ai-jobs/reread/batch';
import { isIssuedPayslip } from '#core/ai-jobs/reread/documents';
import { background } from '#core/base/background';
import { sha256Hex } from '#core/base/hash';
import { readPaper } from '#core/documents/files';
import { documentRow } from '#core/documents/rows';
import { transaction } from '#core/store/db';
import type { JsonRecord } from '#shared/values';
import { figuresFrom, keepReading, readingWith } from './figures';
import { parseAndStore } from './index';
import { getInvoice, type StoredDocument } from './stored';
import { writeFigures } from './told-figures';

/** `given` are the figures, and with `opened` those that the form was opened with. */
export function setFigures(invoiceId: number, given: unknown, now: JsonRecord | null = null): StoredDocument | null {
  figuresFrom(given);
  const row = documentRow(invoiceId);
  if (!row) throw new Error('That document is not here any more.');
  if (row.source === 'network_invoice' || isIssuedPayslip(row)) {
    throw new Error('This document keeps the figures with which it was issued.');
  }
  transaction(() => writeFigures(row, given, now));
  background('[documents] after typed figures', () => afterReading(row.managed_client_id));
  return getInvoice(invoiceId);
}

/** Stores a file that was never read. One that is held already gets the figures. */
export async function storeWithFigures(mcId: number, path: string, given: unknown): Promise<StoredDocument | null> {
  const figures = figuresFrom(given);
  const bytes = await readPaper(path);
  keepReading(mcId, sha256Hex(bytes), readingWith(figures, emptyParsed()));
  // It finds the reading that was just kept, and so asks no model.
  const { id } = await parseAndStore(mcId, path);
  return setFigures(id, figures);
}
