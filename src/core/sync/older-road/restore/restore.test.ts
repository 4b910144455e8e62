/*
 * Runs the restore and the delta pull against a sandboxed network and a signed-in company, then
 * checks the counts, the stored rows and files, the progress events and the requests sent. The
 * first test calls the document step directly with hand-made entries, while the others go through
 * the whole pull. Order matters in those: the delta refuses until a first restore has left its
 * mark, so each delta case begins by restoring.
 */
import { readFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import { sha256Hex } from '#core/base/hash';
import { capabilityIdFor, capabilityUrlFor } from '#core/documents/hosting';
import { addBankConnection } from '#core/store/companies/connections';
import { db, sql } from '#core/store/db';
import { DOCUMENT_SERVE_URL } from '#shared/addresses';
import { HOUR_MS } from '#shared/days';
import { addDocument, addPayment } from '#testing/fixtures/documents';
import { column, insertRow } from '#testing/fixtures/store';
import { startSignedIn } from '#testing/sign-in';
import { restoreDocuments } from './documents';
import { pullNetworkDelta, restoreOnFirstRun } from './index';

const PULL = /\/ledger/;

test('documents are restored once each, checked against their fingerprints, and keep their links', async () => {
  const { mcId, sandbox } = await startSignedIn();
  addPayment(mcId, 'T1');
  addDocument(mcId, { bytes: 'known' });
  // Stores the bytes under an id derived from the reference and returns the matching entry. An
  // entry has a fingerprint only when `fields` brings one.
  function hosted(ref: string, content: string, fields = {}) {
    sandbox.network.hostedFiles.put(capabilityIdFor(ref), Buffer.from(content), 'image/heic');
    return { external_ref: ref, capability_url: capabilityUrlFor(DOCUMENT_SERVE_URL, capabilityIdFor(ref)), ...fields };
  }
  // Five outcomes: `new` is added although its fingerprint is in capitals, `twin` has the bytes of
  // the document already held, and the other three fail. Hence 1 added, 1 already there and 3
  // failed.
  const documents = [
    hosted('new', 'new', { sha256: sha256Hex('new').toUpperCase() }),
    hosted('twin', 'known'),
    hosted('forged', 'other', { sha256: sha256Hex('forged') }),
    { external_ref: 'nowhere' },
    { external_ref: 'foreign', capability_url: 'https://evil.example/d.php?id=abcdefgh' },
  ];
  // Every document gets a link, but only `new` and `twin` end up with a stored document, so two
  // links are added. The blank role has to become `invoice`.
  const links = documents.map(({ external_ref }) => ({
    document_external_ref: external_ref,
    transaction_external_ref: 'T1',
    role: ' ',
  }));

  const counts = await restoreDocuments(mcId, documents, links);
  expect(counts).toMatchObject({ documentsAdded: 1, documentsAlready: 1, documentsFailed: 3, linksAdded: 2 });
  expect(counts.errors.sort()).toEqual([
    'foreign: not a Tolvik Online address',
    'forged: the hosted copy does not match its fingerprint',
    'nowhere: no hosted copy on the network',
  ]);
  // The entry names neither a file nor a type, so the `.heic` ending can only come from the type
  // that the hosted copy was stored with.
  const path = sql<string>("SELECT file_path FROM parsed_invoices WHERE external_ref = 'new'").pluck().get() ?? '';
  expect([path.slice(-5), readFileSync(path, 'utf8')]).toEqual(['.heic', 'new']);
  expect(column('SELECT role FROM document_links')).toEqual(['invoice', 'invoice']);
  expect(await restoreDocuments(mcId, documents, links)).toMatchObject({ documentsAdded: 0, linksAlready: 2 });
});

test('the first restore runs until it has succeeded, and then only when forced', async () => {
  const { mcId, sandbox, bridge, events } = await startSignedIn();
  sandbox.failNext(PULL, { status: 500 });
  expect((await restoreOnFirstRun(mcId)).ran).toBe(false);
  expect(await pullNetworkDelta(mcId)).toEqual({ ran: false, reason: 'first merge not done yet' });
  expect((await restoreOnFirstRun(mcId)).ran).toBe(true);
  expect(await restoreOnFirstRun(mcId)).toEqual({ ran: false, reason: 'already done on this machine' });
  // Three calls give four phases, because the one refused as already done returns before it
  // announces anything.
  expect(events('restoreProgress').map(([, { phase }]) => phase)).toEqual(['restoring', 'failed', 'restoring', 'done']);
  expect((await bridge.syncRestoreMachine(mcId)).ran).toBe(true);

  // Makes an insert into `settings` throw, so the forced restore rejects instead of returning a
  // reason, and the pages must still hear of the end.
  db().exec("CREATE TEMP TRIGGER full BEFORE INSERT ON settings BEGIN SELECT raise(FAIL, 'disk is full'); END");
  await expect(restoreOnFirstRun(mcId, { force: true })).rejects.toThrow('disk is full');
  expect(events('restoreProgress').at(-1)?.[1].phase).toBe('failed');
});

test.each(['primary', 'other'])(
  'a delta starts ten minutes before the last applied pull of the %s bank',
  async (which) => {
    const { mcId, sandbox, clock } = await startSignedIn();
    await restoreOnFirstRun(mcId);
    const bankId = which === 'primary' ? mcId : addBankConnection(mcId, 'revolut').id;
    // The delta passes over a bank without a known balance row, so this row is needed for the
    // state below to count.
    insertRow('network_txn_balance', { managed_client_id: bankId, transfer_id: 'T1', bank_balance: 1 });
    sql("INSERT OR REPLACE INTO network_ledger_state VALUES (?, '2026-06-01', CURRENT_TIMESTAMP)").run(bankId);
    // The state is stamped at 10:00 and the clock then moves to 11:00. The offline pull must not
    // move the start, so the next request still asks from 09:50, ten minutes before the stamp.
    await clock.jump(HOUR_MS);
    sandbox.setOffline(true);
    expect((await pullNetworkDelta(mcId)).ran).toBe(false);
    sandbox.setOffline(false);
    await pullNetworkDelta(mcId);
    expect(decodeURIComponent(JSON.stringify(sandbox.requests(PULL).at(-1)))).toContain('2026-06-15T09:50:00');
  },
);
