/*
 * Pins down the answers of deletionView by spreading small changes over one active account that
 * its viewer owns. The first test covers deleting, the second covers restoring and the wording of
 * the deadline.
 */
import { expect, test } from 'vitest';
import { deletionView } from './words';

const OWN = {
  status: 'active',
  owner: { uid: 'u', name: 'Helena' },
  isOwner: true,
  deleteRequestedAt: null,
  deleteAfter: null,
} as const;

test('only its owner deletes an account', () => {
  expect(deletionView(OWN).canDelete).toBe(true);
  expect(deletionView(OWN, { readOnly: true })).toMatchObject({ canDelete: false, why: 'Read-only here.' });
  expect(deletionView(null).canDelete).toBe(false);
  // Passing through does not widen deleting: the account belongs to somebody else, so the reason
  // names the owner.
  expect(deletionView({ ...OWN, isOwner: false }, { passingThrough: true })).toMatchObject({
    canDelete: false,
    why: 'Only Helena, its owner, can delete this account.',
  });
});

test('a deleted account is restored by its owner or by an administrator', () => {
  // Date.parse cannot read 'never', so the sentence falls back to the 30 days instead of showing a
  // broken date.
  const deleted = { ...OWN, status: 'deleting', isOwner: false, deleteAfter: 'never' } as const;
  expect(deletionView(deleted)).toMatchObject({
    canRestore: false,
    line: 'Deleted — it can be restored for 30 days. After that it is gone for good.',
  });
  expect(deletionView(deleted, { passingThrough: true }).canRestore).toBe(true);
  // Read-only wins over ownership.
  expect(deletionView({ ...deleted, isOwner: true }, { readOnly: true }).canRestore).toBe(false);
  expect(
    deletionView({ ...deleted, deleteRequestedAt: '2026-06-15T10:00:00Z', deleteAfter: '2026-07-15' }).line,
  ).toMatch(/^Deleted on 15 Jun 2026 — it can be restored until 15 Jul 2026\./);
});
