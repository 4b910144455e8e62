/*
 * Runs one question through three signed-in computers, two of the accountant and one of the
 * manager. It writes two notes on the first, syncs each computer, and compares what the note list
 * and the 'close' home say there.
 */
import { expect, test } from 'vitest';
import { startDevice } from '#testing/device';
import { signIn, startSignedIn } from '#testing/sign-in';

test('a question to the company reaches its people, and only who asked has asked, on each of their computers', async () => {
  const core = await startSignedIn({ companies: ['aurelia'], as: 'accountant' });
  const device = await startDevice(core);
  const { mcId } = await signIn(device, core.sandbox, 'manager');
  const laptop = await startDevice(core);
  await signIn(laptop, core.sandbox, 'accountant');
  const closeOf = async ({ bridge }: Pick<typeof core, 'bridge'>) => (await bridge.roleHomeFacts('close')).companies[0];
  expect(await closeOf(core)).toMatchObject({ askedAt: null });

  const asked = await core.bridge.notesAdd(core.mcId, 'company', 'Five receipts of May are missing.');
  await core.bridge.notesAdd(core.mcId, 't-1', 'Which trip was this?');
  // The computer that wrote the notes syncs first, so that the two after it have something to
  // receive.
  for (const { bridge } of [core, device, laptop]) await bridge.syncLogNow(null);
  expect(await device.bridge.notesList(mcId, 'company')).toMatchObject([{ body: asked.body, own: false }]);
  for (const own of [core, laptop]) {
    // Two notes were written but one open question is counted, and askedAt is the time of the note
    // to 'company', not of the later one to 't-1'.
    expect(await closeOf(own)).toMatchObject({ askedAt: asked.clientCreatedAt, openQuestions: 1 });
  }
  expect(await closeOf(device)).toMatchObject({ askedAt: null, openQuestions: 0 });
});
