/*
 * Checks that the answer for one payment and the home facts agree on who can decide, then follows
 * one company as a colleague gains the right and is suspended.
 */
import { expect, test } from 'vitest';
import { DEMO_COMPANIES, DEMO_PEOPLE } from '#sandbox/demo/people';
import { startSignedIn } from '#testing/sign-in';

test('a payment can be put before an owner, another manager or whoever was given the right, and else before nobody', async () => {
  const { bridge, clock, mcId, mcIdOf, sandbox } = await startSignedIn({ companies: ['aurelia', 'management'] });
  // A company with no known people counts as having a decider, so the `false` below needs them
  // read first.
  await clock.run(bridge.syncLogNow(null));
  expect(await bridge.paymentHasDecider(mcId)).toBe(true);
  const ashore = mcIdOf('management');
  expect(await bridge.paymentHasDecider(ashore)).toBe(false);
  const { companies } = await clock.run(bridge.roleHomeFacts('today', { mcIds: [mcId, ashore] }));
  expect(companies.map(({ hasNoDecider }) => hasNoDecider)).toEqual([undefined, true]);

  const { uid } = sandbox.network.directory.membership(DEMO_PEOPLE.accountant, DEMO_COMPANIES.management);
  // The switch leaves the role alone, so role defaults cannot explain the `true` that follows.
  const switches = [{ ability: 'payments.approve', allow: true }];
  expect(await bridge.peopleCall('update', uid, { switches })).toMatchObject({ ok: true });
  expect(await bridge.paymentHasDecider(ashore)).toBe(true);
  expect(await bridge.peopleCall('update', uid, { status: 'suspended' })).toMatchObject({ ok: true });
  expect(await bridge.paymentHasDecider(ashore)).toBe(false);
});
