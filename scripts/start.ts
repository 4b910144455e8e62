/** `npm start` opens the app on the sandbox, signed in as the manager. The demo keeps its state in `.local/demo` until that is deleted. */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join, relative } from 'node:path';
import { todaysExports, todaysScans } from '#sandbox/demo/exports';
import { todaysPost } from '#sandbox/demo/post';
import { seedDemo } from '#sandbox/demo/seed';
import { type Sandbox, startSandbox } from '#sandbox/sandbox';
import { keepRunsTime, leadMs } from '#testing/as-of';
import { loadDemo } from '#testing/demo/open';
import { bundleForThisRun, ROOT } from './lib/bundle';
import { DEMO, DemoComputers, hasComputer, logFileOf, startOverWith } from './lib/demo-computers';
import { attendTerminal } from './lib/demo-terminal';
import { hasDisplay, QUIT_SIGNALS } from './lib/run-app';

const POST = join(DEMO, 'post');
const SCANS = join(POST, 'Receipts');

/**
 * The order matters: the manager's key, which `startOverWith` writes at its end, is what
 * `openDemo` takes as the sign of a finished set-up. With the files written and the sandbox saved
 * before it, a first set-up that is cut short here runs again at the next start.
 */
async function setUpDemo(build: string, sandbox: Sandbox): Promise<void> {
  console.log('Preparing the demo, which takes about half a minute the first time…');
  const [computer, post, exports, scans] = await Promise.all([
    loadDemo(build, sandbox),
    todaysPost(),
    todaysExports(),
    todaysScans(),
  ]);
  for (const { name, pdf } of Object.values(post)) writeFileSync(join(POST, name), pdf);
  for (const { name, bytes } of Object.values(exports)) writeFileSync(join(POST, name), bytes);
  mkdirSync(SCANS, { recursive: true });
  for (const { name, bytes } of scans) writeFileSync(join(SCANS, name), bytes);
  sandbox.save();
  startOverWith(computer);
}

async function openDemo(): Promise<number> {
  mkdirSync(POST, { recursive: true });
  const [build, sandbox] = await Promise.all([
    bundleForThisRun({ core: 'testing/demo/core.ts', leadMs: leadMs() }),
    startSandbox({ stateFile: join(DEMO, 'sandbox'), onProblem: (problem) => console.warn(`[sandbox] ${problem}`) }),
  ]);
  try {
    if (!hasComputer('manager')) await setUpDemo(build, sandbox);
    // `seedDemo` runs at every start, not just after a set-up, and is done before the first
    // computer opens.
    const guide = [
      "The app runs on the sandbox: nothing leaves this computer. The first window is the manager's.",
      `Invoices to drop on it and exports to import lie in ${relative(ROOT, POST)}. Its log is ${logFileOf('manager')}.`,
      '',
      ...(await seedDemo(sandbox)),
    ];
    const computers = new DemoComputers(build, sandbox);
    computers.open('manager');
    // A handler replaces Node's default of ending at once on these signals, so the apps quit
    // first, `allClosed` settles and the sandbox is still stopped.
    for (const signal of QUIT_SIGNALS) process.on(signal, () => computers.quitAll());
    attendTerminal({ sandbox, computers, guide });
    // Without `await` here, `finally` would stop the sandbox while the apps are still using it.
    return await computers.allClosed;
  } finally {
    await sandbox.stop();
  }
}

keepRunsTime();
// `process.exit` ends the run although the terminal still listens for input, and it never returns,
// so the lines below run only without a display.
if (hasDisplay()) process.exit(await openDemo());
console.log('There is no display to open a window on, so here is the tour instead.');
await import('./tour');
