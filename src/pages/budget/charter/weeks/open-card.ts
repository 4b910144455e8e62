/** A charter that is under way or to come. */
import type { CharterCard } from '#core/budget/service/charters';
import { windowOf } from '#pages/charts/windows';
import { button } from '#pages/kit/button';
import { chip } from '#pages/kit/chip';
import type { Child } from '#pages/kit/el';
import { row, stack } from '#pages/kit/layout';
import { muted } from '#pages/kit/text';
import { deptWord } from '#pages/provisioning/words/tables';
import { minBy } from '#shared/collections';
import { dayStart } from '#shared/days';
import type { CharterDetail } from '#shared/provisioning/charter';
import { joinPresent } from '#shared/text';
import { isPresent } from '#shared/values';
import { dayLong } from '#shared/written-days';
import { dayOf } from '#shared/zones';
import { isCaptainsPart } from '../../frame/captain-step';
import { isViewOnly } from '../../frame/context';
import { lwPeriodBudget } from '../../owner/zoom';
import { note } from '../../parts/text';
import { spanOf } from '../../words/days';
import { screenMoney0 } from '../../words/money';
import { captainName } from '../../words/people';
import { charterNo, pct1, termsShort, weekName } from '../advance/week-words';
import { costsButton } from './costs-sheet';
import { rateWords } from './figures';
import { type ChartersContext, detailOf, openApa, referenceDay } from './model';
import { box, charterCard, datesFact, type Facts, guestsAndCrew, resultFacts, resultFigure } from './parts';

/** What the interior orders for guests is the bar. */
function shortDept(dept: string): string {
  return dept === 'interior' ? 'Bar' : deptWord(dept);
}

/**
 * Sums in this column are in the plan's currency, which the caller passes as `ccy`; the APA column
 * picks its own. A charter without a named broker puts null where that row would be.
 */
function weekColumn(each: CharterCard, ccy: string): Child[] {
  const { period, week } = each;
  const { broker, terms } = period.charter;
  const facts: Facts = [
    datesFact(each),
    ['Charter', joinPresent([charterNo(period), termsShort(terms)])],
    broker.name ? ['Broker', broker.name] : null,
    ['On board', joinPresent(guestsAndCrew(period))],
    ...resultFacts(each, ccy),
  ];
  // A charter whose week is not worked out yet still gets this column: the figure is a dash, the
  // cost chip is left out and `resultFacts` adds no rows.
  return [
    resultFigure(each, ccy),
    row(
      { wrap: true },
      week && chip(joinPresent([pct1(week.owner_cost_bp), week.usual_words])),
      period.status === 'confirmed' && chip('confirmed', 'accent'),
    ),
    ...box('The week', facts),
  ];
}

/**
 * Each receipt becomes one row or none, which is why this is a `flatMap`. A receipt with neither
 * number nor reference has nothing to identify it and is dropped; one with only a reference shows
 * a dash for its number. A charter without an APA gives an empty list.
 */
function receiptFacts(detail: CharterDetail) {
  return (detail.apa?.received ?? []).flatMap(({ number, reference, on }) => {
    if (!number && !reference) return [];
    return [['Invoice', number ?? '—', joinPresent([reference, on && `paid ${dayLong(on)}`])] as const];
  });
}

function detailFacts({ figures, orders }: CharterDetail, ccy: string) {
  // Orders on the APA that have no received amount yet. They are named between the committed sum
  // and what is left, by supplier and department, with no amount of their own.
  const awaited = orders.filter(({ funding, received_minor }) => funding === 'apa' && !isPresent(received_minor));
  return [
    ['Committed', screenMoney0(figures.committed_minor, ccy)],
    ...awaited.map(
      ({ number, supplier, dept }) => [number ?? 'An order', joinPresent([supplier, shortDept(dept)])] as const,
    ),
    ['Left', screenMoney0(figures.balance_minor, ccy)],
    [`Allowance ${rateWords(figures.allowance_bp)}`, screenMoney0(figures.allowance_minor, ccy)],
    ['Used of the allowance', screenMoney0(figures.allowance_used_minor, ccy)],
  ] as const;
}

/**
 * Works with or without the detail. Until `detailOf` gives one, the box has only the received sum,
 * taken from the card itself.
 */
function advanceColumn(ctx: ChartersContext, each: CharterCard): Child[] {
  const { apa, period } = each;
  const detail = detailOf(ctx, each);
  // The APA may be held in another currency than the plan, so the figures of this column are
  // written in the APA's own and fall back to the plan's only when it names none.
  const ccy = apa?.currency ?? ctx.ccy();
  // The earliest day on which money came in. Receipts without a day are left out before the
  // comparison, and if none remains the title drops its "since".
  const first = minBy(
    (detail?.apa?.received ?? []).flatMap(({ on }) => on ?? []),
    dayStart,
  );
  // The detail's figure goes before the card's. Because of `??`, a zero in the detail stands and
  // does not fall through to the card.
  const received = detail?.figures.received_minor ?? apa?.received_minor ?? 0;
  const { terms, crew_food } = period.charter;
  // Only an explicit `false` counts. Terms that say nothing about crew food give no sentence,
  // since a missing value must not be read as "in the fee".
  const inFee =
    crew_food?.charged === false && `Crew food is in the fee (${termsShort(terms)} terms), not charged to the APA.`;
  return [
    ...box(`APA · Open${first ? ` since ${dayLong(dayOf(first))}` : ''}`, [
      ['Received', screenMoney0(received, ccy)],
      ...(detail ? [...receiptFacts(detail), ...detailFacts(detail, ccy)] : []),
    ]),
    note(joinPresent([inFee, 'Charter costs paid from the APA stay on the APA, never in the owner’s budget.'], ' ')),
  ];
}

function openDays(ctx: ChartersContext, { period }: CharterCard): void {
  const { starts_on: from, ends_on: to, name } = period;
  // Must be set before `windowOf` and `goTo`, because the window is built from this same period.
  // It stays on the context after the page has changed.
  ctx.period = { from, to, name };
  const window = windowOf('period', from, ctx.report.plan, { period: ctx.period });
  // The year comes after the spread, so it wins over a year that the window might carry.
  ctx.goTo('overview', { win: { ...window, fy: ctx.fy } });
}

function actionsColumn(ctx: ChartersContext, each: CharterCard): Child {
  const { period } = each;
  const isCaptain = isCaptainsPart(ctx);
  const day = referenceDay(ctx);
  // Days are compared as year-month-day strings. The comparison is strict, so the last day still
  // counts as under way: a charter that ends on 2027-08-14 is over from 2027-08-15.
  const isOver = period.ends_on < day;
  const [starts, ends] = [dayLong(period.starts_on), dayLong(period.ends_on)];
  // Used only while the charter is not over. On the first day itself `starts_on > day` is already
  // false, so the sentence speaks of the end.
  const closes =
    period.starts_on > day
      ? `The charter starts on ${starts}; the APA closes after it ends.`
      : `The charter ends on ${ends}; the APA closes after that.`;
  // Shared by "Trips & APA" and "Close APA…": neither closes anything here. The difference is that
  // the second is disabled until the charter is over, and for anyone but the captain.
  const open = () => openApa(ctx, each);
  return stack(
    { gap: 2, align: 'start' },
    button(`Open ${weekName(each, 'the charter')} ${spanOf(period)} by days`, { onClick: () => openDays(ctx, each) }),
    button('Trips & APA', { onClick: open }),
    costsButton(ctx, each),
    row(
      { wrap: true },
      button('Close APA…', { kind: 'primary', disabled: !isOver || !isCaptain, onClick: open }),
      !isCaptain && muted(`${captainName(ctx) ?? 'the captain'}’s step`),
    ),
    !isOver && note(closes),
  );
}

/**
 * The week's column gets the plan's currency and the APA's column finds its own. The footer with
 * the budget of the charter's days is there only for a view-only reader; for others it is `false`.
 */
export function openDetail(ctx: ChartersContext, each: CharterCard): HTMLElement {
  const { starts_on, ends_on } = each.period;
  return charterCard(
    each,
    chip('Open', 'accent'),
    [weekColumn(each, ctx.ccy()), advanceColumn(ctx, each), actionsColumn(ctx, each)],
    isViewOnly(ctx) && lwPeriodBudget(ctx, starts_on, ends_on),
  );
}
