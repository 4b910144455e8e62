/** Papers of one supplier that say much the same: they are of one day and sum, or invoices under one number. */
import { sql } from '#core/store/db';
import { daysBetween } from '#shared/days';
import { toCents } from '#shared/money';
import { firstInvoiceNo, withoutCorrection } from '#shared/papers/invoice-numbers';
import { areOfOneSupplier, kinshipOf } from '#shared/papers/kinship';
import { isOneOf } from '#shared/values';
import { NUMBERED_WITHIN } from '../likely-copies';
import { SEPARATE_DOCUMENTS } from '../links/decisions';
import {
  AS_STORED,
  IS_READ,
  likenessOf,
  numberOf,
  PAPER_COLUMNS,
  type Paper,
  type Repeated,
  type Repetition,
  standingFirst,
} from './paper';

type DatedPaper = Paper & { issue_date: string };

/**
 * In days, how long after an invoice another one under its number may correct it. It is less than a month, as some suppliers write
 * the customer's number on each month's bill.
 */
export const CORRECTED_WITHIN = 21;

/** Whether a credit note gave back all that the invoice had asked for. What corrects it is then a purchase of its own. */
function isTakenBack(invoice: Paper): boolean {
  const notes = sql<Paper>(`
    SELECT ${PAPER_COLUMNS} FROM parsed_invoices AS doc
    WHERE managed_client_id = (SELECT managed_client_id FROM parsed_invoices WHERE id = ?)
      AND document_type = 'credit_note' AND currency = ? AND abs(total) = ? AND issue_date >= ?
  `).all(invoice.id, invoice.currency, Math.abs(invoice.total), invoice.issue_date);
  return notes.some((note) => areOfOneSupplier(note, invoice));
}

/** How a paper repeats one that stands before it; null if they are two purchases. */
type Rule = (paper: DatedPaper, of: DatedPaper) => Repetition | null;

const byNumber: Rule = (paper, of) => {
  const kinship = kinshipOf(of, paper);
  const daysApart = Math.abs(daysBetween(of.issue_date, paper.issue_date));
  if (kinship === 'corrected') {
    // One that is marked as a correction may come much later, and have a payment for what it adds.
    const first = numberOf(of).length > numberOf(paper).length ? paper : of;
    return daysApart > NUMBERED_WITHIN || isTakenBack(first) ? null : likenessOf(paper, of);
  }
  const arePaidApart = of.payment && paper.payment && of.payment !== paper.payment;
  return kinship !== 'numbered' || daysApart > CORRECTED_WITHIN || arePaidApart ? null : likenessOf(paper, of);
};

const byDayAndSum: Rule = (paper, of) => {
  // Two payments are for two purchases. How many papers one payment has paid is judged by its sum (`of-one-payment.ts`).
  if (!isOneOf(kinshipOf(of, paper), ['one', 'alike']) || (of.payment && paper.payment)) return null;
  const isSlipOf = of.document_type === 'invoice' && paper.document_type === 'receipt' && !numberOf(paper);
  return isSlipOf ? 'sure' : 'alike';
};

/** Adds the papers that repeat one before them. */
function addRepeated(found: Map<number, Repeated>, papers: readonly DatedPaper[], rule: Rule): void {
  const before: DatedPaper[] = [];
  for (const paper of papers) {
    const of = found.has(paper.id) ? undefined : before.find((other) => rule(paper, other));
    const repetition = of && rule(paper, of);
    if (!repetition) {
      before.push(paper);
      continue;
    }
    // What only this paper tells of the purchase keeps the next one apart: a third slip may name another supplier.
    of.supplier_vat_id ??= paper.supplier_vat_id;
    of.payment ??= paper.payment;
    found.set(paper.id, { repetition, of: found.get(of.id)?.of ?? of });
  }
}

function repeatedAmong(papers: readonly DatedPaper[]): Map<number, Repeated> {
  const found = new Map<number, Repeated>();
  const sorted = papers.toSorted(standingFirst);
  const invoices = sorted.filter(({ document_type: type }) => type === 'invoice');
  const ofOneNumber = Map.groupBy(invoices, ({ invoice_number: number }) => firstInvoiceNo(number));
  ofOneNumber.delete('');
  for (const alike of ofOneNumber.values()) addRepeated(found, alike, byNumber);
  // An invoice that was corrected comes first: its slip and its scans are of its own day and sum, and so can only repeat that.
  const correctedFirst = sorted.toSorted((one, other) => Number(found.has(other.id)) - Number(found.has(one.id)));
  const ofOneSum = Map.groupBy(correctedFirst, ({ issue_date: date, total, currency }) =>
    [date, toCents(total), currency].join('|'),
  );
  for (const alike of ofOneSum.values()) addRepeated(found, alike, byDayAndSum);
  return found;
}

/**
 * The numbers of the company's corrections, and of what they correct. The database can't compare these two, but a company has few
 * corrections, and the mark of each holds an R.
 */
function correctedNumbers(ids: string) {
  const numbers = sql<{ mcId: number; number: string }>(`
    SELECT DISTINCT managed_client_id AS mcId, invoice_number AS number FROM parsed_invoices
    WHERE invoice_number LIKE '%R%' AND managed_client_id IN (
      SELECT managed_client_id FROM parsed_invoices WHERE id IN (SELECT value FROM json_each(?))
    )
  `).all(ids);
  return numbers.flatMap((correction) => {
    const number = withoutCorrection(correction.number);
    return number === correction.number ? [] : [correction, { ...correction, number }];
  });
}

/**
 * A paper and its copy may belong to two periods, by the days on which each says that it was supplied. So all papers of these days
 * and numbers are compared, whether they have a payment or not.
 */
export function repeatedOfSupplier(ids: string): Map<number, Repeated> {
  const papers = sql<DatedPaper>(`
    SELECT ${PAPER_COLUMNS} FROM parsed_invoices AS doc
    WHERE document_type IN ('invoice', 'receipt') AND total IS NOT NULL AND issue_date <> '' AND ${IS_READ}
      AND id NOT IN (${SEPARATE_DOCUMENTS}) AND (
        id IN (SELECT value FROM json_each(@ids)) OR (managed_client_id, invoice_number) IN (
          SELECT managed_client_id, invoice_number FROM parsed_invoices
          WHERE id IN (SELECT value FROM json_each(@ids)) AND invoice_number <> ''
        ) OR (managed_client_id, invoice_number) IN (
          SELECT value ->> 'mcId', value ->> 'number' FROM json_each(@corrected)
        ) OR (managed_client_id, issue_date) IN (
          SELECT managed_client_id, issue_date FROM parsed_invoices WHERE id IN (SELECT value FROM json_each(@ids))
        )
      )
    ${AS_STORED}
  `).all({ ids, corrected: JSON.stringify(correctedNumbers(ids)) });
  return repeatedAmong(papers);
}
