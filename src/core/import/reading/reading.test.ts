import excel from 'exceljs';
import { strFromU8, strToU8, unzipSync, zipSync } from 'fflate';
import { describe, expect, test } from 'vitest';
import type { ColumnMapping, Platform, ReadOptions } from '#shared/import/platforms';
import { currencyOf, decimalOf, detectDecimal, parseAmount } from './amounts';
import { detectDateOrder, parseDate } from './dates';
import { findHeaderRow } from './headers';
import { linksOf, readLines } from './lines';
import { detectPlatform, KNOWN_HEADERS, mapWith, missingFields, presetOf } from './presets';
import { decodeText, detectDelimiter, parseDelimited, readTable } from './table';
import { isDocumentRow, kindOfType, paidWithOf } from './values';

const OPTIONS: ReadOptions = { dateOrder: 'dmy', decimal: 'dot', defaultCurrency: null, defaultSide: 'purchase' };

async function workbook(fill: (book: excel.Workbook) => void): Promise<Uint8Array> {
  const book = new excel.Workbook();
  fill(book);
  return new Uint8Array(await book.xlsx.writeBuffer());
}

describe('an export file becomes a table', () => {
  test('in any encoding that spreadsheets write', () => {
    const text = 'Café;12 €';
    const utf16 = Buffer.from(`\ufeff${text}`, 'utf16le');
    const files = {
      utf8: Buffer.from(`\ufeff${text}`),
      utf16le: utf16,
      utf16be: Buffer.from(utf16).swap16(),
      cp1252: Buffer.from([...Buffer.from('Caf'), 0xe9, ...Buffer.from(';12 '), 0x80]),
    };
    for (const [encoding, bytes] of Object.entries(files)) expect(decodeText(bytes)).toEqual({ text, encoding });
    expect(decodeText(Buffer.from(text))).toEqual({ text, encoding: 'utf8' });
  });

  test('in the code page of its country', () => {
    // "Čačić d.o.o.;Račun" as Excel writes it in Croatia, and "Crème;Società;Tromsø" as in France.
    const central = Buffer.from('\xc8a\xe8i\xe6 d.o.o.;Ra\xe8un', 'latin1');
    const western = Buffer.from('Cr\xe8me;Societ\xe0;Troms\xf8', 'latin1');
    expect(decodeText(central)).toEqual({ text: 'Čačić d.o.o.;Račun', encoding: 'cp1250' });
    expect(decodeText(western)).toEqual({ text: 'Crème;Società;Tromsø', encoding: 'cp1252' });
  });

  test('split where most lines agree', () => {
    expect(detectDelimiter('Date;Total\n01/02/2026;12,50\n02/02/2026;7,00')).toBe(';');
    expect(detectDelimiter('a,b;c\nd,e;f')).toBe(',');
    expect(detectDelimiter('no separator\nat all')).toBe(',');
    expect(detectDelimiter('"a;b;c"|d\n"e;f;g"|h')).toBe('|');
  });

  test('with quoted cells whole, and every kind of line end', () => {
    expect(parseDelimited('a,  "b ""c"",\nd"x ,e"f"\r\n\rg,\n', ',')).toEqual([
      ['a', 'b "c",\ndx ', 'e"f"'],
      [''],
      ['g', ''],
    ]);
    expect(parseDelimited('a\tb\nc', '\t')).toEqual([['a', 'b'], ['c']]);
    expect(parseDelimited('a,"never closed\nb', ',')).toEqual([['a', 'never closed\nb']]);
  });

  test('from the first sheet with a table, each value written plainly', async () => {
    const bytes = await workbook((book) => {
      book.addWorksheet('Cover').getCell('A1').value = 'Expenses';
      const sheet = book.addWorksheet('Lines');
      sheet.addRow(['Date', 'Total', 'Paid']);
      sheet.addRow([new Date('2024-01-01'), 1234.5, true]);
      sheet.getCell('A2').numFmt = 'dd/mm/yyyy';
      sheet.getCell('B2').numFmt = '#,##0.00';
      const formats = ['"$"#,##0.00', '#,##0.00 [$€-407]', '[$kr-414] #,##0', '[$-409]#,##0.00', '"INV-"0000'];
      for (const [index, format] of formats.entries()) {
        const row = sheet.addRow([null, -80]);
        row.getCell(2).numFmt = format;
        row.getCell(3).value = index;
      }
    });
    const rows = [
      ['Date', 'Total', 'Paid'],
      ['2024-01-01', '1234.5', 'TRUE'],
      ['', '-80 USD', '0'],
      ['', '-80 EUR', '1'],
      ['', '-80', '2'],
      ['', '-80', '3'],
      ['', '-80', '4'],
    ];
    expect(await readTable(bytes)).toEqual({ rows, sheet: 'Lines', otherSheets: 0, delimiter: null, encoding: 'xlsx' });
  });

  test('without a currency where the format is Excel’s own, which everybody sees with that of their country', async () => {
    const bytes = await workbook((book) => {
      const sheet = book.addWorksheet('Lines');
      for (const format of ['"$"#,##0.00', '"$"#,##0.00', '"£"0'])
        sheet.addRow(['Fuel', 80]).getCell(2).numFmt = format;
    });
    const { 'xl/styles.xml': styles = expect.unreachable(), ...files } = unzipSync(bytes);
    const xml = strFromU8(styles).replaceAll('numFmtId="164"', 'numFmtId="44"');
    const rowsWith = async (changed: string) =>
      (await readTable(zipSync({ ...files, 'xl/styles.xml': strToU8(changed) }))).rows.map(([, total]) => total);
    expect(await rowsWith(xml)).toEqual(['80 USD', '80 USD', '80 GBP']);
    expect(await rowsWith(xml.replace(/<numFmt numFmtId="44"[^>]*>/, ''))).toEqual(['80', '80', '80 GBP']);
  });

  test('from the older kind of workbook', async () => {
    const { utils, write } = await import('@e965/xlsx');
    const rows = [
      ['Date', 'Café'],
      ['05/03/2024', '12.5'],
    ];
    const book = utils.book_new(utils.aoa_to_sheet([rows[0] ?? [], ['05/03/2024', 12.5]]), 'Lines');
    const bytes: Uint8Array = write(book, { bookType: 'biff8', type: 'buffer' });
    expect(await readTable(bytes)).toMatchObject({ rows, sheet: 'Lines' });
  });

  test('days count from 1904 in a workbook that says so', async () => {
    const bytes = await workbook((book) => {
      book.properties.date1904 = true;
      const sheet = book.addWorksheet('Lines');
      sheet.addRow(['Date', new Date('2024-01-01')]);
      sheet.getCell('B1').numFmt = 'yyyy-mm-dd';
    });
    expect((await readTable(bytes)).rows).toEqual([['Date', '2024-01-01']]);
  });

  test('a stray mark in the last corner of a sheet does not exhaust the memory', async () => {
    const bytes = await workbook((book) => {
      const sheet = book.addWorksheet('Lines');
      sheet.addRow(['Date', 'Total']);
      sheet.getCell('XFD1048576').border = { top: { style: 'thin' } };
      sheet.getCell('XFD2').value = 'stray';
      sheet.getCell('B90000').value = 5;
    });
    const { rows } = await readTable(bytes);
    expect([rows.length, rows[0], rows.at(-1)]).toEqual([90_000, ['Date', 'Total'], ['', '5']]);
  });

  test('a small workbook that unpacks to a huge one is not read, whatever it says of its sizes', async () => {
    const files = { '[Content_Types].xml': new Uint8Array(0), 'xl/worksheets/sheet1.xml': new Uint8Array(65 << 20) };
    const bytes = zipSync(files);
    const lying = Buffer.from(bytes);
    for (const [signature, field] of [
      ['PK\x01\x02', 24],
      ['PK\x03\x04', 22],
    ] as const)
      lying.writeUInt32LE(1, lying.lastIndexOf(signature, undefined, 'latin1') + field);
    for (const workbook of [bytes, lying]) {
      expect(workbook.length).toBeLessThan(100_000);
      await expect(readTable(workbook)).rejects.toThrow('holds more than can be read at once');
    }
  });

  test('a text of nothing but line ends is not read', async () => {
    await expect(readTable(Buffer.alloc(6_000_000, '\n'))).rejects.toThrow('holds more than can be read at once');
  });

  test('a few bytes of another program’s workbook do not become a million rows', async () => {
    const repeated = '<table:table-row table:number-rows-repeated="1000000">…';
    const files = { 'META-INF/manifest.xml': new Uint8Array(0), 'content.xml': Buffer.from(repeated) };
    await expect(readTable(zipSync(files))).rejects.toThrow('save it as .xlsx or .csv');
  });

  test('a damaged workbook is refused in words', async () => {
    await expect(readTable(Buffer.from('PK\u0003\u0004 nothing more'))).rejects.toThrow(
      'That workbook could not be read.',
    );
  });

  test.each([
    ['an archive', zipSync({ 'export.csv': Buffer.from('a,b') }), 'Unpack it'],
    ['a letter', zipSync({ '[Content_Types].xml': Buffer.from('<a/>') }), 'no list of documents'],
    ['a scan', Buffer.from('%PDF-1.4'), 'no list of documents'],
    ['a damaged text', Buffer.from('a,b\n\0\0'), 'no list of documents'],
  ])('%s is refused in words that help', async (_name, bytes, words) => {
    await expect(readTable(bytes)).rejects.toThrow(words);
  });

  test('the header row may lie under a title', () => {
    const title = [['Expenses'], ['May 2026', 'EUR'], ['']];
    expect(findHeaderRow([...title, ['Date', 'Supplier', 'Total']], KNOWN_HEADERS)).toBe(3);
    expect(findHeaderRow([['x'], ['Wann', 'Wieviel']], KNOWN_HEADERS)).toBe(1);
    expect(findHeaderRow([], KNOWN_HEADERS)).toBe(0);
  });
});

test.each<[platform: Platform, headers: string, mapping: ColumnMapping]>([
  [
    'dext',
    'Receipt ID,Date,Supplier,Total,Tax,Image,Owner,Payment Method,Category,Description',
    { id: 0, date: 1, supplier: 2, total: 3, vat: 4, fileLink: 5, payment: 7, category: 8, notes: 9 },
  ],
  [
    'quickbooks',
    'Date,Transaction type,No.,Payee,Category,Memo/Description,Before tax,Sales tax,Total',
    { date: 0, type: 1, number: 2, supplier: 3, category: 4, notes: 5, net: 6, vat: 7, total: 8 },
  ],
  [
    'xero',
    '*ContactName,*InvoiceNumber,*InvoiceDate,*DueDate,LineAmount,Total,*AccountCode,TaxAmount,TaxType,Currency',
    { supplier: 0, number: 1, date: 2, dueDate: 3, total: 5, category: 6, vat: 7, currency: 9 },
  ],
  [
    'csv',
    'Date,DATE,Supplier,Invoice number,Amount,VAT,Currency',
    { date: 0, supplier: 2, number: 3, total: 4, vat: 5, currency: 6 },
  ],
])('the columns of a %s export are known', (platform, names, mapping) => {
  const headers = names.split(',');
  expect(detectPlatform(headers)).toMatchObject({ platform, confident: platform !== 'csv' });
  expect(mapWith(presetOf(platform), headers)).toEqual(mapping);
});

test('a Croatian list is understood, under its title and without its sum', () => {
  const table = [
    ['Troškovi 2026', 'M/Y Aurelia'],
    ['R.br.', 'Datum računa', 'Dobavljač', 'Osnovica', 'PDV', 'Ukupno'],
    ['1', '08.01.2026.', 'Čačić d.o.o.', '100,00', '25,00', '125,00'],
    ['', '', 'UKUPNO', '100,00', '25,00', '125,00'],
  ];
  const at = findHeaderRow(table, KNOWN_HEADERS);
  const mapping = mapWith(presetOf('csv'), table[at] ?? []);
  expect([at, mapping]).toEqual([1, { date: 1, supplier: 2, net: 3, vat: 4, total: 5 }]);
  expect(table.slice(at + 1).map((row) => isDocumentRow(row, mapping))).toEqual([true, false]);
});

test('a mapping needs a date, and a total or a net amount', () => {
  expect(missingFields({})).toEqual(['total', 'date']);
  expect(missingFields({ net: 0, date: 1 })).toEqual([]);
});

describe('values', () => {
  test.each([
    ['(1,234.50)', -1234.5, -1234.5],
    ['1.234,50 €', 1234.5, 1234.5],
    ['12,5', 12.5, 12.5],
    ['1,000', 1000, 1],
    ['1.234.567', 1_234_567, 1_234_567],
    ['1,234,567.891', 1_234_567.89, 1_234_567.89],
    ['12.345', 12.35, 12_345],
    ['1 234,56', 1234.56, 1234.56],
    ['100 CR', -100, -100],
    ['100 credit.', -100, -100],
    ['100-', -100, -100],
    ['EUR −12', -12, -12],
    ['2-3', 23, 23],
    ['1.000,00 kr.', 1000, 1000],
    ['Fr. 100.00', 100, 100],
    ['Rs.100', 100, 100],
    ['12,-', 12, 12],
    ['1234, 56', 1234.56, 1234.56],
    ['free', null, null],
  ])('the amount %s', (written, withPoint, withComma) => {
    expect([parseAmount(written, 'dot'), parseAmount(written, 'comma')]).toEqual([withPoint, withComma]);
  });

  test('amounts tell their decimal mark, and leave it in doubt where they can be read both ways', () => {
    expect([decimalOf('1,000'), decimalOf('1,00')]).toEqual([null, 'comma']);
    expect(detectDecimal(['1,000', '2,500'])).toMatchObject({ style: 'dot', ambiguous: true });
    expect(detectDecimal(['7', ' 12,50 '])).toEqual({
      style: 'comma',
      ambiguous: false,
      why: 'amounts like 12,50 use a decimal comma',
    });
    expect(detectDecimal(['1.5', '1,5']).why).toBe(
      'the file mixes both marks (1 with a decimal point, 1 with a decimal comma)',
    );
  });

  test.each([
    ['05/03/2024', '2024-03-05', '2024-05-03'],
    ['31/04/2024', null, null],
    ['29/02/2023', null, null],
    ['5 Mar 2024', '2024-03-05', '2024-03-05'],
    ['March 5th, 2024', '2024-03-05', '2024-03-05'],
    ['05-Sept-24', '2024-09-05', '2024-09-05'],
    ['2024/3/5 10:00', '2024-03-05', '2024-03-05'],
    ['2024. 03. 05.', '2024-03-05', '2024-03-05'],
    ['20240305', '2024-03-05', '2024-03-05'],
    ['45292.5', '2024-01-01', '2024-01-01'],
    ['1/2/49', '2049-02-01', '2049-01-02'],
    ['1/2/50', '1950-02-01', '1950-01-02'],
    ['05.03.2024.', '2024-03-05', '2024-05-03'],
    ['8. 1. 2026.', '2026-01-08', '2026-08-01'],
    ['5. ožujka 2026.', '2026-03-05', '2026-03-05'],
    ['12 août 2026', '2026-08-12', '2026-08-12'],
    ['1er août 2026', '2026-08-01', '2026-08-01'],
    ['1° febbraio 2026', '2026-02-01', '2026-02-01'],
    ['1º de enero de 2026', '2026-01-01', '2026-01-01'],
    ['3. März 2026', '2026-03-03', '2026-03-03'],
    ['5 de septiembre de 2026', '2026-09-05', '2026-09-05'],
    ['32874', null, null],
    ['1899-12-31', null, null],
    ['soon', null, null],
  ])('the date %s', (written, dayFirst, monthFirst) => {
    expect([parseDate(written, 'dmy'), parseDate(written, 'mdy')]).toEqual([dayFirst, monthFirst]);
  });

  test('dates tell their order, and leave it in doubt where no day is above 12', () => {
    expect(detectDateOrder(['02/03/2024', '13/01/2024'])).toMatchObject({
      order: 'dmy',
      ambiguous: false,
      why: '13/01/2024 can only be day first',
    });
    expect(detectDateOrder(['13/01/2024', '01/13/2024'])).toMatchObject({ order: 'dmy', ambiguous: true });
    expect(detectDateOrder(['01/02/2024', '03/04/2024'], 'mdy')).toEqual({
      order: 'mdy',
      ambiguous: true,
      why: 'every date could be either (like 01/02/2024)',
      samples: ['01/02/2024', '03/04/2024'],
    });
    expect(detectDateOrder(['5 Jan 2024'])).toMatchObject({ ambiguous: false, samples: [] });
  });

  test('currencies by their code or sign', () => {
    const written = [
      'eur',
      '12,50 €',
      'US$ 5',
      '$5',
      'CA$ 5',
      'A$ 5',
      'NZ$ 5',
      'HK$5',
      '100 kn',
      '1.234,50 TL',
      '₺5',
      'total SEK 5',
      '12.50',
      '',
    ];
    const codes = ['EUR', 'EUR', 'USD', 'USD', 'CAD', 'AUD', 'NZD', 'HKD', 'HRK', 'TRY', 'TRY', 'SEK', null, null];
    expect(written.map(currencyOf)).toEqual(codes);
  });

  test.each<[type: string, platform: Platform, side: string | null, docType: string | null]>([
    ['ACCPAY', 'xero', 'purchase', 'invoice'],
    ['ACCRECCREDIT', 'xero', 'sales', 'credit_note'],
    ['Credit Card Expense', 'quickbooks', 'purchase', 'receipt'],
    ['Credit card payment', 'csv', null, 'other'],
    ['Refund', 'csv', null, 'credit_note'],
    ['Pro-forma invoice', 'csv', null, 'proforma'],
    ['Invoice', 'csv', null, 'invoice'],
    ['Invoice', 'quickbooks', 'sales', 'invoice'],
    ['Journal', 'csv', null, 'other'],
    ['Nota di credito', 'csv', null, 'credit_note'],
    ['TD06 Parcella', 'csv', null, 'invoice'],
    ['Reçu', 'csv', null, 'receipt'],
    ['Eingangsrechnung', 'csv', 'purchase', 'invoice'],
    ['Factura rectificativa', 'csv', null, 'credit_note'],
    ['Ulazni račun', 'csv', 'purchase', 'invoice'],
    ['Money in', 'csv', 'sales', null],
    ['', 'csv', null, null],
  ])('the type "%s" of a %s export', (type, platform, side, docType) => {
    expect(kindOfType(type, platform)).toEqual({ side, docType });
  });

  test('the words for a way of paying are known, and others say nothing', () => {
    const written = ['Petty cash card', 'Personal card', 'Bank card', 'Wire', 'SEPA credit transfer', 'espèces', ''];
    expect(written.map(paidWithOf)).toEqual(['cash', 'own', 'card', 'bank', 'bank', 'cash', null]);
  });

  test('a sum under the lines is no document', () => {
    const mapping = { date: 1, total: 2 };
    for (const sum of ['Total', 'Totaal']) expect(isDocumentRow([sum, '', '1234.00'], mapping)).toBe(false);
    expect(isDocumentRow(['Total Energies', '05/03/2024', '1234.00'], mapping)).toBe(true);
    expect(isDocumentRow(['Kalkara', '05/03/2024', ''], mapping)).toBe(true);
    expect(isDocumentRow(['Notes', '', ''], mapping)).toBe(false);
  });

  test('neither is a bill’s payment or an order', () => {
    const types = ['Bill', 'Bill Payment (Check)', 'Bill Pmt -Check', 'Purchase Order', 'Expense'];
    const isDocument = (type: string) => isDocumentRow([type, '05/03/2024', '1234.00'], { type: 0, date: 1, total: 2 });
    expect(types.filter(isDocument)).toEqual(['Bill', 'Expense']);
  });
});

test.each([
  ['Date;Vendor;Invoice #;;Tax;Amount;;Memo', 'American'],
  ['Datum računa;Dobavljač;Broj računa;Osnovica;PDV;Ukupno;Valuta;Opis', 'Croatian'],
  ['Data fattura;Fornitore;N° fattura;Imponibile;IVA;Totale fattura;Valuta;Descrizione', 'Italian'],
  ['Date facture;Fournisseur;N° facture;Montant HT;TVA;Montant TTC;Devise;Libellé', 'French'],
  ['Rechnungsdatum;Lieferant;Rechnungsnr.;Netto;MwSt.;Brutto;Währung;Beschreibung', 'German'],
  ['Fecha factura;Proveedor;Nº factura;Base imponible;Cuota IVA;Total factura;Moneda;Concepto', 'Spanish'],
  ['Fecha Expedición;Nombre Expedidor;Serie-Número;Base Imponible;Cuota IVA Soportado;Total Factura;;', 'a gestoría’s'],
  [
    'Data emissione;Denominazione fornitore;Numero fattura / Documento;Imponibile/Importo (totale in euro);Imposta (totale in euro);;;',
    'the Italian tax office’s',
  ],
  ['Datum knjiženja;Primatelj;Poziv na broj;;;Iznos;Valuta;Opis plaćanja', 'a Croatian bank’s'],
  ['Data contabile;Beneficiario;Riferimento;;;Importo;Divisa;Causale', 'an Italian bank’s'],
  ['Date opération;Bénéficiaire;Numéro de pièce;;;Débit;Devise;Libellé opération', 'a French bank’s'],
  ['Buchungstag;Begünstigter/Zahlungspflichtiger;Beleg-Nr.;;;Betrag;Währung;Verwendungszweck', 'a German bank’s'],
  ['Fecha operación;Beneficiario;Referencia;;;Importe;Divisa;Concepto', 'a Spanish bank’s'],
])('the columns %s are known (%s)', (row) => {
  const headers = row.split(';');
  const { date, supplier, number, net, vat, total, currency, notes } = mapWith(presetOf('csv'), headers);
  const inOrder = [date, supplier, number, net, vat, total, currency, notes];
  expect(inOrder).toEqual(headers.map((header, column) => (header ? column : undefined)));
  expect(findHeaderRow([['Izvještaj 2026'], headers], KNOWN_HEADERS)).toBe(1);
});

test('what an invoice comes to is what was to be paid, without the income tax that was withheld', () => {
  expect(mapWith(presetOf('csv'), ['Data', 'Totale documento', 'Ritenuta', 'Netto a pagare'])).toMatchObject({
    total: 3,
  });
});

test('a rate is no amount of VAT', () => {
  expect(mapWith(presetOf('csv'), ['Fecha', 'Base imponible', '% IVA', 'Cuota IVA', 'Total']).vat).toBe(3);
});

describe('import lines', () => {
  function read(platform: Platform, text: string, options: Partial<ReadOptions> = {}) {
    const [headers = [], ...rows] = parseDelimited(text, ',');
    const mapping = mapWith(presetOf(platform), headers);
    return readLines(rows, mapping, { ...OPTIONS, ...options }, platform, { headers }).lines;
  }

  test('the rows of one bill make one line, with their parts summed', () => {
    const header = 'ContactName,InvoiceNumber,InvoiceDate,Description,LineAmount,TaxAmount';
    const lines = read(
      'xero',
      `${header}\nKalkara,KM-1,01/02/2026,Rope,100,20\nMarina,9,01/02/2026,Berth,7,1\nKALKARA,km-1,,Rope,50,10\nKalkara,KM-1,,Paint,25,5\n,,01/02/2026,,3,\n,,01/02/2026,,4,`,
    );
    expect(lines.map(({ rows, total, vat }) => [rows, total, vat])).toEqual([
      [[2, 4, 5], 175, 35],
      [[3], 7, 1],
      [[6], 3, null],
      [[7], 4, null],
    ]);
    expect(lines[0]).toMatchObject({ notes: 'Rope · Paint', docType: 'invoice', direction: 'out', currency: null });
    const repeated =
      'ContactName,InvoiceNumber,InvoiceDate,Total,TaxTotal\nKalkara,1,01/02/2026,175,35\nKalkara,1,,175,35';
    expect(read('xero', repeated)).toMatchObject([{ total: 175, vat: 35 }]);
  });

  test('bills without a number stay apart, and a part that cannot be read is named', () => {
    const header = 'ContactName,InvoiceNumber,InvoiceDate,Total';
    const rows = [
      'Marina,,01/02/2026,100',
      'Marina,,01/02/2026,100',
      'Marina,,01/02/2026,40',
      'Marina,,01/03/2026,100',
    ];
    expect(read('xero', [header, ...rows].join('\n')).map((line) => [line.rows, line.total])).toEqual([
      [[2, 3], 100],
      [[4], 40],
      [[5], 100],
    ]);
    const parts = 'ContactName,InvoiceNumber,InvoiceDate,LineAmount\nMarina,1,01/02/2026,100\nMarina,1,01/02/2026,n/a';
    expect(read('xero', parts)).toMatchObject([{ total: 100, problems: ['the total “n/a” is not an amount'] }]);
  });

  test('an amount below zero is a credit note, whose money comes the other way', () => {
    const [, purchase, sale] = read('csv', 'Date,Net,VAT,Type\n1/2/2026,5,,\n1/2/2026,-100,-25,\n1/2/2026,-8,,Sale');
    expect(purchase).toMatchObject({ docType: 'credit_note', total: 125, net: 100, vat: 25, direction: 'in' });
    expect(sale).toMatchObject({ docType: 'credit_note', total: 8, side: 'sales', direction: 'out' });
  });

  test('one or two purchases below zero are money spent, unless the file or the person calls them credit notes', () => {
    const file = 'Date,Total,Notes\n1/2/2026,-100,\n1/2/2026,-25,';
    const kinds = (text: string, options?: Partial<ReadOptions>) =>
      read('csv', text, options).map(({ docType }) => docType);
    expect([kinds(file), kinds(file, { minus: 'credit' })]).toEqual([
      ['invoice', 'invoice'],
      ['credit_note', 'credit_note'],
    ]);
    for (const words of ['Gutschrift', 'nota di credito']) expect(kinds(`${file}${words}`)[1]).toBe('credit_note');
    // One among others needs no question.
    expect(kinds(`${file.replace('-100', '100')}\n1/2/2026,7,`, { minus: 'spent' })[1]).toBe('credit_note');
  });

  test('where the purchases are below zero, the refund is the one that is not', () => {
    const rows = ['-100,,', '-20,,', '-8,,', '5,,', '-7,,Credit note', '300,,Sale'];
    const lines = read('csv', ['Total,Supplier,Type,Date', ...rows.map((row) => `${row},1/2/2026`)].join('\n'));
    expect(lines.map(({ docType, total, direction }) => [docType, total, direction])).toEqual([
      ['invoice', 100, 'out'],
      ['invoice', 20, 'out'],
      ['invoice', 8, 'out'],
      ['credit_note', 5, 'in'],
      ['credit_note', 7, 'in'],
      ['invoice', 300, 'in'],
    ]);
  });

  test('a total that its formula left at 0 comes from the net and the VAT', () => {
    const [counted, unknown] = read('csv', 'Date,Net,VAT,Total\n1/2/2026,100,25,0\n1/2/2026,,,0');
    expect(counted).toMatchObject({ total: 125, problems: [] });
    expect(unknown).toMatchObject({ total: 0, problems: ['no amount'] });
  });

  test('what cannot be read is said on its line', () => {
    const lines = read('csv', 'Date,Total,Supplier\n31/02/2024,abc,A\n,5,B\n1/2/2026,5 €,C\n1/2/2026,5 €, c ');
    expect(lines.map(({ problems }) => problems)).toEqual([
      ['the total “abc” is not an amount', 'the date “31/02/2024” could not be read', 'no amount'],
      ['no date'],
      [],
      ['the same document as line 3 of this file'],
    ]);
    expect(lines[2]).toMatchObject({ currency: 'EUR', ref: expect.stringMatching(/^csv:[0-9a-f]{24}$/) });
    expect(lines[3]?.ref).toBe(`${lines[2]?.ref}#5`);
  });

  test('a Dext line needs its id, and keeps its links', () => {
    const links = 'https://dext.example/a;see (https://dext.example/b).';
    const text = `Receipt ID,Date,Total,Image,Type\nR1,1/2/2026,5,${links},Sales\n,1/2/2026,5,,\nR1,1/2/2026,5,,`;
    const lines = read('dext', text, { defaultCurrency: 'usd' });
    expect(lines.map(({ ref }) => ref)).toEqual(['R1', 'R1#4']);
    expect(lines[0]).toMatchObject({
      fileLinks: ['https://dext.example/a', 'https://dext.example/b'],
      docType: 'receipt',
      side: 'sales',
      currency: 'USD',
    });
    expect(linksOf('ftp://a HTTP://B/c|http://b/d')).toEqual(['HTTP://B/c', 'http://b/d']);
  });
});
