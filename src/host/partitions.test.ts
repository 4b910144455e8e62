/*
 * Checks the cookie jars against real files, a controlled clock and a sandboxed web server: what
 * is stored and under which key, which addresses receive a cookie, and what a redirect takes
 * along. Jars come from partitionsIn, which starts afresh on every call, so a cookie can pass from
 * one call to the next only through the folder.
 */
import { randomBytes } from 'node:crypto';
import { readdirSync } from 'node:fs';
import { Hono } from 'hono';
import { expect, onTestFinished, test } from 'vitest';
import { startSandbox } from '#sandbox/sandbox';
import { now } from '#shared/clock';
import { startClock } from '#testing/clock';
import { temporaryFolder } from '#testing/folder';
import { parseSetCookie } from './cookies';
import { createPartitions } from './partitions';
import { createSecureStorage } from './secure-storage';

const BANK = 'https://portal.bank.example.com';
const TOKEN = { name: 'COToken', value: 'secret' };

function partitionsIn(folder: string, key: Buffer | null) {
  return createPartitions(
    () => folder,
    createSecureStorage(() => key),
  );
}

test('a lasting partition comes back under its own key only, and is never written without one', async () => {
  const [folder, key] = [temporaryFolder(), randomBytes(32)];
  await partitionsIn(folder, null)('persist:../bank').setCookie(BANK, TOKEN);
  await partitionsIn(folder, key)('in-memory').setCookie(BANK, TOKEN);
  // Neither a lasting name without a key nor a name without the persist prefix leaves a file.
  expect(readdirSync(folder)).toEqual([]);

  await partitionsIn(folder, key)('persist:../bank').setCookie(BANK, TOKEN);
  expect(await partitionsIn(folder, key)('persist:../bank').cookies(BANK)).toMatchObject([TOKEN]);
  expect(await partitionsIn(folder, key)('persist:other').cookies(BANK)).toEqual([]);
  // Decryption under a different key fails and reads as an empty jar, not as an error.
  expect(await partitionsIn(folder, randomBytes(32))('persist:../bank').cookies(BANK)).toEqual([]);

  await partitionsIn(folder, key)('persist:../bank').clear();
  expect(readdirSync(folder)).toEqual([]);
});

test('a cookie goes to its own host, over https when secure, until it expires', async () => {
  const clock = startClock();
  const jar = partitionsIn(temporaryFolder(), null)('bank');
  // Expiry is in seconds and the clock in milliseconds, so the advance by 60,000 below lands
  // exactly on it, and the cookie is already gone at that moment.
  await jar.setCookie(BANK, { ...TOKEN, secure: true, expiresAt: now() / 1000 + 60 });
  await jar.setCookie(BANK, { name: 'wide', value: '1', domain: '.bank.example.com' });
  const names = async (url: string) => (await jar.cookies(url)).map(({ name }) => name);

  expect(await names(`${BANK}/api/client`)).toEqual(['COToken', 'wide']);
  expect(await names('http://portal.bank.example.com')).toEqual(['wide']);
  expect(await names('https://sub.portal.bank.example.com')).toEqual(['wide']);
  // The host ends in the same letters as the cookie's domain, but not after a dot, so it is no
  // subdomain.
  expect(await names('https://otherbank.example.com')).toEqual([]);
  await clock.advance(60_000);
  expect(await names(BANK)).toEqual(['wide']);
});

test.each([
  [BANK, 'a=1; Domain=bank.example.com', { domain: '.bank.example.com', expiresAt: null }],
  ['https://portal.tolvik.example', 'a=1; Domain=tolvik.example', { domain: '.tolvik.example' }],
  [BANK, 'a=1; Max-Age=0', { expiresAt: 0 }],
  [BANK, 'a=1; Domain=evil.example.com', null],
  [BANK, 'a=1; Domain=com', null],
])('%s sets "%s"', (url, line, expected) => {
  // A null expectation means that the whole line is refused, as for a domain that does not cover
  // the host or is a bare top-level one.
  expect(parseSetCookie(line, new URL(url))).toEqual(expected && expect.objectContaining(expected));
});

test('a redirect to another site carries neither the cookies nor the caller’s headers', async () => {
  const routes = new Hono()
    .post('/login', (c) => c.body(null, 302, { location: 'https://elsewhere.test/', 'set-cookie': 'COToken=new' }))
    .get('/', (c) => c.text('Elsewhere'));
  const sandbox = await startSandbox({
    extra: { site: { hosts: ['bank.test', 'elsewhere.test'], routes, handle: null } },
  });
  onTestFinished(sandbox.stop);
  sandbox.captureThisProcess();

  const jar = partitionsIn(temporaryFolder(), null)('bank');
  // The 302 turns this POST into a GET without a body; with a body still attached, fetch would
  // refuse to go on to the other origin.
  await jar.fetch('https://bank.test/login', { method: 'POST', body: '{}', headers: { 'X-Password': 'digest' } });

  expect(await jar.cookies('https://bank.test')).toMatchObject([{ name: 'COToken', value: 'new' }]);
  const [redirected] = sandbox.requests('GET elsewhere.test');
  // Shows that headers were recorded at all, so that undefined below means the header was not
  // sent.
  expect(Object.keys(redirected?.headers ?? {})).toContain('accept');
  expect([redirected?.headers.cookie, redirected?.headers['x-password']]).toEqual([undefined, undefined]);
});
