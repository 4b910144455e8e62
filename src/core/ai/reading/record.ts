/**
 * The reading of one financial document. Amounts are decimals in the document's currency, as printed; rates are
 * percents (22, never 0.22); days are YYYY-MM-DD. Members stand in the order of the stored JSON text.
 */

export type VatScheme =
  'standard' | 'reverse_charge' | 'exempt' | 'zero_rated' | 'margin_scheme' | 'not_subject' | 'unknown';

export type DocumentType =
  'invoice' | 'proforma' | 'receipt' | 'credit_note' | 'delivery_note' | 'contract' | 'statement' | 'other' | 'unknown';

/** A tax or registration number as printed. The scheme is free text, usually VAT, EORI, OIB, TIN, company or other. */
export interface PrintedTaxId {
  scheme: string;
  value: string;
}

export interface DocumentParty {
  name: string | null;
  /** The full postal address on one line. */
  address: string | null;
  countryCode: string | null;
  /** Absent from the empty party, and so from stored readings that were filled up from it. */
  taxIds?: PrintedTaxId[];
  vatId: string | null;
  email: string | null;
  iban: string | null;
  bic: string | null;
  bankName: string | null;
}

/** One bracket of the printed VAT summary. */
export interface VatLine {
  rate: number;
  taxable: number;
  tax: number;
}

export interface LineItem {
  description: string;
  quantity: number | null;
  unitPrice: number | null;
  /** The line's amount as printed, which may or may not include its VAT. */
  total: number | null;
  vatRate: number | null;
  vatAmount: number | null;
  exempt: boolean | null;
  exemptionReason: string | null;
  /** What the line pays for: a ledger category other than "Internal transfer". */
  category: string | null;
}

/** The Croatian fiscalisation codes, and the invoice mark such as "R-1". */
export interface FiscalCodes {
  jir: string | null;
  zki: string | null;
  mark: string | null;
}

/** The optional members are set by every validated reading, but absent from the empty one and from older stored ones. */
export interface ParsedDocument {
  vendor: DocumentParty;
  buyer: DocumentParty;
  invoiceNumber: string | null;
  /** The day of supply or delivery, when printed apart from the issue date. */
  supplyDate?: string | null;
  /** Each statement that a part is free of VAT, word for word. */
  exemptionNotes?: string[];
  fiscalCodes?: FiscalCodes | null;
  issueDate: string | null;
  dueDate: string | null;
  currency: string | null;
  subtotal: number | null;
  vatAmount: number | null;
  /** With several rates, the one with the largest base. */
  vatRate: number | null;
  vatLines: VatLine[];
  vatScheme: VatScheme;
  placeOfSupplyCountry: string | null;
  total: number | null;
  lineItems: LineItem[];
  paymentTerms: string | null;
  paymentReference: string | null;
  /** One line saying what the payment is for, written as a bank reference. */
  paymentNarrative: string | null;
  documentType: DocumentType;
  /** From 0 to 1. */
  confidence: number;
  /** The reader always leaves it null; only a reading stored by other means can hold a text. */
  rawText: string | null;
}

/** The stored JSON text of a document: its reading, and beside it the provenance that an import leaves. */
export interface StoredReading extends ParsedDocument {
  dext?: Record<string, unknown>;
  import?: { side?: 'sale' | 'purchase'; [fact: string]: unknown };
}
