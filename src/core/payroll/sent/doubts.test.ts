/*
 * Issues payslips and settlements for June 2026 through the bridge, drafts their payment, and
 * checks what the payer is told before money leaves. Some cases really send: `pay` answers
 * `executed`, or `paid_before` with the doubt in `earlier`. The others only ask, through
 * `paymentEarlier` or `paidBefore`, which give null when there is nothing to tell. The sentences
 * checked are those that `doubtsOfPay` and `wagesInCash` put together. Each case starts its own
 * company, but the steps within a case build on one another, so their order matters.
 */
import { describe, expect, test } from 'vitest';
import { paidBefore } from '#core/payments/earlier';
import { peopleOf } from '#core/provisioning/members';
import { sql } from '#core/store/db';
import type { JsonRecord } from '#shared/values';
import { logOf } from '#testing/fixtures/log';
import { startPaying, toldOf } from '#testing/fixtures/paying';
import { pay } from '#testing/fixtures/payments';
import { CREW_AGENCY, hire, MATE, PERIOD } from '#testing/fixtures/payroll';
import { EUR_ACCOUNT } from '#testing/fixtures/portal';
import { insertRow } from '#testing/fixtures/store';
import { AURELIA } from '#testing/sync-log';
import { startVaultDevices } from '#testing/vault';

describe('nobody is paid for days that are not owed without a word', { timeout: 120_000 }, () => {
  // `net` is what each of the two payslips pays: 4500 for all 30 days of June, or 2250 for the 15
  // days from the 16th. The last two rows have the same net, yet only contracts that both begin on
  // the 16th share days. Those that follow each other must raise no doubt.
  test.each([
    { what: 'overlap', old: {}, renewed: { startDate: '2026-06-01' }, net: 4500 },
    { what: 'overlap, and name them otherwise', old: {}, renewed: { employeeName: 'Ana Marija Horvat' }, net: 4500 },
    {
      what: 'overlap, and spell them otherwise',
      old: { employeeName: 'Bjoern Aagaard' },
      renewed: { employeeName: 'Bjørn Ågård', employeeIban: 'DE02120300000000202051' },
      net: 4500,
    },
    {
      what: 'overlap, and call them otherwise',
      old: { employeeName: 'Michael Horvat' },
      renewed: { employeeName: 'Mike Horvat' },
      net: 4500,
    },
    { what: 'begin late', old: { startDate: '2026-06-16' }, renewed: { startDate: '2026-06-16' }, net: 2250 },
    { what: 'follow each other', old: { endDate: '2026-06-15' }, renewed: { startDate: '2026-06-16' }, net: 2250 },
  ])('twice, by contracts that $what', async ({ what, old, renewed, net }) => {
    const { core, id, sent } = await startPaying();
    const { bridge } = core;
    await hire(core, old, renewed);
    for (const payslip of [1, 2]) await bridge.payrollPayslipIssue(id, payslip);
    // `told` hands back the doubts the payer has already seen. Without it a doubtful payment is
    // stopped, and with it the same draft goes through.
    const send = async (payslip: number, told?: string[]) => {
      const { draft } = await bridge.payrollPayslipPayDraft(id, payslip);
      return pay(core, core, id, { ...draft, fromAccount: EUR_ACCOUNT.number }, undefined, told);
    };
    expect(await send(1)).toMatchObject({ status: 'executed' });
    let second = await send(2);
    if (what !== 'follow each other') {
      // The doubt names the person as the payslip now being paid does, hence the renewed name, but
      // gives the reference of the other payslip, which was paid first.
      const { employeeName = 'Ana Horvat' } = renewed;
      const earlier = `For the same days of June 2026, ${employeeName} has been paid, or will be, with QZY-${id}-202606-1.`;
      expect(second).toMatchObject({ status: 'paid_before', earlier: expect.stringContaining(earlier) });
      // The stopped payment must not have reached the bank, so only the first sum is there.
      expect(sent()).toEqual([net]);
      // They may have two jobs.
      second = await send(2, toldOf(second));
    }
    expect(second).toMatchObject({ status: 'executed' });
    expect(sent()).toEqual([net, net]);
  });

  test('for days after their last, which somebody entered once the month was approved', async () => {
    const { core, id, sent } = await startPaying();
    const { bridge } = core;
    const providerId = (await bridge.payrollProviderSave(id, CREW_AGENCY))?.id;
    const bo = { employeeName: 'Bo', employeeIban: 'DE02120300000000202051', providerId };
    const run = await hire(core, {}, bo);
    await bridge.payrollRunApprove(id, run.id);
    await bridge.payrollPayslipIssue(id, 1);
    await bridge.payrollSettlementIssue(id, 1);
    // The settlement is already issued, so Bo's payslip in it still counts 30 days while the
    // contract now covers 10. A settlement is paid as a whole, so Bo's full net is weighed, not
    // the draft's amount.
    await bridge.payrollContractSave(id, { ...MATE, ...bo, id: 2, status: 'ended', endDate: '2026-06-10' });
    const settlement = await bridge.payrollSettlementPayDraft(id, 1);
    expect(await bridge.paymentEarlier(id, settlement.draft)).toMatch(/^Bo’s contract is until 10 Jun 2026/);
    await bridge.payrollContractSave(id, { ...MATE, id: 1, status: 'ended', endDate: '2026-06-10' });
    const { draft } = await bridge.payrollPayslipPayDraft(id, 1);
    const send = (amount: number) => pay(core, core, id, { ...draft, amount, fromAccount: EUR_ACCOUNT.number });
    const earlier = 'Ana Horvat’s contract is until 10 Jun 2026, but this payslip is for 30 days of June 2026.';
    // Ten of 30 days make 4500 × 10 / 30 = 1500 due. Asking for 4500 is too much, and exactly 1500
    // passes. The next 3000 is doubted because the 1500 already sent is added to it, which makes
    // 4500.
    expect(await send(4500)).toMatchObject({ status: 'paid_before', earlier });
    expect(await send(1500)).toMatchObject({ status: 'executed' });
    expect(await send(3000)).toMatchObject({ status: 'paid_before', earlier: expect.stringContaining(earlier) });
    expect(sent()).toEqual([1500]);
  });

  test('by the gross that a scan of the payslip was read with', async () => {
    const { core, id } = await startPaying();
    await hire(core, {});
    await core.bridge.payrollPayslipIssue(id, 1);
    const { draft } = await core.bridge.payrollPayslipPayDraft(id, 1);
    const told = async (changes: object) => core.bridge.paymentEarlier(id, { ...draft, ...changes });
    expect(await told({})).toBeNull();
    expect(await told({ amount: 5200 })).toBe(`QZY-${id}-202606-1 asks for only €4,500.00.`);
    // Sums in different currencies are not compared, so 5200 dollars raise no doubt against 4500
    // euros.
    expect(await told({ amount: 5200, currency: 'USD' })).toBeNull();
  });

  test('that were paid in cash on board, unless a payslip takes it off', async () => {
    const { core, id } = await startPaying();
    const { bridge } = core;
    await hire(core, { employeeName: 'Ana van Horvat' });
    const moved = (amount: number, changes: JsonRecord) => {
      // Money that leaves the box is negative: 1500 becomes -150000 cents. A negative `amount`, as
      // for an advance handed back, thus becomes money coming in.
      const move = { state: 'posted', currency: 'EUR', date: '2026-06-12', amount_minor: -amount * 100 };
      logOf(AURELIA).receive('cash.move', `qz:cash:${amount}`, { ...move, ...changes });
    };
    const spent = (amount: number, what: string, category?: string) =>
      moved(amount, { kind: 'expense', what, category });
    // Only this expense may count as Ana's wages. The others name somebody else, are too small,
    // share just the "van" of the full name, or have a category of their own.
    spent(1500, 'Half of June, Ana');
    spent(1600, 'Half of June, Bo');
    spent(40, 'Taxi for Ana');
    spent(900, 'Van hire');
    spent(800, 'Two nights at Marina Ana', 'Berthing & port');
    const earlier = async () => {
      const { draft } = await bridge.payrollPayslipPayDraft(id, 1);
      return bridge.paymentEarlier(id, draft);
    };
    // A deduction covers cash of the same amount if its period isn't before the month of ten days
    // earlier. For 12 June that is 2 June, so an item for June counts, and once it is moved to May
    // it no longer does.
    await bridge.payrollItemSave(id, { contractId: 1, period: PERIOD, kind: 'advance', label: 'Cash', amount: 1500 });
    await bridge.payrollPayslipIssue(id, 1);
    expect(await earlier()).toBeNull();
    // That of the month before was as much.
    sql("UPDATE payroll_pay_items SET period = '2026-05'").run();
    const told = 'Ana van Horvat seems to have had €1,500.00 in cash on 12 Jun 2026 (“Half of June, Ana”)';
    expect(await earlier()).toBe(`${told}, which no payslip takes off.`);

    const [[person, { name }] = ['', { name: '' }]] = peopleOf(id);
    // The member's name now differs from the payslip's in the middle, so the advance is found by
    // the first and last name alone.
    sql("UPDATE records SET body = replace(body, ?, 'Ana M. Horvat') WHERE kind = 'membership'").run(name);
    moved(900, { kind: 'advance', person });
    moved(-120, { kind: 'advance_back', person });
    // 900 given less 120 returned leaves 780. The 1500 item, now in May, lies before the payslip's
    // period and takes nothing off.
    expect(await earlier()).toContain('still has €780.00 of an advance in cash, which no payslip takes off');
    // Deductions of later months count against an advance too, so 780 in July brings the rest to
    // zero. The doubt about the 1500 expense may remain, which is why only the advance is looked
    // for.
    await bridge.payrollItemSave(id, { contractId: 1, period: '2026-07', kind: 'advance', label: 'Cash', amount: 780 });
    expect(await earlier()).not.toContain('of an advance');
  });

  test('twice, by a payroll company into whose settlement one Mac put them while another issued their payslip', async () => {
    const { core, mcId, on, push, pull } = await startVaultDevices();
    const { bridge } = core;
    const providerId = (await bridge.payrollProviderSave(mcId, CREW_AGENCY))?.id;
    await hire(core, {}, { employeeName: 'Bo', employeeIban: 'DE02120300000000202051', providerId });
    await push();
    on('B');
    await pull();
    const [ana] = await bridge.payrollContractsList(mcId);
    await bridge.payrollContractSave(mcId, { ...ana, ...MATE, providerId });
    await bridge.payrollRunApprove(mcId, 1);
    await bridge.payrollSettlementIssue(mcId, 1);
    on('A');
    // A hasn't pulled B's changes yet, so here Ana is still paid directly. After the exchange both
    // papers stand: a payslip of Ana's own, and a settlement that names Ana without carrying that
    // payslip.
    await bridge.payrollPayslipIssue(mcId, 1);
    await push();
    on('B');
    await push();
    on('A');
    await pull();

    const salary = { ...(await bridge.payrollPayslipPayDraft(mcId, 1)).draft, mcId };
    const settlement = { ...(await bridge.payrollSettlementPayDraft(mcId, 1)).draft, mcId };
    // Two papers for one person raise no doubt by themselves. One of them must first be paid or
    // have a payment under way.
    expect([salary, settlement].map((draft) => [draft.amount, paidBefore(draft)])).toEqual([
      [4500, null],
      [10_000, null],
    ]);
    const sent = {
      managed_client_id: mcId,
      idempotency_key: 'sent',
      currency: 'EUR',
      status: 'executed',
      amount: 4500,
    };
    // The payment is tied to the payslip by its document alone. Since the settlement lacks Ana's
    // payslip, there are no days to compare, and the match rests on the name in its lines.
    insertRow('outgoing_payments', { ...sent, source_invoice_id: salary.sourceInvoiceId ?? null });
    const earlier = expect.stringContaining('June 2026, Ana Horvat has been paid');
    expect(paidBefore(settlement)).toMatchObject({ earlier });
  });
});
