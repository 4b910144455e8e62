/*
 * Checks, without drawing a page, which choices a scanned row allows, which payment a link takes,
 * and how the value and the import button are worded. The rows and previews are partial objects
 * cast to their types, so a tested function that starts to read another field needs that field
 * added here.
 */
import { expect, test } from 'vitest';
import type { DextScanRow } from '#core/import/dext/scan';
import type { DextPreview } from '#core/import/dext/wizard';
import { choiceWords, decided, mayImport, mayLink, previewFacts, proposalOf } from './words';

const candidate = { label: 'Kalkara', amount: 5, currency: 'EUR', nameScore: 0, dayGap: 1 };

/**
 * The given facts are spread last and win over the defaults. With `transferId` null, a link has to
 * fall back on the candidates.
 */
function scanned(facts: Partial<DextScanRow>): DextScanRow {
  const row = { index: 0, status: 'ambiguous', transferId: null, candidates: [], action: 'import', ...facts };
  return row as unknown as DextScanRow;
}

test('a link goes to the best payment without a document, and some rows can only be skipped', () => {
  const candidates = [
    { ...candidate, transferId: '1:a', documented: true },
    { ...candidate, transferId: '1:b', documented: false },
  ];
  const row = scanned({ candidates });
  expect(decided(row, proposalOf(row), 'link')).toEqual({ index: 0, action: 'link', transferId: '1:b' });
  // "1:c" is not among the candidates: a payment already on the decision is kept without being
  // looked up.
  const picked = { index: 0, action: 'import', transferId: '1:c' } as const;
  expect(decided(row, picked, 'link')).toEqual({ ...picked, action: 'link' });
  // The candidates are the same as above, so the status alone forbids both choices.
  for (const status of ['duplicate', 'no-image'] as const) {
    expect([mayImport, mayLink].map((may) => may(scanned({ candidates, status })))).toEqual([false, false]);
  }
  // Only the documented payment is left, which leaves nothing to link to.
  expect(mayLink(scanned({ candidates: candidates.slice(0, 1) }))).toBe(false);
});

test('the choices are counted, and several currencies are not shown as money', () => {
  const decision = { index: 0, transferId: null };
  const all = [{ ...decision, action: 'link' } as const, { ...decision, action: 'skip' } as const];
  expect(choiceWords(all).button).toBe('Import 1 document');
  expect(choiceWords(all.slice(1))).toMatchObject({ button: 'Nothing to import', count: 0 });

  const currencies = [
    { code: 'EUR', count: 2 },
    { code: 'USD', count: 1 },
  ];
  const preview = { currencies, totalAbs: 1234.5, duplicates: 0, missingImage: 0, unreadable: 0, rows: 3 };
  const worth = (facts: object) =>
    previewFacts({ ...preview, ...facts } as unknown as DextPreview).find(({ name }) => name === 'Value')?.value;
  expect(worth({})).toBe('1,234.50 across 2 currencies');
  expect(worth({ currencies: currencies.slice(0, 1) })).toBe('€1,234.50');
});
