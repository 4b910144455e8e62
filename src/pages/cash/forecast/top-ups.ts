/** The list of top-ups: those that the forecast proposes, among the requests that have been sent. */

import { span0250 } from '#shared/budget/words/screen-formats';
import {
  type CashAnswer,
  type CashCall,
  type CashSeat,
  type CashTopUp,
  callFor,
  isAsked,
  isOpenCall,
} from '#shared/cash/forecast';
import { compareText, joinPresent } from '#shared/text';
import { dayLong } from '#shared/written-days';
import { money0 } from '#shared/written-money';
import { dayOf, timeIn } from '#shared/zones';
import type { CashAct, CashChip } from '../records';
import {
  askWords,
  cadenceWords,
  confidenceChip,
  countedInVain,
  coversWords,
  lastPeriod,
  managersStep,
  stateChip,
  when,
  whyWords,
} from '../words';

export interface TopUpContext {
  /** Every funding request of the company. */
  calls: readonly CashCall[];
  seat: CashSeat;
  /**
   * An instant and not a day. The rows turn it into a day in the forecast's time zone, so "today"
   * is the company's and not that of the computer.
   */
  now: string;
}

/** With a `call` and no `ask`, the row is a request that was sent. */
export interface TopUpRow {
  /**
   * The place in the whole list, where sent requests count too: a proposal that follows one
   * request is number 2. Null for the request itself.
   */
  n: number | null;
  title: string;
  line: string;
  why: string | null;
  ask: string | null;
  act: CashAct | null;
  note: string | null;
  amount: string;
  chip: CashChip;
  due: string;
  /**
   * For a proposal, the id of the request that already matches it, such as a draft; null when
   * there is none.
   */
  call: string | null;
}

export interface TopUpList {
  title: string;
  rows: TopUpRow[];
  /** In place of rows. Without a floor nothing is proposed, whatever the account needs. */
  none: string;
  after: string | null;
}

/** The first that the owner has not been asked for. */
export function nextTopUp({ topups }: CashAnswer, calls: readonly CashCall[]): CashTopUp | null {
  // A request that does not pass this filter leaves its top-up open, so that it can still be the
  // next one.
  const asked = calls.filter(isAsked);
  return topups.find((topup) => !callFor(topup, asked)) ?? null;
}

export function topUpsInPeriods(answer: CashAnswer): CashTopUp[] {
  // Both ends count: a top-up due on the first or the last day of the periods is kept. The days
  // are compared as text, and there must be at least one period.
  return answer.topups.filter(({ due_on }) => due_on >= answer.periods[0].starts && due_on <= lastPeriod(answer).ends);
}

/**
 * The meaning of `ref` follows the kind: the request's id for 'open', the due day for 'prepare'.
 * The runner looks each of them up accordingly.
 */
export function prepareAct(seat: CashSeat, due: string, call: CashCall | null): CashAct {
  const act: CashAct =
    call?.state === 'drafted'
      ? { kind: 'open', text: 'Open the draft', ref: call.id, tone: 'wine' }
      : { kind: 'prepare', text: 'Prepare top-up', ref: due, tone: 'wine' };
  // A seat that may not prepare still sees the act, but disabled and with a hint.
  return seat.prepare ? act : { ...act, disabled: true, hint: managersStep(seat) };
}

/** Only the `first` one that is still open can be acted on. */
export function topupRow(
  topup: CashTopUp,
  number: number | null,
  answer: CashAnswer,
  { calls, seat, now }: TopUpContext,
  first: boolean,
): TopUpRow {
  const { currency, time_zone } = answer;
  const { due_on, ask_by, cautious_amount_minor: cautious } = topup;
  const today = dayOf(now, time_zone);
  const call = callFor(topup, calls);
  const isDrafted = call?.state === 'drafted';
  // A top-up is due from its ask-by day on, or earlier once a draft exists. With an ask-by day of
  // 12 October and no draft, it is not due on the 11th and is due on the 12th.
  const isDue = first && (ask_by <= today || isDrafted);
  // A seat that may not prepare gets the disabled act when there is a draft to point to; without
  // one it gets the note instead.
  const hasAct = isDue && (seat.prepare || isDrafted);
  const amount = money0(topup.amount_minor, currency);
  return {
    n: number,
    title: `Top-up · ${amount}`,
    line: joinPresent([
      `due ${dayLong(due_on)}`,
      coversWords(topup.covers),
      cautious ? `cautious ${money0(cautious, currency)}` : null,
    ]),
    why: whyWords(topup, answer),
    ask: askWords(ask_by, today),
    act: hasAct ? prepareAct(seat, due_on, call) : null,
    note: isDue && !hasAct ? `Not asked yet at ${timeIn(now, time_zone)} · the manager prepares it` : null,
    amount,
    chip: confidenceChip(topup.confidence),
    due: due_on,
    call: call?.id ?? null,
  };
}

function requestRow(call: CashCall, { time_zone }: CashAnswer, { seat, now }: TopUpContext): TopUpRow {
  const { state, currency } = call;
  const amount = money0(call.amount_minor, currency);
  const sentAt = call.sent?.at;
  const lastReceipt = call.received.at(-1);
  // Something sent today is told by its time alone; on another day `when` words it. Both days are
  // taken in the forecast's time zone.
  const sentWords = (at: string) => (dayOf(at, time_zone) === dayOf(now, time_zone) ? timeIn : when)(at, time_zone);
  return {
    n: null,
    title: `Top-up · ${amount}`,
    line: joinPresent([
      `due ${dayLong(call.due_on)}`,
      // Its weeks were numbered in the forecast of the day on which it was drafted.
      call.covers && `covers ${span0250(call.covers.from, call.covers.to)}`,
      sentAt && `sent ${sentWords(sentAt)}`,
      state === 'received' && lastReceipt && `received ${dayLong(lastReceipt.on)}`,
      state === 'part_paid' && `${money0(call.received_minor, currency)} received`,
      call.reference,
    ]),
    why: null,
    ask: null,
    act: null,
    note: countedInVain(call, seat),
    amount,
    chip: stateChip(state),
    due: call.due_on,
    call: call.id,
  };
}

/**
 * Says that nothing is to be asked today, so it stays null when no request was sent, when no
 * top-up is left, or when the next one's ask-by day has come.
 */
function afterWords(answer: CashAnswer, asked: readonly CashCall[], now: string): string | null {
  const next = nextTopUp(answer, asked);
  if (asked.length === 0 || !next || next.ask_by <= dayOf(now, answer.time_zone)) return null;
  const isOneReceived = asked.some(({ state }) => state === 'received');
  const subject = isOneReceived ? `the next one, ${money0(next.amount_minor, answer.currency)},` : 'the next one';
  return `Nothing to ask today: ${subject} is asked by ${dayLong(next.ask_by)}.`;
}

export function topupList(answer: CashAnswer, context: TopUpContext): TopUpList {
  // An open request that was due before the window stays in, while a settled one drops out. One
  // due after the window's end is left out either way.
  const { from, to } = answer.window;
  // What is overdue still comes in.
  const asked = context.calls.filter(
    (call) => isAsked(call) && (call.due_on >= from || isOpenCall(call)) && call.due_on <= to,
  );
  // Matched against the requests kept above and not against the whole of `context.calls`, so a
  // proposal gives way just to a request that has its own row here.
  const open = answer.topups.filter((topup) => !callFor(topup, asked));
  const entries = [...asked, ...open].sort((one, other) => compareText(one.due_on, other.due_on));
  // An `id` is what tells a request from a proposal in the merged list. The first entry without
  // one is the proposal that may carry an act, even when requests stand before it.
  const first = entries.find((entry) => !('id' in entry));
  const rows = entries.map((entry, index) =>
    'id' in entry ? requestRow(entry, answer, context) : topupRow(entry, index + 1, answer, context, entry === first),
  );
  const title = `Top-ups · ${cadenceWords(answer.cadence)} · ${rows.length}`;
  const none =
    answer.floor_minor === null ? 'No top-up is proposed until a floor is set.' : 'Nothing to ask the owner.';
  return { title, rows, none, after: afterWords(answer, asked, context.now) };
}
