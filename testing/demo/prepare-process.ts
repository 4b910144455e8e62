/** The process that prepares one person's computer, and leaves the sandbox's state beside it. */
import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { BUDGET_KEY } from '#core/bank/request-budget';
import { settingKeys, textSetting } from '#core/store/settings';
import type { DemoPersonName } from '#sandbox/demo/people';
import { seedDemo } from '#sandbox/demo/seed';
import { startSandbox } from '#sandbox/sandbox';
import { cancelAllTimers, setClock } from '#shared/clock';
import { SECOND_MS } from '#shared/days';
import { TestClock } from '../clock';
import { runCore } from '../core-run';
import { signIn } from '../password-sign-in';
import { ManualTimers } from '../timers';
import { shareEverything } from './share';
import { STEPS } from './steps';
import { hurried, type Visit } from './visit';

export interface Preparation {
  as: DemoPersonName;
  folder: string;
  /** The state of the world that the person finds. Without it, the world is made. */
  earlierState?: string;
  stateFile: string;
  startsAt: number;
}

const LINGER_MS = 45 * SECOND_MS;

const { as, folder, earlierState, stateFile, startsAt }: Preparation = JSON.parse(process.argv[2] ?? '');
const timers = new ManualTimers(startsAt);
setClock(timers);
const clock = new TestClock(timers);
const sandbox = await startSandbox();
clock.parked = sandbox.parked;
sandbox.captureThisProcess();
if (earlierState) sandbox.restore(earlierState);
await seedDemo(sandbox);

const desk = join(folder, 'desk');
mkdirSync(desk);

function file(name: string, content: Uint8Array): string {
  writeFileSync(join(desk, name), content);
  return join(desk, name);
}

/** The work of many days is done here within minutes, and would leave the demo none of its hour's bank requests. */
function forgetBankRequests(): void {
  for (const key of settingKeys(BUDGET_KEY)) textSetting(key).clear();
}

/** One launch of the app. It stays open until what follows the work has been done and sent. */
async function launch(work?: (desk: Pick<Visit, 'bridge' | 'unhurried' | 'host'>) => Promise<void>): Promise<void> {
  const run = await runCore(folder, { jobs: true });
  const bridge = hurried(run.window.end.bridge, clock);
  await work?.({ bridge, unhurried: run.window.end.bridge, host: run.host });
  await clock.advance(LINGER_MS);
  await bridge.syncLogNow(null);
  cancelAllTimers();
  await clock.settle();
  forgetBankRequests();
  await run.stop();
}

await launch(async ({ bridge, unhurried, host }) => {
  const { mcIdOf } = await signIn({ bridge }, sandbox, as);
  await bridge.syncLogNow(null);
  for (const step of STEPS[as] ?? []) await step({ as, bridge, unhurried, sandbox, clock, host, mcIdOf, file });
  await clock.run(shareEverything());
});
// The passes that follow a launch then find nothing to do when the demo is opened.
await launch();

rmSync(desk, { recursive: true });
sandbox.save(stateFile);
await sandbox.stop();
for (const problem of sandbox.problems()) console.error(`[sandbox] ${problem}`);
process.exit(0);
