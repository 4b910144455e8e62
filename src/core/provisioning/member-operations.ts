/** The operations on places, sheets, quotes, suppliers, items and imports. Each is for a member of the company. */

import type { Operations, Sender } from '#bridge/operations';
import { refusal } from '#core/base/refusal';
import { memberCompany, NOT_MEMBER } from '#core/company/rules/source';
import type { PlaceBody, SupplierBody } from '#shared/provisioning/records';
import { OWNER_PERIOD } from '#shared/provisioning/vocabulary';
import { isPresent, type JsonRecord, list, numberOr, record, recordOrNull, text, textOrNull } from '#shared/values';
import { mayReadProv } from './access';
import { orderBills } from './bills/facts';
import { stockDataOf } from './data-set';
import { type ImportInput, importPick, importRun } from './list-import';
import { peopleOf } from './members';
import { type PreferenceSheet, prefs, prefsSave } from './preference-sheets';
import { count } from './stock/one-count';
import { places } from './stock/places';
import { counterparties, type Edited, itemSave, type ParChange, placeSave, supplierSave } from './workflow/catalogue';
import { fromPrefs, type MarkSent, markSent, quoteChoose, quotesAsk } from './workflow/steps';

/**
 * The answer of `provPlaces` to whoever may not read, with the fields of an empty list instead of
 * a refusal.
 */
const NO_PLACES = { places: [], value_minor: 0, currency: 'EUR', due_today: 0 };
const LONGEST_CATEGORY = 120;

/**
 * For example, `qz:prov:ab12-cd34` passes, while `qz:rec:ab12-cd34` passes only with the kind
 * `rec`. The kind goes into the pattern unescaped, so it has to be a plain word.
 */
function qzidOk(value: unknown, kind = 'prov'): value is string {
  return typeof value === 'string' && new RegExp(`^qz:${kind}:[A-Za-z0-9-]{8,80}$`).test(value);
}

/** No id makes a new record. */
function isIdOrNone(value: unknown): boolean {
  return !isPresent(value) || qzidOk(value);
}

function isTrip(period: unknown): boolean {
  return period === OWNER_PERIOD || qzidOk(period, 'rec');
}

/**
 * The work gets the company that `memberCompany` resolves, not the id as given. For somebody who
 * is no member it does not run, and `otherwise` comes back as it is.
 */
function forMember<Answer, Otherwise>(id: unknown, otherwise: Otherwise, work: (primary: number) => Answer) {
  const primary = memberCompany(id);
  return primary === null ? otherwise : work(primary);
}

/** The crew may have no part in provisioning: its values and bills are then nobody's to tell them. */
function forReader<Answer, Otherwise>(id: unknown, otherwise: Otherwise, work: (primary: number) => Answer) {
  return forMember(id, otherwise, (primary) => (mayReadProv(primary) ? work(primary) : otherwise));
}

/** Refuses with `malformed` unless the arguments are sound. */
function checked<Answer>(id: unknown, isSound: boolean, malformed: string, work: (primary: number) => Answer) {
  // Membership is judged first, so an outsider gets `NOT_MEMBER` even with malformed arguments.
  // `isSound` is worked out by the caller before that, so it must bear any value.
  return forMember(id, NOT_MEMBER, (primary) => (isSound ? work(primary) : refusal(malformed)));
}

/** What is no number stays none, and is refused as a par. */
function parLevel(value: unknown): number | null {
  return isPresent(value) && value !== '' ? numberOr(value, Number.NaN) : null;
}

/**
 * Both levels are always set: one that is left out becomes null, just like one that was cleared.
 */
function parOf(given: unknown): ParChange {
  const { par_min_milli: min, par_max_milli: max } = record(given);
  return { par_min_milli: parLevel(min), par_max_milli: parLevel(max) };
}

function markOf({ how, on, at, at_iso, note }: JsonRecord): MarkSent {
  return { how: text(how), on: textOrNull(on), at: textOrNull(at), at_iso: textOrNull(at_iso), note: textOrNull(note) };
}

function importInputOf({ kind, token, dry_run, import_uid, categories, mapping }: JsonRecord): ImportInput {
  // Pairs that do not fit are dropped without a refusal. A word of 120 characters stays, one of
  // 121 goes, and so does a category that is not a string.
  const chosen = Object.entries(record(categories)).flatMap(([value, category]) =>
    value.length <= LONGEST_CATEGORY && typeof category === 'string' ? [[value, category]] : [],
  );
  // Anything but a literal `false` means a check, so a missing or odd `dry_run` cannot start a
  // real import.
  return {
    kind: text(kind),
    token: text(token),
    dry_run: dry_run !== false,
    import_uid: textOrNull(import_uid),
    categories: Object.fromEntries(chosen),
    mapping: record(mapping),
  };
}

/**
 * Leaves out members without a name and those who are suspended.
 */
function people(primary: number) {
  return [...peopleOf(primary)].flatMap(([uid, { name, role, dept, standing }]) =>
    name && !standing ? [{ uid, name, role, dept }] : [],
  );
}

/**
 * The declared types are not relied on: ids are tested and objects rebuilt at run time before they
 * are passed on. Reads answer an empty value when refused, changes answer a refusal.
 */
export const provisioningMemberOperations = {
  provPlaces: (_sender: Sender, id: number) =>
    forReader(id, NO_PLACES, async (primary) => places(await stockDataOf(primary))),
  provPlaceSave: (_sender: Sender, id: number, place: string | null, named: Edited<PlaceBody>) =>
    checked(id, isIdOrNone(place), 'Not a place', (primary) => placeSave(primary, place ?? null, record(named))),
  provSupplierSave: (_sender: Sender, id: number, supplier: string | null, named: Edited<SupplierBody>) =>
    checked(id, isIdOrNone(supplier), 'Not a supplier', (primary) =>
      supplierSave(primary, supplier ?? null, record(named)),
    ),
  // Unlike a place or a supplier, an item needs its id, so nothing new is made here.
  provItemSave: (_sender: Sender, id: number, item: string, par: ParChange & { opened?: Partial<ParChange> | null }) =>
    checked(id, qzidOk(item), 'Not an item', (primary) => {
      // Null when the caller does not say what it had opened, which differs from an opened par
      // with both levels empty.
      const opened = recordOrNull(record(par).opened);
      return itemSave(primary, item, parOf(par), opened && parOf(opened));
    }),
  provCounterparties: (_sender: Sender, id: number) => forReader(id, [], counterparties),
  // Open to any member, even one who may not read provisioning.
  provPeople: (_sender: Sender, id: number) => forMember(id, [], people),
  // A malformed id gets the same null as somebody who may not read.
  provCount: (_sender: Sender, id: number, stockCount: string) =>
    forReader(id, null, (primary) => (qzidOk(stockCount) ? count(primary, stockCount) : null)),

  provPrefs: (_sender: Sender, id: number, trip: string) =>
    checked(id, isTrip(trip), 'Not a trip', (primary) => prefs(primary, trip)),
  // The trip is tested before the sheet, so with both malformed the answer is about the trip.
  provPrefsSave: (
    _sender: Sender,
    id: number,
    trip: string,
    sheet: string | null,
    wishes: Partial<PreferenceSheet>,
    opened: Partial<PreferenceSheet> | null = null,
  ) =>
    checked(id, isTrip(trip), 'Not a trip', (primary) =>
      isIdOrNone(sheet)
        ? prefsSave(primary, trip, sheet ?? null, record(wishes), recordOrNull(opened))
        : refusal('Not a sheet'),
    ),
  // Takes a record's id only: the owner's period, which the two operations above accept, is
  // refused here.
  provFromPrefs: (_sender: Sender, id: number, trip: string) =>
    checked(id, qzidOk(trip, 'rec'), 'Not a charter', (primary) => fromPrefs(primary, trip)),

  provQuotesAsk: (
    _sender: Sender,
    id: number,
    order: string,
    suppliers: string[],
    options?: { notify?: boolean; by?: string | null },
  ) =>
    checked(id, qzidOk(order), 'Not an order', (primary) => {
      const { notify, by } = record(options);
      // Malformed supplier ids are dropped and the rest are still asked. If none is left,
      // `quotesAsk` gets an empty list.
      const asked = list(suppliers).filter((supplier) => qzidOk(supplier));
      return quotesAsk(primary, order, asked, { notify: notify === true, by: textOrNull(by) });
    }),
  provQuoteChoose: (_sender: Sender, id: number, quote: string, reason?: string | null) =>
    checked(id, qzidOk(quote), 'Not a quote', (primary) => quoteChoose(primary, quote, reason)),
  provMarkSent: (_sender: Sender, id: number, order: string, mark: MarkSent) =>
    checked(id, qzidOk(order), 'Not an order', (primary) => markSent(primary, order, markOf(record(mark)))),
  provOrderBills: (_sender: Sender, id: number, order: string) =>
    forReader(id, [], (primary) => (qzidOk(order) ? orderBills(primary, order) : [])),

  // Picking names no company, so membership is tested only when the import runs.
  provImportPick: (_sender: Sender) => importPick(),
  // This settles membership and the shape of the input; `importRun` makes its own checks of kind,
  // role and token.
  provImportRun: (_sender: Sender, id: number, run: ImportInput) =>
    forMember(id, NOT_MEMBER, (primary) => importRun(primary, importInputOf(record(run)))),
} satisfies Operations;
