import { expect, test } from 'vitest';
import { startDevice } from '#testing/device';
import { signIn, startSignedIn } from '#testing/sign-in';

test('a dashboard’s layout follows the person who made it, and nobody else', async () => {
  const core = await startSignedIn({ companies: ['aurelia'], as: 'manager' });
  const layout = { widgets: [{ id: 'tax', size: 's' }], forType: 'vessel', known: ['tax'] };
  await core.bridge.recordsSave(core.mcId, 'dashboard_layout', { body: layout });
  await core.bridge.syncLogNow(null);

  for (const [as, bodies] of [
    ['manager', [layout]],
    ['owner', []],
  ] as const) {
    const device = await startDevice(core);
    const { mcId } = await signIn(device, core.sandbox, as);
    await device.bridge.syncLogNow(null);
    const stored = await device.bridge.recordsList(mcId, 'dashboard_layout');
    expect(stored.map(({ body }) => body)).toEqual(bodies);
  }
});
