/*
 * Checks the wording, the order of the list and the bookkeeping of edits behind the people
 * screens, without drawing a screen. Members are made from raw service records by memberOf or
 * peopleListOf, while the tests on departments build their people directly. Those that edit begin
 * with noEdits(), because editAbility and editSeat change the object they are given. Many expected
 * sentences follow from the role defaults in the shared abilities, so a change to those defaults
 * shows up here.
 */
import { expect, test } from 'vitest';
import { roleDefaults } from '#shared/abilities';
import type { MatrixPerson } from '#shared/company/people';
import { RULE_DEFAULTS } from '#shared/company/rules';
import type { JsonRecord } from '#shared/values';
import { resetOf, switchChanges } from './actions/switch-changes';
import { matrixRows } from './departments/approval-rows';
import { abilityState, carryOver, changeCount, editAbility, editSeat, noEdits, seatOf } from './departments/edits';
import { columnTitle, switchSentences } from './departments/words';
import { deviceWords, lastSeenWords, managersRows, standingWords } from './list/model';
import { memberOf, peopleListOf } from './members';
import { assignableRoles, canSummary, otherGivers, restorersOf, roleSummary } from './roles';
import { initials } from './words';

/**
 * Without abilities in `more`, memberOf falls back to the role's defaults. `more` is spread last,
 * so it can replace the status.
 */
function listed(name: string, role: string, more: JsonRecord = {}): JsonRecord {
  return { role, status: 'active', person: { name, emails: [{ email: `${name}@x.example` }] }, ...more };
}

/**
 * The name doubles as the uid, so an empty name makes somebody who has not signed in. A department
 * makes them its head.
 */
function person(name: string, role: string, on: string[], dept: string | null = null): MatrixPerson {
  return { uid: name, membership: '', name, role, dept, lead: dept !== null, abilities: on, switched: on };
}

// The case with four abilities shows the cap: somebody who pays but cannot approve has room for
// three parts before “ask the owner”. “Pay” takes one, so people and payroll fit and documents are
// dropped.
test.each([
  [roleDefaults('owner'), 'Approve payments · see everything'],
  [roleDefaults('manager'), 'Pay · approve · people · payroll'],
  [roleDefaults('captain'), 'Prepare payments · documents · see the bank'],
  [roleDefaults('crew'), 'Send receipts · own payslips'],
  [roleDefaults('operator'), 'Pay · payroll · documents · ask the owner'],
  [['payments.execute', 'people.admin', 'payroll.run', 'docs.add'], 'Pay · people · payroll · ask the owner'],
  [['bank.read'], 'See the bank'],
  [[], 'See who works here'],
])('what a person can do, case %#', (abilities, words) => expect(canSummary(abilities)).toBe(words));

test('a role is given only by someone who holds all of it', () => {
  expect(assignableRoles(roleDefaults('manager'))).toEqual(['manager', 'crew', 'accountant', 'operator']);
  expect(assignableRoles(roleDefaults('owner'))).toEqual(['owner', 'crew']);
  // An operator's defaults lack people.admin, without which no role can be given.
  expect(assignableRoles(roleDefaults('operator'))).toEqual([]);
  const owner = memberOf(
    listed('Helena', 'owner', { abilities: [...roleDefaults('manager'), ...roleDefaults('owner')] }),
  );
  // Of a captain's defaults a manager lacks just prov.prefs, which a holder of people.admin may
  // switch on, so giversOf answers “you”. An owner needs more than that, so Helena is named.
  expect(otherGivers(roleDefaults('manager'), [owner])).toBe(
    'Helena can invite an owner. You (once you switch on “See guest preference sheets” for yourself) can invite a captain.',
  );
  const manager = memberOf(listed('Marco', 'manager', { abilities: roleDefaults('manager') }));
  // Marco holds enough for three of these roles and could switch on what a captain still needs.
  // giversOf gives his name either way, so the four roles fall into one sentence.
  expect(otherGivers(roleDefaults('owner'), [manager])).toBe(
    'Marco can invite a manager, a captain, an accountant or an operator.',
  );
  // The 19 leaves out abilities that count only for oneself. Three are named, in the order of
  // KEY_ABILITIES, and the dots stand for the other 16.
  expect(roleSummary('owner')).toBe('19 abilities · manage people, approve payments, edit the budget …');
});

test('whoever takes a role away is told who could give it again', () => {
  const [helena, marco] = (['owner', 'manager'] as const).map((role) =>
    memberOf(listed(role, role, { membership_uid: role, abilities: roleDefaults(role) })),
  );
  // Narrows the two for the type checker, which may see items taken from a mapped array as
  // possibly undefined.
  if (!helena || !marco) throw new Error('Two members were made.');
  // With isThem false the changer keeps their abilities; with true, restorersOf works out what the
  // new role leaves them.
  const by = (changer: typeof marco, isThem = false) => ({ abilities: changer.abilities, isThem });
  // Helena holds the role only until then.
  expect(restorersOf(helena, 'crew', by(marco), [helena, marco])).toMatch(/^Tolvik \(/);
  expect(restorersOf(helena, 'crew', by(helena, true), [helena, marco])).toMatch(/^Tolvik \(/);
  // These people are named after their roles, so 'manager' is the copied member. The copy needs a
  // membershipUid of its own, or it would be left out together with Marco.
  expect(restorersOf(marco, 'crew', by(marco, true), [helena, marco, { ...marco, membershipUid: 'm2' }])).toBe(
    'manager',
  );
  // Somebody else with Marco's abilities makes the change and keeps them, so they can give the
  // role back themselves.
  expect(restorersOf(marco, 'crew', by(marco), [helena, marco])).toBeNull();
  expect(restorersOf(helena, 'owner', by(helena, true), [helena])).toBeNull();
});

test('the list has the active by role, then the invited, then the suspended', () => {
  const members = [
    listed('Sam', 'owner', { status: 'suspended' }),
    listed('Ivy', 'manager'),
    listed('Ola', 'operator'),
    listed('Cy', 'captain'),
    listed('Zed', 'pilot'),
  ];
  // Ivy's address matches in spite of its capitals: she gets one row, as invited. Sam's invitation
  // adds no row, and he stays suspended. Zed's role is not among ROLES, yet he is listed, ahead of
  // the captain.
  const invitations = [{ email: 'IVY@x.example', created_at: '2026-03-05 10:00:00' }, { email: 'sam@x.example' }];
  expect(managersRows(peopleListOf({ members, invitations })).map(standingWords)).toEqual([
    'Zed@x.example',
    'Cy@x.example',
    'Ola@x.example',
    'invited Thu 5 Mar',
    'Sam@x.example · suspended',
  ]);
});

test('initials, devices and the time last seen', () => {
  // First and last word count, so “de” is skipped. A blank name falls back to the email, and
  // nothing at all gives a question mark.
  expect([initials('ana de costa'), initials(' ', 'jo@x.example'), initials(null)]).toEqual(['AC', 'JO', '?']);
  // The two Macs differ by a space and merge. The iPhone gets its word from the app, and the
  // device with neither a label nor a known app is left out.
  const devices = [{ label: 'Mac ' }, { label: 'Mac' }, { app: 'IOS' }, { app: 'other' }];
  const member = memberOf({ devices, last_seen_at: '2026-03-05 12:00:00' });
  expect(deviceWords(member)).toBe('Mac · iPhone');
  // The service's time has no zone and is read as UTC. After 299 seconds it is still “now”; at 300
  // it is not.
  expect(lastSeenWords(member, Date.parse('2026-03-05T12:04:59Z'))).toBe('now');
  expect(lastSeenWords(member, Date.parse('2026-03-05T12:05:00Z'))).toMatch(/^today /);
});

test('a default that only the service knows can be switched off, and stays off until a reset', () => {
  const plain = roleDefaults('captain');
  // Here budget.edit stands for a default that the service has and roleDefaults lacks. Compared
  // with roleDefaults, it would look like a switch to be saved.
  const aboard = memberOf({ role: 'captain', abilities: [...plain, 'budget.edit'] });
  const working = (abilities: string[]) => ({ on: new Set(abilities), wasReset: false });
  expect(switchChanges(aboard, working(aboard.abilities))).toEqual([]);
  expect(switchChanges(aboard, resetOf(aboard))).toEqual([]);
  const off = switchChanges(aboard, working(plain));
  expect(off).toEqual([{ ability: 'budget.edit', allow: false }]);

  const switched = memberOf({ role: 'captain', abilities: plain, switches: off });
  // The stored switch for budget.edit already says off, so just the new ability is sent.
  expect(switchChanges(switched, working([...plain, 'log.read']))).toEqual([{ ability: 'log.read', allow: true }]);
  // A null takes the stored switch away, where true or false would set one.
  expect(switchChanges(switched, resetOf(switched))).toEqual([{ ability: 'budget.edit', allow: null }]);

  // A Member can be read again here because role and abilities have the same names in both shapes.
  const doubled = memberOf({ ...aboard, switches: [{ ability: 'budget.edit', allow: true }] });
  expect(switchChanges(doubled, working(plain))).toEqual(off);
  expect(switchChanges(doubled, resetOf(doubled))).toEqual([{ ability: 'budget.edit', allow: null }]);
});

test('an edit that is taken back is none, and nobody heads no department', () => {
  const [edits, chef] = [noEdits(), person('Mo', 'crew', [], 'galley')];
  editAbility(edits, chef, 'cash.keep', true);
  editSeat(edits, chef, { dept: null });
  // One ability and one seat make two changes. The seat edit named no lead, yet leaving the
  // department ends it.
  expect([changeCount(edits), seatOf(edits, chef)]).toEqual([2, { dept: null, lead: false }]);
  editAbility(edits, chef, 'cash.keep', false);
  editSeat(edits, chef, { dept: 'galley', lead: true });
  // Going back to the starting values removes the entries themselves, so nothing is left to save.
  expect(edits).toEqual(noEdits());
});

test('what waits for Save is carried over to the people read again, but for what has come about', () => {
  const [edits, chef] = [noEdits(), person('Mo', 'crew', [])];
  for (const ability of ['cash.keep', 'prov.request']) editAbility(edits, chef, ability, true);
  editSeat(edits, chef, { dept: 'galley', lead: true });
  const again = { ...person('Mo', 'crew', ['cash.keep']), membership: 'm' };
  // The uid is the same but the membership is another, so none of the edits is carried over.
  expect(changeCount(carryOver(edits, [again]))).toBe(0);
  // cash.keep has been granted meanwhile and drops out. prov.request and the seat remain, which
  // makes two.
  const carried = carryOver(edits, [{ ...again, membership: '' }]);
  expect(carried.abilities.size + carried.seats.size).toBe(2);
  expect(changeCount(carried)).toBe(2);
});

// Both are alike in every field, so the edit has to follow the very object it was made on.
test('two people who have yet to sign in, and so have no uid, are not taken for each other', () => {
  const [edits, first, second] = [noEdits(), person('', 'crew', []), person('', 'crew', [])];
  editAbility(edits, second, 'payments.approve', true);
  expect([first, second].map((each) => abilityState(edits, each, 'payments.approve').on)).toEqual([false, true]);
});

test('two people with one first name are told apart above their rights', () => {
  const people = ['Luka Peric', 'Luka Horvat', 'Sofia Marin'].map((name) => person(name, 'crew', []));
  // Only the shared first name is written out in full; Sofia stays short.
  expect(people.map((each) => columnTitle(each, people))).toEqual(['Luka Peric', 'Luka Horvat', 'Sofia']);
});

test('the notes on heads of department and switches', () => {
  const stores = ['prov.receive', 'prov.request'];
  const notes = switchSentences([
    person('Mo', 'crew', stores, 'galley'),
    person('Cy', 'captain', ['payments.approve']),
    person('So', 'crew', stores, 'interior'),
    person('Lu', 'crew', [], 'deck'),
    person('To', 'crew', ['maint.edit'], 'engineering'),
  ]);
  // The third note can say “the same two” because the galley's head, earlier in the list, was
  // offered them. The order of the people therefore matters.
  expect(notes.map(({ text }) => text)).toEqual([
    'Setting the department offered Order provisions and stores and Receive deliveries and count stock.',
    'Approve payments is switched on: on this yacht the captain also approves To Pay bills.',
    'The same two, offered with the interior.',
    'No switch offered yet.',
    'Keep the maintenance plan — without Edit the budget.',
  ]);
});

test('the limits of heads of department name each that differs, in the company’s currency', () => {
  expect(matrixRows(RULE_DEFAULTS)[0]?.orders).toBe('€1,000 (galley and interior €5,000), own department, within plan');
  // The limit '5' is text, not a number, so the default of 1,000 stands. The departments given
  // replace the default ones, so interior is gone. Amounts are in hundredths, 500,000 being
  // £5,000, and 250 basis points are 2.5%.
  const matrix = { hod_minor: '5', hod_dept_minor: { galley: 500_000, deck: 300_000 }, allowance_bp: 250 };
  expect(matrixRows({ matrix }, 'GBP')[0]).toMatchObject({
    orders: '£1,000 (galley £5,000, deck £3,000), own department, within plan',
    apa: 'within the trip allowance: 2.5% of the APA',
  });
});
