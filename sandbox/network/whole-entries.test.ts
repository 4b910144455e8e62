/*
 * Checks that changes made in the sandbox reach the device's own database as complete entries, not
 * as fragments. Both tests follow one path: change something on the sandbox's side, run
 * syncLogNow, then read the stored JSON with SQL and compare it. The sync must come before the
 * read, since the tests look at what the device has stored.
 */
import { expect, test } from 'vitest';
import { signedCall } from '#core/network/company-calls';
import { sql } from '#core/store/db';
import { seedBills } from '#sandbox/demo/bills';
import { DEMO_PEOPLE } from '#sandbox/demo/people';
import { startDevice } from '#testing/device';
import { signIn, startSignedIn } from '#testing/sign-in';
import { AURELIA } from '#testing/sync-log';

/**
 * Reads the first column of the first row and parses it as JSON. Without a row it gives null,
 * which fails the toMatchObject checks instead of raising a parse error.
 */
function stored(query: string, ...values: string[]): unknown {
  const json = sql<string>(query).pluck();
  return JSON.parse(json.get(...values) ?? 'null');
}

test('a bill that a colleague approves arrives whole', async () => {
  const core = await startSignedIn({ companies: ['aurelia', 'management'], as: 'captain', prepare: seedBills });
  const bill = core.sandbox.network.bills.of(AURELIA).find(({ body }) => body.money.invoice_number === 'KM-5144');
  // The approval goes through the owner's bridge, while the sync and the check below use the
  // captain's.
  const owner = await startDevice(core);
  const { mcId } = await signIn(owner, core.sandbox, 'owner');
  expect(await owner.bridge.billAct(mcId, bill?.id ?? '', 'decide', { decision: 'approve' })).toMatchObject({
    ok: true,
  });

  await core.bridge.syncLogNow(null);
  // Besides the new state, the payee, money and creation time are checked, because an entry with
  // just the changed fields would be the failure this test is for.
  expect(stored('SELECT state FROM sync_objects WHERE object = ?', `qz:bill:${bill?.id}`)).toMatchObject({
    state: 'approved',
    created_at: expect.stringMatching(/^2026-06-12T/),
    payee: { name: 'Kalkara Marine Supplies Ltd' },
    money: { amount: '129800', currency: 'EUR', issue_date: '2026-06-12' },
    approvals: [{ by: `qz:person:${DEMO_PEOPLE.owner.uid}`, covers: true }],
  });
});

test('a member arrives with name and department, and a new head gains the stores', async () => {
  const { bridge, mcId, sandbox } = await startSignedIn({ companies: ['aurelia'] });
  const { deckhand } = DEMO_PEOPLE;
  const { uid } = sandbox.network.directory.membership(deckhand, AURELIA);
  // Each call syncs again before it reads, so the second call below sees the department change and
  // not the entry stored earlier.
  async function arrived(): Promise<unknown> {
    await bridge.syncLogNow(null);
    return stored("SELECT body FROM records WHERE kind = 'membership' AND record_id = ?", uid);
  }
  const member = { name: deckhand.name, role: 'crew', since: '2024-10-01T09:00:00.000Z' };
  expect(await arrived()).toMatchObject({ ...member, prov: { dept: 'deck', lead: false } });

  const prov = { dept: 'deck', lead: true };
  // The department stays 'deck' and just lead turns true, so the switches offered come with being
  // head.
  const { data } = await signedCall(mcId, 'POST', 'department', `people/${deckhand.uid}/department`, prov);
  expect(data).toMatchObject({ switches_offered: ['prov.request', 'prov.receive', 'prov.manage'] });
  expect(await arrived()).toMatchObject({ ...member, prov });
});
