/*
 * Turns the service's untyped answer for a list of bills into typed rows, a page and its counts.
 * Each entry of a page goes through `billRowOf`, which reads the fixed fields and then spreads in
 * what `fieldsWhenSent` found. The readers from `wire` put null or a default where a value does
 * not fit, so one bad field does not cost the row; a bad bill id does.
 */
import { isPresent, isRecord, type JsonRecord, list, oneOf, record, textOrNull } from '#shared/values';
import { billQzid } from '../provisioning/ids';
import { type BillCounts, ISSUER, isBillId, MAIL_TRUSTS, VERDICTS } from './vocabulary';
import { billStateOf, blockOf, countOf, drafterOf, flagOf, minorOf, orderLinkOf, revisionOf, textOf } from './wire';

/** A bill in a list. */
export type BillRow = NonNullable<ReturnType<typeof billRowOf>> & {
  /** The service still calls it paid, and its bank has given the money back. */
  cameBack?: boolean;
};

export type BillsPage = {
  bills: BillRow[];
  /** Where the next page starts; null on the last. */
  cursor: string | null;
  counts: BillCounts;
  mailAddress: string | null;
};

/** Null for an entry without a bill id. */
export function billRowOf(entry: unknown) {
  const raw = record(entry);
  if (!isBillId(raw.bill)) return null;
  // `billDetailOf` lowers the id too, so a row and its detail agree on it.
  const bill = raw.bill.toLowerCase();
  const payment = record(raw.payment);
  // An amount of "1250" stays that string, while "12.50" becomes null. For `order`, the budget's
  // order wins, then an order sent as plain text, then the one inside an order block.
  return {
    bill,
    object: textOf(raw.object) ?? billQzid(bill),
    state: billStateOf(raw.state),
    rev: revisionOf(raw.rev),
    kind: textOf(raw.kind),
    channel: textOf(raw.channel) ?? 'api',
    mailTrust: oneOf(raw.trust, MAIL_TRUSTS),
    payeeName: textOf(raw.payee_name),
    payeeIbanMasked: textOf(raw.payee_iban_masked),
    amount: minorOf(raw.amount),
    currency: textOf(raw.currency),
    due: textOf(raw.due),
    invoiceNumber: textOf(raw.invoice_number),
    verdict: oneOf(raw.verdict, VERDICTS),
    askedOfMe: flagOf(raw.asked_of_me),
    needsInfoFromMe: flagOf(raw.needs_info_from_me),
    createdBy: drafterOf(raw.kind, raw.created_by),
    /** The number of the bill's files. */
    docs: countOf(raw.docs),
    payment: isPresent(raw.payment) ? { method: textOf(payment.method), pay: textOf(payment.pay) } : null,
    createdAt: textOf(raw.created_at),
    updatedAt: textOf(raw.updated_at),
    order: textOf(record(raw.budget).order) ?? textOf(textOrNull(raw.order)) ?? textOf(record(raw.order).order),
    ...fieldsWhenSent(raw),
  };
}

/** These are missing from a row unless the service sent them, so that a reader can tell "not sent" from "empty". */
function fieldsWhenSent(raw: JsonRecord) {
  const { budget, order } = raw;
  // Spreading `false` adds no key. With `in`, a `po_number` of null gives `poNumber: null`, and an
  // absent one gives no key; `budget` and `order` must be records, so null leaves their keys out
  // as well.
  return {
    ...(isRecord(budget) && {
      budget: { line: textOf(budget.line), category: textOf(budget.category), landed: textOf(budget.landed) },
    }),
    ...('po_number' in raw && { poNumber: textOf(raw.po_number) }),
    ...(isRecord(order) && { orderLink: linkedOrderOf(order) }),
    ...('issuer_status' in raw && { issuerStatus: oneOf(raw.issuer_status, ISSUER) }),
    ...('paid_on' in raw && { paidOn: textOf(raw.paid_on) }),
    ...('paid_with' in raw && { paidWith: textOf(raw.paid_with) }),
    ...('reference' in raw && { paidReference: textOf(raw.reference) }),
    ...('for' in raw && { forWords: textOf(raw.for) }),
    ...('reinvoiced' in raw && {
      reinvoiced: blockOf(raw.reinvoiced, ({ invoice, number }) => ({
        invoice: textOf(invoice),
        number: textOf(number),
      })),
    }),
    ...('locked' in raw && { locked: periodLockOf(record(raw.locked)) }),
  };
}

function linkedOrderOf(raw: JsonRecord) {
  const order = textOf(raw.order);
  // A block that names no order still leaves `orderLink` on the row, as null.
  return order ? { order, number: textOf(raw.number), link: orderLinkOf(raw.link) } : null;
}

/** `through` is the last day of the locked budget period. */
function periodLockOf(raw: JsonRecord) {
  const through = textOf(raw.through);
  return through ? { through } : null;
}

export function billsPageOf(data: unknown): BillsPage {
  const raw = record(data);
  // Entries without a bill id are dropped, so a page may hold fewer bills than were sent; the
  // cursor and the counts do not depend on that.
  return {
    bills: list(raw.bills).map(billRowOf).filter(isPresent),
    cursor: textOf(raw.cursor),
    counts: countsOf(raw.counts),
    mailAddress: textOf(raw.mail_address),
  };
}

export function countsOf(counts: unknown): BillCounts {
  const raw = record(counts);
  // Each count is a whole number from 0 up: "12" gives 12, 2.7 gives 2, and -3 or a missing value
  // gives 0.
  return {
    open: countOf(raw.open),
    to_review: countOf(raw.to_review),
    needs_info: countOf(raw.needs_info),
    ready_to_pay: countOf(raw.ready_to_pay),
    paying: countOf(raw.paying),
    paid_this_month: countOf(raw.paid_this_month),
    asked_of_me: countOf(raw.asked_of_me),
    unknown_sender: countOf(raw.unknown_sender),
  };
}
