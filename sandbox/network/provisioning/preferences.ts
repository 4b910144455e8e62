/** The guests' preference sheets: who reads what of them, and the order that is built from them. */
import { countBy, maxBy, unique } from '#shared/collections';
import { daysBetween } from '#shared/days';
import { mayReadAllergens } from '#shared/provisioning/order/access';
import { priced } from '#shared/provisioning/order/rules';
import { OrderError } from '#shared/provisioning/order/states';
import type { ItemBody, OrderBody } from '#shared/provisioning/records';
import { OWNER_PERIOD } from '#shared/provisioning/vocabulary';
import { joinPresent, plural } from '#shared/text';
import { type JsonRecord, records, text, textOrNull } from '#shared/values';
import { refuse } from '../refusals';
import type { Books } from './books';
import { numbered } from './orders/approval';

/**
 * Reads the guests' sheets, stored as `prov.prefs` records, and turns them into answers, allergy
 * lists, counts and a draft order. sheetsOf picks the sheets of one period, and allergiesOn
 * flattens them into one entry per guest and allergen. Two separate checks guard the data:
 * requireSheets for whole sheets and for ordering, mayReadAllergens for allergies alone.
 * sheetCounts makes no check, as it gives out numbers without names. orderFromSheets is the one
 * function here that writes, adding a single order.
 */
const KEPT_DAYS = 90;
const NOT_A_READER = 'Your role does not read the guests’ preference sheets.';

function sheetsOf(books: Books, period: string) {
  return books.all('prov.prefs').filter(({ body }) => body.period === period);
}

function allergiesOf({ guest, allergies }: JsonRecord) {
  return records(allergies).map(({ allergen, severity }) => ({
    guest: text(guest),
    allergen: text(allergen),
    severity: textOrNull(severity),
  }));
}

/** An owner's trip goes by the owner's own file. */
function allergiesOn(books: Books, period: string | null | undefined) {
  // The sheets of an owner's trip are filed under OWNER_PERIOD and not under the trip's id, so a
  // lookup by the id would miss those allergies. A period that isn't found is looked up by its own
  // id.
  const isOwners = books.find('rec.period', period)?.body.kind === 'owner_trip';
  return sheetsOf(books, isOwners ? OWNER_PERIOD : text(period)).flatMap(({ body }) => allergiesOf(body));
}

function requireSheets(books: Books, period: string) {
  const { elevated, abilities } = books.viewer;
  // The `elevated` flag refuses even a viewer who holds the ability, so both conditions must stay.
  if (elevated || !abilities.includes('prov.prefs')) refuse(403, 2898, NOT_A_READER);
  const endsOn = books.find('rec.period', period)?.body.ends_on;
  // With an end 90 days ago the sheets can still be read; at 91 days the answer is 410. A period
  // without an end date skips this check.
  if (endsOn && daysBetween(endsOn, books.today()) > KEPT_DAYS) refuse(410, 2899, 'These sheets have been deleted.');
  return sheetsOf(books, period);
}

export function sheetsAnswer(books: Books, period: string) {
  return { period, sheets: requireSheets(books, period).map(({ qzid, body }) => ({ ...body, prefs: qzid })) };
}

export function allergensAnswer(books: Books, period: string) {
  if (!mayReadAllergens(books.viewer)) refuse(403, 2898, NOT_A_READER);
  // Guests are grouped by the text of their name, and a guest without allergies doesn't appear at
  // all.
  const byGuest = Map.groupBy(allergiesOn(books, period), ({ guest }) => guest);
  return { period, guests: [...byGuest].map(([guest, allergens]) => ({ guest, allergens })) };
}

export function lineAllergens(books: Books, order: OrderBody) {
  // A viewer who may not read allergens still gets the allergens of each line, with empty
  // `guests`. An empty list therefore doesn't prove that nobody is allergic.
  const allergies = mayReadAllergens(books.viewer) ? allergiesOn(books, order.for?.period) : [];
  return order.lines.flatMap(({ n, allergens = [] }) => {
    const guests = allergies.filter(({ allergen }) => allergens.includes(allergen));
    return allergens.length > 0 ? [{ n, allergens, guests }] : [];
  });
}

export function sheetCounts(books: Books, period: string, guests: number | null | undefined) {
  const sheets = sheetsOf(books, period).length;
  // When the number of guests is unknown, the sheets stand in for it: three sheets give 3 of 3.
  // `allergies` counts entries, so one guest with two allergens adds two.
  return { in: sheets, of: guests ?? sheets, allergies: allergiesOn(books, period).length };
}

/** By the first part of its name: "burrata" finds "Burrata", "champagne" every champagne. */
function isWishedFor({ name }: ItemBody, wishes: string): boolean {
  // A plain substring test that lowers the case of the name alone, so the caller must pass wishes
  // already in lower case.
  return wishes.includes((name.split(',')[0] ?? name).trim().toLowerCase());
}

/** What a guest is severely allergic to is not bought at all; the rest is marked as not for them. */
export function orderFromSheets(books: Books, period: string) {
  const sheets = requireSheets(books, period).map(({ body }) => body);
  const trip = books.find('rec.period', period)?.body;
  const wishes = sheets.map(({ likes, beverages, flowers }) => [likes, beverages, flowers].join(' ')).join(' ');
  const wanted = books.all('prov.item').filter(({ body }) => isWishedFor(body, wishes.toLowerCase()));
  if (trip?.kind !== 'charter' || wanted.length === 0) throw new OrderError(2901, 'The sheets name nothing to order.');

  const allergies = allergiesOn(books, period);
  const conflictsOf = (item: ItemBody) => allergies.filter(({ allergen }) => item.allergens?.includes(allergen));
  const severeOf = (item: ItemBody) => conflictsOf(item).filter(({ severity }) => severity === 'severe');
  // Severe conflicts are taken out before any line is built, and the item is kept here by name
  // with the guests concerned, so that the order shows why it is missing.
  const left_out = wanted.flatMap(({ body }) => {
    const severe = severeOf(body);
    return severe[0]
      ? [{ allergen: severe[0].allergen, text: body.name, guests: severe.map(({ guest }) => guest) }]
      : [];
  });
  const safe = wanted.filter(({ body }) => severeOf(body).length === 0);
  // Quantities are in thousandths: one unit for two guests, rounded up, but at least one pack.
  // Nine guests and a pack of 6 give max(6, 5), so 6000; with no pack size it is 5000.
  const lines = safe.map(({ qzid, body }) => ({
    item: qzid,
    text: body.name,
    qty_milli: 1000 * Math.max(body.pack?.size ?? 1, Math.ceil((trip.guests ?? sheets.length) / 2)),
    unit: body.unit,
    price_minor: body.last_price?.minor ?? null,
    use: 'guest',
    allergens: body.allergens ?? [],
    status: 'open',
    not_for: unique(conflictsOf(body).map(({ guest }) => guest)),
  }));
  // An order has one supplier, so the one named by the most lines is put on the whole draft, even
  // if some items usually come from another.
  const [supplier = null] = maxBy(countBy(safe.map(({ body }) => body.supplier)), ([, count]) => count) ?? [];
  const draft = {
    state: 'draft',
    dept: 'galley',
    kind: 'provisions',
    funding: 'apa',
    for: { period, label: joinPresent(['Charter', trip.name]) },
    supplier,
    currency: 'EUR',
    ...priced({ lines }),
    fees_minor: 0,
    made: { ...books.stamp(), from: 'prefs' },
    left_out,
  };
  const made = `${plural(lines.length, 'line')} from ${plural(sheets.length, 'sheet')}`;
  const words = joinPresent([made, left_out.length > 0 && `${left_out.length} left out for allergies`]);
  return { order: books.add('prov.order', numbered(books, draft)), words };
}
