/*
 * Runs two signed-in devices of one company against a single sandbox and checks that what is done
 * on one arrives on the other through the shared log. A test changes something through a bridge,
 * passes it on with explicit sync calls, then reads the result on the other device or on both. The
 * order of those calls decides whose entry reaches the log first, and several tests depend on it.
 * Background work moves with the first device's clock, so a test runs or advances it before asking
 * for the result.
 */
import { expect, test } from 'vitest';
import type { Bridge } from '#bridge/page-bridge';
import { tick as readDueDocuments } from '#core/ai-jobs/background-reader';
import { documentRow } from '#core/documents/rows';
import { range } from '#shared/collections';
import { SECOND_MS } from '#shared/days';
import { startDevice } from '#testing/device';
import { connectBank } from '#testing/fixtures/bank';
import { portalRows } from '#testing/fixtures/portal';
import { sampleFile } from '#testing/fixtures/sample-files';
import { signIn, startSignedIn } from '#testing/sign-in';
import { AURELIA } from '#testing/sync-log';
import { installBankHooks } from './bank-entries';
import { push } from './push';

/**
 * Both devices sign in against the same sandbox, so they share one log. The second gets its mcId
 * from its own sign-in, and that id goes with its bridge, not with the first one's.
 */
async function startPair() {
  const core = await startSignedIn({ companies: ['aurelia'], as: 'operator' });
  const device = await startDevice(core);
  const { mcId } = await signIn(device, core.sandbox, 'manager');
  const other = { ...device, mcId };
  // The sender syncs before the receiver, otherwise the receiver would ask before the entry is in
  // the log. A change that is refused or left pending fails here, not in some later comparison.
  async function share(from: { bridge: Bridge }, to: { bridge: Bridge }): Promise<void> {
    for (const { bridge } of [from, to])
      expect(await bridge.syncLogNow(null)).toMatchObject({ pending: 0, refused: 0 });
  }
  return { core, other, share };
}

/**
 * Accounts and cards are sorted because their order does not matter here. Transactions are not, so
 * two ledgers are equal only if their transactions also come in the same order.
 */
async function ledgerOf({ bridge, mcId }: { bridge: Bridge; mcId: number }) {
  const { transfers } = await bridge.bankStoredTransactions(mcId, {});
  return {
    transactions: transfers.map(({ id, date, amount, category }) => ({ id, date, amount, category })),
    accounts: (await bridge.bankStoredAccounts(mcId)).map(({ number, amount }) => [number, amount]).sort(),
    cards: (await bridge.bankStoredCards(mcId)).map(({ shortNumber }) => shortNumber).sort(),
  };
}

test('the lease holder’s bank reaches a colleague, and the colleague’s category comes back', async () => {
  const { core, other, share } = await startPair();
  installBankHooks();
  await connectBank(core, { rows: portalRows(5) });
  await share(core, other);
  const ledger = await ledgerOf(other);
  expect(ledger).toEqual(await ledgerOf(core));
  // Two empty ledgers would be equal too, so the counts show that something really arrived.
  expect(ledger.transactions).toHaveLength(5);
  expect(Math.min(ledger.accounts.length, ledger.cards.length)).toBeGreaterThan(0);

  await core.clock.advance(10 * SECOND_MS);
  const statuses = await core.bridge.complianceSummaries(core.mcId);
  expect(Object.keys(statuses)).toHaveLength(5);
  await expect.poll(() => other.bridge.complianceSummaries(other.mcId)).toEqual(statuses);

  // The ledgers agreed in order as well, so the first transaction here is also the first on the
  // other device, and the check below can go by position.
  await other.bridge.bankSetCategory(other.mcId, ledger.transactions[0]?.id ?? '', 'Insurance');
  await share(other, core);
  expect((await ledgerOf(core)).transactions[0]?.category).toBe('Insurance');
});

test('a note written on one device shows once on the other, which sends nothing back', async () => {
  const { core, other, share } = await startPair();
  await core.bridge.notesAdd(core.mcId, 't-1', 'Ask the yard for the invoice');
  await share(core, other);
  // Having heard of the note, the other device gets a further pass in which it could send it back.
  // That makes the count of one entry below mean something.
  await share(other, core);
  expect(await other.bridge.notesList(other.mcId, 't-1')).toMatchObject([{ body: 'Ask the yard for the invoice' }]);
  expect(core.sandbox.network.log.entries(AURELIA).filter(({ type }) => type === 'rec.note')).toHaveLength(1);
});

// With the reading first, the status goes from missing straight to complete once the link is made.
// With the link first, it stops at unverified until the document is read. A check that finds a
// serious discrepancy then takes it from complete back to unverified.
test.each(['before', 'after'])(
  'a bill’s invoice is judged on a colleague’s device by its reading, come %s its link, and by its check',
  async (order) => {
    const { core, other, share } = await startPair();
    const { bridge, clock, mcId } = core;
    installBankHooks();
    await connectBank(core, { rows: portalRows(1) });
    const transferId = String((await ledgerOf(core)).transactions[0]?.id);
    const { added } = await clock.run(bridge.billAddFiles(mcId, [await sampleFile({ total: 100 })]));
    const { invoiceId } = await clock.run(bridge.billToRecords(mcId, added[0]?.bill ?? ''));
    async function statusOnOther(): Promise<string> {
      await share(core, other);
      await clock.advance(10 * SECOND_MS);
      return (await other.bridge.complianceGet(other.mcId, transferId)).status;
    }

    if (order === 'before') await clock.run(readDueDocuments());
    expect(await statusOnOther()).toBe('missing');
    await bridge.docLinksCreate(invoiceId ?? 0, transferId);
    if (order === 'after') {
      expect(await statusOnOther()).toBe('unverified');
      await clock.run(readDueDocuments());
    }
    // Counted just before the share that completes the bill, so a rise shows that the other device
    // announced the change and did not merely answer correctly when asked.
    const repaints = other.events('complianceChanged').length;
    expect(await statusOnOther()).toBe('complete');
    expect(other.events('complianceChanged').length).toBeGreaterThan(repaints);

    const subject = `doc:${documentRow(invoiceId ?? 0)?.file_hash}`;
    const state = {
      task: 'check.doc',
      subject,
      gen: 1,
      out: { discrepancies: [{ field: 'total', severity: 'high' }] },
    };
    core.sandbox.network.log.write(AURELIA, { type: 'ai.read', object: `qz:evt:${'c'.repeat(64)}`, state });
    expect(await statusOnOther()).toBe('unverified');
  },
);

// The bill is for 250 and 15 000 minor units, or 150, stay open, so the one bank payment has taken
// 100 off. The link goes to the document that was parsed first, so the rest is right only if the
// bill is tied to that document.
test('what has paid a bill’s invoice in part is taken off the bill everywhere, also if Records had its file before', async () => {
  const { core, other, share } = await startPair();
  const { bridge, clock, mcId } = core;
  installBankHooks();
  await connectBank(core, { rows: portalRows(1) });
  const file = await sampleFile({ total: 250 });
  const { id } = await clock.run(bridge.invoiceParse(mcId, file));
  await clock.run(bridge.billAddFiles(mcId, [file]));
  await bridge.docLinksCreate(id, String((await ledgerOf(core)).transactions[0]?.id));
  await share(core, other);
  for (const side of [core, other])
    expect(await clock.run(side.bridge.toPayView(side.mcId))).toMatchObject({ open: [{ restMinor: 15_000 }] });
});

// The pro forma is for 100, the invoice for 120. The invoice is parsed but not added as a bill, so
// the one open entry is the pro forma's, and its rest must stay 0 after its payment has gone to
// the invoice.
test('a pro forma stays paid everywhere once its invoice has taken over its payment', async () => {
  const { core, other, share } = await startPair();
  const { bridge, clock, mcId } = core;
  installBankHooks();
  await connectBank(core, { rows: portalRows(1) });
  const payment = String((await ledgerOf(core)).transactions[0]?.id);
  const { added } = await clock.run(bridge.billAddFiles(mcId, [await sampleFile({ type: 'proforma', total: 100 })]));
  const { invoiceId: proforma } = await clock.run(bridge.billToRecords(mcId, added[0]?.bill ?? ''));
  const { id: invoice } = await clock.run(bridge.invoiceParse(mcId, await sampleFile({ number: 'KM-7', total: 120 })));
  await bridge.docLinksCreate(proforma ?? 0, payment, { role: 'proforma' });
  await share(core, other);
  // The other device hears of the pro forma first.
  await bridge.docLinksSupersede(proforma ?? 0, invoice);
  await bridge.docLinksCreate(invoice, payment, { force: true });
  await share(core, other);
  for (const side of [core, other])
    expect(await clock.run(side.bridge.toPayView(side.mcId, true))).toMatchObject({ open: [{ restMinor: 0 }] });
});

test('a link that is removed goes everywhere and stays away, whatever else is linked meanwhile', async () => {
  const { core, other, share } = await startPair();
  const { clock, mcId } = core;
  const { added } = await clock.run(core.bridge.billAddFiles(mcId, [await sampleFile({ total: 100 })]));
  await clock.run(core.bridge.billToRecords(mcId, added[0]?.bill ?? ''));
  await share(core, other);

  type Side = { bridge: Bridge; mcId: number };
  // Looked up on the side that asks, since a document's id need not be the same on both devices.
  // The test makes one document, so the first is the right one.
  const documentOf = async (side: Side) => (await side.bridge.invoiceList(side.mcId))[0]?.id ?? 0;
  // Asks for t-1 to t-11 and joins the answers in that order, which the expected lists follow. A
  // step with a higher number needs a longer range, or its link would go unseen.
  async function linksOf({ bridge, mcId }: Side) {
    const payments = range(11).map((index) => `t-${index + 1}`);
    return (await Promise.all(payments.map((id) => bridge.docLinksForTransfer(mcId, id)))).flat();
  }
  const link = async (side: Side, id: string) => side.bridge.docLinksCreate(await documentOf(side), id);
  const unlink = async (side: Side, id: string) =>
    side.bridge.docLinksRemove((await linksOf(side)).find(({ transferId }) => transferId === id)?.id ?? 0);
  // The first side sends, the second hears and sends its own, and the last pass brings that back
  // to the first. Swapping the arguments swaps whose change enters the log first.
  async function expectEverywhere(first: Side, second: Side, expected: string[]): Promise<void> {
    for (const { bridge } of [first, second, second, first]) await bridge.syncLogNow(null);
    for (const side of [first, second])
      expect((await linksOf(side)).map(({ transferId }) => transferId)).toEqual(expected);
  }

  for (const id of ['t-1', 't-2', 't-3']) await link(core, id);
  await expectEverywhere(core, other, ['t-1', 't-2', 't-3']);
  await unlink(other, 't-1');
  await expectEverywhere(other, core, ['t-2', 't-3']);
  // No sync comes between these two steps, so the other side links t-4 while it still holds t-2.
  // That must not bring t-2 back.
  await unlink(core, 't-2');
  await link(other, 't-4');
  await expectEverywhere(core, other, ['t-3', 't-4']);
  // The same crossing with the other side syncing first, so t-5 is linked in the log before the
  // removal of t-3 gets there.
  await unlink(core, 't-3');
  await link(other, 't-5');
  await expectEverywhere(other, core, ['t-4', 't-5']);

  // What a pass guesses gives way to a person who has not heard of it, whichever of the two is told first.
  const guess = async (side: Side, id: string) =>
    side.bridge.docLinksCreate(await documentOf(side), id, { by: 'auto' });
  await guess(other, 't-6');
  await link(core, 't-7');
  await expectEverywhere(core, other, ['t-4', 't-5', 't-7']);
  // Now the guess is told first, so t-8 has to give way after it has already been sent.
  await guess(other, 't-8');
  await link(core, 't-9');
  await expectEverywhere(other, core, ['t-4', 't-5', 't-7', 't-9']);
  await link(other, 't-10');
  await other.bridge.syncLogNow(null);
  // The person's t-10 is already in the log when this guess is made, and the guess must still
  // vanish from both devices.
  await guess(core, 't-11');
  // It is sent before this Mac has heard of the person's choice.
  await push('a change');
  await expectEverywhere(core, other, ['t-4', 't-5', 't-7', 't-9', 't-10']);
});
