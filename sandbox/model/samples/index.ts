/** Sample invoices, receipts and official papers, as real files. The drawing libraries are heavy, and load on first use. */
import { paperMark, type SamplePaper } from './papers';
import { SUPPLIERS } from './parties';
import { readingMark, type SampleFacts, sampleReading } from './reading';

export async function invoicePdf(facts: SampleFacts = {}): Promise<Buffer> {
  const { drawInvoice } = await import('./invoice-page');
  const reading = sampleReading(facts);
  return drawInvoice(reading, (facts.vendor ?? SUPPLIERS.chandler).color, readingMark(reading, facts.misread));
}

/** A JPEG. */
export async function receiptPhoto(facts: SampleFacts = {}): Promise<Buffer> {
  const { drawReceipt } = await import('./receipt-photo');
  const reading = sampleReading({ type: 'receipt', vendor: SUPPLIERS.provisions, total: 84.4, ...facts });
  return drawReceipt(reading, readingMark(reading, facts.misread));
}

export async function paperPdf(paper: SamplePaper): Promise<Buffer> {
  const { drawPaper } = await import('./paper-page');
  return drawPaper(paper, paperMark(paper));
}

/** A JPEG. */
export async function yachtPhoto(): Promise<Buffer> {
  const { drawYacht } = await import('./yacht-photo');
  return drawYacht();
}
