/** The list of To Pay: its tabs, its groups with their sums, and what stands around them. */

import { timeWords } from '#pages/sync/time-words';
import { pointer } from '#shared/budget/words/screen-formats';
import { unique } from '#shared/collections';
import { collapseSpaces, compareText, joinPresent, plural } from '#shared/text';
import { dateLong, dayLong, dayTime, dueSince, monthName, upToDateWords } from '#shared/written-days';
import { timeIn, zoneCity } from '#shared/zones';
import { dateTimeChip } from '../../../approvals/model/words';
import type { Bill, Chip, Fact, Seat } from './records';
import { rowOf, type ToPayRow } from './row';
import {
  accountWords,
  amountOf,
  currenciesOf,
  factsOf,
  isApproved,
  isOpen,
  isToReview,
  paidElsewhere,
  payerOf,
  paysWords,
  sumWords,
  todayOf,
} from './words';

export type TabId = 'review' | 'approved' | 'paid' | 'all';

interface Group {
  key: 'apa' | 'operating' | 'still' | 'review' | 'approved' | 'paid';
  title: string;
  right: string | null;
  sub: string | null;
  rows: ToPayRow[];
}

export type ListModel = ReturnType<typeof listModel>;

/**
 * Stands in for a missing due date, so that such a bill sorts behind one due on '2026-10-30'.
 */
const LAST = '9999';

/**
 * Earliest due date first, then earliest issue date, where a missing issue date goes ahead.
 * `toSorted` makes a new array, so the caller's list keeps its order.
 */
function inDueOrder(bills: readonly Bill[]): Bill[] {
  return bills.toSorted(
    (one, other) =>
      compareText(one.due ?? LAST, other.due ?? LAST) || compareText(one.issueDate ?? '', other.issueDate ?? ''),
  );
}

/** `paid` holds the bills that were paid from the operating accounts. */
export function tabsOf(open: readonly Bill[], paid: readonly Bill[], seat: Seat) {
  const review = open.filter(isToReview).length;
  // Whoever cannot pay gets a count of zero, which keeps the Paid tab away and leaves the paid
  // bills out of the number on All.
  const paidCount = seat.canPay ? paid.length : 0;
  const tab = (id: TabId, label: string, n: number) => ({ id, label, n });
  // The review tab gives way only when it is empty and there is something paid. With none to
  // review and one paid, a payer gets approved, paid, all; with neither, review, approved, all.
  return [
    ...(review > 0 || paidCount === 0 ? [tab('review', 'To review', review)] : []),
    tab('approved', 'Approved', open.filter(isApproved).length),
    ...(paidCount > 0 ? [tab('paid', 'Paid', paidCount)] : []),
    tab('all', 'All', open.filter(isOpen).length + paidCount),
  ];
}

export function roleSentence(seat: Seat): string {
  const { company, canApprove, canPay } = seat;
  // Both rights have to be tested first, because the next sentence names somebody else as the
  // payer.
  if (canApprove && canPay) return `you approve and pay bills on ${company}`;
  if (canApprove) return `you approve bills on ${company}; ${payerOf(seat)} pays them`;
  return canPay ? `you pay the bills of ${company} once they are approved` : `the bills of ${company}`;
}

export function asOfWords({ now, tz }: Seat): string {
  return `As of ${dateLong(now, tz)}, ${timeIn(now, tz)} ${zoneCity(tz)}`;
}

export function freshnessWords({ offline, readAt, now }: Seat): string {
  // Online, a missing read time counts as now. Offline it must not, or a list that was never read
  // would pass for a fresh one.
  if (!offline) return upToDateWords(readAt ?? now);
  return readAt ? `Offline · as of ${timeWords(Date.parse(readAt), Date.parse(now))}` : 'Offline · never read';
}

function contextOf(seat: Seat): string {
  const { company, now, tz } = seat;
  if (seat.lanternwick) return pointer('bills_header', { yacht: company, at: now, place: zoneCity(tz) }, tz);
  return joinPresent([asOfWords(seat), roleSentence(seat)]);
}

/**
 * Reviews outrank payments: a seat that may pay, with 2 to review and 3 approved, reads '2 to
 * review'. The approved count appears only to a seat that may pay.
 */
function headChip(review: number, approved: number, { canPay, canApprove }: Seat): Chip {
  if (review > 0) return { text: `${review} to review`, tone: 'rose' };
  if (canPay && approved > 0) return { text: `${approved} to pay`, tone: 'rose' };
  return { text: canApprove && !canPay ? 'Nothing to review' : 'Nothing to pay', tone: 'ok' };
}

/**
 * What the group builders share, worked out once in `listModel` so that both groupings start from
 * the same choice of tab.
 */
interface Listed {
  seat: Seat;
  currency: string;
  /** The open bills of the tab. */
  shown: Bill[];
  /**
   * Filled whatever the tab is; `showPaid` decides whether these bills are listed.
   */
  paidOperating: Bill[];
  /** None on a tab that shows less than all. */
  paidApaToday: Bill[];
  /**
   * True for a payer with at least one bill in `paidOperating`, on the Paid and All tabs.
   */
  showPaid: boolean;
}

function rowsOf(bills: readonly Bill[], seat: Seat): ToPayRow[] {
  return bills.map((bill) => rowOf(bill, seat));
}

/** The charterers' money apart from the company's own. */
function groupsByAccount({ seat, currency, shown, paidApaToday }: Listed): Group[] {
  const open = shown.filter(({ from }) => from === 'apa');
  const operating = shown.filter(({ from }) => from === 'operating');
  // Also true when there is no APA bill whatsoever. That does no harm, as the group then has no
  // rows and is dropped at the end.
  const isPaidOnly = open.length === 0;
  // Bills that are still open go ahead of those paid today.
  const apa = [...open, ...paidApaToday];
  const titled = (bills: Bill[], from: Bill['from']) =>
    `from ${accountWords(seat, from, currenciesOf(bills).join(', '))}`;
  const counted = (bills: Bill[]) => [plural(bills.length, 'bill'), sumWords(bills, currency)];
  const review = operating.filter(isToReview).length;
  const groups: Group[] = [
    {
      key: 'apa',
      title: `${isPaidOnly ? 'Paid today' : 'Paid'} ${titled(apa, 'apa')}`,
      right: joinPresent([...counted(apa), 'the charterer’s money', isPaidOnly && 'leaves To Pay']),
      sub: null,
      rows: rowsOf(apa, seat),
    },
    {
      key: 'operating',
      title: `Paid ${titled(operating, 'operating')}`,
      right: joinPresent([...counted(operating), review > 0 && `${review} to review`]),
      sub: null,
      rows: rowsOf(operating, seat),
    },
  ];
  // Both groups are built without asking whether they have bills; the empty ones go here.
  return groups.filter(({ rows }) => rows.length > 0);
}

function groupsByState({ seat, currency, shown, showPaid }: Listed): Group[] {
  const review = rowsOf(shown.filter(isToReview), seat);
  // Elsewhere on the screen, too, what is still to pay has been approved.
  if (showPaid && shown.length > 0 && review.length === 0) {
    // `shown` needs no filter at this point: nothing is to review, so it holds approved bills
    // alone. One of €1,000.00 gives 'Still to pay · 1 · €1,000.00'.
    const title = `Still to pay · ${shown.length} · ${sumWords(shown, currency)}`;
    const sub = `approved · ${paysWords(seat)} each on its due date`;
    return [{ key: 'still', title, right: null, sub, rows: rowsOf(shown, seat) }];
  }
  const approved = rowsOf(shown.filter(isApproved), seat);
  // Told to those who cannot pay themselves; a payer needs no name here.
  const right = seat.canPay ? null : `${payerOf(seat)} pays`;
  const groups: Group[] = [
    { key: 'review', title: `To review · ${review.length}`, right: null, sub: null, rows: review },
    {
      key: 'approved',
      title: `Approved, not paid yet · ${approved.length} · by due date`,
      right,
      sub: null,
      rows: approved,
    },
  ];
  return groups.filter(({ rows }) => rows.length > 0);
}

/** Of the bills that left an account. */
function accountsOf(bills: readonly Bill[], seat: Seat, before = ''): string {
  // A bill paid elsewhere took no money from these accounts, so its currency must not bring one
  // into the words. `before` is repeated for each account: 'from A, from B'.
  return currenciesOf(bills.filter((bill) => !paidElsewhere(bill)))
    .map((currency) => before + accountWords(seat, 'operating', currency))
    .join(', ');
}

function withTouchId(bills: readonly Bill[]): number {
  // Marking a bill as paid elsewhere can carry `touch_id` as well, but that confirmed no payment.
  return bills.filter((bill) => bill.paid?.via === 'touch_id' && !paidElsewhere(bill)).length;
}

function paidGroup({ seat, paidOperating }: Listed): Group {
  // The exact moment if it is known, otherwise the day. As text, '2026-10-19' comes before
  // '2026-10-19T08:00:00Z', so a bare day leads its own date.
  const paidAt = ({ paid }: Bill) => paid?.at ?? paid?.on ?? '';
  const bills = paidOperating.toSorted((one, other) => compareText(paidAt(one), paidAt(other)));
  const touched = withTouchId(bills);
  return {
    key: 'paid',
    title: `Paid this month · ${bills.length}`,
    sub: joinPresent(['Paid', monthName(todayOf(seat))]),
    right: joinPresent([touched > 0 && `${touched} with Touch ID`, accountsOf(bills, seat, 'from ')]),
    rows: rowsOf(bills, seat),
  };
}

/** "Kappa Marine KM-5144 €1,298.00 on its due date" */
function paidTodayWords(bill: Bill, { now, tz }: Seat): string {
  const { payee, invoice, paid, due, onTolvik, reference } = bill;
  const isReferred = onTolvik && (paid?.reference || reference);
  // The pieces bring their own spaces and commas and are joined with nothing between them. Paid at
  // 08:00Z on 19 October and due on the 30th, a bill reads 'at 10:00, before its due date' in
  // Monaco.
  const when = [
    `at ${timeIn(paid?.at ?? now, tz)}`,
    isReferred && ' with its QZ- reference',
    due && paid?.on && paid.on < due && ', before its due date',
  ];
  // Being paid elsewhere outranks the time, and payment on the due day outranks the clock.
  const how = paidElsewhere(bill) ?? (paid?.on && paid.on === due ? 'on its due date' : joinPresent(when, ''));
  return collapseSpaces(joinPresent([payee || 'a bill', invoice, amountOf(bill), how], ' '));
}

function payersOf(paid: readonly Bill[], { me }: Seat): string {
  // A name is told once, however many of the bills that person paid.
  return unique(paid.map(({ paid: payment }) => (payment?.byMe ? me.name : payment?.byName || me.name))).join(', ');
}

/**
 * `paid` must not be empty: zero out of zero would pass the comparison below and claim 'each with
 * Touch ID'. `listModel` checks this before it calls.
 */
function sidePanel(paid: readonly Bill[], approved: readonly Bill[], currency: string, seat: Seat) {
  const today = todayOf(seat);
  const paidToday = paid.filter((bill) => bill.paid?.on === today).map((bill) => paidTodayWords(bill, seat));
  // The first one is the next due only because `listModel` hands over the approved bills in due
  // order.
  const [next] = approved;
  const summed = (bills: readonly Bill[]) => joinPresent([sumWords(bills, currency), plural(bills.length, 'bill')]);
  const rows: Fact[] = factsOf(
    ['Paid', summed(paid)],
    ['Still to pay', summed(approved)],
    ['Next due', next?.due && joinPresent([dueSince(next.due, today) ?? dayLong(next.due), amountOf(next)])],
    ['Paid from', accountsOf(paid, seat)],
    ['Paid by', joinPresent([payersOf(paid, seat), withTouchId(paid) === paid.length && 'each with Touch ID'])],
  );
  const told = paidToday.length > 0 && `Paid today: ${paidToday.join(', and ')}.`;
  return {
    title: joinPresent(['To Pay', dayTime(seat.now, seat.tz)]),
    rows,
    note: joinPresent([told, 'Tolvik never pays by itself.'], ' '),
  };
}

/**
 * Needed when no group was built. The Paid tab has no words here, since it is offered only when
 * there are paid bills to list.
 */
function emptyOf(tab: TabId, { company }: Seat) {
  if (tab === 'review') return { title: 'Nothing to review', text: 'A bill that needs a decision shows here.' };
  const text = `Bills ${company} has to pay arrive here${tab === 'approved' ? ' once they are approved' : ''}. There are none.`;
  return { title: 'Nothing to pay', text };
}

/**
 * The tab narrows the groups and nothing else: the chip, the tab counts, the foot and the side
 * panel come from the full lists and stay the same when the tab changes.
 */
export function listModel(open: readonly Bill[], paid: readonly Bill[], seat: Seat, asked: TabId = 'all') {
  const review = open.filter(isToReview);
  // Sorted here once, for the groups as well as for 'Next due' in the side panel. Bills to review
  // keep the order in which they came.
  const approved = inDueOrder(open.filter(isApproved));
  // A withdrawn bill is still served for a while. It is neither listed nor counted.
  const waiting = open.filter(isOpen);
  const paidOperating = paid.filter(({ from }) => from === 'operating');
  // An open bill decides before a paid one, and EUR serves when neither list gives a currency.
  const currency = open[0]?.currency ?? paid[0]?.currency ?? 'EUR';
  const tabs = tabsOf(open, paidOperating, seat);
  // A tab that is not offered falls back to All, as when somebody who only approves asks for
  // 'paid'.
  const tab = tabs.find(({ id }) => id === asked)?.id ?? 'all';
  const hasPaid = seat.canPay && paidOperating.length > 0;
  // Money that came back drops out of the side panel's sums, although the bill keeps its row in
  // the paid group.
  const keptPaid = paidOperating.filter(({ moneyBack }) => !moneyBack);
  const isPaidApaToday = ({ from, paid: payment }: Bill) => from === 'apa' && payment?.on === todayOf(seat);
  // The lookup by `tab` leaves Paid without open bills and puts what is to review ahead of what is
  // approved on All.
  const listed: Listed = {
    seat,
    currency,
    shown: { review, approved, paid: [], all: [...review, ...approved] }[tab],
    paidOperating,
    paidApaToday: tab === 'all' ? paid.filter(isPaidApaToday) : [],
    showPaid: hasPaid && (tab === 'paid' || tab === 'all'),
  };
  // A single APA bill in view regroups the whole tab by account, so that no group adds the
  // charterer's money to the company's.
  const hasApa = [...listed.shown, ...listed.paidApaToday].some(({ from }) => from === 'apa');
  const groups = hasApa ? groupsByAccount(listed) : groupsByState(listed);
  // Both builders return a fresh array from `filter`, so pushing onto it changes nothing shared.
  // Paid bills come last.
  if (listed.showPaid) groups.push(paidGroup(listed));
  const upToDate = freshnessWords(seat);
  // The foot's total depends on the seat. With one bill to review and one approved, of €1,000.00
  // each, a payer who has paid bills reads '1 still to pay · €1,000.00'; anyone else reads '2
  // bills' and €2,000.00.
  return {
    chip: headChip(review.length, approved.length, seat),
    dateChip: dateTimeChip(seat.now, seat.tz),
    upToDate,
    context: contextOf(seat),
    mail: seat.mailAddress ? `Mail bills to ${seat.mailAddress}` : null,
    tabs,
    tab,
    groups,
    empty: groups.length > 0 ? null : emptyOf(tab, seat),
    foot: {
      total: hasPaid
        ? joinPresent([`${approved.length} still to pay`, sumWords(approved, currency)])
        : joinPresent([plural(waiting.length, 'bill'), sumWords(waiting, currency)]),
      parts: [
        ...(review.length > 0 ? [`${review.length} to review`] : []),
        ...(approved.length > 0
          ? [seat.canPay ? `${approved.length} approved, not paid yet` : `${payerOf(seat)} pays the approved ones`]
          : []),
      ],
    },
    side: hasPaid && keptPaid.length > 0 ? sidePanel(keptPaid, approved, currency, seat) : null,
    log: `From this Mac's log · ${upToDate}`,
  };
}
