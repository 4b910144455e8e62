/*
 * Checks how a bank's label loses its bank suffix, how a company gets its name from its banks, and
 * how connections are grouped into companies. Each test calls its function directly on small
 * literals and shares no state with the others.
 */
import { expect, test } from 'vitest';
import { companyName, groupByCompany, stripBankSuffix } from './company-groups';

// The suffix must end the label, so "Wise Charters" stays whole. In the last row trimming removes
// the space that must precede the separator, so nothing matches.
test.each([
  ['Aurora · wise', 'Aurora'],
  [' Aurora - Revolut Business (2) ', 'Aurora'],
  ['Aurora — Tolvik portal', 'Aurora'],
  ['Aurora · Wise Charters', 'Aurora · Wise Charters'],
  [' · Wise', '· Wise'],
])('"%s" without its bank is "%s"', (label, stripped) => {
  expect(stripBankSuffix(label)).toBe(stripped);
});

test.each([
  [['Aurora · Wise'], 'Legal Ltd', 'Aurora · Wise'],
  [['Aurora  One · Wise', 'AURORA ONE'], 'Legal Ltd', 'Aurora  One'],
  [['Aurora · Wise', 'Float'], ' Legal Ltd ', 'Legal Ltd'],
  [['Aurora · Wise', 'Float'], null, 'Aurora'],
])('banks %j with the legal name %j are called "%s"', (labels, legal_name, name) => {
  expect(companyName(labels.map((label) => ({ label, legal_name })))).toBe(name);
});

test('a group puts its primary first and tells two connections of one bank apart', () => {
  const bank = { legal_name: null, bank_kind: 'wise', tolvik_uid: 'uid', entity_primary_id: 7 };
  // Ids sort to 4, 7, 9, then primary 7 moves to the front.
  const groups = groupByCompany([
    { ...bank, id: 9, label: 'Aurora - Wise (2)', tolvik_uid: ' UID ' },
    { ...bank, id: 2, label: 'Loner', tolvik_uid: null, entity_primary_id: 2 },
    { ...bank, id: 7, label: 'Aurora', bank_kind: 'revolut' },
    { ...bank, id: 4, label: 'Aurora - Wise' },
  ]);
  expect(groups).toMatchObject([
    { key: 'uid', uid: 'uid', name: 'Aurora', primary: { id: 7 }, multi: true },
    { key: 'co:2', uid: null, name: 'Loner', multi: false },
  ]);
  // Both Wise lines would read the same, so they show their labels.
  expect(groups[0]?.banks.map((line) => line.bank)).toEqual(['Revolut', 'Aurora - Wise', 'Aurora - Wise (2)']);
});
