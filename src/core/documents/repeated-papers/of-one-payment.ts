/** Papers that are matched to one payment. */
import { sql } from '#core/store/db';
import { toCents } from '#shared/money';
import { txnKey } from '#shared/txn-key';
import { isOneOf, numberOr } from '#shared/values';
import { type PaidSum, totalAsPaid } from '../as-paid';
import type { LinkRow } from '../rows';
import { AS_STORED, type Found, IS_READ, numberOf, PAPER_COLUMNS, type Paper, rankOf, standingFirst } from './paper';

type PaidPaper = Paper & PaidSum;

/**
 * Of the papers over one sum, as many count as the payment is large enough for, even if a discount was taken off. A further one that
 * has a number of its own may be another purchase, whose number was misread or which is matched to the wrong payment.
 */
function repeatedOfSum(papers: readonly PaidPaper[]): Found[] {
  const sorted = papers.toSorted(standingFirst);
  const [of] = sorted;
  if (!of) return [];
  const paidFor = Math.round(Math.abs(numberOr(of.paid, 0)) / Math.abs(numberOr(totalAsPaid(of), Infinity)));
  const isOther = (paper: Paper) => rankOf(paper) === rankOf(of) && !isOneOf(numberOf(paper), ['', numberOf(of)]);
  return sorted
    .slice(Math.max(1, paidFor))
    .map((paper) => [paper.id, { repetition: isOther(paper) ? 'alike' : 'sure', of }]);
}

/** Looks at all papers of the payments that these have. One of which a payment covers only a part is left out. */
export function repeatedOfPayments(ids: string): Found[] {
  const papers = sql<PaidPaper & Pick<LinkRow, 'managed_client_id' | 'transfer_id'>>(`
    SELECT ${PAPER_COLUMNS}, link.managed_client_id, link.transfer_id,
      txn.amount AS paid, txn.currency AS paid_in, txn.date AS paid_on
    FROM document_links AS link JOIN parsed_invoices AS doc ON doc.id = link.invoice_id
    LEFT JOIN bank_transactions AS txn USING (managed_client_id, transfer_id)
    WHERE link.status = 'active' AND doc.total IS NOT NULL AND ${IS_READ}
      AND (link.allocated_amount IS NULL OR link.allocated_amount = abs(txn.amount))
      AND link.role IN ('invoice', 'receipt', 'payment_proof', 'other')
      AND (link.managed_client_id, link.transfer_id) IN (
        SELECT managed_client_id, transfer_id FROM document_links
        WHERE status = 'active' AND invoice_id IN (SELECT value FROM json_each(?))
        GROUP BY managed_client_id, transfer_id
      )
    ${AS_STORED}
  `).all(ids);
  const ofOneSum = Map.groupBy(papers, ({ managed_client_id: mcId, transfer_id: transferId, total, currency }) =>
    [txnKey(mcId, transferId), toCents(Math.abs(total)), currency].join('|'),
  );
  return [...ofOneSum.values()].flatMap(repeatedOfSum);
}
