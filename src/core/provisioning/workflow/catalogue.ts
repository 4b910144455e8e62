/** Changes to the places on board, the suppliers and an item's par. They are written here and travel in the log. */
import { savedFields } from '#core/sharing/opened';
import { mintQzid } from '#core/sharing/program-ids';
import { transaction } from '#core/store/db';
import { companyUidOf } from '#core/store/managed-clients';
import { DEPARTMENTS } from '#shared/budget/heads';
import { uniqueBy } from '#shared/collections';
import { readItem, readPlace, readSupplier } from '#shared/provisioning/bodies';
import { DOCUMENT_LANGUAGES } from '#shared/provisioning/document-languages';
import type { PlaceBody, SupplierBody } from '#shared/provisioning/records';
import { EVERY, KINDS } from '#shared/provisioning/vocabulary';
import {
  isOneOf,
  isPresent,
  isUuid,
  type JsonRecord,
  list,
  lowerOrNull,
  record,
  text,
  texts,
  trimmedOrNull,
} from '#shared/values';
import { recordDataOf } from '../data-set';
import { fleetCompanies } from '../members';
import { state } from '../state';
import { parShown } from '../stock/items';
import { itemsOf, locationsOf, suppliersOf } from '../store/records';
import type { ProvType } from '../store/tables';
import { writeItem, writeLocation, writeSupplier } from '../store/writer';
import { supplierShown, suppliers } from '../suppliers';
import { CODES, demand, syncSoon, whileOn } from './guards';

/** Null for a level that is not set. */
export interface ParChange {
  /**
   * Both levels are in thousandths of the item's unit, as are the order quantities, so 2000 is two
   * of it.
   */
  par_min_milli: number | null;
  par_max_milli: number | null;
}

const NOT_A_LANGUAGE = 'French, Italian, Spanish or English';
const ADDS_NO_SUPPLIERS = 'Your role does not add suppliers';

/**
 * Zero passes. A negative, a fraction, NaN and a number in a string do not, nor does an integer
 * above 2^53 − 1, which could not be kept exactly.
 */
function isCount(value: unknown): boolean {
  return typeof value === 'number' && Number.isSafeInteger(value) && value >= 0;
}

/** `opened` is what the form was opened with. Without it the whole form is saved. */
export type Edited<Form> = Partial<Form> & { opened?: Partial<Form> | null };

interface Form {
  opened: object | null | undefined;
  typed: object;
  /** The thing as it stands, read as forms are given it. */
  now: object | undefined;
}

/** The body to write. What others have changed while the form was open stays. */
function bodyFrom(mcId: number, kind: ProvType, object: string, { opened, typed, now }: Form): JsonRecord {
  const thing = { companyUid: companyUidOf(mcId), kind, object };
  // The copies turn plain objects into records. A missing `opened` or `now` is passed on as it is,
  // not as an empty record, because “nothing was opened” and “it was opened empty” are different
  // things to merge against.
  return savedFields(thing, { opened: opened && { ...opened }, typed: { ...typed }, now: now && { ...now } });
}

/**
 * Undefined for a null id as well as for one that is not stored, so the callers can spread the
 * result or fall back from it without first asking whether the thing is new.
 */
function storedBody<Body>(rows: readonly { qzid: string; body: Body }[], qzid: string | null): Body | undefined {
  return rows.find((row) => row.qzid === qzid)?.body;
}

/**
 * The stored place is laid under the form, so `typed` is a whole body even when the form sends a
 * few fields. The name is the exception: it has to come with the form, also for a place that has
 * one already.
 */
export function placeSave(mcId: number, given: string | null, { opened, ...place }: Edited<PlaceBody>) {
  return whileOn(mcId, () => {
    const whoMay = 'Places are changed by whoever manages the catalogue (the captain, the manager)';
    demand(state(mcId).can.manage, whoMay, CODES.roleRefused);
    const name = trimmedOrNull(place.name);
    demand(name, 'Fill in the place’s name first');
    demand(!place.dept || isOneOf(place.dept, DEPARTMENTS), 'Choose a department');
    const every = place.count?.every ?? 'none';
    demand(isOneOf(every, EVERY), 'Choose a schedule');

    const stored = storedBody(locationsOf(mcId), given);
    // The form counts first, then the stored place, then true. With `||` a chosen false would turn
    // back into true. The schedule has no such fallback: left out of the form, it is typed as
    // 'none'.
    const blind = place.count?.blind ?? stored?.count?.blind ?? true;
    const count = { ...stored?.count, ...record(place.count), every, blind };
    const qzid = given ?? mintQzid('prov');
    const typed = { ...stored, ...place, v: 1, name, type: place.type ?? stored?.type ?? 'other', count };
    // `typed` always has `every` and `blind`, so the two it is merged with get them too. A place
    // stored without a count and saved untouched then reads 'none' and true on each side, and not
    // as a change from nothing.
    const counted = { every: 'none', blind: true, ...stored?.count };
    const form = {
      opened: opened && { ...opened, count: { ...counted, ...opened.count } },
      typed,
      now: stored && { ...stored, count: counted },
    };
    // The sync is asked for after the transaction, when the change is committed. If reading or
    // writing throws, that line is not reached.
    transaction(() => writeLocation(mcId, qzid, readPlace(bodyFrom(mcId, 'prov.location', qzid, form))));
    syncSoon(mcId);
    return { ok: true, qzid } as const;
  });
}

/** The order builder's short way. */
export function addSupplier(mcId: number, given: string | null, supplier: Partial<SupplierBody>) {
  return whileOn(mcId, () => {
    const { can } = state(mcId);
    demand(can.request || can.manage, ADDS_NO_SUPPLIERS, CODES.notFound);
    const name = trimmedOrNull(supplier.name);
    demand(name, 'A supplier has a name');
    const language = supplier.language || 'en';
    demand(isOneOf(language, DOCUMENT_LANGUAGES), NOT_A_LANGUAGE);
    const qzid = given ?? mintQzid('prov');
    // The checked name and language come last, so they win over the stored body and the raw form
    // alike. Without an `opened` there is no merge: what the caller sends replaces what is stored.
    writeSupplier(mcId, qzid, { ...storedBody(suppliersOf(mcId), qzid), ...supplier, v: 1, name, language });
    return { ok: true, qzid } as const;
  });
}

/** Null unlinks. */
function linkedCompany(mcId: number, counterparty: unknown): string | null {
  const uid = lowerOrNull(counterparty);
  if (uid === null) return null;
  // Eight digits, a hyphen, four digits and a hyphen are 14 characters, so the 15th is the
  // version, 4. Three more digits and a hyphen lead to the variant, which is 8, 9, a or b. The
  // pattern knows small letters alone, which is why the UID is lowered first.
  const isVersion4 = isUuid(uid) && /^.{14}4.{4}[89ab]/.test(uid);
  demand(isVersion4, 'That is not a Tolvik UID — it is on their company card in Tolvik');
  demand(uid !== companyUidOf(mcId), 'That is this yacht’s own Tolvik UID');
  return uid;
}

export function supplierSave(mcId: number, given: string | null, { opened, ...supplier }: Edited<SupplierBody>) {
  return whileOn(mcId, () => {
    const { can } = state(mcId);
    demand(can.request || can.manage, ADDS_NO_SUPPLIERS, CODES.roleRefused);
    const name = trimmedOrNull(supplier.name);
    demand(name, 'Fill in the supplier’s name first');
    demand(!supplier.language || isOneOf(supplier.language, DOCUMENT_LANGUAGES), NOT_A_LANGUAGE);
    const areKinds = list(supplier.types).every((type) => isOneOf(type, KINDS));
    demand(areKinds, 'Not a kind of supplier');
    // A form that does not mention the counterparty gives false here, and spreading false adds
    // nothing, so the stored link stays. A null goes through linkedCompany and unlinks.
    const link = supplier.counterparty !== undefined && { counterparty: linkedCompany(mcId, supplier.counterparty) };
    const lead_days = supplier.lead_days ?? null;
    demand(lead_days === null || isCount(lead_days), 'Lead days are whole days');

    const stored = storedBody(suppliersOf(mcId), given);
    const language = supplier.language || stored?.language || 'en';
    const qzid = given ?? mintQzid('prov');
    const checked = { v: 1, name, types: texts(supplier.types), language, lead_days, ...link };
    const typed = { ...stored, ...supplier, ...checked };
    const form = { opened, typed, now: stored && { ...stored, ...supplierShown(stored) } };
    transaction(() => writeSupplier(mcId, qzid, readSupplier(bodyFrom(mcId, 'prov.supplier', qzid, form))));
    syncSoon(mcId);
    return { ok: true, qzid } as const;
  });
}

function assertPar({ par_min_milli: min, par_max_milli: max }: ParChange): void {
  // Levels that are not set are left out, so a minimum of 2000 without a maximum passes. So do two
  // equal levels.
  demand([min, max].filter(isPresent).every(isCount), 'Par is a quantity of the item’s unit');
  demand(min === null || max === null || min <= max, 'The minimum is above the maximum');
}

export function itemSave(mcId: number, qzid: string, change: ParChange, opened: ParChange | null = null) {
  return whileOn(mcId, () => {
    const whoMay = 'Changing an item needs prov.manage: the captain and the heads of department';
    demand(state(mcId).can.manage, whoMay, CODES.roleRefused);
    const stored = storedBody(itemsOf(mcId), qzid);
    demand(stored, 'No such item', CODES.notFound);
    assertPar(change);
    // Clearing both levels gives null, not an object of two nulls. While one of them is set,
    // whatever else the stored par holds is kept.
    const parOf = ({ par_min_milli: min_milli, par_max_milli: max_milli }: ParChange) => {
      return isPresent(min_milli) || isPresent(max_milli) ? { ...stored.par, min_milli, max_milli } : null;
    };
    const now = { ...stored, par: parShown(stored) };
    const form = { opened: opened && { par: parOf(opened) }, typed: { ...stored, par: parOf(change) }, now };
    const { rev } = transaction(() => {
      const item = readItem(bodyFrom(mcId, 'prov.item', qzid, form));
      // The merged levels are checked again, before the write. Say the form raised the minimum
      // from 2000 to 8000 while somebody lowered the maximum from 10000 to 6000: each change was
      // right alone, but a body with both has its minimum above its maximum.
      assertPar({ par_min_milli: item.par?.min_milli ?? null, par_max_milli: item.par?.max_milli ?? null });
      return writeItem(mcId, qzid, item);
    });
    syncSoon(mcId);
    return { ok: true, rev } as const;
  });
}

/** The companies that may bill an order: linked suppliers first, then the rest of the fleet. */
export async function counterparties(mcId: number) {
  const data = await recordDataOf(mcId);
  // A supplier without a counterparty gives an empty list and so drops out. For the others the
  // name in `on_tolvik` goes before the one that the yacht has written down.
  const linked = suppliers(data, {}).suppliers.flatMap(({ supplier, name, counterparty, on_tolvik }) => {
    const vat = text(record(data.supplier(supplier)?.body).vat_id) || null;
    return counterparty ? [{ uid: counterparty, name: on_tolvik?.name ?? name, vat, from: 'supplier' as const }] : [];
  });
  const fleet = fleetCompanies().map((company) => ({ ...company, vat: null, from: 'fleet' as const }));
  // A linked supplier that is also in the fleet would be listed twice without uniqueBy. The yacht
  // itself may be in the fleet, and does not bill its own orders.
  return uniqueBy([...linked, ...fleet], ({ uid }) => uid).filter(({ uid }) => uid !== companyUidOf(mcId));
}
