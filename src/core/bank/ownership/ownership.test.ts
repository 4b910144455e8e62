/*
 * Runs whole sign-ins against a sandboxed bank and network service, and checks what the holder
 * check leaves behind: wallets, rows, lanes, leases, events and offers. The first tests cover a
 * bank that already belongs to a company, from a match through a refusal to answers that fail; the
 * last two cover a bank without one, which is offered and then attached. Each test starts its own
 * core, and time moves only when its clock is told to, so delayed work needs an explicit step
 * before it can be seen.
 */
import { expect, test } from 'vitest';
import { countStored } from '#core/ledger/transaction-lists';
import { snapshotWallets } from '#core/ledger/wallets';
import { onBankWrite } from '#core/ledger/write-notices';
import { saveRecord } from '#core/sharing/records/local';
import { installBankHooks } from '#core/sync/bank-entries';
import { DEMO_COMPANIES } from '#sandbox/demo/people';
import { HOUR_MS, SECOND_MS } from '#shared/days';
import { addCompanyHolder, connectBank, signInToBank } from '#testing/fixtures/bank';
import { connectPortal, portalRows, USD_ACCOUNT } from '#testing/fixtures/portal';
import { addLocalBank, column } from '#testing/fixtures/store';
import { outboxRows } from '#testing/outbox';
import { type SignedInCore, startSignedIn } from '#testing/sign-in';
import { pushEvidence, stopBankPush, stoppedBankLanes } from './standing';

const { aurelia, boreas } = DEMO_COMPANIES;
/**
 * The profile names a company that is not the one signed in for, which is what makes the check
 * refuse.
 */
const STRANGER = { username: 'stranger', profile: { companyName: 'Kestrel Charters Ltd' }, accounts: [USD_ACCOUNT] };

/**
 * Has to be called before the sign-in, as it hears only the writes that come after it. The array
 * it returns goes on filling.
 */
function hearWrites(): string[] {
  const heard: string[] = [];
  onBankWrite((_mcId, { kind }) => heard.push(kind));
  return heard;
}

/**
 * Without options the holder is the company's own, so the check passes; STRANGER turns the same
 * steps into a refusal.
 */
async function signInAs(core: SignedInCore, options: Parameters<typeof addCompanyHolder>[1] = {}) {
  const { id, holder } = await addCompanyHolder(core, options);
  return signInToBank(core, core, id, holder);
}

test('the company’s own bank is allowed, and what the check read is then shared', async () => {
  const core = await startSignedIn();
  const heard = hearWrites();
  expect(await signInAs(core)).toEqual({ status: 'ok', standing: 'match' });
  // Together with the empty list in the next test, this shows that bank writes are announced only
  // once the check has allowed the bank.
  expect(heard).toContain('accounts');
  expect(pushEvidence(core.mcId)).toMatchObject({ holder_name: aurelia.name, evidence: true });
  await core.bridge.companiesRefresh();
  expect(await core.bridge.bankOwnershipState(core.mcId)).toMatchObject({ standing: 'match', refused: false });
});

test('another holder’s login is refused, and nothing of it is kept or shared', async () => {
  const core = await startSignedIn();
  const heard = hearWrites();
  expect(await signInAs(core, STRANGER)).toMatchObject({
    error: `This bank account belongs to Kestrel Charters Ltd, not ${aurelia.name} — it can’t be added to ${aurelia.name} on Tolvik Online.`,
    refusal: { kind: 'mismatch', reasons: ['name'] },
  });
  // No notice at all may go out, since a listener could otherwise act on another holder's accounts
  // before they are cleared.
  expect(heard).toEqual([]);
  expect(snapshotWallets(core.mcId)).toBeNull();
  expect(await core.bridge.bankIsLoggedIn(core.mcId)).toBe(false);
  expect(core.sandbox.network.bankLeases.held(aurelia)).toEqual([]);
  // The bank was new, so even a plain mismatch stops its lane.
  expect(stoppedBankLanes()).toEqual([{ mcId: core.mcId, uid: aurelia.uid, conn: aurelia.connectionUid }]);
  // The access event does not reach the service at once; the clock has to move before the sandbox
  // can show it.
  await core.clock.advance(15 * SECOND_MS);
  // The exact list also proves that no event of a successful connection was sent.
  expect(core.sandbox.network.accessEvents.of(aurelia).map(({ kind }) => kind)).toEqual(['bank.ownership.refused']);
});

test('a wrong login at an established bank leaves its data and its lane as they were', async () => {
  const core = await startSignedIn();
  // The stored rows and wallets make the bank established before the stranger signs in, which is
  // what decides between restoring and clearing.
  const { id } = await connectBank(core, { rows: portalRows(3) });
  // Taken before the wrong login, so that the comparison below shows the wallets restored and not
  // merely present.
  const wallets = snapshotWallets(id);
  expect(await signInAs(core, STRANGER)).toMatchObject({ refusal: { kind: 'mismatch' } });
  expect(snapshotWallets(id)).toEqual(wallets);
  expect(countStored(id)).toBe(3);
  // A mismatch at an established bank stops nothing as long as the network itself has no such word
  // about it.
  expect(stoppedBankLanes()).toEqual([]);
});

// Each row is a route that fails once, its answer, and the result. A server error at the check
// refuses the bank as unreachable, the 422 with this inner code lets it in unchecked, and a
// missing client profile refuses it as unread.
test.each([
  ['/check', { status: 500 }, { refusal: { kind: 'unreachable' } }],
  ['/check', { status: 422, body: { error: { innererror: { code: 2282 } } } }, { status: 'ok', standing: 'skipped' }],
  ['GET /api/client/', { status: 404 }, { refusal: { kind: 'unread' } }],
])('a first sign-in where %s answers %j', async (route, answer, result) => {
  const core = await startSignedIn();
  // Set after the start, so that the sign-in under test is what meets the failure.
  core.sandbox.failNext(route, answer);
  expect(await signInAs(core)).toMatchObject(result);
});

test('offline, a bank that was never checked is not signed in to', async () => {
  const core = await startSignedIn();
  core.host.machine.online = false;
  expect(await signInAs(core)).toMatchObject({ error: `Connect to the internet to add this bank to ${aurelia.name}.` });
  // No token was asked for, so the refusal came before the bank was contacted at all.
  expect(core.sandbox.requests('/api/client/token')).toEqual([]);
});

test('an earlier verdict carries a sign-in until the next good read, even across a restart', async () => {
  const core = await startSignedIn();
  const { id, holder } = await connectBank(core);
  // A function, because the marks are counted twice: one after the sign-in that could not be
  // checked, none after the recheck.
  const marks = () => column(`SELECT key FROM settings WHERE key LIKE 'ownership_recheck:%'`);
  // The check fails for this sign-in only, so the verdict from connectBank has to carry it; the
  // later recheck gets a real answer.
  core.sandbox.failNext('/check', { status: 500 });
  // The accounts now bear another holder's name, so that the recheck has something to object to.
  holder.state.accounts = holder.state.accounts.map((account) => ({
    ...account,
    name: `Kestrel Charters ${account.currency}`,
  }));
  expect(await signInToBank(core, core, id, holder)).toEqual({ status: 'ok', standing: 'match' });
  expect(marks()).toHaveLength(1);

  // The mark is a row in the settings, which is why the recheck still happens after the restart.
  await core.restart();
  // This read of the accounts is the next good one and sets off the recheck. The clock then moves
  // on so that the logout can finish before it is looked at.
  await core.clock.run(core.bridge.bankAccounts(id));
  await core.clock.advance(5 * SECOND_MS);
  expect(await core.bridge.bankIsLoggedIn(id)).toBe(false);
  expect(marks()).toEqual([]);
});

test('a lane stopped for review opens when the service’s word becomes good', async () => {
  const { mcId, sandbox, bridge } = await startSignedIn();
  // Not every code stops the lane: 2000 gives null, while 2290 below stops it with the standing
  // 'review'.
  expect(stopBankPush(mcId, 2000)).toBeNull();
  stopBankPush(mcId, 2290, { uid: aurelia.uid, conn: aurelia.connectionUid });
  expect(await bridge.bankOwnershipState(mcId)).toMatchObject({ standing: 'review', refused: true });
  // The service changes its word on its own side; nothing on this Mac knows of it until the
  // companies are refreshed.
  for (const bank of sandbox.network.directory.company(aurelia).bankConnections) bank.ownership = 'forced';
  await bridge.companiesRefresh();
  expect(stoppedBankLanes()).toEqual([]);
});

test('a bank without a company is offered to the one its holder matches, for 23 hours', async () => {
  const core = await startSignedIn();
  // The bank is local and has no company, so the sign-in leads to an offer and not to an ownership
  // check.
  const id = addLocalBank('New bank');
  const { holder } = await connectPortal(core, {
    id,
    signedIn: false,
    profile: { companyName: 'BOREAS MARINE LIMITED' },
  });
  await signInToBank(core, core, id, holder);
  expect(core.events('bankIdentified')).toEqual([[id]]);
  // The holder is written in capitals with its legal form and still matches; as the one company
  // offered, it is preselected.
  expect(await core.bridge.bankIdentifyOffer(id)).toMatchObject({ status: 'found', preselect: boreas.uid });
  // The person's other company is not in the offer, so it is refused although its uid is real. The
  // offer survives the failed try.
  expect(await core.bridge.bankIdentifyAttach(id, aurelia.uid)).toMatchObject({ ok: false });

  // Exactly the lifetime: the limit is exclusive, so the offer has just run out.
  await core.clock.jump(23 * HOUR_MS);
  expect(await core.bridge.bankIdentifyAttach(id, boreas.uid)).toMatchObject({ ok: false });
  // Only a new sign-in makes a new offer; the expired one is not renewed.
  await signInToBank(core, core, id, holder);
  // The leading space and the capitals check that the uid is normalized before it is compared.
  expect(await core.bridge.bankIdentifyAttach(id, ` ${boreas.uid.toUpperCase()}`)).toEqual({
    ok: true,
    name: boreas.name,
  });
  expect(column(`SELECT tolvik_uid FROM managed_clients WHERE id = ${id}`)).toEqual([boreas.uid]);
});

test('a bank that is added to a company brings what was read and written before, and its lease', async () => {
  const core = await startSignedIn();
  // The hooks have to be in place before the sign-in, or its bank writes would not pass through
  // them.
  installBankHooks();
  const id = addLocalBank('New bank');
  const { holder } = await connectPortal(core, { id, signedIn: false, profile: { companyName: boreas.name } });
  holder.addRows(portalRows(3));
  await signInToBank(core, core, id, holder);
  saveRecord(id, 'account_profile', { body: { legal_name: boreas.name } });
  // Three rows are stored but none is queued, because there is no company yet to share them with.
  expect([countStored(id), outboxRows('txn').length]).toEqual([3, 0]);

  expect(await core.bridge.bankIdentifyAttach(id, boreas.uid)).toMatchObject({ ok: true });
  // Sharing and taking the lease run in the background after the attachment has answered, so both
  // need time to finish.
  await core.clock.settle();
  const types = ['txn', 'account', 'card', 'rec.account_profile'];
  // The three rows, two accounts, one card and the saved record were all there before the
  // attachment, and each is queued exactly once.
  expect(types.map((type) => outboxRows(type).length)).toEqual([3, 2, 1, 1]);
  expect(core.sandbox.network.bankLeases.held(boreas)).toHaveLength(1);
});
