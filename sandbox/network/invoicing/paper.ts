/** An invoice on paper, in its client's language. */
import { PDFDocument } from 'pdf-lib';
import { LABEL, LEFT, MUTED, RIGHT, Sheet, type TextStyle } from '#sandbox/model/samples/sheet';
import { fill0250 } from '#shared/budget/words/screen-formats';
import type { InvoiceLine, SalesInvoice } from '#shared/invoicing/records';
import { isKeyOf } from '#shared/values';
import { MINUS } from '#shared/written-money';
import { INVOICE_DOCUMENT_WORDS, type InvoiceDocumentWords } from './document-words';

/**
 * Draws a sales invoice as a PDF and answers its bytes. paperOf makes one document and one sheet,
 * then draws the head, the lines, the sums and the notes. These steps share the sheet and its
 * current y, which they move with advance, so the order of the calls decides the order on the
 * page. Words and amounts come from one speaker, made for the invoice's client and currency.
 */
const ACCENT = '#16466b';
const TO = 320;
/**
 * On the left is the invoice's state, on the right the key of its word. A state that is not listed
 * is stamped as unpaid.
 */
const STAMPS = { paid: 'paid', partial: 'part_paid', canceled: 'cancelled' } as const;

/** Where each column begins, or for a number ends. */
const COLUMNS = {
  n: { x: LEFT, width: 20 },
  description: { x: LEFT + 24, width: 210 },
  qty: { x: 345, width: 50, align: 'right' },
  unit_price: { x: 420, width: 70, align: 'right' },
  tax: { x: 468, width: 44, align: 'right' },
  amount: { x: RIGHT, width: 68, align: 'right' },
} as const;

type Cells = Partial<Record<keyof typeof COLUMNS, string>>;

/** Says a text, or writes an amount, in the client's language. */
function speaker({ client, currency }: SalesInvoice) {
  // With no client, or a language that has no words here, the paper is in English.
  const language = isKeyOf(client?.language, INVOICE_DOCUMENT_WORDS) ? client.language : 'en';
  function fill(template: string, facts: object): string {
    const words = fill0250(template, facts, currency, 'UTC', language);
    // The built-in fonts have no minus sign and no narrow space.
    return words.replaceAll(MINUS, '-').replaceAll('\u202F', '\u00A0');
  }
  return {
    say: (key: keyof InvoiceDocumentWords, facts: object = {}) => fill(INVOICE_DOCUMENT_WORDS[language][key], facts),
    money: (minor: number) => fill('{minor:money2_doc}', { minor }),
  };
}

type Speaker = ReturnType<typeof speaker>;

/**
 * Draws its cells at the current y and does not move it, so the caller must advance before the
 * next row. Columns left out of cells stay blank.
 */
function drawRow(sheet: Sheet, cells: Cells, look: TextStyle = {}): void {
  for (const [name, cell] of Object.entries(cells)) {
    if (!isKeyOf(name, COLUMNS)) continue;
    const { x, ...place } = COLUMNS[name];
    // The column's width and alignment are spread last, so they win over the same settings in
    // look.
    sheet.text(cell, x, sheet.y, { ...look, ...place });
  }
}

function drawHead(sheet: Sheet, invoice: SalesInvoice, issuer: string, { say }: Speaker): void {
  const { number, state, issue_date, due_date, client } = invoice;
  sheet.advance(86);
  sheet.text(`${say('invoice')} ${number}`, LEFT, sheet.y, { size: 22, color: sheet.accent, width: 360 });
  sheet.text(say(isKeyOf(state, STAMPS) ? STAMPS[state] : 'unpaid'), RIGHT, sheet.y, { bold: true, align: 'right' });
  sheet.advance(20);
  // Without a due date this is falsy and the filter drops it, so no separator is left hanging
  // after the issue date.
  const due = due_date && say('due', { on: due_date });
  sheet.text([say('issued', { on: issue_date }), due].filter(Boolean).join(' · '), LEFT, sheet.y);

  sheet.advance(34);
  sheet.text(say('billed_from'), LEFT, sheet.y, LABEL);
  sheet.text(say('billed_to'), TO, sheet.y, LABEL);
  sheet.advance(15);
  sheet.text(issuer, LEFT, sheet.y, { size: 11, bold: true, width: 240 });
  sheet.text(client?.name ?? '', TO, sheet.y, { size: 11, bold: true, width: 220 });
  // Returning here leaves y 13 points earlier: the head takes up 155 in all without the uid row
  // and 168 with it. What follows moves up accordingly, as it starts from the current y.
  if (!client?.tolvik_uid) return;
  sheet.advance(13);
  sheet.text(`${say('uid')} ${client.tolvik_uid}`, TO, sheet.y, { size: 7.5, color: MUTED, width: 220 });
}

function drawLines(sheet: Sheet, { lines = [], currency }: SalesInvoice, { say, money }: Speaker): void {
  // No tax and a rate of zero both read as no VAT. Number drops trailing zeros, so a rate written
  // as 8.10 is printed as 8.1%.
  const taxWords = ({ tax }: InvoiceLine) => (tax?.rate_bp ? `${Number(tax.rate_percent)}%` : say('no_vat'));
  sheet.advance(34);
  const titles = {
    qty: say('qty'),
    unit_price: say('unit_price'),
    tax: say('tax'),
    amount: say('amount', { currency }),
  };
  drawRow(sheet, { n: say('n'), description: say('description'), ...titles }, LABEL);
  sheet.advance(6);
  sheet.rule(sheet.y);
  for (const line of lines) {
    const { n, name, quantity, unit, unit_price_minor, amount_minor } = line;
    sheet.advance(18);
    const figures = { unit_price: money(unit_price_minor), tax: taxWords(line), amount: money(amount_minor) };
    // Joining after the filter avoids a stray space: 2.5 and pc give "2.5 pc", and without a unit
    // just "2.5".
    drawRow(sheet, { n: String(n), description: name, qty: [quantity, unit].filter(Boolean).join(' '), ...figures });
  }
  sheet.advance(10);
  sheet.rule(sheet.y);
}

function drawSums(sheet: Sheet, invoice: SalesInvoice, { say, money }: Speaker): void {
  const { sub_total_minor, tax_minor = 0, total_minor, due_minor } = invoice;
  // The keys are also the keys of the printed words, and their order here is the order on paper.
  // Renaming one means renaming the word too.
  const sums = { subtotal: sub_total_minor, vat: tax_minor, total: total_minor, amount_due: due_minor } as const;
  for (const [key, minor] of Object.entries(sums)) {
    if (!isKeyOf(key, sums)) continue;
    const look = { bold: key === 'amount_due', align: 'right' } as const;
    sheet.advance(18);
    // The label ends where the tax column ends and the amount ends at the right edge, so the sums
    // stand under the amounts of the lines.
    sheet.text(say(key), COLUMNS.tax.x, sheet.y, { ...look, width: 200 });
    sheet.text(money(minor), RIGHT, sheet.y, { ...look, width: 70 });
  }
}

export async function paperOf(invoice: SalesInvoice, issuer: string): Promise<Uint8Array> {
  const pdf = await PDFDocument.create();
  const sheet = new Sheet(pdf, ACCENT);
  const words = speaker(invoice);
  drawHead(sheet, invoice, issuer, words);
  drawLines(sheet, invoice, words);
  drawSums(sheet, invoice, words);

  const { lines = [], request, number } = invoice;
  // The set prints a note once however many lines carry it. Lines without one add undefined, which
  // the loop skips before it advances, so no gap appears.
  const notes = new Set(lines.map(({ tax }) => tax?.exempt_note));
  const reference = request?.reference && words.say('reference', { reference: request.reference });
  sheet.advance(16);
  for (const note of [...notes, reference, words.say('footer_doc', { issuer, number })]) {
    if (!note) continue;
    sheet.advance(15);
    sheet.text(note, LEFT, sheet.y, { color: MUTED });
  }
  return pdf.save();
}
