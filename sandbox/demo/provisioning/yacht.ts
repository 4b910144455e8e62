/** Aurelia's catalogue and opening stock, and the means by which the rest of her story is told. */
import { type Bill, fingerprintOf, type NewBill } from '#sandbox/network/bills/bills';
import type { ProvisioningHandles } from '#sandbox/network/provisioning/routes';
import type { Sandbox } from '#sandbox/sandbox';
import { now } from '#shared/clock';
import { addDays, dayParts, dayStart, HOUR_MS, localDay } from '#shared/days';
import { toCents } from '#shared/money';
import { priced } from '#shared/provisioning/order/rules';
import type { OrderBody } from '#shared/provisioning/records';
import { record, text } from '#shared/values';
import { DEMO_COMPANIES, DEMO_PEOPLE, type DemoPersonName } from '../people';
import { PLACES, type PlaceName, SHELVES, VENDORS, type VendorName } from './catalogue';

/**
 * Wraps the sandbox network in the few acts that the seeds need: stocking up, drafting and
 * approving orders, and billing them. stockUp comes first, since it fills the ids that place and
 * vendor look up and the items that draft and the counts search. Orders pass between methods as
 * ids, bills as the objects themselves. The methods stamp their work with the network's clock,
 * which on() shifts for the length of a callback.
 */
const AURELIA = DEMO_COMPANIES.aurelia.uid;
/**
 * Also the date of every opening price. It must lie further back than the story's first order,
 * which is 44 days old.
 */
const OPENING_COUNT_DAYS_AGO = 75;
/**
 * Who drafts a department's orders and makes the opening count of its places.
 */
const HEADS_OF_DEPARTMENT = { galley: 'chef', interior: 'crew', deck: 'captain', engineering: 'engineer' } as const;
const KINDS = { galley: 'provisions', interior: 'stores', deck: 'stores', engineering: 'parts' } as const;
const DRINKS = ['champagne', 'wine', 'spirit', 'beverage'];

type Department = keyof typeof HEADS_OF_DEPARTMENT;

/** By the beginning of the item's name, in whole units. */
export type Goods = Record<string, number>;

export function daysAgo(days: number): string {
  return addDays(localDay(), -days);
}

/**
 * Adds the hours to the start of the day, so fractions work: 13.5 is thirteen and a half hours in.
 * The slice drops the milliseconds, and the Z is put back.
 */
export function timeOn(day: string, hour: number): string {
  return `${new Date(dayStart(day) + hour * HOUR_MS).toISOString().slice(0, 19)}Z`;
}

export class Yacht {
  readonly network: Sandbox['network'];
  /** The ids of the places and the suppliers, by their key. */
  readonly #ids = new Map<string, string>();

  constructor({ network }: Sandbox) {
    this.network = network;
  }

  as(person: DemoPersonName): ProvisioningHandles {
    return this.network.provisioning.of(AURELIA, DEMO_PEOPLE[person].uid);
  }

  /** Does something at that hour of a day, or now if that is still to come. */
  on<Result>(day: string, hour: number, work: () => Result): Result {
    // Kept so that a call within another returns to the outer moment and not to the present.
    const { clockSkewMs } = this.network;
    // Never above zero, so the clock is not set ahead. At 9:30, a step for 7:00 today gives
    // −9,000,000 ms; at 6:00 it gives 0.
    this.network.clockSkewMs = Math.min(0, Date.parse(timeOn(day, hour)) - now());
    // The clock is put back even when the work throws. The work must be synchronous: anything
    // after an await would run with the clock already restored.
    try {
      return work();
    } finally {
      this.network.clockSkewMs = clockSkewMs;
    }
  }

  place(name: PlaceName): string {
    return this.#ids.get(`place ${name}`) ?? '';
  }

  vendor(name: VendorName): string {
    return this.#ids.get(`vendor ${name}`) ?? '';
  }

  /**
   * The first match wins and case counts, so the beginning must tell items apart: "Champagne"
   * alone would fit both the vintage and the rosé.
   */
  item(beginning: string) {
    const item = this.as('captain')
      .all('prov.item')
      .find(({ body }) => body.name.startsWith(beginning));
    if (!item) throw new Error(`The demo has no item "${beginning}".`);
    return item;
  }

  /** This year's, or that of the year that holds the day, if its plan has been approved. */
  budgetLine(head: string, day?: string): string | null {
    const year = this.network.budget.findYear(AURELIA, day ? dayParts(day).year : this.as('captain').year());
    // Approval is asked for only when a day is given. Without one, the line is answered whatever
    // the state of the plan.
    if (day && !year?.plan.body.approved_version) return null;
    return year?.lines.find(({ body }) => body.head === head)?.qzid ?? null;
  }

  stockUp(): void {
    this.on(daysAgo(OPENING_COUNT_DAYS_AGO), 8, () => {
      const captain = this.as('captain');
      for (const [key, { every, ...place }] of Object.entries(PLACES)) {
        this.#ids.set(`place ${key}`, captain.add('prov.location', { ...place, count: { every, blind: true } }).qzid);
      }
      for (const [key, vendor] of Object.entries(VENDORS)) {
        this.#ids.set(`vendor ${key}`, captain.add('prov.supplier', vendor).qzid);
      }
      // One count for each place, however many shelves it has. Places and suppliers are added
      // above because #fill writes their ids into each item.
      for (const [place, shelves] of Map.groupBy(SHELVES, (shelf) => shelf.place)) {
        const counted = shelves.flatMap((shelf) => this.#fill(shelf));
        this.as(HEADS_OF_DEPARTMENT[PLACES[place].dept]).count(this.place(place), counted, 'opening');
      }
    });
  }

  /** Answers what is on the shelf. */
  #fill({ place, vendor, cat, lines }: (typeof SHELVES)[number]) {
    const [location, supplier] = [this.place(place), this.vendor(vendor)];
    const shelved = {
      cat,
      location,
      supplier,
      dept: PLACES[place].dept,
      budget_head: DRINKS.includes(cat) ? 'O04' : null,
    };
    return lines.flatMap(([name, unit, price, onHand, min, max, more]) => {
      // A maximum of 0 means no par at all, whatever the minimum.
      const par = max > 0 ? { min_milli: min * 1000, max_milli: max * 1000 } : null;
      const last_price = { minor: toCents(price), currency: 'EUR', on: daysAgo(OPENING_COUNT_DAYS_AGO), supplier };
      const { qzid } = this.as('captain').add('prov.item', { ...shelved, name, unit, par, last_price, ...more });
      // Null leaves the item in the catalogue but out of the count, whereas 0 is counted as none.
      // Rounding keeps the thousandths whole.
      return onHand === null ? [] : [{ item: qzid, counted_milli: Math.round(onHand * 1000) }];
    });
  }

  /** By the head of the department. Answers the order's id. */
  draft(dept: Department, vendor: VendorName, goods: Goods, more: Partial<OrderBody> = {}): string {
    const author = this.as(HEADS_OF_DEPARTMENT[dept]);
    // Orders funded from the apa are marked for guests on every line, all others for the yacht.
    const use = more.funding === 'apa' ? 'guest' : 'yacht';
    const lines = Object.entries(goods).map(([name, units]) => {
      const { qzid, body } = this.item(name);
      const { unit, allergens = [], last_price } = body;
      // Priced at the item's last price, or left without a price if it has none.
      const ordered = { item: qzid, text: body.name, qty_milli: units * 1000, price_minor: last_price?.minor };
      return { ...ordered, unit, allergens, use, status: 'open' };
    });
    const { language, terms: pay_by } = VENDORS[vendor];
    const terms = { supplier: this.vendor(vendor), language, pay_by, currency: 'EUR', funding: 'owner', fees_minor: 0 };
    // The figures from priced rest on the lines built above. What the caller adds is spread last,
    // so it can replace a default such as the funding, but the figures are not worked out again.
    const order = { ...terms, state: 'draft', dept, kind: KINDS[dept], made: author.stamp(), ...priced({ lines }) };
    return author.add('prov.order', { ...order, ...more }).qzid;
  }

  submit(order: string, send_when_approved = false): OrderBody {
    // The captain only looks the order up. It is submitted in the name of its author, whom draft
    // stamped on it.
    const author = this.as('captain').order(order).body.made?.by ?? undefined;
    return this.network.provisioning.of(AURELIA, author).step(order, 'submit', { send_when_approved }).body;
  }

  /** Submitted, and approved by the captain unless its author may do that. */
  approve(order: string, send_when_approved = true): string {
    // Only an order still in the submitted state needs the captain; one that has already moved on
    // is left as it is.
    if (this.submit(order, send_when_approved).state === 'submitted') {
      this.as('captain').approve(order, { reason: 'Needed before we leave the quay' });
    }
    return order;
  }

  /** An invoice that has been read, and waits for a decision. */
  bill(payee: NonNullable<NewBill['payee']>, number: string, minor: number, budget: NewBill['budget']): Bill {
    // Today by the shifted clock, so a bill made inside on() is issued on that day and due 30 days
    // later.
    const issue_date = this.as('captain').today();
    const money = { amount: String(minor), currency: 'EUR', invoice_number: number, issue_date };
    const terms = { payee, money: { ...money, due: addDays(issue_date, 30) }, budget };
    const bill = this.network.bills.create(AURELIA, { source: { channel: 'api' }, ...terms }, null);
    this.network.bills.move(bill, 'read', 'to_review', null);
    return bill;
  }

  approveBill(bill: Bill): Bill {
    const { uid, name } = DEMO_PEOPLE.manager;
    // The fingerprint is taken of the bill as it stands, so changes to its content belong before
    // this call.
    bill.approvals.push({ by: { uid, name }, at: this.network.nowIso(), fingerprint: fingerprintOf(bill) });
    this.network.bills.move(bill, 'decide', 'approved', { uid, name });
    return bill;
  }

  /** From an account that is not among the demo's banks. */
  payBill(bill: Bill): void {
    const { uid, name } = DEMO_PEOPLE.manager;
    // Approves the bill itself, so it must be given one that is not approved yet, or a second
    // approval would be added.
    this.approveBill(bill).body.payment = { method: 'outside', paid_at: this.network.nowIso() };
    this.network.bills.move(bill, 'pay', 'paid', { uid, name });
  }

  /** The supplier's bill for an order: for what came, unless an amount is given. */
  billFor(order: string, number: string, minor?: number): Bill {
    const books = this.as('captain');
    const { supplier, received_minor, est_minor } = books.order(order).body;
    const { name, iban } = record(books.find('prov.supplier', supplier)?.body);
    // A given amount wins, even 0. Next comes what was received, then the estimate.
    return this.bill({ name: text(name), iban: text(iban) }, number, minor ?? received_minor ?? est_minor, { order });
  }
}
