/*
 * Checks how VAT runs that were kept bear on those prepared later. The tests mostly follow one
 * path: add papers, prepare a period and freeze it, change a paper, an answer or the VAT profile,
 * then prepare the same or another period and compare its returns, refunds, review list and gaps.
 * prepareVatRun works out a summary, and only what goes through freezeVatRun becomes a kept run
 * that later ones are measured against. The company and its store are set up anew before each
 * test. Many tests move the clock between keeping and changing, so that what came first and what
 * came later have different times.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { overviewNeeds } from '#core/company/overview/needs';
import { mergeDocumentInto } from '#core/documents/consolidate/fold';
import { deleteInvoice } from '#core/documents/ingest';
import { setFigures } from '#core/documents/ingest/by-hand';
import { linkDocument } from '#core/documents/links';
import { updateDocument } from '#core/documents/rows';
import { sql } from '#core/store/db';
import { DAY_MS, endOfMonth, HOUR_MS, SECOND_MS } from '#shared/days';
import { addPayment } from '#testing/fixtures/documents';
import { addReadInvoice, CHARTER_COMPANY, LAW_FIRM, LEGAL_FEES, MALTESE_CHARTER } from '#testing/fixtures/vat';
import { startCharterCompany, YEAR } from '#testing/fixtures/vat-runs';
import { recomputeClaimable } from '../assess';
import { freezeVatRun } from '../frozen-runs';
import { prepareVatRun } from '.';

/**
 * Both are assigned again before each test, so helpers have to read them when they are called and
 * not hold on to an earlier value.
 */
let core: Awaited<ReturnType<typeof startCharterCompany>>['core'];
let mcId: number;

beforeEach(async () => {
  // The parentheses make this an assignment to the outer variables. Without them the brace would
  // open a block.
  ({ core, mcId } = await startCharterCompany());
});

/**
 * Prepares the year without freezing it, so asking for it adds no kept run that a later step would
 * be compared with.
 */
const summaryOfYear = async () => (await prepareVatRun(mcId, ...YEAR)).summary;

test('a document of a kept quarter that came late and waits for a decision keeps the next run from being ready', async () => {
  // The third quarter is kept while it has none of the papers below, so the one dated 10 September
  // comes after its run.
  await freezeVatRun(mcId, await prepareVatRun(mcId, '2026-07-01', '2026-09-30'), 'Ana');
  const late = addReadInvoice(mcId, { ...LEGAL_FEES, rate: 19, issueDate: '2026-09-10' });
  const vendor = { name: 'Sliema Cabs', countryCode: 'MT', vatId: 'MT15121333' };
  const slip = { documentType: 'receipt', invoiceNumber: null, vendor, line: 'Taxi', net: 20, rate: 18 } as const;
  // Both slips have the same vendor, day and sum, and no number that could tell them apart. Only
  // the second id is picked, since the review is expected to ask about that one and to leave the
  // first alone.
  const [, alike] = [1, 2].map(() => addReadInvoice(mcId, { ...slip, issueDate: '2026-11-10' }));
  // Copies the total from the parsed JSON into its column. There is no WHERE, so it covers the
  // papers present by now and has to come after they were added.
  sql("UPDATE parsed_invoices SET total = parsed_json ->> 'total'").run();
  const { summary } = await prepareVatRun(mcId, '2026-10-01', '2026-12-31');
  expect(summary.review.map(({ invoiceId }) => invoiceId).sort()).toEqual([late, alike]);
  // Neither the overview nor the role home is given a period here. Both have to arrive at the
  // fourth quarter by themselves and count the same two papers as the prepared run: the late one
  // and the second slip.
  expect(overviewNeeds(mcId)?.vatRun).toMatchObject({ period: 'Q4 2026', toCheck: 2 });
  const { companies } = await core.bridge.roleHomeFacts('owner', { mcIds: [mcId] });
  expect(companies[0]?.vat).toMatchObject({ period: 'Q4 2026', toCheck: 2 });
});

test('a run that was kept before its quarter was over is no return of it, though nothing came since', async () => {
  // As a constant tuple it can be spread into the two date parameters. A plain array of strings
  // would not pass the type check.
  const quarter = ['2027-01-01', '2027-03-31'] as const;
  addReadInvoice(mcId, { ...LEGAL_FEES, issueDate: '2027-01-05' });
  const keep = async () => freezeVatRun(mcId, await prepareVatRun(mcId, ...quarter), 'Ana');
  await keep();
  // Asks three places whether the quarter counts as kept: the overview, the role home and the
  // bridge. A missing VAT entry would give undefined, which equals neither expected value, so the
  // test would fail and not pass by accident.
  const isKept = async () => {
    const { companies } = await core.bridge.roleHomeFacts('owner', { mcIds: [mcId] });
    const prepared = await core.bridge.vatRunPrepare(mcId, ...quarter);
    return [overviewNeeds(mcId)?.vatRun?.kept, companies[0]?.vat?.kept, prepared.ok && prepared.kept !== null];
  };
  // The first morning of New Zealand's April.
  vi.stubEnv('TZ', 'Pacific/Auckland');
  // New Zealand is ahead of UTC, so on this morning the UTC date is still 31 March. A day taken
  // from UTC would have the quarter still running, and the second answer would be wrong.
  await core.clock.jump(80 * DAY_MS + 10 * HOUR_MS);
  // The quarter is over by now, but the run in the store was kept while it still ran, so all three
  // places must say no. Keeping it once more turns all three to yes.
  const before = await isKept();
  await keep();
  const after = await isKept();
  // Put back before the assertion, because an expect that throws would skip a later line and leave
  // the time zone to the tests that follow.
  vi.unstubAllEnvs();
  expect([before, after]).toEqual([Array(3).fill(false), Array(3).fill(true)]);
});

test('a purchase that came after its quarter was kept is named where the quarter is shown again', async () => {
  const quarter = ['2026-07-01', '2026-09-30'] as const;
  const named = async () =>
    (await prepareVatRun(mcId, ...quarter)).summary.gaps.some((gap) => gap.includes('was first kept'));
  // Kept empty. The purchase of 10 September is added afterwards and is therefore missing from
  // this run.
  await freezeVatRun(mcId, await prepareVatRun(mcId, ...quarter), 'Ana');
  addReadInvoice(mcId, { issueDate: '2026-09-10' });
  expect(await named()).toBe(true);
  // Keeping the quarter again takes the purchase into its run, which ends the notice.
  await freezeVatRun(mcId, await prepareVatRun(mcId, ...quarter), 'Ana');
  expect(await named()).toBe(false);
});

test('what was bought before the company had its VAT number is deducted, once that holds for those days', async () => {
  const [first, second] = [['2026-01-01', '2026-03-31'] as const, ['2026-04-01', '2026-06-30'] as const];
  const keep = async (period: readonly [string, string]) =>
    freezeVatRun(mcId, await prepareVatRun(mcId, ...period), 'Ana');
  // The papers below name their buyer without a VAT number, so this legal name is what they have
  // in common with the company.
  sql("INSERT INTO company_profile (managed_client_id, legal_name) VALUES (?, 'Aurora Yachting')").run(mcId);
  // With an empty list of registrations, the company has no VAT number at the time the first
  // quarter is kept.
  await core.bridge.vatProfileSave(mcId, { ...MALTESE_CHARTER, registrations: [] });
  const vendor = { name: 'Sliema Marine', countryCode: 'MT', vatId: 'MT16171823' };
  const buyer = { name: 'Aurora Yachting' };
  addReadInvoice(mcId, { vendor, buyer, line: 'Repairs', rate: 18, issueDate: '2026-02-10' });
  // 18% of 1,000 is 180, all of it not recoverable for now. toMatchObject allows further fields
  // but no further array elements, so an empty list means that there is no return at all.
  expect(await keep(first)).toMatchObject({ returns: [], notRecoverable: [{ vat: 180 }] });
  // The purchase belongs to the first quarter and is not carried into the second while nothing
  // about its deduction has changed.
  expect((await prepareVatRun(mcId, ...second)).summary).toMatchObject({ returns: [], notRecoverable: [] });

  // Saves the whole profile again with the same first day for each registration. Everything else
  // stays as in the fixture, so the date alone makes the difference between the two calls.
  const registerFrom = (validFrom: string) => {
    const registrations = (MALTESE_CHARTER.registrations ?? []).map((each) => ({ ...each, validFrom }));
    return core.bridge.vatProfileSave(mcId, { ...MALTESE_CHARTER, registrations });
  };
  // Of this nothing comes back at any time.
  addReadInvoice(mcId, { vendor, buyer, line: 'Dinner', rate: 18, issueDate: '2026-02-11', invoiceNumber: 'D-1' });
  // Both purchases are of February, so a number that holds from 10 April still covers neither of
  // them.
  await registerFrom('2026-04-10');
  // Prepared again but not kept, so the run that stands for the first quarter is still the one
  // without a deduction.
  await prepareVatRun(mcId, ...first);
  const { returns, gaps } = (await prepareVatRun(mcId, ...second)).summary;
  // The notice counts one purchase though two lie before 10 April. The dinner is left out, as an
  // earlier date would bring nothing back for it.
  expect([returns, gaps.filter((gap) => gap.includes('before the company’s MT VAT number held'))]).toEqual([
    [],
    [expect.stringMatching(/^1 purchase has .*\(10 April 2026\)/)],
  ]);

  // Now the number holds on 10 February. The second quarter takes up the 180 that the first one
  // could not deduct, and netDue is negative because the money comes back to the company.
  await registerFrom('2026-01-15');
  expect(await keep(second)).toMatchObject({ returns: [{ netDue: -180 }] });
  // The second quarter was kept with the deduction, so the third must not make it once more.
  expect((await prepareVatRun(mcId, '2026-07-01', '2026-09-30')).summary.returns).toEqual([]);
});

test('a credit note that came after its quarter was kept counts in the next, also under its invoice’s number', async () => {
  const quarter = ['2026-07-01', '2026-09-30'] as const;
  addReadInvoice(mcId, { issueDate: '2026-09-01' });
  await freezeVatRun(mcId, await prepareVatRun(mcId, ...quarter), 'Ana');
  // No number is given, so the credit note gets the same one from the fixture as the purchase
  // above. It must not be taken for a second copy of that invoice.
  addReadInvoice(mcId, { documentType: 'credit_note', net: 400, issueDate: '2026-09-20' });
  // Prepared again, the quarter sets both papers off against each other: 250 of the purchase less
  // 100 of the credit note (25% of 400) leaves 150.
  expect((await prepareVatRun(mcId, ...quarter)).summary.refunds).toMatchObject([{ vat: 150 }]);
  const next = async () => (await prepareVatRun(mcId, '2026-10-01', '2026-12-31')).summary.refunds;
  // The next quarter gets the credit note alone, since the purchase is in the kept run already.
  // That makes the claim negative.
  expect(await next()).toMatchObject([{ country: 'HR', vat: -100 }]);
  await freezeVatRun(mcId, await prepareVatRun(mcId, ...quarter), 'Ana');
  addReadInvoice(mcId, { documentType: 'credit_note', net: 60, issueDate: '2026-09-25' });
  // The first credit note is now in the run that was kept again, so only the second is left: 25%
  // of 60 is 15. A result of -115 would mean that the first was counted twice.
  expect(await next()).toMatchObject([{ country: 'HR', vat: -15 }]);
});

test('a late purchase counts at once, though it was judged before its own checks, as when a colleague’s answers arrive', async () => {
  addReadInvoice(mcId, { invoiceNumber: 'in time' });
  await freezeVatRun(mcId, await prepareVatRun(mcId, '2026-04-01', '2026-06-30'), 'Ana');
  // Takes the fixture's own date, which lies in the quarter that has just been kept, so it is late
  // for the third one.
  addReadInvoice(mcId, { net: 600 });
  await core.clock.jump(SECOND_MS);
  // Judges the paper outside of any run, before the next one is prepared. That earlier judgement
  // must not leave the paper in review or out of the claim: 25% of 600 is 150.
  await recomputeClaimable(mcId);
  const { byStatus, refunds } = (await prepareVatRun(mcId, '2026-07-01', '2026-09-30')).summary;
  expect([byStatus.review, refunds]).toMatchObject([0, [{ vat: 150 }]]);
});

test('a late bill counts though others bore its contract’s number, and a paper in the place of another does not', async () => {
  const [second, third] = [['2026-04-01', '2026-06-30'] as const, ['2026-07-01', '2026-09-30'] as const];
  const vendor = { name: 'Sliema Marine', countryCode: 'MT', vatId: 'MT15121333' };
  const add = (uid: string, issueDate: string, invoiceNumber: string) => {
    const id = addReadInvoice(mcId, { vendor, line: 'Repairs', rate: 18, issueDate, invoiceNumber });
    // Names each row by its vault uid, so that the test can remove papers by that name and add
    // others in their place.
    sql('UPDATE parsed_invoices SET vault_uid = ? WHERE id = ?').run(uid, id);
  };
  // Two bills of different days under one number, as with a contract that is billed monthly. The
  // number alone therefore does not prove that a later bill is one of these.
  add('april', '2026-04-30', 'C-77');
  add('may', '2026-05-31', 'C-77');
  add('scan', '2026-06-30', '2026-114');
  add('blurred scan', '2026-06-15', '2026-174');
  await freezeVatRun(mcId, await prepareVatRun(mcId, ...second), 'Ana');
  // The pattern matches both the scan and the blurred scan, so of the four kept papers only the
  // April bill is left in the store. The kept run still holds all four.
  sql("DELETE FROM parsed_invoices WHERE vault_uid = 'may' OR vault_uid LIKE '%scan'").run();
  // The June bill is dated within the kept quarter and so comes late, while the July one belongs
  // to the third quarter itself. Both must count, although April and May had the same number.
  for (const [month, day] of Object.entries({ june: '2026-06-20', july: '2026-07-31' })) add(month, day, 'C-77');
  // From here on come papers that stand for removed ones: the same day and number again, the old
  // number with a suffix, and the day of the blurred scan under another number.
  add('may again', '2026-05-31', 'C-77');
  add('correction', '2026-07-01', '2026-114-R');
  add('sharp scan', '2026-06-15', '2026-114/2');
  // Two bills of 180 make 360: June and July. Each of the three replacements would add another 180
  // if it were taken for a new purchase.
  expect((await prepareVatRun(mcId, ...third)).summary).toMatchObject({
    returns: [{ netDue: -360 }],
    gaps: expect.arrayContaining([expect.stringMatching(/^1 document is in the kept run of another period/)]),
  });
});

// The label fills the %s of the title, and the net sum makes the case. With 1,000 the late bill
// repeats the sum of the filed one; with 900 only the day is the same.
test.each([
  ['sum', 1000],
  ['day', 900],
])(
  'the next run says that a filed bill was removed, and a person tells whether a late one of its %s is another',
  async (_alike, net) => {
    const [second, third] = [['2026-04-01', '2026-06-30'] as const, ['2026-07-01', '2026-09-30'] as const];
    const vendor = { name: 'Sliema Marine', countryCode: 'MT', vatId: 'MT15121333' };
    const bill = { vendor, line: 'Repairs', rate: 18 };
    const filed = addReadInvoice(mcId, bill);
    await freezeVatRun(mcId, await prepareVatRun(mcId, ...second), 'Ana');
    await core.clock.jump(60 * SECOND_MS);
    // Half a year that includes the filed quarter. It is kept once before the bill is removed and
    // once after, so the latest kept run that covers those days no longer has the bill.
    const soFar = async () => freezeVatRun(mcId, await prepareVatRun(mcId, '2026-01-01', '2026-06-30'), 'Ana');
    await soFar();
    deleteInvoice(filed);
    await core.clock.jump(60 * SECOND_MS);
    await soFar();
    const next = async () => (await prepareVatRun(mcId, ...third)).summary;
    const removed = [expect.stringMatching(/^1 document was removed since the run of an earlier period was kept/)];
    // The removal is still told, because the quarter's own run has the bill. Had the newer
    // half-year run stood in for it, there would be nothing to tell.
    expect(await next()).toMatchObject({ returns: [], gaps: removed });
    const alike = addReadInvoice(mcId, { ...bill, net, invoiceNumber: '2026-115' });
    // The bill has a number of its own but looks like the removed one, so it is neither deducted
    // nor dropped: a person is asked.
    expect(await next()).toMatchObject({
      returns: [],
      review: [
        { invoiceId: alike, reasons: [expect.stringMatching(/^Looks like a paper that an earlier return has/)] },
      ],
    });
    await core.bridge.vatDocOverrideSet(alike, { deductiblePct: 100 });
    // Once a person says that it is another purchase, its VAT is deducted: 180 for a net sum of
    // 1,000, or 162 for 900. The removal is still told, as nothing has corrected the earlier
    // return.
    expect(await next()).toMatchObject({ returns: [{ netDue: net * -0.18 }], gaps: [...removed, expect.anything()] });
    // Null takes the answer back, so that what follows comes from keeping the quarter again and
    // not from the answer.
    await core.bridge.vatDocOverrideSet(alike, { deductiblePct: null });
    await core.clock.jump(60 * SECOND_MS);
    await freezeVatRun(mcId, await prepareVatRun(mcId, ...second), 'Ana');
    // The second quarter now has the late bill in place of the removed one. Nothing is left to
    // deduct, to ask or to tell in the third.
    expect(await next()).toMatchObject({ returns: [], review: [], gaps: [] });
  },
);

test('a late purchase is deducted in the next quarter, though a run of the year so far was kept with it', async () => {
  const quarter = ['2026-04-01', '2026-06-30'] as const;
  addReadInvoice(mcId, LEGAL_FEES);
  await freezeVatRun(mcId, await prepareVatRun(mcId, ...quarter), 'Ana');
  await core.clock.jump(60 * SECOND_MS);
  const vendor = { name: 'Sliema Marine', countryCode: 'MT', vatId: 'MT15121333' };
  addReadInvoice(mcId, { vendor, line: 'Repairs', rate: 18, issueDate: '2026-06-20' });
  // Ends on 20 July, so it holds the late purchase without being the return of any quarter. The
  // third quarter must still deduct the 180.
  await freezeVatRun(mcId, await prepareVatRun(mcId, '2026-01-01', '2026-07-20'), 'Ana');
  expect((await prepareVatRun(mcId, '2026-07-01', '2026-09-30')).summary.returns).toMatchObject([{ netDue: -180 }]);
  const { gaps } = (await prepareVatRun(mcId, ...quarter)).summary;
  expect(gaps).toContainEqual(expect.stringMatching(/^1 purchase came after this period’s run was first kept/));

  // Kept again with it, the run is the one that stands.
  await core.clock.jump(60 * SECOND_MS);
  const { runId } = await freezeVatRun(mcId, await prepareVatRun(mcId, ...quarter), 'Ana');
  // Two kept runs cover these days by now besides the first one. The quarter shows the run that
  // was kept last for exactly its own days, not the longer look.
  expect(await core.bridge.vatRunPrepare(mcId, ...quarter)).toMatchObject({ kept: { runId } });
});

// Each case lists the runs to keep, in that order, before a purchase of 20 October 2025 arrives.
// In the first, the look from 1 January to 5 April has 95 days against 90 of the quarter, so
// length alone can't tell it from a return.
test.each([
  [
    'the year so far, which is about as long',
    [
      ['2025-01-01', '2025-03-31'],
      ['2025-10-01', '2025-12-31'],
      ['2026-01-01', '2026-04-05'],
    ],
  ],
  [
    'two months, after a yearly return',
    [
      ['2025-01-01', '2025-12-31'],
      ['2025-11-01', '2025-12-31'],
    ],
  ],
] as const)('a look hides no return from the first quarter: %s', async (_what, kept) => {
  for (const [from, to] of kept) await freezeVatRun(mcId, await prepareVatRun(mcId, from, to), 'Ana');
  const vendor = { name: 'Sliema Marine', countryCode: 'MT', vatId: 'MT15121333' };
  // Added after all runs were kept, so none of them has it. In the second case it also lies
  // outside the two months from November but within the yearly return.
  addReadInvoice(mcId, { vendor, line: 'Repairs', rate: 18, issueDate: '2025-10-20' });
  // Whichever run was kept last, the first quarter has to see that the return for October lacks
  // this purchase, and deduct its 180.
  expect((await prepareVatRun(mcId, '2026-01-01', '2026-03-31')).summary.returns).toMatchObject([{ netDue: -180 }]);
});

test('a month that the accountant gets by itself hides no return of its quarter from the next one', async () => {
  // The clock moves before each run is kept, so a run is later than the one before it and than the
  // papers added in between.
  const keep = async (from: string, to: string) => {
    await core.clock.jump(60 * SECOND_MS);
    return freezeVatRun(mcId, await prepareVatRun(mcId, from, to), 'Ana');
  };
  await keep('2026-01-01', '2026-03-31');
  const vendor = { name: 'Sliema Marine', countryCode: 'MT', vatId: 'MT15121333' };
  for (const issueDate of ['2026-02-20', '2026-03-20'])
    addReadInvoice(mcId, { vendor, line: 'Repairs', rate: 18, issueDate, invoiceNumber: issueDate });
  // March alone has the purchase of 20 March, but the quarter's return was kept already and has
  // neither of the two.
  await keep('2026-03-01', '2026-03-31');
  // Both are deducted, 2 × 180 = 360. If the month counted as a return, only the 180 of February
  // would be left.
  expect((await keep('2026-04-01', '2026-06-30')).returns).toMatchObject([{ netDue: -360 }]);
});

test('what a quarter has deducted is not deducted again by the next, though each of its months was kept before', async () => {
  const keep = async (from: string, to: string) => {
    await core.clock.jump(60 * SECOND_MS);
    return freezeVatRun(mcId, await prepareVatRun(mcId, from, to), 'Ana');
  };
  // The three months are kept while they are still empty, so together they cover the whole quarter
  // without having the purchase that follows.
  for (const month of ['2026-01', '2026-02', '2026-03']) await keep(`${month}-01`, endOfMonth(`${month}-01`));
  const vendor = { name: 'Sliema Marine', countryCode: 'MT', vatId: 'MT15121333' };
  addReadInvoice(mcId, { vendor, line: 'Repairs', rate: 18, issueDate: '2026-03-20' });
  expect((await keep('2026-01-01', '2026-03-31')).returns).toMatchObject([{ netDue: -180 }]);
  // The quarter has the purchase and the month of March does not. Going by the month would deduct
  // the 180 a second time.
  expect((await keep('2026-04-01', '2026-06-30')).returns).toEqual([]);
});

test('what a month has deducted is not deducted again by the first quarter, though looks were kept beside it', async () => {
  const keep = async (from: string, to: string) => {
    await core.clock.jump(60 * SECOND_MS);
    return freezeVatRun(mcId, await prepareVatRun(mcId, from, to), 'Ana');
  };
  // Five months that are kept before the purchase arrives. They cover its day without having it,
  // as a look that must not be mistaken for the return of May.
  await keep('2026-01-01', '2026-05-31');
  const vendor = { name: 'Sliema Marine', countryCode: 'MT', vatId: 'MT15121333' };
  addReadInvoice(mcId, { vendor, line: 'Repairs', rate: 18, issueDate: '2026-05-20' });
  expect((await keep('2026-05-01', '2026-05-31')).returns).toMatchObject([{ netDue: -180 }]);
  // Kept after May, so that neither the latest run nor the longest one is the one to go by when
  // the third quarter asks what was deducted.
  for (const [from, to] of [['2026-06-01', '2026-06-30'], YEAR] as const) await keep(from, to);
  expect((await keep('2026-07-01', '2026-09-30')).returns).toEqual([]);
});

test('what a return of two months has deducted is not deducted again by the next, though quarters were kept beside them', async () => {
  const keep = async (from: string, to: string) => {
    await core.clock.jump(60 * SECOND_MS);
    return freezeVatRun(mcId, await prepareVatRun(mcId, from, to), 'Ana');
  };
  // The quarter is kept without the purchase, and the run of two months below deducts it. July and
  // August follow on from those two months, so they have nothing to deduct, though the quarter
  // lacks it.
  await keep('2026-04-01', '2026-06-30');
  const vendor = { name: 'Sliema Marine', countryCode: 'MT', vatId: 'MT15121333' };
  addReadInvoice(mcId, { vendor, line: 'Repairs', rate: 18, issueDate: '2026-06-20' });
  expect((await keep('2026-05-01', '2026-06-30')).returns).toMatchObject([{ netDue: -180 }]);
  expect((await keep('2026-07-01', '2026-08-31')).returns).toEqual([]);
});

test('a late purchase that a yearly return has isn’t deducted again, though the quarters of that year were kept as looks', async () => {
  const registrations = [{ country: 'MT', filing: 'annual', vatNumber: CHARTER_COMPANY.vatId, primary: true }] as const;
  // The constant list is read-only, so it is copied into a plain array that the profile accepts.
  await core.bridge.vatProfileSave(mcId, { ...MALTESE_CHARTER, registrations: [...registrations] });
  const vendor = { name: 'Sliema Marine', countryCode: 'MT', vatId: 'MT15121333' };
  for (const [from, to] of [
    ['2025-07-01', '2025-09-30'],
    ['2025-10-01', '2025-12-31'],
    ['2025-01-01', '2025-12-31'],
  ] as const) {
    await core.clock.jump(60 * SECOND_MS);
    // One more purchase of December arrives before each run is kept. The first run ends in
    // September and has none, the second has two, and the year has all three. The number is built
    // from the period's days to keep the three papers apart.
    addReadInvoice(mcId, { vendor, line: 'Repairs', rate: 18, issueDate: '2025-12-20', invoiceNumber: to + from });
    await freezeVatRun(mcId, await prepareVatRun(mcId, from, to), 'Ana');
  }
  // The yearly return has everything. Measured against the quarters instead, the third purchase
  // would seem to be late and would be deducted again.
  expect((await summaryOfYear()).returns).toEqual([]);
});

test('beside monthly returns, a quarter deducts what came late, though the month after it has that, too', async () => {
  const keep = async (from: string, to: string) => {
    await core.clock.jump(60 * SECOND_MS);
    return freezeVatRun(mcId, await prepareVatRun(mcId, from, to), 'Ana');
  };
  // This quarter and the month of June are kept empty. The two purchases added next are therefore
  // late for both of them.
  await keep('2026-01-01', '2026-03-31');
  await keep('2026-06-01', '2026-06-30');
  const vendor = { name: 'Sliema Marine', countryCode: 'MT', vatId: 'MT15121333' };
  for (const issueDate of ['2026-06-20', '2026-03-20'])
    addReadInvoice(mcId, { vendor, line: 'Repairs', rate: 18, issueDate, invoiceNumber: issueDate });
  // July is the month that follows June, so it takes up both late purchases: 2 × 180 = 360.
  expect((await keep('2026-07-01', '2026-07-31')).returns).toMatchObject([{ netDue: -360 }]);
  // The quarter is measured against the one before it, not against the months: June falls in its
  // own days and March came late. That July has both already takes nothing from it.
  expect((await keep('2026-04-01', '2026-06-30')).returns).toMatchObject([{ netDue: -360 }]);
  expect((await keep('2026-08-01', '2026-08-31')).returns).toEqual([]);
  // The quarter before has both purchases by now, and so has July for the months, so neither
  // August nor the third quarter deducts them again.
  expect((await keep('2026-07-01', '2026-09-30')).returns).toEqual([]);
});

test('VAT to pay that came late is told by the run of its state’s next return, and by no other', async () => {
  const registrations = [
    { country: 'MT', filing: 'quarterly', vatNumber: CHARTER_COMPANY.vatId },
    { country: 'HR', filing: 'monthly' },
  ] as const;
  await core.bridge.vatProfileSave(mcId, { ...MALTESE_CHARTER, registrations: [...registrations] });
  // Both runs end on 30 June: one is the quarter for Malta, the other the month for Croatia.
  // Neither has the fees that are added afterwards.
  for (const from of ['2026-04-01', '2026-06-01']) {
    await freezeVatRun(mcId, await prepareVatRun(mcId, from, '2026-06-30'), 'Ana');
  }
  addReadInvoice(mcId, { ...LEGAL_FEES, issueDate: '2026-06-20' });
  // The run begins on 1 July in each case. Its last day decides whether it is the next monthly or
  // the next quarterly one.
  const told = async (to: string) => (await prepareVatRun(mcId, '2026-07-01', to)).summary.gaps;
  const late = expect.stringMatching(/^1 document with VAT to pay came after .* was kept \(June 2026\) — prepare/);
  // July is the next return for Croatia only, and the VAT to pay is Malta's, so this run keeps
  // quiet and leaves it to the quarter.
  expect(await told('2026-07-31')).toEqual([]);
  expect(await told('2026-09-30')).toEqual([late]);
  // Once a registration has ended, no run of its own follows.
  const ended = { ...registrations[0], filing: 'monthly', validTo: '2026-06-30' } as const;
  const quarterly = { country: 'HR', filing: 'quarterly' } as const;
  await core.bridge.vatProfileSave(mcId, { ...MALTESE_CHARTER, registrations: [ended, quarterly] });
  // Malta's registration ended on 30 June and has no later return that could tell of it. The
  // quarter, which is now Croatia's rhythm, has to do it instead.
  expect(await told('2026-09-30')).toEqual([late]);
});

test('the next run asks about a paper that was taken for no purchase when its quarter was kept', async () => {
  const vendor = { name: 'Malta Customs Department', countryCode: 'MT' };
  const paper = addReadInvoice(mcId, { documentType: 'statement', vendor, line: 'Spare parts', rate: 18 });
  await freezeVatRun(mcId, await prepareVatRun(mcId, '2026-04-01', '2026-06-30'), 'Ana');
  await core.clock.jump(60 * SECOND_MS);
  const next = async () => (await prepareVatRun(mcId, '2026-07-01', '2026-09-30')).summary.gaps;
  expect(await next()).toEqual([]);
  // The type stands both in the parsed JSON and in a column of its own. Both are changed so that
  // they agree, and the later reading time below goes with them.
  sql("UPDATE parsed_invoices SET parsed_json = json_set(parsed_json, '$.documentType', 'other')").run();
  updateDocument(paper, { document_type: 'other', vision_parsed_at: '2027-01-10 11:00:00' });
  // The paper was in the store when its quarter was kept, so it did not come late. It is asked
  // about because it may be a purchase after all.
  expect(await next()).toEqual([expect.stringMatching(/^1 document needs a decision/)]);
  // An answer of 0% settles it: there is still nothing to deduct, as when the quarter was kept, so
  // there is nothing to correct either.
  await core.bridge.vatDocOverrideSet(paper, { deductiblePct: 0 });
  expect(await next()).toEqual([]);
});

test('the next run names a filed invoice that turns out to be a pro forma', async () => {
  const paper = addReadInvoice(mcId);
  await freezeVatRun(mcId, await prepareVatRun(mcId, '2026-04-01', '2026-06-30'), 'Ana');
  const next = async () => (await prepareVatRun(mcId, '2026-07-01', '2026-09-30')).summary.gaps;
  expect(await next()).toEqual([]);
  sql("UPDATE parsed_invoices SET parsed_json = json_set(parsed_json, '$.documentType', 'proforma')").run();
  updateDocument(paper, { document_type: 'proforma', vision_parsed_at: '2027-01-10 11:00:00' });
  // A pro forma gives no deduction, so the kept run now has VAT that the paper no longer bears
  // out. It is the earlier return that needs correcting, which the next run can only point out.
  expect(await next()).toEqual([expect.stringMatching(/^1 document has other VAT than in the kept run/)]);
  await core.clock.jump(60 * SECOND_MS);
  await freezeVatRun(mcId, await prepareVatRun(mcId, '2026-04-01', '2026-06-30'), 'Ana');
  expect(await next()).toEqual([]);
});

test('the next run says that a filed purchase was a sale, which its operator has invoiced for the company', async () => {
  const second = ['2026-04-01', '2026-06-30'] as const;
  // Returns what was kept and not just prepared, so its figures are those the next quarter is
  // compared with.
  const keep = async () => (await freezeVatRun(mcId, await prepareVatRun(mcId, ...second), 'Ana')).returns;
  const iban = 'MT84MALT011000012345MTLCAST001S';
  sql('INSERT INTO bank_wallets (managed_client_id, accounts) VALUES (?, ?)').run(mcId, JSON.stringify([{ iban }]));
  // The vendor's paper bears the account that was entered above as the company's own. On its face
  // it is still a bill from the vendor, so it is first kept as a purchase.
  const vendor = { name: 'Sliema Charter Base', countryCode: 'MT', vatId: 'MT15121333', iban };
  const fee = addReadInvoice(mcId, { vendor, line: 'Yacht charter, June', rate: 18, issueDate: '2026-06-30' });
  expect(await keep()).toMatchObject([{ netDue: -180 }]);
  await core.clock.jump(60 * SECOND_MS);
  // Only the money that comes in tells.
  linkDocument(fee, addPayment(mcId, 'fee', -1180, { direction: 'in', date: '2026-07-20' }));
  const next = async () => (await prepareVatRun(mcId, '2026-07-01', '2026-09-30')).summary.gaps;
  expect(await next()).toEqual([expect.stringMatching(/^1 document has other VAT than in the kept run/)]);
  await core.clock.jump(60 * SECOND_MS);
  // As a sale the same 180 is owed where it was deducted, so the sign turns. The correction comes
  // to 360 in all.
  expect(await keep()).toMatchObject([{ netDue: 180 }]);
  expect(await next()).toEqual([]);
});

test('the next run names a filed charter whose VAT turns out to be due in another state', async () => {
  const home = { country: 'MT', vatNumber: CHARTER_COMPANY.vatId };
  // Replaces the whole list at each call, with the home state first. States that are not named
  // again are dropped.
  const registeredIn = (...states: string[]) =>
    core.bridge.vatProfileSave(mcId, {
      ...MALTESE_CHARTER,
      registrations: [home, ...states.map((country) => ({ country }))],
    });
  await registeredIn('FR');
  // The company itself is the vendor here, so this is a sale and its VAT is to be paid in some
  // state.
  addReadInvoice(mcId, { vendor: CHARTER_COMPANY, buyer: LAW_FIRM, line: 'Yacht charter', rate: 13 });
  await freezeVatRun(mcId, await prepareVatRun(mcId, '2026-04-01', '2026-06-30'), 'Ana');
  const next = async () => (await prepareVatRun(mcId, '2026-07-01', '2026-09-30')).summary.gaps;
  expect(await next()).toEqual([]);
  // No paper is touched. The new registration alone changes where the VAT of the charter is due,
  // and the kept run has to be compared with that, too.
  await registeredIn('FR', 'HR');
  expect(await next()).toEqual([expect.stringMatching(/^1 document has other VAT than in the kept run/)]);
});

test('a late sale is due, though one of the same day and sum was removed', async () => {
  const sale = {
    vendor: CHARTER_COMPANY,
    buyer: { name: 'Sliema Marine', countryCode: 'MT' },
    line: 'Charter',
    rate: 18,
  };
  const filed = addReadInvoice(mcId, sale);
  await freezeVatRun(mcId, await prepareVatRun(mcId, '2026-04-01', '2026-06-30'), 'Ana');
  deleteInvoice(filed);
  // Same day and sum as the removed sale, under another number. For a purchase that would be a
  // reason to ask first, but VAT that is owed is told at once.
  addReadInvoice(mcId, { ...sale, invoiceNumber: '2026-115' });
  const { gaps } = (await prepareVatRun(mcId, '2026-07-01', '2026-09-30')).summary;
  expect(gaps).toContainEqual(expect.stringMatching(/^1 document with VAT to pay came after the run/));
});

test('a sale that was kept undecided is still to be decided, and did not come late', async () => {
  const quarter = ['2026-04-01', '2026-06-30'] as const;
  const buyer = { name: 'Sliema Marine', countryCode: 'MT' };
  // A sale at 0% that the run leaves to a person to decide.
  addReadInvoice(mcId, { vendor: CHARTER_COMPANY, buyer, line: 'Charter', rate: 0 });
  const kept = await prepareVatRun(mcId, ...quarter);
  expect(kept.summary.byStatus).toMatchObject({ review: 1 });
  // Keeps the very run that was checked above, with the sale still in review.
  await freezeVatRun(mcId, kept, 'Ana');
  const { gaps } = (await prepareVatRun(mcId, '2026-07-01', '2026-09-30')).summary;
  // The list has one entry in all. A second one about VAT that came after the run would fail here,
  // since the sale was already in the kept run, though undecided.
  expect(gaps).toEqual([expect.stringMatching(/^1 document of an earlier period is to be decided/)]);
});

test('the next run names a filed bill that is in question since another came under its number', async () => {
  const vendor = { name: 'Sliema Marine', countryCode: 'MT', vatId: 'MT15121333' };
  const add = (issueDate: string, net: number) =>
    addReadInvoice(mcId, { vendor, line: 'Repairs', rate: 18, issueDate, net });
  // Fills the column from the parsed JSON for all rows. It is called after each paper, because one
  // that is added later has not been through it.
  const withTotals = () => sql("UPDATE parsed_invoices SET total = parsed_json ->> 'total'").run();
  const filed = add('2026-06-05', 1000);
  withTotals();
  await freezeVatRun(mcId, await prepareVatRun(mcId, '2026-04-01', '2026-06-30'), 'Ana');
  // Takes the same number from the fixture as the filed bill, five days later and for 900 instead
  // of 1,000, so it may be the same purchase corrected.
  const correction = add('2026-06-10', 900);
  withTotals();
  const next = async () => (await prepareVatRun(mcId, '2026-07-01', '2026-09-30')).summary;
  const { returns, review, gaps } = await next();
  // Both may be one purchase, whose VAT was deducted.
  expect({ returns, review }).toMatchObject({ returns: [], review: [{ invoiceId: correction }] });
  const named = expect.stringMatching(/^1 document has other VAT than .*, or must be checked again/);
  expect(gaps).toContainEqual(named);
  // Nothing is to be asked of a meal, but its VAT was deducted.
  await core.bridge.vatDocOverrideSet(filed, { lineNature: { 0: 'restaurant' } });
  // As a meal the filed bill no longer needs an answer, but the kept run still has its 180, so the
  // notice has to stay.
  expect((await next()).gaps).toContainEqual(named);
});

// The second column overrides fields of the earlier paper, and the third is the id of a payment
// that both papers share, or null for none. Without a payment, only what the papers say can show
// that they are one purchase.
test.each([
  ['its till receipt', { documentType: 'receipt', invoiceNumber: null }, null],
  ['its till receipt, on one payment', { documentType: 'receipt', invoiceNumber: null }, 'paid'],
  ['the scan before it, on one payment', { issueDate: '2026-06-10' }, 'paid'],
  ['a copy of the month before, on one payment', { issueDate: '2026-05-29' }, 'paid'],
] as const)('an invoice that came after %s was filed is not deducted again', async (_name, earlier, payment) => {
  const quarter = ['2026-04-01', '2026-06-30'] as const;
  const vendor = { name: 'Sliema Marine', countryCode: 'MT', vatId: 'MT15121333' };
  const bill = { vendor, line: 'Repairs', net: 20, rate: 18, issueDate: '2026-06-20' };
  // The overrides come last, so they win over the fields of the later invoice. What they don't
  // name stays the same in both papers.
  const papers = [addReadInvoice(mcId, { ...bill, ...earlier })];
  const withTotals = () => sql("UPDATE parsed_invoices SET total = parsed_json ->> 'total', currency = 'EUR'").run();
  withTotals();
  await freezeVatRun(mcId, await prepareVatRun(mcId, ...quarter), 'Ana');
  await core.clock.jump(60 * SECOND_MS);
  papers.push(addReadInvoice(mcId, bill));
  withTotals();
  if (payment) {
    // The gross sum of one paper: 20 plus 18% is 23.60. Both papers are linked to this one
    // payment.
    addPayment(mcId, payment, 23.6, { date: '2026-06-20' });
    for (const id of papers) linkDocument(id, payment);
  }
  expect((await prepareVatRun(mcId, '2026-07-01', '2026-09-30')).summary).toMatchObject({ returns: [], review: [] });
  // Prepared again, the quarter has both papers and still deducts 18% of 20 once. Two purchases
  // would give -7.2.
  expect((await prepareVatRun(mcId, ...quarter)).summary).toMatchObject({ returns: [{ netDue: -3.6 }], review: [] });
});

test.each(['later', 'filed'])(
  'an invoice whose own till receipt was filed is deducted once, if %s is answered first',
  async (first) => {
    const [second, third] = [['2026-04-01', '2026-06-30'] as const, ['2026-07-01', '2026-09-30'] as const];
    const add = (documentType: string, invoiceNumber: string) => {
      const vendor = { name: 'Sliema Marine', countryCode: 'MT', vatId: 'MT15121333' };
      const id = addReadInvoice(mcId, { vendor, line: 'Repairs', net: 20, rate: 18, documentType, invoiceNumber });
      sql("UPDATE parsed_invoices SET total = parsed_json ->> 'total', currency = 'EUR'").run();
      return id;
    };
    // Receipt and invoice each have a number of their own, so the numbers can't show that they
    // belong together and a person has to say so.
    const receipt = add('receipt', '991');
    await freezeVatRun(mcId, await prepareVatRun(mcId, ...second), 'Ana');
    await core.clock.jump(60 * SECOND_MS);
    const invoice = add('invoice', '2026-114');
    const next = async () => (await prepareVatRun(mcId, ...third)).summary;
    expect(await next()).toMatchObject({ returns: [], review: [{ invoiceId: invoice }] });
    // Either order must end the same. If the later invoice is put aside first, the kept run is
    // already right, as it has the receipt. If the receipt is put aside first, the second quarter
    // has to be kept again with the invoice in its place.
    if (first === 'later') {
      await core.bridge.vatDocOverrideSet(invoice, { deductiblePct: 0 });
      await core.bridge.vatDocOverrideSet(receipt, { deductiblePct: 100 });
    } else {
      await core.bridge.vatDocOverrideSet(receipt, { deductiblePct: 0 });
      // The receipt's 3.60 is still in the kept run of the second quarter, so the third must not
      // deduct the invoice on top of it.
      expect(await next()).toMatchObject({ returns: [] });
      await freezeVatRun(mcId, await prepareVatRun(mcId, ...second), 'Ana');
    }
    const { returns, review, gaps } = await next();
    expect([returns, review, gaps.filter((gap) => gap.includes('prepare that period again'))]).toEqual([[], [], []]);
    // Whichever paper was chosen, the second quarter deducts 3.60 once and asks nothing more.
    expect((await prepareVatRun(mcId, ...second)).summary).toMatchObject({ returns: [{ netDue: -3.6 }], review: [] });
  },
);

test('the next run says that an amount was corrected after its return, until that is corrected, too', async () => {
  const [second, third] = [['2026-04-01', '2026-06-30'] as const, ['2026-07-01', '2026-09-30'] as const];
  const id = addReadInvoice(mcId);
  // Of which nothing can be deducted anyway.
  const cafe = { name: 'Sliema Café', countryCode: 'MT', vatId: 'MT15121333' };
  const meal = addReadInvoice(mcId, { vendor: cafe, line: 'Dinner at the restaurant', rate: 18, invoiceNumber: '7' });
  await freezeVatRun(mcId, await prepareVatRun(mcId, ...second), 'Ana');
  await core.clock.jump(60 * SECOND_MS);
  const corrected = { vendor: 'Marina Jadran', invoiceNumber: '2026-114', issueDate: '2026-05-12', currency: 'EUR' };
  // Brings the VAT down from 250 to 25, while number and day stay as they were.
  setFigures(id, { ...corrected, total: 125, vatAmount: 25 });
  setFigures(meal, { ...corrected, vendor: cafe.name, invoiceNumber: '7', total: 118, vatAmount: 18 });
  const next = async () => (await prepareVatRun(mcId, ...third)).summary;
  // Both papers were corrected but only one is counted. The meal deducts nothing before or after,
  // so its change makes no difference to the return.
  const gaps = [expect.stringMatching(/^1 document has other VAT than in the kept run of an earlier period/)];
  // The difference is not settled in the later quarter: it has no refund of its own and only
  // points to the return that needs correcting.
  expect(await next()).toMatchObject({ refunds: [], gaps });
  await core.clock.jump(60 * SECOND_MS);
  await freezeVatRun(mcId, await prepareVatRun(mcId, ...second), 'Ana');
  expect(await next()).toMatchObject({ refunds: [], gaps: [] });
});

test('where a late purchase was corrected since, the next run names the return that has it', async () => {
  const [second, third] = [['2026-04-01', '2026-06-30'] as const, ['2026-07-01', '2026-09-30'] as const];
  // Here the clock moves after the run is kept, so whatever the test does next is later than it.
  const keep = async (from: string, to: string) => {
    await freezeVatRun(mcId, await prepareVatRun(mcId, from, to), 'Ana');
    await core.clock.jump(60 * SECOND_MS);
  };
  await keep(...second);
  const late = addReadInvoice(mcId);
  await keep(...third);
  await core.bridge.vatDocOverrideSet(late, { deductiblePct: 50 });
  const next = async () => (await prepareVatRun(mcId, '2026-10-01', '2026-12-31')).summary.gaps;
  // The paper is dated in the second quarter, but the third quarter's return has it. The notice
  // therefore names July 2026, where that return begins, and not the paper's own month.
  expect(await next()).toEqual([expect.stringMatching(/^1 document has other VAT than .* \(July 2026\)/)]);
  await keep(...third);
  expect(await next()).toEqual([]);
});

test('the next run names a refund claim of a state in which the company proves to have been registered', async () => {
  const second = ['2026-04-01', '2026-06-30'] as const;
  addReadInvoice(mcId);
  await freezeVatRun(mcId, await prepareVatRun(mcId, ...second), 'Ana');
  await core.clock.jump(60 * SECOND_MS);
  // Holds from 1 May and so covers the purchase. In a state where the company is registered, VAT
  // belongs in a return there and not in a refund claim, which is what the kept run has.
  const croatian = { country: 'HR', vatNumber: 'HR12345678903', validFrom: '2026-05-01' };
  const registrations = [...(MALTESE_CHARTER.registrations ?? []), croatian];
  await core.bridge.vatProfileSave(mcId, { ...MALTESE_CHARTER, registrations });
  const next = async () => (await prepareVatRun(mcId, '2026-07-01', '2026-09-30')).summary.gaps;
  expect(await next()).toEqual([expect.stringMatching(/^1 purchase was claimed back .* \(May 2026\)/)]);
  await freezeVatRun(mcId, await prepareVatRun(mcId, ...second), 'Ana');
  expect(await next()).toEqual([]);
});

test('a look that was kept in days without a return stands for none', async () => {
  const keep = async (from: string, to: string) => {
    await freezeVatRun(mcId, await prepareVatRun(mcId, from, to), 'Ana');
    await core.clock.jump(60 * SECOND_MS);
  };
  const filed = addReadInvoice(mcId, { issueDate: '2026-03-12' });
  await keep('2026-01-01', '2026-03-31');
  // Runs on to 20 May, over days for which no return is kept. It also has the purchase of March,
  // at its full share.
  await keep('2026-01-01', '2026-05-20');
  await keep('2026-07-01', '2026-09-30');
  await core.bridge.vatDocOverrideSet(filed, { deductiblePct: 50 });
  const next = async () => (await prepareVatRun(mcId, '2026-10-01', '2026-12-31')).summary.gaps;
  expect(await next()).toEqual([expect.stringMatching(/^1 document has other VAT than/)]);
  // Correcting the first quarter is enough. The look still has the old share, so the notice would
  // stay if the look counted as a return.
  await keep('2026-01-01', '2026-03-31');
  expect(await next()).toEqual([]);
});

// Each case has a label and the correction that a person makes. Some corrections return a promise
// and one works at once, so the result is typed as unknown and awaited either way.
test.each<[string, (id: number, vendor: { name: string; vat: string }) => unknown]>([
  ['what was bought', (id) => core.bridge.vatDocOverrideSet(id, { lineNature: { 0: 'restaurant' } })],
  ['what its supplier sells', (_id, vendor) => core.bridge.vatSupplierRuleSet(mcId, vendor, 'restaurant')],
  [
    'its currency',
    (id, { name: vendor }) => {
      const [invoiceNumber, issueDate] = ['2026-114', '2026-05-12'];
      // Total and VAT are the figures of the paper as it was read, 1,000 plus 180. Only the
      // currency changes, from dollars to euros.
      setFigures(id, { vendor, invoiceNumber, issueDate, currency: 'EUR', total: 1180, vatAmount: 180 });
    },
  ],
])('the next run says that a person has corrected %s since its return', async (_fact, correct) => {
  const second = ['2026-04-01', '2026-06-30'] as const;
  const [name, vat] = ['Sliema Marine', 'MT15121333'];
  const vendor = { name, countryCode: 'MT', vatId: vat };
  // The line is a mere date and says nothing about what was bought, which leaves that to the
  // person's correction.
  const id = addReadInvoice(mcId, { vendor, line: '12 May', rate: 18, currency: 'USD' });
  await freezeVatRun(mcId, await prepareVatRun(mcId, ...second), 'Ana');
  await core.clock.jump(60 * SECOND_MS);
  await correct(id, { name, vat });
  const next = async () => (await prepareVatRun(mcId, '2026-07-01', '2026-09-30')).summary.gaps;
  expect(await next()).toEqual([expect.stringMatching(/^1 document has other VAT than in the kept run/)]);
  await core.clock.jump(60 * SECOND_MS);
  await freezeVatRun(mcId, await prepareVatRun(mcId, ...second), 'Ana');
  expect(await next()).toEqual([]);
});

test('the next run says that a filed purchase was put aside for its correction, until its return is corrected', async () => {
  const [second, third] = [['2026-04-01', '2026-06-30'] as const, ['2026-07-01', '2026-09-30'] as const];
  const bill = { vendor: { name: 'Sliema Marine', countryCode: 'MT', vatId: 'MT15121333' }, line: 'Repairs', rate: 18 };
  const filed = addReadInvoice(mcId, { ...bill, issueDate: '2026-06-28' });
  await freezeVatRun(mcId, await prepareVatRun(mcId, ...second), 'Ana');
  await core.clock.jump(60 * SECOND_MS);
  // Dated in the third quarter with a net sum of 900, so the deduction expected there is 18% of
  // it: 162.
  const correction = addReadInvoice(mcId, { ...bill, net: 900, issueDate: '2026-07-05' });
  sql("UPDATE parsed_invoices SET total = parsed_json ->> 'total'").run();
  await core.bridge.vatDocOverrideSet(filed, { deductiblePct: 0 });
  await core.bridge.vatDocOverrideSet(correction, { deductiblePct: 100 });
  const next = async () => (await prepareVatRun(mcId, ...third)).summary;
  const told = expect.stringMatching(/^1 document has other VAT than in the kept run of an earlier period/);
  // The correction counts in its own quarter, but the 180 of the filed bill are still deducted in
  // the second. Both would stand unless that return is corrected, hence the notice.
  expect(await next()).toMatchObject({ returns: [{ netDue: -162 }], gaps: [told, expect.anything()] });
  const again = await prepareVatRun(mcId, ...second);
  expect(again.summary).toMatchObject({
    returns: [],
    notRecoverable: [{ reason: expect.stringMatching(/^Put aside/) }],
  });
  // Keeps the run that was prepared above, in which the filed bill is put aside.
  await freezeVatRun(mcId, again, 'Ana');
  expect((await next()).gaps).not.toContainEqual(told);
});

test('a quarter that is prepared again says that it deducts by a share which was set since it was kept', async () => {
  const second = ['2026-04-01', '2026-06-30'] as const;
  const setShare = (proRataPct: number) =>
    core.bridge.vatProfileSave(mcId, { ...MALTESE_CHARTER, deduction: 'pro_rata', proRataPct });
  const again = async () => (await prepareVatRun(mcId, ...second)).summary;
  const told = expect.stringMatching(/^1 purchase deducts another share .* set the one of that time/);
  const vendor = { name: 'Sliema Marine', countryCode: 'MT', vatId: 'MT15121333' };
  addReadInvoice(mcId, { vendor, line: 'Repairs', rate: 18 });
  await setShare(60);
  await freezeVatRun(mcId, await prepareVatRun(mcId, ...second), 'Ana');
  await setShare(50);
  // 50% of 180 is 90, where the kept run had 60%, or 108. The notice comes first in the list; the
  // other entry is not checked.
  expect(await again()).toMatchObject({ returns: [{ netDue: -90 }], gaps: [told, expect.anything()] });
  await setShare(60);
  const asKept = await again();
  expect(asKept.returns).toMatchObject([{ netDue: -108 }]);
  // With the old share set again, the figures are those that were kept, so there is no difference
  // to tell.
  expect(asKept.gaps).not.toContainEqual(told);
});

test('a new share corrects no earlier return, though people have said since what was bought', async () => {
  const second = ['2026-04-01', '2026-06-30'] as const;
  const setShare = (proRataPct: number) =>
    core.bridge.vatProfileSave(mcId, { ...MALTESE_CHARTER, deduction: 'pro_rata', proRataPct });
  const vendor = { name: 'Sliema Marine', countryCode: 'MT', vatId: 'MT15121333' };
  addReadInvoice(mcId, { vendor, line: '12 May', rate: 18 });
  await setShare(80);
  await freezeVatRun(mcId, await prepareVatRun(mcId, ...second), 'Ana');
  // People now say what was bought, but that alone changes no figure. It must not let the new
  // share pass for a correction of the paper.
  await core.bridge.vatSupplierRuleSet(mcId, { name: vendor.name, vat: vendor.vatId }, 'repair');
  await setShare(60);
  // The next quarter keeps quiet, though the same purchase would now give 60% where 80% was kept.
  // Only the second quarter itself, when prepared again, tells of the share.
  expect((await prepareVatRun(mcId, '2026-07-01', '2026-09-30')).summary.gaps).toEqual([]);
  const { gaps } = (await prepareVatRun(mcId, ...second)).summary;
  expect(gaps).toContainEqual(expect.stringMatching(/^1 purchase deducts another share .* set the one of that time/));
});

test('nobody is told of receipts that a kept run of another release had deducted, or had owed for', async () => {
  const shop = { name: 'Alimentari Levante', countryCode: 'IT', vatId: 'IT00743110157' };
  const receipt = { documentType: 'receipt', vendor: shop, buyer: null, net: 100 };
  addReadInvoice(mcId, { ...receipt, line: 'Detergent', rate: 22, invoiceNumber: '1' });
  addReadInvoice(mcId, { ...receipt, line: 'Parcel', rate: 0, invoiceNumber: '2' });
  const gapsOf = async (from: string, to: string) => (await prepareVatRun(mcId, from, to)).summary.gaps;
  const run = await prepareVatRun(mcId, '2026-04-01', '2026-06-30');
  const [deducted, owed] = run.items.documents;
  // Changes the prepared run in place before it is kept, so the kept figures differ from what
  // would be worked out today: 22 to claim back, though prepared again the receipt need not have
  // it.
  Object.assign(deducted ?? {}, { status: 'refund', totals: { ...deducted?.totals, refundable: 22 } });
  // Output and input of 18 cancel out, as in a reverse charge that is both owed and deducted.
  const reverseCharge = { deductibleInReturn: 18, selfAssessedOutput: 18, selfAssessedInput: 18 };
  Object.assign(owed ?? {}, { status: 'claimable', totals: { ...owed?.totals, ...reverseCharge } });
  await freezeVatRun(mcId, run, 'Ana');
  const gaps = [...(await gapsOf('2026-04-01', '2026-06-30')), ...(await gapsOf('2026-07-01', '2026-09-30'))];
  // Both the same quarter and the next one are asked, since either could compare the receipts with
  // the kept run.
  expect(gaps.filter((gap) => gap.includes('kept run'))).toEqual([]);
});

test('a run says that it has again what those of other quarters have claimed back', async () => {
  addReadInvoice(mcId);
  const told = expect.stringMatching(/^1 kept run shares days with this one/);
  const quarter = await prepareVatRun(mcId, '2026-04-01', '2026-06-30');
  await freezeVatRun(mcId, quarter, 'Ana');
  // The year covers the kept quarter and claims the same 250 once more. It may do so as a look,
  // but has to say it.
  expect(await summaryOfYear()).toMatchObject({ refunds: [{ vat: 250 }], gaps: expect.arrayContaining([told]) });
  const gapsOf = async (from: string, to: string) => (await prepareVatRun(mcId, from, to)).summary.gaps;
  expect(await gapsOf('2026-05-01', '2026-07-31')).toContainEqual(told);
  // The same days again would take the place of the kept run, so this is no second claim.
  expect(await gapsOf('2026-04-01', '2026-06-30')).not.toContainEqual(told);
  // May lies wholly within the kept quarter and has the same purchase, yet it gets no notice,
  // unlike the run that reaches beyond the quarter.
  expect(await gapsOf('2026-05-01', '2026-05-31')).not.toContainEqual(told);
});

test('a run names the documents of quarters that were left out since the last kept run', async () => {
  const [registration] = MALTESE_CHARTER.registrations ?? [];
  const registrations = [{ ...registration, filing: 'quarterly' as const }];
  await core.bridge.vatProfileSave(mcId, { ...MALTESE_CHARTER, registrations });
  for (const issueDate of ['2026-02-10', '2026-05-12', '2026-08-20'])
    addReadInvoice(mcId, { ...LEGAL_FEES, issueDate, invoiceNumber: issueDate });
  const told = async (from: string, to: string) =>
    (await prepareVatRun(mcId, from, to)).summary.gaps.filter((gap) => gap.includes('left out'));
  // What was before the first kept run may have been filed without Tolvik.
  expect(await told('2026-07-01', '2026-09-30')).toEqual([]);
  await freezeVatRun(mcId, await prepareVatRun(mcId, '2026-01-01', '2026-03-31'), 'Ana');
  // The second quarter follows right after the kept first one, so no days lie between them.
  expect(await told('2026-04-01', '2026-06-30')).toEqual([]);
  // Its accountant wanted to see a month, which is no return.
  await freezeVatRun(mcId, await prepareVatRun(mcId, '2026-05-01', '2026-05-31'), 'Ana');
  // The kept month of May has the paper of 12 May, but the second quarter has no return, so the
  // paper is still named as left out.
  expect(await told('2026-07-01', '2026-09-30')).toEqual([
    expect.stringMatching(/^1 document .*1 April .*30 June 2026/),
  ]);
  // The gap has grown to two quarters, April to September, and so holds the papers of May and
  // August.
  expect(await told('2026-10-01', '2026-12-31')).toEqual([expect.stringMatching(/^2 documents .*30 September 2026/)]);
});

test('a paper that had no vault uid when its return was kept is the same one on another device', async () => {
  const vendor = { name: 'Sliema Marine', countryCode: 'MT', vatId: 'MT15121333' };
  const [backedUp, fresh] = ['2026-114', '2026-115'].map((invoiceNumber) =>
    addReadInvoice(mcId, { vendor, line: 'Repairs', rate: 18, invoiceNumber }),
  );
  sql("UPDATE parsed_invoices SET vault_uid = 'first' WHERE id = ?").run(backedUp);
  await freezeVatRun(mcId, await prepareVatRun(mcId, '2026-04-01', '2026-06-30'), 'Ana');
  // Clears the stored judgements, so that none of them stays tied to a row id that is about to
  // change.
  sql('DELETE FROM vat_determinations').run();
  // Moves this paper out of the way first, so that its old id is free for the other one. The uid
  // is filled in only where there was none.
  sql("UPDATE parsed_invoices SET id = 50, vault_uid = coalesce(vault_uid, 'second') WHERE id = ?").run(fresh);
  sql('UPDATE parsed_invoices SET id = ? WHERE id = ?').run(fresh, backedUp);
  // Each paper has another id than in the kept run, and one now has the id that the other had.
  // Both must still be found there, or their VAT would be deducted again.
  expect((await prepareVatRun(mcId, '2026-07-01', '2026-09-30')).summary.returns).toEqual([]);
});

test('a run that an older release kept without vault uids holds its papers, and none that has their ids here', async () => {
  const vendor = { name: 'Sliema Marine', countryCode: 'MT', vatId: 'MT15121333' };
  const bill = { vendor, line: 'Repairs', rate: 18 };
  const id = addReadInvoice(mcId, { ...bill, issueDate: '2026-06-10', invoiceNumber: '2026-114' });
  await freezeVatRun(mcId, await prepareVatRun(mcId, '2026-04-01', '2026-06-30'), 'Ana');
  // Leaves the kept document without its reference, so the paper has to be found in the run by
  // what else is known of it.
  sql("UPDATE vat_runs SET items = json_set(items, '$.documents[0].ref', NULL)").run();
  sql('DELETE FROM vat_determinations').run();
  sql("UPDATE parsed_invoices SET id = 50, vault_uid = 'june' WHERE id = ?").run(id);
  const other = addReadInvoice(mcId, { ...bill, net: 100, issueDate: '2026-07-10', invoiceNumber: '2026-120' });
  // Gives this paper the id that the kept run has for the first one. An id that happens to agree
  // must not make it pass for filed.
  sql("UPDATE parsed_invoices SET id = ?, vault_uid = 'july' WHERE id = ?").run(id, other);
  // Only 18% of 100 is deducted. With the June paper taken for new it would be -198, and with the
  // July one taken for filed there would be no return.
  expect((await prepareVatRun(mcId, '2026-07-01', '2026-09-30')).summary.returns).toMatchObject([{ netDue: -18 }]);
});

test('a purchase that came late counts as it was corrected, at once', async () => {
  // Gives the second quarter a paper of its own that came in time. The one added after keeping is
  // the late one.
  addReadInvoice(mcId, { issueDate: '2026-05-01' });
  await freezeVatRun(mcId, await prepareVatRun(mcId, '2026-04-01', '2026-06-30'), 'Ana');
  const vendor = { name: 'Sliema Marine', countryCode: 'MT', vatId: 'MT15121333' };
  const id = addReadInvoice(mcId, { vendor, line: 'Repairs', rate: 18, issueDate: '2026-06-20' });
  const next = async () => (await prepareVatRun(mcId, '2026-07-01', '2026-09-30')).summary.returns;
  expect(await next()).toMatchObject([{ netDue: -180 }]);
  await core.clock.jump(60 * SECOND_MS);
  const corrected = { invoiceNumber: '2026-114', issueDate: '2026-06-20', currency: 'EUR', total: 118, vatAmount: 18 };
  setFigures(id, { ...corrected, vendor: vendor.name });
  // Follows the corrected figures at the next prepare, without keeping anything in between: 18
  // where it was 180.
  expect(await next()).toMatchObject([{ netDue: -18 }]);
});

test('the next run says at once that a filed paper was deleted, and that the one that was put aside counts', async () => {
  const second = ['2026-04-01', '2026-06-30'] as const;
  addReadInvoice(mcId, { invoiceNumber: '1', issueDate: '2026-05-02' });
  const [counted = 0, copy = 0] = ['2026-114', '26-114'].map((invoiceNumber) =>
    addReadInvoice(mcId, { invoiceNumber }),
  );
  // 1,000 plus 25% is 1,250. All papers get the same total, and the numbers of the two that belong
  // together differ only in how the year is written.
  sql("UPDATE parsed_invoices SET total = 1250, currency = 'EUR'").run();
  await core.clock.jump(60 * SECOND_MS);
  // Put aside before the quarter is kept, so the kept run has no VAT for the copy.
  await core.bridge.vatDocOverrideSet(copy, { deductiblePct: 0 });
  await freezeVatRun(mcId, await prepareVatRun(mcId, ...second), 'Ana');
  await core.clock.jump(60 * SECOND_MS);
  await core.bridge.invoiceDelete(counted);
  // Two things follow from one deletion. The copy has nothing beside it any more and counts,
  // unlike in the kept run, and the deleted paper is missing. The order of the two notices is
  // checked as well.
  expect((await prepareVatRun(mcId, '2026-07-01', '2026-09-30')).summary.gaps).toEqual([
    expect.stringMatching(/^1 document has other VAT than in the kept run/),
    expect.stringMatching(/^1 document was removed since the run/),
  ]);
});

test('a purchase that came late counts at once as a fuller scan of it tells', async () => {
  addReadInvoice(mcId, LEGAL_FEES);
  await freezeVatRun(mcId, await prepareVatRun(mcId, '2026-04-01', '2026-06-30'), 'Ana');
  const [scan = 0, photo = 0] = [CHARTER_COMPANY, null].map((buyer) => addReadInvoice(mcId, { buyer }));
  for (const id of [scan, photo]) updateDocument(id, { vision_parsed_at: '2027-01-10 09:00:00' });
  updateDocument(scan, { buyer_vat_id: CHARTER_COMPANY.vatId });
  const claimed = async () => (await prepareVatRun(mcId, '2026-07-01', '2026-09-30')).summary.refunds;
  // Only the judging matters here, and the result is dropped. Both papers have been judged
  // separately before they become one, so an outdated judgement would show below.
  await claimed();
  mergeDocumentInto(photo, scan, 'the same invoice');
  // The photo is the paper that stays, and it has no buyer of its own. The claim of 250 therefore
  // has to rest on what the scan brought in.
  expect(await claimed()).toMatchObject([{ vat: 250, documents: [photo] }]);
});

// Without a vault uid the paper must be recognised in the kept run by other means, although its
// date has changed since.
test.each([null, 'paper'])(
  'an invoice that was given another date counts once, with the vault uid %s',
  async (vaultUid) => {
    const [second, third] = [['2026-04-01', '2026-06-30'] as const, ['2026-07-01', '2026-09-30'] as const];
    const vendor = { name: 'Sliema Marine', countryCode: 'MT', vatId: 'MT15121333' };
    const id = addReadInvoice(mcId, { vendor, line: 'Repairs', rate: 18, issueDate: '2026-06-30' });
    sql('UPDATE parsed_invoices SET vault_uid = ?').run(vaultUid);
    await freezeVatRun(mcId, await prepareVatRun(mcId, ...second), 'Ana');
    await core.clock.jump(60 * SECOND_MS);
    await freezeVatRun(mcId, await prepareVatRun(mcId, '2026-01-01', '2026-06-30'), 'Ana');
    // Sets a new date and repeats all other figures as they were, after a minute has passed so
    // that the change is later than the last kept run.
    const redate = async (issueDate: string) => {
      await core.clock.jump(60 * SECOND_MS);
      const figures = { invoiceNumber: '2026-114', currency: 'EUR', total: 1180, vatAmount: 180 };
      setFigures(id, { ...figures, issueDate, vendor: vendor.name });
    };
    await redate('2026-07-02');
    const next = async () => (await prepareVatRun(mcId, ...third)).summary;
    // The new date moves the paper into the third quarter, but the second quarter's return has its
    // VAT. It is told and not deducted a second time.
    expect(await next()).toMatchObject({
      returns: [],
      gaps: [expect.stringMatching(/^1 document is in the kept run of another period/)],
    });
    await core.clock.jump(60 * SECOND_MS);
    await freezeVatRun(mcId, await prepareVatRun(mcId, ...second), 'Ana');
    // Kept again, the second quarter no longer has the paper, so the third may deduct it. The
    // half-year run still has it but does not stand for a return.
    expect(await next()).toMatchObject({ returns: [{ netDue: -180 }] });
    // The return that was corrected for it has it no more.
    await redate('2026-06-30');
    // By its date the paper is back in June, where the corrected return lacks it. It now counts in
    // the third quarter as a late one, with the same 180.
    expect(await next()).toMatchObject({ returns: [{ netDue: -180 }] });
    await freezeVatRun(mcId, await prepareVatRun(mcId, ...third), 'Ana');
    expect((await prepareVatRun(mcId, '2026-10-01', '2026-12-31')).summary.gaps).toEqual([]);
  },
);
