/*
 * Checks that the core and its browser live and end together. The tests kill one of the two, or
 * close the window, and watch the other by its exit code or by the system's process list.
 * Companies must also outlast a restart.
 */
import { spawnSync } from 'node:child_process';
import { expect } from '@playwright/test';
import { test } from '#testing/window';
import type { AppWindow } from '#testing/window/app';

async function browserProcessId(app: AppWindow): Promise<number> {
  const session = await app.browser.newBrowserCDPSession();
  const { processInfo } = await session.send('SystemInfo.getProcessInfo');
  const browser = processInfo.find(({ type }) => type === 'browser');
  if (!browser) throw new Error('The browser did not name its process.');
  return browser.id;
}

/** A process that has ended may stay listed, as a zombie, until its parent asks after it. */
function isRunning(processId: number): boolean {
  // `ps` prints a state such as "Ss" for a live process and "Z" for a zombie. For an unknown id it
  // prints nothing, which fails the pattern too.
  return /^[^Z]/.test(spawnSync('ps', ['-o', 'stat=', '-p', String(processId)], { encoding: 'utf8' }).stdout.trim());
}

test('the app opens its window, and keeps its companies over a restart', async ({ app }) => {
  await expect(app.page).toHaveTitle('Tolvik Thistlecomb');
  await app.bridge.addManagedClient({ label: 'Aurora Yachting Ltd', crm_email: 'office@aurora.example' });
  await app.restart();
  expect(await app.bridge.listManagedClients()).toMatchObject([{ label: 'Aurora Yachting Ltd' }]);
});

test('killing the browser ends the core cleanly', async ({ app }) => {
  process.kill(await browserProcessId(app), 'SIGKILL');
  expect(await app.exited).toBe(0);
});

test('killing the core leaves no browser', async ({ app }) => {
  const browser = await browserProcessId(app);
  // Without this, a wrong process id would pass the check below.
  expect(isRunning(browser)).toBe(true);
  // SIGKILL cannot be caught, so the core gets no chance to close the browser itself.
  app.core.kill('SIGKILL');
  await expect.poll(() => isRunning(browser)).toBe(false);
});

test('closing the last window quits, except on macOS', async ({ app }) => {
  await app.page.close();
  if (process.platform === 'darwin') expect(app.core.exitCode).toBeNull();
  else expect(await app.exited).toBe(0);
});
