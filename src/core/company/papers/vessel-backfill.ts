/** Applies a vessel's stored readings again, and reads, a few at a time, papers that were never read for her. */
import { isConfigured } from '#core/ai/credentials';
import { isUnasked } from '#core/ai/errors';
import { bookRun, COST_PER_DOCUMENT_USD, monthSpendUsd } from '#core/ai-jobs/reread/spending';
import { isSha } from '#core/base/hash';
import { perRun } from '#core/base/lifecycle';
import { log } from '#core/base/log';
import { sql } from '#core/store/db';
import { getSettings } from '#core/store/settings';
import { now } from '#shared/clock';
import { HOUR_MS } from '#shared/days';
import { errorText } from '#shared/errors';
import { round6 } from '#shared/money';
import { isoUtc } from '#shared/stamps';
import { compareText } from '#shared/text';
import { text } from '#shared/values';
import { isVesselDocType, PHOTO_DOC_TYPE } from '#shared/vessel/papers';
import { markProfileDirty } from '../profile/facts';
import {
  type CompanyDocument,
  documentOfFile,
  listCompanyDocuments,
  readColumns,
  upsertCompanyDocument,
} from './documents';
import { docRefFor, hashFile, isOnThisMac } from './files';
import { type CompanyDocReading, readingOf, readPaperOnce } from './reading';
import { applyVesselPaper } from './vessel';

/**
 * Bounds the queue of one pass for one company. With 20 unread papers, it takes seven passes to
 * get through them: six of three and one of two.
 */
const NEW_READS_PER_PASS = 3;
const PASS_GAP_MS = HOUR_MS;
/**
 * Counted in SQL before the names are tested against `PAPER_WORDS`, so it limits the rows looked
 * at and not the candidates found.
 */
const LIBRARY_ROWS = 200;
const READER = 'vessel-papers/1';
/**
 * The long stems match inside a word, so "registr" finds "Registration". The short ones need word
 * boundaries: "class" must not match "classic".
 */
const PAPER_WORDS =
  /registr|radio|tonnage|classification|builder|survey|licen[cs]e|certificate|safe manning|yacht|vessel|ship|\b(?:class|MLC|ISM|ISPS)\b/i;

/**
 * The common form of both sources. Whether `document` is there decides later if an existing row is
 * updated or a new one is made.
 */
interface Candidate {
  path: string;
  /** As stored; the library also keeps placeholders there. */
  hash: string | null;
  name: string | null;
  /** Absent for a file of the library. */
  document?: CompanyDocument;
}

/**
 * Here `sha256` is the hash to rely on, while `hash` may still be a placeholder or null.
 */
type UnreadPaper = Candidate & { sha256: string };

/**
 * `readPapers` counts into the caller's object and returns nothing, so the counts survive an error
 * halfway through a batch.
 */
interface Tally {
  read: number;
  failed: number;
}

const lastPassAt = perRun(() => new Map<number, number>());

/**
 * Oldest first, as they would have arrived. An undated paper speaks for the day it was added: as read today, it would
 * take her facts back from newer papers. Answers how many changed or flagged something.
 */
function reapplyStoredReadings(mcId: number): number {
  // For example, a paper issued on 2024-03-01 and added in May sorts under March, while an undated
  // one added in May sorts under May.
  const dayOf = ({ issueDate, addedAt }: CompanyDocument) => issueDate ?? addedAt;
  const papers = listCompanyDocuments(mcId).filter(({ docType, facts }) => isVesselDocType(docType) && facts);
  // The list comes newest first. Reversing it before the stable sort puts papers of the same day
  // in the order in which they were added.
  const outcomes = papers
    .reverse()
    .sort((a, b) => compareText(dayOf(a), dayOf(b)))
    .map((paper) => applyVesselPaper(mcId, paper, readingOf(paper.facts), isoUtc(paper.addedAt) ?? undefined));
  return outcomes.filter(({ changed, flagged }) => changed.length > 0 || flagged > 0).length;
}

function ownCandidates(mcId: number): Candidate[] {
  return listCompanyDocuments(mcId).flatMap((document) => {
    const { docType, name, facts, filePath, fileHash } = document;
    // A reading with that member, even an empty one, was made by a reader that knows vessels.
    if ((facts && 'vessel' in facts) || docType === PHOTO_DOC_TYPE || !isOnThisMac(filePath)) return [];
    // The title from an earlier reading counts as well, so a paper filed under a general type and
    // a meaningless name can still be found.
    const mayBeHers = isVesselDocType(docType) || PAPER_WORDS.test(`${text(name)} ${text(facts?.title)}`);
    return mayBeHers ? { path: filePath, hash: fileHash, name, document } : [];
  });
}

/**
 * A row without a document type counts as 'unknown' and is included. Types outside the four listed
 * are left out.
 */
function libraryCandidates(mcId: number): Candidate[] {
  const rows = sql<Candidate & { vendor: string | null }>(`
    SELECT file_path AS path, file_hash AS hash, file_name AS name, vendor_name AS vendor FROM parsed_invoices
    WHERE managed_client_id = ? AND file_path <> ''
      AND coalesce(document_type, 'unknown') IN ('other', 'unknown', 'contract', 'statement')
    ORDER BY id DESC LIMIT ?
  `).all(mcId, LIBRARY_ROWS);
  return rows.filter(
    ({ path, name, vendor }) => PAPER_WORDS.test(`${text(name)} ${text(vendor)}`) && isOnThisMac(path),
  );
}

/** For whichever company. */
function wasRead(sha256: string): boolean {
  // A paper noted as 'unreadable' has a row too, so it counts as read and is not tried again.
  return sql('SELECT 1 FROM vessel_paper_reads WHERE file_hash = ?').get(sha256) !== undefined;
}

/**
 * `result` is the type that the reading gave, or 'unreadable'.
 */
function noteRead(mcId: number, sha256: string, result: string): void {
  sql(`
    INSERT OR REPLACE INTO vessel_paper_reads (file_hash, managed_client_id, result, read_at)
    VALUES (?, ?, ?, CURRENT_TIMESTAMP)
  `).run(sha256, mcId, result);
}

async function nextUnread(mcId: number): Promise<UnreadPaper[]> {
  const queue = new Map<string, UnreadPaper>();
  // The company's own documents come first and so take the places in the queue before files of the
  // library.
  for (const candidate of [...ownCandidates(mcId), ...libraryCandidates(mcId)]) {
    // Tested before the hash is needed, so no further file is read from disk once the queue is
    // full.
    if (queue.size === NEW_READS_PER_PASS) break;
    const sha256 = isSha(candidate.hash) ? candidate.hash : await hashFile(candidate.path);
    // A library file that is already among the company's documents is left to `ownCandidates`, or
    // it would be queued without its row.
    const isHeldAlready = !candidate.document && documentOfFile(mcId, sha256) !== null;
    if (!isHeldAlready && !queue.has(sha256) && !wasRead(sha256)) queue.set(sha256, { ...candidate, sha256 });
  }
  return [...queue.values()];
}

/** The batch is allowed or refused as a whole. */
function mayRead(mcId: number, count: number): boolean {
  const { reader_auto: isOn, reader_monthly_cap_usd: cap } = getSettings();
  // A cap of zero or less means no limit. With a cap of 5, 4.90 spent and three papers at, say,
  // 0.02 each, the sum is 4.96 and the batch may go ahead. Rounding keeps a tiny floating-point
  // excess from refusing a sum that equals the cap.
  return isOn && isConfigured(mcId) && (cap <= 0 || round6(monthSpendUsd() + count * COST_PER_DOCUMENT_USD) <= cap);
}

function keepReading(mcId: number, { document, name, path, sha256 }: UnreadPaper, reading: CompanyDocReading): void {
  // A vessel type from the new reading wins; otherwise a document keeps the type it had. A library
  // file that proves not to be a vessel's has neither, so no row is made for it.
  const docType = isVesselDocType(reading.docType) ? reading.docType : document?.docType;
  if (!docType) return;
  const title = reading.title || name || 'Vessel document';
  const row = {
    ...readColumns(reading),
    externalRef: document?.externalRef ?? docRefFor(mcId, sha256),
    managedClientId: mcId,
    docType,
    name: document?.name || title,
    filePath: path,
    fileHash: sha256,
    source: document ? 'quendrill' : 'library',
  };
  upsertCompanyDocument(row);
  applyVesselPaper(mcId, { ...row, name: title }, reading);
  markProfileDirty(mcId);
}

async function readPapers(mcId: number, papers: UnreadPaper[], tally: Tally): Promise<void> {
  for (const paper of papers) {
    const key = { mcId, task: 'read.vessel_paper', origin: 'auto', has: () => wasRead(paper.sha256) } as const;
    const outcome = await readPaperOnce(key, paper).catch((error) => {
      log.warn(`[vessel] mc=${mcId}: a paper was not read — ${errorText(error, 160)}`);
      // The paper's turn comes again once there is a model to ask.
      if (isUnasked(error)) return null;
      tally.failed++;
      noteRead(mcId, paper.sha256, 'unreadable');
      return null;
    });
    // The rest of the batch stops here too. Nothing is noted for these papers, so a later pass can
    // take them up again.
    if (outcome?.waiting) return;
    if (!outcome?.reading) continue;
    tally.read++;
    // Noted before it is kept, so an error in `keepReading` does not have the same paper read a
    // second time.
    noteRead(mcId, paper.sha256, outcome.reading.docType);
    keepReading(mcId, paper, outcome.reading);
  }
}

function book(mcId: number, { read, failed }: Tally): void {
  // Failed readings are charged like successful ones: two read and one failed cost three
  // documents. A pass that asked nothing comes to zero and is not booked.
  const usd = round6((read + failed) * COST_PER_DOCUMENT_USD);
  if (usd > 0) bookRun(mcId, READER, { read, failed, input: 0, output: 0, usd });
}

/** At most one pass an hour for a company, a failed one included, unless forced. */
export async function backfillVesselPapers(
  mcId: number,
  { force = false } = {},
): Promise<{ reapplied: number; read: number }> {
  if (!force && now() - (lastPassAt().get(mcId) ?? 0) < PASS_GAP_MS) return { reapplied: 0, read: 0 };
  // Set before the first await, so a second call that arrives while this pass is running is turned
  // away unless forced.
  lastPassAt().set(mcId, now());
  const tally = { read: 0, failed: 0 };
  let reapplied = 0;
  try {
    // This needs no model, so it happens even when `mayRead` refuses new readings.
    reapplied = reapplyStoredReadings(mcId);
    const papers = await nextUnread(mcId);
    if (papers.length > 0 && mayRead(mcId, papers.length)) await readPapers(mcId, papers, tally);
  } catch (error) {
    log.warn(`[vessel] backfill: ${errorText(error, 200)}`);
  }
  // Outside the `try`, so papers read before an error are still booked.
  book(mcId, tally);
  return { reapplied, read: tally.read };
}
