/*
 * Lets each of three simulated banks make, lose, hold up or give back a payment, and checks which
 * status the stored payment takes once the ledger has been heard. Most tests follow one path: a
 * bank is connected, a draft is paid, the sandbox changes what became of it, the history is read,
 * and the payment is looked up by its id. Some put rows straight into the store instead, to try
 * single rules of settling. The later ones let two devices share by log and vault within one
 * process, so which device is current decides whose store a lookup reads.
 */
import { expect, test } from 'vitest';
import { recordLeaseState } from '#core/bank/lease/state';
import { backgroundIdle } from '#core/base/background';
import { listLinksForInvoice } from '#core/documents/links/lists';
import { upsertTransactions } from '#core/ledger/transactions';
import { getPayslip } from '#core/payroll/payslips/store';
import { moveOrderRow } from '#core/sharing/outbox/hooks/payments';
import { refusedCount } from '#core/sharing/outbox/refused';
import { sql } from '#core/store/db';
import { installBankHooks } from '#core/sync/bank-entries';
import { keepPaymentProgress } from '#core/sync/vault/apply/conflicts';
import type { RequestMatch } from '#sandbox/frame/traffic';
import type { BankTransaction } from '#shared/bank-records';
import { MINUTE_MS } from '#shared/days';
import { connectBank } from '#testing/fixtures/bank';
import { addDocument } from '#testing/fixtures/documents';
import { FUEL_PAYMENT, pay } from '#testing/fixtures/payments';
import { MATE } from '#testing/fixtures/payroll';
import { addCompanyBusiness, connectRevolut, REVOLUT_IBAN } from '#testing/fixtures/revolut';
import { addBank, column } from '#testing/fixtures/store';
import { startWithWise, WISE_IBAN } from '#testing/fixtures/wise';
import { type SignedInCore, startSignedIn } from '#testing/sign-in';
import { startVaultDevices } from '#testing/vault';
import { blankTxn } from '../bank/api-connector/rows';
import { fatesOf } from './earlier/cancelled';
import { companyPaymentRows, getOutgoing, markCreated, markExecuted, recordIntent } from './intents';
import { followRead, settleFromLedger } from './settle';

/** Each with the request on which it pays, and how a payment that it has made comes back. */
const BANKS = {
  // The portal tells of a return on the same row that made the payment, so `giveBack` changes the
  // last row and adds none. It has to be called after the payment, for without a row the change
  // goes to an empty object and is lost.
  async portal() {
    const core = await startSignedIn({ companies: ['aurelia'] });
    const { id, holder } = await connectBank(core);
    const raw = { payment_state: 'RETURNED', bank_reference: 'R-1' };
    const giveBack = () => Object.assign(holder.state.rows.at(-1) ?? {}, { raw });
    return { core, id, fromAccount: FUEL_PAYMENT.fromAccount, paysOn: 'PATCH /authorize', giveBack };
  },
  async Revolut() {
    const core = await startSignedIn({ companies: ['aurelia'] });
    const { business } = addCompanyBusiness(core);
    const id = await connectRevolut(core, core.mcId, business);
    const giveBack = () => business.endPayment('reverted');
    return { core, id, fromAccount: REVOLUT_IBAN, paysOn: 'POST /pay', giveBack };
  },
  async Wise() {
    const { core, profile, connect } = await startWithWise();
    const id = await connect();
    // The path alone would also match a request without the approval header. Only the one that
    // carries it pays, so only that one may lose its answer.
    const paysOn: RequestMatch = ({ path, headers }) => path.endsWith('/payments') && 'x-2fa-approval' in headers;
    return { core, id, fromAccount: WISE_IBAN, paysOn, giveBack: () => profile.endTransfer('funds_refunded') };
  },
};

/**
 * Moves the clock on before it reads, so that each read happens later than the payment or the read
 * before it. What `giveBack` or `endPayment` changes at the bank reaches the ledger by such a
 * read.
 */
async function readHistory({ bridge, clock }: SignedInCore, id: number): Promise<void> {
  await clock.advance(MINUTE_MS);
  await clock.run(bridge.bankSyncHistory(id));
}

test.each(['portal', 'Revolut', 'Wise'] as const)(
  'a payment that %s made unseen is executed and matched once the history is read, although it was cancelled',
  async (bank) => {
    const { core, id, fromAccount, paysOn } = await BANKS[bank]();
    const sourceInvoiceId = addDocument(id);
    const draft = { ...FUEL_PAYMENT, fromAccount, sourceInvoiceId };
    // The bank still carries the request out and only the answer is lost. Hence the outcome is
    // `indeterminate`, neither a success nor a refusal.
    core.sandbox.dropNext(paysOn);
    expect(await pay(core, core, id, draft)).toMatchObject({ status: 'indeterminate' });
    await backgroundIdle();
    expect(await core.bridge.paymentCancel(id, 1)).toMatchObject([
      { status: 'cancelled', error: expect.stringContaining('the bank may have paid it') },
    ]);
    // Until its bank has told otherwise, the invoice is to be paid.
    expect(listLinksForInvoice(sourceInvoiceId)).toEqual([]);
    await readHistory(core, id);
    // The document is linked by `background` once the payment is settled, so the links can be
    // looked up only when that work is done.
    await backgroundIdle();
    expect(getOutgoing(1)).toMatchObject({ status: 'executed', error: null, bankTransferId: expect.any(String) });
    const matched =
      'SELECT invoice_id FROM document_links JOIN bank_transactions USING (managed_client_id, transfer_id)';
    expect(column(matched)).toEqual([sourceInvoiceId]);
  },
);

// The shifts try both ends of the span in which a transaction is looked for. A start 2 days ahead
// is within the margin of 7, as the search then begins 5 days before the true day. A start 90 days
// back lies beyond the 60 days that follow a payment, but while it is pending the search has an
// open end, and once it is executed the 60 days count from `executed_at`.
test.each([
  ['portal', '+2 days'],
  ['Wise', '+2 days'],
  ['Revolut', '-90 days'],
] as const)('what %s made, and its return, is found though it was begun %s from then', async (bank, when) => {
  const { core, id, fromAccount, paysOn, giveBack } = await BANKS[bank]();
  core.sandbox.dropNext(paysOn);
  await pay(core, core, id, { ...FUEL_PAYMENT, fromAccount });
  sql('UPDATE outgoing_payments SET created_at = datetime(created_at, ?)').run(when);
  await readHistory(core, id);
  expect(getOutgoing(1)?.status).toBe('executed');
  giveBack();
  await readHistory(core, id);
  expect(getOutgoing(1)?.status).toBe('failed');
});

test.each(['portal', 'Revolut', 'Wise'] as const)('%s tells of a payment that it made unseen', async (bank) => {
  const { core, id, fromAccount, paysOn } = await BANKS[bank]();
  core.sandbox.dropNext(paysOn);
  await pay(core, core, id, { ...FUEL_PAYMENT, fromAccount });
  await core.bridge.paymentCancel(id, 1);
  await core.clock.advance(MINUTE_MS);
  // No history is asked for here. The lookup of the fates stands in its place, and must leave the
  // payment executed and with its bank's id.
  expect(await core.clock.run(fatesOf(companyPaymentRows(id)))).toMatchObject([{ state: 'paid' }]);
  expect(getOutgoing(1)).toMatchObject({ status: 'executed', bankTransferId: expect.any(String) });
});

test('a payment counts as made though another device last saw Wise wait for its money', async () => {
  const { core, id, fromAccount } = await BANKS.Wise();
  await pay(core, core, id, { ...FUEL_PAYMENT, fromAccount });
  await readHistory(core, id);
  // `isPaidAtBank` looks for the pending words with their case kept, so this one in capitals does
  // not hold the payment up, and the settled debit decides.
  sql("UPDATE outgoing_payments SET status = 'pending', bank_state = 'INCOMING_PAYMENT_WAITING'").run();
  // But not by a debit that only a colleague's vault tells of.
  for (const unconfirmed of [1, 0]) {
    // Rows marked unconfirmed are left out of the search, so with 1 there is no transaction to
    // settle by. The 1 has to come first: after the 0 the payment is executed, and would not show
    // that the mark held it back.
    sql('UPDATE bank_transactions SET unconfirmed = ?').run(unconfirmed);
    settleFromLedger(id);
    expect(getOutgoing(1)?.status).toBe(unconfirmed ? 'pending' : 'executed');
  }
});

test('a cancelled transfer that Wise had made and refunded has failed, although its debit is in the ledger', async () => {
  const { core, id, fromAccount, paysOn, giveBack } = await BANKS.Wise();
  core.sandbox.dropNext(paysOn);
  await pay(core, core, id, { ...FUEL_PAYMENT, fromAccount });
  await core.bridge.paymentCancel(id, 1);
  giveBack();
  await readHistory(core, id);
  // The text tells two ends apart. `endUnpaid` writes this one when the money has come back, and
  // "did not make the payment" when it was never sent. For a cancelled payment only the first
  // counts as news.
  expect(getOutgoing(1)).toMatchObject({ status: 'failed', error: expect.stringContaining('gave the money back') });
});

test.each(['portal', 'Revolut', 'Wise'] as const)(
  'a salary that %s gave back is owed again, and can be paid anew',
  async (bank) => {
    const { core, id, fromAccount, giveBack } = await BANKS[bank]();
    const { bridge, clock, mcId } = core;
    // Each step works on what the one before it stored: the contract is computed into a run, the
    // run gives the payslip that is issued, and the draft pays that payslip.
    await bridge.payrollContractSave(mcId, { ...MATE, monthlyAmount: 1000 });
    await bridge.payrollRunCompute(mcId, '2026-06');
    await bridge.payrollPayslipIssue(mcId, 1);
    const { draft } = await bridge.payrollPayslipPayDraft(mcId, 1);
    expect(await pay(core, core, id, { ...draft, fromAccount })).toMatchObject({ status: 'executed' });
    giveBack();
    await readHistory(core, id);
    expect(getOutgoing(1)).toMatchObject({ status: 'failed', error: expect.stringContaining('gave the money back') });
    expect(getPayslip(mcId, 1)?.status).toBe('issued');

    const anew = await clock.run(bridge.payrollPayslipPayDraft(mcId, 1));
    expect(await pay(core, core, id, { ...anew.draft, fromAccount })).toMatchObject({ status: 'executed' });
    await readHistory(core, id);
    // Payment 1 is still the returned one, as the second attempt has a row of its own. Reading the
    // old return again must neither revive payment 1 nor take the payslip back from the payment
    // that now settles it.
    expect([getOutgoing(1)?.status, getPayslip(mcId, 1)?.status]).toEqual(['failed', 'paid']);
  },
);

test.each(['completed', 'reverted'] as const)('what Revolut still makes is paid only once it is %s', async (end) => {
  const core = await startSignedIn({ companies: ['aurelia'] });
  const { business } = addCompanyBusiness(core);
  const id = await connectRevolut(core, core.mcId, business);
  business.state.takesTime = true;
  const outcome = await pay(core, core, id, { ...FUEL_PAYMENT, fromAccount: REVOLUT_IBAN });
  expect(outcome).toMatchObject({ status: 'on_its_way', where: 'Revolut Business' });
  // A read in between must settle nothing: the state is not final yet, so the payment may become
  // neither executed nor failed, and gets no error.
  await readHistory(core, id);
  expect(getOutgoing(1)).toMatchObject({ status: 'pending', error: null });
  business.endPayment(end);
  await readHistory(core, id);
  expect(getOutgoing(1)?.status).toBe(end === 'completed' ? 'executed' : 'failed');
});

test.each([
  ['executed', false],
  ['on_its_way', true],
] as const)('Revolut is read for its new balance once a payment is %s', async (status, takesTime) => {
  const core = await startSignedIn({ companies: ['aurelia'] });
  const { business } = addCompanyBusiness(core);
  const id = await connectRevolut(core, core.mcId, business);
  business.state.takesTime = takesTime;
  expect(await pay(core, core, id, { ...FUEL_PAYMENT, fromAccount: REVOLUT_IBAN })).toMatchObject({ status });
  // Moving the clock is all that happens between the payment and the look at the balance, so the
  // new balance must come from a read that the payment itself brought about.
  await core.clock.advance(MINUTE_MS);
  expect(await core.bridge.statementsAccounts(id)).toMatchObject([{ balance: business.state.pockets[0]?.balance }]);
});

test('what Wise still makes is paid only once it has arrived, although its debit is in the ledger', async () => {
  const { core, profile, connect } = await startWithWise();
  const id = await connect();
  profile.state.takesTime = true;
  const outcome = await pay(core, core, id, { ...FUEL_PAYMENT, fromAccount: WISE_IBAN });
  expect(outcome).toMatchObject({ status: 'on_its_way', where: 'Wise' });
  await readHistory(core, id);
  // The debit alone would count as paid. What holds the payment at pending is Wise's own word of
  // the transfer, which `isPaidAtBank` asks before the state of the ledger.
  expect(getOutgoing(1)?.status).toBe('pending');
  profile.endTransfer('outgoing_payment_sent');
  await readHistory(core, id);
  expect(getOutgoing(1)?.status).toBe('executed');
});

test.each([
  ['COMPLETED', 'executed'],
  ['WAITING_FOR_AUTHORIZATION', 'cancelled'],
])('cancelling a payment whose transaction is %s leaves it %s', async (state, status) => {
  const { bridge, mcId } = await startSignedIn({ companies: ['aurelia'] });
  const { id } = recordIntent(mcId, FUEL_PAYMENT, 'key');
  // Gives the payment the id of the row stored below. The row has the number 77 and the payment
  // the text '77', and this id is all that ties them.
  markCreated(id, '77');
  const { amount, currency } = FUEL_PAYMENT;
  upsertTransactions(mcId, [{ ...blankTxn(), id: 77, date: '2026-06-15', amount: -amount, currency, state }]);
  expect(await bridge.paymentCancel(mcId, id)).toMatchObject([{ status }]);
});

test('a payment has failed only if its money is back', async () => {
  await startSignedIn({ companies: ['aurelia'] });
  // A Wise bank takes the way of the API banks, where a row belongs to a payment by its
  // `bankReference`. For a portal the row's own `id` would count.
  const mcId = addBank('Aurelia Wise', { bank_kind: 'wise' });
  const { amount } = FUEL_PAYMENT;
  const made = { amount: -amount, direction: 'out' } as const;
  const back = { amount, direction: 'in' } as const;
  // Each case holds its name, the status expected and the rows at the bank. A return short by 45
  // still counts as the whole less a fee, one short by 500 does not. In "sent anew" two debits
  // face one return, and a payment is back only if every debit is.
  const cases: [string, string, Partial<BankTransaction>[]][] = [
    ['less a fee', 'failed', [made, { ...back, amount: amount - 45 }]],
    ['in part', 'executed', [made, { ...back, amount: amount - 500 }]],
    ['a fee alone', 'executed', [made, { ...back, amount: 15 }]],
    ['sent anew', 'executed', [made, back, made]],
    ['not back yet', 'executed', [made, { ...back, state: 'PENDING' }]],
    ['in another currency', 'executed', [made, { ...back, currency: 'USD' }]],
    ['to a pocket of its own', 'executed', [made, back].map((row) => ({ ...row, sameProfile: true }))],
    ['another payment’s', 'executed', [{ ...made, amount: -amount - 7 }, back]],
  ];
  const seen = cases.map(([name, , rows]) => {
    const { id } = recordIntent(mcId, FUEL_PAYMENT, name);
    markExecuted(id, name);
    const row = { ...blankTxn(), bankReference: name, date: '2026-06-15', currency: 'EUR', state: 'COMPLETED' };
    // The case's own fields are spread last, so its state or currency wins over the common ones.
    // The index keeps the ids apart, since rows of one reference are merged by `id` and equal ids
    // would leave only one.
    const listed = rows.map((each, index) => ({ ...row, id: `${name} ${index}`, ...each }));
    // Storing comes before `followRead`: when the second read holds just the incoming row, the
    // debit it belongs to is fetched from the ledger.
    upsertTransactions(mcId, listed);
    // A later read may hold only what came back.
    for (const read of [listed, listed.slice(1, 2)]) followRead(mcId, read);
    settleFromLedger(mcId);
    return [name, getOutgoing(id)?.status];
  });
  expect(seen).toEqual(cases.map(([name, status]) => [name, status]));
});

const RETURNED = { raw: { payment_state: 'RETURNED' } };

/** Two devices that take turns, and share by the log and the vault. The first reads the bank. */
async function startTwoDevices() {
  const devices = await startVaultDevices();
  const { core, mcId, on, push, pull } = devices;
  const { holder } = await connectBank(core);
  let current = 'A';
  // Background work is awaited before the switch, as it would otherwise go on in the other
  // device's store. The lease is set on every call, even without a switch, so that only A counts
  // as holding the bank.
  async function turnTo(device: 'A' | 'B'): Promise<void> {
    await backgroundIdle();
    if (device !== current) on(device);
    current = device;
    // They share this process, and with it the memory of who holds the bank.
    recordLeaseState(mcId, { status: device === 'A' ? 'held' : 'held-elsewhere', safeguard: 'network' });
  }
  // The vault is pulled before it is pushed, so what a device puts out already takes account of
  // what the other one shared.
  async function share(device: 'A' | 'B'): Promise<void> {
    await turnTo(device);
    await core.clock.run(core.bridge.syncLogNow(null));
    await pull();
    await push({ vaultAreasOnly: true });
  }
  return { ...devices, holder, turnTo, share };
}

test.each(['A', 'B'] as const)('"sent" wins over a cancellation when %s reaches the service first', async (first) => {
  const { core, mcId, holder, pull, turnTo, share } = await startTwoDevices();
  installBankHooks();
  const { id } = recordIntent(mcId, FUEL_PAYMENT, 'key');
  await share('A');
  await pay(core, core, mcId, FUEL_PAYMENT, 'key');
  // The rows of a bank join the log once its accounts have been read.
  await core.clock.run(core.bridge.bankAccounts(mcId));
  await readHistory(core, mcId);
  // A has shared nothing since it paid, so B knows the payment only as an intent and can still
  // cancel it.
  await turnTo('B');
  await pull();
  expect(await core.bridge.paymentCancel(mcId, id)).toMatchObject([{ status: 'cancelled' }]);

  // With A first the order is A, A, B, and with B first it is B, A, B. Either way it ends on B, so
  // the next lookup reads B's store, and A's is checked after one more share.
  for (const device of [first, 'A', 'B'] as const) await share(device);
  await backgroundIdle();
  expect(getOutgoing(id)?.status).toBe('executed');
  await share('A');
  expect(getOutgoing(id)?.status).toBe('executed');

  // The log takes no step after the cancellation, and is sent none.
  const refused = refusedCount();
  Object.assign(holder.state.rows.at(-1) ?? {}, RETURNED);
  await readHistory(core, mcId);
  for (const device of ['A', 'B'] as const) {
    await share(device);
    await backgroundIdle();
    expect(getOutgoing(id)).toMatchObject({ status: 'failed', error: expect.stringContaining('gave the money back') });
  }
  // The count was taken while A was current, so it is compared there too.
  await turnTo('A');
  expect(refusedCount()).toBe(refused);

  // The payee has the money after all.
  Object.assign(holder.state.rows.at(-1) ?? {}, { raw: {} });
  await readHistory(core, mcId);
  for (const device of ['A', 'B'] as const) {
    await share(device);
    await backgroundIdle();
    expect(getOutgoing(id)?.status).toBe('executed');
  }
});

test('a salary that the bank gave back is owed again on every device', async () => {
  const { core, mcId, holder, share, turnTo } = await startTwoDevices();
  const { bridge } = core;
  await bridge.payrollContractSave(mcId, { ...MATE, monthlyAmount: 1000 });
  await bridge.payrollRunCompute(mcId, '2026-06');
  await bridge.payrollPayslipIssue(mcId, 1);
  const { draft } = await bridge.payrollPayslipPayDraft(mcId, 1);
  await pay(core, core, mcId, { ...draft, fromAccount: FUEL_PAYMENT.fromAccount });
  const standing = () => [getOutgoing(1)?.status, getPayslip(mcId, 1)?.status];
  for (const device of ['A', 'B'] as const) await share(device);
  expect(standing()).toEqual(['executed', 'paid']);

  await turnTo('A');
  Object.assign(holder.state.rows.at(-1) ?? {}, RETURNED);
  await readHistory(core, mcId);
  // B goes first with its old view, in which the payslip is paid, to show that this does not undo
  // on A what the bank told. B itself is checked only after the loop, when it has heard from A.
  for (const device of ['B', 'A', 'B', 'A'] as const) {
    await share(device);
    if (device === 'A') expect(standing()).toEqual(['failed', 'issued']);
  }
  await turnTo('B');
  expect(standing()).toEqual(['failed', 'issued']);
});

test('a row from the log or the vault loses neither the bank’s word nor its ids', async () => {
  const { mcId } = await startSignedIn({ companies: ['aurelia'] });
  const { id } = recordIntent(mcId, FUEL_PAYMENT, 'key');
  sql("UPDATE outgoing_payments SET status = 'awaiting_owner'").run();
  // The four moves act on one row in turn, so their order matters: the last cancellation meets a
  // payment already executed, and must change nothing.
  const seen = ['pending', 'cancelled', 'executed', 'cancelled'].map((app_status) => {
    moveOrderRow({ idempotency_key: 'key', app_status });
    return [getOutgoing(id)?.status, getOutgoing(id)?.error !== null];
  });
  expect(seen).toEqual([
    ['pending', true],
    ['cancelled', true],
    ['executed', false],
    ['executed', false],
  ]);
  // The later status is taken over, but the null beside it does not wipe out the bank's id '7'.
  expect(
    keepPaymentProgress({ status: 'pending', bank_transfer_id: '7' }, { status: 'cancelled', bank_transfer_id: null }),
  ).toEqual({ status: 'cancelled', bank_transfer_id: '7' });
});
