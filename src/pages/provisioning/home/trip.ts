/** The next trip, with the charterer's advance and the orders that draw on it. */
import type { ProvHome } from '#core/provisioning/home';
import { barLegend } from '#pages/budget/parts/figures';
import { linkButton } from '#pages/kit/button';
import { card } from '#pages/kit/card';
import { type Content, el } from '#pages/kit/el';
import { keyValues } from '#pages/kit/key-values';
import { row } from '#pages/kit/layout';
import { emptyState } from '#pages/kit/states';
import { muted } from '#pages/kit/text';
import { suggestDraft } from '../builder/suggest';
import { isViewOnly, mayOrder, type ProvContext } from '../frame/context';
import { nameSuggestions } from '../frame/suggestions';
import { tripOrders } from '../orders/read';
import { atRatesWords } from '../words/order';
import { advanceRing } from './ring';
import { nextTripTitle, tripFacts } from './words';

type Trip = NonNullable<ProvHome['next_trip']>;

/** They only say what the committed amount is for, so a failed read leaves that out. */
function ordersOf(ctx: ProvContext, { apa, period }: Trip) {
  // No advance, or nothing committed, needs no read: `tripFacts` looks at the orders only when the
  // committed amount is not 0.
  return apa?.committed_minor ? tripOrders(ctx, period) : [];
}

/**
 * The preference sheets are a link for somebody who may change them and plain words for others.
 * The suggestion button is returned at once with its general label, which `nameSuggestions` may
 * replace when its answer comes. With neither of the two, no empty row is left behind.
 */
function links(ctx: ProvContext, { prefs, period }: Trip): Content {
  const { can } = ctx.st;
  const openSheets = () => ctx.go('prefs', { period });
  const sheets = prefs && (can.prefs && !isViewOnly(ctx) ? linkButton(prefs.words, openSheets) : muted(prefs.words));
  const suggest =
    mayOrder(ctx) &&
    nameSuggestions(
      ctx,
      linkButton('Suggest an order', () => suggestDraft(ctx)),
    );
  return (sheets || suggest) && row({ wrap: true, gap: 4 }, sheets, suggest);
}

/**
 * Without a trip the card keeps its title and its link, and nothing is read.
 */
export async function nextTrip(ctx: ProvContext, { next_trip: trip, currency }: ProvHome): Promise<HTMLElement> {
  const actions = !isViewOnly(ctx) && linkButton('Trips & APA', () => ctx.go('trips'));
  if (!trip) {
    const text = 'No trip ahead · an owner trip or a charter booked in the Charter module shows here, with its APA.';
    return card({ title: 'Next trip', actions }, emptyState({ text, compact: true }));
  }
  const { apa } = trip;
  // The card waits for this read, and the home page waits for the card.
  const facts = tripFacts(trip, await ordersOf(ctx, trip), currency);
  // A trip without an advance gets neither the rates, the ring nor the legend. `tripFacts` is then
  // empty as well, so the list of facts is left out.
  const rates = apa && atRatesWords(apa.paid_in, currency);
  // The words about the trip stand beside the ring, and the links close the card. The legend says
  // "Left" where the bars of the budget say "Paid", because the ring's solid part is what remains
  // of the advance.
  return card(
    { title: nextTripTitle(trip), actions },
    el(
      'div',
      { class: 'p6-trip' },
      apa && advanceRing(apa, currency),
      el(
        'div',
        { class: 'k-stack' },
        el('div', {}, trip.words),
        trip.crew_food && muted(trip.crew_food),
        facts.length > 0 && keyValues(facts, { spread: true }),
        rates && muted(rates),
      ),
    ),
    apa && barLegend({ paid: 'Left', committed: 'Committed' }),
    links(ctx, trip),
  );
}
