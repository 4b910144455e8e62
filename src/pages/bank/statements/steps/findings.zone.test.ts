/*
 * Checks that a past period is measured by the bank's own day, whatever zone the Mac is in. The
 * Auckland reading falls on 1 April by local time yet counts as 31 March; the Los Angeles one is
 * still 31 March locally yet counts as 1 April.
 */
import { expect, test, vi } from 'vitest';
import { newDraft } from './draft';
import { bankFindings } from './findings';

test.each([
  ['Pacific/Auckland', '2026-03-31T19:00:00Z', 'last answered on 31 March 2026'],
  ['America/Los_Angeles', '2026-04-01T03:00:00Z', 'reaches the end of the period'],
])('in %s, a past period ends with the bank’s own day', (zone, bankAt, title) => {
  vi.stubEnv('TZ', zone);
  const days = [{ date: '2026-01-05', count: 1 }];
  const bank = {
    mc: { id: 1, label: 'Tolvik', bank_kind: 'tolvik' },
    name: 'Tolvik',
    days,
    accounts: [],
    bankAt,
    paidSince: false,
  } as const;
  const facts = {
    companyId: 1,
    companyLabel: 'Aurelia',
    holder: { name: 'Aurelia Ltd' },
    banks: [bank],
    mayIssue: true,
  };
  const draft = newDraft(facts, 'bank', 1, '2026-04-01');
  expect(bankFindings(draft, '2026-04-01')[0]?.title).toContain(title);
});
