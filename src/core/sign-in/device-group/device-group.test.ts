/*
 * Runs the core against a sandbox network and a made-up native addon, and follows one sign-in as
 * it is shared with a sister app on the same Mac. `startMac` signs in and lets the group be
 * founded, `joinAsSister` lists a second app in the shared item, and after a sign-out `joinOffer`
 * and `join` take the sign-in up again. The sister has to be listed before the sign-out, because
 * the last app to leave removes the item. With `WITH_KEYCHAIN` the item lives in the addon;
 * without it the apps talk over a socket, which the last two tests play from either end.
 */
import { once } from 'node:events';
import { existsSync, mkdirSync, statSync, writeFileSync } from 'node:fs';
import { connect, createServer } from 'node:net';
import { join as joinPath } from 'node:path';
import { text as readAll } from 'node:stream/consumers';
import { expect, onTestFinished, test, vi } from 'vitest';
import { backgroundIdle } from '#core/base/background';
import { base64url } from '#core/base/hash';
import { newDeviceKey } from '#core/identity/device-key';
import { serverNowSec, updateSession } from '#core/identity/session-store';
import { DEMO_PEOPLE, seedPeople } from '#sandbox/demo/people';
import { now } from '#shared/clock';
import { DAY_MS, MINUTE_MS, SECOND_MS } from '#shared/days';
import { startCore, type TestCore } from '#testing/core';
import { temporaryFolder } from '#testing/folder';
import { signIn } from '#testing/sign-in';
import { sharedDir, socketPath } from '../shared-socket';
import { parseRequest } from '../shared-socket/frames';
import { deviceGroupStatus, ensureDeviceGroup, signOutDevice } from './index';
import { join, joinOffer } from './join';
import { groupKeyFromSeed, newGroupSeed, signJoinProof } from './keys';
import { parseSharedItem, readShared, writeShared } from './shared-item';
import { groupKey, loadGroup } from './store';

/**
 * This part has to come first in the addon's file: it assigns `module.exports`, and the parts
 * after it only add functions to that object.
 */
const ADDON = 'module.exports = { available: () => false, assert() {}, register() {} };';
/**
 * A keychain with room for one item, held in a variable of the module. Once deleted it reads as
 * 'none', which is how the tests tell that the shared sign-in is gone.
 */
const WITH_KEYCHAIN = `let data;
  Object.assign(module.exports, {
    sharedItemRead: () => ({ status: data ? 'ok' : 'none', data }),
    sharedItemWrite: (item) => ((data = item), { status: 'ok' }),
    sharedItemDelete: () => ((data = undefined), { status: 'ok' }),
  });`;
const WITH_TOUCH_ID = 'module.exports.biometry = () => ({ touchId: true, enrolled: true });';

async function startMac(...addonParts: string[]): Promise<TestCore> {
  const addon = joinPath(temporaryFolder(), 'addon.cjs');
  writeFileSync(addon, [ADDON, ...addonParts].join('\n'));
  const core = await startCore({ env: { TOLVIK_SOFTWARE_ADDON: addon, TOLVIK_DEV_SHARED_SOCKET: '1' } });
  Object.assign(core.host.app, { platform: 'darwin' });
  seedPeople(core.sandbox, ['aurelia']);
  await signIn(core, core.sandbox);
  // The group is founded in the background after the sign-in. Without this wait a test could look
  // for the group or the shared item too early.
  await backgroundIdle();
  return core;
}

/** What a sister edition hears back. */
async function askAsSister(request: object): Promise<unknown> {
  // One line of JSON goes out, and the answer is read until the other side closes. No connection,
  // or a close without an answer, gives null.
  const socket = connect(socketPath());
  // `request` is spread last, so a case can put its own `v` or `app` over the usual ones.
  socket.write(`${JSON.stringify({ v: 1, app: 'quendrill', ...request })}\n`);
  return JSON.parse((await readAll(socket).catch(() => '')) || 'null');
}

/** As if the person had continued in a sister edition on this Mac. */
function joinAsSister(): void {
  // Without an item nothing is written, so a call after the last app has signed out would have no
  // effect.
  const { item } = readShared();
  if (item) writeShared({ ...item, apps: [...item.apps, 'quendrill'] });
}

test('a sign-in founds one group, through which the app can continue while a sister app is in it', async () => {
  const core = await startMac(WITH_KEYCHAIN);
  // Two calls at once both find the group that the sign-in founded, and the service still has just
  // one.
  expect(await Promise.all([ensureDeviceGroup(), ensureDeviceGroup()])).toEqual(['kept', 'kept']);
  expect(core.sandbox.network.deviceGroups.all).toHaveLength(1);
  expect(await join()).toMatchObject({ error: 'This app is already signed in.' });
  // An expired session alone brings no offer: at this point no sister is listed in the item.
  updateSession({ state: 'expired' });
  expect(await joinOffer()).toBeNull();
  updateSession({ state: 'active' });

  joinAsSister();
  // The sign-out takes only this app's name off the list. The item stays for the sister, and it is
  // what the offer below is made from.
  await core.bridge.sessionSignOut();
  expect(readShared().item?.apps).toEqual(['quendrill']);
  expect(await joinOffer()).toEqual({
    name: 'Marco Bellandi',
    email: DEMO_PEOPLE.manager.email,
    fromApp: 'quendrill',
    via: 'keychain',
  });
  expect(await join()).toMatchObject({ ok: true, status: { state: 'active' } });
  expect(deviceGroupStatus()).toMatchObject({ via: 'keychain' });

  // Signing the device out differs from an app's own sign-out: the item goes although a sister had
  // been listed in it.
  expect(await signOutDevice()).toEqual({ ok: true, signedOut: 1 });
  expect([readShared().status, loadGroup()]).toEqual(['none', null]);
});

test.each([true, false])(
  'nobody can continue with a sign-in that no app uses any more (online: %s)',
  async (online) => {
    const core = await startMac(WITH_KEYCHAIN);
    const [group] = core.sandbox.network.deviceGroups.all;
    core.sandbox.setOffline(!online);
    await core.bridge.sessionSignOut({ removeData: true });
    expect(await joinOffer()).toBeNull();
    // The item leaves the Mac in both runs, but the service can end its group only when it is
    // reached.
    expect([readShared().status, group?.ended]).toEqual(['none', online]);
  },
);

test('a service that hangs holds no sign-out up, and nobody who signs in next is signed out', async () => {
  const core = await startMac(WITH_KEYCHAIN);
  const held = core.sandbox.hold('DELETE /device-groups');
  const since = now();
  // The call to end the group never gets its answer, so the test's clock has to be run on until
  // the sign-out gives up waiting.
  await core.clock.run(core.bridge.sessionSignOut());
  expect(now() - since).toBeLessThan(5 * SECOND_MS);
  await held.arrived;
  await signIn(core, core.sandbox, 'owner');
  // Whatever is left of the first sign-out gets a minute to go on. A sign-out request sent now
  // could end the session of the person who has just signed in.
  await core.clock.advance(MINUTE_MS);
  expect(core.sandbox.requests('/auth/sign-out')).toEqual([]);
});

test('an app that was deleted while signed in does not keep the sign-in for ever', async () => {
  const core = await startMac(WITH_KEYCHAIN);
  joinAsSister();
  // After 31 days without a sign of the sister her entry no longer counts, so this app's sign-out
  // is that of the last one and removes the item.
  await core.clock.jump(31 * DAY_MS);
  await backgroundIdle();
  await core.bridge.sessionSignOut();
  expect([readShared().status, await joinOffer()]).toEqual(['none', null]);

  await signIn(core, core.sandbox);
  await backgroundIdle();
  // This time the sister is fresh at the sign-out, so the item stays and is offered; it then grows
  // old with no app renewing it, and the offer lapses.
  joinAsSister();
  await core.bridge.sessionSignOut();
  expect(await joinOffer()).toMatchObject({ fromApp: 'quendrill' });
  await core.clock.jump(31 * DAY_MS);
  expect(await joinOffer()).toBeNull();
});

test('a second sign-in is in the group too, so that signing the Mac out from elsewhere holds', async () => {
  const core = await startMac(WITH_KEYCHAIN);
  joinAsSister();
  const { deviceGroups, devices } = core.sandbox.network;
  const [group] = deviceGroups.all;
  updateSession({ state: 'expired' });
  await signIn(core, core.sandbox);
  await backgroundIdle();
  const [device] = devices.of(DEMO_PEOPLE.manager);
  // The new sign-in is expected in the group that the first one founded, not in a second group.
  expect(device && deviceGroups.of(device)).toBe(group);

  // The service revokes the device, and the refresh is how the app learns of it. The shared item
  // has to go too, although the sister is still listed, or the person could continue from it.
  if (device) device.state = 'revoked';
  await core.bridge.companiesRefresh();
  await backgroundIdle();
  expect(await core.bridge.sessionStatus()).toMatchObject({ state: 'revoked' });
  expect([readShared().status, await joinOffer()]).toEqual(['none', null]);
});

test('on a Mac with Touch ID only a passed prompt lets a join go on', async () => {
  const core = await startMac(WITH_KEYCHAIN, WITH_TOUCH_ID);
  joinAsSister();
  await core.bridge.sessionSignOut();
  // The addon reports Touch ID while the host cannot show the prompt. The join is refused then; it
  // does not go on without the prompt.
  expect(await join()).toMatchObject({ ok: false, error: expect.stringContaining('cannot ask for Touch ID') });
  core.host.machine.hasTouchId = true;
  // The answers are used in order: the first prompt is turned down and the second is passed.
  // Between the two, no join may have reached the service.
  core.host.answers.touchId.push(false, true);
  expect(await join()).toMatchObject({ ok: false, canceled: true });
  expect(core.sandbox.requests('POST /auth/join')).toEqual([]);
  expect(await join()).toMatchObject({ ok: true });
});

test('an old sign-in founds no group, and a sign-out while offline still forgets it', async () => {
  const core = await startMac(WITH_KEYCHAIN);
  core.sandbox.setOffline(true);
  expect(await signOutDevice()).toMatchObject({ ok: false, error: expect.stringContaining('could not be reached') });
  expect(readShared().status).toBe('none');
  // Exactly fifteen minutes after the sign-in a group may still be founded, so the attempt is made
  // and fails for want of a network. One millisecond later it is not even tried.
  await core.clock.jump(15 * MINUTE_MS);
  expect(await ensureDeviceGroup()).toBe('failed');
  await core.clock.jump(1);
  expect(await ensureDeviceGroup()).toBe('too-late');
});

test('a shared item counts only when its seed gives its key', async () => {
  await startMac(WITH_KEYCHAIN);
  const changed = (fields: object) => parseSharedItem(JSON.stringify({ ...readShared().item, ...fields }));
  // A fresh seed gives another key than the one the item names, so the whole item is refused.
  expect(changed({ group_seed: base64url(newGroupSeed()) })).toBeNull();
  expect(changed({ group_seed: base64url(Buffer.alloc(31)) })).toBeNull();
  // Unknown and repeated names are dropped: 'thistlecomb', 'x', 'thistlecomb' leaves one
  // 'thistlecomb', and the unknown holder 'x' reads as 'quendrill'.
  expect(changed({ holder_app: 'x', apps: ['thistlecomb', 'x', 'thistlecomb'] })).toMatchObject({
    holder_app: 'quendrill',
    apps: ['thistlecomb'],
  });
});

test('without a keychain the holder answers its sisters over the socket, and nobody else', async () => {
  const core = await startMac();
  // The mask leaves only the permission bits: the owner may read and write, and other users may do
  // nothing.
  expect(statSync(socketPath()).mode & 0o777).toBe(0o600);
  // 300 seconds ahead is the furthest time that is still answered. One second more gives the error
  // 'time', while 1.5 is no whole number and is turned away as a bad request.
  const proof = { kind: 'proof', device_key: newDeviceKey().publicKey, time: serverNowSec() + 300 };
  const cases: [request: object, answer: object][] = [
    [{ kind: 'offer' }, { kind: 'offer', name: 'Marco Bellandi', holder_app: 'thistlecomb' }],
    [proof, { kind: 'proof', group_key: loadGroup()?.group_pub }],
    [{ ...proof, time: proof.time + 1 }, { error: 'time' }],
    [{ ...proof, time: 1.5 }, { error: 'bad request' }],
    [{ kind: 'offer', v: 2 }, { error: 'bad request' }],
    [{ kind: 'offer', app: 'thistlecomb' }, { error: 'same app' }],
  ];
  for (const [request, answer] of cases) expect(await askAsSister(request)).toMatchObject(answer);

  vi.stubEnv('TOLVIK_DEV_SHARED_SOCKET', '');
  // The same request was answered a moment ago; null means that the socket now closes without a
  // word.
  expect(await askAsSister(proof)).toBeNull();
  await core.bridge.sessionSignOut();
  expect(existsSync(socketPath())).toBe(false);
});

test('a join over the socket needs the group key’s proof, and never holds the key', async () => {
  const core = await startMac();
  // Both are read before the sign-out, which clears them from the app; the sister played below
  // needs them.
  const [rightKey, group] = [groupKey(), loadGroup()];
  await core.bridge.sessionSignOut();
  expect(await join()).toMatchObject({ error: expect.stringContaining('no longer signed in') });

  // It starts as the key of a foreign group. The server reads the variable at each request, so the
  // later assignment changes its answers without a restart.
  let key = groupKeyFromSeed(newGroupSeed());
  mkdirSync(sharedDir(), { recursive: true });
  const sister = createServer(async (socket) => {
    const request = parseRequest(String(await once(socket, 'data')));
    if (request?.kind !== 'proof') return;
    const { app, device_key: deviceKey, time } = request;
    const personUid = DEMO_PEOPLE.manager.uid;
    // The signature covers the person, the asking app, its device key and the time, so a proof
    // made for one request does not fit another.
    const group_proof = signJoinProof(key, { personUid, app, deviceKey, time });
    const answer = {
      v: 1,
      kind: 'proof',
      person_uid: personUid,
      holder_app: 'quendrill',
      group_key: group?.group_pub,
      time,
      group_proof,
    };
    socket.end(`${JSON.stringify(answer)}\n`);
  });
  onTestFinished(() => void sister.close());
  await once(sister.listen(socketPath()), 'listening');

  // The answer names the right group key but is signed with the foreign one, and that must not be
  // enough.
  expect(await join()).toMatchObject({ ok: false, code: 2682 });
  key = rightKey ?? key;
  expect(await join()).toMatchObject({ ok: true });
  // The app knows the group by its uid but has no seed: the key stays with the sister, who has to
  // be asked for each proof.
  expect(loadGroup()).toMatchObject({ group_uid: group?.group_uid, group_seed: null, via: 'socket' });
});
