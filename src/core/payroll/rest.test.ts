/*
 * Runs payroll through the app's bridge against a test bank and a clock that the tests move, to
 * show when pay still counts as owed after part of it was sent. The tests hire crew and issue
 * payslips or a settlement, then bring in payments through the app or as bank transactions entered
 * directly. Dropping a rest takes two calls: one without a sum answers what is left, and one that
 * repeats this sum records the drop and answers null. Drafts and rests are in major units, whereas
 * `owed`, `cents` and `amount_minor` are in cents, so 3000 in one place is 300_000 in another.
 * Issuing has to come before a draft is asked for, and a payment sent from the app has to be
 * synced from the bank before its status is read.
 */
import { describe, expect, test } from 'vitest';
import { backgroundIdle } from '#core/base/background';
import { payrollRunsOf } from '#core/budget/inputs/payroll';
import { upsertTransactions } from '#core/ledger/transactions';
import { paidBefore } from '#core/payments/earlier';
import { sentPay } from '#core/payroll/sent';
import { autoReconcile } from '#core/reconcile/auto';
import { sql } from '#core/store/db';
import { keep as keepRates } from '#core/store/exchange-rates';
import { MINUTE_MS } from '#shared/days';
import { connectBank, signInToBank } from '#testing/fixtures/bank';
import { bankTransaction } from '#testing/fixtures/bank-records';
import { FUEL_PAYMENT, pay } from '#testing/fixtures/payments';
import { CREW_AGENCY, hire, MATE } from '#testing/fixtures/payroll';
import { USD_ACCOUNT } from '#testing/fixtures/portal';
import { insertRow } from '#testing/fixtures/store';
import { startSignedIn } from '#testing/sign-in';
import { startVaultDevices } from '#testing/vault';

// Each test starts a whole signed-in app and some start two devices, which needs far longer than
// the runner's usual limit.
describe('what is left of pay', { timeout: 120_000 }, () => {
  test('a payslip that was issued too high is owed no more once a person says so, unless its payment comes back', async () => {
    const core = await startSignedIn({ companies: ['aurelia'] });
    const { bridge, mcId, clock } = core;
    const run = await hire(core, {});
    await bridge.payrollPayslipIssue(mcId, 1);
    await bridge.payrollRunApprove(mcId, run.id);
    // The contract ends only after its payslip was issued for the full 4500, so the sum stays too
    // high. This is the case for which a rest can be dropped.
    await bridge.payrollContractSave(mcId, { ...MATE, id: 1, status: 'ended', endDate: '2026-06-10' });
    const { holder } = await connectBank(core);
    const { draft } = await bridge.payrollPayslipPayDraft(mcId, 1);
    const part = { ...draft, amount: 1500, fromAccount: FUEL_PAYMENT.fromAccount };
    // Without a told sum this only answers the rest and records nothing, so the part payment below
    // still goes through.
    expect(await bridge.payrollPayslipDropRest(mcId, 1)).toBe(4500);
    expect(await pay(core, core, mcId, part)).toMatchObject({ status: 'executed' });
    const year = { from: '2026-01-01', to: '2026-12-31', currency: 'EUR' };
    // Brings the bank's side up to date before reading. It answers the payslip's status, what the
    // budget still expects to go out, and what has been sent, the last two in cents.
    const stands = async () => {
      await clock.advance(MINUTE_MS);
      await clock.run(bridge.bankSyncHistory(mcId));
      await clock.run(autoReconcile(mcId));
      const [stored] = await bridge.payrollRunsList(mcId);
      const pay = sentPay(mcId).flatMap(({ lines }) => lines.map(({ cents }) => cents));
      return [stored?.payslips[0]?.status, payrollRunsOf(mcId, year).map((item) => item.amount_minor), pay];
    };
    // Of 4500, 1500 was sent, so the budget still plans 3000.
    expect(await stands()).toEqual(['issued', [300_000], [150_000]]);

    // They were told another sum.
    expect(await bridge.payrollPayslipDropRest(mcId, 1, 4500)).toBe(3000);
    // The sum told now equals the rest, so the drop is recorded and null is the answer.
    expect(await bridge.payrollPayslipDropRest(mcId, 1, 3000)).toBe(null);
    // The planned 3000 leaves the budget, while the 1500 that was really sent stays as it is.
    expect(await stands()).toEqual(['paid', [], [150_000]]);
    // After a restart nothing is left in memory, so the drop must have been stored. The bank needs
    // a new sign-in before it can be synced again.
    await core.restart();
    await signInToBank(core, core, mcId, holder);
    expect(await stands()).toEqual(['paid', [], [150_000]]);
    await expect(bridge.payrollPayslipPayDraft(mcId, 1)).rejects.toThrow('paid already');
    // Reuses the draft fetched before the drop, as a payment form left open would. The payment
    // itself must refuse it, not just the making of a new draft.
    const open = { ...draft, amount: 3000, fromAccount: FUEL_PAYMENT.fromAccount };
    const notOwed = { status: 'invalid', problems: [expect.stringContaining('nothing more is owed')] };
    expect(await pay(core, core, mcId, open)).toMatchObject(notOwed);
    // Only the first 1500 ever reached the bank.
    expect(holder.state.transfers).toHaveLength(1);

    // Marks the payment as failed directly in the table. The payslip is then issued again and
    // names no payment, so a dropped rest does not outlast the payment that it completed.
    sql("UPDATE outgoing_payments SET status = 'failed'").run();
    expect((await bridge.payrollRunsList(mcId))[0]?.payslips).toMatchObject([{ status: 'issued', paymentId: null }]);
  });

  test('what was paid too little stays owed, unless it is as little as a bank keeps for itself', async () => {
    const core = await startSignedIn({ companies: ['aurelia'] });
    const { bridge, mcId, clock } = core;
    const run = await hire(core, { monthlyAmount: 9600 });
    await bridge.payrollPayslipIssue(mcId, 1);
    await bridge.payrollRunApprove(mcId, run.id);
    await connectBank(core);
    const { draft } = await bridge.payrollPayslipPayDraft(mcId, 1);
    // `told` holds the warnings that the payer has already seen. A second payment for the same
    // payslip has to hand back the one about the first.
    const send = async (amount: number, told: string[] = []) => {
      const part = { ...draft, amount, fromAccount: FUEL_PAYMENT.fromAccount };
      expect(await pay(core, core, mcId, part, undefined, told)).toMatchObject({ status: 'executed' });
      await clock.advance(MINUTE_MS);
      await clock.run(bridge.bankSyncHistory(mcId));
      return (await bridge.payrollRunsList(mcId))[0]?.payslips[0]?.status;
    };
    // 9400 of 9600 leaves 200, which is too much to pass for a bank's charge.
    expect(await send(9400)).toBe('issued');
    expect((await bridge.payrollPayslipPayDraft(mcId, 1)).draft.amount).toBe(200);
    // 9400 and 180 make 9580. The missing 20 is small enough to close the payslip.
    expect(await send(180, ['payment 1 executed'])).toBe('paid');
  });

  test('a month that an earlier version closed with a little too little stays closed', async () => {
    const core = await startSignedIn({ companies: ['aurelia'] });
    const { bridge, mcId } = core;
    const run = await hire(core, { monthlyAmount: 9600 });
    const { documentId } = await bridge.payrollPayslipIssue(mcId, 1);
    await bridge.payrollRunApprove(mcId, run.id);
    // A transfer made outside the app: 9400 of the 9600, to the employee's own account. The link
    // to the payslip's document below ties the two together.
    const wage = { id: 'by hand', date: '2026-06-28', amount: -9400, partnerAccount: MATE.employeeIban };
    upsertTransactions(mcId, [bankTransaction(wage)]);
    await bridge.docLinksCreate(documentId ?? 0, 'by hand');
    const stands = async () => {
      const [stored] = await bridge.payrollRunsList(mcId);
      return [stored?.payslips[0]?.status, sentPay(mcId).map(({ owed }) => owed)];
    };
    expect(await stands()).toEqual(['issued', [20_000]]);
    expect((await bridge.payrollPayslipPayDraft(mcId, 1)).draft.amount).toBe(200);
    // Writes the closed state straight into the row, because 9400 of 9600 does not close a payslip
    // by itself, as the lines above show.
    sql("UPDATE payroll_payslips SET status = 'paid', transfer_id = 'by hand'").run();
    // The stored status and its transfer now outweigh the sum, so the missing 200 is not asked for
    // again.
    expect(await stands()).toEqual(['paid', [0]]);
  });

  // The words are the transaction ids in the order in which they are linked. The outcome must not
  // depend on which of the two is linked last.
  test.each(['most rest', 'rest most'])('a small rest that came back is owed again, matched as %s', async (matched) => {
    const core = await startSignedIn({ companies: ['aurelia'] });
    const { bridge, mcId } = core;
    await hire(core, { monthlyAmount: 9600 });
    const { documentId } = await bridge.payrollPayslipIssue(mcId, 1);
    const add = (id: string, date: string, amount: number) =>
      upsertTransactions(mcId, [bankTransaction({ id, date, amount, partnerAccount: MATE.employeeIban })]);
    const stands = async () => {
      const [run] = await bridge.payrollRunsList(mcId);
      return [run?.payslips[0]?.status, sentPay(mcId)[0]?.owed];
    };
    add('most', '2026-06-10', -9400);
    add('rest', '2026-06-11', -200);
    for (const id of matched.split(' ')) await bridge.docLinksCreate(documentId ?? 0, id);
    // 9400 and 200 make the whole 9600.
    expect(await stands()).toEqual(['paid', 0]);
    // A positive amount is money coming in, here from the employee's account two days later. It is
    // not linked to the document, yet it must reopen the payslip with 200 owed.
    add('back', '2026-06-13', 200);
    expect(await stands()).toEqual(['issued', 20_000]);
  });

  // 6700 dollars at 1.13 are 5929.20 euros. With 6000 euros that makes 11,929.20 of 12,000, and
  // the missing 70.80 is let go. With 5700 it makes 11,629.20, which leaves 370.80. Without a rate
  // the dollars cannot be counted, so 6000 stays owed.
  test.each([
    { what: 'by the rate of the day', rate: '1.13', euros: 6000, left: 0 },
    { what: 'with too little', rate: '1.13', euros: 5700, left: 370.8 },
    { what: 'without a known rate', rate: null, euros: 6000, left: 6000 },
  ])('of a salary that is paid partly in dollars, $what', async ({ rate, euros, left }) => {
    const core = await startSignedIn({ companies: ['aurelia'] });
    const { bridge, mcId, clock } = core;
    await hire(core, { monthlyAmount: 12_000 });
    await bridge.payrollPayslipIssue(mcId, 1);
    await connectBank(core);
    // Only one day's rate is kept. The case without a rate keeps none, so nothing can convert the
    // dollars.
    if (rate) keepRates({ latest: null, tables: { '2026-06-15': { USD: rate } } });
    const inDollars = { currency: 'USD', type: 'swift', beneficiaryBic: 'ZABAHR2X' } as const;
    for (const money of [
      { ...inDollars, amount: 6700, fromAccount: USD_ACCOUNT.number },
      { amount: euros, fromAccount: FUEL_PAYMENT.fromAccount },
    ]) {
      // The draft is fetched anew in each round and its amount replaced. The reference is the
      // amount, so the two payments differ in it.
      const part = { ...(await bridge.payrollPayslipPayDraft(mcId, 1)).draft, ...money, reference: `${money.amount}` };
      const first = await pay(core, core, mcId, part);
      // The dollars go first and are sent at once. The euros come second for the same payslip, so
      // they are held back until the warning about the first is confirmed.
      expect(first.status).toBe('currency' in money ? 'executed' : 'paid_before');
      if (first.status === 'paid_before') await pay(core, core, mcId, part, undefined, first.told);
      await clock.advance(MINUTE_MS);
      await clock.run(bridge.bankSyncHistory(mcId));
    }
    const [run] = await bridge.payrollRunsList(mcId);
    expect(run?.payslips[0]?.status).toBe(left === 0 ? 'paid' : 'issued');
    // A payslip that is paid has no draft left to ask for.
    if (left === 0) return;
    expect((await bridge.payrollPayslipPayDraft(mcId, 1)).draft.amount).toBe(left);
    expect(await bridge.payrollPayslipDropRest(mcId, 1)).toBe(left);
  });

  test('pay that was sent in another sum, and that no bank lists, is owed no more once a person says so', async () => {
    const core = await startSignedIn({ companies: ['aurelia'] });
    const { bridge, mcId } = core;
    await hire(core, {});
    const { documentId } = await bridge.payrollPayslipIssue(mcId, 1);
    // Only the app's own record of a payment exists: 5200 for a salary of 4500, with no bank
    // transaction to match it.
    const sent = { managed_client_id: mcId, idempotency_key: 'gross', source_invoice_id: documentId, currency: 'EUR' };
    insertRow('outgoing_payments', { ...sent, status: 'executed', amount: 5200 });
    await expect(bridge.payrollPayslipPayDraft(mcId, 1)).rejects.toThrow('paid already');
    expect(await bridge.payrollPayslipDropRest(mcId, 1)).toBe(0);
    // Being told 0 is not the same as being told nothing: the call above, without a sum, merely
    // answered 0, and this one records the drop.
    expect(await bridge.payrollPayslipDropRest(mcId, 1, 0)).toBe(null);
    expect((await bridge.payrollRunsList(mcId))[0]?.payslips).toMatchObject([{ status: 'paid' }]);
  });

  test('of a salary that is paid by hand and from the app, no part is offered again before its bank lists it', async () => {
    const core = await startSignedIn({ companies: ['aurelia'] });
    const { bridge, mcId } = core;
    await hire(core, { monthlyAmount: 4000 });
    const { documentId } = await bridge.payrollPayslipIssue(mcId, 1);
    // The 2000 sent by hand is listed by the bank and linked, so 2000 of the 4000 remains for the
    // app to pay.
    upsertTransactions(mcId, [bankTransaction({ id: 'hand', amount: -2000, partnerAccount: MATE.employeeIban })]);
    await bridge.docLinksCreate(documentId ?? 0, 'hand');
    await connectBank(core);
    const open = async () => (await bridge.payrollPayslipPayDraft(mcId, 1)).draft;
    // Each pair is what the draft should ask for and what is then sent. 1500 of the 2000 leaves
    // 500 for the next round. The bank is not synced in between, so the app must count its own
    // unlisted payments.
    for (const [asked, amount] of [
      [2000, 1500],
      [500, 500],
    ] as const) {
      const draft = await open();
      expect(draft.amount).toBe(asked);
      const part = { ...draft, amount, fromAccount: FUEL_PAYMENT.fromAccount };
      // Where the first call answers with warnings, the second hands them back as seen.
      const { told } = (await pay(core, core, mcId, part)) as { told?: string[] };
      await pay(core, core, mcId, part, undefined, told);
    }
    // 2000, 1500 and 500 make up the 4000, though the bank has listed only the first.
    await expect(open()).rejects.toThrow('paid already');
  });

  test('a salary that was sent by hand stays paid by that once a person says that nothing more is owed', async () => {
    const core = await startSignedIn({ companies: ['aurelia'] });
    const { bridge, mcId } = core;
    const { id } = await hire(core, {});
    const july = await bridge.payrollRunCompute(mcId, '2026-07');
    // Both months are approved with 4500 each, but just June's payslip is issued before the money
    // is sent.
    for (const run of [id, july.id]) await bridge.payrollRunApprove(mcId, run);
    await bridge.payrollPayslipIssue(mcId, 1);
    // Dated in July and linked to no document, so the sum and account fit either month.
    const wage = { id: 'by hand', date: '2026-07-03', amount: -4500, partnerAccount: MATE.employeeIban };
    upsertTransactions(mcId, [bankTransaction(wage)]);
    const stands = () => sentPay(mcId).map(({ period, owed, lines }) => [period, owed, lines.length]);
    // The transfer counts for June, the earlier month, and July stays wholly owed.
    const isJunes = [
      ['2026-06', 0, 1],
      ['2026-07', 450_000, 0],
    ];
    expect(stands()).toEqual(isJunes);
    expect(await bridge.payrollPayslipDropRest(mcId, 1)).toBe(0);
    expect(await bridge.payrollPayslipDropRest(mcId, 1, 0)).toBe(null);
    expect((await bridge.payrollRunsList(mcId)).at(-1)?.payslips).toMatchObject([{ status: 'paid' }]);
    // Dropping June's rest must not free the transfer to be counted for July instead.
    expect(stands()).toEqual(isJunes);
    // It may have been July's all the same.
    await bridge.payrollPayslipIssue(mcId, 2);
    const { draft } = await bridge.payrollPayslipPayDraft(mcId, 2);
    // The same transfer is still brought up as a possible earlier payment when July's is about to
    // be paid.
    expect(paidBefore({ ...draft, mcId })).not.toBe(null);
  });

  test('that nothing more is owed is known on a second device, as is that it was said by mistake', async () => {
    const { core, mcId, on, push, pull } = await startVaultDevices();
    const { bridge, clock } = core;
    await hire(core, {});
    const { documentId } = await bridge.payrollPayslipIssue(mcId, 1);
    const wage = { id: 'by hand', date: '2026-06-28', amount: -1500, partnerAccount: MATE.employeeIban };
    upsertTransactions(mcId, [bankTransaction(wage)]);
    await bridge.docLinksCreate(documentId ?? 0, 'by hand');
    const status = async () => {
      // Waits for work left running in the background, such as after a pull, so that the status
      // read is the settled one.
      await clock.run(backgroundIdle());
      return (await bridge.payrollRunsList(mcId))[0]?.payslips[0]?.status;
    };
    await push();
    on('B');
    await pull();
    expect(await status()).toBe('issued');
    on('A');
    // 1500 of 4500 was paid, so 3000 is the rest. Naming the right sum at once records the drop
    // without asking first.
    expect(await bridge.payrollPayslipDropRest(mcId, 1, 3000)).toBe(null);
    expect(await status()).toBe('paid');
    await push();
    on('B');
    // The words are only labels for two pulls in a row. The drop must show after the first and
    // still stand after the second.
    for (const _ of ['as it comes', 'with its document']) {
      await pull();
      expect(await status()).toBe('paid');
    }

    // Taken back on the second device, which did not record the drop itself. The first must learn
    // of it by its next pull.
    await bridge.payrollPayslipOweRest(mcId, 1);
    expect(await status()).toBe('issued');
    await push();
    on('A');
    await pull();
    expect(await status()).toBe('issued');
    // The whole rest is on offer again, so it could be dropped anew.
    expect(await bridge.payrollPayslipDropRest(mcId, 1)).toBe(3000);
  });

  test('a payroll company that asks for less than its settlement is owed no more once a person says so', async () => {
    const { core, mcId, on, push, pull } = await startVaultDevices();
    const { bridge, clock } = core;
    const providerId = (await bridge.payrollProviderSave(mcId, CREW_AGENCY))?.id;
    const { id } = await hire(core, { providerId }, { employeeName: 'Bo', providerId });
    await bridge.payrollRunApprove(mcId, id);
    const { documentId } = await bridge.payrollSettlementIssue(mcId, 1);
    const theirs = { partnerName: CREW_AGENCY.name, amount: -8000, date: '2026-06-28' };
    upsertTransactions(mcId, [bankTransaction({ id: 'by hand', ...theirs })]);
    await bridge.docLinksCreate(documentId ?? 0, 'by hand');
    // Puts the statuses of the settlement and of the payslips into a set, so a single word means
    // that they all agree. What the budget still expects, in cents, follows it.
    const stands = async () => {
      await clock.run(backgroundIdle());
      const [run] = await bridge.payrollRunsList(mcId);
      const owed = payrollRunsOf(mcId, { from: '2026-01-01', to: '2026-12-31', currency: 'EUR' });
      const issued = [...(run?.settlements ?? []), ...(run?.payslips ?? [])].map(({ status }) => status);
      return [...new Set(issued), ...owed.map((item) => item.amount_minor)];
    };
    // 8000 was paid and 2000 is left, so the settlement comes to 10,000.
    expect(await stands()).toEqual(['issued', 200_000]);
    expect((await bridge.payrollSettlementPayDraft(mcId, 1)).draft.amount).toBe(2000);
    expect((await bridge.payrollRunsList(mcId))[0]?.settlements).toMatchObject([{ toPay: 2000 }]);
    expect(await bridge.payrollSettlementDropRest(mcId, 1)).toBe(2000);
    expect(await bridge.payrollSettlementDropRest(mcId, 1, 2000)).toBe(null);
    // The payslips turn to paid along with their settlement, and the budget expects nothing more.
    expect(await stands()).toEqual(['paid']);
    await expect(bridge.payrollSettlementPayDraft(mcId, 1)).rejects.toThrow('paid already');
    await push();
    on('B');
    await pull();
    expect(await stands()).toEqual(['paid']);
    await bridge.payrollSettlementOweRest(mcId, 1);
    expect((await stands())[0]).toBe('issued');
    await push();
    on('A');
    await pull();
    expect(await stands()).toEqual(['issued', 200_000]);

    // Their own invoice may count the taxes a little differently.
    upsertTransactions(mcId, [bankTransaction({ id: 'by hand', ...theirs, amount: -9800 })]);
    // The same transaction id replaces the 8000 with 9800. The missing 200 of 10,000 closes the
    // settlement, although a missing 200 kept a payslip of 9600 open above.
    expect(await stands()).toEqual(['paid']);
  });
});
