/** Random quarters, each kept by somebody who does what its run asks. Together they file what is truly owed. */
import { expect, test } from 'vitest';
import { deleteInvoice } from '#core/documents/ingest';
import { setFigures } from '#core/documents/ingest/by-hand';
import { sql } from '#core/store/db';
import { range, sumBy } from '#shared/collections';
import { makeDay, SECOND_MS } from '#shared/days';
import { round2 } from '#shared/money';
import { startOfflineCore } from '#testing/core';
import { addBank } from '#testing/fixtures/store';
import { addReadInvoice, CHARTER_COMPANY, MALTESE_CHARTER } from '#testing/fixtures/vat';
import { Random } from '#testing/simulation/random';
import { freezeVatRun } from '../frozen-runs';
import { prepareVatRun } from '.';

/**
 * The first seed, and below it how many follow. FIRST=40 with N=1 plays seed 40 alone, the number
 * that a failure prints as "history 40".
 */
const FIRST = Number(process.env.FIRST ?? 0);
const HISTORIES = Number(process.env.N ?? 15);
/**
 * The index in this list is the quarter number used throughout. `#dayIn` works out months from it,
 * so the entries must stay consecutive and begin in January.
 */
const QUARTERS = [
  ['2026-01-01', '2026-03-31'],
  ['2026-04-01', '2026-06-30'],
  ['2026-07-01', '2026-09-30'],
] as const;
/**
 * Emptied before each history, so that papers, decisions and kept runs of one seed cannot reach
 * the next. The VAT profile is saved once for all seeds and its table must not be added here.
 */
const TABLES = ['parsed_invoices', 'vat_determinations', 'vat_runs', 'vat_doc_overrides', 'document_decisions'];
const PARTNERS = [
  { name: 'Sliema Marine', countryCode: 'MT', vatId: 'MT16171823' },
  { name: 'Valletta Yards', countryCode: 'MT', vatId: 'MT15121333' },
] as const;
const RATE = 18;

/** What a run says where an earlier one has to be prepared again. */
const EARLIER = /came after the run of an earlier|other VAT than in|removed since|in the kept run of another/;
/**
 * Has to follow the wording of the review reason. If it no longer matched, `#answer` would take a
 * misread scan for a purchase of its own.
 */
const LIKE_REMOVED = /^Looks like a paper that an earlier return has/;

/**
 * What is true of a paper, whatever the program makes of it. `compare` works out the VAT owed from
 * these facts and not from the database.
 */
interface Paper {
  id: number;
  isSale: boolean;
  partner: (typeof PARTNERS)[number];
  /** Slips have none. */
  number: string | null;
  date: string;
  net: number;
  /** Scanned again, and its number was read otherwise. */
  isMisread: boolean;
  /** Of which nothing can be deducted. Only a person may know it. */
  isMeal: boolean;
}

type Run = Awaited<ReturnType<typeof prepareVatRun>>;

const dueOf = ({ summary }: Run) => sumBy(summary.returns, ({ netDue }) => netDue);
const toldOf = ({ summary }: Run) => summary.gaps.filter((gap) => EARLIER.test(gap));

/**
 * Keeps two accounts side by side: the papers as they truly are, and what was last filed for each
 * quarter. The random steps change the papers, `settle` obeys the run, and `compare` sets one
 * account against the other.
 */
class History {
  /**
   * The story printed when a comparison fails. Its length also numbers new invoices, so an added
   * entry changes the numbers that later ones get.
   */
  readonly heard: string[] = [];
  readonly #papers: Paper[] = [];
  /**
   * By quarter number, the sum due in its latest kept run. Keeping a quarter again replaces the
   * sum, as a corrected return does.
   */
  readonly #filed = new Map<number, number>();

  constructor(
    readonly random: Random,
    readonly core: Awaited<ReturnType<typeof startOfflineCore>>,
    readonly mcId: number,
  ) {}

  /**
   * Stops at day 28, which each month has. Quarter 1 gives months 4 to 6.
   */
  #dayIn(quarter: number): string {
    return makeDay(2026, quarter * 3 + 1 + this.random.below(3), 1 + this.random.below(28));
  }

  /** Two that say the same under one number are one document, and soon folded. */
  #isThere(facts: Omit<Paper, 'id'>): boolean {
    // Slips have no number, hence no identity, and two equal ones both count. For sales the
    // partner is left out of the comparison.
    const identity = ({ isSale, partner, number, date, net }: Omit<Paper, 'id'>) =>
      number && [isSale || partner.name, number, date, net].join();
    // `#correct` passes a changed copy, so the paper is also compared with itself: a correction
    // that alters nothing on a numbered paper counts as already there and is skipped.
    return this.#papers.some((paper) => paper !== facts && identity(paper) && identity(paper) === identity(facts));
  }

  #store(facts: Omit<Paper, 'id'>): void {
    if (this.#isThere(facts)) return;
    const { isSale, partner, number, date, net } = facts;
    const id = addReadInvoice(this.mcId, {
      ...(isSale ? { vendor: CHARTER_COMPANY, buyer: partner } : { vendor: partner }),
      ...{ line: 'Repairs', rate: RATE, net, issueDate: date, invoiceNumber: number },
      documentType: number ? 'invoice' : 'receipt',
    });
    sql("UPDATE parsed_invoices SET total = parsed_json ->> 'total', currency = 'EUR' WHERE id = ?").run(id);
    this.#papers.push({ ...facts, id });
    this.heard.push(`${id} comes: ${isSale ? 'sale' : partner.name} ${number} ${date} ${net}`);
  }

  #add(quarter: number): void {
    const { random } = this;
    const isSale = random.oneIn(5);
    // Each bill under one contract may bear its number.
    const number = random.oneIn(3) ? 'C-77' : `N-${this.heard.length}`;
    // Drawn for purchases alone. Adding, dropping or reordering draws changes the history that a
    // seed gives.
    const isSlip = !isSale && random.oneIn(7);
    const date = this.#dayIn(random.oneIn(4) ? random.below(quarter + 1) : quarter);
    // Few different amounts, so that papers often resemble each other.
    const net = random.of(isSlip ? [20, 40] : [100, 100, 200, 350]);
    const paper = { isSale, partner: random.of(PARTNERS), number: isSlip ? null : number, date, net };
    this.#store({ ...paper, isMisread: false, isMeal: false });
  }

  #correct(paper: Paper, changed: Partial<Pick<Paper, 'date' | 'net'>>): void {
    if (this.#isThere({ ...paper, ...changed })) return;
    // Changes the paper in place, so the entry in `#papers` and the stored figures stay equal. A
    // net of 200 is stored with VAT of 36 and a total of 236.
    const { id, isSale, partner, number, date, net } = Object.assign(paper, changed);
    const vatAmount = round2((net * RATE) / 100);
    setFigures(id, {
      ...{ vendor: isSale ? CHARTER_COMPANY.name : partner.name, invoiceNumber: number ?? '', issueDate: date },
      ...{ currency: 'EUR', total: net + vatAmount, vatAmount },
    });
    this.heard.push(`${id} is corrected: ${date} ${net}`);
  }

  #remove(paper: Paper): void {
    deleteInvoice(paper.id);
    this.#papers.splice(this.#papers.indexOf(paper), 1);
    this.heard.push(`${paper.id} is deleted`);
  }

  async #sayWhatWasBought(paper: Paper): Promise<void> {
    // Switches back and forth: a second call makes a meal a repair again, and its VAT counts as
    // owed once more.
    paper.isMeal = !paper.isMeal;
    const lineNature = { 0: paper.isMeal ? 'restaurant' : 'repair' } as const;
    await this.core.bridge.vatDocOverrideSet(paper.id, { lineNature, deductiblePct: null });
    this.heard.push(`${paper.id} is a ${lineNature[0]}`);
  }

  async change(quarter: number): Promise<void> {
    const { random } = this;
    // A minute passes first, so a change after a kept run also bears a later time.
    await this.core.clock.jump(60 * SECOND_MS);
    const paper = this.#papers.length > 0 && random.oneIn(2) ? random.of(this.#papers) : null;
    const change = random.of(['delete', 'scan', 'amount', 'date', 'purpose']);
    if (!paper) this.#add(quarter);
    else if (change === 'amount') this.#correct(paper, { net: random.of(paper.number ? [100, 200, 500] : [20, 60]) });
    else if (change === 'date') this.#correct(paper, { date: this.#dayIn(random.below(quarter + 1)) });
    else if (change !== 'purpose') this.#remove(paper);
    else if (!paper.isSale) await this.#sayWhatWasBought(paper);
    // A scan has gone through `#remove` above by now. The same paper then comes back under a new
    // id, at times with "/x" after its number.
    if (!paper || change !== 'scan') return;
    const isMisread = paper.number !== null && random.oneIn(4);
    this.#store({ ...paper, isMisread, isMeal: false, number: isMisread ? `${paper.number}/x` : paper.number });
  }

  /** Some keep a run of the year so far, which is no return. */
  async keepLook(quarter: number): Promise<void> {
    await this.core.clock.jump(60 * SECOND_MS);
    const to = this.#dayIn(quarter);
    // Its days overlap those of the quarters. `#filed` stays as it is, so the comparison fails if
    // a later run takes this one for a return.
    await freezeVatRun(this.mcId, await prepareVatRun(this.mcId, '2026-01-01', to), 'Ana');
    this.heard.push(`a look is kept, up to ${to}`);
  }

  async prepare(quarter: number): Promise<Run> {
    await this.core.clock.jump(60 * SECOND_MS);
    const [from, to] = QUARTERS[quarter] ?? QUARTERS[0];
    return prepareVatRun(this.mcId, from, to);
  }

  async keep(quarter: number): Promise<void> {
    const run = await this.prepare(quarter);
    await freezeVatRun(this.mcId, run, 'Ana');
    this.#filed.set(quarter, dueOf(run));
    this.heard.push(`quarter ${quarter} is kept: ${dueOf(run)}`);
  }

  /**
   * Answers from the true facts. For a removed paper that came back misread, the earlier quarters
   * are kept again without it; any other paper gets the share that can be deducted, 0 for a meal
   * and 100 otherwise.
   */
  async #answer({ summary }: Run, quarter: number): Promise<void> {
    for (const { invoiceId, reasons } of summary.review) {
      const paper = this.#papers.find(({ id }) => id === invoiceId);
      const isSame = LIKE_REMOVED.test(reasons[0] ?? '') && paper?.isMisread;
      this.heard.push(`${invoiceId} is ${isSame ? 'the removed one' : 'a purchase of its own'}`);
      if (isSame) for (const earlier of range(quarter)) await this.keep(earlier);
      else await this.core.bridge.vatDocOverrideSet(invoiceId, { deductiblePct: paper?.isMeal ? 0 : 100 });
    }
  }

  /** Does what the quarter's run asks, until it asks no more. */
  async settle(quarter: number): Promise<Run> {
    // Prepares anew in each round, because answers and newly kept quarters change what the run
    // says. Open decisions come before earlier periods. After eight rounds the run is returned as
    // it stands, and the test fails if it still asks for something.
    for (const _turn of range(8)) {
      const run = await this.prepare(quarter);
      if (run.summary.review.length > 0) await this.#answer(run, quarter);
      else if (toldOf(run).length === 0) return run;
      else
        for (const earlier of range(quarter)) {
          // Decisions open in the earlier quarter are answered before it is kept, from the first
          // quarter onwards.
          await this.#answer(await this.prepare(earlier), earlier);
          await this.keep(earlier);
        }
    }
    return this.prepare(quarter);
  }

  /** What all returns up to this quarter's come to, and what they should. */
  compare(quarter: number, run: Run): Record<'filed' | 'owed', number> {
    const [, end] = QUARTERS[quarter] ?? QUARTERS[0];
    // Goes by the date on the paper, not by when it came. Both dates are written year first, so
    // comparing them as text is enough.
    const counted = this.#papers.filter(({ date, isMeal }) => date <= end && !isMeal);
    // Sales add and purchases subtract: a sale of 350 and a purchase of 100 make 63 - 18 = 45.
    const owed = sumBy(counted, ({ isSale, net }) => (net * (isSale ? RATE : -RATE)) / 100);
    // Earlier quarters count with what was last kept, this one with the run just prepared, as it
    // is not kept yet.
    return {
      filed: round2(sumBy(range(quarter), (earlier) => this.#filed.get(earlier) ?? 0) + dueOf(run)),
      owed: round2(owed),
    };
  }
}

test(
  'the returns of a year come to what is owed, whatever came late, was corrected or was removed',
  async () => {
    // Starts after the last quarter has ended, so no paper is dated in the future.
    const core = await startOfflineCore({ now: '2027-01-10T10:00:00Z' });
    const mcId = addBank();
    await core.bridge.vatProfileSave(mcId, MALTESE_CHARTER);

    for (const seed of range(HISTORIES).map((each) => FIRST + each)) {
      for (const table of TABLES) sql(`DELETE FROM ${table}`).run();
      const random = new Random(seed);
      const history = new History(random, core, mcId);
      for (const quarter of QUARTERS.keys()) {
        for (const _change of range(3 + random.below(4))) await history.change(quarter);
        if (random.oneIn(4)) await history.keepLook(quarter);
        // Some keep a quarter without a look at what it says, and do it all in the next.
        if (quarter === QUARTERS.length - 1 || !random.oneIn(3)) {
          const run = await history.settle(quarter);
          const { filed, owed } = history.compare(quarter, run);
          expect({ filed, told: toldOf(run) }, [`history ${seed}`, ...history.heard].join('\n')).toEqual({
            filed: owed,
            told: [],
          });
        }
        // Also keeps quarters that were not settled. What they left open has to come out in a
        // later one, and the last is always settled.
        await history.keep(quarter);
      }
    }
  },
  HISTORIES * 4000,
);
