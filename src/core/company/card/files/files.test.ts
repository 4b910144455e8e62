/*
 * Runs the card's document and logo commands through the bridge of a signed-in core, against a
 * sandbox server whose side of the card can be read and changed directly. Each test starts afresh
 * from startAtBoreas, acts as the person would, and compares the words and view that come back
 * with what the server then holds. Failures are queued with failNext or setOffline before the
 * command that should meet them. Later uploads are made by calling syncCardDocuments directly, so
 * a test decides when a pass happens.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { backgroundIdle } from '#core/base/background';
import { seedCompanyCards } from '#sandbox/demo/company-cards';
import { DEMO_COMPANIES } from '#sandbox/demo/people';
import { incorporationPaper } from '#sandbox/model/samples/papers';
import { addDocument } from '#sandbox/network/company-card/routes';
import { addDays, localDay, MINUTE_MS, SECOND_MS } from '#shared/days';
import { paperFile } from '#testing/fixtures/sample-files';
import { startSignedIn } from '#testing/sign-in';
import { syncCardDocuments } from './uploads';

const { uid } = DEMO_COMPANIES.boreas;
/**
 * These are the eight bytes that fileKind takes for a PNG. Nothing follows them, which is enough
 * because only the first bytes are checked.
 */
const PNG_HEAD = Buffer.from('89504e470d0a1a0a', 'hex');

/**
 * The refresh comes before the tests act because removals and sync passes need a confirmed card:
 * without one, syncCardDocuments answers 0. The returned served is the server's own card, not the
 * core's copy of it.
 */
async function startAtBoreas() {
  const core = await startSignedIn({ prepare: seedCompanyCards });
  const id = core.mcIdOf('boreas');
  await core.bridge.companyCardRefresh(id);
  function file(name: string, content: Buffer | string): string {
    writeFileSync(join(core.userData, name), content);
    return join(core.userData, name);
  }
  return { ...core, id, file, served: core.sandbox.network.cards.of(uid) };
}

test('a certificate goes on the card once, fills its gaps, and leaves with its copy', async () => {
  const { bridge, clock, id, served } = await startAtBoreas();
  const filePath = await paperFile(incorporationPaper('boreas'));
  const added = await clock.run(bridge.companyCardDocAdd(id, { filePath }));
  expect(added?.words).toBe('Added to the company card.');
  expect(added?.view.card.documents).toMatchObject([{ doc_type: 'incorporation', source: 'upload' }]);
  // The add only starts the gap fill and does not wait for it, so the clock moves on and the
  // background work ends before the server's fields are read.
  await clock.advance(2 * SECOND_MS);
  await backgroundIdle();
  expect(served.fields).toMatchObject({ 'identity.registration_number': 'C 96308' });
  // The same bytes again make the server answer that nothing was created.
  const again = await clock.run(bridge.companyCardDocAdd(id, { filePath }));
  expect(again?.words).toBe('This file is already on the company card.');

  const removed = await bridge.companyCardDocRemove(id, served.lists.documents[0]?.ref ?? '');
  // The empty list also shows that the local copy went, since a paper kept only here would be
  // listed as a local one.
  expect([removed.words, removed.view.card.documents]).toEqual(['Removed from the company card.', []]);
});

test('the day on which a paper ends is told as it was typed on the card, also of papers that others put there', async () => {
  const { bridge, clock, sandbox, id } = await startAtBoreas();
  const filePath = await paperFile(incorporationPaper('boreas'));
  const added = await clock.run(bridge.companyCardDocAdd(id, { filePath }));
  const soon = addDays(localDay(), 20);
  const ref = added?.view.card.documents?.[0]?.ref ?? '';
  await bridge.companyCardEdit(id, [{ kind: 'item', list: 'documents', ref, fields: { expiry_date: soon } }]);
  // This paper is put on the server's card directly, so this Mac has no copy and its end date can
  // come only from the card.
  sandbox.network.cards.change(uid, (card) => {
    addDocument(card, Buffer.from('%PDF'), { name: 'Hull insurance', expiry_date: soon });
  });
  await clock.run(bridge.companyCardRefresh(id));

  // The same two papers must turn up in the role's home facts, the dashboard and the company
  // profile, in this order.
  const names = ['Certificate of Incorporation', 'Hull insurance'];
  const { companies } = await bridge.roleHomeFacts('today', { mcIds: [id] });
  expect(companies[0]?.renewals).toEqual(names.map((name) => ({ name, expiresOn: soon })));
  const { coming, expiring } = await bridge.dashboardSummary(id);
  expect([coming.map(({ label }) => label), expiring.map(({ name }) => name)]).toEqual([names, names]);
  const { documents } = await bridge.companyProfileGet(id);
  expect(documents.map(({ expiryDate }) => expiryDate)).toEqual([soon, soon]);
});

test('a paper that could not be sent stays here and follows later', async () => {
  const { bridge, clock, sandbox, id, served } = await startAtBoreas();
  // One upload fails with a 502, which is classed as worth a retry, so the paper remains here as a
  // local item.
  sandbox.failNext(`POST /quendrill/${uid}/company-card/documents`, { status: 502 });
  const added = await clock.run(
    bridge.companyCardDocAdd(id, { filePath: await paperFile(incorporationPaper('boreas')) }),
  );
  expect(added).toMatchObject({
    words: expect.stringMatching(/^Kept on this Mac/),
    view: { card: { documents: [{ local: true }] } },
  });
  // The entries are evaluated in order: the first pass sends the paper, the second finds its hash
  // on the card and sends none, and the length is read after both.
  expect([await syncCardDocuments(id), await syncCardDocuments(id), served.lists.documents.length]).toEqual([1, 0, 1]);
  expect(served.lists.documents[0]?.filename).toMatch(/^Certificate/);
});

test('whoever adds a paper that could not be read is told so, since nothing will remind them of its end', async () => {
  const { bridge, clock, sandbox, id } = await startAtBoreas();
  // This fails the reading of the paper, not its upload. The pattern below ends in a word
  // character, so a reason has to follow the colon.
  sandbox.failNext('POST /v1/messages', { status: 400, times: 5 });
  const added = await clock.run(
    bridge.companyCardDocAdd(id, { filePath: await paperFile(incorporationPaper('boreas')) }),
  );
  expect(added?.words).toMatch(/^Added to the company card\. It could not be read: \w/);
});

test('a paper that went to the card before it could be read is told of once it has been read', async () => {
  const { bridge, clock, sandbox, id } = await startAtBoreas();
  const expiryDate = addDays(localDay(), 20);
  const filePath = await paperFile({ ...incorporationPaper('boreas'), expiryDate });
  // While offline the paper can be neither read nor sent, yet the add still keeps it.
  sandbox.setOffline(true);
  await clock.run(bridge.companyCardDocAdd(id, { filePath }));
  sandbox.setOffline(false);
  await clock.advance(MINUTE_MS);
  await clock.run(syncCardDocuments(id));
  const again = await clock.run(bridge.companyCardDocAdd(id, { filePath }));
  expect(again?.words).toBe('This file is already on the company card.');
  // The array must match in length as well, so this also checks that adding the file twice left
  // one document, now with its end date.
  expect((await bridge.companyProfileGet(id)).documents).toMatchObject([{ expiryDate }]);
});

test('a paper that a colleague took off the card is not put back from here, until somebody adds it again', async () => {
  const { bridge, clock, sandbox, id, served } = await startAtBoreas();
  const filePath = await paperFile(incorporationPaper('boreas'));
  await clock.run(bridge.companyCardDocAdd(id, { filePath }));
  // Emptying the list on the server stands for the colleague's removal; this core learns of it at
  // the refresh.
  sandbox.network.cards.change(uid, (card) => card.lists.documents.splice(0));
  await clock.run(bridge.companyCardRefresh(id));
  expect([await syncCardDocuments(id), served.lists.documents]).toEqual([0, []]);

  // The upload within the add is made to fail, so the 1 below can come only from the later pass,
  // which shows that the paper may be sent again.
  sandbox.failNext(`POST /quendrill/${uid}/company-card/documents`, { status: 502 });
  await clock.run(bridge.companyCardDocAdd(id, { filePath }));
  expect(await syncCardDocuments(id)).toBe(1);
});

test('a file is opened as what its bytes are, whatever it is called', async () => {
  const { bridge, clock, sandbox, host, id, file } = await startAtBoreas();
  sandbox.network.cards.change(uid, (card) => {
    // Both the name and the content after the first bytes suggest a script, but the bytes begin as
    // a PDF, and that decides the extension.
    addDocument(card, Buffer.from('%PDF\nrm -rf ~'), { name: 'Theirs', filename: '../Šibenik.command' });
    card.lists.documents.push({ ref: 'link', name: 'Link', external_url: 'http://plain.example' });
  });
  await bridge.companyCardRefresh(id);
  await clock.run(bridge.companyCardDocAdd(id, { filePath: file('Άδεια.command', '%PDF\nls') }));
  const refs = (await bridge.companyCardGet(id)).card.documents?.map(({ ref }) => ref) ?? [];
  const answers = [];
  for (const ref of refs) answers.push(await bridge.companyCardDocOpen(id, ref));
  // In the order of the card: the colleague's file opens, the plain http address is refused, and
  // the paper added here opens.
  expect(answers).toEqual([{ ok: true }, { ok: false, error: 'The file could not be opened.' }, { ok: true }]);
  // The twelve characters are the start of the content's hash. The .command ending stays in the
  // name but is followed by .pdf, which is what the system goes by.
  expect(host.shown.paths.map(({ path }) => path)).toEqual([
    expect.stringMatching(/company\/\w{12}-_Šibenik.command.pdf$/),
    expect.stringMatching(/-Άδεια.command.pdf$/),
  ]);
});

test('files of the wrong size or kind are refused before any request; a logo is set and removed', async () => {
  const { bridge, host, sandbox, id, file, served } = await startAtBoreas();
  // Buffer.concat fills up to the given length with zeros, so 16 gives a file of 16,777,216 bytes
  // that still begins as a PDF. Its kind is right and only its size can be refused.
  const large = (head: Buffer, mebibytes: number) => Buffer.concat([head], mebibytes * 1024 * 1024);
  const add = (filePath: string) => bridge.companyCardDocAdd(id, { filePath });
  function chooseLogo(path: string) {
    // The path is queued as the answer to the file dialog that companyCardLogo opens.
    host.answers.openFiles.push([path]);
    return bridge.companyCardLogo(id);
  }
  await expect(add(file('big.pdf', large(Buffer.from('%PDF'), 16)))).rejects.toThrow('The file is over 15 MB');
  await expect(add(file('photo.pdf', 'GIF89a'))).rejects.toThrow('Only PDF, JPEG or PNG files');
  await expect(chooseLogo(file('big.png', large(PNG_HEAD, 3)))).rejects.toThrow('The logo is over 2 MB');
  await expect(chooseLogo(file('logo.gif', 'GIF89a'))).rejects.toThrow('A logo is a PNG or JPEG picture.');
  // Checked before the valid logo is sent, since that one does make a request.
  expect(sandbox.requests(/POST .*company-card/)).toEqual([]);

  expect((await chooseLogo(file('logo.png', PNG_HEAD)))?.words).toBe('Logo saved.');
  await backgroundIdle();
  expect((await bridge.companyCardGet(id)).logo).toBe(`data:image/png;base64,${PNG_HEAD.toString('base64')}`);
  expect([(await bridge.companyCardLogo(id, { remove: true }))?.view.logo, served.logo]).toEqual([null, null]);
});
