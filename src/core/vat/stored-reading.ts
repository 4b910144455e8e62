/** Narrows a document's stored reading, which may be old, imported or damaged, to what the VAT rules read. */
import { type DocumentRow, readingOfRow } from '#core/documents/rows';
import { isRecord, type JsonRecord, records, text, texts } from '#shared/values';
import { isFigure } from './amounts';
import type { FiscalDocument, VatLineItem, VatParty, VatTier } from './document';

/** Every fact is present, and null when the reading lacks it. */
export type VatFacts = Required<FiscalDocument> & { placeOfSupplyCountry: string | null };

/**
 * Text that is blank counts as missing, and so does a value of another type. What remains is
 * returned as it stands, with the spaces around it.
 */
function wording(value: unknown): string | null {
  return typeof value === 'string' && value.trim() ? value : null;
}

/**
 * What is no figure becomes null and not 0, so that an amount nobody could read is not taken for
 * an amount of nothing.
 */
function figure(value: unknown): number | null {
  return isFigure(value) ? value : null;
}

/**
 * Null only where there is no record at all. A record without usable facts still gives a party,
 * with null for each of them and a list for its tax ids.
 */
export function partyOf(party: unknown): VatParty | null {
  if (!isRecord(party)) return null;
  return {
    name: wording(party.name),
    address: wording(party.address),
    countryCode: wording(party.countryCode),
    vatId: wording(party.vatId),
    taxIds: records(party.taxIds).map(({ scheme, value }) => ({ scheme: text(scheme), value: text(value) })),
    iban: wording(party.iban),
  };
}

function tierOf({ rate, taxable, tax }: JsonRecord): VatTier {
  return { rate: figure(rate), taxable: figure(taxable), tax: figure(tax) };
}

/**
 * The exempt flag has three states: a reading that doesn't say stays null, which is not the same
 * as stating that the item is taxed.
 */
function itemOf(item: JsonRecord): VatLineItem {
  return {
    description: wording(item.description),
    quantity: figure(item.quantity),
    unitPrice: figure(item.unitPrice),
    total: figure(item.total),
    vatRate: figure(item.vatRate),
    vatAmount: figure(item.vatAmount),
    exempt: typeof item.exempt === 'boolean' ? item.exempt : null,
    exemptionReason: wording(item.exemptionReason),
    category: wording(item.category),
  };
}

/**
 * Keeps a missing list apart from an empty one: no list in the reading gives null, while an empty
 * list stays empty. The entries are narrowed one by one, so a damaged field costs only itself and
 * not the whole document.
 */
export function vatFactsOf(reading: JsonRecord): VatFacts {
  return {
    documentType: wording(reading.documentType),
    invoiceNumber: wording(reading.invoiceNumber),
    issueDate: wording(reading.issueDate),
    supplyDate: wording(reading.supplyDate),
    currency: wording(reading.currency),
    subtotal: figure(reading.subtotal),
    vatAmount: figure(reading.vatAmount),
    vatRate: figure(reading.vatRate),
    total: figure(reading.total),
    vatScheme: wording(reading.vatScheme),
    vendor: partyOf(reading.vendor),
    buyer: partyOf(reading.buyer),
    vatLines: Array.isArray(reading.vatLines) ? records(reading.vatLines).map(tierOf) : null,
    lineItems: Array.isArray(reading.lineItems) ? records(reading.lineItems).map(itemOf) : null,
    exemptionNotes: Array.isArray(reading.exemptionNotes) ? texts(reading.exemptionNotes) : null,
    rawText: wording(reading.rawText),
    placeOfSupplyCountry: wording(reading.placeOfSupplyCountry),
  };
}

/** A stored document as the fiscal rules see it. Its columns lead for the figures, its reading for the parties. */
export function fiscalDocOf(row: DocumentRow): FiscalDocument {
  // The parties are taken out because they are merged the other way round from the rest.
  const { vendor, buyer, ...reading } = vatFactsOf(readingOfRow(row));
  // Only a null column falls back to the reading. A total of 125 that a person entered wins over a
  // read 1250, and a stored VAT of 0 wins over a read 250. For the parties the reading comes first
  // and the column fills what it lacks. The supply date, the VAT lines and the items come from the
  // reading alone, so they may disagree with corrected figures. Missing lines and items become
  // empty lists here, while missing exemption notes stay null.
  return {
    documentType: row.document_type ?? reading.documentType,
    invoiceNumber: row.invoice_number ?? reading.invoiceNumber,
    issueDate: row.issue_date ?? reading.issueDate,
    supplyDate: reading.supplyDate,
    currency: row.currency ?? reading.currency,
    subtotal: row.subtotal ?? reading.subtotal,
    vatAmount: row.vat_amount ?? reading.vatAmount,
    vatRate: row.vat_rate ?? reading.vatRate,
    total: row.total ?? reading.total,
    vatScheme: row.vat_scheme ?? reading.vatScheme,
    vendor: {
      name: vendor?.name ?? row.vendor_name,
      vatId: vendor?.vatId ?? row.supplier_vat_id,
      countryCode: vendor?.countryCode ?? row.supplier_country,
      address: vendor?.address ?? null,
      taxIds: vendor?.taxIds ?? [],
    },
    buyer: {
      name: buyer?.name ?? null,
      vatId: buyer?.vatId ?? row.buyer_vat_id,
      countryCode: buyer?.countryCode ?? row.buyer_country,
    },
    vatLines: reading.vatLines ?? [],
    lineItems: reading.lineItems ?? [],
    exemptionNotes: reading.exemptionNotes,
    rawText: reading.rawText,
  };
}
