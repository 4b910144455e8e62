/*
 * Prepares VAT runs for a charter company and checks which sentences land among the gaps of their
 * summary, and at times the sums and review entries beside them. A test starts from a company set
 * up afresh, adds invoices, payments, bills or rows, and prepares the run again after a change, so
 * that a sentence is seen both to appear and to go. Sentences are picked by a fixed piece of their
 * wording, so rewording one in the code that writes it can empty a filter here. Where an empty
 * list is expected, such a filter would then pass without testing anything, which is why most
 * tests also expect the sentence once.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { sha256Hex } from '#core/base/hash';
import { upsertApa, upsertPeriod } from '#core/budget/store/tables';
import { deleteInvoice } from '#core/documents/ingest';
import { linkDocument } from '#core/documents/links';
import { type DocumentColumns, updateDocument } from '#core/documents/rows';
import { noteUnreadHistory } from '#core/ledger/history-state';
import { setCategory } from '#core/ledger/transactions';
import { noteSentObject } from '#core/sharing/objects';
import { sql } from '#core/store/db';
import { addPayment } from '#testing/fixtures/documents';
import { addLocalBank, COMPANY_UID, insertRow } from '#testing/fixtures/store';
import { addReadInvoice, CHARTER_COMPANY, LAW_FIRM, LEGAL_FEES, MALTESE_CHARTER } from '#testing/fixtures/vat';
import { startCharterCompany, YEAR } from '#testing/fixtures/vat-runs';
import { freezeVatRun } from '../../frozen-runs';
import type { VatProfileInput } from '../../profile/record';
import { prepareVatRun } from '..';

/**
 * Both are assigned anew before each test, so a profile or an invoice that one test saves must not
 * be relied on by the next.
 */
let core: Awaited<ReturnType<typeof startCharterCompany>>['core'];
let mcId: number;

beforeEach(async () => {
  ({ core, mcId } = await startCharterCompany());
});

/**
 * Nothing is kept between calls: each one prepares the run from what is stored at that moment, so
 * two calls around a change show what the change did.
 */
const summaryOfYear = async () => (await prepareVatRun(mcId, ...YEAR)).summary;

// Of the three documents, two have one date in the last quarter of 2025 and the other in the first
// of 2026. Those are counted until the earlier quarter has a kept run.
test('a run names what has a day in it, but is part of a period that was never kept', async () => {
  const [before, first] = [['2025-10-01', '2025-12-31'] as const, ['2026-01-01', '2026-03-31'] as const];
  const named = async () =>
    (await prepareVatRun(mcId, ...first)).summary.gaps.filter((gap) => gap.includes('part of earlier ones'));
  // Has no day in the first quarter of 2026, so the count below has to stay at 2 and not become 3.
  addReadInvoice(mcId, { issueDate: '2025-11-10', invoiceNumber: 'of November alone' });
  addReadInvoice(mcId, { issueDate: '2026-01-08', supplyDate: '2025-12-31' });
  const charter = { vendor: CHARTER_COMPANY, line: 'Yacht charter', rate: 18, invoiceNumber: 'S-1' };
  // The reverse of the purchase above: invoiced before the quarter and supplied within it. Both
  // directions, and both a sale and a purchase, have to be found.
  addReadInvoice(mcId, { ...charter, issueDate: '2025-12-02', supplyDate: '2026-02-10' });
  expect(await named()).toEqual([expect.stringMatching(/^2 documents are invoiced .* \(December 2025\) — no run/)]);
  // Preparing the earlier quarter isn't enough. Only once it is frozen does the sentence go,
  // though the documents themselves haven't changed.
  await freezeVatRun(mcId, await prepareVatRun(mcId, ...before), 'Ana');
  expect(await named()).toEqual([]);
});

test('a yacht that is also used privately deducts the company’s own share, and the run asks once whether her state allows it', async () => {
  const registrations = [{ country: 'IT', vatNumber: 'IT12345670017' }];
  const mixed = { activity: 'mixed', deduction: 'pro_rata', proRataPct: 60, registrations } as const;
  await core.bridge.vatProfileSave(mcId, { establishment: 'IT', taxable: true, ...mixed });
  const vendor = { name: 'Cantiere Levante', countryCode: 'IT', vatId: 'IT03487840104' };
  const buyer = { ...CHARTER_COMPANY, vatId: 'IT12345670017' };
  // Two purchases with 220 of VAT each make 440, of which 60% is 264, hence the net due of -264
  // below. The line doubles as the invoice number, which keeps the two apart.
  for (const line of ['Repairs', 'Berth']) addReadInvoice(mcId, { vendor, buyer, line, rate: 22, invoiceNumber: line });
  const { returns, review, gaps } = await summaryOfYear();
  expect([returns, review]).toMatchObject([[{ netDue: -264 }], []]);
  // Two purchases raise the same question, and a length of 1 shows that it isn't repeated for
  // each.
  expect(gaps.filter((gap) => /^60% of the VAT .* confirm that this is allowed in IT/.test(gap))).toHaveLength(1);
});

test('a run says that the pro-rata share is still that of an earlier year', async () => {
  const shareGaps = async () => (await summaryOfYear()).gaps.filter((gap) => gap.includes('share of 60%'));
  await core.bridge.vatProfileSave(mcId, { ...MALTESE_CHARTER, deduction: 'pro_rata', proRataPct: 60 });
  expect(await shareGaps()).toEqual([]);
  // Moves the save into the year before the run directly in the table, since the profile saved
  // just above counts as current and raises no question.
  sql("UPDATE vat_profiles SET updated_at = '2025-11-02 08:00:00'").run();
  // Nobody looks at the share for that.
  await core.bridge.vatSupplierRuleSet(mcId, { name: LAW_FIRM.name, vat: LAW_FIRM.vatId }, 'professional');
  // Setting a supplier's rule after the backdating must not make the share look freshly confirmed,
  // so the sentence still speaks of 2025.
  expect(await shareGaps()).toEqual([expect.stringMatching(/was saved in 2025 — it is worked out anew/)]);
});

test('a run says how a chartered yacht deducts in a state that allows nothing for one of mixed use', async () => {
  const vendor = { name: 'Sliema Marine', countryCode: 'MT', vatId: 'MT15121333' };
  for (const line of ['Berth', 'Legal fees']) addReadInvoice(mcId, { vendor, line, rate: 18, invoiceNumber: line });
  // Its VAT was charged wrongly, so no state allows or denies anything.
  addReadInvoice(mcId, { line: 'Repairs' });
  // The only sale here. Its 180 of output VAT is what the deductions below are set against.
  addReadInvoice(mcId, {
    vendor: CHARTER_COMPANY,
    buyer: LAW_FIRM,
    line: 'Yacht charter',
    rate: 18,
    invoiceNumber: '7',
  });
  // Saved twice, with and without the mixed activity, so that the activity alone explains the
  // difference between the two results.
  const shared = { ...MALTESE_CHARTER, deduction: 'pro_rata', proRataPct: 60 } as const;
  await core.bridge.vatProfileSave(mcId, { ...shared, activity: 'mixed' });
  const told = expect.stringMatching(/^1 purchase for the yacht deducts nothing, .* choose “Commercial — chartering”/);
  // The berth and the legal fees bear 180 of VAT each. With mixed use the berth deducts nothing
  // and the fees 60%, which is 108, so 180 - 108 = 72 is due.
  expect(await summaryOfYear()).toMatchObject({ returns: [{ netDue: 72 }], gaps: expect.arrayContaining([told]) });
  await core.bridge.vatProfileSave(mcId, shared);
  const { returns, gaps } = await summaryOfYear();
  // Now both purchases deduct 60%: 2 × 108 = 216, and 180 - 216 = -36. The sentence goes, as the
  // berth no longer loses its VAT.
  expect([returns, gaps]).toMatchObject([[{ netDue: -36 }], expect.not.arrayContaining([told])]);
});

test('a run names what owes VAT under reverse charge and deducts none of it, because a person has said so', async () => {
  const id = addReadInvoice(mcId, LEGAL_FEES);
  const costly = async () => (await summaryOfYear()).gaps.filter((gap) => gap.includes('none of which is deducted'));
  expect(await costly()).toEqual([]);
  // A share of 0 set by a person makes the purchase settled with nothing deducted in the return,
  // the two conditions that tell it from an ordinary reverse charge.
  await core.bridge.vatDocOverrideSet(id, { deductiblePct: 0 });
  expect(await costly()).toEqual([expect.stringMatching(/^1 purchase owes .* \(2026-114\)/)]);
  // If the company's base deduction is 0 anyway, a share of 0 on one purchase is no surprise. The
  // override is still in place, so it is the profile that silences the question.
  await core.bridge.vatProfileSave(mcId, { ...MALTESE_CHARTER, activity: 'private_use' });
  expect(await costly()).toEqual([]);
});

test('a run asks whether a company with a VAT number is right to deduct none', async () => {
  addReadInvoice(mcId);
  addReadInvoice(mcId, LEGAL_FEES);
  // Lays the given fields over the usual charter profile, so each case below differs from it in
  // just those fields, and nothing carries over from the case before.
  const askedOf = async (profile: VatProfileInput) => {
    await core.bridge.vatProfileSave(mcId, { ...MALTESE_CHARTER, ...profile });
    return (await summaryOfYear()).gaps.filter((gap) => gap.startsWith('2 purchases have VAT, none of which'));
  };
  const holding = { activity: 'holding', deduction: 'none' } as const;
  // Either way the company has a VAT number and still deducts nothing, which is what the question
  // is about.
  for (const profile of [{ taxable: false }, { deduction: 'none' }] as const)
    expect(await askedOf(profile)).toHaveLength(1);
  // Three reasons not to ask: the company deducts as usual, it has no registration, or it is a
  // holding, for which deducting nothing is plausible.
  for (const profile of [{}, { taxable: false, registrations: [] }, holding])
    expect(await askedOf(profile)).toEqual([]);
  // A sale with VAT speaks against a mere holding, so the same profile that raised no question
  // above now raises one.
  addReadInvoice(mcId, { vendor: CHARTER_COMPANY, buyer: LAW_FIRM, line: 'Yacht charter', rate: 18 });
  expect(await askedOf(holding)).toHaveLength(1);
});

test('a run asks about what a charterer’s advance paid for, as long as that advance bears no VAT', async () => {
  const asked = async () => (await summaryOfYear()).gaps.filter((gap) => gap.startsWith('Charterers’ advances'));
  // Builds one invoice with a charter fee and an advance whose own VAT rate is chosen by the
  // caller.
  const charter = (vatRate: number) => {
    const fee = { description: 'Charter M/Y Aurora', total: 10_000, vatRate: 18 };
    const lineItems = [fee, { description: 'APA 30%', total: 3000, vatRate }];
    // The fee bears 18% of 10,000, which is 1800, and the advance 3000 × rate / 100, which is 30 ×
    // rate. At 0 the VAT stays 1800 and the total is 14,800; at 18 it is 1800 + 540 = 2340 and the
    // total 15,340.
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
  // An advance without VAT raises nothing until there is a purchase that it may have paid for.
  expect(await asked()).toEqual([]);
  addReadInvoice(mcId);
  expect(await asked()).toHaveLength(1);
  // The untaxed invoice has to go before the taxed one is added, or it would keep raising the
  // question by itself.
  deleteInvoice(untaxed);
  charter(18);
  expect(await asked()).toEqual([]);
  // The invoice's advance still bears VAT, so it is this payment, known only from the bank, that
  // brings the question back.
  addPayment(mcId, 'apa', -3000, { narrative: 'APA, charter in May', date: '2026-05-02' });
  expect(await asked()).toHaveLength(1);
});

test('a run asks about an advance on the days of its charter, also where no bank of the company’s received it then', async () => {
  const charter = { kind: 'charter', name: 'Sloane', starts_on: '2026-07-04', ends_on: '2026-07-11' };
  upsertPeriod(mcId, 'qz:period:july', 1, charter);
  // One purchase before the charter and one during it, so that both quarters asked about below
  // have a purchase in them.
  for (const issueDate of ['2026-05-12', '2026-07-05']) addReadInvoice(mcId, { issueDate, invoiceNumber: issueDate });
  const asked = async (from: string, to: string) =>
    (await prepareVatRun(mcId, from, to)).summary.gaps.filter((gap) => gap.startsWith('Charterers’ advances')).length;
  // The charter alone isn't enough: no advance is recorded for it yet.
  expect(await asked('2026-07-01', '2026-09-30')).toBe(0);
  const received = [{ minor: 3_000_000, on: '2026-06-20' }];
  upsertApa(mcId, 'qz:apa:july', 1, { period: 'qz:period:july', currency: 'EUR', received });
  expect(await asked('2026-07-01', '2026-09-30')).toBe(1);
  // The money came on 20 June and a purchase was made in May, yet this quarter isn't asked. What
  // counts is the days of the charter, 4 to 11 July, not the day of receipt.
  expect(await asked('2026-04-01', '2026-06-30')).toBe(0);
  // A cancelled charter no longer ties the advance to its days, although the advance itself is
  // still stored.
  upsertPeriod(mcId, 'qz:period:july', 2, { ...charter, status: 'cancelled' });
  expect(await asked('2026-07-01', '2026-09-30')).toBe(0);
});

test('a run says that a sale of which only the bank knows is in no return', async () => {
  const received = { date: '2026-09-02', direction: 'in' } as const;
  const fee = addPayment(mcId, 'fee', -45_000, { ...received, narrative: 'M/Y Aurora 5-12 September' });
  setCategory(mcId, fee, 'Charter & revenue', 'ai');
  addPayment(mcId, 'half', -30_000, { ...received, narrative: 'Charter deposit 50%' });
  addPayment(mcId, 'rest', -60_000, { ...received, narrative: 'M/Y Aurora balance and APA' });
  // This and the next payment are plainly advances, so they are no sales without an invoice. The
  // one above names an advance as well, but also a balance, and is counted: three in all.
  addPayment(mcId, 'advance', -20_000, { ...received, narrative: 'Camper & Sons: APA M/Y Aurora 5-12 September' });
  addPayment(mcId, 'top-up', -5000, { ...received, narrative: 'APA balance M/Y Aurora' });
  const told = async () => (await summaryOfYear()).gaps.filter((gap) => gap.includes('is in no return'));
  expect(await told()).toEqual([
    expect.stringMatching(/^3 payments received for sales or as deposits have no invoice/),
  ]);
  // Payments that are only presumed to be sales are told of in a gap and not listed as supplies
  // without a document.
  expect((await summaryOfYear()).transactions.undocumentedSupplies).toEqual([]);
  // Types set by a person replace what the narrative suggests. With two of the three payments
  // typed, the sentence counts one.
  await core.bridge.vatTxnTypeSet(mcId, 'half', 'deposit');
  await core.bridge.vatTxnTypeSet(mcId, 'rest', 'apa');
  expect(await told()).toEqual([expect.stringMatching(/^1 payment/)]);
  const sale = { vendor: CHARTER_COMPANY, buyer: LAW_FIRM, line: 'Yacht charter' };
  // The payment's id serves as the invoice number, which keeps the two sales apart.
  for (const id of [fee, 'half']) linkDocument(addReadInvoice(mcId, { ...sale, invoiceNumber: id }), id);
  expect(await told()).toEqual([]);

  const isLate = async () => (await summaryOfYear()).gaps.filter((gap) => gap.includes('invoice of a later period'));
  expect(await isLate()).toEqual([]);
  addPayment(mcId, 'december', -11_800, { date: '2026-12-28', direction: 'in', narrative: 'Charter 20-27 December' });
  // Dated within the year, but a pro forma isn't the invoice of the sale. If it were taken for
  // one, the invoice of January 2027 would no longer count as late.
  const asked = { documentType: 'proforma', invoiceNumber: 'asked', issueDate: '2026-12-20' };
  const late = { invoiceNumber: 'late', issueDate: '2027-01-04' };
  // Both papers hang on the same payment of December, and the sentence has to count that payment
  // once.
  for (const paper of [asked, late]) linkDocument(addReadInvoice(mcId, { ...sale, ...paper }), 'december');
  expect(await isLate()).toEqual([expect.stringMatching(/^1 payment received for a sale/)]);
});

test('a run names the VAT that small purchases lose without an invoice to the company', async () => {
  const shop = { name: 'Alimentari Levante', countryCode: 'IT', vatId: 'IT00743110157' };
  const atHome = { name: 'Sliema Stores', countryCode: 'MT', vatId: 'MT15121333' };
  const receipt = { documentType: 'receipt', vendor: shop, buyer: null, line: 'Detergent', net: 100, rate: 22 };
  const asked = async () => (await summaryOfYear()).gaps.filter((gap) => /^\d+ purchases? deduct/.test(gap));
  // Raises no question because it names the company as its buyer, unlike the receipts 3 and 4,
  // which are otherwise the same.
  addReadInvoice(mcId, { ...receipt, buyer: CHARTER_COMPANY, invoiceNumber: '1' });
  // A small receipt from the company's own state, which deducts without naming a buyer. Number 6
  // repeats it without the supplier's VAT number and does lose its VAT.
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
  // The invoice names only the yacht and a manager, so the payment of 118, its 100 net plus 18 of
  // VAT, is what ties it to the company.
  linkDocument(toYacht, addPayment(mcId, 'laundry', 118));
  // Receipts 3 and 4 lose 22 each, the subscription 19% of 300, which is 57, the faded receipt 9
  // and the one to the yacht 18: 44 + 57 + 9 + 18 = 128. All are in one currency, so invoiceGaps
  // makes a single sentence of them.
  expect(await asked()).toEqual([expect.stringMatching(/^5 purchases deduct no VAT \(€128\.00\) without an invoice/)]);
  // A share of 0 set by a person is an answer, so invoiceGaps must not ask for a better invoice
  // again. Its test for paper that doesn't suffice needs a share above 0, and the one for wrongly
  // charged VAT skips settled documents.
  for (const id of [...unnamed, subscription, withoutNumber, toYacht])
    await core.bridge.vatDocOverrideSet(id, { deductiblePct: 0 });
  expect(await asked()).toEqual([]);
});

/**
 * Stands both in a bill's list of papers and on the document, which is how the two can be
 * recognised as the same paper.
 */
const PAPER = sha256Hex('paper');

/**
 * Stores a bill as sharing would have sent it. Calling it again with the same id changes the state
 * of that bill instead of adding another, which the tests use to have an approved bill rejected.
 * Fields in money replace the defaults, so a bill is of 20 June 2026 unless told otherwise.
 */
function tellBill(id: string, state: string, money: object = {}, payee: object = {}): void {
  const docs = [{ sha256: PAPER }];
  const told = { state, docs, payee, money: { amount: '11800', currency: 'EUR', issue_date: '2026-06-20', ...money } };
  const object = { company_uid: COMPANY_UID, object: `qz:bill:${id}`, type: 'bill', rev: 1, evt: id, seq: null };
  noteSentObject({ ...object, body_sha: '', deleted: 0 }, JSON.stringify(told));
}

// The document points to its bill differently on the two devices: by the bill's id where it was
// paid, and by the hash of its paper where it came from a colleague. The rejection has to be found
// either way.
test.each<[device: string, paper: DocumentColumns]>([
  ['that paid it', { source: 'bill', external_ref: 'a' }],
  ['of a colleague', { source: 'network', external_ref: `sync:${PAPER}` }],
])('a bill rejected after its payment had begun deducts nothing unasked, on the device %s', async (_device, paper) => {
  const document = addReadInvoice(mcId);
  updateDocument(document, { ...paper, content_sha256: PAPER });
  // Records that the payment had begun. Its 1250 is 1000 net plus the 250 of VAT that the run
  // would claim back.
  insertRow('outgoing_payments', {
    managed_client_id: mcId,
    source_invoice_id: document,
    amount: 1250,
    currency: 'EUR',
  });
  tellBill('a', 'approved');
  expect(await summaryOfYear()).toMatchObject({ refunds: [{ vat: 250 }] });
  // The document and its payment stay as they are. The bill's new state alone moves the purchase
  // from the refunds to the review.
  tellBill('a', 'denied');
  const review = [{ invoiceId: document, reasons: [expect.stringContaining('rejected')] }];
  expect(await summaryOfYear()).toMatchObject({ refunds: [], review });
  // An agent has paid it, and passes it on.
  await core.bridge.vatDocOverrideSet(document, { deductiblePct: 100 });
  expect(await summaryOfYear()).toMatchObject({ refunds: [{ vat: 250 }], review: [] });
});

test('a credit note lowers no deduction unasked if the bill that it gives back was rejected, unless as a copy', async () => {
  const vendor = { name: 'Kalkara Marine Ltd', countryCode: 'MT', vatId: 'MT21840608' };
  const add = (facts: Parameters<typeof addReadInvoice>[1]) => {
    const id = addReadInvoice(mcId, { vendor, net: 1000, rate: 18, issueDate: '2026-06-20', ...facts });
    // Agrees with the bill below, whose amount is told in cents: 118000 there is 1180 here.
    updateDocument(id, { total: 1180, currency: 'EUR' });
    return id;
  };
  const note = add({ documentType: 'credit_note', invoiceNumber: 'C-1' });
  const bill = { amount: '118000', invoice_number: 'K-1' };
  tellBill('a', 'approved', bill, { name: vendor.name });
  // The note gives back 18% of 1000, so 180 that was deducted before is due again.
  expect(await summaryOfYear()).toMatchObject({ returns: [{ netDue: 180 }], review: [] });
  tellBill('a', 'denied', bill, { name: vendor.name });
  const review = [{ invoiceId: note, reasons: [expect.stringContaining('rejected')] }];
  expect(await summaryOfYear()).toMatchObject({ returns: [], review });
  // The rejected bill's invoice is here as a document of its own, so its 180 is deducted and the
  // note takes the same 180 back. The net due is 0, and nobody has to be asked.
  add({ invoiceNumber: 'K-1' });
  expect(await summaryOfYear()).toMatchObject({ returns: [{ netDue: 0 }], review: [] });
});

test('a run names the bills of its days that are still to be paid, and so have no document', async () => {
  tellBill('a', 'to_review');
  tellBill('b', 'approved', { invoice_number: '2026-114' });
  tellBill('c', 'denied');
  // Issued one day after the quarter ends. With the rejected bill left out too, two bills remain
  // to be paid, the one under review and the approved one.
  tellBill('d', 'approved', { issue_date: '2026-07-01' });
  const summary = async () => (await prepareVatRun(mcId, '2026-04-01', '2026-06-30')).summary;
  // Whoever files in time has such bills each quarter, and is ready all the same.
  expect(await summary()).toMatchObject({ billsToPay: 2, gaps: [] });
  // Marks all four bills as paid at once, so none is left to pay in any state.
  sql("UPDATE sync_objects SET state = json_set(state, '$.state', 'paid')").run();
  expect(await summary()).toMatchObject({ billsToPay: 0 });
});

test('a run says from when on payments are missing, as the bank was not read since', async () => {
  insertRow('bank_sync_state', { managed_client_id: mcId, synced_at: '2026-12-20 10:00:00' });
  const gapsOf = async (from: string, to: string) => (await prepareVatRun(mcId, from, to)).summary.gaps;
  expect(await gapsOf(...YEAR)).toEqual([expect.stringMatching(/^The bank was last read on 20 December 2026 — /)]);
  // This quarter had ended before the last reading in December, so none of its payments can be
  // missing.
  expect(await gapsOf('2026-07-01', '2026-09-30')).toEqual([]);
  // The last reading lies before this quarter even begins, and the sentence isn't given for it.
  expect(await gapsOf('2027-01-01', '2027-03-31')).toEqual([]);
  // The gap from 20 June to 10 August reaches into the third quarter, which raised nothing a
  // moment ago although the bank was read long after it.
  noteUnreadHistory(mcId, { page: 2, lacks: { from: '2026-06-20', until: '2026-08-10' } });
  expect(await gapsOf('2026-07-01', '2026-09-30')).toEqual([expect.stringMatching(/^The bank broke off before /)]);
  // Clears the gap in the history, or it would add a second sentence to the year's run below.
  noteUnreadHistory(mcId, null);

  // The bank's year still runs on the first morning of Singapore's.
  vi.stubEnv('TZ', 'Asia/Singapore');
  // 20:00 in UTC is already 04:00 on 1 January 2027 in Singapore. Taken as a local day, the
  // reading would fall after the year and the sentence would name the wrong date.
  sql("UPDATE bank_sync_state SET synced_at = '2026-12-31 20:00:00'").run();
  const gaps = await gapsOf(...YEAR);
  // Restored before the check, so that a failed expectation doesn't leave the other time zone to
  // the tests that follow.
  vi.unstubAllEnvs();
  expect(gaps).toEqual([expect.stringContaining('read on 31 December 2026')]);
});

test('a run names what was paid on a pro forma at a bank that can’t be read, until its invoice is here', async () => {
  const vendor = { name: 'Sliema Marine', countryCode: 'MT', vatId: 'MT15121333' };
  // The total is worked out from the net at 18%, and the columns are spread after it, so a caller
  // can replace it.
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
  // Comes to 200 × 1.18 = 236, far from the 1180 of the pro forma, so an invoice from the same
  // supplier doesn't settle it by itself.
  add('12', 200);
  expect(await named()).toEqual([expect.stringMatching(/^1 paid pro forma has no invoice in Records yet .*PF-7/)]);
  // The pro forma was paid on 20 June, so a run for July has no reason to name it.
  expect(await named('2026-07-01', '2026-07-31')).toEqual([]);
  // In stages, of which the last asks for nothing any more.
  add('13', 300);
  // Net and VAT still come to 354, but the total given here replaces the computed one with 0.
  add('14', 300, { total: 0, subtotal: 300, vat_amount: 54 });
  expect(await named()).toEqual([]);
});

test('a sale under reverse charge to a client abroad without a VAT number is missing from the EC sales list, and named', async () => {
  // The first client has neither a country nor a VAT number. lacksEcSale asks only that the
  // client's country differ from the company's own, so an unknown one counts as abroad, while the
  // client at home doesn't.
  const clients = { abroad: { name: 'Mare Chiaro' }, listed: LAW_FIRM, home: { name: 'Blue Wake', countryCode: 'MT' } };
  for (const [invoiceNumber, buyer] of Object.entries(clients)) {
    addReadInvoice(mcId, {
      ...{ vendor: CHARTER_COMPANY, buyer, invoiceNumber },
      ...{ line: 'Yacht management', rate: 0, exemptionNotes: ['Reverse charge'] },
    });
  }
  const { ecSales, gaps } = await summaryOfYear();
  // One sale is in the list and another is named as missing from it. The third, at home, is in
  // neither.
  expect([ecSales.length, gaps.filter((gap) => gap.includes('EC sales list'))]).toEqual([
    1,
    [expect.stringContaining('(abroad)')],
  ]);
});

test('a charter or a yacht without VAT for a client outside the EU is named, and a manager’s fee is not', async () => {
  const sold = { vendor: CHARTER_COMPANY, buyer: { name: 'Wave Runner Ltd', countryCode: 'KY' }, rate: 0 };
  const lines = ['Charter fee, 12 to 19 July', 'Sale of M/Y Aurora', 'Management fee'];
  // The index makes the invoice numbers 2026-0 to 2026-2, by which the sentences below show which
  // sales they mean.
  for (const [index, line] of lines.entries()) addReadInvoice(mcId, { ...sold, line, invoiceNumber: `2026-${index}` });
  const named = async () => (await summaryOfYear()).gaps.filter((gap) => gap.includes('outside the EU'));
  expect(await named()).toEqual([expect.stringMatching(/^2 sales have no VAT.*\(2026-0, 2026-1\)/)]);
  // What a manager sells is a service, whatever it is called.
  await core.bridge.vatProfileSave(mcId, { ...MALTESE_CHARTER, activity: 'management_services' });
  // For a manager, isUntaxedAbroad asks only about lines whose nature is a charter. The yacht's
  // sale, which counted above as of unknown nature, drops out, and one of the two is left.
  expect(await named()).toEqual([expect.stringMatching(/^1 sale has no VAT.*\(2026-0\)/)]);
});

test('a charter at a rate that a state abroad has, too, is named unless its invoice bears the number there', async () => {
  const home = { country: 'GB', vatNumber: 'GB980780684' };
  const abroad = { country: 'FR', vatNumber: 'FR61954506077' };
  await core.bridge.vatProfileSave(mcId, { ...MALTESE_CHARTER, establishment: 'IM', registrations: [home, abroad] });
  // Two charters alike but for the VAT number on the invoice. That number is also the invoice
  // number, so the sentence shows which of them it names.
  for (const { vatNumber: vatId } of [home, abroad]) {
    const vendor = { name: CHARTER_COMPANY.name, countryCode: 'IM', vatId };
    addReadInvoice(mcId, { vendor, buyer: { name: 'Guest' }, line: 'Charter fee', rate: 20, invoiceNumber: vatId });
  }
  const { gaps } = await summaryOfYear();
  // Both states have a rate of 20%, so the rate can't tell where the charter belongs. otherStateOf
  // looks only at lines taxed in the home state, so the invoice with the number abroad raises no
  // question.
  expect(gaps.filter((gap) => gap.includes('at a rate that'))).toEqual([
    expect.stringContaining(`(${home.vatNumber})`),
  ]);
});
