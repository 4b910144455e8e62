/*
 * Builds whole snapshots from a freshly started offline core and checks what the owner would get.
 * Each test first seeds banks, documents, payments or balances through the fixtures and store
 * functions, then calls `buildLanternwickSnapshot` without a live refresh, so balances come from
 * what is saved or cached. Together they cover which files are listed and under which key, how old
 * a balance claims to be, and how documents and links are divided between two banks.
 */
import { rmSync } from 'node:fs';
import { expect, test } from 'vitest';
import { readCache } from '#core/bank/read-cache';
import { linkDocument } from '#core/documents/links';
import { documentRow } from '#core/documents/rows';
import { saveCardBalance, saveWalletAccounts, saveWalletCards } from '#core/ledger/wallets';
import { setConnectionUid } from '#core/store/managed-clients';
import { nowIso } from '#shared/clock';
import { startOfflineCore } from '#testing/core';
import { walletAccount, walletCard } from '#testing/fixtures/bank-records';
import { addDocument, addPayment } from '#testing/fixtures/documents';
import { addBank, insertRow } from '#testing/fixtures/store';
import { MAX_DOC_BYTES } from '../format';
import { buildLanternwickSnapshot } from './index';

const SECOND_BANK = `bc_${'b'.repeat(24)}`;

test('each readable file is listed once, up to the size limit', async () => {
  await startOfflineCore();
  const mcId = addBank();
  // The row stays while its file is deleted, which makes a document that is named but cannot be
  // read. It must be missing from the list without failing the build.
  const lostPath = documentRow(addDocument(mcId))?.file_path ?? '';
  rmSync(lostPath);
  const copy = addDocument(mcId, { capability_id: 'cap', capability_url: 'https://online.tolvik.example/d?id=cap' });
  // Exactly at the limit and so kept, while the next document is one byte larger and dropped. The
  // fixed hash makes the expected key `pi:largest` predictable.
  const largest = addDocument(mcId, { file_hash: 'largest', bytes: Buffer.alloc(MAX_DOC_BYTES) });
  addDocument(mcId, { bytes: Buffer.alloc(MAX_DOC_BYTES + 1) });
  const link = { managed_client_id: mcId, transfer_id: 't1', link_type: 'local_file' };
  // Shares its path with `largest`, so the document covers it and no second file is listed.
  insertRow('transaction_links', { ...link, file_path: documentRow(largest)?.file_path ?? '' });
  // Points at the test's own source, a file that surely exists and that no document row names.
  const loose = insertRow('transaction_links', { ...link, file_path: import.meta.filename });

  const snapshot = await buildLanternwickSnapshot(mcId, nowIso());
  expect(snapshot.documents.map(({ docKey, invoiceId }) => [docKey, invoiceId])).toEqual([
    ['cap', copy],
    ['pi:largest', largest],
    [`link:${mcId}:${loose}`, null],
  ]);
  // The covered link carries the document's key and the loose one its own, so both lead to an
  // entry in `documents`.
  expect(snapshot.links.map(({ docKey }) => docKey)).toEqual([`link:${mcId}:${loose}`, 'pi:largest']);
  expect([...snapshot.invoices].filter(({ qrSvg }) => qrSvg).map(({ id }) => id)).toEqual([copy]);
  expect(snapshot.documents[0]).not.toHaveProperty('filePath');
  expect(snapshot).not.toHaveProperty('banks');
});

test('the owner goes on seeing cards that nobody has opened since the app started', async () => {
  await startOfflineCore();
  const mcId = addBank();
  const accounts = [walletAccount({ amount: 5 })];
  const card = walletCard();
  saveWalletCards(mcId, [card]);
  saveCardBalance(mcId, card.id, { amount: 90, currency: 'EUR' });
  // The accounts are put only in the read cache and the card's balance only in the store, so the
  // snapshot has to bring the two together. The card was saved without a reading time, hence the
  // null `asOf`.
  readCache().accountsByClient.keep(mcId, accounts);
  const { balances } = await buildLanternwickSnapshot(mcId, nowIso());
  expect(balances).toMatchObject({ accounts: [{ amount: 5 }], cards: [{ amount: 90, asOf: null }] });
});

test('a balance is as old as its own reading, also once a card was opened', async () => {
  await startOfflineCore();
  const mcId = addBank();
  const readAt = '2026-06-14T08:00:00.000Z';
  saveWalletAccounts(mcId, [walletAccount({ readAt })]);
  // Saved after the accounts and without a time of its own. The accounts must still show `readAt`,
  // not the moment of this later save.
  saveCardBalance(mcId, walletCard().id, { amount: 90, currency: 'EUR' });
  const { balances } = await buildLanternwickSnapshot(mcId, nowIso());
  expect(balances).toMatchObject({ accounts: [{ asOf: readAt }] });
});

test('with several banks, a document is linked only in the block of the bank that paid it', async () => {
  await startOfflineCore();
  const mcId = addBank();
  const second = addBank('Second bank', { bank_kind: 'corvane' });
  setConnectionUid(second, SECOND_BANK);
  addPayment(mcId, 't1');
  // Both banks have a payment `t1`. The document belongs to the first bank but is linked to the
  // second's payment, so a mix-up of the equal ids would show as a receipt at the wrong bank.
  linkDocument(addDocument(mcId, { file_hash: 'paid' }), addPayment(second, 't1'), { txnMc: second });

  // The round trip through JSON turns the packed lists into the plain arrays that a reader of the
  // snapshot gets, which `toMatchObject` can compare.
  const snapshot = JSON.parse(JSON.stringify(await buildLanternwickSnapshot(mcId, nowIso())));
  expect(snapshot).toMatchObject({
    layout: 4,
    company: { primaryMcId: mcId, bankCount: 2 },
    invoices: [{ linkedTransferId: null }],
    documents: [{ transferId: `${SECOND_BANK}:t1` }],
    counts: { transactions: 1, receipts: 0 },
  });
  expect(snapshot.banks).toMatchObject([
    { ledger: 'root', idPrefix: '', documentKeys: [], counts: { transactions: 1, invoices: 0 } },
    {
      ledger: 'inline',
      idPrefix: `${SECOND_BANK}:`,
      documentKeys: ['pi:paid'],
      invoices: [{ linkedTransferId: 't1' }],
      capabilities: { cardOps: false, paymentTypes: [] },
      counts: { transactions: 1, docLinks: 1 },
    },
  ]);
});
