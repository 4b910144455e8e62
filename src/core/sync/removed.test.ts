/** A person is removed from a company, works on offline meanwhile, and is added again. */
import { expect, test } from 'vitest';
import type { Bridge } from '#bridge/page-bridge';
import { DEMO_COMPANIES, DEMO_PEOPLE, type DemoCompanyName } from '#sandbox/demo/people';
import { HOUR_MS, MINUTE_MS } from '#shared/days';
import { startDevice } from '#testing/device';
import { MATE } from '#testing/fixtures/payroll';
import { signIn, startSignedIn } from '#testing/sign-in';
import { startSyncLog } from './engine';
import { startNetworkSync } from './pass';

const { operator } = DEMO_PEOPLE;
const { aurelia } = DEMO_COMPANIES;
const ASSET = { name: 'Tender', valueCents: 500, currency: 'EUR', notes: null };

interface Side {
  bridge: Bridge;
  mcId: number;
}

/**
 * Gives both sides in the same form, so that one expectation fits them. The notes are sorted,
 * since their order is not what the test is about.
 */
async function shown({ bridge, mcId }: Side) {
  const [asset] = await bridge.recordsList(mcId, 'asset');
  const [contract] = await bridge.payrollContractsList(mcId);
  const notes = await bridge.notesList(mcId, 't-1');
  return {
    notes: notes.map(({ body }) => body).sort(),
    asset: asset?.body,
    contract: contract && { role: contract.role, nationality: contract.nationality },
  };
}

test.each<{ companies: DemoCompanyName[]; restarts: boolean }>([
  { companies: ['aurelia', 'boreas'], restarts: true },
  { companies: ['aurelia'], restarts: false },
])('what somebody did offline around a removal arrives once they are back: %j', async ({ companies, restarts }) => {
  const core = await startSignedIn({
    companies,
    prepare({ network: { directory } }) {
      for (const company of companies) directory.addMember(operator, DEMO_COMPANIES[company], 'manager');
    },
  });
  startSyncLog();
  startNetworkSync();
  const { clock, sandbox } = core;
  const { directory } = sandbox.network;
  const device = await startDevice(core, { jobs: true });
  const { mcId } = await signIn(device, sandbox, 'operator');
  const theirs = () => ({ bridge: device.bridge, mcId });

  const { recordId } = await device.bridge.recordsSave(mcId, 'asset', { body: ASSET });
  await device.bridge.payrollContractSave(mcId, MATE);
  await clock.advance(20 * MINUTE_MS);
  await device.setConnection('offline');
  await device.bridge.notesAdd(mcId, 't-1', 'Before');
  // The edit also carries the record as it was opened. Here just the notes differ from that, while
  // the other side later changes just the value, so both changes can survive.
  await device.bridge.recordsSave(mcId, 'asset', { recordId, body: { ...ASSET, notes: 'Before' }, opened: ASSET });
  const [opened] = await device.bridge.payrollContractsList(mcId);
  await device.bridge.payrollContractSave(mcId, { ...MATE, id: opened?.id, role: 'Bosun', opened });

  // The removal happens while the device is offline, so the person goes on working without hearing
  // of it.
  const seat = directory.membership(operator, aurelia).uid;
  expect(await clock.run(core.bridge.peopleCall('end', seat))).toMatchObject({ ok: true });
  await device.bridge.notesAdd(mcId, 't-1', 'During');
  await core.bridge.recordsSave(core.mcId, 'asset', { recordId, body: { ...ASSET, valueCents: 700 }, opened: ASSET });
  const [seen] = await core.bridge.payrollContractsList(core.mcId);
  // The same contract is changed on both sides, here the nationality and there the role.
  await core.bridge.payrollContractSave(core.mcId, { ...MATE, id: seen?.id, nationality: 'HR', opened: seen });
  await device.setConnection('online');
  await clock.advance(20 * MINUTE_MS);
  const { companies: logs } = await device.bridge.syncLogStatus();
  // Four changes wait: two notes, the asset and the contract. They were refused, but must be kept
  // for the day the person is back.
  expect(logs[0]).toMatchObject({ pending: 4, lastError: expect.stringContaining('kept here') });
  // What waits must also outlast a restart, so one of the two cases goes through it.
  if (restarts) await device.restart();

  directory.addMember(operator, aurelia, 'manager');
  await clock.advance(HOUR_MS);
  // Nothing of either side is lost: the value and the nationality come from the one who stayed,
  // the rest from the one who was away.
  const everything = {
    notes: ['Before', 'During'],
    asset: { valueCents: 700, notes: 'Before' },
    contract: { role: 'Bosun', nationality: 'HR' },
  };
  expect([await shown(core), await shown(theirs())]).toMatchObject([everything, everything]);
});

test.each([
  ['takes its tables', 'POST /vault/versions'],
  ['brings a colleague’s', 'POST /vault/fetch'],
])('a company that leaves this Mac while the vault %s is whole when it is back', async (_what, request) => {
  const core = await startSignedIn({ companies: ['aurelia'], jobs: true });
  const { bridge, clock, mcId, sandbox } = core;
  await clock.run(bridge.taxesAccountantSet(mcId, { firm: 'Abacus' }));
  await clock.advance(6 * MINUTE_MS);
  const device = await startDevice(core, { jobs: true });
  const colleague = await clock.run(signIn(device, sandbox, 'operator'));
  // The accountant has to reach both sides before the contract is saved, because the end of the
  // test looks for it on each of them.
  await clock.advance(6 * MINUTE_MS);

  const arrival = Promise.withResolvers<void>();
  const answer = Promise.withResolvers<void>();
  // For the fetch, the contract is saved on the colleague's device, so that this Mac has something
  // to bring. Otherwise it is saved here, so that this Mac has tables to send.
  const isTheirs = request.endsWith('fetch');
  await (isTheirs ? device.bridge : bridge).payrollContractSave(isTheirs ? colleague.mcId : mcId, MATE);
  // The service handles the request at once, but its answer is held back. That leaves the vault's
  // work half done on this Mac while the company is removed.
  sandbox.intercept(request, async ({ proceed, wait }) => {
    const taken = await proceed();
    arrival.resolve();
    await wait(answer.promise);
    return taken;
  });
  await clock.run(arrival.promise);
  // The data is removed while the vault still waits for its answer.
  expect(await clock.run(bridge.sessionSignOut({ removeData: true }))).toMatchObject({ notRemoved: [] });
  const back = await clock.run(signIn(core, sandbox, 'manager'));
  // The late answer arrives only after the company is back, when work begun before the removal
  // could spoil the new copy.
  answer.resolve();
  await clock.advance(20 * MINUTE_MS);
  // Both sides are checked, since a loss on this Mac could travel to the colleague through the
  // vault. This Mac uses the id from its new sign-in.
  for (const side of [core, device]) {
    const { mcId: theirId } = side === core ? back : colleague;
    expect(await side.bridge.taxesAccountantGet(theirId)).toMatchObject({ firm: 'Abacus' });
    expect(await side.bridge.payrollContractsList(theirId)).toHaveLength(1);
  }
});
