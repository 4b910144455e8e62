/** Sample invoices and receipts, as real files. The drawing libraries are heavy, and load on first use. */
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
