import { expect, test } from 'vitest';
import { invoicePdf } from '#sandbox/model/samples';
import { addDays } from '#shared/days';
import { startCore, startOfflineCore } from '#testing/core';
import { addDocument, addPayment } from '#testing/fixtures/documents';
import { connectPortal, EUR_ACCOUNT } from '#testing/fixtures/portal';
import { addBank, column, insertRow } from '#testing/fixtures/store';
import { linkDocument } from '../links';
import { listLinksForTransfer } from '../links/lists';
import { fetchTransferDocuments } from './fetch';
import { demoteDuplicateBankPrimaries, restoreUnlinkedTwins } from './roles';
import { pendingBankSweepCount, undocumentedTransferCount } from './sweep';

/** A company with one payment, for which the bank holds an invoice. */
async function startWithAttachment() {
  const core = await startCore();
  await core.bridge.claudeSetKey(core.sandbox.model.apiKey);
  const bytes = await invoicePdf({ total: 100 });
  const documents = [{ name: 'berth: June.pdf', bytes }];
  const rows = [
    { account: EUR_ACCOUNT.number, date: '2026-06-10', amount: -100, partnerName: 'Port Vauban', documents },
  ];
  const { id: mcId, holder } = await connectPortal(core, { rows });
  await core.clock.run(core.bridge.bankSyncHistory(mcId));
  return { core, mcId, holder, bytes, transferId: String(column('SELECT transfer_id FROM bank_transactions')[0]) };
}

const rolesOn = (mcId: number, transferId: string) =>
  listLinksForTransfer(mcId, transferId).map(({ doc, role }) => `${doc.source} ${role}`);

test("the sweep downloads, reads and links the bank's file, and does not ask again", async () => {
  const { core, mcId, transferId } = await startWithAttachment();
  const sweep = await core.clock.run(core.bridge.bankSweepRun(mcId));
  expect(sweep).toEqual({ probed: 1, withDocs: 1, linked: 1, remaining: 0, sessionDead: false });
  expect(rolesOn(mcId, transferId)).toEqual(['bank_attachment invoice']);
  expect(core.events('bankSweepProgress').map(([{ phase }]) => phase)).toEqual(['asking', 'found', 'batch-done']);
});

test('a file that the company holds already becomes no second document, however often it is asked for', async () => {
  const { core, mcId, transferId, bytes } = await startWithAttachment();
  addDocument(mcId, { bytes });
  const fetches = [fetchTransferDocuments(mcId, transferId), fetchTransferDocuments(mcId, transferId)];
  const [first, second] = await core.clock.run(Promise.all(fetches));
  expect(first).toBe(second);
  expect(rolesOn(mcId, transferId)).toEqual(['manual receipt']);
  expect(column('SELECT ref FROM document_aliases ORDER BY ref')).toEqual(['bank-att:1', 'bankatt:1']);
});

test('a bank that asks for a pause ends the sweep and leaves the transfer due', async () => {
  const { core, mcId } = await startWithAttachment();
  core.sandbox.portal.failWith(429);
  expect(await core.clock.run(core.bridge.bankSweepRun(mcId))).toMatchObject({
    stopped: true,
    probed: 0,
    remaining: 1,
  });
});

test.each([
  { age: 365, probedAgo: null, count: 0, due: 1, undocumented: 1 },
  { age: 30, probedAgo: 13, count: 0, due: 0, undocumented: 0 },
  { age: 30, probedAgo: 15, count: 0, due: 1, undocumented: 1 },
  { age: 61, probedAgo: 15, count: 0, due: 0, undocumented: 1 },
  { age: 30, probedAgo: 15, count: 2, due: 0, undocumented: 1 },
])('which transfers are asked about: %j', async ({ age, probedAgo, count, due, undocumented }) => {
  await startOfflineCore();
  const mcId = addBank();
  addPayment(mcId, 't', 100, { date: addDays('2026-06-15', -age) });
  if (probedAgo) {
    const at = `${addDays('2026-06-15', -probedAgo)} 10:00:00`;
    insertRow('bank_attachment_probes', { managed_client_id: mcId, transfer_id: 't', probed_at: at, count });
  }
  expect([pendingBankSweepCount(mcId), undocumentedTransferCount(mcId)]).toEqual([due, undocumented]);
});

test("the bank's copy steps behind the operator's, linked or not", async () => {
  await startOfflineCore();
  const mcId = addBank();
  for (const transferId of ['beside', 'alone'])
    linkDocument(addDocument(mcId, { source: 'bank_attachment' }), transferId);
  linkDocument(addDocument(mcId), 'beside');
  addDocument(mcId, { vendor_name: ' harbour supplies ltd', total: 100.01 });
  expect([demoteDuplicateBankPrimaries(mcId), restoreUnlinkedTwins(mcId)]).toEqual([1, 1]);
  for (const transferId of ['beside', 'alone']) {
    expect(rolesOn(mcId, transferId)).toEqual(['manual invoice', 'bank_attachment payment_proof']);
  }
});
