/*
 * Drives push against a sandbox service and reads the outcome from the outbox statuses, the
 * cursors and the sandbox's own log. A typical test signs in, queues rows, bends the service's
 * answers with an intercept, a guard or a denied company, and then pushes. Time belongs to the
 * test clock, so holds and back-offs pass through advance, and calls that wait on time go through
 * clock.run. Pulls that follow a push run in the background, so backgroundIdle has to come before
 * any look at what they brought.
 */
import { expect, test } from 'vitest';
import { backgroundIdle } from '#core/base/background';
import { signals } from '#core/base/signals';
import { cursorOf } from '#core/sharing/cursors';
import { listLost } from '#core/sharing/lost-changes';
import { loggedObject } from '#core/sharing/objects';
import { queueEntry } from '#core/sharing/outbox';
import { sql } from '#core/store/db';
import * as managed from '#core/store/managed-clients';
import type { Passage } from '#sandbox/frame/traffic';
import { now, sleep } from '#shared/clock';
import { range } from '#shared/collections';
import { MINUTE_MS, SECOND_MS } from '#shared/days';
import { column } from '#testing/fixtures/store';
import { signIn, startSignedIn } from '#testing/sign-in';
import { AURELIA, EMPTY_LOGS, FROM_COLLEAGUE, HOLDING, queueHistory, queueLayout, sendSlowly } from '#testing/sync-log';
import { resumeAfterStepUp } from '../engine';
import { push } from '.';

/**
 * Logs start empty, so the sequence numbers expected below count only what a test itself writes.
 */
const start = () => startSignedIn({ ...EMPTY_LOGS, companies: ['aurelia', 'holding'], as: 'owner' });
/**
 * Ordered by id, so each position in an expected list stands for the row queued at that place.
 */
const statuses = () => column('SELECT status FROM entries_outbox ORDER BY id');

test('a long queue goes up in batches of one company, and comes back as this Mac’s own', async () => {
  const { sandbox, mcId, mcIdOf } = await start();
  queueLayout(mcIdOf('holding'));
  for (const _each of range(201)) queueLayout(mcId);
  await push('a change');
  await backgroundIdle();
  // A call carries one company, so the single holding row takes one call and the 201 others need
  // two.
  expect(sandbox.requests('POST /entries')).toHaveLength(3);
  // The cursors move because each answer reports a head beyond what was read, which starts a pull
  // after the push.
  expect([cursorOf(AURELIA).seq, cursorOf(HOLDING).seq]).toEqual([201, 1]);
  expect(column('SELECT DISTINCT note FROM sync_entries')).toEqual(['this device wrote it']);
});

test('a resend after a lost answer is a duplicate', async () => {
  const { bridge, sandbox, mcId } = await start();
  queueLayout(mcId);
  // The service takes the entry but its answer is lost. takeAnswer never runs, so the row stays
  // queued and is sent a second time with the same evt.
  sandbox.dropNext('POST /entries');
  await push('a change');
  expect(statuses()).toEqual(['queued']);
  await bridge.syncLogNow(null);
  expect(statuses()).toEqual(['duplicate']);
  expect(sandbox.network.log.entries(AURELIA)).toHaveLength(1);
});

test('a service that takes the changes and does not say so is asked less often each time', async () => {
  const { clock, mcId, sandbox } = await start();
  queueLayout(mcId);
  for (const _answer of range(9)) {
    // The entries arrive, but the result list is empty, so takeAnswer throws and the push counts
    // as failed.
    sandbox.intercept('POST /entries', ({ proceed }) => proceed().then(() => Response.json({ data: { results: [] } })));
  }
  // The waits are 0, 15, 30 and 60 seconds. Of the two pushes in each round the first makes the
  // call and fails, and the second must be stopped by the new back-off. That is why the count
  // grows by one per round.
  for (const [index, seconds] of [0, 15, 30, 60].entries()) {
    await clock.advance(seconds * SECOND_MS);
    for (const _tick of range(2)) await push('tick');
    expect(sandbox.requests('POST /entries')).toHaveLength(index + 1);
  }
});

test('whoever asks does not wait longer because a push from before the line was back fails', async () => {
  const { bridge, sandbox, clock, mcId } = await start();
  queueLayout(mcId);
  // Only the first call hangs for 20 seconds and then breaks; a later one reaches the service.
  sandbox.intercept('POST /entries', ({ wait }) => wait(sleep(20 * SECOND_MS)).then(() => null));
  // Not awaited, so that syncLogNow meets a push that is already running and bound to fail.
  void push('a change');
  await clock.run(bridge.syncLogNow(null));
  expect(statuses()).toEqual(['sent']);
});

test('a line on which a full call does not arrive in time gets smaller ones', async () => {
  const { sandbox, clock, mcId } = await start();
  queueHistory(mcId, 300, 14_000);
  sendSlowly(sandbox, 100);
  // A failure drops the call size to 128 KB, and each batch that arrives doubles it up to the full
  // limit: 128, 256, 512. The minute between tries lets the back-off run out.
  for (const _try of range(5)) {
    await clock.run(push('tick'));
    await clock.advance(MINUTE_MS);
  }
  expect(statuses()).not.toContain('queued');
});

test.each(['rec.budget_line', 'prov.order'])(
  '%s: whoever waits for it does not wait for a long history',
  async (type) => {
    const { clock, mcId, sandbox } = await start();
    queueHistory(mcId, 1000, 1500);
    sendSlowly(sandbox, 100);
    void push('a change');
    // Three seconds in, the push of the long history is still under way, so the new row has to get
    // ahead of rows queued long before it.
    await clock.advance(3 * SECOND_MS);
    queueEntry({ mcId, type, object: 'qz:rec:typed', state: { label: 'Fuel' } });
    // Measured from the moment the row is queued, so the limit covers the wait of the person and
    // not the history sent earlier.
    const since = now();
    await clock.run(signals().syncWanted(mcId));
    expect(now() - since).toBeLessThan(10 * SECOND_MS);
    expect(column("SELECT status FROM entries_outbox WHERE object = 'qz:rec:typed'")).toEqual(['sent']);
    // Shows that the wait ended before the history was through. The minute below then has to drain
    // the rest, so that putting it last does not strand it.
    expect(statuses()).toContain('queued');
    await clock.advance(MINUTE_MS);
    expect(statuses()).not.toContain('queued');
  },
);

test('a refused company is held for five minutes while the others go on', async () => {
  const { sandbox, clock, mcId, mcIdOf } = await start();
  for (const id of [mcId, mcIdOf('holding')]) queueLayout(id);
  sandbox.network.syncLog.denied.add(AURELIA);
  await push('a change');
  expect(cursorOf(AURELIA).last_error).toMatch(/refused this company's changes \(403 2095\) — kept here/);

  // The service would take the rows from here on, so only the hold kept on this Mac can explain
  // why they still wait at four minutes.
  sandbox.network.syncLog.denied.clear();
  await clock.advance(4 * MINUTE_MS);
  await push('tick');
  expect(statuses()).toEqual(['queued', 'sent']);
  // Four minutes and one make exactly five, and a hold whose end equals the present moment is
  // already over.
  await clock.advance(MINUTE_MS);
  await push('tick');
  expect(statuses()).toEqual(['sent', 'sent']);
});

test('what the next person to sign in may not write waits for whoever wrote it', async () => {
  const core = await start();
  queueEntry({ mcId: core.mcId, object: 'qz:rec:tender', type: 'rec.asset', state: { body: { name: 'Tender' } } });
  queueLayout(core.mcId);
  const next = async (as: 'deckhand' | 'supplier' | 'owner') => {
    await core.clock.run(core.bridge.sessionSignOut());
    await signIn(core, core.sandbox, as);
    await core.bridge.syncLogNow(null);
    return statuses();
  };
  // Both rows were written by the owner. The supplier may write neither and the deckhand only the
  // layout, so the asset waits through two sign-ins until the owner returns.
  expect(await next('supplier')).toEqual(['queued', 'queued']);
  expect(await next('deckhand')).toEqual(['queued', 'sent']);
  expect(await next('owner')).toEqual(['sent', 'sent']);
});

test('a colleague is told what became of the order that they left unsent, once somebody else has changed it', async () => {
  const core = await start();
  const { bridge, clock, mcId, sandbox } = core;
  const write = (note: string) => queueEntry({ mcId, object: 'qz:rec:order', type: 'prov.order', state: { note } });
  // No call gets through, so the first order is still unsent when its writer signs out. Nine are
  // more than the test needs.
  for (const _call of range(9)) sandbox.intercept('POST /entries', async () => null);
  write('Two crates');
  await clock.run(bridge.sessionSignOut());
  await signIn(core, sandbox, 'operator');
  write('One crate');
  expect(listLost()).toMatchObject([
    { object: 'qz:rec:order', wished: { note: 'Two crates' }, actor: expect.any(String) },
  ]);
  // The operator now replaces their own unsent change, which is no loss to a colleague, so the
  // list must not grow.
  write('Three crates');
  expect(listLost()).toHaveLength(1);
});

// In the first case the service never sees the entry. In the second it has stored it, and only the
// answer is missing. This Mac cannot tell the two apart.
test.each([
  ['before the service had it', async () => null],
  ['before its answer', ({ proceed }: Passage) => proceed().then(() => null)],
])('what a colleague sent over a line that broke %s does not hold up the next person', async (_when, meet) => {
  const core = await start();
  const { bridge, clock, mcId, sandbox } = core;
  const write = (note: string) => queueEntry({ mcId, object: 'qz:rec:plan', type: 'rec.assumptions', state: { note } });
  // The intercepts look at this flag when a call arrives, so clearing it mends the line even for
  // those left over from the broken phase.
  let isBroken = true;
  for (const _call of range(9)) {
    sandbox.intercept('POST /entries', (passage) => (isBroken ? meet(passage) : passage.proceed()));
  }
  write('Spring');
  await push('a change');
  await clock.run(bridge.sessionSignOut());
  isBroken = false;
  await signIn(core, sandbox, 'operator');
  await bridge.syncLogNow(null);
  write('Summer');
  await bridge.syncLogNow(null);
  expect(sandbox.network.log.entries(AURELIA).at(-1)?.body).toContain('Summer');
});

test('a refused change waits while nobody is signed in, and goes out when a colleague who may write it sends it again', async () => {
  const core = await start();
  const plan = { object: 'qz:rec:plan', type: 'rec.assumptions', state: { inflation: 2 } };
  queueEntry({ mcId: core.mcId, ...plan });
  await core.clock.run(core.bridge.sessionSignOut());
  // Sets the refusal directly, so the test needs no service that refuses.
  sql("UPDATE entries_outbox SET status = 'refused'").run();
  // With nobody signed in, dropping must leave the row alone; otherwise the retry below would find
  // nothing to send.
  await core.bridge.syncLogDropAll();
  await signIn(core, core.sandbox, 'operator');
  await core.bridge.syncLogRetry('all');
  expect(statuses()).toEqual(['sent']);
});

test('a stale change gives way to the newer entry, and the windows are told', async () => {
  const { sandbox, mcId, events } = await start();
  const object = queueLayout(mcId);
  const state = { body: { columns: 3 } };
  // Written to the service's log before the push, so the queued change to the same object is out
  // of date when it arrives.
  const newer = sandbox.network.log.write(AURELIA, { ...FROM_COLLEAGUE, type: 'rec.dashboard_layout', object, state });
  // Events heard so far are counted first, so that only those caused by the push are looked at.
  const heard = events('recordsChanged').length;
  await push('a change');
  await backgroundIdle();
  expect(statuses()).toEqual(['stale']);
  expect(loggedObject(AURELIA, object)?.evt).toBe(newer.evt);
  expect(events('recordsChanged').slice(heard)).toContainEqual([mcId, '*']);
  // The entry was adopted from the answer, yet the pull must still read past it, or the cursor
  // would stay behind the log.
  expect(cursorOf(AURELIA)).toMatchObject({ seq: 1, hash: newer.hash });
});

test('rows refused for the pass-through keep their ids and go up when it is renewed', async () => {
  const { bridge, sandbox, mcId } = await start();
  // The refusal comes per entry inside a 200 answer, so it is requeueStepUp that puts the row
  // back, not setCompanyAside. The status therefore shows it as pending and not as refused.
  sandbox.network.log.guards.push(() => ({ code: 2096, message: 'Enter your code.' }));
  queueLayout(mcId);
  await push('a change');
  const ids = column('SELECT evt FROM entries_outbox');
  expect(await bridge.syncLogStatus()).toMatchObject({ state: 'needs_code', pending: 1, refused: 0 });

  sandbox.network.log.guards.pop();
  expect(await resumeAfterStepUp()).toBe(1);
  expect(sandbox.network.log.entries(AURELIA).map(({ evt }) => evt)).toEqual(ids);
});

test('an unrecognised signature is made again three times, then the person decides', async () => {
  const { bridge, sandbox, mcId } = await start();
  sandbox.network.log.guards.push(() => ({ code: 2171, message: 'Not recognised.' }));
  for (const _each of range(2)) queueLayout(mcId);
  await push('a change');
  // The first call and three more with new signatures make four. After that both rows stay refused
  // until somebody acts.
  expect(sandbox.requests('POST /entries')).toHaveLength(4);
  const { state, refusedEntries } = await bridge.syncLogStatus();
  expect([state, refusedEntries.map(({ code }) => code)]).toEqual(['refused', [2171, 2171]]);

  sandbox.network.log.guards.pop();
  await bridge.syncLogDrop(refusedEntries[0]?.id ?? 0);
  expect(await bridge.syncLogRetry('all')).toMatchObject({ refused: 0, pending: 0 });
  // Dropping does not delete the row: it ends as 'stale', while the other one is sent by the
  // retry.
  expect(statuses()).toEqual(['sent', 'stale']);
});

test('a service with newer types keeps the changes here, and is not asked again for a minute', async () => {
  const { bridge, sandbox, clock, mcId } = await start();
  // A first sync gets one registry read out of the way. The refusal of the push then causes the
  // second, which makes the two counted below.
  await bridge.syncLogNow(null);
  await backgroundIdle();
  sandbox.network.syncLog.registry.version += 1;
  for (const _each of range(3)) queueLayout(mcId);
  await push('a change');
  await backgroundIdle();
  expect(await bridge.syncLogStatus()).toMatchObject({
    state: 'refused',
    refused: 3,
    refusedTotal: 0,
    registryBehind: true,
  });
  expect(sandbox.requests('GET /registry')).toHaveLength(2);

  sandbox.network.syncLog.registry.version -= 1;
  // Stops one millisecond short of the longest back-off, and the single millisecond below ends it.
  // The service is already willing again, so only the back-off holds the rows.
  await clock.advance(MINUTE_MS - 1);
  await push('tick');
  expect(statuses()).not.toContain('sent');
  await clock.advance(1);
  await push('tick');
  expect(await bridge.syncLogStatus()).toMatchObject({
    refused: 0,
    pending: 0,
    registryBehind: false,
    lastError: null,
  });
});

test('a bank refused for its ownership stops its own rows only', async () => {
  const { sandbox, mcId } = await startSignedIn({ companies: ['aurelia'], as: 'operator' });
  // bankStopsOf reads connection_uid from the row's body to find the bank, so the entries must
  // carry the real one.
  const state = { connection_uid: managed.getOrThrow(mcId).connection_uid };
  sandbox.network.log.guards.push(({ entry }) => (entry.type === 'txn' ? { code: 2291, message: 'Unchecked.' } : null));
  queueEntry({ mcId, type: 'txn', object: 'qz:txn:1', state });
  await push('a change');
  queueEntry({ mcId, type: 'txn', object: 'qz:txn:2', state });
  queueLayout(mcId);
  await push('a change');
  // The first txn meets the refusal and stops its bank. The second is then not even sent and stays
  // queued, while the layout is no bank fact and goes up.
  expect(statuses()).toEqual(['refused', 'queued', 'sent']);
});
