/** The page of one funding request that has been sent, with the forecast or the other requests around it. */

import { numWord } from '#pages/budget/words/days';
import { span0250 } from '#shared/budget/words/screen-formats';
import { type CashAnswer, type CashCall, type CashSeat, isAsked, isSameDues } from '#shared/cash/forecast';
import { daysBetween } from '#shared/days';
import { compareText, joinPresent } from '#shared/text';
import { dayLong } from '#shared/written-days';
import { money0, money2 } from '#shared/written-money';
import { dayOf, timeIn } from '#shared/zones';
import { readDayWords } from '../forecast/figure-cards';
import { type FundedSection, fundedSection } from '../forecast/sections';
import { nextTopUp, type TopUpList, topupList } from '../forecast/top-ups';
import {
  type CashAct,
  type CashBanner,
  type CashChip,
  type ChartModel,
  type FigureCard,
  type KeyValue,
  type PageHead,
  present,
} from '../records';
import {
  cadenceWords,
  firstName,
  isoWeekOf,
  LEGEND,
  periodNumber,
  STATE_WORDS,
  stateChip,
  timesOf,
  totalOf,
  when,
} from '../words';
import { countsWords, lastReceiptDay, ownerOf, pdfName, type RequestCard, reachWords, requestCard } from './card-model';
import { type Working, workingView } from './working';

/**
 * What the page knows beside the request itself. A null answer leaves out the forecast and the
 * next top-up, and the cadence chip then falls back to monthly.
 */
interface RequestContext {
  tz: string;
  seat: CashSeat;
  now: string;
  accountName?: string | null;
  answer: CashAnswer | null;
  readAt?: string | null;
}

export interface PdfRow {
  name: string;
  sub: string;
  act: CashAct;
}

/**
 * One shape serves both stages of a request. While money is still awaited, forecastOf fills
 * account and chart and leaves counted null. Once the request is received it turns that round, and
 * counted is still null when no period of the forecast matches the due day.
 */
export interface RequestForecast {
  topups: TopUpList;
  funded: FundedSection;
  account: FigureCard[] | null;
  accountNote: string | null;
  chart: ChartModel | null;
  counted: { title: string; kvs: KeyValue[]; note: string } | null;
}

/**
 * others and forecast exclude each other: when amongOthers fills others, forecast is null. working
 * and after come along with others but can be null on their own, after for instance when there is
 * no forecast to name a next top-up.
 */
export interface RequestPage extends PageHead {
  banner: CashBanner;
  card: RequestCard;
  next: string | null;
  pdf: PdfRow | null;
  note: string;
  working: Working | null;
  others: { title: string; total: string; rows: { text: string; amount: string; chip: CashChip }[] } | null;
  after: string | null;
  forecast: RequestForecast | null;
}

/**
 * Put together once in requestPage and handed to the helpers, so that they agree on the owner's
 * name and on which requests count as the others.
 */
interface Scene extends RequestContext {
  call: CashCall;
  /**
   * Holds the request itself too, and the ones that others leaves out because they were not asked.
   * The top-up helpers are given this whole list.
   */
  all: readonly CashCall[];
  /** The other requests that the owner has been asked. */
  others: CashCall[];
  owner: string;
}

function pdfAct({ id }: CashCall, short: boolean): CashAct {
  return { kind: 'pdf', text: short ? 'Funding request (PDF)' : 'See the funding request (PDF)', ref: id };
}

/**
 * Returns the empty pdf value as it is when the request has no document, so callers can show or
 * skip the row by that alone. short picks the briefer button text and changes nothing else.
 */
export function pdfRow(call: CashCall, seat: CashSeat, short = false): PdfRow | null {
  return call.pdf && { name: pdfName(call, seat), sub: 'with the working and the breakdown', act: pdfAct(call, short) };
}

/** How many days before its due day the last money came; 0 when it did not. */
function daysEarly({ received, due_on }: CashCall): number {
  // Takes the last entry of received as the latest receipt. With a due day of 10 March and a last
  // receipt on 7 March the result is 3. Without a receipt the due day is compared with itself,
  // which gives 0, and a late receipt would be negative, so it is raised to 0.
  return Math.max(0, daysBetween(received.at(-1)?.on ?? due_on, due_on));
}

/**
 * The sentence opens with who paid and when if a payment time is known, and otherwise just with
 * "The", which the same bank-line wording completes. Where no receipt day is found, today's date
 * stands in for it.
 */
function receivedBanner({ call, owner, tz, now }: Scene): CashBanner {
  const paidAt = call.pay?.paid_at;
  const lead = paidAt ? `${owner} paid it on ${when(paidAt, tz)} from their personal account; the` : 'The';
  return {
    tone: 'ok',
    title: joinPresent([`${money2(call.received_minor, call.currency)} received`, call.reference]),
    body: `${lead} bank line with its QZ- reference matched on ${lastReceiptDay(call) ?? dayLong(now, tz)}.`,
    acts: [],
  };
}

/**
 * Serves sent and part-paid requests alike, since requestPage picks it for whatever is not
 * received. The claim that the forecast stops asking is made when no other request is around, and
 * the PDF button is shortened when there are others.
 */
function sentBanner({ call, owner, others, tz, now }: Scene): CashBanner {
  const isOnly = others.length === 0;
  const at = call.sent?.at;
  const day = at && dayOf(at, tz);
  // Compares days in the page's time zone. For a lone request sent today the time of sending is
  // left out; with other requests around it is given even on the same day.
  const isNews = isOnly && day === dayOf(now, tz);
  const sent = at && !isNews ? `${when(at, tz)}${day === call.ask_by ? ', on its ask-by day' : ''}. ` : '';
  const stops = isOnly ? ', so the forecast stops asking' : '';
  return {
    tone: 'ok',
    title: joinPresent([`Sent to ${owner}`, money2(call.amount_minor, call.currency), call.reference]),
    body: `${sent}${reachWords(call)}. Once sent it counts as money coming in${stops}.`,
    acts: [pdfAct(call, !isOnly)],
  };
}

/**
 * Chooses between two stories: what the request counts as while money is due, and how early it was
 * paid once received. Three days early is written with the number word, one day as "a day", and a
 * payment on or after the due day says nothing about timing.
 */
function noteOf({ call, others, now, tz }: Scene): string {
  if (call.state !== 'received') {
    const until = others.length > 0 ? ', until it is received' : '';
    return `A funding request is not an invoice: the owner’s money is capital. It ${countsWords(call, dayOf(now, tz))}, in every zoom${until}.`;
  }
  const days = daysEarly(call);
  const early = days > 0 ? ` ${days === 1 ? 'a day' : `${numWord(days)} days`} before its due date` : '';
  return `Paid in full${early}: nothing is left to come on this request.`;
}

/**
 * The last part depends on the state: a received request names the day of its last receipt, while
 * another one states the sum so far, which may be zero. The payer's first name comes from the
 * request and falls back to the owner of the page.
 */
function otherRow(call: CashCall, { owner, tz }: Scene) {
  const { currency, sent, pay } = call;
  return {
    text: joinPresent([
      money0(call.amount_minor, currency),
      call.reference,
      sent?.at && `sent ${when(sent.at, tz)}`,
      `due ${dayLong(call.due_on)}`,
      pay?.paid_at && `paid by ${firstName(call.to?.name ?? owner)} ${when(pay.paid_at, tz)}`,
      call.state === 'received'
        ? joinPresent(['received', lastReceiptDay(call)], ' ')
        : `${money0(call.received_minor, currency)} received so far`,
    ]),
    amount: money2(call.amount_minor, currency),
    chip: stateChip(call.state),
  };
}

/**
 * Fills the part of the page that replaces the forecast while other requests are around. The list
 * includes the request itself, so the title, the yearly total and the rows speak of the same set.
 */
function amongOthers(scene: Scene): Pick<RequestPage, 'working' | 'others' | 'after'> {
  const { call, all, answer, tz, now } = scene;
  const { currency } = call;
  const topup = answer?.topups.find((each) => isSameDues(each, call));
  const next = answer && nextTopUp(answer, all);
  // The forecast's current top-up for the same dues goes first, then the figure kept with the
  // request. Because of ?? a cautious amount of 0 counts as known and does not fall through.
  const cautious_amount_minor = topup?.cautious_amount_minor ?? call.working?.cautious_minor;
  // The spread makes a new array, so the in-place sort leaves scene.others in its own order.
  const listed = [call, ...scene.others].sort((one, other) => compareText(one.due_on, other.due_on));
  const states = listed.map(
    (each) => `${money0(each.amount_minor, each.currency)} ${STATE_WORDS[each.state].toLowerCase()}`,
  );
  // A request due today is not overdue yet. Once the due day has passed, the sentence about the
  // forecast keeping it on that date is dropped, because it would no longer hold.
  const isOverdue = call.due_on < dayOf(now, tz);
  const kept = !isOverdue && `The forecast keeps it on its due date, ${dayLong(call.due_on)}, until it is received.`;
  const yearOf = (at: string) => dayOf(at, tz).slice(0, 4);
  // The year is read after conversion to the page's zone: a request sent at 23:30 UTC on 31
  // December belongs to the next year in a zone one hour ahead. A request without a sending time
  // is counted in the current year.
  const askedThisYear = listed.filter(({ sent }) => !sent?.at || yearOf(sent.at) === yearOf(now));
  return {
    working: workingView({ ...call, cautious_amount_minor }, currency, { first: false, style: 'asdrafted' }),
    others: {
      title: joinPresent(['Requests', ...states]),
      total: `asked this year ${totalOf(askedThisYear, ({ amount_minor }) => amount_minor, currency)}`,
      rows: listed.map((each) => otherRow(each, scene)),
    },
    after:
      next &&
      joinPresent(
        [
          kept,
          `The next top-up, ${money0(next.amount_minor, currency)} due ${dayLong(next.due_on)}, is asked by ${dayLong(next.ask_by)}.`,
        ],
        ' ',
      ),
  };
}

/**
 * Explains where a received request sits in the forecast. The place follows the due day and not
 * the day the money came, which is why an early receipt moves nothing.
 */
function countedIn(answer: CashAnswer, { call, all }: Scene): RequestForecast['counted'] {
  const { periods, as_of } = answer;
  // Week numbers start at 1 and the array at 0, so week 3 reads periods[2]. A due day outside the
  // forecast becomes week 0, which reads index -1, finds nothing and ends in null.
  const week = periodNumber(answer, call.due_on) ?? 0;
  const period = periods[week - 1];
  if (!period) return null;
  const { currency, amount_minor } = call;
  const next = nextTopUp(answer, all);
  const due = dayLong(call.due_on);
  const received = lastReceiptDay(call);
  // Cuts the year off a stored week, so that 2025-W07 shows as W07. Where the period carries no
  // week, it is worked out from its first day.
  const isoWeek = period.isoWeek?.replace(/^\d{4}-/, '') ?? isoWeekOf(period.starts);
  const days = daysEarly(call);
  const early = days > 0 ? `; received ${days === 1 ? 'a day' : 'days'} early, it stays in week ${week}` : '';
  return {
    title: `In the forecast · Cash · ${periods.length} ${answer.by}s`,
    kvs: present<KeyValue>(
      {
        k: 'Counted in',
        v: `Week ${week} · ${isoWeek} · ${span0250(period.starts, period.ends)}`,
        sub: joinPresent([`Due ${due}`, received && `received ${received}`]),
      },
      { k: 'Top-up in', v: `${money2(amount_minor, currency)} · received` },
      next && { k: 'Next', v: `${money0(next.amount_minor, currency)} · due ${dayLong(next.due_on)}` },
    ),
    note:
      `A top-up counts in the week of its due date (R6)${early}. The ${periods.length}-week forecast is the one read on ` +
      `${dayLong(as_of)}: the ${money0(amount_minor, currency)} was counted on ${due} from the start, so receiving it changes no week’s figure.`,
  };
}

/**
 * Shows the account and the chart for a request whose money is not all in. The sentence under the
 * chart depends on whether the forecast was read before or after the request was sent.
 */
function accountView(answer: CashAnswer, { call, tz, now }: Scene) {
  const { opening, currency, floor_minor: floor, as_of_at: readAt } = answer;
  const lowest = Math.min(...answer.periods.map((period) => period.balance_with_topups_minor));
  // For a part-paid request just the rest is still coming: with 20,000 asked and 5,000 received,
  // the sentence speaks of 15,000.
  const amount = money0(call.state === 'part_paid' ? call.left_minor : call.amount_minor, call.currency);
  // The two times are compared as text, which gives the right order as long as both are written in
  // the same ISO form.
  const sentence =
    readAt && call.sent?.at && readAt < call.sent.at
      ? `The forecast as read at ${timeIn(readAt, tz)} · the ${amount} counted on its due date already, so sending it changes no week’s figure; it stops the “ask today”.`
      : `The ${amount} ${countsWords(call, dayOf(now, tz))}, as money coming in.`;
  return {
    account: [
      { label: 'Opening balance', value: money2(opening.minor, currency), sub: '' },
      { label: 'Floor', value: floor === null ? 'Not set' : money0(floor, currency), sub: '' },
      { label: 'Lowest with the top-ups', value: money2(lowest, currency), sub: '' },
    ],
    accountNote:
      opening.at && `Operating account, read ${readDayWords(opening.at, answer)} at ${timeIn(opening.at, tz)}.`,
    chart: { title: `Balance by week · ${currency}`, zoomInHead: true, legend: LEGEND, sentence },
  };
}

/**
 * The top-ups and the funded section are shown in both cases. A received request swaps the account
 * and the chart for the counted facts and drops the closing line of the funded section.
 */
function forecastOf(answer: CashAnswer, scene: Scene): RequestForecast {
  const topups = topupList(answer, { calls: scene.all, seat: scene.seat, now: scene.now });
  const funded = fundedSection(answer, scene.owner);
  if (scene.call.state !== 'received') return { topups, funded, ...accountView(answer, scene), counted: null };
  const counted = countedIn(answer, scene);
  return { topups, funded: { ...funded, after: null }, account: null, accountNote: null, chart: null, counted };
}

function crumbOf({ call, others }: Scene): string {
  if (call.state === 'received') return `Budget › Cash › ${money0(call.received_minor, call.currency)} received`;
  return others.length > 0 ? `Cash › Funding request · ${money0(call.amount_minor, call.currency)}` : 'Budget › Cash';
}

/**
 * Decides on the layout first and then lets the helpers fill it. A received request gets the
 * forecast layout even when other requests exist, so the other layout needs both an unpaid rest
 * and company.
 */
export function requestPage(call: CashCall, all: readonly CashCall[], context: RequestContext): RequestPage {
  const { tz, seat, now, answer } = context;
  const others = all.filter((each) => isAsked(each) && each.id !== call.id);
  const scene = { ...context, call, all, others, owner: ownerOf(call, seat) };
  const isReceived = call.state === 'received';
  const isAmongOthers = others.length > 0 && !isReceived;
  // Narrower than isAmongOthers: a part-paid request is already past the step that the next line
  // announces, so it gets neither that line nor the short PDF text.
  const awaitsMoney = isAmongOthers && call.state === 'sent';
  return {
    ...timesOf(now, context.readAt, tz),
    crumb: crumbOf(scene),
    title: 'Cash & top-ups',
    chips: [{ text: `Top-ups ${cadenceWords(answer?.cadence ?? 'monthly')}`, tone: 'line' }],
    banner: isReceived ? receivedBanner(scene) : sentBanner(scene),
    card: requestCard(call, { ...context, full: true }),
    next: awaitsMoney
      ? `Part paid if ${firstName(scene.owner)} pays part of it · Received when the bank line with ${call.reference ?? 'its reference'} is matched`
      : null,
    pdf: pdfRow(call, seat, awaitsMoney),
    note: noteOf(scene),
    ...(isAmongOthers ? amongOthers(scene) : { working: null, others: null, after: null }),
    forecast: answer && !isAmongOthers ? forecastOf(answer, scene) : null,
  };
}
