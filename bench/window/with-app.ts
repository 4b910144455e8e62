import { seedDemo } from '#sandbox/demo/seed';
import { startSandbox } from '#sandbox/sandbox';
import { loadDemo } from '#testing/demo/open';
import { AppWindow } from '#testing/window/app';
import { probeEnv } from './readings';

/** The app on a copy of the demo, not started yet. A page error or a problem in the sandbox fails the run. */
export async function withApp<Result>(build: string, use: (app: AppWindow) => Promise<Result>): Promise<Result> {
  const sandbox = await startSandbox();
  const computer = await loadDemo(build, sandbox);
  await seedDemo(sandbox);
  const app = new AppWindow(build, sandbox, { computer, env: await probeEnv(build) });
  const problems: string[] = [];
  const result = await use(app).finally(async () => {
    problems.push(...(await app.dispose()), ...sandbox.problems());
    await sandbox.stop();
  });
  if (problems.length > 0) throw new Error(problems.join('\n'));
  return result;
}
