/*
 * These tests prepare a payment on one device while the shared log, the ledger or a bank shows
 * that somebody else paid, began or was refused the same one. Some feed log entries in directly
 * through `logOf(...).receive`; others run a second device on the same sandbox and let its entries
 * travel through the log. Holds, failures and delays in the sandbox fix which request gets there
 * first, and `core.clock` moves the time that all devices share. An attempt ends in one of three
 * ways: sent, refused with `problems`, or questioned with `earlier`. A question is passed by
 * paying again with `toldOf(...)`. Most of the tests also look at what reached the bank, because
 * the answer on the screen alone doesn't prove that money stayed or went only once.
 */
import { randomUUID } from 'node:crypto';
import { describe, expect, test } from 'vitest';
import { linkDocument } from '#core/documents/links';
import { saveCursor } from '#core/sharing/cursors';
import { sql } from '#core/store/db';
import { DEMO_COMPANIES, DEMO_PEOPLE } from '#sandbox/demo/people';
import { SUPPLIERS } from '#sandbox/model/samples/parties';
import { PORTAL_CODE } from '#sandbox/portal/records';
import { ANSWER_CODES } from '#shared/answer-codes';
import { DAY_MS, HOUR_MS, MINUTE_MS, SECOND_MS } from '#shared/days';
import { startDevice } from '#testing/device';
import { addCompanyHolder, signInToBank } from '#testing/fixtures/bank';
import { addDocument, addPayment } from '#testing/fixtures/documents';
import { logOf } from '#testing/fixtures/log';
import { approvedBill, FROM_BANK, startPaying, toldOf } from '#testing/fixtures/paying';
import { FUEL_PAYMENT, pay } from '#testing/fixtures/payments';
import { addCompanyBusiness, connectRevolut, REVOLUT_IBAN } from '#testing/fixtures/revolut';
import { signIn, startSignedIn } from '#testing/sign-in';
import { queueHistory, sendSlowly, writeVessels } from '#testing/sync-log';
import { markInDoubt, recordIntent } from '../intents';

/**
 * Entries received with this actor count as written by the operator, the same person that the
 * second device signs in as in the tests with two devices.
 */
const BY_OPERATOR = { actor: `qz:person:${DEMO_PEOPLE.operator.uid}` };

// Fee and invoice share amount, currency and IBAN, so only the reference tells them apart. An
// entry of a month ago lets the fee through at once, but still raises a question about the
// numbered invoice. An entry of the current month raises a question about the fee and refuses the
// invoice outright.
test('a colleague’s payment of which only the log tells stops a doubling, but not the next month’s fee', async () => {
  const { core, id, holder, sent } = await startPaying();
  const { receive } = logOf(DEMO_COMPANIES.aurelia.uid);
  const fee = { ...FUEL_PAYMENT, reference: 'Management fee' };
  const invoice = { ...FUEL_PAYMENT, reference: 'Invoice RB-2026/17' };
  function beginElsewhere(day: string): void {
    for (const { reference, amount, currency, beneficiaryIban: beneficiary_iban } of [fee, invoice]) {
      const state = { amount, currency, reference, beneficiary_iban, created_at: `${day} 09:00:00`, state: 'approved' };
      // The key joins reference and day, so the entries of May and June are four separate payments
      // and the later ones don't overwrite the earlier.
      receive('pay', `qz:pay:${reference} ${day}`, { idempotency_key: reference + day, ...state }, BY_OPERATOR);
    }
  }

  beginElsewhere('2026-05-15');
  await core.clock.advance(HOUR_MS);
  await signInToBank(core, core, id, holder);
  expect(await pay(core, core, id, fee)).toMatchObject({ status: 'executed' });
  const asked = await pay(core, core, id, invoice);
  expect(asked).toMatchObject({ earlier: expect.stringContaining('was begun') });
  // Passing back what the first attempt told is what turns the question into consent. Without it
  // the same call would only ask again.
  expect(await pay(core, core, id, invoice, undefined, toldOf(asked))).toMatchObject({ status: 'executed' });

  beginElsewhere('2026-06-15');
  expect(await pay(core, core, id, fee)).toMatchObject({ earlier: expect.stringContaining('from another device') });
  expect(await pay(core, core, id, invoice)).toMatchObject({ problems: [expect.stringContaining('another device')] });
  // The two are the fee and the invoice from the first round. Neither attempt after the June
  // entries reached the bank.
  expect(sent()).toHaveLength(2);

  // This one is only recorded, not paid: the list has to show the rival before anybody presses
  // Pay.
  recordIntent(id, invoice, 'ready too');
  const [ready] = await core.bridge.paymentList(id);
  expect(ready?.rival).toContain('from another device');
});

test('a part that a colleague paid counts once, though the ledger and the log both tell of it', async () => {
  const { core, id } = await startPaying();
  const sourceInvoiceId = addDocument(id, { total: 1000, invoice_number: 'RB-2026/17' });
  const invoice = { ...FUEL_PAYMENT, amount: 1000, sourceInvoiceId };
  linkDocument(sourceInvoiceId, addPayment(id, '4711', 400));
  const { currency, beneficiaryIban: beneficiary_iban } = invoice;
  const payee = { currency, beneficiary_iban, reference: 'RB-2026/17' };
  // The transfer id is the same `4711` that the ledger's payment has, and the reference is the
  // invoice's number. So one payment of 400 is known from two sources, and has to leave 1000 − 400
  // = 600. Counted twice it would leave 200.
  const state = { ...payee, amount: 400, state: 'sent', idempotency_key: 'theirs', bank_transfer_id: '4711' };
  logOf(DEMO_COMPANIES.aurelia.uid).receive('pay', 'qz:pay:theirs', state, BY_OPERATOR);
  expect(await pay(core, core, id, invoice)).toMatchObject({ rest: 600 });

  // So does a deposit, of which the whole would otherwise seem to be paid.
  const proforma = { document_type: 'proforma', total: 500 };
  linkDocument(addDocument(id, { ...proforma, invoice_number: 'PF-9' }), addPayment(id, '4712', 500));
  // Again one payment in two sources, now on a pro forma. Counted twice, 500 + 500 would cover all
  // 1000 of the final invoice.
  const deposit = { ...state, reference: 'PF-9', amount: 500, idempotency_key: 'deposit', bank_transfer_id: '4712' };
  logOf(DEMO_COMPANIES.aurelia.uid).receive('pay', 'qz:pay:deposit', deposit, BY_OPERATOR);
  const final = {
    ...invoice,
    sourceInvoiceId: addDocument(id, { total: 1000, invoice_number: 'RB-2026/44', issue_date: '2026-06-10' }),
  };
  // This asks for the warning alone and pays nothing. The pattern is anchored at its start, so a
  // sum other than €500.00 fails the test.
  const asked = await core.bridge.paymentEarlier(id, final);
  expect(asked).toMatch(/^€500.00 was paid from another device on a pro forma \(“PF-9”\)\. That may have been/);
});

test('an invoice that a colleague began to pay a moment ago is not paid from another bank', async () => {
  const { core, id, sent } = await startPaying();
  const device = await startDevice(core);
  const { mcId } = await signIn(device, core.sandbox, 'operator');
  const invoice = { ...FUEL_PAYMENT, reference: 'Invoice RB-2026/17' };
  // The colleague has only asked the owner, and no bank has heard of it. Even so, this counts as
  // begun.
  expect(await device.bridge.paymentAskOwner(mcId, invoice)).toMatchObject({ ok: true });
  // Only the colleague's device is synced, which brings its request into the log. The core gets no
  // sync of its own here, so paying has to find the request by itself.
  await core.clock.run(device.bridge.syncLogNow(null));
  expect(await pay(core, core, id, invoice)).toMatchObject({ problems: [expect.stringContaining('another device')] });
  expect(sent()).toEqual([]);
});

test('the rest of a bill is not paid while a colleague pays it, though a deposit of more than half is tied to nothing', async () => {
  const { core, id, sent } = await startPaying();
  const bill = await approvedBill(core);
  // No `linkDocument` follows, so nothing but the payee's name and the date hints that these 700
  // belong to the bill. They are more than half of its 1180, and the first press therefore gives
  // back a remaining `part` and what was `told`, not a payment.
  addPayment(id, 'deposit', 700, { date: '2026-06-05', partnerName: SUPPLIERS.chandler.name });
  const asked = await core.clock.run(core.bridge.billPay(id, bill.id, FROM_BANK));
  const { part, told } = (!asked.ok && asked) || expect.unreachable();
  const rest = { ...(part ?? expect.unreachable()), fromAccount: FROM_BANK.fromAccount };
  const { amount, currency, reference, beneficiaryIban: beneficiary_iban } = rest;
  const theirs = { amount, currency, reference, beneficiary_iban, state: 'approved', idempotency_key: 'theirs' };
  // The colleague's entry copies amount, currency, reference and IBAN from the remaining part. The
  // attempt below hands over `told`, so the question about the deposit is already answered and
  // only the colleague's payment can stop it.
  logOf(DEMO_COMPANIES.aurelia.uid).receive('pay', 'qz:pay:theirs', theirs, BY_OPERATOR);
  expect(await pay(core, core, id, rest, undefined, told)).toMatchObject({
    problems: [expect.stringContaining('another device')],
  });
  expect(sent()).toEqual([]);
});

/** The core's company pays from Revolut, and a colleague's device from the portal bank. */
async function startAtTwoBanks({ jobs = false } = {}) {
  // Both devices work for the same company, but each reaches a different bank: `revolut` is the id
  // to pay under on the core, `mcId` the one on the second device. Neither bank can see a doubling
  // at the other, so only what the devices share can prevent it.
  const core = await startSignedIn({ companies: ['aurelia'], jobs });
  const { holder } = await addCompanyHolder(core);
  const { business } = addCompanyBusiness(core);
  const revolut = await connectRevolut(core, core.mcId, business);
  const device = await startDevice(core, { jobs });
  const { mcId } = await signIn(device, core.sandbox, 'operator');
  await signInToBank(core, device, mcId, holder);
  const invoice = { ...FUEL_PAYMENT, reference: 'Invoice RB-2026/17' };
  return { core, holder, business, revolut, device, mcId, invoice };
}

test('of two people who pay one invoice at two banks within a second, one pays', async () => {
  const { core, holder, business, revolut, device, mcId, invoice } = await startAtTwoBanks();
  const atBank = core.sandbox.hold('POST /v2/transfer/outgoing');
  // From then on only the second payment moves the time, or the first one's bank would seem not to answer.
  const clock = {
    async run<Value>(call: Promise<Value>): Promise<Value> {
      // Time is driven only until the first payment is done or its request has reached the bank.
      // The call returned after that stays open, and is finished by the `core.clock.run(first)`
      // that follows the release.
      await core.clock.run(Promise.race([call, atBank.arrived]));
      return call;
    },
  };
  const first = pay({ clock }, device, mcId, invoice);
  // The second payment may begin only once the first is at its bank. Otherwise the order of the
  // two would be left to chance, and either could win.
  await atBank.arrived;
  const second = await pay(core, core, revolut, { ...invoice, fromAccount: REVOLUT_IBAN });
  atBank.release();
  await core.clock.run(first);
  expect(holder.state.transfers).toHaveLength(1);
  expect(second).toMatchObject({ status: 'invalid' });
  expect(business.state.transactions).toEqual([]);
});

test('of two who begin within a second, the one at whose bank it waits for its code can finish it from the list', async () => {
  const { core, holder, business, revolut, device, mcId, invoice } = await startAtTwoBanks({ jobs: true });
  // A hold catches one request. This one takes the core's entry on its way to the log, and the
  // entry that the other device writes afterwards goes through. So the payment that began first
  // comes to the log last, and is the one that gives way.
  const log = core.sandbox.hold(({ path, body }) => path.endsWith('/entries') && body.includes('qz:pay'));
  const second = core.bridge.paymentExecute(revolut, { ...invoice, fromAccount: REVOLUT_IBAN });
  await core.clock.run(log.arrived);
  const first = await core.clock.run(device.bridge.paymentExecute(mcId, invoice));
  const { challenge, idempotencyKey } = first.status === 'needs_verification' ? first : expect.unreachable();
  log.release();
  expect(await core.clock.run(second)).toMatchObject({ problems: [expect.stringContaining('at the same moment')] });

  // That the second was not sent is not in the log yet.
  const verificationToken = await core.clock.run(device.bridge.bankCardChallengeConfirm(mcId, challenge, PORTAL_CODE));
  // The key from the first attempt goes along with the token, so this continues the payment that
  // waits for its code and doesn't start another. It is still refused, because the log now shows
  // the second payment and not yet that it was given up.
  const coded = device.bridge.paymentExecute(mcId, invoice, { idempotencyKey, verificationToken });
  expect(await core.clock.run(coded)).toMatchObject({
    problems: [expect.stringContaining('finish this payment under “Payments…”')],
  });
  // The minute lets the devices exchange what became of the second payment. After that the listed
  // payment goes out under its old key, which leaves one transfer at the portal bank and none at
  // the other.
  await core.clock.advance(MINUTE_MS);
  const [listed] = await device.bridge.paymentList(mcId);
  expect(listed).toMatchObject({ status: 'pending', idempotencyKey });
  expect(await pay(core, device, mcId, listed, idempotencyKey)).toMatchObject({ status: 'executed' });
  expect([holder.state.transfers.length, business.state.transactions.length]).toEqual([1, 0]);
});

test('what a colleague was paying when he was removed from the company can be paid on purpose after an hour', async () => {
  const { core, business, revolut, device, mcId, invoice } = await startAtTwoBanks();
  const atBank = core.sandbox.hold('POST /v2/transfer/outgoing');
  const first = device.bridge.paymentExecute(mcId, invoice);
  await core.clock.run(atBank.arrived);
  // The removal has to come while the bank still holds the request. The log then knows that the
  // payment was begun, but hears nothing of its outcome from the colleague.
  core.sandbox.network.directory.removeMember(DEMO_PEOPLE.operator, DEMO_COMPANIES.aurelia);
  atBank.release();
  await core.clock.run(first);
  const again = { ...invoice, fromAccount: REVOLUT_IBAN };
  expect(await pay(core, core, revolut, again)).toMatchObject({ problems: [expect.stringContaining('after an hour')] });
  // Within the hour the payment is refused and no consent helps. After it the refusal becomes a
  // question, and only the attempt that hands back `toldOf(asked)` is sent.
  await core.clock.advance(HOUR_MS);
  const asked = await pay(core, core, revolut, again);
  expect(asked).toMatchObject({ earlier: expect.stringMatching(/begun and may have been paid from another device/) });
  expect(business.state.transactions).toEqual([]);
  expect(await pay(core, core, revolut, again, undefined, toldOf(asked))).toMatchObject({ status: 'executed' });
});

test('what a colleague paid while the log took this payment is read before the bank hears of it', async () => {
  const { core, business, revolut, device, mcId, invoice } = await startAtTwoBanks();
  const log = core.sandbox.hold(({ path, body }) => path.endsWith('/entries') && body.includes('qz:pay'));
  const paying = core.bridge.paymentExecute(revolut, { ...invoice, fromAccount: REVOLUT_IBAN });
  await core.clock.run(log.arrived);
  expect(await pay(core, device, mcId, invoice)).toMatchObject({ status: 'executed' });
  // The failure is set after the colleague has paid, or his device's own read would use it up, and
  // before the release, so that it meets the core's next read. One failed read must not pass for
  // “nothing new”: the core still has to end at the colleague's payment.
  core.sandbox.failNext('GET /changes', { status: 500 });
  log.release();
  expect(await core.clock.run(paying)).toMatchObject({ problems: [expect.stringContaining('at the same moment')] });
  expect(business.state.transactions).toEqual([]);
});

// The record is tried in both states in which a stopped app can leave it: without a doubt noted
// (`null`), and with one. In neither may the key that is already on record let the payment skip
// the reading of the log.
test.each([null, 'The bank has not answered.'])(
  'a payment that was recorded before the app stopped is not sent while the log is silent: %s',
  async (doubt) => {
    const { core, business, revolut, device, mcId, invoice } = await startAtTwoBanks();
    const draft = { ...invoice, fromAccount: REVOLUT_IBAN };
    const { id, idempotencyKey } = recordIntent(revolut, draft, 'recorded');
    markInDoubt(id, doubt);
    expect(await pay(core, device, mcId, invoice)).toMatchObject({ status: 'executed' });
    // With 99 failures no retry gets through, unlike the single failure in the test above. The
    // colleague's payment comes first, since his device has to reach the log to make it.
    core.sandbox.failNext('GET /changes', { status: 500, times: 99 });
    const refused = { problems: [expect.stringContaining('Nothing was sent')] };
    expect(await pay(core, core, revolut, draft, idempotencyKey)).toMatchObject(refused);
    expect(business.state.transactions).toEqual([]);
  },
);

test('two payments for one invoice that are both ready stop each other, and both say which one to keep', async () => {
  const { core, id, sent } = await startPaying();
  const invoice = { ...FUEL_PAYMENT, reference: 'Invoice RB-2026/17' };
  // As two devices have shared them.
  const [first, second] = [recordIntent(id, invoice, 'a'), recordIntent(id, invoice, 'b')];
  // This reduces each warning to its advice. `undefined` therefore means either that there is no
  // rival or that the warning contains neither word.
  const rivals = async () => (await core.bridge.paymentList(id)).map(({ rival }) => rival?.match(/Keep|Cancel/)?.[0]);
  // The list begins with the newest, so `b` is told to cancel and `a` to keep. Opposite advice
  // matters: if both said “Cancel”, both payments could be lost.
  expect(await rivals()).toEqual(['Cancel', 'Keep']);
  for (const key of ['a', 'b']) {
    expect(await pay(core, core, id, invoice, key)).toMatchObject({
      problems: [expect.stringContaining('each stops the other')],
    });
  }
  await core.bridge.paymentCancel(id, second.id);
  // The cancelled payment stays in the list, hence two values, but it no longer stops the other.
  expect(await rivals()).toEqual([undefined, undefined]);
  expect(await pay(core, core, id, invoice, first.idempotencyKey)).toMatchObject({ status: 'executed' });
  expect(sent()).toHaveLength(1);

  // Where the service has begun the other, for a bill, nobody is told to cancel theirs before its row is here.
  const { reference, amount, currency, beneficiaryIban: beneficiary_iban } = invoice;
  const ordered = { idempotency_key: 'c', reference, amount, currency, beneficiary_iban, state: 'approved' };
  logOf(DEMO_COMPANIES.aurelia.uid).receive('pay', 'qz:pay:c', ordered, BY_OPERATOR);
  // Payment `c` exists only as a log entry and `d` has a row of its own. As the newest, `d` is the
  // first in the list, and it must get no advice to cancel or keep.
  recordIntent(id, invoice, 'd');
  expect((await rivals())[0]).toBeUndefined();
});

test('nothing is sent before the log holds it, though only one bank is known here', async () => {
  const { core, id, sent } = await startPaying();
  // The log is read up to date first, so that the only thing lacking below is its receipt of the
  // new entry.
  await core.clock.run(core.bridge.syncLogNow(null));
  const log = core.sandbox.hold('POST /entries');
  expect(await pay(core, core, id)).toMatchObject({ problems: [expect.stringContaining('Nothing was sent')] });
  log.release();
  await core.clock.run(core.bridge.syncLogNow(null));

  const { guards } = core.sandbox.network.log;
  // Here the log answers, but turns down every entry of type `pay`. The guard has to be taken off
  // again before the attempt that is expected to succeed.
  guards.push(({ entry }) => (entry.type === 'pay' ? { code: 2178, message: 'Too much in one call.' } : null));
  expect(await pay(core, core, id)).toMatchObject({ problems: [expect.stringContaining('has not confirmed it')] });
  guards.pop();
  expect(sent()).toEqual([]);
  expect(await pay(core, core, id)).toMatchObject({ status: 'executed' });

  const body = { error: { innererror: { code: 2181 } } };
  core.sandbox.failNext('POST /entries', { status: 409, body, times: 9 });
  const tooOld = { problems: [expect.stringContaining('update the app')] };
  // The other amount keeps this apart from the payment that has just gone out, which could
  // otherwise be what stops it.
  expect(await pay(core, core, id, { ...FUEL_PAYMENT, amount: 9 })).toMatchObject(tooOld);
});

test('nothing is sent before the log was read', async () => {
  const { core, id, sent } = await startPaying();
  const refusal = (words: string) => ({ problems: [expect.stringContaining(words)] });
  core.sandbox.failNext('GET /changes', { status: 500, times: 9 });
  expect(await pay(core, core, id)).toMatchObject(refusal('Nothing was sent'));
  // The reading is now blocked by what the device has stored about its own place in the log, not
  // by the network. Each cause needs words of its own, because the person has to do something
  // different about it.
  saveCursor(DEMO_COMPANIES.aurelia.uid, { paused: ANSWER_CODES.stepUpNeeded });
  expect(await pay(core, core, id)).toMatchObject(refusal('authenticator code'));
  // What colleagues have paid since is not known here.
  saveCursor(DEMO_COMPANIES.aurelia.uid, { broken_seq: 1, broken_reason: 'hash' });
  expect(await pay(core, core, id)).toMatchObject(refusal('can’t be verified'));
  expect(sent()).toEqual([]);
});

test('a payment waits while a long log is read, as when a large company first sends its history', async () => {
  const { core, id, sent } = await startPaying();
  const pagesCome = (count: number, seconds: number) => {
    writeVessels(core.sandbox, DEMO_COMPANIES.aurelia.uid, count * 500);
    // One delay is set for each page of 500 entries. Five pages of 3 seconds and one page of 15
    // both take 15 seconds, and the payment waits for them. Fifteen pages of 3 seconds take 45,
    // and it is given up. The amounts differ so that `sent()` shows which of the three went out.
    for (let page = 0; page < count; page++) core.sandbox.delay('GET /changes', seconds * SECOND_MS);
  };
  const payAmount = (amount: number) => pay(core, core, id, { ...FUEL_PAYMENT, amount });
  pagesCome(5, 3);
  expect(await payAmount(7)).toMatchObject({ status: 'executed' });
  pagesCome(1, 15);
  expect(await payAmount(8)).toMatchObject({ status: 'executed' });
  pagesCome(15, 3);
  expect(await payAmount(9)).toMatchObject({ problems: [expect.stringContaining('Nothing was sent')] });
  expect(sent()).toEqual([7, 8]);
});

test('a payment goes out while a long history is on its way over a yacht’s line', async () => {
  const { core, id, sent } = await startPaying();
  queueHistory(core.mcId, 1000, 1500);
  sendSlowly(core.sandbox, 20);
  // The sync is left running on purpose. Waiting for it would end the upload before the payment
  // begins, and three seconds are enough to have it under way.
  void core.bridge.syncLogNow(null);
  await core.clock.advance(3 * SECOND_MS);
  expect(await pay(core, core, id)).toMatchObject({ status: 'executed' });
  expect(sent()).toEqual([FUEL_PAYMENT.amount]);
});

test('a new computer that the log has not answered yet sends nothing, though it knows of one bank only', async () => {
  const core = await startSignedIn({ companies: ['aurelia'] });
  const { holder } = await addCompanyHolder(core);
  const device = await startDevice(core);
  const { mcId } = await signIn(device, core.sandbox, 'operator');
  await signInToBank(core, device, mcId, holder);
  // The first is given up after a while, and asked again.
  const held = [core.sandbox.hold('GET /changes'), core.sandbox.hold('GET /changes')];
  // The device is signed in at its bank and no other payment is known, so the unread log alone has
  // to stop this one.
  expect(await pay(core, device, mcId)).toMatchObject({ problems: [expect.stringContaining('Nothing was sent')] });
  expect(holder.state.transfers).toEqual([]);
  for (const { release } of held) release();
  expect(await pay(core, device, mcId)).toMatchObject({ status: 'executed' });
});

test('what the owner declined before a colleague’s Mac had its row is not paid from there', async () => {
  const { core, revolut, device, mcId, invoice, holder } = await startAtTwoBanks({ jobs: true });
  const asked = await core.bridge.paymentAskOwner(revolut, { ...invoice, fromAccount: REVOLUT_IBAN });
  const [item] = await core.bridge.approvalsList(revolut);
  // The answer names the payment's record and the version that was shown, so the no applies to
  // just what the owner saw.
  const { paymentRecordId: parent_id, version: fingerprint } = item ?? expect.unreachable();
  const no = { record_id: randomUUID(), kind: 'approval', parent_id, body: { decision: 'declined', fingerprint } };
  // The no is put straight into the shared records, as if it came from elsewhere. The core then
  // syncs before the colleague's device, so that there is something for the latter to read.
  core.sandbox.network.records.put(DEMO_COMPANIES.aurelia.uid, no);
  await core.clock.run(core.bridge.syncLogNow(null));
  await core.clock.run(device.bridge.syncLogNow(null));
  await core.clock.advance(2 * MINUTE_MS);
  expect(await pay(core, device, mcId, invoice)).toMatchObject({
    problems: [expect.stringContaining('ask the owner again')],
  });
  // Once somebody has cancelled the request, the no is still told.
  await core.clock.run(core.bridge.paymentCancel(revolut, asked.ok ? asked.paymentId : 0));
  await core.clock.run(core.bridge.syncLogNow(null));
  await core.clock.run(device.bridge.syncLogNow(null));
  // While the request stands, the no is a refusal. Once it is cancelled, it becomes a question
  // that can be answered.
  expect(await pay(core, device, mcId, invoice)).toMatchObject({
    earlier: expect.stringContaining('was declined by the owner'),
  });
  expect(holder.state.transfers).toEqual([]);
});

test('what was paid in a colleague’s bank is known once he has looked at a screen, and till then its last day is told', async () => {
  const { core, business, device, mcId, invoice, holder } = await startAtTwoBanks({ jobs: true });
  const unread = () => core.clock.run(device.bridge.paymentUnreadBanks(mcId));
  await core.clock.jump(DAY_MS);
  await signInToBank(core, device, mcId, holder);
  expect(await unread()).toMatch(/^Revolut Business was last read on 15 June? 2026\. What was paid there/);

  const { amount, currency, reference, beneficiaryIban } = invoice;
  const payee = business.addCounterparty('Riviera Bunkers', { iban: beneficiaryIban ?? '' });
  const receiver = { counterparty_id: payee.id, account_id: payee.accounts[0]?.id ?? '' };
  // This is paid at the bank itself, past the app, so no device has a row or a log entry for it.
  // Only reading the bank can reveal it: the core does that next, and the minute after it carries
  // the result to the colleague's device.
  business.pay({ account_id: business.state.pockets[0]?.id ?? '', receiver, amount, currency, reference });
  await core.bridge.paymentReadBanks(core.mcId);
  await core.clock.advance(MINUTE_MS);
  expect(await unread()).toBeNull();
  const earlier = expect.stringMatching(/was paid from Revolut Business/);
  expect(await pay(core, device, mcId, invoice)).toMatchObject({ status: 'paid_before', earlier });
  expect(holder.state.transfers).toEqual([]);
});

test('whoever pays reads which bank did not answer in time', async () => {
  const { core } = await startAtTwoBanks();
  const unread = () => core.clock.run(core.bridge.paymentUnreadBanks(core.mcId));
  // Two minutes make the last reading old enough that the bank is asked again. The hold then keeps
  // that request from being answered.
  await core.clock.advance(2 * MINUTE_MS);
  const atBank = core.sandbox.hold('GET /api/1.0/transactions');
  expect(await unread()).toMatch(/^Revolut Business doesn’t answer now and was last read at \d\d:\d\d\. What was paid/);
  atBank.release();
  await core.clock.advance(2 * MINUTE_MS);
  expect(await unread()).toBeNull();
});

test('whoever is usually paid from a colleague’s bank is asked about as long as that was not read', async () => {
  const { core, business, device, mcId, invoice, holder } = await startAtTwoBanks({ jobs: true });
  const payee = business.addCounterparty('Riviera Bunkers', { iban: invoice.beneficiaryIban ?? '' });
  const receiver = { counterparty_id: payee.id, account_id: payee.accounts[0]?.id ?? '' };
  const from = { account_id: business.state.pockets[0]?.id ?? '', receiver, currency: 'EUR' };
  business.pay({ ...from, amount: 75, reference: 'Last month' });
  await core.bridge.paymentReadBanks(core.mcId);
  await core.clock.advance(MINUTE_MS);
  await core.clock.jump(DAY_MS);
  await signInToBank(core, device, mcId, holder);
  // This comes after the core's last reading, so nobody knows of it. All that the device can go by
  // is the 75 paid earlier to the same payee from that bank, and this habit has to be enough for a
  // question.
  business.pay({ ...from, amount: invoice.amount, reference: 'Paid in the bank’s app' });
  const earlier = expect.stringMatching(
    /^Riviera Bunkers was last paid from Revolut Business, .* read on 15 June? 2026/,
  );
  expect(await pay(core, device, mcId, invoice)).toMatchObject({ status: 'paid_before', earlier });
});

describe('a bill whose payment was cancelled', { timeout: 60_000 }, () => {
  test('by a colleague while it was being sent is not paid again', async () => {
    const { core, id, holder, sent } = await startPaying({ jobs: true });
    const bill = await approvedBill(core);
    const ordered = await core.clock.run(core.bridge.billPay(id, bill.id, FROM_BANK));
    const device = await startDevice(core);
    const { mcId } = await signIn(device, core.sandbox, 'operator');
    const press = () => core.clock.run(device.bridge.billPay(mcId, bill.id, FROM_BANK));
    const opened = await press();
    if (!ordered.ok || !ordered.payment || !opened.ok || !opened.payment)
      throw new Error('The bill is not being paid.');

    // The hold stops the core in the middle of sending. The cancellation and its sync fall into
    // that gap, so the bill looks free to the colleague although the bank goes on to make the
    // transfer.
    const held = core.sandbox.hold('PATCH /authorize');
    const sending = pay(core, core, id, ordered.payment, ordered.payment.idempotencyKey);
    await held.arrived;
    await core.clock.run(device.bridge.paymentCancel(mcId, opened.payment.id));
    await core.clock.run(device.bridge.syncLogNow(null));
    held.release();
    expect(await sending).toMatchObject({ status: 'executed' });

    expect(await press()).toMatchObject({ ok: false, error: expect.stringContaining('did not say what became of it') });
    // Taking over the bank from the core and signing in lets the colleague's device look for
    // itself. The vague refusal then becomes a definite one, that the bill was paid.
    await core.clock.run(device.bridge.bankLeaseTakeover(mcId));
    await signInToBank(core, device, mcId, holder);
    expect(await press()).toMatchObject({ ok: false, error: expect.stringContaining('was paid from') });
    expect(sent()).toEqual([1180]);
  });

  test('at Revolut is found there, although this computer’s clock is two days ahead', async () => {
    const core = await startSignedIn({ companies: ['aurelia'], jobs: true });
    const bankMc = await connectRevolut(core, core.mcId, addCompanyBusiness(core).business);
    const { id } = await approvedBill(core);
    const input = { method: 'bank', fromAccount: REVOLUT_IBAN, bankMc };
    const press = () => core.clock.run(core.bridge.billPay(core.mcId, id, input));
    const ordered = await press();
    if (!ordered.ok || !ordered.payment) throw new Error('The bill is not being paid.');
    // The bank makes the payment but its answer is lost, so the app can't tell that it succeeded.
    core.sandbox.dropNext('POST /api/1.0/pay');
    await pay(core, core, bankMc, ordered.payment, ordered.payment.idempotencyKey);
    // The row now seems two days younger than the bank's transaction. A search that began at the
    // row's own time would miss the payment, and the bill could be paid twice.
    sql("UPDATE outgoing_payments SET created_at = datetime(created_at, '+2 days')").run();
    await core.bridge.paymentCancel(core.mcId, ordered.payment.id);
    await core.clock.advance(MINUTE_MS);
    expect(await press()).toMatchObject({ ok: false, error: expect.stringContaining('was paid from') });
  });
});
