/** The To Pay of a supplier: the bills it has to pay, and the money that its clients owe it. */

import { isPaid } from '#pages/payments/requests/words';
import { capitalize, joinPresent } from '#shared/text';
import { isOneOf } from '#shared/values';
import { dateLong, dayLong, dayTime } from '#shared/written-days';
import { dateTimeChip } from '../../../approvals/model/words';
import { asOfWords, freshnessWords } from './list';
import type { Bill, Incoming, Seat } from './records';
import { rowOf, type ToPayRow } from './row';
import { factsOf } from './words';

/**
 * Turns a supplier's own bills, the payment requests read from its clients and its seat into plain
 * data for a page. supplierModel is the entry: it maps the bills with the shared rowOf and the
 * requests with incomingRow, then hands the first request still owed to detailOf. A request gets
 * its state from stateWord in both its row and the detail, so the two agree. Nothing is kept
 * between calls, and the type follows whatever supplierModel returns.
 */
export type SupplierModel = ReturnType<typeof supplierModel>;

/** One that was paid, or has ended otherwise, is no debt any more. */
function isOwed({ state }: Incoming): boolean {
  // Claimed and approved still count, since neither means that the money has moved. A request in
  // another state keeps its row in the list but is never picked for the detail.
  return isOneOf(state, ['open', 'claimed', 'approved']);
}

/**
 * Payment is tested first, so a paid request never shows an earlier step. Without paidAt the word
 * is just "Paid". A state with no wording of its own is shown capitalized, so a new state still
 * gets a text.
 */
function stateWord(request: Incoming, { tz }: Seat): string {
  const { state, paidAt, client } = request;
  if (isPaid(request)) return joinPresent(['Paid', paidAt && dayLong(paidAt, tz)]);
  if (state === 'approved') return 'Approved by the client';
  if (state === 'claimed') return `With ${client || 'the client'}`;
  return state === 'open' ? 'Sent' : capitalize(state);
}

function incomingRow(request: Incoming, seat: Seat): ToPayRow {
  const { invoice, client, order, issued, due, qzRef, state, approvedAt, amountMinor, currency } = request;
  // Needs both the state and the time. "Not paid yet" hangs on this value or on a claimed request,
  // so it disappears once the state moves on, even if approvedAt is still filled.
  const approved = state === 'approved' && approvedAt && `Approved by the client · ${dayTime(approvedAt, seat.tz)}`;
  return {
    bill: request.request,
    title: joinPresent([invoice, client]) || 'A payment request',
    sub: joinPresent([
      'From Tolvik',
      order,
      issued && `issued ${dayLong(issued)}`,
      due && `due ${dayLong(due)}`,
      qzRef && `pay request ${qzRef}`,
      approved,
      (approved || state === 'claimed') && 'not paid yet',
    ]),
    amountMinor,
    currency,
    chips: [{ text: stateWord(request, seat), tone: isPaid(request) ? 'ok' : 'rose' }],
  };
}

/**
 * The two fallback names are for the middle of a sentence; the label and the lead need their own
 * forms. The facts take the raw invoice instead, so that factsOf leaves out a missing one rather
 * than showing a filler as its number.
 */
function detailOf(request: Incoming, seat: Seat) {
  const { order, orderFor, issued, due, qzRef, approvedAt, amountMinor, currency } = request;
  const client = request.client || 'the client';
  const invoice = request.invoice || 'the invoice';
  return {
    label: `Incoming · ${request.invoice || 'an invoice'}`,
    chips: ['Linked on Tolvik', stateWord(request, seat)],
    lead: `${request.client || 'The client'} owes you`,
    amountMinor,
    currency,
    facts: factsOf(
      ['Invoice', request.invoice, 'mono'],
      ['Issued', issued && dayLong(issued)],
      ['Due', due && dateLong(due, seat.tz)],
      ['Pay request', qzRef, 'mono'],
      ['From', joinPresent([order, orderFor])],
    ),
    side: factsOf(['Approved', approvedAt && dayTime(approvedAt, seat.tz)]),
    notes: [
      `A bill linked exactly to ${order ?? 'its order'} in ${client}’s To Pay. Approval and payment are two acts on their side.`,
      `Once ${client} pays with the reference ${qzRef ?? 'it names'}, ${invoice} is paid on both sides.`,
    ],
    act: 'Open the invoice',
  };
}

/**
 * Null for the requests means that they were not read, which differs from an empty list: the title
 * says "not read" for the first and 0 for the second. Both give no rows and a null detail.
 */
export function supplierModel(toPay: readonly Bill[], read: readonly Incoming[] | null, seat: Seat) {
  const { company, now, tz } = seat;
  const incoming = read ?? [];
  // The order of the list decides, as nothing is sorted here. The note below names this client
  // alone, even if others owe too, and says "a client" when nothing is owed.
  const first = incoming.find(isOwed);
  const client = first?.client || 'a client';
  return {
    chip: `${company} · supplier on Tolvik`,
    dateChip: dateTimeChip(now, tz),
    upToDate: freshnessWords(seat),
    context: joinPresent([asOfWords(seat), company, `bills sent to ${company} on Tolvik land here`]),
    toPay: { key: 'to-pay', title: `To pay · ${company}`, rows: toPay.map((bill) => rowOf(bill, seat)) },
    incoming: {
      title: `Incoming · ${read ? read.length : 'not read'} · paid to ${company}`,
      rows: incoming.map((request) => incomingRow(request, seat)),
      note: `Money ${client} owes you is not something to pay: it is shown here so you see it arrive. Nothing is paid by itself.`,
    },
    detail: first ? detailOf(first, seat) : null,
  };
}
