/*
 * Plans a refresh of nine banks, runs it against a scripted bank call, and checks the sentence
 * made of the outcome.
 */
import { expect, test } from 'vitest';
import { refusals } from '#core/bank/request-budget/refusals';
import { planRefreshAll, refreshAllSerial, refreshAllToast } from './refresh-all';

test('refreshing all banks starts with the primary, passes over a silent one, and stops at an ended session', async () => {
  // Primary 2 moves to the front and 4, 5 and 6 are skipped, which leaves 2, 1, 3, 7, 8, 9 to ask.
  const plan = planRefreshAll([1, 2, 3, 4, 5, 6, 7, 8, 9], 2, (id) => ({
    signedIn: id !== 4,
    heldElsewhere: id === 5,
    asksToWait: id === 6,
  }));
  const result = await refreshAllSerial(plan, async (id) => {
    if (id === 1) throw new Error('HTTP 503');
    // A 403 ends no session.
    if (id === 7) throw new Error(refusals.needsUser(403, 'this request').message);
    // The run returns here, so 9 is never asked.
    if (id === 8) throw new Error(refusals.needsUser(401, 'this request').message);
    // False puts 3 among the skipped, as over-limit.
    return id !== 3;
  });
  const nameOf = (id: number) => `B${id}`;
  expect(refreshAllToast(result, nameOf)).toBe(
    'Asked B2 · B1 and B7 did not answer · B8 needs you to sign in again — B9 not asked · B4 not signed in · B5 connected on another Mac · B6 asked Tolvik to wait · B3 not asked now',
  );
  const nothing = await refreshAllSerial({ ask: [], skipped: [] }, async () => true);
  expect(refreshAllToast(nothing, nameOf)).toBe('Nothing to ask — no bank is signed in here');
});
