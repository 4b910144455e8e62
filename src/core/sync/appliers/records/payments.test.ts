/*
 * Checks what a payment entry from the log does to the payment row on this Mac, which depends on
 * whether this Mac reads the bank itself. startWithPayment records an intent under the key that
 * the entries name, so that they find its row. From there a test mixes three sources: the log's
 * word, an id set by markCreated, and transactions that readTransfer puts into the ledger. The
 * last test has no such row and looks at the state kept for the log's object instead.
 */
import { expect, test } from 'vitest';
import { blankTxn } from '#core/bank/api-connector/rows';
import { upsertTransactions } from '#core/ledger/transactions';
import { onReadsBankHere } from '#core/ledger/wallets';
import { getOutgoing, markCreated, recordIntent } from '#core/payments/intents';
import { settleFromLedger } from '#core/payments/settle';
import { priorState } from '#core/sharing/objects';
import { startWithLog } from '#testing/fixtures/log';
import { FUEL_PAYMENT } from '#testing/fixtures/payments';
import { COMPANY_UID } from '#testing/fixtures/store';

const PAY = 'qz:pay:p';
/**
 * Called without an id, it makes an entry that says "sent" but names no transfer.
 */
const sent = (bank_transfer_id?: string) => ({
  idempotency_key: 'key',
  state: 'sent',
  app_status: 'executed',
  bank_transfer_id,
});

async function startWithPayment({ readsBank = true } = {}) {
  const log = await startWithLog();
  onReadsBankHere(() => readsBank);
  const { id } = recordIntent(log.mcId, FUEL_PAYMENT, 'key');
  // Settles straight after the write, so the next look at the payment already takes the new
  // transaction into account.
  function readTransfer(transferId: number, date: string) {
    upsertTransactions(log.mcId, [{ ...blankTxn(), id: transferId, date, state: 'COMPLETED' }]);
    settleFromLedger(log.mcId);
  }
  // `payment` is a function so that each call reads the row afresh.
  return { ...log, readTransfer, payment: () => getOutgoing(id) };
}

test('to the Mac that reads its bank, a payment was sent once the bank shows it', async () => {
  const { receive, readTransfer, payment } = await startWithPayment();
  receive('pay', PAY, sent('77'));
  expect(payment()).toMatchObject({ status: 'pending', error: expect.stringContaining('not shown it') });
  readTransfer(77, '2026-06-15');
  expect(payment()).toMatchObject({ status: 'executed', error: null });
});

// In one case the entry names no transfer, in the other it names 78, which the ledger dates in
// May. The June transfer 79 would fit by its date, but no entry names it, so the payment stays
// pending with an error.
test.each([undefined, '78'])('a transfer of last month, or none, pays no salary: %s', async (transferId) => {
  const { receive, readTransfer, payment } = await startWithPayment();
  readTransfer(78, '2026-05-28');
  receive('pay', PAY, sent(transferId));
  readTransfer(79, '2026-06-15');
  expect(payment()).toMatchObject({ status: 'pending', error: expect.any(String) });
});

test('the id that the bank itself gave a payment stays', async () => {
  const { receive, payment } = await startWithPayment();
  // The row has the id 5 before the entry arrives with 77, and the entry does not replace it.
  markCreated(payment()?.id ?? 0, '5');
  receive('pay', PAY, sent('77'));
  expect(payment()).toMatchObject({ status: 'pending', bankTransferId: '5' });
});

test('nobody else can say that its bank gave a payment back', async () => {
  const { receive, readTransfer, payment } = await startWithPayment();
  markCreated(payment()?.id ?? 0, '77');
  readTransfer(77, '2026-06-15');
  // The ledger already shows transfer 77 as completed, so the "failed" from the log changes
  // nothing.
  receive('pay', PAY, { ...sent('77'), state: 'failed', app_status: 'failed' });
  expect(payment()?.status).toBe('executed');
});

test('any other Mac believes the one that holds the bank', async () => {
  const { receive, payment } = await startWithPayment({ readsBank: false });
  // The same entry leaves the payment pending in the first test. Here no ledger is asked, and the
  // word of the log is enough.
  receive('pay', PAY, sent('77'));
  expect(payment()?.status).toBe('executed');
});

test('what a payment is, and that the owner was asked, stands as the log first told it', async () => {
  const { receive } = await startWithLog();
  const begun = { idempotency_key: 'key', amount: 5, beneficiary_iban: 'DE89', to_account: null, approval_request: {} };
  receive('pay', PAY, { ...begun, state: 'draft' });
  // Changes every field and leaves out the approval request. Only `state` gets through: the amount
  // stays 5, to_account stays null although '7' is given, and the request is still there.
  receive('pay', PAY, {
    idempotency_key: 'other',
    amount: 9,
    beneficiary_iban: 'NL91',
    to_account: '7',
    state: 'sent',
  });
  expect(priorState(COMPANY_UID, PAY)).toEqual({ ...begun, state: 'sent' });
});
