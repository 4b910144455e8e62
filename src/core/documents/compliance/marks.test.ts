/*
 * Sends a person's mark on one payment from device A through the vault to device B, then sends its
 * removal the same way, and checks after each pull what B makes of the payment.
 */
import { expect, test } from 'vitest';
import { addPayment } from '#testing/fixtures/documents';
import { startVaultDevices } from '#testing/vault';
import { recomputeCompliance, setComplianceOverride } from './index';
import { getTxnCompliance } from './reports';

test('a person’s mark on a payment reaches a colleague’s device, and so does its end', async () => {
  const { mcId, on, push, pull } = await startVaultDevices();
  const statusOn = (device: 'A' | 'B') => {
    on(device);
    addPayment(mcId, 't');
    recomputeCompliance(mcId);
    return getTxnCompliance(mcId, 't').status;
  };
  // B goes first so that A is the current device when the loop sets its first mark.
  expect([statusOn('B'), statusOn('A')]).toEqual(['missing', 'missing']);
  for (const [mark, status] of [
    ['exempt_own_funds', 'exempt_own_funds'],
    [null, 'missing'],
  ] as const) {
    setComplianceOverride(mcId, 't', mark);
    await push();
    on('B');
    await pull();
    recomputeCompliance(mcId);
    expect(getTxnCompliance(mcId, 't').status).toBe(status);
    await push();
    on('A');
    await pull();
  }
});
