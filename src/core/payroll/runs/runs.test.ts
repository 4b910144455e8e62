/*
 * Runs payroll from contract to settlement through the bridge of a signed-in session, and checks
 * the sums and refusals that come back. Every test starts a session of its own and writes its
 * contracts there before computing a month, and literal ids such as 1 rely on the rows being the
 * first of their table. Where a test calls `saveContract` or `computeRun` itself, or writes with
 * `sql`, it goes past the bridge, either to change data behind a run or to set up what the
 * signed-in role may not.
 */
import { expect, test } from 'vitest';
import { sql } from '#core/store/db';
import { CREW_AGENCY, hire, MATE } from '#testing/fixtures/payroll';
import { startSignedIn } from '#testing/sign-in';
import { saveContract } from '../contracts';
import { saveProvider } from '../providers';
import { computeRun } from '.';

test('an unverified pack blocks its contract; items count until the run is approved', async () => {
  const { bridge, mcId } = await startSignedIn({ companies: ['aurelia'] });
  const contract = await bridge.payrollContractSave(mcId, { ...MATE, monthlyAmount: 3000, rulePack: 'hr-2026' });
  expect(await bridge.payrollRunCompute(mcId, '2026-03')).toMatchObject({
    payslips: [],
    blocked: [{ employeeName: 'Ana Horvat', reason: expect.stringContaining('has not been verified') }],
  });
  // The spaces around the name are cut off, and a note of nothing but spaces is stored as null.
  const packs = await bridge.payrollVerifyPack(mcId, 'hr-2026', '2026-02', ' Anton ', ' ');
  expect(packs.map((pack) => pack.verified)).toMatchObject([null, { by: 'Anton', note: null }, null, null]);
  const run = await bridge.payrollRunCompute(mcId, '2026-03');
  expect(run.totals).toEqual({ EUR: { gross: 3000, net: 1986, employerCost: 3495 } });

  const bonus = { contractId: contract.id, period: '2026-03', kind: 'bonus', label: 'Season', amount: 500 } as const;
  // Saving an item returns the run computed anew, so the bonus shows at once: 3000 + 500 = 3500
  // gross.
  expect((await bridge.payrollItemSave(mcId, bonus)).payslips).toMatchObject([{ gross: 3500, net: 2294 }]);
  // An advance is asked for as taxable here, but has to come back untaxed, since it is a
  // deduction.
  await bridge.payrollItemSave(mcId, { ...bonus, kind: 'advance', taxable: true });
  expect(await bridge.payrollItemsList(mcId, contract.id, '2026-03')).toMatchObject([
    { taxable: true },
    { taxable: false },
  ]);
  // Item 1 is the bonus. Without it gross is 3000 again, and the advance of 500 still comes off
  // the net: 1986 − 500 = 1486.
  expect((await bridge.payrollItemRemove(mcId, 1)).payslips).toMatchObject([{ gross: 3000, net: 1486 }]);

  await bridge.payrollRunApprove(mcId, run.id);
  await expect(bridge.payrollItemSave(mcId, bonus)).rejects.toThrow('This run is approved — items are frozen');
  // Item 2 is the advance, the one item left. Removing is frozen by the same check as saving.
  await expect(bridge.payrollItemRemove(mcId, 2)).rejects.toThrow('items are frozen');
  await expect(bridge.payrollContractRemove(mcId, contract.id)).rejects.toThrow('end it instead');
  // The contract itself may still change after approval. Computing the month again must keep the
  // 3000 that was approved and not take up the 9000.
  await bridge.payrollContractSave(mcId, { ...contract, monthlyAmount: 9000 });
  expect((await bridge.payrollRunCompute(mcId, '2026-03')).payslips).toMatchObject([{ gross: 3000 }]);
});

test('an ended contract counts to its last month, which suggests the final pay', async () => {
  const { bridge, mcId } = await startSignedIn({ companies: ['aurelia'] });
  const ana = { ...MATE, status: 'ended', endDate: '2026-06-30', leaveDaysPerYear: 30 } as const;
  await bridge.payrollContractSave(mcId, ana);
  // A contract in draft gets no payslip, so the runs below list one person at most.
  await bridge.payrollContractSave(mcId, { ...MATE, employeeName: 'Draft', status: 'draft' });
  for (const period of ['2026-05', '2026-06', '2026-07']) await bridge.payrollRunCompute(mcId, period);
  // The payout is 15 days at 150, a thirtieth of the monthly 4500, which makes 2250.
  const suggestions = [
    { label: 'Unused leave payout — 15 days', amount: 2250, basis: expect.stringContaining('5.9 months') },
    { kind: 'notice_pay' },
    { kind: 'severance' },
  ];
  for (const [basis, isTold] of [
    ['net', true],
    ['gross', false],
  ] as const) {
    // `ana` has no id of its own, so id 1 is given to change the first contract and not add
    // another.
    await bridge.payrollContractSave(mcId, { ...ana, id: 1, basis });
    const [payout] = (await bridge.payrollRunCompute(mcId, '2026-06')).finalPay[0]?.suggestions ?? [];
    // Only for pay agreed as net does the basis ask for the gross to be entered.
    expect(payout?.basis.includes('enter the gross')).toBe(isTold);
  }
  // The newest month comes first. July has no payslip after the end in June, and May's isn't
  // final, so June alone has final pay.
  expect(await bridge.payrollRunsList(mcId)).toMatchObject([
    { period: '2026-07', payslips: [] },
    { payslips: [{ isFinal: true }], finalPay: [{ suggestions }] },
    { payslips: [{ isFinal: false }], finalPay: [] },
  ]);
  // With no id, this is saved as a second contract of the same person, starting the day after the
  // first one ends.
  const raised = { ...ana, startDate: '2026-07-01', endDate: '2026-09-30', monthlyAmount: 5000 };
  const next = await bridge.payrollContractSave(mcId, raised);
  // June was the final month until now. As the person goes on in July, its payslip is no longer
  // final and nothing is suggested.
  const renewed = await bridge.payrollRunCompute(mcId, '2026-06');
  expect(renewed).toMatchObject({ payslips: [{ isFinal: false }], finalPay: [] });
  // The leave of both contracts is paid out with the last one, unless that of the first was paid out before.
  const leaveAtEnd = async () => (await bridge.payrollRunCompute(mcId, '2026-09')).finalPay[0]?.suggestions[0];
  // Both contracts give 30 days a year, so the 5.9 and 3.0 months count together: 30 × 8.9 ÷ 12 is
  // a little over 22 days.
  expect(await leaveAtEnd()).toMatchObject({ label: 'Unused leave payout — 22.5 days' });
  // The months of each contract have to count at its own rate, so raising the second to 60 days
  // leaves the first one's share as it was.
  await bridge.payrollContractSave(mcId, { ...raised, id: next.id, leaveDaysPerYear: 60 });
  expect(await leaveAtEnd()).toMatchObject({
    label: 'Unused leave payout — 29.5 days',
    basis: expect.stringContaining('30 days/year × 5.9 months served ÷ 12 + 60 days/year × 3.0 months served ÷ 12'),
  });
  // The earlier leave may be paid out with the first contract's last month or during the second
  // contract. Either has to count.
  for (const paidWith of [
    { contractId: 1, period: '2026-06' },
    { contractId: next.id, period: '2026-07' },
  ]) {
    const payout = { ...paidWith, kind: 'leave_payout', label: 'Leave', amount: 2250 } as const;
    const { payslips } = await bridge.payrollItemSave(mcId, payout);
    // What is left is the second contract's own leave: 60 × 3.0 ÷ 12 = 15 days.
    expect(await leaveAtEnd()).toMatchObject({ label: 'Unused leave payout — 15 days' });
    // The payout is taken away again, or the second round would start with leave already paid out.
    await bridge.payrollItemRemove(mcId, payslips.flatMap(({ items }) => items)[0]?.id ?? 0);
  }
});

test('a month is approved only with the pay that was seen', async () => {
  const { bridge, mcId } = await startSignedIn({ companies: ['aurelia'] });
  const ana = await bridge.payrollContractSave(mcId, MATE);
  const { id } = await bridge.payrollRunCompute(mcId, '2026-06');
  // As a colleague's raise arrives.
  saveContract(mcId, { ...ana, monthlyAmount: 9000 });
  // The run was computed before the raise, so approving it would freeze a sum that nobody has
  // looked at.
  await expect(bridge.payrollRunApprove(mcId, id)).rejects.toThrow('look at it again first');
  // Nothing is computed in between, yet the same call now passes with 9000: the refusal itself has
  // brought the run up to date.
  await bridge.payrollRunApprove(mcId, id);
  expect(await bridge.payrollRunsList(mcId)).toMatchObject([{ status: 'approved', payslips: [{ gross: 9000 }] }]);
});

test('a draft follows the contracts, and an approved run takes the payslip that it lacks', async () => {
  const { bridge, mcId } = await startSignedIn({ companies: ['aurelia'] });
  const ana = await bridge.payrollContractSave(mcId, MATE);
  const bo = await bridge.payrollContractSave(mcId, {
    ...MATE,
    employeeName: 'Bo',
    monthlyAmount: 3000,
    rulePack: 'hr-2026',
  });
  const { id } = await bridge.payrollRunCompute(mcId, '2026-06');
  // No run is computed after this. Saving through the bridge is enough for the stored draft to
  // follow: 15 of June's 30 days make 2250 of 4500.
  await bridge.payrollContractSave(mcId, { ...ana, status: 'ended', endDate: '2026-06-15' });
  const stored = async () => (await bridge.payrollRunsList(mcId))[0];
  const blocked = [{ employeeName: 'Bo', reason: expect.stringContaining('has not been verified') }];
  expect(await stored()).toMatchObject({ payslips: [{ gross: 2250 }], blocked });

  // A blocked contract doesn't keep the run from being approved. Bo stays listed as blocked on it.
  await bridge.payrollRunApprove(mcId, id);
  // `toEqual` is used so that an `isReady` set too early would fail, as the pack isn't verified
  // yet.
  expect((await stored())?.blocked).toEqual([{ contractId: bo.id, ...blocked[0] }]);
  await bridge.payrollVerifyPack(mcId, 'hr-2026', '2026-02', 'Anton');
  const cy = await bridge.payrollContractSave(mcId, { ...MATE, employeeName: 'Cy', startDate: '2026-06-20' });
  // An approved run takes nobody in by itself. It only marks those who could now get a payslip.
  expect((await stored())?.blocked).toMatchObject([{ isReady: true }, { employeeName: 'Cy', isReady: true }]);
  // Given a contract's id, the run takes in that one alone, so Bo keeps waiting. Cy works 11 of 30
  // days: 4500 × 11 ÷ 30 = 1650.
  expect(await bridge.payrollRunCompute(mcId, '2026-06', cy.id)).toMatchObject({
    payslips: [{ gross: 2250 }, { employeeName: 'Cy', gross: 1650 }],
    blocked: [{ employeeName: 'Bo' }],
  });
  // Without an id, whoever is ready is added. The run stays approved, and the payslips it had keep
  // their sums.
  expect(await bridge.payrollRunCompute(mcId, '2026-06')).toMatchObject({
    status: 'approved',
    payslips: [{ gross: 2250 }, { gross: 3000 }, { employeeName: 'Cy', gross: 1650 }],
    blocked: [],
  });
});

test('what a payslip takes off is not paid to the payroll company either', async () => {
  const { bridge, mcId } = await startSignedIn({ companies: ['aurelia'] });
  const providerId = (await bridge.payrollProviderSave(mcId, CREW_AGENCY))?.id;
  const cabin = { ...MATE, providerId, deductions: [{ label: 'Cabin', amount: 400 }] };
  const { id: contractId } = await bridge.payrollContractSave(mcId, cabin);
  const advance = { contractId, period: '2026-06', kind: 'advance', label: 'Cash', amount: 100 } as const;
  // The 400 for the cabin and the 100 advance come off both sums: 4500 − 500 = 4000 net, and 4500
  // + 850 − 500 = 4850 to the company.
  const owed = { payslips: [{ net: 4000 }], settlements: [{ payroll: 4500, fees: 850, total: 4850 }] };
  expect(await bridge.payrollItemSave(mcId, advance)).toMatchObject(owed);
  // As when two people issue it at once, with items of their own.
  sql("UPDATE payroll_payslips SET status = 'issued'").run();
  // Were the issued payslip computed again, its net would drop to 4500 − 400 − 900 = 3200. It has
  // to stay at 4000, and the settlement with it.
  sql('UPDATE payroll_pay_items SET amount = 900').run();
  expect(await bridge.payrollRunCompute(mcId, '2026-06')).toMatchObject(owed);
});

test('what is taken off one person’s pay beyond its end is not missing from the others’', async () => {
  const { bridge, mcId } = await startSignedIn({ companies: ['aurelia'] });
  const providerId = (await bridge.payrollProviderSave(mcId, CREW_AGENCY))?.id;
  await bridge.payrollContractSave(mcId, { ...MATE, providerId });
  const leaver = { ...MATE, employeeName: 'Bo', endDate: '2026-06-10', providerId };
  const { id: contractId } = await bridge.payrollContractSave(mcId, leaver);
  const advance = { contractId, period: '2026-06', kind: 'advance', label: 'Cash', amount: 4000 } as const;
  // Saving an item returns the run, so this is the id of the run and not of the advance.
  const { id } = await bridge.payrollItemSave(mcId, advance);
  // Bo works 10 of 30 days and earns 1500, so an advance of 4000 goes 2,500 beyond it.
  const tooMuch = 'off Bo’s pay than there is, by 2,500.00 EUR';
  await expect(bridge.payrollSettlementIssue(mcId, 1)).rejects.toThrow(tooMuch);
  await expect(bridge.payrollRunApprove(mcId, id)).rejects.toThrow(tooMuch);
  // Both refusals must leave everything as it was, with neither payslip issued along the way.
  expect(await bridge.payrollRunsList(mcId)).toMatchObject([
    { status: 'draft', payslips: [{ status: 'computed' }, { status: 'computed' }] },
  ]);

  // The item is changed under its id. An advance of just the 1500 earned leaves a net of zero,
  // which is allowed.
  await bridge.payrollItemSave(mcId, { ...advance, id: 1, amount: 1500 });
  // The payroll is 4500 + 1500 = 6000. With fees of 1000 and without the advance of 1500, that
  // leaves 5500.
  const owed = [{ payroll: 6000, fees: 1000, total: 5500 }];
  expect(await bridge.payrollRunApprove(mcId, id)).toMatchObject({ settlements: owed });
});

test('a settlement adds no other currency, and goes when its last payslip does', async () => {
  const { bridge, mcId } = await startSignedIn({ companies: ['aurelia'] });
  const providerId = (await bridge.payrollProviderSave(mcId, CREW_AGENCY))?.id;
  const ana = await bridge.payrollContractSave(mcId, { ...MATE, providerId });
  const bo = await bridge.payrollContractSave(mcId, { ...MATE, employeeName: 'Bo', currency: 'USD', providerId });
  // Bo is held back with a reason and not converted, so the settlement counts one employee: 4500 +
  // 850 = 5350.
  expect(await bridge.payrollRunCompute(mcId, '2026-06')).toMatchObject({
    payslips: [{ employeeName: 'Ana Horvat' }],
    settlements: [{ employees: 1, total: 5350 }],
    blocked: [{ employeeName: 'Bo', reason: 'Crew Pay Ltd is paid in EUR; the contract is in USD.' }],
  });
  // With no payroll company, its currency no longer matters. Bo gets a payslip, and the settlement
  // has none left and goes.
  for (const contract of [ana, bo]) await bridge.payrollContractSave(mcId, { ...contract, providerId: null });
  expect(await bridge.payrollRunCompute(mcId, '2026-06')).toMatchObject({
    settlements: [],
    totals: { EUR: { net: 4500 }, USD: { net: 4500 } },
  });
});

test('a payroll company stays until its settlement is paid, though no contract names it any more', async () => {
  const core = await startSignedIn({ companies: ['aurelia'] });
  const { bridge, mcId } = core;
  const id = (await bridge.payrollProviderSave(mcId, CREW_AGENCY))?.id ?? 0;
  const run = await hire(core, { providerId: id });
  await bridge.payrollRunApprove(mcId, run.id);
  // The contract lets go of the company after approval, so from here on only the settlement can
  // hold it back.
  await bridge.payrollContractSave(mcId, { ...MATE, id: 1, providerId: null });
  const remove = () => bridge.payrollProviderRemove(mcId, id);
  await expect(remove()).rejects.toThrow('settlement for June 2026 is still to be paid');
  // Issuing the settlement isn't enough, as the money is still owed.
  await bridge.payrollSettlementIssue(mcId, 1);
  await expect(remove()).rejects.toThrow('still to be paid');
  const owed = (await bridge.payrollSettlementPayDraft(mcId, 1)).draft.amount;
  // Dropping the whole sum as not to be paid settles it as well, so the removal below goes through
  // without any payment.
  await bridge.payrollSettlementDropRest(mcId, 1, owed);
  await remove();
});

test.each([
  ['accountant', 1],
  ['captain', 0],
] as const)('the %s changes nothing, and sees %d of each', async (as, seen) => {
  const { bridge, mcId } = await startSignedIn({ companies: ['aurelia'], as });
  // These roles may not save or compute through the bridge, so the data is put in by calling the
  // functions directly.
  saveProvider(mcId, CREW_AGENCY);
  saveContract(mcId, MATE);
  computeRun(mcId, '2026-06');
  const { payrollRunsList, payrollContractsList, payrollEmployeesList, payrollProvidersList } = bridge;
  // The captain gets empty lists here and not an error.
  for (const list of [payrollRunsList, payrollContractsList, payrollEmployeesList, payrollProvidersList]) {
    expect(await list(mcId)).toHaveLength(seen);
  }
  await expect(bridge.payrollRunApprove(mcId, 1)).rejects.toThrow('run payroll');
  await expect(bridge.payrollPayslipIssue(mcId, 1)).rejects.toThrow('run payroll');
  // The accountant gets past the permission and is stopped by the payslip's state, whereas the
  // captain is stopped by the permission itself.
  await expect(bridge.payrollPayslipOpen(mcId, 1)).rejects.toThrow(seen ? 'Issue the payslip first' : 'see payroll');
  await expect(bridge.payrollPayslipPayDraft(mcId, 1)).rejects.toThrow(seen ? 'before paying it' : 'see payroll');
});
