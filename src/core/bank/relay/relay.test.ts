/*
 * Runs the relay end to end against a sandboxed network, from a bridge call or `sendViaRelay` down
 * to the CONNECT and the bank's answer. `connected` gives each test its own signed-in core with a
 * Revolut connection already made, so a tunnel and a pass exist before the first step. The tests
 * then break one link at a time and read the outcome from the recorded requests, the relay's
 * CONNECT statuses and the log. The steps within a test build on each other, because a kept tunnel
 * or a cached pass carries over.
 */
import { expect, test } from 'vitest';
import { MINUTE_MS } from '#shared/days';
import { addCompanyBusiness, connectRevolut } from '#testing/fixtures/revolut';
import { startSignedIn } from '#testing/sign-in';
import { sendViaRelay } from '.';

const API = 'b2b.revolut.com';

async function connected() {
  // The feature is on before the core starts, so that the requests which make the connection are
  // tunnelled too.
  const core = await startSignedIn({ prepare: ({ network }) => void network.features.add('revolut_relay') });
  const id = await connectRevolut(core, core.mcId, addCompanyBusiness(core).business);
  const ping = () => core.clock.run(core.bridge.bankPingSession(id));
  const send = (method: string) => sendViaRelay(id, 'production', `https://${API}/api/1.0/pay`, { method });
  return { core, id, ping, send, ...core.sandbox };
}

test('the bank sees only tunnelled requests, and with the relay down nothing goes direct', async () => {
  const { core, id, ping, relay, requests, network, dropNext } = await connected();
  expect(requests(API).length).toBeGreaterThan(4);
  // One CONNECT for more than four requests shows that the tunnel is kept and reused.
  expect(relay.connects).toEqual([200]);
  expect(await core.bridge.bankRelayGet(id)).toEqual({ on: true, ipv4: network.relayPasses.ipv4 });
  expect(await core.bridge.bankRelayGet(core.mcId)).toBeNull();

  relay.isDown = true;
  // Without this the kept tunnel could still carry requests, and the relay being down would go
  // unnoticed.
  dropNext(API);
  await expect(core.clock.run(core.bridge.bankSyncHistory(id))).rejects.toThrow("fixed address isn't answering");
  expect(requests(API).filter(({ isRelayed }) => !isRelayed)).toEqual([]);
  expect(core.logText()).not.toContain('rlp1.');

  network.features.delete('revolut_relay');
  await core.bridge.companiesRefresh();
  expect(await ping()).toBe(true);
  expect(requests(API).at(-1)?.isRelayed).toBe(false);
});

test('a closed tunnel repeats a read under a new pass if need be, and never a payment', async () => {
  const { ping, send, relay, requests, network, dropNext } = await connected();
  // The relay no longer knows the pass that the route still holds, so the next CONNECT with it is
  // refused.
  network.relayPasses.issued.clear();
  dropNext(API);
  expect(await ping()).toBe(true);
  // The first tunnel, the old pass refused, then a tunnel under a new pass.
  expect(relay.connects).toEqual([200, 407, 200]);

  dropNext(API);
  await expect(send('POST')).rejects.toMatchObject({ code: 'RELAY_UNREACHABLE' });
  expect(requests('POST /api/1.0/pay')).toHaveLength(1);
});

test('an old tunnel is retired, a refused pass is told apart, and a silent bank meets the deadline', async () => {
  const { core, ping, send, requests, failNext, hold } = await connected();
  await core.clock.jump(11 * MINUTE_MS);
  expect(await ping()).toBe(true);
  // The send meets this 403 only if it needs both a new tunnel and a new pass, which shows that
  // the old tunnel was not kept after the ping.
  failNext('relay/pass', { status: 403 });
  await expect(send('POST')).rejects.toMatchObject({ code: 'RELAY_REFUSED', status: 407 });

  const passesBefore = requests('relay/pass').length;
  const answers = await Promise.all([send('POST'), send('POST')]);
  // A 401 from the bank is an answer, so it is returned and not thrown. Both sends wait for the
  // same pass request.
  expect(answers.map(({ status }) => status)).toEqual([401, 401]);
  expect(requests('relay/pass')).toHaveLength(passesBefore + 1);

  const held = hold(API);
  await expect(core.clock.run(send('POST'))).rejects.toMatchObject({ code: 'RELAY_UNREACHABLE' });
  held.release();
  expect(core.logText()).toContain('relay: no answer in 30 s');
});
