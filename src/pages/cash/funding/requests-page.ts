/** The Requests page: every funding request of the company, under a summary. */

import { numWord } from '#pages/budget/words/days';
import { type CashCall, type CashCallState, type CashSeat, isAsked, isOpenCall } from '#shared/cash/forecast';
import { compareText, joinPresent } from '#shared/text';
import { dateLong, dayLong } from '#shared/written-days';
import { money0, money2 } from '#shared/written-money';
import { dayOf, timeIn, zoneCity } from '#shared/zones';
import { type CashBanner, type CashChip, type FigureCard, type PageHead, present } from '../records';
import { THE_OWNER, timesOf, totalOf, when } from '../words';
import {
  countsWords,
  dropsWords,
  isByMail,
  keptMinor,
  pdfName,
  type RequestCard,
  reachWords,
  requestCard,
} from './card-model';

/**
 * Lower ranks come first. Sent and part-paid share a rank, so they mix and are ordered by due day
 * alone; requestsOrder also uses the rank of received as the border between what is to come and
 * what is over.
 */
const RANKS: Record<CashCallState, number> = { sent: 0, part_paid: 0, drafted: 1, received: 2, cancelled: 3 };

/**
 * focus changes the page just after an action: it can bring a banner, a chip and a full card.
 * currency matters when the list is empty, since otherwise the first request sets it.
 */
interface RequestsContext {
  tz: string;
  seat: CashSeat;
  now: string;
  /** The id of the request that was just acted on. */
  focus?: string | null;
  whatIf?: boolean;
  /** For a company without any request. */
  currency?: string | null;
  readAt?: string | null;
}

export interface RequestsPage extends PageHead {
  intro: string;
  summary: FigureCard[];
  cards: RequestCard[];
  banner: CashBanner | null;
}

/** What is still to come by its due day, and what is over from the latest back. */
function requestsOrder(calls: readonly CashCall[]): CashCall[] {
  // toSorted leaves the caller's array alone. The due day decides between equal ranks, so looking
  // at the state of one side is enough for the direction. Two open requests due 5 and 12 March
  // stand in that order, two received ones the other way round.
  return calls.toSorted((one, other) => {
    const direction = RANKS[one.state] < RANKS.received ? 1 : -1;
    return RANKS[one.state] - RANKS[other.state] || direction * compareText(one.due_on, other.due_on);
  });
}

/**
 * Words for the card of what is to come: none, one or several. A single request is named by its
 * reference and due day; with several, the count includes the first, hence the + 1.
 */
function openWords([first, ...more]: readonly CashCall[]): string {
  if (!first) return 'nothing open';
  if (more.length > 0) return `${numWord(more.length + 1)} requests open`;
  const reference = first.reference && `${first.state === 'part_paid' ? 'on ' : ''}${first.reference}`;
  return joinPresent([reference, `due ${dayLong(first.due_on)}`]);
}

/**
 * Same split as openWords, for drafts. A lone draft tells when it was drafted, if that time is
 * known.
 */
function draftWords([first, ...more]: readonly CashCall[], tz: string): string {
  if (!first) return 'nothing left to send';
  if (more.length > 0) return `${numWord(more.length + 1)} drafts`;
  return joinPresent(['as drafted', first.drafted?.at && when(first.drafted.at, tz)], ' ');
}

/**
 * Sorts the requests into overlapping groups and makes a card of each. When a cancelled request
 * left money unpaid, the card of what is no longer asked appears and the one of what was asked is
 * left out, so the row keeps its length.
 */
function summaryOf(calls: readonly CashCall[], owner: string, context: RequestsContext): FigureCard[] {
  // The currency passed on with each total: that of the first request, then the company's, then
  // EUR when neither is known.
  const empty = calls[0]?.currency ?? context.currency ?? 'EUR';
  const asked = calls.filter(isAsked);
  // A request cancelled after it was sent stays in this group, so that money received on it before
  // still shows in the received card.
  const sent = calls.filter((call) => isAsked(call) || (call.state === 'cancelled' && call.sent));
  const paidIn = sent.filter((call) => keptMinor(call) !== 0);
  const open = calls.filter(isOpenCall);
  const drafts = calls.filter(({ state }) => state === 'drafted');
  // A cancelled request whose rest is 0 or unknown is left out, as nothing was given up on it.
  const dropped = sent.filter(({ state, cancelled }) => state === 'cancelled' && cancelled?.left_minor);

  type Minor = (call: CashCall) => number;
  const card = (label: string, of: CashCall[], minor: Minor, sub: string) => {
    return { label, value: totalOf(of, minor, empty), sub };
  };
  // Spells out the sum behind a figure: requests of 20,000 and 15,000 are written with a plus
  // between them. An empty group gives an empty string, which the asked card replaces with its own
  // words.
  const added = (of: CashCall[], minor: Minor) => of.map((call) => money0(minor(call), call.currency)).join(' + ');
  const amount: Minor = ({ amount_minor }) => amount_minor;
  // Said when several requests were asked and none is open any more; a single request needs no
  // such remark.
  const inFull = asked.length > 1 && open.length === 0 ? ' in full' : '';
  const [first, ...more] = dropped;
  // Stays undefined without a dropped request, and present then receives a falsy value in place of
  // that card.
  const droppedFrom =
    first &&
    (more.length > 0
      ? `${numWord(dropped.length)} requests cancelled`
      : `on ${first.reference ?? 'its reference'} · ${dropsWords(first, owner)}`);
  return present<FigureCard>(
    !droppedFrom && card('Asked', asked, amount, added(asked, amount) || 'nothing asked yet'),
    card('Received', paidIn, keptMinor, sent.length > 0 ? added(paidIn, keptMinor) + inFull : 'nothing yet'),
    card('To come', open, ({ left_minor }) => left_minor, openWords(open)),
    droppedFrom && card('No longer asked', dropped, ({ cancelled }) => cancelled?.left_minor ?? 0, droppedFrom),
    card('Drafted, not sent', drafts, amount, draftWords(drafts, context.tz)),
  );
}

/**
 * Used just for a request sent today, which requestsPage checks beforehand; the words "Sent today"
 * rely on it.
 */
function sentBanner(call: CashCall, owner: string, today: string): CashBanner {
  return {
    tone: 'ok',
    title: joinPresent([`Sent to ${call.to?.name ?? owner}`, money2(call.amount_minor, call.currency), call.reference]),
    body:
      `Sent today${call.ask_by === today ? ', its ask-by day' : ''}. ${reachWords(call)}; ` +
      `once sent it counts as money coming in. Due ${dayLong(call.due_on)}.`,
    acts: [],
  };
}

/**
 * Takes its body from the note of the request's card, so the banner and the card tell the same
 * story.
 */
function cancelledBanner(call: CashCall, context: RequestsContext): CashBanner {
  const request = `${money2(call.amount_minor, call.currency)} request${keptMinor(call) > 0 ? ', part paid' : ''}`;
  const title = `${call.reference ?? 'The request'} cancelled · ${request}`;
  return { tone: 'bad', title, body: requestCard(call, context).note ?? '', acts: [] };
}

/**
 * A part-paid request goes before the open ones: with one part paid and two merely sent, the chip
 * says 1 part paid. No chip is shown when nothing is open.
 */
function openChip(calls: readonly CashCall[]): CashChip | null {
  const partPaid = calls.filter(({ state }) => state === 'part_paid').length;
  if (partPaid > 0) return { text: `${partPaid === 1 ? 1 : numWord(partPaid)} part paid`, tone: 'warn' };
  const open = calls.filter(isOpenCall).length;
  return open > 0 ? { text: `${open} open`, tone: 'rose' } : null;
}

/**
 * Banner and chip come as a pair or not at all. requestsPage passes at most one of the two
 * requests, because both are the same focused request seen in different states.
 */
function focusNotice(
  justSent: CashCall | undefined,
  cancelled: CashCall | undefined,
  owner: string,
  context: RequestsContext,
): { banner: CashBanner; chip: CashChip } | null {
  if (justSent) {
    const banner = sentBanner(justSent, owner, dayOf(context.now, context.tz));
    return { banner, chip: { text: joinPresent(['Sent', justSent.reference]), tone: 'rose' } };
  }
  if (!cancelled) return null;
  const text = joinPresent([cancelled.reference, 'Cancelled']);
  return { banner: cancelledBanner(cancelled, context), chip: { text, tone: 'bad' } };
}

function pdfNote(call: CashCall, seat: CashSeat, today: string): string {
  return (
    `Its PDF, “${pdfName(call, seat)}”, now carries the reference ${call.reference ?? 'it was given'}. ` +
    `It ${countsWords(call, today)}, in every zoom.`
  );
}

/**
 * Works out the focused request first, since the crumb, chip, intro, banner and one of the cards
 * depend on it.
 */
export function requestsPage(calls: readonly CashCall[], context: RequestsContext): RequestsPage {
  const { tz, seat, now } = context;
  const today = dayOf(now, tz);
  // The seat's owner wins, then the first request that names a recipient, then the general
  // wording.
  const owner = seat.owner ?? calls.find(({ to }) => to?.name)?.to?.name ?? THE_OWNER;
  // The last request in the list that has a recipient decides how the page describes the delivery.
  // The list is read in the order given, before it is sorted for display.
  const byMail = isByMail(calls.findLast(({ to }) => to) ?? { to: null });
  const focus = calls.find(({ id }) => id === context.focus);
  // The day is compared in the page's zone, so a request sent at 23:50 is no longer news at 00:10,
  // and the page then falls back to the ordinary chip without a banner.
  const justSent = focus?.state === 'sent' && focus.sent?.at && dayOf(focus.sent.at, tz) === today ? focus : undefined;
  const notice = focusNotice(justSent, focus?.state === 'cancelled' ? focus : undefined, owner, context);
  return {
    ...timesOf(now, context.readAt, tz),
    crumb: focus ? 'Cash › Requests' : 'Budget › Cash › Requests',
    title: 'Top-ups',
    chips: present(notice?.chip ?? openChip(calls)),
    intro:
      `Funding requests to ${owner} · ${byMail ? 'by e-mail' : 'personal (linked)'} · as of ${dateLong(today)}, ${timeIn(now, tz)} ${zoneCity(tz)}. ` +
      `Each one sent ${byMail ? 'goes by e-mail with the PDF and a QR' : 'lands in their To pay'}${notice ? '' : '; once sent it counts as money coming in'}.`,
    summary: summaryOf(calls, owner, context),
    banner: notice?.banner ?? null,
    cards: requestsOrder(calls).map((call) => {
      // Comparing by identity works because focus was found in the same array and sorting keeps
      // the objects. A cancelled request stays short here, as its banner already carries the note.
      const card = requestCard(call, { ...context, full: call === focus && call.state !== 'cancelled' });
      return call === justSent && call.pdf ? { ...card, note: pdfNote(call, seat, today) } : card;
    }),
  };
}
