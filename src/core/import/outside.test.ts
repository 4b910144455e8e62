/*
 * Checks both guards against links that lead inside: the address's text alone, and the look-up
 * made when connecting. The second needs a real server on this computer, reached once with the
 * system's look-up and once with the guarded one.
 */
import { createServer, get } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, onTestFinished, test } from 'vitest';
import { errorText } from '#shared/errors';
import { leadsOutside, lookupOutside, NOT_OUTSIDE } from './outside';

test.each([
  ['https://files.example/a', true],
  ['http://8.8.8.8/a', true],
  ['http://[2606:4700::1111]/a', true],
  ['ftp://files.example/a', false],
  ['http://printer.localhost/a', false],
  ['http://192.168.1.1/a', false],
  ['http://172.31.0.1/a', false],
  ['http://0x0a000001/a', false],
  ['http://[fd00::1]/a', false],
  ['http://[::ffff:10.0.0.1]/a', false],
])('whether %s can lead to the web is told by its text: %s', (address, isOutside) => {
  expect(leadsOutside(address)).toBe(isOutside);
});

test('a name that resolves to this computer is not connected to', async () => {
  let requests = 0;
  const server = createServer((_request, response) => {
    requests++;
    response.end();
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  onTestFinished(() => void server.close());
  const { port } = server.address() as AddressInfo;
  // The system resolves it like any other name, but no proxy is asked for it.
  const ask = (options: object) =>
    new Promise<string>((resolve) => {
      // Without a shared agent, the second request cannot reuse the first one's connection and
      // skip the look-up.
      get(`http://localhost:${port}/`, { agent: false, ...options }, (answer) => resolve(`${answer.statusCode}`)).on(
        'error',
        (error) => resolve(errorText(error)),
      );
    });
  expect(await ask({})).toBe('200');
  expect(await ask({ lookup: lookupOutside })).toBe(NOT_OUTSIDE);
  // Only the unguarded request arrived.
  expect(requests).toBe(1);
});
