/*
 * These tests drive the vessel features through a signed-in test core: papers are picked, read
 * into her particulars, listed and locked, photos are kept and handed over, and library papers are
 * read in the background. Most of them queue a sample file as the next answer of the open-file
 * dialog, call the bridge, and then look at the profile or the stored records. The test clock and
 * the sandbox's offline switch stand in for time and network, so steps within a test depend on
 * each other and must keep their order. A forced backfill is how a test has kept papers read or
 * applied again without adding them anew.
 */
import { readFileSync, truncateSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { monthSpendUsd } from '#core/ai-jobs/reread/spending';
import { buildLanternwickSnapshot } from '#core/archive/owner-view/snapshot';
import { backgroundIdle } from '#core/base/background';
import { listCompanyDocuments } from '#core/company/papers/documents';
import { backfillVesselPapers } from '#core/company/papers/vessel-backfill';
import { insertDocument } from '#core/documents/rows';
import { getSingleton, saveRecord } from '#core/sharing/records/local';
import { db } from '#core/store/db';
import { setSettings } from '#core/store/settings';
import { classPaper, incorporationPaper, radioPaper, registryPaper } from '#sandbox/model/samples/papers';
import { range } from '#shared/collections';
import { DAY_MS, HOUR_MS } from '#shared/days';
import { record } from '#shared/values';
import type { TestCore } from '#testing/core';
import { HEIC_PHOTO } from '#testing/fixtures/heic';
import { paperFile } from '#testing/fixtures/sample-files';
import { temporaryFolder } from '#testing/folder';
import { startWithOwnKey } from '#testing/own-key';
import { startSignedIn } from '#testing/sign-in';
import { licensedPhotoUrl } from './photos';

/**
 * The path is queued before the bridge is returned, so the call chained onto the result finds its
 * answer waiting. Each call queues one answer for one dialog.
 */
function choose(core: TestCore, path: string): TestCore['bridge'] {
  core.host.answers.openFiles.push([path]);
  return core.bridge;
}

/**
 * The file's content is its own name, so pictures of different names differ in their bytes as
 * well. It is no real image, which is enough where only the extension and the bytes matter.
 */
function picture(name: string): string {
  const path = join(temporaryFolder(), name);
  writeFileSync(path, name);
  return path;
}

test('papers fill her particulars, are listed, and lock what they say', async () => {
  const core = await startSignedIn();
  const { bridge, mcId, clock } = core;
  const add = async (path: string) => clock.run(choose(core, path).vesselAddPaper(mcId));
  const classed = { expiryDate: '2030-01-01', vessel: { grossTonnage: '392', nextSurvey: '2026-09-01' } };

  // The first registry paper has nothing to disagree with, so no fact is flagged.
  expect(await add(await paperFile(registryPaper('aurelia')))).toMatchObject({ flagged: 0, parseError: null });
  // The class paper gives a gross tonnage of 392 against the 398 of the registry paper, and that
  // one disagreement is the flag expected here.
  expect(await add(await paperFile(classPaper('aurelia', { ...classed, issueDate: '2026-01-01' })))).toMatchObject({
    title: 'Class Certificate',
    flagged: 1,
  });
  // This registry paper agrees with the 392 but dates from 2020, so it must neither become the
  // origin of the tonnage nor replace the later registry paper in the list.
  await add(await paperFile(registryPaper('aurelia', { issueDate: '2020-01-01', vessel: { grossTonnage: '392' } })));
  // One call carries both cases: a paper already states the IMO number, so typing another is
  // refused, while the home port in the same call is still saved. A refusal does not undo the
  // rest.
  const typed = await bridge.vesselSaveTyped(mcId, { imo: '9986324', homePort: 'Antibes' });
  expect(typed).toEqual({ changed: ['homePort'], refused: ['imo'] });

  const { facts, papers, entity } = await bridge.vesselProfile(mcId);
  // The newer class paper wins, and the value it displaced stays visible as a conflict instead of
  // being dropped.
  expect(facts.find(({ key }) => key === 'gt')).toMatchObject({
    value: '392',
    origin: { title: 'Class Certificate' },
    conflicts: [{ other: { value: '398' } }],
  });
  // Three papers were added and two are listed, newest first: the registry paper of 2020 is
  // missing beside the one of 2025. The note names the survey of September 2026, which falls due
  // long before the expiry in 2030.
  expect(papers.map(({ issueDate, dueNote }) => [issueDate, dueNote])).toEqual([
    ['2026-01-01', 'survey due Sep 2026'],
    ['2025-03-14', null],
  ]);
  // Here the kind of company is already known from the network, so the registry paper is not named
  // as its proof.
  expect(entity).toEqual({ type: 'vessel', source: 'network', provenBy: null });
  expect(core.events('vesselChanged')).toContainEqual([mcId]);
  // A vessel's paper may fill her particulars, but it must not become the source of the company's
  // legal name.
  expect((await bridge.companyProfileGet(mcId)).profile.sources.legal_name?.source).not.toBe('document');

  const snapshotOf = (id: number) => clock.run(buildLanternwickSnapshot(id, '2026-06-15T10:00:00Z'));
  expect((await snapshotOf(mcId)).vessel).toMatchObject({ particulars: { imo: '9987421' }, papers });
  // For a company that is no vessel the key is absent altogether, not present with a null.
  expect(await snapshotOf(core.mcIdOf('holding'))).not.toHaveProperty('vessel');

  // For whoever sees no documents, nothing that opens her papers.
  db().exec(`UPDATE account_access SET abilities = '["txn.read"]'`);
  expect((await bridge.vesselProfile(mcId)).papers).toEqual([]);
});

test('what a paper of another ship said can be corrected once the paper is removed', async () => {
  const core = await startSignedIn();
  const { bridge, mcId, clock } = core;
  await clock.run(choose(core, await paperFile(registryPaper('boreas'))).vesselAddPaper(mcId));
  // The same correction is sent twice, before and after the removal, so the paper is the only
  // thing that can account for the different answers.
  const correct = () => bridge.vesselSaveTyped(mcId, { name: 'Aurelia' });
  expect(await correct()).toEqual({ changed: [], refused: ['name'] });

  const [paper] = listCompanyDocuments(mcId);
  // Removal goes by the external reference that the list gives. It has to release the name the
  // paper had locked, or a wrong ship's name could not be typed over.
  await bridge.companyDocumentRemove(mcId, paper?.externalRef ?? '');
  expect(await correct()).toEqual({ changed: ['name'], refused: [] });
  expect((await bridge.vesselProfile(mcId)).particulars).toMatchObject({ name: 'Aurelia' });
});

test('a paper of her tender is kept, and says nothing of her', async () => {
  const core = await startWithOwnKey();
  const { bridge, mcId } = core;
  const add = async (path: string) => choose(core, path).vesselAddPaper(mcId);
  await add(await paperFile(registryPaper('aurelia')));
  // Name and length both differ from hers, as on the paper of a small boat that belongs to the
  // yacht. The paper shares the rest of the sample, so without this check its use would overwrite
  // hers.
  const tender = { name: 'T/T Aurelia', lengthOverall: '7.45 m', use: 'Pleasure' };
  const added = await add(await paperFile(registryPaper('aurelia', { issueDate: '2026-04-01', vessel: tender })));
  expect(added).toMatchObject({ changed: [], flagged: 0, parseError: null });
  expect((await bridge.vesselProfile(mcId)).particulars).toMatchObject({ name: 'M/Y Aurelia', use: 'Commercial' });
  // Only the length is off here, and the name is left as the sample has it. A short length alone
  // must not turn her own paper into a tender's, so its use is taken over, and "Pleasure" is
  // stored as "Private".
  const misread = { lengthOverall: '5.26 m', use: 'Pleasure' };
  await add(await paperFile(registryPaper('aurelia', { issueDate: '2026-05-01', vessel: misread })));
  expect((await bridge.vesselProfile(mcId)).particulars).toMatchObject({ use: 'Private' });
});

test('an undated paper takes nothing back from a newer one, and a known disagreement is not saved again', async () => {
  const core = await startWithOwnKey();
  const { mcId, clock } = core;
  const add = async (path: string) => choose(core, path).vesselAddPaper(mcId);
  // Without an issue date this paper cannot claim to be newer than a dated one, whatever the order
  // in which they are read.
  await add(await paperFile(registryPaper('aurelia', { issueDate: null })));
  await clock.jump(10 * DAY_MS);
  await add(await paperFile(classPaper('aurelia', { issueDate: '2026-06-20', vessel: { grossTonnage: '392' } })));
  await clock.jump(DAY_MS);
  // Forcing applies both papers again, the undated one included, which is the moment when the
  // older tonnage could come back.
  await backfillVesselPapers(mcId, { force: true });
  const { body = {}, rev } = getSingleton(mcId, 'vessel_particulars') ?? {};
  // Two added papers make two revisions. A third would mean that the backfill had saved a
  // disagreement that was already on record.
  expect([body.gt, rev]).toEqual(['392', 2]);

  // As an earlier version left it.
  const origin = { ...record(record(body.sources).name), readAt: '2026-07-01T10:00:00Z' };
  // The tonnage is put back to 398 by hand and given the name's source with another reading time,
  // so the next backfill has a wrong stored value to put right from the papers.
  saveRecord(mcId, 'vessel_particulars', {
    body: { ...body, gt: '398', sources: { ...record(body.sources), gt: origin } },
  });
  await backfillVesselPapers(mcId, { force: true });
  expect(getSingleton(mcId, 'vessel_particulars')?.body.gt).toBe('392');
});

test('a paper of the library that is added again without a connection keeps its reading', async () => {
  const core = await startWithOwnKey();
  const { mcId, clock, sandbox } = core;
  const file_path = await paperFile(radioPaper('aurelia', { expiryDate: '2027-01-01' }), 'Radio licence.pdf');
  // The document enters the library as "other", so the kind and expiry date expected at the end
  // can only come from its reading.
  insertDocument({ managed_client_id: mcId, file_path, file_name: 'Radio licence.pdf', document_type: 'other' });
  await backfillVesselPapers(mcId, { force: true });
  // From here on nothing can be read anew, so a clean result for the same file has to rest on the
  // reading already stored.
  sandbox.setOffline(true);
  expect(await clock.run(choose(core, file_path).vesselAddPaper(mcId))).toMatchObject({ parseError: null });
  // Matching against an array also compares its length, so this shows that adding the file again
  // made no second entry.
  expect(listCompanyDocuments(mcId)).toMatchObject([{ docType: 'vessel_radio', expiryDate: '2027-01-01' }]);
});

test('a paper proves the vessel, unless a person chose the kind', async () => {
  const core = await startWithOwnKey();
  const { bridge, mcId } = core;
  await choose(core, await paperFile(registryPaper('boreas'))).vesselAddPaper(mcId);
  // The proof is named by the paper's title, and the source changes to "document".
  const proved = { type: 'vessel', source: 'document', provenBy: 'Certificate of Registry' };
  expect((await bridge.vesselProfile(mcId)).entity).toEqual(proved);

  // A choice made by a person outranks the papers: the radio paper added next must neither restore
  // "vessel" nor be named as proof.
  await bridge.accountProfileSet(mcId, { entityType: 'shore' });
  await choose(core, await paperFile(radioPaper('boreas'))).vesselAddPaper(mcId);
  expect((await bridge.vesselProfile(mcId)).entity).toEqual({ type: 'shore', source: 'set', provenBy: null });
});

test('the captain’s paper is kept and read, and a manager’s Mac takes over its facts', async () => {
  const core = await startSignedIn({ as: 'captain' });
  const { bridge, mcId, clock } = core;
  const added = await clock.run(choose(core, await paperFile(radioPaper('aurelia'))).vesselAddPaper(mcId));
  // The paper is read without an error, yet it changes no facts: they wait for someone who may
  // manage them.
  expect(added).toMatchObject({ title: 'Ship Radio Licence', changed: [], awaitsManager: true, parseError: null });
  // A captain is not read-only, since papers can be added, but typing facts is a separate right,
  // and the next call is rejected for want of it.
  expect(await bridge.vesselProfile(mcId)).toMatchObject({ particulars: null, readOnly: false, mayTypeFacts: false });
  await expect(bridge.vesselSaveTyped(mcId, { name: 'Mine' })).rejects.toThrow();

  // Replacing the abilities turns the same core into one that may manage the facts. The backfill
  // then applies the paper already kept, without its being added again.
  db().exec(`UPDATE account_access SET abilities = '["docs.add", "people.admin"]'`);
  await backfillVesselPapers(mcId, { force: true });
  expect((await bridge.vesselProfile(mcId)).particulars).toHaveProperty('mmsi');
});

test('a photo is kept once and handed over up to 15 MiB; a paper is never turned into one', async () => {
  const core = await startWithOwnKey();
  const { bridge, mcId } = core;
  const add = (path: string) => choose(core, path).vesselAddPhoto(mcId);
  // The capital extension is deliberate: it has to be accepted and handed over as image/jpeg.
  const bow = picture('Bow.JPG');
  const ref = (await add(bow))?.ref ?? '';
  await add(picture('Stern.png'));
  await add(bow);
  // Adding the bow a second time neither doubles it nor moves it ahead of the stern, which was
  // added later.
  expect((await bridge.vesselProfile(mcId)).photos.map(({ name }) => name)).toEqual(['Photo · Stern', 'Photo · Bow']);
  expect(await bridge.vesselPhoto(mcId, ref)).toEqual({ mime: 'image/jpeg', base64: readFileSync(bow, 'base64') });
  // Truncating to a greater length makes a file longer, so the kept bow photo becomes 15,728,641
  // bytes, one more than 15 MiB. The photo is still listed, but its content is no longer handed
  // over.
  truncateSync(listCompanyDocuments(mcId)[1]?.filePath ?? '', 15 * 1024 * 1024 + 1);
  expect(await bridge.vesselPhoto(mcId, ref)).toBeNull();

  await expect(add(picture('Bow.tiff'))).rejects.toThrow('A photo is a JPEG, PNG, WebP or HEIC image.');
  // No path is queued for this call, so nothing is chosen, and the answer is null, not an error.
  expect(await bridge.vesselAddPhoto(mcId)).toBeNull();
  // The name ends in .jpg, so the extension would let it pass as a photo. It is refused because
  // the same file is already kept as a paper, and it must remain one.
  const scan = await paperFile(radioPaper('aurelia'), 'Scan.jpg');
  await choose(core, scan).vesselAddPaper(mcId);
  await expect(add(scan)).rejects.toThrow('already kept');
  expect((await bridge.vesselProfile(mcId)).papers).toMatchObject([{ docType: 'vessel_radio' }]);
});

test('an iPhone’s photo of her is handed over as a JPEG, which a page can draw', async () => {
  const core = await startWithOwnKey();
  const path = picture('IMG_0012.HEIC');
  // This overwrites the placeholder content, because the conversion needs a real HEIC image.
  writeFileSync(path, HEIC_PHOTO);
  const photo = await choose(core, path).vesselAddPhoto(core.mcId);
  // A JPEG written in base64 begins with these characters, so the pattern checks the converted
  // bytes and not just the declared type.
  expect(await core.bridge.vesselPhoto(core.mcId, photo?.ref ?? '')).toEqual({
    mime: 'image/jpeg',
    base64: expect.stringMatching(/^\/9j\//),
  });
});

test('the licensed photo needs the numbers that its address names', async () => {
  await startWithOwnKey();
  expect(licensedPhotoUrl({ imo: '9987421' })).toBeNull();
  // The address is built only from this setting; the same IMO number gave null before it was made.
  setSettings({ vessel_photo_source: { enabled: true, template: 'https://photos.example/{imo}.jpg' } });
  expect(licensedPhotoUrl({ imo: '9987421' })).toBe('https://photos.example/9987421.jpg');
  // The template asks for an IMO number. An MMSI cannot fill that gap, so no address with a hole
  // in it is returned.
  expect(licensedPhotoUrl({ mmsi: '256987421' })).toBeNull();
});

test('papers in the library are read three an hour, once each, and within the month’s cap', async () => {
  const { bridge, mcId, clock, sandbox } = await startWithOwnKey();
  // The differing document numbers make four distinct papers, so none is passed over as a copy of
  // another.
  const radios = range(4).map((index) => radioPaper('aurelia', { documentNumber: `R${index}` }));
  for (const paper of [incorporationPaper('aurelia'), ...radios]) {
    const file_path = await paperFile(paper);
    insertDocument({ managed_client_id: mcId, file_path, file_name: paper.title, document_type: 'other' });
  }
  // Opening the profile starts the reading in the background, so the calls can be counted only
  // once that work is idle.
  const callsAfterOpening = async () => {
    await bridge.vesselProfile(mcId);
    await backgroundIdle();
    return sandbox.model.calls.length;
  };
  // Five papers wait. The first opening reads three, and the second, within the same hour, reads
  // none.
  expect([await callsAfterOpening(), await callsAfterOpening()]).toEqual([3, 3]);
  expect((await bridge.vesselProfile(mcId)).particulars).toMatchObject({ mmsi: '256987421' });

  await clock.jump(HOUR_MS);
  // Five readings cost 0.15 in the end, or 0.03 each. Three have used 0.09 and the two left need
  // 0.06, so a cap of 0.14 holds both back, while 0.15 just lets them through.
  setSettings({ reader_monthly_cap_usd: 0.14 });
  expect(await callsAfterOpening()).toBe(3);
  setSettings({ reader_monthly_cap_usd: 0.15 });
  sandbox.setOffline(true);
  // A pass without a connection reads nothing and must not use up a paper's one reading: both
  // papers are read as soon as the connection returns.
  expect(await clock.run(backfillVesselPapers(mcId, { force: true }))).toMatchObject({ read: 0 });
  sandbox.setOffline(false);
  expect(await backfillVesselPapers(mcId, { force: true })).toMatchObject({ read: 2 });
  expect(monthSpendUsd()).toBeCloseTo(0.15);
  setSettings({ reader_monthly_cap_usd: 0 });
  // With a cap of 0 even a forced pass neither reads nor reapplies anything.
  expect(await backfillVesselPapers(mcId, { force: true })).toEqual({ reapplied: 0, read: 0 });
  // Five documents went in and four are listed as her papers, each marked as coming from the
  // library.
  expect(listCompanyDocuments(mcId).map(({ source }) => source)).toEqual(Array(4).fill('library'));
});
