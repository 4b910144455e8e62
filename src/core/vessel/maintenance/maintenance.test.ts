/*
 * Drives the maintenance operations through the bridge, as a signed-in person, against a sandbox
 * network service. Each test starts from the same seeded plan and takes its generator job, then
 * looks at what the service holds or which requests it got. Photos are real files in the user's
 * folder, offered through a queued answer to the file picker.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { seedMaintenance } from '#sandbox/demo/maintenance';
import { DEMO_COMPANIES, type DemoPersonName } from '#sandbox/demo/people';
import { onHand } from '#sandbox/network/provisioning/stock';
import { range } from '#shared/collections';
import { succeeded } from '#testing/fixtures/provisioning';
import { startSignedIn } from '#testing/sign-in';

const AURELIA = DEMO_COMPANIES.aurelia.uid;
const DONE = { on: '2026-06-15', hours: 11_430, actual_minor: 69_050, parts_used: [], notes: null, photos: [] };

/**
 * Seeds the plan only after sign-in, then reads it through the bridge to learn the job's id. The
 * returned plan function reads afresh at each call, so tests can compare before and after.
 */
async function startWithPlan(as: DemoPersonName) {
  const core = await startSignedIn({
    as,
    companies: ['aurelia'],
    prepare: ({ network }) => network.provisioning.turnOn(AURELIA),
  });
  seedMaintenance(core.sandbox);
  const plan = async () => succeeded(await core.bridge.p3Maint(core.mcId));
  const job = (await plan()).data.jobs.jobs.find(({ short }) => short === 'Generator 1 service');
  // Without the seeded job the id is empty, and markDone would refuse it as not a maintenance job.
  return Object.assign(core, { plan, job, jobId: job?.job ?? '' });
}

test('a job done with parts and a photo moves the meter and the stock, once', async () => {
  const { bridge, mcId, host, sandbox, userData, plan, job, jobId } = await startWithPlan('captain');
  expect(job?.next_due).toMatchObject({ hours_left: 80, on: '2026-06-24' });
  const books = sandbox.network.provisioning.of(AURELIA);
  const to = books.add('prov.location', { name: 'Engine room' }).qzid;
  const item = 'qz:prov:impeller';
  // Brings in 3000, of which the job uses 2000, so 1000 must be left at the end.
  books.add('prov.move', { item, to, qty_milli: 3000 });
  const path = join(userData, 'pump.jpg');
  writeFileSync(path, 'before');
  host.answers.openFiles.push([path]);
  const photos = (await bridge.p3PickPhotos()).map(({ doc }) => doc);
  const done = { ...DONE, photos, parts_used: [{ item, qty_milli: 2000 }] };

  // The file now differs from what was picked, so it must not be sent under the id of the old
  // content.
  writeFileSync(path, 'after');
  expect(await bridge.p3MarkDone(mcId, jobId, done)).toMatchObject({
    error: 'pump.jpg changed on disk since it was picked — pick it again',
  });
  // Writing the same content back is enough for the pick to hold again.
  writeFileSync(path, 'before');
  // A refused report must change nothing, as the same job is reported with 11,430 hours right
  // after.
  expect(await bridge.p3MarkDone(mcId, jobId, { ...done, hours: 11_000 })).toMatchObject({ ok: false, code: 2907 });
  succeeded(await bridge.p3MarkDone(mcId, jobId, done));
  // Sent a second time on purpose: it succeeds, but must not take the parts again, which would
  // bring the stock down from 1000 to -1000.
  succeeded(await bridge.p3MarkDone(mcId, jobId, done));

  const jobs = (await plan()).data.jobs.jobs.filter(({ short }) => short === 'Generator 1 service');
  // Two jobs now bear the name: the one that is done and the next, with 500 hours left.
  expect(jobs).toMatchObject([{ next_due: { hours_left: 500 } }, { status: 'done', difference_minor: 12_050 }]);
  expect(onHand(books).get(item)).toBe(1000);
});

test('a photo that is kept as a document already stays linked to its payment', async () => {
  const { bridge, mcId, clock, host, sandbox, userData, jobId } = await startWithPlan('captain');
  const path = join(userData, 'invoice.jpg');
  writeFileSync(path, 'the invoice');
  const { log, vault } = sandbox.network;
  const sha256 = vault.putFile(AURELIA, 'the invoice');
  // The id is built from the hash of the content, so a picked photo with the same bytes is this
  // very document.
  const object = `qz:doc:${sha256}`;
  const links = [{ transfer_id: 'T-77' }];
  log.write(AURELIA, { type: 'doc', object, state: { sha256, name: 'invoice.jpg', links } });
  // Brings the document and its link to this device before the photo is picked.
  await clock.run(bridge.syncLogNow(null));

  host.answers.openFiles.push([path]);
  const photos = (await bridge.p3PickPhotos()).map(({ doc }) => doc);
  succeeded(await bridge.p3MarkDone(mcId, jobId, { ...DONE, photos }));
  await clock.run(bridge.syncLogNow(null));
  // Sending the photo could have written the document anew without its links, so the payment's
  // link is looked for after a second sync.
  expect(log.states(AURELIA, 'doc').get(object)).toMatchObject({ links });
});

test('all photos that are picked at once are taken', async () => {
  const { bridge, host, userData } = await startWithPlan('captain');
  const paths = range(15).map((index) => join(userData, `pump-${index}.jpg`));
  // Each file holds its own path, so no two photos share their content.
  for (const path of paths) writeFileSync(path, path);
  host.answers.openFiles.push(paths);
  expect(await bridge.p3PickPhotos()).toHaveLength(15);
});

test('a supplier who has not answered is asked again, but never twice for a lost answer', async () => {
  const { bridge, mcId, sandbox, jobId } = await startWithPlan('captain');
  const suppliers = [sandbox.network.provisioning.of(AURELIA).add('prov.supplier', { name: 'Kalkara' }).qzid];
  const ask = () => bridge.p3AskQuotes(mcId, jobId, { suppliers });
  // The request is recorded but its answer is lost, so the app cannot tell whether the suppliers
  // were asked.
  sandbox.dropNext('POST /quotes');
  expect(await ask()).toMatchObject({ ok: false, offline: true });
  succeeded(await ask());
  succeeded(await ask());
  // The retry repeats the lost request's key, by which the service can know it as the same. Once
  // an answer has come, asking again takes a new key.
  const [lost, repeated, anew] = sandbox.requests('POST /quotes').map(({ headers }) => headers['idempotency-key']);
  expect(repeated).toBe(lost);
  expect(anew).not.toBe(repeated);
});

test('offline, the plan is read as it was kept and nothing can be changed', async () => {
  const { bridge, mcId, sandbox, plan, jobId } = await startWithPlan('captain');
  // This read also fills the kept copy that the offline read below must return.
  const before = await plan();
  sandbox.setOffline(true);
  expect(await plan()).toEqual({ ...before, offline: true });
  expect(await bridge.p3MarkDone(mcId, jobId, DONE)).toMatchObject({ ok: false, offline: true });
});

test('a yacht whose budget is in dollars keeps its currency while only the plan can be read', async () => {
  const { sandbox, plan } = await startWithPlan('captain');
  const home = { ok: true, data: { currency: 'USD', departments: [] } };
  // Puts a chosen answer in place of the real one, so that the app has once read a budget in
  // dollars.
  sandbox.failNext('/prov/home', { status: 200, body: home });
  expect((await plan()).data.currency).toBe('USD');
  sandbox.failNext('/prov/home');
  // Departments are null, not an empty list, when they could not be read, while the currency comes
  // from the last answer that was.
  expect((await plan()).data).toMatchObject({ currency: 'USD', departments: null });
});

test('only those who keep the plan may change it, and a job’s id cannot name another route', async () => {
  const { bridge, mcId, jobId } = await startWithPlan('accountant');
  expect(await bridge.p3MarkDone(mcId, jobId, DONE)).toMatchObject({ code: 2095 });
  // The date and cost in DONE are valid, so it is the shape of the id that stops this before it
  // becomes part of a path.
  expect(await bridge.p3MarkDone(mcId, '../../bills/1', DONE)).toMatchObject({ error: 'Not a maintenance job' });
});
