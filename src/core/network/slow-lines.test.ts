/*
 * Checks that the time limit given to `http` applies to silence, not to the whole transfer. Local
 * servers rest between pieces while the test clock moves on, for bodies going up and for an answer
 * coming down.
 */
import { createServer, type RequestListener } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, onTestFinished, test } from 'vitest';
import { MINUTE_MS, SECOND_MS } from '#shared/days';
import { startClock } from '#testing/clock';
import { http } from './client';

const MEGABYTE = 1024 * 1024;
/** More than the system itself keeps of what was sent. */
const PIECE = 16 * MEGABYTE;

async function listen(answer: RequestListener): Promise<string> {
  const server = createServer(answer);
  // Port 0 lets the system pick a free port, which is read back below.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  onTestFinished(() => void server.close());
  const { port } = server.address() as AddressInfo;
  return `http://127.0.0.1:${port}`;
}

/** Sends four pieces to a server that rests for `pauseMs` after each. */
async function send(pauseMs: number, body: string | Uint8Array<ArrayBuffer>) {
  const clock = startClock();
  clock.parked = () => 1;
  let received = 0;
  const url = await listen((request, response) => {
    let next = PIECE;
    request.on('data', async ({ length }) => {
      received += length;
      // `next` rises by one piece at each rest, so 64 MB make four rests, at 16, 32, 48 and 64 MB
      // received.
      if (received < next) return;
      next += PIECE;
      // While paused, the server takes in nothing more, so the sender runs out of room and its
      // body stands still.
      request.pause();
      await clock.advance(pauseMs);
      request.resume();
    });
    request.on('end', () =>
      response.end(JSON.stringify({ data: { received, length: request.headers['content-length'] } })),
    );
  });
  return http(url, { method: 'PUT', body }, MINUTE_MS);
}

test.each([
  ['a file', new Uint8Array(4 * PIECE)],
  ['a batch of changes', ' '.repeat(4 * PIECE)],
])('%s goes up for as long as it moves', async (_name, body) => {
  // Four rests of 25 seconds make 100, past the one-minute limit, yet no single rest reaches it.
  const { data } = await send(25 * SECOND_MS, body);
  expect(data).toEqual({ received: 4 * PIECE, length: String(4 * PIECE) });
});

test('one that stands still is given up', async () => {
  // Here a single rest is as long as the whole limit.
  await expect(send(MINUTE_MS, new Uint8Array(4 * PIECE))).rejects.toThrow('timed out');
});

test('a page of colleagues’ changes comes down for as long as it moves', async () => {
  const clock = startClock();
  clock.parked = () => 1;
  const url = await listen(async (_request, response) => {
    for (const piece of ['{"data":', '[1,', '2,', '3]}']) {
      response.write(piece);
      await clock.advance(25 * SECOND_MS);
    }
    response.end();
  });
  expect(await http(url, {}, MINUTE_MS)).toMatchObject({ data: [1, 2, 3] });
});
