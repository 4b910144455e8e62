/*
 * Checks that a change of account or pay typed moments ago, here or by a colleague, is heeded
 * before a salary is sent, a payslip issued or a month approved. Where a colleague is needed,
 * startTwo signs a second device in to the same sandbox, and the edit helpers work through
 * whichever bridge they are given. Those tests move the clock by hand: first 15 minutes, so that
 * both devices hold the same records, and then less, so that the action meets an edit still on its
 * way.
 */
import { expect, test } from 'vitest';
import type { Bridge } from '#bridge/page-bridge';
import { MINUTE_MS, SECOND_MS } from '#shared/days';
import { startDevice } from '#testing/device';
import { connectBank } from '#testing/fixtures/bank';
import { startPaying, toldOf } from '#testing/fixtures/paying';
import { FUEL_PAYMENT, pay } from '#testing/fixtures/payments';
import { MATE } from '#testing/fixtures/payroll';
import { signIn, startSignedIn } from '#testing/sign-in';

const NEW_ACCOUNT = 'DE89370400440532013000';

type Typed = (bridge: Bridge, mcId: number) => Promise<unknown>;

/**
 * Saves the whole record back with only the account replaced. It takes the first person in the
 * list, so it relies on the single contract that the tests save beforehand, and on that having
 * reached the device whose bridge this is.
 */
async function withEmployee(bridge: Bridge, mcId: number) {
  const [employee] = await bridge.payrollEmployeesList(mcId);
  await bridge.payrollEmployeeSave(mcId, { ...employee, iban: NEW_ACCOUNT });
}

async function inContract(bridge: Bridge, mcId: number) {
  const [contract] = await bridge.payrollContractsList(mcId);
  await bridge.payrollContractSave(mcId, { ...contract, employeeName: MATE.employeeName, employeeIban: NEW_ACCOUNT });
}

/**
 * The 9000 is what later tests look for as gross, so it has to differ from what MATE earns.
 */
async function raise(bridge: Bridge, mcId: number) {
  const [contract] = await bridge.payrollContractsList(mcId);
  await bridge.payrollContractSave(mcId, { ...contract, employeeName: MATE.employeeName, monthlyAmount: 9000 });
}

/**
 * The June run is computed here before anybody edits anything, so it holds the old pay and its
 * payslip has id 1. Each device has its own number for the company, hence theirMcId beside mcId.
 */
async function startTwo() {
  const core = await startSignedIn({ companies: ['aurelia'], jobs: true });
  const { bridge, clock, mcId, sandbox } = core;
  const device = await startDevice(core, { jobs: true });
  const colleague = await clock.run(signIn(device, sandbox, 'operator'));
  await bridge.payrollContractSave(mcId, MATE);
  const run = await bridge.payrollRunCompute(mcId, '2026-06');
  return { core, bridge, clock, mcId, run, theirs: device.bridge, theirMcId: colleague.mcId };
}

test.each<[where: string, typed: Typed]>([
  ['with the person', withEmployee],
  ['in the contract', inContract],
])('whoever pays a salary is told of the account that was typed %s seconds before', async (_where, typed) => {
  const { core, bridge, clock, mcId, theirs, theirMcId } = await startTwo();
  await clock.run(bridge.payrollPayslipIssue(mcId, 1));
  await clock.advance(15 * MINUTE_MS);
  const { holder } = await connectBank(core);
  // Taken before the colleague types, so the draft still names the old account.
  const { draft } = await clock.run(bridge.payrollPayslipPayDraft(mcId, 1));

  await typed(theirs, theirMcId);
  // Five seconds are too few for the vault to bring the contract, so the new account can only be
  // the one that HEARD_ACCOUNT reads from the log.
  await clock.advance(5 * SECOND_MS);
  const outcome = await pay(core, core, mcId, { ...draft, fromAccount: FUEL_PAYMENT.fromAccount });
  const earlier = expect.stringContaining('but payroll has DE89 3704 0044 0532 0130 00 for Ana Horvat');
  expect(outcome).toEqual(expect.objectContaining({ status: 'paid_before', earlier }));
  expect(holder.state.transfers).toEqual([]);
});

test('the first salary to a new account is asked about, whoever typed that and whatever month’s payslip names it', async () => {
  const { core, id } = await startPaying();
  const { bridge } = core;
  await bridge.payrollContractSave(id, MATE);
  // Runs a month from computing to paying. It may be called twice for one month: the second call
  // passes what the first was told, and only then does the money go.
  const send = async (period: string, told?: string[]) => {
    const { payslips } = await bridge.payrollRunCompute(id, period);
    const payslip = payslips[0]?.id ?? 0;
    await bridge.payrollPayslipIssue(id, payslip);
    const { draft } = await bridge.payrollPayslipPayDraft(id, payslip);
    return pay(core, core, id, { ...draft, fromAccount: FUEL_PAYMENT.fromAccount }, undefined, told);
  };
  expect(await send('2026-04')).toMatchObject({ status: 'executed' });
  await withEmployee(bridge, id);
  const asked = await send('2026-05');
  expect(asked).toMatchObject({ status: 'paid_before', earlier: expect.stringContaining('until now Ana Horvat') });
  expect(await send('2026-05', toldOf(asked))).toMatchObject({ status: 'executed' });
  // June asks nothing, since May's salary has already gone to the new account.
  expect(await send('2026-06')).toMatchObject({ status: 'executed' });
});

test.each([
  ['approved', '2026-06'],
  ['approved', '2026-07'],
  ['issued', '2026-07'],
])(
  'no pay is %s without the raise that a colleague typed, also for %s, whose run they may not know',
  async (how, period) => {
    const { bridge, clock, mcId, theirs, theirMcId } = await startTwo();
    await clock.advance(15 * MINUTE_MS);
    await raise(theirs, theirMcId);
    // No time has passed since the raise was typed, so this run is computed with the old pay.
    const { id, payslips } = await bridge.payrollRunCompute(mcId, period);
    await clock.advance(how === 'issued' ? 5 * MINUTE_MS : 10 * SECOND_MS);
    const issue = () => clock.run(bridge.payrollPayslipIssue(mcId, payslips[0]?.id ?? 0));
    const close = () => (how === 'issued' ? issue() : clock.run(bridge.payrollRunApprove(mcId, id)));
    // The first attempt fails and brings the new figures. The same call then succeeds, as the user
    // has had the chance to see them.
    await expect(close()).rejects.toThrow('has changed');
    await close();
    const runs = await bridge.payrollRunsList(mcId);
    expect(runs.find((run) => run.period === period)?.payslips).toMatchObject([{ gross: 9000 }]);
  },
);

test('a payslip that is issued before the month is approved has the raise of seconds before, too', async () => {
  const { bridge, clock, mcId, theirs, theirMcId } = await startTwo();
  await clock.advance(15 * MINUTE_MS);
  await raise(theirs, theirMcId);
  await clock.advance(10 * SECOND_MS);
  // No longer, or the raise would arrive by itself during the print.
  const issue = () => Promise.all([bridge.payrollPayslipIssue(mcId, 1), clock.advance(5 * SECOND_MS)]);
  await expect(issue()).rejects.toThrow('has changed');
  // The undefined is the result of clock.advance, the second promise in issue.
  expect(await issue()).toMatchObject([{ gross: 9000, status: 'issued' }, undefined]);
});

test('a month is approved while what was typed here is still being sent', async () => {
  const { bridge, clock, mcId, sandbox } = await startSignedIn({ companies: ['aurelia'], jobs: true });
  await clock.advance(15 * MINUTE_MS);
  // Has to be in place before the contract is saved, or the upload would be through before it
  // could be held.
  const sending = sandbox.hold('PUT /vault/blobs');
  await bridge.payrollContractSave(mcId, MATE);
  await clock.run(sending.arrived);
  const { id } = await bridge.payrollRunCompute(mcId, '2026-06');
  await clock.advance(2 * SECOND_MS);
  // The clock stands still, so this can wait for no more than an answer.
  expect(await bridge.payrollRunApprove(mcId, id)).toMatchObject({ status: 'approved' });
  sending.release();
});
