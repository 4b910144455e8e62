/** As much of a document as a list shows or counts. Ten thousand whole ones are too much to hand to a page. */
import type { StoredReading } from '#core/ai/reading/record';
import { parseJson, record } from '#shared/values';
import { type StoredDocument, storedList, storedVerdict } from './ingest/stored';
import { type DocumentRow, FIGURE_COLUMNS, readingOfRow } from './rows';

/**
 * Cuts a document's row down to what a list needs. The column names here and the expression for
 * the checks are meant for one SELECT; BriefRow describes the row they give, and rowToBrief turns
 * it into a DocumentBrief. The row type is derived from this constant list, so a column removed
 * here becomes a type error wherever the mapping still reads it.
 */
export const BRIEF_COLUMNS = [
  'id',
  'managed_client_id',
  'parsed_at',
  'file_hash',
  'content_sha256',
  'capability_id',
  'capability_url',
  ...FIGURE_COLUMNS,
  'source',
  'download_status',
  'ai_check_status',
  'ai_discrepancies',
  'linked_transfer_id',
  'linked_transfer_mc',
  'vat_claimable',
  'vat_claim_status',
  'vat_claim_reason',
  'fiscal_verdict',
] as const;

/** The checks are long, and a list quotes them only where they ask for a review. */
export const BRIEF_CHECKS = "iif(fiscal_verdict = 'review', fiscal_checks, NULL) AS fiscal_checks";

/**
 * The checks are added by hand, because they come from an expression with an alias and are no
 * entry of the column list.
 */
export type BriefRow = Pick<DocumentRow, (typeof BRIEF_COLUMNS)[number] | 'fiscal_checks'>;

/**
 * Field types are picked from the full document, so a brief cannot drift from it in type.
 */
export interface DocumentBrief
  extends Pick<
    StoredDocument,
    | 'id'
    | 'managedClientId'
    | 'documentType'
    | 'invoiceNumber'
    | 'issueDate'
    | 'total'
    | 'currency'
    | 'vatAmount'
    | 'source'
    | 'downloadStatus'
    | 'aiCheckStatus'
    | 'aiDiscrepancies'
    | 'linkedTransferId'
    | 'linkedTransferMc'
    | 'vatClaimable'
    | 'vatClaimStatus'
    | 'vatClaimReason'
    | 'fiscalVerdict'
    | 'fiscalChecks'
  > {
  /**
   * Declared apart from the picked fields because the vendor is itself narrowed, to a name and a
   * country.
   */
  vendor: Pick<StoredDocument['vendor'], 'name' | 'countryCode'>;
}

/**
 * The figures are taken through readingOfRow, while states, links and verdicts come straight from
 * their columns.
 */
export function rowToBrief(row: BriefRow): DocumentBrief {
  const reading: Partial<StoredReading> = readingOfRow(row);
  // The defaults replace only what is undefined. A field that the reading holds as null stays
  // null.
  const {
    documentType = 'unknown',
    invoiceNumber = null,
    issueDate = null,
    total = null,
    currency = null,
    vatAmount = null,
  } = reading;
  // A reading may lack a vendor, and taking fields out of undefined would throw. Going through
  // record first lets both fields fall back to null.
  const { name = null, countryCode = null }: Partial<StoredReading['vendor']> = record(reading.vendor);
  return {
    id: row.id,
    managedClientId: row.managed_client_id,
    vendor: { name, countryCode },
    documentType,
    invoiceNumber,
    issueDate,
    total,
    currency,
    vatAmount,
    source: row.source,
    downloadStatus: row.download_status,
    aiCheckStatus: row.ai_check_status,
    aiDiscrepancies: storedList(row.ai_discrepancies),
    linkedTransferId: row.linked_transfer_id,
    linkedTransferMc: row.linked_transfer_mc,
    vatClaimable: row.vat_claimable,
    vatClaimStatus: row.vat_claim_status,
    vatClaimReason: row.vat_claim_reason,
    fiscalVerdict: storedVerdict(row.fiscal_verdict),
    fiscalChecks: parseJson(row.fiscal_checks),
  };
}
