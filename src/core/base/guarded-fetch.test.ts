/*
 * Checks, against a sandbox that answers for two hosts, that a fetch with a key or a body stays
 * within its origin and that unzipped data has a bound. Each test calls `startSites` first, which
 * also stops the sandbox when the test ends. The `/there` route echoes the method, key and body it
 * received, so the expected strings show what survived a redirect.
 */
import { gzipSync } from 'node:zlib';
import { Hono } from 'hono';
import { expect, onTestFinished, test } from 'vitest';
import { host } from '#core/base/host';
import { decodePart } from '#core/sync/vault/parts';
import { startSandbox } from '#sandbox/sandbox';
import { startOfflineCore } from '#testing/core';

/**
 * Gzip members placed one after another are still valid gzip, so one compressed megabyte of
 * spaces, repeated, gives a small body that unzips to the full size.
 */
const bombOf = (megabytes: number) => Buffer.concat(Array(megabytes).fill(gzipSync(Buffer.alloc(2 ** 20, ' '))));

async function startSites() {
  const routes = new Hono()
    .all('/away', (c) => c.redirect('https://elsewhere.test/there', 307))
    .all('/near', (c) => c.redirect('/there', 307))
    .all('/seen', (c) => c.redirect('/there', 303))
    .all('/round', (c) => c.redirect('/round', 307))
    .all('/there', async (c) => c.text(`${c.req.method} ${c.req.header('x-key') ?? ''} ${await c.req.text()}`.trim()))
    .get('/bomb', () => new Response(bombOf(100), { headers: { 'content-encoding': 'gzip' } }));
  await startOfflineCore();
  const sandbox = await startSandbox({
    extra: { site: { hosts: ['site.test', 'elsewhere.test'], routes, handle: null } },
  });
  onTestFinished(sandbox.stop);
  sandbox.captureThisProcess();
  return { sandbox };
}

test('a key or a body follows a redirect only within its origin', async () => {
  const { sandbox } = await startSites();
  const ask = async (path: string, init?: RequestInit) => (await fetch(`https://site.test${path}`, init)).text();
  const withKey = { headers: { 'x-key': 'key' } };
  const withBody = { method: 'POST', body: 'password' };
  await expect(ask('/away', withKey)).rejects.toThrow('redirected to elsewhere.test');
  await expect(ask('/away', withBody)).rejects.toThrow('redirected to elsewhere.test');
  await expect(host().partition('bank').fetch('https://site.test/away', withBody)).rejects.toThrow('redirected');
  // The refusal has to come before the second request is sent; an error after it would be too late
  // for the secret.
  expect(sandbox.requests('elsewhere.test')).toEqual([]);

  expect(await ask('/near', { ...withKey, ...withBody })).toBe('POST key password');
  // A 303 turns the POST into a GET and drops the body, while the key stays because the origin is
  // the same. The 307 above keeps all three.
  expect(await ask('/seen', { ...withKey, ...withBody })).toBe('GET key');
  // `accept` is a public header, so this request carries no secret and may follow to the other
  // host.
  expect(await ask('/away', { headers: { accept: 'image/*' } })).toBe('GET');
  await expect(ask('/round', withKey)).rejects.toThrow('too many');
});

test('an answer or a vault part that unzips beyond reason is refused', async () => {
  await startSites();
  // 100 MB lies over the 64 MB bound for text but under the 256 MB one for files, so only the
  // bound in `text()` can refuse it.
  const length = fetch('https://site.test/bomb').then(async (response) => (await response.text()).length);
  await expect(length).rejects.toThrow('too large');
  expect(() => decodePart(bombOf(200))).toThrow('too large');
});
