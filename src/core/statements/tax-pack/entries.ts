/** The rows of a tax pack's lists, each with what is still wrong with it. */
import type { DocumentLinkDto } from '#core/documents/links/lists';
import { fiscalNotRead, type VatInvoiceVerdict, vatInvoiceVerdict } from '#core/documents/links/verdict';
import { normalizeCountryCode } from '#core/vat/law/countries';
import type { VatRow } from '#core/vat/summary/compute';
import { type CompanyTransaction, type ComplianceStatus, partyName } from '#shared/bank-records';
import { text } from '#shared/values';
import { directedAmount, hostedAddress } from '../vocabulary';
import type { IssueCode, MovementRow, RegisterEntry } from './records';

/**
 * A verdict without an entry here, such as "valid", raises no issue.
 */
const VERDICT_ISSUES: Partial<Record<VatInvoiceVerdict, IssueCode>> = {
  pending: 'fiscal_pending',
  invalid: 'fiscal_invalid',
  review: 'fiscal_review',
};

/**
 * This table also decides what lacksDocuments answers. A status added here puts its movements in
 * the list of missing documents and can bring a further country into the pack.
 */
const DOCUMENTATION_ISSUES: Partial<Record<ComplianceStatus, IssueCode>> = {
  missing: 'missing_document',
  partial: 'partial_document',
  unverified: 'unverified_document',
};

/** A bank movement of the period, placed in its country. */
export interface Movement {
  /**
   * Made of the bank and the transaction's id. A document finds its payment by it.
   */
  key: string;
  txn: CompanyTransaction;
  country: string;
  /** The country was read from the bank's text. */
  inferred: boolean;
  /**
   * Null when no compliance state is known for the movement, which then counts as no gap.
   */
  state: ComplianceStatus | null;
  links: readonly DocumentLinkDto[];
}

/** A document of the period, placed in its country. */
export interface PlacedDocument {
  row: VatRow;
  country: string;
  /** The country is that of its payment. */
  inferred: boolean;
  /** The country in whose VAT return it counts. A purchase under reverse charge is not declared where its supplier is. */
  filedIn: string;
  /** Undefined also when it lies outside the period. */
  payment: Movement | undefined;
}

/**
 * Lets the checks be written as `condition && 'code'`: false and undefined fall out, and the codes
 * keep the order of the arguments.
 */
function raised(...issues: (IssueCode | false | undefined)[]): IssueCode[] {
  return issues.flatMap((issue) => issue || []);
}

function isUnread({ fiscalChecks, fiscalFlags }: VatRow): boolean {
  return fiscalNotRead(fiscalChecks) || fiscalNotRead(fiscalFlags);
}

/**
 * An unread document is pending whatever its other fields hold, so the verdict is worked out only
 * for documents that were read.
 */
function verdictOf(row: VatRow): VatInvoiceVerdict {
  return isUnread(row) ? 'pending' : vatInvoiceVerdict({ ...row, supplierVatId: row.vendor.vatId });
}

/**
 * The codes come in a fixed order, with those about the file and the payment near the end.
 */
export function invoiceIssues(row: VatRow): IssueCode[] {
  const whereabouts = raised(
    !hostedAddress(row) && 'not_hosted',
    (row.bucket === 'unlinked' || !row.linkedTransferId) && 'unlinked',
  );
  // While the document is unread, its empty date or number says nothing about the paper, so only
  // the reading itself and the whereabouts are reported.
  if (isUnread(row)) return ['not_read', ...whereabouts];
  const verdict = verdictOf(row);
  // A supplier's missing VAT number matters only on a purchase whose verdict is not "valid":
  // customs' paper bears none and still passes. A proforma gets its own code in place of the
  // verdict's.
  return raised(
    !row.issueDate && 'no_date',
    !row.invoiceNumber && 'no_invoice_number',
    row.bucket === 'input' && !row.vendor.vatId && verdict !== 'valid' && 'no_supplier_vat_id',
    row.documentType === 'proforma' ? 'proforma_only' : VERDICT_ISSUES[verdict],
    ...whereabouts,
    row.vatAmount === null && row.vatLines.length === 0 && 'no_vat_breakdown',
  );
}

/**
 * The register follows `country`, the deduction follows `filedIn`. Where they differ, as for a
 * German supplier's reverse charge declared in Malta, `claimedIn` names the second; otherwise it
 * is null.
 */
export function registerEntry({ row, country, inferred, filedIn, payment }: PlacedDocument): RegisterEntry {
  // The company itself has issued its sales.
  const party = row.filed?.direction === 'sale' && row.buyer.name ? row.buyer : row.vendor;
  // The issues of the document itself come first, and the inferred country is added last. Without
  // a payment in the period, both transaction fields are null.
  return {
    invoiceId: row.id,
    bucket: row.bucket,
    issueDate: row.issueDate,
    vendorName: party.name,
    vendorCountry: normalizeCountryCode(party.countryCode),
    supplierVatId: party.vatId,
    invoiceNumber: row.invoiceNumber,
    documentType: row.documentType,
    currency: row.currency,
    subtotal: row.subtotal,
    vatAmount: row.vatAmount,
    vatRate: row.vatRate,
    total: row.total,
    scheme: row.vatScheme ?? null,
    fiscal: verdictOf(row),
    claimStatus: row.vatClaimStatus,
    claimable: row.vatClaimable,
    claimedIn: filedIn === country ? null : filedIn,
    capabilityUrl: hostedAddress(row),
    transferId: row.linkedTransferId,
    transactionDate: payment?.txn.date ?? null,
    transactionAmount: payment ? directedAmount(payment.txn) : null,
    issues: raised(...invoiceIssues(row), inferred && 'country_inferred'),
  };
}

/**
 * Both conditions are needed: a movement with no state, or with one that the table does not name,
 * is not listed as missing.
 */
export function lacksDocuments({ state }: Movement): boolean {
  return state !== null && state in DOCUMENTATION_ISSUES;
}

/**
 * A document's label falls back from its number to the vendor, the file name and at last its id,
 * so it is never empty. The `bank` key is present only when the transaction names its own bank.
 */
export function txnRow({ txn, country, inferred, state, links }: Movement): MovementRow {
  return {
    transferId: text(txn.id),
    date: txn.date,
    amount: directedAmount(txn),
    currency: txn.currency,
    direction: txn.direction,
    counterparty: partyName(txn) || null,
    narrative: txn.narrative,
    category: txn.category,
    country,
    compliance: state,
    docs: links.map(({ invoiceId, role, doc }) => ({
      label: doc.invoiceNumber || doc.vendorName || doc.fileName || `#${invoiceId}`,
      capabilityUrl: hostedAddress(doc),
      role,
    })),
    issues: raised(state !== null && DOCUMENTATION_ISSUES[state], inferred && 'country_inferred'),
    ...(txn.ownBankName && { bank: txn.ownBankName }),
  };
}
