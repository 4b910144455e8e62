import { expect, test } from 'vitest';
import { keep as keepRates } from '#core/budget/network/rates';
import { linkDocument } from '#core/documents/links';
import { DAY_MS, MINUTE_MS } from '#shared/days';
import { setUpPaymentKey } from '#testing/addon';
import { logPlan } from '#testing/fixtures/budget';
import { addDocument, addPayment } from '#testing/fixtures/documents';
import { pay } from '#testing/fixtures/payments';
import { succeeded } from '#testing/fixtures/provisioning';
import { addCompanyBusiness, connectRevolut, REVOLUT_IBAN } from '#testing/fixtures/revolut';
import { startSignedIn } from '#testing/sign-in';
import { AURELIA } from '#testing/sync-log';
import { billsGivenBack } from './money-back';

const PAYEE = { name: 'Gozo Market Ltd', iban: 'MT78HRBR22013000000040018823761', country: 'MT' };

test('a bill whose money came back is owed again in To Pay and in the budget, until it is paid anew', async () => {
  const core = await startSignedIn({
    companies: ['aurelia'],
    jobs: true,
    prepare: ({ network }) => network.budgetPilot.turnOn(AURELIA),
  });
  const { bridge, clock, mcId, sandbox } = core;
  const { business } = addCompanyBusiness(core);
  const id = await connectRevolut(core, mcId, business);
  const { O08: line } = logPlan(sandbox, { O08: {} }, { status: 'approved', version: 1, approved_version: 1 });
  await setUpPaymentKey(core);

  // Without a file, only the bill itself ties its payments together.
  const { bills } = sandbox.network;
  const money = { amount: '118000', currency: 'EUR', invoice_number: 'KM-5144', issue_date: '2026-06-14' };
  const bill = bills.create(AURELIA, { source: { channel: 'upload' }, payee: PAYEE, money, budget: { line } }, null);
  bills.move(bill, 'decide', 'approved', null);
  bill.payeeAddedAt = undefined;
  await clock.run(bridge.syncLogNow(null));
  await bridge.budget2State(mcId);
  const order = () =>
    clock.run(bridge.billPay(mcId, bill.id, { method: 'bank', fromAccount: REVOLUT_IBAN, bankMc: id }));

  async function standing() {
    await clock.advance(MINUTE_MS);
    await clock.run(bridge.bankSyncHistory(id));
    await clock.run(bridge.syncLogNow(null));
    const report = await clock.run(bridge.budget2Report(mcId, 2026, {}));
    const { open } = await clock.run(bridge.toPayView(mcId, true));
    const { paid_minor, committed_minor } = report?.lines.find(({ qzid }) => qzid === line) ?? {};
    const { leftOut } = await clock.run(bridge.cash(mcId));
    return { paid_minor, committed_minor, open: open.map(({ moneyBack }) => moneyBack), leftOut };
  }

  const { payment } = succeeded(await order());
  if (!payment) throw new Error('The bill is not being paid.');
  expect(await pay(core, core, id, payment, payment.idempotencyKey)).toMatchObject({ status: 'executed' });
  expect(await standing()).toEqual({ paid_minor: 118_000, committed_minor: 0, open: [], leftOut: null });

  // By then it is no longer among the bills paid this month.
  await clock.jump(20 * DAY_MS);
  business.endPayment('reverted');
  const back = expect.stringContaining('gave the money back');
  const leftOut = expect.stringContaining('€1,180.00 to Gozo Market Ltd came back and is owed again.');
  expect(await standing()).toEqual({ paid_minor: 0, committed_minor: 118_000, open: [back], leftOut });

  const refused = await order();
  if (refused.ok || !refused.rest) throw new Error('The bill is not offered again.');
  expect(refused).toMatchObject({ error: back, cameBack: true, rest: { amount: 1180 } });
  const again = { ...refused.rest, fromAccount: REVOLUT_IBAN };
  expect(await pay(core, core, id, again)).toMatchObject({ status: 'executed' });
  expect(await standing()).toEqual({ paid_minor: 118_000, committed_minor: 0, open: [], leftOut: null });
  expect(await pay(core, core, id, again)).toMatchObject({ status: 'paid_before' });
});

test('a bill whose money came back is still owed after a deposit in another currency', async () => {
  const core = await startSignedIn({ companies: ['aurelia'] });
  const { mcId } = core;
  keepRates({ tables: { '2026-06-10': { USD: '1.10' } }, latest: null });
  const paper = addDocument(mcId, { source: 'bill', external_ref: 'b1', total: 1000 });
  const back = { state: 'RETURNED', date: '2026-06-12' } as const;
  linkDocument(paper, addPayment(mcId, 'back', 1000, back));
  linkDocument(paper, addPayment(mcId, 'deposit', 200, { currency: 'USD', date: '2026-06-14' }));
  expect(billsGivenBack(mcId).get('b1')).toMatchObject({ amount: 1000, currency: 'EUR' });
});
