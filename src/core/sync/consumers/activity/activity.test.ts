/*
 * Checks what reaches the activity feed, the bank lease and the person's own data once log entries
 * have been applied. Some tests hand made-up entries straight to activityAfterBatch, while others
 * let a second device write and read its notes through a real sync. The batch call does nothing
 * until startActivity has run, and membership entries cause no refresh until startMeRefresh has,
 * so each test starts what it needs first. Results are read where they land: in stored events,
 * shown notifications, the lease status or the number of requests.
 */
import { expect, test } from 'vitest';
import { bankLeaseState, heldNetworkLeaseId } from '#core/bank/lease/state';
import { ctxOf } from '#core/sharing/context';
import { DEMO_COMPANIES, DEMO_PEOPLE } from '#sandbox/demo/people';
import { COMPANY_THREAD } from '#shared/company/thread';
import { MINUTE_MS } from '#shared/days';
import { startDevice } from '#testing/device';
import { connectBank } from '#testing/fixtures/bank';
import { logOf, startWithLog } from '#testing/fixtures/log';
import { column, insertRow } from '#testing/fixtures/store';
import { signIn, startSignedIn } from '#testing/sign-in';
import { honourRewind } from '../../pull/rewind';
import { activityAfterBatch, startActivity } from '.';
import { companiesMoved, startMeRefresh } from './me-refresh';

const { uid } = DEMO_COMPANIES.aurelia;
/**
 * The word boundary keeps longer names out: a path ending in /me counts, one ending in /members
 * does not.
 */
const ME = /\/thistlecomb\/me\b/;

test('each change is told once, in the words of its kind', async () => {
  const { ctx, mcId, receive } = await startWithLog();
  startActivity();
  // Revision 2 of the note counts as told already, so the second note entry below adds nothing.
  // Its rev is a text here, which the feed's query has to cast before it equals the number 2.
  const heard = { managed_client_id: mcId, seq: 1, kind: 'note.edited', entity_id: 'n', payload: '{"rev":"2"}' };
  insertRow('network_events', heard);
  // Twelve entries give seven events. Left out are the edit heard before, the budget without a
  // year, the membership, the renewed lease and the second revision of the same document.
  const batch = [
    receive('rec.note', 'qz:rec:n', { transfer_id: 't-1', body: 'a' }),
    receive('rec.note', 'qz:rec:n', { transfer_id: 't-1', body: 'b' }),
    receive('rec.note', 'qz:rec:n', null),
    receive('rec.budget', 'qz:rec:b', { plan: {} }),
    receive('rec.relation', 'qz:rec:m', { kind: 'membership' }),
    receive('rec.relation', 'qz:rec:r', {}),
    receive('rec.period', 'qz:rec:c', { kind: 'crew_only', starts_on: '2026-06-01', ends_on: '2026-06-08' }),
    receive('pay', 'qz:pay:p', { kind: 'other', state: 'sent' }, { rev: 3 }),
    receive('bank', 'qz:bank:1', { lease: { lease_id: 'l', status: 'granted' } }),
    receive('bank', 'qz:bank:1', { lease: { lease_id: 'l', status: 'renewed' } }),
    receive('doc', `qz:doc:${'a'.repeat(64)}`, { total: 1 }),
    receive('doc', `qz:doc:${'a'.repeat(64)}`, { total: 2 }),
  ];
  // No own device is named and the backlog ends at 0, so no entry is dropped as this Mac's or
  // filed as old.
  activityAfterBatch(ctx, batch, null, false, 0);
  expect(
    column("SELECT kind || coalesce(' ' || transfer_id, '') FROM network_events WHERE seq > 1 ORDER BY seq"),
  ).toEqual([
    'note.added t-1',
    'note.deleted t-1',
    'record.relation.created',
    'record.period.created',
    'record.payment.updated',
    'bank.lease.acquired',
    'document.added',
  ]);
});

test('what a colleague writes to the company is news, and one’s own note from another Mac is not', async () => {
  const { host, bridge, mcId } = await startSignedIn({
    as: 'captain',
    companies: ['aurelia'],
    now: '2026-06-17T12:00Z',
  });
  startActivity();
  // Both notes bear the same author kind, so only the actor of the entry can tell the colleague's
  // from one's own.
  const note = (transfer_id: string) => ({ transfer_id, body: 'Add the receipts', author_kind: 'quendrill' });
  const by = (person: { uid: string }) => ({ actor: `qz:person:${person.uid}` });
  const { receive } = logOf(uid);
  const batch = [
    receive('rec.note', 'qz:rec:own', note('company'), by(DEMO_PEOPLE.captain)),
    receive('rec.note', 'qz:rec:asked', note('company'), by(DEMO_PEOPLE.manager)),
  ];
  activityAfterBatch(ctxOf(uid), batch, null, false, 0);
  // The company thread is no transfer, so the event has no transfer id although the note named
  // one.
  expect(await bridge.networkEvents(mcId, { unreadOnly: true })).toMatchObject([
    { entityId: 'asked', transferId: null },
  ]);
  await expect.poll(() => host.shown.notifications).toMatchObject([{ title: expect.stringMatching(/ added a note$/) }]);
});

test('what colleagues write while somebody is signed out is news once they are back, whoever was here meanwhile', async () => {
  const core = await startSignedIn({ as: 'captain', companies: ['aurelia'], now: '2026-06-17T12:00Z' });
  const { bridge, clock, mcId, sandbox } = core;
  const device = await startDevice(core);
  const { mcId: theirs } = await signIn(device, sandbox, 'manager');
  startActivity();
  // Writes and sends at once. The Mac under test knows nothing of it until its own next sync.
  const colleagueWrites = async (body: string) => {
    await device.bridge.notesAdd(theirs, COMPANY_THREAD, body);
    await device.bridge.syncLogNow(null);
  };
  const sync = () => clock.run(bridge.syncLogNow(null));
  const handTo = async (next: 'captain' | 'crew') => {
    await clock.run(bridge.sessionSignOut());
    await clock.run(signIn(core, sandbox, next));
    await sync();
  };
  await colleagueWrites('Heard before');
  await sync();
  // From here on, whatever is unread at the end was written after the captain last looked.
  await bridge.networkEventsMarkRead(mcId, 'all');
  await clock.run(bridge.companiesRefresh());
  await handTo('crew');
  await colleagueWrites('Two receipts are missing');
  // This note is read from the log while the crew member is signed in, and must still be unread
  // for the captain. The next one is written while nobody is.
  await sync();
  await clock.run(bridge.sessionSignOut());
  await colleagueWrites('Now three');
  await handTo('captain');
  const news = await bridge.networkEvents(mcId, { unreadOnly: true });
  expect(news.map(({ payload }) => payload?.body)).toEqual(['Now three', 'Two receipts are missing']);
});

test('what comes while the log is read again whole is news, and the rest is not told twice', async () => {
  const core = await startSignedIn({ as: 'captain', companies: ['aurelia'] });
  const { bridge, clock, mcId, sandbox } = core;
  const device = await startDevice(core);
  const { mcId: theirs } = await signIn(device, sandbox, 'manager');
  startActivity();
  const hear = async () => {
    await clock.run(bridge.syncLogNow(null));
    const news = await bridge.networkEvents(mcId, { unreadOnly: true });
    return news.map(({ payload }) => payload?.body);
  };
  const write = async (body: string) => {
    await device.bridge.notesAdd(theirs, COMPANY_THREAD, body);
    await device.bridge.syncLogNow(null);
  };
  // Catches up with the log first, so that the notes that follow count as new and not as backlog.
  await hear();
  await write('A receipt is missing');
  expect(await hear()).toEqual(['A receipt is missing']);
  await bridge.networkEventsMarkRead(mcId, 'all');
  await write('Now two');
  // The rewind comes while 'Now two' is still unread in the log. The next sync meets it among
  // entries read a second time, and only it may come up as news.
  honourRewind({ id: 'again', before: '2100-01-01T00:00:00Z' });
  expect(await hear()).toEqual(['Now two']);
});

/**
 * Connecting the bank gives this Mac a lease of its own, whose id is taken before any entry can
 * change it.
 */
async function startHolding() {
  const core = await startSignedIn();
  const { id } = await connectBank(core);
  startActivity();
  const { receive } = logOf(uid);
  // The clock moves on before the status is read, so that a takeover has time to take effect and
  // 'held' is not merely an early answer.
  async function statusAfter(object: string, state: object, quiet = false) {
    activityAfterBatch(ctxOf(uid), [receive('bank', object, state)], null, quiet, 0);
    await core.clock.advance(5000);
    return bankLeaseState(id).status;
  }
  return { ours: heldNetworkLeaseId(id), statusAfter };
}

test("another's lease is a takeover only as news, on the bank where this Mac saw its own", async () => {
  const { ours, statusAfter } = await startHolding();
  const theirs = { lease: { lease_id: 'theirs', status: 'granted', device_id: 'bridge' } };
  // This Mac has not yet seen its own lease on that bank, so nothing ties the entry to the bank it
  // holds. The next line makes that tie, for bank 1 alone.
  expect(await statusAfter('qz:bank:1', theirs)).toBe('held');
  await statusAfter('qz:bank:1', { lease: { lease_id: ours, status: 'granted' } });
  expect(await statusAfter('qz:bank:2', theirs)).toBe('held');
  // The same entry is told twice, quiet and then as news. Only the second may end the lease, so
  // the quiet one has to come first.
  expect(await statusAfter('qz:bank:1', theirs, true)).toBe('held');
  expect(await statusAfter('qz:bank:1', theirs)).toBe('held-elsewhere');
});

test("a hand-over that names this Mac's lease counts even in the backlog", async () => {
  const { ours, statusAfter } = await startHolding();
  // The hand-over from a stranger's lease comes first: once the lease is lost, 'held' could no
  // longer be expected.
  expect(await statusAfter('qz:bank:1', { previous_lease_id: 'another', lease_id: 'new' }, true)).toBe('held');
  expect(await statusAfter('qz:bank:1', { previous_lease_id: ours, reason: 'admin' }, true)).not.toBe('held');
});

test('the person is read again for their own membership, and seldom for a log that merely moved', async () => {
  const core = await startSignedIn();
  startActivity();
  startMeRefresh();
  const { receive } = logOf(uid);
  const before = core.sandbox.requests(ME).length;
  const tell = (person: string) =>
    activityAfterBatch(ctxOf(uid), [receive('rec.membership', 'qz:rec:m', { person })], null, false, 0);
  tell(DEMO_PEOPLE.crew.uid);
  // The first of the four starts a refresh and the other three, coming while it runs, share one
  // more. With none for the crew member above, that makes two requests.
  for (let times = 0; times < 4; times++) tell(`qz:person:${DEMO_PEOPLE.manager.uid}`);
  await core.clock.settle();
  expect(core.sandbox.requests(ME)).toHaveLength(before + 2);

  expect(companiesMoved('heads')).toBe(false);
  await core.clock.advance(5 * MINUTE_MS);
  // The first call starts a refresh and so makes the knowledge fresh again, which is why the
  // second returns false. Their order decides this, not the reason given.
  expect([companiesMoved('heads'), companiesMoved('changes')]).toEqual([true, false]);
  await core.clock.settle();
});
