/*
 * Drives payments through a sandboxed bank to check that one intent moves money once, however many
 * answers get lost. Most tests begin with `connected`, which signs in, links the bank and returns
 * the helpers. They then drop, fail or hold a named request, repeat the payment under the first
 * attempt's key, and compare the outcome with the balances, drafts and counterparties in the
 * sandbox. A fault is armed just before the call that should meet it, so the order of lines within
 * a test matters.
 */
import { expect, test } from 'vitest';
import { paymentRow } from '#core/payments/intents';
import { updateConnectorSecrets } from '#core/store/secret-files';
import { now } from '#shared/clock';
import { range } from '#shared/collections';
import { DAY_MS, MINUTE_MS } from '#shared/days';
import type { PaymentDraft } from '#shared/payment-draft';
import { text } from '#shared/values';
import { bankOrder, FUEL_PAYMENT, pay } from '#testing/fixtures/payments';
import { addCompanyBusiness, connectRevolut, REVOLUT_IBAN } from '#testing/fixtures/revolut';
import { startSignedIn } from '#testing/sign-in';
import { sameName } from '../../api-connector/payments';
import { submitPayment } from '../../router';
import { nameKind } from './counterparty';

const PAYMENT: PaymentDraft = { ...FUEL_PAYMENT, fromAccount: REVOLUT_IBAN };

/**
 * With `api` a payment is sent at once, with `bank_app` it becomes a draft that a person sends.
 * Internal transfers pay at once in either mode.
 */
type Mode = 'api' | 'bank_app';

async function connected(paymentsMode: Mode) {
  const core = await startSignedIn();
  const { business, euros } = addCompanyBusiness(core);
  const later = '2026-06-15T11:00:00.000Z';
  // This second euro pocket shares its IBAN with `euros`. Payments from that IBAN are expected to
  // debit `euros`, so a transfer to this pocket has to name it by id.
  const reserve = business.addPocket({
    name: 'Reserve',
    currency: 'EUR',
    balance: 0,
    iban: REVOLUT_IBAN,
    created_at: later,
  });
  const id = await connectRevolut(core, core.mcId, business);
  // `submitPayment` reads the mode anew on each call, so a test can switch it between a first
  // attempt and its retry.
  const setUp = (mode: Mode) => updateConnectorSecrets(id, (secrets) => Object.assign(secrets, { paymentsMode: mode }));
  setUp(paymentsMode);

  /** Sends the payment, and loses Revolut's answer to the request. Answers the key for the retry. */
  async function sendInDoubt(request: string): Promise<string> {
    core.sandbox.dropNext(request);
    const outcome = await pay(core, core, id, PAYMENT);
    // Any other outcome means that the set-up went wrong, so it throws with the whole outcome. The
    // check also narrows the type, without which the key could not be read.
    if (outcome.status !== 'indeterminate') throw new Error(JSON.stringify(outcome));
    return outcome.idempotencyKey;
  }

  // Without a key this starts a new intent; with one it resumes the payment in doubt. It returns
  // the id of our own payment row, which `refresh` expects, and not the bank's draft id.
  async function draft(resumeKey?: string): Promise<number> {
    const outcome = await pay(core, core, id, PAYMENT, resumeKey);
    if (outcome.status !== 'awaiting_bank') throw new Error(JSON.stringify(outcome));
    return outcome.paymentId;
  }

  const refresh = (paymentId: number) => core.clock.run(core.bridge.paymentRefreshAtBank(paymentId));
  return { core, business, euros, reserve, id, setUp, sendInDoubt, draft, refresh };
}

// The first attempt has already taken the money. Each retry looks for its transaction before it
// pays, and a failure of that look ends the attempt before a second request to pay goes out.
test('a payment whose answer was lost is paid once', async () => {
  const { core, business, euros, id, sendInDoubt } = await connected('api');
  const key = await sendInDoubt('POST /api/1.0/pay');

  // Neither a failed read nor a closed relay says that the first attempt paid nothing.
  core.sandbox.failNext('GET /api/1.0/transactions');
  expect(await pay(core, core, id, PAYMENT, key)).toMatchObject({ status: 'indeterminate' });
  core.sandbox.network.features.add('revolut_relay');
  await core.bridge.companiesRefresh();
  core.sandbox.failNext('relay/pass', { status: 403 });
  expect(await pay(core, core, id, PAYMENT, key)).toMatchObject({ status: 'indeterminate' });

  expect(await pay(core, core, id, PAYMENT, key)).toMatchObject({ status: 'executed' });
  expect(euros.balance).toBe(10_000 - PAYMENT.amount);
  // The successful retry returns the transaction it found and never gets as far as looking up or
  // creating the payee.
  expect(business.state.counterparties).toHaveLength(1);
});

// With null for `inDoubtSince` the early search is skipped: the request goes out again, is refused
// as known, and the search follows. After 15 days the request id is past its 14-day memory, so the
// search before paying is what prevents a second debit. It counts from the first attempt, starting
// 15 days before that, and so still covers it however late the retry comes.
test('a retry finds its payment, whether Revolut has forgotten the request or refuses it as known', async () => {
  const { core, euros, id, sendInDoubt } = await connected('api');
  const key = await sendInDoubt('POST /api/1.0/pay');
  const retry = (inDoubtSince: string | null) =>
    core.clock.run(submitPayment(id, bankOrder(PAYMENT, { idempotencyKey: key, inDoubtSince })));
  // As on a device that does not know of the first attempt.
  expect(await retry(null)).toMatchObject({ executed: true });
  await core.clock.jump(15 * DAY_MS);
  expect(await retry(paymentRow(1)?.created_at ?? null)).toMatchObject({ executed: true });
  expect(euros.balance).toBe(10_000 - PAYMENT.amount);
});

test('a payee is found by all the letters of its name, and is given an address only with a postcode', async () => {
  const { core, business, id } = await connected('api');
  // Both names are outside the Latin alphabet. A comparison that kept Latin letters alone would
  // reduce each to nothing and call two strangers the same payee.
  expect([sameName('Νίκος Παπάς', 'ΝΊΚΟΣ-ΠΑΠΆΣ'), sameName('Νίκος Παπάς', 'Иван Петров')]).toEqual([true, false]);
  const place = { beneficiaryAddress: '1 Quai Papacino', beneficiaryCity: 'Nice' };
  await pay(core, core, id, { ...PAYMENT, ...place });
  const other = { beneficiaryName: 'Quai Sails', beneficiaryIban: 'NL91ABNA0417164300', beneficiaryZip: '06300' };
  await pay(core, core, id, { ...PAYMENT, ...place, ...other });
  // The first payee has a street and a city but no postcode, so no address is sent. The second
  // one's country agrees with the first two letters of its IBAN, not with the city.
  expect(business.state.counterparties.map(({ accounts }) => accounts[0]?.address)).toEqual([
    undefined,
    { street_line1: '1 Quai Papacino', city: 'Nice', postcode: '06300', country: 'NL' },
  ]);
});

test('what Revolut is sent, and what is refused', async () => {
  const { core, business, euros, reserve, id } = await connected('api');
  const submit = (changes: Partial<PaymentDraft>, existingTransferId: string | null = null) =>
    core.clock.run(submitPayment(id, bankOrder({ ...PAYMENT, ...changes }, { existingTransferId })));
  // It has the payee's IBAN under a different name. The payment must go to this counterparty, so
  // the IBAN decides and not the spelling.
  const known = business.addCounterparty('Spelt otherwise', { iban: PAYMENT.beneficiaryIban ?? '' });

  await submit({ type: 'swift', reference: 'x'.repeat(200) });
  expect(core.sandbox.requests('POST /api/1.0/pay')[0]?.json).toMatchObject({
    charge_bearer: 'shared',
    reference: 'x'.repeat(140),
    receiver: { counterparty_id: known.id },
  });
  await submit({ type: 'internal', toAccount: reserve.id, amount: 20, reference: '' });
  // The time limit is checked right before the transfer is posted. The reserve therefore keeps the
  // 20 from the transfer above and gains nothing from this one.
  const slept = bankOrder({ ...PAYMENT, type: 'internal', toAccount: reserve.id }, { askedAt: now() - 30 * MINUTE_MS });
  await expect(core.clock.run(submitPayment(id, slept))).rejects.toThrow('slept');
  expect(reserve.balance).toBe(20);

  await expect(submit({ amount: 99_999 })).rejects.toThrow('Revolut declined the payment (insufficient_funds).');
  await expect(submit({ currency: 'USD' })).rejects.toMatchObject({ code: 'FX_NOT_SUPPORTED' });
  // The IBAN resolves to the pocket that is being debited, and a target equal to its source counts
  // as not found.
  await expect(submit({ type: 'internal', toAccount: REVOLUT_IBAN })).rejects.toThrow('Target account not found');
  // The entry carries no request id, so it is recognised by its leg: the negated amount and the
  // currency equal those of the order. Being reverted, it is reported as a refusal, and no new
  // payment is made.
  const legs = [{ account_id: euros.id, amount: -PAYMENT.amount, currency: 'EUR' }];
  const reverted = business.addTransaction({ type: 'transfer', state: 'reverted', legs });
  await expect(submit({}, reverted.id)).rejects.toThrow('Revolut reverted the payment.');

  // The bank answers that the payee exists already, but the counterparty it names holds another
  // IBAN. Using it would pay the wrong account.
  core.sandbox.failNext('POST /counterparty', { status: 422, body: { params: { counterparty_id: known.id } } });
  await expect(submit({ beneficiaryIban: REVOLUT_IBAN })).rejects.toThrow('under another IBAN');
});

test('of two devices that prepare one payment at once, the later withdraws its draft, and prepares it anew if both did', async () => {
  const { core, business, id } = await connected('bank_app');
  const order = bankOrder(PAYMENT);
  async function prepareBeside(theirs: string) {
    // Holding the creation lets the other device's draft appear before ours is answered, so the
    // look for a second draft is sure to meet both.
    const creating = core.sandbox.hold('POST /payment-drafts');
    const preparing = submitPayment(id, order);
    await core.clock.run(creating.arrived);
    // Drafts are matched by their exact title, which takes at most 36 characters of the key. A
    // longer key would be cut there and not match this one.
    business.state.drafts.push({ id: theirs, title: `Tolvik ${order.idempotencyKey}`, payments: [] });
    creating.release();
    return preparing;
  }
  expect((await core.clock.run(prepareBeside('theirs'))).awaitingBank).toMatchObject({ ref: 'theirs' });
  expect(business.state.drafts).toMatchObject([{ id: 'theirs' }]);

  business.state.drafts = [];
  // While our withdrawal is held, the other draft is deleted as well. The last look then finds
  // none, and the missing id raises an error instead of reporting a draft that is gone.
  const withdrawing = core.sandbox.hold('DELETE /payment-drafts');
  const preparing = prepareBeside('theirs');
  await core.clock.run(withdrawing.arrived);
  business.deleteDraft();
  withdrawing.release();
  await expect(core.clock.run(preparing)).rejects.toThrow('did not say whether it took the draft');
  expect(business.state.drafts).toEqual([]);
});

test('a payment that was cancelled before Revolut heard of it is not taken for a like one that was made there', async () => {
  const { core, business, euros, id } = await connected('bank_app');
  const asked = await core.bridge.paymentAskOwner(id, PAYMENT);
  const paymentId = (asked.ok && asked.paymentId) || expect.unreachable();
  await core.clock.run(core.bridge.paymentCancel(id, paymentId));
  const description = `To ${PAYMENT.beneficiaryName}`;
  // Sum and reference are those of the cancelled payment, so a search by likeness would take this
  // booking for it and mark the row as paid.
  business.book({
    legs: [{ account_id: euros.id, amount: -PAYMENT.amount, currency: 'EUR', description }],
    reference: text(PAYMENT.reference),
  });
  const outcome = await pay(core, core, id, PAYMENT);
  expect(outcome).toMatchObject({ earlier: expect.stringContaining('may have been for something else') });
  expect(paymentRow(paymentId)?.status).toBe('cancelled');
});

test('one intent leaves one draft, and Refresh follows it to executed whatever fails on the way', async () => {
  const { core, business, euros, id, sendInDoubt, draft, refresh } = await connected('bank_app');
  const key = await sendInDoubt('POST /payment-drafts');
  core.sandbox.failNext('GET /payment-drafts');
  expect(await pay(core, core, id, PAYMENT, key)).toMatchObject({ status: 'indeterminate' });
  const paymentId = await draft(key);
  expect(business.state.drafts).toHaveLength(1);
  expect(await refresh(paymentId)).toMatchObject({ status: 'awaiting_bank' });

  // On its way, but with no transfer to name: as `pending` it could be resumed, and would be prepared again.
  core.sandbox.failNext('GET /payment-drafts/', { status: 200, body: { payments: [{ state: 'PENDING' }] } });
  expect(await refresh(paymentId)).toMatchObject({ status: 'awaiting_bank', detail: expect.stringContaining('Sent') });

  const paid = business.sendDraft();
  // These 250 fees are dated one second apart after the payment. A search that fetched a short
  // page of the latest entries would miss it; the page of 1000 holds them all.
  for (const second of range(250)) {
    const created_at = new Date(core.clock.now() + 1000 * (second + 1)).toISOString();
    business.addTransaction({ type: 'fee', created_at, legs: [{ account_id: euros.id, amount: -1, currency: 'EUR' }] });
  }
  // The draft is gone once sent, so the transactions alone tell its fate. A failed read must not
  // end as cancelled, which would invite a second payment.
  core.sandbox.failNext('GET /api/1.0/transactions');
  expect(await refresh(paymentId)).toMatchObject({ ok: false });
  expect(await refresh(paymentId)).toMatchObject({ status: 'executed' });
  expect(paymentRow(paymentId)?.bank_transfer_id).toBe(paid.id);
});

// A draft's transaction bears no request id, so it is found by sum, reference and payee. In `api`
// mode drafts are looked for only because the payment is in doubt. The fourth pairing, `bank_app`
// with a waiting draft, is covered by the test above.
test.each([
  ['api', 'waits'],
  ['api', 'was sent'],
  ['bank_app', 'was sent'],
] as const)(
  'once Revolut is set up as %s, a draft that %s there after its answer was lost is not paid again',
  async (mode, fate) => {
    const { core, business, euros, id, setUp, sendInDoubt } = await connected('bank_app');
    const key = await sendInDoubt('POST /payment-drafts');
    const paid = fate === 'was sent' && business.sendDraft();
    setUp(mode);
    const outcome = await pay(core, core, id, PAYMENT, key);
    expect(outcome).toMatchObject(paid ? { payment: { bankTransferId: paid.id } } : { status: 'awaiting_bank' });
    expect(business.state.drafts).toHaveLength(paid ? 0 : 1);
    expect(euros.balance).toBe(10_000 - (paid ? PAYMENT.amount : 0));
  },
);

// With "Advance" the drafts share sum and reference, and the payee's IBAN has to separate them.
// With an empty reference each payment carries its draft's title, which differs by key.
test.each(['Advance', ''])(
  'of two drafts for one sum under the reference "%s", each follows its own payment',
  async (reference) => {
    const { core, business, id, refresh } = await connected('bank_app');
    const drafted = async (payee: Partial<PaymentDraft>) => {
      const draft = { ...PAYMENT, reference, ...payee };
      let outcome = await pay(core, core, id, draft);
      // Sending back what was told confirms the like payment. No key is given, so it stays an
      // intent of its own.
      if (outcome.status === 'paid_before') outcome = await pay(core, core, id, draft, undefined, outcome.told);
      return outcome.status === 'awaiting_bank' ? outcome.paymentId : 0;
    };
    const other = { beneficiaryName: 'Ben Carr', beneficiaryIban: 'NL91ABNA0417164300' };
    // They are created one after another because `sendDraft` releases them in that order, which
    // `paid` relies on below.
    const [first, second, third] = [await drafted({}), await drafted(other), await drafted(other)];
    const paid = [business.sendDraft().id, business.sendDraft().id];
    business.deleteDraft();
    // The second goes before the third, which has the same payee, sum and reference. Once this
    // transfer is recorded as the second's, the third can no longer claim it and ends as
    // cancelled.
    expect(await refresh(second)).toMatchObject({ status: 'executed' });
    expect(await refresh(third)).toMatchObject({ status: 'cancelled' });
    expect(await refresh(first)).toMatchObject({ status: 'executed' });
    expect([first, second].map((paymentId) => paymentRow(paymentId)?.bank_transfer_id)).toEqual(paid);
  },
);

test('a refusal fails a first attempt, but not a retry of one that may have paid', async () => {
  const { core, id, sendInDoubt } = await connected('api');
  const key = await sendInDoubt('POST /api/1.0/pay');
  // Here the refusal meets the lookup, which says nothing about the first attempt. Below it meets
  // the payment request of a new intent, where nothing can have been paid.
  core.sandbox.failNext('GET /api/1.0/transactions', { status: 422 });
  expect(await pay(core, core, id, PAYMENT, key)).toMatchObject({ status: 'indeterminate' });
  core.sandbox.failNext('POST /api/1.0/pay', { status: 422 });
  expect(await pay(core, core, id, { ...PAYMENT, amount: 9 })).toMatchObject({ status: 'failed' });
  expect(await pay(core, core, id, PAYMENT, key)).toMatchObject({ status: 'executed' });
});

test('a draft can be deleted in Revolut or called off here', async () => {
  const { core, business, id, draft, refresh } = await connected('bank_app');
  const deleted = await draft();
  business.deleteDraft();
  expect(await refresh(deleted)).toMatchObject({ status: 'cancelled' });
  // The empty list shows that calling off also deletes the draft at the bank, not just our own
  // record of it.
  await core.clock.run(core.bridge.paymentCancel(id, await draft()));
  expect(business.state.drafts).toEqual([]);
});

// "Marine Supplies" is shaped like a person's two names and "Bunkers" is a single word, yet both
// count as companies. Three names or accented letters still make an individual.
test.each([
  ['Marine Supplies', 'company'],
  ['Rossi S.r.l.', 'company'],
  ['Bunkers', 'company'],
  ['Anna Maria Rossi', 'individual'],
  ['Agnès Côté', 'individual'],
])('%s is created as a %s', (name, kind) => expect(nameKind(name)).toBe(kind));
