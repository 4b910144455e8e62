/** Papers that are matched to one payment. */
import { sql } from '#core/store/db';
import { uniqueBy } from '#shared/collections';
import { monthOf } from '#shared/days';
import { toCents } from '#shared/money';
import { txnKey } from '#shared/txn-key';
import { isPaidTogether, type PaidSum } from '../as-paid';
import { normInvoiceNo } from '../invoice-numbers';
import type { LinkRow } from '../rows';
import { AS_STORED, type Found, IS_READ, newestFirst, PAPER_COLUMNS, type Paper, rankOf } from './paper';

type HeldPaper = Paper & PaidSum;

/** Comes after each month. */
const UNDATED = '9999-99';

/** Within a month the correction stands. Of a later month the first does, whose VAT may have been claimed by then. */
function standingFirst(one: Paper, other: Paper): number {
  const monthIn = ({ issue_date: date }: Paper) => (date ? monthOf(date) : UNDATED);
  return monthIn(one).localeCompare(monthIn(other)) || newestFirst(one, other);
}

/** One of those alike stands, but two with numbers of their own are two purchases. */
function allButBest(papers: readonly Paper[]): Found[] {
  const sorted = papers.toSorted((one, other) => rankOf(one) - rankOf(other) || standingFirst(one, other));
  const best = sorted.filter((paper) => sorted[0] && rankOf(paper) === rankOf(sorted[0]));
  const numbered = uniqueBy(
    best.filter((paper) => normInvoiceNo(paper.invoice_number)),
    (paper) => normInvoiceNo(paper.invoice_number),
  );
  const kept = numbered.length > 0 ? numbered : best.slice(0, 1);
  const [of] = kept;
  return papers.filter((paper) => !kept.includes(paper)).map(({ id }) => [id, { repetition: 'sure', of }]);
}

/** Papers over one sum repeat each other, unless the payment is large enough for all of them. */
export function repeatedOn(held: readonly HeldPaper[]): Found[] {
  const bySum = Map.groupBy(held, ({ total, currency }) => `${toCents(Math.abs(total))}|${currency}`);
  return [...bySum.values()].flatMap((papers) => (isPaidTogether(papers) ? [] : allButBest(papers)));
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
