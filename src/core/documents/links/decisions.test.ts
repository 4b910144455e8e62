/*
 * Checks that what a person decides about documents and payments outlasts the automatic passes.
 * Every test gets a newly started core and one bank, whose id all of them share through `mcId`. A
 * test lets a person act, runs the passes or a call marked 'auto', then reads the links or the
 * status back. Calls without 'auto' count as a person's.
 */
import { beforeEach, expect, test } from 'vitest';
import { atOnce } from '#core/base/steps';
import { autoReconcile } from '#core/reconcile/auto';
import { reconcileQueue, reconcileResolve } from '#core/reconcile/queue';
import { sql } from '#core/store/db';
import { startOfflineCore } from '#testing/core';
import { addDocument, addPayment } from '#testing/fixtures/documents';
import { addBank } from '#testing/fixtures/store';
import { demoteDuplicateBankPrimaries, restoreUnlinkedTwins } from '../bank-attachments/roles';
import { recomputeCompliance, setComplianceOverride } from '../compliance';
import { documentRow } from '../rows';
import { linkDocument, setRole, unlinkDocument } from './index';
import { listLinksForInvoice } from './lists';

let mcId: number;
beforeEach(async () => {
  await startOfflineCore();
  mcId = addBank();
});

const rolesOf = (id: number) => listLinksForInvoice(id).map(({ transferId, role }) => `${transferId} ${role}`);

/** What runs at launch, at every Match and when a payment is opened. */
async function runPasses(): Promise<void> {
  demoteDuplicateBankPrimaries(mcId);
  restoreUnlinkedTwins(mcId);
  await autoReconcile(mcId);
}

test('no pass links what a person has unlinked, until a person links it again', async () => {
  const reading = { vendor: { name: 'Harbour Supplies Ltd' }, total: 100, currency: 'EUR', issueDate: '2026-06-08' };
  const id = addDocument(mcId, { parsed_json: JSON.stringify(reading) });
  addPayment(mcId, 't');
  // The passes must make the link once by themselves, or its absence after the unlinking would
  // prove nothing.
  await runPasses();
  expect(rolesOf(id)).toEqual(['t invoice']);
  unlinkDocument(listLinksForInvoice(id)[0]?.id ?? 0);
  await runPasses();
  // Even `force` does not outweigh the unlinking. The queue must be empty as well, so the document
  // is not offered for matching again.
  expect(linkDocument(id, 't', { by: 'auto', force: true }).ok).toBe(false);
  expect([rolesOf(id), atOnce(reconcileQueue(mcId))]).toEqual([[], []]);

  // A person's link clears the earlier decision through `forgetKeptOff`. The 'auto' unlinking that
  // follows must then leave that link in place.
  linkDocument(id, 't');
  unlinkDocument(listLinksForInvoice(id)[0]?.id ?? 0, 'auto');
  expect(rolesOf(id)).toEqual(['t invoice']);
});

test('a dismissed document stays so, and a role set by hand outlasts every pass', async () => {
  const dismissed = addDocument(mcId);
  // It was shown as open, and a pass has linked it since.
  linkDocument(dismissed, 't', { by: 'auto' });
  // Resolving to null names no payment: it dismisses the document, removes the link it already has
  // and bars later automatic ones to any payment.
  reconcileResolve(dismissed, null);
  expect(rolesOf(dismissed)).toEqual([]);
  expect(linkDocument(dismissed, 't', { by: 'auto' }).ok).toBe(false);
  expect(documentRow(dismissed)?.linked_by).toBe('dismissed');

  const [copy, supplied] = [addDocument(mcId, { source: 'bank_attachment' }), addDocument(mcId)];
  for (const id of [copy, supplied]) linkDocument(id, 'u', { by: 'auto', force: true });
  // With two documents on one payment, the bank's copy is what a pass would demote to payment
  // proof. The role set here must withstand both the passes and a forced link that names another
  // role.
  setRole(listLinksForInvoice(copy)[0]?.id ?? 0, 'receipt');
  await runPasses();
  linkDocument(copy, 'u', { by: 'auto', force: true, role: 'payment_proof' });
  expect(rolesOf(copy)).toEqual(['u receipt']);
});

test('a mark on a payment is a decision of its own, from which its status is worked out', () => {
  addPayment(mcId, 't');
  setComplianceOverride(mcId, 't', 'exempt_own_funds');
  // With both columns emptied, the status can only come back from the decision, which is kept
  // elsewhere.
  sql('UPDATE bank_transactions SET compliance_status = NULL, compliance_source = NULL').run();
  recomputeCompliance(mcId);
  expect(sql('SELECT compliance_status, compliance_source FROM bank_transactions').get()).toEqual({
    compliance_status: 'exempt_own_funds',
    compliance_source: 'manual',
  });
  // Taking the mark away works the status out at once, with no call to `recomputeCompliance`; a
  // payment without documents is 'missing'.
  setComplianceOverride(mcId, 't', null);
  expect(sql('SELECT compliance_status FROM bank_transactions').pluck().get()).toBe('missing');
});
