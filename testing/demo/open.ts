import { randomUUID } from 'node:crypto';
import { existsSync, renameSync } from 'node:fs';
import { join } from 'node:path';
import type { DemoPersonName } from '#sandbox/demo/people';
import { seedDemo } from '#sandbox/demo/seed';
import type { Sandbox } from '#sandbox/sandbox';
import { now } from '#shared/clock';
import { preparedDemo } from './prepared';

/** Puts the sandbox in the demo's state, and answers the person's computer for `copyComputer`. */
export async function loadDemo(build: string, sandbox: Sandbox, as?: DemoPersonName): Promise<string> {
  const { computer, stateFile } = await preparedDemo(build, as);
  sandbox.restore(stateFile);
  // As after a sign-in a moment ago, however long the demo has lain in the cache.
  for (const device of sandbox.network.devices.all.values()) {
    device.signedInAt = now();
    device.twoFactorAt &&= now();
  }
  return computer;
}

/** Puts the sandbox in the state that nobody has worked in yet. It takes seconds to make, so it lies with the build. */
export async function loadNewDemo(build: string, sandbox: Sandbox): Promise<void> {
  const stateFile = join(build, 'new-demo.sandbox');
  if (existsSync(stateFile)) return sandbox.restore(stateFile);
  await seedDemo(sandbox);
  const draft = `${stateFile}.${randomUUID()}`;
  sandbox.save(draft);
  renameSync(draft, stateFile);
}
