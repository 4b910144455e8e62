/** A year's report, its series, a department's view and a board's bill checks, beside a large ledger. */
import { billBudget } from '#core/budget/bill-check';
import { forgetSharedReads } from '#core/budget/inputs/shared-reads';
import { rememberPilot } from '#core/budget/network/pilot';
import { movements, report } from '#core/budget/service';
import { lineOf } from '#core/budget/store';
import { upsertLine, upsertPlan } from '#core/budget/store/tables';
import { dept } from '#core/budget/views/department';
import { series } from '#core/budget/views/series';
import { rememberFeatures } from '#core/identity/features';
import { upsertTransactions } from '#core/ledger/transactions';
import { noteSentObject } from '#core/sharing/objects';
import { sql, transaction } from '#core/store/db';
import { nextTurn } from '#shared/async';
import { withFigures } from '#shared/budget/engine/phasing';
import { HEADS } from '#shared/budget/heads';
import { isReservedHead, lineBody, newPlanBody } from '#shared/budget/plan/bodies';
import { range } from '#shared/collections';
import { addDays, dayParts, localDay } from '#shared/days';
import { runCore } from '#testing/core-run';
import { bankTransaction } from '#testing/fixtures/bank-records';
import { addBank, COMPANY_UID } from '#testing/fixtures/store';
import { type Benchmark, measure, watchStalls } from './frame/measure';

const YEARS = 4;
const TRANSACTIONS_A_YEAR = 25_000;
const BILLS = 2000;
const LINES = 40;
const BILL_CHECKS = 50;
const PAYMENTS_ON_ONE_LINE = 10_000;

const supplier = (index: number) => `Supplier ${index % LINES}`;
const dayIn = (year: number, index: number) => addDays(`${year}-01-01`, index % 365);

function storeLedger(mcId: number, year: number): void {
  const txns = range(YEARS * TRANSACTIONS_A_YEAR).map((id) =>
    bankTransaction({
      id,
      date: dayIn(year - Math.floor(id / TRANSACTIONS_A_YEAR), id),
      amount: -(id % 700) - 0.5,
      partnerName: supplier(id),
      narrative: `Invoice ${id}`,
    }),
  );
  upsertTransactions(mcId, txns);
  // A real ledger's rows have their program ids, which the pass after a bank's first read writes.
  sql(`UPDATE bank_transactions SET qzid = 'qz:txn:' || transfer_id`).run();
}

/** Three in four are paid. */
function storeBills(year: number): void {
  for (const index of range(BILLS)) {
    const money = { amount: String(100 * (index % 700) + 50), currency: 'EUR', issue_date: dayIn(year, index) };
    const standing = index % 4 === 0 ? { state: 'approved' } : { state: 'paid', payment: { txn: String(index) } };
    const object = { company_uid: COMPANY_UID, object: `qz:bill:${index}`, type: 'bill', rev: 1, deleted: 0 };
    const bill = { money, payee: { name: supplier(index) }, ...standing };
    noteSentObject({ ...object, evt: '', seq: index, body_sha: '' }, JSON.stringify(bill));
  }
}

function storePlan(mcId: number, fiscal_year: number): void {
  const plan = newPlanBody({ fiscal_year, kind: 'vessel' });
  const heads = HEADS.filter(({ head }) => !isReservedHead(head));
  const lines = range(LINES).map((index) => {
    const extra = { annual_minor: 25_000_000, match: { counterparties: [supplier(index)] } };
    const head = heads[index % heads.length]?.head;
    const body = lineBody({ plan: 'plan', fiscal_year, kind: 'vessel', head, method: 'annual_spread', extra });
    return { qzid: `qz:rec:${index}`, body };
  });
  upsertPlan(mcId, 'plan', 1, plan);
  for (const { qzid, body } of withFigures(lines, plan)) upsertLine(mcId, qzid, 1, body);
}

/** Gives the first line the suppliers of as many others as it takes, and answers its id. */
function crowdOneLine(mcId: number): string {
  const suppliers = range((PAYMENTS_ON_ONE_LINE * LINES) / TRANSACTIONS_A_YEAR).map(supplier);
  for (const index of suppliers.keys()) {
    const line = lineOf(mcId, `qz:rec:${index}`);
    if (line) upsertLine(mcId, line.qzid, 2, { ...line.body, match: { counterparties: index === 0 ? suppliers : [] } });
  }
  return 'qz:rec:0';
}

function readYear(mcId: number, year: number): void {
  const rows = sql<string>('SELECT data FROM bank_transactions WHERE managed_client_id = ? AND date BETWEEN ? AND ?');
  for (const data of rows.pluck().iterate(mcId, `${year}-01-01`, `${year}-12-31`)) JSON.parse(data);
}

/** Each run shares nothing with the one before. */
function measureAfresh(read: () => Promise<unknown>): Promise<number> {
  return measure(async () => {
    forgetSharedReads();
    await nextTurn();
    const answer = await read();
    if (!answer || (typeof answer === 'object' && 'error' in answer)) throw new Error('The budget was not read.');
  }, 5);
}

async function checkBills(mcId: number): Promise<boolean> {
  const asked = { amountMinor: 100_000, currency: 'EUR', date: localDay() };
  const checks = await Promise.all(
    range(BILL_CHECKS).map((index) => billBudget(mcId, { ...asked, payee: supplier(index) })),
  );
  return checks.every((answer) => answer?.check);
}

export const run: Benchmark = async (folder) => {
  const core = await runCore(folder, { jobs: false });
  try {
    const mcId = addBank();
    const { year } = dayParts(localDay());
    rememberFeatures({ features: { budget_v2: true } });
    rememberPilot(mcId, true);
    transaction(() => {
      storeLedger(mcId, year);
      storeBills(year);
      storePlan(mcId, year);
    });
    const rows = { name: 'reading the year’s rows', value: await measure(() => readYear(mcId, year), 5) };

    const longestStall = await watchStalls();
    const aReport = { name: 'a report', value: await measureAfresh(() => report(mcId, year)) };
    const seriesMs = await measureAfresh(() => series(mcId, year, {}));
    const departmentsMs = await measureAfresh(() => dept(mcId, year, null, {}));
    const checksMs = await measureAfresh(() => checkBills(mcId));
    const stall = await longestStall();
    const crowded = crowdOneLine(mcId);
    const drawerMs = await measureAfresh(async () => JSON.stringify(await movements(mcId, year, crowded)));
    return [
      { ...aReport, floor: rows, target: { timesFloor: 5 } },
      { name: 'the year’s series', value: seriesMs, floor: rows, target: { timesFloor: 5 } },
      { name: 'the departments’ view', value: departmentsMs, floor: aReport, target: { timesFloor: 2 } },
      { name: '50 bill checks', value: checksMs, floor: aReport, target: { timesFloor: 2 } },
      { name: 'a line’s 10,000 movements', value: drawerMs, floor: aReport, target: { timesFloor: 2 } },
      { name: 'the longest stall', value: stall, target: { atMost: 50 } },
    ];
  } finally {
    await core.stop();
  }
};
