/*
 * Runs the built main script once as a child process with a folder of its own for user data, then
 * judges the printed text, the exit status and what is left in that folder.
 */
import { spawnSync } from 'node:child_process';
import { mkdirSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from '@playwright/test';

test('the self-check prints one line and leaves the user-data directory empty', () => {
  const userData = test.info().outputPath('user-data');
  mkdirSync(userData, { recursive: true });
  const main = join(process.env.JOURNEY_BUILD ?? 'dist', 'main.js');
  const run = spawnSync(process.execPath, [main, '--tolvik-self-check'], {
    encoding: 'utf8',
    env: { ...process.env, QUENDRILL_USER_DATA: userData },
  });
  // Without the m flag the anchors stand for the whole output, and the dot stops at a line break,
  // so a second line would fail the match.
  expect(run.stdout).toMatch(/^tolvik-self-check sqlite=3[\d.]+ passkey=missing .*\n$/);
  // Only macOS needs the add-on, which the sources do not hold.
  expect(run.status).toBe(process.platform === 'darwin' ? 1 : 0);
  expect(readdirSync(userData)).toEqual([]);
});
