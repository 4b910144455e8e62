/** Fourteen months of a yacht's papers and payments, of which it is known what belongs to what. */
import { sha256Hex } from '#core/base/hash';
import { SUPPLIERS } from '#sandbox/model/samples/parties';
import { type SampleFacts, type SampleReading, sampleReading } from '#sandbox/model/samples/reading';
import type { BankTransaction } from '#shared/bank-records';
import { range, sum } from '#shared/collections';
import { addDays } from '#shared/days';
import { bankTransaction } from '#testing/fixtures/bank-records';

/**
 * The last month is a special one in `recurring`, so this number also decides which marina bill
 * stays unpaid.
 */
export const MONTHS = 14;

export interface Paper {
  kind: string;
  reading: Omit<SampleReading, 'documentType'> & { documentType: string };
  /** The name under which the bank knows the supplier. */
  party: string;
  /** The payments that paid it. Empty for a paper that nothing pays. */
  paidBy: string[];
  /** A person would not know either, or would have to say more than which payment it is. */
  mayStayOpen: boolean;
  /** The photograph of a slip that is here already. */
  isCopy: boolean;
}

interface Month {
  lastDay: string;
  papers: Paper[];
  /** Of any day. The bank shows each on its own. */
  payments: BankTransaction[];
}

/**
 * What the sample reading needs, and what is known about the paper besides. `otherType` is for
 * document types that are put over the finished reading.
 */
type Given = SampleFacts & {
  kind: string;
  party: string;
  date: string;
  otherType?: string;
  mayStayOpen?: boolean;
  isCopy?: boolean;
};

/** Collects a month's papers with their payments. */
class Desk {
  readonly papers: Paper[] = [];
  readonly payments: BankTransaction[] = [];
  /**
   * Part of each payment's id, which keeps the months apart.
   */
  readonly #month: number;

  constructor(month: number) {
    this.#month = month;
  }

  /** Answers the payment's id. */
  pay(party: string, amount: number, date: string, fields: Partial<BankTransaction> = {}): string {
    // Counts the payments so far: the first two of month 3 are “3-0” and “3-1”. That stays unique
    // as long as payments are added and never removed.
    const id = `${this.#month}-${this.payments.length}`;
    // An amount above zero goes out, and one below zero comes in, as for a refund. The fields come
    // last and so win over what is set before them.
    this.payments.push(bankTransaction({ id, amount: -amount, date, partnerName: party, narrative: null, ...fields }));
    return id;
  }

  /**
   * Wants the ids of the payments, so `pay` has to be called first.
   */
  paper(given: Given, paidBy: string[]): void {
    const { kind, party, otherType, mayStayOpen = false, isCopy = false, ...facts } = given;
    // The digits come from a hash of the name, so a supplier has the same VAT number on all its
    // papers without a list of them.
    const vendor = {
      ...SUPPLIERS.chandler,
      name: party,
      vatId: `HR${sha256Hex(party).replace(/\D/g, '').slice(0, 11)}`,
    };
    // Has to come after the reading, whose type it replaces. Without `otherType` nothing is spread
    // and the type stays.
    const reading = { ...sampleReading({ ...facts, vendor }), ...(otherType && { documentType: otherType }) };
    this.papers.push({ kind, party, reading, paidBy, mayStayOpen, isCopy });
  }
}

/** Each asks for the same sum every month, numbers each year from 1, and is named like another. */
function recurring(desk: Desk, month: number, day: (of: number) => string): void {
  // The month of the calendar without its zero, so months 0 and 12 are both “1/1/1”, a year apart.
  // All three suppliers use that number, so it doesn't tell whose invoice it is.
  const number = `${Number(day(1).slice(5, 7))}/1/1`;
  // The two Adrias share sum, number and day of issue, and nearly the name. Their payments, on the
  // 7th and the 13th, differ in the name and the day.
  const series = [
    { party: 'Marina Punat d.o.o.', total: 1200, after: 9 },
    { party: 'Adria Yacht Services d.o.o.', total: 480, after: 6 },
    { party: 'Adria Yacht Supplies d.o.o.', total: 480, after: 12 },
  ];
  for (const { party, total, after } of series) {
    // Month 4 has later payments of the same sum after it, which are for other invoices. The last
    // month has none.
    const isUnpaid = party.startsWith('Marina') && (month === 4 || month === MONTHS - 1);
    const paidBy = isUnpaid ? [] : [desk.pay(party, total, addDays(day(1), after))];
    desk.paper({ kind: 'the same sum each month', party, total, number, date: day(1) }, paidBy);
    if (isUnpaid) {
      // Repeats the number and the sum of the unpaid invoice, but is no second invoice.
      const reminder = { kind: 'reminder', party, total, number, date: day(24), otherType: 'other' };
      desk.paper(reminder, []);
    }
  }
  const statement = { kind: 'statement of account', party: 'Marina Punat d.o.o.', total: 1200, number, date: day(27) };
  // In months 2, 5, 8 and 11. It shows the sum and the number of an invoice that has its payment,
  // while none belongs to the statement.
  if (month % 3 === 2) desk.paper({ ...statement, otherType: 'statement' }, []);
}

/** Under its old number. Which of the two was paid is for a person to say. */
function corrected(desk: Desk, month: number, day: (of: number) => string): void {
  // Months 0, 6 and 12.
  if (month % 6 !== 0) return;
  const party = 'Brodomerkur d.d.';
  const invoice = { kind: 'corrected invoice', party, total: 733 + month, number: `${month}-88`, mayStayOpen: true };
  const paid = [desk.pay(party, invoice.total, day(20))];
  // Both papers name the same payment and differ in their day alone.
  for (const date of [day(8), day(11)]) desk.paper({ ...invoice, date }, paid);
}

function inParts(desk: Desk, month: number, day: (of: number) => string): void {
  const yard = 'Brodogradilište Cres d.o.o.';
  const total = 3000.35 + month;
  // The second part is what is left: in month 2 the total is 3002.35, paid as 1200 and 1802.35.
  // Neither payment has the sum of the paper.
  const parts = [desk.pay(yard, 1200, day(8)), desk.pay(yard, total - 1200, day(22))];
  desk.paper(
    { kind: 'part payments', party: yard, total, number: `CR-${month}-1`, date: day(5), mayStayOpen: true },
    parts,
  );

  const grocer = 'Konzum plus d.o.o.';
  const sums = [110.15, 210.4, 310.72].map((first) => first + month);
  // One payment for three invoices: in month 0 it is 110.15 + 210.40 + 310.72 = 631.27. No single
  // invoice has that sum, and all three name the payment.
  const together = [desk.pay(grocer, sum(sums), day(18))];
  for (const [index, total] of sums.entries()) {
    const number = `K-${month}-${index + 10}`;
    desk.paper(
      { kind: 'one payment for several', party: grocer, total, number, date: day(4 + index), mayStayOpen: true },
      together,
    );
  }

  const engines = 'Marine Diesel Split d.o.o.';
  const deposit = { kind: 'deposit', party: engines, date: day(3), number: `D-${month}-77` };
  desk.paper({ ...deposit, total: 500 + month }, [desk.pay(engines, 500 + month, day(6))]);
  const rest = [desk.pay(engines, 1500 + month, day(21))];
  // The final invoice states the whole, of which the deposit is paid already. In month 2 that is
  // 2004, with 502 paid before and 1502 now, and it names the second payment alone.
  desk.paper({ ...deposit, total: 2000 + 2 * month, number: `F-${month}-78`, date: day(17), mayStayOpen: true }, rest);
}

/** Unpaid papers beside payments that seem to fit, but are for papers that are not here. */
function tempting(desk: Desk, month: number, day: (of: number) => string): void {
  const party = 'Luka Cres d.o.o.';
  const unpaid = { kind: 'unpaid, beside a payment of the sum', party, mayStayOpen: true };
  // The months take turns at three traps. Here one payment of 300 is just the sum of two unpaid
  // papers, 100 and 200. In all three, the ids from `pay` are dropped, so that no paper claims
  // these payments.
  if (month % 3 === 0) {
    for (const [index, total] of [100, 200].entries()) {
      desk.paper({ ...unpaid, total, number: `L-${month}-${index}`, date: day(3) }, []);
    }
    desk.pay(party, 300, day(12));
  } else if (month % 3 === 1) {
    desk.paper({ ...unpaid, total: 960, number: `L-${month}-1`, date: day(1) }, []);
    // Two payments of 480 make up the 960 of the paper, as if it had been paid in halves.
    for (const paidOn of [5, 26]) desk.pay(party, 480, day(paidOn));
  } else {
    const bar = { party: 'Bar Riva', type: 'receipt', total: 40 + month, number: `B-${month}-1` } as const;
    desk.paper({ ...unpaid, ...bar, kind: 'a slip paid in cash', date: day(4) }, []);
    // Two card payments, each 4 above the slip, look like the slip with a tip.
    for (const visit of [8, 13]) desk.pay(bar.party, 44 + month, day(visit), { walletKind: 'card' });
  }
}

/** Monthly, and paid on the day on which it is due. */
function paidWhenDue(desk: Desk, month: number, day: (of: number) => string): void {
  const party = 'Telekom More d.d.';
  const invoice = { kind: 'monthly, paid when due', party, total: 89.9, number: `TM-${month}`, date: day(2) };
  // Thirty days lead out of the month. The invoice of 2 February 2025 is paid on 4 March, when
  // that of 2 March, with the same sum, is out already. The payment is still listed with the month
  // of its invoice.
  desk.paper({ ...invoice, mayStayOpen: true }, [desk.pay(party, invoice.total, addDays(day(2), 30))]);
}

function apartByAmount(desk: Desk, month: number, day: (of: number) => string): void {
  const dollars = 'Lauderdale Rigging Inc';
  // In month 0, 540 dollars become 540 × 0.92 + 4 = 500.80, so neither the sum nor a plain rate
  // leads from the paper to the payment.
  const paid = [desk.pay(dollars, (540 + month) * 0.92 + 4, day(12))];
  const abroad = { kind: 'dollars paid in euros', party: dollars, currency: 'USD', number: `LR-${month}-5` };
  desk.paper({ ...abroad, total: 540 + month, date: day(9), mayStayOpen: true }, paid);

  const restaurant = 'Konoba Nautilus';
  // The card is charged 8 more than the slip says: 92 for 84 in month 0.
  const card = [desk.pay(restaurant, 92 + month, day(15), { walletKind: 'card' })];
  const slip = { kind: 'a tip', party: restaurant, type: 'receipt', number: `N${month}-301` } as const;
  desk.paper({ ...slip, total: 84 + month, date: day(14), mayStayOpen: true }, card);
}

function inAdvance(desk: Desk, month: number, day: (of: number) => string): void {
  const sailmaker = 'Jedra Zadar d.o.o.';
  const paid = [desk.pay(sailmaker, 900 + month, day(7))];
  const order = { party: sailmaker, total: 900 + month };
  desk.paper(
    { ...order, kind: 'proforma', type: 'proforma', number: `P-${month}-41`, date: day(5), mayStayOpen: true },
    paid,
  );
  // Dated the 15th, eight days after the payment that it shares with the proforma. Unlike the
  // proforma, it may not stay open.
  desk.paper({ ...order, kind: 'invoice after a proforma', number: `J-${month}-42`, date: day(15) }, paid);

  // The minus makes it money that comes in, while the credit note itself states its total without
  // a sign.
  const refund = [desk.pay(sailmaker, -(60 + month), day(23))];
  desk.paper(
    {
      kind: 'credit note',
      party: sailmaker,
      type: 'credit_note',
      total: 60 + month,
      number: `J-${month}-43`,
      date: day(19),
    },
    refund,
  );
}

function slips(desk: Desk, month: number, day: (of: number) => string): void {
  // Slips of the 3rd, 10th, 17th and 24th, each paid two days later. Shop and sum are the same for
  // all, so the days have to tell which payment is whose.
  for (const week of range(4)) {
    const printed = day(3 + week * 7);
    const cafe = {
      kind: 'slips of one sum',
      party: 'Caffe Bar Mol',
      type: 'receipt',
      total: 12,
      number: `${month}${week}-0917`,
    } as const;
    desk.paper({ ...cafe, date: printed }, [
      desk.pay('Caffe Bar Mol', 12, addDays(printed, 2), { walletKind: 'card' }),
    ]);
  }
  // Without a number, the copy can be known by its shop, sum and day alone.
  const pharmacy = {
    kind: 'a slip photographed twice',
    party: 'Ljekarna Krk',
    type: 'receipt',
    total: 45 + month,
    number: null,
  } as const;
  const paid = [desk.pay('Ljekarna Krk', 45 + month, day(17), { walletKind: 'card' })];
  desk.paper({ ...pharmacy, date: day(16) }, paid);
  // Comes after the first photograph and names the same payment, which is not made twice.
  desk.paper({ ...pharmacy, date: day(16), isCopy: true, mayStayOpen: true }, paid);
}

const SHOPS = [
  'Plovput',
  'Nautika Centar',
  'Bura Rope',
  'Istra Fuel',
  'Kvarner Agency',
  'Lošinj Laundry',
  'Vela Print',
  'Galeb Taxi',
];

function ordinary(desk: Desk, month: number, day: (of: number) => string): void {
  for (const [index, shop] of SHOPS.entries()) {
    // Shops are 37 apart and months 3.10, which never meet within eight shops and fourteen months,
    // so no two of these totals are equal.
    const total = 150 + index * 37 + month * 3.1;
    // The delay grows with the shop, from 3 days to 17. The last invoice, of the 16th, is paid in
    // the next month.
    const paid = [desk.pay(shop, total, addDays(day(2 + index * 2), 3 + index * 2))];
    desk.paper(
      {
        kind: 'ordinary',
        party: shop,
        total,
        number: `${shop.slice(0, 2)}-${month}-${index}`,
        date: day(2 + index * 2),
      },
      paid,
    );
  }
}

/**
 * Month 0 is January 2025 and month 13 is February 2026. Every call starts with an empty desk, so
 * the months can be made in any order.
 */
export function papersOf(month: number): Month {
  const first = `${2025 + Math.floor(month / 12)}-${String((month % 12) + 1).padStart(2, '0')}-01`;
  // Counts from 1, and a day beyond the end runs on into the next month.
  const day = (of: number) => addDays(first, of - 1);
  const desk = new Desk(month);
  // The order decides the payments' ids, which are numbered as they come. Moving a function or
  // adding one in between renumbers the payments after it.
  for (const add of [recurring, corrected, inParts, tempting, paidWhenDue, apartByAmount, inAdvance, slips, ordinary])
    add(desk, month, day);
  // The 28th, which every month has. Some payments of the month are later than that.
  return { lastDay: day(28), papers: desk.papers, payments: desk.payments };
}
