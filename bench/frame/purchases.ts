/** What a yacht's company owes in a year, and how a bill that was paid comes again. */
import { range } from '#shared/collections';
import { addDays } from '#shared/days';
import { round2 } from '#shared/money';
import type { Random } from '#testing/simulation/random';

interface Payee {
  payee: string;
  account: string;
  /** Of the payee's next invoice. */
  nextNumber(): string;
}

export interface Bill extends Payee {
  number: string | null;
  total: number;
  day: string;
  type: 'invoice' | 'receipt' | 'proforma' | 'payslip' | 'other';
  /** Who wrote the paper, where that is not who is paid. */
  vendor?: string;
  /** What is written on the payment, where that is not the number. */
  words?: string;
  /** Of the total, where less is paid now. */
  part?: number;
  /** Whoever pays has no paper of it. */
  isTyped?: boolean;
  /** It is paid there and then, by card, where the till has this name. */
  till?: string;
}

/** How often they bill, and over which sum at most. */
const TRADES = [
  { trade: 'Marina', every: 30, most: 6000, isFixed: true },
  { trade: 'Yacht Management', every: 30, most: 5000, isFixed: true },
  { trade: 'Satellite', every: 30, most: 900, isFixed: true },
  { trade: 'Insurance', every: 91, most: 9000, isFixed: true, isUnderOneNumber: true },
  { trade: 'Port Energy', every: 30, most: 1400, isUnderOneNumber: true },
  { trade: 'Cleaning', every: 7, most: 600, isFixed: true },
  { trade: 'Laundry', every: 10, most: 500 },
  { trade: 'Provisions', every: 7, most: 3000 },
  { trade: 'Chandlery', every: 14, most: 2500 },
  { trade: 'Bunkers', every: 21, most: 20_000, till: 'FUEL STATION 4471' },
  { trade: 'Agency', every: 40, most: 3000 },
  { trade: 'Engines', every: 60, most: 12_000 },
  { trade: 'Rigging', every: 75, most: 9000 },
];
const TRADES_ONCE = [
  'Surveyors',
  'Sails',
  'Electronics',
  'Upholstery',
  'Divers',
  'Paint',
  'Toys',
  'Flowers',
  'Joinery',
];
const PLACES = ['Kalkara', 'Antibes', 'Palma', 'Levant', 'Kvarner', 'Corfu', 'Gozo', 'Bodrum', 'Kotor', 'Istra'];
const FORMS = ['Ltd', 'd.o.o.', 'SL', 'Srl', 'GmbH'];
const CREW = ['Luka Perić', 'Anna Schmidt', 'Tom Hardwick', 'Marie Dubois', 'Nikos Pappas'];
const NUMBERS: ((count: number) => string)[] = [
  (count) => `${count}/26`,
  (count) => `2026-${count}`,
  (count) => `INV-${10_000 + count}`,
  (count) => `${count}/1/1`,
  (count) => `F26-${String(count).padStart(5, '0')}`,
  (count) => `${2000 + count}`,
];

/** Most bear VAT, or go by weight and hour. */
function price(random: Random, most: number): number {
  const sum = most * (0.1 + random.below(900) / 1000);
  return random.oneIn(8) ? Math.ceil(sum / 50) * 50 : round2(sum + random.below(100) / 100);
}

function payeeOf(random: Random, payee: string): Payee {
  const write = random.of(NUMBERS);
  let count = random.below(900);
  const nextNumber = () => {
    count += 1 + random.below(12);
    return write(count);
  };
  return { payee, account: `MT${random.below(1e9)}`, nextNumber };
}

const firmOf = (random: Random, trade: string) => payeeOf(random, `${random.of(PLACES)} ${trade} ${random.of(FORMS)}`);

/** Weekly ones come while the yacht is in use. */
function regular(random: Random, first: string): Bill[] {
  return TRADES.filter(() => !random.oneIn(3)).flatMap(({ trade, every, most, till, isFixed, isUnderOneNumber }) => {
    const firm = firmOf(random, trade);
    const [fee, contract] = [price(random, most), `K-${10_000 + random.below(90_000)}`];
    const [from, until] = every < 30 ? [90, 290] : [random.below(every), 365];
    return range(Math.floor((until - from) / every)).map((nth): Bill => {
      const day = addDays(first, from + nth * every + (isFixed ? 0 : random.below(4)));
      const number = isUnderOneNumber ? contract : firm.nextNumber();
      const total = isFixed ? fee : price(random, most);
      return { ...firm, type: 'invoice', number, day, total, till: random.oneIn(4) ? till : undefined };
    });
  });
}

/** Some ask for a deposit first. */
function once(random: Random, first: string): Bill[] {
  return TRADES_ONCE.flatMap((trade): Bill[] => {
    const firm = firmOf(random, trade);
    const [day, total] = [addDays(first, random.below(330)), price(random, 15_000)];
    const bill = { ...firm, type: 'invoice', number: firm.nextNumber(), day, total } as const;
    if (!random.oneIn(5)) return [bill];
    const part = round2(total * random.of([0.3, 0.5]));
    const later = { day: addDays(day, 20 + random.below(30)), number: firm.nextNumber(), part: round2(total - part) };
    return [
      { ...bill, type: 'proforma', part },
      { ...bill, ...later },
    ];
  });
}

/** A refit in equal stages. */
function yard(random: Random, first: string): Bill[] {
  const firm = firmOf(random, 'Shipyard');
  const stages = 3 + random.below(3);
  const total = round2(((1000 * (40 + random.below(200))) / stages) * random.of([1, 1, 1.22, 1.25]));
  const every = random.of([14, 21, 30, 30]);
  return range(stages).map((stage) => {
    const day = addDays(first, 5 + stage * every);
    return { ...firm, type: 'invoice', number: firm.nextNumber(), day, total };
  });
}

/** The crew travel together, each with a ticket of one price. */
function tickets(random: Random, first: string): Bill[] {
  const firm = firmOf(random, 'Travel');
  return range(5).flatMap(() => {
    const trip = { day: addDays(first, random.below(350)), total: price(random, 700), isTyped: random.oneIn(3) };
    return range(2 + random.below(2)).map((): Bill => {
      const number = firm.nextNumber();
      return { ...firm, ...trip, type: 'receipt', number, words: `Ticket ${number}` };
    });
  });
}

/** Salaries, and what the crew have bought with their own money. */
function crew(random: Random, first: string): Bill[] {
  return CREW.slice(random.below(4)).flatMap((name) => {
    const person = payeeOf(random, name);
    const pay = {
      type: 'payslip',
      number: null,
      total: 50 * (40 + random.below(100)),
      isTyped: random.oneIn(2),
    } as const;
    return range(12).flatMap((month): Bill[] => {
      const day = addDays(first, 27 + Math.floor(month * 30.4));
      const salary = { ...person, ...pay, day, words: `Salary ${day.slice(0, 7)}` };
      if (!random.oneIn(3)) return [salary];
      const slip = {
        type: 'receipt',
        number: `${random.below(9000)}`,
        vendor: `${random.of(PLACES)} Hardware`,
      } as const;
      const spent = { day: addDays(day, -random.below(27)), total: price(random, 400), isTyped: random.oneIn(2) };
      return [salary, { ...person, ...slip, ...spent, words: 'Expenses' }];
    });
  });
}

export function billsOfYear(random: Random, first: string): Bill[] {
  return [regular, once, yard, tickets, crew].flatMap((kind) => kind(random, first));
}

export type Again = (bill: Bill, random: Random, day: string) => Partial<Bill>;

/** Most come as they were. Few suppliers write one anew, or send a statement of account that is read as an invoice. */
export const AGAIN: Record<string, [weight: number, again: Again]> = {
  scanned: [
    45,
    ({ number }, random) => {
      const misread = `${number}`.replace(/\d(?=\D*$)/, (digit) => `${(Number(digit) + 3) % 10}`);
      return { number: random.of([number, number, number, number, misread, null]) };
    },
  ],
  typed: [
    15,
    ({ number, payee }, random) => {
      const words = random.oneIn(8) ? payee.split(' ')[1] : random.of([`${number}`, `Invoice ${number}`]);
      return { isTyped: true, words };
    },
  ],
  reminded: [
    14,
    ({ total }, random, day) => ({
      day,
      total: total + random.of([0, 0, 15, 40]),
      type: random.of(['invoice', 'other']),
    }),
  ],
  'under another name': [
    10,
    ({ number }, random) => ({
      payee: random.of(['Eurofactor SA', 'Blue Anchor Yachting']),
      account: `FR${random.below(1e9)}`,
      words: `${number}`,
    }),
  ],
  'with an addition': [
    4,
    ({ number, total }, random, day) => ({
      day,
      number: `${number}${random.of(['-A', ' bis', 'R', '-1', '/2', ' rev.'])}`,
      total: random.of([total, total, round2(total * 0.9)]),
    }),
  ],
  'under the next number': [3, ({ nextNumber }, _random, day) => ({ day, number: nextNumber() })],
  'on a statement': [
    3,
    ({ number }, random, day) => ({ day, number: random.of([null, number, `SOA ${day.slice(0, 7)}`]) }),
  ],
};

/** What else comes of a bill, and when: mostly soon. */
export function comesAgain(bill: Bill, random: Random): { comes: string; bill: Bill } {
  const comes = addDays(bill.day, 2 + Math.min(random.below(28), random.below(28)));
  const way = random.weighted(Object.entries(AGAIN).map(([name, [weight]]) => [name, weight]));
  return { comes, bill: { ...bill, ...AGAIN[way]?.[1](bill, random, comes) } };
}

/** Some come only days after a card has paid. */
export function invoiceOfPurchase(bill: Bill, random: Random): Bill {
  return { ...bill, day: addDays(bill.day, random.below(5)) };
}
