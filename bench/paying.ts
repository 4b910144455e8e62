/**
 * The guard against paying twice, over a year of companies of which it is known what they owe: how many true doubles nobody is asked
 * about, and how many honest payments are questioned. All go through the real guard, on the real database.
 */
import { join } from 'node:path';
import { linkDocument } from '#core/documents/links';
import { paidBefore } from '#core/payments/earlier';
import { recordIntent } from '#core/payments/intents';
import { sql } from '#core/store/db';
import type { BankTransaction } from '#shared/bank-records';
import { setClock, systemClock } from '#shared/clock';
import { range, sumBy } from '#shared/collections';
import { addDays, dayStart, daysBetween, utcDay } from '#shared/days';
import { runCore } from '#testing/core-run';
import { addDocument, addPayment } from '#testing/fixtures/documents';
import { FUEL_PAYMENT } from '#testing/fixtures/payments';
import { addLocalBank } from '#testing/fixtures/store';
import { Random } from '#testing/simulation/random';
import type { Benchmark } from './frame/measure';
import { type Bill, billsOfYear, comesAgain, invoiceOfPurchase } from './frame/purchases';

const COMPANIES = 20;
const FIRST_DAY = '2026-01-01';

interface Tried {
  isDouble: boolean;
  isAsked: boolean;
}

const wordsOf = ({ words, number, payee }: Bill) => words ?? number ?? payee;
const owedOf = ({ total, part = total }: Bill) => part;

/** A company, and whoever pays for it. */
class Company {
  readonly tried: Tried[] = [];
  readonly #mcId = addLocalBank();
  readonly #random: Random;
  readonly #due = new Map<string, (() => void)[]>();
  /** With the document of each. */
  readonly #open = new Map<Bill, number | null>();
  #payments = 0;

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

  #file({ payee, vendor = payee, number, total, day, type, isTyped }: Bill): number | null {
    const columns = { vendor_name: vendor, invoice_number: number, total, issue_date: day, document_type: type };
    return isTyped ? null : addDocument(this.#mcId, columns);
  }

  #receive(bill: Bill): void {
    if (bill.till) {
      this.#buy(bill, bill.till);
      return;
    }
    this.#open.set(bill, this.#file(bill));
    const waits = bill.type === 'payslip' ? 1 : 2 + this.#random.below(25);
    this.#on(addDays(utcDay(), waits), () => this.#settle(bill));
  }

  /** The bank lists it. */
  #list(amount: number, words: string, party: Partial<BankTransaction>): string {
    const key = `${this.#mcId}-${this.#payments++}`;
    return addPayment(this.#mcId, key, amount, { date: utcDay(), narrative: words, ...party });
  }

  /** By card. Somebody may then pay the invoice that comes of it. */
  #buy(bill: Bill, till: string): void {
    const merchant = this.#random.of([till, bill.payee]);
    const line = this.#list(bill.total, 'Purchase', { partnerName: null, merchant, cardLast4: '4411' });
    if (this.#random.oneIn(4)) this.#receiveAgain(invoiceOfPurchase(bill, this.#random));
    else this.#match(this.#file(bill), line, merchant === bill.payee);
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
    const line = this.#send(bill, isTyped ? null : document);
    if (isTyped) this.#match(document, line, true);
    this.#close(bill);
  }

  /** In the bank's own app, where nobody is asked, and some pay all that waits at once. */
  #payByHand(bill: Bill): void {
    const isAlike = ({ payee, type }: Bill) => payee === bill.payee && type === bill.type;
    const bills = this.#random.oneIn(5) ? [...this.#open.keys()].filter(isAlike) : [bill];
    const words = this.#random.of([bills.map(wordsOf).join(', '), wordsOf(bill), 'thanks']);
    const line = this.#list(sumBy(bills, owedOf), words, { partnerName: bill.payee, partnerAccount: bill.account });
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
    const document = this.#file(bill);
    this.#on(addDays(utcDay(), 1 + this.#random.below(10)), () => {
      if (!this.#try(bill, document, true)) this.#send(bill, document);
      // Who is asked finds the first paper, and puts this one away.
      else if (document) sql('DELETE FROM parsed_invoices WHERE id = ?').run(document);
    });
  }

  #draftOf(bill: Bill, sourceInvoiceId: number | null) {
    const payee = { beneficiaryName: bill.payee, beneficiaryIban: bill.account };
    return { ...FUEL_PAYMENT, ...payee, amount: owedOf(bill), reference: wordsOf(bill), sourceInvoiceId };
  }

  /** Whether anybody is asked who pays it now. */
  #try(bill: Bill, document: number | null, isDouble: boolean): boolean {
    const isAsked = paidBefore({ ...this.#draftOf(bill, document), mcId: this.#mcId }) !== null;
    this.tried.push({ isDouble, isAsked });
    return isAsked;
  }

  #send(bill: Bill, document: number | null): string {
    const line = this.#list(owedOf(bill), wordsOf(bill), { partnerName: bill.payee, partnerAccount: bill.account });
    const { id } = recordIntent(this.#mcId, this.#draftOf(bill, document), line);
    sql("UPDATE outgoing_payments SET status = 'executed', bank_transfer_id = ? WHERE id = ?").run(line, id);
    if (document) linkDocument(document, line);
    return line;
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
