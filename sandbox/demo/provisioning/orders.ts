/** The yacht's own orders, one in every state, and her counts. */
import { addDays } from '#shared/days';
import { DEMO_PEOPLE } from '../people';
import { daysAgo, timeOn, type Yacht } from './yacht';

/**
 * Plays out past orders and two stock counts through the yacht's handles, each step inside her
 * on(), which sets the clock back while that step runs. An order begins with draft, and the id it
 * answers is carried into later steps such as a receipt, a bill or a cancellation. Goods are given
 * by the beginning of an item's name, so stockUp must have filled the catalogue first. Dates are
 * relative to today, and a negative number of days ago lies ahead.
 */
const BERTH = 'Port Vauban, berth 12';

function delivery(day: string, place = 'quay') {
  return { from: timeOn(day, 13), to: timeOn(day, 15), place, berth: BERTH, contact: DEMO_PEOPLE.crew.uid };
}

/**
 * Four orders whose goods have come at least in part. They differ in what follows: a paid bill, a
 * bill that is approved but unpaid, a line that came short, and a line whose rest is to follow.
 */
function delivered(yacht: Yacht): void {
  const closed = yacht.on(daysAgo(44), 9, () => {
    const goods = { 'Olive oil': 10, 'Coffee beans': 4, Linguine: 6, 'Rice, Carnaroli': 4 };
    return yacht.approve(yacht.draft('galley', 'market', goods, { deliver: delivery(daysAgo(42)) }));
  });
  yacht.on(daysAgo(42), 14, () => yacht.as('chef').receive(closed));
  // The bill is made after the receipt because billFor takes the received amount before it falls
  // back on the estimate.
  yacht.on(daysAgo(38), 10, () => yacht.payBill(yacht.billFor(closed, 'MVP-6581')));

  const billed = yacht.on(daysAgo(16), 9, () => {
    const goods = { 'Boat wash': 10, 'Masking tape': 6, Chamois: 4 };
    return yacht.approve(yacht.draft('deck', 'chandler', goods, { deliver: delivery(daysAgo(13)) }));
  });
  yacht.on(daysAgo(12), 9, () => yacht.as('captain').receive(billed));
  yacht.on(daysAgo(8), 10, () => yacht.approveBill(yacht.billFor(billed, 'KM-5121')));

  const short = yacht.on(daysAgo(6), 8, () => {
    const goods = { 'Flour, T55': 10, 'Beef fillet': 3, 'Butter, Isigny': 4 };
    return yacht.approve(yacht.draft('galley', 'market', goods, { deliver: delivery(daysAgo(5)) }));
  });
  // Quantities are in thousandths. Flour was ordered as 10 × 1000 = 10,000 and 7,000 came, so
  // three units are missing.
  const sevenOfTen = { n: 1, outcome: 'short', received_milli: 7000 };
  yacht.on(daysAgo(5), 13.5, () => yacht.as('chef').receive(short, { lines: [sevenOfTen] }));

  const inParts = yacht.on(daysAgo(9), 11, () => {
    const goods = { 'Sun cream': 6, Slippers: 20 };
    return yacht.approve(yacht.draft('interior', 'linen', goods, { deliver: delivery(daysAgo(4)) }));
  });
  const rest = { lines: [{ n: 2, outcome: 'to_follow', received_milli: 8000 }], to_follow_at: timeOn(daysAgo(-3), 9) };
  yacht.on(daysAgo(4), 14, () => yacht.as('crew').receive(inParts, rest));
}

/** A critical spare from abroad, paid ahead on a pro forma, with its freight billed apart. */
function spareFromAbroad(yacht: Yacht): void {
  // Due in nine days. The arrival is set four days before that, so it falls five days from now.
  const due_on = daysAgo(-9);
  const intl = {
    eta: timeOn(addDays(due_on, -4), 10),
    incoterm: 'DAP',
    ship_to_text: `M/Y Aurelia, ${BERTH}, 06600 Antibes`,
    exemption_note: 'Free of VAT: supplied to a yacht in commercial use',
  };
  const order = yacht.on(daysAgo(7), 9, () => {
    const job = { for: { label: 'Generator 1 service', due_on }, intl };
    return yacht.approve(yacht.draft('engineering', 'parts', { Impeller: 5, 'Drive belt': 2, 'Seal kit': 1 }, job));
  });
  yacht.on(daysAgo(6), 11, () => {
    // The kind is set before payBill, because the approval inside it takes the bill's fingerprint
    // at that moment.
    const proforma = yacht.billFor(order, 'PF-20417');
    proforma.body.kind = 'proforma';
    yacht.payBill(proforma);
    yacht.as('engineer').step(order, 'confirm');
  });
  const forwarder = { name: 'Maasvlakte Freight B.V.', account_number: '0418273700' };
  // The forwarder is not among the yacht's suppliers, so the bill is made directly and not by
  // billFor. The budget part ties it to the same order as freight. The amount is in cents: 18,500
  // is EUR 185.00.
  yacht.on(daysAgo(2), 10, () =>
    yacht.payBill(yacht.bill(forwarder, 'MF-88213', 18_500, { order, landed: 'freight' })),
  );
}

function onTheirWay(yacht: Yacht): void {
  spareFromAbroad(yacht);
  yacht.on(daysAgo(1), 15, () => {
    const goods = { 'Eggs, free-range': 60, 'Cream, 35%': 4, Avocados: 12, 'Chicken, Bresse': 4 };
    yacht.approve(yacht.draft('galley', 'market', goods, { deliver: delivery(daysAgo(0), 'tender') }));
  });
  yacht.on(daysAgo(3), 10, () => {
    const order = yacht.draft(
      'interior',
      'linen',
      { 'Bed linen': 14, 'Beach towels': 24 },
      { deliver: delivery(daysAgo(-6)) },
    );
    // The estimate comes from the submitted order, and the whole of it is what the manager moves
    // from the other budget line.
    const { est_minor } = yacht.submit(order);
    const reason = 'The guest linen is worn through, and we sail with one crew member fewer this month';
    // The day matters near the end of a year: on 28 December, six days ahead is 3 January, so next
    // year's budget is asked. Without an approved plan or such a line this is null, and the
    // manager approves with the reason alone.
    const from = yacht.budgetLine('P01', daysAgo(-6));
    yacht.as('manager').approve(order, from ? { move: { from, amount_minor: est_minor, reason } } : { reason });
  });
}

function undecided(yacht: Yacht): void {
  yacht.on(daysAgo(20), 9, () => {
    const order = yacht.draft('interior', 'linen', { 'Scented candles': 120 });
    yacht.submit(order);
    yacht.as('captain').step(order, 'reject', { reason: 'There are enough in the owner’s store ashore.' });
  });
  yacht.on(daysAgo(11), 9, () => {
    const order = yacht.approve(yacht.draft('deck', 'chandler', { 'Fender covers': 4 }));
    yacht.as('captain').step(order, 'cancel', { reason: 'The supplier has only navy; ours are grey.' });
  });
  yacht.on(daysAgo(3), 14, () => {
    const order = yacht.draft(
      'engineering',
      'parts',
      { Injector: 6 },
      { for: { label: 'Starboard engine injectors' } },
    );
    const engineer = yacht.as('engineer');
    engineer.askQuotes(order, [yacht.vendor('parts'), yacht.vendor('chandler'), yacht.vendor('agent')]);
    // Three suppliers are asked and two answer, so the agent's quote stays open. These calls sit
    // inside another on(), which works because each one puts back the skew that it found.
    yacht.on(daysAgo(2), 9, () => engineer.answerQuote(order, yacht.vendor('parts'), 672_000));
    yacht.on(daysAgo(1), 11, () => engineer.answerQuote(order, yacht.vendor('chandler'), 714_000));
  });
  yacht.on(daysAgo(2), 10, () => {
    const order = yacht.draft('engineering', 'chandler', { 'Watermaker membrane': 2, 'Watermaker pre-filter': 12 });
    yacht.submit(order);
    yacht.as('captain').step(order, 'send-back', { comment: 'One membrane will do until the yard period.' });
  });
  yacht.on(daysAgo(1), 9, () => {
    const goods = { 'Champagne, vintage': 12, Pauillac: 6, 'Champagne, rosé': 12 };
    const purpose = { for: { label: 'The owner’s cellar' }, deliver: delivery(daysAgo(-5)) };
    // The flag asks for the order to be sent once it is approved, but nobody approves it here.
    yacht.submit(yacht.draft('interior', 'wine', goods, purpose), true);
  });
  // If the demo is started before seven, on() uses the present moment instead, so these drafts are
  // never dated ahead.
  yacht.on(daysAgo(0), 7, () => {
    yacht.draft('galley', 'market', { 'Tomatoes, heirloom': 8, Lemons: 4, 'Milk, whole': 36 });
    yacht.draft('deck', 'chandler', { 'Teak cleaner': 4, 'Stainless polish': 3 });
  });
}

function counted(yacht: Yacht): void {
  // Counts are in thousandths too, so 1.5 units of lemons become 1,500. A name that matches no
  // item throws.
  const line = (name: string, units: number, reason?: string) => {
    return { item: yacht.item(name).qzid, counted_milli: units * 1000, reason };
  };
  const fresh = [line('Basil', 5), line('Burrata', 8, 'expired'), line('Lemons', 1.5), line('Caviar', 4)];
  yacht.on(daysAgo(7), 16, () => yacht.as('chef').count(yacht.place('cold'), fresh));
  const bottles = [line('Champagne, vintage', 16, 'owner'), line('Barolo', 11, 'broken'), line('Sancerre', 16)];
  yacht.on(daysAgo(1), 17, () => yacht.as('crew').count(yacht.place('cellar'), bottles, 'charter_end'));
}

/**
 * The groups do not run by date: the second reaches yesterday before the third goes back twenty
 * days. Each step sets its own moment.
 */
export function seedOrders(yacht: Yacht): void {
  delivered(yacht);
  onTheirWay(yacht);
  undecided(yacht);
  counted(yacht);
}
