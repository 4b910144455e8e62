/*
 * Drives a Revolut connection through the bridge against a sandbox bank, with time that moves only
 * when a test moves the clock. Tests that need a working bank begin with `connected`; those about
 * the guide or a refusal begin with `addCertificate` and go through consent themselves. The
 * `business` object is the bank's side of the story: clearing a client's `access` or calling
 * `revokeAccess` changes what the bank accepts while the connector still holds its old tokens.
 * Calls that wait on timers go through `core.clock.run`, or are started without `await` and
 * followed by clock steps.
 */
import { execFileSync } from 'node:child_process';
import { X509Certificate } from 'node:crypto';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { refreshSetupKeys } from '#core/identity/provided-keys';
import { countStored } from '#core/ledger/transaction-lists';
import { saveWalletAccounts } from '#core/ledger/wallets';
import { isDisconnected, markDisconnected } from '#core/store/companies/disconnected';
import { DEMO_COMPANIES } from '#sandbox/demo/people';
import { REVOLUT_REDIRECT_URI } from '#shared/addresses';
import { range } from '#shared/collections';
import { HOUR_MS, MINUTE_MS, SECOND_MS } from '#shared/days';
import { clipboardClientId } from '#shared/revolut-setup';
import { startClock } from '#testing/clock';
import {
  addCertificate,
  addCompanyBusiness,
  connectRevolut,
  consentWindow,
  withConsent,
} from '#testing/fixtures/revolut';
import { temporaryFolder } from '#testing/folder';
import { startSignedIn } from '#testing/sign-in';
import { describeCertificate, generateSelfSignedCertificate } from './certificate';
import { revolutSecrets } from './secrets';
import { selfOutcome } from './setup/self-set-up';

const API = 'b2b.revolut.com';

/**
 * Hands back one signed-in core with a connection that is already authorised. `ping` is bound to
 * this first `id`, which matters in tests that later add the same business again under another id.
 */
async function connected() {
  const core = await startSignedIn();
  const { business, euros } = addCompanyBusiness(core);
  const id = await connectRevolut(core, core.mcId, business);
  return { core, business, euros, id, ping: () => core.clock.run(core.bridge.bankPingSession(id)) };
}

test('openssl accepts the certificate', () => {
  const clock = startClock();
  // With a clock that starts in June 2025, eleven years give the `notAfter` in June 2036 that is
  // checked below.
  const made = generateSelfSignedCertificate({ commonName: 'Tolvik', organization: 'Aurelia', years: 11 });
  const file = join(temporaryFolder(), 'certificate.pem');
  writeFileSync(file, made.certificatePem);
  // The file is passed twice, as authority and as the certificate to verify, because a self-signed
  // certificate is its own issuer. `-attime` takes seconds while the clock counts milliseconds,
  // hence the division; without it openssl would judge by the real date and not by the test's.
  const verdict = execFileSync('openssl', [
    'verify',
    '-attime',
    String(clock.now() / SECOND_MS),
    '-CAfile',
    file,
    file,
  ]);
  expect(verdict.toString()).toContain('OK');
  expect(made).toMatchObject({ subject: 'O=Aurelia, CN=Tolvik', notAfter: 'Jun 15 09:55:00 2036 GMT' });
  // The certificate can vouch for itself but is not marked as an authority for others.
  expect(new X509Certificate(made.certificatePem).ca).toBe(false);
  // Text that cannot be read as a certificate gives null and does not throw; `pendingCertificate`
  // in the connector relies on this.
  expect(describeCertificate('no certificate')).toBeNull();
});

test.each(['bankDisconnectConnection', 'bankLogout'] as const)(
  'a company’s bank stays disconnected (%s) until it is connected again, which needs no new consent',
  async (disconnect) => {
    const { core, id } = await connected();
    await core.clock.run<unknown>(core.bridge[disconnect](id));
    // Fetches the shared keys again straight after the disconnect, to prove that keys held
    // elsewhere do not bring the connection back by themselves.
    await refreshSetupKeys(id, true);
    expect(await core.bridge.bankConnectorStatus(id)).toMatchObject({ connected: false, disconnected: true });
    // The call is not wrapped in `withConsent`, so nothing here would answer a consent window: it
    // has to succeed without one.
    expect(await core.clock.run(core.bridge.bankConnectorAuthorize(id))).toMatchObject({ connected: true });
    expect(isDisconnected(id)).toBe(false);
  },
);

// The first two endings happen on this computer, the third at the bank. From all three, adding the
// business again must lead to the same result.
test.each(['disconnected', 'signed out', 'revoked'])(
  'a business that was %s and is then added anew is one bank again, connected, and counts once',
  async (end) => {
    const { core, business, id, ping } = await connected();
    if (end === 'disconnected') await core.clock.run(core.bridge.bankDisconnectConnection(id));
    if (end === 'signed out') await core.clock.run(core.bridge.bankLogout(id));
    if (end === 'revoked') business.revokeAccess();
    // Proves that the ending took effect; without this check the later success could come from a
    // connection that had not ended at all.
    expect(await ping()).toBe(false);
    // Adding the business again answers another id, yet the overview below lists the first `id` as
    // the one Revolut connection.
    expect(await connectRevolut(core, core.mcId, business)).not.toBe(id);
    const { totals, connections } = await core.bridge.bankEntityOverview(core.mcId);
    // The one euro account holds 10,000. Were the old and the new connection both counted, the
    // total would read 20,000.
    expect(totals).toEqual({ EUR: 10_000 });
    expect(connections.filter(({ kind }) => kind === 'revolut')).toMatchObject([
      { mcId: id, state: 'connected', lease: 'held' },
    ]);
    // `ping` still asks under the first id, so this shows that the old connection works again and
    // not merely that a new one does.
    expect(await ping()).toBe(true);
  },
);

test('once signed out, a bank has the balance that a colleague’s Mac reads', async () => {
  const { core, id } = await connected();
  const [account] = await core.clock.run(core.bridge.bankAccounts(id));
  await core.clock.run(core.bridge.bankLogout(id));
  // Overwrites the stored balance as another computer's reading would. The value 777 differs from
  // the bank's own balance, so finding it below proves that a signed-out bank answers from the
  // stored accounts. Had no account been read, the empty list would make the next expectation
  // fail.
  saveWalletAccounts(id, account ? [{ ...account, amount: 777 }] : []);
  expect(await core.clock.run(core.bridge.bankAccounts(id))).toMatchObject([{ amount: 777 }]);
});

test('the guide leads from a certificate to a connection that the company shares and a restart keeps', async () => {
  const core = await startSignedIn();
  const { business } = addCompanyBusiness(core);
  const { id, clientId } = await addCertificate(core, core.mcId, business);
  // The set-up was already begun by `addCertificate`, so starting again resumes it under the same
  // id and makes no second one.
  expect(await core.bridge.bankRevolutStart(core.mcId)).toEqual({ ok: true, managedClientId: id, resumed: true });
  expect(await core.bridge.bankRevolutCopy(id, 'address')).toBe(false);
  expect(await core.bridge.bankRevolutCopy(id, 'certificate')).toBe(true);
  // Compared after trimming, because the PEM held by the business may end in a line break that the
  // copied text lacks.
  expect(core.host.machine.clipboard).toBe(business.state.clients[0]?.certificatePem.trim());
  expect(await core.bridge.bankRevolutPrepare(id)).toMatchObject({ step: 'clientId', sharedWithCompany: true });
  // The blank in front and the line break behind imitate a careless copy; the Client ID must come
  // back without them.
  core.host.machine.clipboard = ` ${clientId}\n`;
  expect(await core.bridge.bankRevolutClipboard()).toBe(clientId);

  // Sets the mark first, so that the check after connecting proves that a successful connect
  // removes it.
  markDisconnected(id);
  const answer = await withConsent(core, core.bridge.bankRevolutConnect(id, clientId));
  expect(answer).toMatchObject({ ok: true, kept: 'network', status: { connected: true, setupByTolvik: true } });
  expect(isDisconnected(id)).toBe(false);
  // What the network keeps for the company must be the very refresh token that the bank issued, or
  // a colleague's computer could not use it.
  const [kept] = core.sandbox.network.setupKeys.of(DEMO_COMPANIES.aurelia.uid);
  expect(kept?.value.refresh_token).toBe(business.state.clients[0]?.refreshToken);
  // A connected bank cannot be reset. The same call succeeds further down, once `bankLogout` has
  // ended the connection.
  expect(await core.bridge.bankRevolutReset(id)).toMatchObject({ ok: false });

  // Gives work that is still running in the background time to finish before the restart cuts it
  // off.
  await core.clock.advance(10 * SECOND_MS);
  await refreshSetupKeys(id, true);
  await core.restart();
  // After the restart and a further hour the connection has to work from what was stored, without
  // anyone approving access again.
  await core.clock.jump(HOUR_MS);
  expect(await core.clock.run(core.bridge.bankPingSession(id))).toBe(true);
  // Neither token text nor key material may have reached the log during the whole flow, restart
  // included.
  expect(core.logText()).not.toMatch(/oa_|PRIVATE KEY/);

  await core.bridge.bankLogout(id);
  expect(await core.bridge.bankRevolutReset(id)).toEqual({ ok: true });
  const certificatePem = business.state.clients[0]?.certificatePem.trim() ?? '';
  // A reset leads back to the step in Revolut but shows the same certificate, so the one already
  // added there remains usable.
  expect(await core.bridge.bankRevolutPrepare(id)).toMatchObject({
    step: 'revolut',
    certificatePem: expect.stringContaining(certificatePem),
  });

  // The service still holds the consent, so no window opens.
  const again = await core.clock.run(core.bridge.bankRevolutConnect(id, clientId));
  expect(again).toMatchObject({ ok: true, kept: 'network', status: { connected: true } });
  await core.clock.advance(10 * SECOND_MS);
});

test('a consent that is denied, closed or left alone loses nothing', async () => {
  const core = await startSignedIn();
  const { id, clientId } = await addCertificate(core, core.mcId, addCompanyBusiness(core).business);
  type Window = Awaited<ReturnType<typeof consentWindow>>;
  // Each row holds the act that ends the consent, the message expected and the value of `plan`. A
  // redirect with `error=no` puts the reason in brackets; a redirect without a query, here caught
  // as a new window, has no reason to show. Five minutes is exactly the connector's time limit,
  // and that is the one ending with `plan` false.
  const endings: [(window: Window) => unknown, string, boolean][] = [
    [
      (window) => window.navigate(`${REVOLUT_REDIRECT_URI}?error=no`),
      'Revolut Business did not grant access (no).',
      true,
    ],
    [(window) => window.options.onNewWindow?.(REVOLUT_REDIRECT_URI), 'Revolut Business did not grant access.', true],
    [(window) => window.close(), 'Authorisation window closed before access was granted.', true],
    [() => core.clock.advance(5 * MINUTE_MS), 'Revolut Business authorisation timed out.', false],
  ];
  for (const [end, text, plan] of endings) {
    // Not awaited yet: the call settles only after its window has ended, so awaiting it here would
    // block the loop before `end` could run.
    const call = core.bridge.bankRevolutConnect(id, clientId);
    const window = await consentWindow(core);
    await end(window);
    expect(await call).toEqual({ ok: false, stage: 'consent', text, plan });
    // The window is closed after each ending, also those in which nobody closed it, because
    // `captureConsentCode` closes it in its `finally`.
    expect(window.isClosed()).toBe(true);
  }
  // After four failed attempts the same connection is authorised without a new certificate or
  // Client ID.
  expect(await withConsent(core, core.bridge.bankConnectorAuthorize(id))).toMatchObject({ connected: true });
  await core.clock.advance(10 * SECOND_MS);
});

test('somebody else’s business is refused before any history is read', async () => {
  const core = await startSignedIn();
  const { id, clientId } = await addCertificate(core, core.mcId, addCompanyBusiness(core, 'Other Owners Ltd').business);
  const answer = await withConsent(core, core.bridge.bankRevolutConnect(id, clientId));
  expect(answer).toMatchObject({ ok: false, stage: 'ownership' });
  await core.clock.advance(10 * SECOND_MS);

  // The consent reached the service before the refusal, and comes back from there after a new start.
  await core.bridge.bankRevolutReset(id);
  // No window is answered this time, so the consent comes from the service. Ownership has to be
  // checked on this path as well, or a reset would be a way past the refusal.
  const again = await core.clock.run(core.bridge.bankRevolutConnect(id, clientId));
  expect(again).toMatchObject({ ok: false, stage: 'ownership' });
  await core.clock.advance(10 * SECOND_MS);
  // An empty list of requests shows that the refusal came before the first page of transactions
  // was asked for, in both attempts.
  expect(core.sandbox.requests(`${API}/api/1.0/transactions`)).toEqual([]);
  expect(await core.bridge.bankIsLoggedIn(id)).toBe(false);
});

test('2,500 transactions arrive once each, with requests a second apart', async () => {
  const { core, business, euros, id } = await connected();
  for (const minutes of range(2500)) {
    // One transaction a minute going back from now, so the 2,500 of them span about 41 hours and
    // 40 minutes and have distinct times.
    const created_at = new Date(core.clock.now() - minutes * MINUTE_MS).toISOString();
    business.addTransaction({ type: 'fee', created_at, legs: [{ account_id: euros.id, amount: -1, currency: 'EUR' }] });
  }
  const before = core.sandbox.requests(API).length;
  // Left running while the clock is moved by hand; it is awaited only after the spacing has been
  // measured.
  const sync = core.bridge.bankSyncHistory(id);
  const sent: number[] = [];
  // The steps add up to 0, 999, 1,000, 1,999, 2,000 and 3,000 ms. One request has left at 0 and
  // still only one at 999; the second leaves at 1,000, the third at 2,000 and the fourth at 3,000.
  for (const step of [0, 999, 1, 999, 1, 1000]) {
    await core.clock.advance(step);
    sent.push(core.sandbox.requests(API).length - before);
  }
  expect(sent).toEqual([1, 1, 2, 2, 3, 4]);
  await core.clock.run(sync);
  // Exactly 2,500 stored rows: a gap between two pages would give fewer, and a transaction stored
  // twice would give more.
  expect(countStored(id)).toBe(2500);
});

test('a voided token is refreshed, a 429 is waited out, and after a revocation no request leaves', async () => {
  const { core, business, id, ping } = await connected();
  // Voids the access token at the bank only. The connector still believes in its copy, so the ping
  // succeeds only if the refusal leads to a new token and a second try.
  for (const client of business.state.clients) client.access = null;
  expect(await ping()).toBe(true);

  // Requests are kept a second apart, so this pause keeps that spacing out of the time measured
  // next.
  await core.clock.advance(SECOND_MS);
  const startedAt = core.clock.now();
  core.sandbox.failNext(`${API}/api/1.0/accounts`, { status: 429, headers: { 'Retry-After': '120' } });
  expect(await ping()).toBe(true);
  // The bank asks for 120 seconds but the wait is one minute, so a long `Retry-After` is capped.
  expect(core.clock.now() - startedAt).toBe(MINUTE_MS);

  business.revokeAccess();
  expect(await ping()).toBe(false);
  // The first ping after the revocation may still reach the bank and learn of it. From then on the
  // count must stand still, which the second ping proves.
  const sent = core.sandbox.requests(API).length;
  expect(await ping()).toBe(false);
  expect(core.sandbox.requests(API)).toHaveLength(sent);
  expect(await core.bridge.bankConnectorStatus(id)).toMatchObject({ connected: false, needsAuthorise: true });
  // A new consent lifts the block: `authorize` clears the dead mark once the new tokens are
  // stored.
  expect(await withConsent(core, core.bridge.bankConnectorAuthorize(id))).toMatchObject({ connected: true });
  await core.clock.advance(10 * SECOND_MS);
});

test('access is renewed also where this computer’s clock is some minutes behind', async () => {
  const { core, business, ping } = await connected();
  core.sandbox.revolut.clockSkewMs = 4 * MINUTE_MS;
  // Without a valid access token the ping has to request a new one, the step in which a difference
  // between the two clocks would matter.
  for (const client of business.state.clients) client.access = null;
  expect(await ping()).toBe(true);
});

test('typed credentials keep the tokens only for the same identity', async () => {
  const { core, id } = await connected();
  const privateKeyPem = revolutSecrets(id)?.revolut.privateKeyPem;
  const configure = core.bridge.bankConnectorConfigure;
  // Input is checked before anything is saved, so the connection is still intact for the next
  // call.
  await expect(configure(id, { privateKeyPem: 'no key' })).rejects.toThrow('not a readable RSA private key');
  // Key and environment are the stored ones and the Client ID is left out, which keeps the stored
  // one. The identity is unchanged, so the tokens stay.
  expect(await configure(id, { privateKeyPem, environment: 'production' })).toMatchObject({ connected: true });
  // Another environment is another identity: the tokens go, while Client ID and key remain, hence
  // configured but not connected.
  expect(await configure(id, { environment: 'sandbox' })).toMatchObject({ configured: true, connected: false });
  await core.bridge.bankConnectorForget(id);
  // After `bankConnectorForget` there is nothing to fall back on, and the Client ID is the first
  // field to be missed.
  await expect(configure(id, {})).rejects.toThrow('Client ID is required.');
});

// Each row gives a status, a code and the part of the outcome that must match. The two 403 rows
// show that the status alone does not decide: the code tells a missing role from a missing
// sign-in.
test.each([
  [503, null, { kind: 'mac-only', why: 'cannot-store' }],
  [405, null, { kind: 'mac-only', why: 'older' }],
  [403, 2095, { text: expect.stringContaining('Your role') }],
  [403, 2092, { text: expect.stringContaining('Sign in') }],
  [422, 2273, { startAgain: true }],
  [0, null, { text: expect.stringContaining('Nothing was lost') }],
])('handing the keys over: status %i with code %s', (status, code, outcome) => {
  expect(selfOutcome({ status, code, message: '', data: null })).toMatchObject(outcome);
});

// Two uids of the demo company, 64 hexadecimal characters and a text with punctuation: long,
// id-like values that must not be offered as a Client ID.
test.each([
  DEMO_COMPANIES.aurelia.uid,
  DEMO_COMPANIES.aurelia.connectionUid,
  'ab12'.repeat(16),
  'client.id:1234567890123456',
])('the clipboard’s %s is no Client ID', (copied) => expect(clipboardClientId(copied)).toBeNull());
