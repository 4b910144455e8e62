import type { DemoPersonName } from '#sandbox/demo/people';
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
