/**
 * Papers that only repeat what another one of the same purchase says: an invoice and its till receipt on one payment, or one
 * slip that two people photographed. Each stays as it is, but the purchase's VAT is claimed once.
 */
import { sql } from '#core/store/db';
import { unique, uniqueBy } from '#shared/collections';
import { toCents } from '#shared/money';
import { txnKey } from '#shared/txn-key';
import { isPaidTogether, type PaidSum } from './as-paid';
import { normInvoiceNo, normTaxId, normVendor } from './consolidate/keys';
import type { DocumentRow, LinkRow } from './rows';

type Paper = Pick<
  DocumentRow,
  'id' | 'document_type' | 'invoice_number' | 'issue_date' | 'currency' | 'supplier_vat_id' | 'vendor_name'
> & { total: number };

type HeldPaper = Paper & PaidSum;

const PAPERS = `id, document_type, invoice_number, issue_date, currency, total, supplier_vat_id, vendor_name`;

/** What says most of a purchase comes first. Other papers, such as a delivery note, carry no VAT. */
const TELLING_TYPES: readonly (string | null)[] = ['invoice', 'receipt'];

function rankOf({ document_type: type }: Paper): number {
  const rank = TELLING_TYPES.indexOf(type);
  return rank < 0 ? TELLING_TYPES.length : rank;
}

/** Of two alike the earlier stands, but two with numbers of their own are two purchases. */
function allButBest(papers: readonly Paper[]): number[] {
  const sorted = papers.toSorted((one, other) => rankOf(one) - rankOf(other) || one.id - other.id);
  const best = sorted.filter((paper) => sorted[0] && rankOf(paper) === rankOf(sorted[0]));
  const numbered = uniqueBy(
    best.filter((paper) => normInvoiceNo(paper.invoice_number)),
    (paper) => normInvoiceNo(paper.invoice_number),
  );
  const kept = numbered.length > 0 ? numbered : best.slice(0, 1);
  return papers.filter((paper) => !kept.includes(paper)).map(({ id }) => id);
}

/** Papers over one sum repeat each other, unless the payment is large enough for all of them. */
function repeatedOn(held: readonly HeldPaper[]): number[] {
  const bySum = Map.groupBy(held, ({ total, currency }) => `${toCents(Math.abs(total))}|${currency}`);
  return [...bySum.values()].flatMap((papers) => (isPaidTogether(papers) ? [] : allButBest(papers)));
}

function paymentsWith(ids: string): HeldPaper[][] {
  const rows = sql<HeldPaper & Pick<LinkRow, 'managed_client_id' | 'transfer_id'>>(`
    SELECT doc.${PAPERS.replaceAll(', ', ', doc.')}, link.managed_client_id, link.transfer_id,
      txn.amount AS paid, txn.currency AS paid_in, txn.date AS paid_on
    FROM document_links AS link JOIN parsed_invoices AS doc ON doc.id = link.invoice_id
    LEFT JOIN bank_transactions AS txn USING (managed_client_id, transfer_id)
    WHERE link.status = 'active' AND link.allocated_amount IS NULL AND doc.total IS NOT NULL
      AND link.role IN ('invoice', 'receipt', 'payment_proof', 'other')
      AND (link.managed_client_id, link.transfer_id) IN (
        SELECT managed_client_id, transfer_id FROM document_links
        WHERE status = 'active' AND invoice_id IN (SELECT value FROM json_each(?))
        GROUP BY managed_client_id, transfer_id
      )
  `).all(ids);
  return [...Map.groupBy(rows, (row) => txnKey(row.managed_client_id, row.transfer_id)).values()];
}

/** Slips of one supplier, day and sum without a number. As many count as there are payments for them. */
function repeatedSlips(ids: string): number[] {
  const slips = sql<Paper & { payment: string | null }>(`
    SELECT ${PAPERS}, linked_transfer_mc || '/' || linked_transfer_id AS payment FROM parsed_invoices
    WHERE id IN (SELECT value FROM json_each(?)) AND document_type = 'receipt' AND coalesce(invoice_number, '') = ''
      AND total IS NOT NULL AND issue_date <> ''
    ORDER BY payment IS NULL, id
  `).all(ids);
  const alike = Map.groupBy(slips, (slip) => {
    const supplier = normTaxId(slip.supplier_vat_id) || normVendor(slip.vendor_name);
    return supplier && [supplier, slip.issue_date, toCents(slip.total), slip.currency].join('|');
  });
  alike.delete('');
  return [...alike.values()].flatMap((copies) => {
    const payments = unique(copies.flatMap(({ payment }) => payment ?? [])).length;
    return copies.slice(Math.max(1, payments)).map(({ id }) => id);
  });
}

/** Those among these documents whose VAT another one already stands for. */
export function repeatedPapers(invoiceIds: readonly number[]): Set<number> {
  const ids = JSON.stringify(invoiceIds);
  return new Set([...paymentsWith(ids).flatMap(repeatedOn), ...repeatedSlips(ids)]);
}
