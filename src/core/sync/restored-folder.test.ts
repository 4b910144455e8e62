import { expect, test } from 'vitest';
import { startDevice } from '#testing/device';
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
  await device.bridge.notesEdit(mcId, note.noteId, 'The yard has sent it');
  await device.bridge.notesAdd(mcId, 't-2', 'Paid twice?');
  expect(await sync()).toMatchObject({ pending: 0 });

  await device.restoreBackup();
  await device.restart();
  await sync();
  expect(await device.bridge.notesList(mcId, 't-1')).toMatchObject([{ body: 'The yard has sent it' }]);
  expect(await device.bridge.notesList(mcId, 't-2')).toMatchObject([{ body: 'Paid twice?' }]);
});
