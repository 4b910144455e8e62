/** Papers that are matched to one payment. */
import { sql } from '#core/store/db';
import { monthOf } from '#shared/days';
import { toCents } from '#shared/money';
import { txnKey } from '#shared/txn-key';
import { isOneOf, numberOr } from '#shared/values';
import { type PaidSum, totalAsPaid } from '../as-paid';
import type { LinkRow } from '../rows';
import { AS_STORED, type Found, IS_READ, newestFirst, numberOf, PAPER_COLUMNS, type Paper, rankOf } from './paper';

type HeldPaper = Paper & PaidSum;

/** Comes after each month. */
const UNDATED = '9999-99';

/** Within a month the correction stands. Of a later month the first does, whose VAT may have been claimed by then. */
function standingFirst(one: Paper, other: Paper): number {
  const monthIn = ({ issue_date: date }: Paper) => (date ? monthOf(date) : UNDATED);
  return monthIn(one).localeCompare(monthIn(other)) || newestFirst(one, other);
}

/**
 * Of the papers over one sum, as many count as the payment is large enough for, be it less a discount. A further one with a number of
 * its own may be misread, or on the wrong payment.
 */
function repeatedOfSum(papers: readonly HeldPaper[]): Found[] {
  const sorted = papers.toSorted(
    (one, other) =>
      rankOf(one) - rankOf(other) || Number(!numberOf(one)) - Number(!numberOf(other)) || standingFirst(one, other),
  );
  const [of] = sorted;
  if (!of) return [];
  const paidFor = Math.round(Math.abs(numberOr(of.paid, 0)) / Math.abs(numberOr(totalAsPaid(of), Infinity)));
  const isOther = (paper: Paper) => rankOf(paper) === rankOf(of) && !isOneOf(numberOf(paper), ['', numberOf(of)]);
  return sorted
    .slice(Math.max(1, paidFor))
    .map((paper) => [paper.id, { repetition: isOther(paper) ? 'alike' : 'sure', of }]);
}

export function repeatedOn(held: readonly HeldPaper[]): Found[] {
  const bySum = Map.groupBy(held, ({ total, currency }) => `${toCents(Math.abs(total))}|${currency}`);
  return [...bySum.values()].flatMap(repeatedOfSum);
}

export function paymentsWith(ids: string): HeldPaper[][] {
  const rows = sql<HeldPaper & Pick<LinkRow, 'managed_client_id' | 'transfer_id'>>(`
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
  return [...Map.groupBy(rows, (row) => txnKey(row.managed_client_id, row.transfer_id)).values()];
}
