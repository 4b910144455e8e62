import { expect, test } from 'vitest';
import type { Bridge } from '#bridge/page-bridge';
import { MINUTE_MS, SECOND_MS } from '#shared/days';
import { startDevice } from '#testing/device';
import { connectBank } from '#testing/fixtures/bank';
import { FUEL_PAYMENT, pay } from '#testing/fixtures/payments';
import { MATE } from '#testing/fixtures/payroll';
import { signIn, startSignedIn } from '#testing/sign-in';

const NEW_ACCOUNT = 'DE89370400440532013000';

type Typed = (bridge: Bridge, mcId: number) => Promise<unknown>;

async function withEmployee(bridge: Bridge, mcId: number) {
  const [employee] = await bridge.payrollEmployeesList(mcId);
  await bridge.payrollEmployeeSave(mcId, { ...employee, iban: NEW_ACCOUNT });
}

async function inContract(bridge: Bridge, mcId: number) {
  const [contract] = await bridge.payrollContractsList(mcId);
  await bridge.payrollContractSave(mcId, { ...contract, employeeName: MATE.employeeName, employeeIban: NEW_ACCOUNT });
}

test.each<[where: string, typed: Typed, paidAfterMs: number]>([
  ['with the person, seconds before', withEmployee, 5 * SECOND_MS],
  ['in the contract, minutes before', inContract, 3 * MINUTE_MS],
])('whoever pays a salary is told of the account that a colleague has typed %s', async (_where, typed, paidAfterMs) => {
  const core = await startSignedIn({ companies: ['aurelia'], jobs: true });
  const { bridge, clock, mcId, sandbox } = core;
  const device = await startDevice(core, { jobs: true });
  const colleague = await clock.run(signIn(device, sandbox, 'operator'));
  await bridge.payrollContractSave(mcId, MATE);
  await bridge.payrollRunCompute(mcId, '2026-06');
  await clock.run(bridge.payrollPayslipIssue(mcId, 1));
  await clock.advance(15 * MINUTE_MS);
  const { holder } = await connectBank(core);
  const { draft } = await clock.run(bridge.payrollPayslipPayDraft(mcId, 1));

  await typed(device.bridge, colleague.mcId);
  await clock.advance(paidAfterMs);
  const outcome = await pay(core, core, mcId, { ...draft, fromAccount: FUEL_PAYMENT.fromAccount });
  const earlier = expect.stringContaining('but payroll has DE89 3704 0044 0532 0130 00 for Ana Horvat');
  expect(outcome).toEqual(expect.objectContaining({ status: 'paid_before', earlier }));
  expect(holder.state.transfers).toEqual([]);
});
