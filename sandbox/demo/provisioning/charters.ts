/** The charterers' advances. Whatever the time of year, one charter lies just ahead and three have lately ended. */
import { randomUUID } from 'node:crypto';
import { SUPPLIERS, type Supplier } from '#sandbox/model/samples/parties';
import { accountOf } from '#sandbox/network/provisioning/charters/account';
import { changeAdvance, issue } from '#sandbox/network/provisioning/charters/closing';
import { addDays, localDay } from '#shared/days';
import { toCents } from '#shared/money';
import type { SpendLine } from '#shared/provisioning/charter';
import { draftOf } from '#shared/provisioning/close-out';
import { OWNER_PERIOD } from '#shared/provisioning/vocabulary';
import { CHARTERERS } from '../books/traders';
import { daysAgo, type Goods, timeOn, type Yacht } from './yacht';

/**
 * Four nights touch five days, and the first and the last both count as taken.
 */
const NIGHTS = 4;
const ADVANCE_SHARE = 0.42;
const BROKER = { name: CHARTERERS.broker.name, email: 'charters@azure-coast.example', iban: CHARTERERS.broker.iban };

/** How a season's charter spent its advance, in shares of it. */
const USUAL_SPENDING = [
  ['fuel', 'Marine gasoil', 0.34],
  ['berthing', 'Berths and port dues', 0.16],
  ['food', 'Provisions', 0.21],
  ['bar', 'Wine and spirits', 0.13],
  ['agents', 'Agents and clearance', 0.04],
] as const;
/** This charter of the season spent more than it had, and its charterer has paid the difference. */
const TOPPED_UP = '-003';

const SHEETS = [
  {
    guest: 'Mrs Lindqvist',
    diet: ['Pescatarian'],
    allergies: [{ allergen: 'tree_nuts', severity: 'severe', note: 'Carries an adrenaline pen' }],
    likes: 'Sea bass, burrata, strawberries',
    beverages: 'Chablis, sparkling water',
    flowers: 'White peonies, no lilies',
  },
  {
    guest: 'Mr Lindqvist',
    likes: 'Beef fillet, oysters, pistachio ice cream',
    beverages: 'Barolo',
    dislikes: 'Coriander',
  },
  {
    guest: 'Astrid (14)',
    diet: ['Vegetarian'],
    allergies: [{ allergen: 'milk', severity: 'mild' }],
    likes: 'Linguine, almonds, sorbet',
  },
  { guest: 'Dr Okafor', allergies: [{ allergen: 'crustaceans', severity: 'moderate' }], likes: 'Caviar, avocados' },
];

interface Charter {
  id: string;
  name: string;
  starts_on: string;
  ends_on: string;
}

/** On the nearest days on which the yacht is free: earlier ones for a charter that is over, else later ones. */
function book(yacht: Yacht, name: string, startsIn: number, advance: number): Charter {
  const books = yacht.as('manager');
  const taken = books.all('rec.period').filter(({ body }) => body.status !== 'cancelled');
  // Days written year first compare as text in the order of the calendar. With a period from 10 to
  // 14 June, a start on 6 June is taken, because it would end on the 10th, while 5 June is free.
  const isTaken = (day: string) =>
    taken.some(({ body }) => body.starts_on <= addDays(day, NIGHTS) && day <= body.ends_on);
  let starts_on = daysAgo(-startsIn);
  // Moves a day at a time, away from today. startsIn must not be zero, for then the step would be
  // zero too and a taken day would never be left.
  while (isTaken(starts_on)) starts_on = addDays(starts_on, Math.sign(startsIn));

  const ends_on = addDays(starts_on, NIGHTS);
  // A start on 2025-06-10 gives AC-250610. Charters booked here never overlap, so their numbers
  // differ.
  const source = { charter_no: `AC-${starts_on.slice(2).replaceAll('-', '')}` };
  const charter = { fee_minor: 5_800_000, commission_bp: 1500, terms: 'myba_wmt', broker: BROKER };
  const period = {
    kind: 'charter',
    status: 'confirmed',
    name,
    starts_on,
    ends_on,
    guests: 6,
    crew: 9,
    charter,
    source,
  };
  const id = books.put('rec.period', `qz:rec:${randomUUID()}`, period).qzid;
  // A charter ahead was paid for five days ago, a past one two weeks before it began. The advance
  // comes in euros and is turned into cents, unlike the fee above, which is in cents already.
  const on = startsIn > 0 ? daysAgo(5) : addDays(starts_on, -14);
  books.payIn(id, { minor: toCents(advance), on, number: source.charter_no, reference: `APA ${name}` });
  return { id, name, starts_on, ends_on };
}

function onAdvance({ id, name, starts_on }: Charter) {
  const eve = addDays(starts_on, -1);
  const deliver = { from: timeOn(eve, 8), to: timeOn(eve, 10), place: 'quay' };
  return { funding: 'apa', for: { period: id, label: `Charter · ${name}` }, deliver };
}

/** Ordered three days before the guests come, and delivered on the eve. */
function provide(yacht: Yacht, charter: Charter, dept: 'galley' | 'interior', goods: Goods): string {
  const vendor = dept === 'galley' ? 'market' : 'wine';
  // A function, so that the draft is made inside yacht.on, at the time of the order, and not when
  // this line runs.
  const draft = () => yacht.draft(dept, vendor, goods, onAdvance(charter));
  const order = yacht.on(addDays(charter.starts_on, -3), 9, () => yacht.approve(draft()));
  yacht.on(addDays(charter.starts_on, -1), 9, () => yacht.as('captain').receive(order));
  return order;
}

/** Food, fuel and a berth, all paid, and the checklist ticked. */
function sail(yacht: Yacht, charter: Charter, fuel: number): void {
  // A start on 10 June gives 0610 and the food invoice MVP-70610, which keeps the bill numbers of
  // different charters apart.
  const serial = charter.starts_on.slice(5).replace('-', '');
  const food = provide(yacht, charter, 'galley', { 'Sea bass': 8, Wagyu: 3, Langoustines: 6, Strawberries: 12 });
  // These bills have no order behind them, so the budget itself names the period and the advance
  // that they are charged to.
  const spend = ({ name, iban }: Supplier, number: string, euros: number, head: string) => {
    const budget = { line: yacht.budgetLine(head), funding: 'apa', period: charter.id };
    yacht.payBill(yacht.bill({ name, iban }, number, toCents(euros), budget));
  };
  yacht.on(charter.starts_on, 11, () => {
    yacht.payBill(yacht.billFor(food, `MVP-7${serial}`));
    spend(SUPPLIERS.fuel, `BP-3${serial}`, fuel, 'O01');
    spend(SUPPLIERS.marina, `PSC-2${serial}`, 1860, 'O02');
  });
  yacht.on(charter.ends_on, 16, () => yacht.as('captain').tickChecklist(charter.id, 18_000));
}

function sendStatement(yacht: Yacht, { id, ends_on }: Charter, held: object = {}): void {
  const sent = { to: 'broker', email: BROKER.email, ...held };
  // The link that closing returns is what the broker answers with, six hours later on the same
  // day.
  const { ack_link = '' } = yacht.on(addDays(ends_on, 1), 9, () => yacht.as('captain').close(id, 'send', sent));
  yacht.on(addDays(ends_on, 1), 15, () => yacht.network.provisioning.acknowledge(ack_link));
}

/** The broker has acknowledged the statement, and what is left waits in To Pay. */
function refundInToPay(yacht: Yacht, charter: Charter): void {
  sail(yacht, charter, 4380);
  sendStatement(yacht, charter, { holdback_minor: 60_000, holdback_for: 'the laundry invoice' });
  yacht.on(addDays(charter.ends_on, 2), 10, () => yacht.as('captain').close(charter.id, 'refund'));
}

/** €450 were held back for the wine, whose invoice has now come to €520. */
function withLateBill(yacht: Yacht, charter: Charter): void {
  sail(yacht, charter, 6240);
  const wine = provide(yacht, charter, 'interior', { Chablis: 10 });
  sendStatement(yacht, charter, { holdback_minor: 45_000, holdback_for: 'the wine invoice' });
  yacht.on(addDays(charter.ends_on, 2), 10, () => {
    const books = yacht.as('captain');
    // The refund names the bill that pays it. Without one the search is for an empty id, and
    // nothing is paid unless a bill is found.
    const bill = yacht.network.bills.find(books.company.uid, books.close(charter.id, 'refund').apa.refund?.bill ?? '');
    if (bill) yacht.payBill(bill);
  });
  // The last argument sets the amount in cents, €70 more than the 45_000 held back.
  yacht.on(daysAgo(1), 10, () => yacht.payBill(yacht.billFor(wine, 'CG-4471', 52_000)));
}

function ahead(yacht: Yacht, charter: Charter): void {
  yacht.on(daysAgo(4), 10, () => {
    const delete_after = addDays(charter.ends_on, 90);
    for (const sheet of SHEETS) yacht.as('crew').add('prov.prefs', { ...sheet, period: charter.id, delete_after });
    const owners = {
      guest: 'Helena',
      allergies: [{ allergen: 'sesame', severity: 'moderate' }],
      beverages: 'Sancerre',
    };
    yacht.as('crew').add('prov.prefs', { ...owners, period: OWNER_PERIOD });
  });
  // Two days after the sheets were added, since the chef's order is drawn up from them.
  yacht.on(daysAgo(2), 9, () => {
    yacht.approve(yacht.as('chef').orderFromSheets(charter.id).qzid, false);
    yacht.approve(yacht.draft('interior', 'wine', { 'Rosé, Côtes': 24, 'Champagne, blanc': 12 }, onAdvance(charter)));
  });
}

/** The season's charters were closed before the yacht ordered through the service, so only their statements are left. */
function settleTheSeason(yacht: Yacht): void {
  const books = yacht.as('captain');
  for (const { qzid, body } of books.all('rec.period')) {
    // Leaves out charters that start more than two weeks from now.
    if (body.kind !== 'charter' || body.starts_on > daysAgo(-14)) continue;
    // The fee's share rounded to the nearest €100: 5_800_000 cents give 2_436_000, which becomes
    // 2_440_000, or €24,400.
    const minor = Math.round(((body.charter?.fee_minor ?? 0) * ADVANCE_SHARE) / 10_000) * 10_000;
    books.payIn(qzid, { minor, on: addDays(body.starts_on, -21), number: body.source?.charter_no });
    const on = addDays(body.ends_on, 4);
    // The advance is paid in by now, but the charter is closed only once the fourth day after its
    // end has passed.
    if (on >= localDay()) continue;
    // The usual shares add up to 0.88, which leaves 12 % to refund. Times 1.2 they come to 1.056,
    // so the topped-up charter is 5.6 % over its advance.
    const spent = minor * (body.source?.charter_no?.endsWith(TOPPED_UP) ? 1.2 : 1);
    const lines = USUAL_SPENDING.map(([group, what, share]): SpendLine => {
      return { group, what, on: body.starts_on, amount_minor: Math.round(spent * share), evidence: 'receipt' };
    });
    books.tickChecklist(qzid);
    yacht.on(addDays(body.ends_on, 1), 9, () => {
      // The made-up lines replace those of the account, and the statement is drafted from them.
      const statement = draftOf({ ...accountOf(books, qzid), lines });
      const { top_up_due_minor: owed, refund_now_minor } = statement;
      issue(books, statement);
      changeAdvance(books, qzid, {
        state: 'closed',
        sent: { at: books.now(), email: BROKER.email },
        ack: { at: timeOn(addDays(body.ends_on, 2), 10), by: body.charter?.broker?.name ?? null, how: 'esign' },
        refund: {
          ...{ kind: owed > 0 ? 'top_up' : 'refund', minor: owed || refund_now_minor, bill: null },
          ...(owed > 0 ? { state: 'due', on: null, matched_on: null } : { state: 'matched', on, matched_on: on }),
        },
      });
      // The advance was written with its top-up still due, and this payment brings in the sum
      // owed.
      if (owed > 0) books.payIn(qzid, { minor: owed, on, reference: 'APA top-up' }, 'topups');
    });
  }
}

export function seedCharters(yacht: Yacht): void {
  // Must come first: it goes through every charter in the books, and would pay in a second advance
  // for those booked below.
  settleTheSeason(yacht);
  const justEnded = book(yacht, 'Harcourt party', -NIGHTS - 2, 32_000);
  const late = book(yacht, 'Moreau family', -NIGHTS - 9, 17_400);
  const overspent = book(yacht, 'Castellane party', -NIGHTS - 20, 15_000);
  const refunded = book(yacht, 'Adair family', -NIGHTS - 28, 21_600);

  // Fuel and the berth come to €14,760 of the €15,000, so the food, about €1,535 at catalogue
  // prices, takes it over.
  sail(yacht, overspent, 12_900);
  sendStatement(yacht, overspent);
  refundInToPay(yacht, refunded);
  withLateBill(yacht, late);
  // Ended two days ago or earlier, and no statement is sent. The wine ordered next is received but
  // has no bill.
  sail(yacht, justEnded, 7180);
  provide(yacht, justEnded, 'interior', { 'Rosé, Côtes': 20 });
  ahead(yacht, book(yacht, 'Lindqvist family', 8, 17_400));
}
