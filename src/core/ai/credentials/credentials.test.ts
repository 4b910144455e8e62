/*
 * Checks which credential a model call ends up with, by running real calls against a sandbox that
 * stands in for the network service, the issuer and the vendor. Each test starts freshly signed in
 * as a manager with two companies. It then bends the sandbox, calls through `runMessage` or
 * `credentialFor`, and looks at the result, the requests that arrived and the log. The clock is
 * moved by hand, so expiry and remembered failures are tested without waiting.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { runMessage } from '#core/ai/messages';
import { readerState } from '#core/ai-jobs/background-reader';
import { backgroundIdle } from '#core/base/background';
import { withCompany } from '#core/identity/company-context';
import { refreshSetupKeys } from '#core/identity/provided-keys';
import { categorizeStored } from '#core/ledger/categorize';
import { upsertTransactions } from '#core/ledger/transactions';
import { DEMO_COMPANIES } from '#sandbox/demo/people';
import { certificatePdf } from '#sandbox/model/samples/certificate';
import { contractPdf } from '#sandbox/model/samples/contract';
import { SECOND_MS } from '#shared/days';
import { bankTransaction } from '#testing/fixtures/bank-records';
import { temporaryFolder } from '#testing/folder';
import { signIn, startSignedIn } from '#testing/sign-in';
import { credentialFor } from './index';

const PASS = 'POST /thistlecomb/ai/pass';

let core: Awaited<ReturnType<typeof startSignedIn>>;
/**
 * The pass is the first hop of a mint, so this counts the mints started, including those that
 * failed.
 */
const passes = (): number => core.sandbox.requests(PASS).length;
const ping = () => runMessage({ userText: 'ping' });

/**
 * Fails the next pass request only; the one after it is answered normally again. Without a code,
 * the status alone decides the kind of refusal.
 */
function refusePass(status: number, code: number | null = null): void {
  core.sandbox.failNext(PASS, { status, body: { error: { innererror: { code } } } });
}

beforeEach(async () => {
  core = await startSignedIn({ as: 'manager', companies: ['aurelia', 'boreas'] });
});

// The three calls at once share one mint under way. A token living 600 seconds is kept for 540,
// less the margin of 60: at 539 it is still used, and one second later a second pass is fetched.
test('callers share one token until a minute before it expires', async () => {
  await Promise.all([ping(), ping(), ping()]);
  await backgroundIdle();
  await core.clock.jump(539 * SECOND_MS);
  await ping();
  expect(passes()).toBe(1);
  await core.clock.jump(SECOND_MS);
  await ping();
  expect(passes()).toBe(2);
  for (const token of core.sandbox.model.federation.tokens.keys()) expect(core.logText()).not.toContain(token);
});

// The third call has no company of its own, so the choice falls to the company of the latest mint,
// boreas, and not back to the first in the list.
test('the token is for the company being worked on, and afterwards for the last one', async () => {
  await ping();
  await withCompany(core.mcIdOf('boreas'), ping);
  await ping();
  const { aurelia, boreas } = DEMO_COMPANIES;
  expect(core.sandbox.model.calls.map((call) => call.company)).toEqual([aurelia.uid, boreas.uid, boreas.uid]);
});

// The cache key carries the person, so the manager's token is not found for the supplier, who is
// then refused in their own right.
test('a colleague who signs in next is not given the token', async () => {
  await ping();
  await signIn(core, core.sandbox, 'supplier');
  await expect(withCompany(core.mcId, ping)).rejects.toThrow("Your role can't use Tolvik's AI for this company.");
});

test('a refused token is renewed, but only once in a call', async () => {
  await ping();
  core.sandbox.model.federation.tokens.clear();
  expect(await ping()).toBe('ok');
  // Both the first attempt and the one with a renewed token are refused, so the error reaches the
  // caller. The passes add up to three: the first call, the renewal after the tokens were cleared,
  // and this single renewal.
  core.sandbox.failNext('POST /v1/messages', { status: 401, times: 2 });
  await expect(ping()).rejects.toMatchObject({ status: 401 });
  expect(passes()).toBe(3);
});

// The first row has a status and a code from different rules: 403 matches the earlier rule, so
// code 2241 does not switch federation off. The second is decided by its code, the third by a
// success without a pass, and the last matches no rule.
test.each([
  [403, 2241, "Your role can't use Tolvik's AI for this company."],
  [400, 2243, "Tolvik's AI is busy just now — wait a few minutes and try again."],
  [200, null, "Tolvik's AI sign-in service isn't answering — try again in a few minutes."],
  [409, null, "Tolvik's AI could not be reached — check the internet connection and try again."],
])('a pass answer of %d ends the call despite a stored key, and is remembered', async (status, code, sentence) => {
  await core.bridge.claudeSetKey(core.sandbox.model.apiKey);
  refusePass(status, code);
  await expect(credentialFor()).rejects.toThrow(sentence);
  await expect(credentialFor()).rejects.toThrow(sentence);
  // The second call was answered from the remembered failure. That lasts 30 seconds, so after the
  // jump the next call tries again and gets a token.
  expect(passes()).toBe(1);
  await core.clock.jump(30 * SECOND_MS);
  expect(await credentialFor()).toMatchObject({ kind: 'bearer' });
});

test('when the service has switched federation off, the stored key is used', async () => {
  await core.bridge.claudeSetKey(core.sandbox.model.apiKey);
  // The app has not heard of the change yet and still tries for a token; the refusal alone must
  // lead it to the key. Only the refresh below makes it report federation as off.
  core.sandbox.network.features.delete('ai_federation');
  expect(await credentialFor()).toMatchObject({ kind: 'key' });
  await core.bridge.companiesRefresh();
  expect(await core.bridge.claudeStatus()).toMatchObject({ configured: true, federated: false });
  expect(core.logText()).toContain('the key path is used again');
});

test('the pass is never sent to another issuer', async () => {
  core.sandbox.model.federation.assertionUrl = 'https://elsewhere.example/v1/assertion';
  await expect(credentialFor()).rejects.toMatchObject({ status: 503 });
  // The foreign address is rejected before the hop, so no request carrying the pass goes out.
  expect(core.sandbox.requests('POST /v1/assertion')).toEqual([]);
});

test('a key that is set up for one company reads its contracts, certificates and merchants', async () => {
  const { bridge, clock, host, sandbox } = core;
  const mcId = core.mcIdOf('boreas');
  // With federation off, only the key set up below can make the calls succeed.
  sandbox.network.features.delete('ai_federation');
  await bridge.companiesRefresh();
  const keys = sandbox.network.setupKeys.of(DEMO_COMPANIES.boreas.uid);
  keys.push({ kind: 'claude', value: { api_key: sandbox.model.apiKey } });
  await refreshSetupKeys(mcId, true);
  expect(readerState().setUp).toBe(true);
  expect(await bridge.claudeStatus(mcId)).toMatchObject({ configured: true });
  // The key must not count for the other company.
  expect(await bridge.claudeStatus(core.mcId)).toMatchObject({ configured: false });

  // Queues one answer for the file picker, so it has to run before the call that opens it.
  const choose = (bytes: Buffer) => {
    const path = join(temporaryFolder(), 'Scan.pdf');
    writeFileSync(path, bytes);
    host.answers.openFiles.push([path]);
  };
  choose(await contractPdf());
  expect(await clock.run(bridge.payrollContractExtract(mcId))).toMatchObject({ fields: { monthlyAmount: 3000 } });
  choose(await certificatePdf());
  expect(await clock.run(bridge.crewCertificateScan(mcId))).toMatchObject({ fields: { type: 'medical' } });
  upsertTransactions(mcId, [bankTransaction({ partnerName: 'Marina Q' })]);
  expect(await clock.run(categorizeStored(mcId, { origin: 'user' }))).toEqual({ classified: 1 });
});
