/** What is said of an advance after its charter: the statement's rows, the banner, the table's cell and the refund's days. */

import type { ApaRefund, Statement, TrueUp } from '#shared/provisioning/charter';
import { joinPresent } from '#shared/text';
import { dayLong, dayTime } from '#shared/written-days';
import type { TimeZone } from '#shared/zones';
import { screenMoney2 } from '../../words/money';
import { type ApaAfter, heldFor, waitingLateBill } from './after';

/**
 * The amount is signed: what lowers the sum due back or the refund is stored as a minus.
 */
type Row = [label: string, minor: number];

/**
 * Reads from top to bottom like a sum. Received 2,000,000 less spent 1,500,000 leaves 500,000 due
 * back; holding back 45,000 leaves a refund of 455,000. Rows for top-ups, leftovers and money held
 * back appear only when they have an amount, but the last row is always there: the top-up when one
 * is due, otherwise the refund, even at zero.
 */
export function statementRows(statement: Statement): Row[] {
  const { received_minor, topups_minor = 0, spent_minor, leftovers_minor, due_back_minor } = statement;
  const { holdback_minor, refund_now_minor, top_up_due_minor, note } = statement;
  const thing = heldFor(note);
  const rows: (Row | false)[] = [
    ['Received', received_minor],
    topups_minor > 0 && ['Top-ups', topups_minor],
    ['Spent', spent_minor],
    leftovers_minor !== 0 && ['Leftovers bought back by the yacht', -leftovers_minor],
    ['Due back', due_back_minor],
    holdback_minor !== 0 && [joinPresent(['Held back', thing && `the ${thing} to come`]), -holdback_minor],
    top_up_due_minor > 0 ? ['Top-up due', top_up_due_minor] : ['Refund now', refund_now_minor],
  ];
  return rows.filter((row) => row !== false);
}

type Late = NonNullable<ApaAfter['late']>;

/**
 * The arrival goes before the bill's own date. With neither day the answer is empty, and `apaCell`
 * trims the space this leaves.
 */
export function lateDayWords({ arrived_on, on }: Pick<Late, 'arrived_on' | 'on'>): string {
  if (arrived_on) return `arrived ${dayLong(arrived_on)}`;
  return on ? `dated ${dayLong(on)}` : '';
}

export function chartererOwes(minor: number, currency: string): string {
  return minor > 0
    ? `${screenMoney2(minor, currency)} is due from the charterer.`
    : 'Nothing is due from the charterer.';
}

/**
 * Compares the bill with its estimate where there was one: 52,000 against 45,000 reads "€70.00
 * above the €450.00 estimate". With no estimate it names the whole sum held back instead. The
 * refund is announced for the statement that follows this one, hence `seq + 1`.
 */
function lateBanner(name: string, late: Late, { seq, note, holdback_minor }: Statement, currency: string) {
  const money = (minor: number) => screenMoney2(minor, currency);
  const difference = late.actual_minor - late.estimate_minor;
  const side =
    late.estimate_minor > 0
      ? `${money(Math.abs(difference))} ${difference < 0 ? 'below' : 'above'} the ${money(late.estimate_minor)} estimate held back`
      : `against the ${money(holdback_minor)} held back`;
  const bill = joinPresent([late.supplier, late.number, money(late.actual_minor)], ' ');
  const order = late.order ? ` for ${late.order}` : '';
  return {
    title: `${name}: the ${heldFor(note) ?? 'late bill'} arrived`,
    sub: `${bill}${order}, ${side}: refund ${money(late.refund_minor)} on statement ${seq + 1}. ${chartererOwes(late.due_from_charterer_minor, currency)}`,
    act: 'true_up' as const,
  };
}

/** The next step of a close, while there is one. */
export function apaBanner(name: string, span: string, after: ApaAfter, currency: string) {
  const { statement, ack, refund, sentWords } = after;
  const late = waitingLateBill(after);
  // Must come before the check on the refund: the first refund may be matched long before the late
  // bill is settled, and the banner would then vanish with a step still open.
  if (late) return lateBanner(name, late, statement, currency);
  if (!ack || !refund || refund.state === 'matched') return null;
  const money = (minor: number) => screenMoney2(minor, currency);
  const thing = heldFor(statement.note);
  // The sentence below has its own "sent", so "sent Tue 5 Aug 09:00 · acknowledged 15:10" becomes
  // "Tue 5 Aug 09:00, acknowledged 15:10".
  const when = sentWords.replace(/^sent /, '').replace(' · acknowledged ', ', acknowledged ');
  const held =
    statement.holdback_minor > 0 && `${money(statement.holdback_minor)} held back${thing ? ` for the ${thing}` : ''}`;
  const settles =
    statement.top_up_due_minor > 0
      ? `top-up due ${money(statement.top_up_due_minor)}`
      : `refund now ${money(statement.refund_now_minor)}`;
  return {
    title: `${name} · ${span} is closed`,
    sub: `${joinPresent([`Statement ${statement.seq} sent ${when}: ${settles}`, held])}.`,
    act: 'close' as const,
  };
}

/**
 * Takes the first that applies: the due day while there is no refund, the day it was paid, the day
 * it is expected. A sent refund that lacks its day falls through to the expected one.
 */
export function refundNext(refund: ApaRefund | null, dueOn: string | null): string {
  if (!refund && dueOn) return `due ${dayLong(dueOn)}`;
  if (refund?.state === 'sent' && refund.on) return `paid ${dayLong(refund.on)}`;
  if (refund?.expected_on && refund.state !== 'matched') return `expected ${dayLong(refund.expected_on)}`;
  return 'next';
}

/** The days of a refund: approved, paid and matched, or when it is to come. Empty while nothing is known. */
export function refundDays(refund: ApaRefund | null, timeZone: TimeZone, dueOn: string | null): string {
  if (!refund) return dueOn ? `due ${dayLong(dueOn)}` : '';
  const { approved, state, on, expected_on, matched_on } = refund;
  // A matched refund has been paid as well, so it shows both days. Once paid, the expected day is
  // not shown, even if the paid day is unknown.
  const isPaid = state === 'matched' || state === 'sent';
  const day = isPaid ? on && `paid ${dayLong(on)}` : expected_on && `expected ${dayLong(expected_on)}`;
  return joinPresent([
    approved?.at && `approved ${dayLong(approved.at, timeZone)}`,
    day,
    state === 'matched' && joinPresent(['matched', matched_on && dayLong(matched_on)], ' '),
  ]);
}

/** The words in a chip, and those beside it. */
export function apaCell(after: ApaAfter, currency: string): { chip: string; sub: string } {
  // Tries three cases in order: a waiting late bill, a matched refund, and an advance still being
  // settled. The first must lead, since a matched refund would otherwise hide the bill.
  const { word, statement, refund, dueOn, ack, heldMinor } = after;
  const { seq, refund_now_minor, top_up_due_minor } = statement;
  const money = (minor: number) => screenMoney2(minor, currency);
  const held = heldMinor > 0 && `${money(heldMinor)} held back`;
  const late = waitingLateBill(after);
  const isMatched = refund?.state === 'matched';
  if (late) {
    const which = late.number ?? `from ${late.supplier ?? 'the supplier'}`;
    const minor = refund?.minor ?? refund_now_minor;
    // While a late bill waits, `word` is "Late bill"; a matched first refund turns it into
    // "Settled", and the bill is then told beside the chip.
    const chip = joinPresent([
      isMatched ? 'Settled' : word,
      minor > 0 && `refund ${money(minor)} ${refund?.state ?? 'due'}`,
    ]);
    return {
      chip,
      sub: joinPresent([held, `late bill ${which} ${money(late.actual_minor)} ${lateDayWords(late)}`.trimEnd()]),
    };
  }
  if (isMatched) {
    const what = refund.kind === 'top_up' ? 'top-up' : 'refund';
    return { chip: `Settled · ${what} ${money(refund.minor)} matched`, sub: held || '' };
  }
  const refunds =
    refund_now_minor > 0 ? `refund ${money(refund_now_minor)} ${refundNext(refund, dueOn)}` : 'nothing to refund now';
  // A top-up replaces the refund words altogether, so the two are not named together.
  const settles = top_up_due_minor > 0 ? `top-up ${money(top_up_due_minor)} due` : refunds;
  const standing = ack ? `statement ${seq} acknowledged ${ack.when}` : `statement ${seq} sent`;
  return { chip: word, sub: joinPresent([standing, settles, held]) };
}

/** Null until it is approved. */
export function trueUpApprovedWords({ approved }: Pick<TrueUp, 'approved'>, timeZone: TimeZone): string | null {
  // Without a time there is no approval to speak of; a missing name only shortens the words.
  if (!approved?.at) return null;
  return `${dayTime(approved.at, timeZone)}${approved.by_label ? ` by ${approved.by_label}` : ''}`;
}
