/** What the list of orders says: the cells of a row, today's deliveries, and the sums under it. */
import type { ProvHome } from '#core/provisioning/home';
import type { OrderListRow } from '#core/provisioning/orders/lists';
import { say0250 } from '#shared/budget/words/screen-formats';
import { sumBy } from '#shared/collections';
import { bareUid } from '#shared/provisioning/ids';
import { awaitsApproval, COUNTING, ORDER_ENDS, UNDELIVERED } from '#shared/provisioning/order/states';
import { joinPresent, plural } from '#shared/text';
import { isKeyOf, isOneOf } from '#shared/values';
import { dayLong, dayTime, nearTime } from '#shared/written-days';
import { money0, money2 } from '#shared/written-money';
import type { TimeZone } from '#shared/zones';
import { isOwnLimit } from '../words/people';
import { PAY, VIA } from '../words/tables';
import { localParts, sameDay } from '../words/time';

/**
 * How many overdue orders the banner names before it only counts the rest: of five, three are
 * named and "2 more" follows.
 */
const NAMED_OVERDUE = 3;

/** Whom a submitted order waits for. */
export const WAITS = {
  self: 'you',
  captain: 'the captain',
  manager: 'the manager',
  'manager+second': 'the manager and a second approver',
  hod: 'the head of department',
};

/**
 * An approver outside the table still gives a phrase: 'x' becomes "the x".
 */
export function waitsFor(approver: string): string {
  return isKeyOf(approver, WAITS) ? WAITS[approver] : `the ${approver}`;
}

/** Where and when the list is read, and whom it names. */
export interface ListReader {
  /**
   * Days as well as times are judged in this zone, so it decides whether a delivery counts as
   * today's.
   */
  tz: TimeZone;
  /**
   * An ISO moment, parsed with `Date.parse`. One value serves the whole list, so that its rows
   * agree on what is today and what has arrived.
   */
  now: string;
  /**
   * Null when there is no name to show. Callers then use words of their own or leave the person
   * out.
   */
  nameOf(person: string | null | undefined): string | null;
  roleOf(person: string | null | undefined): string | null;
}

/**
 * Texts ready to show: missing values have already become a dash or a phrase. Only `check_chip`
 * can be null, which means no chip.
 */
interface OrderCells {
  order: string;
  supplier: string;
  dept: string;
  for: string;
  lines: string;
  estimate: string;
  paid_by: string;
  state: string;
  check: string;
  /** For a check that needs attention. */
  check_chip: string | null;
}

/** As it read when the order was approved, until its bill takes over. */
function tableCheck({ state, check, approved_check }: OrderListRow) {
  // Where the state doesn't match, or nothing was kept at approval, the left side is falsy and the
  // present check is used.
  return (isOneOf(state, [...UNDELIVERED, 'part_received', 'received']) && approved_check) || check;
}

/** A charterer's advance has more to say than fits a row. */
export function shortNote({ kind, note }: { kind: string; note: string }): string {
  // For an advance only the first two parts stay: "A · B · C" becomes "A · B".
  return kind === 'apa' ? note.split(' · ').slice(0, 2).join(' · ') : note;
}

/** A submitter who may decide alone has still to give a reason. Only to them is that "you". */
function awaited({ waiting_for, submitted }: OrderListRow, me: string | null): string | null {
  if (!waiting_for) return null;
  // Both ids go through `bareUid`, so that they are compared in the same form.
  const isOthers = waiting_for === 'self' && bareUid(submitted?.by) !== bareUid(me);
  return isOthers ? submitted?.name || 'its author' : waitsFor(waiting_for);
}

/**
 * `me` is the reader's id and matters only for an order that waits for its own submitter.
 */
export function orderCells(row: OrderListRow, deptWord: (dept: string) => string, me: string | null): OrderCells {
  const { state, number, supplier, lines, est_minor, currency, funding, pay_by } = row;
  // Drafts, billed and closed orders and those that ended otherwise show no check: the cell gets a
  // dash and there is no chip.
  const check = isOneOf(state, ['draft', 'billed', 'closed', ...ORDER_ENDS]) ? null : tableCheck(row);
  // An order that was sent back can still carry `waiting_for`. `awaitsApproval` is false for it,
  // so the state cell then holds the status words alone.
  const whom = awaitsApproval(row) && awaited(row, me);
  return {
    order: number || 'Not numbered yet',
    supplier: supplier?.name || 'No supplier yet',
    dept: deptWord(row.dept),
    for: row.for?.label || '—',
    lines: String(lines),
    estimate: money2(est_minor, currency),
    paid_by: funding === 'apa' ? 'the APA' : isKeyOf(pay_by, PAY) ? PAY[pay_by] : '—',
    state: joinPresent([row.status_words, whom && `waiting for ${whom}`]),
    check: (check && shortNote(check)) || '—',
    check_chip: check && check.level !== 'ok' ? check.label : null,
  };
}

/** How an order went to its supplier, in as few words as will do. */
export function viaShort(ways: readonly string[]): string {
  // Has to come before the filter below, which would drop the PDF and leave only the e-mail.
  if (ways.includes('email') && ways.includes('pdf')) return 'e-mail with the PDF';
  // The PDF is left out beside another way, so WhatsApp with a PDF is just "WhatsApp". Sent on its
  // own it stays, or nothing would be named.
  const named = ways.length > 1 ? ways.filter((way) => way !== 'pdf') : ways;
  return named.map((way) => (isKeyOf(way, VIA) ? VIA[way] : way)).join(', ');
}

/**
 * A present bill outranks a cancelled one. If it has no number yet the result is null, and the
 * cancelled bill isn't mentioned instead.
 */
function billListWords({ bill, last_cancelled }: Pick<OrderListRow, 'bill' | 'last_cancelled'>): string | null {
  if (bill) return bill.number ? say0250('prov.bill_in_to_pay', { number: bill.number }) : null;
  return last_cancelled?.number ? say0250('prov.bill_cancelled', { number: last_cancelled.number }) : null;
}

/** "09:00–11:00" */
function windowOf({ deliver }: OrderListRow, zone: TimeZone): string {
  const times = [deliver?.from, deliver?.to].map((time) => time && localParts(time, zone).time);
  // Without a start there is no window at all; without an end the start stands alone, with no
  // dash.
  return times[0] ? joinPresent(times, '–') : '';
}

/**
 * The cases are tried in order, and the captain's move comes first: it decides the wording
 * whatever rule the approval carries.
 */
function approvalWords({ approved, approved_move }: OrderListRow, { tz, now, nameOf, roleOf }: ListReader) {
  if (!approved) return null;
  const { at, by, role, rule } = approved;
  const time = at ? nearTime(at, tz, now) : '';
  // False on any other day, so an older approval on a move is written without a time. The other
  // wordings use `time`, which adds the day when it isn't today: "Mon 1 Jun 09:12".
  const today = sameDay(at, now, tz) && time;
  if (approved_move) return joinPresent(['approved', today, 'on the captain’s move'], ' ');
  if (rule === 'hod') {
    // The approver's own role is named only if the limit was their own and the role is known.
    // Otherwise the general "head of department" stands.
    const whose = (isOwnLimit(approved) && roleOf(by)) || 'head of department';
    return joinPresent(['approved', time, `within the ${whose}’s own limit`], ' ');
  }
  if (rule === 'apa.allowance') return joinPresent(['approved', time, 'within the trip allowance'], ' ');
  // Falls back from the person's name to their role, and from there to "the captain".
  return joinPresent([`approved by ${nameOf(by) ?? `the ${role ?? 'captain'}`}`, time], ' ');
}

function deliveryTodayWords(row: OrderListRow, { tz, now }: ListReader): string {
  const { deliver } = row;
  const isByTender = deliver?.place === 'tender';
  // Only the start of the window is compared. At 12:00 a window from 11:00 counts as begun, and a
  // tender then reads "arrived" instead of "receiving now".
  const isHere = deliver?.from && Date.parse(now) >= Date.parse(deliver.from);
  return joinPresent([
    `delivery today ${windowOf(row, tz)}${isByTender ? ' by tender' : ''}`,
    isHere && (isByTender ? 'arrived' : 'receiving now'),
  ]);
}

/** How an order that is on its way was approved, and when it comes. */
function onItsWay(row: OrderListRow, reader: ListReader): string | null {
  // The most pressing news wins: a delivery today, then an approval today with how the order went
  // out, then a delivery on another day, and last an older approval.
  const { approved, approved_move, sent, deliver } = row;
  const { tz, now } = reader;
  // Said beside the delivery, because those lines leave out the approval words that would
  // otherwise tell of the move.
  const moved = approved_move && 'approved on the captain’s move';
  if (sameDay(deliver?.from, now, tz)) return joinPresent([moved, deliveryTodayWords(row, reader)]);
  if (sameDay(approved?.at, now, tz)) {
    // The sending time is dropped when it equals the approval's: sent at 07:12Z and approved at
    // 07:12Z, the line gives 09:12 just once.
    const sentAt = sent?.at && sent.at !== approved?.at && localParts(sent.at, tz).time;
    const went = sent?.via?.length ? joinPresent([viaShort(sent.via), sentAt], ' ') : null;
    return joinPresent([approvalWords(row, reader), went]);
  }
  if (deliver?.from) return joinPresent([moved, `delivery ${dayLong(deliver.from, tz)} ${windowOf(row, tz)}`]);
  return approvalWords(row, reader);
}

function quotesWords({ quotes }: OrderListRow, { tz, nameOf }: ListReader): string | null {
  if (!quotes) return null;
  // Once a quote is chosen the counts no longer matter, and the line says what comes next.
  if (quotes.chosen) return 'A quote is chosen · whoever made the order submits it';
  const { received, asked, at, by } = quotes;
  const when = at ? ` · asked ${dayTime(at, tz)}` : '';
  const who = by ? ` by ${nameOf(by) ?? 'someone'}` : '';
  return `${received} of ${asked} quotes in${when}${who}`;
}

/** A billed order tells of its delivery through its last receipt. */
function receivedAt({ status_facts, last_receipt }: OrderListRow): string | null {
  // The order's own receipt time goes first and the last receipt fills in. With neither the result
  // is null, and the callers leave the time out.
  return status_facts.received_at ?? last_receipt?.at ?? null;
}

function deliveredWords(row: OrderListRow, hasBill: boolean, zone: TimeZone): string {
  const at = receivedAt(row);
  const fromAdvance = hasBill ? 'paid from the APA' : 'paid from the APA · its bill to come';
  return joinPresent([at && dayTime(at, zone), row.funding === 'apa' && fromAdvance]);
}

/** The small line under an order's state. */
export function orderStateDetail(row: OrderListRow, reader: ListReader): string | null {
  // Joined texts can come out empty; each branch turns that into null, so that no blank line is
  // shown under the state.
  const { state } = row;
  const bill = billListWords(row);
  if (state === 'approved') return onItsWay(row, reader) || null;
  if (isOneOf(state, ['sent', 'confirmed'])) return joinPresent([bill, onItsWay(row, reader)]) || null;
  // A billed order gets its line only when there is something to say of its bill. A closed one
  // gets none, even with a bill.
  if (isOneOf(state, ['part_received', 'received']) || (state === 'billed' && bill)) {
    return joinPresent([deliveredWords(row, bill !== null, reader.tz), bill]) || null;
  }
  return state === 'quoting' ? quotesWords(row, reader) : null;
}

/**
 * Shared by today's deliveries and the earlier orders. Where there is nothing to tell, the whole
 * banner is null.
 */
export interface DeliveryBanner {
  title: string;
  text: string;
  /** The order to receive, if one is still open. */
  receive: string | null;
}

/**
 * An empty number is treated like a missing one.
 */
function nameOfOrder({ number }: Pick<OrderListRow, 'number'>): string {
  return number || 'An order';
}

function arrivalWords(row: OrderListRow, { tz, now, nameOf }: ListReader): string {
  const at = receivedAt(row);
  // A receipt needs both a fitting state and a known time. Without the time the order is described
  // by its window, as one still to come or on the quay.
  if (isOneOf(row.state, ['part_received', 'received', 'billed']) && at) {
    // The receiver is named for billed orders only, and only if the reader knows their name.
    const by = row.state === 'billed' && nameOf(row.last_receipt?.by);
    return joinPresent([`${nameOfOrder(row)} received ${localParts(at, tz).time}`, by && `by ${by}`], ' ');
  }
  const from = row.deliver?.from;
  // Before the window starts the order is "due 14:00"; from the start on it is "on the quay now".
  const isToCome = from && Date.parse(now) < Date.parse(from);
  return `${nameOfOrder(row)} ${isToCome ? `due ${localParts(from, tz).time}` : 'on the quay now'}`;
}

/** What comes on board today; null on a day without a delivery. */
export function deliveryToday(rows: readonly OrderListRow[], reader: ListReader): DeliveryBanner | null {
  const { tz, now, nameOf } = reader;
  // A receipt without a known time is taken as now, so the order stays among today's deliveries.
  const cameEarlier = (row: OrderListRow) =>
    isOneOf(row.state, ['received', 'billed']) && !sameDay(receivedAt(row) ?? now, now, tz);
  const due = rows.filter(
    (row) => isOneOf(row.state, COUNTING) && sameDay(row.deliver?.from, now, tz) && !cameEarlier(row),
  );
  // The rows aren't sorted here, so the caller's order decides which delivery comes first. That
  // one gives the title its window and berth, even if it has been received.
  const [first] = due;
  if (!first) return null;
  // A part-received order can still be the one to receive. Null once all of today's are in, while
  // the banner itself stays.
  const receive = due.find(({ state }) => isOneOf(state, [...UNDELIVERED, 'part_received']))?.order ?? null;
  const { place, berth, contact } = first.deliver ?? {};
  // Several deliveries get a few words each. A single one has room for its supplier, its number of
  // lines and the contact on board.
  if (due.length > 1) {
    const title = joinPresent([`Deliveries today ${windowOf(first, tz)}`, berth]);
    return { title, text: joinPresent(due.map((row) => arrivalWords(row, reader))), receive };
  }
  const name = nameOf(contact);
  return {
    title: joinPresent([`Delivery today ${windowOf(first, tz)}`, place === 'tender' ? 'by tender' : berth]),
    text: joinPresent([
      joinPresent([nameOfOrder(first), first.supplier?.name], ' '),
      plural(first.lines, 'line'),
      name && `contact on board ${name}`,
    ]),
    receive,
  };
}

type Overdue = ProvHome['today']['overdue'];

/**
 * Every order falls on one of the two sides, and a side with none is left out. An empty list gives
 * an empty text.
 */
export function overdueWords(overdue: Overdue): string {
  const sent = overdue.filter(({ is_sent }) => is_sent).length;
  const unsent = overdue.length - sent;
  return joinPresent([
    sent > 0 && `${plural(sent, 'earlier order')} still to be received`,
    unsent > 0 && `${plural(unsent, 'earlier order')} never sent`,
  ]);
}

/** What should have come before today; null once all of it was received, paid or cancelled. */
export function stillToReceive(overdue: Overdue): DeliveryBanner | null {
  if (overdue.length === 0) return null;
  const named = overdue.slice(0, NAMED_OVERDUE).map((order) => joinPresent([nameOfOrder(order), order.supplier], ' '));
  // Zero for up to three orders, and then no "more" is written.
  const more = overdue.length - named.length;
  return {
    title: overdueWords(overdue),
    text: `${joinPresent([...named, more > 0 && `${more} more`])}. What isn’t received or cancelled stays committed.`,
    receive: overdue.find(({ may_receive }) => may_receive)?.order ?? null,
  };
}

/** The estimates of some orders. Each currency has a sum of its own, the yacht's first. */
export function estimatesOf(rows: readonly OrderListRow[], currency: string): string | null {
  // Amounts in minor units are added within one currency only, and sums of zero are dropped. The
  // sort moves the yacht's currency to the front and keeps the others in order of appearance: with
  // 'EUR', £1,000.00 then €2,000.00 reads "€2,000.00 + £1,000.00". Null when no sum is left.
  const sums = [...Map.groupBy(rows, (row) => row.currency)]
    .map(([code, inCode]) => ({ code, minor: sumBy(inCode, ({ est_minor }) => est_minor) }))
    .filter(({ minor }) => minor !== 0)
    .sort((a, b) => Number(b.code === currency) - Number(a.code === currency));
  return (
    joinPresent(
      sums.map(({ code, minor }) => money2(minor, code)),
      ' + ',
    ) || null
  );
}

/** The line under the list. */
export function ordersSummary(rows: readonly OrderListRow[], currency: string): string {
  // The sums overlap: an order paid from the advance that is also billed counts in both, and in
  // the estimate before them. They are not parts of one total.
  const sumOf = (isWanted: (row: OrderListRow) => boolean) => estimatesOf(rows.filter(isWanted), currency);
  const toApprove = sumOf(awaitsApproval);
  // Drafts, rejected and cancelled orders don't count against the advance, though their estimates
  // are in the overall sum.
  const ofAdvance = sumOf(
    ({ funding, state }) => funding === 'apa' && !isOneOf(state, ['draft', 'rejected', 'cancelled']),
  );
  const billed = sumOf(({ state }) => isOneOf(state, ['billed', 'closed']));
  return joinPresent([
    plural(rows.length, 'order'),
    `${estimatesOf(rows, currency) ?? money2(0, currency)} estimated`,
    toApprove ? `${toApprove} to approve` : 'nothing to approve',
    ofAdvance && `${ofAdvance} from the APA`,
    billed && `${billed} billed`,
  ]);
}

/** Who decides the orders of this yacht. The limits are in euros, whatever her budget is in. */
export function rulesLine(rules: { captain_minor: number } | null | undefined): string {
  // Without rules no limit can be stated, so the approvers are named only in general.
  const who = rules ? `the captain (Captain limit ${money0(rules.captain_minor, 'EUR')})` : 'the yacht’s approvers';
  return `Orders are decided by ${who}; an order over plan needs a reason or a move.`;
}
