/** An A4 page to draw a sample on. Positions are points from the page's top left corner. */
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
import { stripAccents } from '#shared/text';

export const WIDTH = PageSizes.A4[0];
const HEIGHT = PageSizes.A4[1];
export const LEFT = 56;
export const RIGHT = WIDTH - LEFT;
export const FOOTER_TOP = HEIGHT - 104;
export const ROW_HEIGHT = 26;

const INK = rgb(0.11, 0.13, 0.16);
export const MUTED = rgb(0.42, 0.45, 0.5);
const HAIRLINE = rgb(0.86, 0.88, 0.9);

export interface TextStyle {
  size?: number;
  bold?: boolean;
  color?: Color;
  align?: 'left' | 'center' | 'right';
  /** Longer text is set smaller until it fits. */
  width?: number;
}

export const LABEL: TextStyle = { size: 7.5, bold: true, color: MUTED };

export class Sheet {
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

export async function markedPdf(title: string, mark: string, draw: (pdf: PDFDocument) => void): Promise<Buffer> {
  // Without time stamps and compressed objects, equal facts give equal bytes and the mark stays findable.
  const pdf = await PDFDocument.create({ updateMetadata: false });
  pdf.setTitle(title);
  pdf.catalog.set(PDFName.of('SampleReading'), PDFString.of(mark));
  draw(pdf);
  return Buffer.from(await pdf.save({ useObjectStreams: false, objectsPerTick: Infinity }));
}
