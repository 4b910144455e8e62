/**
 * People pay, and approve a month, by what colleagues type in payroll, and the vault alone carries that. So what is typed here
 * does not wait for the vault's next round, and whoever pays or approves has it read first.
 */
import { defer } from '#core/base/background';
import { signals } from '#core/base/signals';
import { withTimeout } from '#shared/async';
import { SECOND_MS } from '#shared/days';

/** Nobody who pays or approves waits longer. */
const WAIT_MS = 10 * SECOND_MS;

/** Call it once the change is noted. */
export function sendTyped(mcId: number): void {
  defer('[payroll] sending what was typed', () => signals().rowsWanted(mcId));
}

export async function readTyped(mcId: number): Promise<void> {
  await withTimeout(signals().rowsWanted(mcId), WAIT_MS, () => undefined);
}
