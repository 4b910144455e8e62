/*
 * Checks that `changed` asks for the ability before it runs the write, and passes on the work's
 * result or error as it is.
 */
import { expect, test, vi } from 'vitest';
import { NotAllowed } from '#core/identity/errors';
import { startSignedIn } from '#testing/sign-in';
import { changed } from './changed';

test('a write that the role does not allow never runs', async () => {
  const { mcId } = await startSignedIn({ as: 'crew' });
  const work = vi.fn(() => 'saved');
  await expect(changed(mcId, 'payments', work)).rejects.toThrow(NotAllowed);
  await expect(changed(mcId, 'payroll', work)).rejects.toThrow('run payroll');
  expect(work).not.toHaveBeenCalled();
  // The reason 'own funds' has no entry in `WRITE_ABILITY`, so even crew may write. This call runs
  // the mock, so it has to follow the check above.
  expect(await changed(mcId, 'own funds', work)).toBe('saved');
});

test("an allowed write answers its work's result, or its failure", async () => {
  const { mcId } = await startSignedIn({ as: 'manager' });
  expect(await changed(mcId, 'payments', async () => 'saved')).toBe('saved');
  await expect(changed(mcId, 'payments', () => Promise.reject(new Error('No IBAN.')))).rejects.toThrow('No IBAN.');
});
