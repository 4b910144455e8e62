/*
 * Checks how an invoice is classed by its status and due date, and then how the open ones add up
 * in the list, the digest and the roster. The first tests call `lifecycleFor` directly under a
 * clock they start themselves, while the last goes through the bridge of an offline core.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { addDays, localDay } from '#shared/days';
import { startClock } from '#testing/clock';
import { startOfflineCore } from '#testing/core';
import { addBank, insertRow } from '#testing/fixtures/store';
import { lifecycleFor } from './invoice-list';

afterEach(() => vi.unstubAllEnvs());

// The cases stand on both sides of each limit: 14 days late escalates and 13 does not, 2 days
// ahead still counts as due today, and 7 is the last that is due soon.
test.each([
  [-14, 'overdue_escalate'],
  [-13, 'overdue_recent'],
  [-1, 'overdue_recent'],
  [0, 'due_today'],
  [2, 'due_today'],
  [3, 'due_soon'],
  [7, 'due_soon'],
  [8, 'upcoming'],
])('an invoice due in %i days is %s', (days, lifecycle) => {
  // The clock starts first, so that the due date and the count of days rest on the same today.
  startClock();
  const due_date = addDays(localDay(), days);
  expect(lifecycleFor({ status: 'unpaid', due_date })).toEqual({ lifecycle, days_until_due: days });
});

// A status in capitals is still recognised, and a paid or partly paid invoice is not overdue
// however old its date. A due date with a time in it is not read as a day.
test.each([
  ['PAID', '2020-01-01', 'paid'],
  ['partially_paid', '2020-01-01', 'partial'],
  ['cancelled', '2020-01-01', 'unknown'],
  ['unpaid', '2020-01-01T10:00', 'unknown'],
  [null, null, 'unknown'],
])('status %s due %s is %s, without a count of days', (status, due_date, lifecycle) => {
  expect(lifecycleFor({ status, due_date })).toEqual({ lifecycle, days_until_due: null });
});

// In Malta the first moment is already 00:30 on 28 March. From that midnight to the one of 30
// March is only 47 hours, as the clocks go forward on the 29th, yet it must count as 2 days. The
// October case spans 73 hours and must give 3.
test.each([
  ['2026-03-27T23:30:00Z', '2026-03-30', 2],
  ['2026-10-27T10:00:00Z', '2026-10-24', -3],
])('days are calendar days across a change of daylight saving (%s)', (now, due_date, days) => {
  vi.stubEnv('TZ', 'Europe/Malta');
  startClock(now);
  expect(lifecycleFor({ status: 'unpaid', due_date }).days_until_due).toBe(days);
});

test('the list, the digest and the roster count the open invoices of each bank', async () => {
  const { bridge } = await startOfflineCore();
  const [busy, idle] = [addBank('Busy'), addBank('Idle')];
  // The client belongs to the idle bank while its invoice is at the busy one, so the list must
  // show no client name.
  insertRow('clients', { id: 1, managed_client_id: idle, name: 'Client of another bank' });
  // The first three are open and add up to 50 + 0 + 100 = 150, a missing total counting as
  // nothing. The totals of 999 would show at once if a paid invoice or one without a status were
  // counted.
  const invoices = [
    { status: 'partial', due_date: null, total: 50 },
    { status: 'unpaid', due_date: addDays(localDay(), 4), total: null },
    { status: 'unpaid', due_date: addDays(localDay(), -20), total: 100, client_id: 1 },
    { status: 'Paid', due_date: null, total: 999 },
    { status: null, due_date: null, total: 999 },
  ];
  for (const [index, { client_id = null, ...fields }] of invoices.entries()) {
    insertRow('invoices', { id: index + 1, managed_client_id: busy, client_id, ...fields });
  }

  // Open invoices come first by due date, the one without a date after them, then the paid and the
  // unknown.
  expect(await bridge.listInvoices({ managed_client_id: null })).toMatchObject([
    { id: 3, client_name: null, invoice_number: '', managed_client_label: 'Busy' },
    { id: 2 },
    { id: 1 },
    { id: 4 },
    { id: 5, status: 'unknown' },
  ]);
  // The open invoice without a due date falls in none of these groups, which is why `total_open`
  // is 3 and not 2.
  const due = { overdue: 1, due_today: 0, due_soon: 1 };
  expect(await bridge.todayDigest(busy)).toEqual({ managed_client_id: busy, ...due, total_open_amount: 150 });
  expect(await bridge.listManagedClients()).toMatchObject([
    { counts: { ...due, upcoming: 0, total_open: 3 }, total_open_amount: 150 },
    { counts: { total_open: 0 }, total_open_amount: 0 },
  ]);
});
