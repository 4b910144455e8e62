/*
 * Drives a payment through its life after it was handed to a bank: withdrawn, released or deleted
 * there, cancelled by a colleague, or paid back later. A test starts a signed-in core with a
 * sandbox bank, calls `pay`, then changes the bank's state or the local row behind the other's
 * back. `readDaily` reads the bank's history and `backgroundIdle` lets the work that follows it
 * finish, after which the row and the bank are compared. Payments are numbered from 1 within a
 * test, so `paymentRow(1)` is the first one made there.
 */
import { describe, expect, test } from 'vitest';
import { backgroundIdle } from '#core/base/background';
import { sql } from '#core/store/db';
import { updateConnectorSecrets } from '#core/store/secret-files';
import type { Transfer } from '#sandbox/wise/records';
import { DAY_MS, MINUTE_MS } from '#shared/days';
import type { PaymentDraft } from '#shared/payment-draft';
import { startDevice } from '#testing/device';
import { connectBank } from '#testing/fixtures/bank';
import { addDocument } from '#testing/fixtures/documents';
import { toldOf } from '#testing/fixtures/paying';
import { FUEL_PAYMENT, pay } from '#testing/fixtures/payments';
import { addCompanyBusiness, connectRevolut, REVOLUT_IBAN } from '#testing/fixtures/revolut';
import { sampleFile } from '#testing/fixtures/sample-files';
import { startWithWise, WISE_IBAN } from '#testing/fixtures/wise';
import { type SignedInCore, signIn, startSignedIn } from '#testing/sign-in';
import { movePayment } from './from-log';
import { companyPaymentRows, markAwaitingBank, markFailed, paymentRow, recordIntent } from './intents';

/** Each leaves what it is sent for a person to release in the bank's own app. */
const BANKS = {
  // `waiting` counts in the sandbox bank's own state, not in the payments kept here, so a test can
  // tell a payment that is merely marked as cancelled from one that was really withdrawn.
  async Revolut() {
    const core = await startSignedIn({ companies: ['aurelia'] });
    const { business } = addCompanyBusiness(core);
    const id = await connectRevolut(core, core.mcId, business);
    return {
      ...preparing(core, id, REVOLUT_IBAN),
      prepares: 'POST /payment-drafts',
      withdraws: 'DELETE /payment-drafts/',
      waiting: () => business.state.drafts.length,
      release: () => business.sendDraft(),
      // Empties the bank's own array in place, as if somebody had deleted the draft in Revolut.
      // Nothing here is told of it.
      remove: () => void business.state.drafts.splice(0),
    };
  },
  async Wise() {
    const { core, profile, connect } = await startWithWise();
    // A function, since there is no transfer until a payment was made. It must be called after
    // `pay`, and it finds the first transfer only.
    const transfer = () => profile.state.transfers[0] as Transfer;
    return {
      ...preparing(core, await connect(), WISE_IBAN),
      prepares: 'POST /v1/transfers',
      withdraws: '/cancel',
      transfer,
      // A cancelled transfer stays in Wise's list with another status, whereas a Revolut draft
      // disappears. That is why `waiting` filters by status here instead of taking the length of
      // the list.
      remove: () => void Object.assign(transfer(), { status: 'cancelled' }),
      waiting: () => profile.state.transfers.filter(({ status }) => status === 'incoming_payment_waiting').length,
    };
  },
};

/**
 * Sets the connection to leave payments for release in the bank's app, which makes `pay` end in
 * `awaiting_bank`, and returns the invoice to pay with it.
 */
function preparing(core: SignedInCore, id: number, fromAccount: string) {
  updateConnectorSecrets(id, (secrets) => Object.assign(secrets, { paymentsMode: 'bank_app' }));
  const invoice: PaymentDraft = { ...FUEL_PAYMENT, fromAccount, reference: 'Invoice RB-2026/17' };
  // Feeds in the news of a cancellation as it would come from another computer, without asking the
  // bank first as `cancelPayment` does. The row is looked up at the time of the call, so after a
  // second payment it is the second that gets cancelled; the test that cancels twice relies on the
  // newest coming first.
  const cancelElsewhere = () =>
    movePayment({ idempotency_key: companyPaymentRows(id)[0]?.idempotency_key, app_status: 'cancelled' }, [id]);
  return { core, id, invoice, cancelElsewhere };
}

test('who cancels or refreshes what waits at a bank that a colleague has connected is told where that can be done', async () => {
  const core = await startSignedIn({ companies: ['aurelia'] });
  const { bridge, clock, mcId } = core;
  const device = await startDevice(core);
  const colleague = await signIn(device, core.sandbox, 'operator');
  // The colleague now holds the bank, so the service reports it as neither free nor released.
  // Otherwise `cancelPayment` would end the payment here in doubt instead of refusing.
  expect(await device.bridge.bankLeaseTakeover(colleague.mcId)).toMatchObject({ ok: true });
  // The expected message names the bank. Without a known one it would begin with "The bank".
  sql("UPDATE managed_clients SET bank_kind = 'wise' WHERE id = ?").run(mcId);
  const { id } = recordIntent(mcId, FUEL_PAYMENT, 'key');
  markAwaitingBank(id, '77', 'incoming_payment_waiting');
  const elsewhere = /^Wise Business is not connected on this computer: do this where it is/;
  await expect(clock.run(bridge.paymentCancel(mcId, id))).rejects.toThrow(elsewhere);
  expect(await clock.run(bridge.paymentRefreshAtBank(id))).toEqual({
    ok: false,
    error: expect.stringMatching(elsewhere),
  });
  // The refusal is thrown before `cancelOutgoing` is reached, so the payment goes on waiting and
  // can still be cancelled where the bank is connected.
  expect(paymentRow(id)?.status).toBe('awaiting_bank');
});

test('what waits at a bank that was disconnected since can be cancelled, and paid from another', async () => {
  const core = await startSignedIn({ companies: ['aurelia'] });
  const portal = await connectBank(core);
  const id = await connectRevolut(core, core.mcId, addCompanyBusiness(core).business);
  const { invoice } = preparing(core, id, REVOLUT_IBAN);
  const sourceInvoiceId = addDocument(core.mcId);
  await pay(core, core, id, { ...invoice, sourceInvoiceId });
  // After this there is no client for the bank and nobody holds it. `isWithdrawn` then returns
  // false rather than throwing, and the payment is cancelled with an error that keeps the doubt,
  // since somebody may have released it at the bank.
  await core.clock.run(core.bridge.bankDisconnectConnection(id));
  await core.clock.run(core.bridge.paymentCancel(core.mcId, 1));
  expect(paymentRow(1)).toMatchObject({ status: 'cancelled', error: expect.stringContaining('may have paid it') });

  // Another account and another reference, but the same source document. That document is what
  // ties this payment to the cancelled one.
  const anew = { ...FUEL_PAYMENT, sourceInvoiceId };
  const asked = await pay(core, core, portal.id, anew);
  expect(asked).toMatchObject({ earlier: expect.stringContaining('was cancelled and may have been paid') });
  // The first attempt only returned the warning. Handing back what was told, through `toldOf`, is
  // what lets the second go through.
  expect(await pay(core, core, portal.id, anew, undefined, toldOf(asked))).toMatchObject({ status: 'executed' });
});

describe.each(['Revolut', 'Wise'] as const)('a payment prepared in %s', (bank) => {
  test('is withdrawn there when a colleague cancelled it meanwhile', async () => {
    const { core, id, invoice, cancelElsewhere, prepares, waiting } = await BANKS[bank]();
    // Holds the request at the bank, so that the cancellation falls between sending and the
    // answer. Awaiting `arrived` before cancelling matters: an earlier cancellation could stop the
    // payment before anything was sent, and there would be nothing to withdraw.
    const held = core.sandbox.hold(prepares);
    const sending = pay(core, core, id, invoice);
    await held.arrived;
    cancelElsewhere();
    held.release();
    expect(await sending).toMatchObject({ status: 'failed', error: expect.stringContaining('was cancelled') });
    // The null error says that no doubt is left: the bank has confirmed the withdrawal, and
    // nothing waits there.
    expect([paymentRow(1)?.status, paymentRow(1)?.error, waiting()]).toEqual(['cancelled', null, 0]);

    expect(await pay(core, core, id, invoice)).toMatchObject({ status: 'awaiting_bank' });
    // This time the draft already waits at the bank when the news comes. The withdrawal runs in
    // the background, hence the wait before counting.
    cancelElsewhere();
    await core.clock.run(backgroundIdle());
    expect(waiting()).toBe(0);
  });

  test('and cancelled while the bank does not answer is withdrawn once it does', async () => {
    const { core, id, invoice, cancelElsewhere, prepares, withdraws, waiting } = await BANKS[bank]();
    // One day's reading. `followWaiting` then takes up what was cancelled in doubt and tries again
    // to withdraw it. The error is that of the newest payment, so the same function serves both
    // halves of the test.
    const read = async () => {
      await readDaily(core, id, 1);
      await core.clock.run(backgroundIdle());
      return [waiting(), companyPaymentRows(id)[0]?.error];
    };
    await pay(core, core, id, invoice);
    // Has to be set before the cancellation, which sets off the withdrawal. The bank still holds 1
    // payment afterwards, and the row says that it may have been paid.
    core.sandbox.failNext(withdraws, { status: 500 });
    cancelElsewhere();
    await core.clock.run(backgroundIdle());
    expect([waiting(), paymentRow(1)?.error]).toEqual([1, expect.stringContaining('may have paid it')]);
    expect(await read()).toEqual([0, null]);

    // The bank prepares the payment but its answer is lost, so no reference to it is known here.
    core.sandbox.dropNext(prepares);
    expect(await pay(core, core, id, invoice)).toMatchObject({ status: 'indeterminate' });
    await core.bridge.paymentCancel(id, 2);
    // `cancelPayment` withdraws only what is `awaiting_bank` with a reference. Payment 2 has none,
    // so it still waits at the bank until the next reading finds it.
    expect(waiting()).toBe(1);
    expect(await read()).toEqual([0, null]);
  });

  test('and deleted there can be paid anew once the bank was read', async () => {
    const { core, id, invoice, remove } = await BANKS[bank]();
    expect(await pay(core, core, id, invoice)).toMatchObject({ status: 'awaiting_bank' });
    remove();
    await readDaily(core, id, 1);
    await core.clock.run(backgroundIdle());
    expect(paymentRow(1)?.status).toBe('cancelled');
    // The bank itself said that the first one is gone, so the same invoice is accepted at once,
    // without a question about an earlier payment.
    expect(await pay(core, core, id, invoice)).toMatchObject({ status: 'awaiting_bank' });
  });

  test('and deleted there is cancelled here by whoever asks for it', async () => {
    const { core, id, invoice, remove } = await BANKS[bank]();
    await pay(core, core, id, invoice);
    remove();
    // Where the bank refuses to withdraw what is no longer there, `isWithdrawn` asks about the
    // payment and is content with any end it finds. The caller gets the list and no error.
    expect(await core.clock.run(core.bridge.paymentCancel(id, 1))).toMatchObject([{ status: 'cancelled' }]);
  });

  test('is withdrawn there before the same is prepared anew', async () => {
    const { core, id, invoice, cancelElsewhere, prepares, withdraws, waiting } = await BANKS[bank]();
    core.sandbox.dropNext(prepares);
    expect(await pay(core, core, id, invoice)).toMatchObject({ status: 'indeterminate' });
    cancelElsewhere();
    // Fails a single withdrawal. The first attempt to pay anew is therefore refused, as the old
    // payment might still be released beside the new one; the second attempt withdraws the old one
    // and goes on.
    core.sandbox.failNext(withdraws, { status: 409 });
    expect(await pay(core, core, id, invoice)).toMatchObject({
      status: 'invalid',
      problems: [expect.stringContaining('withdraw')],
    });
    expect(await pay(core, core, id, invoice)).toMatchObject({ status: 'awaiting_bank' });
    // One, not two: the payment whose answer was lost is gone, and only the new one can be
    // released.
    expect(waiting()).toBe(1);
  });
});

test.each([
  [
    'this computer’s clock is two days ahead',
    "UPDATE outgoing_payments SET created_at = datetime(created_at, '+2 days')",
  ],
  ['Revolut is set up to pay at once by now', null],
])('a draft that was released in Revolut is found, although %s', async (_name, change) => {
  const { core, id, invoice, prepares, release } = await BANKS.Revolut();
  core.sandbox.dropNext(prepares);
  await pay(core, core, id, invoice);
  release();
  // With the clock ahead, the row seems to be made two days after the payment that the bank shows,
  // so a search from `created_at` onwards would miss it. The other case changes the mode after the
  // draft was made, and drafts must be searched all the same.
  if (change) sql(change).run();
  else updateConnectorSecrets(id, (secrets) => Object.assign(secrets, { paymentsMode: 'api' }));
  // The row is now cancelled although the money has left. Only what the bank shows can keep the
  // invoice from being paid twice.
  await core.bridge.paymentCancel(id, 1);
  expect(await pay(core, core, id, invoice)).toMatchObject({ status: 'paid_before' });
});

/** As in a company's own week: the session is kept, and the history is read every day. */
async function readDaily({ bridge, clock }: SignedInCore, id: number, days: number): Promise<void> {
  for (let day = 0; day < days; day++) {
    // The clock moves before the reading, so 20 days make 20 readings, the last of them 20 days
    // after the start. What the bank is asked afterwards may still be running when this returns,
    // and a test that depends on it also awaits `backgroundIdle`.
    await clock.jump(DAY_MS);
    await clock.run(bridge.bankSyncHistory(id));
  }
}

test('the bank is asked about what waits there once the next payment has been sent', async () => {
  const { core, id, invoice } = await BANKS.Revolut();
  // Amount, payee and reference differ from the invoice paid next, so that neither passes for the
  // other.
  await pay(core, core, id, { ...invoice, amount: 99, beneficiaryName: 'Quai Sails', reference: 'Sail 12' });
  await core.clock.advance(2 * MINUTE_MS);
  const checks = () => core.sandbox.requests('GET /payment-drafts/').length;
  expect(await pay(core, core, id, invoice)).toMatchObject({ status: 'awaiting_bank' });
  // Still none when the payment has returned: `followWaiting` holds back while a payment is in
  // flight, since both share the bank's limit on requests.
  expect(checks()).toBe(0);
  await core.clock.run(backgroundIdle());
  expect(checks()).toBe(1);
});

test('however many payments wait at a bank, each is asked about in its turn', async () => {
  const { core, id, invoice } = await BANKS.Revolut();
  await pay(core, core, id, invoice);
  const draft = paymentRow(1)?.bank_ref ?? '';
  // Adds payments 2 to 21, one more than the 20 that a reading asks about. All but the last point
  // at the draft that exists.
  for (let count = 2; count <= 21; count++) {
    const isGone = count === 21;
    markAwaitingBank(recordIntent(id, invoice, `key ${count}`).id, isGone ? 'gone' : draft, 'CREATED');
    // Runs 20 times, so the whole first reading, payments 1 to 20, gets errors. Had these not been
    // noted as asked, the second reading would begin with them again and never reach 21, the only
    // one that is gone.
    core.sandbox.failNext('GET /payment-drafts/', { status: 400 });
  }
  await readDaily(core, id, 2);
  await core.clock.run(backgroundIdle());
  expect([1, 20, 21].map((each) => paymentRow(each)?.status)).toEqual(['awaiting_bank', 'awaiting_bank', 'cancelled']);
});

describe('money that comes back', () => {
  test('from Wise before the payment had arrived leaves its invoice to be paid', async () => {
    const { core, profile, connect } = await startWithWise();
    const id = await connect();
    const invoice = { ...FUEL_PAYMENT, fromAccount: WISE_IBAN, sourceInvoiceId: addDocument(core.mcId) };
    // Keeps the transfer under way after it was sent, so that the refund comes before it was ever
    // seen as executed.
    profile.state.takesTime = true;
    expect(await pay(core, core, id, invoice)).toMatchObject({ status: 'on_its_way' });
    await readDaily(core, id, 1);
    await core.clock.run(backgroundIdle());
    profile.endTransfer('funds_refunded');
    await readDaily(core, id, 1);
    expect(paymentRow(1)?.status).toBe('failed');
    expect(await pay(core, core, id, invoice)).toMatchObject({ status: 'on_its_way' });
  });

  test('has failed once it was refunded, though nobody here had seen it paid', async () => {
    const { core, id, invoice, transfer } = await BANKS.Wise();
    await pay(core, core, id, invoice);
    // The row goes from waiting straight to failed. `keepCheck` looks for money that came back
    // before it looks for a cancellation, because the payment had been made.
    transfer().status = 'funds_refunded';
    expect(await core.clock.run(core.bridge.paymentRefreshAtBank(1))).toMatchObject({ status: 'failed' });
  });

  test('is on its way back, and not to be paid anew, while Wise calls it bounced', async () => {
    const { core, id, invoice, waiting, transfer } = await BANKS.Wise();
    expect([(await pay(core, core, id, invoice)).status, waiting()]).toEqual(['awaiting_bank', 1]);
    transfer().status = 'bounced_back';
    await core.clock.run(core.bridge.paymentRefreshAtBank(1));
    // Not failed yet: the money is neither with the payee nor back. `pending` blocks a second
    // payment of the same invoice until Wise settles on an end.
    expect(paymentRow(1)?.status).toBe('pending');
    expect(await pay(core, core, id, invoice)).toMatchObject({ status: 'invalid' });
  });

  test('and is sent again by Wise after all counts as paid', async () => {
    const { core, profile, connect } = await startWithWise();
    const id = await connect();
    profile.state.takesTime = true;
    await pay(core, core, id, { ...FUEL_PAYMENT, fromAccount: WISE_IBAN });
    // Ends the payment here while the transfer goes on at Wise. The next reading leaves it failed,
    // and only the transfer's arrival turns it into executed, so `failed` is not final.
    markFailed(1, 'bounced back');
    await readDaily(core, id, 1);
    expect(paymentRow(1)?.status).toBe('failed');
    profile.endTransfer('outgoing_payment_sent');
    await readDaily(core, id, 1);
    expect(paymentRow(1)?.status).toBe('executed');
  });

  test('after weeks, less a fee, is noticed', async () => {
    const { core, profile, connect } = await startWithWise();
    const id = await connect();
    await pay(core, core, id, { ...FUEL_PAYMENT, fromAccount: WISE_IBAN });
    await readDaily(core, id, 20);
    expect(paymentRow(1)?.status).toBe('executed');
    // Less comes back than was sent, and the payment must still be recognised. It is no longer
    // `awaiting_bank`, so `followWaiting` doesn't ask about it; the news has to come with the
    // history.
    profile.endTransfer('funds_refunded', undefined, 15);
    await readDaily(core, id, 1);
    expect(paymentRow(1)?.status).toBe('failed');
  });

  test('after its bill was marked as paid is told with the bill, until it is paid anew', async () => {
    const core = await startSignedIn({ companies: ['aurelia'], jobs: true });
    const { bridge, clock, mcId } = core;
    const { id, holder } = await connectBank(core);
    const { added } = await clock.run(bridge.billAddFiles(mcId, [await sampleFile()]));
    const bill = added[0]?.bill ?? '';
    await bridge.billAct(mcId, bill, 'decide', { decision: 'approve' });
    const ordered = await clock.run(
      bridge.billPay(mcId, bill, { method: 'bank', fromAccount: FUEL_PAYMENT.fromAccount, bankMc: id }),
    );
    if (!ordered.ok || !ordered.payment) throw new Error('The bill is not being paid.');
    // Passes the key of the payment that the bill ordered, so that this one is carried out and no
    // other is begun.
    await pay(core, core, id, ordered.payment, ordered.payment.idempotencyKey);
    await clock.run(bridge.syncLogNow(null));
    const shown = () => clock.run(bridge.billGet(mcId, bill));
    expect(await shown()).toMatchObject({ bill: { state: 'paid' }, moneyBack: null });

    // Changes the existing bank row instead of adding one. The next reading has to notice that a
    // payment it already knows has a new state.
    Object.assign(holder.state.rows.at(-1) ?? {}, { raw: { payment_state: 'RETURNED' } });
    await clock.advance(MINUTE_MS);
    await clock.run(bridge.bankSyncHistory(id));
    expect(await shown()).toMatchObject({ moneyBack: expect.stringContaining('owed again') });
    expect(await clock.run(bridge.billsList(mcId, { state: 'paid' }))).toMatchObject({ bills: [{ cameBack: true }] });
    const toPay = async () => (await clock.run(bridge.roleHomeFacts('today', { mcIds: [mcId] }))).companies[0]?.toPay;
    // The bill is owed again in full, although it is still listed among the paid ones, marked as
    // `cameBack`.
    expect(await toPay()).toMatchObject([{ amount: 1180 }]);
    expect(await bridge.toPaySummary([mcId])).toMatchObject([{ counts: { open: 1, ready_to_pay: 1 } }]);
    const { sourceInvoiceId, ...draft } = ordered.payment;
    // No key is given this time, so this is a new payment. The source document ties it to the bill
    // and clears the notice.
    expect(await pay(core, core, id, { ...draft, sourceInvoiceId })).toMatchObject({ status: 'executed' });
    expect(await shown()).toMatchObject({ moneyBack: null });
    expect(await toPay()).toEqual([]);
  });

  test('after weeks is noticed at Revolut, which only changes its word for the payment', async () => {
    const core = await startSignedIn({ companies: ['aurelia'] });
    const { business } = addCompanyBusiness(core);
    const id = await connectRevolut(core, core.mcId, business);
    await pay(core, core, id, { ...FUEL_PAYMENT, fromAccount: REVOLUT_IBAN });
    await readDaily(core, id, 20);
    // No money is booked as coming in. A reading must therefore look at payments 20 days old
    // again, not just at what is new.
    business.endPayment('reverted');
    await readDaily(core, id, 1);
    expect(paymentRow(1)?.status).toBe('failed');
  });
});
