/*
 * Checks that a VAT run counts a purchase once when several papers speak of it, while a sale stays
 * declared and is only mentioned. Each test stores papers for a company set up just before it,
 * mostly copies sums from the parsed JSON into their columns by SQL, and may record a person's
 * answer through the bridge. It then prepares the run and compares its returns, refunds, questions
 * and gaps. Papers and answers must be in place before the run is prepared, and some tests also
 * depend on whether an answer is older than a paper.
 */
import { beforeEach, expect, test } from 'vitest';
import { mergeDocumentInto } from '#core/documents/consolidate/fold';
import { setFigures } from '#core/documents/ingest/by-hand';
import { sql } from '#core/store/db';
import { SECOND_MS } from '#shared/days';
import { addReadInvoice, CHARTER_COMPANY, LEGAL_FEES } from '#testing/fixtures/vat';
import { startCharterCompany, YEAR } from '#testing/fixtures/vat-runs';
import { freezeVatRun } from '../frozen-runs';
import { vatSummary } from '../summary';
import { prepareVatRun } from '.';

let core: Awaited<ReturnType<typeof startCharterCompany>>['core'];
let mcId: number;

// Starts a company for each test, since papers left by another test would be compared with the new
// ones and change the sums.
beforeEach(async () => {
  ({ core, mcId } = await startCharterCompany());
});

/**
 * Prepares the run again at each call, so a test can change a paper or an answer and ask once
 * more.
 */
const summaryOfYear = async () => (await prepareVatRun(mcId, ...YEAR)).summary;

// Nobody is asked which meal is the copy, because the answer would change no deduction. The
// quarter prepared again and the one after it both show the same single meal.
test('meals that look like one another, of which nothing is deducted, are one in their run, or in the next', async () => {
  const quarter = ['2026-04-01', '2026-06-30'] as const;
  // This run is kept before the meals are stored, so they come too late for it.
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
  // The receipts have no number, so only their other facts can show that they are alike.
  for (const _ of [1, 2, 3]) addReadInvoice(mcId, meal);
  sql("UPDATE parsed_invoices SET total = parsed_json ->> 'total'").run();
  for (const [from, to] of [quarter, ['2026-07-01', '2026-09-30']] as const) {
    const { summary } = await prepareVatRun(mcId, from, to);
    // VAT is 50 × 18% = 9. toMatchObject wants arrays of equal length, so a second meal in
    // notRecoverable would fail here.
    expect(summary).toMatchObject({ documents: 1, notRecoverable: [{ vat: 9 }], review: [] });
  }
});

// Unlike a repeated purchase, a repeated sale isn't held back for an answer: both count, and a
// sentence among the gaps tells the accountant.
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
  // (1000 + 400) × 18% = 252, so neither sale is left out.
  expect(await summaryOfYear()).toMatchObject({ returns: [{ netDue: 252 }], review: [], gaps: [said] });
});

// Runs once with each paper as the one that the other is folded into, since the answer of 0% may
// sit on either side.
test.each([0, 1])('a copy that was put aside takes no VAT away once it is folded: %i', async (keeper) => {
  const papers = ['2026-114', '0114'].map((invoiceNumber) => addReadInvoice(mcId, { invoiceNumber }));
  sql("UPDATE parsed_invoices SET total = 1250, currency = 'EUR'").run();
  const claimed = async () => (await summaryOfYear()).refunds.map(({ vat }) => vat);
  // With two papers present, 0% on the second says that it is a copy, so the first still claims
  // its 250.
  await core.bridge.vatDocOverrideSet(papers[1] ?? 0, { deductiblePct: 0 });
  expect(await claimed()).toEqual([250]);
  // Its number was misread, and somebody has corrected that.
  mergeDocumentInto(papers[keeper] ?? 0, papers[1 - keeper] ?? 0, 'the same invoice');
  // The 0% was said of a copy and not of the purchase. If it outlived the fold, the claim would be
  // empty, above all where the paper that bears it is the one that stays.
  expect(await claimed()).toEqual([250]);

  // What was bought for private use stays so, however many scans of it come.
  const document = papers[keeper] ?? 0;
  // Now the paper stands alone, so the same 0% speaks of the purchase itself.
  await core.bridge.vatDocOverrideSet(document, { deductiblePct: 0 });
  // Dates the answer a day back, so that the scan stored next is clearly later than it.
  sql("UPDATE vat_doc_overrides SET updated_at = datetime(updated_at, '-1 day')").run();
  const scan = addReadInvoice(mcId);
  // With keeper 0 the scan goes into the answered paper, and with keeper 1 the answered paper goes
  // into the scan. The 0% has to hold both ways.
  mergeDocumentInto(keeper ? scan : document, keeper ? document : scan, 'the same invoice');
  expect(await claimed()).toEqual([]);
});

test('a copy that was put aside takes no VAT away, though a later scan was folded with the other paper first', async () => {
  const add = (invoiceNumber: string) => addReadInvoice(mcId, { invoiceNumber });
  const [first, copy] = [add('2026-114'), add('26-114')];
  await core.bridge.vatDocOverrideSet(copy, { deductiblePct: 0 });
  // Moves the clock on by a minute, so that the scan is later than the answer given to the copy.
  await core.clock.jump(60 * SECOND_MS);
  const scan = add('2026-114');
  // The order matters: when the copy is folded in, the scan already holds the other paper of the
  // purchase. The copy's 0% must not pass to the scan, though the scan itself came after that
  // answer.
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
  // The first paper is still there and counts, so the claim stays at 250.
  await core.bridge.invoiceDelete(third);
  expect(await claimed()).toEqual([250]);
  // This leaves only the second paper. Its 0% was said beside the first, so it no longer applies,
  // or the purchase would be lost altogether.
  await core.bridge.invoiceDelete(first);
  expect(await claimed()).toEqual([250]);

  // What was bought for private use stays so, whichever copy of it is deleted.
  await say(second, 0);
  // This copy comes after the second paper was answered while standing alone, so deleting it must
  // not lift that 0%.
  const copy = addReadInvoice(mcId, { invoiceNumber: '6-114' });
  sql("UPDATE parsed_invoices SET total = 1250, currency = 'EUR'").run();
  await core.bridge.invoiceDelete(copy);
  expect(await claimed()).toEqual([]);
});

test('the VAT of a deposit that had its own invoice is not deducted again with the final one, and a sale says so', async () => {
  const marina = { name: 'Sliema Marine', countryCode: 'MT', vatId: 'MT15121333' };
  // Stores an invoice at 18% whose last line takes off what was already paid, VAT included. With
  // paid at 0 it has no such line.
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
    // Touches the new paper alone, so figures that were set by hand on an earlier one stay as they
    // are.
    sql("UPDATE parsed_invoices SET total = parsed_json ->> 'total', currency = 'EUR' WHERE id = ?").run(id);
    return id;
  };
  const last = add('61', 10_000, 3540, '2026-05-12');
  add('70', 1000, 500, '2026-06-01');
  // No invoice asked for the 3540 or the 500 yet, so both papers are deducted in full: 1800 + 180
  // = 1980.
  expect(await summaryOfYear()).toMatchObject({ returns: [{ netDue: -1980 }], review: [] });
  // 3000 + 540 = 3540, just what invoice 61 takes off. Invoice 61 now waits for a person, and 180
  // + 540 = 720 is left.
  add('55', 3000, 0, '2026-02-01');
  expect(await summaryOfYear()).toMatchObject({
    returns: [{ netDue: -720 }],
    review: [{ invoiceId: last, reasons: [expect.stringMatching(/^Lists as paid what invoice 55 had asked for/)] }],
  });
  const figures = { vendor: marina.name, invoiceNumber: '61', issueDate: '2026-05-12', currency: 'EUR' };
  // The person enters what remains after the deposit: 11,800 − 3540 = 8260, with VAT of 1800 − 540
  // = 1260. The total is 180 + 540 + 1260 = 1980 again, with the deposit deducted once.
  setFigures(last, { ...figures, total: 8260, vatAmount: 1260 });
  expect(await summaryOfYear()).toMatchObject({ returns: [{ netDue: -1980 }], review: [] });

  const sold = { vendor: CHARTER_COMPANY, buyer: marina };
  add('2026-1', 3000, 0, '2026-02-01', sold);
  add('2026-2', 10_000, 3540, '2026-05-12', sold);
  const { gaps } = await summaryOfYear();
  const told = expect.stringMatching(/^1 sale lists as paid what .* \(2026-2\)/);
  expect(gaps).toContainEqual(told);
  // The credit note takes back the deposit's invoice, so the final one may declare the whole price
  // and the sentence goes.
  add('2026-3', 3000, 0, '2026-05-12', { ...sold, documentType: 'credit_note' });
  expect((await summaryOfYear()).gaps).not.toContainEqual(told);
});

test('a final invoice may take off a deposit below its sums, also where it asks for an advance', async () => {
  const marina = { name: 'Sliema Marine', countryCode: 'MT', vatId: 'MT15121333' };
  // Here no line names the deposit. It shows only in a total that is lower than net, VAT and
  // advance together.
  const add = (invoiceNumber: string, net: number, total: number, parties: object, apa = 0) => {
    const advance = apa ? [{ description: 'APA', total: apa, vatRate: 0 }] : [];
    const lineItems = [{ description: 'M/Y Aurora', total: net, vatRate: 18 }, ...advance];
    const id = addReadInvoice(mcId, { ...parties, invoiceNumber, net, rate: 18, total, lineItems });
    const sums = ['total', 'subtotal', 'currency'].map((column) => `${column} = parsed_json ->> '${column}'`);
    // The deposit is found by comparing sums, so the total, subtotal and VAT columns must all
    // agree with the JSON.
    sql(`UPDATE parsed_invoices SET ${sums.join(', ')}, vat_amount = parsed_json ->> 'vatAmount' WHERE id = ?`).run(id);
    return id;
  };
  const sold = { vendor: CHARTER_COMPANY, buyer: { name: 'John Sloane', countryCode: 'GB' } };
  for (const parties of [{ vendor: marina }, sold]) add('1', 3000, 3540, parties);
  // 10,000 + 1800 − 8260 = 3540, the total of invoice 1 from the same vendor.
  const last = add('2', 10_000, 8260, { vendor: marina });
  // The advance of 5000 has to be added before the shortfall shows: 11,800 + 5000 − 13,260 = 3540.
  // Sale 4 has the same advance but its full total, so it takes nothing off.
  const charter = add('3', 10_000, 8260 + 5000, sold, 5000);
  add('4', 10_000, 11_800 + 5000, sold, 5000);
  // Two charters at one price, of which half was paid ahead without an invoice.
  for (const number of ['5', '6']) add(number, 20_000, 11_800, sold);
  // Another customer's deposit comes to the same as what this one paid ahead without an invoice.
  add('7', 6000, 3540, { ...sold, buyer: { name: 'Mary Ash', countryCode: 'GB' } });
  // Only sale 3 is named. Sales 5 and 6 each lack 11,800, which is also the other's total, yet
  // neither was a deposit for the other.
  expect(await summaryOfYear()).toMatchObject({
    review: [{ invoiceId: last, reasons: [expect.stringContaining('what invoice 1 had asked'), expect.anything()] }],
    gaps: expect.arrayContaining([expect.stringMatching(/^1 sale lists as paid what .* \(3\)/)]),
  });

  // The advance keeps its amount.
  const figures = { issueDate: '2026-05-12', currency: 'EUR', vatAmount: 1260 };
  setFigures(last, { ...figures, vendor: marina.name, invoiceNumber: '2', total: 8260 });
  setFigures(charter, { ...figures, vendor: CHARTER_COMPANY.name, invoiceNumber: '3', total: 8260 + 5000 });
  // Sales are 3000 + 7000 + 10,000 + 20,000 + 20,000 + 6000 = 66,000, and purchases 3000 + 7000 =
  // 10,000. The advances of 5000 are in neither sum.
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
    // The number is also the day of the month, which keeps the invoices in order but works only
    // for single digits.
    const issueDate = `2026-05-0${invoiceNumber}`;
    const id = addReadInvoice(mcId, { vendor, invoiceNumber, issueDate, net, rate: 18, lineItems });
    sql("UPDATE parsed_invoices SET total = parsed_json ->> 'total', currency = 'EUR' WHERE id = ?").run(id);
    return id;
  };
  for (const [index, net] of [1000, 2000, 700].entries()) add('Valletta Yards', `${index + 1}`, net);
  // 1180 + 2360 = 3540, so invoices 1 and 2 are named together, and invoice 3 with its 826 is not.
  const last = add('Valletta Yards', '4', 5000, { 'Payments received': -3540 });
  add('Sliema Mobile', '5', 50);
  // Takes off the 59 of the bill before, as a running account does. Nothing is asked, although
  // invoice 9 likewise takes off one whole earlier bill: the two lines are worded differently.
  add('Sliema Mobile', '6', 50, { 'Payments received': -59 });
  // The discount equals an earlier bill of 59 by chance, and the phone and cable on this same bill
  // also come to 59.
  add('Sliema Mobile', '7', 500, { Phone: 50, Cable: 9, Discount: -59 });
  add('Mosta Sails', '8', 300);
  const paidWhole = add('Mosta Sails', '9', 300, { Ennakkolasku: -354 });
  expect((await summaryOfYear()).review).toMatchObject([
    { invoiceId: last, reasons: [expect.stringContaining('what invoice 1 and 2 had asked for')] },
    { invoiceId: paidWhole, reasons: [expect.stringContaining('what invoice 8 had asked for')] },
  ]);
});

test('an invoice that was stored twice counts once, however its number was written', async () => {
  for (const invoiceNumber of ['77-1', 'No. 77 1']) addReadInvoice(mcId, { ...LEGAL_FEES, invoiceNumber });
  sql("UPDATE parsed_invoices SET total = 1000, currency = 'EUR'").run();
  // The two equal lines are the self-assessed VAT and its deduction. Counting both papers would
  // make each net 2000.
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
  // Gives the ids whose VAT is in a return or a refund, then the ids that wait for an answer.
  // toEqual also compares their order.
  const claimed = async () => {
    const { returns, refunds, review } = await summaryOfYear();
    const lines = returns.flatMap((draft) => draft.lines);
    return [[...lines, ...refunds].flatMap(({ documents }) => documents), review.map(({ invoiceId }) => invoiceId)];
  };
  // The earlier paper of each pair counts at once, and the later one waits.
  expect(await claimed()).toEqual([
    [taxi, first],
    [otherTaxi, correction],
  ]);
  const compared = async (id: number) => (await core.bridge.vatDetermination(id))?.compareWith?.invoiceId;
  // Only the waiting paper points to the other, so the question is asked once for each pair.
  expect(await Promise.all([taxi, otherTaxi, first, correction].map(compared))).toEqual([
    undefined,
    taxi,
    undefined,
    first,
  ]);
  // For a waiting paper, 100% says that it is a purchase of its own and 0% that it repeats the
  // other. Either answer ends the question.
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

  // Makes the 100% older than the invoice stored next, so it can't have been said with both papers
  // in view.
  sql("UPDATE vat_doc_overrides SET updated_at = datetime(updated_at, '-1 day')").run();
  const invoice = add({ invoiceNumber: '2026-300' });
  // The receipt keeps its 180, and the invoice waits instead of raising the deduction to 360.
  expect(await summaryOfYear()).toMatchObject({ returns: [{ netDue: -180 }], review: [{ invoiceId: invoice }] });
  expect((await core.bridge.vatDetermination(invoice))?.compareWith?.invoiceId).toBe(receipt);
  // What its line is says nothing of the other paper either.
  await core.bridge.vatDocOverrideSet(receipt, { lineNature: { 0: 'repair' } });
  expect(await summaryOfYear()).toMatchObject({ returns: [{ netDue: -180 }], review: [{ invoiceId: invoice }] });
  await core.bridge.vatDocOverrideSet(invoice, { deductiblePct: 0 });
  expect(await summaryOfYear()).toMatchObject({ returns: [{ netDue: -180 }], review: [] });
  // This time the answer is given with both papers known, so they count as two purchases: 2 × 180
  // = 360.
  await core.bridge.vatDocOverrideSet(invoice, { deductiblePct: 100 });
  expect(await summaryOfYear()).toMatchObject({ returns: [{ netDue: -360 }], review: [] });
});

test('nothing is asked of a paper that was put aside, and a sale is declared whatever is said of it', async () => {
  const fuel = { ...LEGAL_FEES, line: 'Diesel', exemptionNotes: ['high seas'], issueDate: '2026-05-29' };
  const aside = addReadInvoice(mcId, fuel);
  const counted = addReadInvoice(mcId, { ...fuel, net: 900, issueDate: '2026-06-10' });
  const sale = { vendor: CHARTER_COMPANY, buyer: { name: 'Sliema Marine' }, line: 'Charter', rate: 18 };
  const sales = ['2026-05-12', '2026-05-20'].map((issueDate) => addReadInvoice(mcId, { ...sale, issueDate }));
  // Adding the id makes every total different, so equal sums can't be what links these papers.
  sql("UPDATE parsed_invoices SET total = parsed_json ->> 'total' + id").run();
  for (const id of [aside, ...sales]) await core.bridge.vatDocOverrideSet(id, { deductiblePct: 0 });
  await core.bridge.vatDocOverrideSet(counted, { deductiblePct: 100 });
  // Both sales are declared despite their 0%: 2 × 180 = 360. The fuel paper at 100% still has a
  // question of its own, while the one put aside has none.
  expect(await summaryOfYear()).toMatchObject({ returns: [{ netDue: 360 }], review: [{ invoiceId: counted }] });
  // The summary must reach the same output VAT as the run, or the two would contradict each other.
  expect(vatSummary(mcId, ...YEAR).summary.output.totalTax).toBe(360);
});

test('of two papers of one purchase under reverse charge, the one that a person puts aside owes no VAT', async () => {
  const first = addReadInvoice(mcId, { ...LEGAL_FEES, issueDate: '2026-05-29' });
  const correction = addReadInvoice(mcId, { ...LEGAL_FEES, net: 900, issueDate: '2026-06-10' });
  sql("UPDATE parsed_invoices SET total = parsed_json ->> 'total'").run();
  const say = (invoiceId: number, deductiblePct: number) => core.bridge.vatDocOverrideSet(invoiceId, { deductiblePct });
  const filed = async () => (await summaryOfYear()).returns;
  await say(correction, 0);
  // The paper put aside leaves both lines. Had it lost only its deduction, 180 + 162 = 342 would
  // be owed against 180 deducted.
  expect(await filed()).toMatchObject([{ lines: [{ vat: 180 }, { vat: 180 }], netDue: 0 }]);
  await say(first, 0);
  await say(correction, 100);
  // With the answers swapped, the 900 counts instead: 900 × 18% = 162 on both lines.
  expect(await filed()).toMatchObject([{ lines: [{ vat: 162 }, { vat: 162 }], netDue: 0 }]);
});
