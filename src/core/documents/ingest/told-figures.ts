/**
 * Keeps an invoice's papers saying the same on every device. The log knows each paper by itself, and each device may have folded
 * others of them, or none yet. So what is typed of the invoice goes out as the reading of every paper that it holds for, and a paper
 * of which somebody has typed otherwise meanwhile is left out until the two are joined.
 */
import type { ParsedDocument } from '#core/ai/reading/record';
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
import { range } from '#shared/collections';
import { docQzid, shaOfDocQzid } from '#shared/doc-qzid';
import { type JsonRecord, parseJson, record, recordOrNull } from '#shared/values';
import { figuresFrom, keepReading, readingWith, shownFigures } from './figures';
import { writeReading } from './write-reading';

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

function readingOfPaper({ managed_client_id }: DocumentRow, paper: string) {
  return getResult(companyKeyOf(managed_client_id), 'read.doc', docSubject(paper));
}

/** Whether a colleague has typed figures of the folded paper that nobody here has seen. */
function isTypedOtherwise(row: DocumentRow, paper: string, shown: JsonRecord): boolean {
  const stored = readingOfPaper(row, paper);
  if (stored?.version !== TYPED_VERSION) return false;
  return differences(shownFigures(validate(parseJson(stored.out))), shown).length > 0;
}

/** Tells the other devices what a document says, where they have heard otherwise of this file of it. */
function tellOfFile(row: DocumentRow, sha: string, madeOn?: JsonRecord, saidBy = shownFigures): void {
  if (countsAsUnread(row.reader_version) || !isSha(sha)) return;
  const key = { mcId: row.managed_client_id, task: 'read.doc', subject: docSubject(sha) } as const;
  const told = validate(parseJson(readingOfPaper(row, sha)?.out));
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
 * Whoever typed figures of one paper, or had it read again, may not know yet of the others that are folded with it here. So this
 * device tells that the invoice's hold for all, but for those that a reader found on another paper. `shown` is what the document said
 * before.
 */
export function passOnFigures(documentId: number, shown: JsonRecord): void {
  const row = documentRow(documentId);
  if (!row) return;
  const isTyped = (paper: string) => readingOfPaper(row, paper)?.version === TYPED_VERSION;
  for (const paper of papersSaying([shown], row)) {
    const isConcerned = row.reader_version === TYPED_VERSION || paper === docKeyOf(row) || isTyped(paper);
    if (isConcerned) tellOfFile(row, paper, shown, withTaxNumbers);
  }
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
  const gens = readingOfPaper(row, docKeyOf(row))?.gen ?? 0;
  if (!companyUid) return null;
  const objects = range(gens).map((index) => aiReadObject(companyUid, 'read.doc', subject, index + 1));
  const find = sql<string | null>(
    `SELECT base FROM entries_outbox INDEXED BY idx_entries_outbox_object
     WHERE company_uid = ? AND object IN (SELECT value FROM json_each(?)) AND body ->> 'tv' = ? ORDER BY id`,
  );
  return recordOrNull(parseJson(find.pluck().get(companyUid, JSON.stringify(objects), TYPED_VERSION)));
}

/** Of two typed papers that become one document, the device on which `paper` was typed joins the figures. */
function joinTypedPapers(keeper: DocumentRow, paper: DocumentRow): void {
  const opened = typedOver(paper);
  if (!opened) return;
  const typed = shownFigures(validate(readingOfRow(paper)));
  writeFigures(documentRow(keeper.id) ?? keeper, { ...typed, opened }, null);
  const joined = validate(readingOfRow(documentRow(keeper.id) ?? keeper));
  if (differences(typed, shownFigures(joined)).length === 0) return;
  keepReading(keeper.managed_client_id, docKeyOf(paper), joined, typed);
}

/**
 * What a paper says better is the invoice's once that is folded into the `keeper`, given as it was before. So it goes out as the
 * keeper's own reading, whose generations come in the same order everywhere.
 */
export function carryFigures(keeper: DocumentRow, paper: DocumentRow): void {
  if (docKeyOf(paper) === docKeyOf(keeper)) return;
  const [isKeeperTyped, isPaperTyped] = [keeper, paper].map((row) => row.reader_version === TYPED_VERSION);
  if (isKeeperTyped && isPaperTyped) {
    joinTypedPapers(keeper, paper);
    return;
  }
  // A device that never hears of the paper, or has folded it before it was read, would keep the invoice's first reading.
  const isTaken = documentRow(keeper.id)?.parsed_json !== keeper.parsed_json;
  if (!isPaperTyped && (!isTaken || countsAsUnread(keeper.reader_version))) return;
  const madeOn = isKeeperTyped || isPaperTyped ? shownFigures(validate(readingOfRow(keeper))) : undefined;
  shareReading(keeper.id, madeOn);
}
