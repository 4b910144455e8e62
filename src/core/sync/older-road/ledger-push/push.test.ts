/*
 * Checks the ledger push from end to end against a sandboxed network, by reading the chunks that
 * were really requested. Most of the setup is shared: a signed-in manager whose one company holds
 * its bank connection, with helpers that run a push and list what was sent. The cases cover the
 * split into chunks, two pushes at once, merges that wait for an acknowledgement, refusals, and
 * balances taken from the bank.
 */
import { expect, test } from 'vitest';
import { guardBankConnection } from '#core/bank/lease';
import { linkDocument } from '#core/documents/links';
import { upsertTransactions } from '#core/ledger/transactions';
import { range } from '#shared/collections';
import { HOUR_MS } from '#shared/days';
import { records } from '#shared/values';
import { connectBank } from '#testing/fixtures/bank';
import { bankTransaction } from '#testing/fixtures/bank-records';
import { addDocument, addPayment } from '#testing/fixtures/documents';
import { portalRows } from '#testing/fixtures/portal';
import { column, insertRow } from '#testing/fixtures/store';
import { startSignedIn } from '#testing/sign-in';
import { runReconcileSync } from './index';

const SYNC = /POST .*\/sync$/;

async function startHoldingBank() {
  const core = await startSignedIn({ as: 'manager', companies: ['aurelia'] });
  await guardBankConnection(core.mcId);
  // Asks for a full mirror on purpose, so that `full_mirror: false` in the chunks shows that a
  // background push did not honour the request.
  const push = () => core.clock.run(runReconcileSync(core.mcId, { background: true, fullMirror: true }));
  const sent = () => records(core.sandbox.requests(SYNC).map(({ json }) => json));
  return { ...core, push, sent };
}

test('a bank with nothing sends nothing; 401 transactions make two chunks, never a full mirror', async () => {
  const { mcId, push, sent } = await startHoldingBank();
  expect(await push()).toMatchObject({ ok: true, chunks: 0 });
  // One more than the 400 that the first chunk is expected to hold, so exactly one transaction is
  // left for the second.
  upsertTransactions(
    mcId,
    range(401).map((id) => bankTransaction({ id: `T${id}` })),
  );
  linkDocument(addDocument(mcId), 'T400');

  // Both start before either is awaited, so the second meets the first still under way and must
  // answer with an error instead of sending the rows twice.
  const [first, second] = await Promise.all([push(), push()]);
  expect(first).toMatchObject({ chunks: 2, sent: { transactions: 401 }, warning: expect.stringMatching(/^1 account/) });
  expect(second.error).toBe('A sync is already running for this client');
  expect(sent()).toMatchObject([
    { chunk: { index: 0, total: 2 }, transactions: { length: 400 }, txn_documents: [{}], full_mirror: false },
    { chunk: { index: 1, total: 2 }, transactions: [{}], bank_accounts: [{}], documents: [], full_mirror: false },
  ]);
});

test('merges follow their chain, and are sent until the service acknowledges them', async () => {
  const { mcId, sandbox, push, sent } = await startHoldingBank();
  addPayment(mcId, 'T1');
  // A went into B and B into C, so both must be sent as merged into C, the end of the chain, and
  // not into B.
  for (const [from, into] of [
    ['A', 'B'],
    ['B', 'C'],
  ] as const) {
    const fold = { keeper_id: 1, merged_id: 2, reason: 'same file', merged_row: '{}' };
    insertRow('document_merge_log', {
      ...fold,
      managed_client_id: mcId,
      net_from_refs: `["${from}"]`,
      net_into_ref: into,
    });
  }
  // A 200 with empty data acknowledges nothing, so the second push must repeat both merges. The
  // second gets the sandbox's ordinary answer, and the third has none left to send.
  sandbox.failNext(SYNC, { status: 200, body: { data: {} } });
  for (const _ of range(3)) await push();
  const merges = [
    { from_ref: 'A', into_ref: 'C' },
    { from_ref: 'B', into_ref: 'C' },
  ];
  expect(sent().map((chunk) => chunk.document_merges)).toMatchObject([merges, merges, []]);
});

test('a wrong clock is corrected, a conflict fails one run, and a refused bank stops all later ones', async () => {
  const { mcId, sandbox, push, sent } = await startHoldingBank();
  addPayment(mcId, 'T1');
  sandbox.network.clockSkewMs = HOUR_MS;
  expect((await push()).ok).toBe(true);
  const refusal = (code: number) => ({ status: 409, body: { error: { innererror: { code } } } });
  // An ordinary conflict: this run fails with the HTTP status in its message, and the next push
  // still reaches the service.
  sandbox.failNext(SYNC, refusal(2001));
  expect((await push()).error).toMatch(/^HTTP 409 /);

  sandbox.failNext(SYNC, refusal(2280));
  const { error } = await push();
  expect(error).toMatch(/does not belong to/);
  expect(column('SELECT last_error FROM reconcile_sync_state WHERE ok = 0')).toEqual([error]);
  // Counted before the last push. An equal count afterwards shows that the stored refusal was
  // answered without a new request.
  const requests = sent().length;
  expect([(await push()).error, sent().length]).toEqual([error, requests]);
});

test('a push that a person asks for carries the balances that the bank gives', async () => {
  const core = await startSignedIn({ as: 'manager', companies: ['aurelia'] });
  await connectBank(core, { rows: portalRows(3) });
  const result = await core.clock.run(core.bridge.syncReconcileRun(core.mcId));
  // No warning here, unlike the first test, which expects one about an account.
  expect([result.ok, result.warning, result.sent.transactions]).toEqual([true, undefined, 3]);
  const [chunk] = records(core.sandbox.requests(SYNC).map(({ json }) => json));
  const accounts = records(chunk?.bank_accounts).filter(({ type }) => type === 'bank');
  const held = await core.bridge.bankStoredAccounts(core.mcId);
  expect(accounts.map((account) => [account.balance_source, account.bank_balance])).toEqual(
    held.map(({ amount }) => ['bank', amount]),
  );
});
