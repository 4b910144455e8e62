/** A bank whose rows are shared through the log, while it stays with one device and when it goes to another. */
import { join } from 'node:path';
import Database from 'better-sqlite3';
import { expect, test } from 'vitest';
import { readsBankHere } from '#core/ledger/repairs/reads-here';
import { countStored } from '#core/ledger/transaction-lists';
import { sql } from '#core/store/db';
import { startSyncLog } from '#core/sync/engine';
import { MINUTE_MS } from '#shared/days';
import { startDevice } from '#testing/device';
import { connectBank, signInToBank } from '#testing/fixtures/bank';
import { portalRows } from '#testing/fixtures/portal';
import { addCompanyBusiness, connectRevolut } from '#testing/fixtures/revolut';
import { startWithWise } from '#testing/fixtures/wise';
import { outboxRows } from '#testing/outbox';
import { signIn, startSignedIn } from '#testing/sign-in';
import { recordLeaseState } from './lease/state';

/**
 * Rows still without an id are left out, and the fixed order lets the results of two databases be
 * compared directly.
 */
const IDS = 'SELECT transfer_id, qzid FROM bank_transactions WHERE qzid IS NOT NULL ORDER BY transfer_id';

/**
 * The log is started before the bank is connected, and the sync at the end sends off the five
 * rows, so a device that joins later can find them there.
 */
async function startHolder() {
  const core = await startSignedIn({ companies: ['aurelia'] });
  startSyncLog();
  const { id, holder } = await connectBank(core, { rows: portalRows(5) });
  await core.bridge.syncLogNow(null);
  return { core, id, holder };
}

/**
 * Opens the other device's database file directly and for reading only, because the shared query
 * helper is used for the first core's store. The file is closed even if the query throws.
 */
function idsOn(userData: string): unknown[] {
  const database = new Database(join(userData, 'quendrill.db'), { readonly: true });
  try {
    return database.prepare(IDS).all();
  } finally {
    database.close();
  }
}

test('refreshing an unchanged bank changes no row and queues no entry', async () => {
  const { core, id } = await startHolder();
  // Reads accounts and history together, lets a minute pass for work that is due later, then
  // syncs. The snapshot holds whole rows, so a change in any column would show, and the number of
  // queued entries.
  async function refresh() {
    await core.clock.run(Promise.all([core.bridge.bankAccounts(id), core.bridge.bankSyncHistory(id)]));
    await core.clock.advance(MINUTE_MS);
    await core.bridge.syncLogNow(null);
    return { rows: sql('SELECT * FROM bank_transactions').all(), entries: outboxRows().length };
  }
  await refresh();
  // The first reading after the movements has told what the accounts held before.
  const first = await refresh();
  // Makes sure that entries for the five rows were queued at all. Without this, two empty outboxes
  // would also compare as equal.
  expect(outboxRows('txn').length).toBeGreaterThanOrEqual(5);
  expect(await refresh()).toEqual(first);
});

// Covers both ways a bank changes hands: the second device takes it while the first is still
// logged in, or the first gives it up itself. What follows must come out the same for both.
test.each(['is taken over', 'was logged out of'])(
  'a bank that %s keeps its ids, and the new holder’s rows arrive after a restart',
  async (how) => {
    const { core, id, holder } = await startHolder();
    const device = await startDevice(core, { jobs: true });
    const { mcId } = await signIn(device, core.sandbox, 'operator');
    if (how === 'is taken over') await device.bridge.bankLeaseTakeover(mcId);
    else await core.clock.run(core.bridge.bankLogout(id));
    await core.bridge.syncLogNow(null);
    await core.clock.advance(MINUTE_MS);
    // After a takeover the first computer has to learn from the network that it lost the bank. The
    // sync and the minute before this give it the chance to.
    expect(await core.bridge.bankIsLoggedIn(id)).toBe(false);

    // Two rows exist only at the bank once the first computer is logged out, so it can get them
    // only through the log: 5 + 2 makes the 7 expected below.
    holder.addRows(portalRows(2));
    expect(await signInToBank(core, device, mcId, holder)).toMatchObject({ status: 'ok' });
    await device.bridge.syncLogNow(null);
    await core.restart();
    await core.bridge.syncLogNow(null);
    expect(countStored(id)).toBe(7);
    expect(idsOn(device.userData)).toHaveLength(7);
    // Equal ids on both sides show that the new holder kept those of the five old rows, and that
    // its ids for the two new ones came over unchanged.
    expect(idsOn(device.userData)).toEqual(sql(IDS).all());
  },
);

test('an account and a card that had gone when a colleague took the bank over go here too', async () => {
  const { core, id, holder } = await startHolder();
  const device = await startDevice(core, { jobs: true });
  const { mcId } = await signIn(device, core.sandbox, 'operator');
  // The card must be read before it disappears, otherwise its absence at the end would prove
  // nothing.
  await core.clock.run(core.bridge.bankCards(id));
  // The holder syncs first, so that its entries are in the log when the other device reads it.
  // After the takeover the order is reversed for the same reason.
  for (const { bridge } of [core, device]) await bridge.syncLogNow(null);

  await device.bridge.bankLeaseTakeover(mcId);
  // The bank drops an account and a card between the two holders, so the first computer never sees
  // them missing at the bank itself and must learn it from the colleague's rows.
  holder.state.accounts.pop();
  holder.state.cards.pop();
  await signInToBank(core, device, mcId, holder);
  await core.clock.run(device.bridge.bankCards(mcId));
  for (const { bridge } of [device, core]) await bridge.syncLogNow(null);
  for (const [{ bridge }, bankId] of [
    [device, mcId],
    [core, id],
  ] as const) {
    expect(await bridge.bankStoredAccounts(bankId)).toMatchObject([{ currency: 'EUR' }]);
    expect(await bridge.bankStoredCards(bankId)).toEqual([]);
  }
});

test('a colleague’s Mac knows of a history that broke off, and of the rest once that has come', async () => {
  const core = await startSignedIn({ companies: ['aurelia'] });
  startSyncLog();
  // Lets the request for page 2 fail, so that the first reading of the 250 rows ends early and
  // leaves a gap.
  core.sandbox.failNext(({ query }) => query.page === '2');
  const { id } = await connectBank(core, { rows: portalRows(250) });
  const device = await startDevice(core, { jobs: true });
  const { mcId } = await signIn(device, core.sandbox, 'operator');
  // Syncs the core before the device, then gives both states in that order, so each expected pair
  // reads as holder first, colleague second.
  async function lacksUntil() {
    await core.clock.advance(MINUTE_MS);
    await core.clock.run(core.bridge.bankAccounts(id));
    for (const { bridge } of [core, device]) await bridge.syncLogNow(null);
    return Promise.all([core.bridge.bankSyncState(id), device.bridge.bankSyncState(mcId)]).then((states) =>
      states.map((state) => state.lacksUntil),
    );
  }
  expect(await lacksUntil()).toEqual(['2026-05-07', '2026-05-07']);
  await core.clock.run(core.bridge.bankSyncHistory(id));
  expect(await lacksUntil()).toEqual([null, null]);
  // A gap reported as closed isn't enough: all 250 rows must have reached the colleague as well.
  expect((await device.bridge.bankStoredTransactions(mcId)).total).toBe(250);
});

test('a colleague’s Mac mirrors a new API bank, although it is given the keys, too', async () => {
  const core = await startSignedIn({ companies: ['aurelia'], jobs: true });
  const device = await startDevice(core, { jobs: true });
  await core.clock.run(signIn(device, core.sandbox, 'operator'));
  const { business, euros } = addCompanyBusiness(core);
  // Connected only after the colleague has signed in, so the bank is new to a device that is
  // already running. The half hour that follows leaves time for its background jobs.
  const id = await connectRevolut(core, core.mcId, business);
  await core.clock.advance(30 * MINUTE_MS);

  const leg = { account_id: euros.id, amount: -4500, currency: 'EUR', description: 'To Ana Horvat' };
  business.addTransaction({ type: 'transfer', legs: [leg] });
  await core.clock.run(core.bridge.bankSyncHistory(id));
  await core.clock.advance(MINUTE_MS);
  // Only the first core was told to read the history, yet the payment is on the device too, once
  // and with its id.
  expect(idsOn(device.userData)).toHaveLength(1);
});

test('the Mac that held an API bank holds it again after its person signed out and in', async () => {
  const core = await startSignedIn({ companies: ['aurelia'], jobs: true });
  const id = await connectRevolut(core, core.mcId, addCompanyBusiness(core).business);
  // Asks through the company's first bank and picks out the API bank by its id, as the overview
  // covers the whole company.
  const lease = async () => {
    const { connections } = await core.clock.run(core.bridge.bankEntityOverview(core.mcId));
    return connections.find(({ mcId }) => mcId === id);
  };
  expect(await lease()).toMatchObject({ state: 'connected', lease: 'held' });
  await core.clock.run(core.bridge.sessionSignOut());
  // Nothing connects the bank again after this sign-in, so the connection and the lease have to
  // come back by themselves within the minute.
  await core.clock.run(signIn(core, core.sandbox));
  await core.clock.advance(MINUTE_MS);
  expect(await lease()).toMatchObject({ state: 'connected', lease: 'held' });
});

test('an API bank is mirrored as soon as another device holds it, before its keys are forgotten', async () => {
  const id = await (await startWithWise()).connect({ sca: false });
  expect(readsBankHere(id)).toBe(true);
  // Only the lease record changes here. There is no logout and no key is removed, so the flip from
  // true to false can come from nothing but the lease.
  recordLeaseState(id, { status: 'held-elsewhere', safeguard: 'network' });
  expect(readsBankHere(id)).toBe(false);
});
