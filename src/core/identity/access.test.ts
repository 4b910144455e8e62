/*
 * Exercises the access checks on a company that a signed-in start has put into the database. The
 * tests then vary what a verdict rests on: the abilities, the row's state, the age of the grant,
 * the session, or whether the table can be read at all. Reading and acting are asked side by side
 * because they follow different rules.
 */
import { expect, test, vi } from 'vitest';
import { onSessionProblem } from '#core/sign-in/session';
import { db } from '#core/store/db';
import { add } from '#core/store/managed-clients';
import { DEMO_COMPANIES } from '#sandbox/demo/people';
import { HOUR_MS } from '#shared/days';
import { startSignedIn } from '#testing/sign-in';
import {
  assertCan,
  assertRole,
  canAct,
  denyReason,
  kindDenyReason,
  mayRead,
  personModeFor,
  signInExpiredFor,
} from './access';
import { NotAllowed } from './errors';

test('a member acts and reads by their abilities', async () => {
  const { mcId } = await startSignedIn({ as: 'captain' });
  expect([
    canAct(mcId, 'docs.add'),
    canAct(mcId, 'member'),
    mayRead(mcId, 'txn.read'),
    mayRead(mcId, 'payroll.read'),
  ]).toEqual([true, true, true, false]);
  expect(() => assertCan(mcId, 'payments.execute')).toThrow(
    new NotAllowed(
      'Your role in Aurelia Yachting Ltd doesn’t allow you to make payments. Ask a manager to change your role.',
    ),
  );
  expect(denyReason(mcId, 'payments.approve')).toContain('doesn’t allow you to approve payments.');
  // The captain merely lacks the ability, so the usual refusal gives way to one that names who has
  // it.
  expect(kindDenyReason(mcId)).toBe(
    'Only Aurelia Yachting Ltd’s Owners and Managers, or Tolvik, can change what kind of company it is.',
  );
});

test('a removed member neither reads nor acts, whatever their abilities were', async () => {
  const { mcId } = await startSignedIn();
  // Only the state changes and the abilities stay in the row, so the refusals come from 'frozen'
  // alone. Even 'member', which needs no listed ability, is refused.
  db().exec("UPDATE account_access SET state = 'frozen'");
  expect([mayRead(mcId, 'txn.read'), mayRead(mcId, 'member'), canAct(mcId, 'docs.add')]).toEqual([false, false, false]);
});

test('a company that the service never listed is not restricted', async () => {
  await startSignedIn({ as: 'crew' });
  // No row names this company for anybody, so the checks judge a null access, which refuses
  // nothing.
  const { id } = add({ label: 'Local', crm_email: 'a@b.example' });
  expect([canAct(id, 'payments.execute'), personModeFor(id)]).toEqual([true, false]);
});

test('a grant stops holding after three days unconfirmed, and with the session', async () => {
  const { mcId, clock, bridge } = await startSignedIn();
  // One hour past the 72 that a grant holds. assertRole still passes because it skips the checks
  // of freshness and session.
  await clock.jump(73 * HOUR_MS);
  expect(denyReason(mcId, 'member')).toContain('for over 3 days');
  expect(() => assertRole(mcId, 'docs.add')).not.toThrow();
  await bridge.companiesRefresh();
  expect(denyReason(mcId, 'member')).toBeNull();

  // The row stays and the person is still known, so reading goes on, while acting is refused for
  // want of a session.
  onSessionProblem(2090);
  expect(denyReason(mcId, 'docs.add')).toBe('Sign in again to Tolvik Online to make changes.');
  expect([personModeFor(mcId), signInExpiredFor(mcId), mayRead(mcId, 'txn.read')]).toEqual([false, true, true]);
});

test('an administrator sees everything and does only what was granted', async () => {
  const { mcId } = await startSignedIn({
    as: 'admin',
    prepare({ network }) {
      // Payroll is left out of the list, yet it can be read: mayRead looks at abilities only for
      // members, canAct for administrators too.
      network.directory.company(DEMO_COMPANIES.aurelia).supportAbilities = ['txn.read', 'docs.add'];
    },
  });
  expect([mayRead(mcId, 'payroll.read'), canAct(mcId, 'docs.add')]).toEqual([true, true]);
  expect(denyReason(mcId, 'payments.execute')).toBe(
    'You can view Aurelia Yachting Ltd as Tolvik support; acting needs a role in the company.',
  );
});

test('access that cannot be read allows nothing', async () => {
  const { mcId } = await startSignedIn();
  // The look-up now throws. Were that taken for a missing row, the company would count as
  // unrestricted.
  db().exec('DROP TABLE account_access');
  expect([canAct(mcId, 'docs.add'), mayRead(mcId, 'txn.read')]).toEqual([false, false]);
  expect(kindDenyReason(mcId)).not.toBeNull();
});

test('asking costs no decryption', async () => {
  const { mcId, host } = await startSignedIn();
  // Spied on only after the sign-in, so what the start itself decrypts is not counted.
  const decrypt = vi.spyOn(host.secureStorage, 'decrypt');
  expect(canAct(mcId, 'docs.add')).toBe(true);
  expect(decrypt).not.toHaveBeenCalled();
});
