/** A row of the document store as the pages and the other features see it. */
import type { LineItem, StoredReading } from '#core/ai/reading/record';
import { emptyParsed, emptyParty } from '#core/ai/reading/validate';
import { isOlderReading } from '#core/ai/reading/version';
import { type DocumentRow, documentRow, FISCAL_VERDICTS, readingOfRow } from '#core/documents/rows';
import { type JsonRecord, list, numberOrNull, oneOf, parseJson, record, text } from '#shared/values';

/** A line's VAT amount, exemption and category are only in the row's `parsed_json`. */
export type StoredLine = Pick<LineItem, 'description' | 'quantity' | 'unitPrice' | 'total' | 'vatRate'>;

/**
 * The spread in `filledReading` brings in whatever `parsed_json` holds, but lines are cut down to
 * the members of `StoredLine`. A feature that needs a line's exemption must therefore go to the
 * row.
 */
type FilledReading = Omit<StoredReading, 'lineItems'> & { lineItems: StoredLine[] };

/**
 * A flat join of the filled reading and the row's own columns. Columns that hold JSON are decoded
 * here, and null stays apart from an empty list.
 */
export interface StoredDocument extends FilledReading {
  id: number;
  managedClientId: number;
  filePath: string;
  fileName: string | null;
  mimeType: string | null;
  parsedAt: string | null;
  linkedTransferId: string | null;
  linkedTransferMc: number | null;
  linkedAt: string | null;
  linkedBy: string | null;
  source: string | null;
  externalRef: string | null;
  sourceImageUrl: string | null;
  downloadStatus: string | null;
  aiCheckStatus: string | null;
  aiConfidence: number | null;
  aiDiscrepancies: unknown[] | null;
  /** Whether it was read by an earlier version of the reader. */
  readingOlder: boolean;
  capabilityUrl: string | null;
  hostStatus: string | null;
  vatClaimable: number | null;
  vatClaimableEligible: number | null;
  vatClaimableCurrency: string | null;
  vatClaimStatus: string | null;
  vatClaimFlags: string[] | null;
  vatClaimReason: string | null;
  /**
   * Null where the column is null, which is not the same as false: 1 gives true and 0 gives false.
   */
  fiscalValid: boolean | null;
  fiscalVerdict: (typeof FISCAL_VERDICTS)[number] | null;
  fiscalChecks: unknown;
  fiscalConfidence: number | null;
  fiscalFlags: string[] | null;
}

/**
 * Builds the line anew, so an entry that is no object or lacks members still has the same five
 * keys.
 */
function storedLine(value: unknown): StoredLine {
  const line = record(value);
  return {
    description: text(line.description),
    quantity: numberOrNull(line.quantity),
    unitPrice: numberOrNull(line.unitPrice),
    total: numberOrNull(line.total),
    vatRate: numberOrNull(line.vatRate),
  };
}

/** Rows that were never read, and those of other channels, hold only some of a reading's members. */
function filledReading(stored: JsonRecord): FilledReading {
  // The order matters: the defaults come first and what is stored replaces them. Parties are
  // merged one level deeper, because a stored vendor with only a name would otherwise push out the
  // other keys of `emptyParty`. Lists are checked last, so callers can map over `vatLines` and
  // `lineItems` without a test for null.
  return {
    ...emptyParsed(),
    ...stored,
    vendor: { ...emptyParty(), ...record(stored.vendor) },
    buyer: { ...emptyParty(), ...record(stored.buyer) },
    vatLines: Array.isArray(stored.vatLines) ? stored.vatLines : [],
    lineItems: list(stored.lineItems).map(storedLine),
  };
}

/**
 * Narrows the column's free text to the values of `FISCAL_VERDICTS`; callers have to reckon with
 * null.
 */
export function storedVerdict(stored: string | null): StoredDocument['fiscalVerdict'] {
  return oneOf(stored, FISCAL_VERDICTS);
}

/**
 * Null means that no list could be read, while `[]` is a list that was stored empty. JSON of
 * another shape, such as an object, also gives null.
 */
export function storedList(json: string | null): unknown[] | null {
  const stored = parseJson(json);
  return Array.isArray(stored) ? stored : null;
}

/**
 * The reading is spread first so that the row wins: an `id` or `source` member inside the JSON
 * cannot replace the column of that name.
 */
function storedWith(reading: JsonRecord, row: DocumentRow): StoredDocument {
  return {
    ...filledReading(reading),
    id: row.id,
    managedClientId: row.managed_client_id,
    filePath: row.file_path,
    fileName: row.file_name,
    mimeType: row.mime_type,
    parsedAt: row.parsed_at,
    linkedTransferId: row.linked_transfer_id,
    linkedTransferMc: row.linked_transfer_mc,
    linkedAt: row.linked_at,
    linkedBy: row.linked_by,
    source: row.source,
    externalRef: row.external_ref,
    sourceImageUrl: row.source_image_url,
    downloadStatus: row.download_status,
    aiCheckStatus: row.ai_check_status,
    aiConfidence: row.ai_confidence,
    aiDiscrepancies: storedList(row.ai_discrepancies),
    readingOlder: isOlderReading(row.reader_version),
    capabilityUrl: row.capability_url,
    hostStatus: row.host_status,
    vatClaimable: row.vat_claimable,
    vatClaimableEligible: row.vat_claimable_eligible,
    vatClaimableCurrency: row.vat_claimable_currency,
    vatClaimStatus: row.vat_claim_status,
    vatClaimFlags: storedList(row.vat_claim_flags)?.map(String) ?? null,
    vatClaimReason: row.vat_claim_reason,
    fiscalValid: row.fiscal_valid === null ? null : row.fiscal_valid === 1,
    fiscalVerdict: storedVerdict(row.fiscal_verdict),
    fiscalChecks: parseJson(row.fiscal_checks),
    fiscalConfidence: row.fiscal_confidence,
    fiscalFlags: storedList(row.fiscal_flags)?.map(String) ?? null,
  };
}

/**
 * Takes the figures from `readingOfRow`, where `rowAsRead` goes straight to `parsed_json`; all
 * other members are the same in both.
 */
export function rowToStored(row: DocumentRow): StoredDocument {
  return storedWith(readingOfRow(row), row);
}

/** For matching with payments: without the figures that only a colleague’s entry tells. */
export function rowAsRead(row: DocumentRow): StoredDocument {
  return storedWith(record(parseJson(row.parsed_json)), row);
}

/**
 * Null when there is no row of this id, for instance after a deletion.
 */
export function getInvoice(invoiceId: number): StoredDocument | null {
  const row = documentRow(invoiceId);
  return row ? rowToStored(row) : null;
}
