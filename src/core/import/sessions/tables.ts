/** The import's own tables. Nothing in them leaves this Mac, and only the import writes them. */
import { userDataPath } from '#core/base/files';
import { perRun } from '#core/base/lifecycle';
import { db, sql } from '#core/store/db';
import { addColumns } from '#core/store/migrations/guards';
import { indexBy } from '#shared/collections';
import type { ImportLine, TypedFacts } from '#shared/import/lines';
import type { CommitResult, LineDecision, StagedFile } from '#shared/import/sessions';
import { isRecord, parseJson, record } from '#shared/values';

/** What is recorded for one line. A line without a row is undecided and has no files. */
export interface LineRow {
  line_index: number;
  /** A `LineDecision`. */
  decision_json: string | null;
  /** A list of `StoredFile`. */
  file_json: string | null;
  /** The document that the commit wrote for the line, or found held. */
  invoice_id: number | null;
  /** 1 when the commit wrote that document. */
  created: number;
  /** The key of the payment to which the commit linked it. */
  linked_transfer: string | null;
  /** The ids of the documents written for the line's further files, as JSON. */
  extra_ids: string | null;
  /** The network service's receipt that holds the line's. */
  receipt_id: string | null;
  /** The To Pay bill made of the line; "bill" when the service named none. */
  bill_uid: string | null;
}

const TABLES = `
  CREATE TABLE IF NOT EXISTS import_sessions (
    id TEXT PRIMARY KEY,
    managed_client_id INTEGER NOT NULL,
    platform TEXT NOT NULL,
    file_name TEXT,
    file_path TEXT,
    file_sha256 TEXT,
    signature TEXT,
    mapping_json TEXT,
    options_json TEXT,
    lines_json TEXT NOT NULL,
    cursor INTEGER NOT NULL DEFAULT 0,
    auto_accept INTEGER NOT NULL DEFAULT 0,
    unpaid_to_pay INTEGER,
    folder_json TEXT,
    status TEXT NOT NULL DEFAULT 'open',
    result_json TEXT,
    created_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP,
    updated_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP,
    committed_at TEXT
  );
  CREATE INDEX IF NOT EXISTS idx_import_sessions_mc ON import_sessions (managed_client_id, status);

  CREATE TABLE IF NOT EXISTS import_session_lines (
    session_id TEXT NOT NULL,
    line_index INTEGER NOT NULL,
    decision_json TEXT,
    file_json TEXT,
    invoice_id INTEGER,
    created INTEGER NOT NULL DEFAULT 0,
    linked_transfer TEXT,
    extra_ids TEXT,
    receipt_id TEXT,
    bill_uid TEXT,
    enriched TEXT,
    typed_json TEXT,
    PRIMARY KEY (session_id, line_index)
  );

  CREATE TABLE IF NOT EXISTS import_mappings (
    signature TEXT PRIMARY KEY,
    platform TEXT NOT NULL,
    mapping_json TEXT NOT NULL,
    options_json TEXT,
    headers_json TEXT,
    updated_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP
  );
`;

const tables = perRun(() => {
  db().exec(TABLES);
  addColumns(db(), 'import_mappings', { headers_json: 'TEXT' });
  addColumns(db(), 'import_session_lines', { typed_json: 'TEXT' });
  return { made: true };
});

/** Makes the tables where they are missing, once in a run. */
export function ensureTables(): void {
  tables();
}

export function decisionOf(row: LineRow | undefined): LineDecision | null {
  const decision = parseJson(row?.decision_json);
  return isRecord(decision) ? (decision as unknown as LineDecision) : null;
}

/** One that came from a link stays listed when the person takes it away, or it would be fetched again. */
export interface StoredFile extends StagedFile {
  removed?: boolean;
}

/** Earlier versions stored a single file without a list. The data folder may have been moved since. */
export function storedFiles(row: LineRow | undefined): StoredFile[] {
  const stored = parseJson(row?.file_json);
  const files = (Array.isArray(stored) ? stored : [stored]).filter(isRecord) as unknown as StoredFile[];
  return files.map((file) => ({
    ...file,
    path: file.path.replace(/^.*(?=\/import-sessions\/)/, () => userDataPath()),
  }));
}

/** The files staged for the line. */
export function filesOf(row: LineRow | undefined): StagedFile[] {
  return storedFiles(row).filter(({ removed }) => !removed);
}

/** The line's links, without those whose files were taken away. */
export function wantedLinks({ fileLinks }: ImportLine, row: LineRow | undefined): string[] {
  const removed = storedFiles(row).flatMap((file) => (file.removed ? file.why : []));
  return fileLinks.filter((link) => !removed.includes(link));
}

/** By the line's index. */
export function lineRows(sessionId: string): Map<number, LineRow> {
  const query = `
    SELECT line_index, decision_json, file_json, invoice_id, created, linked_transfer, extra_ids, receipt_id, bill_uid
    FROM import_session_lines WHERE session_id = ?`;
  return indexBy(sql<LineRow>(query).all(sessionId), (row) => row.line_index);
}

/** Marks the session as changed now. */
export function touch(sessionId: string): void {
  sql('UPDATE import_sessions SET updated_at = CURRENT_TIMESTAMP WHERE id = ?').run(sessionId);
}

interface LinePatch {
  /** Null clears what is stored, as it does for the files. */
  decision?: LineDecision | null;
  files?: StoredFile[] | null;
  typed?: TypedFacts;
}

/** Records a decision, files or typed facts for a line. What the patch leaves out stays as it is. */
export function upsertLine(sessionId: string, index: number, { decision, files, typed }: LinePatch): void {
  const stored = (value: unknown) => value && JSON.stringify(value);
  const line = [sessionId, index];
  sql('INSERT OR IGNORE INTO import_session_lines (session_id, line_index) VALUES (?, ?)').run(line);
  const where = 'WHERE session_id = ? AND line_index = ?';
  if (decision !== undefined) {
    sql(`UPDATE import_session_lines SET decision_json = ? ${where}`).run(stored(decision), line);
  }
  if (files !== undefined) sql(`UPDATE import_session_lines SET file_json = ? ${where}`).run(stored(files), line);
  if (typed !== undefined) sql(`UPDATE import_session_lines SET typed_json = ? ${where}`).run(stored(typed), line);
  touch(sessionId);
}

/** What the person has written of the lines, by their index. */
export function typedFacts(sessionId: string): Map<number, TypedFacts> {
  const query =
    'SELECT line_index, typed_json FROM import_session_lines WHERE session_id = ? AND typed_json IS NOT NULL';
  const rows = sql<{ line_index: number; typed_json: string }>(query).all(sessionId);
  return new Map(rows.map((row) => [row.line_index, record(parseJson(row.typed_json))]));
}

export function storeResult(sessionId: string, result: CommitResult): void {
  sql('UPDATE import_sessions SET result_json = ? WHERE id = ?').run(JSON.stringify(result), sessionId);
}

/** What the commit made of a line. */
type LineOutcome = Pick<
  LineRow,
  'invoice_id' | 'created' | 'linked_transfer' | 'extra_ids' | 'receipt_id' | 'bill_uid'
> & {
  /** The words of what a held document gained, as JSON. */
  enriched: string | null;
};

/** What is not given stays as it is. The keys become SQL: write them out. */
export function recordOutcome(sessionId: string, index: number, outcome: Partial<LineOutcome>): void {
  const line = { sessionId, index };
  sql('INSERT OR IGNORE INTO import_session_lines (session_id, line_index) VALUES (@sessionId, @index)').run(line);
  const assignments = Object.keys(outcome).map((name) => `${name} = @${name}`);
  const where = 'WHERE session_id = @sessionId AND line_index = @index';
  sql(`UPDATE import_session_lines SET ${assignments.join(', ')} ${where}`).run({ ...outcome, ...line });
}
