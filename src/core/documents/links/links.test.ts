/*
 * Runs the link functions against a fresh offline core and reads back the stored rows, the listed
 * links and what the listener hears. Before each test a new core is started and one bank added,
 * whose id every test but the verdict one uses. Links are made through linkDocument, where a call
 * without `by` stands for a person, while rows that would come from a restore or from the network
 * are inserted directly. The last test needs no rows and calls the verdict functions on plain
 * values.
 */
import { beforeEach, expect, test } from 'vitest';
import { startOfflineCore } from '#testing/core';
import { addDocument } from '#testing/fixtures/documents';
import { addBank, addLocalBank, column, insertRow } from '#testing/fixtures/store';
import { documentRow } from '../rows';
import { linkDocument, repairMissingAliases, supersedeProforma, syncAliasColumns, unlinkAllForInvoice } from './index';
import { listLinksForInvoice, listLinksForTransfer } from './lists';
import { setLinksChangedListener } from './notices';
import { UNLINKED_REASON } from './receipt-undo';
import { fiscalNotRead, vatInvoiceVerdict } from './verdict';

let mcId: number;
beforeEach(async () => {
  await startOfflineCore();
  mcId = addBank();
});

test('only the system is kept from adding a second primary document, and nobody from another company', () => {
  const [first, second] = [addDocument(mcId), addDocument(mcId)];
  linkDocument(first, 't');
  expect(linkDocument(second, 't', { by: 'auto' })).toEqual({ ok: false, conflict: { existingInvoiceId: first } });
  // The company check comes before any write, which is why the second document still has no links
  // on the next line.
  expect(linkDocument(second, 't', { txnMc: addLocalBank('Other') }).error).toMatch(/another company/);
  expect(listLinksForInvoice(second)).toEqual([]);
  expect(linkDocument(second, 't', { by: 'auto', force: true }).ok).toBe(true);
  // No `by` means a person, so a third primary document is accepted without `force`.
  expect(linkDocument(addDocument(mcId), 't').ok).toBe(true);
});

test('a superseded pro forma stays as history and comes back when linked again', () => {
  const [proforma, invoice] = [addDocument(mcId, { document_type: 'proforma' }), addDocument(mcId)];
  for (const transferId of ['a', 'b']) linkDocument(proforma, transferId);
  linkDocument(invoice, 'a');
  expect(supersedeProforma(proforma, invoice, ['a'])).toMatchObject({
    superseded: 1,
    transferIds: ['a'],
    payments: [{ transferId: 'a' }],
  });
  const chain = () => listLinksForTransfer(mcId, 'a').map(({ role, status }) => `${role} ${status}`);
  // Active links sort before superseded ones, so the invoice leads here. Once both are active
  // again, the order of the papers decides and the pro forma comes first.
  expect(chain()).toEqual(['invoice active', 'proforma superseded']);
  // Only the link to 'a' was retired, so the short-cut falls to 'b', the one still active.
  expect(documentRow(proforma)?.linked_transfer_id).toBe('b');
  linkDocument(proforma, 'a');
  expect(chain()).toEqual(['proforma active', 'invoice active']);
});

test('the short-cut follows the top link, spares a dismissal and is repaired after a restore', () => {
  const id = addDocument(mcId);
  linkDocument(id, 'part', { allocatedAmount: 40 });
  // A link without an allocation ranks above any with one, so 'whole' takes the short-cut from
  // 'part' although it was added later and by a pass.
  linkDocument(id, 'whole', { by: 'auto' });
  expect(documentRow(id)).toMatchObject({ linked_transfer_id: 'whole', linked_by: 'auto' });

  const dismissed = addDocument(mcId, { linked_by: 'dismissed' });
  // With no active link and no short-cut to clear, the update matches no row, and the mark stays.
  syncAliasColumns(dismissed);
  expect(documentRow(dismissed)?.linked_by).toBe('dismissed');

  // Written past linkDocument, so the short-cut is not set. The first repair finds this one
  // document and the second finds none.
  insertRow('document_links', { managed_client_id: mcId, invoice_id: addDocument(mcId), transfer_id: 'restored' });
  expect([repairMissingAliases(), repairMissingAliases()]).toEqual([1, 0]);
});

test('unlinking a document tells the listener about each bank it was linked in', () => {
  const [id, otherBank] = [addDocument(mcId), addBank('Second bank')];
  linkDocument(id, 'a');
  linkDocument(id, 'b', { txnMc: otherBank });
  const heard: unknown[] = [];
  // Set only after both links are made, so that the removal alone is heard.
  setLinksChangedListener((...change) => heard.push(change));
  unlinkAllForInvoice(id);
  expect(heard).toEqual([
    [mcId, ['a']],
    [otherBank, ['b']],
  ]);
  expect(documentRow(id)?.linked_transfer_id).toBeNull();
});

test('removing a link that the network service made retires its record and returns the receipt to review', () => {
  const id = addDocument(mcId);
  const doc = documentRow(id)?.qzid;
  const record = { managed_client_id: mcId, kind: 'link', client_created_at: '2026-06-01T00:00:00Z' };
  // Both records name the same document, but only the one for 't' may be retired: the other speaks
  // of a payment whose link was not removed.
  for (const transferId of ['t', 'another']) {
    const body = JSON.stringify({ by: 'tolvik', doc, transfer_id: transferId });
    insertRow('records', { ...record, record_id: transferId, body });
  }
  const other = addLocalBank('Other');
  // This body has no transfer_id, which would count as a match, so only the limit to the company's
  // own banks keeps the record alive.
  const body = JSON.stringify({ by: 'tolvik', doc, txn: 'qz:txn:1' });
  insertRow('records', { ...record, managed_client_id: other, record_id: 'another company’s', body });
  const receipt = { external_ref: 'r', invoice_id: id, match_status: 'linked', transfer_id: 't' };
  insertRow('external_receipts', { managed_client_id: mcId, ...receipt });
  // The creator matters: for a link made by 'auto', the removal would leave records and receipts
  // alone.
  linkDocument(id, 't', { by: 'tolvik' });
  unlinkAllForInvoice(id);
  expect(column('SELECT record_id FROM records WHERE deleted_at IS NOT NULL AND rev = 2')).toEqual(['t']);
  expect(column("SELECT reason FROM external_receipts WHERE match_status = 'review'")).toEqual([UNLINKED_REASON]);
});

test('a pro forma is no VAT invoice, nor is a receipt without the supplier’s number, and what was not read stays open', () => {
  const receipt = { documentType: 'receipt', invoiceNumber: '17', supplierVatId: 'MT12345678' };
  // The type is compared in lower case and before the verdict, so even 'valid' does not help a pro
  // forma.
  expect(vatInvoiceVerdict({ documentType: 'Proforma', fiscalVerdict: 'valid' })).toBe('invalid');
  expect(vatInvoiceVerdict(receipt)).toBe('pending');
  expect(vatInvoiceVerdict({ ...receipt, supplierVatId: '' })).toBe('invalid');
  // The flag outranks the stored verdict. In a list of checks it counts only when the check
  // failed, as the next two lines show.
  expect(vatInvoiceVerdict({ fiscalVerdict: 'invalid', fiscalFlags: '["not-read"]' })).toBe('pending');
  expect(fiscalNotRead('[{"code":"not-read","ok":true}]')).toBe(false);
  expect(fiscalNotRead([{ code: 'not-read', ok: false }])).toBe(true);
});
