/** `npm start` opens the app on the sandbox, signed in as the manager. The demo keeps its state in `.local/demo` until that is deleted. */
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { playPhoneAtTerminal } from '#sandbox/demo/phone';
import { seedDemo } from '#sandbox/demo/seed';
import { type Sandbox, startSandbox } from '#sandbox/sandbox';
import { copyComputer, storageKeyOf } from '#testing/demo/copy';
import { loadDemo } from '#testing/demo/open';
import { bundleForThisRun, LOCAL } from './lib/bundle';
import { hasDisplay, runApp, sandboxEnv } from './lib/run-app';

const DEMO = join(LOCAL, 'demo');
const USER_DATA = join(DEMO, 'user-data');
/** The demo holds nothing real, so its key lies beside it and the keychain is left alone. */
const KEY_FILE = join(DEMO, 'storage-key');

/** The key is written last: without it, a set-up that was cut short starts over. */
async function setUpDemo(build: string, sandbox: Sandbox): Promise<void> {
  console.log('Preparing the demo…');
  const computer = await loadDemo(build, sandbox);
  rmSync(USER_DATA, { recursive: true, force: true });
  copyComputer(computer, USER_DATA);
  sandbox.save();
  writeFileSync(KEY_FILE, storageKeyOf(computer), { mode: 0o600 });
}

async function openDemo(): Promise<number> {
  mkdirSync(DEMO, { recursive: true });
  const [build, sandbox] = await Promise.all([
    bundleForThisRun(),
    startSandbox({ stateFile: join(DEMO, 'sandbox'), onProblem: (problem) => console.warn(`[sandbox] ${problem}`) }),
  ]);
  try {
    if (!existsSync(KEY_FILE)) await setUpDemo(build, sandbox);
    console.log(
      ['The app runs on the sandbox: nothing leaves this computer.', ...(await seedDemo(sandbox))].join('\n'),
    );
    sandbox.network.codes.onSent(({ to, purpose, code }) => console.log(`The ${purpose} code for ${to} is ${code}.`));
    playPhoneAtTerminal(sandbox);
    const env = sandboxEnv(sandbox, { userData: USER_DATA, storageKey: readFileSync(KEY_FILE, 'utf8') });
    return await runApp(build, { ...env, THISTLECOMB_LINKS: 'window' });
  } finally {
    await sandbox.stop();
  }
}

if (hasDisplay()) process.exit(await openDemo());
console.log('There is no display to open a window on, so here is the tour instead.');
await import('./tour');
