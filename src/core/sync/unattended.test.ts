/** The log, its consumers and its companions together, left to their own timers. */
import { existsSync } from 'node:fs';
import { expect, test } from 'vitest';
import { bankLeaseState } from '#core/bank/lease/state';
import { documentRow } from '#core/documents/rows';
import { canAct } from '#core/identity/access';
import * as managed from '#core/store/managed-clients';
import { remove } from '#core/store/remove-client';
import { DEMO_COMPANIES, DEMO_PEOPLE, type DemoCompanyName } from '#sandbox/demo/people';
import { MINUTE_MS, SECOND_MS } from '#shared/days';
import { startDevice } from '#testing/device';
import { connectBank } from '#testing/fixtures/bank';
import { portalRows } from '#testing/fixtures/portal';
import { column } from '#testing/fixtures/store';
import { signIn, startSignedIn } from '#testing/sign-in';
import { AURELIA } from '#testing/sync-log';
import { startSyncLog } from './engine';
import { startNetworkSync } from './pass';

/**
 * The sync log and the network pass are started after sign-in and then run on timers, so tests
 * here mostly move the clock where others would call for a pass. The first five seconds let the
 * opening passes happen before a test begins.
 */
async function start(as: 'manager' | 'operator' = 'manager', companies: DemoCompanyName[] = ['aurelia']) {
  const core = await startSignedIn({ as, companies });
  startSyncLog();
  startNetworkSync();
  await core.clock.advance(5 * SECOND_MS);
  return core;
}

test('the Mac that holds the bank writes the readers’ copy, and is then up to date', async () => {
  const core = await start();
  await connectBank(core, { rows: portalRows(3) });
  // Nothing is asked for by hand, so the copy has to be written by the timers within these twelve
  // minutes.
  await core.clock.advance(12 * MINUTE_MS);
  expect(core.logText()).toMatch(/the readers’ copy — version \w+ committed/);
  expect((await core.bridge.syncOverview()).companies).toMatchObject([{ reason: 'Up to date' }]);
});

test('a company that comes back has its history first, and the notes that this Mac wrote', async () => {
  const { bridge, clock, sandbox, mcId } = await start();
  await bridge.notesAdd(mcId, 't-1', 'Ask the yard');
  await clock.advance(5 * SECOND_MS);
  // The company is removed before the clock moves again, so this note has not been sent. It must
  // survive the removal all the same.
  await bridge.notesAdd(mcId, 't-1', 'Not sent yet');
  remove(mcId);
  // Counted before the company returns, so the check below can show that its history was fetched
  // exactly once.
  const asked = sandbox.requests('/vault/latest').length;

  // The same company uid gives a new local entry, and from here on its id is used instead of the
  // old one.
  const back = managed.add({ label: 'Aurelia', crm_email: 'office@example.com', tolvik_uid: AURELIA });
  await clock.run(bridge.companiesRefresh());
  await clock.run(bridge.syncLogNow(null));
  expect(sandbox.requests('/vault/latest')).toHaveLength(asked + 1);
  await clock.advance(MINUTE_MS);
  const notes = await bridge.notesList(back.id, 't-1');
  expect(notes.map(({ body }) => body).sort()).toEqual(['Ask the yard', 'Not sent yet']);
});

// Three changes are made elsewhere, one after the other, and after each this device gets one pass
// over the log. What follows from them is partly polled, because it may be finished a little after
// the pass.
test('a takeover, a new role and new rules are heard through the log', async () => {
  const core = await start('operator');
  const { bridge, clock, sandbox, mcId } = core;
  await connectBank(core);
  const manager = await startDevice(core);
  const theirs = await signIn(manager, sandbox, 'manager');
  await manager.bridge.bankLeaseTakeover(theirs.mcId);
  await clock.run(bridge.syncLogNow(null));
  await clock.advance(SECOND_MS);
  expect(bankLeaseState(mcId)).toMatchObject({ status: 'held-elsewhere', note: 'Taken over — this Mac disconnected.' });

  // Matched on both the person and the company, since a person can have a seat in more than one.
  const membership = [...sandbox.network.directory.memberships.values()].find(
    ({ personUid, companyUid }) => personUid === DEMO_PEOPLE.operator.uid && companyUid === AURELIA,
  );
  await manager.bridge.peopleCall('update', membership?.uid ?? '', { role: 'crew' });
  await clock.run(bridge.syncLogNow(null));
  await expect.poll(() => canAct(mcId, 'bank.hold')).toBe(false);

  sandbox.network.syncLog.setRules(AURELIA, { payment_limit: { amount: 750, currency: 'EUR' } });
  await clock.run(bridge.syncLogNow(null));
  // This shows that rules for the company have been stored. The amount of 750 is not looked at.
  await expect.poll(() => column('SELECT * FROM company_rules')).toEqual([AURELIA]);
});

// One seat is ended, one is suspended and the third is left alone. The right to pay must go in the
// first two companies and stay in the third, which shows that the loss is kept to the companies
// concerned.
test('a person who is removed or suspended is left with a read-only copy at the next heads', async () => {
  const core = await start('operator', ['aurelia', 'boreas', 'management']);
  const { bridge, clock, sandbox, mcId, mcIdOf } = core;
  // The bank is connected first, so that finding it logged out later is an effect of the removal.
  const { id } = await connectBank(core);
  const manager = await startDevice(core);
  await signIn(manager, sandbox, 'manager');
  const seatIn = (company: 'aurelia' | 'boreas') =>
    sandbox.network.directory.membership(DEMO_PEOPLE.operator, DEMO_COMPANIES[company]).uid;
  await manager.bridge.peopleCall('end', seatIn('aurelia'));
  await manager.bridge.peopleCall('update', seatIn('boreas'), { status: 'suspended' });

  // No pass is asked for here, so the device has to learn of both changes on its own timers within
  // twenty seconds.
  await clock.advance(20 * SECOND_MS);
  const mayPay = [mcId, mcIdOf('boreas'), mcIdOf('management')].map((each) => canAct(each, 'payments.execute'));
  expect(mayPay).toEqual([false, false, true]);
  expect(await bridge.bankIsLoggedIn(id)).toBe(false);
  await expect(bridge.notesAdd(mcId, 't-1', 'Still here?')).rejects.toThrow('this is a read-only copy');
});

test('a receipt that the service filed arrives with its file and its payment', async () => {
  const { bridge, clock, sandbox } = await start();
  sandbox.network.features.add('server_receipts');
  // The feature is switched on after sign-in, so the device has to refresh its companies to learn
  // of it before the receipt is filed.
  await clock.run(bridge.companiesRefresh());
  sandbox.network.phoneReceipts.fileInLog(AURELIA, { supplier_name: 'Chandlery', total: 42, currency: 'EUR' }, 't-1');
  await clock.advance(90 * SECOND_MS);
  expect(column("SELECT transfer_id FROM external_receipts WHERE match_status = 'linked'")).toEqual(['t-1']);
  expect(documentRow(1)).toMatchObject({ vendor_name: 'Chandlery', download_status: 'ok' });
  // The row alone could claim a download that left nothing on disk, so the file itself is looked
  // for.
  expect(existsSync(documentRow(1)?.file_path ?? '')).toBe(true);
});
