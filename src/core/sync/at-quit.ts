/**
 * What was changed just before a quit is sent before the app ends, and what was changed just before signing out while the
 * person still can. What can't be sent goes out after the next launch, or once somebody who may send it has signed in.
 */
import { background } from '#core/base/background';
import { host } from '#core/base/host';
import { finishBeforeEnd, LONGEST_QUIT_MS, perRun, workBeforeEnd } from '#core/base/lifecycle';
import { flushAll } from '#core/company/card/edits/sending';
import { isOnline } from '#core/network/installation';
import { withoutPacing } from '#core/network/vault/transport';
import { memory } from '#core/sharing/memory';
import { pendingCount } from '#core/sharing/outbox/rows';
import { withTimeout } from '#shared/async';
import { mayCallService } from './engine/deps';
import { sendTables, unsentTables } from './pass/companions/areas';
import { drainAccessEvents } from './pass/companions/register';
import { push } from './push';

const state = perRun(() => ({ isSending: false }));

function canSend(): boolean {
  const { started, needsSignIn } = memory();
  return started && !needsSignIn && mayCallService() && (pendingCount() > 0 || unsentTables().length > 0);
}

/** The log first: the vault's own tables are believed only where the log tells of them. */
async function sendAll(): Promise<void> {
  await push('leaving');
  await sendTables();
}

function sendInTime(): Promise<void> {
  return withTimeout(withoutPacing(sendAll), LONGEST_QUIT_MS, () => undefined);
}

async function sendAndExit(): Promise<void> {
  await Promise.allSettled([workBeforeEnd() ?? finishBeforeEnd(sendInTime())]);
  // A person can still sign out while that is sent.
  await Promise.allSettled([workBeforeEnd()]);
  host().app.exit(0);
}

/**
 * The person may go on elsewhere, and whoever is next on this Mac may not be allowed to send it, or not in their name, as what
 * they did is told to the access register.
 */
export async function sendBeforeSignOut(): Promise<void> {
  await Promise.all([
    canSend() && sendInTime(),
    isOnline() && withTimeout(drainAccessEvents(), LONGEST_QUIT_MS, () => false),
    isOnline() && withTimeout(flushAll({ now: true }), LONGEST_QUIT_MS, () => undefined),
  ]);
}

export function sendBeforeQuit({ holdBack }: { holdBack(): void }): void {
  if (!state().isSending && !workBeforeEnd() && !canSend()) return;
  holdBack();
  if (state().isSending) return;
  state().isSending = true;
  background('[sync] sending before the app ends', sendAndExit);
}
