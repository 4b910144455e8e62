import { expect, test } from 'vitest';
import { addReadInvoice, MALTESE_CHARTER } from '#testing/fixtures/vat';
import { startVaultDevices } from '#testing/vault';
import { saveVatProfile } from '../profile';
import { prepareVatRun } from '../runs';
import { freezeVatRun, listVatRuns, verifyVatRun } from '.';

test('a kept run reaches a second device through the vault, and verifies there', async () => {
  const { mcId, on, push, pull } = await startVaultDevices();
  saveVatProfile(mcId, MALTESE_CHARTER, 'Ana');
  addReadInvoice(mcId);
  const run = await freezeVatRun(mcId, await prepareVatRun(mcId, '2026-04-01', '2026-06-30'), 'Ana');
  await push();

  on('B');
  expect(listVatRuns(mcId)).toEqual([]);
  await pull();
  expect(listVatRuns(mcId)).toEqual([run]);
  expect(verifyVatRun(run.runId)).toEqual({ signed: true, valid: true });
});
