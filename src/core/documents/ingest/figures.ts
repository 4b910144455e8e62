/** The figures that a person types of a document. They count as its reading, here and on the other devices. */
import type { DocumentType, ParsedDocument } from '#core/ai/reading/record';
import { validate } from '#core/ai/reading/validate';
import { countsAsUnread, TYPED_VERSION } from '#core/ai/reading/version';
import { companyKeyOf, getResult } from '#core/ai/results';
import { docSubject } from '#core/ai/results/jobs';
import { recordSuccess } from '#core/ai/results/recording';
import { isSha } from '#core/base/hash';
import { type DocumentRow, documentRow, readingOfRow } from '#core/documents/rows';
import { differences, joinRows } from '#core/sharing/join';
import { DOCUMENT_FIGURES, joinRulesOf } from '#core/sharing/join-rules';
import { savedFrom } from '#core/sharing/opened';
import { aiReadObject } from '#core/sharing/outbox/hooks';
import { docKeyOf, foldedPaperIds } from '#core/sharing/outbox/hooks/documents';
import { sql } from '#core/store/db';
import { companyUidOf } from '#core/store/managed-clients';
import { buildLines, sharedOut } from '#core/vat/lines/build';
import { range } from '#shared/collections';
import { isDay } from '#shared/days';
import { docQzid, shaOfDocQzid } from '#shared/doc-qzid';
import { roundMoney } from '#shared/money';
import { type JsonRecord, numberOrNull, parseJson, record, recordOrNull, text, trimmedOrNull } from '#shared/values';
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
    documentType: typeOf(total, earlier),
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

/** `now` is what others have made of them, where the document does not show it. */
export function writeFigures(row: DocumentRow, given: unknown, now: JsonRecord | null): void {
  const earlier = validate(readingOfRow(row));
  const shown = shownFigures(earlier);
  const sha = docKeyOf(row);
  const thing = { companyUid: companyUidOf(row.managed_client_id), kind: DOCUMENT_FIGURES, object: sha };
  const opened = recordOrNull(record(given).opened) ?? undefined;
  const figures = figuresFrom(savedFrom(thing, { opened, typed: { ...figuresFrom(given) }, now: now ?? shown }));
  const isTheirs = opened && differences(shown, { ...figures }).length === 0;
  if (isTheirs) return;
  const reading = readingWith(figures, earlier);
  for (const paper of papersSaying(now ? [now, shown] : [shown], row)) {
    keepReading(row.managed_client_id, paper, reading, now ?? shown);
  }
  writeReading(row.id, reading, TYPED_VERSION);
}

/** The other devices may still hold the folded papers as documents, and fold those that say the same. */
function papersSaying(seen: readonly JsonRecord[], row: DocumentRow): string[] {
  const folded = foldedPaperIds(row.id).flatMap((paper) => shaOfDocQzid(paper) ?? []);
  const isSaying = (paper: string) => seen.some((shown) => !isTypedOtherwise(row, paper, shown));
  return [docKeyOf(row), ...folded.filter(isSaying)].filter(isSha);
}

/** Whether a colleague has typed figures of the folded paper that nobody here has seen. */
function isTypedOtherwise({ managed_client_id }: DocumentRow, paper: string, shown: JsonRecord): boolean {
  const stored = getResult(companyKeyOf(managed_client_id), 'read.doc', docSubject(paper));
  if (stored?.version !== TYPED_VERSION) return false;
  return differences(shownFigures(validate(parseJson(stored.out))), shown).length > 0;
}

/** Tells the other devices what a document says, where they have heard otherwise of this file of it. */
function tellOfFile(row: DocumentRow, sha: string, madeOn?: JsonRecord, saidBy = shownFigures): void {
  if (countsAsUnread(row.reader_version) || !isSha(sha)) return;
  const key = { mcId: row.managed_client_id, task: 'read.doc', subject: docSubject(sha) } as const;
  const told = validate(parseJson(getResult(companyKeyOf(key.mcId), key.task, key.subject)?.out));
  const out = validate(readingOfRow(row));
  if (differences(saidBy(told), saidBy(out)).length === 0) return;
  recordSuccess(key, { out, version: row.reader_version ?? undefined, madeOn });
}

/** Without these numbers the VAT is not deducted. */
function withTaxNumbers(reading: ParsedDocument): JsonRecord {
  return { ...shownFigures(reading), supplier: reading.vendor.vatId, buyer: reading.buyer.vatId };
}

export function shareReading(documentId: number, madeOn?: JsonRecord): void {
  const row = documentRow(documentId);
  if (row) tellOfFile(row, docKeyOf(row), madeOn, withTaxNumbers);
}

/**
 * Whoever typed figures of one paper may not know yet of the others that are folded with it here, so this device tells that
 * they hold for all. `shown` is what the document said before.
 */
export function passOnFigures(documentId: number, shown: JsonRecord): void {
  const row = documentRow(documentId);
  if (row?.reader_version !== TYPED_VERSION) return;
  for (const paper of papersSaying([shown], row)) tellOfFile(row, paper, shown, withTaxNumbers);
}

/**
 * What a colleague has changed of a folded paper, which may be the only one they have. It holds for the invoice, and what was
 * typed of that for the paper. False where both changed one figure: if the papers still are of one invoice, the colleague's
 * device joins them when it folds them.
 */
export function joinFigures(documentId: number, paper: string, seen: JsonRecord, mine: JsonRecord): boolean {
  const row = documentRow(documentId);
  // It may have been taken out since, and then speaks for itself.
  if (!row || !foldedPaperIds(documentId).includes(docQzid(paper))) return true;
  const theirs = shownFigures(validate(readingOfRow(row)));
  const { row: joined, lost } = joinRows({ seen, mine, theirs }, joinRulesOf(DOCUMENT_FIGURES));
  if (joined && differences(theirs, joined).length > 0) writeFigures(row, joined, null);
  if (lost.length > 0) return false;
  const standing = documentRow(documentId);
  // Of several corrections that came together only the last still says what the colleague means.
  if (standing && !isTypedOtherwise(standing, paper, mine)) tellOfFile(standing, paper, mine);
  return true;
}

/** What somebody saw on this device when they first typed the document's figures; null when they were typed elsewhere. */
function typedOver(row: DocumentRow): JsonRecord | null {
  const subject = docSubject(docKeyOf(row));
  const companyUid = companyUidOf(row.managed_client_id);
  const gens = getResult(companyKeyOf(row.managed_client_id), 'read.doc', subject)?.gen ?? 0;
  if (!companyUid) return null;
  const objects = range(gens).map((index) => aiReadObject(companyUid, 'read.doc', subject, index + 1));
  const find = sql<string | null>(
    `SELECT base FROM entries_outbox INDEXED BY idx_entries_outbox_object
     WHERE company_uid = ? AND object IN (SELECT value FROM json_each(?)) AND body ->> 'tv' = ? ORDER BY id`,
  );
  return recordOrNull(parseJson(find.pluck().get(companyUid, JSON.stringify(objects), TYPED_VERSION)));
}

/**
 * What a paper says better is the invoice's once that is folded into the `keeper`, given as it was before. So it goes
 * out as the keeper's own reading, whose generations come in the same order everywhere. Where both were typed, the device
 * on which the paper's were joins them.
 */
export function carryFigures(keeper: DocumentRow, paper: DocumentRow): void {
  if (docKeyOf(paper) === docKeyOf(keeper)) return;
  if (paper.reader_version !== TYPED_VERSION) {
    // A device that never hears of the paper, or has folded it before it was read, would keep the invoice's first reading.
    const isTaken = documentRow(keeper.id)?.parsed_json !== keeper.parsed_json;
    const typed = keeper.reader_version === TYPED_VERSION ? shownFigures(validate(readingOfRow(keeper))) : undefined;
    if (isTaken && !countsAsUnread(keeper.reader_version)) shareReading(keeper.id, typed);
    return;
  }
  if (keeper.reader_version !== TYPED_VERSION) {
    shareReading(keeper.id, shownFigures(validate(readingOfRow(keeper))));
    return;
  }
  const opened = typedOver(paper);
  if (!opened) return;
  const typed = shownFigures(validate(readingOfRow(paper)));
  writeFigures(documentRow(keeper.id) ?? keeper, { ...typed, opened }, null);
  const joined = validate(readingOfRow(documentRow(keeper.id) ?? keeper));
  if (differences(typed, shownFigures(joined)).length === 0) return;
  keepReading(keeper.managed_client_id, docKeyOf(paper), joined, typed);
}
