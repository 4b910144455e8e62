/** Reading the To Pay board again after an act: 50 open bills, beside a large ledger and with a budget. */
import { forgetSharedReads } from '#core/budget/inputs/shared-reads';
import { pilotOn } from '#core/budget/network/pilot';
import { report } from '#core/budget/service';
import { upsertLine, upsertPlan } from '#core/budget/store/tables';
import { upsertTransactions } from '#core/ledger/transactions';
import { view } from '#core/payments/to-pay/view';
import { transaction } from '#core/store/db';
import { DEMO_COMPANIES, seedPeople } from '#sandbox/demo/people';
import { type Sandbox, startSandbox } from '#sandbox/sandbox';
import { nextTurn } from '#shared/async';
import { withFigures } from '#shared/budget/engine/phasing';
import { HEADS } from '#shared/budget/heads';
import { isReservedHead, lineBody, newPlanBody } from '#shared/budget/plan/bodies';
import { range } from '#shared/collections';
import { addDays, dayParts, localDay } from '#shared/days';
import { runCore } from '#testing/core-run';
import { bankTransaction } from '#testing/fixtures/bank-records';
import { signIn } from '#testing/password-sign-in';
import { type Benchmark, measure } from './frame/measure';

const YEARS = 4;
const TRANSACTIONS_A_YEAR = 25_000;
const LINES = 40;
const BILLS = 50;
const AURELIA = DEMO_COMPANIES.aurelia.uid;

/**
 * Forty names that come round again, so 0 and 40 are both Supplier 0. Ledger, plan lines and bills
 * take their names from here, which is what lets a line's counterparties match the payments and
 * the bills.
 */
const supplier = (index: number) => `Supplier ${index % LINES}`;

/**
 * Fills four years backwards from the given one, 25,000 rows to each. Row 25,001 falls in the year
 * before, 181 days after 1 January. The remainder by 365 keeps a row from running over into the
 * next year.
 */
function storeLedger(mcId: number, year: number): void {
  const txns = range(YEARS * TRANSACTIONS_A_YEAR).map((id) => {
    const date = addDays(`${year - Math.floor(id / TRANSACTIONS_A_YEAR)}-01-01`, id % 365);
    return bankTransaction({ id, date, amount: -(id % 700) - 0.5, partnerName: supplier(id) });
  });
  upsertTransactions(mcId, txns);
}

function storePlan(mcId: number, fiscal_year: number): void {
  const plan = newPlanBody({ fiscal_year, kind: 'vessel' });
  // Reserved heads are left out, and the 40 lines go round the heads that remain.
  const heads = HEADS.filter(({ head }) => !isReservedHead(head));
  const lines = range(LINES).map((index) => {
    const extra = { annual_minor: 25_000_000, match: { counterparties: [supplier(index)] } };
    const { head } = heads[index % heads.length] ?? {};
    const body = lineBody({ plan: 'plan', fiscal_year, kind: 'vessel', head, method: 'annual_spread', extra });
    return { qzid: `qz:rec:${index}`, body };
  });
  upsertPlan(mcId, 'plan', 1, plan);
  // The figures are worked out for the whole list of lines together with the plan, and the lines
  // are stored with them, after the plan that they name.
  for (const { qzid, body } of withFigures(lines, plan)) upsertLine(mcId, qzid, 1, body);
}

/**
 * Puts 50 bills at the service, not in the core's store, and moves each on from being read to
 * waiting for review. The amounts run from 10,000 to 10,049, so no two are alike.
 */
function receiveBills({ network: { bills } }: Sandbox): void {
  for (const index of range(BILLS)) {
    const money = { amount: String(10_000 + index), currency: 'EUR', issue_date: localDay() };
    const payee = { name: supplier(index), iban: 'MT78HRBR22013000000040018823761' };
    bills.move(bills.create(AURELIA, { source: { channel: 'mail' }, payee, money }, null), 'read', 'to_review', null);
  }
}

/** Each run shares no report with the one before. */
function measureAfresh(read: () => Promise<unknown>): Promise<number> {
  // Forgetting happens inside the measured function, because it has to come before every run and
  // not just the first. Its own small cost and the turn waited for are therefore part of the
  // figure.
  return measure(async () => {
    forgetSharedReads();
    await nextTurn();
    await read();
  }, 5);
}

export const run: Benchmark = async (folder) => {
  // The sandbox has to stand and capture this process before the core starts and signs in, as both
  // then talk to its service.
  const sandbox = await startSandbox();
  sandbox.captureThisProcess();
  seedPeople(sandbox, ['aurelia']);
  sandbox.network.budgetPilot.turnOn(AURELIA);
  const core = await runCore(folder, { jobs: false });
  try {
    const { bridge } = core.window.end;
    const { mcId } = await signIn({ bridge }, sandbox);
    await bridge.budget2State(mcId);
    const { year } = dayParts(localDay());
    // One transaction for the 100,000 rows and the plan, so that they are committed once.
    transaction(() => {
      storeLedger(mcId, year);
      storePlan(mcId, year);
    });
    receiveBills(sandbox);
    // This first view is not timed. It fetches the new bills, so that the later ones are warm, and
    // it shows whether the board is the one meant: without the pilot, or with fewer than 50
    // checked bills, the timings would be of less work.
    const { open } = await view(mcId);
    if (!pilotOn(mcId) || open.filter(({ check }) => check).length < BILLS)
      throw new Error('The bills were not checked.');

    // Counted after the first view has fetched the bills. Any request added from here on means
    // that a warm view, or the report, went back to the service for a bill, and the target allows
    // none.
    const readsBefore = sandbox.requests('GET /bills/').length;
    // The floor for the view, measured in the same way with nothing shared. If a report takes 100
    // ms, the view may take 200.
    const aReport = { name: 'a report', value: await measureAfresh(() => report(mcId, year)) };
    const warm = await measureAfresh(() => view(mcId));
    const readAgain = sandbox.requests('GET /bills/').length - readsBefore;
    return [
      { name: 'the view of 50 open bills, warm', value: warm, floor: aReport, target: { timesFloor: 2 } },
      { name: 'bills that were read again', value: readAgain, unit: 'bills', target: { atMost: 0 } },
    ];
  } finally {
    // The core goes first, while the service that it talks to is still there.
    await core.stop();
    await sandbox.stop();
  }
};
