/** From an empty process to the window: first the browser starts, and then the core loads beside it. */

import { writeSync } from 'node:fs';
import { host } from '#core/base/host';
import { holdTurns } from '#core/base/steps';
import { howToRestore, isDamage } from '#core/store/damage';
import { nextTurn } from '#shared/async';
import { after } from '#shared/clock';
import { SECOND_MS } from '#shared/days';
import { appDisplayName, isThistlecomb } from '#shared/edition';
import { errorText } from '#shared/errors';
import { installCrashLog } from './crash-log';
import { claimDataFolder } from './data-folder';
import { keepHeapSmall } from './heap';
import { createWindow } from './main-window';
import { runSelfCheck, selfCheckLine, selfCheckRequested } from './self-check';
import { stopCore } from './stop';

/** Counted from when the window has its page, since a cold browser alone can take seconds to start. */
const WINDOW_HEAD_START_MS = 2.5 * SECOND_MS;

/** Each holds about a quarter of the core, with all that it rests on. The rest comes with `./startup`. */
const PARTS = [
  () => import('#core/vat/passes'),
  () => import('#core/sign-in/session'),
  () => import('#core/homes/operations'),
];

/** Runs the app in this process. The host has been set and is not ready yet. */
export async function launch(): Promise<void> {
  if (selfCheckRequested()) exitWithSelfCheck();
  const { app } = host();
  if (isThistlecomb()) app.setName(appDisplayName());
  // A terminal that went away must not end the process at its next log line.
  for (const stream of [process.stdout, process.stderr]) stream.on('error', () => {});
  installCrashLog();
  keepHeapSmall();
  if (process.env.QUENDRILL_USER_DATA) app.setUserDataPath(process.env.QUENDRILL_USER_DATA);
  process.once('exit', stopCore);
  // The window's files and its first answers all pass through this event loop.
  const releaseTurns = holdTurns();
  let isServing = false;
  try {
    await app.whenReady();
    if (!claimDataFolder()) return refuseSecondCopy();
    createWindow();
    // Reading the core holds this thread. By then the browser must be on its way.
    await nextTurn();
    for (const readPart of PARTS) {
      await readPart();
      await nextTurn();
    }
    const { startCore, startJobs } = await import('./startup');
    await nextTurn();
    await startCore({ window: true, jobs: false });
    isServing = true;
    startJobs();
    await Promise.all(
      host()
        .windows.all()
        .map(({ loaded }) => loaded),
    );
  } catch (error) {
    if (isServing) throw error;
    await giveUpStarting(error);
  } finally {
    after(WINDOW_HEAD_START_MS, releaseTurns);
  }
}

function refuseSecondCopy(): void {
  const { app } = host();
  console.error(`${appDisplayName()} is running already, on the data in ${app.path('userData')}.`);
  app.exit(1);
}

/** The terminal is told first, since a dialog may need the very folder that cannot be used. */
async function giveUpStarting(error: unknown): Promise<void> {
  const { app, dialogs } = host();
  const message = `${appDisplayName()} cannot start, because it cannot use its data in ${app.path('userData')}.`;
  const reason = errorText(error, 200);
  console.error(`${message} (${reason})`);
  const detail = isDamage(error) ? `It is damaged. ${howToRestore()}` : reason;
  stopCore();
  try {
    await dialogs.message({ message, detail, buttons: ['Quit'] });
  } finally {
    app.exit(1);
  }
}

function exitWithSelfCheck(): never {
  const check = runSelfCheck();
  try {
    writeSync(process.stdout.fd, `${selfCheckLine(check)}\n`);
  } catch {
    // With nobody reading, the status still tells.
  }
  process.exit(check.ok ? 0 : 1);
}
