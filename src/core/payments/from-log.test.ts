/*
 * Checks how a recorded payment moves when news of it comes from the shared log, and how that news
 * is weighed against the bank's own transactions. `receive` delivers a log record, `readTransfer`
 * stores a transaction and settles payments against it, and `payment` reads the result. On a Mac
 * that reads the bank, the transactions decide; elsewhere the word of whoever holds the bank does.
 * Much of the file varies the order of the two, since either may come first.
 */
import { expect, test } from 'vitest';
import { blankTxn } from '#core/bank/api-connector/rows';
import { recordLeaseState } from '#core/bank/lease/state';
import { backgroundIdle } from '#core/base/background';
import { upsertTransactions } from '#core/ledger/transactions';
import { onReadsBankHere } from '#core/ledger/wallets';
import { rememberServerDevice } from '#core/network/registry';
import { priorState } from '#core/sharing/objects';
import { catchUpWithLog, paymentRecordIdOf } from '#core/sharing/outbox/hooks/payments';
import { payQzid } from '#core/sharing/program-ids';
import type { BankTransaction } from '#shared/bank-records';
import { CONNECTION_UID, startWithLog } from '#testing/fixtures/log';
import { FUEL_PAYMENT } from '#testing/fixtures/payments';
import { COMPANY_UID } from '#testing/fixtures/store';
import { answerBatch, outboxRows } from '#testing/outbox';
import { movePayment } from './from-log';
import { getOutgoing, markCreated, markExecuted, markFailed, recordIntent } from './intents';
import { settleFromLedger } from './settle';

const PAY = 'qz:pay:p';
const CAPTAIN = 'qz:person:00000000-0000-4000-8000-000000000007';
const SERVICE = { qzid: `qz:device:${'5'.repeat(64)}`, pubkey: 'k'.repeat(43) };
/**
 * What another Mac says after it has paid. The idempotency key ties it to the payment that
 * `startWithPayment` records, and the transfer id, which may be left out, ties it to a bank
 * transaction.
 */
const sent = (bank_transfer_id?: string) => ({
  idempotency_key: 'key',
  state: 'sent',
  app_status: 'executed',
  bank_transfer_id,
});

async function startWithPayment({ readsBank = true } = {}) {
  const log = await startWithLog();
  // Decides whose word counts. With true, news of a sent payment waits for the bank's own
  // transaction; with false, it is believed at once.
  onReadsBankHere(() => readsBank);
  const { id } = recordIntent(log.mcId, FUEL_PAYMENT, 'key');
  // By default a completed transfer that fits the payment exactly. A second call with the same id
  // replaces the first transaction, which is how one that was paid becomes one that was returned.
  function readTransfer(transferId: number, date: string, fields: Partial<BankTransaction> = {}) {
    const { amount, currency, beneficiaryIban: partnerAccount = null } = FUEL_PAYMENT;
    const paid = { amount: -amount, currency, partnerAccount, direction: 'out', state: 'COMPLETED' } as const;
    // `fields` comes last so that a test can spoil a single property and leave the rest fitting.
    upsertTransactions(log.mcId, [{ ...blankTxn(), id: transferId, date, ...paid, ...fields }]);
    settleFromLedger(log.mcId);
  }
  return { ...log, readTransfer, payment: () => getOutgoing(id) };
}

test('to the Mac that reads its bank, a payment was sent once the bank shows it', async () => {
  const { receive, readTransfer, payment } = await startWithPayment();
  receive('pay', PAY, sent('77'));
  // The news is kept but not yet believed: the payment stays `pending`, with an error that says
  // what is missing. The transaction then both executes it and clears that error.
  expect(payment()).toMatchObject({ status: 'pending', error: expect.stringContaining('not shown it') });
  readTransfer(77, '2026-06-15');
  expect(payment()).toMatchObject({ status: 'executed', error: null });
});

test('a payment that its bank had given back before its news came has failed', async () => {
  const { receive, readTransfer, payment } = await startWithPayment();
  // A returned transfer shows an amount of 0 and no direction, so amount and sign can't match it
  // to the payment. The link is the transfer id 77, which only the news brings.
  readTransfer(77, '2026-06-15', { state: 'RETURNED', amount: 0, direction: 'neutral' });
  receive('pay', PAY, sent('77'));
  await backgroundIdle();
  expect(payment()).toMatchObject({ status: 'failed', bankState: 'RETURNED' });
});

test.each([
  'sent cancelled paid returned',
  'cancelled sent paid returned',
  'sent paid cancelled returned',
  'returned sent cancelled',
  'returned cancelled sent',
])('money that came back is owed on every Mac, in whatever order the news comes: %s', async (order) => {
  // Every order has to end the same way. In "returned sent cancelled", for one, the cancellation
  // comes last and still must not hide that the bank had made the payment and given it back.
  const { mcId, receive, readTransfer, payment } = await startWithPayment({ readsBank: false });
  const news: Record<string, () => unknown> = {
    sent: () => receive('pay', PAY, sent('77')),
    cancelled: () => receive('pay', PAY, { ...sent('77'), state: 'cancelled', app_status: 'cancelled' }),
    paid: () => readTransfer(77, '2026-06-15'),
    returned: () => readTransfer(77, '2026-06-15', { state: 'RETURNED', amount: 0, direction: 'neutral' }),
  };
  for (const each of order.split(' ')) news[each]?.();
  // The last word may be news rather than a transaction, and `readTransfer` is what settles
  // otherwise.
  settleFromLedger(mcId);
  expect(payment()).toMatchObject({ status: 'failed', error: expect.stringContaining('gave the money back') });
});

test('the log is told once that money came back, since a bill that was paid otherwise after that is not owed again', async () => {
  const { receive, readTransfer, payment } = await startWithPayment();
  markExecuted(payment()?.id ?? 0, '77');
  // Has the outbox answered, so that the log knows the payment as sent before another Mac reports
  // the return.
  answerBatch();
  const told = () => outboxRows('pay').map(({ object, state }) => ({ object, state: state.state }));
  // Takes the record under which this Mac told of its payment, and fails the test if there is
  // none.
  const [{ object } = expect.unreachable()] = told();
  receive('pay', object, { ...sent('77'), state: 'failed', app_status: 'failed' });
  readTransfer(77, '2026-06-15', { state: 'RETURNED', amount: 0, direction: 'neutral' });
  expect(payment()?.status).toBe('failed');
  // The payment failed here too, but the outbox holds no second message. The log already has that
  // end, and repeating it later could make a bill owed again that was paid some other way
  // meanwhile.
  expect(told()).toEqual([{ object, state: 'sent' }]);
});

test('of two ends without a payment, every Mac shows the one that the log holds', async () => {
  const { core, mcId, receive, readTransfer, payment } = await startWithPayment({ readsBank: false });
  const { id = 0 } = payment() ?? {};
  const end = (state: 'failed' | 'cancelled') => ({ ...sent('77'), state, app_status: state });
  // Cancelled here, failed in the log: the log's end wins, so that every Mac shows the same one. A
  // transaction from the bank outweighs both.
  await core.bridge.paymentCancel(mcId, id);
  receive('pay', PAY, end('failed'));
  expect(payment()?.status).toBe('failed');
  // Its bank made it all the same.
  readTransfer(77, '2026-06-15');
  expect(payment()?.status).toBe('executed');

  const other = recordIntent(mcId, FUEL_PAYMENT, 'other').id;
  markFailed(other, 'Refused');
  receive('pay', 'qz:pay:o', { ...end('cancelled'), idempotency_key: 'other' });
  expect(getOutgoing(other)?.status).toBe('cancelled');
  // Failing it again here changes nothing once the log has spoken, and leaves no error behind
  // either.
  markFailed(other, 'Refused');
  expect(getOutgoing(other)).toMatchObject({ status: 'cancelled', error: null });
});

test.each([undefined, '78'])('a transfer of last month, or none, pays no salary: %s', async (transferId) => {
  const { receive, readTransfer, payment } = await startWithPayment();
  // A salary has the same amount and payee every month, so transfer 78 of May fits in everything
  // but its date. It must not stand for June's payment, even when the news names it.
  readTransfer(78, '2026-05-28');
  receive('pay', PAY, sent(transferId));
  // This one fits in date and amount, but the news named 78 or nothing. The payment stays
  // `pending` rather than being matched by resemblance.
  readTransfer(79, '2026-06-15');
  expect(payment()).toMatchObject({ status: 'pending', error: expect.any(String) });
});

// Each case spoils one thing: the amount, the direction, the currency or the payee's account. The
// id is 77 in all of them, so the id alone is not enough.
test.each([
  { amount: -1250 },
  { amount: 1250.5, direction: 'in' },
  { currency: 'USD' },
  { partnerAccount: 'NL91ABNA0417164300' },
] as const)('no other transfer stands for the payment, whatever id it was given: %j', async (other) => {
  const { receive, readTransfer, payment } = await startWithPayment();
  receive('pay', PAY, sent('77'));
  readTransfer(77, '2026-06-15', other);
  expect(payment()).toMatchObject({ status: 'pending', error: expect.any(String) });
});

test('the id that the bank itself gave a payment stays', async () => {
  const { receive, payment } = await startWithPayment();
  // The bank gave this id to the payment here. News with another id must not replace it, or the
  // payment would follow a different transfer.
  markCreated(payment()?.id ?? 0, '5');
  receive('pay', PAY, sent('77'));
  expect(payment()).toMatchObject({ status: 'pending', bankTransferId: '5' });
});

test('nobody else can say that its bank gave a payment back', async () => {
  const { receive, readTransfer, payment } = await startWithPayment();
  markCreated(payment()?.id ?? 0, '77');
  readTransfer(77, '2026-06-15');
  // This Mac reads the bank and has seen transfer 77 completed, so a failure told by somebody else
  // has no effect.
  receive('pay', PAY, { ...sent('77'), state: 'failed', app_status: 'failed' });
  expect(payment()?.status).toBe('executed');
});

test('who loses the bank takes the word of its new holder, which came before the news', async () => {
  const { receive, payment, mcId } = await startWithPayment();
  const { id = 0 } = payment() ?? {};
  markExecuted(id, '77');
  // The log's record for this very payment, since this Mac has already told of it there.
  const object = payQzid(paymentRecordIdOf({ id, managed_client_id: mcId, idempotency_key: 'key' }) ?? '');
  receive('pay', object, { ...sent('77'), state: 'failed', app_status: 'failed' });
  expect(payment()?.status).toBe('executed');
  // Set before the lease changes, so that whatever the change sets off already finds that the bank
  // is not read here. The news received earlier is then weighed again, in the background, which is
  // why the result is polled for.
  onReadsBankHere(() => false);
  recordLeaseState(mcId, { status: 'held-elsewhere', safeguard: 'network' });
  await expect.poll(() => payment()?.status).toBe('failed');
});

test('any other Mac believes the one that holds the bank', async () => {
  const { receive, payment } = await startWithPayment({ readsBank: false });
  receive('pay', PAY, sent('77'));
  // Executed without any transaction, as this Mac has none of its own to wait for.
  expect(payment()?.status).toBe('executed');
});

/**
 * Different things that only somebody with access to the bank can know. The last one carries a
 * bank reference, as for a payment prepared for release.
 */
const CLAIMS = [
  { state: 'sent', app_status: 'executed' },
  { state: 'posted', app_status: 'posted' },
  { state: 'failed', app_status: 'failed' },
  { state: 'approved', app_status: 'awaiting_bank', bank_ref: '9', bank_state: 'CREATED' },
];

test.each(CLAIMS)('what a bank did is not taken from who could never pay: %j', async (claim) => {
  const { receive, payment, mcId } = await startWithPayment({ readsBank: false });
  rememberServerDevice(SERVICE);
  receive('rec.membership', 'qz:rec:captain', { person: CAPTAIN, role: 'captain' });
  // Taken after the membership arrived, and compared as a whole: an unbelieved claim may not leave
  // even a transfer id or an error behind.
  const before = payment();
  receive('pay', PAY, { idempotency_key: 'key', bank_transfer_id: '77', ...claim }, { actor: CAPTAIN });
  expect(payment()).toEqual(before);
  // Going through the log again must not let in a claim that was turned down when it came.
  catchUpWithLog(before?.id ?? 0, movePayment);
  expect(payment()).toEqual(before);
  // A person who has held a bank of the company may have paid, whatever their role is now.
  receive('account', 'qz:account:a', { connection_uid: CONNECTION_UID, account: { id: '1' } }, { actor: CAPTAIN });
  // The same claim by the same person. Only the account record received in between makes it count.
  receive('pay', PAY, { idempotency_key: 'key', bank_transfer_id: '77', ...claim }, { actor: CAPTAIN });
  expect(payment()).toMatchObject({ status: claim.app_status, bankTransferId: '77', managedClientId: mcId });
});

test('what a payment is, and that the owner was asked, stands as the log first told it', async () => {
  const { receive } = await startWithLog();
  const begun = { idempotency_key: 'key', amount: 5, beneficiary_iban: 'DE89', to_account: null, approval_request: {} };
  receive('pay', PAY, { ...begun, state: 'draft' });
  // Comes with another key, amount and payee, yet only `state` changes. Even `to_account` keeps
  // its null, since that had been told too and is not a gap to fill.
  receive('pay', PAY, {
    idempotency_key: 'other',
    amount: 9,
    beneficiary_iban: 'NL91',
    to_account: '7',
    state: 'sent',
  });
  expect(priorState(COMPANY_UID, PAY)).toEqual({ ...begun, state: 'sent' });
});
