/** The figures that a person types of a document. They count as its reading, here and on the other devices. */
import type { DocumentType, ParsedDocument } from '#core/ai/reading/record';
import { validate } from '#core/ai/reading/validate';
import { TYPED_VERSION } from '#core/ai/reading/version';
import { docSubject } from '#core/ai/results/jobs';
import { recordSuccess } from '#core/ai/results/recording';
import { isCustomsOffice } from '#core/vat/law/markers';
import { type BuiltLine, buildLines, sharedOut } from '#core/vat/lines/build';
import { sumBy } from '#shared/collections';
import { isDay } from '#shared/days';
import { roundMoney } from '#shared/money';
import { type JsonRecord, numberOrNull, record, text, trimmedOrNull } from '#shared/values';

/** Amounts are decimals in the currency. Those of a credit note are below zero. */
export interface TypedFigures {
  vendor: string;
  invoiceNumber: string | null;
  issueDate: string;
  total: number;
  currency: string;
  vatAmount: number | null;
  /** Those with which the form was opened. */
  opened?: JsonRecord | null;
}

/** Throws for figures that a page must not send. */
export function figuresFrom(value: unknown): TypedFigures {
  const given = record(value);
  const vendor = text(given.vendor).trim();
  const issueDate = text(given.issueDate);
  const total = numberOrNull(given.total);
  const currency = text(given.currency).toUpperCase();
  const vatAmount = numberOrNull(given.vatAmount);
  if (!vendor) throw new Error('Say who the document is from.');
  if (!isDay(issueDate)) throw new Error('Say which day the document is dated.');
  if (!total) throw new Error('Type the amount like 1,250.00.');
  if (!/^[A-Z]{3}$/.test(currency)) throw new Error('Choose the currency.');
  if (Math.abs(vatAmount ?? 0) > Math.abs(total)) throw new Error('The VAT is a part of the total.');
  return { vendor, invoiceNumber: trimmedOrNull(given.invoiceNumber), issueDate, total, currency, vatAmount };
}

/**
 * A reader that saw a minus made a credit note of it. Where a person sees none, it is an invoice. So is what no reader could place, if
 * a person sees VAT on it, unless customs charge that.
 */
function typeOf(
  { vendor, total, vatAmount }: Pick<TypedFigures, 'vendor' | 'total' | 'vatAmount'>,
  earlier: ParsedDocument,
): DocumentType {
  const type = earlier.documentType;
  const hadMinus = type === 'credit_note' && (earlier.total ?? 0) < 0;
  const isTaxed = type === 'other' && Boolean(vatAmount) && !isCustomsOffice(vendor);
  return type === 'unknown' || isTaxed || (hadMinus && total > 0) ? 'invoice' : type;
}

/** VAT is typed to the cent, of which a low rate makes more. */
const ROUNDING = 0.5;

/**
 * What has a printed rate keeps it, and the other items have the rest: what was paid ahead of a charter lowers its fee, and not the
 * advance beside it.
 */
function worthOf(sums: Record<'net' | 'vat', number>, lines: readonly BuiltLine[]): BuiltLine[] {
  const [taxed, free] = [lines.filter(({ vat }) => vat > 0), lines.filter(({ vat }) => vat === 0)];
  const areRatesPrinted = taxed.every(({ rate, derived }) => rate && !derived);
  if (!sums.vat || !areRatesPrinted || taxed.length === 0 || free.length === 0) return sharedOut(sums, lines);
  const charged = sharedOut(sums, taxed).map((line) => ({ ...line, net: (line.vat * 100) / (line.rate ?? 0) }));
  const rest = sums.net - sumBy(charged, ({ net }) => net);
  const left = Math.abs(rest) < ROUNDING ? 0 : rest;
  if (left * sums.net < 0) return sharedOut(sums, lines);
  return [...charged, ...sharedOut({ net: left, vat: 0 }, free)].sort((one, other) => one.index - other.index);
}

/** What was bought, each with its share of the typed sums. */
function itemsWorth(sums: { net: number; vat: number }, currency: string, earlier: ParsedDocument) {
  const [only, ...others] = earlier.lineItems;
  // What a single item costs may stand only in the totals.
  const lineItems = only && others.length === 0 ? [{ ...only, total: only.total || 1 }] : earlier.lineItems;
  const lines = buildLines({ ...earlier, lineItems }).filter(({ line }) => line.description !== null);
  return worthOf(sums, lines).map(({ line: { description, category }, net, vat }) => {
    return { description, category, total: roundMoney(net, currency), vatAmount: roundMoney(vat, currency) };
  });
}

/** Only what no longer fits the typed total is forgotten of an earlier reading. The VAT bears the sign of its total. */
export function readingWith(
  { vendor, total, vatAmount, ...figures }: TypedFigures,
  earlier: ParsedDocument,
): ParsedDocument {
  const isSameMoney = earlier.total === total && earlier.vatAmount === vatAmount;
  const vat = vatAmount && Math.sign(total) * Math.abs(vatAmount);
  const subtotal = roundMoney(total - (vat ?? 0), figures.currency);
  const money = isSameMoney
    ? { subtotal: earlier.subtotal ?? subtotal }
    : {
        subtotal,
        vatAmount: vat,
        vatRate: null,
        vatLines: [],
        lineItems: itemsWorth({ net: subtotal, vat: vat ?? 0 }, figures.currency, earlier),
      };
  return validate({
    ...earlier,
    ...figures,
    vendor: { ...earlier.vendor, name: vendor },
    total,
    ...money,
    documentType: typeOf({ vendor, total, vatAmount }, earlier),
    confidence: 1,
  });
}

export function keepReading(mcId: number, sha: string, out: ParsedDocument, madeOn?: JsonRecord): void {
  recordSuccess({ mcId, task: 'read.doc', subject: docSubject(sha) }, { out, version: TYPED_VERSION, madeOn });
}

/** A reading's figures as the form shows them. */
export function shownFigures(reading: ParsedDocument): JsonRecord {
  const { vendor, invoiceNumber, issueDate, total, currency, vatAmount } = reading;
  return { vendor: vendor.name, invoiceNumber, issueDate, total, currency, vatAmount };
}
