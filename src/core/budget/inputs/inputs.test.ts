/*
 * Runs the year's report end to end and compares it with sums worked out by hand. Bank payments
 * and paper links are written straight into the local store, while bills, orders, cash moves and
 * periods are logged in a sandboxed service and reach the core through a sync, so a test syncs
 * after logging and before it reads. Results are read through the bridge's report, or through
 * `inputOf` where the single money items matter. Payments are given in whole units with a sign,
 * but bills, cash moves and every expected figure are in hundredths, so a payment of -1000 meets a
 * bill of '100000'.
 */
import { expect, test } from 'vitest';
import { rememberMeBanking } from '#core/bank/ownership/banking';
import { signals } from '#core/base/signals';
import { linkDocument, supersedeProforma } from '#core/documents/links';
import { documentRow } from '#core/documents/rows';
import { KEY_STEP_WORDS } from '#core/identity/payment-key';
import { setCategory, upsertTransactions } from '#core/ledger/transactions';
import { markExecuted, markGivenBack, recordIntent } from '#core/payments/intents';
import { budgetQzid, mintQzid } from '#core/sharing/program-ids';
import { sql } from '#core/store/db';
import { keep as keepRates } from '#core/store/exchange-rates';
import { textSetting } from '#core/store/settings';
import { recordShadow } from '#core/sync/vault/shadow';
import type { BankTransaction } from '#shared/bank-records';
import { newPlanBody } from '#shared/budget/plan/bodies';
import type { Category } from '#shared/categories';
import { range } from '#shared/collections';
import { MINUTE_MS } from '#shared/days';
import { toCents } from '#shared/money';
import type { OrderBody } from '#shared/provisioning/records';
import type { JsonRecord } from '#shared/values';
import { setUpPaymentKey } from '#testing/addon';
import { bankTransaction } from '#testing/fixtures/bank-records';
import { logForAurelia, startWithBudget } from '#testing/fixtures/budget';
import { addDocument } from '#testing/fixtures/documents';
import { orderBody } from '#testing/fixtures/order-rows';
import { FUEL_PAYMENT } from '#testing/fixtures/payments';
import { sampleFile } from '#testing/fixtures/sample-files';
import { insertRow } from '#testing/fixtures/store';
import type { SignedInCore } from '#testing/sign-in';
import { AURELIA } from '#testing/sync-log';
import { overLines } from '../bill-check';
import { placeAt } from '../edits/save';
import { yearAsItStands } from '../service/report';
import { inputOf, maintJobs, payrollYear, useDone } from '.';

/**
 * The payments and bills of this category land on line P09 in the tests that start with `LINES`,
 * unless something more specific places them elsewhere.
 */
const REPAIRS = 'Maintenance & repairs';
/**
 * In hundredths: 10,000 a year for P09 and 5,000 for P03. The percentages in the bill check below
 * rest on these two sums. Reports list P03 first, whatever the order here.
 */
const LINES = { P09: { annual_minor: 1_000_000 }, P03: { annual_minor: 500_000 } };

/**
 * Stores one bank line and then files it under a category as a person would. The row has to exist
 * before its category is set. Calling it again with the same id updates that row, which is how a
 * payment later turns into a returned one.
 */
function pay({ mcId }: SignedInCore, id: string, category: Category, fields: Partial<BankTransaction>): void {
  upsertTransactions(mcId, [bankTransaction({ id, ...fields })]);
  setCategory(mcId, id, category, 'manual');
}

/**
 * Logs a bill of 1,000 euros unless `more` says otherwise. Logging the same id again gives the
 * same bill a new state, as when an approved bill becomes paid. Nothing shows in a report until
 * the next sync.
 */
function logBill({ sandbox }: SignedInCore, id: string, state: string, date: string, more: JsonRecord = {}): void {
  // The amount is a string of hundredths, so '100000' is 1,000.00. The issue date decides which
  // year the bill belongs to.
  const money = { amount: '100000', currency: 'EUR', issue_date: date, invoice_number: id };
  // `more` is spread last and only at the top level: a test that passes its own `money` or
  // `budget` replaces the whole object, and must repeat the currency and date it still needs.
  const bill = { state, money, payee: { name: 'Yard' }, budget: { category: REPAIRS }, ...more };
  logForAurelia(sandbox, 'bill', `qz:bill:${id}`, bill);
}

/**
 * The 2026 money items as `inputOf` gives them, or an empty list without a plan. It hands on the
 * very array that other readers share, which a later test checks by identity, so callers must
 * filter or map it and not change it.
 */
async function moneyOf({ mcId }: SignedInCore) {
  return (await inputOf(mcId, 2026))?.money ?? [];
}

// Six bills should leave no trace in the list: three dropped states, the one of next year and the
// payslip's scan, while 'paid' must not add to the payment that settled it.
test('the report agrees with the ledger: a paid bill counts once, and dropped bills not at all', async () => {
  const core = await startWithBudget(LINES);
  const { bridge, mcId, ids } = core;
  logBill(core, 'paid', 'paid', '2026-05-02', { payment: { txn: 'yard' } });
  logBill(core, 'open', 'approved', '2026-06-01');
  logBill(core, 'earlier', 'paid', '2025-12-31');
  logBill(core, 'later', 'approved', '2027-01-01');
  for (const state of ['denied', 'withdrawn', 'duplicate']) logBill(core, state, state, '2026-06-01');
  // Somebody scanned a payslip, which counts with the pay.
  logBill(core, 'QZY-1-202606-1', 'approved', '2026-06-01');
  // Brings the logged bills in before the payments are written, so that 'paid' already names its
  // transaction 'yard' when that bank line arrives.
  await core.sync();
  pay(core, 'yard', REPAIRS, { amount: -1000 });
  // Pounds have a rate from the start and kroner have none, so these two lines take both ways
  // through the conversion: one becomes euros, the other keeps its own amount and is listed as
  // unconverted.
  pay(core, 'policy', 'Insurance', { amount: -850, currency: 'GBP' });
  pay(core, 'oslo', 'Insurance', { amount: -70, currency: 'NOK' });
  pay(core, 'atm', 'Cash & ATM', { amount: -200 });
  pay(core, 'own', 'Internal transfer', { amount: -5000 });
  pay(core, 'pocket', 'Other', { amount: -3000, sameProfile: true, partnerName: 'Savings (own account)' });

  const bills = (await moneyOf(core)).filter(({ kind }) => kind === 'bill');
  // 'earlier' is still in the list although it is dated a day before the year, but it adds nothing
  // to the line: P09 below has only 100_000 paid, from 'yard', and 100_000 committed, from 'open'.
  expect(bills.map(({ what }) => what).sort()).toEqual(['Yard · earlier', 'Yard · open', 'Yard · paid']);
  const report = await bridge.budget2Report(mcId, 2026);
  const line = (qzid: string) => report?.lines.find((found) => found.qzid === qzid);
  expect(line(ids.P09)).toMatchObject({ paid_minor: 100_000, committed_minor: 100_000 });
  // 850 pounds are exactly 1,000 euros at 0.85. The starting rate is only near that, so anything
  // less than 21 euros away passes.
  expect(Math.abs((line(ids.P03)?.paid_minor ?? 0) - 100_000)).toBeLessThan(2100);
  expect(report).toMatchObject({
    totals: { unaccounted_minor: 20_000, unbudgeted_minor: 0 },
    unconverted: [{ currency: 'NOK', minor: 7000 }],
  });
  // A table holds units of a currency for one euro: 10 kroner, so the 70 become 7 euros. No sync
  // follows, which shows that new rates reach the next report by themselves.
  keepRates({ latest: null, tables: { '2026-06-10': { GBP: '0.85', NOK: '10' } } });
  expect(await bridge.budget2Report(mcId, 2026)).toMatchObject({ unconverted: [] });
  // The paid bill and its bank line are one movement and the open bill is the other, which makes
  // two of 100_000. Three would mean that the paid bill had been counted twice.
  expect((await bridge.budget2Movements(mcId, 2026, ids.P09)).sums.owner).toEqual({ count: 2, amount_minor: 200_000 });
});

test('the first figures on a new Mac wait for the rates, and for the word on which budget it has', async () => {
  const core = await startWithBudget(LINES);
  pay(core, 'policy', 'Insurance', { amount: -850, currency: 'GBP' });
  // Both settings are emptied before the restart, so that the new run begins without them.
  // `inputOf` awaits the first rates before it reads the plan, and therefore even the first report
  // can convert the pounds.
  for (const known of ['budget2:fx:ecb', 'budget2:pilot']) textSetting(known).clear();
  await core.restart();
  expect(await core.bridge.budget2Report(core.mcId, 2026)).toMatchObject({ unconverted: [] });
  const { budget } = await core.bridge.dashboardSummary(core.mcId);
  expect(budget).toMatchObject({ hasPlan: true, otherCurrencies: {}, v2: { status: 'draft' } });
});

// Two bills of 1,000, in pounds and in a currency without a rate, are each settled by 1,100 in the
// plan's currency. The payments decide: 2 × 110_000 is 220_000, nothing stays owed, and the
// missing rate isn't even reported.
test('a paid bill in another currency cost what its payment took, also where its currency has no rate', async () => {
  const core = await startWithBudget(LINES);
  for (const currency of ['GBP', 'XCD']) {
    const money = { amount: '100000', currency, issue_date: '2026-06-01' };
    logBill(core, currency, 'paid', '2026-06-01', { money, payment: { txn: currency } });
    pay(core, currency, REPAIRS, { amount: -1100 });
  }
  // A bill counts hundredths in every currency.
  const money = { amount: '500000', currency: 'JPY', issue_date: '2026-06-01' };
  // 500_000 hundredths are 5,000 yen. Yen have no smaller coin, yet the amount must come out as it
  // went in, neither multiplied nor divided by a hundred.
  logBill(core, 'yen', 'approved', money.issue_date, { money });
  await core.sync();
  expect(await core.bridge.budget2Report(core.mcId, 2026)).toMatchObject({
    totals: { paid_minor: 220_000, committed_minor: 0 },
    unconverted: [{ currency: 'JPY', minor: 500_000 }],
  });
});

// Bills of 1,000 each were settled with 980 and 800. The 178_000 that left the bank is the whole
// cost, and the missing 20 and 200 must not linger as committed.
test('nothing is owed any more of a bill that was paid less a discount or a credit note', async () => {
  const core = await startWithBudget(LINES);
  for (const [id, amount] of Object.entries({ discount: -980, credit: -800 })) {
    logBill(core, id, 'paid', '2026-06-01', { payment: { txn: id } });
    pay(core, id, REPAIRS, { amount });
  }
  // The credit itself shows in what was paid, whatever became of its own bill.
  for (const amount of ['-20000', '20000']) {
    // A credit note may carry its amount with either sign. Together with three states that gives
    // six notes, and none of them may move a total.
    const note = { kind: 'credit_note', money: { amount, currency: 'EUR', issue_date: '2026-06-01' } };
    for (const state of ['to_review', 'approved', 'paid']) {
      // The id holds the amount and the state, so that each round logs a note of its own instead
      // of changing the last one.
      logBill(core, `note${amount}-${state}`, state, '2026-06-01', note);
    }
  }
  await core.sync();
  expect(await core.bridge.budget2Report(core.mcId, 2026)).toMatchObject({
    totals: { paid_minor: 178_000, committed_minor: 0 },
  });
});

test('bills that were paid outside the app count once, be it less a discount or several by one transfer', async () => {
  const core = await startWithBudget(LINES);
  const { mcId } = core;
  // Makes one bank payment and ties any number of bills to it through their papers. The bills
  // themselves say only 'outside' and name no transaction, so the active link from paper to
  // transfer is what connects them.
  const payOutside = (transfer_id: string, amount: number, state: string, ...bills: string[]) => {
    pay(core, transfer_id, REPAIRS, { amount });
    for (const id of bills) {
      logBill(core, id, state, '2026-06-01', { payment: { method: 'outside' } });
      // The paper is matched to its bill by the source 'bill' together with the bill's id as its
      // outside reference; without this row there would be nothing to link to the transfer.
      const invoice_id = insertRow('parsed_invoices', { managed_client_id: mcId, source: 'bill', external_ref: id });
      insertRow('document_links', { managed_client_id: mcId, invoice_id, transfer_id, status: 'active' });
    }
  };
  payOutside('less', -980, 'paid', 'discount');
  // One transfer for two bills: 1,960 is twice 980, so both had the same discount. With the first
  // payment that makes 3 × 98_000 paid and, as all three are marked as paid, no rest of 20 each.
  payOutside('both', -1960, 'paid', 'one', 'other');
  await core.sync();
  const totals = { paid_minor: 3 * 98_000, committed_minor: 0 };
  expect(await core.bridge.budget2Report(mcId, 2026)).toMatchObject({ totals });
  const both = (await moneyOf(core)).find(({ open }) => open?.transferId === 'both');
  // Moves the shared transfer to the other line as a person would. The two bills must go with it,
  // or they would turn up again as committed on P09.
  placeAt(mcId, both?.target ?? '', core.ids.P03, null, 2 * 98_000, 'EUR');
  // P03 comes first in a report, so the moved 196_000 is expected there and the 98_000 of the
  // single bill stays on P09.
  const lines = [{ paid_minor: 2 * 98_000 }, { paid_minor: 98_000 }];
  expect(await core.bridge.budget2Report(mcId, 2026)).toMatchObject({ totals, lines });
  const movements = Object.values(core.ids).map((line) => core.bridge.budget2Movements(mcId, 2026, line));
  // One movement a line: each payment stands for its bills, also where there are two of them.
  expect((await Promise.all(movements)).map((line) => line.movements.length)).toEqual([1, 1]);

  // Nobody has marked this one as paid yet.
  payOutside('part', -400, 'approved', 'matched');
  logBill(core, 'in cash', 'approved', '2026-06-01');
  // The cash move points at the paper and not at the bill, so the paper has to exist first to give
  // its id. 300 spent from the box then leaves 70_000 of the 1,000 owed.
  const doc = documentRow(addDocument(mcId, { source: 'bill', external_ref: 'in cash' }))?.qzid;
  const spent = { kind: 'expense', state: 'posted', currency: 'EUR', date: '2026-06-02', amount_minor: -30_000, doc };
  logForAurelia(core.sandbox, 'cash.move', 'qz:cash:part', spent);
  await core.sync();
  expect(await core.bridge.budget2Report(mcId, 2026)).toMatchObject({
    totals: { paid_minor: totals.paid_minor + 40_000 + 30_000, committed_minor: 60_000 + 70_000 },
  });

  // A payment that was executed and then given back leaves its bill owed in full, although the
  // bank line and its link are still there. The committed sum rises by the whole 100_000.
  payOutside('sent back', -1000, 'approved', 'returned');
  const paperOf = sql<number>('SELECT id FROM parsed_invoices WHERE external_ref = ?').pluck();
  const sourceInvoiceId = paperOf.get('returned');
  // The order matters: an intent is recorded, then tied to the bank line by its transfer id, and
  // only then marked as given back.
  const { id } = recordIntent(mcId, { ...FUEL_PAYMENT, amount: 1000, sourceInvoiceId, billId: 'returned' }, 'x');
  markExecuted(id, 'sent back');
  markGivenBack(id, 'The account is closed');
  await core.sync();
  expect(await core.bridge.budget2Report(mcId, 2026)).toMatchObject({
    totals: { committed_minor: 60_000 + 70_000 + 100_000 },
  });
  pay(core, 'anew', REPAIRS, { amount: -1000 });
  // Linking a second payment to the same paper settles the bill again. The link is local, so the
  // report follows without a sync and falls back to the 60_000 and 70_000 of the two earlier
  // rests.
  linkDocument(sourceInvoiceId ?? 0, 'anew');
  expect(await core.bridge.budget2Report(mcId, 2026)).toMatchObject({ totals: { committed_minor: 60_000 + 70_000 } });

  // To Pay has nothing more to pay of these, whatever the service calls them.
  payOutside('less again', -980, 'approved', 'less a discount');
  payOutside('by hand', -500, 'approved', 'half here');
  // The other half goes out through the app while the first was paid by hand. Only both together,
  // 500 and 500, cover the bill, so the link and the intent must each be counted, and each once.
  const half = { ...FUEL_PAYMENT, amount: 500, sourceInvoiceId: paperOf.get('half here'), billId: 'half here' };
  markExecuted(recordIntent(mcId, half, 'half').id, 'by the app');
  pay(core, 'by the app', REPAIRS, { amount: -500 });
  await core.sync();
  expect(await core.bridge.budget2Report(mcId, 2026)).toMatchObject({ totals: { committed_minor: 60_000 + 70_000 } });
});

// The payment can reach the ledger before the bill is marked as paid or after it, and both orders
// must end the same: what left the bank is paid, and nothing is committed beside it.
test.each([
  ['less a discount, before it was marked as paid', 'EUR', 1144.6, 'before'],
  ['from an account in another currency, after that', 'USD', 1000.5, 'after'],
] as const)('a bill that was paid at the bank itself counts once: %s', async (_how, currency, paid, when) => {
  const core = await startWithBudget(LINES);
  const { bridge, clock, mcId } = core;
  await setUpPaymentKey(core);
  // One euro is 1.18 dollars, so the 1,000.50 euros of the second case are 1,180.59 dollars. The
  // sums need not agree to the cent for the payment to be taken as the bill's.
  keepRates({ latest: null, tables: { '2026-06-15': { USD: '1.18' } } });
  const { added } = await clock.run(bridge.billAddFiles(mcId, [await sampleFile({ number: 'KM-6120', currency })]));
  const id = added[0]?.bill ?? '';
  await clock.run(bridge.billAct(mcId, id, 'decide', { decision: 'approve' }));
  // No transaction id or link is given here. The payee's name and the invoice number in the
  // narrative are what the payment can be recognised by.
  const payAtBank = () => {
    const to = { partnerName: 'Kalkara Marine Supplies Ltd', narrative: 'KM-6120' };
    pay(core, 'by hand', REPAIRS, { amount: -paid, date: '2026-06-15', ...to });
  };
  // In this case the bank line is already there when the bill is marked as paid outside, so it has
  // to be found at that moment.
  if (when === 'before') payAtBank();
  expect(await clock.run(bridge.billPay(mcId, id, { method: 'outside' }))).toMatchObject({ ok: true });
  if (when === 'after') {
    // In this case the bill has been marked for a minute before its payment appears. The signal
    // then announces the new history, as the direct write to the store stands in for a bank sync.
    await clock.advance(MINUTE_MS);
    payAtBank();
    signals().historySynced(mcId);
  }
  // Lets the work that waits on the clock finish before the report is read.
  await clock.advance(MINUTE_MS);
  expect(await bridge.budget2Report(mcId, 2026)).toMatchObject({
    totals: { paid_minor: toCents(paid), committed_minor: 0, unbudgeted_minor: 0 },
  });
});

/** An order of 1,000 euros, of whose bill 600 are paid and may come back. */
async function startWithSails() {
  const core = await startWithBudget(LINES);
  const { mcId, bridge, sandbox, ids } = core;
  // A thousand thousandths is one piece, at 100_000, so the order is worth 1,000 euros on P09. It
  // comes in with the caller's first sync.
  const ordered = [{ qty_milli: 1000, price_minor: 100_000, line: ids.P09 }];
  logForAurelia(sandbox, 'prov.order', 'qz:prov:sails', orderBody(ordered, { state: 'sent' }));
  // Writes both sides of a returned payment: the original line changes to RETURNED under its own
  // id, and the 600 arrives as a separate line from the same partner. Both need that partner's
  // name; neither needs a sync.
  const giveBack = (id: string) => {
    const { beneficiaryName: partnerName } = FUEL_PAYMENT;
    pay(core, id, REPAIRS, { amount: -600, partnerName, state: 'RETURNED' });
    pay(core, 'back', REPAIRS, { amount: 600, partnerName, date: '2026-06-20' });
  };
  const totals = async () => (await bridge.budget2Report(mcId, 2026))?.totals;
  return { core, mcId, budget: { category: REPAIRS, order: 'qz:prov:sails' }, totals, giveBack };
}

test('a payment is for the bill that it is matched to, though the service has tied it to another month’s', async () => {
  const core = await startWithBudget(LINES);
  // Both bills name the transaction 'june' on purpose, while the links made below tie each paper
  // to its own month. The link has to win, or 'june' would settle twice and the payment of May
  // would settle nothing.
  const months = { may: 'june', june: 'june' };
  for (const [month, txn] of Object.entries(months)) {
    logBill(core, month, 'paid', '2026-06-01', { payment: { txn } });
    pay(core, month, REPAIRS, { amount: -1000 });
    linkDocument(addDocument(core.mcId, { source: 'bill', external_ref: month, total: 1000 }), month, { by: 'auto' });
  }
  await core.sync();
  const payments = (await moneyOf(core)).filter(({ kind }) => kind === 'txn');
  expect(payments.map(({ settles, amount_minor }) => [settles, amount_minor]).sort()).toEqual([
    ['qz:bill:june', 100_000],
    ['qz:bill:may', 100_000],
  ]);
});

// The paper says 1,000, the bill now says 600 and 400 was paid as a deposit. The three must be
// read together: taking the deposit off the corrected bill would leave 200, and taking only the
// bill off the order would leave 400 after all is paid.
test('a bill that was corrected to what a deposit has left stands for its whole order, also if its rest came back', async () => {
  const { core, mcId, budget, totals, giveBack } = await startWithSails();
  const money = { amount: '60000', currency: 'EUR', issue_date: '2026-06-01' };
  logBill(core, 'sails', 'approved', '2026-06-01', { money, budget });
  const sourceInvoiceId = addDocument(mcId, { source: 'bill', external_ref: 'sails', total: 1000 });
  pay(core, 'deposit', REPAIRS, { amount: -400 });
  linkDocument(sourceInvoiceId, 'deposit');
  await core.sync();
  // 40_000 paid and 60_000 committed make up the order's 100_000 once, although order, bill, paper
  // and payment all speak of it.
  expect(await totals()).toMatchObject({ paid_minor: 40_000, committed_minor: 60_000 });

  const { id } = recordIntent(mcId, { ...FUEL_PAYMENT, amount: 600, sourceInvoiceId, billId: 'sails' }, 'x');
  markExecuted(id, 'rest');
  pay(core, 'rest', REPAIRS, { amount: -600 });
  logBill(core, 'sails', 'paid', '2026-06-01', { money, budget, payment: { txn: 'rest' } });
  await core.sync();
  // The bill of 600 and the deposit of 400 have now billed the order whole, so no 400 of it stays
  // open.
  expect(await totals()).toMatchObject({ paid_minor: 100_000, committed_minor: 0 });
  markGivenBack(id, 'The account is closed');
  giveBack('rest');
  // Only the rest came back. The deposit stays paid and the 600 is owed again, not the 1,000 that
  // the paper shows.
  expect(await totals()).toMatchObject({ paid_minor: 40_000, committed_minor: 60_000 });
});

// Here the bill asks for 500 and its paper shows 1,000. The order is reduced by what the bill
// asked, 100_000 less 50_000; going by the paper would close the order and lose the second half.
test('a first half that was paid leaves the other half of its order, though its paper names the whole price', async () => {
  const { core, mcId, budget, totals } = await startWithSails();
  const money = { amount: '50000', currency: 'EUR', issue_date: '2026-06-01' };
  pay(core, 'half', REPAIRS, { amount: -500 });
  linkDocument(addDocument(mcId, { source: 'bill', external_ref: 'sails', total: 1000 }), 'half');
  const approvals = [{ at: '2026-06-02T08:00:00Z', covers: true }];
  logBill(core, 'sails', 'paid', '2026-06-01', { money, budget, approvals, payment: { txn: 'half' } });
  await core.sync();
  expect(await totals()).toMatchObject({ paid_minor: 50_000, committed_minor: 50_000 });
});

test('an order whose bill was paid less a credit note is billed whole, and owed less if that comes back', async () => {
  const { core, mcId, budget, totals, giveBack } = await startWithSails();
  logBill(core, 'sails', 'approved', '2026-06-01', { budget });
  pay(core, 'less', REPAIRS, { amount: -600 });
  linkDocument(addDocument(mcId, { source: 'bill', external_ref: 'sails', total: 1000 }), 'less');
  // The credit note hangs on the same transfer as the invoice, and 1,000 less 400 is just the 600
  // that was paid. That is why the order counts as billed whole and nothing remains committed.
  linkDocument(addDocument(mcId, { document_type: 'credit_note', total: -400 }), 'less');
  await core.sync();
  expect(await totals()).toMatchObject({ paid_minor: 60_000, committed_minor: 0 });

  logBill(core, 'sails', 'paid', '2026-06-01', { budget, payment: { txn: 'less' } });
  await core.sync();
  giveBack('less');
  // When the 600 comes back it is owed again, but the credit note still holds. Committed is
  // therefore 60_000 and not the bill's full 100_000.
  expect(await totals()).toMatchObject({ paid_minor: 0, committed_minor: 60_000 });
});

test('the invoice after a pro forma counts only with what it asks beyond it, or for the rest', async () => {
  const core = await startWithBudget(LINES);
  const { mcId, sandbox } = core;
  // Logs an order of 1,000 with a paid pro forma and a paid invoice, and returns the committed
  // total of the whole year. That total grows with each call, so a case is judged by its
  // difference from the one before.
  const billed = async (order: string, ahead: string, asked: string, came: Partial<OrderBody> = {}) => {
    const lines = [{ qty_milli: 1000, price_minor: 100_000, line: core.ids.P09 }];
    const approvals = [{ at: '2026-06-01T08:00:00Z' }];
    logForAurelia(sandbox, 'prov.order', `qz:prov:${order}`, orderBody(lines, { approvals, state: 'sent', ...came }));
    // Both are marked as paid outside and no bank line is ever written for them, so their cost
    // shows as committed and never as paid.
    const bill = (amount: string) => ({
      money: { amount, currency: 'EUR', issue_date: '2026-06-01' },
      budget: { order: `qz:prov:${order}` },
      payment: { method: 'outside' },
    });
    logBill(core, `${order} ahead`, 'paid', '2026-06-01', { ...bill(ahead), kind: 'proforma' });
    logBill(core, `${order} invoice`, 'paid', '2026-06-01', bill(asked));
    await core.sync();
    return (await core.bridge.budget2Report(mcId, 2026))?.totals.committed_minor ?? 0;
  };
  // An invoice of 960 after a pro forma of 1,000 adds nothing; the larger sum stands.
  const whole = await billed('whole', '100000', '96000');
  expect(whole).toBe(100_000);
  // This one asks 40 beyond its pro forma, so only those 40 are added: 100_000 and 4_000.
  const dearer = await billed('dearer', '100000', '104000');
  expect(dearer - whole).toBe(104_000);
  // 300 and 700 make up the order exactly, so here the invoice is for the rest and both count in
  // full.
  const inTwoParts = await billed('parts', '30000', '70000');
  expect(inTwoParts - dearer).toBe(100_000);
  // Now the invoice shows the whole price again after a deposit of 300. Adding them would give
  // 130_000, more than the order, so the deposit is taken as part of the 1,000.
  const before = await billed('deposit', '30000', '100000');
  expect(before - inTwoParts).toBe(100_000);
  // An invoice for a first delivery of 400 is within the 1,000 already paid ahead and adds
  // nothing.
  const firstDelivery = await billed('delivery', '100000', '40000');
  expect(firstDelivery - before).toBe(100_000);
  // What was received came to 700, less than was ordered. The invoice of 700 includes the 500 paid
  // ahead, so the case adds 70_000: neither the sum of both, 120_000, nor the 100_000 of the
  // order.
  const short = await billed('short', '50000', '70000', { state: 'received', received_minor: 70_000 });
  expect(short - firstDelivery).toBe(70_000);

  // The invoice is the one that was paid, and nobody owes the pro forma any more.
  logForAurelia(sandbox, 'prov.order', 'qz:prov:late', orderBody(100_000, { state: 'sent' }));
  const budget = { order: 'qz:prov:late' };
  logBill(core, 'late ahead', 'approved', '2026-06-01', { kind: 'proforma', budget });
  // The invoice is settled by a real bank line, so 100_000 moves into paid. The approved pro forma
  // and the order must add nothing, and committed stays at the `short` of the last case.
  logBill(core, 'late invoice', 'paid', '2026-06-01', { budget, payment: { txn: 'late' } });
  pay(core, 'late', REPAIRS, { amount: -1000 });
  await core.sync();
  expect(await core.bridge.budget2Report(mcId, 2026)).toMatchObject({
    totals: { paid_minor: 100_000, committed_minor: short },
  });
});

test('without an order, the invoice after a pro forma counts once with it when both are marked as paid', async () => {
  const core = await startWithBudget(LINES);
  const outside = { payment: { method: 'outside' } };
  // Syncs by itself, so the test can log and ask in turn.
  const totals = async () => {
    await core.sync();
    return (await core.bridge.budget2Report(core.mcId, 2026))?.totals;
  };
  // No bank lists what paid the first.
  logBill(core, 'PF-1', 'paid', '2026-03-01', { kind: 'proforma', ...outside });
  // The payee is written in capitals here and the two still belong together, so supplier names are
  // compared without regard to case.
  logBill(core, 'INV-1', 'paid', '2026-03-20', { payee: { name: 'YARD' }, ...outside });
  logBill(core, 'PF-2', 'paid', '2026-05-01', { kind: 'proforma', payment: { txn: 'second' } });
  logBill(core, 'INV-2', 'paid', '2026-05-20', outside);
  // The bank took 61 cents more than the bill says. The pair must hold all the same: 100_061 is
  // paid, and the 100_000 committed comes from the first pair alone.
  pay(core, 'second', REPAIRS, { amount: -1000.61 });
  expect(await totals()).toMatchObject({ paid_minor: 100_061, committed_minor: 100_000 });

  // The other half may be of the same sum, and is still to be paid. If a bank shows one payment for both, that was the whole.
  logBill(core, 'PF-3', 'paid', '2026-06-02', { kind: 'proforma', ...outside });
  logBill(core, 'INV-3', 'approved', '2026-06-03');
  // The paid pro forma and the merely approved invoice now count separately, which adds 200_000 to
  // the 100_000 from before.
  expect(await totals()).toMatchObject({ paid_minor: 100_061, committed_minor: 300_000 });
  logBill(core, 'INV-3', 'paid', '2026-06-03', { payment: { txn: 'third' } });
  pay(core, 'third', REPAIRS, { amount: -1000 });
  // The bank's 1,000 is now taken to have paid for both, so the 200_000 leaves the committed sum
  // and 100_000 is added to what was paid.
  expect(await totals()).toMatchObject({ paid_minor: 200_061, committed_minor: 100_000 });
});

test('a rest as large as its deposit counts beside that, as the invoice shows the VAT of the whole', async () => {
  const core = await startWithBudget(LINES);
  const outside = { payment: { method: 'outside' } };
  logBill(core, 'PF-1', 'paid', '2026-03-01', { kind: 'proforma', ...outside });
  // Base and VAT come to 200_000, twice what the invoice asks. That shows the 1,000 to be the
  // second half of a purchase of 2,000, where equal sums alone would look like the same money
  // billed twice.
  const vat = { lines: [{ rate: '25', base: '160000', vat: '40000' }] };
  logBill(core, 'INV-1', 'paid', '2026-04-20', { vat, ...outside });
  await core.sync();
  expect((await core.bridge.budget2Report(core.mcId, 2026))?.totals.committed_minor).toBe(200_000);
  // The sandboxed service works out its own report, and it has to agree with the one made here.
  expect(core.sandbox.network.budget.reportOf(AURELIA, 2026, {})?.totals.committed_minor).toBe(200_000);
});

test('once the invoice after a paid pro forma was rejected, the next one counts beside it', async () => {
  const core = await startWithBudget(LINES);
  const outside = { payment: { method: 'outside' } };
  const committed = async () => {
    await core.sync();
    return (await core.bridge.budget2Report(core.mcId, 2026))?.totals.committed_minor;
  };
  logBill(core, 'PF-1', 'paid', '2026-02-11', { kind: 'proforma', ...outside });
  // The rejected invoice is the one that followed the pro forma. It uses up the pairing, so INV-2
  // counts beside PF-1 and the sum is 200_000.
  logBill(core, 'INV-1', 'denied', '2026-02-26');
  logBill(core, 'INV-2', 'paid', '2026-03-26', outside);
  expect(await committed()).toBe(200_000);
  // Only a second scan was rejected here.
  logBill(core, 'PF-3', 'paid', '2026-05-02', { kind: 'proforma', ...outside });
  logBill(core, 'INV-3', 'paid', '2026-05-20', outside);
  // The number differs from INV-3 only by a space and the day is the same, so this is the same
  // invoice again. Rejecting it must not part INV-3 from its pro forma: the pair adds 100_000, not
  // 200_000.
  logBill(core, 'INV 3', 'denied', '2026-05-20');
  expect(await committed()).toBe(300_000);
});

test.each([
  ['its receipt', 'receipt', 1, 1000, 1000],
  ['the statement that lists it and another', 'statement', 2, 2000, 2000],
  ['a statement that also lists what came without a bill', 'statement', 1, 1500, 2500],
])('when all are marked as paid, an invoice counts with %s', async (_name, kind, invoices, sum, cost) => {
  const core = await startWithBudget(LINES);
  // Logs a group under one payee: invoices of 1,000 each and then the receipt or statement over
  // `sum`. The payee's name keeps the two groups of a test apart.
  const mark = (name: string, payment: JsonRecord) => {
    const outside = { payee: { name }, payment: { method: 'outside' } };
    for (const index of range(invoices)) logBill(core, `${name} ${index}`, 'paid', '2026-05-20', outside);
    const money = { amount: String(toCents(sum)), currency: 'EUR', issue_date: '2026-05-31' };
    logBill(core, name, 'paid', '2026-05-31', { payee: { name }, kind, money, payment });
  };
  mark('Paid elsewhere', { method: 'outside' });
  await core.sync();
  const totals = async () => (await core.bridge.budget2Report(core.mcId, 2026))?.totals;
  // No bank line exists yet, so everything is committed. In the last case the statement's 1,500
  // doesn't match the single invoice of 1,000, so both count and the cost is 2,500.
  expect(await totals()).toMatchObject({ paid_minor: 0, committed_minor: toCents(cost) });
  const served = core.sandbox.network.budget.reportOf(AURELIA, 2026, {});
  expect(served?.totals.committed_minor).toBe(toCents(cost));

  // The service ties a payment to whichever bill is of its sum.
  mark('Paid from here', { txn: 'transfer' });
  pay(core, 'transfer', REPAIRS, { amount: -sum });
  await core.sync();
  // The first group still stands at its full cost and the second at its cost less the payment. For
  // the last case that is 2,500 and 1,000, or 2 × 2,500 less 1,500.
  expect(await totals()).toMatchObject({ paid_minor: toCents(sum), committed_minor: toCents(2 * cost - sum) });
});

test('a pro forma stays paid when its invoice has taken over its payment', async () => {
  const core = await startWithBudget(LINES);
  logBill(core, 'PF-1', 'approved', '2026-06-01', { kind: 'proforma' });
  pay(core, 'ahead', REPAIRS, { amount: -1000 });
  const proforma = addDocument(core.mcId, { source: 'bill', external_ref: 'PF-1', total: 1000 });
  const invoice = addDocument(core.mcId, { total: 1000 });
  // Pro forma and invoice are both linked to the one payment, and this has to be done before the
  // invoice takes over from the pro forma. The bill is still only approved, so losing its link
  // would make it look unpaid.
  for (const id of [proforma, invoice]) linkDocument(id, 'ahead', { force: true });
  supersedeProforma(proforma, invoice);
  await core.sync();
  expect(await core.bridge.budget2Report(core.mcId, 2026)).toMatchObject({
    totals: { paid_minor: 100_000, committed_minor: 0 },
  });
});

test('a budget kept in yen counts hundredths too, whatever it was paid in', async () => {
  const core = await startWithBudget({ P09: { annual_minor: 10_000_000 } }, { currency: 'JPY' });
  // 160 yen for one euro turns the payment of 100 euros into 16,000 yen. With the 5,000 paid in
  // yen that is 21,000, or 2_100_000 in hundredths.
  keepRates({ latest: null, tables: { '2026-06-10': { JPY: '160' } } });
  pay(core, 'yen', REPAIRS, { amount: -5000, currency: 'JPY' });
  pay(core, 'euros', REPAIRS, { amount: -100 });
  logBill(core, 'open', 'approved', '2026-06-10', {
    money: { amount: '300000', currency: 'JPY', issue_date: '2026-06-10' },
  });
  await core.sync();
  expect(await core.bridge.budget2Report(core.mcId, 2026)).toMatchObject({
    totals: { budget_minor: 10_000_000, paid_minor: (5000 + 100 * 160) * 100, committed_minor: 300_000 },
  });
});

test('a bank line is split as its documents are, unless a person chose otherwise; the reading is shared until then', async () => {
  const core = await startWithBudget(LINES);
  pay(core, 'mixed', 'Fuel & bunkering', { amount: -100 });
  // Three equal weights of one cent split 100 euros, so the stored cents serve as proportions and
  // not as amounts. 10_000 does not divide by three; the last part takes the odd cent.
  for (const category of ['Fuel & bunkering', 'Insurance', 'Other']) {
    insertRow('category_allocations', {
      managed_client_id: core.mcId,
      transfer_id: 'mixed',
      category,
      amount_cents: 1,
      share: 0,
    });
  }
  const parts = await moneyOf(core);
  // The first part keeps the plain target of the bank line, and the later ones add '#2' and '#3'.
  // Placements are stored by target, so this naming has to stay the same between readings.
  expect(parts.map(({ amount_minor, target }) => [amount_minor, target.split('#')[1]])).toEqual([
    [3333, undefined],
    [3333, '2'],
    [3334, '3'],
  ]);
  // What the service answers is kept and what the vault has is noted, and neither changes money.
  expect(await core.bridge.b0250Facts(core.mcId, 2026)).toMatchObject({ ok: true });
  await recordShadow({ uid: AURELIA, mcIds: [] }, [
    { tbl: 'bank_transactions', rkey: 'mixed', hash: 'pushed', bank: null },
  ]);
  // Compared by identity and not by content: the same array must come back, as neither of the two
  // steps above touched money.
  expect(await moneyOf(core)).toBe(parts);
  // Placing the full 10_000 on the first target makes the line one item again. Placing just that
  // part's 3333 brings back all three, so the amount decides whether a person meant the whole line
  // or a part.
  placeAt(core.mcId, parts[0]?.target ?? '', core.ids.P03, null, 10_000, 'EUR');
  expect(await moneyOf(core)).toMatchObject([{ amount_minor: 10_000 }]);
  placeAt(core.mcId, parts[0]?.target ?? '', core.ids.P03, null, 3333, 'EUR');
  expect(await moneyOf(core)).toHaveLength(3);
  // A category chosen by hand after the split replaces it, and the whole 100 euros goes under
  // 'Other'.
  setCategory(core.mcId, 'mixed', 'Other', 'manual');
  expect(await moneyOf(core)).toMatchObject([{ amount_minor: 10_000, category: 'Other' }]);
});

test('what a supplier gives back lowers the line of the purchase, and cash in a box counts when it is spent', async () => {
  const core = await startWithBudget(LINES);
  const { bridge, mcId, ids, sandbox } = core;
  pay(core, 'sails', 'Other', { amount: -900, partnerName: 'Sails', date: '2026-03-02' });
  const targetOf = async (id: string) =>
    (await moneyOf(core)).find(({ open }) => open?.transferId === id)?.target ?? '';
  placeAt(mcId, await targetOf('sails'), ids.P09, null, 90_000, 'EUR');
  // Filed under 'Refunds', but the earlier purchase from the same supplier was put on P09, so the
  // 250 comes off that line. The name matches in spite of its capitals.
  pay(core, 'back', 'Refunds', { amount: 250, direction: 'in', partnerName: 'SAILS', date: '2026-04-02' });
  pay(core, 'policy', 'Insurance', { amount: -300, partnerName: 'Insurer', date: '2025-11-02' });
  // The purchase was made in the year before, yet the refund still finds its line. This year's P03
  // has no other cost and so ends at -4000.
  pay(core, 'unused', 'Refunds', { amount: 40, direction: 'in', partnerName: 'Insurer', date: '2026-01-09' });
  // Neither a loan before the refund nor what the same supplier sold after it has anything to do with it.
  pay(core, 'loan', 'Shareholder loan', { amount: -700, partnerName: 'Sails', date: '2026-03-20' });
  pay(core, 'funding', 'Owner funding', { amount: -700, partnerName: 'Insurer', date: '2025-12-20' });
  pay(core, 'survey', REPAIRS, { amount: -100, partnerName: 'Insurer', date: '2026-05-09' });

  pay(core, 'atm', 'Cash & ATM', { amount: -200 });
  const atm = await targetOf('atm');
  placeAt(mcId, atm, ids.P03, null, 20_000, 'EUR');
  const box = { state: 'posted', date: '2026-06-01', currency: 'EUR' };
  // The top-up names the withdrawal, so the 200 is only moved into the box. It is no cost on P03
  // although a person placed it there; the 50 spent from the box counts instead.
  logForAurelia(sandbox, 'cash.move', 'qz:cash:in', { ...box, kind: 'top_up', amount_minor: 20_000, txn: atm });
  logForAurelia(sandbox, 'cash.move', 'qz:cash:out', {
    ...box,
    kind: 'expense',
    amount_minor: -5000,
    category: REPAIRS,
  });
  await core.sync();
  const report = await bridge.budget2Report(mcId, 2026);
  // P03 comes first with the 40 given back. P09 is 900 less 250, plus the survey's 100 and the 50
  // in cash: 800.
  expect(report?.lines).toMatchObject([{ paid_minor: -4000 }, { paid_minor: 80_000 }]);
});

test('money back of a purchase that its documents split goes to the part of its amount, or to each', async () => {
  const core = await startWithBudget(LINES);
  const { bridge, mcId, ids } = core;
  // Reads the lines by id and returns P09 before P03, the reverse of the report's order.
  const spent = async () => {
    const lines = (await bridge.budget2Report(mcId, 2026))?.lines ?? [];
    return [ids.P09, ids.P03].map((id) => lines.find(({ qzid }) => qzid === id)?.paid_minor);
  };
  pay(core, 'yard', REPAIRS, { amount: -1000, partnerName: 'Yard', date: '2026-03-02' });
  for (const [category, amount_cents] of Object.entries({ [REPAIRS]: 60_000, Insurance: 40_000 })) {
    const part = { managed_client_id: mcId, transfer_id: 'yard', category, amount_cents, share: 0 };
    insertRow('category_allocations', part);
  }
  expect(await spent()).toEqual([60_000, 40_000]);
  pay(core, 'policy', 'Refunds', { amount: 400, direction: 'in', partnerName: 'Yard', date: '2026-04-02' });
  // The 400 given back equals the insurance part exactly, so it cancels that part alone and leaves
  // the repairs untouched.
  expect(await spent()).toEqual([60_000, 0]);
  pay(core, 'some', 'Refunds', { amount: 100, direction: 'in', partnerName: 'Yard', date: '2026-04-03' });
  // 100 matches neither part and is shared 60 to 40 like the purchase: 60_000 less 6000, and 0
  // less 4000.
  expect(await spent()).toEqual([54_000, -4000]);
  const some = (await moneyOf(core)).find(({ open }) => open?.transferId === 'some');
  placeAt(mcId, some?.target ?? '', ids.P09, null, 10_000, 'EUR');
  // Once a person places the refund, the sharing ends and the full 100 comes off P09.
  expect(await spent()).toEqual([50_000, 0]);
});

test('a cost on a charter’s days is the yacht’s own until a person puts it on the advance', async () => {
  const core = await startWithBudget({ O01: { annual_minor: 1_000_000 } });
  const { bridge, mcId, sandbox } = core;
  const july = { kind: 'charter', status: 'confirmed', starts_on: '2026-06-01', ends_on: '2026-06-08' };
  logForAurelia(sandbox, 'rec.period', 'qz:rec:july', july);
  await core.sync();
  pay(core, 'bunker', 'Fuel & bunkering', { amount: -900, date: '2026-06-05' });
  pay(core, 'before', 'Fuel & bunkering', { amount: -100, date: '2026-05-05' });
  const line = async () => (await bridge.budget2Report(mcId, 2026))?.lines[0];
  const offered = () => bridge.budget2AdvanceCosts(mcId, 2026, 'qz:rec:july');
  expect(await line()).toMatchObject({ paid_minor: 100_000, apa_minor: 0 });
  const [cost] = await offered();
  expect([cost, (await offered()).length]).toMatchObject([{ amount_minor: 90_000, charged: false }, 1]);
  const charge = (charged: boolean, target = cost?.target ?? '') =>
    bridge.budget2ChargeAdvance(mcId, 2026, 'qz:rec:july', [target], charged);
  // The books are closed up to the very day of the cost, so the charge is refused. Lifting the
  // lock lets the same call through.
  await bridge.p3Lock(mcId, '2026-06-05');
  expect(await charge(true)).toMatchObject({ code: 2885 });
  await bridge.p3Lock(mcId, null);
  expect(await charge(true)).toEqual({ ok: true });
  // Charging moves the 900 from the yacht's own cost to the advance within the same line; the 100
  // from before the charter stays where it was.
  expect([await line(), await offered()]).toMatchObject([
    { paid_minor: 10_000, apa_minor: 90_000 },
    [{ charged: true }],
  ]);
  expect(await charge(true, 'qz:txn:other')).toMatchObject({ ok: false });
  await charge(false);
  expect(await line()).toMatchObject({ paid_minor: 100_000, apa_minor: 0 });

  // Also what the budget has no line for, unless its category says that it can't be for the guests.
  pay(core, 'flowers', 'Shopping & retail', { amount: -70, date: '2026-06-04' });
  // The salary falls within the charter's days too, but its category keeps it from being offered.
  // It still counts as unbudgeted.
  pay(core, 'salary', 'Payroll & crew', { amount: -400, date: '2026-06-04' });
  const ice = { state: 'posted', kind: 'expense', date: '2026-06-03', currency: 'EUR', amount_minor: -6000 };
  logForAurelia(sandbox, 'cash.move', 'qz:cash:ice', ice);
  logForAurelia(sandbox, 'cash.move', 'qz:cash:lost', { ...ice, kind: 'adjust', amount_minor: -500 });
  await core.sync();
  const unbudgeted = async () => (await bridge.budget2Report(mcId, 2026))?.totals.unbudgeted_minor;
  // What a count found missing is offered to nobody.
  expect(await unbudgeted()).toBe(53_500);
  expect((await offered()).map(({ amount_minor }) => amount_minor)).toEqual([90_000, 7000, 6000]);
  expect(await charge(true, 'qz:cash:ice')).toEqual({ ok: true });
  expect([await unbudgeted(), (await offered()).map(({ charged }) => charged)]).toEqual([47_500, [false, false, true]]);
  await charge(false, 'qz:cash:ice');
  expect([await unbudgeted(), (await offered()).length]).toEqual([53_500, 3]);
  // With a category the ice finds the fuel line by itself, so the unbudgeted sum drops by the same
  // 6000 as when it was charged to the advance.
  logForAurelia(sandbox, 'cash.move', 'qz:cash:ice', { ...ice, category: 'Fuel & bunkering' });
  await core.sync();
  expect(await unbudgeted()).toBe(47_500);
});

test('a charterer can be charged with what was for the guests, wherever it is filed', async () => {
  const core = await startWithBudget({ P06: { match: { counterparties: ['Marina'] } } });
  const charter = { kind: 'charter', status: 'confirmed', starts_on: '2026-06-01', ends_on: '2026-06-08' };
  logForAurelia(core.sandbox, 'rec.period', 'qz:rec:june', charter);
  await core.sync();
  const date = '2026-06-02';
  pay(core, 'visitor’s berth', 'Berthing & port', { amount: -90, partnerName: 'Marina', date });
  pay(core, 'port agent', 'Agency & management', { amount: -80, date });
  pay(core, 'hired toys', REPAIRS, { amount: -70, date });
  pay(core, 'wages', 'Payroll & crew', { amount: -60, date });
  // It has the same category as the wages above, and only the narrative tells that it was the
  // guests' money. That is why the 9500 is offered and the 6000 is not.
  pay(core, 'left to the crew', 'Payroll & crew', { amount: -95, narrative: 'Gratuity, rest of the APA', date });
  const offered = await core.bridge.budget2AdvanceCosts(core.mcId, 2026, 'qz:rec:june');
  expect(offered.map(({ amount_minor }) => amount_minor).sort()).toEqual([7000, 8000, 9000, 9500]);
});

test('cash that the guests got back from the yacht’s own box is no cost, but can be put on their advance', async () => {
  const { bridge, mcId, sandbox, sync } = await startWithBudget(LINES);
  const charter = { kind: 'charter', status: 'confirmed', starts_on: '2026-06-01', ends_on: '2026-06-08' };
  logForAurelia(sandbox, 'rec.period', 'qz:rec:june', charter);
  // Given back on the day after the charter ended, and still offered for that charter.
  const given = { state: 'posted', kind: 'expense', date: '2026-06-09', currency: 'EUR', amount_minor: -120_000 };
  logForAurelia(sandbox, 'cash.move', 'qz:cash:back', { ...given, category: 'Refunds' });
  await sync();
  const offered = async () => {
    const costs = await bridge.budget2AdvanceCosts(mcId, 2026, 'qz:rec:june');
    const unbudgeted = (await bridge.budget2Report(mcId, 2026))?.totals.unbudgeted_minor;
    return [unbudgeted, ...costs.map(({ amount_minor, charged }) => [amount_minor, charged])];
  };
  expect(await offered()).toEqual([0, [120_000, false]]);
  for (const charged of [true, false]) {
    await bridge.budget2ChargeAdvance(mcId, 2026, 'qz:rec:june', ['qz:cash:back'], charged);
    // The unbudgeted sum stays at zero whether or not it is charged, since this cash never was a
    // cost of the yacht. Only the mark changes, and it can be undone.
    expect(await offered()).toEqual([0, [120_000, charged]]);
  }
});

test('the shared year follows what the service tells of the company, though no data changed', async () => {
  const { bridge, mcId, sandbox } = await startWithBudget(LINES);
  const year = async () => (await yearAsItStands(mcId, 2026))?.input;
  const shown = async () => (await bridge.budget2Report(mcId, 2026))?.plan;
  expect((await year())?.unit_rates).toBeTruthy();
  // Where it is tomorrow.
  const there = { time_zone: 'Pacific/Kiritimati', as_of: '2026-06-16' };
  sandbox.network.budget.timeZones.set(AURELIA, there.time_zone);
  // The new time zone comes along with the comment counts. After this call the report's day has to
  // move to the 16th, although no record changed.
  await bridge.budget2CommentCounts(mcId, 2026);
  expect([await year(), await shown(), await bridge.budget2State(mcId)]).toMatchObject([
    there,
    there,
    { today: there.as_of },
  ]);
  // The company is now of another kind, and `inputOf` gives market rates to vessels only. A shared
  // year that missed this would go on showing them.
  rememberMeBanking({ memberships: [{ company: { uid: AURELIA, kind: { value: 'shore', source: 'admin' } } }] });
  expect((await year())?.unit_rates).toBeNull();
});

test('cash moves, unpaid payroll, the roster and the maintenance jobs', async () => {
  const core = await startWithBudget(LINES);
  const { mcId, sandbox } = core;
  const moves = [
    ['expense', -4500],
    ['refund_in', 1200],
    ['adjust', 300],
    ['sale', 2500],
    ['expense', -900, 'pending'],
  ];
  // Amounts are signed as the box sees them. Of the five moves, three become items: the sale and
  // the pending expense are left out, and a count that found 300 too much shows as -300.
  for (const [index, [kind, amount_minor, state]] of moves.entries()) {
    logForAurelia(sandbox, 'cash.move', `qz:cash:${index}`, {
      kind,
      amount_minor,
      state: state ?? 'posted',
      date: '2026-06-01',
    });
  }
  logForAurelia(sandbox, 'rec.maint', mintQzid('rec'), { kind: 'maint', body: { estimate: { current_minor: 700 } } });
  await core.sync();
  const own = { managed_client_id: mcId };
  for (const [id, monthly_amount] of [
    [1, 3000.5],
    [2, 2000],
  ] as const) {
    insertRow('payroll_contracts', { ...own, id, employee_name: 'Crew', monthly_amount });
    insertRow('payroll_runs', { ...own, id, period: `2026-0${id}`, status: 'approved' });
    const slip = { run_id: id, contract_id: id, period: `2026-0${id}`, net_cents: 250_000, currency: 'EUR' };
    // Only the computed slip of February is still owed; the paid one of January must not appear
    // among the items.
    insertRow('payroll_payslips', { ...own, ...slip, status: id === 1 ? 'paid' : 'computed' });
  }
  // What a colleague earns in dollars is owed at the month’s rate, and in the roster at today’s.
  insertRow('payroll_contracts', { ...own, id: 3, employee_name: 'Crew', monthly_amount: 900, currency: 'USD' });
  const dollars = { run_id: 2, contract_id: 3, period: '2026-02', net_cents: 70_000, currency: 'USD' };
  insertRow('payroll_payslips', { ...own, ...dollars, status: 'computed' });
  expect((await moneyOf(core)).map(({ what, amount_minor }) => [what, amount_minor])).toEqual([
    ['Payroll · February 2026', 250_000],
    ['Payroll · February 2026', 64_173],
    ['Cash spent', 4500],
    ['Refund', 1200],
    ['Count difference', -300],
  ]);
  // The monthly pay is converted and rounded first and then taken twelve times: 3,000.50 and 2,000
  // are 500_050, and the 900 dollars come to 81_863.
  expect(payrollYear(mcId, 'EUR')).toBe((500_050 + 81_863) * 12);
  // A contract that is renewed ahead is one person's pay.
  const mate = { ...own, employee_id: 7, employee_name: 'Mate' };
  insertRow('payroll_contracts', { ...mate, id: 5, monthly_amount: 1000, end_date: '2026-12-31' });
  insertRow('payroll_contracts', { ...mate, id: 6, monthly_amount: 1100, start_date: '2027-01-01' });
  // Both contracts carry the same employee id, so one of them counts, here the renewed one at
  // 1,100. Adding both would pay the mate twice.
  expect(payrollYear(mcId, 'EUR')).toBe((500_050 + 81_863 + 110_000) * 12);
  insertRow('payroll_contracts', { ...own, id: 4, employee_name: 'Crew', monthly_amount: 900, basis: 'net' });
  // One contract agreed as net pay makes the whole figure null, since its true cost isn't known
  // and a sum without it would look complete.
  expect(payrollYear(mcId, 'EUR')).toBeNull();
  expect(maintJobs(mcId)).toEqual([
    { line: null, head: 'P09', status: 'planned', planned_on: null, est_current_minor: 700 },
  ]);
});

test('a bill is checked against the plan whose year holds its day', async () => {
  const core = await startWithBudget({ ...LINES, P11: { annual_minor: 100 } }, { start_month: 4 });
  const { bridge, mcId, ids } = core;
  // The plan's year starts in April, so a day in February 2027 still belongs to the budget of
  // 2026.
  const bill = { amountMinor: 100_000, currency: 'EUR', date: '2027-02-10', category: REPAIRS, state: 'to_review' };
  const ask = (fields = {}) => bridge.budget2BillBudget(mcId, { ...bill, ...fields });
  pay(core, 'first', REPAIRS, { amount: -8500 });
  // 8,500 is spent and the bill would add 1,000, which makes 95 of every 100 of P09's 10,000.
  expect(await ask()).toMatchObject({ line: { qzid: ids.P09 }, check: { level: 'amber', pct_after: 95 } });
  pay(core, 'second', REPAIRS, { amount: -1000 });
  // 9,500 and the bill's 1,000 pass the budget by 500. The check looks at where the line would
  // stand with the bill, not at where it stands now.
  expect((await ask())?.check).toMatchObject({ level: 'over', over_by_minor: 50_000 });
  pay(core, 'third', REPAIRS, { amount: -1000 });
  // An approved bill is already in the line's figures, so it adds nothing, though the line is over
  // by now.
  expect((await ask({ state: 'approved' }))?.check).toMatchObject({ level: 'covered', adds_minor: 0 });
  expect(await ask({ currency: 'USD' })).toMatchObject({ line: { qzid: ids.P09 }, check: null });
  expect(await ask({ line: ids.P03 })).toMatchObject({ why: 'person', check: { level: 'ok', pct_after: 20 } });
  const parts = [{ line: ids.P03, funding: 'owner', amount_minor: 100_000 }];
  const placed = { v: 1, target: 'qz:bill:moved', currency: 'EUR', amount_minor: 100_000, parts };
  logForAurelia(core.sandbox, 'rec.alloc', mintQzid('rec'), placed);
  await core.sync();
  expect(await ask({ id: 'moved' })).toMatchObject({ line: { qzid: ids.P03 }, why: 'person' });
  const shared = [
    { line: ids.P03, funding: 'owner', amount_minor: 25_000 },
    { line: null, funding: 'apa', amount_minor: 75_000 },
  ];
  logBill(core, 'shared', 'to_review', '2027-02-10', { category: REPAIRS });
  logForAurelia(core.sandbox, 'rec.alloc', mintQzid('rec'), { ...placed, target: 'qz:bill:shared', parts: shared });
  await core.sync();
  // Three quarters of this bill are for the advance, so only the owner's 25_000 weighs on P03.
  expect((await ask({ id: 'shared' }))?.check).toMatchObject({ level: 'ok', adds_minor: 25_000 });
  expect((await ask({ line: ids.P11 }))?.check).toMatchObject({ words: 'Lands on no line of the 2026 budget' });
  // The days just before and just after the plan's year. Neither has a plan to check against, so
  // there is no answer at all.
  expect([await ask({ date: '2026-03-31' }), await ask({ date: '2027-04-01' })]).toEqual([null, null]);
  const trip = { kind: 'owner_trip', starts_on: '2026-07-01', ends_on: '2026-07-09' };
  logForAurelia(core.sandbox, 'rec.period', 'qz:rec:trip', trip);
  await core.sync();
  // The same day in March gets an answer once the bill names a trip in July: the trip's year
  // decides, not the bill's date.
  expect(await ask({ date: '2026-03-31', period: 'qz:rec:trip' })).toMatchObject({ line: { qzid: ids.P09 } });
  logBill(core, 'guests', 'to_review', '2026-06-01', {
    budget: { category: 'Fuel & bunkering', period: 'qz:rec:trip', funding: 'apa', line: ids.P03 },
  });
  await core.sync();
  // The stored bill is paid from the advance, and that goes before the line asked for, so there is
  // nothing to check.
  expect(await ask({ id: 'guests', line: ids.P03 })).toMatchObject({ line: null, why: 'apa', check: null });
  // The three payments of 8,500, 1,000 and 1,000 make the 1_050_000 that puts the line over its
  // 10,000.
  expect(await overLines(mcId)).toMatchObject([{ state: 'under' }, { state: 'over', spentMinor: 1_050_000 }]);
});

test('of two lines with one rule, a bill is checked against the one that it then counts on', async () => {
  // The same category on both lines makes a tie. The check and the report must break it alike, or
  // a person would be warned about one line while the bill counts on the other.
  const match = { categories: [REPAIRS] };
  const core = await startWithBudget({ O08: { match, annual_minor: 1 }, P09: { match, annual_minor: 1 } });
  const { bridge, mcId, ids } = core;
  const bill = { amountMinor: 100, currency: 'EUR', date: '2026-06-01', category: REPAIRS };
  expect((await bridge.budget2BillBudget(mcId, bill))?.line?.qzid).toBe(ids.P09);
  logBill(core, 'yard', 'approved', bill.date);
  await core.sync();
  const report = await bridge.budget2Report(mcId, 2026);
  expect(report?.lines.find((line) => line.committed_minor > 0)?.qzid).toBe(ids.P09);
});

test('a move is decided with the payment key over its amount, and its refusal is put in the key’s words', async () => {
  const core = await startWithBudget(LINES);
  const { bridge, mcId, sandbox } = core;
  const move = mintQzid('rec');
  logForAurelia(sandbox, 'rec.budget_move', move, {
    plan: budgetQzid(AURELIA, 2026),
    state: 'asked',
    amount_minor: 123_456,
    asked: { by: null, at: '2026-06-15T10:00:00Z' },
  });
  await core.sync();
  await setUpPaymentKey(core);
  expect((await bridge.budget2Plan(mcId, 2026))?.moves).toMatchObject([{ qzid: move, state: 'asked' }]);
  // The service refuses with a reason in the error's details. The code is passed on as it is,
  // while the reason picks the sentence that the person reads.
  sandbox.failNext('/decide', {
    status: 403,
    body: { error: { details: { why: 'key' }, innererror: { code: 2930 } } },
  });
  expect(await bridge.budget2DecideMove(mcId, 2026, move, 'apply')).toEqual({
    ok: false,
    code: 2930,
    error: KEY_STEP_WORDS.key,
  });
  // The refused request did carry the signed confirmation, so the failure is the service's answer
  // and not a step left out here.
  expect(sandbox.requests('/decide')[0]?.json).toMatchObject({ decision: 'apply', confirm: { v: 1 } });
});

test('the use done counts only the trips of the plan’s year, up to the day', () => {
  const trips = [2025, 2026].map((year) => ({
    qzid: `trip-${year}`,
    rev: 1,
    body: { v: 1, kind: 'owner_trip', starts_on: `${year}-07-01`, ends_on: `${year}-07-10`, guests: 4 } as const,
  }));
  const plan = newPlanBody({ fiscal_year: 2026, kind: 'vessel' });
  // From the 1st to the 3rd is three days, both ends included, and four guests make 12. The trip
  // of 2025 is long over by then; counted too, it would add ten days and forty guest days.
  expect(useDone(trips, plan, '2026-07-03')).toEqual({ owner_days: 3, owner_guest_days: 12, charter_weeks: 0 });
});
