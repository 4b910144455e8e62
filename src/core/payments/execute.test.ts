/*
 * Drives payments from the app's bridge to a sandbox bank, breaks them off at chosen points and
 * checks that the money leaves once. An attempt's outcome carries the idempotency key where the
 * payment can go on, and the tests pass that key to the next attempt, as the payment sheet would.
 * Two sides are then compared: the app's stored rows and the transfers and balance that the bank's
 * holder keeps. Faults have to be set before the call that they are to hit, and the clock is moved
 * by hand, so waiting times pass when a test advances it.
 */
import { randomUUID } from 'node:crypto';
import { describe, expect, test } from 'vitest';
import { bankBudget, bankRequestsLeft, budgetHost } from '#core/bank/request-budget';
import { BUDGET } from '#core/bank/request-budget/refusals';
import { backgroundIdle } from '#core/base/background';
import { listLinksForInvoice } from '#core/documents/links/lists';
import { onReadsBankHere } from '#core/ledger/wallets';
import { loggedPayment, paymentRecordIdOf } from '#core/sharing/outbox/hooks/payments';
import { payQzid } from '#core/sharing/program-ids';
import { listRecords } from '#core/sharing/records/local';
import { db, sql } from '#core/store/db';
import { DEMO_COMPANIES } from '#sandbox/demo/people';
import type { Holder } from '#sandbox/portal/holder';
import { PORTAL_CODE } from '#sandbox/portal/records';
import { range } from '#shared/collections';
import { MINUTE_MS, SECOND_MS } from '#shared/days';
import { startDevice } from '#testing/device';
import { addCompanyHolder, connectBank, signInToBank } from '#testing/fixtures/bank';
import { addDocument } from '#testing/fixtures/documents';
import { approvedBill, FROM_BANK, startPaying } from '#testing/fixtures/paying';
import { FUEL_PAYMENT, pay } from '#testing/fixtures/payments';
import { EUR_ACCOUNT } from '#testing/fixtures/portal';
import { sampleFile } from '#testing/fixtures/sample-files';
import { addBank } from '#testing/fixtures/store';
import { answerWithPage } from '#testing/fixtures/stray-page';
import { signIn, startSignedIn } from '#testing/sign-in';
import { AURELIA } from '#testing/sync-log';
import { startVaultDevices } from '#testing/vault';
import { markInDoubt, paymentRowOfKey, recordIntent } from './intents';

/**
 * The steps of one payment in the order in which the bank sees them: the transfer is created, a
 * code is asked for, and the code releases the money. An answer lost at the first two leaves an
 * unreleased transfer at worst; lost at the third, the money may be gone.
 */
const CREATE = 'POST /v2/transfer/outgoing';
const CHALLENGE = 'GET /request-challenge';
const AUTHORISE = 'PATCH /authorize';

/**
 * Matching against an array of one also checks its length, so a second transfer fails this even if
 * it was not released. Tests in which an abandoned transfer stays at the bank compare the list of
 * authorised flags instead.
 */
function expectPaidOnce(holder: Holder): void {
  expect(holder.state.transfers).toMatchObject([
    { authorised: true, amount: FUEL_PAYMENT.amount, partnerAccount: FUEL_PAYMENT.beneficiaryIban },
  ]);
  // The list alone would not show money that was taken twice for one transfer, so the balance must
  // have fallen by exactly one amount.
  expect(holder.account(EUR_ACCOUNT.number).amount).toBe(EUR_ACCOUNT.amount - FUEL_PAYMENT.amount);
}

describe('exactly once', () => {
  test.each([CREATE, CHALLENGE, AUTHORISE])('with the answer to %s lost', async (step) => {
    const { core, id, holder } = await startPaying();
    const draft = { ...FUEL_PAYMENT, sourceInvoiceId: addDocument(id) };
    core.sandbox.dropNext(step);
    const lost = await pay(core, core, id, draft);
    // Without a key in the outcome the next attempt would be a new payment, and the test would
    // prove nothing about retries. The check also narrows the union type for the compiler.
    if (!('idempotencyKey' in lost)) throw new Error(`The payment is ${lost.status}.`);
    expect(lost).toMatchObject({ error: 'The bank did not answer.' });

    await core.clock.advance(MINUTE_MS);
    await pay(core, core, id, draft, lost.idempotencyKey);
    await backgroundIdle();

    expectPaidOnce(holder);
    // The payment's row and the invoice's link must both name the transfer that the bank really
    // holds. They store its id as text, hence the conversion.
    const bankTransferId = String(holder.state.transfers[0]?.id);
    expect(await core.bridge.paymentList(id)).toMatchObject([{ status: 'executed', bankTransferId }]);
    expect(listLinksForInvoice(draft.sourceInvoiceId)).toMatchObject([{ transferId: bankTransferId }]);
  });

  test.each([CREATE, CHALLENGE, AUTHORISE])('with %s answered by a web page', async (step) => {
    const { core, id, holder } = await startPaying();
    answerWithPage(core.sandbox, step);
    // A web page in place of an answer says nothing about whether the step was done, so it has to
    // keep the key just as silence does. Here the retry follows at once, without moving the clock.
    const unanswered = await pay(core, core, id);
    if (!('idempotencyKey' in unanswered)) throw new Error(`The payment is ${unanswered.status}.`);
    await pay(core, core, id, FUEL_PAYMENT, unanswered.idempotencyKey);
    expectPaidOnce(holder);
  });

  test.each([CREATE, CHALLENGE, AUTHORISE])('with the app killed while the bank handles %s', async (step) => {
    const core = await startSignedIn({ companies: ['aurelia'], as: 'owner' });
    const { holder } = await addCompanyHolder(core);
    const device = await startDevice(core);
    const { mcId } = await signIn(device, core.sandbox, 'operator');
    await signInToBank(core, device, mcId, holder);

    // The order matters: the hold is set before paying, the kill waits until the request has
    // arrived, and the release comes after the kill. So the bank finishes a step whose answer no
    // running app can receive.
    const held = core.sandbox.hold(step);
    // The bank takes a key only with the very same payment, the payee's address included.
    const payment = { ...FUEL_PAYMENT, beneficiaryAddress: '4 Quay Steps', beneficiaryCity: 'Birgu' };
    // The expectation is attached before the device is killed. Otherwise the rejection would come
    // while nobody handles it, and the test run would report it as an error of its own.
    const cutOff = expect(pay(core, device, mcId, payment)).rejects.toThrow('The device has stopped.');
    await held.arrived;
    await device.kill();
    held.release();
    await cutOff;
    await device.restart();
    await signInToBank(core, device, mcId, holder);

    // The row is there after the restart because it is recorded before the bank hears of the
    // payment. Were it written afterwards, a kill during the first step would leave no key to
    // retry with.
    const [interrupted] = await device.bridge.paymentList(mcId);
    // Signing in reads the history, which shows a transfer that was authorised.
    const unanswered = { status: 'pending', error: 'The bank has not answered.' };
    expect(interrupted).toMatchObject(step === AUTHORISE ? { status: 'executed' } : unanswered);
    // The stored row itself serves as the draft, so this also shows that enough was kept to repeat
    // the very same payment. Where it is already executed, the answer is read from the row and
    // nothing goes to the bank.
    await pay(core, device, mcId, interrupted, interrupted?.idempotencyKey);

    expectPaidOnce(holder);
    expect(await device.bridge.paymentList(mcId)).toMatchObject([{ status: 'executed' }]);
    // The paying device syncs first and the other one second, because the second can read from the
    // log just what the first has written there.
    await core.clock.run(device.bridge.syncLogNow(null));
    await core.clock.run(core.bridge.syncLogNow(null));
    expect(listRecords(core.mcId, 'payment')).toMatchObject([
      { body: { app_status: 'executed', idempotency_key: interrupted?.idempotencyKey } },
    ]);
  });

  test('a second device shows payments as they ended, although the vault still brings them open', async () => {
    const { core, on, push, pull } = await startVaultDevices();
    const { id } = await connectBank(core);
    core.sandbox.dropNext(CREATE);
    const lost = await pay(core, core, id);
    const asked = await core.bridge.paymentAskOwner(id, { ...FUEL_PAYMENT, amount: 9 });
    if (lost.status !== 'indeterminate' || !asked.ok) throw new Error('The payments are not open.');
    // The push happens while both payments are still open, so the vault holds a state that is out
    // of date as soon as they end below.
    await push({ vaultAreasOnly: true });

    await core.clock.advance(MINUTE_MS);
    await pay(core, core, id, FUEL_PAYMENT, lost.idempotencyKey);
    await core.bridge.paymentCancel(id, asked.paymentId);
    await core.clock.run(core.bridge.syncLogNow(null));
    await backgroundIdle();

    on('B');
    onReadsBankHere(() => false);
    // The log is read before the vault is pulled. The outdated open states thus arrive last, and
    // the test fails if they overwrite the endings that the log has brought.
    await core.clock.run(core.bridge.syncLogNow(null));
    await pull();
    const shown = await core.bridge.paymentList(id);
    expect(shown.map(({ status }) => status).sort()).toEqual(['cancelled', 'executed']);
  });

  test('a second payment during the first is refused, and the first cannot be cancelled', async () => {
    const { core, id, holder } = await startPaying();
    const held = core.sandbox.hold(CREATE);
    // This is not awaited yet, since it cannot finish before the hold is released. Until then the
    // client stays in the set of payments in flight.
    const first = pay(core, core, id);
    await held.arrived;

    // This attempt carries no key, so there is no open row to protect and it is answered "failed"
    // without a payment id. With the key of an open payment the same refusal would be "invalid",
    // which keeps the key.
    expect(await core.bridge.paymentExecute(id, FUEL_PAYMENT)).toEqual({
      status: 'failed',
      error: 'Another payment for this client is already being processed.',
      paymentId: null,
    });
    await expect(core.bridge.paymentCancel(id, 1)).rejects.toThrow('it is being sent right now');
    held.release();
    expect(await first).toMatchObject({ status: 'executed', payment: { id: 1, error: null } });
    expectPaidOnce(holder);
  });

  test('the bank’s code releases nothing that a colleague cancelled a moment ago', async () => {
    const { core, id, holder } = await startPaying();
    // The bridge is called directly because the pay helper would go on to enter the code. The test
    // needs the moment in between, when the transfer exists and waits for its code.
    const waiting = await core.clock.run(core.bridge.paymentExecute(id, FUEL_PAYMENT));
    if (waiting.status !== 'needs_verification') throw new Error(`The payment is ${waiting.status}.`);
    await core.clock.run(core.bridge.syncLogNow(null));
    const { idempotencyKey, challenge } = waiting;
    const row = { id: waiting.paymentId, managed_client_id: id, idempotency_key: idempotencyKey };
    const cancelled = { ...loggedPayment(row), state: 'cancelled', app_status: 'cancelled' };
    const object = payQzid(paymentRecordIdOf(row) ?? '');
    // The cancellation is written to the log alone, as a colleague's device would do it. The local
    // row stays open until the app reads the log again.
    core.sandbox.network.log.write(DEMO_COMPANIES.aurelia.uid, { type: 'pay', object, state: cancelled });

    const verificationToken = await core.clock.run(core.bridge.bankCardChallengeConfirm(id, challenge, PORTAL_CODE));
    const resume = { idempotencyKey, verificationToken };
    // The code is right, yet it must not be used. The log is read before the row's status is
    // looked at, so the row is found cancelled and the answer comes from what is stored, without
    // another request to release the transfer.
    expect(await core.clock.run(core.bridge.paymentExecute(id, FUEL_PAYMENT, resume))).toMatchObject({
      status: 'failed',
      error: expect.stringContaining('was cancelled'),
    });
    expect(holder.state.transfers).toMatchObject([{ authorised: false }]);
  });

  test('an invoice is not paid anew while its payment is in doubt', async () => {
    const { core, id, holder } = await startPaying();
    const draft = { ...FUEL_PAYMENT, sourceInvoiceId: addDocument(id) };
    // The bank has released the money by now, and just its answer is missing. Creating a new
    // transfer for this invoice would pay it twice.
    core.sandbox.dropNext(AUTHORISE);
    expect(await pay(core, core, id, draft)).toMatchObject({ status: 'indeterminate' });
    await core.clock.advance(MINUTE_MS);
    answerWithPage(core.sandbox, 'GET /transactions/');
    // A refusal on account of an earlier payment is "invalid" and gives nothing to confirm.
    // "paid_before" hands out what was told, and whoever sends that back as told may pay after
    // all, as the other sum does below.
    expect(await pay(core, core, id, draft)).toMatchObject({ status: 'invalid' });
    expectPaidOnce(holder);
    // Another sum may be meant, and then the person has to say so.
    const other = await pay(core, core, id, { ...draft, amount: 10 });
    if (other.status !== 'paid_before') throw new Error(`The payment is ${other.status}.`);
    expect(await pay(core, core, id, { ...draft, amount: 10 }, undefined, other.told)).toMatchObject({
      status: 'executed',
    });
  });

  test('a disk that fills up while the bank pays leaves the payment in doubt, under its key', async () => {
    const { core, id, holder } = await startPaying();
    // The trigger stops an update only if the row already has an error. Recording the payment
    // therefore still works, while a later update, such as the one that stores how it ended, is
    // aborted after the bank has acted.
    db().exec(`
      CREATE TRIGGER disk_is_full BEFORE UPDATE ON outgoing_payments WHEN OLD.error NOTNULL
      BEGIN SELECT raise(ABORT, 'disk full'); END
    `);
    const unkept = await pay(core, core, id);
    if (unkept.status !== 'indeterminate') throw new Error(`The payment is ${unkept.status}.`);
    db().exec('DROP TRIGGER disk_is_full');
    // The key from the "indeterminate" outcome leads back to the same row and the same transfer.
    // Had the failed write been answered "failed", the sheet would have dropped the key and paid
    // again.
    expect(await pay(core, core, id, FUEL_PAYMENT, unkept.idempotencyKey)).toMatchObject({ status: 'executed' });
    expectPaidOnce(holder);
  });

  test('whoever pays on a full disk hears of the disk, not that the service says nothing', async () => {
    const core = await startSignedIn({ companies: ['aurelia'] });
    const { id } = await connectBank(core);
    // The disk may be full already when the log is read for the first time.
    db().pragma('query_only = 1');
    // SQLite refuses writes while query_only is on, so this sync has nowhere to store what it
    // reads. It must get through that without throwing.
    await core.clock.run(core.bridge.syncLogNow(null));
    db().pragma('query_only = 0');
    for (const number of range(40)) {
      const state = {
        record_id: randomUUID(),
        kind: 'asset',
        parent_id: null,
        body: { notes: `${number}`.repeat(4000) },
      };
      // These entries are written after the first sync, so the payment itself has to read and
      // store them. Their notes are long, 4000 characters for a one-digit number and 8000 for a
      // two-digit one, so that they need new pages.
      core.sandbox.network.log.write(AURELIA, { type: 'rec.asset', object: `qz:rec:${state.record_id}`, state });
    }
    // Capping the database at its present number of pages makes SQLite report a full disk as soon
    // as it has to grow. Raising the cap later stands for space being freed.
    db().pragma(`max_page_count = ${db().pragma('page_count', { simple: true })}`);
    expect(await pay(core, core, id)).toMatchObject({ problems: [expect.stringContaining('The disk is full.')] });
    db().pragma('max_page_count = 1000000');
    expect(await pay(core, core, id)).toMatchObject({ status: 'executed' });
  });

  test('a payment for which the bank wants a document goes out anew with one', async () => {
    const { core, id, holder } = await startPaying();
    holder.state.documentsMandatoryFrom = 100;
    expect(await pay(core, core, id)).toMatchObject({ status: 'failed', error: expect.stringContaining('attach') });
    const documentPath = await sampleFile();
    expect(await pay(core, core, id, { ...FUEL_PAYMENT, documentPath })).toMatchObject({ status: 'executed' });
    // The refused attempt left its transfer at the bank, unreleased. As "failed" ends a payment,
    // the attempt with the document made a second transfer, and that one alone moved money.
    expect(holder.state.transfers.map(({ authorised }) => authorised)).toEqual([false, true]);
  });

  test('a transfer that the bank does not find may have been released on a phone, so nobody is told to pay anew', async () => {
    const { core, id, holder } = await startPaying();
    const waiting = await core.clock.run(core.bridge.paymentExecute(id, FUEL_PAYMENT));
    if (waiting.status !== 'needs_verification') throw new Error(`The payment is ${waiting.status}.`);
    // Splicing from 0 empties the array in place and returns what was in it, so the same transfers
    // can be put back later as if the bank had found them again.
    const transfers = holder.state.transfers.splice(0);
    const sendAgain = () => pay(core, core, id, FUEL_PAYMENT, waiting.idempotencyKey);
    expect(await sendAgain()).toMatchObject({ status: 'indeterminate', error: expect.stringContaining('cancel it') });
    holder.state.transfers.push(...transfers);
    expect(await sendAgain()).toMatchObject({ status: 'executed' });
    expectPaidOnce(holder);
  });

  test('a transfer that the bank has dropped is paid anew once it is cancelled', async () => {
    const { core, id, holder } = await startPaying();
    const waiting = await core.clock.run(core.bridge.paymentExecute(id, FUEL_PAYMENT));
    if (waiting.status !== 'needs_verification') throw new Error(`The payment is ${waiting.status}.`);
    holder.state.transfers.length = 0;
    await core.clock.run(core.bridge.paymentCancel(id, waiting.paymentId));
    // No key is passed here: a cancelled row would be answered from storage with "failed", so
    // paying anew takes a new row under a new key. The vanished transfer is gone for good, which
    // leaves one in the list.
    expect(await pay(core, core, id)).toMatchObject({ status: 'executed' });
    expectPaidOnce(holder);
  });

  test('a transfer that another device began with an address of its payee is cancelled, and paid anew', async () => {
    const { core, id, holder } = await startPaying();
    core.sandbox.dropNext(CREATE);
    await pay(core, core, id, { ...FUEL_PAYMENT, beneficiaryAddress: '4 Quay Steps' });
    await core.clock.advance(MINUTE_MS);
    // Clearing the column imitates a device that knows the payment without the payee's address.
    // The retry then differs from what the bank received under this key, so the bank does not
    // accept it as the same payment.
    sql('UPDATE outgoing_payments SET beneficiary_address = NULL').run();
    const [lost] = await core.bridge.paymentList(id);
    expect(await pay(core, core, id, lost, lost?.idempotencyKey)).toMatchObject({
      status: 'indeterminate',
      error: expect.stringContaining('cancel it under Payments'),
    });
    await core.clock.run(core.bridge.paymentCancel(id, lost?.id ?? 0));
    expect(await pay(core, core, id)).toMatchObject({ status: 'executed' });
    // Cancelling does not remove the first transfer from the holder's list. It stays unreleased,
    // so the sum of both attempts is still one payment.
    expect(holder.state.transfers.map(({ authorised }) => authorised)).toEqual([false, true]);
  });

  test('the address that the sheet takes from the payee’s bank keeps no other device from going on', async () => {
    const { core, id, holder } = await startPaying();
    const [bankAddress, city] = ['Rue de l’Église 3/A (RDC)', 'Genève'];
    const body = { bic: 'DEUTDEFF', bankName: 'Deutsche Bank', bankAddress, city, zipCode: '1204' };
    core.sandbox.failNext('beneficiary-bank-information', { status: 200, body, times: 9 });
    core.sandbox.dropNext(CREATE);
    // These values equal the answer of the payee's bank field by field. That is why the retry
    // succeeds with address and city cleared: they can be looked up again, unlike the address
    // typed by hand in the test before.
    const filled = { beneficiaryAddress: bankAddress, beneficiaryCity: city, beneficiaryZip: '1204' };
    await pay(core, core, id, { ...FUEL_PAYMENT, ...filled });
    await core.clock.advance(MINUTE_MS);
    sql('UPDATE outgoing_payments SET beneficiary_address = NULL, beneficiary_city = NULL').run();
    const [lost] = await core.bridge.paymentList(id);
    expect(await pay(core, core, id, lost, lost?.idempotencyKey)).toMatchObject({ status: 'executed' });
    expectPaidOnce(holder);
  });

  test('a payment that another device finished meanwhile is not failed by a refusal here', async () => {
    const { core, id } = await startPaying();
    const held = core.sandbox.hold('GET /countr');
    core.sandbox.failNext(CREATE, { status: 422 });
    const sending = pay(core, core, id);
    await held.arrived;
    // The row exists by the time the held request arrives, so this stands for a result that came
    // in from another device during the sending. The refusal with 422 that follows would otherwise
    // mark the payment as failed.
    sql("UPDATE outgoing_payments SET status = 'executed'").run();
    held.release();
    expect(await sending).toMatchObject({ status: 'executed', payment: { status: 'executed' } });
  });

  test('only a pending payment goes to the bank again, unchanged and from its own bank', async () => {
    const { core, id, holder } = await startPaying({ companies: ['aurelia', 'boreas'] });
    const outcomes = {
      executed: 'executed',
      posted: 'executed',
      awaiting_bank: 'awaiting_bank',
      cancelled: 'failed',
      failed: 'failed',
      scheduled: 'invalid',
      draft: 'invalid',
    };
    for (const [status, outcome] of Object.entries(outcomes)) {
      // The status doubles as the idempotency key, which gives every case a row of its own. The
      // row is then moved to that status, and the payment is answered from it: "posted", for
      // instance, counts as executed, while "draft" is turned away as "invalid".
      const payment = recordIntent(id, FUEL_PAYMENT, status);
      sql('UPDATE outgoing_payments SET status = ? WHERE id = ?').run(status, payment.id);
      expect((await pay(core, core, id, FUEL_PAYMENT, status)).status, status).toBe(outcome);
    }

    // A key of another company lies outside the client's scope, so it is answered "failed" with no
    // payment id. A key of the same company's other bank is in scope and still open, so the next
    // case is "invalid" and keeps its key.
    recordIntent(core.mcIdOf('boreas'), FUEL_PAYMENT, 'theirs');
    expect(await pay(core, core, id, FUEL_PAYMENT, 'theirs')).toMatchObject({ status: 'failed', paymentId: null });
    recordIntent(addBank('Second', { tolvik_uid: DEMO_COMPANIES.aurelia.uid }), FUEL_PAYMENT, 'at our other bank');
    expect(await pay(core, core, id, FUEL_PAYMENT, 'at our other bank')).toEqual({
      status: 'invalid',
      problems: [expect.stringContaining('started at another bank')],
    });
    recordIntent(id, FUEL_PAYMENT, 'ours');
    const changes = [
      { amount: 1250.51 },
      { currency: 'USD' },
      { fromAccount: '1' },
      { beneficiaryIban: 'NL91ABNA0417164300' },
    ];
    // All four attempts can share one key because "invalid" leaves the row pending. A changed
    // amount of even one cent must not travel under a key that was recorded for another payment.
    for (const change of changes) {
      expect(await pay(core, core, id, { ...FUEL_PAYMENT, ...change }, 'ours')).toEqual({
        status: 'invalid',
        problems: [expect.stringContaining('changed after it was started')],
      });
    }
    // Some answers above were "executed", yet the bank has no transfer: they came from stored rows
    // alone.
    expect(holder.state.transfers).toEqual([]);
  });

  test('a recorded payment does not fail because the bank could not be asked', async () => {
    const { core, id, holder } = await startPaying();
    const ordered = { ...FUEL_PAYMENT, amount: 9 };
    recordIntent(id, ordered, 'ordered');
    markInDoubt(recordIntent(id, FUEL_PAYMENT, 'in doubt').id, 'No answer.');
    core.sandbox.failNext('POST /bank-lease');
    // The lease fails before anything is sent, so even a payment in doubt is merely "invalid" and
    // can be tried again with its key.
    expect((await pay(core, core, id, FUEL_PAYMENT, 'in doubt')).status).toBe('invalid');
    holder.endSessions();
    expect((await pay(core, core, id, ordered, 'ordered')).status).toBe('invalid');
    expect(paymentRowOfKey('ordered')).toMatchObject({ status: 'pending', error: null });
    // Now the lease succeeds and the ended session stops the attempt later. For the payment that
    // was never sent this changes nothing, but here an earlier attempt may have reached the bank,
    // so the doubt has to remain.
    expect((await pay(core, core, id, FUEL_PAYMENT, 'in doubt')).status).toBe('indeterminate');
  });
});

// Each row gives the step, the HTTP status, the bank's own code, the outcome and the stored
// status. A 503 leaves open what the bank did, so the row stays pending for a retry; a clear
// refusal ends it as failed.
test.each([
  [CREATE, 503, undefined, 'indeterminate', 'pending'],
  [CREATE, 422, undefined, 'failed', 'failed'],
  [AUTHORISE, 503, undefined, 'indeterminate', 'pending'],
  [AUTHORISE, 400, 'PAYMENT_DECLINED', 'failed', 'failed'],
])('%s refused with %i %s is %s', async (step, status, code, outcome, stored) => {
  const { core, id } = await startPaying();
  core.sandbox.failNext(step, { status, body: { message: 'No.', code } });
  expect(await pay(core, core, id)).toMatchObject({ status: outcome, error: 'No.' });
  expect(await core.bridge.paymentList(id)).toMatchObject([{ status: stored, error: 'No.' }]);
});

// The cases run in turn on one payment, so their order is part of the test. A 408 on asking for a
// code proves nothing was paid, but on releasing it leaves a doubt. After that, the 422 on asking
// for a code, harmless by itself, must still be "indeterminate".
test('a payment that the bank refuses at its code is not paid, unless an earlier attempt may have been', async () => {
  const { core, id, holder } = await startPaying();
  let idempotencyKey: string | undefined;
  const cases = [
    [CHALLENGE, 408, 'not_paid'],
    [AUTHORISE, 422, 'not_paid'],
    [AUTHORISE, 400, 'not_paid'],
    [AUTHORISE, 408, 'indeterminate'],
    [CHALLENGE, 422, 'indeterminate'],
  ] as const;
  for (const [step, status, outcome] of cases) {
    core.sandbox.failNext(step, { status, body: { message: 'No.' } });
    const refused = await pay(core, core, id, FUEL_PAYMENT, idempotencyKey);
    expect(refused).toMatchObject({ status: outcome, error: 'No.' });
    if ('idempotencyKey' in refused) ({ idempotencyKey } = refused);
  }
  expect(await pay(core, core, id, FUEL_PAYMENT, idempotencyKey)).toMatchObject({ status: 'executed' });
  expectPaidOnce(holder);
});

test('a payment that our own request budget held back was not sent, unless an earlier attempt was', async () => {
  const { core, id, holder } = await startPaying();
  const inDoubt = { ...FUEL_PAYMENT, amount: 9 };
  recordIntent(id, FUEL_PAYMENT, 'ordered');
  markInDoubt(recordIntent(id, inDoubt, 'in doubt').id, 'No answer.');
  // Reporting a 503 to the budget makes it hold back requests to this bank. The attempts below are
  // thus stopped in the app, which knows for certain that they were not sent.
  bankBudget().settle(budgetHost(id), id, 503);
  const notSent = expect.stringMatching(/^The payment was not sent. The bank did not answer properly/);
  expect(await pay(core, core, id, { ...FUEL_PAYMENT, amount: 10 })).toMatchObject({
    status: 'failed',
    error: notSent,
  });
  expect(await pay(core, core, id, inDoubt, 'in doubt')).toMatchObject({ status: 'indeterminate' });
  // Three payments meet the same obstacle with three outcomes: the new one fails, the one in doubt
  // stays in doubt, and the one recorded earlier is "invalid", so that its key and its pending row
  // survive.
  expect(await pay(core, core, id, FUEL_PAYMENT, 'ordered')).toEqual({ status: 'invalid', problems: [notSent] });
  expect(paymentRowOfKey('ordered')).toMatchObject({ status: 'pending', error: null });

  await core.clock.advance(MINUTE_MS);
  await pay(core, core, id, FUEL_PAYMENT, 'ordered');
  expectPaidOnce(holder);
});

describe('with the hour’s requests nearly used up', () => {
  async function startWith(left: number) {
    const { core, id, holder } = await startPaying();
    const useUp = (rest: number) => {
      // Requests are counted off without being sent. The loop goes by what is left rather than by
      // a fixed number, since setting up the test may have used some already.
      while (bankRequestsLeft(id) > rest) bankBudget().admit(budgetHost(id), id);
    };
    useUp(left);
    return { core, id, holder, useUp };
  }

  test('reading the bank leaves enough to pay', async () => {
    const { core, id, holder } = await startWith(BUDGET.keptForPaying);
    // With exactly the reserve left, an ordinary read is turned away while the payment right after
    // it may use that reserve.
    await expect(core.clock.run(core.bridge.bankTransferAttachments(id, '1'))).rejects.toThrow('keeps its last');
    expect(await pay(core, core, id)).toMatchObject({ status: 'executed' });
    expectPaidOnce(holder);
    // Whoever then looks for it finds it.
    await core.bridge.paymentReadBanks(id);
    await core.clock.advance(10 * SECOND_MS);
    expect(await core.bridge.bankSyncState(id)).toMatchObject({ readBeforePayment: null });
  });

  test('what can’t be finished is not begun, and its time is told', async () => {
    const { core, id, holder } = await startWith(5);
    const problem = await core.bridge.paymentProblem(id, FUEL_PAYMENT);
    expect(problem).toMatch(/^This payment can be sent from \d\d:\d\d\./);
    // The form's warning and the refusal on paying must be the same text. As the refusal comes
    // before the row is recorded, no payment is listed, and the five requests are still there
    // afterwards.
    expect(await pay(core, core, id)).toEqual({ status: 'invalid', problems: [problem] });
    expect(await core.bridge.paymentList(id)).toEqual([]);
    expect(holder.state.transfers).toEqual([]);
    expect(bankRequestsLeft(id)).toBe(5);
    // Money between the company's own accounts needs no payee's bank.
    const own = { ...FUEL_PAYMENT, type: 'internal', toAccount: 'MT0002' } as const;
    expect(await core.bridge.paymentProblem(id, own)).toBeNull();
  });

  test('a bill that has to wait stays as it was', async () => {
    const { core, id, useUp } = await startWith(BUDGET.keptForPaying);
    const bill = await approvedBill(core);
    useUp(5);
    const answer = await core.clock.run(core.bridge.billPay(id, bill.id, FROM_BANK));
    expect(answer).toMatchObject({ ok: false, error: expect.stringContaining('can be sent from') });
    // The bill has to remain approved, so that it can be paid later without being put up for
    // approval again.
    expect(await core.bridge.billGet(id, bill.id)).toMatchObject({ bill: { state: 'approved' } });
  });

  test('no code is asked for that could not pay', async () => {
    const { core, id, holder, useUp } = await startWith(BUDGET.keptForPaying);
    const held = core.sandbox.hold(CREATE);
    const paying = pay(core, core, id);
    await held.arrived;
    // The budget was large enough when the payment began and shrinks while the transfer is being
    // created. It must therefore be looked at again before the code is requested, or a person
    // would receive one that cannot be used.
    useUp(2);
    held.release();
    expect(await paying).toMatchObject({ status: 'not_paid', error: expect.stringContaining('can be sent from') });
    expect(core.sandbox.requests(CHALLENGE)).toEqual([]);
    expect(holder.state.transfers).toMatchObject([{ authorised: false }]);
  });
});

test.each([500, 0])('a bank that does not list its movements (%i) is paid from all the same', async (status) => {
  const { core, id, holder } = await startPaying();
  await core.clock.advance(10 * MINUTE_MS);
  core.sandbox.failNext('GET /transactions/v2', { status, times: 10 });
  expect(await core.clock.run(core.bridge.paymentUnreadBanks(id))).toMatch(/doesn’t answer now/);
  expect(await pay(core, core, id)).toMatchObject({ status: 'executed' });
  expectPaidOnce(holder);
  // The check for a single transfer comes before this line, because this payment adds a second one
  // on purpose. It shows that the bank's missing history does not block the next payment either.
  expect(await pay(core, core, id, { ...FUEL_PAYMENT, amount: 9 })).toMatchObject({ status: 'executed' });
});

test('one cent over the limit is refused, and the limit itself is paid', async () => {
  const { core, id, holder } = await startPaying({
    prepare({ network }) {
      network.directory.company(DEMO_COMPANIES.aurelia).rules = { payment_limit: { amount: 1250.5, currency: 'EUR' } };
    },
  });
  // The limit is 1250.50 and the attempt 1250.51. The refusal comes before anything is recorded,
  // which the empty list below confirms; the unchanged payment then passes at exactly the limit.
  expect(await pay(core, core, id, { ...FUEL_PAYMENT, amount: 1250.51 })).toEqual({
    status: 'invalid',
    problems: [expect.stringContaining('limit')],
  });
  expect(await core.bridge.paymentList(id)).toEqual([]);
  await pay(core, core, id);
  expectPaidOnce(holder);
});

test('no bank converts a payment, so one in another currency than its account is neither sent nor put before the owner', async () => {
  const { core, id } = await startPaying();
  await core.bridge.bankAccounts(id);
  const inDollars = { ...FUEL_PAYMENT, currency: 'USD' };
  const why = expect.stringMatching(/^This payment is in USD, and its account in EUR/);
  expect(await core.bridge.paymentAskOwner(id, inDollars)).toEqual({ ok: false, error: why });
  expect(await pay(core, core, id, inDollars)).toEqual({ status: 'invalid', problems: [why] });
  expect(await core.bridge.paymentList(id)).toEqual([]);
  // One that was approved before keeps its approval.
  const { idempotencyKey } = recordIntent(id, inDollars, 'key', '{}');
  // Being "invalid" rather than "failed" is what keeps the row waiting for the owner with its
  // approval data, as the last check shows.
  expect(await pay(core, core, id, inDollars, idempotencyKey)).toEqual({ status: 'invalid', problems: [why] });
  expect(await core.bridge.paymentList(id)).toMatchObject([{ status: 'awaiting_owner' }]);
});

test('without the rights nothing is paid or cancelled, and nobody is asked', async () => {
  const core = await startSignedIn({ as: 'crew', companies: ['aurelia'] });
  const { id } = recordIntent(core.mcId, FUEL_PAYMENT, 'key');
  sql("UPDATE outgoing_payments SET status = 'awaiting_bank', bank_ref = 'draft-1'").run();
  // The right to pay is checked before the connection to the bank is claimed. That is why the last
  // line can expect that no lease was requested.
  expect(await pay(core, core, core.mcId)).toMatchObject({ status: 'failed', paymentId: null });
  await expect(core.bridge.paymentCancel(core.mcId, id)).rejects.toThrow('doesn’t allow you to prepare payments');
  expect(core.sandbox.requests('bank-lease')).toEqual([]);
});

test('a version of the app that the service no longer takes pays nothing', async () => {
  const { core, id, holder } = await startPaying();
  // The minimum is set on the service, so the app learns of it just through the refresh that
  // follows. Without that refresh the payment would be judged by the older answer.
  core.sandbox.network.session.meOverrides.min_version = { thistlecomb: '99.0.0' };
  await core.bridge.companiesRefresh();
  await core.clock.settle();
  const update = expect.stringContaining('update the app first');
  expect(await pay(core, core, id)).toMatchObject({ status: 'invalid', problems: [update] });
  expect(holder.state.transfers).toEqual([]);
});
