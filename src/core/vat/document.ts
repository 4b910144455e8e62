import type { DocumentParty, LineItem } from '#core/ai/reading/record';

type Lenient<Fields> = { [Field in keyof Fields]?: Fields[Field] | null };

export type VatParty = Partial<DocumentParty>;
export type VatLineItem = Lenient<LineItem>;
export type VatTier = Lenient<{ rate: number; taxable: number; tax: number }>;

/**
 * What the VAT rules read of a document. A whole reading fits it, but any fact may be missing:
 * imported and older documents have only some.
 */
export type FiscalDocument = Lenient<{
  documentType: string;
  invoiceNumber: string;
  issueDate: string;
  supplyDate: string;
  currency: string;
  subtotal: number;
  vatAmount: number;
  vatRate: number;
  total: number;
  vatScheme: string;
  vendor: VatParty;
  buyer: VatParty;
  vatLines: VatTier[];
  lineItems: VatLineItem[];
  exemptionNotes: string[];
  rawText: string;
}>;
