/** An edit of the first budget until its new report has been read, beside a large ledger. */

import { savePlan } from '#core/budget/by-category/plans';
import { buildReport } from '#core/budget/by-category/report';
import { setCategory, upsertTransactions } from '#core/ledger/transactions';
import { sql, transaction } from '#core/store/db';
import { SPENDING_CATEGORIES } from '#shared/budget/heads';
import { range } from '#shared/collections';
import { addDays, dayParts, localDay } from '#shared/days';
import { runCore } from '#testing/core-run';
import { bankTransaction } from '#testing/fixtures/bank-records';
import { addLocalBank } from '#testing/fixtures/store';
import { type Benchmark, measure } from './frame/measure';

const TRANSACTIONS = 100_000;
/**
 * The first 2000 ids get a category by hand, and the other payments stay without one.
 */
const CATEGORISED = 2000;

/** All in one year, the worst that a report of it can meet. */
function storeLedger(mcId: number, year: number): void {
  // Id n falls on day n modulo 365, counted from 1 January, so no date leaves the year. The
  // amounts run from −0.5 to −699.5: none is zero, and all of them go out.
  const ids = range(TRANSACTIONS);
  upsertTransactions(
    mcId,
    ids.map((id) =>
      bankTransaction({
        id,
        date: addDays(`${year}-01-01`, id % 365),
        amount: -(id % 700) - 0.5,
        narrative: `No ${id}`,
      }),
    ),
  );
  // After the transactions are stored, as a category is set on one that is there. The remainder
  // runs through the categories in turn.
  for (const id of ids.slice(0, CATEGORISED)) {
    setCategory(mcId, String(id), SPENDING_CATEGORIES[id % SPENDING_CATEGORIES.length] ?? null, 'manual');
  }
}

/**
 * The floor of the edit: the payments of the year are fetched from the database, and nothing is
 * made of them.
 */
function readPayments(mcId: number, year: number): void {
  const rows = sql<object>(`
    SELECT date, amount, currency, category, data FROM bank_transactions
    WHERE managed_client_id = ? AND direction = 'out' AND date BETWEEN ? AND ?
  `);
  // Steps through the rows one by one, so that the time doesn't include an array of 100,000 of
  // them.
  for (const row of rows.iterate(mcId, `${year}-01-01`, `${year}-12-31`)) void row;
}

export const run: Benchmark = async (folder) => {
  const core = await runCore(folder, { jobs: false });
  // The core is stopped even if storing or measuring throws.
  try {
    const mcId = addLocalBank();
    // Asked once, so that ledger, plan and report are of one year even if the run goes on past
    // midnight on New Year's Eve.
    const { year } = dayParts(localDay());
    transaction(() => storeLedger(mcId, year));
    const rows = { name: 'reading the year’s payments out', value: await measure(() => readPayments(mcId, year), 5) };
    let annualCents = 0;
    // The sum grows with each call, so no edit saves the plan that is there already. One run to
    // warm up and five that are timed take it from 100 to 600 cents.
    const edit = async () => {
      annualCents += 100;
      const lines = [{ category: 'Insurance', annualCents }];
      savePlan(mcId, { fiscalYear: year, currency: 'EUR', lines });
      await buildReport(mcId, year, 'month');
    };
    // If reading the payments takes 100 ms, an edit with its report may take 300.
    return [
      { name: 'an edit until its report', value: await measure(edit, 5), floor: rows, target: { timesFloor: 3 } },
    ];
  } finally {
    await core.stop();
  }
};
