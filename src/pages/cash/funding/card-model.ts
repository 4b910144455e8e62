/** One funding request as a card: its steps, facts, timeline and acts. */

import { shortLink } from '#pages/payments/requests/words';
import { span0250 } from '#shared/budget/words/screen-formats';
import { type CashCall, type CashCallState, type CashSeat, isOpenCall } from '#shared/cash/forecast';
import { sumBy } from '#shared/collections';
import { joinPresent } from '#shared/text';
import { dayLong } from '#shared/written-days';
import { money0, money2 } from '#shared/written-money';
import { type CashAct, type CashChip, type KeyValue, present } from '../records';
import {
  confidenceChip,
  countedInVain,
  firstName,
  PUSH_WORDS,
  STATE_WORDS,
  stateChip,
  THE_OWNER,
  when,
  whyWords,
} from '../words';

const THE_MANAGER = 'the manager';

export interface Step {
  text: string;
  /**
   * True for the step that the request is at now; `done` marks the steps before it, so no step is
   * both.
   */
  on: boolean;
  done: boolean;
}

export interface TimelineEntry {
  at: string;
  text: string;
}

export interface RequestCard {
  id: string;
  title: string;
  amount: string;
  chip: CashChip;
  /**
   * Null once money has come or the request is cancelled, even if the request still carries a
   * confidence.
   */
  conf: CashChip | null;
  /**
   * True just for a cancelled request, and then only if the context asks for it.
   */
  whatIf: boolean;
  steps: Step[];
  facts: KeyValue[];
  timeline: TimelineEntry[];
  note: string | null;
  acts: CashAct[];
}

interface CardContext {
  tz: string;
  seat: CashSeat;
  whatIf?: boolean;
  /** With the payer and the account. */
  full?: boolean;
  accountName?: string | null;
}

export function ownerOf(call: CashCall, { owner }: Pick<CashSeat, 'owner'>): string {
  // The name on the request wins over the seat's owner, so the card names the person who was
  // asked. The general words stand in when neither is known.
  return call.to?.name ?? owner ?? THE_OWNER;
}

export function pdfName({ pdf, amount_minor, currency }: CashCall, { yacht }: Pick<CashSeat, 'yacht'>): string {
  return pdf?.name ?? `Funding request · ${yacht} · ${money2(amount_minor, currency)}.pdf`;
}

/** "Mon 19 Oct", when money has come. */
export function lastReceiptDay({ received }: CashCall): string | null {
  // Takes the last in the list and so relies on receipts being held from oldest to newest.
  const last = received.at(-1);
  return last ? dayLong(last.on) : null;
}

/** The forecast expects what is overdue each day anew. */
export function countsWords({ due_on }: Pick<CashCall, 'due_on'>, today: string): string {
  const due = dayLong(due_on);
  // A request due today still counts on its due date. One due on 12 October turns to "was due" on
  // the 13th.
  return due_on < today ? `was due on ${due} and counts today instead` : `counts on its due date, ${due}`;
}

/** What a cancelled request keeps. */
export function keptMinor({ cancelled, received_minor }: CashCall): number {
  // The sum noted at the cancellation comes first, and a zero there is kept; the request's own sum
  // serves when there is no such note.
  return cancelled?.received_minor ?? received_minor;
}

/** An owner who is not linked is asked by e-mail, and has no To Pay. */
export function isByMail({ to }: Pick<CashCall, 'to'>): boolean {
  // An explicit false is needed: a request without a payer, or with one whose link is not known,
  // is worded as if linked.
  return to?.linked === false;
}

export function reachWords(call: CashCall): string {
  return isByMail(call)
    ? 'It went by e-mail with the PDF and a QR'
    : `It is in their To pay with the push ${PUSH_WORDS}`;
}

export function dropsWords(call: CashCall, owner: string | null, what = 'it'): string {
  return isByMail(call) ? 'its pay link closes' : `${firstName(owner)}’s To pay drops ${what}`;
}

export function staysWords(
  call: CashCall,
  { received_minor, left_minor }: Pick<CashCall, 'received_minor' | 'left_minor'>,
  owner: string | null,
): string {
  // The amounts come apart from the request, so that a caller can pass those noted at a
  // cancellation; the currency is still the request's.
  const [received, left] = [received_minor, left_minor].map((minor) => money2(minor, call.currency));
  return `${received} already received stays. The ${left} still to come is no longer asked; ${dropsWords(call, owner)}.`;
}

/** "Part paid" and "Cancelled" are steps only of a request that is there. */
export function stepsOf({ state, sent }: Pick<CashCall, 'state' | 'sent'>, words = STATE_WORDS): Step[] {
  // A draft that was cancelled before it was sent skips the "sent" step, which it never reached.
  const ways: Partial<Record<CashCallState, CashCallState[]>> = {
    part_paid: ['drafted', 'sent', 'part_paid', 'received'],
    cancelled: sent ? ['drafted', 'sent', 'cancelled'] : ['drafted', 'cancelled'],
  };
  const way = ways[state] ?? ['drafted', 'sent', 'received'];
  // For a part-paid request the state is at index 2: the steps at 0 and 1 are done, "part paid" is
  // on, and "received" is neither.
  return way.map((step, index) => ({ text: words[step], on: step === state, done: index < way.indexOf(state) }));
}

function receiptEntries({ received, amount_minor, currency, reference, state }: CashCall): TimelineEntry[] {
  function words(minor: number, index: number): string {
    // What is left after this receipt, from the running sum. For 1,000 paid as 400 and 600, the
    // first leaves 600 and reads "Part paid", the second leaves 0 and reads "Received in full"
    // with its own 600. Paying too much gives a negative rest, which counts as full too.
    const left = amount_minor - sumBy(received.slice(0, index + 1), (receipt) => receipt.minor);
    if (left <= 0 && index === 0)
      return `Received in full · the bank line with ${reference ?? 'its reference'} matched`;
    if (left <= 0) return `Received in full · ${money2(minor, currency)} more`;
    // What is still to come is told on the latest receipt alone, and no longer once the request is
    // settled or cancelled.
    return joinPresent([
      `Part paid · ${money2(minor, currency)} received, matched by its reference`,
      state === 'part_paid' && index === received.length - 1 && `${money2(left, currency)} to come`,
    ]);
  }
  return received.map(({ minor, on }, index) => ({ at: dayLong(on), text: words(minor, index) }));
}

export function timelineOf(
  call: CashCall,
  tz: string,
  { owner = null, long = false }: { owner?: string | null; long?: boolean } = {},
): TimelineEntry[] {
  const { drafted, sent, pay, cancelled, currency } = call;
  const payer = ownerOf(call, { owner });
  const toPay = `${firstName(payer)}’s To pay`;
  // Without a time there is no entry, so a step that has not happened leaves no line in the
  // timeline.
  const entry = (at: string | null | undefined, ...pieces: (string | false)[]) =>
    at && { at: when(at, tz), text: joinPresent(pieces) };
  const byMail = isByMail(call);
  const sender = `Sent by ${sent?.name ?? THE_MANAGER}`;
  const landed = long ? `push ${PUSH_WORDS} · in their To pay` : `in ${toPay}`;
  // Zero when there is no cancellation or nothing was left to pay; the last entry then does not
  // say what is dropped.
  const dropped = cancelled?.left_minor ?? 0;
  // The entries stand in the order written here and are not sorted by time, so a new kind of entry
  // must be put in its proper place.
  return present<TimelineEntry>(
    entry(
      drafted?.at,
      `Drafted by ${drafted?.name ?? THE_MANAGER}`,
      call.state === 'drafted' && !byMail && `not in ${toPay} until it is sent`,
    ),
    entry(sent?.at, long ? `${sender} to ${payer}` : sender, byMail ? 'by e-mail' : landed),
    entry(pay?.paid_at, `Paid by ${firstName(payer)} from their ${pay?.paid_from ? 'personal account' : 'account'}`),
    ...receiptEntries(call),
    entry(
      cancelled?.at,
      `Cancelled by ${cancelled?.name ?? THE_MANAGER}`,
      dropped > 0 && dropsWords(call, payer, `the ${money2(dropped, currency)}`),
    ),
  );
}

function payerLine(call: CashCall, seat: CashSeat): string {
  return joinPresent([ownerOf(call, seat), isByMail(call) ? (call.to?.email ?? 'by e-mail') : 'personal (linked)']);
}

function receivedFacts(call: CashCall, full: boolean): KeyValue[] {
  const { currency, received } = call;
  const got = money2(call.received_minor, currency);
  // Reached for a received request alone, which is why the rest is written as zero without being
  // worked out.
  if (full) {
    return [
      { k: 'Received', v: `${got} of ${money2(call.amount_minor, currency)}` },
      { k: 'Still to come', v: money2(0, currency) },
    ];
  }
  // Several receipts are listed with their amounts, in whole money and joined by a plus. A single
  // one needs just its day, and the due date stands in when none is recorded.
  const receipts = received.map(({ minor, on }) => `${money0(minor, currency)} ${dayLong(on)}`);
  const days = receipts.length > 1 ? receipts.join(' + ') : (lastReceiptDay(call) ?? dayLong(call.due_on));
  return [{ k: 'Received', v: `${got} · ${days}` }];
}

function moneyFacts(call: CashCall, full: boolean): KeyValue[] {
  const money = (minor: number) => money2(minor, call.currency);
  const day = lastReceiptDay(call);
  if (call.state === 'received') return receivedFacts(call, full);
  if (call.state === 'part_paid') {
    return [
      { k: 'Received', v: joinPresent([money(call.received_minor), day]) },
      { k: 'To come', v: money(call.left_minor) },
    ];
  }
  // A request that is drafted or sent has no money to tell of yet.
  if (call.state !== 'cancelled') return [];
  const [kept, dropped] = [keptMinor(call), call.cancelled?.left_minor ?? 0];
  // Each line needs an amount above zero, so a cancelled draft that was never paid shows neither.
  return present(
    kept > 0 && { k: 'Received', v: joinPresent([money(kept), day, 'stays']) },
    dropped > 0 && { k: 'No longer asked', v: money(dropped) },
  );
}

function factsOf(call: CashCall, { seat, full = false, accountName }: CardContext): KeyValue[] {
  const { state, ask_by, pay, covers } = call;
  // Left out once the money has come, but still told for a part-paid or cancelled request.
  const why = state !== 'received' && whyWords(call);
  const lands = (state === 'drafted' || state === 'sent') && !isByMail(call);
  // The order here is the order on the card. The card's element finds the pay link by the key 'Pay
  // link' and the value 'closed', so those words must change in both places.
  return present<KeyValue>(
    { k: 'Reference', v: call.reference ?? 'given when it is sent' },
    full && { k: 'To', v: payerLine(call, seat), ...(lands && { sub: 'Lands in their To pay' }) },
    { k: 'Due', v: dayLong(call.due_on) },
    state === 'drafted' && ask_by && { k: 'Ask by', v: dayLong(ask_by) },
    // Without its weeks, which the forecast numbers anew each Monday.
    state !== 'cancelled' && covers && { k: 'Covers', v: span0250(covers.from, covers.to) },
    why && { k: 'Why', v: why },
    full && accountName && { k: 'Paid into', v: accountName },
    ...moneyFacts(call, full),
    isOpenCall(call) && pay?.url && { k: 'Pay link', v: shortLink(pay.url) },
    state === 'cancelled' && call.request && { k: 'Pay link', v: 'closed' },
  );
}

function actsOf(call: CashCall, { prepare, owner }: CashSeat): CashAct[] {
  const ref = call.id;
  const isDraft = call.state === 'drafted';
  // A draft can be opened from any seat, while sending and cancelling need the right to prepare.
  // An act that does not apply is left out here and not disabled, unlike in the list of top-ups.
  return present<CashAct>(
    isDraft && { kind: 'open', text: `${money0(call.amount_minor, call.currency)} draft · open it`, ref, tone: 'link' },
    isDraft && prepare && { kind: 'send', text: `Send to ${firstName(owner)}…`, ref, tone: 'wine' },
    isOpenCall(call) && prepare && { kind: 'cancel', text: 'Cancel the request…', ref },
  );
}

export function requestCard(call: CashCall, context: CardContext): RequestCard {
  const { state, currency, confidence, cancelled } = call;
  const { tz, seat, full } = context;
  const isCancelled = state === 'cancelled';
  // The note of a cancelled request that had received money tells what stays and what is dropped.
  // With nothing received, the note is the same as for a request in any other state.
  return {
    id: call.id,
    title: `Funding request · ${money0(call.amount_minor, currency)}`,
    amount: money2(call.amount_minor, currency),
    chip: stateChip(state),
    conf: confidence && (state === 'drafted' || state === 'sent') ? confidenceChip(confidence) : null,
    whatIf: isCancelled && context.whatIf === true,
    steps: stepsOf(call),
    facts: factsOf(call, context),
    timeline: timelineOf(call, tz, { owner: seat.owner, long: full }),
    note:
      isCancelled && cancelled?.received_minor ? staysWords(call, cancelled, seat.owner) : countedInVain(call, seat),
    acts: actsOf(call, seat),
  };
}
