import { execFile } from 'node:child_process';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { Hono } from 'hono';
import { expect, onTestFinished, test } from 'vitest';
import { every, now, sleep } from '#shared/clock';
import { startClock } from '#testing/clock';
import { temporaryFolder } from '#testing/folder';
import { startFrame } from './frame';
import type { StandInContext } from './stand-in';

const BANK = 'https://bank.example';

function bankStandIn(context: StandInContext) {
  // The routes change this object in place and the tests read the same one through `handle`, so it
  // must not be replaced by a copy.
  const state = context.keep('bank', () => ({ payments: new Map<string, number>() }));
  const routes = new Hono()
    .post('/pay/:id', async (c) => {
      state.payments.set(c.req.param('id'), (await c.req.json()).amount);
      return c.json({ at: now() });
    })
    .get('/broken', () => {
      throw new Error('a slip');
    });
  return { hosts: ['bank.example'], routes, handle: state };
}

async function start(stateFile?: string) {
  const { frame, standIns } = await startFrame((context) => ({ bank: bankStandIn(context) }), { stateFile });
  frame.captureThisProcess();
  // `stop` remembers its promise, so a test may stop the frame itself and this second call does no
  // further work.
  onTestFinished(frame.stop);
  return { frame, payments: standIns.bank.handle.payments };
}

const pay = (id: string, signal?: AbortSignal) =>
  fetch(`${BANK}/pay/${id}?urgent=1`, { method: 'POST', body: '{"amount":5}', signal });

test('answers for a host under its own certificate, and lists the requests', async () => {
  const { frame } = await start();
  expect((await pay('a')).status).toBe(200);
  expect(frame.requests('POST /pay')).toMatchObject([{ query: { urgent: '1' }, json: { amount: 5 }, status: 200 }]);
  expect(frame.requests('GET /pay')).toEqual([]);
  expect(frame.problems()).toEqual([]);
});

test('a child process reaches it through the environment alone', async () => {
  const { frame, payments } = await start();
  const script = `await fetch('${BANK}/pay/child', { method: 'POST', body: '{"amount":9}' })`;
  // `env` replaces the child's whole environment, so nothing inherited from this process can help
  // it.
  await promisify(execFile)(process.execPath, ['--input-type=module', '--eval', script], { env: frame.env });
  expect(payments.get('child')).toBe(9);
});

test('reports unknown routes, unknown hosts and a stand-in that throws', async () => {
  const { frame } = await start();
  const urls = [`${BANK}/nothing`, 'https://other.example/', 'http://other.example/', `${BANK}/broken`];
  const statuses = [];
  // One at a time, because the problems are compared below in the order of the URLs.
  for (const url of urls) statuses.push((await fetch(url)).status);
  expect(statuses).toEqual([404, 404, 404, 500]);
  expect(frame.problems()).toEqual(urls.map((url) => expect.stringContaining(url)));
});

test('a failure keeps the stand-in from acting, a dropped answer does not, and each is spent', async () => {
  const { frame, payments } = await start();
  frame.failNext('/pay/failed', { status: 429, body: { code: 2001 } });
  frame.failNext('/pay/cut', { status: 0 });
  frame.dropNext('/pay/dropped');
  expect(await (await pay('failed')).json()).toEqual({ code: 2001 });
  await expect(pay('cut')).rejects.toThrow();
  await expect(pay('dropped')).rejects.toThrow();
  frame.setOffline(true);
  // The offline check comes before a request is recorded or a fault is sought.
  await expect(pay('offline')).rejects.toThrow();
  frame.setOffline(false);
  expect([...payments.keys()]).toEqual(['dropped']);
  expect((await pay('failed')).status).toBe(200);
});

test('a held request acts when released, even after its caller gave up', async () => {
  const { frame, payments } = await start();
  const hold = frame.hold('/pay');
  const caller = new AbortController();
  const call = pay('a', caller.signal);
  await hold.arrived;
  // The hold parks the request in the same step that resolves `arrived`, so the count is already 1
  // here.
  expect([frame.parked(), payments.size]).toEqual([1, 0]);
  caller.abort();
  await expect(call).rejects.toThrow();
  // `parked` leaves out aborted requests, so it falls to 0 while the hold is still closed.
  await expect.poll(frame.parked).toBe(0);
  hold.release();
  await expect.poll(() => payments.size).toBe(1);
});

test('the test clock waits for each answer before it moves on, but not for a delayed one', async () => {
  const clock = startClock('1970-01-01T00:00:00Z');
  const { frame } = await start();
  clock.parked = frame.parked;
  const answers: unknown[] = [];
  frame.delay('/pay', 1500);
  const stop = every(1000, async () => answers.push(await (await pay('a')).json()));
  await clock.advance(3000);
  // The delay is spent on the call of 1000, which acts at 1000 + 1500 = 2500, after the undelayed
  // call of 2000.
  expect(answers).toEqual([{ at: 2000 }, { at: 2500 }, { at: 3000 }]);
  stop();
  expect(await clock.run(sleep(700).then(now))).toBe(3700);
});

test('state outlives a restart', async () => {
  const stateFile = join(temporaryFolder(), 'sandbox.bin');
  const { frame } = await start(stateFile);
  await pay('a');
  await frame.stop();
  expect((await start(stateFile)).payments).toEqual(new Map([['a', 5]]));
});
