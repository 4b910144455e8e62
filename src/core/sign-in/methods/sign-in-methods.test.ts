/*
 * Runs the sign-in methods through the bridge against a sandboxed service, and checks both the
 * answers and the events sent along the way. Time moves by hand: what the phone does is noticed
 * when the clock reaches the next poll, so each test first sets the scene and then advances.
 * `failNext` puts a prepared reply, good or bad, in place of the next matching one. Expected times
 * are counted from 10:00:00 on the test clock.
 */
import { describe, expect, test, vi } from 'vitest';
import { DEMO_PEOPLE, seedPeople } from '#sandbox/demo/people';
import { SITE } from '#shared/addresses';
import { MINUTE_MS, SECOND_MS } from '#shared/days';
import { startCore } from '#testing/core';
import { signIn, startSignedIn } from '#testing/sign-in';

/**
 * Matches the default pace of both the QR and the browser hand-off, so advancing by it brings one
 * poll.
 */
const POLL_MS = 2 * SECOND_MS;
const POLLS = 'GET /auth/passkey/handoff/';

async function startSignedOut() {
  const core = await startCore();
  seedPeople(core.sandbox, ['aurelia']);
  return Object.assign(core, { phone: core.sandbox.network.handoffs });
}

describe('QR code', () => {
  test('"Not me" gives a new code, trouble is sat out, and approval signs in', async () => {
    const { bridge, clock, sandbox, phone, events } = await startSignedOut();
    const first = await bridge.signinQrStart();
    expect(first).toMatchObject({ ok: true, pollSeconds: 2, expiresAt: '2026-06-15T10:02:00.000Z' });
    phone.scan();
    // Two polls both find the scan, yet only one `confirming` event is expected below.
    await clock.advance(2 * POLL_MS);
    phone.refuse();
    await clock.advance(POLL_MS);
    // The 503 meets the poll at 8 seconds and counts as silence; the approval is picked up by the
    // one at 10 seconds. That is why the clock moves two polls.
    sandbox.failNext(POLLS, { status: 503 });
    phone.allow(DEMO_PEOPLE.owner);
    await clock.advance(2 * POLL_MS);

    const [scanned, refused, signedIn, ...more] = events('signinQr').flat();
    expect(scanned).toMatchObject({ state: 'confirming', qr: first.ok && first.qr });
    expect(refused).toMatchObject({ state: 'refused', message: expect.stringContaining('“Not me”') });
    // The refused event must already carry the replacement code.
    expect(refused?.qr).not.toBe(scanned?.qr);
    expect(signedIn).toMatchObject({ state: 'signed-in', verified: { status: { person: { name: 'Helena Voss' } } } });
    // Proves that neither the repeated scan nor the 503 caused an event of its own.
    expect(more).toEqual([]);
  });

  test('pauses while no window shows, renews an expired code, and ends silently after another sign-in', async () => {
    const core = await startSignedOut();
    await core.bridge.signinQrStart();
    const pages = vi.spyOn(core.host.windows, 'pages').mockReturnValue([]);
    // Longer than the code's two minutes, so it runs out during the pause.
    await core.clock.advance(3 * MINUTE_MS);
    pages.mockRestore();
    await core.clock.advance(POLL_MS);
    await signIn(core, core.sandbox);
    await core.clock.advance(MINUTE_MS);
    // The first turn with a window falls at 10:03:02, past the 10:02:00 deadline, so the code is
    // renewed for two minutes, to 10:05:02. It is also the last event: the later sign-in ends the
    // run without one.
    expect(core.events('signinQr').at(-1)).toMatchObject([{ state: 'waiting', expiresAt: '2026-06-15T10:05:02.000Z' }]);
    // No poll went out at all: the paused turns skip it, the renewing turn returns before it, and
    // the sign-in stops the loop.
    expect(core.sandbox.requests(POLLS)).toEqual([]);
  });

  test('bounds what the service says, and refuses links elsewhere', async () => {
    const { bridge, sandbox } = await startSignedOut();
    const unusable = { error: 'Tolvik Online’s answer could not be used — try again.' };
    // The first two cases go over the upper and under the lower bounds. The last two spoil one
    // field each: a link that is not on the site, and a code with a dot, which `validCode` does
    // not accept.
    const cases = [
      [
        { expires_in: 3600, poll_seconds: 30 },
        { expiresAt: '2026-06-15T10:05:00.000Z', pollSeconds: 10 },
      ],
      [
        { expires_in: 1, poll_seconds: 0.2 },
        { expiresAt: '2026-06-15T10:00:10.000Z', pollSeconds: 1 },
      ],
      [{ qr: 'https://online.tolvik.example.evil.example/x' }, unusable],
      [{ code: 'a.bcdef' }, unusable],
    ] as const;
    for (const [change, expected] of cases) {
      // 'abcdef' has six characters, the shortest code that is accepted.
      sandbox.failNext('POST /auth/qr', { status: 200, body: { data: { code: 'abcdef', qr: `${SITE}x`, ...change } } });
      expect(await bridge.signinQrStart()).toMatchObject(expected);
    }
    sandbox.failNext('POST /auth/qr', { status: 405 });
    expect(await bridge.signinQrStart()).toMatchObject({ ok: false, closed: true });
  });
});

test('a browser sign-in is canceled by the next one, denied, left to expire, or allowed', async () => {
  const { bridge, clock, host, phone, events } = await startSignedOut();
  async function begin(purpose: string) {
    const ended = bridge.signinProvider(purpose);
    await clock.advance(POLL_MS);
    // Wrapped in an object because an async function that returned the bare promise would wait for
    // the whole sign-in to end.
    return { ended };
  }
  const google = await begin('google');
  const denied = await begin('apple');
  // Starting Apple has already canceled this one, so it settles without moving the clock.
  expect(await google.ended).toEqual({ ok: false, error: '', code: null, canceled: true });
  phone.refuse();
  expect(await clock.run(denied.ended)).toMatchObject({ code: 2217, error: expect.stringContaining('choose Apple') });
  // Nobody acts on this one, so it runs until it expires.
  expect(await clock.run(bridge.signinProvider('apple'))).toMatchObject({ code: 2218 });

  const allowed = await begin('google');
  // Counted after the `starting` and first `waiting` events, so that only what follows is
  // compared.
  const heardBefore = events('signinHandoff').length;
  expect(await bridge.signinProviderReopen()).toBe(true);
  phone.scan();
  // Three polls see the scan, but the request to choose Allow is reported once.
  await clock.advance(3 * POLL_MS);
  const form = new URLSearchParams({ person: DEMO_PEOPLE.captain.uid });
  // Plays the person choosing Allow, on the page that was last opened in the browser.
  await (await fetch(host.shown.links.at(-1) ?? '', { method: 'POST', body: form })).text();
  expect(await clock.run(allowed.ended)).toMatchObject({ ok: true, status: { state: 'active' } });
  expect(events('signinHandoff').flat().slice(heardBefore)).toMatchObject([
    { state: 'waiting', message: 'Google knows it’s you — now choose Allow on the Tolvik Online page.' },
    { state: 'done', message: null },
  ]);
  // The slot is empty once the run has ended, so there is no page to open again.
  expect(await bridge.signinProviderReopen()).toBe(false);
});

test('a browser sign-in is called off at once, also while the service has not answered', async () => {
  const { bridge, sandbox } = await startSignedOut();
  const held = sandbox.hold('POST /auth/handoff');
  const ended = bridge.signinProvider('google');
  // Makes sure the request is under way, so the cancel falls while the start is still unanswered.
  await held.arrived;
  await bridge.signinProviderCancel();
  expect(await ended).toMatchObject({ ok: false, canceled: true });
  // Comes after the check on `ended`, which shows that the cancel did not wait for the service.
  held.release();
});

test('a sign-up names the field at fault, keeps its challenge until it is spent, and signs in', async () => {
  const { bridge, clock, sandbox } = await startSignedOut();
  const PASSWORD = 'a long password';
  async function begin(email: string) {
    const started = await bridge.signupStart(email);
    return { challenge: started.ok ? started.challenge : '', code: sandbox.network.codes.last() };
  }
  const late = await begin('late@example.com');
  // Lets the challenge grow too old, so even the right code asks for a restart.
  await clock.jump(11 * MINUTE_MS);
  expect(await bridge.signupVerify(late.challenge, late.code, 'Lee', PASSWORD)).toMatchObject({
    code: 2016,
    restart: true,
  });
  const taken = await begin(DEMO_PEOPLE.owner.email);
  expect(await bridge.signupVerify(taken.challenge, taken.code, 'H', PASSWORD)).toMatchObject({
    code: 2241,
    restart: true,
  });

  const { challenge, code } = await begin(' nina@example.com ');
  // Picks a code that is sure to differ from the real one, even if that happens to be 000000.
  const wrongCode = code === '000000' ? '000001' : '000000';
  // The same challenge goes through four refusals and still works in the fifth try. The password
  // case is the email in other capitals with a space before it, and the last case shows that a
  // code typed with spaces is accepted.
  for (const [typed, name, password, expected] of [
    ['12345', 'Nina', PASSWORD, { field: 'code', code: null }],
    [code, ' ', PASSWORD, { field: 'name' }],
    [code, 'Nina', ' NINA@example.com', { field: 'password' }],
    [wrongCode, 'Nina', PASSWORD, { field: 'code', code: 2001 }],
    [[...code].join(' '), 'Nina', PASSWORD, { ok: true, newAccount: true }],
  ] as const) {
    expect(await bridge.signupVerify(challenge, typed, name, password)).toMatchObject(expected);
  }
});

test('the sign-in methods are read, and hidden where the service does not offer them', async () => {
  const { bridge, sandbox } = await startSignedIn({ companies: ['aurelia'] });
  expect(await bridge.signinOptions()).toMatchObject({ qr: true, passkeyHandoff: true });
  expect(await bridge.signinMethods()).toMatchObject({ methods: { password: true, passkeys: 0, google: null } });
  // Odd values on purpose: a blank email still counts as linked, an empty array does not, and
  // '2.5' passkeys are rounded down to 2.
  sandbox.failNext('GET /logins', {
    status: 200,
    body: { data: { google: { email: ' ' }, apple: [], passkeys: '2.5' } },
  });
  expect(await bridge.signinMethods()).toMatchObject({
    methods: { google: { email: null }, apple: null, passkeys: 2 },
  });
  // A closed route hides the methods and shows no error words.
  sandbox.failNext('GET /logins', { status: 405 });
  expect(await bridge.signinMethods()).toEqual({ ok: false, error: '', code: null, hidden: true });
});
