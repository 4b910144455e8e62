/** One company's provisioning as the service holds it: the newest state of each record in its log. */
import { randomUUID } from 'node:crypto';
import type { Ability } from '#shared/abilities';
import type { Row } from '#shared/budget/plan/records';
import { dayParts } from '#shared/days';
import * as bodies from '#shared/provisioning/bodies';
import type { Advance, CharterPeriod, Statement } from '#shared/provisioning/charter';
import { bareUid } from '#shared/provisioning/ids';
import { distinctReceipts } from '#shared/provisioning/receiving';
import type { OrderRow, Viewer } from '#shared/provisioning/records';
import { localDay } from '#shared/provisioning/zoned-time';
import { type JsonRecord, record } from '#shared/values';
import type { Bill, Bills } from '../bills/bills';
import type { budgetPilot } from '../budget/pilot';
import type { BudgetService } from '../budget/routes';
import type { Company } from '../directory';
import type { EquipmentBody, JobBody, MeterBody } from '../maintenance/records';
import type { Network } from '../network';
import { refuse } from '../refusals';
import type { Vaults } from '../vault/routes';

/** The other families on which provisioning draws. */
export interface Office {
  network: Network;
  vault: Vaults;
  bills: Bills;
  pilot: ReturnType<typeof budgetPilot>;
  budget: BudgetService;
}

/**
 * Turns a stored body into its typed form, by record type. The `prov` types go through a reader,
 * while the `rec` and `apa` ones are merely cast: nothing checks or changes them at run time.
 */
const READERS = {
  'prov.item': bodies.readItem,
  'prov.location': bodies.readPlace,
  'prov.supplier': bodies.readSupplier,
  'prov.order': bodies.readOrder,
  'prov.quote': bodies.readQuote,
  'prov.receipt': bodies.readReceipt,
  'prov.move': bodies.readStockMove,
  'prov.count': bodies.readCount,
  'prov.prefs': record,
  'rec.period': (body: JsonRecord) => body as Omit<CharterPeriod, 'qzid'> & { kind: string },
  'rec.equipment': (body: JsonRecord) => body as EquipmentBody,
  'rec.meter': (body: JsonRecord) => body as MeterBody,
  'rec.maint': (body: JsonRecord) => body as JobBody,
  'apa.charter': (body: JsonRecord) => body as Advance,
  'apa.statement': (body: JsonRecord) => body as Statement,
};

/**
 * The table is the one source for the types: a new entry in `READERS` extends both `Type` and
 * `BodyOf`.
 */
type Type = keyof typeof READERS;
export type BodyOf<Of extends Type> = ReturnType<(typeof READERS)[Of]>;

/**
 * States in which a bill no longer stands for its order's goods.
 */
const DROPPED_BILLS = ['denied', 'withdrawn', 'duplicate'];

function readRow<Of extends Type>(type: Of, row: Row<JsonRecord>): Row<BodyOf<Of>> {
  // The cast is needed because TypeScript cannot tie the reader picked by `type` to its result.
  // The row is copied, so the one passed in keeps its raw body.
  return { ...row, body: READERS[type](row.body) as BodyOf<Of> };
}

/** A record as answers carry it. */
export function flat<Body>({ qzid, rev, body }: Row<Body>) {
  // Identity and revision come last, so a field of the same name in the body cannot replace them.
  return { ...body, qzid, rev };
}

export class Books {
  readonly office: Office;
  readonly company: Company;
  readonly timeZone: string;
  /** Who acts. Nobody, where the service follows something up by itself. */
  readonly viewer: Viewer;

  constructor(office: Office, companyUid: string, personUid: string | null = null) {
    this.office = office;
    // Company and time zone are set before the viewer, because `seatOf` reads the company.
    this.company = office.network.directory.company(companyUid);
    this.timeZone = office.budget.timeZoneOf(companyUid);
    const seat = this.seatOf(personUid);
    // A member acts with the abilities of their seat, a person without a seat with the company's
    // support abilities, and nobody with none. The second case is what `elevated` marks.
    const held = seat?.abilities ?? (personUid ? this.company.supportAbilities : []);
    this.viewer = {
      uid: personUid,
      role: seat?.role ?? null,
      abilities: held as Ability[],
      elevated: personUid !== null && !seat,
      dept: seat?.department?.dept ?? null,
      lead: seat?.department?.lead ?? false,
      heirOf: held.includes('prov.manage') ? this.#strangers() : [],
    };
  }

  /** Whoever has no seat here, such as somebody who has left. */
  #strangers(): string[] {
    // Looked up when the books are opened, and not refreshed if somebody leaves while they are in
    // use.
    return [...this.office.network.directory.people.keys()].filter((person) => !this.seatOf(person));
  }

  now(): string {
    // Cuts the fraction of a second: a time ending in 10:20:30.123Z becomes one ending in
    // 10:20:30Z.
    return `${this.office.network.nowIso().slice(0, 19)}Z`;
  }

  dayOf(time: string): string {
    return localDay(time, this.timeZone);
  }

  today(): string {
    // The company's day, not the UTC one. At 23:30 UTC, a company two hours ahead is already on
    // the next day, and `year` turns over with it.
    return this.dayOf(this.now());
  }

  year(): number {
    return dayParts(this.today()).year;
  }

  stamp(): { by: string; at: string } {
    return { by: this.viewer.uid ?? '', at: this.now() };
  }

  seatOf(person: string | null | undefined) {
    return person ? this.office.network.directory.findMembership(bareUid(person), this.company) : undefined;
  }

  nameOf(person: string | null | undefined): string | null {
    // Asks the directory and not the seat, so somebody who has left the company still has a name
    // on old records.
    return this.office.network.directory.people.get(bareUid(person))?.name ?? null;
  }

  /** In the order in which they were first written. */
  all<Of extends Type>(type: Of): Row<BodyOf<Of>>[] {
    // Reads the rows anew on each call, so a record written through `put` needs no updating here.
    return this.office.budget.rows<JsonRecord>(this.company.uid, type).map((row) => readRow(type, row));
  }

  find<Of extends Type>(type: Of, qzid: string | null | undefined): Row<BodyOf<Of>> | null {
    const row = this.office.budget.row<JsonRecord>(this.company.uid, type, qzid ?? '');
    return row && readRow(type, row);
  }

  put<Of extends Type>(type: Of, qzid: string, body: BodyOf<Of>): Row<BodyOf<Of>> {
    // The whole body becomes the entry's state, so a caller changing one field must pass the
    // others too.
    const entry = { type, object: qzid, state: { ...body }, personUid: this.viewer.uid ?? undefined };
    // Carries the revision the log has just given, so the caller can answer without reading the
    // record back.
    return { qzid, rev: this.office.network.log.write(this.company.uid, entry).rev, body };
  }

  add<Of extends Type>(type: Of, body: BodyOf<Of>): Row<BodyOf<Of>> {
    // `v` follows the spread and replaces one that the body brings.
    return this.put(type, `qz:prov:${randomUUID()}`, { ...body, v: 1 });
  }

  order(qzid: string): OrderRow {
    // Where `find` gives null, this ends the request, so callers need not test for a missing
    // order.
    return this.find('prov.order', qzid) ?? refuse(404, 2900, 'No such order.');
  }

  receiptsOf(order: string) {
    return distinctReceipts(this.all('prov.receipt').filter(({ body }) => body.order === order));
  }

  quotesOf(order: string) {
    // A quote may name no order at all, hence the optional step.
    return this.all('prov.quote').filter(({ body }) => body.for?.order === order);
  }

  /** The bills for an order's goods that still stand, the oldest first. */
  billsOf(order: string): Bill[] {
    const named = this.office.bills.of(this.company.uid).filter(({ body }) => body.budget?.order === order);
    // Bills marked as landed are left out with the dropped ones. `filter` has made a new array by
    // then, so `reverse` does not disturb the order of the list it came from.
    return named.filter(({ body, state }) => !body.budget?.landed && !DROPPED_BILLS.includes(state)).reverse();
  }
}
