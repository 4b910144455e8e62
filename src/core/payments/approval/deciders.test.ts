import { expect, test } from 'vitest';
import { startSignedIn } from '#testing/sign-in';

test('a payment can be put before an owner or another manager, and without either before nobody', async () => {
  const { bridge, clock, mcId, mcIdOf } = await startSignedIn({ companies: ['aurelia', 'management'] });
  await clock.run(bridge.syncLogNow(null));
  expect(await bridge.paymentHasDecider(mcId)).toBe(true);
  expect(await bridge.paymentHasDecider(mcIdOf('management'))).toBe(false);
});
