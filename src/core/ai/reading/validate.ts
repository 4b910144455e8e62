/** Turns whatever a model, the cache or another device says into a reading that the rest can rely on. */
import { CLAUDE_CATEGORIES } from '#shared/categories';
import { sumBy } from '#shared/collections';
import { compactIban, hasIbanChecksum, hasIbanShape } from '#shared/iban';
import { clamp, isOneOf, isPresent, type JsonRecord, list, numberOrNull, oneOf, record, text } from '#shared/values';
import { nullableIsoDate } from './dates';
import type {
  DocumentParty,
  DocumentType,
  FiscalCodes,
  LineItem,
  ParsedDocument,
  PrintedTaxId,
  VatLine,
  VatScheme,
} from './record';

/**
 * The type checks that each entry is a VatScheme, not that the list is complete. A scheme added to
 * the union but not here still compiles, and is then read as 'unknown'.
 */
const VAT_SCHEMES: readonly VatScheme[] = [
  'standard',
  'reverse_charge',
  'exempt',
  'zero_rated',
  'margin_scheme',
  'not_subject',
  'unknown',
];

const DOCUMENT_TYPES: readonly DocumentType[] = [
  'invoice',
  'proforma',
  'receipt',
  'credit_note',
  'delivery_note',
  'contract',
  'statement',
  'other',
  'unknown',
];

/**
 * These limits cut a long list or text short; they never cause a reading to be refused.
 */
const MAX_EXEMPTION_NOTES = 20;
const MAX_TAX_IDS = 8;
const MAX_SCHEME_LENGTH = 20;
/**
 * Two places measure by this. A VAT number is measured after its punctuation is removed, the other
 * tax numbers as printed: "A-12" is long enough for `taxIds`, but shrinks to "A12" and is no
 * `vatId`.
 */
const MIN_TAX_ID_LENGTH = 4;
const DEFAULT_CONFIDENCE = 0.5;

/** Only a string counts: an invoice number given as a JSON number may have lost its leading zeros. */
function printed(value: unknown): string | null {
  // The second `||` turns text of nothing but spaces into null, so callers never have to tell an
  // empty string from a missing one.
  return typeof value === 'string' ? value.trim() || null : null;
}

/** "12,5" is 12.5. A figure with thousands separators as well is ambiguous, and reads as missing. */
function figure(value: unknown): number | null {
  return numberOrNull(typeof value === 'string' ? value.replaceAll(',', '.') : value);
}

function twoLetters(value: unknown): string | null {
  const code = printed(value)?.toUpperCase() ?? '';
  // Only the shape is tested, not whether such a country exists: " hr " gives "HR", while "HRV"
  // gives null.
  return /^[A-Z]{2}$/.test(code) ? code : null;
}

function normalizeVatId(value: unknown): string | null {
  // Numbers that differ only in spacing, punctuation or case come out equal: "hr 123-456" becomes
  // "HR123456". Neither a country prefix nor check digits are required.
  const compact = (printed(value) ?? '').replace(/[\s./-]/g, '').toUpperCase();
  return compact.length >= MIN_TAX_ID_LENGTH ? compact : null;
}

function normalizeIban(value: unknown): string | null {
  const compact = compactIban(printed(value));
  // Both tests must pass. An account number with a misread digit becomes null instead of standing
  // as an account that money could go to.
  return hasIbanShape(compact) && hasIbanChecksum(compact) ? compact : null;
}

function normalizeBic(value: unknown): string | null {
  const compact = (printed(value) ?? '').replace(/\s/g, '').toUpperCase();
  // Eight characters, or eleven with the branch. Nine or ten mean that something was lost, and
  // give null.
  return /^[A-Z]{6}[A-Z0-9]{2}([A-Z0-9]{3})?$/.test(compact) ? compact : null;
}

function taxIds(value: unknown): PrintedTaxId[] {
  // Values that are too short go before the list is cut, so they take none of the eight places.
  // The value keeps its printed punctuation, unlike `vatId`.
  return list(value)
    .map(record)
    .map((id) => ({ scheme: (text(id.scheme) || 'other').slice(0, MAX_SCHEME_LENGTH), value: text(id.value).trim() }))
    .filter((id) => id.value.length >= MIN_TAX_ID_LENGTH)
    .slice(0, MAX_TAX_IDS);
}

function party(value: unknown): DocumentParty {
  const raw = record(value);
  // Worked out first because the country falls back on its prefix: without a printed country,
  // "HR123456" gives "HR". A number that begins with digits gives none.
  const vatId = normalizeVatId(raw.vatId);
  return {
    name: printed(raw.name),
    address: printed(raw.address),
    countryCode: twoLetters(raw.countryCode) ?? twoLetters(vatId?.slice(0, 2)),
    taxIds: taxIds(raw.taxIds),
    vatId,
    email: printed(raw.email),
    iban: normalizeIban(raw.iban),
    bic: normalizeBic(raw.bic),
    bankName: printed(raw.bankName),
  };
}

function fiscalCodes(value: unknown): FiscalCodes | null {
  const raw = record(value);
  const codes = { jir: printed(raw.jir), zki: printed(raw.zki), mark: printed(raw.mark) };
  // Three nulls collapse into one, so a non-null result has at least one code.
  return Object.values(codes).some(isPresent) ? codes : null;
}

function vatLines(value: unknown): VatLine[] {
  // A missing figure counts as 0, and only a line of three zeros is dropped. A zero-rated bracket
  // with a base of 100 therefore stays.
  return list(value)
    .map(record)
    .map((line) => ({ rate: figure(line.rate) ?? 0, taxable: figure(line.taxable) ?? 0, tax: figure(line.tax) ?? 0 }))
    .filter(({ rate, taxable, tax }) => rate !== 0 || taxable !== 0 || tax !== 0);
}

/**
 * No line is dropped, even when nothing in it can be read, so the items keep their number and
 * order.
 */
function lineItem(value: unknown): LineItem {
  const raw = record(value);
  return {
    description: text(raw.description).trim(),
    quantity: figure(raw.quantity),
    unitPrice: figure(raw.unitPrice),
    total: figure(raw.total),
    vatRate: figure(raw.vatRate),
    vatAmount: figure(raw.vatAmount),
    exempt: typeof raw.exempt === 'boolean' ? raw.exempt : null,
    exemptionReason: printed(raw.exemptionReason),
    category: oneOf(raw.category, CLAUDE_CATEGORIES),
  };
}

/** Many suppliers take an invoice back by another "invoice", whose amounts are below zero. */
function documentType({ documentType, total, subtotal, vatAmount, vatLines: tiers }: JsonRecord): DocumentType {
  const type = oneOf(documentType, DOCUMENT_TYPES) ?? 'unknown';
  // An amount above zero in any of these keeps the type. Total -125, subtotal -100 and VAT -25
  // make a credit note; a total of -20 under a subtotal of 100 is still an invoice.
  const supplied = [subtotal, vatAmount, sumBy(vatLines(tiers), ({ tax }) => tax)];
  const takesBack = (figure(total) ?? 0) < 0 && supplied.every((amount) => (figure(amount) ?? 0) <= 0);
  return takesBack && isOneOf(type, ['invoice', 'receipt']) ? 'credit_note' : type;
}

/**
 * Builds a new object, so members that are not named here do not come through. Keep the order of
 * the members, which is that of the stored text.
 */
export function validate(value: unknown): ParsedDocument {
  const raw = record(value);
  const vendor = party(raw.vendor);
  const buyer = party(raw.buyer);
  const placeOfSupplyCountry = twoLetters(raw.placeOfSupplyCountry);
  // One hint serves all three dates, so that they are read alike. The vendor's country, which may
  // come from its VAT number, goes before the place of supply and the buyer's.
  const countryHint = vendor.countryCode ?? placeOfSupplyCountry ?? buyer.countryCode;
  return {
    vendor,
    buyer,
    invoiceNumber: printed(raw.invoiceNumber),
    supplyDate: nullableIsoDate(raw.supplyDate, countryHint),
    exemptionNotes: list(raw.exemptionNotes).map(printed).filter(isPresent).slice(0, MAX_EXEMPTION_NOTES),
    fiscalCodes: fiscalCodes(raw.fiscalCodes),
    issueDate: nullableIsoDate(raw.issueDate, countryHint),
    dueDate: nullableIsoDate(raw.dueDate, countryHint),
    currency: printed(raw.currency)?.toUpperCase() ?? null,
    subtotal: figure(raw.subtotal),
    vatAmount: figure(raw.vatAmount),
    vatRate: figure(raw.vatRate),
    vatLines: vatLines(raw.vatLines),
    vatScheme: oneOf(raw.vatScheme, VAT_SCHEMES) ?? 'unknown',
    placeOfSupplyCountry,
    total: figure(raw.total),
    lineItems: list(raw.lineItems).map(lineItem),
    paymentTerms: printed(raw.paymentTerms),
    paymentReference: printed(raw.paymentReference),
    paymentNarrative: printed(raw.paymentNarrative),
    documentType: documentType(raw),
    confidence: clamp(figure(raw.confidence) ?? DEFAULT_CONFIDENCE, 0, 1),
    rawText: null,
  };
}

export function emptyParty(): DocumentParty {
  // Derived from `party`, so a member added there appears here as well unless it is taken out by
  // name.
  const { taxIds: _taxIds, ...empty } = party(null);
  return empty;
}

/** Without the members that older stored readings lack, so that filling one up from it invents nothing. */
export function emptyParsed(): ParsedDocument {
  // The other defaults are those of `validate`, so the confidence is 0.5 and not 0. Both parties
  // are replaced below because those from `validate` carry an empty `taxIds`.
  const { supplyDate: _supplyDate, exemptionNotes: _notes, fiscalCodes: _codes, ...empty } = validate(null);
  return { ...empty, vendor: emptyParty(), buyer: emptyParty() };
}
