/** The documents of a Dext export. Each is stored at once, and its file is fetched afterwards. */
import type { StoredReading } from '#core/ai/reading/record';
import { resolveDocRef } from '#core/documents/consolidate/identity';
import { insertDocument } from '#core/documents/rows';
import { scopeIds } from '#core/store/companies';
import { isPresent } from '#shared/values';

/** The company's document of that receipt, under whichever of its banks it is held. */
export function heldReceipt(mcId: number, receiptId: string): number | null {
  const held = scopeIds(mcId).map((id) => resolveDocRef(id, receiptId));
  return held.find(isPresent) ?? null;
}

export function insertReceipt(mcId: number, receiptId: string, image: string, parsed: StoredReading): number {
  return insertDocument({
    managed_client_id: mcId,
    file_path: '',
    file_hash: `dext:${receiptId}`,
    parsed_json: JSON.stringify(parsed),
    vendor_name: parsed.vendor.name,
    invoice_number: parsed.invoiceNumber,
    issue_date: parsed.issueDate,
    due_date: parsed.dueDate,
    total: parsed.total,
    currency: parsed.currency,
    document_type: parsed.documentType,
    vat_amount: parsed.vatAmount,
    subtotal: parsed.subtotal,
    confidence: 1,
    vat_scheme: 'unknown',
    source: 'dext_csv',
    external_ref: receiptId,
    source_image_url: image,
    download_status: 'pending',
    download_attempts: 0,
  });
}
