/** Sums the VAT of documents, each on the side on which the period's run has it. */
import type { DocumentParty, VatLine } from '#core/ai/reading/record';
import type { StoredDocument } from '#core/documents/ingest/stored';
import { recordFacts } from '#core/documents/record-facts';
import { getOrCreate, sumBy, unique } from '#shared/collections';
import { recordKindOf } from '#shared/document-kinds';
import { roundMoney } from '#shared/money';
import { compareText } from '#shared/text';
import { isOneOf } from '#shared/values';
import { lookupVatCountry, normalizeCountryCode } from '../law/countries';
import { vatCountryOf } from '../law/territories';
import { buildLines } from '../lines/build';
import type { FiledVat } from '../runs/record';

const DEFAULT_CURRENCY = 'EUR';
export const UNKNOWN_COUNTRY = 'UNKNOWN';
/** They carry no VAT and never can. Counted as invoices, they would stand as gaps that nobody can close. */
const NOT_TAX_DOCUMENTS = ['proforma', 'payslip'];

export interface VatBucket {
  rate: number;
  taxable: number;
  tax: number;
  /** VAT lines, not documents. */
  count: number;
  currency: string;
}

/** The totals add up over all currencies; the buckets keep them apart. */
export interface VatGroup {
  buckets: VatBucket[];
  totalTaxable: number;
  totalTax: number;
  invoiceCount: number;
  /** How many are in each currency. */
  invoicesIn: Record<string, number>;
  claimable: number;
}

export interface CountryVatGroup {
  country: string;
  name: string;
  output: VatGroup;
  input: VatGroup;
  /** By currency, what comes back of the VAT that the suppliers charged there. */
  reclaimable: Record<string, number>;
}

interface Claimable {
  deductible: number;
  refund: number;
  pending: number;
}

export interface VatSummary {
  from: string;
  to: string;
  output: VatGroup;
  input: VatGroup;
  unlinked: VatGroup;
  /** Documents that belong to no period, for want of an issue date. */
  needsDate: number;
  claimableTotal: number;
  claimablePending: number;
  claimableByCurrency: Record<string, Claimable>;
  byCountry: CountryVatGroup[];
}

export interface VatRow extends StoredDocument {
  bucket: 'output' | 'input' | 'unlinked';
  /** Null for a document that the VAT engine has not judged. */
  filed: FiledVat | null;
  /** What comes back of the VAT that its supplier charged. */
  reclaimable: number;
}

export interface VatReport {
  summary: VatSummary;
  rows: VatRow[];
}

/** "in", "out" or "neutral", by the documents' `linkedTransferId`. */
export type Directions = Readonly<Record<string, string | null | undefined>>;

export type FiledById = ReadonlyMap<number, FiledVat>;

export function emptyVatGroup(): VatGroup {
  return { buckets: [], totalTaxable: 0, totalTax: 0, invoiceCount: 0, invoicesIn: {}, claimable: 0 };
}

export function currenciesOf(buckets: readonly VatBucket[]): string[] {
  return unique(buckets.map(({ currency }) => currency));
}

/** A receipt may leave its subtotal, its rate or even its VAT to be worked out. What would be a guess is left out. */
function vatLinesOf(doc: StoredDocument): VatLine[] {
  const { vatLines, vatRate, subtotal, total, vatAmount } = doc;
  if (vatLines.length > 0) return vatLines;
  if (vatRate !== null && subtotal !== null && vatAmount !== null) {
    return [{ rate: vatRate, taxable: subtotal, tax: vatAmount }];
  }
  const built = subtotal === null && total === null ? [] : buildLines(doc);
  const charged = built.filter(({ vat, isGuess }) => vat > 0 && !isGuess);
  return charged.map(({ rate, net, vat }) => ({ rate: vatRate ?? rate ?? 0, taxable: net, tax: vat }));
}

function bucketOf(group: VatGroup, rate: number, currency: string): VatBucket {
  const known = group.buckets.find((bucket) => bucket.rate === rate && bucket.currency === currency);
  if (known) return known;
  const bucket = { rate, taxable: 0, tax: 0, count: 0, currency };
  group.buckets.push(bucket);
  return bucket;
}

/**
 * Suppliers print credit notes with or without a minus, so the type alone gives the sign. Only where the tiers' signs
 * differ do they mean something: one is a discount on the others.
 */
export function signedLines(doc: StoredDocument): VatLine[] {
  const lines = vatLinesOf(doc);
  const isCredit = doc.documentType === 'credit_note';
  const signs = lines.map(({ taxable, tax }) => Math.sign(taxable || tax));
  const isMixed = signs.includes(1) && signs.includes(-1);
  const turns = isCredit && (!isMixed || sumBy(lines, ({ taxable, tax }) => taxable + tax) > 0);
  const signed = (amount: number) => (turns ? -1 : 1) * (isMixed ? amount : Math.abs(amount));
  return lines.map(({ rate, taxable, tax }) => ({ rate, taxable: signed(taxable), tax: signed(tax) }));
}

export function accumulate(target: VatGroup, doc: StoredDocument): void {
  const currency = doc.currency || DEFAULT_CURRENCY;
  target.invoiceCount++;
  target.invoicesIn[currency] = (target.invoicesIn[currency] ?? 0) + 1;
  for (const { rate, taxable, tax } of signedLines(doc)) {
    target.totalTaxable += taxable;
    target.totalTax += tax;
    const bucket = bucketOf(target, rate, currency);
    bucket.taxable += taxable;
    bucket.tax += tax;
    bucket.count++;
  }
}

/** Whose VAT the supplier charges: by its VAT id, else by its address. Monaco lies in the French VAT area. */
export function supplierVatCountry(vendor: Partial<Pick<DocumentParty, 'vatId' | 'countryCode'>>): string | null {
  const prefix = /^[A-Z]{2}/.exec((vendor.vatId ?? '').toUpperCase().replace(/[^A-Z0-9]/g, ''))?.[0];
  return vatCountryOf(lookupVatCountry(prefix) ? prefix : vendor.countryCode);
}

/** The credit notes that the company gave its own customers. */
function issuedCredits(invoices: readonly StoredDocument[]): Set<number> {
  const credits = invoices.filter(({ documentType }) => documentType === 'credit_note');
  const facts = recordFacts(credits.map(({ id }) => id));
  const issued = credits.filter((doc) => recordKindOf({ ...doc, ...facts.get(doc.id) }) === 'sales');
  return new Set(issued.map(({ id }) => id));
}

/**
 * The side on which the run counts it, paid or not. Else its payment's, but a refund changes what was sold or bought
 * before: a credit note's side is its issuer's, whichever way money went.
 */
function sideOf(
  doc: StoredDocument,
  filed: FiledVat | null,
  directions: Directions,
  issued: ReadonlySet<number>,
): VatRow['bucket'] {
  if (filed && filed.direction !== 'none') return filed.direction === 'sale' ? 'output' : 'input';
  const direction = doc.linkedTransferId && directions[doc.linkedTransferId];
  if (direction !== 'in' && direction !== 'out') return 'unlinked';
  const isSale = doc.documentType === 'credit_note' ? issued.has(doc.id) : direction === 'in';
  return isSale ? 'output' : 'input';
}

/** A purchase belongs where its supplier charges VAT, and a sale where its VAT is due: a charter may begin in another state. */
export function countryOf(row: VatRow, homeCountry: string | null | undefined): string {
  if (row.bucket === 'input') return supplierVatCountry(row.vendor) ?? UNKNOWN_COUNTRY;
  const candidates = [row.placeOfSupplyCountry, row.filed?.state, homeCountry, row.vendor.countryCode];
  return candidates.map((code) => normalizeCountryCode(code)).find(Boolean) ?? UNKNOWN_COUNTRY;
}

/** The day by which a document counts. */
export function vatDayOf({ filed, issueDate }: VatRow): string {
  return filed?.date || issueDate || '';
}

/** Nobody charged what is deducted under reverse charge. What waits is not counted yet, though the engine may have found a claim. */
function reclaimableOf({ vatClaimStatus, vatClaimable, currency }: StoredDocument, filed: FiledVat | null): number {
  const claimed = vatClaimStatus === 'pending' ? 0 : (vatClaimable ?? 0);
  return roundMoney(claimed - (filed?.selfDeducted ?? 0), currency || DEFAULT_CURRENCY);
}

function addRow(group: VatGroup, row: VatRow): void {
  accumulate(group, row);
  if (row.bucket === 'input') group.claimable += row.reclaimable;
}

function groupByCountry(rows: VatRow[], homeCountry: string | null | undefined): CountryVatGroup[] {
  const groups = new Map<string, CountryVatGroup>();
  for (const row of rows) {
    if (row.bucket === 'unlinked') continue;
    const country = countryOf(row, homeCountry);
    const name = lookupVatCountry(country)?.name ?? country;
    const group = getOrCreate(
      groups,
      country,
      (): CountryVatGroup => ({
        country,
        name,
        output: emptyVatGroup(),
        input: emptyVatGroup(),
        reclaimable: {},
      }),
    );
    addRow(group[row.bucket], row);
    if (row.bucket !== 'input') continue;
    const currency = row.currency || DEFAULT_CURRENCY;
    group.reclaimable[currency] = roundMoney((group.reclaimable[currency] ?? 0) + row.reclaimable, currency);
  }
  return [...groups.values()].sort((a, b) => compareText(a.country, b.country));
}

function claimsOf(inputRows: VatRow[]): Pick<VatSummary, 'claimablePending' | 'claimableByCurrency'> {
  const byCurrency = new Map<string, Claimable>();
  let claimablePending = 0;
  for (const row of inputRows) {
    const sums = getOrCreate(byCurrency, row.currency || DEFAULT_CURRENCY, () => ({
      deductible: 0,
      refund: 0,
      pending: 0,
    }));
    if (row.vatClaimStatus === 'pending') {
      claimablePending += row.vatClaimableEligible ?? 0;
      sums.pending += row.vatClaimableEligible ?? 0;
    } else {
      sums[row.vatClaimFlags?.includes('vat:refund') ? 'refund' : 'deductible'] += row.reclaimable;
    }
  }
  const rounded = [...byCurrency].map(([currency, { deductible, refund, pending }]): [string, Claimable] => {
    const whole = (amount: number) => roundMoney(amount, currency);
    return [currency, { deductible: whole(deductible), refund: whole(refund), pending: whole(pending) }];
  });
  return { claimablePending, claimableByCurrency: Object.fromEntries(rounded) };
}

/** What the documents of a period add up to, each on the side that it has. */
export function sumRows(
  rows: VatRow[],
  homeCountry: string | null | undefined,
): Omit<VatSummary, 'from' | 'to' | 'needsDate'> {
  const groups = { output: emptyVatGroup(), input: emptyVatGroup(), unlinked: emptyVatGroup() };
  for (const row of rows) addRow(groups[row.bucket], row);
  return {
    ...groups,
    claimableTotal: groups.input.claimable,
    ...claimsOf(rows.filter((row) => row.bucket === 'input')),
    byCountry: groupByCountry(rows, homeCountry),
  };
}

/** What waits for a person is not claimed yet, also where only the run asks. */
function claimOf(filed: FiledVat | null): Partial<StoredDocument> {
  return filed?.question
    ? { vatClaimStatus: 'pending', vatClaimable: 0, vatClaimReason: `To check: ${filed.question}` }
    : {};
}

/** Pro formas and payslips are no tax documents and are left out. */
export function computeVatSummary(
  invoices: readonly StoredDocument[],
  { from, to }: Pick<VatSummary, 'from' | 'to'>,
  { directions, filed, homeCountry }: { directions: Directions; filed: FiledById; homeCountry?: string | null },
): VatReport {
  const issued = issuedCredits(invoices);
  const rows = invoices
    .filter(({ documentType }) => !isOneOf(documentType, NOT_TAX_DOCUMENTS))
    .map((doc): VatRow => {
      const own = filed.get(doc.id) ?? null;
      const claimed = { ...doc, ...claimOf(own) };
      const reclaimable = reclaimableOf(claimed, own);
      return { ...claimed, bucket: sideOf(doc, own, directions, issued), filed: own, reclaimable };
    })
    .filter((row) => vatDayOf(row) !== '')
    .sort((a, b) => compareText(vatDayOf(a), vatDayOf(b)) || a.id - b.id);
  const needsDate = invoices.filter(({ id, issueDate }) => !issueDate && !filed.get(id)?.date).length;
  return { summary: { from, to, needsDate, ...sumRows(rows, homeCountry) }, rows };
}
