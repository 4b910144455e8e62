/** What the guests of a trip like, and what they must not have. */
import './sheets.css';
import type { OrderDetail } from '#core/provisioning/orders/reads';
import type { PreferenceSheet } from '#core/provisioning/preference-sheets';
import { getStatus, openSignInAgain } from '#pages/account/identity';
import { hasLapsed } from '#pages/account/identity/words';
import { bridge } from '#pages/kit/bridge';
import { button } from '#pages/kit/button';
import { card } from '#pages/kit/card';
import { chip } from '#pages/kit/chip';
import type { Content } from '#pages/kit/el';
import { select } from '#pages/kit/field';
import { keepNumber } from '#pages/kit/format';
import { row, stack, withAside } from '#pages/kit/layout';
import { list, listRow } from '#pages/kit/list';
import { emptyState, failedState } from '#pages/kit/states';
import { type Column, table } from '#pages/kit/table';
import { muted, strong } from '#pages/kit/text';
import { SERVICE_NAME } from '#shared/addresses';
import { joinPresent, plural } from '#shared/text';
import { isPresent } from '#shared/values';
import { money0 } from '#shared/written-money';
import { tripOption } from '../builder/draft';
import type { ProvContext } from '../frame/context';
import { titleOf } from '../frame/words';
import { part } from '../kit/marks';
import { tripOrders } from '../orders/read';
import { allergiesCount, allergyList, dietList, prefsCells } from '../words/preferences';
import { allergyChip, severityTone, whoSees } from './marks';
import { openPrefSheet } from './sheet';
import { type SheetsTrip, sheetsIn, tripOf } from './trip';
import { prefsNote, prefsOrderNote } from './words';

const SIGN_IN_TO_READ = `The guests’ preferences and allergies are kept sealed on ${SERVICE_NAME}, not on this Mac. Sign in again to read them.`;

type BuiltOrder = OrderDetail['answer']['order'];

/** The order that was built from a trip's sheets. */
async function builtFromSheets(ctx: ProvContext, period: string): Promise<BuiltOrder | null> {
  // The first order marked `from_sheets` is the one used. When there is none, or when reading its
  // page fails, the result is null and the cards simply leave the order's note out.
  const built = (await tripOrders(ctx, period)).find((order) => order.from_sheets);
  const page = built && (await bridge.provOrder(ctx.mcId, built.order).catch(() => null));
  return page?.answer.order ?? null;
}

function noteCard(text: string, actions?: Content): HTMLElement {
  return card({}, emptyState({ text, actions, compact: true }));
}

const COLUMNS: Column<PreferenceSheet>[] = [
  { title: 'Label', cell: ({ guest }) => strong(guest), wrap: true, width: 124 },
  { title: 'Diet', cell: (sheet) => prefsCells(sheet).diet, wrap: true },
  {
    title: 'Allergies',
    cell: ({ allergies }) => (allergies.length > 0 ? row({ wrap: true, gap: 1 }, allergies.map(allergyChip)) : '—'),
    wrap: true,
  },
  { title: 'Likes', cell: (sheet) => prefsCells(sheet).likes, wrap: true },
  { title: 'Drinks', cell: (sheet) => prefsCells(sheet).drinks, wrap: true },
  { title: 'Flowers', cell: (sheet) => prefsCells(sheet).flowers, wrap: true },
];

/**
 * What one drawing of the page works from, handed as it stands to the cards and to the form.
 * `built` is null both when no order came from the sheets and when it could not be read.
 */
interface Shown {
  trip: SheetsTrip;
  sheets: readonly PreferenceSheet[];
  built: BuiltOrder | null;
}

function sheetsCard(ctx: ProvContext, shown: Shown): HTMLElement {
  const { trip, sheets } = shown;
  // Serves the button and the table alike: the button passes null, which opens an empty form, and
  // a row passes its own sheet.
  const open = (sheet: PreferenceSheet | null) => openPrefSheet(ctx, shown, sheet);
  const add = !ctx.readOnly && button('+ Add a guest’s sheet…', { onClick: () => open(null) });
  // Made before the empty case is split off, so a trip without sheets keeps the same count, the
  // same footer and the button that adds the first one.
  const head = { title: `Sheets · ${sheetsIn(trip, sheets)}`, actions: add, footer: muted(prefsNote(sheets)) };
  if (sheets.length === 0) return card(head, emptyState({ text: 'No sheet in yet.', compact: true }));
  return card(
    { ...head, flush: true, class: 'p6-sheets' },
    table<PreferenceSheet>({
      label: 'Preference sheets',
      rows: sheets,
      columns: COLUMNS,
      onOpen: open,
      // Gives the row one short name built from the guest's label, in place of the text of six
      // cells.
      rowAttributes: ({ guest }) => ({ 'aria-label': `${guest}: open the sheet` }),
    }),
  );
}

/**
 * Turns the sheets round: the table has one row for a guest, while here each allergy is a row,
 * with the guest's label as its title. The list of diets is left out when no sheet gives one.
 */
function allergiesCard({ sheets, built }: Shown): HTMLElement {
  const diets = dietList(sheets);
  const allergies = allergyList(sheets).map(({ guest, what, severity }) =>
    listRow({
      title: guest,
      subtitle: what,
      wrap: true,
      end: severity && chip(severity, severityTone(severity)),
    }),
  );
  // No guest is passed, so the note covers what was left out for everybody and also the lines kept
  // from certain guests. It is null when there is nothing to tell.
  const order = built && prefsOrderNote(built);
  return card(
    {
      title: 'Allergies · what the galley and interior see',
      chips: chip(allergiesCount(sheets), 'bad'),
    },
    muted('Every galley and interior crew member on this charter sees this list, without the rest of the sheets.'),
    list(allergies),
    diets.length > 0 && part('Diets', list(diets.map(({ guest, diet }) => listRow({ title: guest, subtitle: diet })))),
    muted('On order lines and at receiving an allergen shows as a red badge. A line typed by hand shows none.'),
    order && muted(keepNumber(order)),
  );
}

/** The next charter's sheets come in while one is still under way. */
function otherTrips(ctx: ProvContext, shown: SheetsTrip): Content {
  // Without `home` there are no choices, so the select is not drawn and the card shows the trip
  // alone.
  const trips = ctx.home?.trips ?? [];
  const choices = trips.map((trip) => ({ value: trip.qzid, label: tripOption(trip, ctx.st.today) }));
  // A trip can be opened that is not among the choices. The select would then hold a value it has
  // no option for, so it is drawn only when the trip shown is one of them.
  const isAhead = choices.some(({ value }) => value === shown.period);
  // A choice goes to this same view with another period, so the sheets, the order and the head are
  // read again for that trip instead of being patched in place.
  const onChange = (period: string) => ctx.go('prefs', { period });
  return isAhead && select(choices, { value: shown.period, label: 'The trip', onChange });
}

function tripCard(ctx: ProvContext, { trip, sheets }: Shown): HTMLElement {
  // `words` is filled only for the next trip, so the others fall back on their label. `sub` is
  // null when nothing is known about the people on board, and its line is then left out.
  const { words, label, sub, apa_left: left } = trip;
  return card(
    { title: 'The trip' },
    otherTrips(ctx, trip),
    stack({ gap: 1 }, words ?? label, sub && muted(sub)),
    row(
      { wrap: true },
      chip(sheetsIn(trip, sheets), 'ok'),
      chip(allergiesCount(sheets), 'bad'),
      isPresent(left) && chip(`APA left ${money0(left, ctx.ccy())}`),
    ),
  );
}

/**
 * Settles the trip, then the right to read, then the sheets, and returns a card of its own at the
 * first of these that fails. The order built from the sheets is read last, once it is known that
 * there is a page to draw it on.
 */
export async function prefsView(ctx: ProvContext): Promise<Content> {
  const trip = tripOf(ctx);
  const { title, crumbs } = titleOf('prefs', { trip: trip && (trip.name ?? trip.label) });
  // Set before any of the early returns, so that each of them stands under a title. It is set
  // again with the chips once the sheets are in.
  ctx.head({ title, crumbs });
  // A missing trip has two meanings. Without `home` the trips were not read, and a retry is
  // offered; with `home` there is no trip ahead. An opened period gives a trip even without
  // `home`, so that case passes both tests.
  if (!trip && !ctx.home) return failedState('The trips could not be read.', { onRetry: ctx.reload });
  if (!trip) {
    return noteCard('No trip ahead · a charter’s preference sheets show here once it is booked in the Charter module.');
  }
  // Tested before the call, so that no sheets are asked for on behalf of somebody who may not read
  // them.
  if (!ctx.st.can.prefs) {
    return noteCard(
      'The preference sheets are read by the captain, the chef and the chief stew. The allergies show on the order lines and at receiving, as a red badge. A line typed by hand shows none.',
    );
  }
  // A call that throws becomes null, so the tests below treat it like an answer that is not ok.
  const answer = await bridge.provPrefs(ctx.mcId, trip.file).catch(() => null);
  // Comes before the general failure, because trying again would not help while the sign-in has
  // lapsed: this card offers to sign in instead.
  if (!answer?.ok && hasLapsed(getStatus())) {
    return noteCard(SIGN_IN_TO_READ, button('Sign in…', { onClick: openSignInAgain }));
  }
  // The answer's own error is shown when it has one. The stock sentence is for a call that threw
  // and so left no words behind. Past this test `answer` is known to carry sheets.
  if (!answer?.ok) {
    const kept = `The preference sheets are read from ${SERVICE_NAME}, where they are kept sealed.`;
    return noteCard(answer?.error ?? kept, button('Try again', { onClick: () => ctx.paint() }));
  }
  const { sheets } = answer;
  const where = joinPresent([trip.label, isPresent(trip.guests) && plural(trip.guests, 'guest')]);
  const chips = [chip(where), chip(sheetsIn(trip, sheets), 'ok'), chip(allergiesCount(sheets), 'bad')];
  // Done before the order is awaited, so the chips need not wait for that slower step.
  ctx.head({ title, crumbs, chips });
  const shown = { trip, sheets, built: await builtFromSheets(ctx, trip.period) };
  // The `delete_after` of the first sheet speaks for the whole trip. With no sheet in, null is
  // passed and the day is reckoned from the end of the trip.
  return withAside(
    sheetsCard(ctx, shown),
    [
      allergiesCard(shown),
      tripCard(ctx, shown),
      card({ title: 'Who sees them' }, ...whoSees(trip, sheets[0]?.delete_after ?? null)),
    ],
    { width: 340 },
  );
}
