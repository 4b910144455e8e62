/**
 * Papers that only repeat what another one of the same purchase says: an invoice and its till receipt, one slip that two people
 * photographed, or an invoice and its correction. Each stays as it is, but the purchase's VAT is claimed once.
 */
import { docKeySql } from '#core/sharing/outbox/hooks/documents';
import { sql } from '#core/store/db';
import { unique, uniqueBy } from '#shared/collections';
import { withoutCorrection } from '#shared/corrected-invoices';
import { daysBetween, monthOf } from '#shared/days';
import { toCents } from '#shared/money';
import { txnKey } from '#shared/txn-key';
import { isPaidTogether, type PaidSum } from './as-paid';
import { areOfOneSupplier } from './consolidate/keys';
import { firstInvoiceNo, mayBeOneNumber, normInvoiceNo } from './invoice-numbers';
import { NUMBERED_WITHIN } from './likely-copies';
import { SEPARATE_DOCUMENTS } from './links/decisions';
import type { DocumentRow, LinkRow } from './rows';

type Paper = Pick<
  DocumentRow,
  'id' | 'document_type' | 'invoice_number' | 'issue_date' | 'currency' | 'supplier_vat_id' | 'vendor_name'
> & { total: number };

/**
 * `alike` and `corrected` are likely, but only a person can tell: two taxis of one day may cost the same, and each week's bill
 * may bear the number of the contract.
 */
export type Repetition = 'sure' | 'alike' | 'corrected';

interface Repeated {
  repetition: Repetition;
  /** The paper that stands for the purchase. */
  of?: Paper;
}

type Found = [id: number, repeated: Repeated];
type HeldPaper = Paper & PaidSum;
type Unplaced = Paper & { payment: string | null };

/** The same on each device, whatever order they reached it in. */
const AS_STORED = `ORDER BY doc.parsed_at, ${docKeySql('doc')}, doc.id`;

const PAPERS = `id, document_type, invoice_number, issue_date, currency, total, supplier_vat_id, vendor_name`;

/** An unread paper, such as the line of an export, claims no VAT, and so stands for none. */
const IS_READ = 'doc.vision_parsed_at IS NOT NULL';

/** Days. Less than a month, as some suppliers write a customer's number on each bill. */
export const CORRECTED_WITHIN = 21;

/** Comes after each month. */
const UNDATED = '9999-99';

/** What says most of a purchase comes first. Other papers, such as a delivery note, carry no VAT. */
const TELLING_TYPES: readonly (string | null)[] = ['invoice', 'receipt'];

function rankOf({ document_type: type }: Paper): number {
  const rank = TELLING_TYPES.indexOf(type);
  return rank < 0 ? TELLING_TYPES.length : rank;
}

const numberOf = (paper: Paper) => normInvoiceNo(paper.invoice_number);
const firstNumberOf = (paper: Paper) => firstInvoiceNo(paper.invoice_number);

/** Whether its number says that it corrects the other one, as "1012-R" does beside "1012". */
function isMarkedCorrection(paper: Paper, other: Paper): boolean {
  return firstNumberOf(paper) === firstNumberOf(other) && numberOf(paper) > numberOf(other);
}

/** What corrects another comes after it. Those of one day stay as they were stored, unless their numbers tell. */
function newestFirst(one: Paper, other: Paper): number {
  const byDay = (other.issue_date ?? '').localeCompare(one.issue_date ?? '');
  return byDay || Number(isMarkedCorrection(other, one)) - Number(isMarkedCorrection(one, other));
}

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
function repeatedOn(held: readonly HeldPaper[]): Found[] {
  const bySum = Map.groupBy(held, ({ total, currency }) => `${toCents(Math.abs(total))}|${currency}`);
  return [...bySum.values()].flatMap((papers) => (isPaidTogether(papers) ? [] : allButBest(papers)));
}

function paymentsWith(ids: string): HeldPaper[][] {
  const rows = sql<HeldPaper & Pick<LinkRow, 'managed_client_id' | 'transfer_id'>>(`
    SELECT doc.${PAPERS.replaceAll(', ', ', doc.')}, link.managed_client_id, link.transfer_id,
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

function bySupplier<Each extends Paper>(papers: readonly Each[]): Each[][] {
  const groups: Each[][] = [];
  for (const paper of papers) {
    const own = groups.find((group) => group.every((other) => areOfOneSupplier(other, paper)));
    if (own) own.push(paper);
    else groups.push([paper]);
  }
  return groups;
}

/**
 * Slips without a number beside papers of their supplier, day and sum. As many count as there are payments, or papers that tell
 * more, for them.
 */
function repeatedSlips(alike: readonly Unplaced[]): Found[] {
  const slips = alike.filter((paper) => paper.document_type === 'receipt' && !numberOf(paper));
  const others = alike.length - slips.length;
  const payments = unique(alike.flatMap(({ payment }) => payment ?? [])).length;
  const paidFirst = [...slips.filter(({ payment }) => payment), ...slips.filter(({ payment }) => !payment)];
  const repetition = alike.some(({ document_type: type }) => type === 'invoice') ? 'sure' : 'alike';
  const repeated = paidFirst.slice(Math.max(1, payments, others) - others);
  const of = alike
    .filter((paper) => !repeated.includes(paper))
    .toSorted((one, other) => rankOf(one) - rankOf(other))[0];
  return repeated.map(({ id }) => [id, { repetition, of }]);
}

function arePaidApart(one: Unplaced, other: Unplaced): boolean {
  return Boolean(one.payment && other.payment && one.payment !== other.payment);
}

/**
 * Papers of one supplier, day and sum that their numbers don't tell apart: a reader may have missed one, or a part of it, and a
 * till receipt has its own beside its invoice's. Marked corrections are left to `corrected`.
 */
function numberedOtherwise(alike: readonly Unplaced[]): Found[] {
  const repeated: Found[] = [];
  const standing: Unplaced[] = [];
  const scans = alike.filter((paper) => paper.document_type === 'invoice' || numberOf(paper));
  const shownMore = (one: Paper, other: Paper) => numberOf(other).length - numberOf(one).length;
  // An invoice stands before its till receipt, as on a payment, and then the one that shows most of its number.
  for (const paper of scans.toSorted((one, other) => rankOf(one) - rankOf(other) || shownMore(one, other))) {
    const isOfNumber = (other: Unplaced) =>
      mayBeOneNumber(other.invoice_number, paper.invoice_number, paper.issue_date) && !isMarkedCorrection(other, paper);
    const isRepeated = (other: Unplaced) =>
      numberOf(other) &&
      (other.document_type !== paper.document_type || isOfNumber(other)) &&
      !arePaidApart(other, paper);
    const of = standing.find(isRepeated);
    if (of) repeated.push([paper.id, { repetition: 'alike', of }]);
    else standing.push(paper);
  }
  return repeated;
}

/** A credit note over its sum gave its VAT back, so the invoice after it counts beside it. */
function isTakenBack(paper: Paper): boolean {
  const notes = sql<Paper>(`
    SELECT ${PAPERS} FROM parsed_invoices
    WHERE managed_client_id = (SELECT managed_client_id FROM parsed_invoices WHERE id = ?)
      AND document_type = 'credit_note' AND currency = ? AND abs(total) = ? AND issue_date >= ?
  `).all(paper.id, paper.currency, Math.abs(paper.total), paper.issue_date);
  return notes.some((note) => areOfOneSupplier(note, paper));
}

/**
 * Invoices of one supplier and number, of which the same stands as on a payment (`standingFirst`). Where neither day nor number
 * tells which corrects the other, the first does: only a person can say. One that is marked as a correction may come much later,
 * and have a payment for what it adds.
 */
function corrected(alike: readonly Unplaced[]): Found[] {
  const [first, ...later] = alike.toSorted((one, other) => newestFirst(other, one));
  const repeated: Found[] = [];
  let standing = first;
  for (const paper of later) {
    if (!standing?.issue_date || !paper.issue_date) continue;
    const isMarked = isMarkedCorrection(paper, standing);
    const isNear =
      daysBetween(standing.issue_date, paper.issue_date) <= (isMarked ? NUMBERED_WITHIN : CORRECTED_WITHIN);
    const isLaterInMonth =
      newestFirst(paper, standing) < 0 && monthOf(standing.issue_date) === monthOf(paper.issue_date);
    if (!isNear || (isMarked ? isTakenBack(standing) : arePaidApart(standing, paper))) {
      standing = paper;
    } else if (isLaterInMonth) {
      repeated.push([standing.id, { repetition: 'alike', of: paper }]);
      standing = paper;
    } else {
      repeated.push([paper.id, { repetition: paper.total === standing.total ? 'alike' : 'corrected', of: standing }]);
    }
  }
  return repeated;
}

/** How corrections are numbered, and what they correct. A company has few, and each mark of one has an R. */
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
 * Whatever their payments, and also where they have none yet. A paper's copy may belong to another period, by the day of its
 * supply, so all papers of these days are looked at.
 */
function repeatedAnywhere(ids: string): Found[] {
  const papers = sql<Unplaced>(`
    SELECT ${PAPERS}, linked_transfer_mc || '/' || linked_transfer_id AS payment FROM parsed_invoices AS doc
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
  const ofOneSum = Map.groupBy(papers, (paper) => [paper.issue_date, toCents(paper.total), paper.currency].join('|'));
  const invoices = papers.filter(({ document_type: type }) => type === 'invoice');
  const ofOneNumber = Map.groupBy(invoices, firstNumberOf);
  ofOneNumber.delete('');
  return [
    ...[...ofOneSum.values()].flatMap((alike) =>
      bySupplier(alike).flatMap((group) => [...numberedOtherwise(group), ...repeatedSlips(group)]),
    ),
    ...[...ofOneNumber.values()].flatMap((alike) => bySupplier(alike).flatMap(corrected)),
  ];
}

/**
 * What people said of a paper's VAT before the other one came says nothing of that one. So the paper stands, and it is the
 * newcomer that may repeat it.
 */
function askedOfNewcomers(found: ReadonlyMap<number, Repeated>): Map<number, Repeated> {
  const pairs = [...found].flatMap(([id, { repetition, of }]) => (repetition !== 'sure' && of ? [[id, of.id]] : []));
  const settledBefore = sql<Paper>(`
    SELECT doc.${PAPERS.replaceAll(', ', ', doc.')} FROM json_each(?) AS pair
    JOIN vat_doc_overrides AS said ON said.invoice_id = pair.value ->> 0 AND said.deductible_pct > 0
    JOIN parsed_invoices AS doc ON doc.id = said.invoice_id
    JOIN parsed_invoices AS newcomer ON newcomer.id = pair.value ->> 1
    WHERE datetime(said.updated_at) < datetime(newcomer.parsed_at)
  `).all(JSON.stringify(pairs));
  const asked = new Map(found);
  for (const of of settledBefore) {
    const newcomer = found.get(of.id)?.of;
    if (!newcomer || found.has(newcomer.id)) continue;
    asked.delete(of.id);
    asked.set(newcomer.id, { repetition: newcomer.total === of.total ? 'alike' : 'corrected', of });
  }
  return asked;
}

/** Those among these documents whose VAT another one already stands for. */
export function repeatedPapers(invoiceIds: readonly number[]): Map<number, Repeated> {
  const ids = JSON.stringify(invoiceIds);
  return askedOfNewcomers(new Map([...repeatedAnywhere(ids), ...paymentsWith(ids).flatMap(repeatedOn)]));
}

/** What people have said can be deducted of a document, in percent. They do so of few. */
export function settledByPeople(): Map<number, number> {
  const settled = sql<{ id: number; share: number }>(
    'SELECT invoice_id AS id, deductible_pct AS share FROM vat_doc_overrides WHERE deductible_pct IS NOT NULL',
  ).all();
  return new Map(settled.map(({ id, share }) => [id, share]));
}

/** Of papers that may be one purchase, those that people have put aside: they said that nothing of them can be deducted. */
export function putAside(repeated: ReadonlyMap<number, Repeated>, settled = settledByPeople()): Set<number> {
  const aside = new Set<number>();
  for (const [id, { repetition, of }] of repeated) {
    if (repetition === 'sure' || !settled.has(id)) continue;
    if (settled.get(id) === 0) aside.add(id);
    else if (of && settled.get(of.id) === 0) aside.add(of.id);
  }
  return aside;
}

/** The paper that a person has to compare this one with, as it may be of the same purchase. */
export function paperToCompare(invoiceId: number): Paper | null {
  const found = repeatedPapers([invoiceId]).get(invoiceId);
  return (found?.repetition !== 'sure' && found?.of) || null;
}
