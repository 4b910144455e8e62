import { expect, test } from 'vitest';
import { planRefreshAll, refreshAllSerial, refreshAllToast } from './refresh-all';

test('refreshing all banks starts with the primary and stops at the first failure', async () => {
  const plan = planRefreshAll([1, 2, 3, 4, 5, 6], 2, (id) => ({
    signedIn: id !== 4,
    heldElsewhere: id === 5,
    asksToWait: id === 6,
  }));
  const failingWith = (sentence: string) =>
    refreshAllSerial(plan, async (id) => {
      if (id === 1) throw new Error(sentence);
    });
  const nameOf = (id: number) => `B${id}`;
  expect(refreshAllToast(await failingWith('Bank session expired — reconnect to continue.'), nameOf)).toBe(
    'Asked B2 · B1 needs you to sign in again — B3 not asked · B4 not signed in · B5 connected on another Mac · B6 asked Tolvik to wait',
  );
  expect((await failingWith('')).failed).toEqual({ id: 1, error: 'The bank did not answer', auth: false });
  const nothing = await refreshAllSerial({ ask: [], skipped: [] }, async () => {});
  expect(refreshAllToast(nothing, nameOf)).toBe('Nothing to ask — no bank is signed in here');
});
