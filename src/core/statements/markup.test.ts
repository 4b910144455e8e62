/*
 * Checks that words written by outsiders leave the exports as plain text. The first test puts a
 * tagged word into the company, an invoice, its payment and the request, renders the listed
 * document types to HTML and prints one PDF. The second stores a formula as a narrative and reads
 * it back from a CSV and an XLSX file. Both store their records before they list the transactions,
 * since the request carries that list.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import ExcelJS from 'exceljs';
import { expect, test } from 'vitest';
import { allStoredCompany } from '#core/ledger/transaction-lists';
import { csvEscape } from '#shared/csv';
import { addPayment } from '#testing/fixtures/documents';
import { statementRequest } from '#testing/fixtures/statements';
import { addPaidInvoice, MAY } from '#testing/fixtures/tax-period';
import { temporaryFolder } from '#testing/folder';
import { readPdf } from '#testing/pdf';
import { startSignedIn } from '#testing/sign-in';
import { exportToPath, renderStatementHtml } from './export';
import type { DocType } from './records';
import { buildTaxPack } from './tax-pack';

/**
 * The leading quote and bracket would end an attribute, so the word tests values placed inside
 * attributes as well as between tags.
 */
const markup = (word: string) => `"><s>${word}</s>`;

/**
 * The type accepts a shorter list too, so a new DocType is tested here once somebody adds it by
 * hand.
 */
const DOC_TYPES: DocType[] = [
  'bank',
  'company_statement',
  'vat',
  'vat_return',
  'account_certificate',
  'account_card',
  'payment_confirmation',
  'tax_pack',
];

test('markup in what banks, suppliers and people wrote is printed as text', async () => {
  const { mcId, bridge } = await startSignedIn({ companies: ['aurelia'] });
  await bridge.updateManagedClient(mcId, { label: markup('label'), legal_name: markup('legal') });
  addPaidInvoice(mcId, 'paint', {
    reading: { vendor: { name: markup('vendor'), countryCode: 'MT' }, invoiceNumber: markup('number') },
    columns: { vendor_name: markup('vendor'), invoice_number: markup('number'), file_name: `${markup('file')}.pdf` },
    payment: { partnerName: markup('payee'), narrative: markup('narrative'), reference: markup('reference') },
  });
  const pack = await buildTaxPack(mcId, MAY.from, MAY.to, markup('range'));
  const [country] = pack.countries;
  const request = statementRequest({
    ...MAY,
    managedClientId: mcId,
    rangeLabel: markup('range'),
    clientLabel: markup('company'),
    walletLabel: markup('wallet'),
    bankName: markup('bank'),
    banks: [markup('bank')],
    accountHolder: { name: markup('holder'), address: markup('address') },
    transactions: allStoredCompany(mcId),
    vatReturnCountry: 'MT',
    taxPack: country && { ...pack, ...country },
  });

  for (const docType of DOC_TYPES) {
    const page = JSON.stringify(await renderStatementHtml({ ...request, docType }));
    // Without this, a page that left the words out altogether would pass the next check.
    expect(page, docType).toContain('&lt;s&gt;');
    expect(page, docType).not.toContain('<s>');
  }

  const path = join(temporaryFolder(), 'statement.pdf');
  expect(await exportToPath({ ...request, taxPack: null }, path)).toMatchObject({ ok: true });
  // Text read from a PDF can have spaces where glyphs were placed apart. The words searched for
  // have none, so dropping spaces loses nothing.
  const printed = (await readPdf(path)).pages.join('').replaceAll(' ', '');
  for (const word of ['holder', 'payee', 'narrative', 'number']) expect(printed).toContain(markup(word));
});

test('a formula in a narrative reaches a spreadsheet as text, and a negative figure as a figure', async () => {
  const { mcId, bridge, host } = await startSignedIn({ companies: ['aurelia'] });
  const formula = '=HYPERLINK(A1)';
  addPayment(mcId, 'bait', 12.5, { date: MAY.from, narrative: formula, partnerName: '@SUM(A1)' });
  const folder = temporaryFolder();
  for (const format of ['csv', 'xlsx'] as const) {
    // The answer for the save dialog has to be queued before the export asks for it.
    host.answers.saveFile.push(join(folder, format));
    await bridge.exportHistory(
      statementRequest({ ...MAY, managedClientId: mcId, format, transactions: allStoredCompany(mcId) }),
    );
  }

  const fields = readFileSync(join(folder, 'csv'), 'utf8').split(',');
  expect(fields).toEqual(expect.arrayContaining([`'${formula}`, "'@SUM(A1)", '-12.5']));
  // A minus before a plain amount stays a figure, with a currency code too. A sign that begins an
  // expression gets an apostrophe, as does a leading tab.
  expect(['-12.50', '-3 EUR', '-2+3', '+cmd', '\t=1'].map(csvEscape)).toEqual([
    '-12.50',
    '-3 EUR',
    "'-2+3",
    "'+cmd",
    "'\t=1",
  ]);

  const workbook = await new ExcelJS.Workbook().xlsx.readFile(join(folder, 'xlsx'));
  // ExcelJS gives a real formula back as an object, so finding the bare string shows that the cell
  // holds text, here without an apostrophe.
  expect(workbook.worksheets.flatMap((sheet) => sheet.getSheetValues().flat())).toContain(formula);
});
