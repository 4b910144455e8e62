/** Reads a printed PDF as a person and a phone would. */
import { readFileSync } from 'node:fs';
import { createCanvas } from '@napi-rs/canvas';
import jsQR from 'jsqr';
import { getDocument, type PDFPageProxy } from 'pdfjs-dist/legacy/build/pdf.mjs';
import { range } from '#shared/collections';
import { collapseSpaces } from '#shared/text';

const POINTS_PER_MM = 72 / 25.4;
/**
 * About 360 dots to the inch, which a phone's camera resolves. The reader misses one dense code in 25 at any one size, and
 * like a phone looks again.
 */
const SCAN_SCALES = [5, 4.5, 4];

export interface PrintedPdf {
  /** The text of each page, on one line. */
  pages: string[];
  sizeMm: [width: number, height: number];
  /** What the QR code on the last page holds; null when none can be read. */
  scanned: string | null;
}

async function textOf(page: PDFPageProxy): Promise<string> {
  const { items } = await page.getTextContent();
  return collapseSpaces(items.map((item) => ('str' in item ? item.str + (item.hasEOL ? ' ' : '') : '')).join(''));
}

async function scanAt(page: PDFPageProxy, scale: number): Promise<string | null> {
  const viewport = page.getViewport({ scale });
  const canvas = createCanvas(Math.ceil(viewport.width), Math.ceil(viewport.height));
  // The library draws on this canvas as well, but its types name only the browser's.
  await page.render({ canvas: canvas as unknown as HTMLCanvasElement, viewport }).promise;
  const { data, width, height } = canvas.getContext('2d').getImageData(0, 0, canvas.width, canvas.height);
  return jsQR(data, width, height, { inversionAttempts: 'dontInvert' })?.data || null;
}

async function scan(page: PDFPageProxy): Promise<string | null> {
  for (const scale of SCAN_SCALES) {
    const found = await scanAt(page, scale);
    if (found) return found;
  }
  return null;
}

export async function readPdf(path: string): Promise<PrintedPdf> {
  const loading = getDocument({ data: new Uint8Array(readFileSync(path)), verbosity: 0 });
  try {
    const pdf = await loading.promise;
    const last = await pdf.getPage(pdf.numPages);
    const { width, height } = last.getViewport({ scale: 1 });
    return {
      pages: await Promise.all(range(pdf.numPages).map(async (place) => textOf(await pdf.getPage(place + 1)))),
      sizeMm: [Math.round(width / POINTS_PER_MM), Math.round(height / POINTS_PER_MM)],
      scanned: await scan(last),
    };
  } finally {
    await loading.destroy();
  }
}
