import { spawnSync } from 'node:child_process';
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { writeFileAtomic } from '#core/base/files';
import { temporaryFolder } from '#testing/folder';
import { updateRequirement } from './mac-bundles';
import { helperScriptLines } from './mac-helper-script';

const BUNDLE_ID = 'example.tolvik.test';

/** Stand-ins for the system's tools, as shell commands. */
const WORKING_TOOLS = {
  codesign: `case "$4" in -R=*) [ "$4" = '-R=${updateRequirement(BUNDLE_ID)}' ];; esac`,
  ditto: 'cp -R "$1" "$2"',
  spctl: 'true',
  launchctl: 'true',
  xattr: 'true',
  open: 'true',
  sleep: 'true',
};

function swap(tools: Partial<typeof WORKING_TOOLS>, { appIsAlive = false } = {}) {
  const root = temporaryFolder();
  const bin = join(root, 'bin');
  for (const [name, body] of Object.entries({ ...WORKING_TOOLS, ...tools })) {
    writeFileAtomic(join(bin, name), `#!/bin/sh\n${body}\n`, 0o755);
  }
  const fresh = join(root, 'new', 'An "odd" $App.app');
  const installed = join(root, 'Applications', 'An "odd" $App.app');
  writeFileAtomic(join(fresh, 'Contents/MacOS/app'), 'new');
  writeFileAtomic(join(installed, 'Contents/MacOS/app'), 'old');

  const script = helperScriptLines(BUNDLE_ID)
    .slice(1)
    .join('\n')
    .replace(/(\/usr)?\/s?bin\//g, '');
  const pid = appIsAlive ? process.pid : spawnSync('true').pid;
  const logFile = join(root, 'updater.log');
  const { status } = spawnSync('/bin/sh', ['-c', script, 'helper', String(pid), fresh, installed, logFile, ''], {
    env: { PATH: `${bin}:${process.env.PATH}` },
  });
  return {
    status,
    app: readFileSync(join(installed, 'Contents/MacOS/app'), 'utf8'),
    bundles: readdirSync(join(root, 'Applications')).length,
    lastLine: readFileSync(logFile, 'utf8').trim().split(' [helper] ').at(-1),
  };
}

test.each([
  [{}, 0, 'new', 'done'],
  [{ codesign: 'false' }, 3, 'old', 'ABORT: codesign failed'],
  [{ codesign: 'case "$4" in -R=*) false;; esac' }, 7, 'old', expect.stringContaining('ABORT: not signed by Tolvik')],
  [{ spctl: 'false' }, 4, 'old', 'ABORT: spctl rejected'],
  [{ ditto: 'mkdir -p "$2/Contents"; false' }, 6, 'old', 'rolled back — old app restored'],
])('with tools %j it exits %i and leaves the %s app whole', (tools, status, app, lastLine) => {
  expect(swap(tools)).toEqual({ status, app, bundles: 1, lastLine });
});

test('nothing is touched while the app still runs', () => {
  expect(swap({}, { appIsAlive: true })).toMatchObject({ status: 1, app: 'old' });
});

test('an identifier that could break out of the requirement is refused', () => {
  expect(() => helperScriptLines('a" or true')).toThrow('not a bundle id: a" or true');
  expect(() => updateRequirement(BUNDLE_ID, 'short')).toThrow('not a team id: short');
});
