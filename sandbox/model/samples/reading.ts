/** What a sample document says. It travels inside the file, so the stand-in can "read" any sample from its bytes. */
import type { Category } from '#shared/categories';
import { maxBy, sumBy } from '#shared/collections';
import { addDays } from '#shared/days';
import { round2 } from '#shared/money';
import type { JsonRecord } from '#shared/values';
import { markInside, markOf } from './marks';
import { BUYERS, type Party, SUPPLIERS, type Supplier } from './parties';

const PAYMENT_DAYS = 30;
const MARK = 'sample-reading:';

export interface SampleLine {
  description: string;
  quantity?: number;
  /** Without VAT. */
  unitPrice: number;
  vatRate?: number;
  category?: Category;
}

export interface SampleFacts {
  type?: 'invoice' | 'proforma' | 'receipt' | 'credit_note';
  number?: string | null;
  date?: string;
  vendor?: Supplier;
  buyer?: Party | null;
  currency?: string;
  lines?: SampleLine[];
  /** In place of `lines`: one line of what the supplier usually sells, which comes to exactly this with its VAT. */
  total?: number;
  /** For lines that name none; the supplier's usual rate when absent. */
  vatRate?: number;
  /** Why no VAT is charged, as printed. */
  note?: string;
  /** Members that the model gets wrong: they are in its answer, but not on the paper. */
  misread?: JsonRecord;
}

function lineItemsOf({ lines, total = 1180, note, ...facts }: SampleFacts, vendor: Supplier) {
  const usualRate = facts.vatRate ?? vendor.vatRate;
  const given: SampleLine[] = lines ?? [{ ...vendor.sells, unitPrice: round2(total / (1 + usualRate / 100)) }];
  return given.map(({ description, quantity = 1, unitPrice, vatRate = usualRate, category }) => {
    const net = round2(quantity * unitPrice);
    return {
      description,
      quantity,
      unitPrice,
      total: net,
      vatRate,
      vatAmount: round2(lines ? (net * vatRate) / 100 : total - net),
      exempt: vatRate === 0,
      exemptionReason: vatRate === 0 ? (note ?? null) : null,
      category: category ?? vendor.sells.category,
    };
  });
}

function vatSchemeOf(vatAmount: number, note = ''): string {
  if (vatAmount !== 0) return 'standard';
  return /reverse charge|inversione contabile|art(icle|\.)? 196/i.test(note) ? 'reverse_charge' : 'exempt';
}

/** The reading that a careful reader would make of the paper. */
export function sampleReading(facts: SampleFacts = {}) {
  const { type = 'invoice', number = '2026-0412', date = '2026-06-01', note } = facts;
  const supplier: Supplier = facts.vendor ?? SUPPLIERS.chandler;
  const { vatRate: _vatRate, color: _color, sells: _sells, ...vendor } = supplier;
  const { buyer = type === 'receipt' ? null : BUYERS.aurelia } = facts;
  const lineItems = lineItemsOf(facts, supplier);
  const vatLines = [...Map.groupBy(lineItems, (line) => line.vatRate)].map(([rate, lines]) => ({
    rate,
    taxable: round2(sumBy(lines, (line) => line.total)),
    tax: round2(sumBy(lines, (line) => line.vatAmount)),
  }));
  const subtotal = round2(sumBy(vatLines, (line) => line.taxable));
  const vatAmount = round2(sumBy(vatLines, (line) => line.tax));
  const payable = type === 'invoice' || type === 'proforma';
  return {
    vendor,
    buyer,
    invoiceNumber: number,
    exemptionNotes: note ? [note] : [],
    issueDate: date,
    dueDate: payable ? addDays(date, PAYMENT_DAYS) : null,
    currency: facts.currency ?? 'EUR',
    subtotal,
    vatAmount,
    vatRate: maxBy(vatLines, (line) => line.taxable)?.rate ?? null,
    vatLines,
    vatScheme: vatSchemeOf(vatAmount, note),
    total: round2(subtotal + vatAmount),
    lineItems,
    paymentTerms: payable ? `Net ${PAYMENT_DAYS}` : null,
    paymentNarrative: [lineItems[0]?.description, number].filter(Boolean).join(', '),
    documentType: type,
    confidence: 0.97,
  };
}

export type SampleReading = ReturnType<typeof sampleReading>;

/** The text that a sample carries among its metadata. */
export function readingMark(reading: SampleReading, misread: JsonRecord = {}): string {
  return markOf(MARK, { ...reading, ...misread });
}

/** Null for a file that is not a sample. */
export function readingInside(bytes: Buffer): SampleReading | null {
  return markInside(MARK, bytes);
}
