/*
 * Drives a Mac's rounds with the vault against a sandbox service and a clock that moves only as
 * the tests tell it: the history that is fetched first, then the tables that are sent and read.
 * Most tests settle the history with `historyFirst`, because a round whose history state is still
 * 'never' tries that again before it touches the tables. They then plan a failure or make a
 * change, advance the clock, and look at the requests to `LATEST` or at the newest vault version.
 * Waits after a failure vary by a fifth either way, so the advances leave room instead of hitting
 * an exact moment.
 */
import { randomUUID } from 'node:crypto';
import { expect, test } from 'vitest';
import { recordExport } from '#core/archive/statements';
import { updateSession } from '#core/identity/session-store';
import { forgetHistoryEmpty, historyState } from '#core/sharing/arrival';
import { keysForConnectSheet, keysNow } from '#core/sharing/pass/company-keys';
import { jobsFailedTwice } from '#core/sharing/pass/jobs';
import { ANSWER_CODES } from '#shared/answer-codes';
import { DAY_MS, HOUR_MS, MINUTE_MS, SECOND_MS } from '#shared/days';
import { connectBank } from '#testing/fixtures/bank';
import { type SignedInCore, signIn, startSignedIn } from '#testing/sign-in';
import { AURELIA, FROM_COLLEAGUE } from '#testing/sync-log';
import { checkHeads } from '../../engine/heads';
import { markDirty } from '../dirty';
import { resumeAfterSignIn, startNetworkSync } from '../index';
import { historyFirst } from './history';

const LATEST = '/vault/latest';

/** The accountant holds no bank, so this Mac does not write the readers' copy. */
async function startCompanions() {
  const core = await startSignedIn({ as: 'accountant', companies: ['aurelia'] });
  // `claim` asks the vault only while the history state is 'never', so a remembered "empty" would
  // let `historyFirst` finish without any request.
  forgetHistoryEmpty(AURELIA);
  startNetworkSync();
  return core;
}

test('a history that failed to come does not hold the log back, and is asked for again after five minutes', async () => {
  const { clock, sandbox, logText } = await startCompanions();
  sandbox.failNext(LATEST, { status: 500 });
  const done: string[] = [];
  await clock.run(historyFirst([AURELIA], (uid) => done.push(uid)));
  // `done` is called after a failure too; whoever waits for it to read the log would otherwise be
  // stuck behind the vault.
  expect(done).toEqual([AURELIA]);

  await clock.advance(4 * MINUTE_MS);
  expect(historyState(AURELIA)).toBe('never');
  // This line comes from a later step of the pass, so it shows that the pass went on while the
  // history was still missing.
  expect(logText()).toContain('the readers’ copy is written by another Mac');
  await clock.advance(2 * MINUTE_MS);
  expect(historyState(AURELIA)).toBe('empty');
});

test('a history that was cut off comes with the service’s next answer, a refused one also when the person asks', async () => {
  const { clock, sandbox, bridge } = await startCompanions();
  sandbox.setOffline(true);
  await clock.run(historyFirst([AURELIA]));
  sandbox.setOffline(false);
  sandbox.failNext(LATEST, { status: 500 });
  // Answers with the statuses of all requests so far, not just the new ones, after five seconds
  // for work that goes on in the background.
  const asked = async (what: Promise<unknown>) => {
    await clock.run(what);
    await clock.advance(5 * SECOND_MS);
    return sandbox.requests(LATEST).map(({ status }) => status);
  };
  // The offline try was cut off, so `retry.cut` lets the next check ask at once, and that request
  // uses up the planned 500.
  expect(await asked(checkHeads('tick'))).toEqual([500]);
  // A 500 is an answer and not a cut-off, so the usual wait applies: the unchanged list means that
  // no second request went out.
  expect(await asked(checkHeads('tick'))).toEqual([500]);
  // Once for the history, and once as the person may miss what only the vault brings.
  expect(await asked(bridge.syncLogNow(null))).toEqual([500, 200, 200]);
  expect(historyState(AURELIA)).toBe('empty');
});

test('a history that nobody was signed in to fetch comes after the sign-in', async () => {
  const { clock } = await startCompanions();
  updateSession({ state: 'expired' });
  // `claim` finds nobody who may fetch the history. It takes the company off `asked` and notes a
  // failure, and `retryHistories` needs both to pick it up later.
  await clock.run(historyFirst([AURELIA]));
  updateSession({ state: 'active' });
  // The session must be active before this, as the new try goes through `claim` and its
  // `vaultEligible` check again.
  resumeAfterSignIn();
  await clock.advance(10 * MINUTE_MS);
  expect(historyState(AURELIA)).toBe('empty');
});

test('who signs in next is brought at once what the last person could not see', async () => {
  const core = await startCompanions();
  const { clock, sandbox } = core;
  await clock.run(historyFirst([AURELIA]));
  await clock.advance(6 * MINUTE_MS);
  // Counted after the first person's rounds, so that only requests from the sign-in onwards can
  // raise the number.
  const before = sandbox.requests(LATEST).length;
  await clock.run(signIn(core, sandbox, 'manager'));
  await clock.advance(5 * SECOND_MS);
  expect(sandbox.requests(LATEST).length).toBeGreaterThan(before);
});

test('an answer that the clock is off does not pause the tables for hours', async () => {
  const { mcId, clock, sandbox } = await startCompanions();
  await clock.run(historyFirst([AURELIA]));
  // With this code `tablesFailed` treats the 401 as a passing failure, whose first wait is a
  // matter of minutes. As a refusal it would hold the tables for six hours, and no 200 could
  // follow within the five minutes below.
  sandbox.failNext(LATEST, { status: 401, body: { error: { innererror: { code: ANSWER_CODES.clockSkew } } } });
  markDirty(mcId, 'vat');
  await clock.advance(5 * MINUTE_MS);
  const statuses = sandbox.requests(LATEST).map(({ status }) => status);
  expect(statuses).toContain(401);
  expect(statuses.at(-1)).toBe(200);
});

test('a refusal of the vault pauses its tables until the next sign-in; repeated failures show in the status', async () => {
  const { mcId, clock, sandbox, bridge } = await startCompanions();
  await clock.run(historyFirst([AURELIA]));
  // One 403 is for the first round and one for the round after the first sign-in. Neither carries
  // the `notAMember` code, so the hold is six hours; one of 15 minutes would have ended within the
  // quiet hour below.
  sandbox.failNext(LATEST, { status: 403, times: 2 });
  markDirty(mcId, 'vat');
  await clock.advance(MINUTE_MS);
  const asked = sandbox.requests(LATEST).length;
  await clock.advance(HOUR_MS);
  expect(sandbox.requests(LATEST)).toHaveLength(asked);

  resumeAfterSignIn();
  await clock.advance(10 * SECOND_MS);
  expect((await bridge.syncLogStatus()).jobs).toMatchObject([{ job: 'tables', failures: 2 }]);
  // Both planned refusals are used up by now, so this round succeeds, and `jobOk` clears the
  // failures that the status showed.
  resumeAfterSignIn();
  await clock.advance(3 * MINUTE_MS);
  expect(jobsFailedTwice()).toEqual([]);
});

test.each<[when: string, meanwhile: (core: SignedInCore) => Promise<void>]>([
  ['also when nothing else changes', async () => {}],
  [
    'also when the app is closed right after',
    async ({ restart }) => {
      // The state in memory is gone after this. The tables are sent all the same, because
      // `areasOf` starts a company as dirty when `isUnsent` says so.
      await restart();
      startNetworkSync();
    },
  ],
  [
    'counted from when the connection is back',
    async ({ clock, sandbox }) => {
      sandbox.setOffline(true);
      // `tablesFailed` sets the count back to 1 at each cut-off, so two hours offline do not
      // stretch the wait towards its limit of an hour, and four minutes are enough afterwards.
      await clock.advance(2 * HOUR_MS);
      sandbox.setOffline(false);
    },
  ],
])('an issued statement reaches the vault within minutes, %s', async (_when, meanwhile) => {
  const core = await startCompanions();
  const { mcId, clock, sandbox } = core;
  await clock.run(historyFirst([AURELIA]));
  await clock.advance(6 * MINUTE_MS);
  const seal = { kid: 'k1', signature: 'sig', payload: '{}', format: 'pdf', issuedAt: '15/06/2026, 10:00' };
  recordExport({ hash: 'h1', managedClientId: mcId, ref: 'QZL-1', ...seal });
  // Lets the work that the export has started come to rest before `meanwhile` may close the app.
  await clock.settle();
  await meanwhile(core);
  await clock.advance(4 * MINUTE_MS);
  expect(sandbox.network.vault.latest(AURELIA)?.counts).toMatchObject({ statement_archive: 1 });
});

test('the accountant that a company names reaches the vault within minutes', async () => {
  const { mcId, clock, sandbox, bridge } = await startCompanions();
  await clock.run(historyFirst([AURELIA]));
  await clock.advance(6 * MINUTE_MS);
  await bridge.taxesAccountantSet(mcId, { firm: 'Ledger & Co' });
  await clock.advance(4 * MINUTE_MS);
  expect(sandbox.network.vault.latest(AURELIA)?.counts).toMatchObject({ company_settings: 1 });
});

test('what the Mac with the bank has to tell reaches the vault within minutes, before its next copy for the readers', async () => {
  const core = await startSignedIn({ companies: ['aurelia'] });
  const { mcId, clock, sandbox, bridge, logText } = core;
  await connectBank(core);
  startNetworkSync();
  await clock.advance(6 * MINUTE_MS);
  // The readers' copy is already committed before the accountant is named, so the setting found
  // below can't have travelled with that version.
  expect(logText()).toMatch(/the readers’ copy — version \w+ committed/);
  await bridge.taxesAccountantSet(mcId, { firm: 'Ledger & Co' });
  await clock.advance(3 * MINUTE_MS);
  expect(sandbox.network.vault.latest(AURELIA)?.counts).toMatchObject({ company_settings: 1 });
});

test('the row of a payment that the log tells of is asked for a minute later, and when its Mac has sent it at the latest', async () => {
  const { bridge, clock, mcId, sandbox } = await startCompanions();
  await clock.run(historyFirst([AURELIA]));
  await clock.advance(MINUTE_MS);
  const before = sandbox.requests(LATEST).length;
  const [object, state] = [`qz:pay:${randomUUID()}`, { idempotency_key: 'theirs', state: 'draft' }];
  // Only the log gets the payment, not the vault, as when a colleague's Mac has yet to send its
  // tables. `tablesAwaited` therefore plans an early look and a last one at `awaitedUntil`.
  sandbox.network.log.write(AURELIA, { ...FROM_COLLEAGUE, type: 'pay', object, state });
  await clock.run(checkHeads('tick'));
  await clock.advance(70 * SECOND_MS);
  expect(sandbox.requests(LATEST)).toHaveLength(before + 1);
  // The next of their changes, and what is typed here, do not wait for the second look at the first.
  await clock.run(bridge.taxesAccountantSet(mcId, { firm: 'Ledger & Co' }));
  await clock.advance(40 * SECOND_MS);
  expect(sandbox.network.vault.latest(AURELIA)?.counts).toMatchObject({ company_settings: 1 });
  await clock.advance(80 * SECOND_MS);
  // Three requests in 190 seconds: the early look, the sending of the accountant, and the last
  // look, which `syncTables` plans again after each round until `awaitedUntil` has passed.
  expect(sandbox.requests(LATEST)).toHaveLength(before + 3);
});

test('what colleagues have sent is asked for every few minutes, also after this Mac has sent something itself', async () => {
  const { mcId, clock, sandbox } = await startCompanions();
  await clock.run(historyFirst([AURELIA]));
  await clock.advance(6 * MINUTE_MS);
  markDirty(mcId, 'vat');
  // The sending has to be over before the count is taken. It also sets `lastPullAt`, so the time
  // to the next regular read runs from here.
  await clock.advance(MINUTE_MS);
  const before = sandbox.requests(LATEST).length;
  await clock.advance(6 * MINUTE_MS);
  expect(sandbox.requests(LATEST).length).toBeGreaterThan(before);
});

test('who asks for a sync after an outage does not wait for the next try', async () => {
  const { clock, sandbox, bridge } = await startCompanions();
  await clock.run(historyFirst([AURELIA]));
  sandbox.setOffline(true);
  await clock.advance(HOUR_MS);
  sandbox.setOffline(false);
  const before = sandbox.requests(LATEST).length;
  await clock.run(bridge.syncLogNow(null));
  // A try that began offline may still wait for its next request.
  await clock.advance(45 * SECOND_MS);
  expect(sandbox.requests(LATEST).length).toBeGreaterThan(before);
});

test('the vault’s tables go on after a clock that was a year ahead is put right', async () => {
  const { mcId, clock, sandbox, bridge } = await startCompanions();
  await clock.run(historyFirst([AURELIA]));
  async function versionWith(firm: string) {
    // Each call needs another firm, since a push with nothing new to send would leave the version
    // as it was.
    await bridge.taxesAccountantSet(mcId, { firm });
    await clock.advance(6 * MINUTE_MS);
    return sandbox.network.vault.latest(AURELIA)?.version_id;
  }
  const first = await versionWith('Ledger & Co');
  // The gap after `lastPushAt` is measured by the steady clock, which this leaves alone. By the
  // ordinary clock the last push would now lie a year ahead and hold up the next one for as long.
  clock.putBack(365 * DAY_MS);
  expect(await versionWith('Abacus')).not.toBe(first);
});

test('the keys are asked for at most once a minute, and a waiting connect sheet is told', async () => {
  const { mcId, clock, events } = await startSignedIn({ companies: ['aurelia'] });
  expect(keysForConnectSheet(mcId)).toBe(true);
  await expect.poll(() => events('networkSyncChanged')).toEqual([[mcId]]);
  // Both ways of asking share the one-minute limit, so neither gets through right after the first.
  expect([keysNow(mcId), keysForConnectSheet(mcId)]).toEqual([false, false]);
  await clock.advance(MINUTE_MS);
  expect(keysNow(mcId)).toBe(true);
  // The last `keysNow` has started another fetch, which should end before the test does.
  await clock.settle();
});
