/** Draws a sample as a till slip, photographed on a teak table. */
import { createRequire } from 'node:module';
import { createCanvas, GlobalFonts, type SKRSContext2D } from '@napi-rs/canvas';
import { longDayText } from '#shared/written-days';
import { formatNumber } from '#shared/written-money';
import type { SampleReading } from './reading';

const PHOTO_WIDTH = 640;
/**
 * A whole number of teeth, 40 of 11 pixels, so that both torn edges end exactly at the corners.
 */
const SLIP_WIDTH = 440;
const TABLE_MARGIN = 64;
const PADDING = 30;
const LINE_HEIGHT = 26;
/**
 * Must stay odd: `drawPaper` tells a tooth from a gap by whether x is odd, and an even width would
 * give straight edges.
 */
const TOOTH = 11;
const PLANK = 128;
/**
 * In radians, about one degree anticlockwise. It lifts the right end of the slip's top edge by
 * some 8 pixels.
 */
const TILT = -0.018;
const JPEG_QUALITY = 82;
const JPEG_COMMENT = 0xfffe;

/**
 * The keys are the family names that `drawLine` puts in its font strings; the weights pick the
 * font files.
 */
const FONT_WEIGHTS = { Till: 400, TillBold: 700 };

/** A line without a right-hand text is centred. */
interface SlipLine {
  left: string;
  /**
   * An empty string still counts as a right-hand text and keeps the line at the left, as the
   * quantity lines need.
   */
  right?: string;
  strong?: boolean;
}

const RULE: SlipLine = { left: '- '.repeat(20).trim() };

function registerFonts(): void {
  const { resolve } = createRequire(import.meta.url);
  for (const [name, weight] of Object.entries(FONT_WEIGHTS)) {
    // Fonts are registered for the whole process, so later receipts find them already there.
    if (GlobalFonts.has(name)) continue;
    GlobalFonts.registerFromPath(
      resolve(`@fontsource/ibm-plex-mono/files/ibm-plex-mono-latin-${weight}-normal.woff2`),
      name,
    );
  }
}

function partyLines({ address, vatId }: NonNullable<SampleReading['buyer']>): SlipLine[] {
  return [...(address?.split(', ') ?? []), ...(vatId ? [`VAT ${vatId}`] : [])].map((left) => ({ left }));
}

function slipLines(reading: SampleReading): SlipLine[] {
  const { vendor, buyer, lineItems, vatLines } = reading;
  return [
    { left: vendor.name.toUpperCase(), strong: true },
    ...partyLines(vendor),
    RULE,
    ...(buyer ? [{ left: `Customer: ${buyer.name}` }, ...partyLines(buyer), RULE] : []),
    { left: `No. ${reading.invoiceNumber ?? '-'}`, right: longDayText(reading.issueDate) },
    RULE,
    ...lineItems.flatMap(({ description, quantity, unitPrice, total }) => [
      { left: description, right: formatNumber(total) },
      ...(quantity === 1 ? [] : [{ left: `  ${quantity} x ${formatNumber(unitPrice)}`, right: '' }]),
    ]),
    RULE,
    { left: 'Subtotal', right: formatNumber(reading.subtotal) },
    ...vatLines.map(({ rate, tax }) => ({ left: `VAT ${rate}%`, right: formatNumber(tax) })),
    { left: `TOTAL ${reading.currency}`, right: formatNumber(reading.total), strong: true },
    RULE,
    ...[...reading.exemptionNotes, 'Thank you'].map((left) => ({ left })),
  ];
}

function drawTable(pen: SKRSContext2D, height: number): void {
  const light = pen.createLinearGradient(0, 0, PHOTO_WIDTH, height);
  light.addColorStop(0, '#b98d5d');
  light.addColorStop(1, '#80593a');
  pen.fillStyle = light;
  pen.fillRect(0, 0, PHOTO_WIDTH, height);
  pen.fillStyle = '#2b211acc';
  // Seams fall at 64, 192, 320, 448 and 576. They stay upright because the table is drawn before
  // the pen is tilted.
  for (let x = PLANK / 2; x < PHOTO_WIDTH; x += PLANK) pen.fillRect(x, 0, 5, height);
}

function drawPaper(pen: SKRSContext2D, height: number): void {
  pen.save();
  pen.beginPath();
  for (let x = 0; x <= SLIP_WIDTH; x += TOOTH) pen.lineTo(x, x % 2 ? 6 : 0);
  for (let x = SLIP_WIDTH; x >= 0; x -= TOOTH) pen.lineTo(x, height - (x % 2 ? 6 : 0));
  // The shadow is set between save and restore; otherwise the text drawn afterwards would cast one
  // too.
  Object.assign(pen, { fillStyle: '#faf8f2', shadowColor: '#00000066', shadowBlur: 16, shadowOffsetY: 6 });
  pen.fill();
  pen.restore();
}

function drawLine(pen: SKRSContext2D, { left, right, strong }: SlipLine, y: number): void {
  const width = SLIP_WIDTH - 2 * PADDING;
  pen.fillStyle = '#2a2a2e';
  pen.font = strong ? '20px TillBold' : '16px Till';
  if (right === undefined) {
    pen.textAlign = 'center';
    pen.fillText(left, SLIP_WIDTH / 2, y, width);
    return;
  }
  pen.textAlign = 'left';
  // The left text may use what the right one leaves, less one space. A longer description is
  // squeezed to fit and does not run into the amount.
  pen.fillText(left, PADDING, y, width - pen.measureText(` ${right}`).width);
  pen.textAlign = 'right';
  pen.fillText(right, SLIP_WIDTH - PADDING, y);
}

/** The comment follows the first segment, which readers expect right after the start marker. */
function withComment(jpeg: Buffer, comment: string): Buffer {
  // The start marker and the first segment's own marker take 4 bytes, and the length stored next
  // counts itself. A first segment of length 16 thus ends at byte 20.
  const at = 4 + jpeg.readUInt16BE(4);
  const header = Buffer.alloc(4);
  header.writeUInt16BE(JPEG_COMMENT);
  // The length includes its own two bytes, so a mark of 100 ASCII characters is written as 102.
  // Beyond 65,533 characters the write throws.
  header.writeUInt16BE(comment.length + 2, 2);
  return Buffer.concat([jpeg.subarray(0, at), header, Buffer.from(comment), jpeg.subarray(at)]);
}

export function drawReceipt(reading: SampleReading, mark: string): Buffer {
  registerFonts();
  const lines = slipLines(reading);
  // The lines must be known before the canvas exists, since its height follows from them. The 22
  // lines of the default invoice give a slip of 23 × 26 + 60 = 658 pixels and a photo of 786.
  const slipHeight = (lines.length + 1) * LINE_HEIGHT + 2 * PADDING;
  const canvas = createCanvas(PHOTO_WIDTH, slipHeight + 2 * TABLE_MARGIN);
  const pen = canvas.getContext('2d');
  drawTable(pen, canvas.height);
  // Moving comes before turning, so the slip turns about its own top left corner, and paper and
  // text share that tilt.
  pen.translate((PHOTO_WIDTH - SLIP_WIDTH) / 2, TABLE_MARGIN);
  pen.rotate(TILT);
  drawPaper(pen, slipHeight);
  for (const [index, line] of lines.entries()) drawLine(pen, line, PADDING + (index + 1) * LINE_HEIGHT);
  return withComment(canvas.toBuffer('image/jpeg', JPEG_QUALITY), mark);
}
