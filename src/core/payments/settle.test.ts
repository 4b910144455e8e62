import { expect, test } from 'vitest';
import { backgroundIdle } from '#core/base/background';
import { upsertTransactions } from '#core/ledger/transactions';
import { moveOrderRow } from '#core/sharing/outbox/hooks/payments';
import { sql } from '#core/store/db';
import { keepPaymentProgress } from '#core/sync/vault/apply/conflicts';
import { MINUTE_MS } from '#shared/days';
import { connectBank } from '#testing/fixtures/bank';
import { FUEL_PAYMENT, pay } from '#testing/fixtures/payments';
import { addCompanyBusiness, connectRevolut, REVOLUT_IBAN } from '#testing/fixtures/revolut';
import { startWithWise, WISE_IBAN } from '#testing/fixtures/wise';
import { type SignedInCore, startSignedIn } from '#testing/sign-in';
import { startVaultDevices } from '#testing/vault';
import { blankTxn } from '../bank/api-connector/rows';
import { settleAtBank } from './follow';
import { companyPaymentRows, getOutgoing, markCreated, recordIntent } from './intents';

const BANKS = {
  async portal() {
    const core = await startSignedIn({ companies: ['aurelia'] });
    const { id } = await connectBank(core);
    core.sandbox.dropNext('PATCH /authorize');
    return { core, id, fromAccount: FUEL_PAYMENT.fromAccount };
  },
  async Revolut() {
    const core = await startSignedIn({ companies: ['aurelia'] });
    const id = await connectRevolut(core, core.mcId, addCompanyBusiness(core).business);
    core.sandbox.dropNext('POST /pay');
    return { core, id, fromAccount: REVOLUT_IBAN };
  },
  async Wise() {
    const { core, connect } = await startWithWise();
    const id = await connect();
    core.sandbox.dropNext(({ path, headers }) => path.endsWith('/payments') && 'x-2fa-approval' in headers);
    return { core, id, fromAccount: WISE_IBAN };
  },
};

async function readHistory({ bridge, clock }: SignedInCore, id: number): Promise<void> {
  await clock.advance(MINUTE_MS);
  await clock.run(bridge.bankSyncHistory(id));
}

test.each(['portal', 'Revolut', 'Wise'] as const)(
  'a payment that %s made unseen is executed once the history is read, although it was cancelled',
  async (bank) => {
    const { core, id, fromAccount } = await BANKS[bank]();
    expect(await pay(core, core, id, { ...FUEL_PAYMENT, fromAccount })).toMatchObject({ status: 'indeterminate' });
    expect(await core.bridge.paymentCancel(id, 1)).toMatchObject([
      { status: 'cancelled', error: expect.stringContaining('the bank may have paid it') },
    ]);
    await readHistory(core, id);
    expect(getOutgoing(1)).toMatchObject({ status: 'executed', error: null, bankTransferId: expect.any(String) });
  },
);

test.each(['portal', 'Revolut', 'Wise'] as const)('%s tells of a payment that it made unseen', async (bank) => {
  const { core, id, fromAccount } = await BANKS[bank]();
  await pay(core, core, id, { ...FUEL_PAYMENT, fromAccount });
  await core.bridge.paymentCancel(id, 1);
  await core.clock.advance(MINUTE_MS);
  const [cancelled] = companyPaymentRows(id);
  expect(cancelled && (await core.clock.run(settleAtBank(cancelled)))).toBe('paid');
  expect(getOutgoing(1)).toMatchObject({ status: 'executed', bankTransferId: expect.any(String) });
});

test('a transfer that Wise refunded stays cancelled, although its debit is in the ledger', async () => {
  const { core, id, fromAccount } = await BANKS.Wise();
  await pay(core, core, id, { ...FUEL_PAYMENT, fromAccount });
  moveOrderRow({ idempotency_key: getOutgoing(1)?.idempotencyKey, state: 'cancelled', bank_state: 'funds_refunded' });
  await readHistory(core, id);
  expect(getOutgoing(1)?.status).toBe('cancelled');
});

test.each([
  ['COMPLETED', 'executed'],
  ['WAITING_FOR_AUTHORIZATION', 'cancelled'],
])('cancelling a payment whose transaction is %s leaves it %s', async (state, status) => {
  const { bridge, mcId } = await startSignedIn({ companies: ['aurelia'] });
  const { id } = recordIntent(mcId, FUEL_PAYMENT, 'key');
  markCreated(id, '77');
  upsertTransactions(mcId, [{ ...blankTxn(), id: 77, date: '2026-06-15', state }]);
  expect(await bridge.paymentCancel(mcId, id)).toMatchObject([{ status }]);
});

test.each(['A', 'B'] as const)('"sent" wins over a cancellation when %s reaches the service first', async (first) => {
  const { core, mcId, on, push, pull } = await startVaultDevices();
  await connectBank(core);
  const { id } = recordIntent(mcId, FUEL_PAYMENT, 'key');
  let current = 'A';
  async function turnTo(device: 'A' | 'B'): Promise<void> {
    await backgroundIdle();
    if (device !== current) on(device);
    current = device;
  }
  async function share(device: 'A' | 'B'): Promise<void> {
    await turnTo(device);
    await core.clock.run(core.bridge.syncLogNow(null));
    await pull();
    await push({ vaultAreasOnly: true });
  }
  await share('A');
  await pay(core, core, mcId, FUEL_PAYMENT, 'key');
  await turnTo('B');
  await pull();
  expect(await core.bridge.paymentCancel(mcId, id)).toMatchObject([{ status: 'cancelled' }]);

  for (const device of [first, 'A', 'B'] as const) await share(device);
  expect(getOutgoing(id)?.status).toBe('executed');
  await share('A');
  expect(getOutgoing(id)?.status).toBe('executed');
});

test('a row from the log or the vault loses neither the bank’s word nor its ids', async () => {
  const { mcId } = await startSignedIn({ companies: ['aurelia'] });
  const { id } = recordIntent(mcId, FUEL_PAYMENT, 'key');
  sql("UPDATE outgoing_payments SET status = 'awaiting_owner'").run();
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
  expect(
    keepPaymentProgress({ status: 'pending', bank_transfer_id: '7' }, { status: 'cancelled', bank_transfer_id: null }),
  ).toEqual({ status: 'cancelled', bank_transfer_id: '7' });
});
