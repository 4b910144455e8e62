/**
 * What a person types of a document that the reader refuses, or read wrongly. It counts as the document's reading, here and
 * on the other devices.
 */
import { readFile } from 'node:fs/promises';
import type { DocumentType, ParsedDocument } from '#core/ai/reading/record';
import { emptyParsed, validate } from '#core/ai/reading/validate';
import { TYPED_VERSION } from '#core/ai/reading/version';
import { docSubject } from '#core/ai/results/jobs';
import { recordSuccess } from '#core/ai/results/recording';
import { afterReading } from '#core/ai-jobs/reread/batch';
import { isIssuedPayslip } from '#core/ai-jobs/reread/documents';
import { background } from '#core/base/background';
import { unreadableWords } from '#core/base/files';
import { isSha, sha256Hex } from '#core/base/hash';
import { type DocumentRow, documentRow, readingOfRow } from '#core/documents/rows';
import { differences } from '#core/sharing/join';
import { DOCUMENT_FIGURES } from '#core/sharing/join-rules';
import { savedFrom } from '#core/sharing/opened';
import { companyUidOf } from '#core/sharing/outbox';
import { docKeyOf } from '#core/sharing/outbox/hooks/documents';
import { transaction } from '#core/store/db';
import { buildLines, sharedOut } from '#core/vat/lines/build';
import { isDay } from '#shared/days';
import { roundMoney } from '#shared/money';
import { type JsonRecord, numberOrNull, record, recordOrNull, text, trimmedOrNull } from '#shared/values';
import { parseAndStore } from './index';
import { getInvoice, type StoredDocument } from './stored';
import { writeReading } from './write-reading';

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
function figuresFrom(value: unknown): TypedFigures {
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

/** A reader that saw a minus made a credit note of it. Where a person sees none, it is an invoice. */
function typeOf(total: number, earlier: ParsedDocument): DocumentType {
  const hadMinus = earlier.documentType === 'credit_note' && (earlier.total ?? 0) < 0;
  return earlier.documentType === 'unknown' || (hadMinus && total > 0) ? 'invoice' : earlier.documentType;
}

/** What was bought, each with its share of the typed sums. */
function itemsWorth(sums: { net: number; vat: number }, currency: string, earlier: ParsedDocument) {
  const [only, ...others] = earlier.lineItems;
  // What a single item costs may stand only in the totals.
  const lineItems = only && others.length === 0 ? [{ ...only, total: only.total || 1 }] : earlier.lineItems;
  const lines = buildLines({ ...earlier, lineItems }).filter(({ line }) => line.description !== null);
  return sharedOut(sums, lines).map(({ line: { description, category }, net, vat }) => {
    return { description, category, total: roundMoney(net, currency), vatAmount: roundMoney(vat, currency) };
  });
}

/** Only what no longer fits the typed total is forgotten of an earlier reading. The VAT bears the sign of its total. */
function readingWith({ vendor, total, vatAmount, ...figures }: TypedFigures, earlier: ParsedDocument): ParsedDocument {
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
    documentType: typeOf(total, earlier),
    confidence: 1,
  });
}

function keep(mcId: number, sha: string, out: ParsedDocument, madeOn?: JsonRecord): void {
  recordSuccess({ mcId, task: 'read.doc', subject: docSubject(sha) }, { out, version: TYPED_VERSION, madeOn });
}

/** A reading's figures as the form shows them. */
export function shownFigures(reading: ParsedDocument): JsonRecord {
  const { vendor, invoiceNumber, issueDate, total, currency, vatAmount } = reading;
  return { vendor: vendor.name, invoiceNumber, issueDate, total, currency, vatAmount };
}

/** `now` is what others have made of them, where the document does not show it. */
function writeFigures(row: DocumentRow, given: unknown, now: JsonRecord | null): void {
  const earlier = validate(readingOfRow(row));
  const shown = shownFigures(earlier);
  const sha = docKeyOf(row);
  const thing = { companyUid: companyUidOf(row.managed_client_id), kind: DOCUMENT_FIGURES, object: sha };
  const opened = recordOrNull(record(given).opened) ?? undefined;
  const figures = figuresFrom(savedFrom(thing, { opened, typed: { ...figuresFrom(given) }, now: now ?? shown }));
  const isTheirs = opened && differences(shown, { ...figures }).length === 0;
  if (isTheirs) return;
  const reading = readingWith(figures, earlier);
  if (isSha(sha)) keep(row.managed_client_id, sha, reading, now ?? shown);
  writeReading(row.id, reading, TYPED_VERSION);
}

/** `given` are the figures, and with `opened` those that the form was opened with. */
export function setFigures(invoiceId: number, given: unknown, now: JsonRecord | null = null): StoredDocument | null {
  figuresFrom(given);
  const row = documentRow(invoiceId);
  if (!row) throw new Error('That document is not here any more.');
  if (row.source === 'network_invoice' || isIssuedPayslip(row)) {
    throw new Error('This document keeps the figures with which it was issued.');
  }
  transaction(() => writeFigures(row, given, now));
  background('[documents] after typed figures', () => afterReading(row.managed_client_id));
  return getInvoice(invoiceId);
}

/** Stores a file that was never read. One that is held already gets the figures. */
export async function storeWithFigures(mcId: number, path: string, given: unknown): Promise<StoredDocument | null> {
  const figures = figuresFrom(given);
  const bytes = await readFile(path).catch((cause) => {
    throw new Error(unreadableWords(cause), { cause });
  });
  keep(mcId, sha256Hex(bytes), readingWith(figures, emptyParsed()));
  // It finds the reading that was just kept, and so asks no model.
  const { id } = await parseAndStore(mcId, path);
  return setFigures(id, figures);
}
