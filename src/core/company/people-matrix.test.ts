/*
 * Checks the people matrix and the changes of department, role and switches through the bridge of
 * a signed-in core, with a sandbox in place of the network. Each test that needs a core starts its
 * own with the helper, which also finds a person's row or seat. Most of them make a change by one
 * call and then read the matrix anew, so that they check what a person would see next and not just
 * what the call answered. The table of ranks calls its function directly and needs no core.
 */
import { expect, test } from 'vitest';
import { startSyncLog } from '#core/sync/engine';
import { seedNewcomers } from '#sandbox/demo/newcomers';
import { DEMO_COMPANIES, DEMO_PEOPLE } from '#sandbox/demo/people';
import { SECOND_MS } from '#shared/days';
import { startSignedIn } from '#testing/sign-in';
import { deptOfRank } from './people-matrix';

const { aurelia } = DEMO_COMPANIES;
const { captain, deckhand, manager, owner } = DEMO_PEOPLE;

async function start() {
  const core = await startSignedIn({ companies: ['aurelia'], prepare: seedNewcomers });
  const matrix = async () => {
    // A refusal comes back as a value. Throwing its text makes a test fail with the real reason
    // and not on a missing property.
    const read = await core.bridge.peopleMatrix(core.mcId);
    if (!read.ok) throw new Error(read.error);
    return read.answer;
  };
  const rowOf = async ({ uid }: { uid: string }) => (await matrix()).people.find((person) => person.uid === uid);
  // Updates and endings are addressed to the membership in this company, while `department` takes
  // the person's own uid.
  const seatOf = (person: { uid: string }) => core.sandbox.network.directory.membership(person, aurelia).uid;
  const update = (person: { uid: string }, changes: object) =>
    core.bridge.peopleCall('update', seatOf(person), changes);
  return { ...core, matrix, rowOf, seatOf, update };
}

// "Chief" stands in three of the rows with three different departments, so the rest of the rank
// has to decide. "Nanny" matches no pattern and gives null.
test.each([
  ['Chief Engineer', 'engineering'],
  ['Chief Officer', 'bridge'],
  ['Sous Chef', 'galley'],
  ['Chief Stewardess', 'interior'],
  ['A/B', 'deck'],
  ['Nanny', null],
])('the department of a %s', (rank, dept) => expect(deptOfRank(rank)).toBe(dept));

test('the matrix leaves out the suspended, and places each of the crew and the payroll once', async () => {
  const { bridge, mcId, matrix, sandbox } = await start();
  // The payroll name differs from "Luka Peric" in case, accent and word order, and "Cook" would
  // put him in the galley. He must still count as one person and stay on deck alone.
  await bridge.payrollEmployeeSave(mcId, { fullName: 'PERIĆ LUKA', role: 'Cook' });
  // Ana Costa is on the payroll only, so her role places her: "Bosun" leads to deck, after the
  // member who is already there.
  await bridge.payrollEmployeeSave(mcId, { fullName: 'Ana Costa', role: 'Bosun' });
  const { people, crew, canAdmin } = await matrix();
  expect(people.map(({ name }) => name)).not.toContain('Jonas Lindqvist');
  expect(canAdmin).toBe(true);
  expect(crew.map(({ dept, names }) => `${dept}: ${names}`)).toEqual([
    'bridge: Callum Reid',
    'engineering: Tomasz Wrona',
    'galley: Mathieu Garnier',
    'interior: Sofia Marin',
    'deck: Luka Peric,Ana Costa',
  ]);
  // The matrix was read successfully just before, so this also shows that an earlier answer is not
  // served again when offline.
  sandbox.setOffline(true);
  expect(await bridge.peopleMatrix(mcId)).toMatchObject({
    offline: true,
    error: expect.stringContaining('People is read'),
  });
});

test('somebody who was just invited is told by their e-mail address', async () => {
  const { bridge, matrix } = await start();
  await bridge.peopleCall('invite', aurelia.uid, { email: 'nina@example.com', role: 'crew', title: null });
  expect((await matrix()).people.map(({ name }) => name)).toContain('nina@example.com');
});

test('a new department shows in the very next read, though this Mac held the old one', async () => {
  const { bridge, clock, mcId, rowOf } = await start();
  // The sync must run first, so that this Mac holds the old department. Otherwise the next read
  // would have no stale record to get wrong.
  startSyncLog();
  await clock.advance(5 * SECOND_MS);
  // The uid is sent in capitals on purpose, because `department` has to accept either case.
  expect(await bridge.department(mcId, deckhand.uid.toUpperCase(), 'galley', true)).toMatchObject({
    offered: ['prov.request', 'prov.receive', 'prov.manage', 'prov.prefs'],
  });
  expect(await rowOf(deckhand)).toMatchObject({ dept: 'galley', lead: true, switched: { length: 4 } });
  // Asks for a lead without a department. The row must then show `lead` as false.
  await bridge.department(mcId, deckhand.uid, null, true);
  expect(await rowOf(deckhand)).toMatchObject({ dept: null, lead: false });
  expect(await bridge.department(mcId, '../invite', null, false)).toMatchObject({ error: 'Not a person' });
});

test('a switch outlasts a change of role until it is removed', async () => {
  const { rowOf, update } = await start();
  await update(captain, { switches: [{ ability: 'txn.read', allow: false }] });
  await update(captain, { role: 'accountant' });
  expect((await rowOf(captain))?.abilities).not.toContain('txn.read');
  // Null removes the switch, which is not the same as allowing: `switched` becomes empty and the
  // ability comes from the role again.
  await update(captain, { switches: [{ ability: 'txn.read', allow: null }] });
  expect(await rowOf(captain)).toMatchObject({ switched: [], abilities: expect.arrayContaining(['txn.read']) });
});

test('nobody gives what they lack, and the last administrator stays', async () => {
  const { bridge, seatOf, update } = await start();
  const refused = (words: string) => ({ ok: false, error: expect.stringContaining(words) });
  expect(await update(captain, { role: 'owner' })).toMatchObject(refused('hold yourself'));
  expect(await update(captain, { switches: [{ ability: 'budget.approve', allow: true }] })).toMatchObject({
    ok: false,
  });
  // The owner has to be suspended first. This leaves the manager as the last administrator, so
  // that both a lower role and an ended membership must be refused.
  expect(await update(owner, { status: 'suspended' })).toMatchObject({ ok: true });
  expect(await update(manager, { role: 'crew' })).toMatchObject(refused('at least one person'));
  expect(await bridge.peopleCall('end', seatOf(manager))).toMatchObject(refused('at least one person'));
});
