/*
 * Checks how a company's steps, bar and status follow from its role, its vault progress and its
 * older restore, and how the count is worded. The table puts one base progress through each phase
 * in turn; the second test sets vault, restore and role against each other.
 */
import { expect, test } from 'vitest';
import type { VaultProgress } from '#core/sync/vault/progress';
import { companyProgress, countWords } from './model';

const READER = { abilities: ['txn.read'] };
const START: VaultProgress = {
  managedClientId: 1,
  at: '2026-06-15T10:00:00Z',
  phase: 'checking',
  versionAt: null,
  versionFrom: null,
  partsDone: 1,
  partsTotal: 5,
  filesDone: 0,
  filesTotal: 0,
  message: null,
  transactions: 1200,
  documents: 40,
  banks: 2,
};

// With 1 of 5 parts the ledger share is 0.05 + 0.25 × 0.2 = 0.1, hence 10. Documents gives 100
// because a total of 0 files counts as all here. An empty vault has no bar, so its percent is
// undefined.
test.each([
  ['checking', 3, 'busy waiting waiting waiting'],
  ['ledger', 10, 'done busy waiting waiting'],
  ['documents', 100, 'done done busy done'],
  ['done', 100, 'done done done done'],
  ['empty', undefined, 'done waiting waiting done'],
  ['waiting', 3, 'done bad waiting waiting'],
  ['failed', 3, 'bad bad waiting waiting'],
] as const)('a copy that is %s', (phase, percent, steps) => {
  const progress = companyProgress(READER, { ...START, phase }, undefined);
  expect([progress.bar?.percent, Object.values(progress.steps).join(' ')]).toEqual([percent, steps]);
});

test('the vault speaks before the older restore, and a role without a ledger is ready at once', () => {
  const failed = { phase: 'failed', reason: 'No room.', label: '', at: '' } as const;
  expect(companyProgress(READER, undefined, failed)).toMatchObject({
    ready: false,
    status: 'No room.',
    isTrouble: true,
  });
  expect(companyProgress(READER, { ...START, phase: 'done' }, failed).status).toBe(
    '1,200 transactions · 40 documents · 2 banks',
  );
  // A single bank goes unnamed, so this status ends after the documents.
  const young = { ...START, phase: 'done', transactions: 1, documents: 1, banks: 1 } as const;
  expect(companyProgress(READER, young, undefined).status).toBe('1 transaction · 1 document');
  // Without 'txn.read' neither the vault nor the failed restore is looked at.
  expect(companyProgress({ abilities: [] }, START, failed)).toMatchObject({ ready: true, isTrouble: false });
  expect([countWords(1, 1), countWords(1, 3)]).toEqual(['All 1 company ready', 'Setting up 2 of 3 companies']);
});
