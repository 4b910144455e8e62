/*
 * Checks that a frozen VAT run reaches other devices unchanged and is not frozen twice for the
 * same content. The tests start from one run that the first device has kept, logged and pushed,
 * then switch devices with `on` or `onNew` and pull, read the log or push in a set order. That
 * order is the point: the vault carries the run, while the log tells a device which version to
 * take.
 */
import { expect, test } from 'vitest';
import { memory } from '#core/sharing/memory';
import { sql } from '#core/store/db';
import { resetCompanyLog } from '#core/sync/launch/absent';
import { succeeded } from '#testing/fixtures/provisioning';
import { addReadInvoice, MALTESE_CHARTER } from '#testing/fixtures/vat';
import { startVaultDevices } from '#testing/vault';
import { saveVatProfile } from '../profile';
import { prepareVatRun } from '../runs';
import { freezeVatRun, listVatRuns, verifyVatRun } from '.';

async function startWithRun() {
  const devices = await startVaultDevices();
  const { core, mcId, uid, on, push } = devices;
  const readLog = () => core.clock.run(core.bridge.syncLogNow(null));
  saveVatProfile(mcId, MALTESE_CHARTER, 'Ana');
  addReadInvoice(mcId);
  const run = await freezeVatRun(mcId, await prepareVatRun(mcId, '2026-04-01', '2026-06-30'), 'Ana');
  // Freezing queues a log entry with the run's digest. It has to be out before another device
  // reads the log, since a pull alone does not make the run appear there.
  await readLog();
  await push();
  memory().started = true;

  /** As a device that has heard nothing yet. */
  function onNew(device: 'B' | 'C'): void {
    on(device);
    resetCompanyLog(uid);
  }
  return { ...devices, run, readLog, onNew };
}

test('a kept run reaches a second device through the vault, and verifies there', async () => {
  const { mcId, run, onNew, pull, readLog } = await startWithRun();
  onNew('B');
  await pull();
  expect(listVatRuns(mcId)).toEqual([]);
  await readLog();
  expect(listVatRuns(mcId)).toEqual([run]);
  expect(verifyVatRun(run.runId)).toEqual({ signed: true, valid: true });
});

test('a new device takes a run only as it was when it was kept, whoever has signed another in its place', async () => {
  const { mcId, run, on, onNew, push, pull, readLog } = await startWithRun();
  onNew('C');
  await pull();
  await readLog();
  // The signed message leaves out `createdBy`, so the signature still fits after this change. Only
  // the logged digest, taken over the whole summary and items, tells the two versions apart.
  sql("UPDATE vat_runs SET summary = json_set(summary, '$.createdBy', 'Another')").run();
  await push();

  onNew('B');
  await pull();
  await readLog();
  expect(listVatRuns(mcId)).toEqual([]);

  on('A');
  await pull();
  await push();
  // `on`, unlike `onNew`, leaves the log that B has already read in place, so a pull is enough
  // here.
  on('B');
  await pull();
  expect(listVatRuns(mcId)).toEqual([run]);
});

test('a run that a colleague has kept is not kept once more, until it would say something else', async () => {
  const { core, mcId, run, readLog, onNew, pull } = await startWithRun();
  onNew('B');
  // Its documents have other ids than on the device that kept the run.
  sql('DELETE FROM parsed_invoices WHERE id = ?').run(addReadInvoice(mcId));
  await pull();
  await readLog();

  const prepare = async () => succeeded(await core.clock.run(core.bridge.vatRunPrepare(mcId, run.from, run.to)));
  const { preview, kept } = await prepare();
  expect(kept).toEqual(run);
  // The hashes differ although the run was found, so equal hashes cannot be what matches a preview
  // to a kept run.
  expect(preview.summary.inputsHash).not.toBe(run.inputsHash);
  const keep = () => core.clock.run(core.bridge.vatRunFreeze(mcId, preview.summary.inputsHash));
  expect(await keep()).toEqual({ ok: true, run });

  addReadInvoice(mcId, { invoiceNumber: 'F-2' });
  expect(await prepare()).toMatchObject({ kept: null });
});
