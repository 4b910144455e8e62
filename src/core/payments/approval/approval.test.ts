/*
 * Takes a payment that needs the owner's consent through asking, deciding and sending, and checks
 * after each turn whether money may leave the bank. Most tests begin with startAsked, which stores
 * the asked payment and hands back two levers. One puts an owner's decision among the network's
 * records; the other sends the payment under its stored key. The device learns of a decision only
 * when it reads those records, while listing approvals or sending. Tests change the stored row,
 * the clock or the network in between, and the bank's list of transfers shows whether anything was
 * paid.
 */
import { randomUUID } from 'node:crypto';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { bankBudget, budgetHost } from '#core/bank/request-budget';
import { sha256Hex } from '#core/base/hash';
import { updateSession } from '#core/identity/session-store';
import { recordIdFor } from '#core/network/keys';
import { paymentRecordIdOf } from '#core/sharing/outbox/hooks/payments';
import { payQzid } from '#core/sharing/program-ids';
import { sql } from '#core/store/db';
import { pullVault } from '#core/sync/vault/pull';
import { DEMO_PEOPLE } from '#sandbox/demo/people';
import { DAY_MS, HOUR_MS, MINUTE_MS, SECOND_MS } from '#shared/days';
import { isoSecond } from '#shared/stamps';
import { startDevice } from '#testing/device';
import { addCompanyHolder, connectBank, signInToBank } from '#testing/fixtures/bank';
import { addDocument } from '#testing/fixtures/documents';
import { logOf } from '#testing/fixtures/log';
import { FUEL_PAYMENT, pay } from '#testing/fixtures/payments';
import { insertRow } from '#testing/fixtures/store';
import { temporaryFolder } from '#testing/folder';
import { outboxRows } from '#testing/outbox';
import { signIn, startSignedIn } from '#testing/sign-in';
import { AURELIA, FROM_COLLEAGUE } from '#testing/sync-log';
import { markInDoubt, nameSourceDocument, paymentRow, recordIntent } from '../intents';
import { approvedWaitingToSend } from './decisions';
import { approvalFingerprint, fingerprintCovers, rowFingerprint, serverCents, serverTrim } from './fingerprint';

/**
 * Reads the row afresh at each call, which matters because tests alter the table with SQL between
 * two decisions. It throws so that callers need not deal with a missing row.
 */
function storedRow(id: number) {
  const row = paymentRow(id);
  if (!row) throw new Error('The payment is not stored.');
  return row;
}

/** The manager has asked the owner, whose decisions the stand-in plays. */
async function startAsked() {
  // Signs in with one company, connects a bank and asks the owner. No decision exists when it
  // returns, so the payment is waiting.
  const core = await startSignedIn({ companies: ['aurelia'] });
  const { id, holder } = await connectBank(core);
  // The blanks around the note are deliberate: the test of recorded approvals reads it back as
  // "For the crossing".
  const asked = await core.bridge.paymentAskOwner(id, FUEL_PAYMENT, ' For the crossing ');
  if (!asked.ok) throw new Error(asked.error);
  const row = storedRow(asked.paymentId);
  // Decisions name this id as their parent, and that is how they are matched to the payment.
  const recordId = paymentRecordIdOf(row) ?? '';
  /** `ahead` is how far the clock of the owner's device is. Phones give whole seconds. */
  async function ownerSays(decision: string, ahead = 0): Promise<void> {
    // Stamps are cut to whole seconds. A second before and another after each decision keep two in
    // a row from getting the same stamp.
    await core.clock.advance(SECOND_MS);
    // The fingerprint is taken from the row as it stands now. After a test has changed the amount,
    // a new approval therefore covers the new amount, and an older one does not.
    const body = { decision, fingerprint: rowFingerprint(storedRow(row.id)) };
    const client_created_at = isoSecond(core.clock.now() + ahead);
    const sent = { record_id: randomUUID(), kind: 'approval', parent_id: recordId, client_created_at, body };
    // The record goes straight to the network, past the device, which knows nothing of it until
    // its next reading.
    core.sandbox.network.records.put(AURELIA, sent);
    await core.clock.advance(SECOND_MS);
  }
  // The key of the stored row makes this a send of the asked payment and not of a new one, even
  // when the draft differs.
  const send = (draft = FUEL_PAYMENT) => pay(core, core, id, draft, row.idempotency_key);
  return { core, id, holder, row, recordId, ownerSays, send };
}

test('amounts and texts are normalised as the service does it', () => {
  // Halves are rounded away from zero, as written in decimals: 0.285 times 100 is slightly under
  // 28.5 in floating point and must still give 29. A missing amount counts as 0.
  expect([0.285, 1.005, 0.005, -1.005, -0.001, null].map(serverCents)).toEqual([29, 101, 1, -101, 0, 0]);
  // The form feed stays, although JavaScript's own trim would remove it. A difference of one
  // character would give another hash than the service's.
  expect([' \0a b\v\n', 'a\f', ' \t'].map(serverTrim)).toEqual(['a b', 'a\f', '']);
  // The hashed text has fixed places: cents, currency, IBAN without blanks, account. What is not
  // given leaves its place empty, so the closing bar has to stay.
  expect(approvalFingerprint({ amount: 12.5, currency: ' eur ', iban: 'de89 37', fromAccount: '1 ' })).toBe(
    sha256Hex('tolvik-payment-fp1|1250|EUR|DE8937|1|'),
  );
});

// The first version hashes an IBAN but says nothing of other ways to route a payment, so it must
// not vouch for a row that goes elsewhere.
test('a first-version fingerprint covers only a payment routed by its IBAN', async () => {
  const { row } = await startAsked();
  const first = approvalFingerprint({ ...FUEL_PAYMENT, iban: FUEL_PAYMENT.beneficiaryIban });
  // Upper and lower case of the hash make no difference.
  expect(fingerprintCovers(first.toUpperCase(), row)).toBe(true);
  // The same hash fails once the row is an internal transfer or names a card, though amount and
  // IBAN are unchanged.
  expect(fingerprintCovers(first, { ...row, payment_type: 'internal' })).toBe(false);
  expect(fingerprintCovers(first, { ...row, to_card_id: '4' })).toBe(false);
});

test('the owner sees what waits after days away or with an expired sign-in, and decides once the access is confirmed', async () => {
  const { mcId, clock, bridge } = await startSignedIn({ as: 'owner', companies: ['aurelia'] });
  const request = JSON.stringify({ by_person_uid: DEMO_PEOPLE.manager.uid });
  // The request is what makes this payment wait for the owner. It names the manager, since whoever
  // prepared a payment cannot approve it.
  const { id } = recordIntent(mcId, FUEL_PAYMENT, randomUUID(), request);
  const recordId = paymentRecordIdOf(storedRow(id)) ?? '';
  // What others are sending is not theirs to do.
  recordIntent(mcId, { ...FUEL_PAYMENT, amount: 9 }, randomUUID());
  // Only the payment with a request is counted: one, of 1250.50, without the 9 euros of the other.
  expect(await bridge.overviewNeeds(mcId)).toMatchObject({ paymentsWaiting: 1, paymentsAmount: { EUR: 1250.5 } });
  updateSession({ state: 'expired' });
  // An expired sign-in does not hide the payment or the choice; only the decision itself is
  // refused.
  expect(await bridge.approvalsList(mcId)).toMatchObject([{ canDecide: true }]);
  const signInFirst = 'Sign in to Tolvik to decide.';
  expect(await bridge.approvalDecide(mcId, recordId, 'approved')).toEqual({ ok: false, error: signInFirst });

  updateSession({ state: 'active' });
  // The session is active again, yet access that was last confirmed four days ago is too old to
  // decide on. Refreshing the companies confirms it.
  await clock.jump(4 * DAY_MS);
  expect(await bridge.approvalsList(mcId)).toMatchObject([{ canDecide: true }]);
  const error = expect.stringContaining('hasn’t confirmed your access');
  expect(await bridge.approvalDecide(mcId, recordId, 'approved')).toEqual({ ok: false, error });
  await bridge.companiesRefresh();
  expect(await bridge.approvalDecide(mcId, recordId, 'approved')).toEqual({ ok: true });
});

test('whoever has lost their role reads so, and is not sent to sign in', async () => {
  const { core, id, recordId } = await startAsked();
  const { directory } = core.sandbox.network;
  // The device goes by the role it last fetched, so each change in the directory needs a refresh
  // before it shows.
  directory.addMember(DEMO_PEOPLE.manager, AURELIA, 'accountant');
  await core.bridge.companiesRefresh();
  expect(await core.bridge.paymentProblem(id, FUEL_PAYMENT)).toContain('doesn’t allow you to make payments');
  directory.removeMember(DEMO_PEOPLE.manager, AURELIA);
  await core.bridge.companiesRefresh();
  const error = expect.stringContaining('Your access to Aurelia Yachting Ltd was removed');
  expect(await core.bridge.approvalDecide(id, recordId, 'approved')).toEqual({ ok: false, error });
});

test('an approval counts however many came before it, and a reading that breaks off takes none back', async () => {
  const { core, id, ownerSays } = await startAsked();
  const { records } = core.sandbox.network;
  // With one record to a page, the 25 approvals of another payment fill the pages before the
  // owner's, which is reached only by reading to the end.
  records.pageSize = 1;
  for (let count = 0; count < 25; count++) {
    const body = { decision: 'approved' };
    records.put(AURELIA, { record_id: randomUUID(), kind: 'approval', parent_id: 'earlier', body });
  }
  await ownerSays('approved');
  expect(await core.bridge.approvalsList(id)).toMatchObject([{ state: 'approved' }]);
  // Page nine comes back empty but promises more, so the reading is incomplete. Taking it as the
  // full list would lose the approval that was already known.
  core.sandbox.failNext(/records.*page=9/, { status: 200, body: { data: { records: [], meta: { has_more: true } } } });
  expect(await core.bridge.approvalsList(id)).toMatchObject([{ state: 'approved' }]);
});

test('an asked payment goes out only after an approval of the very version that is sent', async () => {
  const { core, id, holder, row, recordId, ownerSays, send } = await startAsked();
  // Gives the status when the send did not fail, so a payment that slipped through shows up as a
  // wrong text in the comparison.
  const refusal = async (draft = FUEL_PAYMENT) => {
    const outcome = await send(draft);
    return outcome.status === 'failed' ? outcome.error : outcome.status;
  };
  expect(outboxRows('pay').map(({ state }) => state.app_status)).toEqual(['awaiting_owner']);
  expect(await refusal()).toBe('This payment is waiting for the owner.');
  expect(await core.bridge.approvalDecide(id, recordId, 'approved')).toEqual({
    ok: false,
    error: 'You prepared this payment — someone else approves it.',
  });

  await ownerSays('question');
  expect(await refusal()).toContain('answer it first');
  core.sandbox.setOffline(true);
  expect(await core.bridge.approvalDecide(id, recordId, 'answer', 'Diesel')).toEqual({
    ok: false,
    error: 'Tolvik Online could not be reached — try again in a moment.',
  });
  core.sandbox.setOffline(false);
  // A reply of 200 can still refuse the single record, so the device has to look at the result
  // inside and not only at the status.
  const results = [{ status: 'refused', reason: 'Someone has decided.' }];
  core.sandbox.failNext('POST /records', { status: 200, body: { data: { results } } });
  core.sandbox.failNext('POST /records', { status: 403, body: { message: 'Not yours.' } });
  // The two prepared failures are used up in order, one for each try. The third answer goes
  // through.
  for (const error of ['Someone has decided.', 'Tolvik Online did not take the decision (403) Not yours.'])
    expect(await core.bridge.approvalDecide(id, recordId, 'answer', 'Diesel')).toEqual({ ok: false, error });
  expect(await core.bridge.approvalDecide(id, recordId, 'answer', 'Diesel')).toEqual({ ok: true });
  // An answer settles the question but approves nothing: the payment waits for the owner again.
  expect(await refusal()).toBe('This payment is waiting for the owner.');
  await ownerSays('declined');
  expect(await refusal()).toBe('The owner declined this payment.');
  expect(approvedWaitingToSend([id])).toEqual([]);

  await ownerSays('approved');
  // One cent more than the 1250.50 that was approved is already another payment.
  const dearer = { ...FUEL_PAYMENT, amount: 1250.51 };
  expect(await refusal(dearer)).toContain('not the one the owner was asked about');
  const elsewhere = { ...FUEL_PAYMENT, beneficiaryIban: 'NL91ABNA0417164300' };
  expect(await refusal(elsewhere)).toContain('not the one the owner was asked about');
  // Now the stored row agrees with the draft, and the approval's fingerprint no longer fits the
  // row. This is a second check with its own message; the one before compared the draft with the
  // row.
  sql('UPDATE outgoing_payments SET beneficiary_iban = ?').run(elsewhere.beneficiaryIban);
  expect(await refusal(elsewhere)).toContain('approved an earlier version');
  // The IBAN goes back and the amount changes instead, so that each of the two is shown to matter
  // by itself.
  sql('UPDATE outgoing_payments SET amount = ?, beneficiary_iban = ?').run(dearer.amount, dearer.beneficiaryIban);
  expect(await refusal(dearer)).toBe('The owner approved an earlier version of this payment — ask again.');
  expect(holder.state.transfers).toEqual([]);

  await ownerSays('approved');
  // The function below answers at once, without a request, so the new approval has to be read
  // first.
  await core.bridge.approvalsList(id);
  expect(approvedWaitingToSend([id])).toEqual([{ id: row.id, amount: 1250.51, currency: 'EUR' }]);
  // The draft's BIC differs from the row's, and the row wins: the payment keeps null, and the bank
  // never sees the other code.
  expect(await send({ ...dearer, beneficiaryBic: 'OTHERBIC' })).toMatchObject({
    status: 'executed',
    payment: { id: row.id, beneficiaryBic: null },
  });
  expect(JSON.stringify(holder.state.transfers[0]?.request)).not.toContain('OTHERBIC');
});

// The first word is the expected state, followed by the decisions in the order they arrive, each
// with the hours its clock is off. An approval overrules an objection only if it is later both by
// arrival and by stamp. "declined, approved -1" arrives later but is stamped earlier, and
// "approved +1, declined" is stamped later but arrived earlier; both stay declined.
test.each([
  ['declined', 'approved +1', 'declined'],
  ['question', 'approved +1', 'question'],
  // Decided offline, and sent later.
  ['declined', 'declined', 'approved -1'],
  ['declined', 'declined +1', 'approved'],
  ['approved', 'approved +1', 'declined', 'approved'],
  ['approved', 'declined -1', 'approved'],
])('where a clock is an hour off, no money leaves in doubt: %s after %s, %s', async (state, ...decisions) => {
  const { core, id, ownerSays } = await startAsked();
  for (const each of decisions) {
    // Without a number the clock is right, so the missing part counts as 0 hours.
    const [decision = '', hours] = each.split(' ');
    await ownerSays(decision, Number(hours ?? 0) * HOUR_MS);
  }
  expect(await core.bridge.approvalsList(id)).toMatchObject([{ state }]);
  expect(approvedWaitingToSend([id])).toHaveLength(state === 'approved' ? 1 : 0);
});

test('of two owners who decide in the same moment, the one who objects is heard', async () => {
  const { core, id, row, recordId } = await startAsked();
  // Neither record has a stamp of its own and the clock stands still between them. The approval is
  // put last, so a rule of "the latest wins" would wrongly let the payment go.
  for (const decision of ['declined', 'approved']) {
    const body = { decision, fingerprint: rowFingerprint(row) };
    core.sandbox.network.records.put(AURELIA, { record_id: randomUUID(), kind: 'approval', parent_id: recordId, body });
  }
  expect(await core.bridge.approvalsList(id)).toMatchObject([{ state: 'declined' }]);
});

test('an approval entered with a proof overrules nothing that the owner has said in the app, whoever sent it', async () => {
  const { core, id, row, recordId, ownerSays } = await startAsked();
  // Adds a fresh approval with a proof at each call, with a fingerprint that fits the row, so that
  // only its rank against the owner's own words decides.
  const stateAfterProof = async () => {
    const proof = { via: 'recorded', proof_sha256: 'a'.repeat(64) };
    const body = { decision: 'approved', fingerprint: rowFingerprint(row), ...proof };
    core.sandbox.network.records.put(AURELIA, { record_id: randomUUID(), kind: 'approval', parent_id: recordId, body });
    await core.clock.advance(SECOND_MS);
    return (await core.bridge.approvalsList(id))[0]?.state;
  };
  await ownerSays('question');
  expect(await stateAfterProof()).toBe('question');
  // Answering removes the question that stood in the way, and the next approval with a proof then
  // counts. A refusal by the owner cannot be answered away like that; it takes the owner's own
  // approval.
  expect(await core.bridge.approvalDecide(id, recordId, 'answer', 'Diesel')).toEqual({ ok: true });
  await core.clock.advance(SECOND_MS);
  expect(await stateAfterProof()).toBe('approved');
  await ownerSays('declined');
  expect(await stateAfterProof()).toBe('declined');
  await ownerSays('approved');
  expect(await stateAfterProof()).toBe('approved');
});

test('an answer counts for the question that it follows, whatever the clock of whoever asked said', async () => {
  const { core, id, recordId, ownerSays } = await startAsked();
  // The question is stamped an hour ahead, so the answer has an earlier stamp than what it
  // answers. By stamps alone the question would stay open for that hour.
  await ownerSays('question', HOUR_MS);
  expect(await core.bridge.approvalsList(id)).toMatchObject([{ state: 'question' }]);
  expect(await core.bridge.approvalDecide(id, recordId, 'answer', 'Diesel')).toEqual({ ok: true });
  expect(await core.bridge.approvalsList(id)).toMatchObject([{ state: 'waiting' }]);
});

test('a decision is dated by the service’s clock, since other devices go by its time', async () => {
  const { core, id, recordId } = await startAsked();
  const { network } = core.sandbox;
  // The service is an hour behind the device. A decision dated by the device's own clock would
  // miss the one-minute margin below by far.
  network.clockSkewMs = -HOUR_MS;
  // This brings the device into contact with the service before it has to date anything.
  await core.bridge.approvalsList(id);
  expect(await core.bridge.approvalDecide(id, recordId, 'answer', 'Diesel')).toEqual({ ok: true });
  const [sent] = network.records.of(AURELIA).values();
  expect(Math.abs(Date.parse(sent?.client_created_at ?? '') - network.now())).toBeLessThan(MINUTE_MS);
});

test.each([
  ['cancelled', "status = 'cancelled'"],
  ['changed', 'amount = 99'],
])('an approved payment that is %s while the decisions are read stays unpaid', async (_what, change) => {
  const { core, holder, ownerSays, send } = await startAsked();
  await ownerSays('approved');
  // Holding the request stops the send between its start and the arrival of the decisions. The row
  // changes in that gap, so the send has to look at it again afterwards.
  const held = core.sandbox.hold('GET /records');
  const sending = send();
  await held.arrived;
  sql(`UPDATE outgoing_payments SET ${change}`).run();
  held.release();
  expect((await sending).status).toBe('failed');
  expect(holder.state.transfers).toEqual([]);
});

test('what the owner declines after a send that never left stays unpaid', async () => {
  const { core, id, holder, ownerSays, send } = await startAsked();
  await ownerSays('approved');
  // A 503 noted against the bank keeps the payment from leaving at all. It ends as not sent, which
  // is neither paid nor in doubt, so the owner can still stop it.
  bankBudget().settle(budgetHost(id), id, 503);
  expect(await send()).toMatchObject({ status: 'invalid', problems: [expect.stringContaining('not sent')] });
  await ownerSays('declined');
  // A minute later the bank can be asked again, as the executed payment at the end shows.
  await core.clock.advance(MINUTE_MS);
  expect(await send()).toMatchObject({ status: 'failed', error: 'The owner declined this payment.' });
  expect(holder.state.transfers).toEqual([]);
  await ownerSays('approved');
  expect(await send()).toMatchObject({ status: 'executed' });
});

test('an invoice whose payment is in doubt is not paid anew by way of the owner', async () => {
  const { core, id, holder, row, ownerSays, send } = await startAsked();
  const draft = { ...FUEL_PAYMENT, sourceInvoiceId: addDocument(id) };
  // Two payments now name the same invoice: the asked one, and another under its own key whose
  // outcome is unknown. Paying either could pay the invoice twice.
  nameSourceDocument(row.id, draft.sourceInvoiceId);
  markInDoubt(recordIntent(id, draft, 'in doubt').id, 'No answer.');
  const underWay = expect.stringContaining('already under way');
  await ownerSays('approved');
  // The owner's approval does not lift the doubt, and asking anew for the same invoice is refused
  // for the same reason.
  expect(await send()).toEqual({ status: 'invalid', problems: [underWay] });
  expect(await core.bridge.paymentAskOwner(id, draft)).toEqual({ ok: false, error: underWay });
  expect(holder.state.transfers).toEqual([]);
});

test('a failed read keeps the decisions last read, and an empty one clears them', async () => {
  const { core, id, ownerSays } = await startAsked();
  const state = async () => (await core.bridge.approvalsList(id))[0]?.state;
  await ownerSays('approved');
  expect(await state()).toBe('approved');
  // A failed request says nothing about the decisions, so the old ones stay. The 404 below counts
  // as an answer, namely that there are none, and the approval falls away.
  core.sandbox.failNext('GET /records');
  expect(await state()).toBe('approved');
  core.sandbox.failNext('GET /records', { status: 404 });
  expect(await state()).toBe('waiting');
});

test('an approval given elsewhere counts once its proof is in the vault', async () => {
  const { core, id, row, ownerSays } = await startAsked();
  // The file does not exist yet, which gives the first of two refusals. Once it exists but is
  // empty, the limit on size refuses it.
  const path = join(temporaryFolder(), 'yes.eml');
  const record = () => core.bridge.paymentRecordApproval(row.id, path, 'By mail');
  expect(await record()).toEqual({ ok: false, error: 'The proof file could not be read.' });
  writeFileSync(path, '');
  expect(await record()).toEqual({ ok: false, error: 'The proof must be a file under 20 MB.' });

  writeFileSync(path, 'Go ahead.');
  expect(await record()).toEqual({ ok: true });
  // The proof is stored under the hash of its content, and is uploaded once.
  expect(core.sandbox.requests(`PUT /vault/blobs/${sha256Hex('Go ahead.')}`)).toHaveLength(1);
  expect(await core.bridge.approvalsList(id)).toMatchObject([
    { state: 'approved', askNote: 'For the crossing', decisions: [{ via: 'recorded', hasProof: true }] },
  ]);

  await ownerSays('declined');
  // A proof does not help against a refusal that came after it.
  expect(await record()).toEqual({ ok: false, error: 'The owner declined this payment.' });
});

test.each([
  ['declines it', 'declined this payment'],
  ['is asked about another sum', 'was changed'],
])('no approval is recorded if the owner %s while its proof is on the way', async (what, error) => {
  const { core, id, row, ownerSays } = await startAsked();
  const path = join(temporaryFolder(), 'yes.eml');
  writeFileSync(path, 'Go ahead.');
  // The upload is held after the first checks have passed, and the owner declines or the amount
  // changes meanwhile. The approval may only be written if the payment is still the same and open
  // once the proof has arrived.
  const held = core.sandbox.hold('PUT /vault/blobs');
  const recording = core.bridge.paymentRecordApproval(row.id, path, null);
  await held.arrived;
  if (what === 'declines it') await ownerSays('declined');
  else sql('UPDATE outgoing_payments SET amount = 99').run();
  held.release();
  expect(await recording).toEqual({ ok: false, error: expect.stringContaining(error) });
  expect(await core.bridge.approvalsList(id)).not.toMatchObject([{ state: 'approved' }]);
});

test('the owner approves on one device what the operator then sends from another', async () => {
  const owner = await startSignedIn({ as: 'owner', companies: ['aurelia'] });
  const { holder } = await addCompanyHolder(owner);
  const operator = await startDevice(owner, { jobs: true });
  const { mcId } = await signIn(operator, owner.sandbox, 'operator');
  await signInToBank(owner, operator, mcId, holder);
  await owner.clock.run(owner.bridge.syncLogNow(null));
  // Earlier events are left out, so that only the operator's request can account for the one
  // expected below.
  const { length: before } = owner.events('recordsChanged');
  await operator.bridge.paymentAskOwner(mcId, FUEL_PAYMENT);
  // The operator's device has to send its log before the owner's can fetch it; the other way round
  // the owner would see nothing new.
  await owner.clock.run(operator.bridge.syncLogNow(null));
  await owner.clock.run(owner.bridge.syncLogNow(null));
  // An open home is told at once.
  expect(owner.events('recordsChanged').slice(before)).toContainEqual([owner.mcId, '*']);
  const [asked] = await operator.bridge.approvalsList(mcId);
  if (!asked) throw new Error('Nothing was asked.');

  // The payment's row travels in the vault, which the operator's Mac pushes a little later.
  await owner.clock.advance(2 * MINUTE_MS);
  await owner.clock.run(pullVault(owner.mcId));
  // The version comes from the operator's list and says which state of the payment the decision is
  // meant for.
  const approve = async (version?: string) =>
    owner.bridge.approvalDecide(owner.mcId, asked.paymentRecordId, 'approved', null, version);
  // One euro more makes the version stale, and taking it off makes it valid again, so the version
  // depends on content and not on when the row was written.
  sql('UPDATE outgoing_payments SET amount = amount + 1').run();
  expect(await approve(asked.version)).toMatchObject({ ok: false, code: 'changed' });
  sql('UPDATE outgoing_payments SET amount = amount - 1').run();
  expect(await approve(asked.version)).toEqual({ ok: true });
  // The same version cannot be used twice, since the decision itself has changed what was shown.
  expect(await approve(asked.version)).toMatchObject({ code: 'changed' });
  await owner.clock.run(operator.bridge.syncLogNow(null));
  // Approval does not pay anything: for the operator the payment is still one to be dealt with
  // until it is sent.
  await expect.poll(() => operator.bridge.overviewNeeds(mcId)).toMatchObject({ paymentsWaiting: 1 });

  expect((await pay(owner, operator, mcId, FUEL_PAYMENT, asked.idempotencyKey)).status).toBe('executed');
  await owner.clock.run(operator.bridge.syncLogNow(null));
  await owner.clock.run(owner.bridge.syncLogNow(null));
  expect(await owner.bridge.approvalsList(owner.mcId)).toMatchObject([
    { state: 'sent', decisions: [{ decision: 'approved', by: DEMO_PEOPLE.owner.name, current: true }] },
  ]);
});

// The request names the accountant in all three cases. Written by the captain it is shown as the
// captain's, written by the manager it keeps the accountant's name, and without an entry in the
// log nobody is named.
test.each([
  { told: 'by the captain', asker: DEMO_PEOPLE.captain.name },
  { told: 'by the manager', asker: DEMO_PEOPLE.accountant.name },
  { told: 'by nobody', asker: null },
] as const)('a request names who made it, whatever name stands in it: $told', async ({ told, asker }) => {
  const { bridge, clock, mcId, sandbox } = await startSignedIn({ as: 'owner', companies: ['aurelia'] });
  const request = { by_person_uid: DEMO_PEOPLE.accountant.uid, by_name: DEMO_PEOPLE.accountant.name, at: '2026-06-15' };
  const state = { idempotency_key: 'k', amount: 9, currency: 'EUR', app_status: 'awaiting_owner' };
  if (told !== 'by nobody') {
    // This is the person who wrote the log entry, as distinct from the name inside the request.
    const { uid: personUid } = told === 'by the captain' ? DEMO_PEOPLE.captain : DEMO_PEOPLE.manager;
    const object = payQzid(recordIdFor(AURELIA, 'payment', 'pay:k'));
    const entry = { ...FROM_COLLEAGUE, personUid, type: 'pay', object };
    sandbox.network.log.write(AURELIA, { ...entry, state: { ...state, approval_request: request } });
  }
  await clock.run(bridge.syncLogNow(null));
  // The table calls the field status where the log calls it app_status, so it is renamed on the
  // way in.
  const { app_status: status, ...row } = state;
  const approval_request_json = JSON.stringify(request);
  insertRow('outgoing_payments', { ...row, managed_client_id: mcId, status, approval_request_json });
  expect(await bridge.approvalsList(mcId)).toMatchObject([{ state: 'waiting', askedBy: asker }]);
});

test.each([{ beneficiaryName: 'Another' }, { beneficiaryBic: 'ABNANL2A' }])(
  'an approval covers only the payee that the owner was asked about: %j',
  async (other) => {
    const { holder, row, recordId, ownerSays, send } = await startAsked();
    const { idempotency_key, beneficiary_name, beneficiary_bic } = row;
    // Tells by way of the log which payee the owner was asked about, to have something to hold the
    // later change against.
    const asked = { idempotency_key, beneficiary_name, beneficiary_bic, state: 'draft', app_status: 'awaiting_owner' };
    logOf(AURELIA).receive('pay', payQzid(recordId), asked);
    await ownerSays('approved');
    // Each case replaces one field and keeps the stored value of the other.
    const { beneficiaryName = beneficiary_name, beneficiaryBic = beneficiary_bic } = other;
    // Row and draft are changed alike and so agree with each other. The send must be refused all
    // the same, because the payee differs from the one in the request.
    sql('UPDATE outgoing_payments SET beneficiary_name = ?, beneficiary_bic = ?').run(beneficiaryName, beneficiaryBic);
    const error = expect.stringContaining('not the one the owner was asked about');
    expect(await send({ ...FUEL_PAYMENT, ...other })).toMatchObject({ status: 'failed', error });
    expect(holder.state.transfers).toEqual([]);
  },
);

test.each([{ state: 'approved' }, { state: 'approved', bank_transfer_id: '7', error: 'No answer.' }])(
  'a colleague’s word that a payment is approved sends nothing: %j',
  async (claim) => {
    const { core, holder, row, recordId, ownerSays, send } = await startAsked();
    // The entry claims an approval, in the second case together with a transfer number and an
    // error, but no decision record stands behind it.
    const body = { idempotency_key: row.idempotency_key, app_status: 'pending', ...claim };
    logOf(AURELIA).receive('pay', payQzid(recordId), body);
    // The claim does change the stored status, so the send cannot rely on that status and has to
    // look for the owner's decision.
    expect(paymentRow(row.id)?.status).toBe('pending');
    expect(await send()).toEqual({ status: 'invalid', problems: ['This payment is waiting for the owner.'] });
    await ownerSays('declined');
    expect(await send()).toEqual({ status: 'invalid', problems: ['The owner declined this payment.'] });
    expect(holder.state.transfers).toEqual([]);
    // Not even an attempt may reach the bank, which an empty list of transfers alone would not
    // show.
    expect(core.sandbox.requests(/transfer/)).toEqual([]);
  },
);
