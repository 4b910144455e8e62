/** What only the network service knows, as its last answers told it. Nothing here asks. */
import { DEPARTMENTS } from '#shared/budget/heads';
import { groupsOf, uniqueBy } from '#shared/collections';
import { bareUid } from '#shared/provisioning/ids';
import { OWNER_PERIOD } from '#shared/provisioning/vocabulary';
import { compareText } from '#shared/text';
import { isRecord, type JsonRecord, numberOr, record, records, text, textOrNull } from '#shared/values';
import { allergensPath, homePath, OWNER_FILE_PATH, orderPath, SUPPLIERS_PATH } from './client/routes';
import { lastAnswer } from './client/transport';
import { type Department, everybodyOf, knownCompanyName } from './members';
import { waitingSheets } from './store/records';

/** A guest's allergies, each a record with `allergen` and `severity`. */
export interface GuestAllergies {
  guest: string;
  allergies: JsonRecord[];
}

/** A supplier's link to its own company at the network service. */
export interface TolvikLink {
  linked_at: string | null;
  linked_by_label: string | null;
  card: { vat_number: string | null; iban: string | null } | null;
}

function heard(mcId: number, path: string): JsonRecord {
  return lastAnswer(mcId, path)?.data ?? {};
}

/** Provisioning's home, of whichever department it was last looked at, and then the earlier answers. */
function heardHomes(mcId: number): JsonRecord[] {
  const answers = [null, ...DEPARTMENTS].flatMap((dept) => lastAnswer(mcId, homePath(dept)) ?? []);
  return answers.sort((a, b) => compareText(b.at, a.at)).map(({ data }) => data);
}

export type HeardLine = ReturnType<typeof heardLines>[number];

export function heardDepartment(mcId: number): Department | null {
  const { dept, lead } = record(heardHomes(mcId)[0]?.me);
  return typeof dept === 'string' ? { dept, lead: lead === true } : null;
}

/** A department's lines of the budget, where they are in the currency. */
export function heardLines(mcId: number, dept: string, currency: string) {
  const homes = heardHomes(mcId).filter((home) => home.currency === currency);
  const told = homes.flatMap(({ departments }) => records(departments)).find((department) => department.dept === dept);
  return records(told?.lines).map((line) => ({
    qzid: text(line.line),
    head: textOrNull(line.head),
    name: text(line.name),
    budget_minor: numberOr(line.budget_minor, 0),
    paid_minor: numberOr(line.paid_minor, 0),
    committed_minor: numberOr(line.committed_minor, 0),
    left_minor: numberOr(line.left_minor, 0),
    state: text(line.state),
  }));
}

/** Only the next trip's are told. */
export function heardPrefs(mcId: number, period: string): { in: number; of: number; allergies: number } | null {
  const { period: next, prefs } = record(heardHomes(mcId)[0]?.next_trip);
  if (next !== period || !isRecord(prefs)) return null;
  return { in: numberOr(prefs.in, 0), of: numberOr(prefs.of, 0), allergies: numberOr(prefs.allergies, 0) };
}

function namedIn({ me, orders, recent_orders }: JsonRecord) {
  const submitters = [...records(orders), ...records(recent_orders)].map(({ submitted }) => record(submitted));
  return [{ by: record(me).uid, name: record(me).name }, ...submitters].map(({ by, name }) => ({
    uid: bareUid(text(by)),
    name: textOrNull(name),
  }));
}

/** Crew cannot read the membership records, so the service's answers help out. */
export function nameIn(mcId: number, people = everybodyOf(mcId)): (person: string | null | undefined) => string | null {
  const told = [heard(mcId, 'prov/orders'), ...heardHomes(mcId)].flatMap(namedIn);
  return (person) => {
    const uid = bareUid(person);
    return (uid && (people.get(uid)?.name ?? told.find((known) => known.uid === uid && known.name)?.name)) || null;
  };
}

function linkedSuppliers(mcId: number) {
  const suppliers = records(heard(mcId, SUPPLIERS_PATH).suppliers);
  return suppliers.flatMap(({ supplier, on_tolvik }) => (isRecord(on_tolvik) ? [{ supplier, link: on_tolvik }] : []));
}

export function tolvikLinks(mcId: number): (supplier: string) => TolvikLink | null {
  const linked = linkedSuppliers(mcId);
  return (qzid) => {
    const link = linked.find(({ supplier }) => supplier === qzid)?.link;
    if (!link) return null;
    const { card } = link;
    return {
      linked_at: textOrNull(link.linked_at),
      linked_by_label: textOrNull(link.linked_by_label),
      card: isRecord(card) ? { vat_number: textOrNull(card.vat_number), iban: textOrNull(card.iban) } : null,
    };
  };
}

export function companyNames(mcId: number): (uid: string) => string | null {
  const links = linkedSuppliers(mcId).map(({ link }) => link);
  return (uid) => {
    const named = links.find((link) => text(link.uid).toLowerCase() === uid.toLowerCase() && link.name);
    return textOrNull(named?.name) ?? knownCompanyName(uid);
  };
}

/** The allergies are a list, or a record of them. */
function guestOf({ guest, allergens, allergies }: JsonRecord): GuestAllergies {
  const given = allergens ?? allergies;
  return { guest: text(guest), allergies: records(isRecord(given) ? Object.values(given) : given) };
}

/** With what the sheets that still wait here say. An allergy that one takes off counts until the service has heard of it. */
function withWaiting(mcId: number, period: string, served: GuestAllergies[]): GuestAllergies[] {
  const waiting = waitingSheets(mcId, period).map(guestOf);
  if (waiting.length === 0) return served;
  return groupsOf([...waiting, ...served], ({ guest }) => [guest]).map((ofGuest) => ({
    guest: ofGuest[0].guest,
    allergies: uniqueBy(
      ofGuest.flatMap(({ allergies }) => allergies),
      ({ allergen }) => allergen,
    ),
  }));
}

export function tripAllergies(mcId: number, period: string): GuestAllergies[] {
  const answer = heard(mcId, allergensPath(period));
  return withWaiting(mcId, period, answer.period === period ? records(answer.guests).map(guestOf) : []);
}

/** Whether the service has told what this trip's guests must not have. */
export function hasToldAllergies(mcId: number, order: string, period: string, isOwners: boolean): boolean {
  if (!isOwners) return heard(mcId, allergensPath(period)).period === period;
  return [OWNER_FILE_PATH, orderPath(order)].some((path) => lastAnswer(mcId, path) !== null);
}

/** Whoever may not read the owner's file learns from each order of an owner's trip whom its lines concern. */
export function ownerAllergies(mcId: number, ownerTripOrders: readonly string[]): GuestAllergies[] {
  const file = lastAnswer(mcId, OWNER_FILE_PATH);
  if (file) return withWaiting(mcId, OWNER_PERIOD, records(file.data.sheets).map(guestOf));
  const lines = ownerTripOrders.flatMap((order) => records(heard(mcId, orderPath(order)).allergens));
  const mentions = lines.flatMap(({ guests }) => records(guests));
  return groupsOf(mentions, ({ guest }) => [text(guest)]).map((ofGuest) => ({
    guest: text(ofGuest[0].guest),
    allergies: uniqueBy(ofGuest, ({ allergen }) => allergen).map(({ allergen, severity }) => ({ allergen, severity })),
  }));
}
