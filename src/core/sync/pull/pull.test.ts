/*
 * Runs pulls against a sandbox service and checks what they leave behind. Entries are written to
 * the service's log, a sync, a pull or a heads check brings them over, and the recorded sequence
 * numbers and the cursor show how far the reading got. Faults are put in either by changing an
 * entry at the service, which lasts until it is changed back, or by intercepting an answer, which
 * passes. Many tests sync the empty logs first, so that the companies are no longer new when the
 * entries under test arrive.
 */
import { describe, expect, test } from 'vitest';
import { backgroundIdle } from '#core/base/background';
import { serverDevice } from '#core/network/registry';
import { whyUnheard } from '#core/payments/unheard';
import { cursorOf, pulledSince } from '#core/sharing/cursors';
import * as managed from '#core/store/managed-clients';
import { remove } from '#core/store/remove-client';
import type { Sandbox } from '#sandbox/sandbox';
import { steadyNow } from '#shared/clock';
import { range } from '#shared/collections';
import { MINUTE_MS } from '#shared/days';
import { type JsonRecord, record, records } from '#shared/values';
import { column } from '#testing/fixtures/store';
import { signIn, startSignedIn } from '#testing/sign-in';
import { AURELIA, EMPTY_LOGS, FROM_COLLEAGUE, HOLDING, writeVessels } from '#testing/sync-log';
import { startActivity } from '../consumers/activity';
import { syncNow } from '../engine';
import { setEngineDeps } from '../engine/deps';
import { checkHeads } from '../engine/heads';
import { absentSkip } from '../launch/absent';
import { rewindDone } from '../reread';
import { pull } from '.';

/**
 * Two companies, so that a test can spoil Aurelia's log and use Holding's to see that others are
 * still read.
 */
const start = () => startSignedIn({ ...EMPTY_LOGS, companies: ['aurelia', 'holding'], as: 'owner' });
/**
 * Gives the numbers in order, so a gap shows an entry that was not sent and an empty list a
 * company with nothing recorded.
 */
const recorded = (uid: string) => column(`SELECT seq FROM sync_entries WHERE company_uid = '${uid}' ORDER BY seq`);

describe('a log that does not verify', () => {
  // Each row pairs the reason that the check must give with the one field that is changed to cause
  // it.
  test.each([
    ['hash', { hash: 'f'.repeat(64) }],
    ['link', { prev: 'f'.repeat(64) }],
    ['id', { body: '{"name":"Forged"}' }],
  ])('stops before a wrong %s, says so, and holds no other company up', async (reason, damage) => {
    const { bridge, sandbox } = await start();
    const [, second, third] = writeVessels(sandbox, AURELIA, 4);
    // Changes the entry that the sandbox goes on serving, so asking again does not help, unlike
    // with damageAnswers.
    Object.assign(third ?? {}, damage);
    writeVessels(sandbox, HOLDING, 2);

    // One sync is enough for the verdict. Its first page takes entries 1 and 2 and puts the place
    // after 2 in doubt, and its second page stops at the same place, which marks entry 3 as
    // broken.
    const status = await bridge.syncLogNow(null);
    expect(status).toMatchObject({ state: 'unverified', brokenCompanies: 1 });
    expect(status.companies.find(({ uid }) => uid === AURELIA)).toMatchObject({
      brokenAt: 3,
      lastError: `Can't verify the log at entry 3 (${reason})`,
    });
    writeVessels(sandbox, HOLDING, 1);
    await bridge.syncLogNow(null);
    // The second sync tried Aurelia again and must leave the cursor on the last entry that
    // verified, with that entry's own hash.
    expect(cursorOf(AURELIA)).toMatchObject({ seq: 2, hash: second?.hash });
    expect([recorded(AURELIA), recorded(HOLDING)]).toEqual([
      [1, 2],
      [1, 2, 3],
    ]);
  });
});

/** Has so many answers change what they say of Aurelia's log. */
function damageAnswers(sandbox: Sandbox, damage: (entries: JsonRecord[]) => JsonRecord, times = 1): void {
  // One interceptor is set for each answer to be damaged. With times at 1, the request after it
  // gets the service's true answer.
  for (const _answer of range(times)) {
    sandbox.intercept('GET /changes', async ({ proceed }) => {
      const body = record(await (await proceed()).json());
      const aurelia = record(record(record(body.data).companies)[AURELIA]);
      // Merged over the real part, so a field that damage does not name, such as has_more, stays
      // as the service sent it.
      Object.assign(aurelia, damage(records(aurelia.entries)));
      return Response.json(body);
    });
  }
}

test.each<[string, (entries: JsonRecord[]) => JsonRecord]>([
  ['is altered', ([first, second, third]) => ({ entries: [first, { ...second, rev: 7 }, third] })],
  ['has an entry twice', ([first, second, third]) => ({ entries: [first, first, second, third] })],
])('a single answer that %s is asked for again', async (_flaw, damage) => {
  const { bridge, sandbox, events } = await start();
  writeVessels(sandbox, AURELIA, 3);
  damageAnswers(sandbox, damage);
  // No second sync is needed: the first page leaves the company unfinished, and the next page of
  // the same pull gets the sound answer.
  await bridge.syncLogNow(null);
  expect(recorded(AURELIA)).toEqual([1, 2, 3]);
  // Looks through all the events, because a break reported for a moment and then taken back would
  // not show in the final state.
  expect(events('syncLogChanged').filter(([{ brokenCompanies }]) => brokenCompanies > 0)).toEqual([]);
});

test('a damaged log lets nobody pay, and is read on once it is sound', async () => {
  const { bridge, clock, sandbox, mcId } = await start();
  startActivity();
  // Each note is an object of its own, so the three entries do not replace one another.
  const write = (body: string) => {
    const note = { type: 'rec.note', object: `qz:rec:${body}`, state: { note_id: body, transfer_id: 't-1', body } };
    return sandbox.network.log.write(AURELIA, { ...FROM_COLLEAGUE, ...note });
  };
  const [, second] = ['one', 'two', 'three'].map(write);
  // The true hash is kept so that the same entry can be made sound again further down.
  const { hash } = second ?? {};
  Object.assign(second ?? {}, { hash: 'f'.repeat(64) });
  // The second round checks that one more try at the same place does not lift the block.
  for (const _try of range(2)) {
    expect(await clock.run(whyUnheard(mcId))).toContain('can’t be verified');
    expect(await bridge.syncLogStatus()).toMatchObject({ state: 'unverified' });
  }
  expect(recorded(AURELIA)).toEqual([1]);

  // Putting the hash back is the whole repair. The cursor was kept at entry 1, so reading goes on
  // from there with 2 and 3, and nothing is reset by hand.
  Object.assign(second ?? {}, { hash });
  expect(await clock.run(whyUnheard(mcId))).toBeNull();
  expect(recorded(AURELIA)).toEqual([1, 2, 3]);
  // All of it was written before this Mac came to the company.
  expect(column('SELECT count(*) FROM network_events WHERE read_at IS NULL')).toEqual([0]);
});

test('a log that is said to go on, and does not, is not asked for without end', async () => {
  const { bridge, clock, sandbox } = await start();
  await bridge.syncLogNow(null);
  // Signing in and the first sync have made requests of their own, so the count below is taken
  // from here.
  const asked = sandbox.requests('GET /changes').length;
  // 50 is more than the 40 pages a pull may read, so the damaged answers can't run out and end the
  // loop by themselves.
  damageAnswers(sandbox, () => ({ entries: [], has_more: true }), 50);
  // Moves the clock past the time that the first sync noted, so that pulledSince can tell that
  // read from the next.
  await clock.advance(1);
  const since = steadyNow();
  await pull('tick');
  // Both pages bring nothing, inVain reaches 2, and the loop stops long before its page limit.
  expect(sandbox.requests('GET /changes')).toHaveLength(asked + 2);
  // The company still counts as unfinished, so finishRead must not note it as read.
  expect(pulledSince(AURELIA, since)).toBe(false);
});

test('which device is the service’s is known before anybody’s first entry is read', async () => {
  const { clock, sandbox } = await start();
  const known: unknown[] = [];
  sandbox.intercept('GET /changes', ({ proceed }) => {
    // Noted at the moment of the request. Looked up after the pull, it would not show that the
    // registry came before the first page.
    known.push(serverDevice()?.qzid);
    return proceed();
  });
  await clock.run(pull('launch'));
  expect(known[0]).toMatch(/^qz:device:/);
});

test('an answer that comes again is no break in the log, nor its end', async () => {
  const { bridge, sandbox } = await start();
  writeVessels(sandbox, AURELIA, 2);
  // The first request gets the real answer and sets up a copy of it for the request that follows.
  sandbox.intercept('GET /changes', async ({ proceed }) => {
    const answer = await proceed();
    // A response body can be read once, so the copy has to be made before the pull reads the
    // original.
    const again = answer.clone();
    sandbox.intercept('GET /changes', async () => again);
    return answer;
  });
  await bridge.syncLogNow(null);
  writeVessels(sandbox, AURELIA, 1);
  // The repeated answer holds nothing that was not read before. It must leave the company
  // unfinished, so that the same pull asks once more and gets entry 3.
  await pull('tick');
  expect(recorded(AURELIA)).toEqual([1, 2, 3]);
});

test('a backlog longer than one pull is read to its head although the heads no longer change', async () => {
  const { bridge, clock, sandbox } = await start();
  await bridge.syncLogNow(null);
  // 40 pages of 500 make 20,000, so the last 100 entries are left for a second pull.
  writeVessels(sandbox, AURELIA, 20_100);
  await clock.advance(1);
  const since = steadyNow();
  for (const seq of [20_000, 20_100]) {
    // Still false in the second round: 20,000 entries were read by then, but not to the end of the
    // log.
    expect(pulledSince(AURELIA, since)).toBe(false);
    // Nothing is written between the two rounds, so in the second one the backlog alone has to be
    // reason enough to pull.
    expect(await checkHeads('tick')).toBe(true);
    await backgroundIdle();
    expect(cursorOf(AURELIA).seq).toBe(seq);
  }
  expect(pulledSince(AURELIA, since)).toBe(true);
}, 120_000);

test('a company read in several pages counts as brought', async () => {
  const { bridge, sandbox, events } = await start();
  // One entry more than a page holds, so the company is finished on its second page and has to be
  // counted there.
  writeVessels(sandbox, AURELIA, 501);
  await bridge.syncLogNow(null);
  // Searched for among the events, because settleBringing sets the progress back to null when the
  // pull ends.
  expect(events('syncLogChanged').map(([{ bringing }]) => bringing)).toContainEqual({ total: 2, done: 2 });
});

test('a category that a colleague has chosen is news of the bank’s lines', async () => {
  const { bridge, sandbox, events, mcId } = await start();
  // Ends the catching up of the new companies, during which entries are applied quietly, so the
  // category below arrives as news.
  await bridge.syncLogNow(null);
  const heard = events('bankSyncState').length;
  const state = { transfer_id: 't-1', category: 'Fuel' };
  sandbox.network.log.write(AURELIA, { ...FROM_COLLEAGUE, type: 'rec.category', object: 'qz:rec:choice', state });
  await bridge.syncLogNow(null);
  // Leaves out the events from before the category was written, which could otherwise satisfy the
  // check.
  expect(events('bankSyncState').slice(heard)).toContainEqual([mcId]);
});

test('a failed pull is taken up again by a heads check that finds nothing changed', async () => {
  const { bridge, sandbox, clock } = await start();
  await bridge.syncLogNow(null);
  writeVessels(sandbox, AURELIA, 2);
  // Fails one request, so the pull that the heads check starts ends in an error with the entries
  // still unread.
  sandbox.failNext('GET /changes', { status: 503, body: { message: 'Busy' } });
  await checkHeads('tick');
  await backgroundIdle();
  expect((await bridge.syncLogStatus()).lastError).toBe('changes: HTTP 503 Busy');

  await clock.advance(MINUTE_MS);
  // No entry was written since the failed pull, so the heads are the same as then, and the check
  // must start a pull all the same.
  expect(await checkHeads('tick')).toBe(true);
  await backgroundIdle();
  expect(cursorOf(AURELIA).seq).toBe(2);
  // With the entries read, the same check finds nothing left to take up.
  expect(await checkHeads('tick')).toBe(false);
});

test('entries that the role may not see are stepped over, up to the head', async () => {
  const { bridge, sandbox } = await startSignedIn({ ...EMPTY_LOGS, companies: ['aurelia'], as: 'crew' });
  // The log becomes hidden 1, visible 2, hidden 3, so there is an unseen entry on either side of
  // the one that is sent.
  const hidden = { ...FROM_COLLEAGUE, type: 'rec.payroll_run', object: 'qz:rec:june', state: { month: 6 } };
  sandbox.network.log.write(AURELIA, hidden);
  writeVessels(sandbox, AURELIA, 1);
  sandbox.network.log.write(AURELIA, hidden);
  await bridge.syncLogNow(null);
  // Entry 2 is the last one sent, yet the cursor has to stand at 3 with the head's hash, which
  // endRead takes over.
  expect(cursorOf(AURELIA)).toMatchObject(sandbox.network.log.head(AURELIA));

  writeVessels(sandbox, AURELIA, 1);
  await bridge.syncLogNow(null);
  // Entry 4 links to the hidden entry 3, so it verifies only because the cursor took the head's
  // hash.
  expect(recorded(AURELIA)).toEqual([2, 4]);
});

test('what was left out for one person is read once somebody signs in who may see it', async () => {
  const core = await startSignedIn({ ...EMPTY_LOGS, companies: ['aurelia'], as: 'deckhand' });
  const { bridge, clock, sandbox } = core;
  // Signs out before signing in, so each step is a change of person followed by a sync.
  const next = async (as: 'deckhand' | 'manager') => {
    await clock.run(bridge.sessionSignOut());
    await signIn(core, sandbox, as);
    await bridge.syncLogNow(null);
  };
  // In the first round the deckhand has 0 entries and the manager 1, in the second 1 and 2. What
  // the manager's sync recorded stays when the deckhand is back, and the second round shows that
  // the change works more than once.
  for (const month of [5, 6]) {
    const hidden = { type: 'rec.payroll_run', object: `qz:rec:${month}`, state: { month } };
    sandbox.network.log.write(AURELIA, { ...FROM_COLLEAGUE, ...hidden });
    await next('deckhand');
    expect(recorded(AURELIA)).toHaveLength(month - 5);
    await next('manager');
    expect(recorded(AURELIA)).toHaveLength(month - 4);
  }
});

test('a denied company is left unread until the service allows it', async () => {
  const { bridge, sandbox } = await start();
  writeVessels(sandbox, AURELIA, 1);
  sandbox.network.syncLog.denied.add(AURELIA);
  await bridge.syncLogNow(null);
  // The denial is noted and the entries are not touched, so the place stays at 0 and nothing is
  // lost for later.
  expect(cursorOf(AURELIA)).toMatchObject({ seq: 0, denied: 2095 });
  // The unread entry alone must not start a pull while the company is denied.
  expect(await checkHeads('tick')).toBe(false);
  sandbox.network.syncLog.denied.clear();
  await bridge.syncLogNow(null);
  expect(cursorOf(AURELIA)).toMatchObject({ seq: 1, denied: null });
});

test('a company that leaves this Mac is skipped, and read from its first entry when it is back', async () => {
  const { bridge, sandbox, mcId } = await start();
  writeVessels(sandbox, AURELIA, 2);
  await bridge.syncLogNow(null);
  remove(mcId);
  writeVessels(sandbox, AURELIA, 1);
  await syncNow();
  // The third entry was written after the company had left, and the skip position covers it as
  // well.
  expect([recorded(AURELIA), absentSkip(AURELIA)]).toEqual([[], 3]);

  // The same tolvik_uid makes it the same company again. Reading has to begin at entry 1 and not
  // at the skip position 3, because its records went with the removal.
  managed.add({ label: 'Aurelia', crm_email: 'office@example.com', tolvik_uid: AURELIA });
  expect(await checkHeads('tick')).toBe(true);
  await backgroundIdle();
  expect([recorded(AURELIA), absentSkip(AURELIA)]).toEqual([[1, 2, 3], null]);
});

test('a company whose first bank is removed has its records read again for the next', async () => {
  const { bridge, sandbox, mcId } = await start();
  const supplier = { type: 'prov.supplier', object: 'qz:prov:market', state: { name: 'Gozo Market Ltd' } };
  sandbox.network.log.write(AURELIA, { ...FROM_COLLEAGUE, ...supplier });
  await bridge.syncLogNow(null);
  // Added before the first one is removed, so the company is here throughout and does not go
  // through the skipping of absent companies.
  const next = managed.add({ label: 'Aurelia', crm_email: 'office@example.com', tolvik_uid: AURELIA });
  remove(mcId);
  await bridge.syncLogNow(null);
  // Exactly one row, under the new bank: the supplier was read again and no row of the removed one
  // is left.
  expect(column('SELECT managed_client_id FROM prov_suppliers')).toEqual([next.id]);
});

test('a company added while its skip position is on the way does not lose its first entries', async () => {
  const { bridge, sandbox, mcId, clock } = await start();
  writeVessels(sandbox, AURELIA, 2);
  await bridge.syncLogNow(null);
  remove(mcId);
  writeVessels(sandbox, AURELIA, 1);
  // Keeps the answer on the way long enough for the company to be added in between.
  sandbox.delay('GET /changes', 1000);
  const pulling = pull('tick');
  // Lets the pull get as far as its request, which is made while the company is still absent.
  await clock.settle();
  managed.add({ label: 'Aurelia', crm_email: 'office@example.com', tolvik_uid: AURELIA });
  // The answer belongs to a request that did not ask for this company's entries, so takePage
  // passes it over and its place stays at the start for the next pull.
  await clock.run(pulling);
  await clock.run(pull('tick'));
  expect(recorded(AURELIA)).toEqual([1, 2, 3]);
});

test('a log is read only when its history is in, or has failed', async () => {
  const { bridge, sandbox } = await start();
  const slowHistory = Promise.withResolvers<void>();
  // Holding's history is in at once, while Aurelia's waits until the test settles the promise.
  setEngineDeps({ history: async ([uid]) => (uid === AURELIA ? slowHistory.promise : undefined) });
  for (const uid of [AURELIA, HOLDING]) writeVessels(sandbox, uid, 1);
  // The sync comes back with one history still out, because a pull waits for the first of the new
  // companies and not for all of them.
  expect(await bridge.syncLogNow(null)).toMatchObject({ state: 'bringing', bringing: { total: 2, done: 1 } });
  expect([recorded(AURELIA), recorded(HOLDING)]).toEqual([[], [1]]);

  // A history that fails must let the log be read just as one that arrives, or the company would
  // stay unread.
  slowHistory.reject(new Error('The vault is closed.'));
  await backgroundIdle();
  expect(recorded(AURELIA)).toEqual([1]);
  expect(await bridge.syncLogStatus()).toMatchObject({ state: 'uptodate', bringing: null });
});

test('a re-read asked for by the service is done once, from a snapshot', async () => {
  const { bridge, sandbox, clock, logText } = await start();
  const vessel = { ...FROM_COLLEAGUE, type: 'vessel', object: 'qz:vessel:one' };
  // Two entries for one object, so a snapshot holds 1 object where the log has 2 entries.
  for (const name of ['Aurelia', 'Aurelia II']) sandbox.network.log.write(AURELIA, { ...vessel, state: { name } });
  await bridge.syncLogNow(null);
  await clock.advance(MINUTE_MS);

  sandbox.network.syncLog.rewind = { id: 'june', before: sandbox.network.nowIso() };
  // The service still names the same re-read in the second round, which must not start it again.
  for (const _round of [1, 2]) {
    await bridge.companiesRefresh();
    await bridge.syncLogNow(null);
  }
  expect(logText().match(/a snapshot of 1 objects \(the one-time re-read\)/g)).toHaveLength(1);
  // The id is kept as done, which is how the same request is known when it comes again.
  expect(rewindDone()).toBe('june');
  expect(cursorOf(AURELIA)).toMatchObject(sandbox.network.log.head(AURELIA));
});
