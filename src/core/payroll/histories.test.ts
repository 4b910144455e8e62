/** Random months of pay, however they were paid. What the screens say of them is held against what truly happened. */
import { expect, test } from 'vitest';
import { combineRows } from '#core/bank/portal/combine';
import { structuralCategory } from '#core/ledger/categorize/rules';
import { upsertTransactions } from '#core/ledger/transactions';
import { paidBefore } from '#core/payments/earlier';
import { sql } from '#core/store/db';
import { keep as keepRates } from '#core/store/exchange-rates';
import type { BankTransaction } from '#shared/bank-records';
import { range, sumBy } from '#shared/collections';
import { addDays, addMonths, endOfMonth, monthOf, pad2 } from '#shared/days';
import { bankTransaction } from '#testing/fixtures/bank-records';
import { logPlan, startWithBudget } from '#testing/fixtures/budget';
import { insertRow } from '#testing/fixtures/store';
import { Random } from '#testing/simulation/random';

/**
 * The seeds run from FIRST on, N of them. A failure names its seed, so FIRST=137 with N=1 runs
 * that one history again.
 */
const FIRST = Number(process.env.FIRST ?? 0);
const HISTORIES = Number(process.env.N ?? 25);
const YEARS = [2025, 2026];
const LINES = { P01: { annual_minor: 10_000_000 } };
/**
 * Dollars for one euro. The same number makes the bank's lines and the rate table, so that a
 * salary paid in dollars can be held against its euros.
 */
const DOLLARS = 1.13;
/**
 * Marks a sent advance on its bank line. #payAlone looks for this narrative, so that a person does
 * not take such a line for a salary by mistake.
 */
const ON_ACCOUNT = 'On account';
const EXPENSES = 12_345;
/**
 * A crew is cut from the front of this list, so the one without an account is there from three
 * people on. Without an account, a payment can be known only by its name, sum, date or narrative.
 */
const CREW = [
  ['Ana Horvat', 'HR1210010051863000160'],
  ['Bo Larsen', 'DE89370400440532013000'],
  ['Cy Marín', null],
  ['Di Rossi', 'FR1420041010050500013M02606'],
] as const;
/**
 * Emptied before each history, since all of them share one database and one company. A table that
 * a history writes to and that is missing here would carry rows over into the next seed.
 */
const TABLES = [
  ...['payslips', 'settlements', 'runs', 'contracts', 'providers', 'pay_items'].map((name) => `payroll_${name}`),
  ...['document_links', 'document_decisions', 'parsed_invoices', 'bank_transactions', 'outgoing_payments'],
];

interface Person {
  name: string;
  iban: string | null;
}

/**
 * The truth about one paper that is owed, against which the screens are held. Sums are in euro
 * cents, while bank lines, documents and payments carry euros, hence the divisions by 100. With an
 * agency it stands for the month's settlement, and the payslips under it are not kept.
 */
interface Salary extends Person {
  table: 'payroll_payslips' | 'payroll_settlements';
  id: number;
  period: string;
  ref: string;
  documentId: number;
  cents: number;
  /** What has left the bank for it, and stayed away. */
  sent: number;
  /** Of that, what the app has sent, or a person or the paper's number ties to it. */
  known: number;
  /** What was spent on the crew besides. */
  besides: number;
  /** How it was paid, to be read when it is told wrongly. */
  way: string;
}

/** Something that a device hears of, and what it can only hear after that. */
interface News {
  what: string;
  arrive(): void;
  /**
   * Joins the others only once this one has arrived. So the steps of one chain keep their order,
   * while separate chains mix freely.
   */
  next?: News;
}

/**
 * Makes up a whole history from its seed. The constructor writes contracts, runs, payslips and
 * their papers straight to the database, and decides how each salary is paid. Bank lines, ties and
 * payments from the app are only queued as news, which hear() then delivers in a random order. The
 * salaries are complete before the first news arrives, and hearing does not change them.
 */
class History {
  readonly salaries: Salary[] = [];
  /** Whether somebody was paid in a sum, and at a time, in which an advance that they had in cash may have been sent. */
  isUnclear = false;
  readonly #news: News[] = [];
  readonly #lines: BankTransaction[] = [];
  /**
   * Advances given in cash, as name, month and cents. Half of 300000 as an advance leaves a
   * payslip of 150000, so a transfer of 150000 in that month could be either of the two.
   */
  readonly #inCash = new Set<string>();

  constructor(
    readonly random: Random,
    readonly mcId: number,
  ) {
    // The first month lies between October 2025 and March 2026 and at most four are paid, so a
    // history ends by June 2026 and may cross the turn of the year.
    const first = addMonths('2025-10-01', random.below(6));
    const isEqual = random.oneIn(2);
    const crew = CREW.slice(0, 1 + random.below(CREW.length)).map(([name, iban], index) => {
      const id = this.#insert('payroll_contracts', { employee_name: name, employee_iban: iban });
      // Somebody is on the payroll for the first so many months and then leaves. With equal pay,
      // two people's transfers cannot be told apart by their sum; otherwise it rises by 40000 from
      // one to the next.
      return { id, name, iban, cents: isEqual ? 300_000 : 220_000 + 40_000 * index, months: 1 + random.below(8) };
    });
    const agency = random.oneIn(5) ? { name: 'Crew Pay Ltd', iban: 'GB33BUKB20201555555555' } : null;
    const provider = agency && this.#insert('payroll_providers', { vault_uid: 'agency', ...agency });
    for (const index of range(1 + random.below(4))) {
      const period = monthOf(addMonths(first, index));
      const run_id = this.#insert('payroll_runs', { period, status: 'approved' });
      const hands = crew.filter(({ months }) => index < months);
      const settlement_id =
        provider &&
        this.#insert('payroll_settlements', {
          run_id,
          period,
          provider_id: provider,
          currency: 'EUR',
          status: 'issued',
        });
      const slips = hands.map(({ id, name, iban, cents }) => {
        // Half or a quarter of the pay, and the payslip is lower by as much: of 220000, a quarter
        // is 55000, which leaves 165000 to pay.
        const advance = !agency && random.oneIn(4) ? cents / (random.oneIn(2) ? 2 : 4) : 0;
        const slip = {
          run_id,
          contract_id: id,
          period,
          settlement_id,
          net_cents: cents - advance,
          currency: 'EUR',
          status: 'issued',
        };
        const payslip = this.#insert('payroll_payslips', slip);
        const salary = this.#issue('payroll_payslips', payslip, period, cents - advance, { name, iban });
        if (advance) this.#advance(salary, id, advance);
        // This is the full pay, without this month's advance taken off. It is made only in the
        // first month, as later ones have the month before in the history itself.
        if (index === 0 && !agency && random.oneIn(4)) this.#payMonthBefore(salary, cents);
        return salary;
      });
      if (agency && settlement_id) {
        // The agency's own 15000 come on top: two payslips of 300000 make a settlement of 615000.
        // In a month in which nobody is left, the 15000 alone are owed.
        const cents = sumBy(slips, (slip) => slip.cents) + 15_000;
        sql('UPDATE payroll_settlements SET total_cents = ? WHERE id = ?').run(cents, settlement_id);
        this.salaries.push(this.#issue('payroll_settlements', settlement_id, period, cents, agency));
      } else this.salaries.push(...slips);
    }
    // Needs every month's salaries to be there: one transfer may also pay a later month, and the
    // first month is treated differently.
    this.#pay();
    // Comes after the paying, because it reads how each was paid. Only ways that begin with
    // "person" or "pass" are meant, so "swapped by a pass" is left out.
    for (const salary of this.salaries)
      if (/^(person|pass)/.test(salary.way) && random.oneIn(10)) this.#issueAnew(salary);
    // The lines are combined as one list, so this waits until every payment has added its own.
    // Each resulting line is then heard of separately.
    for (const line of combineRows(this.#lines, null)) {
      const { id, date, amount, currency, partnerName, state } = line;
      const arrive = () => {
        upsertTransactions(mcId, [line]);
        const category = structuralCategory(line) ?? 'Payroll & crew';
        sql("UPDATE bank_transactions SET category = ?, category_source = 'cache' WHERE transfer_id = ?").run(
          category,
          id,
        );
      };
      this.#news.push({ what: `${date} ${amount} ${currency} ${partnerName} ${id} ${state}`, arrive });
    }
  }

  #insert(table: string, row: Record<string, string | number | null>): number {
    return insertRow(table, { managed_client_id: this.mcId, ...row });
  }

  #issue(table: Salary['table'], id: number, period: string, cents: number, payee: Person): Salary {
    // The period loses its dash: payslip 7 of November 2025 for company 1 becomes QZY-1-202511-7.
    // Issuing the same row anew gives the same number again, on another paper.
    const ref = `QZ${table === 'payroll_payslips' ? 'Y' : 'S'}-${this.mcId}-${period.replace('-', '')}-${id}`;
    const documentId = this.#insert('parsed_invoices', {
      ...{
        invoice_number: ref,
        vendor_name: payee.name,
        total: cents / 100,
        currency: 'EUR',
        document_type: 'payslip',
      },
      ...{ source: 'payslip', issue_date: endOfMonth(period), parsed_json: JSON.stringify({ vendor: payee }) },
      ...{ file_path: '', file_name: `${ref}.pdf` },
    });
    // The row points to its latest paper. When it is issued anew this moves on, while ties to the
    // earlier paper stay where they are.
    sql(`UPDATE ${table} SET ref = ?, document_id = ? WHERE id = ?`).run(ref, documentId, id);
    return { ...payee, table, id, period, ref, documentId, cents, sent: 0, known: 0, besides: 0, way: '' };
  }

  /** Taken off the payslip, and given in cash or sent. Some tie the payslip to it. */
  #advance(salary: Salary, contract_id: number, cents: number): void {
    const { name, iban, period } = salary;
    const item = { contract_id, period, kind: 'advance', label: 'Advance', amount: cents / 100 };
    this.#insert('payroll_pay_items', item);
    if (this.random.oneIn(3)) {
      this.#inCash.add(`${name} ${period} ${cents}`);
      return;
    }
    const payee = { partnerName: name, partnerAccount: iban, narrative: ON_ACCOUNT };
    const date = `${period}-${pad2(6 + this.random.below(8))}`;
    const transfer = this.#line({ ...payee, amount: -cents / 100, date });
    // Tied by hand to the payslip, although it paid the advance and not the net pay. So it counts
    // in besides, and leaves sent and known as they are.
    if (this.random.oneIn(3)) this.#match(salary, transfer, 'manual');
    salary.besides += cents;
  }

  /** Of a month that the company had its payroll elsewhere. */
  #payMonthBefore(salary: Salary, cents: number): void {
    const { name, iban, period } = salary;
    const date = `${period}-${pad2(1 + this.random.below(8))}`;
    this.#line({ partnerName: name, partnerAccount: iban, narrative: 'Salary', amount: -cents / 100, date });
    salary.besides += cents;
  }

  /** Another Mac issued it too, and its paper stands. What was tied to the first, from whichever Mac, is tied to no pay. */
  #issueAnew(salary: Salary): void {
    const { table, id, period, cents, name, iban, way, documentId } = salary;
    if (id % 2) sql("UPDATE parsed_invoices SET source = 'network' WHERE id = ?").run(documentId);
    // The salary that comes back is dropped on purpose of the history: the old one keeps its first
    // documentId, to which the queued ties and payments belong. The test later asks about a second
    // payment by that first paper too.
    this.#issue(table, id, period, cents, { name, iban });
    // The money has still left the bank, so sent stays. Only what ties it to the pay is gone.
    Object.assign(salary, { way: `${way}, issued anew`, known: 0 });
  }

  #line(fields: Partial<BankTransaction>): string {
    const id = fields.id ?? `t-${this.#lines.length}`;
    // One minute later for each line, so that no two lines share a time: the line at index 75 gets
    // 11:15.
    const time = `${10 + Math.floor(this.#lines.length / 60)}:${pad2(this.#lines.length % 60)}`;
    const told = { type: 'SEPA_OUTGOING', typeLabel: 'SEPA', state: 'COMPLETED', time };
    this.#lines.push(bankTransaction({ ...told, ...fields, id }));
    return `${id}`;
  }

  /** Ties the paper to a line of the bank. Some first take another for it. */
  #match({ documentId, ref }: Salary, transfer_id: string, created_by: 'manual' | 'auto', wrong?: unknown): void {
    const tie = (to: string, next?: News): News => ({
      what: `${ref} is tied to ${to} (${created_by})`,
      arrive: () =>
        this.#insert('document_links', { invoice_id: documentId, transfer_id: to, role: 'payslip', created_by }),
      next,
    });
    const right = tie(transfer_id);
    const correct = () => {
      sql('DELETE FROM document_links WHERE invoice_id = ? AND transfer_id = ?').run(documentId, wrong);
      // Taking a tie off also leaves a decision that this pair does not belong together, as the
      // deleted link alone would tell nothing of it.
      this.#insert('document_decisions', { invoice_id: documentId, transfer_id: `${wrong}`, decision: 'unlinked' });
    };
    const corrected: News = { what: `${ref} is taken off ${wrong}`, arrive: correct, next: right };
    // With a wrong line there are three steps in a row: tied to the wrong one, taken off it, tied
    // to the right one. Other news may arrive between them.
    this.#news.push(wrong ? tie(`${wrong}`, corrected) : right);
  }

  #sendFromApp(
    { documentId, ref, table, id, name, iban, period, cents }: Salary,
    transfer: string,
    amount: number,
    isBack: boolean,
  ) {
    const row = {
      ...{ source_invoice_id: documentId, bank_transfer_id: transfer, amount, currency: 'EUR', payment_type: 'sepa' },
      ...{ status: 'executed', idempotency_key: `${ref} ${transfer}`, reference: ref, beneficiary_name: name },
      ...{ beneficiary_iban: iban, created_at: `${period}-28 10:00:00`, executed_at: `${period}-28 10:00:00` },
    };
    const end =
      "UPDATE outgoing_payments SET status = 'failed', error = 'The bank gave the money back.' WHERE bank_transfer_id = ?";
    const pay = () => this.#insert('outgoing_payments', row);
    const failed = { what: `${transfer} has failed`, arrive: () => void sql(end).run(transfer) };
    const sent: News = { what: `${ref} was sent as ${transfer}`, arrive: pay, next: isBack ? failed : undefined };
    const told = `UPDATE ${table} SET status = 'paid', transfer_id = ? WHERE id = ?`;
    // Only a full sum that stayed away can be reported as paid. A part of 195000 out of 300000
    // fails the comparison, and so does a transfer that came back.
    const isTold = !isBack && amount * 100 === cents && this.random.oneIn(2);
    const first = {
      what: `${ref} is paid, says another Mac`,
      arrive: () => void sql(told).run(transfer, id),
      next: sent,
    };
    this.#news.push(isTold ? first : sent);
  }

  #pay(): void {
    const { random } = this;
    for (const ofMonth of Map.groupBy(this.salaries, ({ period }) => period).values()) {
      // A salary has its way before its month comes round if it was paid together with the month
      // before. Such a month is not paid in one transfer, or that salary would be paid twice.
      const isTogether = ofMonth.length > 1 && ofMonth.every(({ way }) => way === '') && random.oneIn(5);
      // Of three or more, the first may be left out. The filter below runs afterwards, so it finds
      // the one left out and passes over those just paid.
      if (isTogether) this.#payTogether(ofMonth.slice(ofMonth.length > 2 ? random.below(2) : 0));
      for (const salary of ofMonth.filter(({ way }) => way === '')) {
        const next = this.salaries.find((each) => each.name === salary.name && each.period > salary.period);
        if (next && random.oneIn(8)) this.#payTwoMonths([salary, next]);
        else this.#payAlone(salary);
      }
    }
  }

  #payTogether(salaries: readonly Salary[]): void {
    const expenses = this.#expenses(salaries[0]);
    const amount = -(sumBy(salaries, ({ cents }) => cents) + expenses) / 100;
    const date = addDays(endOfMonth(salaries[0]?.period ?? ''), this.random.below(12) - 3);
    const transfer = this.#line({ amount, date, partnerName: 'Payroll', narrative: 'Salaries' });
    // None, one or all of the papers are tied to the transfer, and all is twice as likely as
    // either of the others.
    const tied = this.random.of([0, 1, salaries.length, salaries.length]);
    for (const [index, salary] of salaries.entries()) {
      // One paper tied to a transfer that paid several does not tell what the sum was for, so
      // known stays 0 for everybody unless all are tied.
      const known = tied === salaries.length ? salary.cents : 0;
      Object.assign(salary, { way: `together, ${tied} tied`, sent: salary.cents, known });
      if (index < tied) this.#match(salary, transfer, 'manual');
    }
  }

  /** What is sent along with somebody's pay. In the first month, that may be the pay of the month before. */
  #expenses(salary: Salary | undefined): number {
    // Expenses are besides the pay, so they are noted there and not in sent. The caller has to add
    // the returned cents to its transfer, or the truth would no longer match the bank.
    if (!salary || salary.period === this.salaries[0]?.period || !this.random.oneIn(4)) return 0;
    salary.besides += EXPENSES;
    return EXPENSES;
  }

  /** By one transfer, or by two that a pass takes for one another. */
  #payTwoMonths(salaries: [Salary, Salary]): void {
    const [{ name, iban, period, cents }, next] = salaries;
    const payee = { partnerName: name, partnerAccount: iban, narrative: 'Salary' };
    // Only equal sums can be mistaken for one another, so a swap needs two months of the same pay.
    const isSwapped = this.random.oneIn(2) && cents === next.cents;
    const transfers = isSwapped
      ? salaries.map((each) => this.#line({ ...payee, amount: -each.cents / 100, date: endOfMonth(each.period) }))
      : [this.#line({ ...payee, amount: -(cents + next.cents) / 100, date: addDays(endOfMonth(next.period), -3) })];
    // Matters for the single transfer: 0 or 1 leaves that month's paper untied, and 2 or 3 ties
    // both.
    const untied = this.random.below(4);
    for (const [index, salary] of salaries.entries()) {
      const isTied = isSwapped || index !== untied;
      const way = isSwapped ? 'swapped by a pass' : `with ${index === 0 ? next.period : period}`;
      const known = isSwapped || !isTied ? 0 : salary.cents;
      Object.assign(salary, { way: isTied ? way : `${way}, untied`, sent: salary.cents, known });
      // In a swap each paper gets the other month's transfer: November's is tied to December's,
      // and the reverse. Both are sent, but known is 0, since only a pass has tied them.
      if (isTied) this.#match(salary, transfers.at(isSwapped ? 1 - index : 0) ?? '', isSwapped ? 'auto' : 'manual');
    }
  }

  #payAlone(salary: Salary): void {
    const { random } = this;
    const { name, iban, period, ref, cents } = salary;
    // The words are read again further down and in the constructor: the ending "app" sends from
    // the app, the beginning "in parts" splits the sum, and "dollars" widens the margin of the
    // test. Renaming a way changes how it is paid.
    const way = random.weighted([
      ['app', 5],
      ['person', 4],
      ['number', 2],
      ['pass', 3],
      ['nobody', 3],
      ['in parts', 2],
      ['in parts, tied to nothing', 1],
      ['in parts from the app', 2],
      ['a part', 1],
      ['a part from the app', 1],
      ['dollars', 1],
      ['not', 2],
    ]);
    salary.way = way;
    // Other money around the same time, which must not pass for the salary: 500 euros to the same
    // person, or the salary's exact sum to somebody else. It comes before the return below, so
    // even an unpaid salary may have it beside it.
    if (random.oneIn(8)) {
      salary.besides += 50_000;
      this.#line({ partnerName: name, partnerAccount: iban, amount: -500, date: `${period}-12`, narrative: 'Advance' });
    } else if (random.oneIn(12)) {
      salary.besides += cents;
      this.#line({ partnerName: 'Uniforms Ltd', amount: -cents / 100, date: `${period}-27` });
    }
    if (way === 'not') return;
    // A bank that names no account may write the name otherwise.
    const partnerName = iban || random.oneIn(2) ? name : `MR ${name.toUpperCase()}`;
    const payee = { partnerName, partnerAccount: iban, narrative: way === 'number' ? `Pay ${ref}` : 'Salary' };
    // A person first takes another payment for it.
    const wrong =
      way === 'person' && random.oneIn(5)
        ? this.#lines.findLast(({ narrative }) => narrative !== ON_ACCOUNT)?.id
        : undefined;
    // Half of the returned payments still read as completed, and only the incoming line shows that
    // the money is back.
    const isUntold = random.oneIn(2);
    const isUntied = way === 'nobody' || way === 'in parts, tied to nothing';
    const isFromApp = way.endsWith('app');
    const isAtWise = isFromApp && random.oneIn(3);
    const send = (sum: number, date: string, isBack = false): Partial<BankTransaction> => {
      // One percent more than the rate asks: 300000 cents become 3423.90 dollars, which at 1.13
      // are 3030 euros.
      const money =
        way === 'dollars'
          ? { amount: -Math.round(sum * DOLLARS * 1.01) / 100, currency: 'USD' }
          : { amount: -sum / 100 };
      const fee = way === 'nobody' && random.oneIn(4) ? 2 : 0;
      const expenses = way === 'nobody' && !isBack ? this.#expenses(salary) / 100 : 0;
      const id = isAtWise ? `1:TRANSFER-${this.#lines.length}` : undefined;
      const state = isBack && !isUntold ? 'RETURNED' : 'COMPLETED';
      const line = { ...payee, ...money, amount: money.amount - fee - expenses, date, state };
      const transfer = this.#line({ ...line, id, fee: fee ? { amount: fee, currency: 'EUR' } : null });
      // A fee goes out with the pay, so sent may reach 300200 for a salary of 300000. If the money
      // comes back, the incoming line carries the whole amount, fee included, and nothing is
      // counted.
      salary.sent += isBack ? 0 : fee * 100;
      // The app's row has the bare number, while the bank line and the tie carry the prefix:
      // 1:TRANSFER-12 is recorded as 12. Both have to be understood as one transfer.
      if (isFromApp) this.#sendFromApp(salary, transfer.replace('1:TRANSFER-', ''), sum / 100, isBack);
      const isByPass = way === 'pass' || way === 'number' || isFromApp;
      if (!isUntied) this.#match(salary, transfer, isByPass ? 'auto' : 'manual', isBack ? undefined : wrong);
      return line;
    };

    // Of two alike at one time, nobody could tell which came back.
    const hasReturned = this.salaries.some((each) => each.name === name && each.way.includes('came back'));
    const isEarly = !isFromApp && !hasReturned && random.oneIn(6);
    // Either the 14th to 18th of the month itself, or from four days before its end to fifteen
    // days after.
    let date = isEarly ? `${period}-${14 + random.below(5)}` : addDays(endOfMonth(period), random.below(20) - 4);
    const isLikeAdvance = Number(date.slice(8)) < 20 && this.#inCash.has(`${name} ${monthOf(date)} ${cents}`);
    const before = this.salaries.findLast((each) => each.name === name && each.period < period);
    // Months are paid in order, so what was sent for the month before is already settled here. If
    // some of that is open, an early transfer may just as well belong to it.
    const isBeforeOwed = isEarly && before !== undefined && before.sent < before.cents;
    const isLikeMonthBefore = isBeforeOwed || date < `${this.salaries[0]?.period}-16`;
    // A payment from the app names its paper and leaves no doubt. For the others, one doubtful
    // payment loosens the checks for the whole history.
    if (!isFromApp && (isLikeAdvance || isLikeMonthBefore)) this.isUnclear = true;
    if (!isEarly && random.oneIn(5)) {
      const sent = send(cents, date, true);
      date = addDays(date, 1 + random.below(6));
      // The same payee and sum with the sign turned. The id is not among the copied fields, so the
      // return gets one of its own.
      this.#line({ ...sent, amount: -(sent.amount ?? 0), type: 'SEPA_INCOMING', state: 'COMPLETED', date });
      salary.way += ', came back';
      if (random.oneIn(3)) return;
      salary.way += ', sent again';
    }
    // The second part is what remains and is not rounded by itself, so both make exactly the
    // salary: 120000 and 180000 of 300000. A single part of 195000 leaves 105000 owed.
    const part = Math.round(cents * (way.startsWith('in parts') ? 0.4 : 0.65));
    const parts = {
      'a part': [part],
      'a part from the app': [part],
      'in parts': [part, cents - part],
      'in parts from the app': [part, cents - part],
      'in parts, tied to nothing': [part, cents - part],
    }[way as string] ?? [cents];
    for (const [index, sum] of parts.entries()) {
      send(sum, addDays(date, index * 3));
      salary.sent += sum;
      // A tie made by a pass is a guess and does not count as known. With "number" the paper's own
      // number stands in the narrative, which does.
      if (way !== 'pass' && !isUntied) salary.known += sum;
    }
  }

  /** Everything is heard of in any order. */
  async hear(look: () => Promise<unknown>): Promise<string[]> {
    const heard: string[] = [];
    while (this.#news.length > 0) {
      const [news] = this.#news.splice(this.random.below(this.#news.length), 1);
      news?.arrive();
      if (news?.next) this.#news.push(news.next);
      heard.push(news?.what ?? '');
      // Looking in between makes the screens work with half of the news. Whatever they conclude or
      // store then must not spoil what they show at the end.
      if (this.random.oneIn(3)) await look();
    }
    return heard;
  }
}

test('what is owed, sent and paid for each salary is what truly happened, in whatever order it is heard of', async () => {
  const { bridge, mcId, sandbox, sync } = await startWithBudget(LINES);
  logPlan(sandbox, LINES, { fiscal_year: 2025 });
  await sync();
  // Reaches 27 July 2026, past the latest possible payment: June's pay can go out on 15 July, come
  // back six days later, and be sent again in parts until the 24th.
  const days = range(300).map((index) => addDays('2025-10-01', index));
  keepRates({ latest: null, tables: Object.fromEntries(days.map((day) => [day, { USD: `${DOLLARS}` }])) });

  for (const seed of range(HISTORIES).map((each) => FIRST + each)) {
    for (const table of TABLES) sql(`DELETE FROM ${table}`).run();
    const history = new History(new Random(seed), mcId);
    const { salaries } = history;
    const heard = await history.hear(() => bridge.payrollRunsList(mcId));
    const runs = await bridge.payrollRunsList(mcId);
    const shown = {
      payroll_payslips: runs.flatMap(({ payslips }) => payslips),
      payroll_settlements: runs.flatMap(({ settlements }) => settlements),
    };
    // Paid must be shown exactly when known covers the salary. In an unclear history it may also
    // be shown as unpaid, or as paid if enough was truly sent.
    const wrong = salaries.flatMap(({ table, id, ref, cents, sent, known, way }) => {
      const status = shown[table].find((pay) => pay.id === id)?.status;
      const isRight =
        (status === 'paid') === known >= cents || (history.isUnclear && (status !== 'paid' || sent >= cents));
      return isRight ? [] : `${ref} (${way}) is shown as ${status}`;
    });
    for (const { ref, documentId, cents, sent, iban, way } of salaries) {
      const draft = { mcId, sourceInvoiceId: documentId, amount: cents / 100, currency: 'EUR', beneficiaryIban: iban };
      // Even a part must make a new payment of the full sum raise a question, whether or not
      // anything ties it to the paper.
      if (sent > cents / 10 && !paidBefore(draft)) wrong.push(`${ref} (${way}) can be paid again, and nobody is asked`);
    }
    // What may be of the month before may be of the year before.
    for (const years of history.isUnclear ? [YEARS] : YEARS.map((year) => [year])) {
      // The year is that of the salary's month and not of its transfer: December's pay sent in
      // January belongs to the year before.
      const ofYears = salaries.filter(({ period }) => years.includes(Number(period.slice(0, 4))));
      const paid = sumBy(ofYears, ({ sent, besides }) => sent + besides);
      // Counted for each salary by itself, so that a fee paid on top of one does not lower what is
      // owed for another.
      const owed = sumBy(ofYears, ({ cents, sent }) => Math.max(0, cents - sent));
      const reports = await Promise.all(years.map((year) => bridge.budget2Report(mcId, year)));
      const shownPaid = sumBy(reports, (report) => report?.totals.paid_minor ?? 0);
      const shownOwed = sumBy(reports, (report) => report?.totals.committed_minor ?? 0);
      // An exchange costs what the bank takes for it.
      const margin = 0.012 * sumBy(ofYears, ({ way, cents }) => (way.startsWith('dollars') ? cents : 0)) + 2;
      // Where nobody can tell, it may count as owed what was paid, and loses nothing that is owed.
      const isUnpaid = history.isUnclear && shownOwed > owed;
      // A salary of 300000 paid in dollars may be off by 3602 cents, which covers the one percent
      // that was added. Without dollars, two cents are left for rounding.
      if (Math.abs(shownPaid - paid) > margin || (Math.abs(shownOwed - owed) > margin && !isUnpaid))
        wrong.push(`${years}: ${paid} was paid and ${owed} is owed, shown as ${shownPaid} and ${shownOwed}`);
    }
    const ways = salaries.map(({ ref, name, cents, way }) => `${ref} ${name} ${cents} ${way}`);
    // The message lists how each salary was paid and the order in which the news came, since the
    // same payments may be shown rightly in one order and wrongly in another.
    expect(wrong, [`history ${seed}`, ...ways, ...heard].join('\n')).toEqual([]);
  }
}, 600_000);
