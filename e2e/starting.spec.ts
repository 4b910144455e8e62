/*
 * Starts the app where it cannot use its data or its keychain, and checks that it says so. For the
 * data, a further process is started with the arguments of the running one, and its failure
 * carries the exit code and the error text.
 */
import { execFile } from 'node:child_process';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { expect } from '@playwright/test';
import { test } from '#testing/window';
import type { AppWindow } from '#testing/window/app';

function startAnother(app: AppWindow, userData: string) {
  // Later entries win, so the folder under test replaces the one that the environment of the
  // running app may name.
  const env = { ...process.env, ...app.desktop.env, THISTLECOMB_HEADLESS: '1', QUENDRILL_USER_DATA: userData };
  // The first of the spawn arguments is the program itself, which execFile takes separately.
  return promisify(execFile)(process.execPath, app.core.spawnargs.slice(1), { env });
}

test('a start that cannot have its data says so, and ends', async ({ app }) => {
  await expect(startAnother(app, app.userData)).rejects.toMatchObject({
    code: 1,
    stderr: expect.stringContaining(`is running already, on the data in ${app.userData}.`),
  });

  const folder = app.file('damaged');
  const [database, damaged] = [join(folder, 'quendrill.db'), 'not a database '.repeat(100)];
  mkdirSync(folder);
  writeFileSync(database, damaged);
  // Two kinds of unusable data: a database file that holds plain text, and a path that leads
  // through a file, where no folder can be made.
  for (const userData of [folder, join(database, 'below a file')]) {
    await expect(startAnother(app, userData)).rejects.toMatchObject({
      code: 1,
      stderr: expect.stringContaining(`cannot start, because it cannot use its data in ${userData}.`),
    });
  }
  // The file must be left as it was found, neither repaired nor replaced by an empty database.
  expect(readFileSync(database, 'utf8')).toBe(damaged);
});

test('a keychain that is locked at the start does not pass for a sign-out', async ({ launch }) => {
  const { page } = await launch({ env: { THISTLECOMB_STORAGE_KEY: 'locked' } });
  await expect(page.getByText(/^The keychain of .* is locked or missing/)).toBeVisible();
});
