import { existsSync, mkdirSync, readdirSync, readFileSync, statSync, utimesSync, writeFileSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { describe, expect, test, vi } from 'vitest';
import { writeFileAtomic } from '#core/base/files';
import { finishBeforeEnd } from '#core/base/lifecycle';
import { sendBeforeQuit } from '#core/sync/at-quit';
import { sumBy } from '#shared/collections';
import { HOUR_MS, MINUTE_MS, SECOND_MS } from '#shared/days';
import { appBundleId, appDisplayName } from '#shared/edition';
import { startCore, startOfflineCore, type TestCore } from '#testing/core';
import { temporaryFolder } from '#testing/folder';
import { applyMinimumVersion, checkForUpdates, initUpdater, lastCheckOutcome, updaterState } from './index';
import { frameworkCache, resolveNewBundle } from './mac-bundles';
import { type Machine, setMachine } from './machine';

const BUNDLE = `${appDisplayName()}.app`;

/** What the fake tools know of a bundle. It is also the content of a fake archive. */
function bundleFacts(changes: Record<string, string> = {}): string {
  return JSON.stringify({
    CFBundleShortVersionString: '2.4.0',
    CFBundleIdentifier: appBundleId(),
    signer: 'maker',
    ...changes,
  });
}

function writeBundle(folder: string, facts: string): string {
  writeFileAtomic(join(folder, BUNDLE, 'Contents', 'Info'), facts);
  return join(folder, BUNDLE);
}

function fakeTools(tool: string, args: string[]): string {
  const [subject = '', last = ''] = args.slice(-2);
  if (tool === '/usr/bin/defaults') return `${JSON.parse(readFileSync(subject, 'utf8'))[last]}\n`;
  if (tool === '/usr/bin/ditto') return writeBundle(last, readFileSync(subject, 'utf8'));
  if (JSON.parse(readFileSync(join(last, 'Contents', 'Info'), 'utf8')).signer === 'maker') return '';
  throw Object.assign(new Error('Command failed'), { stderr: 'checking\nrequirement not satisfied\n' });
}

/** An installed app at version 2.3.9, with 2.4.0 on the feed. */
async function startInstalled(platform: 'darwin' | 'win32', folderName = 'Applications') {
  const core = await startCore();
  Object.assign(core.host.app, { isPackaged: true, platform, version: '2.3.9' });
  vi.stubEnv('TOLVIK_UPDATE_KEY', core.sandbox.updates.publicKey);
  core.sandbox.updates.publish({ version: '2.4.0', content: bundleFacts() });
  const home = temporaryFolder();
  const running = writeBundle(join(home, folderName), bundleFacts({ CFBundleShortVersionString: '2.3.9' }));
  mkdirSync(`${running}.old-17`);
  const start = vi.fn<Machine['start']>();
  setMachine({ home, executable: join(running, 'Contents', 'MacOS', 'app'), run: fakeTools, start });
  initUpdater();
  start.mockClear();
  return {
    core,
    running,
    start,
    boxes: () => core.host.shown.message.map((box) => box.message),
    updaterLog: () => readFileSync(join(core.userData, 'updater.log'), 'utf8'),
    async check(answer?: 'Restart now') {
      if (answer) core.host.answers.message.push(answer);
      checkForUpdates();
      await core.clock.settle();
    },
  };
}

describe('checking', () => {
  test('a run from the sources only says that it cannot update', async () => {
    const core = await startOfflineCore();
    await core.bridge.aboutCheckUpdates();
    expect(core.host.shown.message).toMatchObject([{ message: 'Updates are only available in the installed app.' }]);
  });

  test('a person who asks twice hears of the running check, then of its result', async () => {
    const { core, boxes } = await startInstalled('win32');
    core.sandbox.updates.publish({ version: '2.3.9' });
    checkForUpdates(true);
    checkForUpdates(true);
    await core.clock.settle();
    expect(boxes()).toEqual(['An update check is already in progress.', "You're up to date."]);
    expect(lastCheckOutcome()).toBe('succeeded');
  });

  test('by itself it looks once a day, in silence, and a failure counts', async () => {
    const { core, boxes } = await startInstalled('win32');
    core.sandbox.updates.publish({ version: '2.4.0', forge: 'signature' });
    const first = core.clock.now() + 12_000;
    await core.clock.advance(29 * HOUR_MS);
    expect(updaterState().lastCheckAt).toBe(first);
    await core.clock.advance(HOUR_MS);
    expect(updaterState().lastCheckAt).toBe(core.clock.now());
    expect(lastCheckOutcome()).toBe('failed');
    expect(boxes()).toEqual([]);
  });

  test.each([
    ['signature', 'The update is not signed by Tolvik'],
    ['edition', 'The update is not signed by Tolvik'],
    ['content', 'not the file that Tolvik signed'],
  ] as const)('an update with a forged %s is refused', async (forge, reason) => {
    const { core, start } = await startInstalled('win32');
    core.sandbox.updates.publish({ version: '2.4.0', forge });
    checkForUpdates(true);
    await core.clock.settle();
    expect(core.host.shown.message.at(-1)?.detail).toContain(reason);
    expect(existsSync(join(core.userData, 'updates'))).toBe(false);
    core.host.app.quit();
    expect(start).not.toHaveBeenCalled();
  });
});

describe('over a line that breaks', () => {
  /** Sends three bytes of the next download, cuts it once `held` bytes are on the disk, and answers when it has. */
  function breakDownload({ sandbox, userData }: TestCore, { held = 3, sendsWhole = false } = {}): Promise<void> {
    const onDisk = () => {
      const entries = readdirSync(join(userData, 'updates-unfinished'), { recursive: true, withFileTypes: true });
      return sumBy(entries, (entry) => (entry.isFile() ? statSync(join(entry.parentPath, entry.name)).size : 0));
    };
    const broken = Promise.withResolvers<void>();
    sandbox.intercept('/files/', async ({ proceed }) => {
      const { status, body } = await proceed();
      const file = body?.getReader();
      const cut = new ReadableStream({
        async start(line) {
          line.enqueue((await file?.read())?.value?.subarray(0, 3));
        },
        async pull(line) {
          await vi.waitUntil(() => onDisk() === held);
          line.error(new Error('cut'));
          broken.resolve();
        },
      });
      return new Response(cut, { status: sendsWhole ? 200 : status, headers: { 'transfer-encoding': 'chunked' } });
    });
    return broken.promise;
  }
  const rangesAsked = ({ sandbox }: TestCore) => sandbox.requests('/files/').map(({ headers }) => headers.range);

  test('a download goes on where it stopped, within the same check and after a restart', async () => {
    const { core, check } = await startInstalled('win32');
    core.sandbox.updates.publish({ version: '2.4.0', content: '0123456789' });
    const cuts = [breakDownload(core), breakDownload(core, { held: 6 })];
    await check();
    await cuts[0];
    await core.clock.advance(MINUTE_MS);
    await cuts[1];
    expect(rangesAsked(core)).toEqual([undefined, 'bytes=3-']);

    await core.restart();
    Object.assign(core.host.app, { isPackaged: true, platform: 'win32', version: '2.3.9' });
    initUpdater();
    await core.clock.advance(12 * SECOND_MS);
    expect(rangesAsked(core).slice(2)).toEqual(['bytes=6-']);
    expect([lastCheckOutcome(), updaterState().pendingVersion]).toEqual(['succeeded', '2.4.0']);

    await core.restart();
    Object.assign(core.host.app, { isPackaged: true, platform: 'win32', version: '2.3.9' });
    await check();
    expect(updaterState().pendingVersion).toBe('2.4.0');
    expect(rangesAsked(core), 'the finished file was fetched again').toHaveLength(3);
  });

  test('what was fetched of one release is no part of the next', async () => {
    const { core, check } = await startInstalled('win32');
    core.sandbox.updates.publish({ version: '2.4.0', content: '0123456789' });
    const cut = breakDownload(core);
    core.sandbox.failNext('/files/');
    await check();
    await cut;
    await core.clock.advance(MINUTE_MS);
    expect(lastCheckOutcome()).toBe('failed');
    core.sandbox.updates.publish({ version: '2.5.0', content: 'abcdefghij' });
    await core.clock.advance(6 * HOUR_MS);
    expect(rangesAsked(core).at(-1)).toBeUndefined();
    expect(updaterState().pendingVersion).toBe('2.5.0');
    expect(readdirSync(core.userData)).not.toContain('updates-unfinished');
  });

  test('a server that can only begin anew is left until the next day', async () => {
    const { core, check } = await startInstalled('win32');
    const cuts = [breakDownload(core), breakDownload(core, { sendsWhole: true })];
    await check();
    await cuts[0];
    await core.clock.advance(MINUTE_MS);
    await cuts[1];
    await core.clock.advance(20 * HOUR_MS);
    expect(rangesAsked(core)).toEqual([undefined, 'bytes=3-']);
  });
});

describe('the minimum version', () => {
  test('above ours it is announced each time, and starts one check', async () => {
    const { core, updaterLog } = await startInstalled('win32');
    applyMinimumVersion({ thistlecomb: ' v2.4 ' });
    await core.clock.settle();
    applyMinimumVersion(undefined);
    await core.clock.settle();
    const announcement = [{ current: '2.3.9', minimum: 'v2.4' }];
    expect(core.events('updateRequired')).toEqual([announcement, announcement]);
    applyMinimumVersion(null);
    applyMinimumVersion(null);
    expect(core.events('updateRequired').slice(2)).toEqual([[null]]);
    expect(updaterLog().match(/update-available/g)).toHaveLength(1);
  });

  test.each([
    [{ thistlecomb: '2.3.10' }, true],
    [{ thistlecomb: '2.3.9-beta' }, false],
    [{ thistlecomb: 'r3' }, false],
    [{ quendrill: '9' }, false],
    [null, false],
    ['1.0', true],
  ])('after %j an update is required: %s', async (minimums, required) => {
    const core = await startOfflineCore();
    Object.assign(core.host.app, { version: '2.3.9' });
    applyMinimumVersion({ thistlecomb: '3' });
    applyMinimumVersion(minimums);
    expect(updaterState().updateRequired).toBe(required);
  });
});

describe('installing on Windows', () => {
  test('"Restart now" starts the installer once and quits, unless the person stays with a half-filled form', async () => {
    const { core, start, check } = await startInstalled('win32');
    const [window] = core.host.windows.pages();
    Object.assign(window ?? {}, { holdsUnsaved: true });
    await check('Restart now');
    expect([start.mock.calls, core.host.exitStatus]).toEqual([[], null]);
    Object.assign(window ?? {}, { holdsUnsaved: false });
    await check('Restart now');
    expect(start.mock.calls).toEqual([[expect.stringContaining('2.4.0'), ['--update', '--relaunch']]]);
    expect(core.host.exitStatus).toBe(0);
  });

  test('a finished update is installed although a newer one could not be fetched', async () => {
    const { core, start, check } = await startInstalled('win32');
    await check();
    core.sandbox.updates.publish({ version: '2.5.0', forge: 'content' });
    await core.clock.advance(SECOND_MS);
    await check();
    expect([lastCheckOutcome(), updaterState().pendingVersion]).toEqual(['failed', '2.4.0']);
    core.host.app.quit();
    expect(start.mock.calls).toEqual([[expect.stringContaining('2.4.0'), ['--update']]]);
  });

  test('"Restart now" installs the newest update, also when the question is older than that', async () => {
    const { core, start, check } = await startInstalled('win32');
    const answer = Promise.withResolvers<number>();
    const { message } = core.host.dialogs;
    core.host.dialogs.message = () => answer.promise;
    await check();
    core.host.dialogs.message = message;
    core.sandbox.updates.publish({ version: '2.5.0' });
    await check();
    answer.resolve(0);
    await core.clock.settle();
    expect(start.mock.calls).toEqual([[expect.stringContaining('2.5.0'), ['--update', '--relaunch']]]);
  });

  test('"Later" installs at the quit', async () => {
    const { core, start, check } = await startInstalled('win32');
    await check();
    expect(updaterState().pendingVersion).toBe('2.4.0');
    expect(start).not.toHaveBeenCalled();
    core.host.app.quit();
    expect(start.mock.calls).toEqual([[expect.any(String), ['--update']]]);
  });
});

describe('installing on macOS', () => {
  test('a quit is held back until the script has started', async () => {
    const { core, running, start, check } = await startInstalled('darwin');
    expect(readdirSync(dirname(running))).toEqual([BUNDLE]);
    await check();
    core.host.app.quit();
    expect(core.host.exitStatus).toBeNull();
    await core.clock.advance(500);
    expect(core.host.exitStatus).toBe(0);
    const script = join(core.userData, 'tolvik-selfupdate.sh');
    expect(start.mock.calls).toEqual([
      [
        '/bin/sh',
        [
          script,
          String(process.pid),
          expect.stringContaining('tolvik-update-'),
          running,
          join(core.userData, 'updater.log'),
          expect.stringMatching(/ShipItState.plist$/),
        ],
      ],
    ]);
  });

  test('a sign-out is finished first, or the new version would open as the person who has left', async () => {
    const { core, check } = await startInstalled('darwin');
    await check();
    const signOut = Promise.withResolvers<void>();
    core.host.on('will-quit', sendBeforeQuit);
    void finishBeforeEnd(signOut.promise);
    core.host.app.quit();
    await core.clock.advance(16 * SECOND_MS);
    expect(core.host.exitStatus).toBeNull();
    signOut.resolve();
    await core.clock.settle();
    expect(core.host.exitStatus).toBe(0);
  });

  test.each([
    ['CFBundleIdentifier', `It is not a ${appDisplayName()} build.`, 'new bundle other is not this app'],
    ['signer', 'It is not signed by Tolvik.', '— requirement not satisfied'],
  ])('a bundle with another %s is dropped and the quit goes on', async (fact, shown, logged) => {
    const { core, start, check, updaterLog } = await startInstalled('darwin');
    core.sandbox.updates.publish({ version: '2.4.0', content: bundleFacts({ [fact]: 'other' }) });
    await check();
    core.host.app.quit();
    expect(core.host.shown.message.at(-1)?.detail).toContain(shown);
    expect(updaterLog()).toContain(logged);
    expect([core.host.exitStatus, updaterState().pendingVersion, start.mock.calls]).toEqual([0, null, []]);
  });

  test('an app in a temporary location asks to be moved, and keeps the update', async () => {
    const { core, start, check, boxes } = await startInstalled('darwin', 'AppTranslocation');
    await check('Restart now');
    await core.clock.advance(5000);
    expect(boxes().at(-1)).toBe(`Move ${appDisplayName()} to Applications`);
    expect([core.host.exitStatus, updaterState().pendingVersion, start.mock.calls]).toEqual([null, '2.4.0', []]);
  });

  test.each([
    [false, ['open']],
    [true, []],
  ])('the fallback opens only the file that was signed (changed on disk: %s)', async (changed, started) => {
    const { core, start, check } = await startInstalled('darwin');
    await check();
    const folder = join(core.userData, 'updates');
    if (changed) writeFileSync(join(folder, ...readdirSync(folder)), 'something else');
    setMachine({ executable: '/opt/not-in-a-bundle' });
    core.host.app.quit();
    await core.clock.advance(500);
    expect(start.mock.calls.map(([program]) => basename(program))).toEqual(started);
    expect(core.host.exitStatus).toBe(0);
  });

  test('of the staged bundles, the newest of the wanted version is taken', async () => {
    await startInstalled('darwin');
    const staged = ['2.4.0', '2.4.0', '2.5.0'].map((version, index) => {
      const bundle = writeBundle(
        join(frameworkCache(), `update.${index}`),
        bundleFacts({ CFBundleShortVersionString: version }),
      );
      utimesSync(bundle, index, index);
      return bundle;
    });
    expect(resolveNewBundle('2.4.0', '/no/archive')).toBe(staged[1]);
  });
});
