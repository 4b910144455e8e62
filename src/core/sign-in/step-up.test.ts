/*
 * Follows an administrator's pass on a simulated clock as it nears its end, lapses, and is renewed
 * by a code or from elsewhere. The tests that need a pause move the clock past the end and send a
 * signed company request, whose refusal sets the pause off. Results are read through the bridge,
 * the emitted events and the notifications shown. A renewal resumes the companies in the
 * background, so that work has to settle before its outcome is checked.
 */
import { expect, test } from 'vitest';
import { signedCall } from '#core/network/company-calls';
import { DEMO_PEOPLE } from '#sandbox/demo/people';
import { HOUR_MS, MINUTE_MS } from '#shared/days';
import { signIn, startSignedIn } from '#testing/sign-in';
import { tickStepUp } from './step-up';

const { admin } = DEMO_PEOPLE;

async function startAsAdmin() {
  const core = await startSignedIn({
    as: 'admin',
    companies: ['aurelia', 'boreas'],
  });
  return { core, ping: () => signedCall(core.mcId, 'GET', 'probe', 'probe') };
}

test('the pass warns before it ends, pauses the companies, and a code brings them back', async () => {
  const { core, ping } = await startAsAdmin();
  const { bridge, clock, sandbox } = core;
  expect(await bridge.stepUpStatus()).toMatchObject({ relevant: true, state: 'ok', until: '2026-06-15T22:00:00.000Z' });
  // The pass ends at 22:00, 12 hours after the start, so this is 21:30: exactly 30 minutes are
  // left, which already counts as ending.
  await clock.jump(12 * HOUR_MS - 30 * MINUTE_MS);
  expect((await bridge.stepUpStatus()).state).toBe('ending');

  await clock.jump(HOUR_MS);
  expect(await ping()).toMatchObject({ status: 403, code: 2096 });
  await clock.settle();
  expect(core.events('stepUpChanged')).toMatchObject([
    [{ state: 'paused', companies: 2, names: ['Aurelia Yachting Ltd', 'Boreas Marine Ltd'] }],
  ]);

  expect(core.host.shown.notifications).toEqual([]);

  const code = sandbox.network.directory.person(admin).authenticatorCode;
  // The space between the halves is stripped before the code is checked. The new end is 12 hours
  // after 22:30, the time of the renewal.
  expect(await bridge.stepUpSubmit(`${code.slice(0, 3)} ${code.slice(3)}`)).toEqual({
    ok: true,
    until: '2026-06-16T10:30:00.000Z',
  });
  await clock.settle();
  expect(await bridge.stepUpStatus()).toMatchObject({ state: 'ok', busy: false, resumed: { companies: 2 } });
  expect((await ping()).status).toBe(200);
});

test('a pause away from the app is told on the desktop once, and not to whoever signs in next', async () => {
  const { core, ping } = await startAsAdmin();
  core.host.windows.hasFocus = false;
  await core.clock.jump(13 * HOUR_MS);
  await ping();
  core.sandbox.network.directory.addCompany({ name: 'A third' });
  await core.bridge.companiesRefresh();
  tickStepUp();
  // The notification is keyed by the end of the pass, so a later broadcast for the same end shows
  // no second one.
  expect(core.host.shown.notifications).toMatchObject([
    { title: 'Sync paused — Tolvik needs your code', body: expect.stringContaining('2 companies.') },
  ]);
  await signIn(core, core.sandbox, 'captain');
  tickStepUp();
  expect(core.host.shown.notifications).toHaveLength(1);
});

test('a pass that was renewed elsewhere releases the companies after the next refresh', async () => {
  const { core, ping } = await startAsAdmin();
  await core.clock.jump(13 * HOUR_MS);
  await ping();
  // A pause is released only by a refresh strictly later than the refusal, so time has to pass
  // between the two.
  await core.clock.jump(MINUTE_MS);
  for (const device of core.sandbox.network.devices.of(admin)) device.twoFactorAt = core.clock.now();
  await core.bridge.companiesRefresh();
  tickStepUp();
  expect((await core.bridge.stepUpStatus()).state).toBe('ok');
});

test('a code that is malformed, wrong or tried too often gets its sentence', async () => {
  const { bridge, sandbox } = (await startAsAdmin()).core;
  sandbox.network.directory.person(admin).authenticatorCode = '123456';
  expect(await bridge.stepUpSubmit('12345')).toEqual({
    ok: false,
    error: 'Enter the 6-digit code from your authenticator app.',
  });
  // The five-digit code above was refused before any call, so these are the first five tries that
  // count; the sixth is refused although it is right.
  for (let tries = 0; tries < 5; tries++) {
    expect(await bridge.stepUpSubmit('000000')).toEqual({
      ok: false,
      error: 'That code isn’t right — try the next one.',
    });
  }
  expect(await bridge.stepUpSubmit('123456')).toEqual({
    ok: false,
    error: 'Too many codes — wait 10 minutes, then try again.',
  });
});

test('a member has no pass', async () => {
  const { bridge } = await startSignedIn();
  expect(await bridge.stepUpStatus()).toMatchObject({ relevant: false, state: 'ok' });
  // The code has the right shape, so this refusal comes from the service's answer; submitStepUp
  // itself does not ask whether the person is an administrator.
  expect(await bridge.stepUpSubmit('123456')).toEqual({ ok: false, error: 'Only Tolvik admins renew this access.' });
});
