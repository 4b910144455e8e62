/*
 * Runs the self-check against add-ons written to disk as small modules, and against a database
 * opener that throws. startWithAddon must come first in a test that uses an add-on, because the
 * loader and runSelfCheck look at the environment and the host's app when they are called. The
 * first test asks the loader directly; the others go through runSelfCheck, and two of them also
 * render its line.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { nativeLoadProblem, nativePasskeys } from '#core/base/native-addon';
import { startOfflineCore } from '#testing/core';
import { temporaryFolder } from '#testing/folder';
import { runSelfCheck, selfCheckLine } from './self-check';

/**
 * Source text without braces, so that each test can splice more members in after it. The first row
 * below has no register, and is refused.
 */
const OPERATIONS = 'available: () => true, assert() {}, register() {}';

async function startWithAddon(source: string, app: { platform: string; isPackaged?: boolean }): Promise<void> {
  const file = join(temporaryFolder(), 'addon.cjs');
  writeFileSync(file, source);
  const core = await startOfflineCore({ env: { TOLVIK_SOFTWARE_ADDON: file } });
  Object.assign(core.host.app, app);
}

test.each([
  ['module.exports = { available() {}, assert() {} }', 'the addon is not the passkey addon'],
  [`module.exports = { ${OPERATIONS}, loadProblem: () => 'macOS is too old' }`, 'macOS is too old'],
  ['throw new Error("bad image")', 'did not load: bad image'],
])('an add-on that cannot work is refused with its reason (%#)', async (source, problem) => {
  await startWithAddon(source, { platform: 'darwin' });
  expect([nativePasskeys(), nativeLoadProblem()]).toEqual([null, problem]);
});

test('an installed app never loads a software add-on, and on macOS fails the check without its own', async () => {
  // This add-on has all the operations, so being packaged is what keeps it from loading.
  await startWithAddon(`module.exports = { ${OPERATIONS} }`, { platform: 'darwin', isPackaged: true });
  expect(runSelfCheck()).toMatchObject({ ok: false, passkey: 'missing', passkeyProblem: 'not in this build' });
});

test('the line reports what the add-on says of the app', async () => {
  // The diagnosis leaves out teamId, which the line must show as a dash.
  await startWithAddon(`module.exports = { ${OPERATIONS}, diagnose: () => ({ entitled: true, appId: 'T.app' }) }`, {
    platform: 'darwin',
  });
  const check = runSelfCheck();
  expect(check.ok).toBe(true);
  expect(selfCheckLine(check)).toMatch(
    /^tolvik-self-check sqlite=3[\d.]+ passkey=loaded available=true entitled=true appId=T.app teamId=-$/,
  );
});

test('a database that does not open fails the check, still on one line', async () => {
  const core = await startOfflineCore();
  Object.assign(core.host.app, { platform: 'linux' });
  // The message holds double quotes and a line break, the two things that would spoil a quoted
  // field on one line. On Linux a missing add-on is no failure, so `ok` is false because of the
  // database alone.
  const check = runSelfCheck(() => {
    throw new Error('no "binding"\nfound');
  });
  expect(check.ok).toBe(false);
  expect(selfCheckLine(check)).toBe(
    `tolvik-self-check sqlite=failed passkey=missing available=false entitled=false appId=- teamId=- sqliteProblem="no 'binding' found" passkeyProblem="not macOS"`,
  );
});
