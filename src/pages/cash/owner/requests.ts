/** The funding requests as the owner reads them, in the edition that shows and never pays. */

import { numWord } from '#pages/budget/words/days';
import { span0250 } from '#shared/budget/words/screen-formats';
import { type CashCall, isAsked, isOpenCall, type CashCallState as State } from '#shared/cash/forecast';
import { sumBy } from '#shared/collections';
import { compareText, joinPresent, pluralWord } from '#shared/text';
import { dateLong, dayLong, monthName } from '#shared/written-days';
import { money0, money2 } from '#shared/written-money';
import { timeIn, zoneCity } from '#shared/zones';
import { keptMinor, lastReceiptDay, type Step, stepsOf, type TimelineEntry } from '../funding/card-model';
import type { CashChip, FigureCard, KeyValue } from '../records';
import { PUSH_WORDS, stateChip, totalOf, when } from '../words';
import { PAY_WHERE, partPaidFacts, payPath, stampWords } from './words';

/**
 * The strings that every card and the header need besides the calls. `tz` is the zone all shown
 * times are written in, and `now` feeds the header's "as of" stamp; the cards are built without
 * it.
 */
export interface OwnerReading {
  yacht: string;
  tz: string;
  now: string;
}

/**
 * One request ready to draw. `title` and `amount` are the same sum, in whole units and with cents.
 * `line` may be null and `notes` may be empty, as both are for a cancelled request.
 */
export interface OwnerCard {
  id: string;
  title: string;
  amount: string;
  chip: CashChip;
  steps: Step[];
  facts: KeyValue[];
  timeline: TimelineEntry[];
  line: string | null;
  notes: string[];
}

/**
 * The part of a card that depends on the state. Everything else is filled in by `ownerRequestCard`
 * in the same way for all states.
 */
type CardWords = Pick<OwnerCard, 'facts' | 'line' | 'notes'>;

/** What waits for the owner comes first. */
const CARD_ORDER: readonly State[] = ['part_paid', 'sent', 'drafted', 'received', 'cancelled'];

const STEP_WORDS: Record<State, string> = {
  drafted: 'Drafted',
  sent: 'In your To pay',
  part_paid: 'Part paid',
  received: 'Received',
  cancelled: 'Cancelled',
};

/**
 * A state left out of `CARD_ORDER` would give -1 and sort before everything else, and the array's
 * type does not demand every state, so a new state has to be added there by hand.
 */
function rankOf({ state }: CashCall): number {
  return CARD_ORDER.indexOf(state);
}

/**
 * The verb is passed in so that open and drafted requests say "covers" and a received one
 * "covered". Without a covered span it gives null, which `joinPresent` leaves out of the line.
 */
function coversShort({ covers }: CashCall, verb: string): string | null {
  return covers && `${verb} ${span0250(covers.from, covers.to)}`;
}

function referenceOf(call: CashCall): string {
  return call.reference ?? 'its reference';
}

/**
 * Builds the whole page model. `toSorted` works on a copy, so the caller's list keeps its order;
 * requests of equal rank follow by due date.
 */
export function ownerRequestsView(calls: readonly CashCall[], { yacht, tz, now }: OwnerReading) {
  // The first match in the caller's order, not in the sorted one. With two part-paid requests the
  // banner speaks of just one, which need not be the top card.
  const partPaid = calls.find(({ state }) => state === 'part_paid');
  const asOf = joinPresent([`${dateLong(now, tz)},`, timeIn(now, tz), zoneCity(tz)], ' ');
  return {
    intro: `Requests from ${yacht} to you · as of ${asOf} · on your side each one is a Funding request in your To pay`,
    summary: summaryOf(calls),
    cards: calls
      .toSorted((first, second) => rankOf(first) - rankOf(second) || compareText(first.due_on, second.due_on))
      .map((call) => ownerRequestCard(call, { tz, yacht })),
    banner: partPaid ? partPaidBanner(partPaid) : null,
  };
}

/**
 * The four figures overlap in what they count: a part-paid request adds its full amount to Asked,
 * its receipts to Received and the rest to To come. For 50,000 with 30,000 paid, that is 50,000,
 * 30,000 and 20,000.
 */
function summaryOf(calls: readonly CashCall[]): FigureCard[] {
  // The currency comes from the full list, so a figure whose own subset is empty still has one to
  // pass on. It is undefined when there are no calls at all.
  const whole = (of: CashCall[], minorOf: (call: CashCall) => number) => totalOf(of, minorOf, calls[0]?.currency);
  const sent = calls.filter(isAsked);
  const open = calls.filter(isOpenCall);
  const drafts = calls.filter(({ state }) => state === 'drafted');
  // Filtered from `sent`, so receipts of a request that `isAsked` rejects, such as a cancelled
  // one, stay out of Received even where the money was kept.
  const paidIn = sent.filter((call) => call.received_minor > 0);
  return [
    {
      label: 'Asked',
      value: whole(sent, (call) => call.amount_minor),
      sub: sent.length > 0 ? `${numWord(sent.length)} ${pluralWord(sent.length, 'request')} sent` : 'nothing asked yet',
    },
    {
      label: 'Received',
      value: whole(paidIn, (call) => call.received_minor),
      sub: paidIn.map((call) => money0(call.received_minor, call.currency)).join(' + ') || 'nothing yet',
    },
    { label: 'To come', value: whole(open, (call) => call.left_minor), sub: toComeWords(open) },
    {
      label: 'Drafted',
      value: whole(drafts, (call) => call.amount_minor),
      sub: drafts.length > 0 ? 'not sent yet' : 'nothing drafted',
    },
  ];
}

/**
 * Names the reference and due day when exactly one request is open; with more, one due date would
 * mislead, so it gives the count.
 */
function toComeWords(open: readonly CashCall[]): string {
  const [only] = open;
  if (open.length > 1) return `${numWord(open.length)} requests open`;
  return only ? `on ${referenceOf(only)} · due ${dayLong(only.due_on)}` : 'nothing to come';
}

function partPaidBanner(call: CashCall): { title: string; body: string } {
  const { received_minor, amount_minor, left_minor, currency, due_on } = call;
  return {
    title: `${money0(received_minor, currency)} of your ${money0(amount_minor, currency)} funding request received`,
    body: `${money2(left_minor, currency)} is still to come on ${referenceOf(call)}, due ${dayLong(due_on)}. It stays in your To pay until it is paid.`,
  };
}

/**
 * The state picks its writer from `WORDS_BY_STATE`. Reference and Due come first on every card, so
 * the state's own facts start at the third row.
 */
function ownerRequestCard(call: CashCall, { tz, yacht }: Omit<OwnerReading, 'now'>): OwnerCard {
  const { id, state, amount_minor, currency } = call;
  const { facts, line, notes } = WORDS_BY_STATE[state](call, tz, yacht);
  return {
    id,
    title: money0(amount_minor, currency),
    amount: money2(amount_minor, currency),
    chip: stateChip(state),
    steps: stepsOf(call, STEP_WORDS),
    facts: [
      { k: 'Reference', v: call.reference ?? 'given when it is sent' },
      { k: 'Due', v: dayLong(call.due_on) },
      ...facts,
    ],
    timeline: ownerTimeline(call, tz),
    line,
    notes,
  };
}

/**
 * The `Record` type forces an entry for each state. Both open states share `openWords`, which
 * tells them apart itself. A writer may take fewer arguments than it is given.
 */
const WORDS_BY_STATE: Record<State, (call: CashCall, tz: string, yacht: string) => CardWords> = {
  drafted: draftWords,
  sent: openWords,
  part_paid: openWords,
  received: receivedWords,
  cancelled: cancelledWords,
};

/**
 * Returns a list so that callers can spread it: null, false or an empty string adds no row.
 */
function fact(k: string, v: string | null | false): KeyValue[] {
  return v ? [{ k, v }] : [];
}

function draftWords(call: CashCall, tz: string): CardWords {
  const { ask_by, next_year: next } = call;
  // Falls back to "Next year" when the budget names no first month. The result is used in the
  // notes only if `next` exists.
  const month = monthName(next?.months[0] ?? '') || 'Next year';
  const drafted = joinPresent(['As drafted', stampWords(call.drafted, tz)], ' ');
  return {
    facts: [...fact('To send by', ask_by && dayLong(ask_by)), ...fact('Confidence', call.confidence)],
    line: coversShort(call, 'covers'),
    notes: [
      ...(next ? [`${month} comes from the ${next.status} ${next.fiscal_year} budget.`] : []),
      `${drafted}; it reaches your To pay only when it is sent.`,
    ],
  };
}

/**
 * The sent stamp is written twice in different forms: with a dot in the facts of a sent request,
 * and with "by" in the line. A part-paid request shows its money in the facts instead.
 */
function openWords(call: CashCall, tz: string, yacht: string): CardWords {
  const sent = stampWords(call.sent, tz);
  return {
    facts: call.state === 'sent' ? fact('Sent', stampWords(call.sent, tz, ' · ')) : partPaidFacts(call),
    line: joinPresent([coversShort(call, 'covers'), sent && `sent ${sent}`, 'in your To pay']),
    notes: [
      PAY_WHERE,
      payPath(yacht),
      'An open request can be cancelled only by the manager; it then leaves your To pay.',
    ],
  };
}

function receivedWords(call: CashCall, tz: string): CardWords {
  const received = lastReceiptDay(call);
  const paidAt = call.pay?.paid_at;
  return {
    facts: [...fact('Sent', stampWords(call.sent, tz, ' · ')), ...fact('Received', received)],
    line: joinPresent([
      received && `Received ${received} · in full`,
      coversShort(call, 'covered'),
      paidAt && `paid by you ${when(paidAt, tz)}`,
    ]),
    notes: [],
  };
}

/**
 * Splits the request into what was kept and what lapsed. Of 50,000 cancelled after 30,000 came in,
 * the rows read 30,000 "stays" and 20,000 "No longer asked". A zero on either side drops its row.
 */
function cancelledWords(call: CashCall): CardWords {
  const { cancelled, currency } = call;
  const stays = keptMinor(call);
  const dropped = cancelled?.left_minor ?? 0;
  const facts = [
    ...fact('Received', stays > 0 && `${money2(stays, currency)} · stays`),
    ...fact('No longer asked', dropped > 0 && money2(dropped, currency)),
  ];
  return { facts, line: null, notes: [] };
}

/**
 * The order is fixed by this list and not sorted by time: drafted, sent, paid, receipts,
 * cancelled.
 */
function ownerTimeline(call: CashCall, tz: string): TimelineEntry[] {
  const { drafted, sent, pay, cancelled, state } = call;
  // Gives no entry without a time. The text argument is built before that check, so the callers'
  // texts must cope with an absent record, hence the fallbacks to "the manager".
  const event = (at: string | null | undefined, text: string) => (at ? [{ at: when(at, tz), text }] : []);
  const push = state === 'received' && PUSH_WORDS;
  return [
    ...event(drafted?.at, `Drafted by ${drafted?.name ?? 'the manager'}`),
    ...event(sent?.at, joinPresent(['Sent', push, 'in your To pay'])),
    ...event(pay?.paid_at, `Paid by you from your ${pay?.paid_from ? 'personal account' : 'account'}`),
    ...call.received.map(({ on }, index) => ({ at: dayLong(on), text: receiptWords(call, index) })),
    ...event(cancelled?.at, joinPresent([`Cancelled by ${cancelled?.name ?? 'the manager'}`, 'it left your To pay'])),
  ];
}

/**
 * Words one receipt by the balance as it stood right after it, not by the request's present state.
 */
function receiptWords(call: CashCall, index: number): string {
  const { received, amount_minor, currency, state } = call;
  const amount = money2(received[index]?.minor ?? 0, currency);
  // Adds up the receipts up to and including this one. For 50,000 paid as 30,000 and 20,000, index
  // 0 leaves 20,000 and reads "Part paid"; index 1 leaves 0 and reads "Received in full".
  const left = amount_minor - sumBy(received.slice(0, index + 1), ({ minor }) => minor);
  if (left > 0) {
    // The outstanding sum is told on the last receipt of a request that is still part paid. On
    // earlier receipts, or after a cancellation, it would no longer be true.
    const isLatest = state === 'part_paid' && index === received.length - 1;
    return joinPresent([`Part paid · ${amount} received`, isLatest && `${money2(left, currency)} to come`]);
  }
  if (index > 0) return `Received in full · ${amount} more`;
  return `Received in full · matched to the bank line with ${referenceOf(call)} · the forecast counts it as money in`;
}
