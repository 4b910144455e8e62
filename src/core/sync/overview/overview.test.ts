/*
 * Checks the overview at two depths. A table of cases feeds made-up facts straight to
 * `decideTruth` and `decideVerdict`, which pins the wording and which problem outranks another.
 * The other tests start a signed-in core against a sandbox network, cause one kind of trouble and
 * read the result through the bridge, so the gathering of facts is tested too. Most troubles show
 * only after a `syncLogNow`, which therefore comes before the overview is read.
 */
import { expect, test } from 'vitest';
import { recordLeaseState } from '#core/bank/lease/state';
import { saveCursor } from '#core/sharing/cursors';
import { saveRecord } from '#core/sharing/records/local';
import { db } from '#core/store/db';
import * as managed from '#core/store/managed-clients';
import { DAY_MS } from '#shared/days';
import { insertRow } from '#testing/fixtures/store';
import { startWithWise } from '#testing/fixtures/wise';
import { signIn, startSignedIn } from '#testing/sign-in';
import { AURELIA, queueLayout, writeVessels } from '#testing/sync-log';
import { decideTruth, decideVerdict, type TruthFacts } from './truth';

/**
 * Built from local parts, since freshness goes by the local calendar; the cases then hold in any
 * time zone. Months count from zero, so 5 is June.
 */
const localIso = (day: number, hour: number, minute = 0) => new Date(2026, 5, day, hour, minute).toISOString();

/**
 * The clock stands at ten past midnight and the bank answered at midnight. An answer from 23:50 is
 * only twenty minutes old, yet it belongs to yesterday, which is what the first stale case relies
 * on.
 */
const ALL_WELL: TruthFacts = {
  now: Date.parse(localIso(15, 0, 10)),
  bankAt: localIso(15, 0),
  bankWhere: 'this Mac',
  bankLive: false,
  takesOneSignIn: true,
  heldElsewhere: false,
  mayHoldBank: true,
  mayReadBank: true,
  bankEnded: false,
  closed: null,
  bankName: 'Wise',
  personOnMac: true,
  sessionActive: true,
  onNetwork: true,
  online: true,
  waiting: 0,
  dirty: false,
  shareError: null,
  teamSharedAt: localIso(15, 0),
  ownerViewCurrent: true,
};

// Each row gives the facts that differ from `ALL_WELL`, the kinds of need in their order, and the
// sentence shown. Several rows set two troubles at once to fix which one speaks: being offline
// hides a share error, and a bank signed in on two Macs comes before a waiting change. An empty
// list of needs does not mean up to date, as the rows with waiting changes show.
test.each<[Partial<TruthFacts>, string[], string]>([
  [{}, [], 'Up to date'],
  [
    { bankAt: localIso(14, 23, 50) },
    ['bank_old', 'bank_signin'],
    'The bank last answered on Sunday 14 June — yesterday.',
  ],
  [
    { bankAt: null, heldElsewhere: true, bankWhere: 'Office iMac' },
    ['bank_old'],
    'The bank has not answered yet — it is connected on Office iMac.',
  ],
  [{ bankAt: null, mayReadBank: false }, [], 'Up to date'],
  [{ bankAt: localIso(1, 0), bankEnded: true }, [], 'Up to date'],
  [{ heldElsewhere: true, bankLive: true, waiting: 1 }, [], 'The bank is signed in on another Mac'],
  [
    { online: false, shareError: 'Busy' },
    ['offline'],
    'Offline — you can keep working; it all goes up when you’re back.',
  ],
  [{ shareError: 'Update required — soon' }, ['update_required'], 'Update required — soon'],
  [
    { personOnMac: false, onNetwork: false },
    ['signin_expired'],
    'Sign in to Tolvik to share your changes — nothing is lost.',
  ],
  [{ closed: 'Not yours', onNetwork: false }, [], 'Not yours'],
  [{ closed: 'Not yours any more', waiting: 1 }, ['share_problem'], 'Not yours any more'],
  [{ waiting: 2 }, [], 'Sharing 2 changes with your team…'],
  [{ dirty: true }, [], 'Your latest changes are on their way to your team'],
  [{ ownerViewCurrent: false }, [], 'The owner’s view is being brought up to date'],
])('with %j', (given, needs, reason) => {
  const facts = { ...ALL_WELL, ...given };
  const truth = decideTruth(facts);
  const documents = { total: 0, sealed: 0, lost: 0, checkedAt: null, onlyHere: 0 };
  expect(truth.needs.map(({ kind }) => kind)).toEqual(needs);
  // Ties the two decisions together: the sentence "Up to date" may appear exactly when the truth
  // says so.
  expect(truth.upToDate).toBe(reason === 'Up to date');
  expect(decideVerdict(facts, truth, { documents, receiptQueue: null }).reason).toBe(reason);
});

/**
 * Both managed clients carry the same company uid, which makes the second a further bank of that
 * company and not a company of its own.
 */
async function startWithTwoBanks() {
  const core = await startSignedIn({ companies: ['aurelia'] });
  const wise = managed.add({
    label: 'Aurelia · Wise',
    crm_email: 'a@example.com',
    tolvik_uid: AURELIA,
    bank_kind: 'wise',
  });
  return { ...core, wiseId: wise.id };
}

test('queued and refused log entries wait, each counted once, until they are let go', async () => {
  const { bridge, sandbox, mcId } = await startWithTwoBanks();
  // Adds up both banks, so an entry counted on each of them would show as a higher total.
  const waiting = async () =>
    (await bridge.syncOverview()).accounts.reduce((sum, each) => sum + each.network.waiting, 0);
  // Has the network refuse what is sent to the log from here on.
  sandbox.network.log.guards.push(() => ({ code: 2179, message: 'No.' }));
  queueLayout(mcId);
  saveRecord(mcId, 'asset', { body: { name: 'Tender' } });
  await bridge.syncLogNow(null);
  // Queued after the sync, so it has not been refused. With the two earlier changes that makes 2 +
  // 1 = 3, and once the refused ones are dropped this one remains.
  queueLayout(mcId);
  expect(await waiting()).toBe(3);
  await bridge.syncLogDropAll();
  expect(await waiting()).toBe(1);
});

test('a Mac that has only read the log is in step with its team, until the log is denied', async () => {
  const { bridge, sandbox } = await startSignedIn({ as: 'owner', companies: ['aurelia'] });
  async function teamCurrent() {
    await bridge.syncLogNow(null);
    return (await bridge.syncOverview()).accounts[0]?.teamCurrent;
  }
  expect(await teamCurrent()).toBe(true);
  // The test makes no change of its own, so this time has to come from the log being in step.
  expect((await bridge.syncOverview()).accounts[0]?.network.lastOkAt).not.toBeNull();
  sandbox.network.syncLog.denied.add(AURELIA);
  expect(await teamCurrent()).toBe(false);
});

test('a Mac whose disk is full is not in step with its team, since it can’t keep what colleagues change', async () => {
  const { bridge, sandbox } = await startSignedIn({ companies: ['aurelia'] });
  // Syncs once while there is still room, so that the later failure is due to the disk alone.
  await bridge.syncLogNow(null);
  writeVessels(sandbox, AURELIA, 500);
  // Caps the SQLite database at its present number of pages. It can no longer grow, so the 500
  // vessels waiting on the network do not fit and the next sync fails as on a full disk.
  db().pragma(`max_page_count = ${db().pragma('page_count', { simple: true })}`);
  await bridge.syncLogNow(null);
  const { accounts } = await bridge.syncOverview();
  // `shareWords` passes a disk error on as it is, without "Sync problem" before it, hence the
  // anchor at the start.
  expect(accounts[0]).toMatchObject({ teamCurrent: false, reason: expect.stringMatching(/^The disk is full/) });
});

// The troubles pile up and none is taken away, so each step also proves that the newer one
// outranks those before it: a refused entry, then a denied log, then a log that cannot be
// verified.
test('what keeps a company’s log from being read or written is said, though its vault is up to date', async () => {
  const { bridge, sandbox, mcId } = await startSignedIn({ companies: ['aurelia'] });
  const { log, syncLog } = sandbox.network;
  const reason = async () => {
    await bridge.syncLogNow(null);
    return (await bridge.syncOverview()).accounts[0]?.reason;
  };
  log.guards.push(() => ({ code: 2179, message: 'No.' }));
  queueLayout(mcId);
  expect(await reason()).toBe('Sync problem — 1 change not accepted, and kept here');
  syncLog.denied.add(AURELIA);
  queueLayout(mcId);
  expect(await reason()).toMatch(/refused this company's changes \(403 2095\) — kept here$/);
  // Written straight into the cursor. `companyProblem` looks at a broken cursor before anything
  // else, so the denial is no longer mentioned.
  saveCursor(AURELIA, { broken_seq: 5, broken_reason: 'hash' });
  expect(await reason()).toBe('Sync problem — your team’s changes can’t be verified, so contact Tolvik');
});

test('a bank that has not answered is not called fresh after days without a connection', async () => {
  const { bridge, clock, sandbox } = await startSignedIn({ companies: ['aurelia'] });
  // Cut off before the clock moves, so no answer from the bank can arrive during the four days.
  sandbox.setOffline(true);
  await clock.jump(4 * DAY_MS);
  expect((await bridge.syncOverview()).accounts[0]).toMatchObject({ bankFresh: false });
});

test('a bank read with keys is no second sign-in while a colleague holds it', async () => {
  const { core, connect } = await startWithWise();
  // Without `sca` the bank is read with keys, so being live here does not amount to a person's
  // second sign-in.
  const id = await connect({ sca: false });
  recordLeaseState(id, { status: 'held-elsewhere', safeguard: 'network' });
  const { accounts } = await core.bridge.syncOverview();
  const wise = accounts.find(({ managedClientId }) => managedClientId === id);
  // Either ok or warn will do; only the clash of two sign-ins would make it bad.
  expect(wise).toMatchObject({ bank: { live: true }, level: expect.not.stringMatching('bad') });
});

test('a company is as well as its worst bank, which it names', async () => {
  const { bridge, mcId, wiseId } = await startWithTwoBanks();
  // The document was uploaded and later found lost, and it belongs to the second bank alone. The
  // first bank is therefore not the worst, and the company's reason has to begin with the other
  // one's name.
  insertRow('hosted_documents', { invoice_id: 1, managed_client_id: wiseId, uploaded: 1, verify_status: 'lost' });
  expect((await bridge.syncOverview()).companies).toMatchObject([
    {
      companyId: mcId,
      banks: [mcId, wiseId],
      level: 'bad',
      reason: expect.stringMatching(/^Wise.*: 1 document not kept safe yet — Tolvik is fixing it$/),
    },
  ]);
});

test('a company that came with a colleague’s sign-in asks nothing of the next person', async () => {
  const core = await startSignedIn({ companies: ['aurelia', 'personal'], as: 'owner' });
  await signIn(core, core.sandbox, 'captain');
  const { accounts } = await core.bridge.syncOverview();
  // Matching against an array also checks its length, so exactly one account may be closed. It
  // asks for nothing, but is not called up to date either.
  expect(accounts.filter(({ closed }) => closed)).toMatchObject([{ label: 'Helena Voss', needs: [], upToDate: false }]);
});
