/** A bill that the company pays for itself: how it stands to its order and to the budget, and who decided. */

import { decideWord } from '#shared/budget/words/states';
import { capitalize, joinPresent, plural } from '#shared/text';
import { dayLong, dayTime, nearTime } from '#shared/written-days';
import { money0, money2 } from '#shared/written-money';
import type { Bill, Fact, Order, Seat } from '../records';
import {
  ADDS_NOTHING,
  accountWords,
  checkSentence,
  estimateOf,
  factsOf,
  isOnAdvance,
  isPaid,
  isToReview,
  landedWords,
  levelChip,
  lineWords,
  linkWords,
  ownOrder,
  payerOf,
  todayOf,
  whoPaysFirst,
} from '../words';
import { paidFact, TWO_ACTS } from './apa';
import { type Section, section } from './sections';

/**
 * Describes a bill that the company pays itself: its facts, its tie to an order, its effect on the
 * budget, and the decisions or the payment ahead. The sections come in a fixed order, the link
 * first; recorded approvals bring the decisions, and a bill to review without any brings the
 * payment instead, so these two never stand together. The budget line is told in one place: where
 * the check already has a sentence, the facts and the decisions leave the line out. Conditions
 * that fail are passed on as false or null pieces, which the helpers are given to drop.
 */
export function twoActs(bill: Bill, seat: Seat): string {
  const { canApprove, canPay, approverName } = seat;
  // Past review, or for a seat that neither approves nor pays, the plain sentence is enough.
  if (!isToReview(bill) || (!canApprove && !canPay)) return TWO_ACTS;
  // Takes off the full stop so that the sentence can go on after a colon.
  const start = TWO_ACTS.slice(0, -1);
  if (!canPay) return `${start}: you decide; ${payerOf(seat)} pays once it is approved.`;
  // From here on the seat can pay. If it can approve as well, it reads that the bill is decided
  // first, and that it pays afterwards.
  const decided = canApprove ? 'the bill is decided first' : `${approverName || 'the approver'} decides`;
  return `${start}: ${decided}; you pay it once it is approved.`;
}

export function ordinaryFacts(bill: Bill, seat: Seat): Fact[] {
  const { invoice, onTolvik, issueDate, receivedAt, due, reference, check, order } = bill;
  const toReview = isToReview(bill);
  const byMail = bill.channel === 'mail';
  // The hour matters while the bill is under review or has a check; otherwise the day is enough. A
  // bill that did not come by mail gives false, and so no such fact.
  const arrived =
    byMail && receivedAt && (toReview || check ? dayTime(receivedAt, seat.tz) : dayLong(receivedAt, seat.tz));
  return factsOf(
    ['Invoice', invoice, 'mono'],
    [onTolvik ? 'Issued' : 'Dated', issueDate && dayLong(issueDate)],
    [toReview ? 'Arrived by mail-in' : 'Came by mail-in', arrived],
    ['Mail-in address', toReview && byMail && seat.mailAddress, 'mono'],
    ['Due', due && dayLong(due)],
    ['Reference', onTolvik && reference, 'mono'],
    ['Line', !order && !checkSentence(bill) && lineWords(bill)],
    ['State', bill.state === 'approved' && bill.restMinor !== 0 && 'Approved · not paid yet'],
    ['Paid', isPaid(bill) && paidFact(bill, seat)],
  );
}

/**
 * Any result other than a new approval stays silent.
 */
function toleranceWords({ tolerance }: Order): string | null {
  return tolerance?.result === 'reapprove' ? tolerance.words : null;
}

function landedSection(bill: Bill, order: Order): Section {
  // Tests for null, so a landed cost of 0 is still written.
  const cost = order.landedMinor !== null && `landed cost ${money2(order.landedMinor, order.currency)}`;
  const words = `${capitalize(landedWords(bill))} of ${order.number ?? 'its order'}`;
  return section('link', {
    chip: { text: 'Landed cost', tone: 'line' },
    lines: [joinPresent([words, cost]), 'A landed cost never proposes or closes the order.'],
  });
}

function proposedSection(bill: Bill, order: Order, seat: Seat): Section {
  const { number, title, approvedAt, sentAt, landedMinor, currency } = order;
  const estimate = estimateOf(order, bill);
  // Equal means equal to the minor unit: 120000 against an estimate of 120001 already reads
  // “likely amount”.
  const near = bill.amountMinor === order.estMinor ? 'same amount' : 'likely amount';
  // Everything hangs on the estimate: without it the row goes, along with the times of approval
  // and sending.
  const ordered =
    estimate &&
    joinPresent([
      estimate,
      approvedAt && `approved ${dayTime(approvedAt, seat.tz)}`,
      seat.lanternwick && sentAt && `sent ${nearTime(sentAt, seat.tz, approvedAt ?? seat.now)}`,
    ]);
  return section('link', {
    title: 'Order',
    chip: { text: 'Proposed', tone: 'warn' },
    rows: factsOf(['Order', joinPresent([number, title])], ['Ordered', ordered]),
    lines: [
      linkWords(bill),
      `Proposed by Tolvik: same supplier, ${near}. A person confirms; Tolvik never links it alone.`,
      order.creditWords,
      toleranceWords(order),
      landedMinor !== null &&
        `The landed costs of ${number ?? 'the order'} are separate bills: they roll into its landed cost, ${money2(landedMinor, currency)}.`,
    ],
  });
}

/**
 * With no piece present it returns before the full stop is added, so no line consists of a lone
 * full stop.
 */
function sentence(...pieces: (string | null | undefined | false)[]): string | null {
  const words = joinPresent(pieces);
  return words && `${words}.`;
}

/**
 * Three wordings, tried in turn: an exact link on the service, a confirmed link still under
 * review, and a match for the rest.
 */
function linkedLines(bill: Bill, order: Order, seat: Seat): (string | null | undefined | false)[] {
  const { number, link, lines, title, forLabel, sentAt, receivedAt, checkWords } = order;
  // An order with 0 lines gives false, and the count is left out.
  const counted = lines > 0 && plural(lines, 'line');
  if (bill.onTolvik && link === 'exact') {
    const named = forLabel ? `The order for the ${forLabel}` : title && `The order: ${title}`;
    return [linkWords(bill), sentence(named, counted, sentAt && `sent ${dayTime(sentAt, seat.tz)}`)];
  }
  // Once an approval is recorded, a confirmed link falls through to the wording of a match.
  if (link === 'confirmed' && bill.approvals.length === 0 && isToReview(bill)) {
    return [joinPresent([`From its order: ${number ?? 'an order'}`, estimateOf(order, bill)])];
  }
  return [
    joinPresent(['Matched to its order', number], ' '),
    sentence(title, counted, receivedAt && `received ${dayTime(receivedAt, seat.tz)}`),
    checkWords && `The order check read “${checkWords}”.`,
  ];
}

function cameBy({ channel, onTolvik }: Bill): string {
  // Being on the service wins over the channel; any channel but mail counts as by hand.
  if (onTolvik) return 'through Tolvik';
  return channel === 'mail' ? 'by mail-in' : 'by hand';
}

function noOrderSection(bill: Bill, { canApprove, canPay }: Seat): Section {
  // Answered first: while an order may still fit, the bill must not be told as one without an
  // order.
  if (bill.mayBeFromOrder) {
    const waits =
      'An order of this supplier waits for its bill. A deposit, the bill of a part and the invoice after a pro forma are from it too.';
    return section('link', { title: 'Order', lines: [linkWords(bill), waits] });
  }
  // Speaks to the seat only if it approves and does not pay. With a budget line, the text under
  // review becomes “It matches no order, so it counts on its line once you approve it.”
  const approves = canApprove && !canPay ? 'you approve it' : 'it is approved';
  // A personal company has no budget, and not every bill of a yacht has a line.
  const counts = bill.line && `so it counts on its line once ${approves}`;
  // Needs both a line and an approval, as nothing has counted before one is given.
  const counted = bill.line && bill.approvals.length > 0 && 'it counted on its line when it was approved';
  const told = isToReview(bill)
    ? `${joinPresent(['It matches no order', counts], ', ')}.`
    : `${joinPresent([`A bill that came ${cameBy(bill)} and matches no order`, counted], '; ')}.`;
  return section('link', { chip: { text: 'No order', tone: 'line' }, lines: ['Not from an order', told] });
}

function linkSection(bill: Bill, seat: Seat): Section {
  const { order, landed } = bill;
  // The order of the tests matters. The sections below need an order, so its absence is settled
  // first; a landed cost comes before a proposed link, so it is never offered for confirming. What
  // remains shares one chip, a link that a person confirmed included.
  if (!order) return noOrderSection(bill, seat);
  if (landed) return landedSection(bill, order);
  if (order.link === 'proposed') return proposedSection(bill, order, seat);
  return section('link', {
    chip: { text: 'Exact link', tone: 'ok' },
    lines: [...linkedLines(bill, order, seat), order.creditWords, toleranceWords(order)],
  });
}

function budgetSection(bill: Bill): Section | null {
  const title = 'Budget';
  // Returns before the check and the order are looked at, because money from the advance stays out
  // of the budget altogether.
  if (isOnAdvance(bill)) {
    const what = bill.order ? 'this order' : 'this bill';
    const lines = [`The charterer’s advance pays for ${what}, so it never counts in the budget.`];
    return section('budget', { title, lines, rows: factsOf(['For', bill.order?.forLabel]) });
  }
  const check = checkSentence(bill);
  const order = ownOrder(bill);
  if (order) {
    const estimate = estimateOf(order, bill);
    // Cents are dropped only when there are none: 120000 can be written in whole units, while
    // 120050 keeps the wording of the estimate.
    const isWhole = bill.onTolvik && order.estMinor % 100 === 0;
    const counted = isWhole ? money0(order.estMinor, order.currency || bill.currency) : estimate;
    // Passed on only if the order has an approval time and an estimate, so a missing estimate
    // never ends up inside the sentence.
    const told = `The ${counted} counted when ${order.number ?? 'the order'} was approved; this bill takes the order’s place.`;
    const line = check ?? `${bill.line?.name ?? 'Its line'} · from its order`;
    return section('budget', {
      title,
      chip: levelChip(bill) ?? (order.approvedAt ? ADDS_NOTHING : null),
      lines: [line, order.approvedAt && estimate && told],
    });
  }
  // Reached only without an order of its own, so the check stands alone here.
  if (check) return section('budget', { title, chip: levelChip(bill), lines: [check] });
  // With no check, the line is worth a section only under review or beside an order; otherwise
  // null tells the caller to leave the budget out.
  return isToReview(bill) || bill.order ? section('budget', { title, lines: [lineWords(bill)] }) : null;
}

function decidedSection(bill: Bill, seat: Seat): Section {
  const { approvals, order, state, due, vatExempt, currency } = bill;
  // True only for an approved bill seen by a seat that cannot pay; it switches both the payer row
  // and the closing sentence.
  const awaitsPayer = state === 'approved' && !seat.canPay;
  const payer = payerOf(seat);
  const account = accountWords(seat, 'operating', currency);
  // Your own approval without a time is written as of now, while that of another person just loses
  // its time. The fixed pair type lets the rows be spread into factsOf.
  const rows = approvals.map(({ isMe, by, at, via }) => {
    const byMe = joinPresent(['you', nearTime(at ?? seat.now, seat.tz, seat.now), via === 'touch_id' && 'Touch ID']);
    return ['Approved', isMe ? byMe : joinPresent([by, at && dayTime(at, seat.tz)])] as const;
  });
  // The forecast line needs an approved bill with a due date that is not on the advance. Overdue
  // means before today: a bill due today still reads as placed on its due date.
  return section('decisions', {
    title: 'Decisions',
    rows: factsOf(...rows, ['Pays', awaitsPayer && joinPresent([payer, due && `due ${dayLong(due)}`])]),
    lines: [
      !order && !checkSentence(bill) && lineWords(bill),
      awaitsPayer ? `Approval never pays by itself: ${payer} pays it on its due date from ${account}.` : TWO_ACTS,
      vatExempt && `0% VAT on every line, “${vatExempt}”.`,
      state === 'approved' &&
        due &&
        !isOnAdvance(bill) &&
        `The cash forecast places it ${due < todayOf(seat) ? 'today, as it is overdue.' : `on its due date, ${dayLong(due)}.`}`,
    ],
  });
}

function paymentSection(bill: Bill, seat: Seat): Section {
  const pays = joinPresent([whoPaysFirst(seat), bill.due && `due ${dayLong(bill.due)}`]);
  return section('payment', { title: 'Payment', lines: [twoActs(bill, seat)], rows: factsOf(['Pays', pays]) });
}

export function ordinarySections(bill: Bill, seat: Seat): Section[] {
  // Built ahead of the list because it may be null, and a budget section without lines is dropped
  // even if it has a chip.
  const budget = budgetSection(bill);
  return [
    linkSection(bill, seat),
    ...(budget && budget.lines.length > 0 ? [budget] : []),
    ...(bill.approvals.length > 0 ? [decidedSection(bill, seat)] : []),
    ...(bill.approvals.length === 0 && isToReview(bill) ? [paymentSection(bill, seat)] : []),
  ];
}

export function ordinaryNotes({ reinvoiced, state, infoNeeded, denied, withdrawnBy }: Bill): string[] {
  // The number of the new bill is preferred, with its invoice as the fallback.
  const number = reinvoiced && (reinvoiced.number ?? reinvoiced.invoice);
  // Each note stands for itself, so several can show at once. A rejection without a reason keeps
  // only its first word.
  const notes = [
    reinvoiced && joinPresent(['Re-invoiced', number]),
    state === 'needs_info' &&
      infoNeeded &&
      joinPresent([`Needs info: ${infoNeeded.what}`, infoNeeded.to && `asked of ${infoNeeded.to}`]),
    state === 'denied' && joinPresent([decideWord('rejected'), denied?.reason], ': '),
    withdrawnBy === 'tolvik' && 'The supplier cancelled this invoice.',
  ];
  // Removes what failed conditions left behind, such as false, null or undefined, and narrows the
  // type to strings.
  return notes.filter((note) => typeof note === 'string');
}
