/*
 * Tests VAT runs from stored documents to exported files. Each test starts from a fresh charter
 * company, adds invoices as if already read, and prepares a run, which judges the documents and
 * sums them into returns, refund claims, open questions and gaps. The later tests freeze a
 * prepared run, then verify, export or edit what was kept. Some steps go through the bridge and
 * others call the functions directly, and both work on the same store. Documents changed after a
 * run was prepared show up only once it is prepared again.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { TYPED_VERSION } from '#core/ai/reading/version';
import { backgroundIdle } from '#core/base/background';
import { atOnce } from '#core/base/steps';
import { setFigures } from '#core/documents/ingest/by-hand';
import { updateDocument } from '#core/documents/rows';
import { sql } from '#core/store/db';
import { SECOND_MS } from '#shared/days';
import { addPayment } from '#testing/fixtures/documents';
import { addLocalBank, column } from '#testing/fixtures/store';
import { addReadInvoice, CHARTER_COMPANY, LAW_FIRM, LEGAL_FEES, MALTESE_CHARTER } from '#testing/fixtures/vat';
import { startCharterCompany, YEAR } from '#testing/fixtures/vat-runs';
import { freezeVatRun, verifyVatRun } from '../frozen-runs';
import { vatRunFiles } from '../frozen-runs/files';
import { glanceFilings, prepareVatRun } from '.';

let core: Awaited<ReturnType<typeof startCharterCompany>>['core'];
let mcId: number;

// Both variables are set anew here, so no test sees the documents or kept runs of another.
beforeEach(async () => {
  ({ core, mcId } = await startCharterCompany());
});

/**
 * Prepares the run again at each call, so a second call in a test takes in what was added or
 * corrected since the first.
 */
const summaryOfYear = async () => (await prepareVatRun(mcId, ...YEAR)).summary;

/**
 * Writes into the stored JSON behind the back of the freezing code. It has no WHERE and changes
 * every kept run, so a test that uses it should have frozen just one.
 */
function editStoredSummary(path: string, value: string | number): void {
  sql('UPDATE vat_runs SET summary = json_set(summary, ?, ?)').run(path, value);
}

test('a subscription from outside the EU is declared, though its supplier has no VAT number', async () => {
  const vendor = { name: 'Blue Reef Charts Inc.', countryCode: 'US' };
  addReadInvoice(mcId, { vendor, line: 'Electronic charts, software subscription', rate: 0 });
  // The invoice shows no VAT, so the company assesses it itself at the Maltese 18%: 1000 net gives
  // 180 due and the same 180 deducted. Nothing is left for review.
  expect(await summaryOfYear()).toMatchObject({
    byStatus: { review: 0 },
    returns: [
      {
        lines: [
          { code: 'OUT_RC', vat: 180 },
          { code: 'IN_SELF', vat: 180 },
        ],
      },
    ],
  });
});

test('a run holds the return, the refund claim and what is still open', async () => {
  const berth = addReadInvoice(mcId);
  addReadInvoice(mcId, LEGAL_FEES);
  const wronglyTaxed = addReadInvoice(mcId, { ...LEGAL_FEES, rate: 19 });
  const toNobody = addReadInvoice(mcId, { ...LEGAL_FEES, invoiceNumber: '2026-115', buyer: null });
  // One day before the year starts, so it must not be among the 4 documents counted below.
  addReadInvoice(mcId, { issueDate: '2025-12-31' });
  // A payment without any invoice, which has to come back as a gap with its amount.
  addPayment(mcId, 'p1', 1234.5, { date: '2026-03-01' });

  // The Croatian berth gives a refund claim of 250, which is 25% of 1000. Only the plain legal
  // fees reach the return. The one taxed at 19% and the one without a buyer wait in review, and
  // they are the "2 documents" of the first gap.
  expect(await summaryOfYear()).toMatchObject({
    documents: 4,
    returns: [
      {
        country: 'MT',
        lines: [
          { code: 'OUT_RC', net: 1000, vat: 180 },
          { code: 'IN_SELF', net: 1000, vat: 180 },
        ],
        netDue: 0,
      },
    ],
    refunds: [{ country: 'HR', vat: 250, deadline: '2027-09-30', belowMinimum: false, documents: [berth] }],
    review: [{ invoiceId: wronglyTaxed }, { invoiceId: toNobody }],
    gaps: [
      expect.stringMatching(/^2 documents need a decision/),
      expect.stringMatching(/^1 payment for supplies \(€1,234.50\) has no VAT document/),
      expect.stringMatching(/^2 EU VAT numbers of the period have not been checked/),
    ],
  });
  // Progress arrives as events beside the result, so the test polls for the last one instead of
  // reading it once.
  await expect.poll(() => core.events('vatProgress').at(-1)).toMatchObject([{ phase: 'done' }]);
  // The two days are swapped here. A period that ends before it starts is refused with the same
  // words as one that lacks a date.
  expect(await core.bridge.vatRunPrepare(mcId, YEAR[1], YEAR[0])).toEqual({
    ok: false,
    error: 'A period needs a start and an end date',
  });
});

test('the figures at a glance wait until each of the period’s documents has its answer', async () => {
  // Undefined stands for "no figures yet". That differs from a claim of 0, which would be shown as
  // a figure.
  const claimed = () => atOnce(glanceFilings(mcId, ...YEAR))?.refunds[0]?.vat;
  addReadInvoice(mcId);
  await summaryOfYear();
  expect(claimed()).toBe(250);
  addReadInvoice(mcId, { invoiceNumber: '2026-120' });
  // The earlier 250 must not be shown here: it would leave out the new invoice, which has no
  // answer until the next run is prepared.
  expect(claimed()).toBeUndefined();
  await summaryOfYear();
  expect(claimed()).toBe(500);
});

test('a run takes the documents of its own days only, and the others get their answers behind it', async () => {
  // The day before the year, its first and last day, the day after it, and no date at all. The run
  // must include both ends.
  const days = ['2025-12-31', ...YEAR, '2027-01-01', null];
  for (const issueDate of days) addReadInvoice(mcId, { ...LEGAL_FEES, issueDate });
  // Issued after the year but supplied within it, so it counts by its supply date and is the third
  // document of the run.
  addReadInvoice(mcId, { ...LEGAL_FEES, issueDate: '2027-01-05', supplyDate: '2026-12-30' });
  // Three documents of 180 each make 540 on both lines. The undated one belongs to no period and
  // is told as a gap instead.
  const expected = {
    documents: 3,
    returns: [{ lines: [{ vat: 540 }, { vat: 540 }] }],
    gaps: expect.arrayContaining([expect.stringMatching(/^1 document has no date/)]),
  };
  expect(await summaryOfYear()).toMatchObject(expected);
  // Gives the background work time to start and then to finish, so that the documents outside the
  // year are judged too.
  await core.clock.advance(3 * SECOND_MS);
  await backgroundIdle();
  // All six documents have an answer now, the undated one included.
  expect(column('SELECT count(*) FROM vat_determinations')).toEqual([6]);
  // The answers made in the background must not pull further documents into the year.
  expect(await summaryOfYear()).toMatchObject(expected);
});

test('a run says which of its returns a state doesn’t take for these days', async () => {
  // Croatia changes from quarterly to monthly returns on 1 April, while Malta stays quarterly
  // throughout.
  const registrations = [
    { country: 'HR', filing: 'quarterly', validTo: '2026-03-31' },
    { country: 'HR', filing: 'monthly', validFrom: '2026-04-01' },
    { country: 'MT', filing: 'quarterly', vatNumber: CHARTER_COMPANY.vatId },
  ] as const;
  await core.bridge.vatProfileSave(mcId, { ...MALTESE_CHARTER, registrations: [...registrations] });
  addReadInvoice(mcId);
  addReadInvoice(mcId, { issueDate: '2026-02-10' });
  addReadInvoice(mcId, { ...LEGAL_FEES, issueDate: '2026-05-20' });
  // Pairs each return's country with the filing that its state expects instead. Undefined means
  // that the period fits.
  const others = async (from: string, to: string) =>
    (await prepareVatRun(mcId, from, to)).summary.returns.map(({ country, otherFiling }) => [country, otherFiling]);
  // A single month suits Croatia by now, but Malta wants the whole quarter.
  expect(await others('2026-05-01', '2026-05-31')).toEqual([
    ['HR', undefined],
    ['MT', 'quarterly'],
  ]);
  // The same documents over the quarter turn it round: Malta fits and Croatia wants months.
  expect(await others('2026-04-01', '2026-06-30')).toEqual([
    ['HR', 'monthly'],
    ['MT', undefined],
  ]);
  // Croatia still filed by quarter in these months, so nothing is named. Malta has no return, as
  // its only document is of May.
  expect(await others('2026-01-01', '2026-03-31')).toEqual([['HR', undefined]]);
});

test('a corrected invoice still tells what it was for', async () => {
  const id = addReadInvoice(mcId);
  const corrected = { vendor: 'Marina Jadran', invoiceNumber: '2026-114', issueDate: '2026-05-12', currency: 'EUR' };
  // The corrected figures leave 100 net and 25 VAT, so the claim falls from 250 to 25. It stays a
  // claim with nothing to review, though the correction itself doesn't say what was bought.
  setFigures(id, { ...corrected, total: 125, vatAmount: 25 });
  expect(await summaryOfYear()).toMatchObject({ refunds: [{ vat: 25 }], review: [] });
});

test('import VAT that no customs office is paid has a line of its own, and a return that has it as paid is named', async () => {
  const registrations = [...(MALTESE_CHARTER.registrations ?? []), { country: 'FR' }];
  await core.bridge.vatProfileSave(mcId, { ...MALTESE_CHARTER, registrations });
  const vendor = { name: 'Douanes françaises', countryCode: 'FR' };
  // As a receipt from customs it shows 200 of import VAT already paid, so the return kept below
  // gets all of it back.
  const id = addReadInvoice(mcId, { vendor, line: 'M/Y Aurora', rate: 20, documentType: 'receipt' });
  const kept = await freezeVatRun(mcId, await prepareVatRun(mcId, '2026-04-01', '2026-06-30'), 'Ana');
  expect(kept.returns).toMatchObject([{ netDue: -200 }]);

  // Changes only what kind of paper it is. The kept run of the second quarter stays as it was,
  // with its −200.
  sql("UPDATE parsed_invoices SET document_type = 'invoice' WHERE id = ?").run(id);
  // As an invoice it shows no payment to customs. The same 200 is now both due and deducted, and
  // the return comes to 0.
  const lines = [
    { code: 'OUT_IMPORT', vat: 200 },
    { code: 'IN_SELF', vat: 200 },
  ];
  expect(await summaryOfYear()).toMatchObject({ returns: [{ country: 'FR', lines, netDue: 0 }] });
  // The document itself is of the second quarter. The third quarter's run names it because the
  // kept run has −200 for it and it now comes to 0.
  expect((await prepareVatRun(mcId, '2026-07-01', '2026-09-30')).summary.gaps).toContainEqual(
    expect.stringMatching(/^1 document has other VAT than in the kept run of an earlier period/),
  );
});

test('once a person has corrected its total, a marina’s invoice still deducts no meal', async () => {
  // The items come to 1250 net with 225 VAT, which is 1475 in all. The deposit takes off that
  // whole sum but has no VAT rate, so it must not lower the VAT.
  const lineItems = [
    { description: 'Berth', total: 1000, vatRate: 18 },
    { description: 'Dinner at the restaurant', total: 500, vatRate: 18 },
    { description: 'Discount on the berth', total: -250, vatRate: 18 },
    { description: 'Deposit paid', total: -1475 },
  ];
  const vendor = { name: 'Sliema Marina', countryCode: 'MT', vatId: 'MT15121333' };
  const id = addReadInvoice(mcId, { vendor, net: 1250, rate: 18, lineItems });
  const due = async () => (await summaryOfYear()).returns.map(({ netDue }) => netDue);
  // The dinner's 90 is not deducted: 225 less 90 leaves 135. The discount lowers the berth to 750,
  // and 18% of that is the same 135.
  expect(await due()).toEqual([-135]);
  await core.clock.jump(60 * SECOND_MS);
  const corrected = { vendor: vendor.name, invoiceNumber: '2026-114', issueDate: '2026-05-12', currency: 'EUR' };
  setFigures(id, { ...corrected, total: 1180, vatAmount: 180 });
  // The new figures no longer match the line items, so the dinner keeps its share. It was 500 of
  // 1250, or 40%, and 60% of the new 180 is 108.
  expect(await due()).toEqual([-108]);
});

test('only readings are asked to be made again, and not what a person typed, nor the crew on their phone', async () => {
  const [typed, , sent] = ['typed', 'read', 'sent'].map((invoiceNumber) => addReadInvoice(mcId, { invoiceNumber }));
  // First makes all three look like files read by an older reader. The next two updates then take
  // the typed one and the sent one out again, which leaves one to be read anew.
  sql("UPDATE parsed_invoices SET reader_version = 'older', file_path = invoice_number || '.pdf'").run();
  updateDocument(typed ?? 0, { reader_version: TYPED_VERSION });
  // This one has no reader version at all, and that must not count as an old one.
  updateDocument(sent ?? 0, { source: 'varnholt', reader_version: null, total: 20, currency: 'EUR' });
  const { gaps } = await summaryOfYear();
  expect(gaps).toContainEqual(expect.stringMatching(/^1 document of the period was read by an earlier reader/));
});

test('what a quarter has too little of can be claimed with the year', async () => {
  const claimOf = async (to: string) => (await prepareVatRun(mcId, '2026-01-01', to)).summary.refunds;
  addReadInvoice(mcId, { issueDate: '2026-02-01', net: 160 });
  // 25% of 160 is 40, too little for a quarter.
  expect(await claimOf('2026-03-31')).toMatchObject([{ vat: 40, belowMinimum: true }]);
  // It is below the 50 for a year as well, so the conditions must not hold out the year as a way
  // to claim it.
  expect(await claimOf('2026-12-31')).toMatchObject([
    { belowMinimum: true, conditions: expect.stringMatching(/Below the minimum of 50 EUR for a year’s claim\.$/) },
  ]);
  addReadInvoice(mcId, { issueDate: '2026-03-01', net: 160, invoiceNumber: '2' });
  // Two invoices make 80. That is still too little for the quarter but above the year's 50, so
  // here the conditions do point to the year.
  expect(await claimOf('2026-03-31')).toMatchObject([
    { vat: 80, belowMinimum: true, conditions: expect.stringMatching(/it can be claimed with the year\.$/) },
  ]);
  expect(await claimOf('2026-12-31')).toMatchObject([{ vat: 80, belowMinimum: false }]);
  // Of last year's invoice.
  addReadInvoice(mcId, { documentType: 'credit_note', issueDate: '2026-04-01', net: 400, invoiceNumber: '3' });
  // The credit note takes off 100, and 80 less 100 is −20. A negative sum is not a claim that is
  // too small: it corrects claims made before.
  expect(await claimOf('2026-12-31')).toMatchObject([
    { vat: -20, belowMinimum: false, conditions: expect.stringMatching(/correct the claim of their invoices/) },
  ]);
});

test('a claim holds what is due by one day, and is of one currency', async () => {
  const british = {
    vendor: { name: 'Solent Quay', countryCode: 'GB', vatId: 'GB980780684' },
    currency: 'GBP',
    rate: 20,
  };
  // The British refund year runs from July to June and its claims are due by the end of December
  // after it. An invoice of August therefore falls due a year later than one of May.
  addReadInvoice(mcId, { ...british, issueDate: '2026-08-01' });
  addReadInvoice(mcId, { ...british, issueDate: '2026-05-01' });
  // It has the same deadline as the May invoice in pounds, but its currency keeps it in a claim of
  // its own.
  addReadInvoice(mcId, { ...british, issueDate: '2026-05-02', currency: 'EUR' });
  expect((await summaryOfYear()).refunds).toMatchObject([
    { vat: 200, currency: 'GBP', deadline: '2027-12-31', belowMinimum: false },
    { vat: 200, currency: 'GBP', deadline: '2026-12-31', belowMinimum: false },
    { vat: 200, currency: 'EUR', deadline: '2026-12-31' },
  ]);
});

test('EC sales in different currencies are not added together', async () => {
  const sale = { ...LEGAL_FEES, vendor: CHARTER_COMPANY, buyer: LAW_FIRM };
  // The dollar sale lies between the two in euros, so the sums have to be kept by currency and not
  // by neighbouring documents.
  for (const currency of ['EUR', 'USD', 'EUR']) addReadInvoice(mcId, { ...sale, currency });
  const preview = await prepareVatRun(mcId, ...YEAR);
  const { ecSales, gaps } = preview.summary;
  expect(ecSales).toMatchObject([
    { currency: 'EUR', net: 2000 },
    { currency: 'USD', net: 1000 },
  ]);
  const exported = vatRunFiles((await freezeVatRun(mcId, preview, 'Ana')).runId)?.find(({ name }) =>
    name.includes('ec-sales'),
  );
  // Takes the currency at the end of each row of the exported file. Two matches in this order show
  // one row for each currency there too.
  expect(exported?.text.match(/(EUR|USD)$/gm)).toEqual(['EUR', 'USD']);
  expect(gaps).toContainEqual(expect.stringMatching(/^Documents in USD go to the MT return: convert them to EUR/));
});

test('only the run that was shown is frozen, and only once', async () => {
  const { bridge } = core;
  const refusal = { ok: false, error: 'Prepare the run again — something changed since it was shown.' };
  // The hash of the year while it was still empty. It goes stale with the next invoice.
  const shownEarlier = (await summaryOfYear()).inputsHash;
  addReadInvoice(mcId);
  // Freezing through the bridge goes by the run prepared last, so the run is shown again before
  // its hash is used.
  await bridge.vatRunPrepare(mcId, ...YEAR);
  const { inputsHash } = await summaryOfYear();

  expect(await bridge.vatRunFreeze(mcId, shownEarlier)).toEqual(refusal);
  // It may come from a colleague while the run is on screen.
  const late = addReadInvoice(mcId);
  // The hash is that of the shown run, but the late invoice has changed what the run rests on.
  expect(await bridge.vatRunFreeze(mcId, inputsHash)).toEqual(refusal);
  await bridge.invoiceDelete(late);
  await bridge.vatRunPrepare(mcId, ...YEAR);
  // With the late invoice gone and the run prepared again, the earlier hash fits once more: it
  // follows from the inputs and not from the time of preparing.
  expect(await bridge.vatRunFreeze(mcId, inputsHash)).toMatchObject({ ok: true });
  // The shown run is used up by freezing, so a second click keeps no second copy.
  expect(await bridge.vatRunFreeze(mcId, inputsHash)).toEqual(refusal);
  expect(await bridge.vatRuns(mcId)).toMatchObject([
    { inputsHash, runId: expect.stringMatching(/^VR-20270110-[0-9A-F]{8}$/) },
  ]);
});

test('a kept run verifies under another device’s ids, and fails once a figure is edited', async () => {
  addReadInvoice(mcId);
  const { runId } = await freezeVatRun(mcId, await prepareVatRun(mcId, ...YEAR), 'Ana');
  // The company's id is local to a device, so the signature must not depend on it.
  editStoredSummary('$.mcId', addLocalBank('Another company'));
  expect(verifyVatRun(runId)).toEqual({ signed: true, valid: true });
  // Ten times the claimed 250. The run still carries its signature, but that no longer matches the
  // figures.
  editStoredSummary('$.refunds[0].vat', 2500);
  expect((await core.bridge.vatRunGet(runId))?.verification).toEqual({ signed: true, valid: false });
});

test('a kept run is exported as seven files, unless its days could lead out of the folder', async () => {
  const { bridge, host, userData } = core;
  const id = addReadInvoice(mcId, LEGAL_FEES);
  const { runId } = await freezeVatRun(mcId, await prepareVatRun(mcId, ...YEAR), 'Ana');
  // No folder has been chosen yet, which counts as a cancelled dialog.
  expect(await bridge.vatRunExport(runId)).toEqual({ ok: false, error: 'cancelled' });

  const folder = join(userData, 'accountant', 'VAT');
  // One answer for each of the two exports below, so that the second fails for the run's days and
  // not for want of a folder.
  host.answers.chooseFolder.push(folder, folder);
  expect(await bridge.vatRunExport(runId)).toMatchObject({ ok: true, paths: { length: 7 } });
  // The legal basis contains a comma and is therefore quoted. The empty string at the end comes
  // from the file's last line break.
  expect(
    readFileSync(join(folder, `tolvik-vat-run-2026-01-01-2026-12-31-${runId}-returns.csv`), 'utf8').split('\n'),
  ).toEqual([
    'country,vat_number,currency,from,to,line,label,net,vat,documents,law',
    `MT,MT12345634,EUR,2026-01-01,2026-12-31,OUT_RC,VAT self-assessed on services received under reverse charge,1000,180,${id},"Dir. 2006/112/EC arts. 44, 196"`,
    expect.stringContaining(',IN_SELF,'),
    'MT,MT12345634,EUR,2026-01-01,2026-12-31,NET_DUE,Net VAT payable (+) / refundable (−),,0,,',
    '',
  ]);

  // The start day is part of the file name. With this value the joined path would climb out of the
  // chosen folder, so the export has to refuse.
  editStoredSummary('$.from', '/../../escaped');
  expect(await bridge.vatRunExport(runId)).toMatchObject({ ok: false, error: expect.stringContaining('damaged') });
});
