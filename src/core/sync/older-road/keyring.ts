/** Publishes the operator keyring of the older keys again, a while after something in it may have changed. */

import { operatorKeyringActive, publishOperatorKeyring } from '#core/archive/keyring';
import { backgroundAfter } from '#core/base/background';
import { perRun } from '#core/base/lifecycle';
import { legacyKeysAllowed } from '#core/identity/one-sign-in';
import { memory } from '#core/sharing/pass/state';
import { SerialQueues } from '#shared/async';
import type { Cancel } from '#shared/clock';
import { MINUTE_MS, SECOND_MS } from '#shared/days';
import { doubledWait, SHORTEST_WAIT_MS } from '../pass/timing';

const KEYRING_DEBOUNCE_MS = 30 * SECOND_MS;
const KEYRING_BACKOFF_BASE_MS = 5 * MINUTE_MS;
const KEYRING_BACKOFF_MAX_MS = 60 * MINUTE_MS;

/** Trying again would change nothing. */
const FINAL_REFUSALS = ['left as it is', 'not turned on', 'master passphrase first', 'already running'];

interface KeyringState {
  reasons: Set<string>;
  timer?: Cancel;
  failures: number;
  chain: SerialQueues<null>;
}

const state = perRun<KeyringState>(() => ({ reasons: new Set(), failures: 0, chain: new SerialQueues() }));

/**
 * A success clears the failure count. A final refusal leaves the count alone and plans no new try;
 * any other error plans one with a growing wait.
 */
async function runKeyring(reason: string): Promise<void> {
  if (!legacyKeysAllowed() || !operatorKeyringActive()) return;
  const result = await publishOperatorKeyring({ reason });
  if (result.ok) {
    state().failures = 0;
  } else if (!FINAL_REFUSALS.some((words) => result.error.includes(words))) {
    // Raised before the wait is worked out, so the first failure asks for the wait of 1 and not of
    // 0.
    state().failures += 1;
    markKeyringDirty('retry', doubledWait(state().failures, KEYRING_BACKOFF_BASE_MS, KEYRING_BACKOFF_MAX_MS));
  }
}

/** A later mark replaces the wait of an earlier one. */
export function markKeyringDirty(reason: string, delayMs = KEYRING_DEBOUNCE_MS): void {
  // Before the start a mark is dropped, not kept for later.
  if (!memory().started) return;
  const keyring = state();
  keyring.reasons.add(reason);
  keyring.timer?.();
  keyring.timer = backgroundAfter(Math.max(SHORTEST_WAIT_MS, delayMs), '[operatorKeyring] publishing', () => {
    // The reasons are taken and cleared before the run is queued, so a mark made during publishing
    // belongs to the next run. Three marks within the wait give one run that names each distinct
    // reason once.
    const reasons = [...keyring.reasons].join(', ');
    keyring.reasons.clear();
    // The shared null key puts all runs in one queue, so that a slow publish and the next one do
    // not overlap.
    return keyring.chain.run(null, () => runKeyring(reasons));
  });
}
