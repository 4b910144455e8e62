/*
 * Holds the places that show a company's money to the same figures. A shared quarter is stored
 * first; then the VAT run, the report, the tax pack, the statement pages, the charts and Ask are
 * read from that one store and compared. The VAT tests follow a quarter through keeping a run,
 * late documents and a corrected run, where the order of preparing and freezing decides which
 * quarter a document falls in. The later tests add payments and compare balances, categories,
 * returned payments and split amounts.
 */
import { expect, test } from 'vitest';
import { coverage, factsBlock } from '#core/ask/facts';
import { contextOf } from '#core/ask/records';
import { aggregate, searchTransactions } from '#core/ask/tools/ledger';
import { atOnce } from '#core/base/steps';
import { chartFactsOf } from '#core/company/overview/chart-facts';
import { linkDocument } from '#core/documents/links';
import { allStoredCompany } from '#core/ledger/transaction-lists';
import { setCategory } from '#core/ledger/transactions';
import { saveWalletAccounts } from '#core/ledger/wallets';
import { sql } from '#core/store/db';
import { update } from '#core/store/managed-clients';
import { freezeVatRun } from '#core/vat/frozen-runs';
import { saveVatProfile } from '#core/vat/profile';
import { glanceVatRun, prepareVatRun } from '#core/vat/runs';
import { sumBy } from '#shared/collections';
import { currencyDecimals, round2 } from '#shared/money';
import { record, records } from '#shared/values';
import { startOfflineCore } from '#testing/core';
import { walletAccount } from '#testing/fixtures/bank-records';
import { addDocument, addPayment } from '#testing/fixtures/documents';
import { pageOf, wordsOf } from '#testing/fixtures/statements';
import { addBank, insertRow } from '#testing/fixtures/store';
import { addPaidInvoice, CHANDLER } from '#testing/fixtures/tax-period';
import { addReadInvoice, CHARTER_COMPANY, LEGAL_FEES, MALTESE_CHARTER } from '#testing/fixtures/vat';
import { netDueByPlace } from '#testing/fixtures/vat-places';
import { setHomeCountry } from './accountant';
import { renderStatementHtml } from './export';
import { gatherExportData } from './export/gather';
import type { StatementRequest } from './records';
import { buildTaxPack } from './tax-pack';

const [FROM, TO] = ['2026-04-01', '2026-06-30'] as const;
const PAINT = { vendor: CHANDLER, line: 'Antifouling', rate: 18 };

/** A quarter with a sale, purchases paid and unpaid, reverse charge, another state's VAT, and a bill still to check. */
async function startQuarter() {
  // The clock stands after the quarter's last day, so the period is over when its run is prepared.
  const core = await startOfflineCore({ now: '2026-07-05T10:00:00Z' });
  const mcId = addBank('Aurora Yachting', { vat_country: 'MT' });
  saveVatProfile(mcId, MALTESE_CHARTER, 'Ana');
  setHomeCountry(mcId, 'MT');
  const charter = { vendor: CHARTER_COMPANY, line: 'Charter, 7 days', net: 10_000, rate: 18, invoiceNumber: 'S-1' };
  // The company itself is the vendor here, which makes this a sale: 18% of 10,000 is 1,800 of
  // output VAT.
  addReadInvoice(mcId, { ...charter, buyer: { name: 'Halden Brokers' } });
  addPaidInvoice(mcId, 'paint', { reading: { ...PAINT, net: 2500 } });
  addReadInvoice(mcId, { ...PAINT, net: 700, invoiceNumber: 'unpaid' });
  // Issued in July but supplied on the quarter's last day. Its 54 of VAT (18% of 300) counts in
  // this quarter, so the date of supply decides.
  addReadInvoice(mcId, {
    ...PAINT,
    net: 300,
    invoiceNumber: 'supplied in June',
    issueDate: '2026-07-02',
    supplyDate: TO,
  });
  addPaidInvoice(mcId, 'berth');
  addPaidInvoice(mcId, 'advice', { reading: LEGAL_FEES });
  // The 10.40 of VAT on this night (13% of 80) is not in the 810 that the quarter deducts.
  addPaidInvoice(mcId, 'night', { reading: { line: 'Hotel', net: 80, rate: 13 } });
  return { core, mcId };
}

/**
 * The list of transactions is empty, so a test about payments has to spread its own list over this
 * request.
 */
function requestOf(managedClientId: number): StatementRequest {
  const period = { from: FROM, to: TO, rangeLabel: 'Q2 2026' };
  return { managedClientId, format: 'pdf', transactions: [], ...period, accountHolder: { name: CHARTER_COMPANY.name } };
}

test('every screen, paper and answer has the figures of the period’s run', async () => {
  const { core, mcId } = await startQuarter();
  const { bridge } = core;
  const preview = await prepareVatRun(mcId, FROM, TO, { askVies: true });
  const { returns, refunds } = preview.summary;
  // Output is 1,800 on the charter plus 180 of reverse charge. The three paint purchases deduct
  // 450 + 126 + 54 = 630, and the same 180 is deducted again: 1,980 − 810 = 1,170.
  expect(returns).toMatchObject([{ country: 'MT', netDue: 1170 }]);
  expect(refunds).toMatchObject([{ country: 'HR', vat: 250 }]);

  const report = await bridge.invoiceVatSummary(mcId, FROM, TO);
  const request = requestOf(mcId);
  const worksheet = (await gatherExportData({ ...request, docType: 'vat_return', vatReturnCountry: 'MT' })).vatReturn;
  const pack = (await buildTaxPack(mcId, FROM, TO, 'Q2 2026')).countries.find(({ country }) => country === 'MT');
  const places = await netDueByPlace(mcId, { label: 'Q2 2026', from: FROM, to: TO }, ['MT']);
  // The expected object is built from the keys that came back, so a place added to netDueByPlace
  // is held to 1,170 without a change here.
  expect(places).toEqual(Object.fromEntries(Object.keys(places).map((place) => [place, { MT: 1170 }])));
  expect(report.positions).toMatchObject([{ netDue: 1170 }]);
  // Rows that are not in the return have no filed part and count as zero. Rounding removes the
  // floating-point remainder of the sum before the exact comparison.
  expect(round2(sumBy(report.rows, ({ filed }) => (filed?.due ?? 0) - (filed?.deducted ?? 0)))).toBe(1170);
  // Two papers of one state differ in nothing, the value of the purchases included.
  expect(pack?.vatReturn).toEqual(worksheet);
  expect(worksheet?.note).toContain('1 document of the period is still to be read or checked');

  const statement = { ...request, docType: 'vat' } as const;
  const { words, payload } = await pageOf(statement, await gatherExportData(statement));
  expect(words).toContain('Net VAT due · EUR 1,170.00 Output 1,980.00 − Deductible 810.00');
  expect(payload).toContain('"vnet":1170');
  // The classes that exclude the middle dot keep the match between neighbouring separators, so a
  // Reclaimable further down the page doesn't count.
  expect(words).not.toMatch(/Germany[^·]*· DE[^·]*Reclaimable/);
});

test('the next quarter has no till receipt of an invoice that belongs to this one', async () => {
  const core = await startOfflineCore({ now: '2026-10-05T10:00:00Z' });
  const mcId = addBank('Aurora Yachting', { vat_country: 'MT' });
  saveVatProfile(mcId, MALTESE_CHARTER, 'Ana');
  setHomeCountry(mcId, 'MT');
  const rope = { ...PAINT, net: 20, issueDate: '2026-07-02' };
  addReadInvoice(mcId, { ...rope, supplyDate: TO });
  // The same purchase again as a till receipt without a number, dated in the next quarter while
  // the invoice was supplied in this one.
  addReadInvoice(mcId, { ...rope, documentType: 'receipt', invoiceNumber: null });
  addReadInvoice(mcId, { ...PAINT, net: 100, issueDate: '2026-07-20', invoiceNumber: 'July' });
  // Runs before the run is prepared, so that the total and currency columns agree with the stored
  // reading of each invoice.
  sql("UPDATE parsed_invoices SET total = parsed_json ->> 'total', currency = 'EUR'").run();
  const quarter = { label: 'Q3 2026', from: '2026-07-01', to: '2026-09-30' };
  await core.bridge.vatRunPrepare(mcId, quarter.from, quarter.to);
  const places = await netDueByPlace(mcId, quarter, ['MT']);
  // The July purchase alone gives 18% of 100. Had the receipt been taken for a purchase of its
  // own, its 3.60 would make this −21.60.
  expect(places).toEqual(Object.fromEntries(Object.keys(places).map((place) => [place, { MT: -18 }])));
});

test('what comes after a run was kept is in the next one, or is named there', async () => {
  const { mcId } = await startQuarter();
  // Keeping the run fixes the quarter at 1,170. The two documents added below are dated inside it
  // but come too late for it.
  await freezeVatRun(mcId, await prepareVatRun(mcId, FROM, TO), 'Ana');
  const late = { ...PAINT, net: 1000, issueDate: '2026-06-20' };
  addReadInvoice(mcId, { ...late, invoiceNumber: 'late' });
  addReadInvoice(mcId, { vendor: CHARTER_COMPANY, net: 500, rate: 18, issueDate: '2026-06-21', invoiceNumber: 'S-2' });
  const nextDays = ['2026-07-01', '2026-09-30'] as const;
  await prepareVatRun(mcId, FROM, TO);
  // What was kept is what the first screens tell of the quarter.
  const { overview, home } = await netDueByPlace(mcId, { label: 'Q2 2026', from: FROM, to: TO }, ['MT']);
  expect([overview, home]).toEqual([{ MT: 1170 }, { MT: 1170 }]);
  // A function, because the note is read twice and has to be built anew after the next run is
  // kept.
  const noteOfQuarter = async () => (await buildTaxPack(mcId, FROM, TO, 'Q2 2026')).countries[0]?.vatReturn?.note;
  expect(await noteOfQuarter()).toContain('180.00 EUR of the input VAT is of purchases that came after');
  const next = await prepareVatRun(mcId, ...nextDays);
  // The late purchase is deducted in the next quarter (18% of 1,000 is 180), while the late sale
  // is left out of that return and named as a gap.
  expect(next.summary).toMatchObject({
    returns: [{ lines: [{ code: 'IN_DOMESTIC', vat: 180 }], netDue: -180 }],
    gaps: expect.arrayContaining([expect.stringMatching(/^1 document with VAT to pay came after the run/)]),
  });

  // Kept there, it is in no second return, and a longer period that begins with that run has it once too.
  await freezeVatRun(mcId, next, 'Ana');
  expect(await noteOfQuarter()).not.toContain('came after');
  const { vatReturn } = (await buildTaxPack(mcId, '2026-07-01', '2026-12-31', 'H2')).countries[0] ?? {};
  expect(vatReturn?.netDue).toBe(-180);
  // The longer period joins both kept quarters and adds the late sale, whose VAT is 18% of 500:
  // 1,170 − 180 + 90 = 1,080.
  expect((await glanceVatRun(mcId, FROM, '2026-12-31')).returns).toMatchObject([{ netDue: 1170 - 180 + 90 }]);
  // The sale is in the corrected run of its own days.
  const corrected = await prepareVatRun(mcId, FROM, TO);
  // The correction takes in the sale's 90 but not the purchase's 180, which the next quarter's
  // kept run already deducts: 1,170 + 90 = 1,260.
  expect(corrected.summary.returns).toMatchObject([{ netDue: 1260 }]);
  await freezeVatRun(mcId, corrected, 'Ana');
  // With both late documents in kept runs, nothing is left over for the quarter after them.
  expect((await prepareVatRun(mcId, '2026-10-01', '2026-12-31')).summary).toMatchObject({ returns: [] });
});

test('a statement of a past period has its own closing balance, and the spending that the charts and Ask have', async () => {
  const { mcId } = await startQuarter();
  update(mcId, { bank_kind: 'wise' });
  const [main, savings] = ['40012345', '40067890'];
  saveWalletAccounts(mcId, [
    walletAccount({ number: main, amount: 9000 }),
    walletAccount({ id: 2, number: savings, amount: 400, master: false }),
  ]);
  // Puts a payment on a named account. The closing balance is worked out by account, so a payment
  // needs this to move one.
  const on = (walletLabel: string, date: string) => ({ date, walletKind: 'account', walletLabel }) as const;
  addPayment(mcId, 'marina', 150, { ...on(main, '2026-06-10'), partnerName: 'Marina Jadran' });
  // The same sum on the same day, from somebody else, on another account.
  addPayment(mcId, 'broker', -150, { ...on(savings, '2026-06-10'), direction: 'in', partnerName: 'Halden Brokers' });
  // Lies after the period, so the closing balance has to undo it: 9,000 now plus 1,000 paid out in
  // July is 10,000 at the end of June.
  addPayment(mcId, 'july', 1000, on(main, '2026-07-02'));
  // Nobody has paid these in Wise yet, so they are on no account.
  for (const day of ['2026-06-12', '2026-07-03']) {
    addPayment(mcId, `waits-${day}`, 77, { ...on(main, day), state: 'INCOMING_PAYMENT_WAITING' });
  }
  for (const [category, amount_cents] of [
    ['Fuel & bunkering', 10_000],
    ['Food & dining', 5000],
  ] as const) {
    // The two parts make up the whole 150 of the marina payment: 100 with a share of two thirds,
    // and 50 with one third.
    const part = {
      managed_client_id: mcId,
      transfer_id: 'marina',
      category,
      amount_cents,
      share: amount_cents / 15_000,
    };
    insertRow('category_allocations', part);
  }

  const accounts = [main, savings].map((number) => {
    return { number, name: number, currency: 'EUR', balance: number === main ? 9000 : 400 };
  });
  const transactions = allStoredCompany(mcId, { dateFrom: FROM, dateTo: TO });
  const words = wordsOf(await renderStatementHtml({ ...requestOf(mcId), accounts, transactions }));
  expect(words).not.toMatch(/OWN TRANSFER [−+]?150\.00/);
  expect(words).toContain('as at the end of 30 Jun 2026');
  expect(words).toContain('4001 2345 EUR 10,000.00');
  // Covers both waiting payments: the June one would be a row of its own, and undoing the July one
  // would turn the balance into 10,077.00.
  expect(words).not.toContain('77.00');
  expect(words).not.toContain('Bank data');

  // A bank that has been silent since the morning of the period's last day.
  saveWalletAccounts(mcId, [walletAccount({ number: main, readAt: '2026-06-30T10:00:00Z' })]);
  const behind = wordsOf(await renderStatementHtml({ ...requestOf(mcId), accounts, transactions }));
  expect(behind).toContain('as at the end of 30 Jun 2026, from bank data up to 30 Jun 2026');
  expect(behind).toContain('Bank data up to 30 Jun 2026');
  // A period that isn't over may have more, however freshly the bank was read.
  saveWalletAccounts(mcId, [walletAccount({ number: main, readAt: '2026-07-05T09:00:00Z' })]);
  // Overrides the last day alone. The clock stands at 5 July, so a period ending that day is
  // covered by the morning's reading, while one ending in December is not.
  const upTo = async (to: string) => wordsOf(await renderStatementHtml({ ...requestOf(mcId), to, transactions }));
  expect(await upTo('2026-12-31')).toContain('Bank data up to 5 Jul 2026');
  expect(await upTo('2026-07-05')).not.toContain('Bank data');

  const spend = atOnce(chartFactsOf(mcId))?.spend ?? [];
  const query = { group_by: ['category'], date_from: FROM, date_to: TO };
  const asked = await aggregate(await contextOf(mcId), query);
  for (const category of ['Fuel & bunkering', 'Food & dining']) {
    const charted = sumBy(spend, ({ k, a }) => (k === category ? a : 0));
    expect(asked).toMatchObject({
      groups: expect.arrayContaining([expect.objectContaining({ category, out: charted })]),
    });
    // The rendered words keep their HTML entities, so the ampersand has to be escaped before the
    // search.
    expect(words).toContain(`${category.replace('&', '&amp;')} ${charted.toFixed(2)}`);
  }
});

test('pay that came back is neither spent nor earned, in the charts, in Ask and on paper', async () => {
  const { mcId } = await startQuarter();
  for (const [id, date, amount] of [
    ['closed', '2026-06-10', 8000],
    ['back', '2026-06-11', -7985],
    ['again', '2026-06-12', 8000],
  ] as const) {
    addPayment(mcId, id, amount, { date, partnerName: 'Ana Horvat' });
    // The returned money is put into another category than the pay on purpose: it still has to
    // lower the pay, not appear as a refund.
    setCategory(mcId, id, amount > 0 ? 'Payroll & crew' : 'Refunds', 'manual');
  }
  const spend = atOnce(chartFactsOf(mcId))?.spend ?? [];
  // 8,000 − 7,985 + 8,000 = 8,015: one full payment and the 15 that were lost on the way back.
  expect(sumBy(spend, ({ k, a }) => (k === 'Payroll & crew' ? a : 0))).toBe(8015);

  const context = await contextOf(mcId);
  // The return and one payment are marked as a pair, yet the 15 between them stays in the total.
  // That is why two lines are counted for three rows.
  expect(await searchTransactions(context, { counterparty: 'Ana' })).toMatchObject({
    totals: [{ in: 0, out: 8015, lines: 2 }],
    rows: [{ amount: -8000 }, { amount: 7985, came_back: true }, { amount: -8000, came_back: true }],
  });
  const facts = atOnce(factsBlock(context, 'Aurora', TO, await coverage(mcId)));
  expect(facts).toContain('2026-06|Payroll & crew|EUR|0.00|8015.00|2');
  expect(facts).not.toContain('|Refunds|');

  // Starts on the day of the first of the three payments, which leaves the total to them: 16,000
  // out less 7,985 back.
  const transactions = allStoredCompany(mcId, { dateFrom: '2026-06-10', dateTo: TO });
  const words = wordsOf(await renderStatementHtml({ ...requestOf(mcId), transactions }));
  expect(words).toContain('Q2 2026 — −8,015.00 −8,015.00');
  expect(words).toContain('Payroll &amp; crew 8,015.00');
  expect(words).toContain(
    'Excluded as payments that came back: +7,985.00 in · −7,985.00 out. Gross ledger totals: +7,985.00 in · −16,000.00 out EUR.',
  );
});

// The parts have to add up to the whole in the currency's own decimals, with the odd unit in the
// first: half of 1.125 is 0.5625, so 0.563 and 0.562. In the last row 900 − 890 leaves 10 to split
// in three.
test.each([
  ['in KWD', 'KWD', 1.125, 0, [0.563, 0.562]],
  ['in JPY', 'JPY', 101, 0, [51, 50]],
  ['that came back but for a fee', 'CHF', 900, 890, [3.34, 3.33, 3.33]],
])('a split payment %s is the same in the charts, in Ask and on paper', async (_which, currency, paid, back, parts) => {
  const { mcId } = await startQuarter();
  addPayment(mcId, 'gulf', paid, { date: '2026-06-10', currency, partnerName: 'Gulf Bunkers' });
  linkDocument(addDocument(mcId, { currency, total: paid }), 'gulf');
  const returned = { date: '2026-06-12', currency, partnerName: 'Gulf Bunkers', narrative: 'Returned payment' };
  // A returned amount of zero stands for no return, so the first two rows add no second payment.
  if (back) addPayment(mcId, 'back', -back, returned);
  for (const category of ['Fuel & bunkering', 'Food & dining', 'Insurance'].slice(0, parts.length)) {
    const share = 1 / parts.length;
    // Whole cents can't hold a dinar's third decimal: 56.25 becomes 56. The exact half is kept in
    // the share alone, and the expected 0.563 can't be had from the cents.
    const amount_cents = Math.round(paid * 100 * share);
    insertRow('category_allocations', { managed_client_id: mcId, transfer_id: 'gulf', category, amount_cents, share });
  }
  const query = { group_by: ['category'], date_from: FROM, date_to: TO };
  const asked = records(record(await aggregate(await contextOf(mcId), query)).groups);
  const spend = atOnce(chartFactsOf(mcId))?.spend ?? [];
  const transactions = allStoredCompany(mcId, { dateFrom: FROM, dateTo: TO });
  const words = wordsOf(await renderStatementHtml({ ...requestOf(mcId), transactions }));
  const decimals = currencyDecimals(currency);
  expect(spend.filter(({ c }) => c === currency).map(({ a }) => a)).toEqual(parts);
  expect(asked.filter((group) => group.currency === currency).map(({ out }) => out)).toEqual(parts);
  // The leading space keeps a short figure such as 50 from being found at the end of a longer one
  // such as 150.
  for (const part of parts) expect(words).toContain(` ${part.toFixed(decimals)}`);
  expect(words).toContain(`Exact total · OUT ${sumBy(parts, (part) => part).toFixed(decimals)}`);
});
