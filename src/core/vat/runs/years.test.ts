/**
 * Random companies over three years, which change how often they file and register in a second state. Their returns and claims come
 * to what is owed in each state and currency. `FIRST=0 N=100 npm run unit -- src/core/vat/runs/years` tries more of them.
 */
import { expect, test } from 'vitest';
import { deleteInvoice } from '#core/documents/ingest';
import { setFigures } from '#core/documents/ingest/by-hand';
import { sql } from '#core/store/db';
import { range } from '#shared/collections';
import { addDays, addMonths, daysBetween, endOfMonth, SECOND_MS } from '#shared/days';
import { round2 } from '#shared/money';
import { startOfflineCore } from '#testing/core';
import { addBank } from '#testing/fixtures/store';
import { addReadInvoice, CHARTER_COMPANY, LEGAL_FEES, MALTESE_CHARTER, MARINA } from '#testing/fixtures/vat';
import { nth, Random } from '#testing/simulation/random';
import { freezeVatRun } from '../frozen-runs';
import { prepareVatRun } from '.';
import type { Period } from './record';

/**
 * The first seed. A seed fixes all that its company does, so a failing one can be run again alone
 * with N=1.
 */
const FIRST = Number(process.env.FIRST ?? 0);
const COMPANIES = Number(process.env.N ?? 6);
/**
 * Emptied before each company, since all of them share one core and one company id.
 */
const TABLES = ['parsed_invoices', 'vat_determinations', 'vat_runs', 'vat_doc_overrides', 'document_decisions'];

/** How many months a return has, in each year. */
const FILINGS = [
  [3, 12, 3],
  [3, 1, 12],
  [1, 3, 3],
] as const;

const SUPPLIER = { name: 'Sliema Marine', countryCode: 'MT', vatId: 'MT16171823' };
/**
 * Each kind ends up elsewhere: a sale adds to the Maltese return, a repair lowers it, a berth is
 * Croatian VAT, and legal fees are self-assessed.
 */
const KINDS = {
  sale: { vendor: CHARTER_COMPANY, buyer: SUPPLIER, line: 'Repairs', rate: 18 },
  repair: { vendor: SUPPLIER, line: 'Repairs', rate: 18 },
  berth: { vendor: MARINA, line: 'Berth, 10 nights', rate: 25 },
  law: LEGAL_FEES,
};

/** What a run says where an earlier one has to be prepared again. */
const EARLIER =
  /came after the run of an earlier|to be decided|other VAT than in|removed since|in the kept run of another/;

/**
 * What the test itself knows of a document, from which it works out what is owed without asking
 * the run. The net is positive also for a credit note, where isCredit gives the sign. Dates are
 * ISO text, so comparing them as strings puts them in order.
 */
interface Paper {
  id: number;
  kind: keyof typeof KINDS;
  isCredit: boolean;
  number: string;
  date: string;
  net: number;
  currency: string;
  isPrivate: boolean;
}

type Run = Awaited<ReturnType<typeof prepareVatRun>>;
type Sums = Record<string, number>;

/**
 * Only the gaps that ask for work on an earlier period. Other gaps may stay without failing the
 * test.
 */
const toldOf = ({ summary }: Run) => summary.gaps.filter((gap) => EARLIER.test(gap));

/**
 * The filings 3, 12, 3 give nine periods: four quarters of 2024, the whole of 2025 and four
 * quarters of 2026.
 */
function periodsOf(filings: readonly number[]): Period[] {
  return filings.flatMap((months, year) =>
    range(12 / months).map((index) => {
      // With quarters, index 1 of the first year starts on 2024-04-01, and two months later ends
      // on 2024-06-30.
      const from = addMonths(`${2024 + year}-01-01`, index * months);
      return { from, to: endOfMonth(addMonths(from, months - 1)) };
    }),
  );
}

/**
 * Adds up by name and drops what comes to zero. A return of 0 then equals no return at all, which
 * is how the expected side has it.
 */
function summed(amounts: readonly [name: string, amount: number][]): Sums {
  const sums: Sums = {};
  for (const [name, amount] of amounts) sums[name] = round2((sums[name] ?? 0) + amount);
  return Object.fromEntries(Object.entries(sums).filter(([, sum]) => sum !== 0));
}

/**
 * Gives each amount a name such as "claim HR EUR", the same names that #owed uses. Reverse charge
 * needs its own entry: 180 due and 180 deducted leave a net of 0, so an error on both sides would
 * not show.
 */
function filedIn({ summary: { returns, refunds } }: Run): [string, number][] {
  return [
    ...returns.map(({ country, currency, netDue }): [string, number] => [`return ${country} ${currency}`, netDue]),
    ...returns.flatMap(({ currency, lines }) =>
      lines.flatMap(({ code, vat }): [string, number][] => (code === 'OUT_RC' ? [[`reverse ${currency}`, vat]] : [])),
    ),
    ...refunds.map(({ country, currency, vat }): [string, number] => [`claim ${country} ${currency}`, vat]),
  ];
}

/**
 * Plays one company through its periods and keeps the expected papers in step with the store. For
 * each period the test calls change, mostly settle and compare, then keep and keepLook. Every
 * change has to reach both the store and #papers, or compare would blame the run for a slip of the
 * test.
 */
class Company {
  /**
   * The story so far, printed when a comparison fails. Its length also numbers new papers, so each
   * entry added moves the next number on.
   */
  readonly heard: string[] = [];
  readonly #papers: Paper[] = [];
  /**
   * Keyed by the period object itself, so callers must pass the objects from periods. Keeping a
   * period again replaces its run, and only the latest one counts as filed.
   */
  readonly #kept = new Map<Period, Run>();

  constructor(
    readonly random: Random,
    readonly core: Awaited<ReturnType<typeof startOfflineCore>>,
    readonly mcId: number,
    readonly periods: readonly Period[],
    readonly croatianFrom: string,
  ) {}

  #dayIn({ from, to }: Period): string {
    // The 1 makes the last day of the period possible too.
    return addDays(from, this.random.below(daysBetween(from, to) + 1));
  }

  #add(facts: Omit<Paper, 'id'>): void {
    const { kind, isCredit, number: invoiceNumber, date: issueDate, net, currency } = facts;
    const documentType = isCredit ? 'credit_note' : 'invoice';
    const id = addReadInvoice(this.mcId, { ...KINDS[kind], net, issueDate, invoiceNumber, currency, documentType });
    // The columns lead over the reading where VAT is judged, so both have to tell the same total
    // and currency.
    sql("UPDATE parsed_invoices SET total = parsed_json ->> 'total', currency = ? WHERE id = ?").run(currency, id);
    this.#papers.push({ ...facts, id });
    this.heard.push(`${id} comes: ${kind} ${documentType} ${invoiceNumber} ${issueDate} ${net} ${currency}`);
  }

  #correct(paper: Paper): void {
    // From 100 to 990 in steps of ten. The paper changes first, so what is owed follows the
    // correction.
    paper.net = 100 + 10 * this.random.below(90);
    const { id, number: invoiceNumber, date: issueDate, currency, net } = paper;
    const { vendor, rate } = KINDS[paper.kind];
    // A net of 250 at 25% gives 62.50 of VAT and a total of 312.50.
    const vatAmount = round2((net * rate) / 100);
    setFigures(id, {
      vendor: vendor.name,
      invoiceNumber,
      issueDate,
      currency,
      total: round2(net + vatAmount),
      vatAmount,
    });
    this.heard.push(`${id} is corrected: ${net}`);
  }

  async change(period: Period): Promise<void> {
    const { random } = this;
    // A minute passes first, so the change gets a later time than any run kept before it.
    await this.core.clock.jump(60 * SECOND_MS);
    // About one change in three touches a paper that exists, and the others add a new one. A draw
    // that doesn't suit its paper, such as a credit for a credit note, changes nothing.
    const paper = this.#papers.length > 0 && random.oneIn(3) ? random.of(this.#papers) : null;
    const change = random.of(['amount', 'private', 'credit', 'credit', 'delete']);
    const date = this.#dayIn(period);
    if (!paper) {
      const until = this.periods.indexOf(period) + 1;
      // One new paper in four may be dated in any period up to this one, and so can arrive after
      // the run of its own period was kept.
      const late = random.oneIn(4) ? this.#dayIn(random.of(this.periods.slice(0, until))) : date;
      const kind = random.of(['sale', 'repair', 'repair', 'berth', 'berth', 'law'] as const);
      const amount = { net: 100 + 10 * random.below(90), currency: random.oneIn(6) ? 'USD' : 'EUR' };
      this.#add({ kind, isCredit: false, number: `N-${this.heard.length}`, date: late, ...amount, isPrivate: false });
    } else if (change === 'credit' && !paper.isCredit && date > paper.date) {
      // Half of the credit notes carry the number of their invoice, so a shared number must not
      // make one pass for a copy of the other.
      const number = random.oneIn(2) ? paper.number : `C-${this.heard.length}`;
      // Credits the whole invoice or just 50, which is less than the smallest invoice of 100. The
      // credit note starts as the company's own even where its invoice is private.
      this.#add({ ...paper, isCredit: true, number, date, net: random.of([paper.net, 50]), isPrivate: false });
    } else if (change === 'private' && paper.kind !== 'sale') {
      paper.isPrivate = !paper.isPrivate;
      // Private means that 0% is deducted. Null sets no share at all and leaves it to the rules.
      await this.core.bridge.vatDocOverrideSet(paper.id, { deductiblePct: paper.isPrivate ? 0 : null });
      this.heard.push(`${paper.id} is ${paper.isPrivate ? 'private' : 'the company’s'}`);
    } else if (change === 'amount' && paper.kind !== 'law') {
      this.#correct(paper);
    } else if (change === 'delete') {
      deleteInvoice(paper.id);
      // A deleted paper is owed nowhere any more, even if a kept run still holds it. The later
      // runs have to make up for that.
      this.#papers.splice(this.#papers.indexOf(paper), 1);
      this.heard.push(`${paper.id} is deleted`);
    }
  }

  async #prepare({ from, to }: Period): Promise<Run> {
    await this.core.clock.jump(60 * SECOND_MS);
    return prepareVatRun(this.mcId, from, to);
  }

  async keep(period: Period): Promise<void> {
    const run = await this.#prepare(period);
    await freezeVatRun(this.mcId, run, 'Ana');
    // Remembers the very run that was frozen, so compare adds up what was really kept.
    this.#kept.set(period, run);
    this.heard.push(`${period.from} to ${period.to} is kept: ${JSON.stringify(summed(filedIn(run)))}`);
  }

  /** The accountant gets a run of the whole year, and some look at the year so far. */
  async keepLook(period: Period): Promise<void> {
    const isYearOver = period.to.endsWith('-12-31');
    // Half of the years get a look at their end, and one in six of the other periods gets one up
    // to some day within it.
    if (!this.random.oneIn(isYearOver ? 2 : 6)) return;
    const look = { from: `${period.to.slice(0, 4)}-01-01`, to: isYearOver ? period.to : this.#dayIn(period) };
    // Where the company files by the year, these are the days of its own return, and a look would
    // stand in for that.
    if (look.from === period.from && look.to === period.to) return;
    // Something changes in between, so the look may hold documents or figures that the period's
    // kept run lacks.
    await this.change(period);
    // Not entered in #kept: a look files nothing, and later runs must not take its documents as
    // declared.
    await freezeVatRun(this.mcId, await this.#prepare(look), 'accountant bundle');
    this.heard.push(`a look is kept, up to ${look.to}`);
  }

  /** Each is a purchase of its own, though two may look alike. */
  async #answer({ summary }: Run): Promise<void> {
    for (const { invoiceId } of summary.review) {
      // The answer follows what the test knows of the paper, or a private purchase would be
      // deducted after all.
      const isPrivate = this.#papers.some((paper) => paper.id === invoiceId && paper.isPrivate);
      await this.core.bridge.vatDocOverrideSet(invoiceId, { deductiblePct: isPrivate ? 0 : 100 });
      this.heard.push(`${invoiceId} is a purchase of its own`);
    }
  }

  /** Does what the period's run asks, until it asks no more. */
  async settle(period: Period): Promise<Run> {
    // The limit keeps a run that asks for ever from hanging the test.
    for (const _turn of range(6)) {
      const run = await this.#prepare(period);
      await this.#answer(run);
      // The answers came after this run was prepared, so its figures are out of date and it is
      // prepared once more.
      if (run.summary.review.length > 0) continue;
      if (toldOf(run).length === 0) return run;
      // Goes from the oldest period on, so each one is kept again after those before it are in
      // order.
      for (const earlier of this.periods.slice(0, this.periods.indexOf(period))) {
        await this.#answer(await this.#prepare(earlier));
        await this.keep(earlier);
      }
    }
    // Still unsettled after six turns. The run goes back as it is, and what it still asks then
    // fails the comparison.
    return this.#prepare(period);
  }

  /**
   * What one paper should bring, with VAT to pay as plus on a return and VAT to get back as plus
   * on a claim. A repair of 200 gives −36 in Malta. A berth of 200 gives a claim of 50 before the
   * Croatian registration and −50 on the return from that day on.
   */
  #owed({ kind, date, net, isCredit, isPrivate, currency }: Paper): [string, number][] {
    const sum = isCredit ? -net : net;
    if (kind === 'sale') return [[`return MT ${currency}`, sum * 0.18]];
    // Comes before the check for private use, since the VAT on foreign services is due either way.
    // Private use only takes the deduction: fees of 200 then leave 36 to pay instead of 0.
    if (kind === 'law')
      return [
        [`reverse ${currency}`, sum * 0.18],
        [`return MT ${currency}`, isPrivate ? sum * 0.18 : 0],
      ];
    if (isPrivate) return [];
    if (kind === 'repair') return [[`return MT ${currency}`, sum * -0.18]];
    return [date < this.croatianFrom ? [`claim HR ${currency}`, sum * 0.25] : [`return HR ${currency}`, sum * -0.25]];
  }

  /** What all runs up to this one come to, and what they should. */
  compare(period: Period, run: Run): Record<'filed' | 'owed', Sums> {
    // Only kept runs that ended before this period. The run under test stands for the period
    // itself, and later ones don't count yet.
    const earlier = [...this.#kept].flatMap(([{ to }, kept]) => (to < period.from ? filedIn(kept) : []));
    // Counts from the very beginning and not just this period, so VAT of a late paper may be filed
    // in a later run and the sums still agree.
    const counted = this.#papers.filter(({ date }) => date <= period.to);
    return {
      filed: summed([...earlier, ...filedIn(run)]),
      owed: summed(counted.flatMap((paper) => this.#owed(paper))),
    };
  }
}

test(
  'over the years each state gets what is owed, also where a company files more or less often than before',
  async () => {
    // Lies after the last of the three years, so every period is over when its run is prepared.
    const core = await startOfflineCore({ now: '2027-01-10T10:00:00Z' });
    const mcId = addBank();
    for (const seed of range(COMPANIES).map((each) => FIRST + each)) {
      for (const table of TABLES) sql(`DELETE FROM ${table}`).run();
      const random = new Random(seed);
      // Between 2024-02-15 and 2026-11-10, so each company starts without the registration and
      // gets it within the three years, often in the middle of a period.
      const croatianFrom = addDays('2024-02-15', random.below(1000));
      const croatian = { country: 'HR', vatNumber: 'HR12345678903', validFrom: croatianFrom };
      const registrations = [...(MALTESE_CHARTER.registrations ?? []), croatian];
      await core.bridge.vatProfileSave(mcId, { ...MALTESE_CHARTER, registrations });
      const periods = periodsOf(nth(FILINGS, seed) ?? []);
      const company = new Company(random, core, mcId, periods, croatianFrom);
      for (const period of periods) {
        for (const _change of range(1 + random.below(5))) await company.change(period);
        // About one period in three is kept without settling what its run asks. The next one that
        // is settled has to put it right, and the last always is.
        if (period === periods.at(-1) || !random.oneIn(3)) {
          const run = await company.settle(period);
          const { filed, owed } = company.compare(period, run);
          const words = [`company ${seed}, Croatian from ${croatianFrom}`, ...company.heard, `until ${period.to}`];
          // The story goes in as the message, so a failure shows each step that led to it.
          expect({ filed, told: toldOf(run) }, words.join('\n')).toEqual({
            filed: owed,
            told: [],
          });
        }
        // Prepares once more before freezing, also where the run was just settled.
        await company.keep(period);
        await company.keepLook(period);
      }
    }
  },
  COMPANIES * 20_000,
);
