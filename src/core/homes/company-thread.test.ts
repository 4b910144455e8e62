import { expect, test } from 'vitest';
import { startDevice } from '#testing/device';
import { signIn, startSignedIn } from '#testing/sign-in';

test('a question to the company reaches its people, and only who asked has asked', async () => {
  const core = await startSignedIn({ companies: ['aurelia'], as: 'accountant' });
  const device = await startDevice(core);
  const { mcId } = await signIn(device, core.sandbox, 'manager');
  const closeOf = async ({ bridge }: Pick<typeof core, 'bridge'>) => (await bridge.roleHomeFacts('close')).companies[0];
  expect(await closeOf(core)).toMatchObject({ askedAt: null });

  const asked = await core.bridge.notesAdd(core.mcId, 'company', 'Five receipts of May are missing.');
  for (const { bridge } of [core, device]) await bridge.syncLogNow(null);
  expect(await device.bridge.notesList(mcId, 'company')).toMatchObject([{ body: asked.body, own: false }]);
  expect(await closeOf(core)).toMatchObject({ askedAt: asked.clientCreatedAt, openQuestions: 0 });
  expect(await closeOf(device)).toMatchObject({ askedAt: null });
});
