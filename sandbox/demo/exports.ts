/** Exports of the platforms on which Aurelia's papers were kept before, made from her books as of today. */
import { invoicePdf, receiptPhoto } from '#sandbox/model/samples';
import type { SampleFacts } from '#sandbox/model/samples/reading';
import { sampleReading } from '#sandbox/model/samples/reading';
import { csvEscape } from '#shared/csv';
import { addDays, addMonths, dayParts, localDay, pad2, startOfMonth } from '#shared/days';
import { MISSING_INVOICE, STATION_PAYMENTS } from './books/stories';
import { TRADERS } from './books/traders';

/** Where the Dext export's links lead. */
export const EXPORT_FILES_HOST = 'images.dext.example';

/**
 * A finished file in memory: the name that a user would see, and its encoded content.
 */
interface ExportFile {
  name: string;
  bytes: Uint8Array;
}

type Cell = string | number | null;

/**
 * Holds an age in days instead of a date. The facts get their date when an export is made, so the
 * receipts stay recent.
 */
interface DextReceipt {
  id: string;
  daysAgo: number;
  facts: SampleFacts;
  method?: string;
  category?: string;
  /** Whether its image can still be fetched. Without this the export has no link. */
  image?: 'there' | 'gone';
}

const { chandler, restaurant, taxi, konoba, shipyard } = TRADERS;

/** One for everything that a line can turn out to be. */
const DEXT_RECEIPTS: DextReceipt[] = [
  {
    id: 'DX90417',
    daysAgo: 2,
    facts: { vendor: restaurant, type: 'receipt', number: '2291', total: 412.5 },
    method: 'Company card',
    category: 'Crew meals',
    image: 'there',
  },
  {
    id: 'DX90388',
    daysAgo: 5,
    facts: { vendor: taxi, type: 'receipt', number: 'T-118', total: 135 },
    method: 'Company card',
    image: 'gone',
  },
  { id: 'DX90385', daysAgo: 5, facts: { vendor: chandler, number: 'KM-5120', total: 2_950 } },
  {
    id: 'DX90102',
    daysAgo: 17,
    facts: { vendor: chandler, type: 'credit_note', number: 'CN-0087', total: 495.6 },
    category: 'Deck stores',
  },
  { id: 'DX90420', daysAgo: 3, facts: { vendor: chandler, number: 'KM-5144', total: 1_298 } },
  {
    id: 'DX90311',
    daysAgo: 9,
    facts: { vendor: konoba, type: 'receipt', number: '77/1', total: 64 },
    method: 'Cash',
    category: 'Crew meals',
    image: 'there',
  },
  {
    id: 'DX90433',
    daysAgo: 1,
    facts: { vendor: chandler, number: 'KM-5171', total: 743.4 },
    category: 'Deck stores',
    image: 'there',
  },
];

/**
 * The order matters: the scans take the first bill and the second by position. The first comes to
 * 4 × 280 + 10 × 46 = 1,580 by its lines, the second to 3,200 + 4,800 = 8,000.
 */
const XERO_BILLS: { daysAgo: number; facts: SampleFacts }[] = [
  {
    daysAgo: 7,
    facts: {
      vendor: chandler,
      number: MISSING_INVOICE.number,
      lines: [
        { description: 'Mooring lines, 24 mm', quantity: 4, unitPrice: 280 },
        { description: 'Fender covers', quantity: 10, unitPrice: 46 },
      ],
    },
  },
  {
    daysAgo: 1,
    facts: {
      vendor: shipyard,
      number: 'F-0801',
      lines: [
        { description: 'Teak', unitPrice: 3_200 },
        { description: 'Teak deck repair, labour', unitPrice: 4_800 },
      ],
    },
  },
];

/** On days of last month that can be read either way, so the import has to ask how dates are written. */
const CASH_SLIPS = [
  ['03', 'Marché du Vieux Port', 'Fruits et légumes', '38,40 €'],
  ['05', 'Café de la Jetée', 'Petit déjeuner d’équipage', '27,50 €'],
  ['09', 'Quincaillerie Félix', 'Clés et cadenas', '112,90 €'],
];

/**
 * Returns a copy with the date worked out at the time of the call, so the constants are never
 * changed and a sandbox that runs past midnight moves on with the day.
 */
function dated<Entry extends { daysAgo: number; facts: SampleFacts }>({ daysAgo, facts }: Entry): SampleFacts {
  return { ...facts, date: addDays(localDay(), -daysAgo) };
}

/** "05/03/2026" */
function dayFirst(day: string): string {
  const { year, month, date } = dayParts(day);
  return `${pad2(date)}/${pad2(month)}/${year}`;
}

/**
 * Escapes each cell and joins rows with CRLF, the usual line ending of CSV. There is none after
 * the last row.
 */
function table(rows: Cell[][], separator = ','): string {
  return rows.map((row) => row.map(csvEscape).join(separator)).join('\r\n');
}

/**
 * The keys are the document types of the sample facts, and the values are the words that the
 * export shows in its Type column.
 */
const TYPE_NAMES = { invoice: 'Invoice', receipt: 'Receipt', credit_note: 'Credit note', proforma: 'Pro forma' };

/**
 * The cells must stay in the order of the column names in dextExport: five in the head and seven
 * after it, for twelve columns. Gaps in the demo data, such as a missing category or method,
 * become empty cells.
 */
function dextRow(receipt: DextReceipt): Cell[] {
  const { id, method = '', category = '', image, facts } = receipt;
  const { vendor, invoiceNumber, issueDate, currency, total, vatAmount } = sampleReading(dated(receipt));
  // A receipt whose image is gone still gets a link, so the failure shows only when the link is
  // followed. One with no image value gets an empty cell.
  const link = image ? `https://${EXPORT_FILES_HOST}/${id}` : '';
  // Facts without a type count as an invoice, as with DX90385.
  const head = [id, TYPE_NAMES[facts.type ?? 'invoice'], dayFirst(issueDate), vendor.name, invoiceNumber];
  return [...head, category, currency, total, vatAmount, method, 'Ingrid', link];
}

function dextExport(): string {
  // Split at the commas below, so a column name can't contain one.
  const columns = 'Receipt ID,Type,Date,Supplier,Invoice Number,Category,Currency,Total,Tax,Payment Method,Owner,Image';
  return table([columns.split(','), ...DEXT_RECEIPTS.map(dextRow)]);
}

/** Each line of a bill is a row, which repeats the bill's total and has its own part of the tax. */
function xeroExport(): string {
  const columns =
    '*ContactName,*InvoiceNumber,*InvoiceDate,*DueDate,Total,Description,LineAmount,*AccountCode,TaxType,TaxAmount,Currency';
  // A bill with two lines gives two rows with the same first five cells. Whoever adds up the Total
  // column would count such a bill twice.
  const rows = XERO_BILLS.flatMap((bill) => {
    const { vendor, invoiceNumber, issueDate, dueDate, total, currency, lineItems } = sampleReading(dated(bill));
    // A bill without a due date keeps its empty value, which must not reach dayFirst, since there
    // is no day to take apart.
    const head = [vendor.name, invoiceNumber, dayFirst(issueDate), dueDate && dayFirst(dueDate), total];
    return lineItems.map((item) => [...head, item.description, item.total, 473, 'Input VAT', item.vatAmount, currency]);
  });
  return table([columns.split(','), ...rows]);
}

/** As an older spreadsheet program saves it: in Windows-1252, with semicolons and decimal commas. */
function cashSlips(): Uint8Array {
  // Starts from the first of this month, so the length of a month plays no part. In March 2026
  // this gives "01/02/2026", and cutting two characters leaves "/02/2026" for each slip's own day
  // to go in front.
  const month = dayFirst(addMonths(startOfMonth(localDay()), -1)).slice(2);
  const rows = CASH_SLIPS.map(([date, supplier = '', notes = '', amount = '']) => {
    return [`${date}${month}`, supplier, notes, amount, 'Cash'];
  });
  // The semicolon keeps amounts such as "38,40 €" in one column.
  const written = table([['Date', 'Supplier', 'Notes', 'Amount', 'Paid by'], ...rows], ';');
  // Latin-1 has no euro sign or curly apostrophe, and encoding them directly would keep just their
  // low byte. They are first swapped for the characters whose codes, 0x80 and 0x92, are their
  // bytes in Windows-1252. Accented letters such as é have the same byte in both.
  return Buffer.from(written.replaceAll('€', '\x80').replaceAll('’', '\x92'), 'latin1');
}

async function fuelLog(): Promise<Uint8Array> {
  const { default: excel } = await import('exceljs');
  const workbook = new excel.Workbook();
  // The cover comes first, so the payments are on the second sheet and a reader that takes the
  // first one finds no table.
  workbook.addWorksheet('Cover').addRow(['Aurelia: fuel for the tender']);
  const sheet = workbook.addWorksheet('Fuel');
  sheet.addRow(['Date', 'Supplier', 'Amount', 'Currency', 'Notes']);
  for (const [station, daysAgo, total] of STATION_PAYMENTS) {
    // A day without a time is parsed as midnight UTC. The cell holds a real date, not text, and
    // the column format below decides how it looks.
    sheet.addRow([new Date(addDays(localDay(), -daysAgo)), station, total, 'EUR', 'Petrol for the tender']);
  }
  sheet.getColumn(1).numFmt = 'dd/mm/yyyy';
  sheet.getColumn(3).numFmt = '#,##0.00';
  return new Uint8Array(await workbook.xlsx.writeBuffer());
}

/**
 * Makes all four files anew on each call, with dates counted from the current day. The first two
 * are encoded as UTF-8, while the cash slips arrive as bytes because they have an encoding of
 * their own.
 */
export async function todaysExports(): Promise<Record<'dext' | 'xero' | 'cash' | 'fuel', ExportFile>> {
  return {
    dext: { name: 'Dext export.csv', bytes: Buffer.from(dextExport()) },
    xero: { name: 'Xero bills.csv', bytes: Buffer.from(xeroExport()) },
    cash: { name: 'Cash slips of last month.csv', bytes: cashSlips() },
    fuel: { name: 'Fuel log.xlsx', bytes: await fuelLog() },
  };
}

/** What the image behind an export's link shows; null for one that is gone. */
export function exportedPaper(id: string): SampleFacts | null {
  // An unknown id, a gone image and a receipt that never had a link all end as null.
  const receipt = DEXT_RECEIPTS.find((each) => each.id === id && each.image === 'there');
  return receipt ? dated(receipt) : null;
}

/** A folder of scans beside the exports: some named after their document, one that only its content tells. */
export async function todaysScans(): Promise<ExportFile[]> {
  // Doesn't look at the image value, unlike exportedPaper. So the taxi receipt DX90388, whose link
  // is dead, can still be found among the scans.
  const paperOf = (id: string): SampleFacts => {
    const receipt = DEXT_RECEIPTS.find((each) => each.id === id);
    return receipt ? dated(receipt) : {};
  };
  const [missing, teak] = XERO_BILLS;
  // Promise.all keeps this order, whichever file is finished first.
  return Promise.all([
    scan('DX90388 taxi.jpg', paperOf('DX90388')),
    scan('Kalkara KM-5144.pdf', paperOf('DX90420')),
    scan('Scan 0012.pdf', paperOf('DX90385')),
    scan(`${missing?.facts.number}.pdf`, missing && dated(missing)),
    scan('Scan 0013.pdf', teak && dated(teak)),
  ]);
}

/**
 * The ending of the name decides what is drawn: a photo of a receipt for .jpg, a PDF invoice for
 * anything else. Missing facts become an empty object.
 */
async function scan(name: string, facts: SampleFacts = {}): Promise<ExportFile> {
  return { name, bytes: await (name.endsWith('.jpg') ? receiptPhoto(facts) : invoicePdf(facts)) };
}
