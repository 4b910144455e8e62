/** What the cards of an open, an ended and a closed charter share. */
import type { CharterCard } from '#core/budget/service/charters';
import { headlineAmount } from '#pages/kit/amount';
import { card } from '#pages/kit/card';
import { type Child, type Content, el } from '#pages/kit/el';
import { keyValues } from '#pages/kit/key-values';
import { stack } from '#pages/kit/layout';
import { eyebrow, muted, strong } from '#pages/kit/text';
import { plural } from '#shared/text';
import { isPresent } from '#shared/values';
import { dayLong } from '#shared/written-days';
import { MINUS } from '#shared/written-money';
import { nightsOf } from '../../words/days';
import { screenMoney0 } from '../../words/money';
import { weekWords } from '../advance/week-words';
import { rateWords } from './figures';

/**
 * Derived from `keyValues`, so the rows built here and in the cards follow its parameter without a
 * second definition.
 */
export type Facts = Parameters<typeof keyValues>[0];

export function charterCard(
  each: CharterCard,
  chip: HTMLElement,
  columns: readonly Content[],
  foot?: Content,
): HTMLElement {
  return card(
    { title: `${weekWords(each)} · selected`, chips: chip, footer: foot },
    el(
      'div',
      { class: 'b2-cards' },
      columns.map((column) => stack({ gap: 3 }, column)),
    ),
  );
}

/** The week's result in large type. */
export function resultFigure({ week }: CharterCard, ccy: string, words = 'week result'): HTMLElement {
  // A week that is not worked out shows a dash and not zero, which would read as a real result.
  return el('div', {}, headlineAmount(week ? screenMoney0(week.result_minor, ccy) : '—'), muted(words));
}

export function box(title: string, facts: Facts, ...more: Child[]): Child[] {
  return [eyebrow(title), keyValues(facts, { spread: true }), ...more];
}

export function daysWords({ period }: CharterCard): string {
  return `${dayLong(period.starts_on)} – ${dayLong(period.ends_on)}`;
}

export function datesFact(each: CharterCard): Facts[number] {
  return ['Dates', `${daysWords(each)} · ${plural(nightsOf(each.period), 'night')}`];
}

export function guestsAndCrew({ guests, crew }: CharterCard['period']): (string | false)[] {
  // A count that is not known gives `false` in its place, for the caller's `joinPresent` to drop.
  // The result is therefore not ready to show as it is.
  return [isPresent(guests) && plural(guests, 'guest'), isPresent(crew) && `${crew} crew`];
}

/** How the fee comes down to the week's result. */
export function resultFacts({ week, period: { charter } }: CharterCard, ccy: string): Facts {
  // Without a worked-out week there are no rows at all, so callers can spread the result without a
  // check.
  if (!week) return [];
  const { fee_minor, currency } = charter;
  // A fee with no currency counts as being in the plan's, and gets no "agreed at" note.
  const isForeign = currency && currency !== ccy;
  const agreed = isForeign ? `agreed at ${screenMoney0(fee_minor ?? 0, currency)}` : null;
  // Costs are stored as positive amounts and get their minus here: 750,000 is written with a
  // minus, while 0 has none. The sign is for display only; the result below is read from the week
  // and not computed from these rows.
  const less = (minor: number) => `${minor > 0 ? MINUS : ''}${screenMoney0(minor, ccy)}`;
  return [
    ['Fee', screenMoney0(week.fee_minor, ccy), agreed],
    [`Commission ${rateWords(week.commission_bp)}`, less(week.commission_minor)],
    ['Week costs', less(week.costs_minor)],
    [strong('Week result'), strong(screenMoney0(week.result_minor, ccy))],
  ];
}
