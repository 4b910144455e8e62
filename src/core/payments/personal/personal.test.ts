/*
 * Runs the personal-account operations through the bridge against a signed-in core and its sandbox
 * service, and checks the parsers directly. The first three tests start a core of their own and
 * follow an account's life, its tax tab and its refusals. The last needs no core and feeds odd
 * answers to the readers. Within a test the steps build on each other, so their order matters.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { vatRunOf } from '#core/company/overview/needs';
import { canAct } from '#core/identity/access';
import { DEMO_COMPANIES, DEMO_PEOPLE } from '#sandbox/demo/people';
import { HOUR_MS } from '#shared/days';
import { temporaryFolder } from '#testing/folder';
import { startSignedIn } from '#testing/sign-in';
import { AURELIA, HOLDING } from '#testing/sync-log';
import { parseSummary, personalOfMe } from './parse';

test('an account is opened, exported, deleted and restored', async () => {
  const core = await startSignedIn({ companies: ['aurelia'] });
  const { personalCall, personalState } = core.bridge;
  expect(await personalCall('home')).toMatchObject({ data: { on: true, personal: null, mayOpen: true } });
  const opened = await personalCall('open', 'EUR');
  // The keys of `byMc` are strings, as with any object, while the operations and `canAct` are
  // given the id as a number.
  const id = Number(Object.keys((await personalState()).byMc)[0]);
  expect(opened).toMatchObject({ data: { created: true, managedClientId: id, personal: { isOwner: true } } });
  // Opening must also make the account usable at once, rights included, without a new sign-in.
  expect([canAct(id, 'bank.hold'), canAct(id, 'payments.execute')]).toEqual([true, true]);

  // No export has been made yet, so the download is refused before a dialog could open.
  expect(await personalCall('exportSave', id)).toMatchObject({ ok: false, code: 2855 });
  await personalCall('exportNow', id);
  // No answer is queued for the dialog, which counts as cancelling: a success with a null path.
  expect(await personalCall('exportSave', id)).toMatchObject({ ok: true, data: { path: null } });
  const path = join(temporaryFolder(), 'export.json');
  core.host.answers.saveFile.push(path);
  await personalCall('exportSave', id);
  expect(JSON.parse(readFileSync(path, 'utf8')).account.name).toBe(DEMO_PEOPLE.manager.name);

  expect(await personalCall('remove', id)).toMatchObject({ data: { status: 'deleting', deleteAfter: '2026-07-15' } });
  expect(core.events('personalChanged').at(-1)).toMatchObject([{ mine: { status: 'deleting' } }]);
  await personalCall('restore', id);
  // After the restart the state has to show the restored account again, so the check covers more
  // than what the earlier run held in memory.
  await core.restart();
  expect(await core.bridge.personalState()).toMatchObject({ mine: { status: 'active', deleteAfter: null } });
});

test('the tax tab gives a personal account its VAT run', async () => {
  const core = await startSignedIn({ as: 'owner', companies: ['personal'] });
  expect((await core.bridge.personalState()).byMc).toEqual({ [core.mcId]: DEMO_COMPANIES.personal.uid });
  // Before the tab is on there is no VAT run, which shows that the change below comes from
  // `setTabs`.
  expect(vatRunOf(core.mcId)).toBe(false);
  await core.bridge.personalCall('setTabs', core.mcId, ['tax'], []);
  expect(vatRunOf(core.mcId)).toBe(true);
});

test('refusals come as sentences, with what the page needs to go on', async () => {
  const core = await startSignedIn({ as: 'owner', companies: ['personal', 'aurelia'] });
  const { personalCall } = core.bridge;
  // @ts-expect-error A page may send any name.
  expect(await personalCall('toString')).toMatchObject({ error: 'Unknown personal-account operation', status: 0 });
  // An ordinary company has an id and a UID but no personal account, so its summary ends in the
  // code for that.
  expect(await personalCall('summary', core.mcIdOf('aurelia'))).toMatchObject({ code: 2847 });
  expect(await personalCall('summary', 999)).toMatchObject({ error: 'This account has no Tolvik UID yet.' });
  expect(await personalCall('myCompanies')).toMatchObject({
    data: { companies: [{ uid: AURELIA, managed_client_id: core.mcIdOf('aurelia') }] },
  });
  // An hour later the deletion needs a fresh confirmation, and the refusal must name the methods
  // that the page can offer.
  await core.clock.jump(HOUR_MS);
  expect(await personalCall('remove', core.mcId)).toMatchObject({
    error: 'Confirm it’s you first.',
    stepUpMethods: ['passkey', 'password'],
  });
  // Being offline also has to come back as an answer with a sentence, not as a thrown error.
  core.sandbox.setOffline(true);
  expect(await personalCall('owedToMe')).toMatchObject({ error: 'No connection — try again once you’re online.' });
});

test('the service’s answers are read with suspicion', () => {
  expect(parseSummary({ uid: AURELIA, kind: 'vessel' })).toBeNull();
  // "Tax" fails for its capital, "a-b" for its hyphen and 7 for being no text; the second "tax" is
  // a duplicate.
  expect(parseSummary({ uid: AURELIA, tabs: ['tax', 'Tax', 'tax', 'payroll_2', 7, 'a-b'] })).toMatchObject({
    name: 'Personal account',
    tabs: ['tax', 'payroll_2'],
  });
  const memberships = [
    { company: { uid: AURELIA, type: 'personal' } },
    { company: { uid: AURELIA }, personal: { is_owner: true } },
    { company: { uid: AURELIA, type: 'personal' } },
    { company: { uid: HOLDING, type: 'personal', kind: { value: 'holding' } } },
  ];
  // One entry is left of four memberships. The three of the same company merge and keep the facts
  // of the middle one, and the last is left out because its kind outranks its type.
  expect(Object.values(personalOfMe({ memberships }).accounts)).toMatchObject([{ uid: AURELIA, isOwner: true }]);
});
