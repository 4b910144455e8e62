/** Changes to the places on board, the suppliers and an item's par. They are written here and travel in the log. */
import { companyUidOf } from '#core/sharing/outbox';
import { mintQzid } from '#core/sharing/program-ids';
import { DEPARTMENTS } from '#shared/budget/heads';
import { uniqueBy } from '#shared/collections';
import { DOCUMENT_LANGUAGES } from '#shared/provisioning/document-languages';
import type { PlaceBody, SupplierBody } from '#shared/provisioning/records';
import { EVERY, KINDS } from '#shared/provisioning/vocabulary';
import { isOneOf, isPresent, isUuid, list, lowerOrNull, record, text, texts, trimmedOrNull } from '#shared/values';
import { recordDataOf } from '../data-set';
import { fleetCompanies } from '../members';
import { state } from '../state';
import { itemsOf, locationsOf, suppliersOf } from '../store/records';
import { writeItem, writeLocation, writeSupplier } from '../store/writer';
import { suppliers } from '../suppliers';
import { CODES, demand, syncSoon, whileOn } from './guards';

/** Null for a level that is not set. */
export interface ParChange {
  par_min_milli: number | null;
  par_max_milli: number | null;
}

const NOT_A_LANGUAGE = 'French, Italian, Spanish or English';
const ADDS_NO_SUPPLIERS = 'Your role does not add suppliers';

function isCount(value: unknown): boolean {
  return typeof value === 'number' && Number.isSafeInteger(value) && value >= 0;
}

function storedBody<Body>(rows: readonly { qzid: string; body: Body }[], qzid: string | null): Body | undefined {
  return rows.find((row) => row.qzid === qzid)?.body;
}

export function placeSave(mcId: number, given: string | null, place: Partial<PlaceBody>) {
  return whileOn(mcId, () => {
    const whoMay = 'Places are changed by whoever manages the catalogue (the captain, the manager)';
    demand(state(mcId).can.manage, whoMay, CODES.roleRefused);
    const name = trimmedOrNull(place.name);
    demand(name, 'Fill in the place’s name first');
    demand(!place.dept || isOneOf(place.dept, DEPARTMENTS), 'Choose a department');
    const every = place.count?.every ?? 'none';
    demand(isOneOf(every, EVERY), 'Choose a schedule');

    const stored = storedBody(locationsOf(mcId), given);
    const blind = place.count?.blind ?? stored?.count?.blind ?? true;
    const count = { ...stored?.count, ...record(place.count), every, blind };
    const qzid = given ?? mintQzid('prov');
    writeLocation(mcId, qzid, { ...stored, ...place, v: 1, name, type: place.type ?? stored?.type ?? 'other', count });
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
    writeSupplier(mcId, qzid, { ...storedBody(suppliersOf(mcId), qzid), ...supplier, v: 1, name, language });
    return { ok: true, qzid } as const;
  });
}

/** Null unlinks. */
function linkedCompany(mcId: number, counterparty: unknown): string | null {
  const uid = lowerOrNull(counterparty);
  if (uid === null) return null;
  const isVersion4 = isUuid(uid) && /^.{14}4.{4}[89ab]/.test(uid);
  demand(isVersion4, 'That is not a Tolvik UID — it is on their company card in Tolvik');
  demand(uid !== companyUidOf(mcId), 'That is this yacht’s own Tolvik UID');
  return uid;
}

export function supplierSave(mcId: number, given: string | null, supplier: Partial<SupplierBody>) {
  return whileOn(mcId, () => {
    const { can } = state(mcId);
    demand(can.request || can.manage, ADDS_NO_SUPPLIERS, CODES.roleRefused);
    const name = trimmedOrNull(supplier.name);
    demand(name, 'Fill in the supplier’s name first');
    demand(!supplier.language || isOneOf(supplier.language, DOCUMENT_LANGUAGES), NOT_A_LANGUAGE);
    const areKinds = list(supplier.types).every((type) => isOneOf(type, KINDS));
    demand(areKinds, 'Not a kind of supplier');
    const link = supplier.counterparty !== undefined && { counterparty: linkedCompany(mcId, supplier.counterparty) };
    const lead_days = supplier.lead_days ?? null;
    demand(lead_days === null || isCount(lead_days), 'Lead days are whole days');

    const stored = storedBody(suppliersOf(mcId), given);
    const language = supplier.language || stored?.language || 'en';
    const qzid = given ?? mintQzid('prov');
    const checked = { v: 1, name, types: texts(supplier.types), language, lead_days, ...link };
    writeSupplier(mcId, qzid, { ...stored, ...supplier, ...checked });
    syncSoon(mcId);
    return { ok: true, qzid } as const;
  });
}

export function itemSave(mcId: number, qzid: string, { par_min_milli: min, par_max_milli: max }: ParChange) {
  return whileOn(mcId, () => {
    const whoMay = 'Changing an item needs prov.manage: the captain and the heads of department';
    demand(state(mcId).can.manage, whoMay, CODES.roleRefused);
    const stored = storedBody(itemsOf(mcId), qzid);
    demand(stored, 'No such item', CODES.notFound);
    const levels = [min, max].filter(isPresent);
    demand(levels.every(isCount), 'Par is a quantity of the item’s unit');
    demand(min === null || max === null || min <= max, 'The minimum is above the maximum');
    const par = levels.length > 0 ? { ...stored.par, min_milli: min, max_milli: max } : null;
    const { rev } = writeItem(mcId, qzid, { ...stored, par });
    syncSoon(mcId);
    return { ok: true, rev } as const;
  });
}

/** The companies that may bill an order: linked suppliers first, then the rest of the fleet. */
export async function counterparties(mcId: number) {
  const data = await recordDataOf(mcId);
  const linked = suppliers(data, {}).suppliers.flatMap(({ supplier, name, counterparty, on_tolvik }) => {
    const vat = text(record(data.supplier(supplier)?.body).vat_id) || null;
    return counterparty ? [{ uid: counterparty, name: on_tolvik?.name ?? name, vat, from: 'supplier' as const }] : [];
  });
  const fleet = fleetCompanies().map((company) => ({ ...company, vat: null, from: 'fleet' as const }));
  return uniqueBy([...linked, ...fleet], ({ uid }) => uid).filter(({ uid }) => uid !== companyUidOf(mcId));
}
