/** A bill that is paid from a charterer's advance: the refund of what is left of it, or what the yacht repays it. */

import { pointer } from '#shared/budget/words/screen-formats';
import { unique } from '#shared/collections';
import { dayParts, monthOf } from '#shared/days';
import { groupIban } from '#shared/iban';
import { joinPresent } from '#shared/text';
import { dayIn, dayLong, dayTime } from '#shared/written-days';
import { money0, money2 } from '#shared/written-money';
import { roleWords } from '../../../../approvals/model/words';
import type { Bill, Fact, Seat } from '../records';
import { accountWords, factsOf, firstApproval, isOpen, isPaid, isToReview, paidElsewhere, payerOf } from '../words';
import { type Section, section } from './sections';

/**
 * Puts into words a bill that is settled through an APA: its facts, the statement behind it, who
 * decides and pays, and what has happened so far. The bill and the seat go in, and plain facts and
 * sections come out; nothing is stored or changed on the way. Amounts stay in minor units until a
 * row is written, and times are written in the time zone of the seat. The statement can be absent,
 * so whatever reads it has a form without it. What an earlier statement refunded is derived in one
 * place, which the statement rows and the history share.
 */
type Statement = NonNullable<Bill['apa']>;

/**
 * The full stop must stay at the end: twoActs cuts off the last character to carry the sentence
 * on.
 */
export const TWO_ACTS = 'Approval and payment are two acts.';

/** "3–10 Oct", "28 Sep–5 Oct" */
export function shortRange(from: string, until: string): string {
  // Within one month the first day goes without its month; across two months both ends carry
  // theirs.
  return monthOf(from) === monthOf(until) ? `${dayParts(from).date}–${dayIn(until)}` : `${dayIn(from)}–${dayIn(until)}`;
}

/** What went back on the first statement, when this one settles the rest. */
export function refundedBefore({ dueBackMinor, heldBackMinor, refundMinor }: Statement): number {
  // With 500000 due back, 50000 held back and 120000 to refund now, 330000 went back earlier.
  // Where the three agree the result is 0, and it is never negative, so callers can test for more
  // than 0.
  return Math.max(0, dueBackMinor - heldBackMinor - refundMinor);
}

/** Where and when the charter was. */
export function charterWords({ place, from, until }: Statement): string {
  // The dates are written only when both ends are known; one alone is left out.
  return joinPresent([place, from && until && shortRange(from, until)], ' ');
}

/**
 * Only a refund names who drafted it and who acknowledged it. Another kind gets the time and, if
 * it has a statement, the mention of it.
 */
export function draftedWords({ kind, createdAt, apa }: Bill, seat: Seat): string {
  const at = createdAt ? dayTime(createdAt, seat.tz) : '';
  if (kind !== 'apa_refund') return joinPresent([at, apa && 'from the statement']);
  // The phrase starts with its own space because it is glued straight onto the sentence; a
  // statement nobody acknowledged adds nothing.
  const acknowledged =
    apa?.acknowledged && ` acknowledged by ${apa.acknowledged.by} on ${dayTime(apa.acknowledged.at, seat.tz)}`;
  return `${at} by Tolvik, from the statement${acknowledged ?? ''}`;
}

/** When it was paid, by whom and how. */
export function paidFact(bill: Bill, seat: Seat): string | null {
  const { paid } = bill;
  if (!paid) return null;
  // An exact time wins over a bare day. The day is written without the time zone, as it has no
  // hour to convert.
  const when = paid.at ? dayTime(paid.at, seat.tz) : paid.on && dayLong(paid.on);
  const elsewhere = paidElsewhere(bill);
  // Whoever marked it paid has not paid it.
  if (elsewhere) return joinPresent([when, elsewhere]);
  // The words for you come before any name; with neither, the fact keeps just the time and the
  // means.
  const by = paid.byMe ? 'by you' : paid.byName && `by ${paid.byName}`;
  return joinPresent([when, by, paid.via === 'touch_id' && 'with Touch ID']);
}

export function apaFacts(bill: Bill, seat: Seat): Fact[] {
  const { reference, iban, currency, createdAt, paid, from } = bill;
  // Splits the facts in two: payment and matching show once the bill is paid, the drafting only
  // until then.
  const isSettled = isPaid(bill);
  return factsOf(
    ['Paid', isSettled && paidFact(bill, seat)],
    ['Reference', reference, 'mono'],
    ['IBAN', iban && groupIban(iban), 'mono'],
    ['Paid from', accountWords(seat, from, currency)],
    ['Matched', isSettled && paid?.matchedOn && dayLong(paid.matchedOn, seat.tz)],
    ['Drafted', !isSettled && createdAt && draftedWords(bill, seat)],
  );
}

/** A broker may acknowledge it as the company alone. */
function acknowledgedBy({ by, company }: NonNullable<Statement['acknowledged']>): string {
  // When the person and the company are the same words, they are written once.
  return joinPresent(unique([by, company]), ', ');
}

function statementSection(apa: Statement, currency: string, seat: Seat): Section {
  // What is taken off is passed in as a negative, so the rows read as a sum: 5,000 due back, less
  // 500 held back, less 3,300 refunded before, leaves 1,200 to refund now.
  const amount = (minor: number) => money2(minor, currency);
  const { place, from, until, statementOn, acknowledged, leftoversMinor, heldBackMinor, heldBackWhat } = apa;
  // Leftovers appear only in the label of the row; the spent amount is written as it is stored.
  const leftovers = leftoversMinor === 0 ? '' : `, less ${money0(leftoversMinor, currency)} of leftovers`;
  return section('statement', {
    title: joinPresent([
      place,
      from && until && shortRange(from, until),
      'APA',
      statementOn && `statement of ${dayLong(statementOn)}`,
    ]),
    lines: [
      acknowledged && `Acknowledged by ${acknowledgedBy(acknowledged)}, on ${dayTime(acknowledged.at, seat.tz)}.`,
    ],
    rows: factsOf(
      ['Received', amount(apa.receivedMinor)],
      [`Spent${leftovers}`, amount(-apa.spentMinor)],
      ['Due back', amount(apa.dueBackMinor)],
      [heldBackWhat ? `Held back · ${heldBackWhat} to come` : 'Held back', heldBackMinor > 0 && amount(-heldBackMinor)],
      ['Refunded before', refundedBefore(apa) > 0 && amount(-refundedBefore(apa))],
      ['Refund now', amount(apa.refundMinor)],
    ),
  });
}

function approvalFacts(bill: Bill, seat: Seat): Fact[] {
  const { me, canApprove, approverName, approverRole, lanternwick } = seat;
  const approval = firstApproval(bill);
  const at = approval?.at && dayTime(approval.at, seat.tz);
  // Has to come before the general case, which would also match and say “By you”.
  if (approval?.isMe && approval.via && lanternwick) {
    return factsOf(['Approved by', pointer('decided_on_lanternwick', { by: me.name })], ['When', at]);
  }
  if (approval) {
    const byMe = ['By you', at, approval.via === 'touch_id' && 'with Touch ID'];
    return factsOf(['Approved', joinPresent(approval.isMe ? byMe : [approval.by, at])]);
  }
  // A bill that is past review without a recorded approval gets no row, since nobody is left to
  // decide it.
  if (!isToReview(bill)) return [];
  // The seat describes its own role if it can approve, otherwise the approver it knows of; an
  // unknown role drops the second half.
  const decider = canApprove
    ? ['You', `the ${roleWords(me.role, me.dept, me.lead)} approves bills`]
    : [approverName || 'The approver', approverRole && `the ${approverRole} approves bills`];
  return factsOf(['Who decides', joinPresent(decider)]);
}

function decisionsSection(bill: Bill, seat: Seat): Section {
  // Counts recorded approvals and does not look at the state of the bill.
  const isApproved = bill.approvals.length > 0;
  const payer = payerOf(seat, 'The payer');
  const approval = seat.canApprove ? 'your approval' : 'the approval';
  // While there is no approval yet, a payer other than you is named with the condition, as in “The
  // payer, after your approval”.
  const pays = seat.canPay ? 'You' : `${payer}${isApproved ? '' : `, after ${approval}`}`;
  const account = bill.from === 'apa' ? ' from the APA account' : '';
  // Used only for an open, approved bill whose payment is not up to this seat.
  const settles = `${payer} pays it${account}; the bank line with its reference settles it.`;
  return section('decisions', {
    title: 'Decisions',
    rows: [...approvalFacts(bill, seat), ...factsOf(['Pays', isOpen(bill) && pays])],
    lines: [
      joinPresent([TWO_ACTS, isOpen(bill) && isApproved && !seat.canPay && settles], ' '),
      'APA money is the charterer’s: never in the budget or in Cash.',
    ],
  });
}

function approvalStep(bill: Bill, seat: Seat): [string, string] | null {
  const approval = firstApproval(bill);
  // The approval still to come is dated with the present time of the seat, and only shown to
  // whoever can give it.
  if (!approval) return isToReview(bill) && seat.canApprove ? [dayTime(seat.now, seat.tz), 'You approve'] : null;
  const byMe = joinPresent(['Approved by you', approval.via === 'touch_id' && 'with Touch ID'], ' ');
  // An approval without a time keeps its step, with an empty label.
  return [approval.at ? dayTime(approval.at, seat.tz) : '', approval.isMe ? byMe : `Approved by ${approval.by}`];
}

/** What happened, each with its time. */
export function apaHistory(bill: Bill, seat: Seat): Fact[] {
  const { kind, apa, createdAt, paid } = bill;
  const acknowledged = apa?.acknowledged;
  const paidByMe = joinPresent([`Paid by you, ${seat.me.name}`, paid?.via === 'touch_id' && 'with Touch ID'], ', ');
  // The steps stand in this order and are not sorted by time. A refund before this one makes it
  // statement 2; with 0 refunded before it is statement 1.
  const steps: ([string, string] | null | undefined | '')[] = [
    apa?.sentAt && [dayTime(apa.sentAt, seat.tz), `Statement ${refundedBefore(apa) > 0 ? 2 : 1} sent to the broker`],
    acknowledged && [dayTime(acknowledged.at, seat.tz), `Acknowledged by ${acknowledgedBy(acknowledged)}`],
    createdAt && [
      dayTime(createdAt, seat.tz),
      kind === 'apa_refund' ? 'Refund drafted by Tolvik in To Pay' : 'Refund drafted in To Pay',
    ],
    approvalStep(bill, seat),
    paid?.at && [dayTime(paid.at, seat.tz), paid.byMe ? paidByMe : `Paid by ${paid.byName || 'the payer'}`],
    paid?.matchedOn && [dayLong(paid.matchedOn, seat.tz), 'Matched with its reference: the refund is settled'],
  ];
  // Steps that did not happen are null, undefined, false-like or empty here, and drop out.
  return steps.flatMap((step) => (step ? [{ label: step[0], value: step[1] }] : []));
}

export function apaSections(bill: Bill, seat: Seat): Section[] {
  // Built first, so that a bill with no steps gets no empty history section.
  const history = apaHistory(bill, seat);
  return [
    ...(bill.apa ? [statementSection(bill.apa, bill.currency, seat)] : []),
    decisionsSection(bill, seat),
    ...(history.length > 0
      ? [section('history', { title: isPaid(bill) ? 'The refund' : 'What happened', rows: history })]
      : []),
  ];
}
