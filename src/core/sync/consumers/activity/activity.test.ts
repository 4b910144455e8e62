import { expect, test } from 'vitest';
import { bankLeaseState, heldNetworkLeaseId } from '#core/bank/lease/state';
import { ctxOf } from '#core/sharing/context';
import { DEMO_COMPANIES, DEMO_PEOPLE } from '#sandbox/demo/people';
import { MINUTE_MS } from '#shared/days';
import { connectBank } from '#testing/fixtures/bank';
import { logOf, startWithLog } from '#testing/fixtures/log';
import { column, insertRow } from '#testing/fixtures/store';
import { startSignedIn } from '#testing/sign-in';
import { activityAfterBatch, startActivity } from '.';
import { companiesMoved, startMeRefresh } from './me-refresh';

const { uid } = DEMO_COMPANIES.aurelia;
const ME = /\/thistlecomb\/me\b/;

test('each change is told once, in the words of its kind', async () => {
  const { ctx, mcId, receive } = await startWithLog();
  startActivity();
  const heard = { managed_client_id: mcId, seq: 1, kind: 'note.edited', entity_id: 'n', payload: '{"rev":"2"}' };
  insertRow('network_events', heard);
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
  activityAfterBatch(ctx, batch, null, false);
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
  const note = (transfer_id: string) => ({ transfer_id, body: 'Add the receipts', author_kind: 'quendrill' });
  const by = (person: { uid: string }) => ({ actor: `qz:person:${person.uid}` });
  const { receive } = logOf(uid);
  const batch = [
    receive('rec.note', 'qz:rec:own', note('company'), by(DEMO_PEOPLE.captain)),
    receive('rec.note', 'qz:rec:asked', note('company'), by(DEMO_PEOPLE.manager)),
  ];
  activityAfterBatch(ctxOf(uid), batch, null, false);
  expect(await bridge.networkEvents(mcId, { unreadOnly: true })).toMatchObject([
    { entityId: 'asked', transferId: null },
  ]);
  await expect.poll(() => host.shown.notifications).toMatchObject([{ title: expect.stringMatching(/ added a note$/) }]);
});

async function startHolding() {
  const core = await startSignedIn();
  const { id } = await connectBank(core);
  startActivity();
  const { receive } = logOf(uid);
  async function statusAfter(object: string, state: object, quiet = false) {
    activityAfterBatch(ctxOf(uid), [receive('bank', object, state)], null, quiet);
    await core.clock.advance(5000);
    return bankLeaseState(id).status;
  }
  return { ours: heldNetworkLeaseId(id), statusAfter };
}

test("another's lease is a takeover only as news, on the bank where this Mac saw its own", async () => {
  const { ours, statusAfter } = await startHolding();
  const theirs = { lease: { lease_id: 'theirs', status: 'granted', device_id: 'bridge' } };
  expect(await statusAfter('qz:bank:1', theirs)).toBe('held');
  await statusAfter('qz:bank:1', { lease: { lease_id: ours, status: 'granted' } });
  expect(await statusAfter('qz:bank:2', theirs)).toBe('held');
  expect(await statusAfter('qz:bank:1', theirs, true)).toBe('held');
  expect(await statusAfter('qz:bank:1', theirs)).toBe('held-elsewhere');
});

test("a hand-over that names this Mac's lease counts even in the backlog", async () => {
  const { ours, statusAfter } = await startHolding();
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
    activityAfterBatch(ctxOf(uid), [receive('rec.membership', 'qz:rec:m', { person })], null, false);
  tell(DEMO_PEOPLE.crew.uid);
  for (let times = 0; times < 4; times++) tell(`qz:person:${DEMO_PEOPLE.manager.uid}`);
  await core.clock.settle();
  expect(core.sandbox.requests(ME)).toHaveLength(before + 2);

  expect(companiesMoved('heads')).toBe(false);
  await core.clock.advance(5 * MINUTE_MS);
  expect([companiesMoved('heads'), companiesMoved('changes')]).toEqual([true, false]);
  await core.clock.settle();
});
