/** A whole file for the import window to show. */

import { readFile, stat } from 'node:fs/promises';
import { mimeFor } from '#core/documents/files';
import { shownDocument } from '#core/documents/rights';
import { documentRow } from '#core/documents/rows';
import { scopeIds } from '#core/store/companies';
import type { ImportFilePreview } from '#shared/import/sessions';
import { joinPresent } from '#shared/text';
import { plainAmount } from '#shared/written-money';
import { sessionRow } from '../sessions/session';

const LARGEST_PREVIEW = 20 * 1024 * 1024;

/** Null for a file that is not there, or is too large to hand over. */
export async function filePreview(path: string | null, mime: string | null): Promise<ImportFilePreview | null> {
  if (!path) return null;
  try {
    if ((await stat(path)).size > LARGEST_PREVIEW) return null;
    return { mime: mime || mimeFor(path), base64: await readFile(path, 'base64') };
  } catch {
    return null;
  }
}

/** A document of the session's company that the person may see; null for any other. */
export async function heldDocPreview(
  sessionId: string,
  documentId: number,
): Promise<(ImportFilePreview & { label: string }) | null> {
  const company = scopeIds(sessionRow(sessionId).managed_client_id);
  const document = documentRow(shownDocument(documentId));
  if (!document || !company.includes(document.managed_client_id)) return null;
  const preview = await filePreview(document.file_path, document.mime_type);
  if (!preview) return null;
  const { vendor_name, invoice_number, issue_date, total, currency } = document;
  const amount = total !== null && plainAmount(total, currency);
  return { ...preview, label: joinPresent([vendor_name, invoice_number, issue_date, amount]) };
}
