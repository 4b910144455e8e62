import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, onTestFinished, test } from 'vitest';
import { MINUTE_MS, SECOND_MS } from '#shared/days';
import { startClock } from '#testing/clock';
import { http } from './client';

const MEGABYTE = 1024 * 1024;
/** More than the system itself keeps of what was sent. */
const PIECE = 16 * MEGABYTE;

/** Sends four pieces to a server that rests for `pauseMs` after each. */
async function sendFile(pauseMs: number) {
  const clock = startClock();
  clock.parked = () => 1;
  let received = 0;
  const server = createServer((request, response) => {
    let next = PIECE;
    request.on('data', async ({ length }) => {
      received += length;
      if (received < next) return;
      next += PIECE;
      request.pause();
      await clock.advance(pauseMs);
      request.resume();
    });
    request.on('end', () =>
      response.end(JSON.stringify({ data: { received, length: request.headers['content-length'] } })),
    );
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  onTestFinished(() => void server.close());
  const { port } = server.address() as AddressInfo;
  return http(`http://127.0.0.1:${port}`, { method: 'PUT', body: new Uint8Array(4 * PIECE) }, MINUTE_MS);
}

test('a file goes up for as long as it moves', async () => {
  const { data } = await sendFile(25 * SECOND_MS);
  expect(data).toEqual({ received: 4 * PIECE, length: String(4 * PIECE) });
});

test('one that stands still is given up', async () => {
  await expect(sendFile(MINUTE_MS)).rejects.toThrow('timed out');
});
