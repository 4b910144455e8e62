/*
 * These tests cover what happens after the owner has said no to a payment. Most go through
 * askOwner, which puts a draft before the owner, writes their decision into the sandbox's network
 * and lets the app pick it up. The same bill, invoice or salary is then tried again through
 * billPay, the pay helper or a new request to the owner. The answer is either a refusal that sends
 * the user back to the owner, or mere news that can be acknowledged by passing on what was told.
 * Where it matters, sent() shows which sums really reached the bank.
 */
import { randomUUID } from 'node:crypto';
import { expect, test } from 'vitest';
import { linkDocument } from '#core/documents/links';
import { DEMO_COMPANIES, DEMO_PEOPLE } from '#sandbox/demo/people';
import { SUPPLIERS } from '#sandbox/model/samples/parties';
import { MINUTE_MS } from '#shared/days';
import type { PaymentDraft } from '#shared/payment-draft';
import { addDocument, addPayment } from '#testing/fixtures/documents';
import { approvedBill, FROM_BANK, startPaying, toldOf } from '#testing/fixtures/paying';
import { FUEL_PAYMENT, pay } from '#testing/fixtures/payments';
import { hire } from '#testing/fixtures/payroll';
import { EUR_ACCOUNT } from '#testing/fixtures/portal';
import type { SignedInCore } from '#testing/sign-in';
import { AURELIA } from '#testing/sync-log';

/**
 * The day is that of the simulated clock on which askOwner decides, so these words hold only while
 * the tests start on 15 June 2026.
 */
const DECLINED = 'was declined by the owner on 15 Jun 2026';

/** Answers the payment that the owner was asked about, once they have decided. */
async function askOwner({ bridge, clock, mcId, sandbox }: SignedInCore, draft: PaymentDraft, decision = 'declined') {
  // The first request may come back as a question about earlier payments. Its ids are then handed
  // in with a second request, which counts as having been told. With nothing to tell, the first
  // request already stands and is not repeated.
  const told = await bridge.paymentAskOwner(mcId, draft);
  const ids = told.ok ? [] : told.paidBefore?.told;
  const asked = told.ok ? told : await bridge.paymentAskOwner(mcId, draft, null, ids);
  const item = (await bridge.approvalsList(mcId)).find(({ paymentId }) => asked.ok && paymentId === asked.paymentId);
  const { paymentRecordId: parent_id, version: fingerprint, idempotencyKey } = item ?? expect.unreachable();
  // The decision carries the version of the request as its fingerprint, so it is tied to just what
  // the owner was shown.
  const body = { decision, fingerprint };
  sandbox.network.records.put(AURELIA, { record_id: randomUUID(), kind: 'approval', parent_id, body });
  await clock.advance(MINUTE_MS);
  await bridge.approvalsList(mcId);
  return { told: told.ok ? null : told.error, key: idempotencyKey };
}

// The bill is over €1,180. A declined part of €500 pays nothing, so the rest is still 1180 in both
// rows, not 680 in the first.
test.each([500, 1180])(
  'of a bill of which the owner declined €%i, all is owed, and they are asked again',
  async (amount) => {
    const { core, id, sent } = await startPaying();
    const bill = await approvedBill(core);
    const draft = { ...FUEL_PAYMENT, sourceInvoiceId: bill.invoiceId };
    await askOwner(core, { ...draft, amount });

    const press = () => core.clock.run(core.bridge.billPay(id, bill.id, FROM_BANK));
    const refused = await press();
    // The pattern leaves the sum open, since the words name what was declined: €500.00 in one row
    // and €1,180.00 in the other.
    const why = expect.stringMatching(`^€[\\d,]+\\.00 ${DECLINED} — ask the owner again`);
    expect(refused).toMatchObject({ ok: false, error: why, isDeclined: true, rest: { amount: 1180 } });
    const rest = (!refused.ok && refused.rest) || expect.unreachable();
    const whole = { ...rest, fromAccount: EUR_ACCOUNT.number };
    expect(await pay(core, core, id, whole)).toEqual({ status: 'invalid', problems: [why] });
    expect(sent()).toEqual([]);

    // The same sum is approved this time. Pressing Pay on the bill now finds that request under
    // way, and only the payment with the approved request's own key goes out.
    const { told, key } = await askOwner(core, whole, 'approved');
    expect(told).toContain(DECLINED);
    expect(await press()).toMatchObject({ error: expect.stringContaining('already under way') });
    expect(await pay(core, core, id, whole, key)).toMatchObject({ status: 'executed' });
    expect(sent()).toEqual([1180]);
  },
);

test('a bill that was approved after the owner declined its payment is paid, and whoever pays it is told', async () => {
  const { core, id, sent } = await startPaying();
  const bill = await approvedBill(core);
  await askOwner(core, { ...FUEL_PAYMENT, amount: 1180, sourceInvoiceId: bill.invoiceId });
  const { bills } = core.sandbox.network;
  const stored = bills.find(AURELIA, bill.id) ?? expect.unreachable();
  // The approvals are moved to the present, which is after the no because askOwner has let a
  // minute pass. With the old time the refusal would stand, as an approval has to be later than
  // the no to outweigh it.
  for (const approval of stored.approvals) approval.at = core.sandbox.network.nowIso();
  const ordered = await core.clock.run(core.bridge.billPay(id, bill.id, FROM_BANK));
  const payment = (ordered.ok && ordered.payment) || expect.unreachable();
  const asked = await pay(core, core, id, payment, payment.idempotencyKey);
  expect(asked).toMatchObject({ earlier: `€1,180.00 ${DECLINED}.` });
  expect(await pay(core, core, id, payment, payment.idempotencyKey, toldOf(asked))).toMatchObject({
    status: 'executed',
  });
  expect(sent()).toEqual([1180]);
});

test('whoever pays a bill is told that the owner declined it, also after that request was cancelled', async () => {
  const { core, id, sent } = await startPaying();
  const bill = await approvedBill(core);
  await askOwner(core, { ...FUEL_PAYMENT, amount: 1180, sourceInvoiceId: bill.invoiceId });
  // Cancelling the declined request, the first payment in this store, lifts the refusal. The news
  // of the no remains, so nothing is sent before it is acknowledged.
  await core.clock.run(core.bridge.paymentCancel(id, 1));
  const ordered = await core.clock.run(core.bridge.billPay(id, bill.id, FROM_BANK));
  const payment = (ordered.ok && ordered.payment) || expect.unreachable();
  expect(await pay(core, core, id, payment, payment.idempotencyKey)).toMatchObject({
    earlier: `€1,180.00 ${DECLINED}.`,
  });
  expect(sent()).toEqual([]);
});

// 1180 less the deposit of 400 makes the offered part of 780. Paying that part is refused because
// of the no, and once the deposit has been acknowledged as unrelated, the whole 1180 is offered
// again.
test('of a declined bill beside a deposit that nothing ties to it, only the rest is put before the owner again', async () => {
  const { core, id } = await startPaying();
  const bill = await approvedBill(core);
  addPayment(id, 'deposit', 400, { date: '2026-06-05', partnerName: SUPPLIERS.chandler.name });
  await askOwner(core, { ...FUEL_PAYMENT, amount: 1180, sourceInvoiceId: bill.invoiceId });
  const press = (told?: string[]) => core.clock.run(core.bridge.billPay(id, bill.id, { ...FROM_BANK, told }));
  const asked = await press();
  const { part, told } = (!asked.ok && asked) || expect.unreachable();
  const rest = { ...(part ?? expect.unreachable()), fromAccount: EUR_ACCOUNT.number };
  expect(rest.amount).toBe(780);
  const refused = { problems: [expect.stringContaining('ask the owner again')] };
  expect(await pay(core, core, id, rest, undefined, told)).toMatchObject(refused);
  expect(await press(told)).toMatchObject({ isDeclined: true, rest: { amount: 1180 } });
});

test('an owner who may pay is only told of what they declined', async () => {
  const { core, id } = await startPaying({
    as: 'owner',
    // The owner is given the abilities to draft, execute and hold a bank here, so that the result
    // depends on their role and not on a missing right.
    prepare: ({ network }) =>
      network.directory
        .membership(DEMO_PEOPLE.owner, DEMO_COMPANIES.aurelia)
        .abilities.push('payments.draft', 'payments.execute', 'bank.hold'),
  });
  const invoice = { ...FUEL_PAYMENT, sourceInvoiceId: addDocument(id, { total: 1250.5 }) };
  await askOwner(core, invoice);
  expect(await pay(core, core, id, invoice)).toMatchObject({
    status: 'paid_before',
    earlier: `€1,250.50 ${DECLINED}.`,
  });
});

test('what was paid at a bank that is not read here is not taken for the payment that the owner declined', async () => {
  const { core, id } = await startPaying();
  const invoice = { ...FUEL_PAYMENT, sourceInvoiceId: addDocument(id, { total: 1250.5 }) };
  await askOwner(core, invoice);
  // No bank row has this transfer id, so the link alone says that the invoice was paid. Both facts
  // have to be told: the no, and the payment.
  linkDocument(invoice.sourceInvoiceId, 'not listed here');
  expect(await core.bridge.paymentAskOwner(id, invoice)).toMatchObject({
    error: expect.stringMatching(`€1,250.50 ${DECLINED}.*€1,250.50 was paid`),
  });
});

test('once the owner has approved the declined part, the rest is paid without them', async () => {
  const { core, id, sent } = await startPaying();
  const sourceInvoiceId = addDocument(id, { total: 1000 });
  const part = { ...FUEL_PAYMENT, sourceInvoiceId, amount: 400 };
  await askOwner(core, part);
  const { key } = await askOwner(core, part, 'approved');
  expect(await pay(core, core, id, part, key)).toMatchObject({ status: 'executed' });
  // The approved 400 was executed, so 600 of 1000 are left. The earlier no to the same 400 is
  // settled by the later yes and must not come up again.
  const asked = await pay(core, core, id, { ...part, amount: 600 });
  expect(asked).toMatchObject({ earlier: expect.not.stringContaining('declined'), rest: 600 });
  expect(await pay(core, core, id, { ...part, amount: 600 }, undefined, toldOf(asked))).toMatchObject({
    status: 'executed',
  });
  expect(sent()).toEqual([400, 600]);
});

test('a salary that the owner declined is put before them again, not paid', async () => {
  const { core, id, sent } = await startPaying();
  await hire(core, {});
  await core.bridge.payrollPayslipIssue(id, 1);
  // The draft is fetched anew after the no, so the refusal has to be found from what the payslip
  // yields then and not from an object kept from before.
  const draftOf = async () => {
    const { draft } = await core.bridge.payrollPayslipPayDraft(id, 1);
    return { ...draft, fromAccount: EUR_ACCOUNT.number };
  };
  await askOwner(core, await draftOf());
  const salary = await draftOf();
  expect(await pay(core, core, id, salary)).toMatchObject({
    problems: [expect.stringContaining('ask the owner again')],
  });
  const { key } = await askOwner(core, salary, 'approved');
  expect(await pay(core, core, id, salary, key)).toMatchObject({ status: 'executed' });
  expect(sent()).toEqual([4500]);
});
