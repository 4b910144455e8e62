/*
 * Runs the core against a sandbox of the service and the bank, mostly through the bridge, and
 * follows cash from the forecast to a funding request, its payment, and the notes drawn at an ATM.
 * The helpers build on each other: a forecast proposes top-ups, a draft is made from one of them,
 * and sending, cancelling and listing work on that draft. Tests move the clock and cut the
 * connection themselves. Fields named minor hold the smallest unit, while bank rows hold whole
 * units, so 20_000 in a row is 2_000_000 in a request.
 */
import { rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, test } from 'vitest';
import type { Bridge } from '#bridge/page-bridge';
import { backgroundIdle } from '#core/base/background';
import { upsertApa, upsertPeriod, upsertReserve } from '#core/budget/store/tables';
import { linkDocument } from '#core/documents/links';
import { listLinks } from '#core/documents/transaction-links';
import { walletQzids } from '#core/ledger/bank-ids';
import { saveWalletAccounts, walletAccounts } from '#core/ledger/wallets';
import { syncRecordsUnderLog } from '#core/sharing/records/sync';
import { sql } from '#core/store/db';
import { ACCOUNTS } from '#sandbox/demo/books/accounts';
import { DEMO_COMPANIES, DEMO_PEOPLE } from '#sandbox/demo/people';
import type { CashAnswer, CashCall } from '#shared/cash/forecast';
import { sumBy } from '#shared/collections';
import { DAY_MS, HOUR_MS, MINUTE_MS, SECOND_MS } from '#shared/days';
import { setUpPaymentKey } from '#testing/addon';
import { startDevice } from '#testing/device';
import { addCompanyHolder, signInToBank } from '#testing/fixtures/bank';
import { logForAurelia } from '#testing/fixtures/budget';
import { startWithCash } from '#testing/fixtures/cash';
import { addDocument, addPayment } from '#testing/fixtures/documents';
import { orderBody } from '#testing/fixtures/order-rows';
import { approvedBill } from '#testing/fixtures/paying';
import { pay } from '#testing/fixtures/payments';
import { MATE } from '#testing/fixtures/payroll';
import { temporaryFolder } from '#testing/folder';
import { readPdf } from '#testing/pdf';
import { signIn, startSignedIn } from '#testing/sign-in';
import { AURELIA } from '#testing/sync-log';
import type { AtmLine } from './atm';
import type { CashQuery } from './forecast/read';
import { parseCashAnswer } from './forecast/records';
import { startFundingDrafts } from './funding/queue';

type Core = Awaited<ReturnType<typeof startWithCash>>;
type Asker = { bridge: Bridge; mcId: number };

/**
 * The end anchor matters: sending and cancelling post to longer paths, and must not be held,
 * failed or counted as drafting.
 */
const DRAFTING = /POST .*\/cashcalls$/;

/**
 * Throws the whole refusal as JSON, so that a step which had to succeed shows its code and words
 * when it does not. The return type is narrowed to the successful answer.
 */
function done<Answer extends { ok: boolean }>(answer: Answer) {
  if (!answer.ok) throw new Error(JSON.stringify(answer));
  return answer as Extract<Answer, { ok: true }>;
}

/**
 * Looks at the answer alone, so one kept from earlier passes as well. That lets a test draft from
 * a forecast while the machine is offline. Tests that expect no answer call the bridge directly.
 */
async function forecast({ bridge, mcId }: Asker, query?: CashQuery): Promise<CashAnswer> {
  const { answer, error } = await bridge.cash(mcId, query);
  if (!answer) throw new Error(String(error));
  return answer;
}

/**
 * Reads a forecast first, because a draft is made from a top-up together with the answer that
 * proposed it. `change` alters that answer before the draft is made, for instance its currency.
 * Waiting for the background work keeps it from running into the test's next step.
 */
async function drafted(core: Asker, index = 0, change: Partial<CashAnswer> = {}) {
  const answer = { ...(await forecast(core)), ...change };
  const topup = answer.topups[index];
  if (!topup) throw new Error('No such top-up is proposed.');
  const { call } = done(await core.bridge.cashcallDraft(core.mcId, topup, answer));
  await backgroundIdle();
  return call;
}

/**
 * Takes the first top-up that is proposed at the time. What was sent before is counted by the
 * forecast, so a second call asks for the next weeks.
 */
async function sent(core: Core) {
  const { id } = await drafted(core);
  return done(await core.bridge.cashcallSend(core.mcId, id, null, 'send it'));
}

/** For €60,000 for the same weeks. */
async function askAsColleague({ sandbox }: Core, { due_on, covers }: Pick<CashCall, 'due_on' | 'covers'>) {
  const { calls } = sandbox.network.cashForecast;
  // Works on the sandbox's service directly and not through the bridge, so the device under test
  // learns of this request only by reading from the service.
  const colleague = sandbox.network.budget.actor(AURELIA, DEMO_PEOPLE.manager.uid);
  const more = { amount_minor: 6_000_000, due_on, ...(covers && { topup: { covers } }) };
  // The inner draft is awaited before the send starts, so the colleague's request is out when this
  // returns. Without `covers` it names no weeks, only the day it is due.
  await calls.send(AURELIA, await calls.draft(AURELIA, more, colleague), colleague);
}

/**
 * Reading the list while online also sends the drafts that wait in the queue, and several tests
 * use it for just that.
 */
async function listed({ bridge, mcId }: Asker) {
  return (await bridge.cashcalls(mcId)).calls;
}

/**
 * The bank's new rows have to be in before the sync, and a request shows as paid only after both.
 */
async function readTheBank(core: Core) {
  await core.clock.run(core.bridge.bankSyncHistory(core.mcId));
  await core.sync();
}

describe('the forecast', () => {
  test('top-ups keep every week at the floor, add up, and are the same at every zoom', async () => {
    const core = await startWithCash();
    // The same forecast at three zooms: seven days, thirteen weeks and four months.
    const [day, week, month] = [
      await forecast(core, { by: 'day' }),
      await forecast(core),
      await forecast(core, { by: 'month' }),
    ];
    expect([day, week, month].map(({ periods }) => periods.length)).toEqual([7, 13, 4]);
    // Sixteen days of spares and the wages leave €105,040 on 30 June; July's spares take it under the floor on the 17th.
    expect(month.periods[0].balance_minor).toBe(10_504_000);
    // Periods count from 1. The first week starts on Monday 15 June, so the fifth starts on 13
    // July and holds the 17th, when the balance falls under the floor of €100,000. The top-up is
    // due on that week's Monday and has to be asked for ten days before.
    expect(week).toMatchObject({ opening: { minor: 15_000_000 }, first_below: 5 });
    expect(week.topups[0]).toMatchObject({ due_on: '2026-07-13', ask_by: '2026-07-03', amount_minor: 5_000_000 });
    for (const { balance_with_topups_minor: balance } of week.periods)
      expect(balance).toBeGreaterThanOrEqual(10_000_000);
    // The parts by which a top-up is explained must come to the money that goes out, or the page
    // would show a sum that does not add up.
    for (const { breakdown, working } of week.topups)
      expect(sumBy(breakdown, ({ minor }) => minor)).toBe(working?.money_out_minor);
    expect([day.topups, month.topups]).toEqual([week.topups, week.topups]);
    // The seven days end with the first week, and the last month ends with the last week, so the
    // balances at those ends must agree whichever zoom is used.
    expect(day.periods.at(-1)?.balance_minor).toBe(week.periods[0].balance_minor);
    expect(month.periods.at(-1)?.balance_with_topups_minor).toBe(week.periods.at(-1)?.balance_with_topups_minor);

    // A floor of €120,000 is reached sooner, so the first top-up moves from 13 July to 22 June and
    // is for €20,000. Without a floor there is nothing to fall under, and no top-up is proposed.
    done(await core.bridge.cashRules(core.mcId, { floor_minor: 12_000_000 }));
    expect((await forecast(core)).topups[0]).toMatchObject({ due_on: '2026-06-22', amount_minor: 2_000_000 });
    done(await core.bridge.cashRules(core.mcId, { floor_minor: null }));
    expect(await forecast(core)).toMatchObject({ floor_minor: null, topups: [], first_below: null });
  });

  test('what was asked for on a Tuesday is not asked for again because of Monday', async () => {
    const core = await startWithCash();
    // The clock starts on Monday 15 June, so this is Tuesday the 16th, inside a week that has
    // already begun.
    await core.clock.jump(DAY_MS);
    // The floor of €160,000 is above the opening €150,000, so money is short at once and the
    // request is due the same day. That request must count for the whole week, though it is due
    // after its Monday. The next top-up is then the one of 13 July.
    done(await core.bridge.cashRules(core.mcId, { floor_minor: 16_000_000 }));
    expect((await sent(core)).call).toMatchObject({ due_on: '2026-06-16' });
    const { topups } = await forecast(core);
    expect(topups[0]).toMatchObject({ due_on: '2026-07-13', amount_minor: 5_000_000 });
  });

  test('what was paid of a bill ahead is told, as the service counts the bill whole', async () => {
    const core = await startWithCash();
    const { bridge, clock, mcId } = core;
    // The sync comes first, so that the forecast is asked for after the service has the newest
    // bills and links.
    const leftOut = async () => {
      await core.sync();
      return (await clock.run(bridge.cash(mcId))).leftOut;
    };
    // The bill is for €1,180. Approval alone leaves nothing to tell, the first payment of 590 is
    // told as €590.00, and the second makes it €1,180.00. Once the bill itself is marked as paid
    // outside, the service no longer counts it and the note goes.
    const { id, invoiceId } = await approvedBill(core);
    expect(await leftOut()).toBeNull();
    linkDocument(invoiceId, addPayment(mcId, 'half', 590, { date: '2026-06-15' }));
    expect(await leftOut()).toContain('€590.00 to ');
    linkDocument(invoiceId, addPayment(mcId, 'rest', 590, { date: '2026-06-15' }));
    expect(await leftOut()).toContain('€1,180.00 to ');
    done(await clock.run(bridge.billPay(mcId, id, { method: 'outside' })));
    expect(await leftOut()).toBeNull();

    const inPounds = { currency: 'GBP', date: '2026-06-15' };
    // The bill and its payment are in pounds but the note is in euros. The pattern leaves the
    // digits after the first open, so the test does not hang on an exchange rate.
    const abroad = await approvedBill(core, { number: 'LDN-7', total: 1000, currency: 'GBP' });
    linkDocument(abroad.invoiceId, addPayment(mcId, 'pounds', 1000, inPounds));
    expect(await leftOut()).toMatch(/^€1,\d{3}\.\d\d to .* was paid already/);
  });

  test('what a slip has paid of an order is told, as the service still waits for its bill', async () => {
    const core = await startWithCash();
    const { bridge, clock, mcId, sandbox } = core;
    // Orders belong to provisioning, which has to be on for this company before the order is
    // logged.
    sandbox.network.provisioning.turnOn(AURELIA);
    // The order's amount is in minor units and the slip's total in whole ones: 120_000 and 1200
    // are the same sum.
    const order = orderBody(120_000, {
      number: 'AUR-DEC-0001',
      dept: 'deck',
      supplier_name: 'ABC Foods Ltd',
      approvals: [{ at: '2026-06-12T08:00:00Z' }],
      deliver: { from: '2026-06-15T08:00:00Z' },
    });
    logForAurelia(sandbox, 'prov.order', 'qz:prov:covers', order);
    await core.sync();
    // The order by itself gives no note. That makes sure the later one comes from the slip.
    expect((await clock.run(bridge.cash(mcId))).leftOut).toBeNull();
    // No order number stands on the slip. It has to be recognised by its supplier, written here in
    // capitals and without 'Ltd', and by its total. The note therefore says 'seems to'.
    const slip = { document_type: 'receipt', vendor_name: 'ABC FOODS', issue_date: '2026-06-15', total: 1200 };
    linkDocument(addDocument(mcId, slip), addPayment(mcId, 'till', 1200, { date: '2026-06-15' }));
    expect((await clock.run(bridge.cash(mcId))).leftOut).toMatch(
      /^€1,200.00 of AUR-DEC-0001 seems to have been paid already/,
    );
  });

  test('a charterer’s advance on the company’s only account is told, as the service counts it as the company’s', async () => {
    const core = await startWithCash();
    const { bridge, clock, mcId } = core;
    const leftOut = async () => (await clock.run(bridge.cash(mcId))).leftOut;
    const charter = { kind: 'charter', name: 'Sloane', starts_on: '2026-07-04', ends_on: '2026-07-11' };
    // A charter without an advance gives no note. The €30,000 received for it does, while there is
    // just one account on which it can lie.
    upsertPeriod(mcId, 'qz:period:july', 1, charter);
    expect(await leftOut()).toBeNull();
    const received = [{ minor: 3_000_000, on: '2026-06-12' }];
    upsertApa(mcId, 'qz:apa:july', 1, { period: 'qz:period:july', currency: 'EUR', received });
    expect(await leftOut()).toMatch(/^Up to €30,000.00 of the operating account/);
    const [main] = walletAccounts(mcId);
    if (!main) throw new Error('No account');
    // With a second account the advance may lie apart from the company's money, so the note goes.
    // It comes back below, when that account turns out to be the reserve's.
    saveWalletAccounts(mcId, [main, { ...main, number: 'MT00APA', master: false }]);
    expect(await leftOut()).toBeNull();
    // The other one may be the reserve's.
    const account = walletQzids(mcId)?.accounts.MT00APA;
    upsertReserve(mcId, 'qz:rec:reserve', 1, { target_annual_minor: 1, account });
    expect(await leftOut()).toMatch(/^Up to/);
  });

  test('what was paid ahead of a bill in krónur is told in krónur', async () => {
    // Krónur have no smaller unit in use, so the amounts are whole and the text has no decimals.
    // The pattern takes any white space after the code, a no-break space included.
    const core = await startWithCash({ currency: 'ISK' });
    const { invoiceId } = await approvedBill(core, { total: 500_000, currency: 'ISK' });
    linkDocument(invoiceId, addPayment(core.mcId, 'part', 200_000, { currency: 'ISK', date: '2026-06-15' }));
    await core.sync();
    expect((await core.clock.run(core.bridge.cash(core.mcId))).leftOut).toMatch(/^ISK\s200,000 to /);
  });

  test('approved wages are owed until they are paid, beside the next month’s', async () => {
    const core = await startWithCash();
    const { bridge, mcId, clock } = core;
    // The payroll of the first two months in the forecast. The records are synced before the rest,
    // so that an approval or a payment made just now is counted.
    const wages = async () => {
      await clock.run(syncRecordsUnderLog(mcId));
      await core.sync();
      const { periods } = await forecast(core, { by: 'month' });
      return periods
        .slice(0, 2)
        .map(({ items }) => sumBy(items, ({ group, minor }) => (group === 'payroll' ? minor : 0)));
    };
    await bridge.payrollContractSave(mcId, { ...MATE, monthlyAmount: 30_000 });
    const run = await bridge.payrollRunCompute(mcId, '2026-06');
    await bridge.payrollRunApprove(mcId, run.id);
    // On 15 June both months stand at €40,000. On the 29th June is down to the approved €30,000.
    // On 2 July the first month is July, with its own 40,000 and the 30,000 still owed, which
    // makes 7,000,000. Once the payslip is paid, July is back at 4,000,000.
    expect(await wages()).toEqual([4_000_000, 4_000_000]);
    await clock.jump(14 * DAY_MS);
    expect(await wages()).toEqual([3_000_000, 4_000_000]);
    await clock.jump(3 * DAY_MS);
    expect(await wages()).toEqual([7_000_000, 4_000_000]);
    // The report must agree with the forecast: wages that are approved but not paid count as
    // committed.
    const report = await bridge.p3Report(mcId, 2026);
    expect(report.ok && report.data.sections.year.committed_minor).toBe(3_000_000);

    // The payslip can be paid only from a connected bank, and it is issued before its payment is
    // drafted. The order of these steps follows what each one takes from the one before.
    await signInToBank(core, core, mcId, core.holder);
    const { id = 0 } = run.payslips[0] ?? {};
    await bridge.payrollPayslipIssue(mcId, id);
    const { draft } = await bridge.payrollPayslipPayDraft(mcId, id);
    const sent = await pay(core, core, mcId, { ...draft, fromAccount: ACCOUNTS.aurelia.main.number });
    expect(sent).toMatchObject({ status: 'executed' });
    expect(await wages()).toEqual([4_000_000, 4_000_000]);
  });

  test('the last good answer is confirmed by its tag, and stands in for one that does not come', async () => {
    const core = await startWithCash();
    const { sandbox, mcId, clock } = core;
    const first = await core.bridge.cash(mcId);
    // The minute makes the second answer's time differ from the first. The content is the same and
    // is not sent again, but `at` and as_of_at move on, as the figures were confirmed just now.
    await clock.advance(MINUTE_MS);
    const confirmed = await core.bridge.cash(mcId);
    const as_of_at = new Date(confirmed.at ?? 0).toISOString();
    expect(confirmed).toMatchObject({ notModified: true, kept: false, answer: { ...first.answer, as_of_at } });
    expect(confirmed.at).toBeGreaterThan(first.at ?? 0);

    const kept = { kept: true, at: confirmed.at, answer: confirmed.answer };
    // This answer comes with status 200 but holds no more than a date. It must not take the place
    // of the good one, which is shown with the error beside it.
    sandbox.failNext('GET /budget/cash', { status: 200, body: { data: { as_of: '2026-06-15' } } });
    expect(await core.bridge.cash(mcId)).toMatchObject({
      ...kept,
      error: expect.stringContaining('could not be read'),
    });
    // After a restart without a connection the answer can come only from what was stored on the
    // device.
    await core.restart();
    core.host.machine.online = false;
    expect(await core.bridge.cash(mcId)).toMatchObject({ ...kept, error: expect.stringContaining('No connection') });
    // An answer is kept for the query it was given to. The view by day was not asked for before,
    // so nothing stands in for it.
    expect(await core.bridge.cash(mcId, { by: 'day' })).toMatchObject({ answer: null, kept: false, at: null });
    core.host.machine.online = true;
    // Forcing asks for the full answer again and not just for a confirmation by its tag.
    expect(await core.bridge.cash(mcId, { force: true })).toMatchObject({ notModified: false, error: null });
  });

  test('says what a yacht still lacks, and nothing to an outsider', async () => {
    const { bridge, sandbox, mcId } = await startSignedIn({ companies: ['aurelia'] });
    // The refusals come in order: first the budget itself is not turned on, and then there is no
    // operating account.
    expect(await bridge.cash(mcId)).toMatchObject({ answer: null, code: 2870 });
    sandbox.network.budgetPilot.turnOn(AURELIA);
    expect(await bridge.cash(mcId)).toMatchObject({
      code: 2926,
      error: expect.stringContaining('No operating account'),
    });
    expect(await bridge.cashSeat(mcId)).toMatchObject({ prepare: true, owner: 'Helena Voss' });
    // Half added to the id makes one that belongs to no company, and so to nobody who is signed
    // in.
    expect(await bridge.cashSeat(mcId + 0.5)).toMatchObject({ readOnly: true, read: false });
  });

  test('an unreadable member is dropped by itself, and a field falls back to its default', () => {
    // `first` comes as a text and is still read, and it gives the top-up its period 2.
    const covers = { first: '2', last: 3, from: '2026-03-09', to: '2026-03-22' };
    // What lacks something essential is dropped: the period without an end, the top-up without an
    // amount and the null request. What is kept gets defaults: '15.5' is no whole amount and
    // becomes 0, 'paid' is no known state and becomes 'drafted', and ask_by takes the due date.
    // The window and the fiscal year are worked out from the dates that could be read.
    const answer = parseCashAnswer({
      as_of: '2026-03-01T09:00:00Z',
      as_of_at: 'soon',
      inputs_sha: 'a',
      periods: [{ starts: '2026-03-02' }, { starts: '2026-03-02', ends: '2026-03-08', balance_minor: '15.5' }],
      topups: [{ due_on: '2026-03-09', amount_minor: '1500', covers }, { due_on: '2026-03-09' }],
      requests: [{ id: 'x', state: 'paid', amount_minor: 1, due_on: '2026-03-09' }, null],
    });
    expect(answer).toMatchObject({
      as_of: '2026-03-01',
      as_of_at: null,
      fiscal_year: 2026,
      window: { from: '2026-03-02', horizon_to: '2026-03-08' },
      periods: [{ label: '2026-03-02', balance_minor: 0 }],
      topups: [{ amount_minor: 1500, period: 2, ask_by: '2026-03-09', confidence: 'medium' }],
      requests: [{ state: 'drafted', currency: 'EUR', rev: 1 }],
    });
  });
});

describe('a funding request', () => {
  test('is sent by the manager, paid by the owner from her own To Pay, and received', async () => {
    const core = await startWithCash();
    const { bridge, clock, sandbox, mcId } = core;
    const { call, reference, payLink } = await sent(core);
    expect(reference).toMatch(/^QZ-/);
    expect(await listed(core)).toMatchObject([{ state: 'sent', pay: { url: payLink, paid_at: null } }]);
    // Once sent, the request counts as money to come, so the first top-up is for later weeks.
    expect((await forecast(core)).topups[0]?.due_on).not.toBe(call.due_on);
    // A second send is refused, or the owner could be asked twice for the same money.
    expect(await bridge.cashcallSend(mcId, call.id, null)).toMatchObject({ ok: false, code: 2912 });
    // The paper is read back from the PDF to make sure that the reference is printed on it. The
    // owner's bank transfer is matched by that reference.
    const paper = done(await clock.run(bridge.payreqDocument(mcId, call.pdf?.doc ?? '')));
    const file = join(temporaryFolder(), 'request.pdf');
    writeFileSync(file, paper.dataUrl?.split(',')[1] ?? '', 'base64');
    expect(JSON.stringify(await readPdf(file))).toContain(reference);

    // The owner works on a device of her own, with the yacht and her personal company both open to
    // her. On the yacht she may read, but neither prepare nor change the rules, and she cannot
    // cancel what the manager asked for.
    const owner = await startDevice(core, { jobs: true });
    const { mcIdOf } = await signIn(owner, sandbox, 'owner');
    const [yacht, personal] = [mcIdOf('aurelia'), mcIdOf('personal')];
    expect(await owner.bridge.cashSeat(yacht)).toMatchObject({ read: true, prepare: false, rules: false });
    expect(await owner.bridge.cashcallCancel(yacht, call.id, 'No')).toMatchObject({ ok: false, code: 2095 });
    // The demo account calls its balance `reserve`, while the bank fixture takes it as `amount`.
    // It is renamed here and the other fields are passed on.
    const { reserve: amount, ...account } = ACCOUNTS.personal.main;
    const { holder } = await addCompanyHolder(core, {
      username: 'helena',
      profile: { companyName: DEMO_COMPANIES.personal.name },
      accounts: [{ ...account, amount }],
    });
    await signInToBank(core, owner, personal, holder);
    await setUpPaymentKey(owner);
    // The request reaches the owner as a bill of her personal company. If there were none, the
    // empty id would make the next expectation fail.
    const bill = sandbox.network.bills.of(DEMO_COMPANIES.personal.uid)[0]?.id ?? '';
    expect(await owner.bridge.billGet(personal, bill)).toMatchObject({ bill: { payreq: { purpose: 'funding' } } });
    done(await owner.bridge.billAct(personal, bill, 'decide', { decision: 'approve' }));
    const order = { method: 'bank', fromAccount: account.number };
    const { payment } = done(await clock.run(owner.bridge.billPay(personal, bill, order)));
    if (!payment) throw new Error('No payment was ordered.');
    // The bill's own idempotency key goes along, so that the payment belongs to the order just
    // made.
    await pay(core, owner, personal, payment, payment.idempotencyKey);
    await clock.advance(MINUTE_MS);
    // Paid is not yet received. The request names the account it was paid from but stays 'sent'
    // until the money shows at the yacht's own bank.
    expect(await listed(core)).toMatchObject([{ state: 'sent', pay: { paid_from: 'personal' } }]);

    await readTheBank(core);
    expect(await listed(core)).toMatchObject([
      { state: 'received', left_minor: 0, received: [{ minor: 5_000_000 }], pay: { url: null, payer: 'Helena Voss' } },
    ]);
  });

  test('that is part paid is cancelled only with a reason, keeps what came and leaves To Pay', async () => {
    const core = await startWithCash();
    const { bridge, sandbox, mcId, holder } = core;
    const { call, reference } = await sent(core);
    const account = ACCOUNTS.aurelia.main.number;
    // €20,000 of the €50,000 arrives with the reference in its text, so it is booked on the
    // request by itself and €30,000 is left.
    holder.addRows([{ account, date: '2026-06-15', amount: 20_000, narrative: `Top-up ${reference}` }]);
    await readTheBank(core);
    expect(await listed(core)).toMatchObject([{ state: 'part_paid', left_minor: 3_000_000 }]);

    // Spaces are no reason. One is needed here because money has come in. A longer one is cut to
    // 500 characters, and the record keeps what was received and what was left.
    expect(await bridge.cashcallCancel(mcId, call.id, '  ')).toMatchObject({ ok: false, code: 2873 });
    const { cancelled } = done(await bridge.cashcallCancel(mcId, call.id, 'x'.repeat(600))).call;
    expect(cancelled).toMatchObject({ received_minor: 2_000_000, left_minor: 3_000_000, reason: 'x'.repeat(500) });
    // The bill must leave the owner's To Pay with the cancelled request, or she could still pay
    // it.
    expect(sandbox.network.bills.of(DEMO_COMPANIES.personal.uid)).toMatchObject([{ state: 'withdrawn' }]);
  });

  test('that the owner seems to have paid without its reference says so', async () => {
    const core = await startWithCash();
    const { call } = await sent(core);
    const account = ACCOUNTS.aurelia.main.number;
    const transfer = { account, date: '2026-06-15', partnerName: 'Helena Voss' };
    // None of these is taken for the payment. The first carries another reference, the second is
    // for €30,000 and not €50,000, and the third is dated before the request was sent.
    core.holder.addRows([
      { ...transfer, amount: 50_000, narrative: 'Top-up QZ-000000' },
      { ...transfer, amount: 30_000, narrative: 'For July' },
      { ...transfer, date: '2026-06-12', amount: 50_000, narrative: 'For June' },
    ]);
    await readTheBank(core);
    expect(await listed(core)).toEqual([expect.not.objectContaining({ unnamed: expect.anything() })]);

    // €15 short of the sum is close enough for a bank's fee. It is still a guess, so the transfer
    // is only pointed out: the state stays 'sent' and the whole €50,000 is left.
    core.holder.addRows([{ ...transfer, amount: 49_985, narrative: 'For July, less the bank’s fee' }]);
    await readTheBank(core);
    const unnamed = { minor: 4_998_500, on: '2026-06-15' };
    expect(await listed(core)).toMatchObject([{ state: 'sent', left_minor: 5_000_000, unnamed }]);
    // The next one asks for the same sum. Whoever cancels the first has not been paid the second.
    await sent(core);
    const next = expect.not.objectContaining({ unnamed: expect.anything() });
    // Two requests for the same sum are open and one transfer fits both. It is shown on the
    // earlier one alone.
    expect(await listed(core)).toEqual([expect.objectContaining({ unnamed }), next]);
    done(await core.bridge.cashcallCancel(core.mcId, call.id, 'Paid without its reference'));
    // The transfer was used up by the cancelled request. Were it free again, the second would
    // wrongly look paid.
    expect(await listed(core)).toEqual([next, next]);

    // From an account of the company itself, at a bank that isn't connected.
    core.holder.addRows([{ ...transfer, type: 'TOPUP', partnerName: DEMO_COMPANIES.aurelia.name, amount: 50_000 }]);
    await readTheBank(core);
    // Makes sure that the row was in fact filed as an internal transfer. Without this the next
    // expectation would not show that such a row can count as the owner's payment.
    expect(sql("SELECT count(*) FROM bank_transactions WHERE category = 'Internal transfer'").pluck().get()).toBe(1);
    expect(await listed(core)).toEqual([
      next,
      expect.objectContaining({ unnamed: { minor: 5_000_000, on: transfer.date } }),
    ]);
  });

  test('that several owners seem to have paid in shares says so, once these come to it', async () => {
    const core = await startWithCash();
    await sent(core);
    // Adds one row and reads the bank at once, so that the list can be checked after each payment.
    const pays = (partnerName: string, amount: number, type?: string) => {
      const account = ACCOUNTS.aurelia.main.number;
      const narrative = 'Funding, third quarter';
      core.holder.addRows([{ account, date: '2026-06-15', partnerName, amount, narrative, type }]);
      return readTheBank(core);
    };
    await pays('Helena Voss', 20_000);
    // The company's own, from another bank.
    await pays(DEMO_COMPANIES.aurelia.name, 1500, 'TOPUP');
    await pays('Luka Peric', 20_000);
    // The two owners have paid €40,000 together. The company's own €1,500 is no share, and the sum
    // is short of €50,000 either way.
    expect(await listed(core)).toEqual([expect.not.objectContaining({ unnamed: expect.anything() })]);
    // 20,000, 20,000 and 10,000 come to the €50,000 asked for, so the three are now named
    // together.
    await pays('Peric Gradnja d.o.o.', 10_000);
    expect(await listed(core)).toMatchObject([{ unnamed: { minor: 5_000_000, on: '2026-06-15', parts: 3 } }]);

    // What pays the first whole is no share of one for €60,000 that is due before it.
    await askAsColleague(core, { due_on: '2026-06-22', covers: null });
    await pays('Helena Voss', 50_000);
    const unnamed = { minor: 5_000_000, on: '2026-06-15' };
    // The entry has no `parts`: one payment now covers the request, and the three shares are no
    // longer named.
    expect((await listed(core)).flatMap((call) => call.unnamed ?? [])).toEqual([unnamed]);
  });

  test('that the owner declines says so', async () => {
    const core = await startWithCash();
    const { call } = await sent(core);
    expect(await listed(core)).toMatchObject([{ state: 'sent', pay: { declined: false } }]);
    const { bills } = core.sandbox.network;
    // The owner's bills are denied on the service itself. The request does not change its state by
    // this and only its payment says 'declined', so the manager can still see that it was sent.
    for (const bill of bills.of(DEMO_COMPANIES.personal.uid)) bills.move(bill, 'denied', 'denied', null);
    expect(await listed(core)).toMatchObject([{ state: 'sent', pay: { declined: true } }]);

    // Also while only the newest payment requests can be read.
    await askAsColleague(core, call);
    // One request to a page, and a failure for every page after the first, leave just the
    // colleague's newer one readable. The decline of the older one must still be told.
    core.sandbox.network.payreqs.settings.pageSize = 1;
    core.sandbox.failNext(({ path, query }) => path.endsWith('/payreqs') && Boolean(query.cursor), { status: 503 });
    expect((await listed(core)).find(({ id }) => id === call.id)?.pay?.declined).toBe(true);
  });

  test('goes by e-mail to an owner without a personal account', async () => {
    const core = await startWithCash();
    const { bridge, sandbox, mcId } = core;
    // Turns the owner's personal company into one of another type, so that no personal account is
    // left to which the request could go.
    sandbox.network.directory.company(DEMO_COMPANIES.personal.uid).type = 'holding';
    const { id } = await drafted(core);
    // Without an address the send is refused in words that ask for one. With an address it goes
    // out, trimmed of its spaces, and is marked as not linked to an account.
    expect(await bridge.cashcallSend(mcId, id, null)).toMatchObject({
      code: 2889,
      error: expect.stringContaining('e-mail'),
    });
    expect(await bridge.cashcallSend(mcId, id, { email: ' h@voss.example ' })).toMatchObject({
      call: { state: 'sent', to: { email: 'h@voss.example', linked: false } },
    });
  });

  test('sent or cancelled without an answer is listed as the service has it', async () => {
    const core = await startWithCash();
    const { bridge, sandbox, mcId } = core;
    const { id } = await drafted(core);
    // Shows what the device has stored, as it reads without a connection. The background work has
    // to end first, because it is what fetches the service's state after a lost answer.
    const stored = async () => {
      await backgroundIdle();
      core.host.machine.online = false;
      const calls = await listed(core);
      core.host.machine.online = true;
      return calls;
    };
    // The request arrives but its answer does not. The caller hears that it is offline, although
    // the service has sent the request, and the list must follow the service.
    sandbox.dropNext(/\/send$/);
    expect(await bridge.cashcallSend(mcId, id, null)).toMatchObject({ ok: false, offline: true });
    expect(await stored()).toMatchObject([{ state: 'sent' }]);
    sandbox.dropNext(/\/cancel$/);
    expect(await bridge.cashcallCancel(mcId, id, 'Not needed')).toMatchObject({ ok: false, offline: true });
    expect(await stored()).toMatchObject([{ state: 'cancelled' }]);
    // When the list is refused, the stored one is shown together with the error and not an empty
    // page.
    sandbox.failNext('GET /budget/cashcalls', { status: 403 });
    const kept = { calls: [{ state: 'cancelled' }], kept: true, error: expect.any(String) };
    expect(await bridge.cashcalls(mcId)).toMatchObject(kept);
  });

  test('drafted offline outlasts a restart, a busy service and a lost answer, and arrives once', async () => {
    const core = await startWithCash();
    const { sandbox, mcId } = core;
    // The forecast is read while there is a connection, since the drafts below are made from the
    // kept answer.
    await forecast(core);
    core.host.machine.online = false;
    await drafted(core);
    // Both drafts are for the same weeks, so the second replaces the first in the queue. Its
    // currency tells them apart.
    const { id } = await drafted(core, 0, { currency: 'USD' });
    await core.restart();
    core.host.machine.online = false;
    expect(await listed(core)).toMatchObject([{ id, queued: true, state: 'drafted', currency: 'USD' }]);

    core.host.machine.online = true;
    // Whoever uses this Mac meanwhile neither sends it nor has it refused.
    await signIn(core, sandbox, 'captain');
    await listed(core);
    await signIn(core, sandbox, 'manager');
    // A waiting draft is not yet known to the service and cannot be sent. The id it has now is the
    // device's own, and one from the service takes its place once it arrives.
    expect(await core.bridge.cashcallSend(mcId, id, null)).toMatchObject({ error: expect.stringContaining('waiting') });
    // A busy service is a reason to try again, so the draft stays in the queue.
    sandbox.failNext(DRAFTING, { status: 503 });
    expect(await listed(core)).toMatchObject([{ id, queued: true }]);
    // This time the draft arrives and the answer is lost. Repeating it must not make a second
    // request, which is why the next list holds a single one.
    sandbox.dropNext(DRAFTING);
    await listed(core);
    expect(await listed(core)).toMatchObject([{ id: expect.stringMatching(/^qz:rec:/) }]);
    await listed(core);
    // One attempt was turned away by the busy service, one lost its answer and one succeeded. The
    // captain's list and the last one add none.
    expect(sandbox.requests(DRAFTING)).toHaveLength(3);
  });

  test('drafted offline goes out with the next connection, though nobody opens Cash', async () => {
    const core = await startWithCash();
    const { bridge, clock, mcId, sandbox } = core;
    // Starts the timed sending of waiting drafts. Nothing in this test reads the list, so the
    // draft can go out by no other way.
    startFundingDrafts();
    await forecast(core);
    core.host.machine.online = false;
    await drafted(core);
    const heard: number[] = [];
    // Listens from after the draft was made, so the one call it hears is for the draft's arrival.
    // A page that is open can then show it.
    bridge.onCashChanged((company) => heard.push(company));
    await clock.advance(MINUTE_MS);
    expect(sandbox.requests(DRAFTING)).toEqual([]);
    core.host.machine.online = true;
    await clock.advance(MINUTE_MS);
    expect(sandbox.requests(DRAFTING)).toHaveLength(1);
    expect(heard).toEqual([mcId]);
  });

  test('takes the place of an earlier draft for the same weeks, also when it was made offline', async () => {
    const core = await startWithCash();
    const { bridge, mcId, clock } = core;
    const first = await drafted(core);
    // This one is for later weeks. It must survive when the first is replaced.
    const { id: later } = await drafted(core, 1);
    const afterNewFloor = async (floor_minor: number) => {
      // The minute puts the next draft clearly after the one before it. The new forecast is read
      // here, as the draft is made from it.
      await clock.advance(MINUTE_MS);
      done(await bridge.cashRules(mcId, { floor_minor }));
      await forecast(core);
    };
    // With a floor of €104,000 the money is short two weeks sooner, and the top-up moves from 13
    // July to 29 June. It still covers weeks of the first draft, which is therefore cancelled with
    // the reason that names its successor.
    await afterNewFloor(10_400_000);
    const second = await drafted(core);
    expect([first.due_on, second.due_on]).toEqual(['2026-07-13', '2026-06-29']);
    const calls = await listed(core);
    expect(calls.filter(({ state }) => state === 'drafted').map(({ id }) => id)).toEqual([later, second.id]);
    expect(calls[0]?.cancelled?.reason).toBe('Replaced by the draft of €50,000.00');

    await afterNewFloor(10_000_000);
    core.host.machine.online = false;
    await drafted(core);
    core.host.machine.online = true;
    // The draft made offline replaces the second one when it arrives. The one for later weeks is
    // untouched, and the replaced ones stay in the list as cancelled.
    expect((await listed(core)).map(({ state }) => state)).toEqual(['cancelled', 'drafted', 'cancelled', 'drafted']);
  });

  test('is not drafted from a forecast that is older than what a colleague has asked for the same weeks', async () => {
    const core = await startWithCash();
    const { bridge, mcId, clock } = core;
    // This answer is held on to while the colleague asks, so that it becomes out of date.
    const old = await forecast(core);
    const topup = old.topups[0] ?? expect.unreachable();
    await clock.advance(MINUTE_MS);
    await askAsColleague(core, topup);
    await clock.advance(MINUTE_MS);
    core.host.machine.online = false;
    // Offline nobody can know of the colleague's request, so the draft is accepted for now. It is
    // dropped when the queue is sent, and with a connection the same draft is refused at once.
    done(await bridge.cashcallDraft(mcId, topup, old));
    core.host.machine.online = true;
    expect(await listed(core)).toMatchObject([{ amount_minor: 6_000_000, state: 'sent' }]);
    expect(await bridge.cashcallDraft(mcId, topup, old)).toMatchObject({
      ok: false,
      error: expect.stringContaining('asked for €60,000.00 for the same weeks'),
    });
    // More may be needed, as the newer forecast then says.
    done(await bridge.cashcallDraft(mcId, topup, await forecast(core, { force: true })));
  });

  test('is not sent while nobody can say whether the owner was asked already', async () => {
    const core = await startWithCash();
    const { id } = await drafted(core);
    // The list is read before a send to see who has asked already. If that read fails the send is
    // refused, since the owner might be asked twice, and the draft stays as it was.
    core.sandbox.failNext('GET /budget/cashcalls', { status: 503 });
    expect(await core.bridge.cashcallSend(core.mcId, id, null)).toMatchObject({ ok: false });
    expect(await listed(core)).toMatchObject([{ id, state: 'drafted' }]);
  });

  test('for weeks for which a colleague has asked since is neither brought in nor sent', async () => {
    const core = await startWithCash();
    const { bridge, mcId, clock } = core;
    // Two drafts of the manager for the same weeks: this one is on the service, the other waits in
    // the queue. Both are older than the colleague's request.
    const early = await drafted(core);
    const answer = await forecast(core);
    const [topup] = answer.topups;
    core.host.machine.online = false;
    // €55,000 tells the waiting draft apart from the €50,000 and the €60,000 in the list below.
    if (topup) done(await bridge.cashcallDraft(mcId, { ...topup, amount_minor: 5_500_000 }, answer));
    core.host.machine.online = true;

    await clock.advance(MINUTE_MS);
    await askAsColleague(core, early);
    const listedNow = await listed(core);
    // The waiting draft is not brought in. The early one stays in the list, but sending it is
    // refused below.
    expect(listedNow.map(({ amount_minor }) => amount_minor)).toEqual([early.amount_minor, 6_000_000]);
    expect(await bridge.cashcallSend(mcId, early.id, null)).toMatchObject({
      ok: false,
      error: expect.stringContaining('asked for €60,000.00 for the same weeks'),
    });
  });

  test.each([-1, 1])(
    'that was prepared last replaces a colleague’s draft, though this Mac’s clock is %s h off',
    async (hours) => {
      const core = await startWithCash();
      const { bridge, mcId, clock, sandbox } = core;
      // The service runs behind when this Mac is ahead, and the other way round. The drafts lie a
      // minute apart, so comparing the two clocks as they stand would put them in the wrong order
      // by an hour.
      sandbox.network.clockSkewMs = -hours * HOUR_MS;
      const answer = await forecast(core);
      const topup = answer.topups[0] ?? expect.unreachable();
      const prepare = async (amount_minor: number) =>
        done(await bridge.cashcallDraft(mcId, { ...topup, amount_minor }, answer));
      const asColleague = async (amount_minor: number) => {
        const colleague = sandbox.network.budget.actor(AURELIA, DEMO_PEOPLE.manager.uid);
        const { due_on, covers } = topup;
        await sandbox.network.cashForecast.calls.draft(AURELIA, { amount_minor, due_on, topup: { covers } }, colleague);
      };
      const left = async () =>
        (await listed(core)).flatMap((call) => (call.state === 'drafted' ? call.amount_minor : []));

      // The colleague's draft comes first and the one made offline a minute later, so the later
      // one replaces it when it arrives.
      await asColleague(5_100_000);
      await clock.advance(MINUTE_MS);
      core.host.machine.online = false;
      await prepare(5_200_000);
      core.host.machine.online = true;
      expect(await left()).toEqual([5_200_000]);

      core.host.machine.online = false;
      // Now the offline draft is the older one, though it reaches the service last. Order is by
      // when a draft was prepared and not by when it arrived, so the colleague's stays.
      await prepare(5_300_000);
      await clock.advance(MINUTE_MS);
      await asColleague(5_400_000);
      core.host.machine.online = true;
      expect(await left()).toContain(5_400_000);
      expect(await left()).not.toContain(5_300_000);
    },
  );

  test('cancelled while the queue is being sent stays cancelled, and a refused one is dropped', async () => {
    const core = await startWithCash();
    const { bridge, sandbox, mcId } = core;
    await forecast(core);
    core.host.machine.online = false;
    await drafted(core);
    const second = await drafted(core, 1);
    core.host.machine.online = true;
    // Holding the first draft on its way leaves the second one still waiting, while the sending of
    // the queue is under way.
    const held = sandbox.hold(DRAFTING);
    const reading = listed(core);
    await held.arrived;
    // The sender must see that this one has gone from the queue since it began. If it worked from
    // the list it started with, the cancelled draft would be sent after all.
    done(await bridge.cashcallCancel(mcId, second.id, ''));
    held.release();
    expect(await reading).toMatchObject([{ due_on: '2026-07-13' }]);

    core.host.machine.online = false;
    await drafted(core, 1);
    core.host.machine.online = true;
    // Unlike a 503, a 422 would be the same at the next attempt. The draft is dropped and logged,
    // or it would stand in the queue for good.
    sandbox.failNext(DRAFTING, { status: 422 });
    expect(await listed(core)).toHaveLength(1);
    expect(core.logText()).toContain('[cash] queued draft refused 422');
  });
});

test('an ATM withdrawal is split over lines with its receipts, and then waits no more', async () => {
  const account = ACCOUNTS.aurelia.main.number;
  const rows = [
    { account, date: '2026-06-13', amount: -1_500, card: '4417', narrative: 'ATM Withdrawal Riva SPLIT HR' },
  ];
  const core = await startWithCash({ rows });
  const { bridge, clock, mcId, lines } = core;
  // The report as text, in which the tests look for the sum that is not accounted for.
  const waiting = async () => JSON.stringify(await clock.run(bridge.budget2Report(mcId, 2026)));
  // The row's -1,500 comes back as a positive 150,000 in minor units.
  const [withdrawal] = await bridge.cashAtm(mcId);
  expect(withdrawal).toMatchObject({ minor: 150_000, on: '2026-06-13', currency: 'EUR' });
  expect(await waiting()).toContain('"unaccounted_minor":150000');

  const folder = temporaryFolder();
  const share = (line: string, amount_minor: number) => {
    const receipt = join(folder, `${amount_minor}.pdf`);
    writeFileSync(receipt, 'receipt');
    return { line, amount_minor, receipt };
  };
  const record = (...shares: ReturnType<typeof share>[]) =>
    bridge.cashAtmRecord(mcId, withdrawal?.target ?? '', shares);
  const refusal = (words: string) => ({ ok: false, error: expect.stringContaining(words) });
  // €900, used in the shares below. 900 and 500 make the 1400.00 of the first refusal, and 900 and
  // 600 make the withdrawal's 1500.00.
  const spares = share(lines.O07, 90_000);
  expect(await record(spares, share(lines.P01, 50_000))).toMatchObject(refusal('1400.00, the withdrawal is 1500.00'));
  expect(await record(spares, share(lines.P01, 12.5))).toMatchObject(refusal('Each line needs'));
  // The sum is right here, so the refusal is for the line alone, which the plan does not have.
  expect(await record(spares, share('qz:rec:gone', 60_000))).toMatchObject(refusal('not in the plan'));
  const lost = share(lines.P01, 60_000);
  // The receipt is deleted after it was named. Nothing may be recorded then, not even the share
  // whose receipt is there: the full split below would otherwise be refused as recorded already.
  rmSync(lost.receipt);
  expect(await record(spares, lost)).toMatchObject(refusal('Not recorded'));

  const split = [spares, share(lines.P01, 60_000)];
  // The lock includes its own day, which is that of the withdrawal. Null lifts it again.
  done(await bridge.p3Lock(mcId, '2026-06-13'));
  expect(await record(...split)).toMatchObject({ code: 2885, ...refusal('on or before Sat 13 Jun') });
  done(await bridge.p3Lock(mcId, null));
  // Holds back the reading of the budget that follows a recording. The answer has to come within
  // five seconds all the same.
  const held = core.sandbox.hold(/GET .*\/budget\/2026$/);
  const recording = record(...split);
  await held.arrived;
  await clock.advance(5 * SECOND_MS);
  // The text is settled from the start, so it wins unless the recording has ended by now. When
  // both are ready, the first one in the list wins.
  expect(await Promise.race([recording, 'still waits'])).toEqual({ ok: true, recorded: 2 });
  held.release();
  // A link for each share. The part of the transfer's id after the colon is the id under which
  // links are kept.
  expect(listLinks(mcId, withdrawal?.transferId.split(':')[1] ?? '')).toHaveLength(2);
  expect(await waiting()).toContain('"unaccounted_minor":0');
  expect(await record(share(lines.O07, 150_000))).toMatchObject(refusal('recorded already'));
});

test('cash that goes into a box costs nothing until it is spent there, and is recorded by one way only', async () => {
  const account = ACCOUNTS.aurelia.main.number;
  // Two withdrawals on one day: the large one goes into the box, and the small one is tried both
  // ways.
  const rows = [1_500, 200].map((amount) => ({
    account,
    date: '2026-06-13',
    amount: -amount,
    card: '4417',
    narrative: 'ATM Withdrawal SPLIT',
  }));
  const core = await startWithCash({ rows });
  const { bridge, sandbox, clock, mcId, lines, sync } = core;
  const books = sandbox.network.cashBook;
  const held = books.boxFor(AURELIA, 'EUR');
  const box = held.head.id;
  const waiting = () => bridge.cashAtm(mcId);
  // Books a withdrawal as a top-up of the box. Without a withdrawal the id is empty, and `done`
  // then shows the refusal.
  const move = (withdrawal?: AtmLine) =>
    bridge.cashBankLine(mcId, box, mcId, withdrawal?.transferId.split(':')[1] ?? '', 'top_up');
  const large = (await waiting()).find(({ minor }) => minor === 150_000);

  done(await move(large));
  await backgroundIdle();
  // What went into the box no longer waits for receipts, so only the €200 is left.
  expect(await waiting()).toMatchObject([{ minor: 20_000 }]);
  done(await bridge.cashMoveAdd(mcId, box, { kind: 'expense', amountMinor: 4_500, category: 'Payroll & crew' }));
  await sync();
  const report = await clock.run(bridge.budget2Report(mcId, 2026));
  // The €1,500 in the box is no cost. What counts as paid is the €45 spent from it, and the €200
  // is still not accounted for. The next line makes sure that the service comes to the same
  // totals.
  expect(report?.totals).toMatchObject({ paid_minor: 4_500, unaccounted_minor: 20_000, unbudgeted_minor: 0 });
  expect(report?.totals).toEqual(sandbox.network.budget.reportOf(AURELIA, 2026)?.totals);

  const [small] = await waiting();
  // Booked on the service directly, as if from another device. After the sync the withdrawal must
  // not be offered here again.
  const elsewhere = books.book(held, { kind: 'top_up', amount_minor: 20_000, txn: small?.target, by: null });
  await sync();
  expect(await waiting()).toEqual([]);
  // Voiding that move frees the withdrawal, which can then be recorded on the budget.
  books.voidMove(held, elsewhere, 'Not ours', DEMO_PEOPLE.captain.uid);
  await sync();
  const receipt = join(temporaryFolder(), 'receipt.pdf');
  writeFileSync(receipt, 'receipt');
  const shares = [{ line: lines.O07, amount_minor: 20_000, receipt }];
  done(await bridge.cashAtmRecord(mcId, small?.target ?? '', shares));
  // The other direction: cash that was recorded on the budget can no longer be put into a box, or
  // it would be counted twice once it is spent there.
  expect(await move(small)).toMatchObject({ ok: false, error: expect.stringContaining('on the budget') });
});
