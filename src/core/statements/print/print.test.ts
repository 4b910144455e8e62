/*
 * Builds statements from fixtures and checks the words, markup and sealed payload that come out.
 * Most tests pass a request and its data to pageOf; the rest call a single renderer or sizing
 * function directly. The VAT tests first start an offline core, then add a bank and documents, and
 * let vatSummary work out March 2025 from them. Many expected strings run across several cells, so
 * they hold the order of columns and the number format as well as the amounts.
 */
import { expect, test } from 'vitest';
import { vatSummary } from '#core/vat/summary';
import { startOfflineCore } from '#testing/core';
import { addDocument } from '#testing/fixtures/documents';
import {
  cashBook,
  pageOf,
  statementData,
  statementDoc,
  statementRequest,
  statementTxn,
  wordsOf,
} from '#testing/fixtures/statements';
import { addLocalBank } from '#testing/fixtures/store';
import { buildStatementMeta } from '../fingerprint';
import type { DocType } from '../records';
import { buildTaxPack } from '../tax-pack';
import { buildVatReturn } from '../vat-return';
import { buildVerifyPayload } from '../verification';
import { verifyPayload } from '../verification/payload';
import { fmtPct } from './categories';
import { officialFooterTemplate, renderOfficialDoc } from './frame';
import { Html, toMarkup } from './html';
import { verifyQrSize } from './qr';
import { renderVatByMonth, renderVatCountryTables, renderVatHeadline, renderVatNotices } from './vat-sections';

test('a statement without rows has only its accounts and an empty ledger', async () => {
  const { words } = await pageOf(statementRequest());
  expect(words).toContain('Business EUR No. 4001 2345');
  expect(words).toContain('No transactions in this range.');
  // The ampersand is written in its escaped form here. A plain one could let this negative check
  // pass without testing anything.
  expect(words).not.toMatch(/P&amp;L|Categories|Document register|Documentation|How to add funds/);
});

// Both halves of the transfer have the id 1, so ownTransfers names them with the bank in front, as
// 12:1 and 13:1. The last row has no date, which brings in the undated period.
test('a transfer between a company’s banks is marked on both rows and left out of the P&L', async () => {
  const transactions = [
    statementTxn('1', -1000, { bankMc: 12, ownBankName: 'Tolvik' }),
    statementTxn('1', 998, { bankMc: 13, ownBankName: 'Wise' }),
    statementTxn('2', 10_000, { bankMc: 12, ownBankName: 'Tolvik', category: 'Owner funding' }),
    statementTxn('3', -4000, { bankMc: 13, ownBankName: 'Wise', date: null }),
  ];
  const { html, words } = await pageOf(
    statementRequest({ docType: 'company_statement', banks: ['Tolvik', 'Wise'], transactions, accounts: [] }),
    statementData({ ownTransfers: ['12:1', '13:1'] }),
  );
  expect(html.match(/>OWN TRANSFER</g)).toHaveLength(2);
  // A bank's own line still includes the transfer: 998 in and 4,000 out make −3,002. The line
  // across the banks leaves it out: 10,000 − 4,000 = 6,000.
  expect(words).toContain('Wise +998.00 −4,000.00 −3,002.00');
  expect(words).toContain('between its banks +10,000.00 −4,000.00 6,000.00');
  expect(words).toContain(
    'Q1 2025 +10,000.00 — 10,000.00 Undated — −4,000.00 −4,000.00 Total +10,000.00 −4,000.00 6,000.00 Excludes movements between own accounts: +998.00 in · −1,000.00 out',
  );
  // Here the owner's funding is taken out as well: 6,000 − 10,000 = −4,000.
  expect(words).toContain('Operating result excluding them: −4,000.00 EUR.');
});

// The 25,000 is held in EUR. Under the USD subtotal a dash stands in its place, so that the
// balance is neither repeated nor shown in the wrong currency.
test('a wallet used in two currencies has a line in each, and its balance only in its own', async () => {
  const transactions = [statementTxn('a', -100), statementTxn('b', -30, { currency: 'USD' })];
  const { words } = await pageOf(statementRequest({ transactions }));
  expect(words).toContain('Subtotal EUR +0.00 −100.00 −100.00 25,000.00');
  expect(words).toContain('Subtotal USD +0.00 −30.00 −30.00 —');
});

// Just the first account has a transaction, yet the EUR balance must be 25,000 + 26,500 = 51,500.
// The 900 in USD stays in a subtotal of its own.
test('a company’s accounts add up to what its banks hold, also where one had no movement', async () => {
  const held = { name: 'Sea Holly Ltd', currency: 'EUR', bank: 'Tolvik' };
  const accounts = [
    { ...held, number: '40012345', balance: 25_000 },
    { ...held, number: '40067890', name: 'APA', balance: 26_500 },
    { ...held, number: '40055555', currency: 'USD', balance: 900 },
  ];
  // The wallet label carries the number and currency of the first account.
  const transactions = [statementTxn('a', -100, { bankMc: 12, ownBankName: 'Tolvik', walletLabel: '40012345 - EUR' })];
  const { words } = await pageOf(
    statementRequest({ docType: 'company_statement', banks: ['Tolvik'], accounts, transactions }),
  );
  expect(words).toContain('between its banks +0.00 −100.00 −100.00 51,500.00');
  // An account without movement shows dashes for in and out but 0.00 as its net, and its balance
  // still counts.
  expect(words).toContain('40067890 APA Tolvik EUR — — 0.00 26,500.00 Subtotal EUR +0.00 −100.00 −100.00 51,500.00');
  // In a subtotal the same lack of movement is printed as +0.00 and −0.00, not as dashes.
  expect(words).toContain('40055555 Sea Holly Ltd Tolvik USD — — 0.00 900.00 Subtotal USD +0.00 −0.00 0.00 900.00');
});

// One invoice of 100 is split over two transactions, 60 and 40. Transaction a also has a receipt
// and a payment proof, given out of order to show that the row chooses and orders its codes
// itself.
test('a row shows two codes, and the register lists each document once', async () => {
  const shared = statementDoc(1, { allocatedAmount: 60 });
  const { html, words } = await pageOf(
    statementRequest({
      transactions: [statementTxn('a', -60, { cardLast4: '4417', merchant: 'POS Marina Bar' }), statementTxn('b', -40)],
    }),
    statementData({
      docsByTransfer: new Map([
        ['a', [statementDoc(3, { role: 'payment_proof' }), shared, statementDoc(2, { role: 'receipt' })]],
        ['b', [{ ...shared, allocatedAmount: 40 }]],
      ]),
      complianceByTransfer: new Map([['a', 'complete']]),
    }),
  );
  // The POS prefix is dropped from the merchant's name.
  expect(html).toContain('<b>Marina Bar</b>');
  // Transaction b has a document too, but no compliance status, so the count stays at 1.
  expect(words).toContain('Documentation 1 transaction documented');
  // The payment proof gets no code in the row; it is reached through the list of register numbers.
  expect(words).toContain('INVOICE RECEIPT all 3 documents in the register: №1, №2, №3');
  // Both payments stand in one entry of the register, with the next number straight after them.
  expect(words).toContain('−60.00 EUR (60.00 of 100.00) 2025-03-10 · −40.00 EUR (40.00 of 100.00) №3');
});

// Both transactions have a document in each run, but the one without a link cannot be reproduced.
// What changes between the runs is which transactions are judged complete.
test('the closing page counts as reproduced only what the register holds', async () => {
  const transactions = [statementTxn('a', -60), statementTxn('b', -40)];
  const hosted = ['a', [statementDoc(1)]] as const;
  const waiting = ['b', [statementDoc(2, { capabilityUrl: null })]] as const;
  const sentence = async (documented: string[]) => {
    const complianceByTransfer = new Map(documented.map((id) => [id, 'complete'] as const));
    const data = statementData({ docsByTransfer: new Map([hosted, waiting]), complianceByTransfer });
    // Captures up to the first full stop. If the sentence is not printed the result is undefined,
    // and the comparison fails.
    return /Of the transactions in this statement, (.*?)\./.exec(
      (await pageOf(statementRequest({ transactions }), data)).words,
    )?.[1];
  };
  expect(await sentence(['a'])).toBe('1 is supported by source documents reproduced in the Document register');
  expect(await sentence(['a', 'b'])).toBe(
    '2 are supported by source documents, 1 of them with documents reproduced in the Document register',
  );
});

// The date of issue is read day first, as 12 March.
test('a running cash book closes on its day of issue and counts only posted entries', async () => {
  const request = statementRequest({ cashBook: cashBook(), transactions: [statementTxn('m1', -120)] });
  const { words, footerHtml } = await pageOf(request, statementData({ issuedAt: '12/03/2025, 09:00:00' }));
  expect(words).toContain('Entries 1 · 1 void · 1 waiting for approval');
  // A void entry stays visible with its reason, but has a dash for a balance. Had its 50 been
  // deducted, the closing figure below would be 330, not 380.
  expect(words).toContain('Taxi Void — entered twice −50.00 —');
  expect(words).toContain('12 Mar 2025 Balance at issue — −120.00 380.00');
  expect(words).not.toMatch(/P&amp;L|Transactions/);
  expect(footerHtml).toContain('Cash book statement');
});

// The dinar has three decimals, so two-decimal rounding on either side would lose the 5 in 1.125.
// The payload holds money out as a positive number, while the page prints it with a minus.
test('a page and its code show the same thousandths of a dinar', async () => {
  const transactions = [statementTxn('m1', -1.125, { currency: 'BHD' })];
  const request = statementRequest({ transactions, accounts: [] });
  expect((await pageOf(request)).words).toContain('Subtotal BHD +0.000 −1.125 −1.125');
  const data = statementData();
  const { tot } = verifyPayload(request, buildStatementMeta(request, [], data), data, 'key');
  expect(tot).toEqual([{ c: 'BHD', i: 0, o: 1.125 }]);
});

/**
 * The same VAT is owed and deducted, so nothing is left to pay: 18% of 8,670 is 1,560.60 on both
 * sides. The two returns also cancel out, at −50 and 50. The literal type on the filing keeps it
 * from widening to string.
 */
const SELF_ASSESSED = {
  currency: 'EUR',
  sales: { net: 0, vat: 0 },
  selfAssessed: 1560.6,
  purchases: { net: 8670, vat: 1560.6 },
  output: 1560.6,
  netDue: 0,
  returns: [
    { country: 'FR', netDue: -50, otherFiling: 'monthly' as const },
    { country: 'MT', netDue: 50 },
  ],
};

// The two linked documents give 500 − 100 = 400 net and 100 − 20 = 80 VAT, in the month and in the
// country alike.
test('a credit note lowers the month’s VAT as it lowers the country’s', async () => {
  await startOfflineCore();
  const mcId = addLocalBank();
  // A fifth of the subtotal is the VAT at the stated 20%. A null transfer leaves the document
  // unlinked.
  const addPurchase = (documentType: string, subtotal: number, transferId: string | null) => {
    const reading = { documentType, subtotal, vatAmount: subtotal / 5, vatRate: 20, issueDate: '2025-03-05' };
    addDocument(mcId, { parsed_json: JSON.stringify(reading), linked_transfer_id: transferId });
  };
  addPurchase('invoice', 500, 'p');
  addPurchase('credit_note', 100, 'p');
  // This one is missing from the 400 and appears as the single invoice not yet linked.
  addPurchase('invoice', 70, null);
  const { summary, rows, positions } = vatSummary(mcId, '2025-03-01', '2025-03-31', { p: 'out' });

  // Nobody has judged them, so nothing is deducted yet.
  expect(wordsOf(toMarkup(renderVatHeadline(summary, positions)))).toContain('EUR 0.00 Output 0.00 − Deductible 0.00');
  expect(wordsOf(toMarkup(renderVatByMonth(rows)))).toContain('Mar 2025 0.00 0.00 400.00 80.00 0.00');
  // The final 2 counts documents, so the credit note adds one although it lowers the amounts.
  expect(wordsOf(toMarkup(renderVatCountryTables(summary, rows)))).toContain('Input 20.00% EUR 400.00 80.00 2');
  // The notices on self-assessment and on the sum of returns come from the position passed here,
  // not from the documents above.
  const notices = wordsOf(toMarkup(renderVatNotices(summary, [SELF_ASSESSED])));
  expect(notices).toContain('1 invoice in this period is not yet linked');
  expect(notices).toContain('VAT of 1,560.60 EUR is self-assessed');
  expect(notices).toContain('the sum of 2 returns, each filed by itself: France −50.00 (filed monthly), Malta 50.00');
});

// The lines of 10 and 40 VAT add up to 50 on 300, and the last figure must be 1, not one for each
// rate.
test('an invoice with two rates is one invoice', async () => {
  await startOfflineCore();
  const mcId = addLocalBank();
  const vatLines = [
    { rate: 10, taxable: 100, tax: 10 },
    { rate: 20, taxable: 200, tax: 40 },
  ];
  const reading = { subtotal: 300, vatAmount: 50, vatLines, issueDate: '2025-03-05' };
  // Summarises afresh on each call, so the second check sees the document added in between.
  const tables = () => {
    const { summary, rows } = vatSummary(mcId, '2025-03-01', '2025-03-31', { p: 'out' });
    return wordsOf(toMarkup(renderVatCountryTables(summary, rows)));
  };
  addDocument(mcId, { parsed_json: JSON.stringify(reading), linked_transfer_id: 'p' });
  expect(tables()).toContain('Input total EUR 300.00 50.00 1');
  const inFrancs = { parsed_json: JSON.stringify({ ...reading, currency: 'CHF' }), currency: 'CHF' };
  // The amounts are equal on purpose: if the currencies were mixed, one of the totals would read
  // 600 and 2.
  addDocument(mcId, { ...inFrancs, linked_transfer_id: 'p' });
  for (const currency of ['CHF', 'EUR']) expect(tables()).toContain(`Input total ${currency} 300.00 50.00 1`);
});

// Every document carries 100 of VAT, but what is printed as reclaimable comes from its claim
// fields, hence 70, 40 and 15.
test('reclaimable VAT in two currencies is never added up', async () => {
  await startOfflineCore();
  const mcId = addLocalBank();
  const addClaim = (currency: string, claim: Parameters<typeof addDocument>[1]) => {
    const reading = { currency, subtotal: 500, vatAmount: 100, vatRate: 20, issueDate: '2025-03-05' };
    addDocument(mcId, { parsed_json: JSON.stringify(reading), currency, linked_transfer_id: 'p', ...claim });
  };
  const printed = async () => {
    const vat = vatSummary(mcId, '2025-03-01', '2025-03-31', { p: 'out' });
    return (await pageOf(statementRequest({ docType: 'vat' }), statementData({ vat }))).words;
  };
  addClaim('GBP', { vat_claim_status: 'claimable', vat_claimable: 70 });
  // With one currency the heading does not name it; the second currency below brings the codes in.
  expect(await printed()).toContain('Reclaimable input VAT 70.00');

  addClaim('EUR', { vat_claim_status: 'claimable', vat_claimable: 40 });
  addClaim('EUR', { vat_claim_status: 'pending', vat_claimable_eligible: 15 });
  const words = await printed();
  // The pending 15 is shown beside the confirmed 40 and not added to it, and GBP keeps its own
  // heading.
  expect(words).toMatch(/input VAT · EUR 40\.00 .* 15\.00 pending confirmation Reclaimable input VAT · GBP 70\.00/);
  expect(words).toContain('Reclaimable input VAT EUR 40.00 Reclaimable input VAT GBP 70.00');
  expect(words).toContain('Reclaimable input VAT of 15.00 EUR awaits');
});

// The yen has no decimals and the Tunisian dinar three, so a fixed two would be wrong for both.
test('VAT has the decimals of its currency', async () => {
  await startOfflineCore();
  const mcId = addLocalBank();
  const addPurchase = (currency: string, subtotal: number, vatAmount: number) => {
    const reading = { currency, subtotal, vatAmount, vatRate: 10, issueDate: '2025-03-05' };
    const claim = { vat_claim_status: 'claimable', vat_claimable: vatAmount } as const;
    addDocument(mcId, { parsed_json: JSON.stringify(reading), currency, linked_transfer_id: 'p', ...claim });
  };
  addPurchase('JPY', 5000, 500);
  addPurchase('TND', 12.34, 1.234);
  const vat = vatSummary(mcId, '2025-03-01', '2025-03-31', { p: 'out' });
  const { words } = await pageOf(statementRequest({ docType: 'vat' }), statementData({ vat }));
  expect(words).toContain('Input 10.00% JPY 5,000 500 1');
  expect(words).toContain('Input 10.00% TND 12.340 1.234 1');
  expect(words).toContain('Mar 2025 0 0 5,000 500 0 0');
  // The space at the end matters: without it 500.00 would match too.
  expect(words).toContain('Reclaimable input VAT · JPY 500 ');
  expect(words).toContain('Reclaimable input VAT · TND 1.234 ');
});

// The page and the payload must agree on 1.234 in three papers, each of which gets its figures by
// another route.
test('each VAT paper seals the thousandths that it prints', async () => {
  await startOfflineCore();
  const mcId = addLocalBank();
  const vendor = { name: 'Port de Sousse', countryCode: 'TN' };
  const reading = { vendor, currency: 'TND', subtotal: 12.34, vatAmount: 1.234, vatRate: 10, issueDate: '2025-03-05' };
  const claim = { vat_claim_status: 'claimable', vat_claimable: 1.234 } as const;
  addDocument(mcId, { parsed_json: JSON.stringify(reading), currency: 'TND', linked_transfer_id: 'p', ...claim });
  const [from, to] = ['2025-03-01', '2025-03-31'];
  const vat = vatSummary(mcId, from, to, { p: 'out' });
  const { countries, ...period } = await buildTaxPack(mcId, from, to, 'March 2025');
  const [tunisia] = countries.filter(({ country }) => country === 'TN');
  const sheet = buildVatReturn({ ...vat.filings, returns: [] }, 'MT');
  // The sheet is built without returns, then given dinar figures by hand so that it has
  // thousandths to seal.
  const vatReturn = { ...sheet, currency: 'TND', deductibleVat: 1.234, netDue: -1.234 };
  // A pack covers one country, so the period's fields are merged with those of Tunisia.
  const taxPack = tunisia ? { ...period, ...tunisia } : null;

  const sealed = async (docType: DocType) => {
    const { payload, words } = await pageOf(statementRequest({ docType, taxPack }), statementData({ vat, vatReturn }));
    expect(words).toContain('1.234');
    // A page without a payload fails here, because an empty string is not valid JSON.
    return JSON.parse(payload ?? '');
  };
  expect(await sealed('vat')).toMatchObject({ vat: [{ c: 'TN', i: 1.234, cl: 1.234 }] });
  expect(await sealed('vat_return')).toMatchObject({ ded: 1.234, net: -1.234 });
  expect(await sealed('tax_pack')).toMatchObject({ inp: 1.234 });
});

// The name with the ampersand goes in through a cover row and through the lead, hence two matches.
// Text escaped twice would not match the pattern. With logo and legal name both empty, the frame
// has to fall back to a default name.
test('the official frame escapes each text once, and names an unnamed issuer', async () => {
  const request = statementRequest();
  const data = statementData({ logoB64: '', issuer: { ...statementData().issuer, legalName: '' } });
  const meta = buildStatementMeta(request, [], data);
  const page = await renderOfficialDoc(meta, data, buildVerifyPayload(request, meta, data), {
    eyebrow: 'Payslip',
    title: 'Payslip',
    htmlTitle: 'Tolvik payslip',
    holderLabel: 'Employee',
    holderHtml: 'Ana',
    detailsLabel: 'Details',
    coverRows: [['Employer', 'Mast & Sons']],
    body: null,
    verifyLead: 'On behalf of Mast & Sons',
    verifyParas: [],
    sealedWhat: 'the pay',
    fingerprintLabel: 'Payslip fingerprint',
    refLabel: 'Payslip no.',
  });
  expect(page.match(/Mast &amp; Sons/g)).toHaveLength(2);
  expect(page).toContain('<div class="wordmark">Tolvik Ltd</div>');
  expect(officialFooterTemplate(meta, 'Tax pack')).toContain(`Tolvik Ltd · Official tax pack · ${meta.ref}`);
});

test('a share never reads as nothing', () => {
  const percents = [0, 12.4, 9.96, 5.25, 5, 0.5, 0.05, 0.004];
  expect(percents.map((percent) => fmtPct(percent / 100)).join(' ')).toBe('0% 12% 10% 5.3% 5% 0.50% 0.05% <0.01%');
});

// A module takes 0.33 × 96 / 25.4, about 1.247 pixels. 136 modules need 169.6, which rounds up to
// the minimum of 170; 137 give 171 and 177 give 221. Without a certificate the size is 132,
// however many modules there are.
test('only a certified code grows with its link', () => {
  const code = (modules: number) => new Html(`<svg viewBox="0 0 ${modules} ${modules}">`);
  const delegation = { cert: '{}', sig: 'x' };
  expect([136, 137, 177].map((modules) => verifyQrSize(code(modules), { delegation }))).toEqual([170, 171, 221]);
  expect(verifyQrSize(code(177), { delegation: null })).toBe(132);
});
