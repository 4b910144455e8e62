/** The operator's home: what there is to do today. */
import { promptly, type Steps } from '#core/base/steps';
import { hasDeciderByRole } from '#core/payments/approval/deciders';
import { paidWithCash } from '#core/reconcile/receipt-match';
import { receiptNumber } from '#core/reconcile/receipt-match/payload';
import { databaseTime, fromSnapshot, placeholders, sql } from '#core/store/db';
import { guarded, guardedSteps } from '#core/store/guarded';
import { uniqueBy } from '#shared/collections';
import { addDays, localDay } from '#shared/days';
import { maxIso } from '#shared/stamps';
import { parseJson, record, text, trimmedOrNull } from '#shared/values';
import { homeExtraOf } from '../extras';
import { arrivalOf, bankAtOf, cashOf, homeCompanies } from '../reads/companies';
import { openInvoices } from '../reads/invoices';
import { renewalsOf } from '../reads/papers';
import { firstTimesOf } from '../reads/payees';
import { ownerSaidOf } from '../reads/payments';
import { payrollOf } from '../reads/payroll';
import { lastVatOf } from '../reads/vat';
import type {
  CrewReceipt,
  HomeCompany,
  HomeOptions,
  InvoiceToPay,
  TodayCompanyFacts,
  TodayHomeFacts,
} from '../records';

/**
 * Counts both ways from today: on 15 June 2026 invoices due from 1 May to 30 July are listed.
 */
const DUE_DAYS = 45;
/**
 * Goes back to local midnight, so on 15 June receipts count from the start of 8 June.
 */
const RECEIPT_DAYS = 7;
/**
 * From 15 June 2026 this reaches to 14 August; a paper that expires on the 15th is not yet named.
 */
const RENEWAL_DAYS = 60;

/**
 * The fields bear the aliases of the query in crewReceipts, and nothing but the type argument ties
 * the two together.
 */
interface ReceiptRow {
  id: number;
  /**
   * The JSON that came with the receipt, used where the document has no value of its own.
   */
  payload: string | null;
  matchStatus: string | null;
  receivedAt: string;
  /** The payment to which the document is linked, by whomever. */
  linkedTo: string | null;
  /** These are the document's, and null when it is gone. */
  documentId: number | null;
  vendor: string | null;
  total: number | null;
  currency: string | null;
  issueDate: string | null;
}

function* toPayOf(ids: readonly number[], today: string): Steps<InvoiceToPay[]> {
  const open = yield* openInvoices(ids, { from: addDays(today, -DUE_DAYS), to: addDays(today, DUE_DAYS) });
  // The answers come back by position, so this list must keep the order of the open invoices for
  // news[index] to fit.
  const news = yield* firstTimesOf(
    ids,
    open.map(({ vendor_name, total }) => ({ supplier: vendor_name, amount: total })),
  );
  return open.map((invoice, index) => ({
    invoiceId: invoice.id,
    supplier: invoice.vendor_name,
    number: invoice.invoice_number,
    dueDate: invoice.due_date,
    readAt: maxIso(invoice.vision_parsed_at || invoice.parsed_at),
    amount: invoice.total,
    currency: invoice.currency,
    firstTime: news[index] ?? null,
  }));
}

/**
 * What was read from the document wins over what was sent with the receipt. An empty vendor or
 * currency falls through to the sent one, but a total of 0 is kept, as only null gives way.
 */
function receiptOf(row: ReceiptRow): CrewReceipt {
  const sent = record(parseJson(row.payload));
  return {
    invoiceId: row.documentId,
    merchant: row.vendor || trimmedOrNull(sent.supplier_name),
    total: row.total ?? receiptNumber(sent.total),
    currency: row.currency || trimmedOrNull(sent.currency)?.toUpperCase() || null,
    date: row.issueDate,
    // What was paid in cash is in the cash book, and no payment will ever match it.
    matched: row.matchStatus === 'linked' || row.linkedTo !== null || paidWithCash(text(record(sent.paid).method)),
    receivedAt: maxIso(row.receivedAt),
  };
}

/**
 * What the crew sent in the last week, the newest first. Where a colleague's Mac was quicker to file a receipt, it is a duplicate
 * here. A new Mac hears of all receipts at once, and only their documents tell when they came.
 */
function crewReceipts(ids: readonly number[], today: string): CrewReceipt[] {
  // A time without a zone is read as local, so the week begins at the person's own midnight.
  // databaseTime then puts it in the form that the query compares.
  const weekAgo = new Date(`${addDays(today, -RECEIPT_DAYS)}T00:00`).getTime();
  // With two arguments SQLite's min picks the smaller value per row: a receipt stored at 09:00
  // whose document was read at 08:00 came at 08:00. It gives null if either is null, hence the
  // coalesce. datetime brings both to one format, so they compare as text. The left join keeps
  // receipts whose document is gone, and the id settles equal times.
  const query = `
    SELECT receipt.id, receipt.payload, receipt.match_status AS matchStatus,
      min(datetime(receipt.created_at), datetime(coalesce(document.parsed_at, receipt.created_at))) AS receivedAt,
      document.id AS documentId, document.linked_transfer_id AS linkedTo,
      document.vendor_name AS vendor, document.total, document.currency, document.issue_date AS issueDate
    FROM external_receipts AS receipt LEFT JOIN parsed_invoices AS document ON document.id = receipt.invoice_id
    WHERE receipt.managed_client_id IN (${placeholders(ids)}) AND receipt.status IN ('imported', 'duplicate')
      AND receivedAt >= ?
    ORDER BY receivedAt DESC, receipt.id DESC`;
  // The values follow the placeholders: first the ids, then the time. An unreadable table gives an
  // empty list below.
  const rows = guarded('the crew’s receipts', () => sql<ReceiptRow>(query).all(...ids, databaseTime(weekAgo)));
  // A photo that was sent twice is one document.
  return uniqueBy(rows ?? [], ({ id, documentId }) => documentId ?? `receipt ${id}`).map(receiptOf);
}

function* companyFacts(company: HomeCompany, time: number, since: number | null): Steps<TodayCompanyFacts> {
  const { mcId, label, ids } = company;
  const today = localDay(time);
  const cash = cashOf(ids);
  // cash is read once, both for the extras and for the answer, so the two cannot differ.
  const extra = yield* guardedSteps('the extras', () => homeExtraOf(company, cash, time, since));
  // hasNoDecider and extra appear only when there is something to say; otherwise their keys are
  // absent.
  return {
    mcId,
    label,
    ...arrivalOf(mcId),
    ...(!hasDeciderByRole(mcId) && { hasNoDecider: true }),
    ownerSaid: ownerSaidOf(ids),
    toPay: yield* toPayOf(ids, today),
    crew: crewReceipts(ids, today),
    payroll: payrollOf(ids, time),
    renewals: renewalsOf(ids, time, RENEWAL_DAYS),
    vat: yield* lastVatOf(company, time),
    cash,
    bankAt: bankAtOf(ids, localDay(time)),
    ...(extra && { extra }),
    banks: ids.length,
  };
}

/**
 * The companies are found inside the generator, so that they too belong to the snapshot. The facts
 * of this home need no await, and one pass is enough.
 */
export function todayFacts({ mcIds, since }: HomeOptions, time: number): Promise<TodayHomeFacts> {
  return promptly(
    fromSnapshot(
      (function* () {
        const companies: TodayCompanyFacts[] = [];
        for (const company of homeCompanies(mcIds)) {
          // Text that is no date becomes NaN here, for which the extras report no news at all.
          companies.push(yield* companyFacts(company, time, since ? Date.parse(since) : null));
        }
        return { generatedAt: new Date(time).toISOString(), companies };
      })(),
    ),
  );
}
