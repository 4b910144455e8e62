/** How an order is paid, or was: from a pro forma in three steps, or by the bills that came for it. */
import type { OrderDetail } from '#core/provisioning/orders/reads';
import { DROPPED_BILLS } from '#shared/bills/vocabulary';
import { arrivedBy } from '#shared/bills/words';
import { bareBill } from '#shared/provisioning/ids';
import { capitalize, joinPresent } from '#shared/text';
import { isOneOf, isPresent } from '#shared/values';
import { dayLong, dayTime } from '#shared/written-days';
import { money2 } from '#shared/written-money';
import type { TimeZone } from '#shared/zones';
import { lineWords, viaWords } from '../words/order';
import { nameOf } from '../words/people';
import { localParts } from '../words/time';
import { comparedWords, sum, supplierName } from './words/context';
import type { OrderBillFacts } from './words/history';

/**
 * The id is the bare one when the link is made from OrderBillFacts, and the one the order holds
 * when it is made from a bill of the page.
 */
interface BillLink {
  text: string;
  bill: string;
}

/**
 * A step that is not done tells in `sub` what is being waited for. `link` is null where there is
 * no bill to open.
 */
interface PayStep {
  done: boolean;
  title: string;
  sub: string;
  link: BillLink | null;
}

/**
 * `amount` is null when neither the bill nor its facts know one, and `rows` is empty when there
 * are no facts.
 */
interface BillBlock {
  amount: string | null;
  sub: string;
  rows: [label: string, value: string][];
  link: BillLink;
}

/**
 * Readers branch on `kind`. A pro forma has its three steps and a note in every state; bills have
 * a note only while something is still owed.
 */
export type PayWords =
  | { kind: 'proforma'; title: string; steps: PayStep[]; note: string }
  | { kind: 'bills'; title: string; bills: BillBlock[]; note: string | null };

type Bill = OrderDetail['answer']['bills'][number];

/** A bill that will never be paid leaves the order waiting for the next. */
function standing<Known extends { state: string }>(bills: readonly Known[]): Known | undefined {
  // The first that is not dropped wins, so the order of the list matters when two stand. A
  // withdrawn PF-6 followed by an approved PF-7 gives PF-7; with PF-6 alone the result is
  // undefined.
  return bills.find(({ state }) => !isOneOf(state, DROPPED_BILLS));
}

/** As To Pay calls it. */
function stateWords(state: string): string {
  // Only 'denied' has a word of its own. The others lose their underscores: 'to_review' becomes
  // "to review".
  return state === 'denied' ? 'rejected' : state.replaceAll('_', ' ');
}

/**
 * The separator is the caller's, because the step sets name and time in a sentence with a space
 * and the row sets them apart with a dot. A missing name becomes "the approver"; a missing time is
 * left out.
 */
function approvedBy({ approved }: OrderBillFacts, separator: string, zone: TimeZone): string | null {
  if (!approved) return null;
  return joinPresent([approved.name || 'the approver', approved.at && dayTime(approved.at, zone)], separator);
}

function orderStep(page: OrderDetail, isPaid: boolean, zone: TimeZone): PayStep {
  const { order, receipts } = page.answer;
  const { send, deliver } = order;
  // A receipt is told here only once the order is paid. Until then the step stays about the
  // sending, even if goods have come. The last receipt stands for the delivery.
  const receipt = isPaid ? receipts.at(-1) : null;
  // Also taken when the receipt has no time, since the words below need a day and an hour.
  if (!receipt?.at) {
    const at = send?.at && dayTime(send.at, zone);
    // Null for an order that was never sent, which lets `sub` fall back to the sentence about
    // approval.
    const sent = send ? `Sent ${joinPresent([at, `by ${viaWords(send.via ?? [])}`], ' ')} · counts at once` : null;
    return {
      done: true,
      title: `Pro-forma order · ${sum(page, order.est_minor)}`,
      sub: sent ?? 'Counts at once, as soon as it is approved',
      link: null,
    };
  }
  const { day, time } = localParts(receipt.at, zone);
  return {
    done: true,
    title: `${joinPresent(['Order', order.number], ' ')} · received ${dayLong(day)}`,
    sub: joinPresent([
      `Delivered ${time}`,
      deliver?.berth,
      comparedWords(page, receipt),
      `received by ${nameOf(page.people, receipt.by) ?? 'the crew'}`,
    ]),
    link: null,
  };
}

function addsWords({ adds_minor }: OrderBillFacts, currency: string): string | null {
  // Zero and unknown differ: 0 says outright that the bill adds nothing, while null says nothing
  // at all and drops out of the joined text.
  if (adds_minor === 0) return 'Adds nothing · from its order';
  return adds_minor ? `adds ${money2(adds_minor, currency)}` : null;
}

function invoiceStep(page: OrderDetail, facts: OrderBillFacts | undefined, zone: TimeZone): PayStep {
  const { order, bills } = page.answer;
  const bill = standing(bills);
  // The facts are preferred because they carry number, dates, reference and approver. The bill
  // that the order itself holds is the second choice, for when the facts did not load, and the
  // waiting text comes last.
  if (facts) {
    const { number, payee, on_tolvik, state, issue_date, due_date, reference } = facts;
    const invoice = joinPresent(['Invoice', number], ' ');
    const sender = payee || supplierName(page);
    const approved = approvedBy(facts, ' ', zone);
    return {
      done: true,
      title: `${invoice} from ${sender}${on_tolvik ? ' (on Tolvik)' : ''} · in To Pay · ${stateWords(state)}`,
      sub: joinPresent([
        issue_date && `Issued ${dayLong(issue_date)}`,
        due_date && `due ${dayLong(due_date)}`,
        reference,
        approved && `approved by ${approved}`,
        addsWords(facts, facts.currency || order.currency),
      ]),
      link: { text: `${invoice} · in To Pay`, bill: facts.bill },
    };
  }
  // Reached without facts but with a standing bill, so only its state and amount can be told.
  if (bill) {
    return {
      done: true,
      title: joinPresent([`The supplier’s invoice · in To Pay · ${stateWords(bill.state)}`, amountOf(page, bill)]),
      sub: 'Adds nothing · from its order',
      link: { text: 'The bill · in To Pay', bill: bill.bill },
    };
  }
  return {
    done: false,
    title: 'The supplier’s invoice · waiting',
    sub: 'Its bill takes the order’s place on the budget line: it adds nothing.',
    link: null,
  };
}

/** The invoice may be paid long before the goods come, and with them the order's end. */
function paidStep(page: OrderDetail, facts: OrderBillFacts | undefined, isPaid: boolean, zone: TimeZone): PayStep {
  const { order, receipts } = page.answer;
  const paid = facts?.paid;
  const number = facts?.number || 'the invoice';
  const isDelivered = receipts.length > 0;
  // One receipt is enough to drop "once the goods have come": here a delivery in part counts as
  // delivered.
  const closes = `${order.number || 'the order'} closes${isDelivered ? '' : ' once the goods have come'}`;
  const from = order.deliver?.from;
  // Used only in the last return, while payment is still open.
  const delivery = !isDelivered && from ? ` Delivery ${dayLong(from, zone)}.` : '';
  const on = paid?.at && dayLong(paid.at.slice(0, 10));
  // "Closed" shows in two cases: not yet paid, where it names the end to come, and a closed order.
  // Paid but still 'sent' gives only "Paid Fri 12 Jun".
  const title = joinPresent([
    joinPresent(['Paid', isPaid && on], ' '),
    (!isPaid || order.state === 'closed') && 'closed',
  ]);
  const step = { done: isPaid, title, link: null };
  if (facts && paid) {
    // The invoice's own amount goes first; the order's estimate is used only when the invoice has
    // none.
    const amount = money2(facts.amount_minor ?? order.est_minor, facts.currency || order.currency);
    const payment = joinPresent(
      [`${amount} paid`, paid.name && `by ${paid.name}`, facts.reference && `with ${facts.reference}`],
      ' ',
    );
    return { ...step, sub: `${payment} · ${number} paid` };
  }
  // The order is closed but no payment is known, so day, payer and amount are left out: "The
  // invoice paid".
  if (isPaid) return { ...step, sub: `${capitalize(number)} paid` };
  const reference = facts?.reference ? ` with its reference ${facts.reference}` : '';
  const then = facts
    ? `When ${number} is paid${reference}, the bill is paid and ${closes}.`
    : `When its invoice is paid, ${closes}.`;
  return { ...step, sub: `${then}${delivery}` };
}

function amountOf({ answer }: OrderDetail, bill: Bill, facts?: OrderBillFacts): string | null {
  // The amount on the order's bill goes before the one in the facts. If neither has one the result
  // is null, and the caller's joined text does without it.
  const minor = bill.amount_minor ?? facts?.amount_minor;
  return isPresent(minor) ? money2(minor, bill.currency || answer.order.currency) : null;
}

function billRows(page: OrderDetail, facts: OrderBillFacts, zone: TimeZone): BillBlock['rows'] {
  const { payee, number, issue_date, due_date, channel } = facts;
  const approved = approvedBy(facts, ' · ', zone);
  const line = lineWords(page);
  // Rows without a value are false and filtered out at the end. The 'Bill' row is there in any
  // case, with whichever of payee, number and date are known.
  const rows: ([string, string] | false)[] = [
    ['Bill', joinPresent([payee, number, issue_date && `dated ${dayLong(issue_date)}`])],
    isPresent(channel) && [
      'Arrived',
      `by ${arrivedBy(channel)} · exact link to ${page.answer.order.number || 'this order'}`,
    ],
    isPresent(approved) && ['Approved', `Approved by ${approved}`],
    isPresent(line) && ['Line', `${line} · from its order`],
    isPresent(due_date) && ['Due', dayLong(due_date)],
  ];
  return rows.filter((row) => row !== false);
}

function billBlock(page: OrderDetail, bill: Bill, known: readonly OrderBillFacts[], zone: TimeZone): BillBlock {
  // The order holds an id such as 'qz:bill:1' and the facts hold '1', so the prefix comes off
  // before they are compared.
  const facts = known.find((one) => one.bill === bareBill(bill.bill));
  const amount = amountOf(page, bill, facts);
  return {
    amount,
    sub: `${capitalize(stateWords(bill.state))} · matched to its order`,
    rows: facts ? billRows(page, facts, zone) : [],
    link: { text: joinPresent(['Bill', amount, 'in To Pay']), bill: bill.bill },
  };
}

/** Null while there is nothing to pay. */
export function payWords(page: OrderDetail, known: readonly OrderBillFacts[], zone: TimeZone): PayWords | null {
  const { order, bills } = page.answer;
  if (order.pay_by === 'proforma') {
    // Picked from the known facts, not from the order's bills; invoiceStep looks at those itself
    // when this is undefined.
    const facts = standing(known);
    const isClosed = order.state === 'closed';
    // A closed order counts as paid even when no payment is known. The other way round does not
    // hold: a paid invoice leaves the order open until the goods come.
    const isPaid = isClosed || Boolean(facts?.paid);
    const end = isClosed ? ', then this order: nothing is left to do on it.' : '.';
    return {
      kind: 'proforma',
      title: isPaid ? 'How it was paid' : 'How it will be paid',
      steps: [orderStep(page, isPaid, zone), invoiceStep(page, facts, zone), paidStep(page, facts, isPaid, zone)],
      note: isPaid
        ? `The payment with its reference marked the invoice paid, then the bill${end}`
        : 'The pro-forma counts at once: its bill adds nothing to the budget. Paying is a separate step in To Pay: approval never pays.',
    };
  }
  // A pro forma has returned by now. Without a bill there is nothing to tell for any other order.
  if (bills.length === 0) return null;
  // One bill that is neither dropped, paid nor filed is enough to keep the note. A single denied
  // bill gives null, while an approved one beside it brings the sentence back.
  const isOwed = bills.some(({ state }) => !isOneOf(state, [...DROPPED_BILLS, 'paid', 'filed']));
  return {
    kind: 'bills',
    title: 'The bill',
    bills: bills.map((bill) => billBlock(page, bill, known, zone)),
    note: isOwed ? 'Approval never pays: the bill is paid from To Pay by its due date.' : null,
  };
}
