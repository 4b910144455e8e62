/*
 * Checks when updateManagedClient lets a bank connection change its kind. Each test brings a
 * connection into some kind of use, then expects the change to another kind to be refused with the
 * same message. The ledger tables are emptied in between to show that the refusal also holds
 * without their rows.
 */
import { expect, test } from 'vitest';
import { sql } from '#core/store/db';
import { connectBank } from '#testing/fixtures/bank';
import { insertRow } from '#testing/fixtures/store';
import { addWiseConnection, startWithWise } from '#testing/fixtures/wise';
import { startSignedIn } from '#testing/sign-in';

const HOLDS_DATA = /already holds .+’s data. Add Revolut Business as a bank of its own instead/;

function clearLedger(): void {
  for (const table of ['bank_transactions', 'bank_sync_state', 'bank_wallets']) sql(`DELETE FROM ${table}`).run();
}

test('a bank becomes another only while nobody has signed in to it, read it or paid from it', async () => {
  const core = await startSignedIn({ companies: ['aurelia'] });
  const { bridge, mcId } = core;
  const become = (id: number, bank_kind: string) => bridge.updateManagedClient(id, { bank_kind });
  const inUse = async () => (await bridge.bankEntityOverview(mcId)).connections.map((bank) => bank.inUse);
  const fresh = await addWiseConnection(bridge, mcId);
  expect(await become(fresh, 'revolut')).toMatchObject({ bank_kind: 'revolut' });
  expect(await become(fresh, 'wise')).toMatchObject({ bank_kind: 'wise' });
  expect(await inUse()).toEqual([false, false]);
  const payment = { idempotency_key: 'k', amount: 1, currency: 'EUR', from_account: '1', payment_type: 'sepa' };
  // One outgoing payment is enough to tie this connection to its kind, though both changes above
  // went through.
  insertRow('outgoing_payments', { managed_client_id: fresh, ...payment });
  await expect(become(fresh, 'revolut')).rejects.toThrow(HOLDS_DATA);

  const { id } = await connectBank(core);
  // With these rows gone, the refusal below has to rest on something other than the ledger.
  clearLedger();
  await expect(become(id, 'revolut')).rejects.toThrow(HOLDS_DATA);
  expect(await inUse()).toEqual([true, true]);
  // The kind that is refused above is "revolut"; sending "tolvik" along with a new label goes
  // through on the same connection.
  expect(await bridge.updateManagedClient(id, { label: 'Float', bank_kind: 'tolvik' })).toMatchObject({
    label: 'Float',
  });
});

test('neither the keys of an API bank nor the ledger that it leaves go to another bank', async () => {
  const { core, connect } = await startWithWise();
  const { bridge } = core;
  const id = await connect();
  // After disconnecting, what was read from the bank is still here, and that alone refuses the
  // change. Further down it is the other way round: connected again, with the ledger emptied.
  await bridge.bankDisconnectConnection(id);
  await expect(bridge.updateManagedClient(id, { bank_kind: 'revolut' })).rejects.toThrow(HOLDS_DATA);
  await connect();
  clearLedger();
  // The two connections to one bank are joined by now.
  await expect(bridge.updateManagedClient(id, { bank_kind: 'revolut' })).rejects.toThrow(HOLDS_DATA);
});
