/** Lays a sample out as an A4 invoice. */
import { rgb } from 'pdf-lib';
import { groupIban } from '#shared/iban';
import { longDayText } from '#shared/written-days';
import { formatAmount, formatNumber } from '#shared/written-money';
import type { Party } from './parties';
import type { SampleReading } from './reading';
import { FOOTER_TOP, LABEL, LEFT, MUTED, markedPdf, RIGHT, ROW_HEIGHT, Sheet, type TextStyle, WIDTH } from './sheet';

/** The right edge of each column of figures. */
const COLUMNS = { quantity: 340, unitPrice: 415, vatRate: 460, total: RIGHT - 10 };
const TOTALS_LEFT = 320;

const WASH = rgb(0.955, 0.962, 0.97);
const WHITE = rgb(1, 1, 1);

const TITLES = { invoice: 'Invoice', proforma: 'Pro forma', receipt: 'Receipt', credit_note: 'Credit note' };

function drawLetterhead(sheet: Sheet, { vendor, documentType }: SampleReading): void {
  // Takes at most two capitals that open a word: "Harbour Bank of Malta" gives HB. A name without
  // such capitals leaves the square empty.
  const initials = vendor.name.match(/(?<=^|\s)\p{Lu}/gu)?.slice(0, 2) ?? [];
  sheet.box(0, 0, WIDTH, 8, sheet.accent);
  sheet.box(LEFT, 56, 42, 42, sheet.accent);
  sheet.text(initials.join(''), LEFT + 21, 83, { size: 17, bold: true, color: WHITE, align: 'center' });
  sheet.text(vendor.name, LEFT + 54, 74, { size: 14, bold: true, width: 280 });
  sheet.text(vendor.email ?? '', LEFT + 54, 90, { color: MUTED });
  sheet.text(TITLES[documentType], RIGHT, 86, { size: 25, color: sheet.accent, align: 'right' });
}

function drawParty(sheet: Sheet, label: string, party: Party, x: number): void {
  const width = 165;
  sheet.text(label, x, 150, LABEL);
  sheet.text(party.name, x, 168, { bold: true, width });
  // Each part of the address between commas gets its own line, and the VAT number comes last.
  // Without an address the VAT line moves up to the first place, at 182.
  const lines = [...(party.address?.split(', ') ?? []), ...(party.vatId ? [`VAT ${party.vatId}`] : [])];
  for (const [index, line] of lines.entries()) sheet.text(line, x, 182 + index * 13.5, { width });
}

function drawReferences(sheet: Sheet, { invoiceNumber, issueDate, dueDate }: SampleReading): void {
  // A missing due date stays falsy here, so the loop skips it. y moves only after a printed
  // reference: without an invoice number, the date takes the top place at 150 and leaves no gap.
  const references = { NUMBER: invoiceNumber, DATE: longDayText(issueDate), DUE: dueDate && longDayText(dueDate) };
  let y = 150;
  for (const [label, value] of Object.entries(references)) {
    if (!value) continue;
    sheet.text(label, RIGHT, y, { ...LABEL, align: 'right' });
    sheet.text(value, RIGHT, y + 14, { align: 'right', width: 120 });
    y += 34;
  }
}

/**
 * The figures must come in the order of COLUMNS: quantity, unit price, VAT rate, total. One that
 * is missing is drawn as an empty text.
 */
function drawRow(sheet: Sheet, description: string, figures: string[], style: TextStyle = {}): void {
  sheet.text(description, LEFT + 10, sheet.y, { ...style, width: 235 });
  for (const [index, edge] of Object.values(COLUMNS).entries()) {
    sheet.text(figures[index] ?? '', edge, sheet.y, { ...style, align: 'right' });
  }
}

function drawLines(sheet: Sheet, { lineItems }: SampleReading): void {
  // A fixed start, whatever the height of the party blocks above. From here on, the totals and
  // notes continue from where sheet.y was left.
  sheet.y = 292;
  sheet.box(LEFT, sheet.y - 15, RIGHT - LEFT, 24, WASH);
  drawRow(sheet, 'DESCRIPTION', ['QTY', 'UNIT PRICE', 'VAT', 'AMOUNT'], LABEL);
  for (const { description, quantity, unitPrice, vatRate, total } of lineItems) {
    // Advancing before each row, not after it, leaves sheet.y on the last row for drawTotals to
    // continue from.
    sheet.advance(ROW_HEIGHT);
    drawRow(sheet, description, [String(quantity), formatNumber(unitPrice), `${vatRate}%`, formatNumber(total)]);
    sheet.rule(sheet.y + 10);
  }
}

/**
 * Prints the amounts as the reading gives them and adds nothing up, so they must already agree.
 * There is one line for each entry in vatLines, so an invoice with two rates shows two.
 */
function drawTotals(sheet: Sheet, { subtotal, vatLines, total, currency }: SampleReading): void {
  const sums = [
    { label: 'Subtotal', amount: subtotal },
    ...vatLines.map(({ rate, taxable, tax }) => ({ label: `VAT ${rate}% on ${formatNumber(taxable)}`, amount: tax })),
  ];
  sheet.advance(16);
  for (const { label, amount } of sums) {
    sheet.advance(18);
    sheet.text(label, TOTALS_LEFT + 10, sheet.y, { color: MUTED });
    sheet.text(formatNumber(amount), COLUMNS.total, sheet.y, { align: 'right' });
  }
  sheet.advance(32);
  const style: TextStyle = { size: 11.5, bold: true, color: WHITE };
  // The box must be drawn before its text: a PDF paints in order, and the box would cover the
  // white letters.
  sheet.box(TOTALS_LEFT, sheet.y - 19, RIGHT - TOTALS_LEFT, 30, sheet.accent);
  sheet.text('Total', TOTALS_LEFT + 10, sheet.y, style);
  sheet.text(formatAmount(total, currency), COLUMNS.total, sheet.y, { ...style, align: 'right' });
}

function drawNotes(sheet: Sheet, { exemptionNotes, documentType, paymentTerms }: SampleReading): void {
  const notes = [
    ...exemptionNotes,
    ...(documentType === 'proforma' ? ['This is not a tax invoice.'] : []),
    ...(paymentTerms ? [`Payment terms: ${paymentTerms}. Please quote the number with your payment.`] : []),
  ];
  sheet.advance(30);
  for (const note of notes) {
    sheet.advance(15);
    sheet.text(note, LEFT, sheet.y, { color: MUTED });
  }
}

function drawBankDetails(sheet: Sheet, { vendor: { bankName, iban, bic } }: SampleReading): void {
  // Without an IBAN the whole footer block is left out, even when a bank name or BIC is given.
  if (!iban) return;
  sheet.rule(FOOTER_TOP);
  const details = [
    { label: 'BANK', value: bankName, x: LEFT },
    { label: 'IBAN', value: groupIban(iban), x: 220 },
    { label: 'BIC', value: bic, x: 470 },
  ];
  for (const { label, value, x } of details) {
    if (!value) continue;
    sheet.text(label, x, FOOTER_TOP + 24, LABEL);
    sheet.text(value, x, FOOTER_TOP + 39);
  }
}

export function drawInvoice(reading: SampleReading, color: string, mark: string): Promise<Buffer> {
  // Without an invoice number the title would end in a space; trim leaves just "Invoice".
  return markedPdf(`${TITLES[reading.documentType]} ${reading.invoiceNumber ?? ''}`.trim(), mark, (pdf) => {
    const sheet = new Sheet(pdf, color);
    drawLetterhead(sheet, reading);
    drawParty(sheet, 'FROM', reading.vendor, LEFT);
    if (reading.buyer) drawParty(sheet, 'BILL TO', reading.buyer, 240);
    // drawLines, drawTotals and drawNotes must keep this order, since each continues from the
    // sheet.y of the one before. The references and bank details have fixed places and do not
    // depend on it.
    for (const draw of [drawReferences, drawLines, drawTotals, drawNotes, drawBankDetails]) draw(sheet, reading);
  });
}
