/*
 * Pins down the period presets and the sentences and labels about rereading. Most cases start from
 * one shared status and change a few of its fields, so that each shows what a single difference
 * does to the words.
 */
import { expect, test } from 'vitest';
import type { ReaderState } from '#core/ai-jobs/background-reader';
import type { RereadStatus } from '#core/ai-jobs/reread/run';
import { buildPresets } from './presets';
import { amountChange, readerOf, rereadOffer, rereadOutcome, restQuestion } from './words';

/**
 * 60 read and 130 remaining make up the total of 190, which is more than one batch.
 */
const STATUS: RereadStatus = {
  older: 0,
  remaining: 130,
  total: 190,
  read: 60,
  unreadable: 0,
  estimateUsd: 4.2,
  spentUsd: 12.6,
  measured: true,
  running: false,
  readerVersion: '',
};

test('the presets begin with the last whole quarter and list each period once', () => {
  const labels = (today: string) =>
    buildPresets(today)
      .map(({ label }) => label)
      .join(', ');
  expect(labels('2025-05-10')).toBe(
    'Q1 2025, Q2 2025, YTD 2025, 2024, Q3 2025, Q4 2025, Q1 2024, Q2 2024, Q3 2024, Q4 2024',
  );
  // On its last day a quarter still counts as the current one, so the list begins with Q4 2024,
  // which is then missing from its end.
  expect(labels('2025-03-31')).toBe(
    'Q4 2024, Q1 2025, YTD 2025, 2024, Q2 2025, Q3 2025, Q4 2025, Q1 2024, Q2 2024, Q3 2024',
  );
});

// Each row holds the changed fields, a piece of the note and the exact labels of both buttons. 45
// documents fit into one batch, so no button for the rest appears; 130 at 60 a batch round up to 3
// batches.
test.each([
  [
    {},
    '130 of 190 documents still to read again — ≈ $4.20 at what the first 60 cost ($13).',
    'Next 60',
    'Read the rest — 130',
  ],
  [{ remaining: 45, measured: false }, '45 of 190 documents still to read again — ≈ $4.20.', 'Next 45', undefined],
  [{ read: 0 }, '3 batches of 60', 'Read 130 again', undefined],
  [
    { remaining: 0, unreadable: 2 },
    '60 of 190 read by the current reader — $13 of AI reading. 2 could not',
    undefined,
    undefined,
  ],
])('what is offered to read again: %o', (status, note, next, rest) => {
  // `toEqual` treats a missing property like an undefined one, so offers without buttons match
  // too.
  expect(rereadOffer({ ...STATUS, ...status }, null)).toEqual({ note: expect.stringContaining(note), next, rest });
});

test('what is offered follows the company’s own reader, not another’s', () => {
  const reader = { label: '', capUsd: null, spentUsd: 0, remaining: 1, isCapped: false };
  const companies = [
    { ...reader, mcId: 0, auto: false, lockedByTolvik: false },
    { ...reader, mcId: 1, auto: true, lockedByTolvik: false },
    { ...reader, mcId: 2, auto: false, lockedByTolvik: true },
  ];
  const totals = { remaining: 2, unreadable: 0, estimateUsd: 1, capUsd: 50, spentUsd: 4, readThisMonth: 9 };
  const standing = { running: false, pausedUntil: null, note: null, setUp: true };
  // The shared state says `auto: true` although two of the companies have it off; their own value
  // has to win.
  const state: ReaderState = { auto: true, companies, ...totals, ...standing };
  const offers = companies.map((company) => {
    const own = readerOf(state, (mcId) => mcId === company.mcId);
    return [rereadOffer(STATUS, own).next, own.toggle];
  });
  // A company that is read in the background gets no button for a batch. A locked one loses the
  // switch but may still read by hand.
  expect(offers).toEqual([
    ['Next 60', 'Read automatically'],
    [undefined, 'Pause reading'],
    ['Next 60', undefined],
  ]);
});

test('a long reading names its cap beforehand and its ending afterwards', () => {
  // 4.2 × 1.25 + 1 = 6.25, rounded up to 7.
  expect(restQuestion(STATUS).confirmLabel).toBe('Read the rest — up to $7.00');
  const result = { read: 50, failed: 2, missing: 0, remaining: 9, stopped: true };
  expect(rereadOutcome(result)).toBe('50 read again · 2 could not be read — stopped · 9 left');
  // Adding `why` turns the same counts into a long result, whose ending then outweighs the
  // `stopped` flag.
  expect(rereadOutcome({ ...result, batches: 1, spentUsd: 7, why: 'cap' })).toContain(
    '$7.00 — stopped at the spend cap',
  );
});

test('an amount has changed from half a cent, or when it came or went', () => {
  // 0.004 lies below the threshold, so one amount is shown. From null to 2 is a change, from null
  // to null is not.
  expect([amountChange(1, 1.004, null), amountChange(null, 2, 'GBP'), amountChange(null, null, null)]).toEqual([
    '€1.00',
    '— → £2.00',
    '—',
  ]);
});
