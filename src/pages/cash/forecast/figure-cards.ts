/** The figures above the balance chart. */

import { numWord } from '#pages/budget/words/days';
import {
  type CashAnswer,
  type CashCall,
  type CashItem,
  type CashPeriod,
  type CashZoom,
  callFor,
  isOpenCall,
} from '#shared/cash/forecast';
import { minBy, sumBy } from '#shared/collections';
import { joinPresent, pluralWord } from '#shared/text';
import { dateLong, dayIn, dayLong } from '#shared/written-days';
import { money0, money2 } from '#shared/written-money';
import { dayOf, timeIn } from '#shared/zones';
import { type FigureCard, present } from '../records';
import { askWords, confidenceChip, isoWeekOf, lastPeriod, totalOf } from '../words';
import { firmItems, totalsOf } from './table';
import { nextTopUp, prepareAct, type TopUpContext, topUpsInPeriods } from './top-ups';

/** "today" or "Mon 19 Oct", of the moment at which the operating account was read. */
export function readDayWords(at: string, { as_of, time_zone }: CashAnswer): string {
  // Both days are taken in the answer's time zone, not in that of the device. A read at 23:30 UTC
  // on 18 Oct is already 19 Oct in a zone two hours ahead, so with an as_of of 19 Oct it gives
  // "today".
  return dayOf(at, time_zone) === as_of ? 'today' : dayLong(at, time_zone);
}

/**
 * The cases go from least to most known: with no read time just the account is named, a stale
 * balance gives its day, and a current one gives both day and time. The missing time has to be
 * ruled out first, because the two later cases format it.
 */
function openSub(answer: CashAnswer): string {
  const { at, stale } = answer.opening;
  if (!at) return 'operating account';
  if (stale) return `Balance from ${dayIn(at, answer.time_zone)}`;
  return `operating account · read ${readDayWords(at, answer)} ${timeIn(at, answer.time_zone)}`;
}

/**
 * Splits the firm items into groups and words the ones that have items. With none in the four
 * groups there is nothing to join, and monthCards relies on that empty result to put its general
 * sentence in place.
 */
function firmWords(periods: readonly CashPeriod[], currency: string): string {
  const total = (items: CashItem[]) =>
    money2(
      sumBy(items, ({ minor }) => minor),
      currency,
    );
  const counted = (noun: string) => (items: CashItem[]) =>
    `${numWord(items.length)} ${pluralWord(items.length, noun)} ${total(items)}`;
  // The order of these keys is the order of the words on the card. The keys are also the group
  // names handed to firmItems, so an item of another group is not named here.
  const groups: Record<string, (items: CashItem[], first: CashItem) => string> = {
    payroll: (items) => `payroll ${total(items)}`,
    // Equal transfers are written as a count times one amount, unequal ones as their sum. Minor
    // amounts of 50000, 50000 and 50000 give "reserve 3 ×" the amount of 50000, while 50000, 50000
    // and 40000 give the total of 140000.
    reserve: (items, { minor }) =>
      items.every((item) => item.minor === minor)
        ? `reserve ${items.length} × ${money0(minor, currency)}`
        : `reserve ${total(items)}`,
    bills: counted('bill'),
    ordered: counted('approved order'),
  };
  return joinPresent(
    Object.entries(groups).map(([group, words]) => {
      const items = firmItems(periods, group);
      // An empty group has no first item, so it yields undefined and leaves no words, and the
      // wording functions can count on at least one item.
      return items[0] && words(items, items[0]);
    }),
  );
}

/**
 * The large figure is the balance at the end of the last period with the top-ups counted in, and
 * the line below shows the same day without them. The caller passes the date format: dayLong by
 * day, dateLong by month.
 */
function closingCard(answer: CashAnswer, dayWords: (day: string) => string): FigureCard {
  const { ends, balance_minor, balance_with_topups_minor } = lastPeriod(answer);
  return {
    label: dayWords(ends),
    value: money2(balance_with_topups_minor, answer.currency),
    sub: `without top-ups ${money2(balance_minor, answer.currency)}`,
  };
}

function eachOnItsDay(count: number): string {
  return `${numWord(count)}, each on its due date`;
}

function dueThisWeek(answer: CashAnswer): string {
  // Taking the first one apart covers three cases: none, exactly one, whose date is named, and
  // several. For several the count is restored by adding it back, so three top-ups are first plus
  // two more, and 2 + 1 = 3.
  const [first, ...more] = topUpsInPeriods(answer);
  if (!first) return 'none proposed';
  return more.length === 0 ? `${dayLong(first.due_on)}, its due date` : eachOnItsDay(more.length + 1);
}

/** What is asked for is no proposal any more, and still comes in. */
function askedWords(answer: CashAnswer, calls: readonly CashCall[]): string | null {
  // There is an upper bound but no lower one: a call that is still open counts even when its due
  // date lies before the first period, since its money is still to come.
  const awaited = calls.filter((call) => isOpenCall(call) && call.due_on <= lastPeriod(answer).ends);
  // Sums what is left of the calls and not their full amounts, so a part already received is not
  // announced a second time.
  return awaited.length > 0 ? `${totalOf(awaited, ({ left_minor }) => left_minor)} already asked` : null;
}

function dayCards(answer: CashAnswer, { calls }: TopUpContext): FigureCard[] {
  const money = (minor: number) => money2(minor, answer.currency);
  const { firm, planned, topUps } = totalsOf(answer.periods);
  return [
    {
      label: `Out · ${isoWeekOf(answer.periods[0].starts)}`,
      value: money(firm + planned),
      sub: firm === 0 ? 'planned · nothing firm this week' : `firm ${money(firm)} · planned ${money(planned)}`,
    },
    { label: 'Top-up in', value: money(topUps), sub: joinPresent([dueThisWeek(answer), askedWords(answer, calls)]) },
    closingCard(answer, dayLong),
  ];
}

/**
 * Months have the same three kinds of card as days, but the outflow counts firm items alone and is
 * broken down by group instead of being set against the planned amount.
 */
function monthCards(answer: CashAnswer, { calls }: TopUpContext): FigureCard[] {
  const { firm, topUps } = totalsOf(answer.periods);
  const count = answer.topups.length;
  // The wording of the top-ups is looked up by count: 0 and 1 hit the two fixed phrases, while 2
  // or more falls off the end of the list, gives undefined and goes on to eachOnItsDay.
  return [
    {
      label: `Firm out · to ${dayIn(lastPeriod(answer).ends)}`,
      value: money2(firm, answer.currency),
      sub: firmWords(answer.periods, answer.currency) || 'payroll, reserve transfers and the bills in To Pay',
    },
    {
      label: 'Top-ups in',
      value: money2(topUps, answer.currency),
      sub: joinPresent([
        ['none proposed', 'one, on its due date'][count] ?? eachOnItsDay(count),
        askedWords(answer, calls),
      ]),
    },
    closingCard(answer, dateLong),
  ];
}

function weekCards(answer: CashAnswer, { calls, seat, now }: TopUpContext): FigureCard[] {
  const { periods, currency, floor_minor: floor } = answer;
  // Compares the balances without top-ups, as the label says. The card turns bad strictly below
  // the floor: with a floor of 100000, a balance of 100000 keeps its normal tone and 99999 does
  // not. Without a floor no tone is set.
  const lowest = minBy(periods, ({ balance_minor }) => balance_minor) ?? periods[0];
  const next = nextTopUp(answer, calls);
  return present<FigureCard>(
    {
      label: `Firm out · ${periods.length} weeks`,
      value: money2(totalsOf(periods).firm, currency),
      sub: firmWords(periods, currency),
    },
    {
      label: 'Lowest without top-ups',
      value: money2(lowest.balance_minor, currency),
      sub: `by ${dateLong(lowest.ends)}`,
      ...(floor !== null && lowest.balance_minor < floor && { tone: 'bad' }),
    },
    next && {
      label: 'Next top-up',
      value: money0(next.amount_minor, currency),
      sub: `due ${dayLong(next.due_on)} · ${askWords(next.ask_by, dayOf(now, answer.time_zone))}`,
      chip: confidenceChip(next.confidence),
      act: prepareAct(seat, next.due_on, callFor(next, calls)),
    },
  );
}

/**
 * The opening balance and the floor lead in every zoom, and the zoom picks the one function that
 * adds the rest. The floor is tested against null, so a floor of 0 is shown as an amount and not
 * as "Not set".
 */
export function figureCards(answer: CashAnswer, zoom: CashZoom, context: TopUpContext): FigureCard[] {
  const { opening, currency, floor_minor: floor } = answer;
  return [
    { label: 'Opening balance', value: money2(opening.minor, currency), sub: openSub(answer) },
    floor === null
      ? { label: 'Floor', value: 'Not set', sub: 'no figure is suggested: you set it' }
      : { label: 'Floor', value: money0(floor, currency), sub: 'the lowest the account may go' },
    ...{ day: dayCards, week: weekCards, month: monthCards }[zoom](answer, context),
  ];
}
