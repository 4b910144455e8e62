/**
 * The guard against paying twice, over a year of companies of which it is known what they owe: how many true doubles nobody is asked
 * about, and how many honest payments are questioned. All go through the real guard, on the real database.
 */
import { join } from 'node:path';
import { linkDocument } from '#core/documents/links';
import { paidBefore } from '#core/payments/earlier';
import { sql } from '#core/store/db';
import { setClock, systemClock } from '#shared/clock';
import { range, sumBy } from '#shared/collections';
import { addDays, dayStart, daysBetween, utcDay } from '#shared/days';
import { runCore } from '#testing/core-run';
import { addLocalBank } from '#testing/fixtures/store';
import { Random } from '#testing/simulation/random';
import { draftOf, fileBill, listPayment, owedOf, sendBill, wordsOf } from './frame/bills';
import type { Benchmark } from './frame/measure';
import { type Bill, billsOfYear, comesAgain, invoiceOfPurchase } from './frame/purchases';

const COMPANIES = 20;
const FIRST_DAY = '2026-01-01';

interface Tried {
  isDouble: boolean;
  isAsked: boolean;
}

/** A company, and whoever pays for it. */
class Company {
  readonly tried: Tried[] = [];
  readonly #mcId = addLocalBank();
  readonly #random: Random;
  readonly #due = new Map<string, (() => void)[]>();
  /** With the document of each. */
  readonly #open = new Map<Bill, number | null>();

  constructor(seed: number) {
    this.#random = new Random(seed);
    for (const bill of billsOfYear(this.#random, FIRST_DAY)) this.#on(bill.day, () => this.#receive(bill));
  }

  #on(day: string, act: () => void): void {
    this.#due.set(day, [...(this.#due.get(day) ?? []), act]);
  }

  /** What today brings. */
  live(): void {
    for (const act of this.#due.get(utcDay()) ?? []) act();
  }

  #receive(bill: Bill): void {
    if (bill.till) {
      this.#buy(bill, bill.till);
      return;
    }
    this.#open.set(bill, fileBill(this.#mcId, bill));
    const waits = bill.type === 'payslip' ? 1 : 2 + this.#random.below(25);
    this.#on(addDays(utcDay(), waits), () => this.#settle(bill));
  }

  /** By card. Somebody may then pay the invoice that comes of it. */
  #buy(bill: Bill, till: string): void {
    const merchant = this.#random.of([till, bill.payee]);
    const line = listPayment(this.#mcId, bill.total, 'Purchase', { partnerName: null, merchant, cardLast4: '4411' });
    if (this.#random.oneIn(4)) this.#receiveAgain(invoiceOfPurchase(bill, this.#random));
    else this.#match(fileBill(this.#mcId, bill), line, merchant === bill.payee);
  }

  /** The app matches by itself what a payment names. Of the rest, people leave much as it is. */
  #match(document: number | null | undefined, line: string, isNamed: boolean): void {
    if (document && (isNamed || this.#random.oneIn(2))) linkDocument(document, line);
  }

  #settle(bill: Bill): void {
    const document = this.#open.get(bill);
    if (document === undefined) return;
    if (this.#random.oneIn(6)) {
      this.#payByHand(bill);
      return;
    }
    // Some type it in Banking, though there is a paper.
    const isTyped = this.#random.oneIn(10);
    this.#try(bill, isTyped ? null : document, false);
    const line = sendBill(this.#mcId, bill, isTyped ? null : document);
    if (isTyped) this.#match(document, line, true);
    this.#close(bill);
  }

  /** In the bank's own app, where nobody is asked, and some pay all that waits at once. */
  #payByHand(bill: Bill): void {
    const isAlike = ({ payee, type }: Bill) => payee === bill.payee && type === bill.type;
    const bills = this.#random.oneIn(5) ? [...this.#open.keys()].filter(isAlike) : [bill];
    const words = this.#random.of([bills.map(wordsOf).join(', '), wordsOf(bill), 'thanks']);
    const line = listPayment(this.#mcId, sumBy(bills, owedOf), words, {
      partnerName: bill.payee,
      partnerAccount: bill.account,
    });
    for (const each of bills) {
      this.#match(this.#open.get(each), line, words.includes(wordsOf(each)));
      this.#close(each);
    }
  }

  /** What comes of it a second time is a double from now on. */
  #close(bill: Bill): void {
    this.#open.delete(bill);
    if (bill.type !== 'invoice' || bill.part || !this.#random.oneIn(4)) return;
    const again = comesAgain(bill, this.#random);
    const wait = Math.max(1, daysBetween(utcDay(), again.comes));
    this.#on(addDays(utcDay(), wait), () => this.#receiveAgain(again.bill));
  }

  #receiveAgain(bill: Bill): void {
    const document = fileBill(this.#mcId, bill);
    this.#on(addDays(utcDay(), 1 + this.#random.below(10)), () => {
      if (!this.#try(bill, document, true)) sendBill(this.#mcId, bill, document);
      // Who is asked finds the first paper, and puts this one away.
      else if (document) sql('DELETE FROM parsed_invoices WHERE id = ?').run(document);
    });
  }

  /** Whether anybody is asked who pays it now. */
  #try(bill: Bill, document: number | null, isDouble: boolean): boolean {
    const isAsked = paidBefore({ ...draftOf(bill, document), mcId: this.#mcId }) !== null;
    this.tried.push({ isDouble, isAsked });
    return isAsked;
  }
}

/** Each is alone on its computer, as people are also told of what their other companies have paid. */
async function yearOf(seed: number, folder: string): Promise<readonly Tried[]> {
  const core = await runCore(folder, { jobs: false });
  try {
    const company = new Company(seed);
    for (const nth of range(365)) {
      setClock({ ...systemClock, now: () => dayStart(addDays(FIRST_DAY, nth)) });
      company.live();
    }
    return company.tried;
  } finally {
    setClock(systemClock);
    await core.stop();
  }
}

export const run: Benchmark = async (folder) => {
  const tried: Tried[] = [];
  for (const seed of range(COMPANIES)) tried.push(...(await yearOf(seed, join(folder, `${seed}`))));
  const [doubles, honest] = [true, false].map((isDouble) => tried.filter((each) => each.isDouble === isDouble));
  const share = (of: readonly Tried[] = [], isAsked: boolean) =>
    (100 * of.filter((each) => each.isAsked === isAsked).length) / of.length;
  return [
    { name: `of ${doubles?.length} doubles: unasked`, value: share(doubles, false), unit: '%', target: { atMost: 3 } },
    {
      name: `of ${honest?.length} honest payments: questioned`,
      value: share(honest, true),
      unit: '%',
      target: { atMost: 6 },
    },
  ];
};
