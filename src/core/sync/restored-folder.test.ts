/*
 * Two runs through a whole device: back up, change something, sync it, put the older backup back
 * and sync again. The changes must reach the log before the backup is restored, because the log is
 * then what brings them back.
 */
import { expect, test } from 'vitest';
import { startDevice } from '#testing/device';
import { FUEL_PAYMENT } from '#testing/fixtures/payments';
import { signIn, startSignedIn } from '#testing/sign-in';

test('a folder restored from a backup gets back what this Mac has shared since', async () => {
  const core = await startSignedIn({ companies: ['aurelia'], as: 'operator' });
  const device = await startDevice(core);
  const { mcId } = await signIn(device, core.sandbox, 'manager');
  const sync = () => core.clock.run(device.bridge.syncLogNow(null));
  const note = await device.bridge.notesAdd(mcId, 't-1', 'Ask the yard');
  await sync();

  await device.backUp();
  await device.restart();
  // Both changes come after the backup: an edit to a note that it holds, and a note that it lacks.
  await device.bridge.notesEdit(mcId, note.noteId, 'The yard has sent it');
  await device.bridge.notesAdd(mcId, 't-2', 'Paid twice?');
  expect(await sync()).toMatchObject({ pending: 0 });

  await device.restoreBackup();
  await device.restart();
  await sync();
  expect(await device.bridge.notesList(mcId, 't-1')).toMatchObject([{ body: 'The yard has sent it' }]);
  expect(await device.bridge.notesList(mcId, 't-2')).toMatchObject([{ body: 'Paid twice?' }]);
});

test('a payment of which only the log had heard is there again', async () => {
  const core = await startSignedIn({ companies: ['aurelia'], as: 'operator' });
  const device = await startDevice(core);
  const { mcId } = await signIn(device, core.sandbox, 'operator');
  const sync = () => core.clock.run(device.bridge.syncLogNow(null));
  await sync();
  await device.backUp();
  await device.restart();
  expect(await device.bridge.paymentAskOwner(mcId, FUEL_PAYMENT)).toMatchObject({ ok: true });
  expect(await sync()).toMatchObject({ pending: 0 });
  const [asked] = await device.bridge.paymentList(mcId);

  await device.restoreBackup();
  await device.restart();
  await sync();
  // The row's own id is left out, since a payment rebuilt from the log may get another one. With
  // no payment in the first list the test fails here.
  const { id: _id, ...payment } = asked ?? expect.unreachable();
  expect(await device.bridge.paymentList(mcId)).toMatchObject([payment]);
});
