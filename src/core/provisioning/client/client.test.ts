import { expect, test } from 'vitest';
import { now } from '#shared/clock';
import { HOUR_MS, SECOND_MS } from '#shared/days';
import { startWithLoggedOrders } from '#testing/fixtures/logged-orders';
import { startSignedIn } from '#testing/sign-in';
import { askProvPilot, charter, orderStep, SUPPLIERS_PATH, serverSuppliers } from './routes';
import { lastAnswer } from './transport';

function refused(status: number, code: number | string, details?: object) {
  return { status, body: { error: { innererror: { code }, details } } };
}

test('without the switches nothing is asked', async () => {
  const { bridge, mcId, sandbox } = await startSignedIn({ companies: ['aurelia'] });
  expect(await bridge.provState(mcId)).toMatchObject({ on: false, why: 'Budget v2 is not switched on yet' });
  expect([await bridge.provSwitches(), await bridge.provWaiting(mcId), await bridge.provExpected(mcId)]).toEqual([
    {},
    null,
    [],
  ]);
  expect(await charter(mcId, 'june')).toMatchObject({ ok: false, code: 2870 });
  expect((await bridge.provHome(mcId)).first_day.orders).toBe(0);
  expect(sandbox.requests('/prov/')).toEqual([]);
});

test('a read is conditional, answers again offline, and is forgotten at sign-out', async () => {
  const { bridge, mcId, sandbox, answerNext, clock } = await startWithLoggedOrders();
  const answer = { ok: true, data: { suppliers: [] } };
  answerNext('GET /prov/suppliers', answer.data, { etag: '"1"' });
  expect(await serverSuppliers(mcId)).toEqual(answer);
  sandbox.intercept('GET /prov/suppliers', async () => new Response(null, { status: 304 }));
  expect(await serverSuppliers(mcId)).toEqual(answer);
  expect(sandbox.requests('GET /prov/suppliers').at(-1)?.headers['if-none-match']).toBe('"1"');
  sandbox.setOffline(true);
  expect(await serverSuppliers(mcId)).toEqual({ ...answer, stale_at: expect.any(String) });
  expect(await orderStep(mcId, 'o', 'reject', {})).toMatchObject({ ok: false, code: null, offline: true });
  await clock.run(bridge.sessionSignOut());
  expect(lastAnswer(mcId, SUPPLIERS_PATH)).toBeNull();
});

test('refusals are worded, and the pilot list is followed off and on', async () => {
  const { bridge, mcId, sandbox, answerNext } = await startWithLoggedOrders();
  const approve = (failure: ReturnType<typeof refused>) => {
    sandbox.failNext('POST /prov/orders/o/approve', failure);
    return orderStep(mcId, 'o', 'approve', {});
  };
  expect(await approve(refused(422, '2893'))).toMatchObject({
    code: 2893,
    error: expect.stringContaining('250 lines'),
  });
  expect(await approve(refused(403, 2875, { needs: 'manager+second' }))).toMatchObject({
    error: 'Not approved: it needs the manager and a second approver',
  });
  expect(await orderStep(mcId, '..', 'approve', {})).toMatchObject({ error: 'There is no such record' });
  await approve(refused(404, 2890));
  expect(await bridge.provSwitches()).toEqual({ [mcId]: false });
  answerNext('GET /prov/home', {});
  expect(await Promise.all([askProvPilot(mcId), askProvPilot(mcId)])).toEqual([true, true]);
  expect(await bridge.provState(mcId)).toMatchObject({ on: true, why: null });
});

test('a line that answers nothing keeps nobody from what is here', async () => {
  const { bridge, mcId, sandbox, clock } = await startWithLoggedOrders();
  await clock.advance(7 * HOUR_MS);
  sandbox.delay('GET /prov/home', 20 * SECOND_MS);
  const before = now();
  expect(await clock.run(bridge.provState(mcId))).toMatchObject({ on: true });
  expect(now() - before).toBeLessThan(5 * SECOND_MS);
});
