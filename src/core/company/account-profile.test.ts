/*
 * Checks how the kind of a company is worked out from four sources: the stored record, the network
 * service, a stored suggestion and the name. Most tests go through the bridge of a signed-in core,
 * while the name patterns and the signed-out case call the functions directly. Because the profile
 * is computed afresh on each call, a test changes one source, asks again and reads the winner from
 * `entityType` and `source`.
 */
import { expect, test } from 'vitest';
import { getSingleton, saveRecord } from '#core/sharing/records/local';
import { DEMO_COMPANIES } from '#sandbox/demo/people';
import { addBank, addLocalBank } from '#testing/fixtures/store';
import { startSignedIn } from '#testing/sign-in';
import { accountProfile, inferEntityType } from './account-profile';

// The marks need a space after them, so "M/YAurora" gives nothing, and "yacht" must be a whole
// word, which "Yachting" is not. "Yacht Holding Ltd" fits both patterns and is a vessel because
// that one is tested first.
test.each([
  ['M/Y Aurora', 'vessel'],
  ['s.y. Aurora', 'vessel'],
  ['M/YAurora', null],
  ['Yacht Holding Ltd', 'vessel'],
  ['Halcyon Holdings', 'holding'],
  ['Aurelia Yachting Ltd', null],
])('the name %s suggests %s', (label, kind) => {
  expect(inferEntityType(label, null)).toBe(kind);
});

test('a kind that was set wins over the service’s, which wins over a guess', async () => {
  const { bridge, sandbox, mcId } = await startSignedIn({ companies: ['aurelia'] });
  async function withServiceKind(source: 'web' | 'inferred') {
    sandbox.network.companyKinds.set(DEMO_COMPANIES.aurelia.uid, { value: 'holding', source, by: 'Helena' });
    await bridge.companiesRefresh();
    return bridge.accountProfileGet(mcId);
  }
  // A kind that the service inferred is skipped, so this vessel comes from the company type, which
  // also counts as `network`.
  expect(await withServiceKind('inferred')).toMatchObject({ entityType: 'vessel', source: 'network', mayChange: true });
  expect(await withServiceKind('web')).toMatchObject({ entityType: 'holding', by: 'Helena' });
  const set = await bridge.accountProfileSet(mcId, { entityType: 'shore' });
  expect(set).toMatchObject({ entityType: 'shore', source: 'set', pending: true });
  expect(set).not.toHaveProperty('by');

  // A second bank record with the same company uid shares the stored profile, in both directions.
  const second = addBank('Aurelia · Wise', { tolvik_uid: DEMO_COMPANIES.aurelia.uid });
  expect(await bridge.accountProfileGet(second)).toMatchObject({ entityType: 'shore' });
  await bridge.accountProfileSet(second, { entityType: 'holding' });
  expect(await bridge.accountProfileGet(mcId)).toMatchObject({ entityType: 'holding', source: 'set' });

  const local = addLocalBank('M/Y Aurora');
  // The suggestion beats the vessel name, and without a confidence of its own it gets 0.5.
  saveRecord(local, 'account_profile', { body: { suggestion: { entityType: 'holding' } } });
  expect(accountProfile(local)).toMatchObject({
    entityType: 'holding',
    source: 'inferred',
    suggestion: { confidence: 0.5 },
  });
});

test('a new kind drops the old proof, and "personal" needs its switch', async () => {
  const { bridge, mcId } = await startSignedIn({
    prepare: ({ network }) => network.features.delete('personal_accounts'),
  });
  saveRecord(mcId, 'account_profile', { body: { entityType: 'vessel', provenBy: { title: 'Registry' } } });
  await bridge.accountProfileSet(mcId, { entityType: 'vessel' });
  expect(getSingleton(mcId, 'account_profile')?.body).toHaveProperty('provenBy');
  await bridge.accountProfileSet(mcId, { entityType: 'shore' });
  // `provenBy` becomes undefined when the kind changes, and `toEqual` treats that as absent.
  expect(getSingleton(mcId, 'account_profile')?.body).toEqual({ entityType: 'shore', role: null });
  await expect(bridge.accountProfileSet(mcId, { entityType: 'personal' })).rejects.toThrow('aren’t switched on yet');
});

test('a captain may not change the kind', async () => {
  const { bridge, mcId } = await startSignedIn({ as: 'captain' });
  await expect(bridge.accountProfileSet(mcId, { entityType: 'shore' })).rejects.toThrow('Owners and Managers');
  expect(await bridge.accountProfileGet(mcId)).toMatchObject({ entityType: 'vessel', mayChange: false });
});

test('the kind is known while nobody is signed in, as at a launch that judges the VAT', async () => {
  const { bridge, clock, mcIdOf } = await startSignedIn({ companies: ['management'] });
  const mcId = mcIdOf('management');
  await clock.run(bridge.sessionSignOut());
  expect(accountProfile(mcId)).toMatchObject({ entityType: 'shore', source: 'network' });
});
