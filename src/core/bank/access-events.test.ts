/*
 * These tests record access events in a signed-in app and read what the sandbox network received.
 * The first covers batching, order and the state kept from the moment of recording. The second
 * follows one event through a server error and a 404 until it is finally delivered, with another
 * company beside it to show that the pause isn't shared.
 */
import { expect, test } from 'vitest';
import { DEMO_COMPANIES } from '#sandbox/demo/people';
import { range } from '#shared/collections';
import { HOUR_MS } from '#shared/days';
import { column } from '#testing/fixtures/store';
import { startSignedIn } from '#testing/sign-in';
import { flushAccessEvents, flushAllAccessEvents, pendingAccessEvents, recordAccessEvent } from './access-events';

test('events go in batches, oldest first, with what was true when they were recorded', async () => {
  const { mcId, host, sandbox } = await startSignedIn();
  host.machine.online = false;
  // 5000 characters exceed the 4000 allowed for a detail, so only the key names are expected to
  // arrive.
  recordAccessEvent(mcId, 'export.created', { ref: 'x'.repeat(5000) });
  host.machine.online = true;
  // With the event above this makes 450, sent as 200, 200 and 50, hence three requests. The range
  // starts at 0, so the last event carries 448.
  for (const rows of range(449)) recordAccessEvent(mcId, 'bank.refresh', { rows });

  expect(await flushAccessEvents(mcId)).toEqual({ sent: 450, pending: 0 });
  expect(sandbox.requests('access-events')).toHaveLength(3);
  const heard = sandbox.network.accessEvents.of(DEMO_COMPANIES.aurelia);
  expect(heard[0]).toMatchObject({ offline: true, detail: { truncated: true, keys: ['ref'] } });
  expect(heard[449]).toMatchObject({ offline: false, detail: { rows: 448 } });
});

test('a failure keeps the events, and a 404 pauses that company alone for six hours', async () => {
  const { mcId, mcIdOf, sandbox, clock } = await startSignedIn();
  recordAccessEvent(mcId, 'bank.refresh');
  sandbox.failNext('access-events', { status: 500, body: { message: 'Down' } });
  expect(await flushAccessEvents(mcId)).toEqual({ sent: 0, pending: 1 });
  expect(column(`SELECT attempts || ' ' || last_error FROM access_event_outbox`)).toEqual(['1 HTTP 500 Down']);

  sandbox.failNext('access-events', { status: 404 });
  await flushAccessEvents(mcId);
  recordAccessEvent(mcIdOf('boreas'), 'bank.refresh');
  // Tries both companies: the paused one keeps its event and the other delivers, giving 1 and 0.
  await flushAllAccessEvents();
  expect([pendingAccessEvents(mcId), pendingAccessEvents(mcIdOf('boreas'))]).toEqual([1, 0]);
  // Exactly six hours is enough, because the pause ends at its limit and not after it.
  await clock.advance(6 * HOUR_MS);
  expect(await flushAccessEvents(mcId)).toEqual({ sent: 1, pending: 0 });
});
