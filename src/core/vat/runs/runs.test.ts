import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, test, vi } from 'vitest';
import { TYPED_VERSION } from '#core/ai/reading/version';
import { backgroundIdle } from '#core/base/background';
import { sha256Hex } from '#core/base/hash';
import { atOnce } from '#core/base/steps';
import { upsertApa, upsertPeriod } from '#core/budget/store/tables';
import { overviewNeeds } from '#core/company/overview/needs';
import { mergeDocumentInto } from '#core/documents/consolidate/fold';
import { deleteInvoice } from '#core/documents/ingest';
import { setFigures } from '#core/documents/ingest/by-hand';
import { linkDocument } from '#core/documents/links';
import { type DocumentColumns, updateDocument } from '#core/documents/rows';
import { noteUnreadHistory } from '#core/ledger/history-state';
import { setCategory } from '#core/ledger/transactions';
import { noteSentObject } from '#core/sharing/objects';
import { sql } from '#core/store/db';
import { SECOND_MS } from '#shared/days';
import { startOfflineCore } from '#testing/core';
import { addPayment } from '#testing/fixtures/documents';
import { addBank, addLocalBank, COMPANY_UID, column, insertRow } from '#testing/fixtures/store';
import { addReadInvoice, CHARTER_COMPANY, LAW_FIRM, LEGAL_FEES, MALTESE_CHARTER } from '#testing/fixtures/vat';
import { recomputeClaimable } from '../assess';
import { freezeVatRun, verifyVatRun } from '../frozen-runs';
import { vatRunFiles } from '../frozen-runs/files';
import type { VatProfileInput } from '../profile/record';
import { vatSummary } from '../summary';
import { glanceFilings, prepareVatRun } from '.';

const YEAR = ['2026-01-01', '2026-12-31'] as const;
let core: Awaited<ReturnType<typeof startOfflineCore>>;
let mcId: number;

beforeEach(async () => {
  core = await startOfflineCore({ now: '2027-01-10T10:00:00Z' });
  mcId = addBank();
  await core.bridge.vatProfileSave(mcId, MALTESE_CHARTER);
});

const summaryOfYear = async () => (await prepareVatRun(mcId, ...YEAR)).summary;

function editStoredSummary(path: string, value: string | number): void {
  sql('UPDATE vat_runs SET summary = json_set(summary, ?, ?)').run(path, value);
}

test('a subscription from outside the EU is declared, though its supplier has no VAT number', async () => {
  const vendor = { name: 'Blue Reef Charts Inc.', countryCode: 'US' };
  addReadInvoice(mcId, { vendor, line: 'Electronic charts, software subscription', rate: 0 });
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
  addReadInvoice(mcId, { issueDate: '2025-12-31' });
  addPayment(mcId, 'p1', 1234.5, { date: '2026-03-01' });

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
  await expect.poll(() => core.events('vatProgress').at(-1)).toMatchObject([{ phase: 'done' }]);
  expect(await core.bridge.vatRunPrepare(mcId, YEAR[1], YEAR[0])).toEqual({
    ok: false,
    error: 'A period needs a start and an end date',
  });
});

test('the figures at a glance wait until each of the period’s documents has its answer', async () => {
  const claimed = () => atOnce(glanceFilings(mcId, ...YEAR))?.refunds[0]?.vat;
  addReadInvoice(mcId);
  await summaryOfYear();
  expect(claimed()).toBe(250);
  addReadInvoice(mcId, { invoiceNumber: '2026-120' });
  expect(claimed()).toBeUndefined();
  await summaryOfYear();
  expect(claimed()).toBe(500);
});

test('a run takes the documents of its own days only, and the others get their answers behind it', async () => {
  const days = ['2025-12-31', ...YEAR, '2027-01-01', null];
  for (const issueDate of days) addReadInvoice(mcId, { ...LEGAL_FEES, issueDate });
  addReadInvoice(mcId, { ...LEGAL_FEES, issueDate: '2027-01-05', supplyDate: '2026-12-30' });
  const expected = {
    documents: 3,
    returns: [{ lines: [{ vat: 540 }, { vat: 540 }] }],
    gaps: expect.arrayContaining([expect.stringMatching(/^1 document has no date/)]),
  };
  expect(await summaryOfYear()).toMatchObject(expected);
  await core.clock.advance(3 * SECOND_MS);
  await backgroundIdle();
  expect(column('SELECT count(*) FROM vat_determinations')).toEqual([6]);
  expect(await summaryOfYear()).toMatchObject(expected);
});

test('a document of a kept quarter that came late and waits for a decision keeps the next run from being ready', async () => {
  await freezeVatRun(mcId, await prepareVatRun(mcId, '2026-07-01', '2026-09-30'), 'Ana');
  const late = addReadInvoice(mcId, { ...LEGAL_FEES, rate: 19, issueDate: '2026-09-10' });
  const vendor = { name: 'Sliema Cabs', countryCode: 'MT', vatId: 'MT15121333' };
  const slip = { documentType: 'receipt', invoiceNumber: null, vendor, line: 'Taxi', net: 20, rate: 18 } as const;
  const [, alike] = [1, 2].map(() => addReadInvoice(mcId, { ...slip, issueDate: '2026-11-10' }));
  sql("UPDATE parsed_invoices SET total = parsed_json ->> 'total'").run();
  const { summary } = await prepareVatRun(mcId, '2026-10-01', '2026-12-31');
  expect(summary.review.map(({ invoiceId }) => invoiceId).sort()).toEqual([late, alike]);
  expect(overviewNeeds(mcId)?.vatRun).toMatchObject({ period: 'Q4 2026', toCheck: 2 });
  const { companies } = await core.bridge.roleHomeFacts('owner', { mcIds: [mcId] });
  expect(companies[0]?.vat).toMatchObject({ period: 'Q4 2026', toCheck: 2 });
});

test('meals that look like one another, of which nothing is deducted, are one in their run, or in the next', async () => {
  const quarter = ['2026-04-01', '2026-06-30'] as const;
  await freezeVatRun(mcId, await prepareVatRun(mcId, ...quarter), 'Ana');
  const vendor = { name: 'Sliema Grill', countryCode: 'MT', vatId: 'MT15121333' };
  const meal = {
    documentType: 'receipt',
    invoiceNumber: null,
    vendor,
    line: 'Restaurant dinner',
    net: 50,
    rate: 18,
  } as const;
  for (const _ of [1, 2, 3]) addReadInvoice(mcId, meal);
  sql("UPDATE parsed_invoices SET total = parsed_json ->> 'total'").run();
  for (const [from, to] of [quarter, ['2026-07-01', '2026-09-30']] as const) {
    const { summary } = await prepareVatRun(mcId, from, to);
    expect(summary).toMatchObject({ documents: 1, notRecoverable: [{ vat: 9 }], review: [] });
  }
});

test('a purchase that came after its quarter was kept is named where the quarter is shown again', async () => {
  const quarter = ['2026-07-01', '2026-09-30'] as const;
  const named = async () =>
    (await prepareVatRun(mcId, ...quarter)).summary.gaps.some((gap) => gap.includes('was first kept'));
  await freezeVatRun(mcId, await prepareVatRun(mcId, ...quarter), 'Ana');
  addReadInvoice(mcId, { issueDate: '2026-09-10' });
  expect(await named()).toBe(true);
  await freezeVatRun(mcId, await prepareVatRun(mcId, ...quarter), 'Ana');
  expect(await named()).toBe(false);
});

test('what was bought before the company had its VAT number is deducted, once that holds for those days', async () => {
  const [first, second] = [['2026-01-01', '2026-03-31'] as const, ['2026-04-01', '2026-06-30'] as const];
  const keep = async (period: readonly [string, string]) =>
    freezeVatRun(mcId, await prepareVatRun(mcId, ...period), 'Ana');
  sql("INSERT INTO company_profile (managed_client_id, legal_name) VALUES (?, 'Aurora Yachting')").run(mcId);
  await core.bridge.vatProfileSave(mcId, { ...MALTESE_CHARTER, registrations: [] });
  const vendor = { name: 'Sliema Marine', countryCode: 'MT', vatId: 'MT16171823' };
  const buyer = { name: 'Aurora Yachting' };
  addReadInvoice(mcId, { vendor, buyer, line: 'Repairs', rate: 18, issueDate: '2026-02-10' });
  expect(await keep(first)).toMatchObject({ returns: [], notRecoverable: [{ vat: 180 }] });
  expect((await prepareVatRun(mcId, ...second)).summary).toMatchObject({ returns: [], notRecoverable: [] });

  const registerFrom = (validFrom: string) => {
    const registrations = (MALTESE_CHARTER.registrations ?? []).map((each) => ({ ...each, validFrom }));
    return core.bridge.vatProfileSave(mcId, { ...MALTESE_CHARTER, registrations });
  };
  // Of this nothing comes back at any time.
  addReadInvoice(mcId, { vendor, buyer, line: 'Dinner', rate: 18, issueDate: '2026-02-11', invoiceNumber: 'D-1' });
  await registerFrom('2026-04-10');
  await prepareVatRun(mcId, ...first);
  const { returns, gaps } = (await prepareVatRun(mcId, ...second)).summary;
  expect([returns, gaps.filter((gap) => gap.includes('before the company’s MT VAT number held'))]).toEqual([
    [],
    [expect.stringMatching(/^1 purchase has .*\(10 April 2026\)/)],
  ]);

  await registerFrom('2026-01-15');
  expect(await keep(second)).toMatchObject({ returns: [{ netDue: -180 }] });
  expect((await prepareVatRun(mcId, '2026-07-01', '2026-09-30')).summary.returns).toEqual([]);
});

test('a run names what has a day in it, but is part of a period that was never kept', async () => {
  const [before, first] = [['2025-10-01', '2025-12-31'] as const, ['2026-01-01', '2026-03-31'] as const];
  const named = async () =>
    (await prepareVatRun(mcId, ...first)).summary.gaps.filter((gap) => gap.includes('part of earlier ones'));
  addReadInvoice(mcId, { issueDate: '2025-11-10', invoiceNumber: 'of November alone' });
  addReadInvoice(mcId, { issueDate: '2026-01-08', supplyDate: '2025-12-31' });
  const charter = { vendor: CHARTER_COMPANY, line: 'Yacht charter', rate: 18, invoiceNumber: 'S-1' };
  addReadInvoice(mcId, { ...charter, issueDate: '2025-12-02', supplyDate: '2026-02-10' });
  expect(await named()).toEqual([expect.stringMatching(/^2 documents are invoiced .* \(December 2025\) — no run/)]);
  await freezeVatRun(mcId, await prepareVatRun(mcId, ...before), 'Ana');
  expect(await named()).toEqual([]);
});

test('a credit note that came after its quarter was kept counts in the next, also under its invoice’s number', async () => {
  const quarter = ['2026-07-01', '2026-09-30'] as const;
  addReadInvoice(mcId, { issueDate: '2026-09-01' });
  await freezeVatRun(mcId, await prepareVatRun(mcId, ...quarter), 'Ana');
  addReadInvoice(mcId, { documentType: 'credit_note', net: 400, issueDate: '2026-09-20' });
  expect((await prepareVatRun(mcId, ...quarter)).summary.refunds).toMatchObject([{ vat: 150 }]);
  const next = async () => (await prepareVatRun(mcId, '2026-10-01', '2026-12-31')).summary.refunds;
  expect(await next()).toMatchObject([{ country: 'HR', vat: -100 }]);
  await freezeVatRun(mcId, await prepareVatRun(mcId, ...quarter), 'Ana');
  addReadInvoice(mcId, { documentType: 'credit_note', net: 60, issueDate: '2026-09-25' });
  expect(await next()).toMatchObject([{ country: 'HR', vat: -15 }]);
});

test('a late purchase counts at once, though it was judged before its own checks, as when a colleague’s answers arrive', async () => {
  addReadInvoice(mcId, { invoiceNumber: 'in time' });
  await freezeVatRun(mcId, await prepareVatRun(mcId, '2026-04-01', '2026-06-30'), 'Ana');
  addReadInvoice(mcId, { net: 600 });
  await core.clock.jump(SECOND_MS);
  await recomputeClaimable(mcId);
  const { byStatus, refunds } = (await prepareVatRun(mcId, '2026-07-01', '2026-09-30')).summary;
  expect([byStatus.review, refunds]).toMatchObject([0, [{ vat: 150 }]]);
});

test('a late bill counts though others bore its contract’s number, and a paper in the place of another does not', async () => {
  const [second, third] = [['2026-04-01', '2026-06-30'] as const, ['2026-07-01', '2026-09-30'] as const];
  const vendor = { name: 'Sliema Marine', countryCode: 'MT', vatId: 'MT15121333' };
  const add = (uid: string, issueDate: string, invoiceNumber: string) => {
    const id = addReadInvoice(mcId, { vendor, line: 'Repairs', rate: 18, issueDate, invoiceNumber });
    sql('UPDATE parsed_invoices SET vault_uid = ? WHERE id = ?').run(uid, id);
  };
  add('april', '2026-04-30', 'C-77');
  add('may', '2026-05-31', 'C-77');
  add('scan', '2026-06-30', '2026-114');
  add('blurred scan', '2026-06-15', '2026-174');
  await freezeVatRun(mcId, await prepareVatRun(mcId, ...second), 'Ana');
  sql("DELETE FROM parsed_invoices WHERE vault_uid = 'may' OR vault_uid LIKE '%scan'").run();
  for (const [month, day] of Object.entries({ june: '2026-06-20', july: '2026-07-31' })) add(month, day, 'C-77');
  add('may again', '2026-05-31', 'C-77');
  add('correction', '2026-07-01', '2026-114-R');
  add('sharp scan', '2026-06-15', '2026-114/2');
  expect((await prepareVatRun(mcId, ...third)).summary).toMatchObject({
    returns: [{ netDue: -360 }],
    gaps: expect.arrayContaining([expect.stringMatching(/^1 document is in the kept run of another period/)]),
  });
});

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
    const soFar = async () => freezeVatRun(mcId, await prepareVatRun(mcId, '2026-01-01', '2026-06-30'), 'Ana');
    await soFar();
    deleteInvoice(filed);
    await core.clock.jump(60 * SECOND_MS);
    await soFar();
    const next = async () => (await prepareVatRun(mcId, ...third)).summary;
    const removed = [expect.stringMatching(/^1 document was removed since the run of an earlier period was kept/)];
    expect(await next()).toMatchObject({ returns: [], gaps: removed });
    const alike = addReadInvoice(mcId, { ...bill, net, invoiceNumber: '2026-115' });
    expect(await next()).toMatchObject({
      returns: [],
      review: [
        { invoiceId: alike, reasons: [expect.stringMatching(/^Looks like a paper that an earlier return has/)] },
      ],
    });
    await core.bridge.vatDocOverrideSet(alike, { deductiblePct: 100 });
    expect(await next()).toMatchObject({ returns: [{ netDue: net * -0.18 }], gaps: [...removed, expect.anything()] });
    await core.bridge.vatDocOverrideSet(alike, { deductiblePct: null });
    await core.clock.jump(60 * SECOND_MS);
    await freezeVatRun(mcId, await prepareVatRun(mcId, ...second), 'Ana');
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
  await freezeVatRun(mcId, await prepareVatRun(mcId, '2026-01-01', '2026-07-20'), 'Ana');
  expect((await prepareVatRun(mcId, '2026-07-01', '2026-09-30')).summary.returns).toMatchObject([{ netDue: -180 }]);
  const { gaps } = (await prepareVatRun(mcId, ...quarter)).summary;
  expect(gaps).toContainEqual(expect.stringMatching(/^1 purchase came after this period’s run was first kept/));

  // Kept again with it, the run is the one that stands.
  await core.clock.jump(60 * SECOND_MS);
  const { runId } = await freezeVatRun(mcId, await prepareVatRun(mcId, ...quarter), 'Ana');
  expect(await core.bridge.vatRunPrepare(mcId, ...quarter)).toMatchObject({ kept: { runId } });
});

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
  addReadInvoice(mcId, { vendor, line: 'Repairs', rate: 18, issueDate: '2025-10-20' });
  expect((await prepareVatRun(mcId, '2026-01-01', '2026-03-31')).summary.returns).toMatchObject([{ netDue: -180 }]);
});

test('a month that the accountant gets by itself hides no return of its quarter from the next one', async () => {
  const keep = async (from: string, to: string) => {
    await core.clock.jump(60 * SECOND_MS);
    return freezeVatRun(mcId, await prepareVatRun(mcId, from, to), 'Ana');
  };
  await keep('2026-01-01', '2026-03-31');
  const vendor = { name: 'Sliema Marine', countryCode: 'MT', vatId: 'MT15121333' };
  for (const issueDate of ['2026-02-20', '2026-03-20'])
    addReadInvoice(mcId, { vendor, line: 'Repairs', rate: 18, issueDate, invoiceNumber: issueDate });
  await keep('2026-03-01', '2026-03-31');
  expect((await keep('2026-04-01', '2026-06-30')).returns).toMatchObject([{ netDue: -360 }]);
});

test('what a month has deducted is not deducted again by the first quarter, though looks were kept beside it', async () => {
  const keep = async (from: string, to: string) => {
    await core.clock.jump(60 * SECOND_MS);
    return freezeVatRun(mcId, await prepareVatRun(mcId, from, to), 'Ana');
  };
  await keep('2026-01-01', '2026-05-31');
  const vendor = { name: 'Sliema Marine', countryCode: 'MT', vatId: 'MT15121333' };
  addReadInvoice(mcId, { vendor, line: 'Repairs', rate: 18, issueDate: '2026-05-20' });
  expect((await keep('2026-05-01', '2026-05-31')).returns).toMatchObject([{ netDue: -180 }]);
  for (const [from, to] of [['2026-06-01', '2026-06-30'], YEAR] as const) await keep(from, to);
  expect((await keep('2026-07-01', '2026-09-30')).returns).toEqual([]);
});

test('what a return of two months has deducted is not deducted again by the next, though quarters were kept beside them', async () => {
  const keep = async (from: string, to: string) => {
    await core.clock.jump(60 * SECOND_MS);
    return freezeVatRun(mcId, await prepareVatRun(mcId, from, to), 'Ana');
  };
  await keep('2026-04-01', '2026-06-30');
  const vendor = { name: 'Sliema Marine', countryCode: 'MT', vatId: 'MT15121333' };
  addReadInvoice(mcId, { vendor, line: 'Repairs', rate: 18, issueDate: '2026-06-20' });
  expect((await keep('2026-05-01', '2026-06-30')).returns).toMatchObject([{ netDue: -180 }]);
  expect((await keep('2026-07-01', '2026-08-31')).returns).toEqual([]);
});

test('a late purchase that a yearly return has isn’t deducted again, though the quarters of that year were kept as looks', async () => {
  const registrations = [{ country: 'MT', filing: 'annual', vatNumber: CHARTER_COMPANY.vatId, primary: true }] as const;
  await core.bridge.vatProfileSave(mcId, { ...MALTESE_CHARTER, registrations: [...registrations] });
  const vendor = { name: 'Sliema Marine', countryCode: 'MT', vatId: 'MT15121333' };
  for (const [from, to] of [
    ['2025-07-01', '2025-09-30'],
    ['2025-10-01', '2025-12-31'],
    ['2025-01-01', '2025-12-31'],
  ] as const) {
    await core.clock.jump(60 * SECOND_MS);
    addReadInvoice(mcId, { vendor, line: 'Repairs', rate: 18, issueDate: '2025-12-20', invoiceNumber: to + from });
    await freezeVatRun(mcId, await prepareVatRun(mcId, from, to), 'Ana');
  }
  expect((await summaryOfYear()).returns).toEqual([]);
});

test('beside monthly returns, a quarter deducts what came late, though the month after it has that, too', async () => {
  const keep = async (from: string, to: string) => {
    await core.clock.jump(60 * SECOND_MS);
    return freezeVatRun(mcId, await prepareVatRun(mcId, from, to), 'Ana');
  };
  await keep('2026-01-01', '2026-03-31');
  await keep('2026-06-01', '2026-06-30');
  const vendor = { name: 'Sliema Marine', countryCode: 'MT', vatId: 'MT15121333' };
  for (const issueDate of ['2026-06-20', '2026-03-20'])
    addReadInvoice(mcId, { vendor, line: 'Repairs', rate: 18, issueDate, invoiceNumber: issueDate });
  expect((await keep('2026-07-01', '2026-07-31')).returns).toMatchObject([{ netDue: -360 }]);
  expect((await keep('2026-04-01', '2026-06-30')).returns).toMatchObject([{ netDue: -360 }]);
  expect((await keep('2026-08-01', '2026-08-31')).returns).toEqual([]);
  expect((await keep('2026-07-01', '2026-09-30')).returns).toEqual([]);
});

test('a run says which of its returns a state doesn’t take for these days', async () => {
  const registrations = [
    { country: 'HR', filing: 'quarterly', validTo: '2026-03-31' },
    { country: 'HR', filing: 'monthly', validFrom: '2026-04-01' },
    { country: 'MT', filing: 'quarterly', vatNumber: CHARTER_COMPANY.vatId },
  ] as const;
  await core.bridge.vatProfileSave(mcId, { ...MALTESE_CHARTER, registrations: [...registrations] });
  addReadInvoice(mcId);
  addReadInvoice(mcId, { issueDate: '2026-02-10' });
  addReadInvoice(mcId, { ...LEGAL_FEES, issueDate: '2026-05-20' });
  const others = async (from: string, to: string) =>
    (await prepareVatRun(mcId, from, to)).summary.returns.map(({ country, otherFiling }) => [country, otherFiling]);
  expect(await others('2026-05-01', '2026-05-31')).toEqual([
    ['HR', undefined],
    ['MT', 'quarterly'],
  ]);
  expect(await others('2026-04-01', '2026-06-30')).toEqual([
    ['HR', 'monthly'],
    ['MT', undefined],
  ]);
  expect(await others('2026-01-01', '2026-03-31')).toEqual([['HR', undefined]]);
});

test('VAT to pay that came late is told by the run of its state’s next return, and by no other', async () => {
  const registrations = [
    { country: 'MT', filing: 'quarterly', vatNumber: CHARTER_COMPANY.vatId },
    { country: 'HR', filing: 'monthly' },
  ] as const;
  await core.bridge.vatProfileSave(mcId, { ...MALTESE_CHARTER, registrations: [...registrations] });
  for (const from of ['2026-04-01', '2026-06-01']) {
    await freezeVatRun(mcId, await prepareVatRun(mcId, from, '2026-06-30'), 'Ana');
  }
  addReadInvoice(mcId, { ...LEGAL_FEES, issueDate: '2026-06-20' });
  const told = async (to: string) => (await prepareVatRun(mcId, '2026-07-01', to)).summary.gaps;
  const late = expect.stringMatching(/^1 document with VAT to pay came after .* was kept \(June 2026\) — prepare/);
  expect(await told('2026-07-31')).toEqual([]);
  expect(await told('2026-09-30')).toEqual([late]);
  // Once a registration has ended, no run of its own follows.
  const ended = { ...registrations[0], filing: 'monthly', validTo: '2026-06-30' } as const;
  const quarterly = { country: 'HR', filing: 'quarterly' } as const;
  await core.bridge.vatProfileSave(mcId, { ...MALTESE_CHARTER, registrations: [ended, quarterly] });
  expect(await told('2026-09-30')).toEqual([late]);
});

test('the next run asks about a paper that was taken for no purchase when its quarter was kept', async () => {
  const vendor = { name: 'Malta Customs Department', countryCode: 'MT' };
  const paper = addReadInvoice(mcId, { documentType: 'statement', vendor, line: 'Spare parts', rate: 18 });
  await freezeVatRun(mcId, await prepareVatRun(mcId, '2026-04-01', '2026-06-30'), 'Ana');
  await core.clock.jump(60 * SECOND_MS);
  const next = async () => (await prepareVatRun(mcId, '2026-07-01', '2026-09-30')).summary.gaps;
  expect(await next()).toEqual([]);
  sql("UPDATE parsed_invoices SET parsed_json = json_set(parsed_json, '$.documentType', 'other')").run();
  updateDocument(paper, { document_type: 'other', vision_parsed_at: '2027-01-10 11:00:00' });
  expect(await next()).toEqual([expect.stringMatching(/^1 document needs a decision/)]);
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
  expect(await next()).toEqual([expect.stringMatching(/^1 document has other VAT than in the kept run/)]);
  await core.clock.jump(60 * SECOND_MS);
  await freezeVatRun(mcId, await prepareVatRun(mcId, '2026-04-01', '2026-06-30'), 'Ana');
  expect(await next()).toEqual([]);
});

test('the next run names a filed charter whose VAT turns out to be due in another state', async () => {
  const home = { country: 'MT', vatNumber: CHARTER_COMPANY.vatId };
  const registeredIn = (...states: string[]) =>
    core.bridge.vatProfileSave(mcId, {
      ...MALTESE_CHARTER,
      registrations: [home, ...states.map((country) => ({ country }))],
    });
  await registeredIn('FR');
  addReadInvoice(mcId, { vendor: CHARTER_COMPANY, buyer: LAW_FIRM, line: 'Yacht charter', rate: 13 });
  await freezeVatRun(mcId, await prepareVatRun(mcId, '2026-04-01', '2026-06-30'), 'Ana');
  const next = async () => (await prepareVatRun(mcId, '2026-07-01', '2026-09-30')).summary.gaps;
  expect(await next()).toEqual([]);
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
  addReadInvoice(mcId, { ...sale, invoiceNumber: '2026-115' });
  const { gaps } = (await prepareVatRun(mcId, '2026-07-01', '2026-09-30')).summary;
  expect(gaps).toContainEqual(expect.stringMatching(/^1 document with VAT to pay came after the run/));
});

test('a sale that was kept undecided is still to be decided, and did not come late', async () => {
  const quarter = ['2026-04-01', '2026-06-30'] as const;
  const buyer = { name: 'Sliema Marine', countryCode: 'MT' };
  addReadInvoice(mcId, { vendor: CHARTER_COMPANY, buyer, line: 'Charter', rate: 0 });
  const kept = await prepareVatRun(mcId, ...quarter);
  expect(kept.summary.byStatus).toMatchObject({ review: 1 });
  await freezeVatRun(mcId, kept, 'Ana');
  const { gaps } = (await prepareVatRun(mcId, '2026-07-01', '2026-09-30')).summary;
  expect(gaps).toEqual([expect.stringMatching(/^1 document of an earlier period is to be decided/)]);
});

test('two sales under one number are both declared, and the run says so', async () => {
  const buyer = { name: 'Sliema Marine', countryCode: 'MT' };
  const sale = { vendor: CHARTER_COMPANY, buyer, line: 'Charter', rate: 18 };
  for (const [issueDate, net] of [
    ['2026-05-12', 1000],
    ['2026-05-20', 400],
  ] as const)
    addReadInvoice(mcId, { ...sale, issueDate, net });
  sql("UPDATE parsed_invoices SET total = parsed_json ->> 'total'").run();
  const said = expect.stringMatching(/^1 sale looks like a copy or the correction of another \(2026-114\)/);
  expect(await summaryOfYear()).toMatchObject({ returns: [{ netDue: 252 }], review: [], gaps: [said] });
});

test('the next run names a filed bill that is in question since another came under its number', async () => {
  const vendor = { name: 'Sliema Marine', countryCode: 'MT', vatId: 'MT15121333' };
  const add = (issueDate: string, net: number) =>
    addReadInvoice(mcId, { vendor, line: 'Repairs', rate: 18, issueDate, net });
  const withTotals = () => sql("UPDATE parsed_invoices SET total = parsed_json ->> 'total'").run();
  const filed = add('2026-06-05', 1000);
  withTotals();
  await freezeVatRun(mcId, await prepareVatRun(mcId, '2026-04-01', '2026-06-30'), 'Ana');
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
  expect((await next()).gaps).toContainEqual(named);
});

test.each([
  ['its till receipt', { documentType: 'receipt', invoiceNumber: null }, null],
  ['its till receipt, on one payment', { documentType: 'receipt', invoiceNumber: null }, 'paid'],
  ['the scan before it, on one payment', { issueDate: '2026-06-10' }, 'paid'],
  ['a copy of the month before, on one payment', { issueDate: '2026-05-29' }, 'paid'],
] as const)('an invoice that came after %s was filed is not deducted again', async (_name, earlier, payment) => {
  const quarter = ['2026-04-01', '2026-06-30'] as const;
  const vendor = { name: 'Sliema Marine', countryCode: 'MT', vatId: 'MT15121333' };
  const bill = { vendor, line: 'Repairs', net: 20, rate: 18, issueDate: '2026-06-20' };
  const papers = [addReadInvoice(mcId, { ...bill, ...earlier })];
  const withTotals = () => sql("UPDATE parsed_invoices SET total = parsed_json ->> 'total', currency = 'EUR'").run();
  withTotals();
  await freezeVatRun(mcId, await prepareVatRun(mcId, ...quarter), 'Ana');
  await core.clock.jump(60 * SECOND_MS);
  papers.push(addReadInvoice(mcId, bill));
  withTotals();
  if (payment) {
    addPayment(mcId, payment, 23.6, { date: '2026-06-20' });
    for (const id of papers) linkDocument(id, payment);
  }
  expect((await prepareVatRun(mcId, '2026-07-01', '2026-09-30')).summary).toMatchObject({ returns: [], review: [] });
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
    const receipt = add('receipt', '991');
    await freezeVatRun(mcId, await prepareVatRun(mcId, ...second), 'Ana');
    await core.clock.jump(60 * SECOND_MS);
    const invoice = add('invoice', '2026-114');
    const next = async () => (await prepareVatRun(mcId, ...third)).summary;
    expect(await next()).toMatchObject({ returns: [], review: [{ invoiceId: invoice }] });
    if (first === 'later') {
      await core.bridge.vatDocOverrideSet(invoice, { deductiblePct: 0 });
      await core.bridge.vatDocOverrideSet(receipt, { deductiblePct: 100 });
    } else {
      await core.bridge.vatDocOverrideSet(receipt, { deductiblePct: 0 });
      expect(await next()).toMatchObject({ returns: [] });
      await freezeVatRun(mcId, await prepareVatRun(mcId, ...second), 'Ana');
    }
    const { returns, review, gaps } = await next();
    expect([returns, review, gaps.filter((gap) => gap.includes('prepare that period again'))]).toEqual([[], [], []]);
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
  setFigures(id, { ...corrected, total: 125, vatAmount: 25 });
  setFigures(meal, { ...corrected, vendor: cafe.name, invoiceNumber: '7', total: 118, vatAmount: 18 });
  const next = async () => (await prepareVatRun(mcId, ...third)).summary;
  const gaps = [expect.stringMatching(/^1 document has other VAT than in the kept run of an earlier period/)];
  expect(await next()).toMatchObject({ refunds: [], gaps });
  await core.clock.jump(60 * SECOND_MS);
  await freezeVatRun(mcId, await prepareVatRun(mcId, ...second), 'Ana');
  expect(await next()).toMatchObject({ refunds: [], gaps: [] });
});

test.each<[string, (id: number, vendor: { name: string; vat: string }) => unknown]>([
  ['what was bought', (id) => core.bridge.vatDocOverrideSet(id, { lineNature: { 0: 'restaurant' } })],
  ['what its supplier sells', (_id, vendor) => core.bridge.vatSupplierRuleSet(mcId, vendor, 'restaurant')],
  [
    'its currency',
    (id, { name: vendor }) => {
      const [invoiceNumber, issueDate] = ['2026-114', '2026-05-12'];
      setFigures(id, { vendor, invoiceNumber, issueDate, currency: 'EUR', total: 1180, vatAmount: 180 });
    },
  ],
])('the next run says that a person has corrected %s since its return', async (_fact, correct) => {
  const second = ['2026-04-01', '2026-06-30'] as const;
  const [name, vat] = ['Sliema Marine', 'MT15121333'];
  const vendor = { name, countryCode: 'MT', vatId: vat };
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
  const correction = addReadInvoice(mcId, { ...bill, net: 900, issueDate: '2026-07-05' });
  sql("UPDATE parsed_invoices SET total = parsed_json ->> 'total'").run();
  await core.bridge.vatDocOverrideSet(filed, { deductiblePct: 0 });
  await core.bridge.vatDocOverrideSet(correction, { deductiblePct: 100 });
  const next = async () => (await prepareVatRun(mcId, ...third)).summary;
  const told = expect.stringMatching(/^1 document has other VAT than in the kept run of an earlier period/);
  expect(await next()).toMatchObject({ returns: [{ netDue: -162 }], gaps: [told, expect.anything()] });
  const again = await prepareVatRun(mcId, ...second);
  expect(again.summary).toMatchObject({
    returns: [],
    notRecoverable: [{ reason: expect.stringMatching(/^Put aside/) }],
  });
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
  expect(await again()).toMatchObject({ returns: [{ netDue: -90 }], gaps: [told, expect.anything()] });
  await setShare(60);
  const asKept = await again();
  expect(asKept.returns).toMatchObject([{ netDue: -108 }]);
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
  await core.bridge.vatSupplierRuleSet(mcId, { name: vendor.name, vat: vendor.vatId }, 'repair');
  await setShare(60);
  expect((await prepareVatRun(mcId, '2026-07-01', '2026-09-30')).summary.gaps).toEqual([]);
  const { gaps } = (await prepareVatRun(mcId, ...second)).summary;
  expect(gaps).toContainEqual(expect.stringMatching(/^1 purchase deducts another share .* set the one of that time/));
});

test('a yacht that is also used privately deducts the company’s own share, and the run asks once whether her state allows it', async () => {
  const registrations = [{ country: 'IT', vatNumber: 'IT12345670017' }];
  const mixed = { activity: 'mixed', deduction: 'pro_rata', proRataPct: 60, registrations } as const;
  await core.bridge.vatProfileSave(mcId, { establishment: 'IT', taxable: true, ...mixed });
  const vendor = { name: 'Cantiere Levante', countryCode: 'IT', vatId: 'IT03487840104' };
  const buyer = { ...CHARTER_COMPANY, vatId: 'IT12345670017' };
  for (const line of ['Repairs', 'Berth']) addReadInvoice(mcId, { vendor, buyer, line, rate: 22, invoiceNumber: line });
  const { returns, review, gaps } = await summaryOfYear();
  expect([returns, review]).toMatchObject([[{ netDue: -264 }], []]);
  expect(gaps.filter((gap) => /^60% of the VAT .* confirm that this is allowed in IT/.test(gap))).toHaveLength(1);
});

test('a run says how a chartered yacht deducts in a state that allows nothing for one of mixed use', async () => {
  const vendor = { name: 'Sliema Marine', countryCode: 'MT', vatId: 'MT15121333' };
  for (const line of ['Berth', 'Legal fees']) addReadInvoice(mcId, { vendor, line, rate: 18, invoiceNumber: line });
  // Its VAT was charged wrongly, so no state allows or denies anything.
  addReadInvoice(mcId, { line: 'Repairs' });
  addReadInvoice(mcId, {
    vendor: CHARTER_COMPANY,
    buyer: LAW_FIRM,
    line: 'Yacht charter',
    rate: 18,
    invoiceNumber: '7',
  });
  const shared = { ...MALTESE_CHARTER, deduction: 'pro_rata', proRataPct: 60 } as const;
  await core.bridge.vatProfileSave(mcId, { ...shared, activity: 'mixed' });
  const told = expect.stringMatching(/^1 purchase for the yacht deducts nothing, .* choose “Commercial — chartering”/);
  expect(await summaryOfYear()).toMatchObject({ returns: [{ netDue: 72 }], gaps: expect.arrayContaining([told]) });
  await core.bridge.vatProfileSave(mcId, shared);
  const { returns, gaps } = await summaryOfYear();
  expect([returns, gaps]).toMatchObject([[{ netDue: -36 }], expect.not.arrayContaining([told])]);
});

test('a run names what owes VAT under reverse charge and deducts none of it, because a person has said so', async () => {
  const id = addReadInvoice(mcId, LEGAL_FEES);
  const costly = async () => (await summaryOfYear()).gaps.filter((gap) => gap.includes('none of which is deducted'));
  expect(await costly()).toEqual([]);
  await core.bridge.vatDocOverrideSet(id, { deductiblePct: 0 });
  expect(await costly()).toEqual([expect.stringMatching(/^1 purchase owes .* \(2026-114\)/)]);
  await core.bridge.vatProfileSave(mcId, { ...MALTESE_CHARTER, activity: 'private_use' });
  expect(await costly()).toEqual([]);
});

test('a run asks whether a company with a VAT number is right to deduct none', async () => {
  addReadInvoice(mcId);
  addReadInvoice(mcId, LEGAL_FEES);
  const askedOf = async (profile: VatProfileInput) => {
    await core.bridge.vatProfileSave(mcId, { ...MALTESE_CHARTER, ...profile });
    return (await summaryOfYear()).gaps.filter((gap) => gap.startsWith('2 purchases have VAT, none of which'));
  };
  const holding = { activity: 'holding', deduction: 'none' } as const;
  for (const profile of [{ taxable: false }, { deduction: 'none' }] as const)
    expect(await askedOf(profile)).toHaveLength(1);
  for (const profile of [{}, { taxable: false, registrations: [] }, holding])
    expect(await askedOf(profile)).toEqual([]);
  addReadInvoice(mcId, { vendor: CHARTER_COMPANY, buyer: LAW_FIRM, line: 'Yacht charter', rate: 18 });
  expect(await askedOf(holding)).toHaveLength(1);
});

test('a run asks about what a charterer’s advance paid for, as long as that advance bears no VAT', async () => {
  const asked = async () => (await summaryOfYear()).gaps.filter((gap) => gap.startsWith('Charterers’ advances'));
  const charter = (vatRate: number) => {
    const fee = { description: 'Charter M/Y Aurora', total: 10_000, vatRate: 18 };
    const lineItems = [fee, { description: 'APA 30%', total: 3000, vatRate }];
    const vat = 1800 + 30 * vatRate;
    const sums = { subtotal: 13_000, vatAmount: vat, total: 13_000 + vat };
    return addReadInvoice(mcId, {
      vendor: CHARTER_COMPANY,
      buyer: { name: 'J. Sloane' },
      rate: 18,
      ...sums,
      lineItems,
    });
  };
  const untaxed = charter(0);
  expect(await asked()).toEqual([]);
  addReadInvoice(mcId);
  expect(await asked()).toHaveLength(1);
  deleteInvoice(untaxed);
  charter(18);
  expect(await asked()).toEqual([]);
  addPayment(mcId, 'apa', -3000, { narrative: 'APA, charter in May', date: '2026-05-02' });
  expect(await asked()).toHaveLength(1);
});

test('a run asks about an advance on the days of its charter, also where no bank of the company’s received it then', async () => {
  const charter = { kind: 'charter', name: 'Sloane', starts_on: '2026-07-04', ends_on: '2026-07-11' };
  upsertPeriod(mcId, 'qz:period:july', 1, charter);
  for (const issueDate of ['2026-05-12', '2026-07-05']) addReadInvoice(mcId, { issueDate, invoiceNumber: issueDate });
  const asked = async (from: string, to: string) =>
    (await prepareVatRun(mcId, from, to)).summary.gaps.filter((gap) => gap.startsWith('Charterers’ advances')).length;
  expect(await asked('2026-07-01', '2026-09-30')).toBe(0);
  const received = [{ minor: 3_000_000, on: '2026-06-20' }];
  upsertApa(mcId, 'qz:apa:july', 1, { period: 'qz:period:july', currency: 'EUR', received });
  expect(await asked('2026-07-01', '2026-09-30')).toBe(1);
  expect(await asked('2026-04-01', '2026-06-30')).toBe(0);
  upsertPeriod(mcId, 'qz:period:july', 2, { ...charter, status: 'cancelled' });
  expect(await asked('2026-07-01', '2026-09-30')).toBe(0);
});

test('a run says that a sale of which only the bank knows is in no return', async () => {
  const received = { date: '2026-09-02', direction: 'in' } as const;
  const fee = addPayment(mcId, 'fee', -45_000, { ...received, narrative: 'M/Y Aurora 5-12 September' });
  setCategory(mcId, fee, 'Charter & revenue', 'ai');
  addPayment(mcId, 'half', -30_000, { ...received, narrative: 'Charter deposit 50%' });
  addPayment(mcId, 'rest', -60_000, { ...received, narrative: 'M/Y Aurora balance and APA' });
  addPayment(mcId, 'advance', -20_000, { ...received, narrative: 'Camper & Sons: APA M/Y Aurora 5-12 September' });
  addPayment(mcId, 'top-up', -5000, { ...received, narrative: 'APA balance M/Y Aurora' });
  const told = async () => (await summaryOfYear()).gaps.filter((gap) => gap.includes('is in no return'));
  expect(await told()).toEqual([
    expect.stringMatching(/^3 payments received for sales or as deposits have no invoice/),
  ]);
  await core.bridge.vatTxnTypeSet(mcId, 'half', 'deposit');
  await core.bridge.vatTxnTypeSet(mcId, 'rest', 'apa');
  expect(await told()).toEqual([expect.stringMatching(/^1 payment/)]);
  const sale = { vendor: CHARTER_COMPANY, buyer: LAW_FIRM, line: 'Yacht charter' };
  for (const id of [fee, 'half']) linkDocument(addReadInvoice(mcId, { ...sale, invoiceNumber: id }), id);
  expect(await told()).toEqual([]);
});

test('a run names the VAT that small purchases lose without an invoice to the company', async () => {
  const shop = { name: 'Alimentari Levante', countryCode: 'IT', vatId: 'IT00743110157' };
  const atHome = { name: 'Sliema Stores', countryCode: 'MT', vatId: 'MT15121333' };
  const receipt = { documentType: 'receipt', vendor: shop, buyer: null, line: 'Detergent', net: 100, rate: 22 };
  const asked = async () => (await summaryOfYear()).gaps.filter((gap) => /^\d+ purchases? deduct/.test(gap));
  addReadInvoice(mcId, { ...receipt, buyer: CHARTER_COMPANY, invoiceNumber: '1' });
  addReadInvoice(mcId, { ...receipt, vendor: atHome, rate: 18, net: 50, invoiceNumber: '2' });
  expect(await asked()).toEqual([]);
  const unnamed = ['3', '4'].map((invoiceNumber) => addReadInvoice(mcId, { ...receipt, invoiceNumber }));
  const satellite = { vendor: LAW_FIRM, buyer: null, line: 'Internet by satellite', net: 300, rate: 19 };
  const subscription = addReadInvoice(mcId, { ...satellite, invoiceNumber: '5' });
  const faded = { ...receipt, vendor: { ...atHome, vatId: null }, rate: 18, net: 50, invoiceNumber: '6' };
  const withoutNumber = addReadInvoice(mcId, faded);
  addLocalBank('Meridian Management');
  const toYacht = addReadInvoice(mcId, {
    vendor: atHome,
    buyer: { name: 'M/Y Mistral, c/o Meridian Management' },
    net: 100,
    rate: 18,
    invoiceNumber: '7',
  });
  linkDocument(toYacht, addPayment(mcId, 'laundry', 118));
  expect(await asked()).toEqual([expect.stringMatching(/^5 purchases deduct no VAT \(€128\.00\) without an invoice/)]);
  for (const id of [...unnamed, subscription, withoutNumber, toYacht])
    await core.bridge.vatDocOverrideSet(id, { deductiblePct: 0 });
  expect(await asked()).toEqual([]);
});

test('nobody is told of receipts that a kept run of another release had deducted, or had owed for', async () => {
  const shop = { name: 'Alimentari Levante', countryCode: 'IT', vatId: 'IT00743110157' };
  const receipt = { documentType: 'receipt', vendor: shop, buyer: null, net: 100 };
  addReadInvoice(mcId, { ...receipt, line: 'Detergent', rate: 22, invoiceNumber: '1' });
  addReadInvoice(mcId, { ...receipt, line: 'Parcel', rate: 0, invoiceNumber: '2' });
  const gapsOf = async (from: string, to: string) => (await prepareVatRun(mcId, from, to)).summary.gaps;
  const run = await prepareVatRun(mcId, '2026-04-01', '2026-06-30');
  const [deducted, owed] = run.items.documents;
  Object.assign(deducted ?? {}, { status: 'refund', totals: { ...deducted?.totals, refundable: 22 } });
  const reverseCharge = { deductibleInReturn: 18, selfAssessedOutput: 18, selfAssessedInput: 18 };
  Object.assign(owed ?? {}, { status: 'claimable', totals: { ...owed?.totals, ...reverseCharge } });
  await freezeVatRun(mcId, run, 'Ana');
  const gaps = [...(await gapsOf('2026-04-01', '2026-06-30')), ...(await gapsOf('2026-07-01', '2026-09-30'))];
  expect(gaps.filter((gap) => gap.includes('kept run'))).toEqual([]);
});

test('a run says that it has again what those of other quarters have claimed back', async () => {
  addReadInvoice(mcId);
  const told = expect.stringMatching(/^1 kept run shares days with this one/);
  const quarter = await prepareVatRun(mcId, '2026-04-01', '2026-06-30');
  await freezeVatRun(mcId, quarter, 'Ana');
  expect(await summaryOfYear()).toMatchObject({ refunds: [{ vat: 250 }], gaps: expect.arrayContaining([told]) });
  const gapsOf = async (from: string, to: string) => (await prepareVatRun(mcId, from, to)).summary.gaps;
  expect(await gapsOf('2026-05-01', '2026-07-31')).toContainEqual(told);
  expect(await gapsOf('2026-04-01', '2026-06-30')).not.toContainEqual(told);
  expect(await gapsOf('2026-05-01', '2026-05-31')).not.toContainEqual(told);
});

const PAPER = sha256Hex('paper');

function tellBill(id: string, state: string, money: object = {}): void {
  const docs = [{ sha256: PAPER }];
  const told = { state, docs, money: { amount: '11800', currency: 'EUR', issue_date: '2026-06-20', ...money } };
  const object = { company_uid: COMPANY_UID, object: `qz:bill:${id}`, type: 'bill', rev: 1, evt: id, seq: null };
  noteSentObject({ ...object, body_sha: '', deleted: 0 }, JSON.stringify(told));
}

test.each<[device: string, paper: DocumentColumns]>([
  ['that paid it', { source: 'bill', external_ref: 'a' }],
  ['of a colleague', { source: 'network', external_ref: `sync:${PAPER}` }],
])('a bill rejected after its payment had begun deducts nothing unasked, on the device %s', async (_device, paper) => {
  const document = addReadInvoice(mcId);
  updateDocument(document, { ...paper, content_sha256: PAPER });
  insertRow('outgoing_payments', {
    managed_client_id: mcId,
    source_invoice_id: document,
    amount: 1250,
    currency: 'EUR',
  });
  tellBill('a', 'approved');
  expect(await summaryOfYear()).toMatchObject({ refunds: [{ vat: 250 }] });
  tellBill('a', 'denied');
  const review = [{ invoiceId: document, reasons: [expect.stringContaining('rejected')] }];
  expect(await summaryOfYear()).toMatchObject({ refunds: [], review });
  // An agent has paid it, and passes it on.
  await core.bridge.vatDocOverrideSet(document, { deductiblePct: 100 });
  expect(await summaryOfYear()).toMatchObject({ refunds: [{ vat: 250 }], review: [] });
});

test('a run names the bills of its days that are still to be paid, and so have no document', async () => {
  tellBill('a', 'to_review');
  tellBill('b', 'approved', { invoice_number: '2026-114' });
  tellBill('c', 'denied');
  tellBill('d', 'approved', { issue_date: '2026-07-01' });
  const summary = async () => (await prepareVatRun(mcId, '2026-04-01', '2026-06-30')).summary;
  // Whoever files in time has such bills each quarter, and is ready all the same.
  expect(await summary()).toMatchObject({ billsToPay: 2, gaps: [] });
  sql("UPDATE sync_objects SET state = json_set(state, '$.state', 'paid')").run();
  expect(await summary()).toMatchObject({ billsToPay: 0 });
});

test('a run says from when on payments are missing, as the bank was not read since', async () => {
  insertRow('bank_sync_state', { managed_client_id: mcId, synced_at: '2026-12-20 10:00:00' });
  const gapsOf = async (from: string, to: string) => (await prepareVatRun(mcId, from, to)).summary.gaps;
  expect(await gapsOf(...YEAR)).toEqual([expect.stringMatching(/^The bank was last read on 20 December 2026 — /)]);
  expect(await gapsOf('2026-07-01', '2026-09-30')).toEqual([]);
  expect(await gapsOf('2027-01-01', '2027-03-31')).toEqual([]);
  noteUnreadHistory(mcId, { page: 2, lacks: { from: '2026-06-20', until: '2026-08-10' } });
  expect(await gapsOf('2026-07-01', '2026-09-30')).toEqual([expect.stringMatching(/^The bank broke off before /)]);
  noteUnreadHistory(mcId, null);

  // The bank's year still runs on the first morning of Singapore's.
  vi.stubEnv('TZ', 'Asia/Singapore');
  sql("UPDATE bank_sync_state SET synced_at = '2026-12-31 20:00:00'").run();
  const gaps = await gapsOf(...YEAR);
  vi.unstubAllEnvs();
  expect(gaps).toEqual([expect.stringContaining('read on 31 December 2026')]);
});

test('a run names what was paid on a pro forma at a bank that can’t be read, until its invoice is here', async () => {
  const vendor = { name: 'Sliema Marine', countryCode: 'MT', vatId: 'MT15121333' };
  const add = (invoiceNumber: string, net: number, columns: DocumentColumns = {}) =>
    updateDocument(addReadInvoice(mcId, { vendor, rate: 18, net, invoiceNumber }), {
      total: net * 1.18,
      currency: 'EUR',
      ...columns,
    });
  add('PF-7', 1000, { document_type: 'proforma', source: 'bill', external_ref: 'a' });
  const money = { amount: '118000', currency: 'EUR', invoice_number: 'PF-7', issue_date: '2026-05-12' };
  const payment = { method: 'outside', paid_at: '2026-06-20T10:00:00Z' };
  const told = { state: 'paid', kind: 'proforma', payee: { name: vendor.name }, money, payment };
  const object = { company_uid: COMPANY_UID, object: 'qz:bill:a', type: 'bill', rev: 1, evt: 'a', seq: null };
  noteSentObject({ ...object, body_sha: '', deleted: 0 }, JSON.stringify(told));
  const named = async (from = '2026-06-01', to = '2026-06-30') =>
    (await prepareVatRun(mcId, from, to)).summary.gaps.filter((gap) => gap.includes('pro forma'));
  add('12', 200);
  expect(await named()).toEqual([expect.stringMatching(/^1 paid pro forma has no invoice in Records yet .*PF-7/)]);
  expect(await named('2026-07-01', '2026-07-31')).toEqual([]);
  // In stages, of which the last asks for nothing any more.
  add('13', 300);
  add('14', 300, { total: 0, subtotal: 300, vat_amount: 54 });
  expect(await named()).toEqual([]);
});

test('a paper that had no vault uid when its return was kept is the same one on another device', async () => {
  const vendor = { name: 'Sliema Marine', countryCode: 'MT', vatId: 'MT15121333' };
  const [backedUp, fresh] = ['2026-114', '2026-115'].map((invoiceNumber) =>
    addReadInvoice(mcId, { vendor, line: 'Repairs', rate: 18, invoiceNumber }),
  );
  sql("UPDATE parsed_invoices SET vault_uid = 'first' WHERE id = ?").run(backedUp);
  await freezeVatRun(mcId, await prepareVatRun(mcId, '2026-04-01', '2026-06-30'), 'Ana');
  sql('DELETE FROM vat_determinations').run();
  sql("UPDATE parsed_invoices SET id = 50, vault_uid = coalesce(vault_uid, 'second') WHERE id = ?").run(fresh);
  sql('UPDATE parsed_invoices SET id = ? WHERE id = ?').run(fresh, backedUp);
  expect((await prepareVatRun(mcId, '2026-07-01', '2026-09-30')).summary.returns).toEqual([]);
});

test('a run that an older release kept without vault uids holds its papers, and none that has their ids here', async () => {
  const vendor = { name: 'Sliema Marine', countryCode: 'MT', vatId: 'MT15121333' };
  const bill = { vendor, line: 'Repairs', rate: 18 };
  const id = addReadInvoice(mcId, { ...bill, issueDate: '2026-06-10', invoiceNumber: '2026-114' });
  await freezeVatRun(mcId, await prepareVatRun(mcId, '2026-04-01', '2026-06-30'), 'Ana');
  sql("UPDATE vat_runs SET items = json_set(items, '$.documents[0].ref', NULL)").run();
  sql('DELETE FROM vat_determinations').run();
  sql("UPDATE parsed_invoices SET id = 50, vault_uid = 'june' WHERE id = ?").run(id);
  const other = addReadInvoice(mcId, { ...bill, net: 100, issueDate: '2026-07-10', invoiceNumber: '2026-120' });
  sql("UPDATE parsed_invoices SET id = ?, vault_uid = 'july' WHERE id = ?").run(id, other);
  expect((await prepareVatRun(mcId, '2026-07-01', '2026-09-30')).summary.returns).toMatchObject([{ netDue: -18 }]);
});

test('a purchase that came late counts as it was corrected, at once', async () => {
  addReadInvoice(mcId, { issueDate: '2026-05-01' });
  await freezeVatRun(mcId, await prepareVatRun(mcId, '2026-04-01', '2026-06-30'), 'Ana');
  const vendor = { name: 'Sliema Marine', countryCode: 'MT', vatId: 'MT15121333' };
  const id = addReadInvoice(mcId, { vendor, line: 'Repairs', rate: 18, issueDate: '2026-06-20' });
  const next = async () => (await prepareVatRun(mcId, '2026-07-01', '2026-09-30')).summary.returns;
  expect(await next()).toMatchObject([{ netDue: -180 }]);
  await core.clock.jump(60 * SECOND_MS);
  const corrected = { invoiceNumber: '2026-114', issueDate: '2026-06-20', currency: 'EUR', total: 118, vatAmount: 18 };
  setFigures(id, { ...corrected, vendor: vendor.name });
  expect(await next()).toMatchObject([{ netDue: -18 }]);
});

test.each([0, 1])('a copy that was put aside takes no VAT away once it is folded: %i', async (keeper) => {
  const papers = ['2026-114', '0114'].map((invoiceNumber) => addReadInvoice(mcId, { invoiceNumber }));
  sql("UPDATE parsed_invoices SET total = 1250, currency = 'EUR'").run();
  const claimed = async () => (await summaryOfYear()).refunds.map(({ vat }) => vat);
  await core.bridge.vatDocOverrideSet(papers[1] ?? 0, { deductiblePct: 0 });
  expect(await claimed()).toEqual([250]);
  // Its number was misread, and somebody has corrected that.
  mergeDocumentInto(papers[keeper] ?? 0, papers[1 - keeper] ?? 0, 'the same invoice');
  expect(await claimed()).toEqual([250]);

  // What was bought for private use stays so, however many scans of it come.
  const document = papers[keeper] ?? 0;
  await core.bridge.vatDocOverrideSet(document, { deductiblePct: 0 });
  sql("UPDATE vat_doc_overrides SET updated_at = datetime(updated_at, '-1 day')").run();
  const scan = addReadInvoice(mcId);
  mergeDocumentInto(keeper ? scan : document, keeper ? document : scan, 'the same invoice');
  expect(await claimed()).toEqual([]);
});

test('a copy that was put aside takes no VAT away, though a later scan was folded with the other paper first', async () => {
  const add = (invoiceNumber: string) => addReadInvoice(mcId, { invoiceNumber });
  const [first, copy] = [add('2026-114'), add('26-114')];
  await core.bridge.vatDocOverrideSet(copy, { deductiblePct: 0 });
  await core.clock.jump(60 * SECOND_MS);
  const scan = add('2026-114');
  mergeDocumentInto(scan, first, 'the same invoice');
  mergeDocumentInto(scan, copy, 'the same invoice');
  expect((await summaryOfYear()).refunds).toMatchObject([{ vat: 250 }]);
});

test('a copy that was put aside counts once no other paper of its purchase is left', async () => {
  const [first = 0, second = 0, third = 0] = ['2026-114', '26-114', '6-114'].map((invoiceNumber) =>
    addReadInvoice(mcId, { invoiceNumber }),
  );
  sql("UPDATE parsed_invoices SET total = 1250, currency = 'EUR'").run();
  const say = (invoiceId: number, deductiblePct: number) => core.bridge.vatDocOverrideSet(invoiceId, { deductiblePct });
  const claimed = async () => (await summaryOfYear()).refunds.map(({ vat }) => vat);
  await say(second, 0);
  await say(third, 0);
  await core.bridge.invoiceDelete(third);
  expect(await claimed()).toEqual([250]);
  await core.bridge.invoiceDelete(first);
  expect(await claimed()).toEqual([250]);

  // What was bought for private use stays so, whichever copy of it is deleted.
  await say(second, 0);
  const copy = addReadInvoice(mcId, { invoiceNumber: '6-114' });
  sql("UPDATE parsed_invoices SET total = 1250, currency = 'EUR'").run();
  await core.bridge.invoiceDelete(copy);
  expect(await claimed()).toEqual([]);
});

test('the next run says at once that a filed paper was deleted, and that the one that was put aside counts', async () => {
  const second = ['2026-04-01', '2026-06-30'] as const;
  const [, counted = 0, copy = 0] = ['1', '2026-114', '26-114'].map((invoiceNumber) =>
    addReadInvoice(mcId, { invoiceNumber }),
  );
  sql("UPDATE parsed_invoices SET total = 1250, currency = 'EUR'").run();
  await core.clock.jump(60 * SECOND_MS);
  await core.bridge.vatDocOverrideSet(copy, { deductiblePct: 0 });
  await freezeVatRun(mcId, await prepareVatRun(mcId, ...second), 'Ana');
  await core.clock.jump(60 * SECOND_MS);
  await core.bridge.invoiceDelete(counted);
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
  await claimed();
  mergeDocumentInto(photo, scan, 'the same invoice');
  expect(await claimed()).toMatchObject([{ vat: 250, documents: [photo] }]);
});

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
    const redate = async (issueDate: string) => {
      await core.clock.jump(60 * SECOND_MS);
      const figures = { invoiceNumber: '2026-114', currency: 'EUR', total: 1180, vatAmount: 180 };
      setFigures(id, { ...figures, issueDate, vendor: vendor.name });
    };
    await redate('2026-07-02');
    const next = async () => (await prepareVatRun(mcId, ...third)).summary;
    expect(await next()).toMatchObject({
      returns: [],
      gaps: [expect.stringMatching(/^1 document is in the kept run of another period/)],
    });
    await core.clock.jump(60 * SECOND_MS);
    await freezeVatRun(mcId, await prepareVatRun(mcId, ...second), 'Ana');
    expect(await next()).toMatchObject({ returns: [{ netDue: -180 }] });
    // The return that was corrected for it has it no more.
    await redate('2026-06-30');
    expect(await next()).toMatchObject({ returns: [{ netDue: -180 }] });
    await freezeVatRun(mcId, await prepareVatRun(mcId, ...third), 'Ana');
    expect((await prepareVatRun(mcId, '2026-10-01', '2026-12-31')).summary.gaps).toEqual([]);
  },
);

test('a corrected invoice still tells what it was for', async () => {
  const id = addReadInvoice(mcId);
  const corrected = { vendor: 'Marina Jadran', invoiceNumber: '2026-114', issueDate: '2026-05-12', currency: 'EUR' };
  setFigures(id, { ...corrected, total: 125, vatAmount: 25 });
  expect(await summaryOfYear()).toMatchObject({ refunds: [{ vat: 25 }], review: [] });
});

test('the VAT of a deposit that had its own invoice is not deducted again with the final one, and a sale says so', async () => {
  const marina = { name: 'Sliema Marine', countryCode: 'MT', vatId: 'MT15121333' };
  const add = (
    invoiceNumber: string,
    net: number,
    paid: number,
    issueDate: string,
    parties: object = { vendor: marina },
  ) => {
    const lineItems = [{ description: 'Refit', total: net, vatRate: 18 }];
    const deposit = { description: 'Acompte versé', total: -paid };
    const items = paid ? [...lineItems, deposit] : lineItems;
    const id = addReadInvoice(mcId, { ...parties, invoiceNumber, net, rate: 18, issueDate, lineItems: items });
    sql("UPDATE parsed_invoices SET total = parsed_json ->> 'total', currency = 'EUR' WHERE id = ?").run(id);
    return id;
  };
  const last = add('61', 10_000, 3540, '2026-05-12');
  add('70', 1000, 500, '2026-06-01');
  expect(await summaryOfYear()).toMatchObject({ returns: [{ netDue: -1980 }], review: [] });
  add('55', 3000, 0, '2026-02-01');
  expect(await summaryOfYear()).toMatchObject({
    returns: [{ netDue: -720 }],
    review: [{ invoiceId: last, reasons: [expect.stringMatching(/^Lists as paid what invoice 55 had asked for/)] }],
  });
  const figures = { vendor: marina.name, invoiceNumber: '61', issueDate: '2026-05-12', currency: 'EUR' };
  setFigures(last, { ...figures, total: 8260, vatAmount: 1260 });
  expect(await summaryOfYear()).toMatchObject({ returns: [{ netDue: -1980 }], review: [] });

  const sold = { vendor: CHARTER_COMPANY, buyer: marina };
  add('2026-1', 3000, 0, '2026-02-01', sold);
  add('2026-2', 10_000, 3540, '2026-05-12', sold);
  const { gaps } = await summaryOfYear();
  const told = expect.stringMatching(/^1 sale lists as paid what .* \(2026-2\)/);
  expect(gaps).toContainEqual(told);
  add('2026-3', 3000, 0, '2026-05-12', { ...sold, documentType: 'credit_note' });
  expect((await summaryOfYear()).gaps).not.toContainEqual(told);
});

test('a final invoice may take off a deposit below its sums, also where it asks for an advance', async () => {
  const marina = { name: 'Sliema Marine', countryCode: 'MT', vatId: 'MT15121333' };
  const add = (invoiceNumber: string, net: number, total: number, parties: object, apa = 0) => {
    const advance = apa ? [{ description: 'APA', total: apa, vatRate: 0 }] : [];
    const lineItems = [{ description: 'M/Y Aurora', total: net, vatRate: 18 }, ...advance];
    const id = addReadInvoice(mcId, { ...parties, invoiceNumber, net, rate: 18, total, lineItems });
    const sums = ['total', 'subtotal', 'currency'].map((column) => `${column} = parsed_json ->> '${column}'`);
    sql(`UPDATE parsed_invoices SET ${sums.join(', ')}, vat_amount = parsed_json ->> 'vatAmount' WHERE id = ?`).run(id);
    return id;
  };
  const sold = { vendor: CHARTER_COMPANY, buyer: { name: 'John Sloane', countryCode: 'GB' } };
  for (const parties of [{ vendor: marina }, sold]) add('1', 3000, 3540, parties);
  const last = add('2', 10_000, 8260, { vendor: marina });
  const charter = add('3', 10_000, 8260 + 5000, sold, 5000);
  add('4', 10_000, 11_800 + 5000, sold, 5000);
  // Two charters at one price, of which half was paid ahead without an invoice.
  for (const number of ['5', '6']) add(number, 20_000, 11_800, sold);
  // Another customer's deposit comes to the same as what this one paid ahead without an invoice.
  add('7', 6000, 3540, { ...sold, buyer: { name: 'Mary Ash', countryCode: 'GB' } });
  expect(await summaryOfYear()).toMatchObject({
    review: [{ invoiceId: last, reasons: [expect.stringContaining('what invoice 1 had asked'), expect.anything()] }],
    gaps: expect.arrayContaining([expect.stringMatching(/^1 sale lists as paid what .* \(3\)/)]),
  });

  // The advance keeps its amount.
  const figures = { issueDate: '2026-05-12', currency: 'EUR', vatAmount: 1260 };
  setFigures(last, { ...figures, vendor: marina.name, invoiceNumber: '2', total: 8260 });
  setFigures(charter, { ...figures, vendor: CHARTER_COMPANY.name, invoiceNumber: '3', total: 8260 + 5000 });
  const lines = [
    { code: 'OUT_SALES', net: 66_000, vat: 11_880 },
    { code: 'IN_DOMESTIC', net: 10_000, vat: 1800 },
  ];
  expect(await summaryOfYear()).toMatchObject({ review: [], returns: [{ lines }] });
});

test('a final invoice may take off in one sum what several had asked for, but phone bills and discounted ones are none', async () => {
  const add = (name: string, invoiceNumber: string, net: number, others: Record<string, number> = {}) => {
    const lineItems = [
      { description: 'Refit', total: net, vatRate: 18 },
      ...Object.entries(others).map(([description, total]) => ({ description, total })),
    ];
    const vendor = { name, countryCode: 'MT', vatId: 'MT15121333' };
    const id = addReadInvoice(mcId, { vendor, invoiceNumber, net, rate: 18, lineItems });
    sql("UPDATE parsed_invoices SET total = parsed_json ->> 'total', currency = 'EUR' WHERE id = ?").run(id);
    return id;
  };
  for (const [index, net] of [1000, 2000, 700].entries()) add('Valletta Yards', `${index + 1}`, net);
  const last = add('Valletta Yards', '4', 5000, { 'Payments received': -3540 });
  add('Sliema Mobile', '5', 50);
  add('Sliema Mobile', '6', 50, { 'Payments received': -59 });
  add('Sliema Mobile', '7', 500, { Phone: 50, Cable: 9, Discount: -59 });
  add('Mosta Sails', '8', 300);
  const paidWhole = add('Mosta Sails', '9', 300, { Ennakkolasku: -354 });
  expect((await summaryOfYear()).review).toMatchObject([
    { invoiceId: last, reasons: [expect.stringContaining('what invoice 1 and 2 had asked for')] },
    { invoiceId: paidWhole, reasons: [expect.stringContaining('what invoice 8 had asked for')] },
  ]);
});

test('import VAT that no customs office is paid has a line of its own, and a return that has it as paid is named', async () => {
  const registrations = [...(MALTESE_CHARTER.registrations ?? []), { country: 'FR' }];
  await core.bridge.vatProfileSave(mcId, { ...MALTESE_CHARTER, registrations });
  const vendor = { name: 'Douanes françaises', countryCode: 'FR' };
  const id = addReadInvoice(mcId, { vendor, line: 'M/Y Aurora', rate: 20, documentType: 'receipt' });
  const kept = await freezeVatRun(mcId, await prepareVatRun(mcId, '2026-04-01', '2026-06-30'), 'Ana');
  expect(kept.returns).toMatchObject([{ netDue: -200 }]);

  sql("UPDATE parsed_invoices SET document_type = 'invoice' WHERE id = ?").run(id);
  const lines = [
    { code: 'OUT_IMPORT', vat: 200 },
    { code: 'IN_SELF', vat: 200 },
  ];
  expect(await summaryOfYear()).toMatchObject({ returns: [{ country: 'FR', lines, netDue: 0 }] });
  expect((await prepareVatRun(mcId, '2026-07-01', '2026-09-30')).summary.gaps).toContainEqual(
    expect.stringMatching(/^1 document has other VAT than in the kept run of an earlier period/),
  );
});

test('once a person has corrected its total, a marina’s invoice still deducts no meal', async () => {
  const lineItems = [
    { description: 'Berth', total: 1000, vatRate: 18 },
    { description: 'Dinner at the restaurant', total: 500, vatRate: 18 },
    { description: 'Discount on the berth', total: -250, vatRate: 18 },
    { description: 'Deposit paid', total: -1475 },
  ];
  const vendor = { name: 'Sliema Marina', countryCode: 'MT', vatId: 'MT15121333' };
  const id = addReadInvoice(mcId, { vendor, net: 1250, rate: 18, lineItems });
  const due = async () => (await summaryOfYear()).returns.map(({ netDue }) => netDue);
  expect(await due()).toEqual([-135]);
  await core.clock.jump(60 * SECOND_MS);
  const corrected = { vendor: vendor.name, invoiceNumber: '2026-114', issueDate: '2026-05-12', currency: 'EUR' };
  setFigures(id, { ...corrected, total: 1180, vatAmount: 180 });
  expect(await due()).toEqual([-108]);
});

test('only readings are asked to be made again, and not what a person typed, nor the crew on their phone', async () => {
  const [typed, , sent] = ['typed', 'read', 'sent'].map((invoiceNumber) => addReadInvoice(mcId, { invoiceNumber }));
  sql("UPDATE parsed_invoices SET reader_version = 'older', file_path = invoice_number || '.pdf'").run();
  updateDocument(typed ?? 0, { reader_version: TYPED_VERSION });
  updateDocument(sent ?? 0, { source: 'varnholt', reader_version: null, total: 20, currency: 'EUR' });
  const { gaps } = await summaryOfYear();
  expect(gaps).toContainEqual(expect.stringMatching(/^1 document of the period was read by an earlier reader/));
});

test('an invoice that was stored twice counts once, however its number was written', async () => {
  for (const invoiceNumber of ['77-1', 'No. 77 1']) addReadInvoice(mcId, { ...LEGAL_FEES, invoiceNumber });
  sql("UPDATE parsed_invoices SET total = 1000, currency = 'EUR'").run();
  expect(await summaryOfYear()).toMatchObject({ documents: 1, returns: [{ lines: [{ net: 1000 }, { net: 1000 }] }] });
});

test('what only seems to repeat a purchase waits for a person, whose word decides', async () => {
  const add = (facts: Parameters<typeof addReadInvoice>[1]) => {
    const id = addReadInvoice(mcId, facts);
    sql("UPDATE parsed_invoices SET total = parsed_json ->> 'total' WHERE id = ?").run(id);
    return id;
  };
  const vendor = { name: 'Sliema Cabs', countryCode: 'MT', vatId: 'MT15121333' };
  const slip = { documentType: 'receipt', invoiceNumber: null, vendor, line: 'Taxi', net: 20, rate: 18 } as const;
  const [taxi, otherTaxi] = [add(slip), add(slip)];
  const [first, correction] = [
    add({ invoiceNumber: '7/1/1', issueDate: '2026-05-29' }),
    add({ invoiceNumber: '7/1/1', issueDate: '2026-06-10', net: 900 }),
  ];
  const claimed = async () => {
    const { returns, refunds, review } = await summaryOfYear();
    const lines = returns.flatMap((draft) => draft.lines);
    return [[...lines, ...refunds].flatMap(({ documents }) => documents), review.map(({ invoiceId }) => invoiceId)];
  };
  expect(await claimed()).toEqual([
    [taxi, first],
    [otherTaxi, correction],
  ]);
  const compared = async (id: number) => (await core.bridge.vatDetermination(id))?.compareWith?.invoiceId;
  expect(await Promise.all([taxi, otherTaxi, first, correction].map(compared))).toEqual([
    undefined,
    taxi,
    undefined,
    first,
  ]);
  await core.bridge.vatDocOverrideSet(otherTaxi, { deductiblePct: 100 });
  await core.bridge.vatDocOverrideSet(correction, { deductiblePct: 0 });
  expect(await claimed()).toEqual([[taxi, otherTaxi, first], []]);
  await core.bridge.vatDocOverrideSet(first, { deductiblePct: 0 });
  await core.bridge.vatDocOverrideSet(correction, { deductiblePct: 100 });
  expect(await claimed()).toEqual([[taxi, otherTaxi, correction], []]);
});

test('a share that was set before another paper of the purchase came does not deduct both', async () => {
  const vendor = { name: 'Valletta Chandlery', countryCode: 'MT', vatId: 'MT15121333' };
  const repair = { vendor, line: 'Engine repair', rate: 18 };
  const add = (facts: Parameters<typeof addReadInvoice>[1]) => {
    const id = addReadInvoice(mcId, { ...repair, ...facts });
    sql("UPDATE parsed_invoices SET total = 1180, currency = 'EUR' WHERE id = ?").run(id);
    return id;
  };
  const receipt = add({ documentType: 'receipt', invoiceNumber: 'T-88', subtotal: 990 });
  await core.bridge.vatDocOverrideSet(receipt, { deductiblePct: 100 });
  expect(await summaryOfYear()).toMatchObject({ returns: [{ netDue: -180 }], review: [] });

  sql("UPDATE vat_doc_overrides SET updated_at = datetime(updated_at, '-1 day')").run();
  const invoice = add({ invoiceNumber: '2026-300' });
  expect(await summaryOfYear()).toMatchObject({ returns: [{ netDue: -180 }], review: [{ invoiceId: invoice }] });
  expect((await core.bridge.vatDetermination(invoice))?.compareWith?.invoiceId).toBe(receipt);
  // What its line is says nothing of the other paper either.
  await core.bridge.vatDocOverrideSet(receipt, { lineNature: { 0: 'repair' } });
  expect(await summaryOfYear()).toMatchObject({ returns: [{ netDue: -180 }], review: [{ invoiceId: invoice }] });
  await core.bridge.vatDocOverrideSet(invoice, { deductiblePct: 0 });
  expect(await summaryOfYear()).toMatchObject({ returns: [{ netDue: -180 }], review: [] });
  await core.bridge.vatDocOverrideSet(invoice, { deductiblePct: 100 });
  expect(await summaryOfYear()).toMatchObject({ returns: [{ netDue: -360 }], review: [] });
});

test('nothing is asked of a paper that was put aside, and a sale is declared whatever is said of it', async () => {
  const fuel = { ...LEGAL_FEES, line: 'Diesel', exemptionNotes: ['high seas'], issueDate: '2026-05-29' };
  const aside = addReadInvoice(mcId, fuel);
  const counted = addReadInvoice(mcId, { ...fuel, net: 900, issueDate: '2026-06-10' });
  const sale = { vendor: CHARTER_COMPANY, buyer: { name: 'Sliema Marine' }, line: 'Charter', rate: 18 };
  const sales = ['2026-05-12', '2026-05-20'].map((issueDate) => addReadInvoice(mcId, { ...sale, issueDate }));
  sql("UPDATE parsed_invoices SET total = parsed_json ->> 'total' + id").run();
  for (const id of [aside, ...sales]) await core.bridge.vatDocOverrideSet(id, { deductiblePct: 0 });
  await core.bridge.vatDocOverrideSet(counted, { deductiblePct: 100 });
  expect(await summaryOfYear()).toMatchObject({ returns: [{ netDue: 360 }], review: [{ invoiceId: counted }] });
  expect(vatSummary(mcId, ...YEAR).summary.output.totalTax).toBe(360);
});

test('of two papers of one purchase under reverse charge, the one that a person puts aside owes no VAT', async () => {
  const first = addReadInvoice(mcId, { ...LEGAL_FEES, issueDate: '2026-05-29' });
  const correction = addReadInvoice(mcId, { ...LEGAL_FEES, net: 900, issueDate: '2026-06-10' });
  sql("UPDATE parsed_invoices SET total = parsed_json ->> 'total'").run();
  const say = (invoiceId: number, deductiblePct: number) => core.bridge.vatDocOverrideSet(invoiceId, { deductiblePct });
  const filed = async () => (await summaryOfYear()).returns;
  await say(correction, 0);
  expect(await filed()).toMatchObject([{ lines: [{ vat: 180 }, { vat: 180 }], netDue: 0 }]);
  await say(first, 0);
  await say(correction, 100);
  expect(await filed()).toMatchObject([{ lines: [{ vat: 162 }, { vat: 162 }], netDue: 0 }]);
});

test('what a quarter has too little of can be claimed with the year', async () => {
  const claimOf = async (to: string) => (await prepareVatRun(mcId, '2026-01-01', to)).summary.refunds;
  addReadInvoice(mcId, { issueDate: '2026-02-01', net: 160 });
  expect(await claimOf('2026-03-31')).toMatchObject([{ vat: 40, belowMinimum: true }]);
  expect(await claimOf('2026-12-31')).toMatchObject([
    { belowMinimum: true, conditions: expect.stringMatching(/Below the minimum of 50 EUR for a year’s claim\.$/) },
  ]);
  addReadInvoice(mcId, { issueDate: '2026-03-01', net: 160, invoiceNumber: '2' });
  expect(await claimOf('2026-03-31')).toMatchObject([
    { vat: 80, belowMinimum: true, conditions: expect.stringMatching(/it can be claimed with the year\.$/) },
  ]);
  expect(await claimOf('2026-12-31')).toMatchObject([{ vat: 80, belowMinimum: false }]);
  // Of last year's invoice.
  addReadInvoice(mcId, { documentType: 'credit_note', issueDate: '2026-04-01', net: 400, invoiceNumber: '3' });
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
  addReadInvoice(mcId, { ...british, issueDate: '2026-08-01' });
  addReadInvoice(mcId, { ...british, issueDate: '2026-05-01' });
  addReadInvoice(mcId, { ...british, issueDate: '2026-05-02', currency: 'EUR' });
  expect((await summaryOfYear()).refunds).toMatchObject([
    { vat: 200, currency: 'GBP', deadline: '2027-12-31', belowMinimum: false },
    { vat: 200, currency: 'GBP', deadline: '2026-12-31', belowMinimum: false },
    { vat: 200, currency: 'EUR', deadline: '2026-12-31' },
  ]);
});

test('EC sales in different currencies are not added together', async () => {
  const sale = { ...LEGAL_FEES, vendor: CHARTER_COMPANY, buyer: LAW_FIRM };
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
  expect(exported?.text.match(/(EUR|USD)$/gm)).toEqual(['EUR', 'USD']);
  expect(gaps).toContainEqual(expect.stringMatching(/^Documents in USD go to the MT return: convert them to EUR/));
});

test('a sale under reverse charge to a client abroad without a VAT number is missing from the EC sales list, and named', async () => {
  const clients = { abroad: { name: 'Mare Chiaro' }, listed: LAW_FIRM, home: { name: 'Blue Wake', countryCode: 'MT' } };
  for (const [invoiceNumber, buyer] of Object.entries(clients)) {
    addReadInvoice(mcId, {
      ...{ vendor: CHARTER_COMPANY, buyer, invoiceNumber },
      ...{ line: 'Yacht management', rate: 0, exemptionNotes: ['Reverse charge'] },
    });
  }
  const { ecSales, gaps } = await summaryOfYear();
  expect([ecSales.length, gaps.filter((gap) => gap.includes('EC sales list'))]).toEqual([
    1,
    [expect.stringContaining('(abroad)')],
  ]);
});

test('only the run that was shown is frozen, and only once', async () => {
  const { bridge } = core;
  const refusal = { ok: false, error: 'Prepare the run again — something changed since it was shown.' };
  const shownEarlier = (await summaryOfYear()).inputsHash;
  addReadInvoice(mcId);
  await bridge.vatRunPrepare(mcId, ...YEAR);
  const { inputsHash } = await summaryOfYear();

  expect(await bridge.vatRunFreeze(mcId, shownEarlier)).toEqual(refusal);
  // It may come from a colleague while the run is on screen.
  const late = addReadInvoice(mcId);
  expect(await bridge.vatRunFreeze(mcId, inputsHash)).toEqual(refusal);
  await bridge.invoiceDelete(late);
  await bridge.vatRunPrepare(mcId, ...YEAR);
  expect(await bridge.vatRunFreeze(mcId, inputsHash)).toMatchObject({ ok: true });
  expect(await bridge.vatRunFreeze(mcId, inputsHash)).toEqual(refusal);
  expect(await bridge.vatRuns(mcId)).toMatchObject([
    { inputsHash, runId: expect.stringMatching(/^VR-20270110-[0-9A-F]{8}$/) },
  ]);
});

test('a kept run verifies under another device’s ids, and fails once a figure is edited', async () => {
  addReadInvoice(mcId);
  const { runId } = await freezeVatRun(mcId, await prepareVatRun(mcId, ...YEAR), 'Ana');
  editStoredSummary('$.mcId', addLocalBank('Another company'));
  expect(verifyVatRun(runId)).toEqual({ signed: true, valid: true });
  editStoredSummary('$.refunds[0].vat', 2500);
  expect((await core.bridge.vatRunGet(runId))?.verification).toEqual({ signed: true, valid: false });
});

test('a kept run is exported as seven files, unless its days could lead out of the folder', async () => {
  const { bridge, host, userData } = core;
  const id = addReadInvoice(mcId, LEGAL_FEES);
  const { runId } = await freezeVatRun(mcId, await prepareVatRun(mcId, ...YEAR), 'Ana');
  expect(await bridge.vatRunExport(runId)).toEqual({ ok: false, error: 'cancelled' });

  const folder = join(userData, 'accountant', 'VAT');
  host.answers.chooseFolder.push(folder, folder);
  expect(await bridge.vatRunExport(runId)).toMatchObject({ ok: true, paths: { length: 7 } });
  expect(
    readFileSync(join(folder, `tolvik-vat-run-2026-01-01-2026-12-31-${runId}-returns.csv`), 'utf8').split('\n'),
  ).toEqual([
    'country,vat_number,currency,from,to,line,label,net,vat,documents,law',
    `MT,MT12345634,EUR,2026-01-01,2026-12-31,OUT_RC,VAT self-assessed on services received under reverse charge,1000,180,${id},"Dir. 2006/112/EC arts. 44, 196"`,
    expect.stringContaining(',IN_SELF,'),
    'MT,MT12345634,EUR,2026-01-01,2026-12-31,NET_DUE,Net VAT payable (+) / refundable (−),,0,,',
    '',
  ]);

  editStoredSummary('$.from', '/../../escaped');
  expect(await bridge.vatRunExport(runId)).toMatchObject({ ok: false, error: expect.stringContaining('damaged') });
});

test('a charter or a yacht without VAT for a client outside the EU is named, and a manager’s fee is not', async () => {
  const sold = { vendor: CHARTER_COMPANY, buyer: { name: 'Wave Runner Ltd', countryCode: 'KY' }, rate: 0 };
  const lines = ['Charter fee, 12 to 19 July', 'Sale of M/Y Aurora', 'Management fee'];
  for (const [index, line] of lines.entries()) addReadInvoice(mcId, { ...sold, line, invoiceNumber: `2026-${index}` });
  const named = async () => (await summaryOfYear()).gaps.filter((gap) => gap.includes('outside the EU'));
  expect(await named()).toEqual([expect.stringMatching(/^2 sales have no VAT.*\(2026-0, 2026-1\)/)]);
  // What a manager sells is a service, whatever it is called.
  await core.bridge.vatProfileSave(mcId, { ...MALTESE_CHARTER, activity: 'management_services' });
  expect(await named()).toEqual([expect.stringMatching(/^1 sale has no VAT.*\(2026-0\)/)]);
});

test('a charter at a rate that a state abroad has, too, is named unless its invoice bears the number there', async () => {
  const home = { country: 'GB', vatNumber: 'GB980780684' };
  const abroad = { country: 'FR', vatNumber: 'FR61954506077' };
  await core.bridge.vatProfileSave(mcId, { ...MALTESE_CHARTER, establishment: 'IM', registrations: [home, abroad] });
  for (const { vatNumber: vatId } of [home, abroad]) {
    const vendor = { name: CHARTER_COMPANY.name, countryCode: 'IM', vatId };
    addReadInvoice(mcId, { vendor, buyer: { name: 'Guest' }, line: 'Charter fee', rate: 20, invoiceNumber: vatId });
  }
  const { gaps } = await summaryOfYear();
  expect(gaps.filter((gap) => gap.includes('at a rate that'))).toEqual([
    expect.stringContaining(`(${home.vatNumber})`),
  ]);
});
