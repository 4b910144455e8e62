/*
 * Exercises the rules behind the fleet home with plain objects: who is named to act on a need, how
 * payment counts add up, how the banks' last answer is worded and how the week's payments are
 * summed. The tests share no changing state, so they can run in whatever order. The small builders
 * fill in just the fields that a case depends on.
 */
import { expect, test } from 'vitest';
import type { HomeExtra } from '#core/homes/records';
import { fleetToPay } from '../frame/to-pay';
import { answeredWords, paidThisWeek } from '../rules/money';
import { whoFrom } from './who';

/**
 * Without a zone the string is read as local time, as are the times in the bank test, so the
 * expected clock words hold whatever zone the tests run in.
 */
const NOW = new Date('2026-06-17T12:00').getTime();

/**
 * The uid is upper case while the tests pass 'marco' as the viewer, so a match shows that case is
 * ignored.
 */
function member(name: string, role: string, abilities: string[] = [], status = 'active') {
  return { status, role, abilities, person: { uid: name.toUpperCase(), name } };
}

test('who should act is a person of the right role who can, and never who looks', () => {
  const people = [
    member('Marco', 'manager', ['bank.hold', 'payroll.run']),
    member('Odile', 'operator'),
    member('Callum', 'captain', ['bank.hold']),
    member('Gone', 'owner', [], 'suspended'),
  ];
  // Marco is the one who looks in each of these calls, which is why the bank goes to Callum though
  // Marco is listed first and holds it too.
  const nameOf = (whoRole: Parameters<typeof whoFrom>[0]['whoRole'], whoName: string | null = null) =>
    whoFrom({ whoRole, whoName }, people, 'marco').label;
  expect(nameOf('bank')).toBe('Callum');
  // A name given with the need wins over the list of members.
  expect(nameOf('bank', 'Odile Ferrand')).toBe('Odile Ferrand');
  expect(nameOf('operator')).toBe('Odile');
  // The one owner is suspended, so the general words appear and not a name.
  expect(nameOf('owner')).toBe('The owner');
  expect(nameOf('payroll')).toBe('Not assigned yet');
  const alone = [member('Marco', 'manager', ['bank.hold', 'docs.add'])];
  // With nobody else in the list the viewer stands in, but not for the owner: that takes
  // payments.approve, as the next case shows.
  const whoIsLeft = (['bank', 'operator', 'owner'] as const).map((whoRole) => {
    return whoFrom({ whoRole, whoName: null }, alone, 'marco').label;
  });
  expect(whoIsLeft).toEqual(['You', 'You', 'The owner']);
  const approver = [member('Marco', 'manager', ['payments.approve'])];
  expect(whoFrom({ whoRole: 'owner', whoName: null }, approver, 'marco').label).toBe('You');
  // A real owner goes before a viewer who may approve.
  const withOwner = [...approver, member('Helena', 'owner')];
  expect(whoFrom({ whoRole: 'owner', whoName: null }, withOwner, 'marco').label).toBe('Helena');
  // They open what is theirs to do, and remind nobody.
  expect(whoFrom({ whoRole: 'you', whoName: null }, people, 'marco')).toMatchObject({ isYou: true });
  // With no list of members the name stays null, yet label and role can still be shown.
  expect(whoFrom({ whoRole: 'bank', whoName: null }, null, null)).toEqual({
    name: null,
    label: 'Whoever holds the bank',
    role: 'Holds the bank',
  });
});

test('To Pay is summed over the companies that have it, and opens where most is asked', () => {
  const counts = (open: number, asked_of_me: number) => {
    return { open, asked_of_me, to_review: open - 1, ready_to_pay: 1, paying: 1, needs_info: 0 };
  };
  // The third row has the highest counts but is not on, so its 9 must not show up in the sums.
  const rows = [
    { mcId: 1, on: true, counts: counts(2, 1) },
    { mcId: 2, on: true, counts: counts(5, 1) },
    { mcId: 3, on: null, counts: counts(9, 9) },
  ];
  // From the first two rows: 2 + 5 open, 1 + 4 to review, 1 + 1 asked of me.
  const counted = { open: 7, toReview: 5, askedOfMe: 2, readyToPay: 2, paying: 2, needsInfo: 0 };
  expect(fleetToPay(rows)).toEqual({ ...counted, companies: 2, first: 2 });
  expect(fleetToPay(rows.slice(2))).toBeNull();
});

test('the banks answered today, or when the stalest did', () => {
  const [morning, noon, yesterday] = ['2026-06-17T09:05', '2026-06-17T11:30', '2026-06-16T18:00'].map((time) =>
    new Date(time).toISOString(),
  );
  const words = (...times: (string | null | undefined)[]) =>
    answeredWords(
      times.map((time) => time ?? null),
      'the banks',
      NOW,
    );
  expect(words(noon, morning)).toBe('the banks answered at 09:05');
  // The time is that of the one bank read today; yesterday's and the null both count as not read.
  expect(words(noon, yesterday, null)).toBe('the banks answered at 11:30 · 2 not read today');
  expect(words(yesterday)).toBe('the banks answered at 18:00 on 16 Jun');
  expect(words(yesterday?.replace('2026', '2025'))).toBe('the banks answered at 18:00 on 16 Jun 2025');
  expect(words(null)).toBeNull();
});

test('the week’s payments are summed in each currency in which they went out', () => {
  const week = (paid: Record<string, number>) =>
    ({ week: { paidCount: Object.keys(paid).length, paid, filed: 0, decided: 0 } }) as Partial<HomeExtra> as HomeExtra;
  // Amounts in different currencies stand side by side and are never added together.
  expect(paidThisWeek([week({ USD: 900 }), week({ EUR: 50 })])).toEqual({ count: 2, sums: 'US$900 + €50' });
  expect(paidThisWeek([week({})])).toEqual({ count: 0, sums: null });
});
