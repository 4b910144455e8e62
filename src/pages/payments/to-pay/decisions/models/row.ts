/** One bill as a row of To Pay. */

import { joinPresent } from '#shared/text';
import { dayLong, dayTime } from '#shared/written-days';
import type { Bill, Chip, Seat } from './records';
import {
  approvedWords,
  billTitle,
  checkSentence,
  firstApproval,
  isApa,
  isPaid,
  isSaidPaid,
  isToReview,
  isUnknownMail,
  knownAmount,
  landedWords,
  levelChip,
  lineWords,
  linkWords,
  ownOrder,
  paidElsewhere,
  restWords,
  SAID_PAID,
  stateChip,
  UNKNOWN_SENDER,
} from './words';

/**
 * Turns a bill into one To Pay row: a title, a sub line, an amount and chips. The sub line is a
 * list of pieces in which a fact that does not apply is left falsy and drops out when joined. Mail
 * from an unknown sender and APA bills have wordings of their own; the rest share an opening and
 * then divide into paid and unpaid. The order-bills view also starts from this row and overrides
 * parts of it.
 */
export interface ToPayRow {
  bill: string;
  title: string;
  sub: string;
  /** Null while none is known. */
  amountMinor: number | null;
  currency: string;
  chips: Chip[];
}

/**
 * The order of the pieces is the order of reading; a falsy one stands for a fact that does not
 * apply.
 */
type Pieces = (string | null | undefined | false)[];

/**
 * The last piece appears only if the seat may do both acts, since it offers them together.
 */
function mailPieces({ can, receivedAt }: Bill, seat: Seat): Pieces {
  return [
    'Mail · not a Tolvik user',
    receivedAt && `arrived ${dayTime(receivedAt, seat.tz)}`,
    can.accept && can.discard && 'Accept or Discard',
  ];
}

function apaPieces(bill: Bill, seat: Seat): Pieces {
  const { kind, createdAt, state, paid, due } = bill;
  const approval = firstApproval(bill);
  // A payment with a known time closes the line. Otherwise the due date does, but not while the
  // bill is under review.
  const end =
    isPaid(bill) && paid?.at
      ? joinPresent([`paid ${dayTime(paid.at, seat.tz)}`, paid.via === 'touch_id' && 'with Touch ID'], ' ')
      : due && state !== 'to_review' && `due ${dayLong(due)}`;
  return [
    kind === 'apa_refund' ? 'APA refund · client account' : 'The yacht repays the APA',
    createdAt && `drafted ${dayTime(createdAt, seat.tz)}`,
    approval && state !== 'to_review' && approvedWords(approval, seat),
    end,
  ];
}

function paidPieces(bill: Bill): Pieces {
  const { paid, reference, invoice, due, onTolvik } = bill;
  const order = ownOrder(bill);
  // The reference given with the payment wins, then the bill's own, then the invoice number; empty
  // strings are passed over too.
  const quoted = paid?.reference || reference || invoice;
  const fromOrder = order && joinPresent(['from its order', order.number], ' ');
  const elsewhere = paidElsewhere(bill);
  if (elsewhere) return [fromOrder, elsewhere, due && `was due ${dayLong(due)}`];
  if (!onTolvik || !quoted) return [fromOrder, quoted && `reference ${quoted}`, due && `was due ${dayLong(due)}`];
  // Strictly earlier, so a payment on the due day is not early. A payment that was not early on
  // this path leaves the due date out.
  const isEarly = due && paid?.on && paid.on < due;
  return [fromOrder, `paid with its reference ${quoted}${isEarly ? ` before its due date (${dayLong(due)})` : ''}`];
}

/**
 * A landed bill gives no piece here because ordinaryPieces has already named its order. Without an
 * order, the link words appear only during review.
 */
function orderPiece(bill: Bill, toReview: boolean): string | false {
  const { order, landed, onTolvik } = bill;
  if (!order) return toReview && !landed && linkWords(bill);
  if (landed) return false;
  const arrived = onTolvik ? 'from its order' : 'matched to its order';
  return joinPresent([order.link === 'proposed' ? 'proposed for' : arrived, order.number], ' ');
}

/**
 * Arrival by mail is told during review and the approval after it, so the two do not appear
 * together. The check sentence stays after review only for a bill with its own order.
 */
function unpaidPieces(bill: Bill, seat: Seat): Pieces {
  const { issueDate, onTolvik, channel, receivedAt, due } = bill;
  const toReview = isToReview(bill);
  const approval = firstApproval(bill);
  return [
    restWords(bill),
    issueDate && `${onTolvik ? 'issued' : 'dated'} ${dayLong(issueDate)}`,
    toReview && channel === 'mail' && receivedAt && `arrived by mail-in ${dayTime(receivedAt, seat.tz)}`,
    !toReview && approval && approvedWords(approval, seat),
    due && `due ${dayLong(due)}`,
    orderPiece(bill, toReview),
    (toReview || ownOrder(bill)) && checkSentence(bill),
  ];
}

/**
 * The purpose stands in only where there is no order. A paid bill with money back takes the unpaid
 * wording, so that restWords is included.
 */
function ordinaryPieces(bill: Bill, seat: Seat): Pieces {
  const { onTolvik, forWords, order, landed } = bill;
  return [
    onTolvik && 'on Tolvik',
    !order && forWords,
    order && landed ? joinPresent([landedWords(bill), order.number], ' of ') : lineWords(bill),
    ...(isPaid(bill) && !bill.moneyBack ? paidPieces(bill) : unpaidPieces(bill, seat)),
  ];
}

/**
 * The unknown sender is tested first, so such a bill gets the mail wording whatever else it is.
 */
function piecesOf(bill: Bill, seat: Seat): Pieces {
  if (isUnknownMail(bill)) return mailPieces(bill, seat);
  return isApa(bill) ? apaPieces(bill, seat) : ordinaryPieces(bill, seat);
}

export function rowOf(bill: Bill, seat: Seat): ToPayRow {
  // The level matters only before payment and against the bill's own order; below, it becomes a
  // chip only when it reads "Adds nothing".
  const level = !isPaid(bill) && ownOrder(bill) ? levelChip(bill) : null;
  // The state chip goes last and is there for every bill; the others are left out when they do not
  // apply.
  const chips = [
    level?.text === 'Adds nothing' && level,
    isSaidPaid(bill) && SAID_PAID,
    isUnknownMail(bill) && UNKNOWN_SENDER,
    stateChip(bill, seat),
  ];
  return {
    bill: bill.bill,
    title: billTitle(bill),
    sub: joinPresent(piecesOf(bill, seat)),
    amountMinor: knownAmount(bill),
    currency: bill.currency,
    chips: chips.filter((chip) => chip !== false && chip !== null),
  };
}
