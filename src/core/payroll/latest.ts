/**
 * People pay, and approve a month, by what colleagues type in payroll, and the vault alone carries that. So what is typed here
 * does not wait for the vault's next round, and whoever pays or approves has it read first.
 */
import { defer } from '#core/base/background';
import { perRun } from '#core/base/lifecycle';
import { signals } from '#core/base/signals';
import { withTimeout } from '#shared/async';
import { isRecent, now } from '#shared/clock';
import { SECOND_MS } from '#shared/days';

/** Nobody who pays or approves waits longer. */
const WAIT_MS = 10 * SECOND_MS;
/** Of several payslips that are issued one after another, only the first waits. */
const ONE_GO_MS = 30 * SECOND_MS;

const readAt = perRun(() => new Map<number, number>());

/** Call it once the change is noted. */
export function sendTyped(mcId: number): void {
  defer('[payroll] sending what was typed', () => signals().rowsTyped(mcId));
}

export async function readTyped(mcId: number): Promise<void> {
  await withTimeout(signals().rowsWanted(mcId), WAIT_MS, () => undefined);
  readAt().set(mcId, now());
}

export async function readTypedOnce(mcId: number): Promise<void> {
  if (!isRecent(readAt().get(mcId) ?? 0, ONE_GO_MS)) await readTyped(mcId);
}
