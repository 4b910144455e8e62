/** Lays a sample out as an A4 invoice. Positions are points from the page's top left corner. */
import {
  type Color,
  PageSizes,
  PDFDocument,
  type PDFFont,
  PDFName,
  type PDFPage,
  PDFString,
  rgb,
  StandardFonts,
} from 'pdf-lib';
import { longDayText } from '#shared/days';
import { groupIban } from '#shared/iban';
import { formatAmount, formatNumber } from '#shared/money';
import { stripAccents } from '#shared/text';
import type { Party } from './parties';
import type { SampleReading } from './reading';

const [WIDTH, HEIGHT] = PageSizes.A4;
const LEFT = 56;
const RIGHT = WIDTH - LEFT;
const FOOTER_TOP = HEIGHT - 104;
const ROW_HEIGHT = 26;
/** The right edge of each column of figures. */
const COLUMNS = { quantity: 340, unitPrice: 415, vatRate: 460, total: RIGHT - 10 };
const TOTALS_LEFT = 320;

const INK = rgb(0.11, 0.13, 0.16);
const MUTED = rgb(0.42, 0.45, 0.5);
const HAIRLINE = rgb(0.86, 0.88, 0.9);
const WASH = rgb(0.955, 0.962, 0.97);
const WHITE = rgb(1, 1, 1);

const TITLES = { invoice: 'Invoice', proforma: 'Pro forma', receipt: 'Receipt', credit_note: 'Credit note' };

interface TextStyle {
  size?: number;
  bold?: boolean;
  color?: Color;
  align?: 'left' | 'center' | 'right';
  /** Longer text is set smaller until it fits. */
  width?: number;
}

const LABEL: TextStyle = { size: 7.5, bold: true, color: MUTED };

class Sheet {
  readonly accent: Color;
  /** How far down the page the flowing content has come. */
  y = 0;
  readonly #pdf: PDFDocument;
  readonly #fonts: Record<'regular' | 'bold', PDFFont>;
  readonly #printable: Set<number>;
  #page: PDFPage;

  constructor(pdf: PDFDocument, color: string) {
    const channel = (at: number): number => Number.parseInt(color.slice(at, at + 2), 16) / 255;
    this.accent = rgb(channel(1), channel(3), channel(5));
    this.#pdf = pdf;
    this.#fonts = {
      regular: pdf.embedStandardFont(StandardFonts.Helvetica),
      bold: pdf.embedStandardFont(StandardFonts.HelveticaBold),
    };
    this.#printable = new Set(this.#fonts.regular.getCharacterSet());
    this.#page = pdf.addPage(PageSizes.A4);
  }

  /** Moves down, onto a new page when the footer is in the way. */
  advance(height: number): void {
    this.y += height;
    if (this.y < FOOTER_TOP - ROW_HEIGHT) return;
    this.#page = this.#pdf.addPage(PageSizes.A4);
    this.y = 72;
  }

  text(content: string, x: number, y: number, style: TextStyle = {}): void {
    const { bold, color = INK, align = 'left', width = RIGHT - LEFT, size: wanted = 9.5 } = style;
    const font = bold ? this.#fonts.bold : this.#fonts.regular;
    const printed = [...content].map((character) => this.#glyph(character)).join('');
    const size = Math.min(wanted, width / font.widthOfTextAtSize(printed, 1));
    const shift = { left: 0, center: 0.5, right: 1 }[align] * font.widthOfTextAtSize(printed, size);
    this.#page.drawText(printed, { x: x - shift, y: HEIGHT - y, size, font, color });
  }

  box(x: number, y: number, width: number, height: number, color: Color): void {
    this.#page.drawRectangle({ x, y: HEIGHT - y - height, width, height, color });
  }

  rule(y: number): void {
    this.box(LEFT, y, RIGHT - LEFT, 0.6, HAIRLINE);
  }

  /** The built-in fonts know only Western European letters. */
  #glyph(character: string): string {
    return [character, stripAccents(character)].find((each) => this.#printable.has(each.charCodeAt(0))) ?? '?';
  }
}

function drawLetterhead(sheet: Sheet, { vendor, documentType }: SampleReading): void {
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
  const lines = [...(party.address?.split(', ') ?? []), ...(party.vatId ? [`VAT ${party.vatId}`] : [])];
  for (const [index, line] of lines.entries()) sheet.text(line, x, 182 + index * 13.5, { width });
}

function drawReferences(sheet: Sheet, { invoiceNumber, issueDate, dueDate }: SampleReading): void {
  const references = { NUMBER: invoiceNumber, DATE: longDayText(issueDate), DUE: dueDate && longDayText(dueDate) };
  let y = 150;
  for (const [label, value] of Object.entries(references)) {
    if (!value) continue;
    sheet.text(label, RIGHT, y, { ...LABEL, align: 'right' });
    sheet.text(value, RIGHT, y + 14, { align: 'right', width: 120 });
    y += 34;
  }
}

function drawRow(sheet: Sheet, description: string, figures: string[], style: TextStyle = {}): void {
  sheet.text(description, LEFT + 10, sheet.y, { ...style, width: 235 });
  for (const [index, edge] of Object.values(COLUMNS).entries()) {
    sheet.text(figures[index] ?? '', edge, sheet.y, { ...style, align: 'right' });
  }
}

function drawLines(sheet: Sheet, { lineItems }: SampleReading): void {
  sheet.y = 292;
  sheet.box(LEFT, sheet.y - 15, RIGHT - LEFT, 24, WASH);
  drawRow(sheet, 'DESCRIPTION', ['QTY', 'UNIT PRICE', 'VAT', 'AMOUNT'], LABEL);
  for (const { description, quantity, unitPrice, vatRate, total } of lineItems) {
    sheet.advance(ROW_HEIGHT);
    drawRow(sheet, description, [String(quantity), formatNumber(unitPrice), `${vatRate}%`, formatNumber(total)]);
    sheet.rule(sheet.y + 10);
  }
}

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

export async function drawInvoice(reading: SampleReading, color: string, mark: string): Promise<Buffer> {
  // Without time stamps and compressed objects, equal facts give equal bytes and the mark stays findable.
  const pdf = await PDFDocument.create({ updateMetadata: false });
  pdf.setTitle(`${TITLES[reading.documentType]} ${reading.invoiceNumber ?? ''}`.trim());
  pdf.catalog.set(PDFName.of('SampleReading'), PDFString.of(mark));
  const sheet = new Sheet(pdf, color);
  drawLetterhead(sheet, reading);
  drawParty(sheet, 'FROM', reading.vendor, LEFT);
  if (reading.buyer) drawParty(sheet, 'BILL TO', reading.buyer, 240);
  for (const draw of [drawReferences, drawLines, drawTotals, drawNotes, drawBankDetails]) draw(sheet, reading);
  return Buffer.from(await pdf.save({ useObjectStreams: false, objectsPerTick: Infinity }));
}
