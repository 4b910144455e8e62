/*
 * Runs the client's calls against a sandboxed network service and checks both the answers and the
 * requests that went out. Each test starts its own core, signed in or not, then bends the service:
 * a shifted clock, a forced failure, a held or slow answer, or a `probe` route whose reply and
 * required ability the test sets. The recorded requests show how often a call was sent, or that it
 * was not sent at all. `http` sends what it is given once, while the person calls may sign and
 * send again after a clock refusal.
 */
import { describe, expect, test } from 'vitest';
import { add } from '#core/store/managed-clients';
import { DEMO_COMPANIES } from '#sandbox/demo/people';
import { refuse } from '#sandbox/network/refusals';
import { MAKER_SITE_URL } from '#shared/addresses';
import { MINUTE_MS } from '#shared/days';
import { startCore } from '#testing/core';
import { startSignedIn } from '#testing/sign-in';
import { slowly } from '#testing/slow-answer';
import { HTTP_TIMEOUT_MS, http, personCall, personDownload, personHeaders, personRequest } from './client';
import { signedCall } from './company-calls';
import { companyUrl, personUrl } from './endpoint';
import { NeedsSignIn, SIGN_IN_EXPIRED } from './errors';
import { deviceId } from './installation';

const { uid } = DEMO_COMPANIES.aurelia;

test('only requests to the network service carry the identity headers, and the caller’s own win', async () => {
  const { sandbox } = await startCore();
  // Both fetches get a 404, since only the headers that they carried matter here.
  sandbox.failNext(() => true, { status: 404, times: 2 });
  await fetch(new Request(personUrl('me'), { headers: { 'x-tolvik-app': 'mine' } }));
  await fetch(MAKER_SITE_URL);
  const [ours, foreign] = sandbox.requests();
  expect(ours?.headers).toMatchObject({
    'x-tolvik-app': 'mine',
    'x-tolvik-device': deviceId(),
    'x-tolvik-kinds': 'personal',
  });
  expect(foreign?.headers).not.toHaveProperty('x-tolvik-device');
});

describe('a person-signed call', () => {
  test('is signed again, once, when the service’s clock is ten minutes off', async () => {
    const { sandbox } = await startSignedIn();
    sandbox.network.clockSkewMs = 10 * MINUTE_MS;
    expect((await personCall('GET', personUrl('me'), null)).status).toBe(200);
    // The first 200 belongs to the sign-in; the call itself made the 401 and the re-signed 200.
    expect(sandbox.requests('/me').map(({ status }) => status)).toEqual([200, 401, 200]);

    // Three failures are queued but only two are used, 3 + 2 = 5 requests, so a second clock
    // refusal is handed back. The code comes as a string and is still answered as a number.
    sandbox.failNext('/me', { status: 401, body: { error: { innererror: { code: '2092' } } }, times: 3 });
    expect(await personCall('GET', personUrl('me'), null)).toMatchObject({ status: 401, code: 2092 });
    expect(sandbox.requests('/me')).toHaveLength(5);
  });

  test('is refused when it is replayed or altered', async () => {
    await startSignedIn();
    const url = personUrl('session/renew?a=1');
    // Signs anew on each use, so that the altered requests below are refused for their change and
    // not as repeats of an earlier one.
    const signed = () => ({ method: 'POST', headers: personHeaders(null, 'POST', url, '{}'), body: '{}' });
    const request = signed();
    expect((await http(url, request)).status).toBe(200);
    expect(await http(url, request)).toMatchObject({ status: 401, code: 2091 });
    expect(await http(url, { ...signed(), body: '{"a":1}' })).toMatchObject({ status: 401, code: 2091 });
    // The signature was made for `a=1`, so it covers the query as well as the path.
    expect(await http(personUrl('session/renew?a=2'), signed())).toMatchObject({ status: 401, code: 2091 });
  });

  test('reaches a company’s route only with the ability that it needs', async () => {
    const { mcId, sandbox } = await startSignedIn({ as: 'captain' });
    // The letter outside ASCII checks that the signed body and the bytes sent agree.
    const probe = () => signedCall(mcId, 'POST', 'probe', 'probe', { a: 'é' });
    expect((await probe()).data).toEqual({ a: 'é' });
    sandbox.network.probe.need = 'payroll.read';
    expect(await probe()).toMatchObject({ status: 403, code: 2095 });
  });

  test('is never sent without a signed-in person', async () => {
    const { sandbox } = await startCore();
    const { id } = add({ label: 'Local', crm_email: 'a@b.example', tolvik_uid: uid });
    // With nobody signed in, this is stopped by the sign-in gate in `ensureKeyRegistered`, before
    // any key is looked for.
    await expect(signedCall(id, 'GET', 'records', 'records')).rejects.toThrow(
      'Sign in to Tolvik to share your changes',
    );
    // These two turn other failures into status 0, but `NeedsSignIn` must still be thrown.
    await expect(personRequest('GET', personUrl('me'), null)).rejects.toThrow(NeedsSignIn);
    await expect(personDownload(personUrl('me'), null)).rejects.toThrow(NeedsSignIn);
    expect(sandbox.requests()).toEqual([]);
  });

  test('that is refused for an expired sign-in says so, whatever words the service has for it', async () => {
    const { sandbox } = await startSignedIn();
    const body = { message: 'Not today.', error: { innererror: { code: 2090 } } };
    sandbox.failNext('/me', { status: 401, body });
    expect(await personRequest('GET', personUrl('me'), null)).toMatchObject({ message: SIGN_IN_EXPIRED });
  });

  test('answers status 0 through personRequest when no answer comes in time', async () => {
    const { sandbox, clock } = await startSignedIn();
    const held = sandbox.hold('/me');
    const answer = personRequest('GET', personUrl('me'), null);
    // The clock may move only once the request is waiting at the service, so that what runs out is
    // the wait for its answer.
    await held.arrived;
    await clock.advance(HTTP_TIMEOUT_MS);
    expect(await answer).toMatchObject({ status: 0, data: null, message: 'The request timed out.' });
    held.release();
  });
});

test('a download brings the file with its name, and JSON is a refusal', async () => {
  const { sandbox } = await startSignedIn();
  sandbox.network.probe.answer = ({ query: { disposition } }) =>
    disposition
      ? new Response('bytes', { headers: { 'content-disposition': disposition } })
      : refuse(404, 2999, 'No such file.');
  const download = (disposition: string) =>
    personDownload(companyUrl(uid, `probe?${new URLSearchParams({ disposition })}`), uid);
  // The first download is refused for its timestamp and signed again, which covers the resend
  // inside `personDownload` too.
  sandbox.network.clockSkewMs = -10 * MINUTE_MS;
  // When both forms are present, `filename*` wins over `filename`, and its `%C3%A9` is decoded to
  // é.
  expect(await download(`attachment; filename="a.pdf"; filename*=UTF-8''Invoice%20%C3%A9.pdf`)).toMatchObject({
    status: 200,
    bytes: Buffer.from('bytes'),
    name: 'Invoice é.pdf',
  });
  // `% p` is no valid escape, so decoding throws and the name is kept as it came.
  expect((await download('attachment; filename="100% paid.pdf"')).name).toBe('100% paid.pdf');
  expect(await download('')).toMatchObject({ status: 404, bytes: null, code: 2999 });
});

test('a file comes down for as long as it moves', async () => {
  const { sandbox, clock } = await startSignedIn();
  sandbox.network.probe.answer = () => slowly(clock, new Response('%PDF-1.7 the registry’s paper'));
  // Matching both the start and the end shows that the slow answer was read whole.
  expect((await personDownload(companyUrl(uid, 'probe'), uid)).bytes?.toString()).toMatch(/^%PDF.*paper$/);
});
