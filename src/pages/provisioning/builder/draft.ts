/** From what is chosen in the builder to the draft that is saved. */
import type { OrderDetail } from '#core/provisioning/orders/reads';
import type { Draft } from '#core/provisioning/workflow/drafts';
import type { Department } from '#shared/budget/heads';
import { currencyOf, feesBeside } from '#shared/provisioning/order/rules';
import type { Delivery, OrderPurpose, SupplierBody } from '#shared/provisioning/records';
import { isOneOf } from '#shared/values';
import { dayAndMonth } from '#shared/written-days';
import type { TimeZone } from '#shared/zones';
import { zonedIso } from '../words/time';
import { type BuilderLine, kindOfOrder, type LineUse, priceIn } from './lines';

export interface Trip {
  qzid: string;
  kind: string;
  label: string;
  starts_on: string;
  ends_on: string;
}

type Supplier = { supplier: string } & Pick<SupplierBody, 'name' | 'currency' | 'language' | 'lead_days' | 'terms'>;

/** What the order is for, when that is no trip. */
export const CREW_MESS = 'crew';
export const JOB = 'job';
export const CREW_MESS_LABEL = 'Crew mess';

/** For a time that is left empty. */
export const USUAL_WINDOW = { from: '08:00', to: '10:00' };

export interface Choices {
  /** A trip's id, `CREW_MESS`, `JOB`, or empty. */
  purpose: string;
  job: string;
  dept: Department;
  supplier: Supplier | null;
  language: string;
  /** Null while it cannot be read. */
  day: string | null;
  from: string;
  to: string;
  berth: string;
  contact: string | null;
  /** The charter whose advance pays; null for the yacht. */
  advance: string | null;
}

/** What a draft is put together with. */
export interface DraftFacts {
  trips: readonly Trip[];
  zone: TimeZone;
  /** The draft that is edited. */
  cur: OrderDetail | null;
  lineOfHead(line: BuilderLine, use: LineUse): string | null;
}

/** "Charter 3 Jun–9 Jun · Lindqvist family" */
export function tripOption({ kind, label, starts_on, ends_on }: Trip, today: string): string {
  if (!starts_on || !ends_on) return label;
  const year = ends_on.slice(0, 4);
  const withYear = (days: string) => (today.startsWith(year) ? days : `${days} ${year}`);
  if (kind !== 'charter') return withYear(label);
  const [, ...rest] = label.split(' · ');
  return [withYear(`Charter ${dayAndMonth(starts_on)}–${dayAndMonth(ends_on)}`), ...rest].join(' · ');
}

/** "The APA · charter 3–9 Jun 2026" */
export function advanceOption({ label, starts_on }: Trip): string {
  const charter = label.split(' · ', 1)[0]?.replace(/^Charter /, 'charter ') ?? '';
  return `The APA · ${charter} ${starts_on.slice(0, 4)}`.trimEnd();
}

export function useOf(purpose: string, trips: readonly Trip[]): LineUse {
  if (purpose === CREW_MESS) return 'crew_mess';
  if (purpose === JOB) return 'technical';
  const trip = trips.find(({ qzid }) => qzid === purpose);
  if (!trip) return 'yacht';
  return trip.kind === 'charter' ? 'guest' : 'owner';
}

/** A draft keeps its own currency until it goes to another supplier. */
export function currencyOfOrder({ supplier }: Pick<Choices, 'supplier'>, cur: OrderDetail | null): string {
  const order = cur?.answer.order;
  if (order && (order.supplier ?? null) === (supplier?.supplier ?? null)) return currencyOf(order);
  return currencyOf(supplier ?? {});
}

/** The fees have no field here. They stay with the draft until it goes to another supplier: a quote may have set them. */
export function feesOf(
  choices: Pick<Choices, 'supplier'>,
  lines: readonly BuilderLine[],
  cur: OrderDetail | null,
): number {
  if (!cur) return 0;
  const { order, quotes } = cur.answer;
  const isTheirs = !order.supplier || order.supplier === choices.supplier?.supplier;
  const currency = currencyOfOrder(choices, cur);
  if (!isTheirs || currencyOf(order) !== currency) return 0;
  const priced = lines.map((line) => ({ ...line, price_minor: priceIn(line, currency) }));
  return feesBeside(priced, order, quotes);
}

/** An order counts on the advance of the trip that it is for, so no other can pay for it. */
export function isPaidByAnother({ purpose, advance }: Choices, trips: readonly Trip[]): boolean {
  return advance !== null && advance !== purpose && trips.some(({ qzid }) => qzid === purpose);
}

/** What a saved order was for. Whatever an advance pays for also names its charter. */
export function savedPurpose({ for: saved, funding, lines }: Pick<Draft, 'for' | 'funding' | 'lines'>): string {
  const { period, label } = saved ?? {};
  if (label === CREW_MESS_LABEL) return CREW_MESS;
  const isJob = !period || (funding === 'apa' && lines[0]?.use === 'technical');
  return label && isJob ? JOB : (period ?? '');
}

function purposeOf({ purpose, job, advance }: Choices, { trips, cur }: DraftFacts): OrderPurpose {
  const period = trips.some(({ qzid }) => qzid === purpose) ? purpose : advance;
  if (purpose === CREW_MESS) return { period, maint: null, label: CREW_MESS_LABEL };
  if (purpose === JOB) {
    const planned = cur?.answer.order.for;
    const { maint = null, due_on } = planned?.period ? {} : (planned ?? {});
    return { period, maint, ...(due_on && { due_on }), label: job.trim() || 'A maintenance job' };
  }
  return { period, maint: null, label: trips.find(({ qzid }) => qzid === period)?.label ?? null };
}

function deliveryOf({ day, from, to, berth, contact }: Choices, { zone, cur }: DraftFacts): Delivery | null {
  if (!day) return null;
  const at = (time: string) => `${new Date(zonedIso(day, time, zone)).toISOString().slice(0, 19)}Z`;
  const place = cur?.answer.order.deliver?.place === 'tender' ? 'tender' : berth ? 'quay' : null;
  return { from: at(from || USUAL_WINDOW.from), to: at(to || USUAL_WINDOW.to), place, berth: berth || null, contact };
}

/** What is to be paid in cash waits for no bill, and is offered first where cash is spent. */
function payByOf({ supplier, advance }: Choices, cur: OrderDetail | null): string {
  const order = cur?.answer.order;
  if (order?.pay_by && order.supplier === supplier?.supplier) return order.pay_by;
  if (supplier?.terms === 'cash') return advance ? 'apa_cash' : 'cash';
  return supplier?.terms === 'proforma' ? 'proforma' : 'on_account';
}

export function draftOf(choices: Choices, lines: readonly BuilderLine[], facts: DraftFacts): Draft {
  const { dept, supplier, language, advance, purpose } = choices;
  const order = facts.cur?.answer.order;
  const currency = currencyOfOrder(choices, facts.cur);
  const use = useOf(purpose, facts.trips);
  // A service has no choice of its own here, and would otherwise become goods.
  const isKept = order?.dept === dept && isOneOf(order.kind, ['service', 'parts']);
  return {
    dept,
    kind: isKept ? order.kind : kindOfOrder(dept, lines),
    funding: advance ? 'apa' : 'owner',
    supplier: supplier?.supplier ?? null,
    language: language || supplier?.language || null,
    currency,
    for: purposeOf(choices, facts),
    deliver: deliveryOf(choices, facts),
    pay_by: payByOf(choices, facts.cur),
    fees_minor: feesOf(choices, lines, facts.cur),
    lines: lines.map((line) => {
      const price_minor = priceIn(line, currency);
      return {
        item: line.item,
        text: line.text,
        qty_milli: line.qty_milli,
        unit: line.unit,
        price_minor,
        price_to_confirm: price_minor === null || line.price_to_confirm,
        line: facts.lineOfHead(line, use),
        use,
        allergens: line.allergens,
      };
    }),
  };
}
