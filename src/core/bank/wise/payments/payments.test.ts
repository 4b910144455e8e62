/*
 * These tests send payments through the router and the app's bridge to a simulated Wise, then
 * compare the outcome with what that Wise holds. Most begin with connected(), which sets up the
 * balances, the connection and the payments mode. Lost answers, failed reads and held requests are
 * armed on the sandbox before the step that should meet them, so the order of the lines matters.
 * Retries reuse the idempotency key of the first attempt, and the counts of transfers and the
 * balances show whether money moved once, twice or not at all.
 */
import { randomUUID } from 'node:crypto';
import { expect, test } from 'vitest';
import { listLinksForInvoice } from '#core/documents/links/lists';
import { getStoredOne } from '#core/ledger/transaction-lists';
import { paymentRow } from '#core/payments/intents';
import { updateConnectorSecrets } from '#core/store/secret-files';
import { now } from '#shared/clock';
import { MINUTE_MS } from '#shared/days';
import type { PaymentDraft } from '#shared/payment-draft';
import { addDocument } from '#testing/fixtures/documents';
import { bankOrder, FUEL_PAYMENT, pay } from '#testing/fixtures/payments';
import { answerWithPage } from '#testing/fixtures/stray-page';
import { startWithWise, WISE_IBAN } from '#testing/fixtures/wise';
import { cancelWaitingPayment, getPaymentQuote, submitPayment } from '../../router';

const PAYMENT: PaymentDraft = { ...FUEL_PAYMENT, fromAccount: WISE_IBAN };

async function connected(paymentsMode: 'api' | 'bank_app') {
  const wise = await startWithWise();
  const { core } = wise;
  // The jar shares the euro account's currency and so can receive an internal move; the dollar
  // balance is there to have such a move refused.
  const jar = wise.profile.addBalance({ currency: 'EUR', value: 0, name: 'Refit' });
  const dollars = wise.profile.addBalance({ currency: 'USD', value: 0 });
  const id = await wise.connect();
  // transferOut reads this mode once the transfer exists: 'api' goes on to fund it, 'bank_app'
  // leaves it waiting for the owner.
  updateConnectorSecrets(id, (secrets) => Object.assign(secrets, { paymentsMode }));

  /** Sends the payment, and loses Wise's answer to the request. Answers the key for the retry. */
  async function sendInDoubt(request: string): Promise<string> {
    // Wise still carries out the request and only its answer is lost, so a transfer can exist that
    // the app has no id for.
    core.sandbox.dropNext(request);
    const outcome = await pay(core, core, id, PAYMENT);
    if (outcome.status !== 'indeterminate') throw new Error(JSON.stringify(outcome));
    return outcome.idempotencyKey;
  }

  // Goes to the router directly, so a refusal arrives as a thrown error and not as an outcome.
  // Each call gets a new key unless one is given, which makes it a separate payment.
  const submit = (changes: Partial<PaymentDraft> = {}, idempotencyKey: string = randomUUID()) =>
    core.clock.run(submitPayment(id, bankOrder({ ...PAYMENT, ...changes }, { idempotencyKey })));
  return { ...wise, id, jar, dollars, sendInDoubt, submit };
}

test('a payment whose answer was lost is paid once', async () => {
  const { core, profile, euros, id, sendInDoubt } = await connected('api');
  const key = await sendInDoubt('POST /v1/transfers');
  // A failed read of the bank details does not say that the first attempt paid nothing.
  await core.clock.run(core.bridge.bankConnectorConfigure(id, {}));
  // The failure lasts for two requests because balancesFor reads again by force when the bank
  // details are missing. When that read fails too, it throws instead of reporting that the debit
  // balance was not found.
  core.sandbox.failNext('/account-details', { status: 503, times: 2 });
  expect(await pay(core, core, id, PAYMENT, key)).toMatchObject({ status: 'indeterminate' });
  // The transfer is known by now and only its funding goes unanswered, so the next attempt can
  // start from the stored id.
  core.sandbox.failNext('/payments', { status: 0 });
  const unanswered = { status: 'indeterminate', error: 'The bank did not answer.' };
  expect(await pay(core, core, id, PAYMENT, key)).toMatchObject(unanswered);

  // The last retry finds its own transfer by the stored id and key, so it skips createTransfer and
  // the number of quotes must stay the same.
  const quotes = profile.state.quotes.length;
  expect(await pay(core, core, id, PAYMENT, key)).toMatchObject({ status: 'executed' });
  expect(profile.state.quotes).toHaveLength(quotes);
  // 10,000 less 8,748.89 is 1,251.11, taken once over four attempts: 1,250.50 for the payment and
  // a fee of 0.61.
  expect([euros.value, profile.state.transfers.length, profile.state.recipients.length]).toEqual([8748.89, 1, 1]);
});

test('the transfer’s id is kept before Wise pays it', async () => {
  const { core, profile, id } = await connected('api');
  // Holding the funding request stops the payment just after noteBankRef and bringToDisk, which is
  // where the stored reference has to be there already.
  const paying = core.sandbox.hold('POST /payments');
  const sending = pay(core, core, id, PAYMENT);
  await paying.arrived;
  const [kept] = await core.bridge.paymentList(id);
  expect(paymentRow(kept?.id ?? 0)?.bank_ref).toBe(String(profile.state.transfers[0]?.id));
  paying.release();
  expect(await sending).toMatchObject({ status: 'executed' });
});

test('a payment that the computer slept through goes no further before somebody sends it again', async () => {
  const { core, profile, id } = await connected('api');
  const pricing = core.sandbox.hold('/quotes');
  const sending = pay(core, core, id, PAYMENT);
  await pricing.arrived;
  // Putting the clock back by a negative time moves it forward half an hour while the quote is
  // pending. assertInTime then throws before the transfer is requested, which is why Wise holds
  // none.
  core.clock.putBack(-30 * MINUTE_MS);
  pricing.release();
  const outcome = await sending;
  expect(outcome).toMatchObject({ status: 'indeterminate', error: expect.stringContaining('slept') });
  expect(profile.state.transfers).toEqual([]);
  const key = 'idempotencyKey' in outcome ? outcome.idempotencyKey : undefined;
  expect(await pay(core, core, id, PAYMENT, key)).toMatchObject({ status: 'executed' });
});

test('the invoice of a payment is linked to its row in the ledger, also when Wise is not to be reached after it', async () => {
  const { core, id } = await connected('api');
  const sourceInvoiceId = addDocument(core.mcId);
  const paying = core.sandbox.hold('POST /payments');
  const sending = pay(core, core, id, { ...PAYMENT, sourceInvoiceId });
  await paying.arrived;
  // Armed while the funding is held: the balances needed to pay have been read by then, so only
  // reads after the payment can fail.
  core.sandbox.failNext('/balances', { status: 503 });
  paying.release();
  await sending;
  await core.clock.advance(MINUTE_MS);
  // The first sync may still run into the armed failure, so it gets one more try.
  await core.clock.run(core.bridge.bankSyncHistory(id).catch(() => core.bridge.bankSyncHistory(id)));
  // Each link is resolved to its stored row, because a link to an id that the ledger does not have
  // would prove nothing.
  const linked = listLinksForInvoice(sourceInvoiceId).map(({ transferId }) => getStoredOne(id, transferId));
  expect(linked).toMatchObject([{ partnerName: PAYMENT.beneficiaryName }]);
});

test('a retry never calls a transfer sent that was cancelled in Wise meanwhile', async () => {
  const { core, profile, id, sendInDoubt } = await connected('api');
  const key = await sendInDoubt('POST /v1/transfers');
  // The app never learned the id, so it is taken from the simulated Wise. The retry's key then
  // brings back this same transfer, now cancelled.
  await core.clock.run(cancelWaitingPayment(id, String(profile.state.transfers[0]?.id)));
  expect(await pay(core, core, id, PAYMENT, key)).toMatchObject({
    status: 'failed',
    error: 'Wise reports the transfer as cancelled.',
  });
});

test('a transfer left for the owner waits, and Refresh follows it to executed', async () => {
  const { core, profile, euros, id, sendInDoubt } = await connected('bank_app');
  expect(await core.clock.run(getPaymentQuote(id, PAYMENT))).toMatchObject({ fee: 0.61, indicative: true });
  // The first attempt loses the answer to the creation, and the second, with the same key, gets
  // that transfer back and leaves it unpaid.
  const outcome = await pay(core, core, id, PAYMENT, await sendInDoubt('POST /v1/transfers'));
  if (outcome.status !== 'awaiting_bank') throw new Error(JSON.stringify(outcome));
  const refreshed = async () => {
    await core.clock.run(core.bridge.paymentRefreshAtBank(outcome.paymentId));
    return paymentRow(outcome.paymentId)?.status;
  };
  // The refresh comes first in the array, so the balance and the count are read after it. Nothing
  // has been paid yet.
  expect([await refreshed(), euros.value, profile.state.transfers.length]).toEqual(['awaiting_bank', 10_000, 1]);
  profile.fund(profile.state.transfers[0]?.id, euros);
  expect(await refreshed()).toBe('executed');
});

test('funding that is refused, done already or not allowed', async () => {
  const { core, token, submit } = await connected('api');
  // 20,000 is more than the 10,000 held. The transfer is created before its funding is rejected,
  // so the error carries its id along with the word that it is unpaid.
  await expect(submit({ amount: 20_000 })).rejects.toMatchObject({
    code: 'balance.insufficient-funds',
    bankTransferId: expect.any(String),
    isUnpaid: true,
  });
  // A 409 counts as funded already, and the transfer's status is read to tell how far it is. It is
  // not yet outgoing_payment_sent, hence on its way and not executed.
  core.sandbox.failNext('/payments', { status: 409 });
  expect(await submit()).toMatchObject({ executed: false, onItsWay: { where: 'Wise' } });
  // A token that may not fund is no failure: the transfer stays and waits for the owner.
  token.mayFund = false;
  expect(await submit()).toMatchObject({ executed: false, awaitingBank: { where: 'Wise' } });
});

test('a recipient is reused only under the same name', async () => {
  const { profile, submit } = await connected('bank_app');
  // The IBAN is the same each time. The first two names count as one, so three payments leave two
  // recipients. The reference of 200 characters is cut to 140 before it is sent.
  for (const beneficiaryName of ['Riviera S.A.', 'riviera sa', 'Lisa Cole']) {
    await submit({ beneficiaryName, reference: 'x'.repeat(200) });
  }
  expect(profile.state.recipients.map(({ details }) => details.legalType)).toEqual(['BUSINESS', 'PRIVATE']);
});

test('a move between balances is made once, and what cannot be paid is refused', async () => {
  const { core, id, euros, jar, dollars, submit } = await connected('bank_app');
  const move = { type: 'internal', toAccount: `WISE-${jar.id}`, amount: 100 } as const;
  const key = randomUUID();
  // Both calls use one key, so the second gets the answer of the first, and only 100 leaves the
  // euro balance.
  expect(await submit(move, key)).toEqual(await submit(move, key));
  expect([euros.value, jar.value]).toEqual([9_900, 100]);
  // Here the order itself is half an hour old, which assertInTime refuses before the move is
  // requested.
  const slept = submitPayment(id, bankOrder({ ...PAYMENT, ...move }, { askedAt: now() - 30 * MINUTE_MS }));
  await expect(core.clock.run(slept)).rejects.toThrow('slept');

  // The first case names the paying balance as its own target. The last has a name of one space,
  // which is empty once trimmed.
  const refusals: [Partial<PaymentDraft>, string][] = [
    [{ ...move, toAccount: WISE_IBAN }, 'Target balance not found on Wise.'],
    [{ ...move, toAccount: `WISE-${dollars.id}` }, 'Balance moves must stay within one currency'],
    [{ fromAccount: 'MT00' }, 'Debit balance not found on Wise.'],
    [{ currency: 'USD' }, 'Payment currency USD differs from the balance currency EUR'],
    [{ beneficiaryName: ' ' }, 'Beneficiary name and IBAN are required.'],
  ];
  for (const [changes, words] of refusals) await expect(submit(changes)).rejects.toThrow(words);
});

test('only Wise’s own word says that a transfer was funded', async () => {
  const { core, connect, euros } = await startWithWise();
  const id = await connect();
  const draft = { ...FUEL_PAYMENT, fromAccount: WISE_IBAN };
  // A page instead of an answer from Wise must leave the payment in doubt, neither paid nor
  // refused.
  answerWithPage(core.sandbox, 'POST /payments');
  const unanswered = await pay(core, core, id, draft);
  if (unanswered.status !== 'indeterminate') throw new Error(`The payment is ${unanswered.status}.`);
  // Status 200 alone proves nothing: fund needs a status in the body, and without one it treats
  // the answer as unreadable.
  core.sandbox.failNext('POST /payments', { status: 200, body: { maintenance: true } });
  expect(await pay(core, core, id, draft, unanswered.idempotencyKey)).toMatchObject({ status: 'indeterminate' });
  expect(euros.value).toBe(10_000);
});
