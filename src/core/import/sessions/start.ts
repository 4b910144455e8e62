/** Reads an export for the person to check, and starts the import from it. */
import { randomUUID } from 'node:crypto';
import { basename } from 'node:path';
import { removePath } from '#core/base/files';
import { sha256Hex } from '#core/base/hash';
import { log } from '#core/base/log';
import { assertRole, hasRole } from '#core/identity/access';
import { primaryOf } from '#core/store/companies';
import { sql, transaction } from '#core/store/db';
import { get } from '#core/store/managed-clients';
import { now } from '#shared/clock';
import { sumBy } from '#shared/collections';
import { DAY_MS } from '#shared/days';
import { errorText } from '#shared/errors';
import type { ImportLine, ImportReadAnswer, ReadOverride } from '#shared/import/lines';
import { type ColumnMapping, type Platform, platformOf, type ReadOptions } from '#shared/import/platforms';
import type { CommitResult, ImportSummary } from '#shared/import/sessions';
import { idOf, isPresent, text } from '#shared/values';
import { writtenLines } from '../commit/takeable';
import { findHeaderRow, isBlankCell } from '../reading/headers';
import { type ReadLines, readLines } from '../reading/lines';
import { detectPlatform, KNOWN_HEADERS, mapWith, missingFields, presetOf } from '../reading/presets';
import { readExportFile, readTable } from '../reading/table';
import { detectFor } from '../reading/values';
import { loadMapping, type RememberedMapping, saveMapping, signatureOf } from './mapping-memory';
import { forgetMemo } from './memo';
import { allOptionsFrom, mappingFrom, overrideFrom } from './page-input';
import { assertNotCommitting, sessionRow, stagingDir } from './session';
import { resultOf, summaryOf } from './summary';
import { ensureTables } from './tables';

const PREVIEW_LINES = 8;
const SAMPLE_ROWS = 5;
/**
 * Counted back from the time a result was written. It limits how long warnings and problems keep
 * an import listed; unsent receipts keep it listed at any age.
 */
const SHOWN_FOR_MS = 30 * DAY_MS;

const NO_LINES = 'No line of the file reads as a document with these columns.';
/**
 * Keyed by the field names that missingFields gives, so a new required field needs its sentence
 * here too.
 */
const CHOOSE_COLUMN = {
  total: 'Choose the column with the amount (Total).',
  date: 'Choose the column with the date.',
};

interface ParsedFile {
  headers: string[];
  /**
   * Index into the sheet's rows, counted from zero; linesFrom turns it into a row number counted
   * from one.
   */
  headerRow: number;
  /** Every row under the header row. */
  data: string[][];
  sheet: string | null;
  otherSheets: number;
  /**
   * Made from the trimmed headers, not from the rows, so two exports with the same headers share
   * it. The hash below is of the file's bytes and changes with any edit.
   */
  signature: string;
  sha: string;
}

/** How the rows of a parsed file are to be read. */
interface Reading {
  platform: Platform;
  mapping: ColumnMapping;
  options: ReadOptions;
}

/**
 * A row with no cells at all counts as blank too, since the check over its cells then holds
 * trivially.
 */
function hasText(row: readonly string[]): boolean {
  return !row.every(isBlankCell);
}

async function parseFile(path: string): Promise<ParsedFile> {
  const bytes = await readExportFile(path);
  if (bytes.length === 0) throw new Error('That file is empty.');
  const { rows, sheet, otherSheets } = await readTable(bytes);
  // A header and one row under it are the least that can be imported, so a single row is refused
  // before a header is looked for.
  if (rows.length < 2) throw new Error('That file has no lines to import.');
  const headerRow = findHeaderRow(rows, KNOWN_HEADERS);
  const data = rows.slice(headerRow + 1);
  // The rows under the header may all be blank, which the row count above can't tell.
  if (!data.some(hasText)) throw new Error('That file has a header but no lines under it.');
  const headers = (rows[headerRow] ?? []).map((header) => header.trim());
  return { headers, headerRow, data, sheet, otherSheets, signature: signatureOf(headers), sha: sha256Hex(bytes) };
}

function linesFrom({ data, headerRow, headers }: ParsedFile, { mapping, options, platform }: Reading): ReadLines {
  // The first row number is that of the first row under the header, counted from one. With the
  // header at index 3, the data begins at index 4, which is row 5 of the sheet: 3 + 2.
  return readLines(data, mapping, options, platform, { firstRow: headerRow + 2, headers });
}

/** The person's own columns, else those remembered for such a file, else the platform's. */
function chooseMapping(
  headers: readonly string[],
  platform: Platform,
  chosen: ColumnMapping | undefined,
  saved: RememberedMapping | null,
): Pick<ImportReadAnswer, 'mapping' | 'mappingFrom'> {
  if (chosen) {
    // Compared as JSON text, so the order of the keys counts as well as the columns.
    const isSaved = saved !== null && JSON.stringify(saved.mapping) === JSON.stringify(chosen);
    return { mapping: chosen, mappingFrom: isSaved ? 'saved' : 'guess' };
  }
  // Remembered columns apply just to the platform they were saved with. When the person switches
  // to another platform, its preset is matched against the headers instead.
  if (saved?.platform === platform) return { mapping: saved.mapping, mappingFrom: 'saved' };
  return { mapping: mapWith(presetOf(platform), headers), mappingFrom: platform === 'csv' ? 'guess' : 'preset' };
}

function problemsOf(mapping: ColumnMapping, lines: readonly ImportLine[]): string[] {
  const problems = missingFields(mapping).map((field) => CHOOSE_COLUMN[field]);
  // Counts lines, not problems: a line with three problems adds one.
  const troubled = lines.filter((line) => line.problems.length > 0).length;
  if (troubled > 0) {
    problems.push(`${troubled} of ${lines.length} lines have something that could not be read — they show it.`);
  }
  // The general message stands in when there are no lines and no missing column explains why.
  return lines.length === 0 && problems.length === 0 ? [NO_LINES] : problems;
}

/** Answers all that the first step shows of a file. Nothing is written. */
export async function readImportFile(path: string, override: ReadOverride = {}): Promise<ImportReadAnswer> {
  const file = await parseFile(text(path));
  const { headers, headerRow, data, sheet, otherSheets, signature } = file;
  const detected = detectPlatform(headers);
  const saved = loadMapping(headers);
  const chosen = overrideFrom(override);

  // The person's choice wins, then what was remembered for these headers, then detection. The
  // mapping depends on the result, and the detection of dates and decimals on the mapping, so the
  // order of these steps matters.
  const platform = chosen.platform ?? saved?.platform ?? detected.platform;
  const { mapping, mappingFrom: origin } = chooseMapping(headers, platform, chosen.mapping, saved);
  const { date, decimal } = detectFor(data, mapping, presetOf(platform).dateHint);
  const remembered = saved?.options ?? {};
  const given = chosen.options ?? {};
  // For the date order and decimal style, what the person gives now comes first. A remembered
  // value counts just where the file's own values are ambiguous; where they are clear, the
  // detected one wins over memory. Example: if the dates settle their order, a different
  // remembered order is ignored.
  const options: ReadOptions = {
    dateOrder: given.dateOrder ?? ((date.ambiguous && remembered.dateOrder) || date.order),
    decimal: given.decimal ?? ((decimal.ambiguous && remembered.decimal) || decimal.style),
    // Null is a choice, and wins over what is remembered.
    defaultCurrency: { defaultCurrency: null, ...remembered, ...given }.defaultCurrency,
    defaultSide: given.defaultSide ?? remembered.defaultSide ?? 'purchase',
  };
  // A setting given now or remembered counts as confirmed, and the answer below then no longer
  // calls it ambiguous.
  const confirmed = { ...remembered, ...given };
  // Left out of the options when nobody has settled it, so that it stays open for the reading
  // below, which reports its own finding on it.
  if (confirmed.minus) options.minus = confirmed.minus;
  // The whole file is read although the preview shows a few lines, because the count and the
  // problems cover all of them.
  const { lines, minus } = linesFrom(file, { platform, mapping, options });
  return {
    path: text(path),
    fileName: basename(text(path)),
    sheet,
    otherSheets,
    headers,
    headerRow,
    rows: data.length,
    samples: data.filter(hasText).slice(0, SAMPLE_ROWS),
    signature,
    platform,
    confident: chosen.platform !== undefined || saved !== null || detected.confident,
    presets: detected.scores,
    mapping,
    mappingFrom: origin,
    options,
    date: { ...date, ambiguous: date.ambiguous && !confirmed.dateOrder },
    decimal: { ...decimal, ambiguous: decimal.ambiguous && !confirmed.decimal },
    minus: { ...minus, ambiguous: minus.ambiguous && !confirmed.minus },
    preview: lines.slice(0, PREVIEW_LINES),
    lines: lines.length,
    problems: problemsOf(mapping, lines),
  };
}

/** Reads the file anew, remembers how for the next one like it, and opens the session. */
export async function startSession(
  path: string,
  mcId: number,
  platform: Platform,
  mapping: ColumnMapping,
  options: ReadOptions,
): Promise<ImportSummary> {
  // Comes before the file is read, so an unknown company or a missing role stops the import first.
  const primaryId = companyFor(mcId);
  const file = await parseFile(text(path));
  // The arguments pass through the same page-input checks before use, and this reading is what
  // gets both remembered and stored with the session.
  const reading = { platform: platformOf(platform), mapping: mappingFrom(mapping), options: allOptionsFrom(options) };
  const { lines } = linesFrom(file, reading);
  if (lines.length === 0) throw new Error(NO_LINES);
  const missing = missingFields(reading.mapping);
  if (missing.length > 0) throw new Error(`Choose the column with the ${missing.join(' and ')} first.`);

  const id = randomUUID();
  // Has to precede the transaction, as both writes in it need the import's tables.
  ensureTables();
  // The remembered mapping and the session are written together, so a failed insert doesn't leave
  // a mapping behind for an import that never began.
  transaction(() => {
    saveMapping(file.headers, reading);
    // The values follow the order of the columns. Columns not named take the table's defaults: the
    // status becomes 'open' and the cursor 0.
    sql(`
      INSERT INTO import_sessions (
        id, managed_client_id, platform, file_name, file_path, file_sha256, signature, mapping_json, options_json,
        lines_json
      ) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?)
    `).run(
      id,
      primaryId,
      reading.platform,
      basename(text(path)),
      text(path),
      file.sha,
      file.signature,
      JSON.stringify(reading.mapping),
      JSON.stringify(reading.options),
      JSON.stringify(lines),
    );
  });
  // Reads the session back from the database, so it must follow the insert.
  return summaryOf(id);
}

/**
 * Checks the role on the company that was asked for, then answers with its primary's id, under
 * which sessions are stored.
 */
function companyFor(mcId: number): number {
  const id = idOf(mcId);
  if (!get(id)) throw new Error('Choose the company first.');
  assertRole(id, 'docs.add');
  return primaryOf(id);
}

/** Whether something of a written import is left to do, or was to be looked at within the last month. */
function isUnsettled(result: CommitResult | null): boolean {
  if (!result) return false;
  // Lists absent from a stored result count as empty.
  const { unsent = [], warnings = [], problems = [], at } = result;
  const isRecent = Date.parse(at) > now() - SHOWN_FOR_MS;
  // With two warnings and nothing unsent, a result from 31 days ago is settled and one from 29
  // days ago is not. A date that can't be parsed compares as not recent.
  return unsent.length > 0 || (isRecent && warnings.length + problems.length > 0);
}

/**
 * The imports that wait for this person, the latest change first: one company's, or all. Those that are written wait as long as
 * something of them is left to look at.
 */
export function listSessions(mcId: number | null): ImportSummary[] {
  ensureTables();
  // Null stays null in the query, where coalesce then compares the owner column with itself and so
  // matches all companies.
  const company = isPresent(mcId) ? primaryOf(idOf(mcId)) : null;
  // CURRENT_TIMESTAMP counts whole seconds, so rowid decides between sessions changed within the
  // same one, newest first.
  const query = `
    SELECT id, managed_client_id AS mcId, status, result_json AS result FROM import_sessions
    WHERE status IN ('open', 'committed') AND managed_client_id = coalesce(?, managed_client_id)
    ORDER BY updated_at DESC, rowid DESC`;
  const sessions = sql<{ id: string; mcId: number; status: string; result: string | null }>(query).all(company);
  // Both filters work on the few columns fetched; the summary, which loads a session's lines and
  // decisions, is built last and just for those that remain.
  return sessions
    .filter(({ mcId: owner }) => hasRole(owner, 'docs.add'))
    .filter(({ status, result }) => status === 'open' || isUnsettled(resultOf(result)))
    .map(({ id }) => summaryOf(id));
}

/** What of the company's imports only this Mac has. Whoever removes the company is told, also if it is a colleague's. */
export function importsOnlyHere(mcId: number): { unfinished: number; receipts: number } {
  ensureTables();
  const sessions = sql<{ status: string; result: string | null }>(
    "SELECT status, result_json AS result FROM import_sessions WHERE status IN ('open', 'committed') AND managed_client_id = ?",
  ).all(primaryOf(mcId));
  // Unsent receipts are summed over open and committed sessions alike, whatever their age; a
  // session without a result adds 0.
  return {
    unfinished: sessions.filter(({ status }) => status === 'open').length,
    receipts: sumBy(sessions, ({ result }) => resultOf(result)?.unsent?.length ?? 0),
  };
}

/** Deletes an import that wrote nothing, or was taken back, with its decisions and files. */
export function discardSession(sessionId: string): void {
  const session = sessionRow(sessionId);
  // Comes before anything is deleted, so a running commit doesn't lose the rows it works on.
  assertNotCommitting(session.id);
  if (session.status === 'committed') throw new Error('This import is written already — take it back instead.');
  // An open session can already have written lines when a commit was interrupted. Deleting it
  // would lose the record of which documents came from it.
  if (session.status === 'open' && writtenLines(session.id).size > 0) {
    throw new Error('This import is written in part — finish it, and then take it back.');
  }
  // The tables declare no foreign key, so the line rows don't go with the session by themselves
  // and are deleted here in the same transaction.
  transaction(() => {
    sql('DELETE FROM import_session_lines WHERE session_id = ?').run(session.id);
    sql('DELETE FROM import_sessions WHERE id = ?').run(session.id);
  });
  forgetMemo(session.id);
  // The files go last, once the rows are gone. A failure here is logged and not thrown, because
  // the import is already discarded by then.
  try {
    removePath(stagingDir(session));
  } catch (error) {
    log.warn(`[import] files of a discarded import stayed — ${errorText(error)}`);
  }
}
