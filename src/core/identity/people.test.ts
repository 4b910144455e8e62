/*
 * These tests call the people operations mostly through the bridge, against a sandbox network
 * service, and check both the answer and what the service then holds. They cover a manager's work
 * on memberships, the wording of refusals, and the person's own addresses, devices and account.
 * Steps within a test build on each other, since each change stays in the sandbox's directory.
 */
import { expect, test } from 'vitest';
import { DEMO_COMPANIES, DEMO_PEOPLE } from '#sandbox/demo/people';
import { startSignedIn } from '#testing/sign-in';
import { peopleCall } from './people';

const { aurelia, boreas } = DEMO_COMPANIES;

test('a manager invites, changes, suspends, moves and removes a person', async () => {
  const { bridge, sandbox } = await startSignedIn({ companies: ['aurelia', 'boreas'] });
  const { directory } = sandbox.network;
  const email = 'nina@example.com';
  // The spaces and capitals around the company's id are deliberate: they must be normalised before
  // the id is checked and put into the route.
  const invited = await bridge.peopleCall('invite', ` ${aurelia.uid.toUpperCase()} `, { email, role: 'crew' });
  expect(invited).toMatchObject({ ok: true, data: { new_person: true } });
  expect(await bridge.peopleCall('list', aurelia.uid)).toMatchObject({
    data: { invitations: [{ email }], can_admin: true },
  });

  const { uid } = directory.membership(DEMO_PEOPLE.deckhand, aurelia);
  const changes = { status: 'suspended', switches: [{ ability: 'bank.read', allow: true }] };
  expect(await bridge.peopleCall('update', uid, changes)).toMatchObject({ data: { member: changes } });
  // A suspended membership is not found among the current ones, although its id still works for
  // the updates that follow.
  expect(directory.findMembership(DEMO_PEOPLE.deckhand, aurelia)).toBeUndefined();
  await bridge.peopleCall('update', uid, { status: 'active' });
  await bridge.peopleCall('move', uid, boreas.uid);
  // The ability switched on before the suspension survives both the reactivation and the move.
  expect(directory.membership(DEMO_PEOPLE.deckhand, boreas).abilities).toContain('bank.read');
  await bridge.peopleCall('end', uid);
  expect(directory.membershipsOf(DEMO_PEOPLE.deckhand)).toEqual([]);
});

test('refusals are sentences, and no argument reaches another route', async () => {
  const { bridge, sandbox } = await startSignedIn({ as: 'crew', companies: ['aurelia'] });
  expect(await bridge.peopleCall('invite', aurelia.uid, { email: 'a@b.example', role: 'owner' })).toMatchObject({
    code: 2095,
  });
  // Plain objects inherit `constructor`, so a simple lookup in the table of operations would find
  // it.
  expect(await peopleCall('constructor')).toEqual({ ok: false, error: 'Unknown people operation', code: null });
  expect(await bridge.peopleCall('revokeDevice', '..')).toMatchObject({ error: 'That is not a valid id.' });
  // The slashes are encoded, so the text stays one segment below `memberships` and does not reach
  // the passkeys route.
  await bridge.peopleCall('end', '../passkeys/1');
  expect(sandbox.requests('DELETE /memberships/')).toHaveLength(1);
  sandbox.setOffline(true);
  expect(await bridge.peopleCall('devices')).toMatchObject({ error: expect.stringContaining('No internet') });
});

test('the person adds an address, sees their devices and asks for deletion', async () => {
  const { bridge, sandbox } = await startSignedIn({ companies: ['aurelia'] });
  const { network } = sandbox;
  await bridge.peopleCall('addMyEmail', 'm@example.com');
  expect(await bridge.peopleCall('confirmMyEmail', 'm@example.com', network.codes.last())).toMatchObject({ ok: true });
  expect(await bridge.peopleCall('devices')).toMatchObject({ data: [{ this_device: true, app: 'thistlecomb' }] });
  expect(await bridge.peopleCall('signedInOn')).toMatchObject({ data: [{ this_device: true, apps: [{}] }] });
  // Without this feature the answer has no such list. Null keeps that apart from a list that is
  // empty.
  network.features.delete('device_sessions');
  expect(await bridge.peopleCall('signedInOn')).toEqual({ ok: true, data: null });

  expect(await bridge.peopleCall('requestDeletion', 'x'.repeat(1500))).toMatchObject({ data: { status: 'requested' } });
  expect(network.account.deletionRequests.get(DEMO_PEOPLE.manager.uid)?.reason).toHaveLength(1000);
  // A 404 means that the service does not take such requests, so the answer becomes a mail to
  // send.
  sandbox.failNext('POST /deletion-request', { status: 404 });
  // The blank reason and the absent email and uid leave no lines in the mail. Only the name stands
  // between the blank lines, with its "&" encoded.
  expect(await bridge.peopleCall('requestDeletion', ' ', { name: 'M & B' })).toMatchObject({
    data: { status: 'email', mailto: expect.stringContaining('%0A%0AName%3A%20M%20%26%20B%0A%0ASent%20from') },
  });
});

test('signing the device out signs this app out even when the service cannot be reached', async () => {
  const { bridge, sandbox } = await startSignedIn({ companies: ['aurelia'] });
  // Offline, the service cannot confirm the sign-out, yet the local session has to end.
  sandbox.setOffline(true);
  await bridge.sessionSignOutDevice();
  expect((await bridge.sessionStatus()).state).toBe('signed-out');
});
