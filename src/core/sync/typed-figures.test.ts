/** Two people, or a person and the reader, say what one document says before hearing of each other. */
import { appendFileSync, readFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import { TYPED_VERSION } from '#core/ai/reading/version';
import { docSubject } from '#core/ai/results/jobs';
import { sha256Hex } from '#core/base/hash';
import { documentRow } from '#core/documents/rows';
import { aiReadObject } from '#core/sharing/outbox/hooks';
import { range } from '#shared/collections';
import { DAY_MS, SECOND_MS } from '#shared/days';
import { compareText } from '#shared/text';
import { startDevice } from '#testing/device';
import { sampleFile } from '#testing/fixtures/sample-files';
import { signIn, startSignedIn } from '#testing/sign-in';
import { AURELIA } from '#testing/sync-log';

/**
 * The figures that both devices agree on at the start. Tests state their corrections as
 * differences from these.
 */
const FIGURES = {
  vendor: 'Port Vauban',
  invoiceNumber: 'PV-12',
  issueDate: '2026-05-04',
  total: 120,
  currency: 'EUR',
  vatAmount: 20,
};

/**
 * A adds the bill, files it in Records and types the full figures, with a share after each stage.
 * When this returns, both devices hold one document with the same typed figures, so later
 * differences come from the test itself.
 */
async function startPair() {
  const core = await startSignedIn({ companies: ['aurelia'], as: 'operator' });
  const device = await startDevice(core);
  const macs = { A: core, B: { ...device, ...(await signIn(device, core.sandbox, 'manager')) } };
  type Name = keyof typeof macs;
  // One pass for each name, in the order given, and a name may come more than once. The first name
  // decides whose correction reaches the log first.
  async function share(...order: Name[]): Promise<void> {
    for (const name of order) await core.clock.run(macs[name].bridge.syncLogNow(null));
  }
  async function figuresOn(name: Name) {
    const { bridge, mcId } = macs[name];
    const [document] = await bridge.invoiceList(mcId);
    const { id = 0, invoiceNumber, total } = document ?? {};
    return { id, invoiceNumber, total };
  }
  // Sends the full set of figures, not just the changes. A figure left out of the changes goes
  // back to its starting value, so a second correction on the same device has to repeat the first.
  // It also means that B restates a total of 120 when it corrects the number, and this must not
  // count as B's opinion on the total.
  async function type(name: Name, changes: Partial<typeof FIGURES>): Promise<void> {
    const { id } = await figuresOn(name);
    await core.clock.run(macs[name].bridge.invoiceSetFigures(id, { ...FIGURES, ...changes }));
  }
  const lostOn = async (name: Name) => (await macs[name].bridge.syncLogStatus()).lostEntries;
  const { added } = await core.clock.run(core.bridge.billAddFiles(core.mcId, [await sampleFile()]));
  await core.clock.run(core.bridge.billToRecords(core.mcId, added[0]?.bill ?? ''));
  await share('A', 'B');
  await type('A', {});
  await share('A', 'B');
  return { core, macs, share, figuresOn, type, lostOn };
}

test.each([0, 4])('corrections of different figures both stand, also after %i days offline', async (days) => {
  const { core, share, figuresOn, type, lostOn } = await startPair();
  await core.clock.jump(days * DAY_MS);
  await type('A', { total: 125 });
  await type('A', { total: 130 });
  await type('B', { invoiceNumber: 'PV-13' });
  // B's number reaches the log first, A hears of it and sends its total, and the later passes let
  // both settle. Neither correction touches the other's figure, so nobody is told of a loss.
  await share('B', 'A', 'B', 'A');
  const both = { invoiceNumber: 'PV-13', total: 130 };
  expect([await figuresOn('A'), await figuresOn('B')]).toMatchObject([both, both]);
  expect([await lostOn('A'), await lostOn('B')]).toEqual([[], []]);
});

test('of what two people corrected several times, nothing is undone that only one of them changed', async () => {
  const { share, figuresOn, type, lostOn } = await startPair();
  await type('A', { total: 130 });
  // The total is repeated because leaving it out would set it back to 120.
  await type('A', { total: 130, invoiceNumber: 'PV-14' });
  for (const invoiceNumber of ['PV-11', 'PV-10', 'PV-13']) await type('B', { invoiceNumber });
  await share('B', 'A', 'B', 'A', 'B', 'A');
  const both = { invoiceNumber: 'PV-13', total: 130 };
  expect([await figuresOn('A'), await figuresOn('B')]).toMatchObject([both, both]);
  // B's number was first in the log, so A lost PV-14. The total must not be listed, as B never
  // changed it.
  expect(await lostOn('A')).toMatchObject([{ fields: [{ path: ['invoiceNumber'], yours: 'PV-14' }] }]);
});

test('of two corrections of one figure the first to arrive stands, and the other person can send theirs again', async () => {
  const { macs, share, figuresOn, type, lostOn } = await startPair();
  await type('A', { total: 130 });
  await type('B', { total: 140 });
  // B syncs first, so 140 is in the log when A's 130 comes, and A is the one who is told.
  await share('B', 'A', 'B');
  expect([await figuresOn('A'), await figuresOn('B')]).toMatchObject([{ total: 140 }, { total: 140 }]);
  const [lost] = await lostOn('A');
  expect(lost).toMatchObject({ name: 'Port Vauban', fields: [{ path: ['total'], yours: 130, stands: 140 }] });
  await macs.A.bridge.syncLostAgain(lost?.id ?? 0);
  await share('A', 'B');
  expect([await figuresOn('A'), await figuresOn('B')]).toMatchObject([{ total: 130 }, { total: 130 }]);
  // B is not told of a loss although its 140 is gone. A's second 130 was sent in knowledge of the
  // 140, so the two no longer cross.
  expect([await lostOn('A'), await lostOn('B')]).toEqual([[], []]);
});

test('what a person types stands over what the reader found meanwhile elsewhere', async () => {
  const { core, share, figuresOn, type } = await startPair();
  const row = documentRow((await figuresOn('A')).id);
  const subject = docSubject(row?.content_sha256 ?? row?.file_hash ?? '');
  // Counted before the new entry is written, so that the entry gets a number above the readings
  // already there: with one in the log, it becomes 2. The same number must go into both the state
  // and the object's name.
  const gen = core.sandbox.network.log.entries(AURELIA).filter(({ type }) => type === 'ai.read').length;
  const out = { vendor: { name: 'Vauban' }, total: 99, currency: 'EUR' };
  const state = { v: 1, task: 'read.doc', subject, gen: gen + 1, tv: 'tolvik-reader/2', state: 'ok', out };
  core.sandbox.network.log.write(AURELIA, {
    type: 'ai.read',
    object: aiReadObject(AURELIA, 'read.doc', subject, gen + 1),
    state,
  });
  // A types without having heard of the reading that is already in the log, which says 99.
  await type('A', { total: 130 });
  await share('A', 'A', 'B');
  expect([await figuresOn('A'), await figuresOn('B')]).toMatchObject([{ total: 130 }, { total: 130 }]);
  // The total alone would not tell where the rest of the row comes from. The version shows that
  // the typed figures, not the reader's, are what the row holds.
  expect(documentRow((await figuresOn('A')).id)?.reader_version).toBe(TYPED_VERSION);
});

test('what a person types stands over all that a reader finds elsewhere before it is heard of there', async () => {
  const { core, share, figuresOn, type } = await startPair();
  await type('B', { total: 130 });
  const { id } = await figuresOn('A');
  // Two due dates make two different readings, both made on A after B typed its total and before A
  // has heard of it.
  for (const dueDate of ['2026-06-04', '2026-06-05']) {
    core.sandbox.model.script('reader', ({ files }) => ({ ...files[0]?.reading, dueDate }));
    expect(await core.clock.run(core.bridge.aiForce({ task: 'read.doc', invoiceId: id }))).toEqual({ ok: true });
  }
  await share('B', 'A', 'B');
  expect([await figuresOn('A'), await figuresOn('B')]).toMatchObject([{ total: 130 }, { total: 130 }]);
});

test('of two sums typed for an invoice the first to arrive stands, also where one of the two knew another paper of it', async () => {
  const { core, macs, share, lostOn } = await startPair();
  const { clock } = core;
  const scans = await Promise.all(range(2).map(() => sampleFile({ number: 'PV-20' })));
  // The two files are made with the same options, and the added line gives them different bytes
  // and so different hashes. It has to come before the hashes are taken below.
  for (const [index, path] of scans.entries()) appendFileSync(path, `\n%scan ${index}`);
  const shaOf = (path: string) => sha256Hex(readFileSync(path));
  // Sorted by hash, so that it is settled which paper is which however the files turn out. A gets
  // the one with the higher hash, B later gets the one with the lower.
  const [kept = '', folded = ''] = scans.sort((one, other) => compareText(shaOf(one), shaOf(other)));
  // Leaves out the document that the setup made, which has another number. The result also shows
  // how many entries the invoice has on this device.
  const invoicesOn = async (name: keyof typeof macs) => {
    const listed = await macs[name].bridge.invoiceList(macs[name].mcId);
    return listed.flatMap(({ id, invoiceNumber, total }) => (invoiceNumber === 'PV-20' ? [{ id, total }] : []));
  };
  const typeSum = async (name: keyof typeof macs, total: number) => {
    const [invoice] = await invoicesOn(name);
    const figures = { ...FIGURES, invoiceNumber: 'PV-20', total };
    await clock.run(macs[name].bridge.invoiceSetFigures(invoice?.id ?? 0, figures));
  };
  await clock.run(macs.A.bridge.invoiceParse(macs.A.mcId, folded));
  await share('A', 'B');
  // There is no share after this, so B knows both papers when the sums are typed and A knows one.
  await clock.run(macs.B.bridge.invoiceParse(macs.B.mcId, kept));
  await clock.advance(10 * SECOND_MS);
  await typeSum('A', 130);
  await typeSum('B', 140);
  await share('A', 'B', 'A', 'B');
  await clock.advance(10 * SECOND_MS);
  await share('A', 'B');
  // One entry on each device means that the two papers have become one invoice. A synced first, so
  // its 130 stands and B is told about its 140.
  expect([await invoicesOn('A'), await invoicesOn('B')]).toMatchObject([[{ total: 130 }], [{ total: 130 }]]);
  expect(await lostOn('B')).toMatchObject([{ fields: [{ path: ['total'], yours: 140, stands: 130 }] }]);
});
