/** A charter whose advance is closed, or of which no more is known than the year's answer tells. */

import type { CharterCard } from '#core/budget/service/charters';
import { chip } from '#pages/kit/chip';
import type { Child } from '#pages/kit/el';
import { row } from '#pages/kit/layout';
import { toneOf } from '#pages/kit/tone';
import { joinPresent } from '#shared/text';
import { dateLong, dayLong } from '#shared/written-days';
import { isViewOnly } from '../../frame/context';
import { note } from '../../parts/text';
import { screenMoney0 } from '../../words/money';
import { apaState, charterNo, pct1, termsShort } from '../advance/week-words';
import { costsButton } from './costs-sheet';
import { type ChartersContext, referenceDay } from './model';
import { box, charterCard, datesFact, type Facts, guestsAndCrew, resultFacts, resultFigure } from './parts';

/**
 * A state that isn't listed is shown as "Due" by `refundFacts`. `Partial` makes the lookup
 * possibly undefined, so the compiler knows that the fallback is needed.
 */
const REFUND_STATES: Partial<Record<string, string>> = {
  matched: 'Matched',
  sent: 'Sent, not matched yet',
  received: 'Received, not matched yet',
};

/**
 * The chip on the advance is judged by `referenceDay`, as the one in the card's head is, so both
 * speak of the same day. Without a week there is no owner cost, and its chip is left out.
 */
function weekColumn(ctx: ChartersContext, each: CharterCard): Child[] {
  const { period, week } = each;
  const { words, tone } = apaState(each, referenceDay(ctx));
  const cost = week && joinPresent([pct1(week.owner_cost_bp), week.usual_words]);
  const facts = [charterNo(period), termsShort(period.charter.terms), ...guestsAndCrew(period)];
  return [
    resultFigure(each, ctx.ccy()),
    row({ wrap: true }, cost && chip(cost, week.in_usual ? 'neutral' : 'ok'), chip(words, toneOf(tone))),
    ...box('The week', [datesFact(each), ['Charter', joinPresent(facts)], ...resultFacts(each, ctx.ccy())]),
  ];
}

/**
 * A card without a week counts as one without costs: the box is still drawn, with 0 in its title
 * and no note. A cost goes by its own words, else by its budget line; `||` also passes over empty
 * words, so a row is never left without a title.
 */
function costsColumn(ctx: ChartersContext, { week }: CharterCard): Child[] {
  const costs = week?.costs ?? [];
  const facts = costs.map(
    ({ what, line_name, head, on, amount_minor }) =>
      [
        what || line_name || 'A cost',
        screenMoney0(amount_minor, ctx.ccy()),
        joinPresent([line_name, head, on && dayLong(on)]),
      ] as const,
  );
  // For a fee of 100,000, a commission of 15,000 and week costs of 10,000, the formula gives 25%,
  // which is 2,500 in `owner_cost_bp`. The share is read from the week and not summed from the
  // rows above.
  const share = week && `Owner cost = (commission + week costs) ÷ fee = ${pct1(week.owner_cost_bp)}.`;
  return box(`Week costs · ${costs.length}`, facts, share && note(share));
}

type Refund = NonNullable<CharterCard['refund']>;

const dayOrDash = (on: string | null) => (on ? dayLong(on) : '—');

/**
 * A matched refund shows the day of the match, or the day it was made where no match day is known.
 * In the other states a match day is ignored. With neither day, a dash stands in its place.
 */
function refundFacts({ kind, minor, state, on, matched_on }: Refund, money: (minor: number) => string): Facts {
  const day = state === 'matched' ? matched_on || on : on;
  return [
    [kind === 'top_up' ? 'Top-up from the charterer' : 'Refunded to the charterer', money(minor)],
    [REFUND_STATES[state] ?? 'Due', dayOrDash(day)],
  ];
}

/** The invoice by which the charterer was asked for a top-up. */
function topUpFacts({ topup, state }: Refund): Facts {
  // `topup.on` is the day of payment. While it is null the first row doesn't say "Paid", and the
  // second has a dash for its day.
  return [
    ['Invoice', joinPresent([topup.number, topup.reference, topup.on && 'Paid'])],
    [state === 'matched' ? 'Paid and matched' : 'Paid', dayOrDash(topup.on)],
  ];
}

/**
 * Null until the top-up is paid. The words "the same day" are worked out first but used only for a
 * matched top-up, so an equal day alone never claims a match.
 */
function topUpWords({ topup, state, matched_on }: Refund): string | null {
  if (!topup.on) return null;
  const sameDay = matched_on === topup.on ? ' the same day' : '';
  const matched = state === 'matched' ? ` and matched to the APA${sameDay}` : '';
  return `Invoice ${topup.number} to the charterer’s broker: Paid ${dateLong(topup.on)}${matched}.`;
}

function advanceColumn(ctx: ChartersContext, each: CharterCard): Child[] {
  const { apa, refund, guest_day, period } = each;
  const money = (minor: number) => screenMoney0(minor, apa?.currency ?? ctx.ccy());
  // The top-up's invoice is told to those who may only view, and only once it has a number.
  // Everyone else gets the plain refund rows, without the note above the box.
  const invoiced = isViewOnly(ctx) && refund?.kind === 'top_up' && refund.topup.number ? refund : null;
  const paid = invoiced && topUpWords(invoiced);
  const food = period.charter.crew_food;
  const facts: Facts = [
    ['Received', money(apa?.received_minor ?? 0)],
    ...(refund ? refundFacts(refund, money) : []),
    apa !== null && apa.second_refund_minor > 0 && ['Refunded on statement 2', money(apa.second_refund_minor)],
    ...(invoiced ? topUpFacts(invoiced) : []),
    // Held against the market's rate, which is in the plan's currency.
    guest_day && ['Food and bar a guest-day', screenMoney0(guest_day.minor, ctx.ccy())],
    guest_day && [
      'Guest-days · APA rate',
      `${guest_day.guest_days} · ${screenMoney0(guest_day.rate_minor, ctx.ccy())}`,
    ],
  ];
  // This also comes out as "in the fee" where the terms say nothing of crew food. The return below
  // therefore shows it only if `food` is there.
  const crewFood = food?.charged
    ? 'Crew food is charged to the APA under these terms.'
    : 'Crew food is in the fee, not charged to the APA.';
  return [paid && note(paid), ...box('APA', facts, food && note(crewFood), costsButton(ctx, each))];
}

/**
 * No actions are handed to the card, unlike in `afterDetail`: the button for the costs sits in the
 * APA column, and is null there once the charter's status is closed.
 */
export function closedDetail(ctx: ChartersContext, each: CharterCard): HTMLElement {
  const { word, tone } = apaState(each, referenceDay(ctx));
  return charterCard(each, chip(word, toneOf(tone)), [
    weekColumn(ctx, each),
    costsColumn(ctx, each),
    advanceColumn(ctx, each),
  ]);
}
