/*
 * Runs the vault transport against a sandboxed service and a test clock. `clock.run` sees a call
 * through its waits, so pacing and retries show up as exact differences of `now()`, while the
 * sandbox injects failures and counts requests.
 */
import { expect, test } from 'vitest';
import { sha256Hex } from '#core/base/hash';
import { updateSession } from '#core/identity/session-store';
import type { SeenRequest } from '#sandbox/frame/traffic';
import { now } from '#shared/clock';
import { range } from '#shared/collections';
import { MINUTE_MS } from '#shared/days';
import { record, texts } from '#shared/values';
import { startSignedIn } from '#testing/sign-in';
import { AURELIA } from '#testing/sync-log';
import { networkTransport } from './transport';

test('hashes are asked about in slices, a second and a half apart', async () => {
  const { mcId, clock, sandbox } = await startSignedIn();
  const hashes = range(4500).map((index) => sha256Hex(String(index)));
  const start = now();
  expect(await clock.run(networkTransport(mcId).have(hashes))).toEqual(hashes);
  expect(sandbox.requests('POST /vault/have')).toHaveLength(3);
  // Slices of 2000, 2000 and 500 make three requests; the first starts at once, so only two gaps
  // of 1.5 s pass.
  expect(now() - start).toBe(3000);
});

// A 503 is tried again after 4, 12 and 30 s, 46 s in all, and the pacing gap has run out by each
// retry. A 400 is final. A 404 is asked once more by `latest` itself, after the bare 1.5 s gap.
test.each([
  { status: 503, attempts: 4, waited: 46_000 },
  { status: 400, attempts: 1, waited: 0 },
  { status: 404, attempts: 2, waited: 1500 },
])('a lasting $status fails after $attempts attempt(s)', async ({ status, attempts, waited }) => {
  const { mcId, clock, sandbox } = await startSignedIn();
  sandbox.failNext('GET /vault/latest', { status, body: { message: 'No.' }, times: 4 });
  const start = now();
  const failure = { name: 'VaultError', status, message: `vault latest: HTTP ${status} No.` };
  await expect(clock.run(networkTransport(mcId).latest())).rejects.toMatchObject(failure);
  expect(sandbox.requests('GET /vault/latest')).toHaveLength(attempts);
  expect(now() - start).toBe(waited);
});

test('a person whose sign-in has expired hears so at once', async () => {
  const { mcId, clock } = await startSignedIn();
  updateSession({ state: 'expired' });
  const start = now();
  // A credential gap leaves the retry loop at once; otherwise this would take the full 46 s.
  await expect(clock.run(networkTransport(mcId).latest())).rejects.toThrow('Sign in');
  expect(now() - start).toBe(0);
});

test('bytes are sent only under their own hash, and a batch tells got from missing', async () => {
  const { mcId, clock } = await startSignedIn();
  const transport = networkTransport(mcId);
  const bytes = Buffer.from('line\nfeeds\n');
  const [sha, other] = [sha256Hex(bytes), sha256Hex('other')];
  // The hash is checked before any request, so this needs no clock.
  await expect(transport.put(other, 'file', 'documents', bytes)).rejects.toThrow('bytes do not match');
  await clock.run(transport.put(sha, 'file', 'documents', bytes));
  expect(await clock.run(transport.getMany([sha, other]))).toEqual({
    got: new Map([[sha, bytes]]),
    missing: new Set([other]),
  });
});

test('over a line that breaks before all of them are there, blobs come a few at a time', async () => {
  const { mcId, clock, sandbox } = await startSignedIn();
  const wanted = range(30).map((index) => sandbox.network.vault.putFile(AURELIA, `scan ${index}`));
  // All 30 are asked for first and break; the size then restarts at 1 and doubles to 2 and 4,
  // until 8 breaks again. Each such round brings 7 blobs.
  const isLong = ({ path, json }: SeenRequest) => path.endsWith('/fetch') && texts(record(json).hashes).length > 6;
  sandbox.failNext(isLong, { status: 0, times: 100 });
  const start = now();
  const came = new Set<string>();
  while (came.size < wanted.length) {
    // The batch size is kept per run, not per transport, so a new transport carries on from it.
    const { got } = await clock.run(networkTransport(mcId).getMany(wanted.filter((sha) => !came.has(sha))));
    for (const sha of got.keys()) came.add(sha);
  }
  expect(now() - start).toBeLessThan(MINUTE_MS);
});
