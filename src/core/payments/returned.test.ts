/** Random histories of bills and payments. What the screens say is owed and spent is held against what truly happened. */
import { expect, test } from 'vitest';
import { combineRows } from '#core/bank/portal/combine';
import { atOnce } from '#core/base/steps';
import { yearAsItStands } from '#core/budget/service/report';
import { linkDocument } from '#core/documents/links';
import { openInvoices } from '#core/homes/reads/invoices';
import { returnsAmong } from '#core/ledger/returned';
import { upsertTransactions } from '#core/ledger/transactions';
import { addBankConnection } from '#core/store/companies/connections';
import { sql } from '#core/store/db';
import type { BankTransaction } from '#shared/bank-records';
import { netParts, settledBySpending } from '#shared/budget/report/counting';
import { range, sum, sumBy } from '#shared/collections';
import { addDays } from '#shared/days';
import { round2 } from '#shared/money';
import { bankTransaction } from '#testing/fixtures/bank-records';
import { logForAurelia, startWithBudget } from '#testing/fixtures/budget';
import { addDocument } from '#testing/fixtures/documents';
import { FUEL_PAYMENT } from '#testing/fixtures/payments';
import { Random } from '#testing/simulation/random';
import { moneyBackReader } from './bills/money-back';
import { paidBefore } from './earlier';
import { markExecuted, recordIntent } from './intents';
import { settleFromLedger } from './settle';
import { restsOf } from './to-pay/facts/rests';

/**
 * How many histories to play, and the seed of the first. Bill ids carry the seed, so if b17-0 is
 * told wrongly, FIRST=17 with N=1 plays that history alone.
 */
const HISTORIES = Number(process.env.N ?? 20);
const FIRST = Number(process.env.FIRST ?? 1);
const REPAIRS = 'Maintenance & repairs';
/**
 * 1000 stands twice to make bills of equal sums frequent, where one payment is easily taken for
 * another.
 */
const SUMS = [1000, 1000, 640, 250.5];

/**
 * What a supplier refunds is no payment that came back, and is not owed again. Where the bank calls one payment returned, and a
 * supplier refunds another of the same sum, nobody can tell which is which.
 */
const WAYS = [
  ['refused', 'returned without a line', 'returned', 'by its reference'],
  ['refunded', 'refunded to the other bank', 'by its reference', 'by its reference, less a fee'],
] as const;
type Way = (typeof WAYS)[number][number];

interface Bill {
  id: string;
  document: number;
  issued: string;
  total: number;
  /**
   * The truth, not what the app says: it starts at the total, and `#pay` lowers it by money that
   * the supplier got for the bill.
   */
  owed: number;
  /** Null for an invoice that is only in Records. */
  state: 'approved' | 'paid' | null;
}

/**
 * One supplier with its bills and all that happens to them. The constructor plays everything at
 * once against the banks' ledgers; afterwards `bills`, `paid` and `story` are only read. Name and
 * account derive from the seed, so histories can share the banks without mixing.
 */
class History {
  readonly bills: Bill[];
  readonly party: { partnerName: string; partnerAccount: string };
  /** To be read when it is told wrongly. */
  readonly story: string[] = [];
  /**
   * What was spent in the end: payments that stayed, and fees kept from those that came back. A
   * payment later refunded adds nothing.
   */
  paid = 0;
  readonly #random: Random;
  readonly #ways: readonly Way[];
  /**
   * The latest state of each portal line by its id, as the portal hands over the whole list at
   * each reading.
   */
  readonly #ofPortal = new Map<string, BankTransaction>();
  /**
   * Returns put off until all payments have been made.
   */
  readonly #later: (() => void)[] = [];
  #day: string;
  #count = 0;

  constructor(
    readonly seed: number,
    readonly banks: { portal: number; wise: number },
  ) {
    const random = new Random(seed);
    this.#random = random;
    // One group for the whole history, so that a payment the bank calls returned and a supplier's
    // refund do not meet in it.
    this.#ways = random.of(WAYS);
    // Seed 7 gives check digits 17 and the ending 0000007. The remainder keeps the check digits at
    // two places, from 10 to 99.
    const account = `MT${10 + (seed % 90)}VALL2201300000004001${String(seed).padStart(7, '0')}`;
    this.party = { partnerName: `Supplier ${seed}`, partnerAccount: account };
    this.#day = addDays('2026-03-01', random.below(20));
    // Decided for the whole history: either all its papers are bills of the service, or all are
    // invoices in Records alone.
    const isBill = !random.oneIn(4);
    this.bills = range(random.of([1, 1, 2, 3])).map((index): Bill => {
      const [id, total] = [`b${seed}-${index}`, random.of(SUMS)];
      // 26, 27 and 28 February for up to three bills, all before the first payment in March.
      const issued = addDays('2026-02-26', index);
      const names = { vendor_name: this.party.partnerName, invoice_number: id, due_date: '2026-06-20' };
      // `external_ref` ties the document to the service's bill of the same id. For a mere invoice
      // this is false and spreads to nothing.
      const filed = isBill && { source: 'bill' as const, external_ref: id };
      const document = addDocument(banks.portal, { ...names, issue_date: issued, total, ...filed });
      return { id, document, issued, total, owed: total, state: isBill ? 'approved' : null };
    });
    this.#live();
  }

  /**
   * Pays the bills together or one by one, then lets the delayed returns happen, has both ledgers
   * settled, and last decides what state the service shows. The bills must exist by then, so the
   * constructor calls it at its end.
   */
  #live(): void {
    const { bills } = this;
    const [first] = bills;
    if (first && bills.length > 1 && this.#random.oneIn(2)) {
      if (this.#random.oneIn(3)) this.#pay([first], round2(first.total * 0.4), false);
      // Summed after the part payment. For bills of 1000 and 640 with 400 paid before, 1240 is
      // left.
      const owed = sumBy(bills, (bill) => bill.owed);
      // Too little for a discount.
      this.#pay(bills, round2(this.#random.oneIn(3) ? owed - 200 : owed));
    } else {
      // A bill passed over here stays owed in full.
      for (const bill of bills.filter(() => !this.#random.oneIn(6))) {
        // In two parts, 250.5 is paid as 150.3 and 100.2, and each part may come back on its own.
        const parts = this.#random.oneIn(4) ? [round2(bill.total * 0.6), round2(bill.total * 0.4)] : [bill.total];
        for (const part of parts) this.#pay([bill], part);
      }
    }
    for (const happen of this.#later) happen();
    // Only now are all payments and returns in the ledgers, whatever the order in which they came.
    for (const bank of Object.values(this.banks)) settleFromLedger(bank);
    // The service calls a bill paid once it was, whatever became of the money.
    for (const bill of bills) {
      // A line about money coming back names no bill, so it can be laid to a bill only where the
      // history has just one.
      const wasPaid =
        this.story.some((line) => line.includes(bill.id)) && this.story.some((line) => line.includes('back'));
      if (bill.state && (bill.owed === 0 || (wasPaid && bills.length === 1)) && this.#random.oneIn(2))
        bill.state = 'paid';
    }
  }

  /**
   * Moves the history's day on by at least one, so each line is dated after the one before.
   */
  #pass(days: number): string {
    this.#day = addDays(this.#day, 1 + this.#random.below(days));
    return this.#day;
  }

  /** A portal is read anew as a whole, and a line may be gone for a while. */
  #read(bank: 'portal' | 'wise', ...lines: BankTransaction[]): void {
    // Same id, same entry: a payment that is later refused or returned replaces its earlier row
    // instead of standing beside it.
    for (const line of bank === 'portal' ? lines : []) this.#ofPortal.set(String(line.id), line);
    const listed = bank === 'portal' ? combineRows([...this.#ofPortal.values()], null) : lines;
    for (const { id } of listed) {
      // The upsert below puts the line back, and the documents linked to it must still count.
      if (this.#random.oneIn(5)) sql('DELETE FROM bank_transactions WHERE transfer_id = ?').run(String(id));
    }
    upsertTransactions(this.banks[bank], listed);
    // Touches only lines that have no category yet. What goes out gets the category that the bills
    // carry in the budget, so both land in the same place there.
    sql("UPDATE bank_transactions SET category = iif(direction = 'in', 'Refunds', ?) WHERE category ISNULL").run(
      REPAIRS,
    );
  }

  /** With one transfer, which may come back: at once, and then be made anew, or only after the next ones. */
  #pay(bills: readonly Bill[], amount: number, mayReturn = true): void {
    // Writes one transfer to a bank, links its papers and perhaps gives the money back. Only money
    // that stayed, or was refunded by the supplier, lowers what is owed.
    const random = this.#random;
    const bank = random.of(['portal', 'wise'] as const);
    const transfer = `${this.seed}t${++this.#count}`;
    // Wise names the transfer within the ids of its rows.
    const [id, bankReference] =
      bank === 'wise' ? [`1:TRANSFER-${transfer}`, `TRANSFER-${transfer}`] : [transfer, `R-${transfer}`];
    const ids = { ...this.party, id, bankReference, state: 'COMPLETED' };
    const line = bankTransaction({ ...ids, amount: -amount, date: this.#pass(4) });
    const [bill, ...others] = bills;
    // Only a transfer for a single bill can have been sent by the app. One for several is made by
    // hand.
    const isByApp = bill && others.length === 0 && random.oneIn(2);
    // The app knows of its payment before the bank lists it, so the intent is recorded before the
    // line is read.
    if (isByApp) this.#send(bill, bank, transfer, amount, this.#day);
    this.#read(bank, line);
    const papers = bills.map(({ document }) => document);
    // A transfer that covers all the bills also gets a delivery note of the same sum, say 1640
    // beside bills of 1000 and 640. It is no debt and must not use up the payment.
    if (papers.length > 1 && amount === round2(sumBy(bills, ({ owed }) => owed))) {
      const note = { document_type: 'delivery_note', invoice_number: '0', total: amount };
      papers.push(addDocument(this.banks.portal, note));
    }
    for (const paper of papers) linkDocument(paper, id, { txnMc: this.banks[bank], isSentFor: isByApp });
    const what = `${amount} for ${bills.map((each) => each.id).join(' + ')} ${isByApp ? 'by the app' : 'by hand'} at ${bank}`;
    this.story.push(`${this.#day} paid ${what}`);
    const way = mayReturn && random.oneIn(2) ? random.of(this.#ways) : null;
    const isRefunded = way?.startsWith('refunded');
    if (way) {
      const giveBack = () => this.#giveBack(bank, line, way);
      if (random.oneIn(2)) this.#later.push(giveBack);
      else {
        giveBack();
        // Made anew with `mayReturn` false, so a repeat cannot come back and the recursion ends
        // there.
        if (!isRefunded && random.oneIn(2)) this.#pay(bills, amount, false);
      }
      // The money is back, so the bills stay owed as they were. A repeat has already counted
      // itself in its own call.
      if (!isRefunded) return;
    }
    // A refund cancels the spending, but the bill was paid and is not owed again, so the loop
    // below still runs.
    this.paid += isRefunded ? 0 : amount;
    let left = amount;
    for (const each of bills) {
      // Fills the bills in order: 1440 on 1000 and 640 pays the first in full and 440 of the
      // second, leaving 200 owed.
      const part = Math.min(left, each.owed);
      each.owed = round2(each.owed - part);
      left -= part;
    }
  }

  #send({ id, document, state }: Bill, bank: 'portal' | 'wise', transfer: string, amount: number, day: string): void {
    const { partnerName: beneficiaryName, partnerAccount: beneficiaryIban } = this.party;
    const draft = {
      ...FUEL_PAYMENT,
      amount,
      beneficiaryName,
      beneficiaryIban,
      reference: id,
      sourceInvoiceId: document,
    };
    // Half of the payments for a bill do not name it, so that they have to be recognised by their
    // document and reference.
    const billId = state && this.#random.oneIn(2) ? id : null;
    const payment = recordIntent(this.banks[bank], { ...draft, billId }, transfer);
    // Sets the payment on the day of the history, in the morning of the transfer, so that its age
    // fits the bank line.
    sql('UPDATE outgoing_payments SET created_at = ? WHERE id = ?').run(`${day} 08:00:00`, payment.id);
    markExecuted(payment.id, transfer);
  }

  #giveBack(bank: 'portal' | 'wise', line: BankTransaction, way: Way): void {
    const fee = way === 'by its reference, less a fee' ? 10 : 0;
    // `line.amount` is negative: of −1000, with a fee of 10, 990 comes back.
    const amount = -line.amount - fee;
    const date = this.#pass(5);
    // The arrival is a line of its own with the payee's name and account but no reference. `named`
    // is the same line with the payment's reference.
    const back = { ...line, id: `${line.id}-back`, direction: 'in' as const, amount, date, bankReference: null };
    const named = { ...back, bankReference: line.bankReference };
    this.story.push(`${date} ${-line.amount} of ${line.date} is back: ${way}`);
    // Wise and Revolut leave such a payment in their lists, without money.
    const nothing = bank === 'wise' && { direction: 'neutral' as const, amount: 0 };
    // Keeps the id, so it overwrites the payment, and there is no arrival to pair it with.
    if (way === 'refused') this.#read(bank, { ...line, state: 'REJECTED', ...nothing });
    else if (way === 'returned without a line') this.#read(bank, { ...line, state: 'RETURNED', ...nothing });
    else if (way.startsWith('by')) this.#read(bank, named);
    // The portal may give what came back a reference of its own.
    else if (way === 'returned') this.#read(bank, { ...line, state: 'RETURNED' }, bank === 'portal' ? back : named);
    else this.#read(way === 'refunded to the other bank' && bank === 'portal' ? 'wise' : bank, back);
    // What the bank kept is spent although the bill is still owed: paying 1000 and getting 990
    // back counts as 10.
    this.paid += fee;
  }
}

// Each row gives the expectation, then what differs in the payment, then what differs in the
// arrival. The first row is the bare case: the same party and sum alone do not make a return.
test.each<[what: string, isReturn: boolean, payment: Partial<BankTransaction> & { category?: string }, back?: object]>([
  ['a deposit, or a charter that a broker passes on', false, {}],
  ['what names the invoice as the payment did', false, { bankReference: 'RB-17', reference: 'RB-17' }],
  ['what comes after a payment that was never made', false, { state: 'REJECTED' }],
  ['what has the bank’s own reference', true, { bankReference: 'R-1' }, { partnerName: 'Clearing' }],
  ['what the bank calls returned', true, { state: 'RETURNED' }],
  [
    'what it returned under the payee’s name as banks write it',
    true,
    { state: 'RETURNED', partnerName: 'Cantiere Rossi S.r.l.' },
    { partnerName: 'CANTIERE ROSSI SRL' },
  ],
  ['somebody’s pay', true, { category: 'Payroll & crew' }, { partnerName: 'HORVAT LAV' }],
  ['what comes in dollars after pay in euros', false, { category: 'Payroll & crew' }, { currency: 'USD' }],
  [
    'pay in krónur, less a bank’s fee',
    true,
    { category: 'Payroll & crew', amount: -99_000, currency: 'ISK' },
    { amount: 96_500 },
  ],
  ['what says so itself', true, {}, { narrative: 'RETURNED PAYMENT RB-17 ACCOUNT CLOSED' }],
  ['what a supplier refunds in words of their own', false, {}, { narrative: 'Refund of returned goods' }],
])('of the sum that was paid, %s is a returned payment: %s', (_, isReturn, payment, back) => {
  const line = { ...bankTransaction({ partnerName: 'Lav Horvat', amount: -1000, date: '2026-06-01' }), ...payment };
  // Starts from the payment, so what a row changes there, such as the currency or a reference,
  // holds for the arrival too unless `back` says otherwise. In the krónur row, 99,000 goes out and
  // 96,500 comes in, and the missing 2,500 still makes it a return.
  const arrival = { ...line, state: 'COMPLETED', direction: 'in' as const, amount: 1000, date: '2026-06-09', ...back };
  expect(returnsAmong([line, arrival]).has(line)).toBe(isReturn);
});

test('whatever tells what is owed and spent knows which payments came back', async () => {
  const plan = { status: 'approved', version: 1, approved_version: 1 } as const;
  const core = await startWithBudget({ P09: { annual_minor: 100_000_000 } }, plan);
  const { mcId } = core;
  const banks = { portal: mcId, wise: addBankConnection(mcId, 'wise').id };
  // Played before the service hears of any bill, as `#live` also decides the state in which each
  // bill is logged below.
  const histories = range(HISTORIES).map((index) => new History(FIRST + index, banks));
  // Invoices that are only in Records have no state and are left out, so the service does not
  // learn of them.
  const billed = histories.flatMap(({ bills, party }) =>
    bills.flatMap(({ id, issued, state, total }) => {
      // In hundredths and as text: a total of 250.5 becomes "25050".
      const money = { amount: String(total * 100), currency: 'EUR', issue_date: issued };
      return state ? [{ bill: id, state, money, payee: { name: party.partnerName } }] : [];
    }),
  );
  for (const { bill, money, ...state } of billed) {
    const more = { money: { ...money, invoice_number: bill }, budget: { category: REPAIRS } };
    logForAurelia(core.sandbox, 'bill', `qz:bill:${bill}`, { ...state, ...more });
  }
  // Brings the logged bills into the core, where the payments already stand.
  await core.sync();

  // Collects the app's own answers for each history: what is to pay, what the guard against paying
  // twice leaves, and what the budget counts as spent and as committed.
  async function told() {
    const { placements = [] } = (await yearAsItStands(mcId, 2026)) ?? {};
    const settled = settledBySpending(placements);
    // Each history has a supplier of its own, so the name is enough to find its placements.
    const bySupplier = Map.groupBy(placements, ({ m }) => m.counterparty);
    const rests = restsOf(
      mcId,
      billed.map(({ money, ...bill }) => ({
        ...{ ...bill, approvals: [] },
        money: { ...money, amount: Number(money.amount) },
      })) as never,
    );
    const moneyBackOf = moneyBackReader(mcId);
    // The limit is far above the number of invoices made here by default, so the list is not cut
    // short.
    const invoices = atOnce(openInvoices([mcId], { from: '2026-01-01', atMost: 10_000 }));
    return histories.map(({ bills, party }) => {
      // Placements of kind "bill" are what is still committed, the others what was spent.
      // `netParts` gets the settled set of all placements, so a bill already covered by spending
      // is not counted twice.
      const inBudget = (isOwed: boolean) => {
        const placed = (bySupplier.get(party.partnerName) ?? []).filter(({ m }) => (m.kind === 'bill') === isOwed);
        return round2(sumBy(placed, (placement) => sumBy(netParts(placement, settled), (part) => part.amount)) / 100);
      };
      const toPay = ({ id: bill, document, state, total }: Bill) => {
        // An invoice missing from the open ones counts as paid.
        if (!state) return invoices.find(({ id }) => id === document)?.total ?? 0;
        // A bill that the service calls paid is owed again only if the ledger shows its money came
        // back. Without an entry in `rests`, the whole total is open.
        const isOwed = state !== 'paid' || moneyBackOf({ bill, state }) !== null;
        return isOwed ? (rests.get(bill) ?? total * 100) / 100 : 0;
      };
      // Asks as if the person were about to pay the bill in full again. No verdict means nothing
      // was paid, so all of it is left; a verdict with a rest gives that rest. Any other verdict
      // becomes NaN, which matches no true sum.
      const guard = ({ id, document, state, total: amount }: Bill) => {
        const owed = { ...FUEL_PAYMENT, beneficiaryIban: party.partnerAccount, amount, reference: id };
        const verdict = paidBefore({ ...owed, mcId, sourceInvoiceId: document, billId: state && id });
        return verdict === null ? amount : 'rest' in verdict ? verdict.rest : Number.NaN;
      };
      return {
        ...{ toPay: round2(sumBy(bills, toPay)), guard: round2(sumBy(bills, guard)), spent: inBudget(false) },
        committed: bills[0]?.state ? inBudget(true) : null,
      };
    });
  }

  // Keys in the same order as in `told`, because the two are compared as JSON text.
  const truth = histories.map(({ bills, paid }) => {
    const owed = round2(sum(bills.map((bill) => bill.owed)));
    return { toPay: owed, guard: owed, spent: round2(paid), committed: bills[0]?.state ? owed : null };
  });
  // The second round shows that the answers come from what is stored and not from something kept
  // in memory.
  for (const when of ['at once', 'after a restart']) {
    if (when !== 'at once') await core.restart();
    const seen = await told();
    const wrong = histories.flatMap(({ bills, story }, index) => {
      const [is, was] = [seen[index], truth[index]].map((each) => JSON.stringify(each));
      const of = bills.map(({ id, total, state }) => `${id}: ${total}, ${state}`).join('; ');
      return is === was ? [] : [`${when}: ${of}\n  ${story.join('\n  ')}\n  told ${is}\n  true ${was}`];
    });
    // Comparing the joined text instead of a count prints the story of every wrong history at
    // once.
    expect(wrong.join('\n'), `${wrong.length} wrong`).toBe('');
  }
}, 600_000);
